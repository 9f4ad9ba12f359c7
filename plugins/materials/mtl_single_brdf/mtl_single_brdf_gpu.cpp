// The material of one BRDF for the GPU engines: it is what its BRDF is.

#include "plugins/common/gpu/gpu_text.h"

using namespace KUtils;

int writeSingleBRDFForGpu(GpuText& gpu) {
    auto* brdf = queryInterface<RTMtlInterface>(gpu.get<PluginBase*>("brdf"));
    if (gpu.wantsDescriptor()) gpu.source.printf("double_sided %i\n", gpu.get<int>("double_sided"));
    if (gpu.wantsDescriptor() && !brdf) gpu.write("diffuse\ncolor 0.5 0.5 0.5\n");
    const int written = brdf && brdf->writeSource(gpu.output.c_str(), gpu.variable.c_str(), gpu.mode.c_str(),
                                                  gpu.source, gpu.data);
    return gpu.wantsDescriptor() || written;
}
