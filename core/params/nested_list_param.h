/*
 * Stores parameters in order and passes each read on to one of them. The number of lists now open
 * decides which one: with none open the index picks the element, otherwise the element chosen by
 * the first openList answers and gets the index itself. Deeper opens and closes go to that
 * element, so a nested list in it keeps its own level. This selection is part of the object, so
 * opens and closes must balance and two readers cannot have different elements open at once.
 */
#pragma once

// A list whose elements are parameters themselves, lists included.

#include "core/params/typed_params.h"
#include "sdk/params/nested_params.h"

namespace KUtils {

// After openList(i), element i answers all calls until closeList. Before it, elements that are single values
// are read by their index.
class NestedListParam : public DefParamBase {
public:
    using DefParamBase::DefParamBase;

    // Takes ownership. The element must not be null, as reads use it without a test.
    void add(ParamPtr element) { elements.push_back(std::move(element)); }
    size_t size() const { return elements.size(); }
    // Does not check the index and ignores which element is open.
    KeloPluginParameter& operator[](size_t i) const { return *elements[i]; }

    ListHandle openList(int i) override {
        // With one list open already, this call is meant for a list inside the selected element.
        if (level++ > 0) return at(0, [&](auto& e, int) { return e.openList(i); });
        // An index out of range is kept too and the level has still risen: null is returned, and
        // reads give empty values until closeList.
        selected = i;
        return i >= 0 && size_t(i) < elements.size() ? this : nullptr;
    }
    void closeList(ListHandle list) override {
        // Lowered before the test, so the close that matches the first openList stays here and
        // earlier ones go to the element.
        if (--level > 0)
            at(0, [&](auto& e, int) {
                // The 0 returned below is not used; at needs a result type that {} can make, which
                // void is not.
                e.closeList(list);
                return 0;
            });
    }
    int getCount(double t) override {
        // Once an element is open, its own count is returned, which is -1 for a single value.
        return level ? at(0, [&](auto& e, int) { return e.getCount(t); }) : int(elements.size());
    }
    int getInt(int i, double t) override {
        return at(i, [&](auto& e, int i) { return e.getInt(i, t); });
    }
    float getFloat(int i, double t) override {
        return at(i, [&](auto& e, int i) { return e.getFloat(i, t); });
    }
    double getDouble(int i, double t) override {
        return at(i, [&](auto& e, int i) { return e.getDouble(i, t); });
    }
    int getBool(int i, double t) override {
        return at(i, [&](auto& e, int i) { return e.getBool(i, t); });
    }
    Vector getVector(int i, double t) override {
        return at(i, [&](auto& e, int i) { return e.getVector(i, t); });
    }
    Color getColor(int i, double t) override {
        return at(i, [&](auto& e, int i) { return e.getColor(i, t); });
    }
    AColor getAColor(int i, double t) override {
        return at(i, [&](auto& e, int i) { return e.getAColor(i, t); });
    }
    Matrix getMatrix(int i, double t) override {
        return at(i, [&](auto& e, int i) { return e.getMatrix(i, t); });
    }
    TraceTransform getTransform(int i, double t) override {
        return at(i, [&](auto& e, int i) { return e.getTransform(i, t); });
    }
    const char* getString(int i, double t) override {
        return at(i, [&](auto& e, int i) { return e.getString(i, t); });
    }
    PluginBase* getObject(int i, double t, const char** output) override {
        return at(i, [&](auto& e, int i) { return e.getObject(i, t, output); });
    }
    IntList getIntList(double t) override {
        return inside([&](auto& e) { return e.getIntList(t); });
    }
    FloatList getFloatList(double t) override {
        return inside([&](auto& e) { return e.getFloatList(t); });
    }
    VectorList getVectorList(double t) override {
        return inside([&](auto& e) { return e.getVectorList(t); });
    }
    ColorList getColorList(double t) override {
        return inside([&](auto& e) { return e.getColorList(t); });
    }
    KeloParameterType getType(int i, double t) override {
        // A negative index asks for the type of the whole parameter.
        if (level == 0 && i < 0) return paramtype_list;
        return at(i, [&](auto& e, int i) {
            // With nothing open, an element that has a count shows up as a list, not as the type
            // of its contents, so the reader knows to open it.
            return level == 0 && e.getCount(t) >= 0 ? paramtype_list : e.getType(i, t);
        });
    }

private:
    // Calls read with the element that answers for index i, and with the index to ask it for.
    template<class Read>
    auto at(int i, Read read) -> decltype(read(std::declval<KeloPluginParameter&>(), i)) {
        // In {{1, 2}, {3, 4}}, openList(1) followed by getInt(0, t) asks element 1 for its index 0
        // and gives 3. With nothing open, getInt(1, t) on {5, 6} asks element 1 for index 0 and
        // gives 6.
        int element = level ? selected : i;
        // Out of range gives a value-initialised result, such as 0 or a null pointer.
        if (element < 0 || size_t(element) >= elements.size()) return {};
        return read(*elements[size_t(element)], level ? i : 0);
    }
    template<class Read> auto inside(Read read) -> decltype(read(std::declval<KeloPluginParameter&>())) {
        // Whole lists can be read only from an open element; before that the result is empty.
        if (level == 0) return {};
        return at(0, [&](auto& e, int) { return read(e); });
    }

    std::vector<ParamPtr> elements;
    int selected = 0, level = 0;
};

// Lists of mapping channels {number, vertices, faces} and of materials {id, material} have parameter classes
// of their own, which asKnownList makes.
enum class NestedKind { mapChannels, materials, other };
MapChannel newMapChannel(int number, KeloPluginParameter& vertices, KeloPluginParameter& faces);
NestedKind kindOf(const NestedListParam&);
// Takes over the list and returns either that same object or a new parameter of a known class.
ParamPtr asKnownList(std::unique_ptr<NestedListParam>);

} // namespace KUtils
