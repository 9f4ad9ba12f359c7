#pragma once

// The value of a parameter as the bytes of a scene change, little-endian and packed:
//   u32 number of key frames (1 when it does not move), per key frame f64 time, data
//   data: i32 count (-1 for a single value), then that many elements
// A transform's offset is in doubles, a text follows its u32 length, a plug-in is its u64 instance id (0:
// none) and the text of its output, an element of a nested list is u32 type, data, one of a texture u32 type,
// element.

#include "core/params/typed_params.h"

#include <sdk/plugin/plugin_manager.h>

#include <string>

namespace KUtils {

// Appends the u32 type and the value.
void appendParam(std::string& bytes, KeloPluginParameter&);

// Null when the bytes hold no such value; they may come from anywhere. size -1: the caller vouches for them.
ParamPtr readParam(const char* name, KeloParameterType, const void* bytes, int size, PluginManager&);

} // namespace KUtils
