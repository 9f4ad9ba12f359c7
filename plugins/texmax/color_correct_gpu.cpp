// Of all the stages of ColorCorrect, the GPU engines know the gamma alone.

#include "plugins/common/gpu/gpu_text.h"

using namespace KUtils;

int writeColorCorrectForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor()) return 0;
    const Color& plain = gpu.get<AColor>("source_color").color;
    const float given = gpu.get<float>("pre_gamma"), gamma = gpu.get<bool>("preprocess") ? given : 1;
    gpu.source.printf("color %g %g %g\n", plain.r, plain.g, plain.b);
    gpu.describeColor("texture_map");
    if (gamma == 1) return 1;
    gpu.makeRoomForModifiers();
    gpu.source.printf("gamma %g\n", gamma);
    return 1;
}
