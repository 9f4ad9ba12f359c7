// The sheet for the GPU engines: two layers, and as the front's weight the translucency.

#include "plugins/common/gpu/gpu_materials.h"

using namespace KUtils;

// Where tryColor turns the texture down, the plain colour is the whole weight map. Otherwise the
// multiplier and the colour are written as a blend, and the texture follows by explicit reference.
static void describeTranslucency(GpuText& gpu) {
    gpu.write("weight_map\n");
    if (!tryColor(gpu, "translucency_tex"))
        return describeValue(gpu, "color", gpu.get<Color>("translucency"));
    gpu.makeRoomForColor("translucency_tex");
    gpu.source.printf("bitmap_mult %f\nblendColor\n", gpu.get<float>("translucency_tex_mult"));
    describeValue(gpu, "color", gpu.get<Color>("translucency"));
    gpu.write("weight_map\n");
    gpu.source.printReference("explicit_reference",
                              gpu.get<TextureInterface*>("translucency_tex")->getPlugin(), "weight_map");
}

int write2SidedForGpu(GpuText& gpu) {
    PluginBase* const sides[] = {gpu.get<PluginBase*>("front"), gpu.get<PluginBase*>("back")};
    // The children come before the descriptor test, so a call that wants the hierarchy alone still
    // gets both sides.
    if (wantsHierarchy(gpu)) describeChildren(gpu, sides);
    if (!gpu.wantsDescriptor()) return wantsHierarchy(gpu);

    gpu.know({"force_1sided"}); // stored only
    describeName(gpu);
    gpu.write("two_sided\n");
    gpu.write("<coatlayer_begin>\n");
    describeTranslucency(gpu);
    askMaterial(gpu, sides[0]);
    gpu.write("<coatlayer_end>\n");
    // The back has a constant white weight: the translucency is carried by the front layer's map
    // alone.
    describeLayer(gpu, sides[1], "weight_map\ncolor 1.0 1.0 1.0\n");
    return 1;
}
