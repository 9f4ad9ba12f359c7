#pragma once

#include "engines/gpu/opencl/opencl_errors.h"

namespace KUtils::gpu {

// With a context of its own and the program of the mode. Null where either cannot be made, which has been
// told. Takes over a sub-device.
std::unique_ptr<Device> newOpenCLDevice(cl_device_id, int index, EngineMode, bool allHaveImages, const Log&);

bool isOfType(cl_device_id, cl_device_type);

} // namespace KUtils::gpu
