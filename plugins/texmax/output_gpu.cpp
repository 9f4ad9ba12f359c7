// The handing-on textures for the GPU engines. Only descriptors have modifiers, and neither form has the
// flips.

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
    if (gpu.get<int>("invert")) gpu.source.printf("subtex\nbitmap %i\n", passOn); // inversions toggle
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
