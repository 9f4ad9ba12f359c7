// The colour correction for the GPU engines.

#include "plugins/common/textures/color_models.h"
#include "plugins/texmax/gpu_numbers.h"

using namespace KUtils;

namespace {

// Writes the correction as a formula number with its twelve arguments. Their order is the only
// thing that identifies them, so it must not change on one side alone.
void describeCorrection(GpuText& gpu, bool advanced) {
    auto number = [&](const char* name) { return gpu.get<float>(name); };
    auto wire = [&](const char* name) { return float(gpu.get<int>(name)); };
    // One bit for each switch: advanced is 1, red 2, green 4, blue 8. Advanced with red and blue
    // gives 11.
    const int switches = 8 * gpu.get<bool>("adv_use_blue") + 4 * gpu.get<bool>("adv_use_green") +
                         2 * gpu.get<bool>("adv_use_red") + advanced;
    // Four bits for each wire, enough for the codes 0 to 10. The default wiring gives 3 * 4096 + 2
    // * 256 + 16 + 0 = 12816, and a float holds numbers of this size exactly.
    const float wires = 4096 * wire("rewire_alpha") + 256 * wire("rewire_blue") + 16 * wire("rewire_green") +
                        wire("rewire_red");
    gpu.source.printf("subtex\nbitmap %i\n", advanced ? correctColorAdvanced : correctColor);
    describeNumbers(gpu, {number("hue_shift"), number("saturation"), number("tint_strength"),
                          getHue(gpu.get<AColor>("hue_tint").color), number("brightness"), number("contrast"),
                          number("adv_brightness"), number("adv_contrast"), number("adv_base"),
                          number("adv_offset"), float(switches), wires});
}

// Four parameters of three channels fill the twelve places: red, green and blue of the brightness
// first, then those of the contrast, the base and the offset.
void describeChannelCurves(GpuText& gpu) {
    std::array<float, 12> numbers;
    auto next = numbers.begin();
    for (const char* name : {"adv_rgb_brightness", "adv_rgb_contrast", "adv_rgb_base", "adv_rgb_offset"})
        for (int i = 0; i < 3; i++) *next++ = gpu.get<Color>(name)[i];
    gpu.write("subtex\n");
    describeNumbers(gpu, numbers);
}

} // namespace

int writeColorCorrectionForGpu(GpuText& gpu) {
    if (gpu.wantsParamList()) {
        gpu.write("texture_map\n");
        return 1;
    }
    if (!gpu.wantsDescriptor()) return 0;
    const Color& plain = gpu.get<AColor>("source_color").color;
    gpu.source.printf("color %g %g %g\n", plain.r, plain.g, plain.b);
    KeloParameterList& given = gpu.plugin.paramList;
    if (!given.getParam(given.isSet("source_color"))) return 1; // no other parameter is given

    const bool advanced = gpu.get<int>("lightness_mode") == 1;
    gpu.describeColor("texture_map");
    describeCorrection(gpu, advanced);
    // The separate curves are a second block after the first one, written only when the advanced
    // mode can use them.
    if (advanced) describeChannelCurves(gpu);
    return 1;
}
