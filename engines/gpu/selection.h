#pragma once

// Which devices the user wants, by a text such as "{NVIDIA CUDA,GPU,0,1};": groups of a platform, a type and
// a flag for each of its devices.

#include "engines/gpu/log.h"

#include <string>
#include <vector>

namespace KUtils::gpu {

constexpr const char* selectionVariable = "KELO_OPENCL_PLATFORMS_x86";

struct PlatformDevices {
    std::string name;                   // empty: it does not tell
    std::vector<int> processors, cards; // any numbers that stand for them
};

// Each once. All of them where the text chooses none.
std::vector<int> selectDevices(const std::string& text, const std::vector<PlatformDevices>&, const Log&);

} // namespace KUtils::gpu
