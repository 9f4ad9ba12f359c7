// The texts, numbers and images by which plug-ins describe themselves to GPU engines.

#include <kelo/gpu_source.h>
#include <kelo/plugin.h>

#include <algorithm>
#include <clocale>
#include <cstdarg>
#include <cstring>
#include <map>

namespace KUtils {

// --- ShaderSource

void ShaderSource::printf(const char* format, ...) {
    // The locale object is made once and kept. uselocale switches the calling thread alone, so
    // numbers get a decimal point whatever locale the program runs in: a German one would print
    // 0.5 as "0,5", which breaks shader text. The thread's former locale has to be put back before
    // returning.
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    const locale_t current = uselocale(plain);
    va_list arguments, again;
    va_start(arguments, format);
    // The first vsnprintf only measures, but it uses up its argument list, so the second needs a
    // copy taken beforehand.
    va_copy(again, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, arguments);
    // A failed measurement gives a negative length, which becomes an empty line and so adds
    // nothing.
    std::string line(size_t(std::max(length, 0)), 0);
    std::vsnprintf(line.data(), line.size() + 1, format, again);
    va_end(again);
    va_end(arguments);
    uselocale(current);
    append(line.c_str());
}

void ShaderSource::append(const char* added) {
    // Each round takes one piece up to and including its line break: "a\n\nb" gives "a\n", "\n"
    // and "b". Tabs go before a piece only where a line starts, so a line put together by several
    // calls is indented once, and empty lines get no tabs.
    for (const char* end; added && *added; added = end) {
        end = std::strchr(added, '\n');
        end = end ? end + 1 : added + std::strlen(added);
        const bool startsLine = text.empty() || text.back() == '\n';
        if (startsLine && *added != '\n') text.append(size_t(std::max(indentation, 0)), '\t');
        text.append(added, end);
    }
}

// The copy lets a source be appended to itself; without it the loop would read from a string that
// grows under it.
void ShaderSource::append(const ShaderSource& other) { append(std::string(other.text).c_str()); }

const char* ShaderSource::getText() const { return text.empty() ? nullptr : text.c_str(); }

// Keeps the first function of a name, as two of one name would not compile.
void ShaderSource::addFunction(const char* name, const char* functionText) {
    if (name && findFunctionIndex(name) < 0) functions.push_back({name, functionText ? functionText : ""});
}
void ShaderSource::addFunction(const char* name, const ShaderSource& source) {
    // Only the text is taken over. Functions registered in source stay behind;
    // appendShaderSourceFunctions brings those.
    addFunction(name, source.text.c_str());
}

int ShaderSource::findFunctionIndex(const char* name) const {
    // A null name is looked up as the empty one, since a string_view cannot be made from null.
    auto found = std::ranges::find(functions, std::string_view(name ? name : ""), &Named::name);
    return found == functions.end() ? -1 : int(found - functions.begin());
}

const char* ShaderSource::getFunctionText(int i) const {
    return i >= 0 && i < getNumFunctions() ? functions[size_t(i)].text.c_str() : nullptr;
}

void ShaderSource::appendShaderSourceFunctions(const ShaderSource& other) {
    if (&other == this) return;
    for (const Named& function : other.functions) addFunction(function.name.c_str(), function.text.c_str());
}

CharString ShaderSource::getFunctionsSource() const {
    std::string all;
    // The texts are joined in the order of adding with nothing between them, so a function should
    // be added after those it calls.
    for (const Named& function : functions) all += function.text;
    return all.c_str();
}

void ShaderSource::printReference(const char* kind, PluginBase* object, const char* parameter) {
    auto* plugin = dynamic_cast<Plugin*>(object);
    // An object that is no Plugin, or has no name, is written with an empty name. The cast to
    // uint8_t below matters where char is signed: bytes from 128 up, as in UTF-8 names, would
    // otherwise count as negative and be replaced.
    std::string name = plugin && plugin->getName() ? plugin->getName() : "";
    // A line break would end the statement.
    std::ranges::replace_if(
        name, [](char c) { return uint8_t(c) < ' '; }, '_');
    printf("%s %s %s\n", kind, name.c_str(), parameter);
}

const char* ShaderSource::getScopeParamIdent(const char* name) const {
    auto found = std::ranges::find(scopeIdents, std::string_view(name ? name : ""), &Named::name);
    return found == scopeIdents.end() ? nullptr : found->text.c_str();
}

void ShaderSource::setScopeParamIdent(const char* name, const char* ident) {
    // Removing the old entry first keeps one entry for a name, and makes a null ident delete it.
    std::erase_if(scopeIdents, [&](const Named& known) { return known.name == name; });
    if (ident) scopeIdents.push_back({name, ident});
}

// --- OCLData

struct OCLData::Registries {
    // A named stretch of floats. It is kept as an index rather than a pointer, so it still fits
    // after the vector has grown or the registries were copied.
    struct FloatArray {
        std::string name;
        int offset, count;
    };

