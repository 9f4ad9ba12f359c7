// The conversion to hue, saturation and value for the GPU engines.

#include "plugins/common/gpu/gpu_text.h"

using namespace KUtils;

int writeHSVForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor()) return 0;
    gpu.describeStraightColor("inRgb", "color 0.0 0.0 0.0 0.0\n");
    gpu.source.printf("subtex\nbitmap %i\n", convertToHSV);
    return 1;
}
