#pragma once

// Reads the values of parameters of any class, for code that stores or sends them.

#include "core/params/nested_list_param.h"

#include <kelo/plugin.h>

namespace KUtils {

using ParamDecl = KeloParameterListDesc::ParamDecl;

// What the plug-in's type declares under that name, or null.
const ParamDecl* findDeclaration(PluginBase* plugin, const char* name);

// The parameters that the plug-in was given, in the order of declaration; without outputs.
std::vector<KeloPluginParameter*> givenParameters(Plugin&);

// The type of what element i holds: for a texture parameter, that of the plug-in or the constant in it.
KeloParameterType storedType(KeloPluginParameter&, int i, double time);

inline bool isNestedList(KeloPluginParameter& param, double time) {
    return param.getCount(time) >= 0 &&
           (param.getType(0, time) == paramtype_list || param.getType(-1, time) == paramtype_list);
}
std::unique_ptr<NestedListParam> copyNestedList(KeloPluginParameter&, double time);

// Copies the count elements of a list to values, all at once where the parameter has them in one piece.
template<class T> void copyElements(KeloPluginParameter& param, double time, T* values, int count) {
    auto copyWhole = [&](const auto& list) {
        if (list.count() != count) return false;
        std::ranges::copy(list, values);
        return true;
    };
    if constexpr (std::is_same_v<T, int>)
        if (copyWhole(param.getIntList(time))) return;
    if constexpr (std::is_same_v<T, float>)
        if (copyWhole(param.getFloatList(time))) return;
    if constexpr (std::is_same_v<T, Vector>)
        if (copyWhole(param.getVectorList(time))) return;
    if constexpr (std::is_same_v<T, Color>)
        if (copyWhole(param.getColorList(time))) return;
    for (int i = 0; i < count; i++) values[i] = valueOf<T>(param, i, time);
}

// The times at which a copy of an animated parameter needs its values; empty for all others.
std::vector<double> keyTimes(KeloPluginParameter&);

// Calls visit(object, output) for each plug-in that the parameter refers to at one time, also from nested
// lists.
template<class Visit> void forEachReference(KeloPluginParameter& parameter, double time, const Visit& visit) {
    const auto visitElement = [&](int i) {
        const char* output = nullptr;
        if (PluginBase* object = parameter.getObject(i, time, &output)) visit(object, output);
    };
    const int count = parameter.getCount(time);
    if (count < 0) return visitElement(0);
    if (parameter.getType(-1, time) <= paramtype_string) return; // numbers and texts, maybe millions
    for (int i = 0; i < count; i++) {
        if (parameter.getType(i, time) == paramtype_list) {
            ListHandle list = parameter.openList(i);
            forEachReference(parameter, time, visit);
            parameter.closeList(list);
        } else {
            visitElement(i);
        }
    }
}

// The same at time 0 and at every key frame.
template<class Visit> void forEachReference(KeloPluginParameter& parameter, const Visit& visit) {
    forEachReference(parameter, 0, visit);
    for (double time : keyTimes(parameter)) forEachReference(parameter, time, visit);
}

} // namespace KUtils
