#pragma once

// The value of a parameter as the bytes of a scene change, little-endian and packed:
//   u32 number of key frames (1 when it does not move), per key frame f64 time, data
//   data: i32 count (-1 for a single value), then that many elements
// Some elements have a form of their own:
//   transform: matrix, offset in doubles
//   text: u32 length, characters
//   plug-in: u64 instance id (0: none), text with the name of its output
//   entry of a nested list: u32 type, data
//   texture: u32 type, element of that type

#include "core/params/typed_params.h"
#include "sdk/plugin/plugin_manager.h"

#include <string>

namespace KUtils {

// Appends the u32 type and the value.
void appendParam(std::string& bytes, KeloPluginParameter&);

// Null when the bytes, which may come from anywhere, hold no value of that type. size -1: the caller vouches
// that they are complete.
ParamPtr readParam(const char* name, KeloParameterType, const void* bytes, int size, PluginManager&);

} // namespace KUtils
