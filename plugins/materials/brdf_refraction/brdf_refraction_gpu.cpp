// Glass for the GPU engines.

#include "plugins/common/gpu/gpu_materials.h"

using namespace KUtils;

int writeRefractionForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor()) return 0;
    ShaderSource& source = gpu.source;
    const Color& transparency = gpu.get<Color>("transparency");

    gpu.write("refraction\n");
    if (tryColor(gpu, "color_tex"))
        source.printf("bitmap_mult %f\nblendColor\n", gpu.get<float>("color_tex_mult"));
    describeValue(gpu, "color_value", gpu.get<Color>("color") * (Color::white() - transparency));
    gpu.write("transparency\n");
    if (tryColor(gpu, "transparency_tex"))
        source.printf("bitmap_mult %f\nblendColor\n", gpu.get<float>("transparency_tex_mult"));
    describeValue(gpu, "color_value", transparency);

    source.printf("lock_glossiness 1\naffect_shadows %i\n", gpu.get<bool>("affect_shadows"));
    gpu.write("double_sided 0\nreflect_on_backside 0\nclamp_colors 1\n");
    source.printf("refraction_maxdepth %i\n", gpu.get<int>("trace_depth"));
    source.printf("refraction_ior\nfloat %f\n", gpu.get<float>("ior"));
    if (gpu.get<bool>("exit_color_on"))
        describeValue(gpu, "refraction_exitcolor\ncolor", gpu.get<Color>("refract_exit_color"));
    describeValue(gpu, "fog\ncolor", gpu.get<Color>("fog_color"));
    describeGlossiness(gpu, "refraction_glossiness", "glossiness");
    return 1;
}
