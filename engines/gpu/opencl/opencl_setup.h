#pragma once

#include "engines/gpu/device.h"

namespace KUtils::gpu {

std::vector<std::unique_ptr<Device>> openOpenCLDevices(EngineMode, const Log&);

// Returns how many compute units each divisible processor gets. `units` are those that it has. The threads
// that are not needed to feed the other devices are shared out evenly.
std::vector<int> shareComputeUnits(const std::vector<int>& units, int threads, int otherDevices);

} // namespace KUtils::gpu
