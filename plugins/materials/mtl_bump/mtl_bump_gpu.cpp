// The bump for the GPU engines, with the base material as its one layer.

#include "plugins/common/gpu/gpu_materials.h"

using namespace KUtils;

int writeBumpForGpu(GpuText& gpu) {
    PluginBase* const base = gpu.get<PluginBase*>("base_mtl");
    const bool hasColor = gpu.get<TextureInterface*>("bump_tex_color");
    const bool hasFloat = gpu.get<TextureFloatInterface*>("bump_tex_float");
    // With no text for the base, or no texture, this material leaves no trace in the text: the
    // base answers the request in its place.
    if (!hasGpuText(base) || (!hasColor && !hasFloat)) return askMaterial(gpu, base);
    if (wantsHierarchy(gpu)) describeChildren(gpu, {&base, 1});
    if (!gpu.wantsDescriptor()) return wantsHierarchy(gpu);

    describeName(gpu);
    gpu.write("bump\n");
    // The float texture is tried only where the colour texture gives no text.
    if (!tryColor(gpu, "bump_tex_color")) tryFloat(gpu, "bump_tex_float");
    gpu.makeRoomForModifiers();
    gpu.source.printf("bitmap_mult %f\n", gpu.get<float>("bump_tex_mult"));
    describeBumpType(gpu);
    gpu.write("bump\n");
    // The deprecated parameter comes first, as in frameBegin, where it is set last; then colour
    // goes before float. What is passed on is the parameter's name, not the texture.
    const char* texture = gpu.get<PluginBase*>("bump_tex") ? "bump_tex"
                          : hasColor                       ? "bump_tex_color"
                                                           : "bump_tex_float";
    gpu.source.printReference("reference", &gpu.plugin, texture);
    describeBumpAmount(gpu);
    describeLayer(gpu, base);
    return 1;
}
