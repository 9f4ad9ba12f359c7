// Tables and list parameters by the name of their elements' kind.

#include "python/bindings.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>

using namespace KUtils;

namespace {

// Serves lists whose elements can be assigned in place. The plain functions below win the overload
// for the lists that go through a setter.
template<class T> void setElement(DefListParamBaseTyped<T>& list, const T& value, int i) {
    *list.elementAt(i) = value;
}
void setElement(DefTransformListParam& list, const Transform& value, int i) {
    list.setTransform(value, i, 0);
}
void setElement(DefStringListParam& list, const CharString& value, int i) {
    list.setString(value.c_str(), i, 0);
}
void setElement(DefPluginListParam& list, const PythonReference& object, int i) {
    // An empty entry of the table leaves the list's element as setCount() made it.
    if (!object) return;
    auto* plugin = toNative<PluginBase>(object.get(), sipType_PluginBase);
    if (!plugin) throw std::runtime_error("the table holds a plug-in that has been deleted");
    // Comes before the list takes the pointer, so that a script's plug-in is already held, or the
    // list already registered, when it refers to it.
    noteReference(list, object.get());
    list.setPlugin(i, plugin);
}

// The parameter stays in its unique_ptr until it is filled, so it is freed if an element throws,
// as a deleted plug-in does.
template<class Param, class Table> std::unique_ptr<Param> makeParam(const char* name, const Table& table) {
    auto param = std::make_unique<Param>(name);
    // Channels are appended one by one, so this parameter gets no count beforehand. The other
    // lists need their count first, because setElement() writes to elements that exist.
    if constexpr (std::is_same_v<Param, MapChannelParam>) {
        for (const KUtils::MapChannel& channel : table) param->addChannel(channel);
    } else {
        param->setCount(table.count(), 0);
        for (int i = 0; i < table.count(); i++) setElement(*param, table[i], i);
    }
    return param;
}

// Both functions return a new object that Python owns, so lendPart() and keepParameter() treat it
// as the script's.
struct Kind {
    std::string_view name;
    PyObject* (*newTable)(int count);
    PyObject* (*newParam)(const char* name, PyObject* table);
};

// The lambdas capture nothing and so convert to the plain function pointers of Kind. A further
// kind takes one row, provided that makeParam() can fill its parameter.
const Kind kinds[] = {
#define KIND(kind, Table, Param)                                                                             \
    {                                                                                                        \
        kind,                                                                                                \
            [](int count) {                                                                                  \
                auto table = std::make_unique<Table>();                                                      \
                table->setCount(count);                                                                      \
                return sipConvertFromNewType(table.release(), sipType_KUtils_##Table, nullptr);              \
            },                                                                                               \
            [](const char* text, PyObject* object) -> PyObject* {                                            \
                auto* table = toNative<Table>(object, sipType_KUtils_##Table);                               \
                if (!table) return nullptr;                                                                  \
                return sipConvertFromNewType(makeParam<Param>(text, *table).release(),                       \
                                             sipType_KUtils_##Param, nullptr);                               \
            }                                                                                                \
    }
    KIND("integer", IntTable, DefIntListParam),
    KIND("float", FloatTable, DefFloatListParam),
    KIND("color", ColorTable, DefColorListParam),
    KIND("acolor", AColorTable, DefAColorListParam),
    KIND("vector", VectorTable, DefVectorListParam),
    KIND("matrix", MatrixTable, DefMatrixListParam),
    KIND("transform", TransformTable, DefTransformListParam),
    KIND("plugin", PluginObjectTable, DefPluginListParam),
    KIND("mapChannel", MapChannelTable, MapChannelParam),
    KIND("string", StringTable, DefStringListParam),
#undef KIND
};

// Null comes with a ValueError set, which the callers pass on by returning null themselves. Names
// have to match exactly, including case.
const Kind* findKind(const char* name) {
    for (const Kind& kind : kinds)
        if (kind.name == name) return &kind;
    PyErr_Format(PyExc_ValueError, "there is no kind of list \"%s\"", name);
    return nullptr;
}

} // namespace

// The count is checked first: with a negative count and an unknown name, the error is about the
// count.
PyObject* createListForType(const char* name, int count) {
    const Kind* kind = isCount(count) ? findKind(name) : nullptr;
    return kind ? kind->newTable(count) : nullptr;
}

PyObject* createListParam(const char* name, const char* kindName, PyObject* table) {
    const Kind* kind = findKind(kindName);
    return kind ? kind->newParam(name, table) : nullptr;
}

// Reads the digits as the bits of a float, not as its value: "3f800000" gives 1.0. Text without
// digits gives 0.
float hexToFloat(const char* text) {
    // strtoul() leaves errno alone when it succeeds, so an old ERANGE would look like an overflow.
    errno = 0;
    const unsigned long value = std::strtoul(text, nullptr, 16);
    const bool fits = errno == 0 && value <= UINT32_MAX;
    // A number of more than 32 bits becomes one with all bits set, which as a float is a NaN.
    return std::bit_cast<float>(fits ? uint32_t(value) : UINT32_MAX);
}

PyObject* hexToList(const char* text, const char* kind) {
    constexpr size_t digits = 8;
    const std::string_view wanted = kind;
    // Refuses other kinds before anything is allocated or read.
    if (wanted != "integer" && wanted != "vector") {
        PyErr_Format(PyExc_ValueError, "numbers of the kind \"%s\" are not read", kind);
        return nullptr;
    }
    auto numbers = std::make_unique<IntTable>();
    // Counts whole groups of eight digits: 20 characters make room for 2 numbers, and the last 4
    // get none.
    numbers->setCount(int(std::strlen(text) / digits));
    fillIntTableFromHex(text, *numbers);
    if (wanted == "integer")
        return sipConvertFromNewType(numbers.release(), sipType_KUtils_IntTable, nullptr);
    auto vectors = std::make_unique<VectorTable>();
    // Rounds down as well: 7 numbers make 2 vectors and the seventh is dropped.
    vectors->setCount(numbers->count() / 3);
    // The y of vector 1 is number 3 * 1 + 1 = 4. Its bits are taken over as they are; a conversion
    // would turn 3f800000 into about a billion instead of 1.0.
    for (int i = 0; i < vectors->count(); i++)
        for (int axis = 0; axis < 3; axis++)
            (*vectors)[i][axis] = std::bit_cast<float>((*numbers)[3 * i + axis]);
    return sipConvertFromNewType(vectors.release(), sipType_KUtils_VectorTable, nullptr);
}