    const FloatArray* find(const char* name) const {
        auto found = std::ranges::find(arrays, std::string_view(name ? name : ""), &FloatArray::name);
        return found == arrays.end() ? nullptr : &*found;
    }
    OCLBitmapTable& table() { return given ? *given : own; }

    // Adds the bitmap unless the table has an equal one, and returns its index there.
    template<class Same> int add(const OCLBitmap& bitmap, Same same) {
        OCLBitmapTable& all = table();
        // Without a match the index equals the count, which is the place where append puts the new
        // bitmap.
        int index = int(std::ranges::find_if(all, same) - all.begin());
        if (index == all.count()) all.append(bitmap);
        // An index is listed once however often it is requested, because getSource writes one
        // kernel parameter for each entry.
        if (std::ranges::find(bitmaps, index) == bitmaps.end()) bitmaps.push_back(index);
        return index;
    }

    std::vector<float> floats;
    std::vector<FloatArray> arrays;
    std::vector<std::string> includes;
    std::vector<int> bitmaps; // those requested here, as indexes in table()
    std::vector<Loss> losses;
    // A map does not move its strings when others are inserted, so pointers from
    // getBitmapIdentifier outlast later calls.
    std::map<int, std::string> identifiers;
    OCLBitmapTable* given = nullptr; // the engine's table; null: own is used
    OCLBitmapTable own;
};

OCLData::OCLData(OCLBitmapTable* table) : registries(new Registries) { registries->given = table; }
// The copy has its own lists but points to the same engine table, so the bitmap indexes it took
// over still fit.
OCLData::OCLData(const OCLData& other) : registries(new Registries(*other.registries)) {}
OCLData& OCLData::operator=(const OCLData& other) {
    *registries = Registries(*other.registries);
    return *this;
}
OCLData::~OCLData() = default;

// The table keeps its bitmaps, as other data may hold indexes into it. Losses and identifiers stay
// too.
void OCLData::freeMem() {
    registries->floats.clear();
    registries->arrays.clear();
    registries->includes.clear();
    registries->bitmaps.clear();
}

int OCLData::addFloat(float value) {
    registries->floats.push_back(value);
    return getNumFloats() - 1;
}

// Null values or a count of zero still register the name, with length 0. If a name is added twice,
// both arrays are stored and lookups find the first.
int OCLData::addFloatArray(const char* name, const float* values, int count) {
    const int offset = getNumFloats();
    if (values && count > 0) registries->floats.insert(registries->floats.end(), values, values + count);
    registries->arrays.push_back({name ? name : "", offset, getNumFloats() - offset});
    return offset;
}

int OCLData::getFloatArrayOffset(const char* name) const {
    const auto* array = registries->find(name);
    return array ? array->offset : -1;
}

const float* OCLData::getFloatArray(const char* name, int& count) const {
    const auto* array = registries->find(name);
    count = array ? array->count : 0;
    // The pointer holds until floats are added or freed, as the vector may then move.
    return array ? registries->floats.data() + array->offset : nullptr;
}

const float* OCLData::getFloats() const { return registries->floats.data(); }
int OCLData::getNumFloats() const { return int(registries->floats.size()); }

void OCLData::addIncludeFile(const char* name) {
    auto& includes = registries->includes;
    if (name && std::ranges::find(includes, name) == includes.end()) includes.push_back(name);
}
int OCLData::getNumIncludeFiles() const { return int(registries->includes.size()); }
const char* OCLData::getIncludeFile(int i) const {
    return i >= 0 && i < getNumIncludeFiles() ? registries->includes[size_t(i)].c_str() : nullptr;
}

int OCLData::addBitmapFile(const char* path, float gamma, int flags) {
    OCLBitmap bitmap;
    bitmap.fileName = path;
    bitmap.gamma = gamma;
    bitmap.colorTransform = flags;
    return registries->add(bitmap, [&](const OCLBitmap& known) {
        return !known.inMemory && known.fileName == path && known.gamma == gamma &&
               known.colorTransform == flags;
    });
}

int OCLData::addBitmapFile(const uint32_t* pixels, int width, int height, float gamma, const char* name,
                           int flags) {
    // Widening before the multiplication matters: 65536 by 65536 does not fit an int. Null pixels
    // or an empty size give a bitmap of 0 by 0.
    const size_t count = pixels && width > 0 && height > 0 ? size_t(width) * size_t(height) : 0;
    OCLBitmap bitmap;
    bitmap.fileName = name;
    bitmap.gamma = gamma;
    bitmap.colorTransform = flags;
    bitmap.inMemory = 1;
    bitmap.bufferWidth = count ? width : 0;
    bitmap.bufferHeight = count ? height : 0;
    // The pixels are copied, so the caller may free its own after the call. The shared pointer
    // keeps buffer valid in the table's entry once this local bitmap is gone.
    bitmap.ownBuffer = std::make_shared<std::vector<uint32_t>>(pixels, pixels + count);
    bitmap.buffer = bitmap.ownBuffer->data();
    // The height needs no comparison: equal widths and equally many pixels imply it. Entries
    // marked inMemory must have ownBuffer set, as it is dereferenced here.
    return registries->add(bitmap, [&](const OCLBitmap& known) {
        return known.inMemory && known.fileName == name && known.gamma == gamma &&
               known.colorTransform == flags && known.bufferWidth == bitmap.bufferWidth &&
               *known.ownBuffer == *bitmap.ownBuffer;
    });
}

int OCLData::getNumBitmapFiles() const { return int(registries->bitmaps.size()); }
// Here i counts the bitmaps requested through this object, while the result is an index in the
// table.
int OCLData::getBitmapFile(int i) const {
    return i >= 0 && i < getNumBitmapFiles() ? registries->bitmaps[size_t(i)] : -1;
}

const char* OCLData::getBitmapIdentifier(int index) {
    std::string& identifier = registries->identifiers[index];
    // The spelling must match the parameter names that getSource writes.
    if (identifier.empty()) identifier = "bitmap" + std::to_string(index);
    return identifier.c_str();
}

void OCLData::addLoss(KeloPlugin& plugin, const std::string& how) {
    registries->losses.push_back({plugin.getPluginTypeName(), plugin.getName() ? plugin.getName() : "", how});
}
const std::vector<OCLData::Loss>& OCLData::getLosses() const { return registries->losses; }

// Writes the kernel's parameters for this data: the floats first, then the bitmaps in the order of
// registration.
int OCLData::getSource(const char* name, ShaderSource& source) const {
    // One name asks for the parameters' declaration, the other for the arguments of the call. Both
    // must list the same things in the same order, as arguments are matched by position. Each
    // entry begins with a comma, so something must already stand before it in the kernel's list.
    const bool definition = name && !std::strcmp(name, "specificParamsDefinition");
    // Any other name, or null, returns 0 and leaves source untouched.
    if (!definition && (!name || std::strcmp(name, "specParamsCallList") != 0)) return 0;
    if (getNumFloats() > 0) source.append(definition ? ", __global float *mtlData" : ", mtlData");
    for (int index : registries->bitmaps)
        source.printf(definition ? ", __read_only image2d_t bitmap%d" : ", bitmap%d", index);
    return 1;
}

int RTTexInterface::getRTTexInterfaceSource(PluginInterface* texture, const char* output,
                                            const char* variable, const char* mode, ShaderSource& source,
                                            OCLData& data) {
    auto* writer = queryInterface<RTTexInterface>(texture ? texture->getPlugin() : nullptr);
    return writer ? writer->writeSource(output, variable, mode, source, data) : 0;
}

} // namespace KUtils

const KeloRevision* getKeloRevision1() {
    static constexpr KeloRevision revision = {{1, 0, 0, 1, 0, 0, 0, 0}};
    return &revision;
}
