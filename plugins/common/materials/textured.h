#pragma once

// A value that three parameters give, such as "color", "color_tex" and "color_tex_mult".

#include "plugins/common/textures/inputs.h"

namespace KUtils {

// A texture lies over the plain colour as far as it covers it.
inline Color textureOver(KeloContext& ctx, TextureInterface* texture, float mult, const Color& plain) {
    if (!texture) return plain;
    const AColor over = texture->getMultipliedColor(ctx);
    return over.color * mult + plain * (1 - std::clamp(over.alpha, 0.0f, 1.0f));
}

struct TexturedColor {
    Color operator()(KeloContext& ctx) const { return textureOver(ctx, texture, mult, plain); }
    // The colour, but with no component of the scaled texture below 0.
    Color withoutNegative(KeloContext& ctx) const {
        if (!texture) return plain;
        const AColor over = texture->getMultipliedColor(ctx);
        Color scaled = over.color * mult;
        for (int i = 0; i < 3; i++) scaled[i] = std::max(scaled[i], 0.0f);
        return scaled + plain * (1 - std::clamp(over.alpha, 0.0f, 1.0f));
    }
    Range<AColor> bounds() const { // of the colour
        const Range<AColor> own{AColor(plain), AColor(plain)};
        if (!texture) return own;
        const Range<AColor> over = ColorInput{{}, texture}.multipliedBounds();
        return over * mult + own * Range<float>{1 - saturated(over.max.alpha), 1 - saturated(over.min.alpha)};
    }

    Color plain;
    TextureInterface* texture = nullptr;
    float mult = 1;
};

// The texture stands in for the plain value.
struct TexturedFloat {
    float operator()(KeloContext& ctx) const { return evalTextureFloatOverValue(ctx, texture, plain, mult); }

    float plain = 0;
    TextureFloatInterface* texture = nullptr;
    float mult = 1;
};

} // namespace KUtils
