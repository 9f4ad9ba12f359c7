// The reflecting layer for the GPU engines. What passes on is what its front does not reflect.

#include "plugins/common/gpu/gpu_materials.h"

using namespace KUtils;

// Returns 0 with nothing written when no descriptor is wanted, and 1 once the block is complete.
// usualDepth counts only when trace_depth is negative: with -1 and a usualDepth of 5 the block
// says 5, while a trace_depth of 0 stays 0.
int writeReflectionForGpu(GpuText& gpu, int usualDepth, int model) {
    if (!gpu.wantsDescriptor()) return 0;
    ShaderSource& source = gpu.source;

    gpu.write("reflection\n");
    const bool colorTextured = tryColorOver(gpu, "color", gpu.get<Color>("color"));
    if (!colorTextured) describeValue(gpu, "color", gpu.get<Color>("color"));
    source.printReference("reference", &gpu.plugin, colorTextured ? "color_tex" : "color");

    gpu.write("transparency\n");
    const bool shareTextured = tryColorOver(gpu, "transparency", gpu.get<Color>("transparency"));
    // The block takes the complement of the parameter, so a plain transparency of 0.3 is written
    // as 0.7. With a texture the value is not known here, and an invert operation after the
    // texture does the same.
    if (shareTextured)
        source.printf("subtex\nbitmap %i\n", invertColor);
    else
        describeValue(gpu, "color", Color::white() - gpu.get<Color>("transparency"));
    source.printReference("reference", &gpu.plugin, shareTextured ? "transparency_tex" : "transparency");

    describeGlossiness(gpu, "hilight_glossiness", "hilightGlossiness");
    describeGlossiness(gpu, "reflection_glossiness", "reflectionGlossiness");
    source.printf("brdf_type %i\n", model);
    const int depth = gpu.get<int>("trace_depth");
    const int onBack = gpu.get<bool>("back_side"); // else the back is black
    source.printf("lock_glossiness 0\naffect_shadows 0\ndouble_sided %i\nreflect_on_backside %i\n", onBack,
                  onBack);
    gpu.write("clamp_colors 1\nhilight_within_depth\n");
    source.printf("reflection_maxdepth %i\n", depth >= 0 ? depth : usualDepth);
    return 1;
}
