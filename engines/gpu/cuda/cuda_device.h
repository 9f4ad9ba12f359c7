#pragma once

#include "engines/gpu/device.h"

namespace KUtils::gpu {

// The driver is loaded here, so that the library loads on machines without one.
std::vector<std::unique_ptr<Device>> openCUDADevices(EngineMode, const Log&);

} // namespace KUtils::gpu
