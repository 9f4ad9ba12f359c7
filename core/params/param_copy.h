#pragma once

// Reads parameters of any maker, for those who write them down.

#include "core/params/nested_list_param.h"

#include <kelo/plugin.h>

namespace KUtils {

using ParamDecl = KeloParameterListDesc::ParamDecl;

// What the plug-in's type declares under that name, or null.
const ParamDecl* findDeclaration(PluginBase* plugin, const char* name);

// In the order of declaration; without outputs.
std::vector<KeloPluginParameter*> givenParameters(Plugin&);

// The type of element i; textures are told as the plug-in or the constant that stands there.
KeloParameterType storedType(KeloPluginParameter&, int i, double time);

inline bool isNestedList(KeloPluginParameter& param, double time) {
    return param.getCount(time) >= 0 &&
           (param.getType(0, time) == paramtype_list || param.getType(-1, time) == paramtype_list);
}
std::unique_ptr<NestedListParam> copyNestedList(KeloPluginParameter&, double time);

// Fills values[0] to values[count - 1] from a list, at once where it has them in one piece.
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

// The times at which an animated parameter has its values; empty for all others.
std::vector<double> keyTimes(KeloPluginParameter&);

// visit(object, output) for what a parameter holds at one time, those in nested lists included.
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

// The same at all times.
template<class Visit> void forEachReference(KeloPluginParameter& parameter, const Visit& visit) {
    forEachReference(parameter, 0, visit);
    for (double time : keyTimes(parameter)) forEachReference(parameter, time, visit);
}

} // namespace KUtils
