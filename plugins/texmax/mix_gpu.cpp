// The mix and the mask for the GPU engines.

#include "plugins/common/textures/common_texture.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"
#include "plugins/texmax/gpu_numbers.h"

using namespace KUtils;

namespace {

// Writes three layers, color1, color2 and the amount, and then the step that mixes them. An input
// without a texture becomes black, white or the grey of mix_amount.
void describeMix(GpuText& gpu) {
    const bool hasMap = gpu.get<TextureInterface*>("mix_map");
    const float amount = gpu.get<float>("mix_amount");
    ShaderSource grey;
    grey.printf("color %f %f %f\n", amount, amount, amount);

    gpu.describeColor("color1", "color 0.0 0.0 0.0\n");
    gpu.write("subtex\n");
    gpu.describeColor("color2", "color 1.0 1.0 1.0\n");
    gpu.write("subtex\n");
    gpu.describeColor("mix_map", grey.getText());
    gpu.source.printf("subtex\nbitmap %i\n", mixByMap);
    // Without a map the curve is switched off, just as amount() in mix.cpp returns the plain
    // number before it looks at the curve.
    describeNumbers(gpu, {gpu.get<float>("transition_lower"), gpu.get<float>("transition_upper"),
                          hasMap ? float(gpu.get<int>("use_curve")) : 0});
    describeModifiers(gpu);
}

// Describes the texture or the mask. Constants are written with their alpha, which the mask multiplies too.
void describeFactor(GpuText& gpu, const char* name, const AColor& withoutDescriptor) {
    const ColorInput input{{}, gpu.get<TextureInterface*>(name)};
    const bool varies = isRealTexture(input.texture);
    // A texture that doesn't vary is written as its value at the current time. For one that
    // varies, the given colour is only the fallback.
    const AColor c = varies ? withoutDescriptor : input.boundsAt(gpu.getTime()).min;
    ShaderSource constant;
    constant.printf("color %f %f %f %f\n", c.color.r, c.color.g, c.color.b, c.alpha);
    if (varies)
        gpu.describeColor(name, constant.getText());
    else
        gpu.source.append(constant);
}

} // namespace

int writeMixForGpu(GpuText& gpu) {
    if (gpu.wantsParamList())
        gpu.write("color1\ncolor2\nmix_map\n");
    else if (gpu.wantsDescriptor())
        describeMix(gpu);
    else
        return 0;
    return 1;
}

int writeMaskForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor()) return 0;
    describeFactor(gpu, "texture", AColor(1, 1, 1, 1));
    // The mask scales colour and alpha together, so straight colours are multiplied by their alpha
    // first.
    if (ColorInput{{}, gpu.get<TextureInterface*>("texture")}.isStraight())
        gpu.source.printf("subtex\nbitmap %i\n", multiplyByAlpha);
    if (!gpu.get<TextureInterface*>("mask")) return 1;
    gpu.write("subtex\n");
    describeFactor(gpu, "mask", AColor(0, 0, 0, 0));
    if (gpu.get<bool>("invert_mask")) {
        gpu.source.printf("subtex\nbitmap %i\n", invertColor);
        describeNumbers(gpu, {1});
    }
    // The brightness goes into alpha as well, so that the product scales all four channels: a
    // cover of 0.25 turns (0.8, 0.4, 0, 1) into (0.2, 0.1, 0, 0.25).
    gpu.source.printf("subtex\nbitmap %i\nalpha_from_intensity 1\n", takeIntensity);
    gpu.source.printf("subtex\nbitmap %i\n", takeProduct);
    return 1;
}
