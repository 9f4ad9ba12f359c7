#pragma once

#include "engines/gpu/device.h"

namespace KUtils::gpu {

std::vector<std::unique_ptr<Device>> openOpenCLDevices(EngineMode, const Log&);

// How many units each of the processors that can be divided gets: the threads that are not needed to feed the
// other devices, in even shares.
std::vector<int> shareComputeUnits(const std::vector<int>& units, int threads, int otherDevices);

} // namespace KUtils::gpu
