#pragma once

#include "engines/gpu/opencl/opencl_errors.h"

namespace KUtils::gpu {

using DeviceId = std::shared_ptr<std::remove_pointer_t<cl_device_id>>; // a sub-device goes with the last

// With a context of its own and the program of the mode. Null where either cannot be made, which has been
// told.
std::unique_ptr<Device> newOpenCLDevice(DeviceId, int index, EngineMode, bool allHaveImages, const Log&);

bool isOfType(cl_device_id, cl_device_type);

} // namespace KUtils::gpu
