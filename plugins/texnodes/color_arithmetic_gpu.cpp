// The gamma node for the GPU engines.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/inputs.h"

using namespace KUtils;

// A descriptor's record has one gamma for all channels: the middle of the gamma texture's bounds.
int writeGammaForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor()) return 0;
    gpu.describeColor("input", "color 1.0 1.0 1.0\n");
    if (const ColorInput gamma{{}, gpu.get<TextureInterface*>("gamma")}) {
        const auto [min, max] = gamma.boundsAt(gpu.getTime());
        if (min.color != Color(max.color.r)) gpu.tell("has one gamma for all colours");
        if (const float middle = (min + max).color.intensity() / 2; middle > 0) {
            gpu.makeRoomForModifiers();
            gpu.source.printf("gamma %f\n", 1 / middle);
        }
    }
    return 1;
}
