#pragma once

#include "sdk/params/parameter.h"

namespace KUtils {

// Returns a list parameter's own storage, or a copy where the parameter only gives one element at a time.
// Empty for null.
template<class T>
RefList<T> shareList(KeloPluginParameter* param, double time,
                     RefList<T> (KeloPluginParameter::*getAll)(double),
                     T (KeloPluginParameter::*getOne)(int, double)) {
    if (!param) return {};
    if (RefList<T> whole = (param->*getAll)(time); whole.count() > 0) return whole;
    RefList<T> copy;
    copy.alloc(std::max(0, param->getCount(time)));
    for (int i = 0; i < copy.count(); i++) copy[i] = (param->*getOne)(i, time);
    return copy;
}
inline IntList shareInts(KeloPluginParameter* param, double time) {
    return shareList(param, time, &KeloPluginParameter::getIntList, &KeloPluginParameter::getInt);
}
inline FloatList shareFloats(KeloPluginParameter* param, double time) {
    return shareList(param, time, &KeloPluginParameter::getFloatList, &KeloPluginParameter::getFloat);
}
inline ColorList shareColors(KeloPluginParameter* param, double time) {
    return shareList(param, time, &KeloPluginParameter::getColorList, &KeloPluginParameter::getColor);
}

} // namespace KUtils
