// The modifiers that all textures have, for the GPU engines.

#include "plugins/common/textures/common_texture.h"
#include "plugins/common/textures/inputs.h"

#include <cstring>

namespace KUtils {

// Writes the texture's own descriptor and then an operation that takes one number out of it.
// Answers 1 if text was written, and 0 for other modes or a texture that writes nothing.
int CommonTexture::FloatOutput::writeSource(const char* output, const char* variable, const char* mode,
                                            ShaderSource& source, OCLData& data) {
    if (std::strcmp(mode, "MaterialDescriptor")) return 0;
    // The length before and after tells whether the texture wrote its part. Without that part, the
    // operation below would have nothing to work on.
    const int length = source.getLength();
    getRTTexInterfaceSource(static_cast<TextureInterface*>(&texture), "color", variable, mode, source, data);
    if (source.getLength() == length) return 0; // the texture has no text
    source.printf("subtex\nbitmap %i\n", operation);
    return 1;
}

static bool isNeutral(GpuText& gpu, const char* name, bool isOfColor, float neutral) {
    // A real texture never counts as neutral, whatever its bounds. Anything else has a single
    // value at the current time, so looking at the lower end is enough.
    if (!isOfColor) {
        const FloatInput input{neutral, gpu.get<TextureFloatInterface*>(name)};
        return !isRealTexture(input.texture) && input.boundsAt(gpu.getTime()).min == neutral;
    }
    const ColorInput input{filled<AColor>(neutral), gpu.get<TextureInterface*>(name)};
    // Only the colour is compared, as the alpha of a colour modifier is not used.
    return !isRealTexture(input.texture) && input.boundsAt(gpu.getTime()).min.color == Color(neutral);
}

static void describeScaling(GpuText& gpu) {
    constexpr std::pair<const char*, TextureOperation> modifiers[] = {{"color_mult", multiplyColor},
                                                                      {"color_offset", addColor},
                                                                      {"alpha_mult", multiplyAlpha},
                                                                      {"alpha_offset", addAlpha}};
    for (const auto& [name, operation] : modifiers) {
        const bool isOfColor = operation == multiplyColor || operation == addColor;
        const bool multiplies = operation == multiplyColor || operation == multiplyAlpha;
        // The flag doubles as the neutral number: true becomes 1 for a multiplier, false becomes 0
        // for an offset.
        if (isNeutral(gpu, name, isOfColor, multiplies)) continue;
        const char* const neutral = multiplies ? "float 1.0\n" : "float 0.0\n";
        gpu.write("subtex\n");
        // The operand is written first and the operation after it, which joins it to what has been
        // described so far.
        isOfColor ? gpu.describeColor(name, neutral) : gpu.describeFloat(name, neutral);
        gpu.source.printf("subtex\nbitmap %i\n", operation);
    }
}

// The first host scales the colour and then inverts it, the second inverts it and then scales.
void describeModifiers(GpuText& gpu) {
    const bool scalesLast = gpu.get<int>("compatibility_with") == secondHost;
    const int inverts = gpu.get<int>("invert"), alphaMode = gpu.get<int>("alpha_from_intensity");
    // Scaling has to come early only for the first host, and only if an inversion or an alpha mode
    // follows that would see the difference. In all other cases it is written last, so it is
    // written exactly once either way.
    const bool scalesFirst = !scalesLast && (inverts || alphaMode);
    if (scalesFirst) describeScaling(gpu);
    gpu.makeRoomForModifiers();
    if (scalesLast) gpu.write("compatibility_with 1\n");
    if (inverts) gpu.write("invert_color\n");
    if (gpu.get<int>("invert_alpha")) gpu.write("invert_alpha\n");
    if (alphaMode) gpu.source.printf("alpha_from_intensity %i\n", alphaMode);
    if (!scalesFirst) describeScaling(gpu);
}

} // namespace KUtils
