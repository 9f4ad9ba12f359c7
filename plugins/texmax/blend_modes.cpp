/*
 * Lays an upper colour on a lower one in the manner a BlendMode names. Up to exclusion the modes
 * treat red, green and blue apart, through blendChannel; the four from hue to value take both
 * colours to HSV, put parts of the upper one into the lower one and convert back. blendLayer
 * chooses between the two ways by the place of the mode in the enum.
 */
#include "plugins/texmax/blend_modes.h"

#include "plugins/common/textures/color_models.h"
#include "plugins/common/textures/texture.h"

namespace KUtils {

namespace {

using enum BlendMode;

// Both formulas give a when b is 0.5, and b when a is 0.5, so overlay and hardLight have no jump
// where they switch.
float screenOrMultiply(bool screens, float a, float b) {
    return saturated(screens ? 1 - 2 * (1 - a) * (1 - b) : 2 * a * b);
}

// a is the upper layer's channel, b that of the colours below it.
float blendChannel(float a, float b, BlendMode mode) {
    switch (mode) {
    case normal:
        return a;
    case average:
        return (a + b) / 2;
    case add:
        return a + b;
    case subtract:
        return b - a;
    case darken:
        return std::min(a, b);
    case multiply:
        return a * b;
    case colorBurn:
        // The test keeps a zero out of the division. With a = 0.5 and b = 0.75 the result is 1 -
        // 0.25 / 0.5 = 0.5.
        return a == 0 ? 0 : std::max(0.0f, 1 - (1 - b) / a);
    case linearBurn:
        return std::max(0.0f, a + b - 1);
    case lighten:
        return std::max(a, b);
    case screen:
        return a + b - a * b;
    case colorDodge:
        return a == 1 ? 1 : std::min(1.0f, b / (1 - a));
    case linearDodge:
        return std::min(1.0f, a + b);
    case spotlight:
        return std::min(1.0f, 2 * a * b);
    case spotlightBlend:
        return std::min(1.0f, a * b + b);
    case overlay:
        return screenOrMultiply(b > 0.5f, a, b);
    case softLight:
        return saturated(a > 0.5f ? b + (2 * a - 1) * (std::sqrt(b) - b) : b * (b + 2 * a * (1 - b)));
    case hardLight:
        return screenOrMultiply(a > 0.5f, a, b);
    case pinLight:
        // The larger of the two for a above 0.5, the smaller below it, and b at exactly 0.5.
        return (a > 0.5f && b < a) || (a < 0.5f && b > a) ? a : b;
    case hardMix:
        return a + b > 1;
    case difference:
        return std::abs(a - b);
    case exclusion:
        return a + b - 2 * a * b;
    default:
        return 0;
    }
}

} // namespace

Color blendLayer(const Color& layer, const Color& base, BlendMode mode) {
    // Needs hue, saturation, color and value to stay neighbours in the enum, hue first and value
    // last.
    if (mode < hue || mode > value)
        return {blendChannel(layer.r, base.r, mode), blendChannel(layer.g, base.g, mode),
                blendChannel(layer.b, base.b, mode)};
    const HSV from = toHSV(layer);
    HSV blended = toHSV(base);
    if (mode == hue || mode == color) blended.hue = from.hue;
    if (mode == saturation || mode == color) blended.saturation = from.saturation;
    if (mode == value) blended.value = from.value;
    return toRGB(blended);
}

} // namespace KUtils
