// The GPU engine on OpenCL.

#include "engines/gpu/engine_plugin.h"
#include "engines/gpu/opencl/opencl_setup.h"

using namespace KUtils;

namespace {

// The plug-in type is never destroyed: when the process ends, the OpenCL runtime may be gone before it.
KeloPluginDesc& rtOpenCL() {
    static auto* type = new gpu::RTOpenCLPluginDesc(
        "RTOpenCL", 2009111302, {"OpenCL", gpu::openOpenCLDevices, false, engineSingleKernel});
    return *type;
}

} // namespace

KELO_PLUGIN_LIBRARY("RTOpenCL", "GPU RT renderer for Kelo", rtOpenCL)
