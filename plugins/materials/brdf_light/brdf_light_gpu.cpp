// The shining surface for the GPU engines.

#include "plugins/common/gpu/gpu_materials.h"

using namespace KUtils;

int writeLightForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor()) return 0;
    gpu.source.printf("double_sided %i\nemission\n", gpu.get<bool>("doubleSided"));
    if (!gpu.get<TextureInterface*>("color")) {
        gpu.write("color 0.0 0.0 0.0\n");
    } else if (tryColor(gpu, "color") && gpu.plugin.paramList.isSet("colorMultiplier")) {
        gpu.write("subtex\n");
        gpu.describeFloat("colorMultiplier", "float 1.0\n");
        gpu.source.printf("subtex\nbitmap %i\n", multiplyColor);
    }
    return 1;
}
