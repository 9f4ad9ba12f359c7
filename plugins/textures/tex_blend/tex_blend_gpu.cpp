// The blend for the GPU engines.

#include "plugins/common/gpu/gpu_text.h"

using namespace KUtils;

// There is no operation for it: both describe one record, in which the first colour has the last word.
int writeBlendForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor() || gpu.output != "color") return 0;
    const int b = gpu.describeColor("color_b");
    return gpu.describeColor("color_a") | b;
}
