/*
 * Turns parameters into bytes and back. appendParam writes the type, the number of key frames and
 * then a time and the data for each frame; data is a count, -1 for a single value, followed by the
 * elements. In a nested list a type and data of its own follow for each element. Reader takes the
 * same sequence apart, but gets the outermost type from its caller. Numbers are copied as they lie
 * in memory, so both sides need the same byte order and type sizes.
 */
#include "core/params/param_bytes.h"

#include "core/params/keyed_params.h"
#include "core/params/param_copy.h"

#include <cstdint>
#include <cstring>

namespace KUtils {

namespace {

// Limits the recursion of getData, so that deeply nested bytes cannot use up the stack.
constexpr int deepestList = 16;

template<class T>
constexpr bool isPlain = std::is_trivially_copyable_v<T> && !std::is_same_v<T, PluginReference>;
// Padding has no defined contents, so equal transforms written whole could give different bytes.
template<> constexpr bool isPlain<TraceTransform> = false; // has padding before its offset

class Writer {
public:
    explicit Writer(std::string& out) : out(out) {}

    void put(const void* data, size_t size) { out.append(static_cast<const char*>(data), size); }
    template<class T>
    requires isPlain<T>
    void put(const T& value) { put(&value, sizeof value); }
    void put(const TraceTransform& value) {
        put(value.m);
        put(value.offs);
    }
    void put(const char* text) {
        // Null is written like an empty text and comes back as one. There is no terminator: "ab"
        // becomes the length 2 and two characters.
        uint32_t length = text ? uint32_t(std::strlen(text)) : 0;
        put(length);
        put(text, length);
    }
    void put(const CharString& text) { put(text.c_str()); }
    void put(const PluginReference& reference) {
        // A pointer means nothing once stored, so the instance ID is written, which the manager
        // turns back into a plug-in on reading. Without a plug-in it is 0.
        KeloPlugin* plugin = getKeloPlugin(reference.plugin);
        put(uint64_t(plugin ? plugin->instanceID : 0));
        put(reference.outputName);
    }

    void putData(KeloPluginParameter& param, double time) {
        // The copy is made for this key's time, so putNested can read it at time 0.
        if (isNestedList(param, time)) return putNested(*copyNestedList(param, time));
        int count = param.getCount(time);
        size_t elements = count < 0 ? 1 : size_t(count);
        put(int32_t(count));
        withValueType(storedType(param, 0, time), [&]<class T>() {
            if constexpr (isPlain<T>) {
                // Plain elements are written as one block, the form in which getList copies them
                // back.
                std::vector<T> values(elements);
                copyElements(param, time, values.data(), int(elements));
                put(values.data(), sizeof(T) * values.size());
            } else {
                for (size_t i = 0; i < elements; i++) put(valueOf<T>(param, int(i), time));
            }
        });
    }

private:
    void putNested(NestedListParam& list) {
        put(int32_t(list.size()));
        for (size_t i = 0; i < list.size(); i++) {
            put(uint32_t(isNestedList(list[i], 0) ? paramtype_list : storedType(list[i], 0, 0)));
            putData(list[i], 0);
        }
    }

    std::string& out;
};

class Reader {
public:
    Reader(const char* name, const void* bytes, uint64_t size, PluginManager& manager)
        : name(name), at(static_cast<const char*>(bytes)), left(size), manager(manager) {}

    ParamPtr getParam(KeloParameterType type) {
        uint32_t keys = get<uint32_t>();
        // A key frame takes at least 12 bytes, a time and a count. With 40 bytes left, more than 3
        // keys are refused before anything is read for them.
        if (keys == 0 || keys > left / (sizeof(double) + sizeof(int32_t))) return nullptr;
        std::vector<KeyFrame> frames;
        for (uint32_t i = 0; i < keys; i++) {
            double time = get<double>();
            ParamPtr value = getData(type, 0);
            // NaN has no place in an order, and the key frames are sorted and searched by time.
            if (!value || failed || std::isnan(time)) return nullptr;
            frames.push_back({time, std::move(value)});
        }
        // A single key is no animation, so its value is returned by itself and its time is
        // dropped.
        return keys == 1 ? std::move(frames[0].value) : newKeyedParam(name, std::move(frames));
    }

private:
    template<class T> T get() {
        // Zeroed first, so a read past the end gives zero and not random contents.
        T value{};
        getInto(value);
        return value;
    }
    const char* take(uint64_t size) {
        // Once set, failed stays set and later reads take nothing, so callers can test it once
        // after several reads.
        if (size > left) failed = true;
        if (failed) return nullptr;
        left -= size;
        return std::exchange(at, at + size);
    }
    template<class T>
    requires isPlain<T>
    void getInto(T& value) {
        if (const char* from = take(sizeof value)) std::memcpy(&value, from, sizeof value);
    }
    void getInto(TraceTransform& value) {
        getInto(value.m);
        getInto(value.offs);
    }
    void getInto(CharString& text) { text = getText().c_str(); }
    void getInto(PluginReference& reference) {
        reference.plugin = manager.getPlugin(get<uint64_t>());
        std::string output = getText();
        // outputName is a bare pointer and the text read here ends with this function, so the name
        // is looked up among the plug-in's declarations. If it is not found, outputName keeps its
        // initial value.
        const ParamDecl* decl = output.empty() ? nullptr : findDeclaration(reference.plugin, output.c_str());
        if (decl) reference.outputName = decl->name; // the declaration's text lives as long as the plug-in
    }
    std::string getText() {
        uint32_t length = get<uint32_t>();
        const char* text = take(length);
        return text ? std::string(text, length) : std::string();
    }

