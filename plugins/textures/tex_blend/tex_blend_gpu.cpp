// The blend for the GPU engines.

#include "plugins/common/gpu/gpu_text.h"

using namespace KUtils;

// The GPU engines cannot composite: with "composite" on, they mix the two colours all the same.
int writeBlendForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor() || gpu.output != "color") return 0;
    const int a = gpu.describeColor("color_a", "color 0.0 0.0 0.0\n");
    gpu.write("subtex\n");
    const int b = gpu.describeColor("color_b", "color 1.0 1.0 1.0\n");
    gpu.write("subtex\n");
    gpu.describeFloat("blend_amount", "float 0.0\n");
    gpu.source.printf("subtex\nbitmap %i\n", mixByMap);
    return a | b;
}
