// Textures that pass on another one, for the GPU engines. Modifiers have an effect in descriptors alone, and
// the flips of the normal map in neither descriptors nor code.

#include "plugins/common/textures/common_texture.h"

using namespace KUtils;

int writeOutputForGpu(GpuText& gpu) {
    if (gpu.wantsParamList()) {
        gpu.write("texmap\ncolor_mult\n");
        gpu.data.addFloat(float(gpu.get<int>("invert")));
        gpu.data.addFloat(gpu.get<float>("bump_amount"));
        return 1;
    }
    if (!gpu.plugin.paramList.isSet("texmap")) return 0;
    if (!gpu.wantsDescriptor())
        return gpu.wantsCode() && gpu.writeColor("texmap", gpu.variable, gpu.output.c_str());

    const int length = gpu.source.getLength();
    gpu.describeColor("texmap");
    if (gpu.source.getLength() == length) return 0;
    // A record of its own: in the input's record a second inversion would undo the first.
    if (gpu.get<int>("invert")) gpu.source.printf("subtex\nbitmap %i\n", passOn);
    describeModifiers(gpu);
    return 1;
}

int writeNormalMapForGpu(GpuText& gpu) {
    if (gpu.wantsParamList()) {
        gpu.write("texmap\n");
        for (const char* name : {"flip_red", "flip_green", "swap_redgreen"})
            gpu.data.addFloat(gpu.get<bool>(name));
    } else if (gpu.output == "bumpVector") {
        gpu.ask(gpu.get<TextureInterface*>("texmap")->getPlugin(), "normalVector", gpu.variable);
    } else if (gpu.output == "color" && gpu.wantsDescriptor()) {
        gpu.describeColor("texmap");
    } else if (gpu.output == "color" && gpu.wantsCode()) {
        gpu.writeColor("texmap", gpu.variable);
    }
    return 1;
}
