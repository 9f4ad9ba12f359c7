// The GPU engine on CUDA.

#include "engines/gpu/cuda/cuda_device.h"
#include "engines/gpu/engine_plugin.h"

using namespace KUtils;

namespace {

// The plug-in type is never destroyed: when the process ends, the driver may be gone before it.
KeloPluginDesc& rtCUDA() {
    static auto* type =
        new gpu::RTOpenCLPluginDesc("RTCUDA", 2012031501, {"CUDA", gpu::openCUDADevices, true, engineCUDA});
    return *type;
}

} // namespace

KELO_PLUGIN_LIBRARY("RTCUDA", "GPU RT renderer for Kelo", rtCUDA)
