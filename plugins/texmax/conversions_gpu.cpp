// The conversions that the GPU engines know.

#include "plugins/common/gpu/gpu_text.h"

using namespace KUtils;

// The two writers return 1 for a request that they handle and 0 for one that they do not.
int writeFloatToColorForGpu(GpuText& gpu) {
    if (gpu.wantsParamList())
        gpu.write("input\n");
    else if (gpu.wantsDescriptor())
        gpu.describeFloat("input");
    else
        return 0;
    return 1;
}

int writeGammaForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor()) return 0;
    const int length = gpu.source.getLength();
    gpu.describeColor("input");
    // An unchanged length means that the input wrote no text to which modifiers could be attached.
    if (gpu.source.getLength() == length) return 1;
    gpu.makeRoomForModifiers();
    // The reciprocal is the exponent that decode uses: gamma 2 is written as 0.5.
    gpu.source.printf("gamma %f\ncolor_space %i\ncolor_mult %f\n", 1 / gpu.get<float>("gamma"),
                      gpu.get<int>("color_space"), gpu.get<float>("multiplier"));
    return 1;
}
