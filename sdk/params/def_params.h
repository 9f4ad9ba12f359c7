/*
 * Builds parameters by stacking ValueParam, which maps typed getters and setters to at and store,
 * on a store that holds one value or a table of values. Constants also mix in a texture over their
 * own value, so they can be handed out where a plug-in is asked for. Lists keep a count of open
 * levels and tell their length only while that count is zero. Clones go through the copy
 * constructors, which give texts storage of their own.
 */
#pragma once

// Parameters that hold one value, a plug-in, or a list of either. The host makes them, hands them to a
// plug-in instance and deletes them.

#include "sdk/params/param_texture.h"
#include "sdk/params/param_values.h"

namespace KUtils {

template<class T> class SingleValue : public DefParamBase {
public:
    using Value = T;

    // V is deduced from the argument, so a DefStringParam can be built straight from a const char*
    // without the caller making a CharString.
    template<class V = T>
    SingleValue(const char* name, const V& value, bool copyName = true)
        : DefParamBase(name, copyName), value(value) {}
    SingleValue(const SingleValue& other) : DefParamBase(other), value(other.value) { unshare(value); }

protected:
    // The index is ignored, here and in store: a read or write at any index, even -1, reaches the
    // one value.
    const T* at(int) const { return &value; }
    void store(const T& newValue, int) { value = newValue; }

private:
    T value;
};

class DefStringParam : public ValueParam<SingleValue<CharString>> {
public:
    using ValueParam::ValueParam;
    KeloPluginParameter* clone() override { return new DefStringParam(*this); }
};

class DefPluginParam : public ValueParam<SingleValue<PluginReference>> {
public:
    // copyName covers only the parameter's name. outputName is kept as a bare pointer, so its text
    // must outlive this parameter and its clones.
    DefPluginParam(const char* name, PluginBase* plugin, const char* outputName = nullptr,
                   bool copyName = true)
        : ValueParam(name, PluginReference{plugin, outputName}, copyName) {}
    KeloPluginParameter* clone() override { return new DefPluginParam(*this); }
};

template<class T>
class DefConstantParam
    : public WithInterfaces<ValueParam<SingleValue<T>>, ParamTexture<DefConstantParam<T>, T>> {
public:
    using WithInterfaces<ValueParam<SingleValue<T>>, ParamTexture<DefConstantParam<T>, T>>::WithInterfaces;
    KeloPluginParameter* clone() override { return new DefConstantParam(*this); }
    // Hands out the parameter itself so that the caller can query it for a texture interface. The
    // output name is not written, so the caller's variable keeps what it had.
    PluginBase* getObject(int, double, const char**) override { return this; }
    static double timeOf(KeloContext&) { return 0; }
};

using DefIntParam = DefConstantParam<int>;
using DefBoolParam = DefIntParam;
using DefFloatParam = DefConstantParam<float>;
using DefDoubleParam = DefConstantParam<double>;
using DefRealParam = DefDoubleParam;
using DefVectorParam = DefConstantParam<Vector>;
using DefColorParam = DefConstantParam<Color>;
using DefAColorParam = DefConstantParam<AColor>;
using DefMatrixParam = DefConstantParam<Matrix>;
using DefTransformParam = DefConstantParam<TraceTransform>;

// Readers must open a list before they read elements. These lists are flat, so opening selects nothing.
class DefListParamBase : public DefParamBase {
public:
    using DefParamBase::DefParamBase;
    // Each call needs its closeList, although the handle is null: the level is what getCount looks
    // at.
    ListHandle openList(int) override {
        ++level;
        return nullptr;
    }
    void closeList(ListHandle) override { --level; }

protected:
    int level = 0;
};

template<class T> class ValueList : public DefListParamBase {
public:
    using Value = T;
    using DefListParamBase::DefListParamBase;
    ValueList(const ValueList& other) : DefListParamBase(other), items(other.items) {
        for (T& item : items) unshare(item);
    }

    int getCount(double) override { return level == 0 ? items.count() : -1; }
    // Does not check i against the count, unlike at.
    T* elementAt(int i) { return &items[i]; }

protected:
    const T* at(int i) const { return i >= 0 && i < items.count() ? &items[i] : nullptr; }
    // Stores value i; an index outside the list appends. A list of texts has to be given its count before.
    void store(const T& value, int i) {
        // On an empty list, store(5, 3) puts the 5 at index 0, not 3. An index of -1 is thus a
        // plain append.
        if (at(i))
            items[i] = value;
        else if (!std::is_same_v<T, CharString>)
            items.append(value);
    }

    Table<T> items;
};

template<class T> class DefListParamBaseTyped : public ValueParam<ValueList<T>> {
public:
    using ValueParam<ValueList<T>>::ValueParam;
    KeloPluginParameter* clone() override { return new DefListParamBaseTyped(*this); }

    IntList getIntList(double) override { return view<int>(); }
    FloatList getFloatList(double) override { return view<float>(); }
    VectorList getVectorList(double) override { return view<Vector>(); }
    ColorList getColorList(double) override { return view<Color>(); }

    // A negative count is taken as 0.
    void setCount(int count, double) override { this->items.setCount(std::max(count, 0), 1); }
    void reserve(int count, double) override { // leaves the list empty
        this->items.setCount(std::max(count, 0), 1);
        this->items.setCount(0);
    }

private:
    template<class V> RefList<V> view() {
        // A view points into items, so it exists only for the list's own type: an int list gives
        // an empty FloatList rather than converted numbers.
        if constexpr (std::is_same_v<V, T>)
            if (this->items.count() > 0) return {this->items.data(), this->items.count()};
        return {};
    }
};

using DefIntListParam = DefListParamBaseTyped<int>;
using DefBoolListParam = DefIntListParam;
using DefFloatListParam = DefListParamBaseTyped<float>;
using DefVectorListParam = DefListParamBaseTyped<Vector>;
using DefColorListParam = DefListParamBaseTyped<Color>;
using DefAColorListParam = DefListParamBaseTyped<AColor>;
using DefMatrixListParam = DefListParamBaseTyped<Matrix>;
using DefTransformListParam = DefListParamBaseTyped<TraceTransform>;
using DefStringListParam = DefListParamBaseTyped<CharString>;

class DefPluginListParam : public DefListParamBaseTyped<PluginReference> {
public:
    using DefListParamBaseTyped::DefListParamBaseTyped;
    // Needed although the base has a clone: that one would build a plain DefListParamBaseTyped and
    // lose the setCount and reserve of this class.
    KeloPluginParameter* clone() override { return new DefPluginListParam(*this); }

    void setCount(int count, double) override { // that many empty entries, whatever was there
        items.setCount(0);
        items.setCount(std::max(count, 0), 1);
        std::fill(items.begin(), items.end(), PluginReference{});
    }
    // A call through the settable interface keeps the entries, whereas the overload with one
    // argument empties the list.
    void reserve(int, double) override {}

    // The qualified call gets past the override above, which does nothing.
    void reserve(int count) { DefListParamBaseTyped::reserve(count, 0); }
    void addPlugin(PluginBase* plugin, const char* outputName = nullptr) {
        items.append({plugin, outputName});
    }
    // Goes through store, so an i outside the list appends: with one entry present, setPlugin(1,
    // p) makes a second.
    void setPlugin(int i, PluginBase* plugin, const char* outputName = nullptr) {
        setObject(plugin, outputName, i, 0);
    }
};

} // namespace KUtils
