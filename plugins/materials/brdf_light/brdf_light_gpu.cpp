// The shining surface for the GPU engines.

#include "plugins/common/gpu/gpu_materials.h"

using namespace KUtils;

// Writes the shining surface as text for the GPU: writeLightForGpu puts the sides first, then the
// emission, which describeEmission builds from the colour and its factors, then the transparency
// and the mark for a shining back.
static void describeEmission(GpuText& gpu) {
    if (!gpu.get<TextureInterface*>("color")) return gpu.write("color 0.0 0.0 0.0\n");
    if (!tryColor(gpu, "color")) return;
    if (gpu.plugin.paramList.isSet("colorMultiplier")) {
        gpu.write("subtex\n");
        gpu.describeFloat("colorMultiplier", "float 1.0\n");
        gpu.source.printf("subtex\nbitmap %i\n", multiplyColor);
    }
    if (gpu.get<bool>("multiplyByOpacity")) {
        gpu.write("subtex\n");
        gpu.describeColor("transparency");
        // The transparency is inverted before it multiplies, as on the CPU: 0.25 leaves 0.75 of
        // the emission.
        gpu.source.printf("subtex\nbitmap %i\nsubtex\nbitmap %i\n", invertColor, multiplyColor);
    }
}

int writeLightForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor()) return 0;
    gpu.know({"doubleSided"}); // doubleSided decides which side's sampler answers, which no picture shows
    const bool onBack = gpu.get<bool>("emitOnBackSide");
    gpu.source.printf("double_sided %i\nemission\n", onBack);
    describeEmission(gpu);
    if (gpu.get<TextureInterface*>("transparency")) {
        gpu.write("transparency\n");
        gpu.describeColor("transparency");
    }
    if (onBack) gpu.write("emission_on_back\n");
    return 1;
}
