// The material of one BRDF for the GPU engines: it is what its BRDF is.

#include "plugins/common/gpu/gpu_materials.h"

using namespace KUtils;

int writeSingleBRDFForGpu(GpuText& gpu) {
    PluginBase* brdf = gpu.get<PluginBase*>("brdf");
    if (gpu.wantsDescriptor()) gpu.source.printf("double_sided %i\n", gpu.get<int>("double_sided"));
    if (gpu.wantsDescriptor() && brdf && !hasGpuText(brdf)) gpu.write("diffuse\ncolor 0.5 0.5 0.5\n");
    const int written = askMaterial(gpu, brdf);
    if (gpu.wantsDescriptor() && !gpu.get<int>("double_sided")) takeBackSide(gpu, brdf);
    return gpu.wantsDescriptor() || written;
}
