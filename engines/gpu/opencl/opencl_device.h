#pragma once

#include "engines/gpu/opencl/opencl_errors.h"

namespace KUtils::gpu {

// The last owner of a sub-device releases it.
using DeviceId = std::shared_ptr<std::remove_pointer_t<cl_device_id>>;

// Makes a device with a context of its own and the program of the mode. Null where either fails, after a
// message.
std::unique_ptr<Device> newOpenCLDevice(DeviceId, int index, EngineMode, bool allHaveImages, const Log&);

bool isOfType(cl_device_id, cl_device_type);

} // namespace KUtils::gpu
