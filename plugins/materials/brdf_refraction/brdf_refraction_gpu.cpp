// Glass for the GPU engines.

#include "plugins/common/gpu/gpu_materials.h"

using namespace KUtils;

// Writes one description: the texture laid over the plain color if there is one, otherwise the
// plain color alone.
static void describeOver(GpuText& gpu, const char* name) {
    if (!tryColorOver(gpu, name, gpu.get<Color>(name)))
        describeValue(gpu, "color_value", gpu.get<Color>(name));
}

// The colour of the glass, for the share of the light that does not go straight on.
static void describeRefracted(GpuText& gpu) {
    // Without textures the product is worked out here: a color of 0.8 at a transparency of 0.25
    // gives 0.8 * 0.75 = 0.6.
    if (!gpu.get<TextureInterface*>("color_tex") && !gpu.get<TextureInterface*>("transparency_tex"))
        return describeValue(gpu, "color_value",
                             gpu.get<Color>("color") * gpu.get<Color>("transparency").whiteComplement());
    describeOver(gpu, "color");
    gpu.write("subtex\n");
    describeOver(gpu, "transparency");
    // The operations follow their operands: the first inverts the transparency just written, and
    // the second multiplies the result with the color written before it. The order therefore has
    // to stay color, transparency, invert, multiply.
    gpu.source.printf("subtex\nbitmap %i\nsubtex\nbitmap %i\n", invertColor, multiplyColor);
}

int writeRefractionForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor()) return 0;
    ShaderSource& source = gpu.source;

    gpu.write("refraction\n");
    describeRefracted(gpu);
    gpu.write("transparency\n");
    describeOver(gpu, "transparency");

    source.printf("lock_glossiness 1\naffect_shadows %i\n", gpu.get<bool>("affect_shadows"));
    gpu.write("double_sided 0\nreflect_on_backside 0\nclamp_colors 1\n");
    gpu.write("refraction_facets\n");
    // A trace_depth of -1 is written as it stands, without a fallback depth.
    source.printf("refraction_maxdepth %i\n", gpu.get<int>("trace_depth"));
    source.printf("refraction_ior\nfloat %f\n", gpu.get<float>("ior"));
    if (!gpu.get<bool>("exit_color_on")) gpu.know({"refract_exit_color", "reflect_exit_color"});
    if (!gpu.plugin.paramList.getBound<bool>("translucency_on"))
        gpu.know({"thickness", "scatter_coeff", "scatter_direction"});
    if (gpu.get<bool>("exit_color_on"))
        describeValue(gpu, "refraction_exitcolor\ncolor", gpu.get<Color>("refract_exit_color"));
    describeValue(gpu, "fog\ncolor", gpu.get<Color>("fog_color"));
    gpu.write("fog_mult " + toText(gpu.get<float>("fog_color_mult")) + "\n");
    describeGlossiness(gpu, "refraction_glossiness", "glossiness");
    return 1;
}
