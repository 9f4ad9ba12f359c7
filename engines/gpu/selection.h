#pragma once

// Which devices the user wants, by a text such as "{NVIDIA CUDA,GPU,0,1};": groups of a platform, a type and
// a flag for each of its devices.

#include "engines/gpu/log.h"

#include <string>
#include <vector>

namespace KUtils::gpu {

constexpr const char* selectionVariable = "KELO_OPENCL_PLATFORMS_x86";

struct PlatformDevices {
    std::string name;                   // empty: the platform does not tell it
    std::vector<int> processors, cards; // the devices, by any numbers that the caller gives them
};

// Returns the chosen devices, each once, or all of them where the text chooses none.
std::vector<int> selectDevices(const std::string& text, const std::vector<PlatformDevices>&, const Log&);

} // namespace KUtils::gpu
