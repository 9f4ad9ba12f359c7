// Arithmetic on colours for the GPU engines.

#include "plugins/textures/tex_sampler/tex_acolor_op.h"

using namespace KUtils;

namespace {

// Writes the colour and then its multiplier, each closed by a subtex line. The result is nonzero
// if either call reports something.
int describeScaled(GpuText& gpu, const char* color, const char* mult) {
    int written = gpu.describeStraightColor(color, "color 0.0 0.0 0.0\n");
    gpu.write("subtex\n");
    written |= gpu.describeFloat(mult, "color 1.0 1.0 1.0\n");
    gpu.write("subtex\n");
    return written;
}

} // namespace

int describeColorOperation(GpuText& gpu, int operation) {
    if (!gpu.wantsDescriptor()) return 0;
    int written = describeScaled(gpu, "color_a", "mult_a");
    written |= describeScaled(gpu, "color_b", "mult_b");
    gpu.source.printf("bitmap %i\ntexacolorop_mode %i\n", combineScaledColors, operation);
    return written;
}

// Unlike describeColorOperation this returns 1 whatever describeScaled reports, since the bitmap
// line is written either way.
int describeColorChannel(GpuText& gpu, TextureOperation channel) {
    if (!gpu.wantsDescriptor()) return 0;
    describeScaled(gpu, "color_a", "mult_a");
    gpu.source.printf("bitmap %i\n", channel);
    return 1;
}

int writeColorOpForGpu(GpuText& gpu) {
    // When the parameter names are not wanted, only the output called color is described; the name
    // is compared first, so others return 0 with nothing written.
    if (!gpu.wantsParamList())
        return gpu.output == "color" && describeColorOperation(gpu, gpu.get<int>("mode"));
    gpu.write("color_a\nmult_a\n");
    return 1;
}
