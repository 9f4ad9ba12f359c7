// The modeller's material for the GPU engines: its bump, and its BRDFs as layers.

#include "plugins/common/gpu/gpu_materials.h"

using namespace KUtils;

// The engine asks for the hierarchy, the descriptor or both. If it wants no descriptor, the result
// only says whether a hierarchy was wanted.
int writeOrlithForGpu(GpuText& gpu) {
    const KeloPluginList& layers = gpu.get<KeloPluginList>("brdfs");
    // Without layers the material is written as fully transparent, and 0 tells that no layer was
    // described.
    if (!layers.count) {
        if (gpu.wantsDescriptor()) gpu.write("transparency\ncolor 1.0 1.0 1.0\n");
        return 0;
    }
    if (wantsHierarchy(gpu)) describeChildren(gpu, {layers.begin(), layers.end()});
    if (!gpu.wantsDescriptor()) return wantsHierarchy(gpu);

    if (gpu.get<bool>("bump_on")) {
        gpu.write("bump\n");
        // The multiplier modifies the texture just written, so it goes out only if there was one.
        if (tryTexture(gpu, "bump_tex")) {
            gpu.makeRoomForModifiers();
            gpu.source.printf("bitmap_mult %f\n", gpu.get<float>("bump_tex_mult"));
        }
        describeBumpType(gpu);
        describeBumpAmount(gpu);
    }
    if (!gpu.get<bool>("cast_shadow")) gpu.write("visible_to_shadows 0\n");
    if (gpu.get<bool>("only_visible_in_secondary")) gpu.write("visible_to_camera 0\n");
    for (PluginBase* layer : layers)
        describeLayer(gpu, layer, "weight_map\ncolor -1.0 -1.0 -1.0\n", !gpu.get<bool>("double_sided"));
    return 1;
}
