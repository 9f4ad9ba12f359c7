#pragma once

// Names of scene objects inside program text for the graphics card.

#include "sdk/plugin/plugin.h"

#include <string>
#include <string_view>

namespace KUtils {

// The number that ends the names of a plug-in's kernels and variables.
inline uint32_t getGpuID(const Plugin& plugin) { return uint32_t(plugin.instanceID); }

// "prefix__name__id" in at most 31 characters; the id is always whole.
std::string getGpuIdentifier(std::string_view prefix, const Plugin&);

// The plug-in's name as a comment may hold it.
std::string getGpuComment(const Plugin&);
std::string toGpuComment(std::string text);

} // namespace KUtils
