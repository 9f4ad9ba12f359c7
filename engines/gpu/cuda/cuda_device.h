#pragma once

#include "engines/gpu/device.h"

namespace KUtils::gpu {

// Loads the CUDA driver itself, so that this library also loads on machines without one.
std::vector<std::unique_ptr<Device>> openCUDADevices(EngineMode, const Log&);

} // namespace KUtils::gpu
