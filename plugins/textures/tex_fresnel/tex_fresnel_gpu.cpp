// The blend by Fresnel's law for the GPU engines.

#include "plugins/common/gpu/gpu_text.h"

using namespace KUtils;

namespace {

// Describes the Fresnel blend as descriptor text instead of kernel code. writeFresnelForGpu has
// each side written by describeSide, "black" first, and then adds the blend settings. The two
// indices go in as plain numbers, without their textures.
int describeSide(GpuText& gpu, const char* texture, const char* plain) {
    const AColor& c = gpu.get<AColor>(plain);
    ShaderSource line;
    line.printf("color %f %f %f %f\n", c.color.r, c.color.g, c.color.b, c.alpha);
    const int written = gpu.describeColor(texture, line.getText());
    const float mult = gpu.get<float>((texture + std::string("_mult")).c_str());
    if (gpu.get<TextureInterface*>(texture) && mult != 1) {
        gpu.makeRoomForModifiers();
        gpu.source.printf(gpu.get<bool>("use_multiplier_as_exponent") ? "gamma %f\n" : "color_mult %f\n",
                          mult);
    }
    gpu.write("subtex\n");
    return written;
}

} // namespace

int writeFresnelForGpu(GpuText& gpu) {
    if (gpu.output != "color") return 0;
    // A request for the parameter list returns 1 without writing any names; one for code returns
    // 0.
    if (!gpu.wantsDescriptor()) return gpu.wantsParamList();
    const int black = describeSide(gpu, "black_color_tex", "black_color");
    const int white = describeSide(gpu, "white_color_tex", "white_color");
    gpu.source.printf("bitmap %i\nblend_globaltype 3\nblend_type 2\nblend_direction_type 0\n", mixByFalloff);
    gpu.source.printf("blend_fresnel_ior %f\nblend_refract_ior %f\n", gpu.get<float>("fresnel_ior"),
                      gpu.get<float>("refract_ior"));
    if (gpu.get<bool>("invert")) gpu.write("invert_color\ninvert_alpha\n");
    return black | white;
}
