/*
 * Converts between RGB and the two hue models, with hue in degrees and the rest as fractions. Both
 * forward conversions share getHue, and the ways back rebuild the channels from the highest and
 * lowest value.
 */
#include "plugins/common/textures/color_models.h"

namespace KUtils {

float getHue(const Color& c) {
    const float max = c.maxComponentValue(), span = max - c.minComponentValue();
    // Greys have no hue and get 0, which also avoids a division by 0.
    if (!(span > 0)) return 0;
    const float sixths = max == c.r   ? (c.g - c.b) / span
                         : max == c.g ? 2 + (c.b - c.r) / span
                                      : 4 + (c.r - c.g) / span;
    // Hues between magenta and red come out negative: (1, 0, 0.5) gives -0.5 sixths, so 330
    // degrees.
    return sixths < 0 ? sixths * 60 + 360 : sixths * 60;
}

HSL toHSL(const Color& c) {
    const float max = c.maxComponentValue(), min = c.minComponentValue(), lightness = (max + min) / 2;
    // The widest span that fits at this lightness within 0 to 1: at 0.75 it is 0.5, so (1, 0.5,
    // 0.5) is fully saturated.
    const float room = lightness > 0.5f ? 2 - 2 * lightness : 2 * lightness;
    return {getHue(c), max == min ? 0 : room == 0 ? 1 : (max - min) / room, lightness};
}

HSV toHSV(const Color& c) {
    const float max = c.maxComponentValue();
    return {getHue(c), max == 0 ? 0 : (max - c.minComponentValue()) / max, max};
}

Color toRGB(const HSL& color) {
    const float turns = color.hue / 360, s = color.saturation, l = color.lightness;
    const float high = l >= 0.5f ? s + l - s * l : (s + 1) * l, low = 2 * l - high;
    // The three channels read the same curve a third of a turn apart. It wraps once, which
    // suffices for hues from 0 to 360.
    auto channel = [&](float t) {
        if (t < 0) t += 1;
        if (t > 1) t -= 1;
        if (t < 1.0f / 6) return low + (high - low) * t * 6;
        if (t < 0.5f) return high;
        return t < 2.0f / 3 ? low + (high - low) * (2.0f / 3 - t) * 6 : low;
    };
    return {channel(turns + 1.0f / 3), channel(turns), channel(turns - 1.0f / 3)};
}

Color toRGB(const HSV& color) {
    const float sixths = color.hue / 60, s = color.saturation, high = color.value;
    // Hue has to lie from 0 to below 360. For 330, sector is 5 and f 0.5, so full saturation and
    // value give (1, 0, 0.5).
    const float sector = std::floor(sixths), f = sixths - sector;
    const float low = high * (1 - s), falling = high * (1 - s * f), rising = high * (1 - s * (1 - f));
    if (sector == 0) return {high, rising, low};
    if (sector == 1) return {falling, high, low};
    if (sector == 2) return {low, high, rising};
    if (sector == 3) return {low, falling, high};
    if (sector == 4) return {rising, low, high};
    return {high, low, falling};
}

} // namespace KUtils
