#include "plugins/common/textures/common_texture.h"

#include <cstring>

namespace KUtils {

int CommonTexture::FloatOutput::writeSource(const char* output, const char* variable, const char* mode,
                                            ShaderSource& source, OCLData& data) {
    if (std::strcmp(mode, "MaterialDescriptor")) return 0;
    getRTTexInterfaceSource(static_cast<TextureInterface*>(&texture), "color", variable, mode, source, data);
    source.printf("subtex\nbitmap %i\n", operation);
    return 1;
}

void describeModifiers(GpuText& gpu) {
    ShaderSource& source = gpu.source;
    if (gpu.get<int>("compatibility_with") == secondHost) source.append("compatibility_with 1\n");
    if (gpu.get<int>("invert")) source.append("invert_color\n");
    if (gpu.get<int>("invert_alpha")) source.append("invert_alpha\n");
    if (const int mode = gpu.get<int>("alpha_from_intensity"))
        source.printf("alpha_from_intensity %i\n", mode);

    constexpr std::pair<const char*, TextureOperation> modifiers[] = {{"color_mult", multiplyColor},
                                                                      {"color_offset", addColor},
                                                                      {"alpha_mult", multiplyAlpha},
                                                                      {"alpha_offset", addAlpha}};
    for (const auto& [name, operation] : modifiers) {
        KeloPluginParameter* param = gpu.plugin.paramList.getParam(name);
        PluginBase* modifier = param ? param->getObject(0, 0) : nullptr;
        if (!queryInterface<RTTexInterface>(modifier)) continue;
        source.append("subtex\n");
        gpu.ask(modifier, "color");
        source.printf("subtex\nbitmap %i\n", operation);
    }
}

} // namespace KUtils