    ParamPtr getData(KeloParameterType type, int depth) {
        int32_t count = get<int32_t>();
        if (failed || count < -1 || depth > deepestList) return nullptr;
        // For a texture type the bytes also say what the values are: once after the count of a
        // single value, or ahead of each element of a list.
        if (type == paramtype_list || (isTextureType(type) && count >= 0))
            return getNested(type, count, depth);
        if (isTextureType(type)) type = KeloParameterType(get<uint32_t>());
        ParamPtr param;
        withValueType(type, [&]<class T>() {
            if (count == -1)
                param = newSingle(name, get<T>());
            else if (uint64_t(count) <= left / smallest<T>)
                param = getList<T>(count);
        });
        // param is also null when the type has no value type or the count was too large; callers
        // treat that as failure.
        return failed ? nullptr : std::move(param);
    }
    template<class T> ParamPtr getList(int count) {
        auto list = newList<T>(name, count);
        if constexpr (isPlain<T>) {
            // The block is copied in one go from the first element on. An empty list has no
            // element 0 to ask for.
            if (const char* from = take(sizeof(T) * uint64_t(count)); from && count)
                std::memcpy(static_cast<void*>(list->elementAt(0)), from, sizeof(T) * size_t(count));
        } else {
            for (int i = 0; i < count && !failed; i++) getInto(*list->elementAt(i));
        }
        return list;
    }
    // The fewest bytes that an element takes.
    template<class T>
    static constexpr uint64_t smallest = std::is_same_v<T, CharString> ? sizeof(uint32_t)
                                         : std::is_same_v<T, PluginReference>
                                             ? sizeof(uint64_t) + sizeof(uint32_t)
                                         : std::is_same_v<T, TraceTransform>
                                             ? sizeof(Matrix) + sizeof(TracePoint)
                                             : sizeof(T);

    ParamPtr getNested(KeloParameterType type, int32_t count, int depth) {
        // Each element starts with its type, so it takes at least four bytes.
        if (count < 0 || uint64_t(count) > left / sizeof(uint32_t)) return nullptr;
        auto list = std::make_unique<NestedListParam>(name);
        for (int i = 0; i < count; i++) {
            auto elementType = KeloParameterType(get<uint32_t>());
            ParamPtr element;
            if (type == paramtype_list)
                element = getData(elementType, depth + 1);
            else
                withValueType(elementType, [&]<class T>() { element = newSingle(name, get<T>()); });
            if (!element || failed) return nullptr;
            list->add(std::move(element));
        }
        // Only the outermost list is turned into a known class; inner ones stay nested lists,
        // which kindOf needs to recognise the entries.
        return depth == 0 ? asKnownList(std::move(list)) : std::move(list);
    }

    const char* name;
    const char* at;
    uint64_t left;
    bool failed = false;
    PluginManager& manager;
};

} // namespace

void appendParam(std::string& bytes, KeloPluginParameter& param) {
    Writer writer(bytes);
    std::vector<double> times = keyTimes(param);
    // A parameter without key frames is written as one key at time 0, which getParam unwraps
    // again. An int 7 thus becomes its type, 1 key, time 0, count -1 and 7.
    if (times.empty()) times = {0};
    // Written once from the first key and used for all frames when reading.
    writer.put(uint32_t(isNestedList(param, times[0]) ? paramtype_list : storedType(param, 0, times[0])));
    writer.put(uint32_t(times.size()));
    for (double time : times) {
        writer.put(time);
        writer.putData(param, time);
    }
}

ParamPtr readParam(const char* name, KeloParameterType type, const void* bytes, int size,
                   PluginManager& manager) {
    // The bytes must begin after the type that appendParam wrote, which the caller passes as type.
    // Size -1 means that the length is not known: the limit is then the largest uint64_t, so the
    // data has to be complete.
    if (!bytes || size < -1) return nullptr;
    return Reader(name, bytes, size < 0 ? UINT64_MAX : uint64_t(size), manager).getParam(type);
}

} // namespace KUtils
