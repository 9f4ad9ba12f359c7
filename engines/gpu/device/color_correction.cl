// Corrects colours by hue, saturation and lightness.

#ifndef KELO_COLOR_CORRECTION
#define KELO_COLOR_CORRECTION
#include "matrix.cl"

// Returns the hue as a part of the whole circle of colours.
float getHue(float4 c) {
    const float most = largest(c), spread = most + largest(-c);
    if (spread == 0.0f) return 0.0f;
    const float sixths = most == c.x   ? (c.y - c.z) / spread
                         : most == c.y ? 2.0f + (c.z - c.x) / spread
                                       : 4.0f + (c.x - c.y) / spread;
    return (sixths < 0.0f ? sixths + 6.0f : sixths) / 6.0f;
}

// Returns hue, saturation, value and alpha, with the hue in degrees.
float4 toHSV(float4 c) {
    const float most = largest(c);
    return (float4)(360.0f * getHue(c), most != 0.0f ? (most + largest(-c)) / most : 0.0f, most, c.w);
}

float getChannelOfHue(float t, float least, float most) {
    if (t < 0.0f) t += 1.0f;
    if (t > 1.0f) t -= 1.0f;
    if (t < 1.0f / 6.0f) return mix(least, most, t * 6.0f);
    if (t < 0.5f) return most;
    return t < 2.0f / 3.0f ? mix(least, most, (2.0f / 3.0f - t) * 6.0f) : least;
}

// Returns what a channel is replaced by. Codes 0 to 3 mean a channel, 4 to 7 its complement.
float rewire(float4 c, int code) {
    enum { complements = 4, monochrome = 8, one };
    if (code < complements) return component(c, code);
    if (code < monochrome) return 1.0f - component(c, code - complements);
    return code == monochrome ? intensity(c) : code == one;
}

float applyCurve(float x, float brightness, float contrast, float base, float offset) {
    x *= brightness;
    return (contrast != 1.0f ? base * power(x / base, 1.0f / contrast) : x) + offset;
}

// curves: null for the standard lightness, else three each of brightness, contrast, base and offset.
float4 correct(float4 given, __global const float* values, __global const float* curves) {
    enum { hueShift, saturation, tintStrength, tintHue, brightness, contrast, curve, switches = 10, wiring };
    const int codes = (int)values[wiring];
    const float4 c = (float4)(rewire(given, codes & 15), rewire(given, codes >> 4 & 15),
                              rewire(given, codes >> 8 & 15), rewire(given, codes >> 12 & 15));
    const float spread = largest(c) + largest(-c), lightness = largest(c) - 0.5f * spread;
    const float own =
        spread == 0.0f ? 0.0f : spread / (lightness > 0.5f ? 2.0f - 2.0f * lightness : 2.0f * lightness);
    const float s = clamp(own + values[saturation], 0.0f, 1.0f);
    const float hue =
        mix(values[hueShift] / 360.0f + getHue(c), values[tintHue] / 360.0f, values[tintStrength]);
    const float most = lightness >= 0.5f ? s + lightness - s * lightness : (s + 1.0f) * lightness;

    float rgb[3];
    for (int i = 0; i < 3; i++) {
        float x = getChannelOfHue(hue + (1 - i) / 3.0f, 2.0f * lightness - most, most);
        if (curves)
            x = applyCurve(x, values[curve], values[curve + 1], values[curve + 2], values[curve + 3]);
        else
            x = (x - 0.5f) * values[contrast] + 0.5f + values[brightness];
        if (curves && (int)values[switches] >> (i + 1) & 1)
            x = applyCurve(x, curves[i], curves[3 + i], curves[6 + i], curves[9 + i]);
        rgb[i] = clamp(x, 0.0f, 1.0f);
    }
    return (float4)(rgb[0], rgb[1], rgb[2], c.w);
}

#endif
