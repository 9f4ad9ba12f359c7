#pragma once

// Makes and reads parameters by the type of their values, for code that learns the type only from a file, a
// message or another parameter.

#include "sdk/params/def_params.h"

#include <memory>

namespace KUtils {

using ParamPtr = std::unique_ptr<KeloPluginParameter>;

// Calls function.operator()<T>() with the C++ type behind a parameter type; false for types without values.
template<class Function> bool withValueType(KeloParameterType type, Function function) {
    switch (type) {
    case paramtype_int:
    case paramtype_bool:
        function.template operator()<int>();
        return true;
    case paramtype_float:
        function.template operator()<float>();
        return true;
    case paramtype_double:
        function.template operator()<double>();
        return true;
    case paramtype_vector:
        function.template operator()<Vector>();
        return true;
    case paramtype_color:
        function.template operator()<Color>();
        return true;
    case paramtype_acolor:
        function.template operator()<AColor>();
        return true;
    case paramtype_matrix:
        function.template operator()<Matrix>();
        return true;
    case paramtype_transform:
        function.template operator()<TraceTransform>();
        return true;
    case paramtype_string:
        function.template operator()<CharString>();
        return true;
    case paramtype_object:
        function.template operator()<PluginReference>();
        return true;
    default:
        return false;
    }
}

inline bool isTextureType(KeloParameterType type) {
    return type == paramtype_texture ||
           (type >= paramtype_texture_float && type <= paramtype_texture_transform);
}
inline bool isOutputType(KeloParameterType type) {
    return type >= paramtype_output_texture && type <= paramtype_output_texture_transform;
}

// The type of a constant in a parameter of that texture type.
inline KeloParameterType constantType(KeloParameterType texture) {
    switch (texture) {
    case paramtype_texture_float:
        return paramtype_float;
    case paramtype_texture_int:
        return paramtype_int;
    case paramtype_texture_vector:
        return paramtype_vector;
    case paramtype_texture_matrix:
        return paramtype_matrix;
    case paramtype_texture_transform:
        return paramtype_transform;
    default:
        return paramtype_acolor;
    }
}

template<class T> ParamPtr newSingle(const char* name, const T& value) {
    if constexpr (std::is_same_v<T, CharString>)
        return std::make_unique<DefStringParam>(name, value);
    else if constexpr (std::is_same_v<T, PluginReference>)
        return std::make_unique<DefPluginParam>(name, value.plugin, value.outputName);
    else
        return std::make_unique<DefConstantParam<T>>(name, value);
}

// A list that already has its count elements, to be written in place.
template<class T> auto newList(const char* name, int count) {
    using List =
        std::conditional_t<std::is_same_v<T, PluginReference>, DefPluginListParam, DefListParamBaseTyped<T>>;
    auto list = std::make_unique<List>(name);
    list->setCount(count, 0);
    return list;
}

template<class T> T valueOf(KeloPluginParameter& param, int i, double time) {
    if constexpr (std::is_same_v<T, int>) return param.getInt(i, time);
    if constexpr (std::is_same_v<T, float>) return param.getFloat(i, time);
    if constexpr (std::is_same_v<T, double>) {
        double value = param.getDouble(i, time);
        return value != 0 ? value : param.getFloat(i, time); // some animated parameters answer getFloat alone
    }
    if constexpr (std::is_same_v<T, Vector>) return param.getVector(i, time);
    if constexpr (std::is_same_v<T, Color>) return param.getColor(i, time);
    if constexpr (std::is_same_v<T, AColor>) return param.getAColor(i, time);
    if constexpr (std::is_same_v<T, Matrix>) return param.getMatrix(i, time);
    if constexpr (std::is_same_v<T, TraceTransform>) return param.getTransform(i, time);
    if constexpr (std::is_same_v<T, CharString>) return param.getString(i, time);
    if constexpr (std::is_same_v<T, PluginReference>) {
        PluginReference reference;
        reference.plugin = param.getObject(i, time, &reference.outputName);
        return reference;
    }
}

// How many numbers stand for a value in a scene file.
template<class T> constexpr int numbersIn = std::is_arithmetic_v<T> ? 1 : int(sizeof(T) / sizeof(float));

} // namespace KUtils
