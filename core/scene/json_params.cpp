/*
 * Turns a JsonValue into the parameter that a declaration asks for. read() looks at the shape of
 * the value first (key frames, named lists, channels, materials), then at the declared type, and
 * hands over to the reader for that form. Plain values end in readSingle() and readList(), where
 * withValueType() supplies the C++ type and get() and set() check and convert the components. Null
 * means that the value does not fit: one bad element discards its whole list, though some callers
 * then try another form.
 */
#include "core/scene/json_params.h"

#include "core/params/keyed_params.h"
#include "core/params/nested_list_param.h"

#include <climits>
#include <limits>

namespace KUtils {

namespace {

// Must hold before a double is cast to T, since casting a value out of range is undefined. For
// int, 2147483647 fits and 2147483647.5 does not.
template<class T> bool fits(double value) {
    return value >= std::numeric_limits<T>::lowest() && value <= std::numeric_limits<T>::max();
}

// The bound lies a little above the largest float, which grows when it is written with nine digits.
template<> bool fits<float>(double value) { return std::abs(value) < 0x1.ffffffp127; }

// Makes a value from its components. False when one of them is out of range.
template<class T> bool set(const double* from, T& to) {
    using Number = std::conditional_t<std::is_arithmetic_v<T>, T, float>;
    // All components are checked before the first is written, so a failure leaves the target as it
    // was.
    if (!std::all_of(from, from + numbersIn<T>, fits<Number>)) return false;
    // Fills T as an array, so T must consist of numbersIn<T> Numbers in a row. Ints lose their
    // decimal places here: 2.7 becomes 2.
    std::transform(from, from + numbersIn<T>, reinterpret_cast<Number*>(&to),
                   [](double x) { return Number(x); });
    return true;
}

// The types that set() can fill. Only their lists may be written flat, as one run of components;
// the others need one JSON item per element.
template<class T>
constexpr bool madeOfNumbers = !std::is_same_v<T, CharString> && !std::is_same_v<T, PluginReference> &&
                               !std::is_same_v<T, TraceTransform>;

// A mapping channel without names: [number, vertices, faces].
bool isPlainChannel(const JsonValue& json) {
    return json.isArray() && json.items.size() == 3 && json.items[0].isNumber() && json.items[1].isArray() &&
           json.items[2].isArray();
}

// A JSON null counts as a reference too, to no plug-in.
bool isReference(const JsonValue& json) { return json.kind == JsonValue::null || json.find("plugin"); }

} // namespace

// Converts one value, with the rules chosen by T. After a failure the value may be half filled, as
// a transform gets its matrix before its offset is checked, so callers must drop it.
template<class T> bool JsonParamReader::get(const JsonValue& json, T& value) const {
    if constexpr (std::is_arithmetic_v<T>) {
        return json.isNumber() && set(&json.value, value);
    } else if constexpr (std::is_same_v<T, CharString>) {
        if (json.kind != JsonValue::text && json.kind != JsonValue::null) return false;
        value = json.kind == JsonValue::text ? json.string.c_str() : nullptr;
    } else if constexpr (std::is_same_v<T, PluginReference>) {
        if (!isReference(json)) return false;
        // Null gives an empty reference without a call of resolve.
        value = json.kind == JsonValue::null ? PluginReference() : resolve(json);
    } else if constexpr (std::is_same_v<T, TraceTransform>) {
        const JsonValue *matrix = json.find("matrix"), *offset = json.find("offset");
        if (!matrix || !get(*matrix, value.m) || !offset || offset->list.size() != 3) return false;
        // rays work with the offset as floats, so it has to fit those
        if (!std::ranges::all_of(offset->list, fits<float>)) return false;
        value.offs = TracePoint(offset->list.data());
    } else {
        // Values other than lists of numbers have an empty list and fail this comparison, so their
        // kind needs no test.
        return json.list.size() == size_t(numbersIn<T>) && set(json.list.data(), value);
    }
    return true;
}

// The parameter stays null unless get() accepts the value for the type that withValueType() picks.
ParamPtr JsonParamReader::readSingle(const char* name, KeloParameterType type, const JsonValue& json) const {
    ParamPtr param;
    withValueType(type, [&]<class T>() {
        T value{};
        if (get(json, value)) param = newSingle(name, value);
    });
    return param;
}

ParamPtr JsonParamReader::readList(const char* name, KeloParameterType type, const JsonValue& json) const {
    ParamPtr param;
    withValueType(type, [&]<class T>() {
        // An empty array has the kind numbers as well; it is left to the branch below, which makes
        // an empty list of the right type.
        if (json.kind == JsonValue::numbers && !json.list.empty()) {
            if constexpr (madeOfNumbers<T>) {
                // The components must fill whole elements: for colors, six numbers make two
                // elements and seven make none. The count has to fit an int.
                if (json.list.size() % numbersIn<T> || json.list.size() > INT_MAX) return;
                auto list = newList<T>(name, int(json.list.size() / numbersIn<T>));
                const double* from = json.list.data();
                for (int i = 0, n = list->getCount(0); i < n; i++, from += numbersIn<T>)
                    if (!set(from, *list->elementAt(i))) return;
                param = std::move(list);
            }
        } else if (json.isArray()) {
            auto list = newList<T>(name, int(json.items.size()));
            for (size_t i = 0; i < json.items.size(); i++) {
                // A null among numbers, as in [1, null, 3], is no error: the element stays as
                // newList() made it.
                bool unknownNumber = std::is_arithmetic_v<T> && json.items[i].kind == JsonValue::null;
                if (!unknownNumber && !get(json.items[i], *list->elementAt(int(i)))) return;
            }
            param = std::move(list);
        }
    });
    return param;
}

// {"ints": [...]} and the like: the kind of the list is in its key.
ParamPtr JsonParamReader::readNamedList(const char* name, const JsonValue& json) const {
    static constexpr std::pair<const char*, KeloParameterType> kinds[] = {
        {"ints", paramtype_int},     {"floats", paramtype_float}, {"vectors", paramtype_vector},
        {"colors", paramtype_color}, {"texts", paramtype_string}, {"plugins", paramtype_object},
    };
    // The first key found in this order decides. Unlike a bare [], {"ints": []} still tells the
    // type of an empty list. Null means either that there is no such key or that its content does
    // not fit.
    for (auto [key, type] : kinds)
        if (const JsonValue* list = json.find(key)) return readList(name, type, *list);
    const JsonValue* nested = json.find("list");
    return nested ? readNested(name, *nested) : nullptr;
}

// Reads a value whose type the declaration leaves open. Whole numbers become ints, which can be read as
// floats too.
ParamPtr JsonParamReader::readOpen(const char* name, const JsonValue& json) const {
    if (json.isArray()) return readPlainList(name, json);
    if (ParamPtr list = readNamedList(name, json)) return list;
    // The range is tested first, as the cast to int needs it. Values that are not numbers hold 0
    // here and are sorted out below.
    const bool isWhole = fits<int>(json.value) && json.value == int(json.value);
    if (json.isNumber()) return readSingle(name, isWhole ? paramtype_int : paramtype_float, json);
    return readSingle(name, isReference(json) ? paramtype_object : paramtype_string, json);
}

// Builds a list whose elements are parameters of their own, so that each may have another type.
// The numbers of an array lie either in list or in items, never in both, so the two loops keep the
// order of the file.
template<class Read> ParamPtr readElements(const char* name, const JsonValue& json, Read read) {
    auto list = std::make_unique<NestedListParam>(name);
    auto add = [&](const JsonValue& item) {
        ParamPtr element = read(item);
        if (!element) return false;
        list->add(std::move(element));
        return true;
    };
    for (double value : json.list)
        if (!add(JsonValue(JsonValue::number, value))) return nullptr;
    for (const JsonValue& item : json.items)
        if (!add(item)) return nullptr;
    return list;
}

ParamPtr JsonParamReader::readNested(const char* name, const JsonValue& json) const {
    if (!json.isArray()) return nullptr;
    // readOpen() may come back here for an inner array. Each round goes one level deeper into the
    // value, which ends the recursion.
    return readElements(name, json, [&](const JsonValue& item) { return readOpen(name, item); });
}

// Reads a list whose elements tell its type: numbers, references, texts, or lists again.
ParamPtr JsonParamReader::readPlainList(const char* name, const JsonValue& json) const {
    if (json.kind == JsonValue::numbers && !json.list.empty()) {
        const auto isInt = [](double value) { return fits<int>(value) && value == int(value); };
        // One fraction makes the whole list floats: [1, 2] gives ints, [1, 2.5] gives floats.
        const bool areInts = std::ranges::all_of(json.list, isInt);
        return readList(name, areInts ? paramtype_int : paramtype_float, json);
    }
    const auto hasOnly = [&](const auto& isKind) {
        // An empty list would pass any all_of, so it is excluded and becomes an empty nested list.
        return !json.items.empty() && std::ranges::all_of(json.items, isKind);
    };
    if (hasOnly(isReference)) return readList(name, paramtype_object, json);
    if (hasOnly([](const JsonValue& item) { return item.kind == JsonValue::text; }))
        return readList(name, paramtype_string, json);
    return readNested(name, json);
}

// Reads a list in which textures and constants may stand side by side.
ParamPtr JsonParamReader::readTextures(const char* name, KeloParameterType type,
                                       const JsonValue& json) const {
    // A list of nothing but references stays a plain list of plug-ins. With a constant among them
    // readList() fails, and the elements are read one by one, so resolve can be called twice for
    // the same reference.
    if (json.list.empty())
        if (ParamPtr textures = readList(name, paramtype_object, json)) return textures;
    return readElements(name, json, [&](const JsonValue& item) { return readTexture(name, type, item); });
}

ParamPtr JsonParamReader::readChannels(const char* name, const JsonValue& json) const {
    auto channels = std::make_unique<MapChannelParam>(name);
    for (const JsonValue& item : json.items) {
        // Lets both ways of writing a channel, by position or by key, share the code below. The
        // caller has looked at the first item only, so a part may be absent here.
        const auto part = [&](const char* key, size_t i) {
            return isPlainChannel(item) ? &item.items[i] : item.find(key);
        };
        const JsonValue *number = part("channel", 0), *vertices = part("vertices", 1),
                        *faces = part("faces", 2);
        int channel = 0;
        if (!number || !get(*number, channel) || !vertices || !faces) return nullptr;
        ParamPtr points = readList(name, paramtype_vector, *vertices);
        ParamPtr corners = readList(name, paramtype_int, *faces);
        if (!points || !corners) return nullptr;
        channels->addChannel(newMapChannel(channel, *points, *corners));
    }
    return channels;
}

ParamPtr JsonParamReader::readMaterials(const char* name, const JsonValue& json) const {
    auto materials = std::make_unique<DefMtlMultiParam>(name);
    for (const JsonValue& item : json.items) {
        const JsonValue *id = item.find("id"), *material = item.find("material");
        int number = 0;
        PluginReference reference;
        // A material of null passes, as get() takes it for an empty reference; an absent key does
        // not.
        if (!id || !get(*id, number) || !material || !get(*material, reference)) return nullptr;
        materials->addMaterial(number, reference.plugin);
    }
    return materials;
}

ParamPtr JsonParamReader::readKeys(const KeloParameterListDesc::ParamDecl& decl,
                                   const JsonValue& json) const {
    std::vector<KeyFrame> frames;
    for (const JsonValue& key : json.items) {
        JsonValue number(JsonValue::number);
        const JsonValue* value = &number;
        double time = 0;
        // A key is [time, value]. With a number as its value, as in [5, 7], it was stored as two
        // plain doubles; with anything else, as in [5, [1, 0, 0]], it has two items.
        if (key.list.size() == 2) {
            time = key.list[0];
            number.value = key.list[1];
        } else if (key.items.size() == 2 && key.items[0].isNumber()) {
            time = key.items[0].value;
            value = &key.items[1];
        } else
            return nullptr;
        // Each frame is read by the full declaration, so a single value is wrapped for a list here
        // too. Keys within keys are refused, since read() would accept them.
        ParamPtr param = value->find("keys") ? nullptr : read(decl, *value);
        if (!param) return nullptr;
        frames.push_back({time, std::move(param)});
    }
    // Also catches "keys" that is no list or holds bare numbers, as both leave the loop above
    // without items.
    return frames.empty() ? nullptr : newKeyedParam(decl.name, std::move(frames));
}

ParamPtr JsonParamReader::readTexture(const char* name, KeloParameterType type, const JsonValue& json) const {
    if (isReference(json)) return readSingle(name, paramtype_object, json);
    size_t components = json.list.size();
    if (components == 4) return readSingle(name, paramtype_acolor, json);
    // Three numbers are a color, except for a vector texture, where they go on to the constant
    // type of the declaration.
    if (components == 3 && type != paramtype_texture_vector) return readSingle(name, paramtype_color, json);
    if (json.isNumber() && type == paramtype_texture)
        return fits<float>(json.value) ? newSingle(name, AColor(Color(float(json.value)))) : nullptr;
    return readSingle(name, constantType(type), json);
}

ParamPtr JsonParamReader::read(const KeloParameterListDesc::ParamDecl& decl, const JsonValue& json) const {
    if (isOutputType(decl.type)) return nullptr;
    if (const JsonValue* keys = json.find("keys")) return readKeys(decl, *keys);
    if (ParamPtr list = readNamedList(decl.name, json)) return list;
    // a list of frames such as [5, [1, 9], [20, 30]] is no channel, whose faces have three corners each
    const bool isSingleChannel =
        json.find("channel") || (isPlainChannel(json) && json.items[2].list.size() % 3 == 0);
    const bool lacksBrackets = decl.type == paramtype_list ? isSingleChannel : !json.isArray();
    // A count of 0 declares a list, and a single value may stand for a list of one: 5 is read
    // again as [5]. The wrapped value no longer lacks brackets, so this recurses once. Null stays
    // unwrapped.
    if (decl.count == 0 && lacksBrackets && json.kind != JsonValue::null) {
        JsonValue list(JsonValue::array);
        list.items.push_back(json);
        return read(decl, list);
    }
    // items[0] exists: an array gets this kind only when it holds something besides numbers, or by
    // the wrapping above. An empty one has the kind numbers.
    if (json.kind == JsonValue::array && (json.items[0].find("channel") || isPlainChannel(json.items[0])))
        return readChannels(decl.name, json);
    if (json.kind == JsonValue::array && json.items[0].find("material"))
        return readMaterials(decl.name, json);

    // With any other count, an array holds the components of one value, such as a color.
    bool list = decl.count == 0 && json.isArray();
    if (isTextureType(decl.type))
        return (this->*(list ? &JsonParamReader::readTextures : &JsonParamReader::readTexture))(
            decl.name, decl.type, json);
    // The outermost array becomes a nested list even if it holds only ints; arrays inside it go
    // through readOpen() and may become typed lists.
    if (decl.type == paramtype_list || decl.type == paramtype_unspecified)
        return json.isArray() ? readNested(decl.name, json) : readOpen(decl.name, json);
    return list ? readList(decl.name, decl.type, json) : readSingle(decl.name, decl.type, json);
}

} // namespace KUtils
