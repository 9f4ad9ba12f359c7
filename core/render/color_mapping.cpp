// From the light of the scene to what the image shows.

#include "core/render/render_session.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

// Bends light of 0 and up into the range from 0 to 1: with factor 1, 0 stays 0, 1 becomes about
// 0.63 and 3 about 0.95.
Color exponential(const Color& c, float factor) {
    return {1 - std::exp(-c.r * factor), 1 - std::exp(-c.g * factor), 1 - std::exp(-c.b * factor)};
}

// Scales a colour so that one measure of it, such as its intensity, changes from one value to the other.
Color scaleTo(const Color& c, float from, float to) { return from > 1e-12f ? c * (to / from) : c; }

// Zero and negative values pass unchanged, as std::pow gives no number for a negative base with a
// fractional exponent.
float power(float x, float exponent) { return x > 0 ? std::pow(x, exponent) : x; }
Color power(const Color& c, float exponent) {
    return {power(c.r, exponent), power(c.g, exponent), power(c.b, exponent)};
}

float inverse(float x) { return x > 0 ? 1 / x : 1; }

} // namespace

void KeloColorMapper::frameBegin(KeloRenderer* renderer) {
    const KeloSequenceData* sequence = renderer ? renderer->getSequenceData() : nullptr;
    KeloFrameData* frame = renderer ? renderer->getFrameData() : nullptr;
    if (!sequence || !frame) return;
    const auto& settings = sequence->colorMapping;
    type = settings.type;
    affectBackground = settings.affect_background;
    clampOutput = settings.clamp_output;
    adaptationOnly = settings.adaptation_only;
    gamma = settings.gamma;
    clampLevel = settings.clamp_level;
    darkMult = frame->dark_mult;
    brightMult = frame->bright_mult;
    auto* more = queryInterface<FrameDataExposure>(frame);
    exposure = more ? more->exposure : Color::white();
}

void KeloColorMapper::frameEnd(KeloRenderer*) {}

Color* KeloColorMapper::map(Color* out, const Color& in, double, double, int) {
    if (adaptationOnly) {
        *out = in;
        return out;
    }
    Color c = in * exposure;
    const float intensity = c.intensity();
    // Slides from darkMult to brightMult as the light grows: with 2 and 1, intensity 0.25 gives
    // 1.75. From intensity 1 on it stays at brightMult.
    const float factor = darkMult + (brightMult - darkMult) * std::clamp(intensity, 0.0f, 1.0f);
    switch (type) {
    case exponentialMapping:
        c = exponential(c, factor);
        break;
    case hsvExponentialMapping:
        // One scale for all three channels keeps their ratios, which bending each by itself would
        // not.
        c = scaleTo(c, c.maxComponentValue(), 1 - std::exp(-c.maxComponentValue() * factor));
        break;
    case intensityExponentialMapping:
        c = scaleTo(c, intensity, 1 - std::exp(-intensity * factor));
        break;
    case gammaMapping:
        // Here brightMult is an inverse exponent, not a multiplier: with darkMult 1 and brightMult
        // 2, 0.25 becomes 0.5.
        c = power(c * darkMult, inverse(brightMult));
        break;
    case intensityGammaMapping:
        c = scaleTo(c, intensity, power(intensity * darkMult, inverse(brightMult)));
        break;
    case reinhardMapping:
        for (int i = 0; i < 3; i++)
            if (c[i] > 0) c[i] *= darkMult * (1 + brightMult * c[i]) / (1 + c[i]);
        break;
    default:
        c *= factor;
    }
    if (gamma != 1) c = power(c, inverse(gamma));
    // Comes after gamma, so clampLevel bounds the final value, not the one before that curve.
    if (clampOutput)
        for (int i = 0; i < 3; i++) c[i] = std::clamp(c[i], 0.0f, clampLevel);
    *out = c;
    return out;
}

int KeloColorMapper::mapsBackground() { return affectBackground; }

void KeloColorMapper::mapPixels(const AColor* src, AColor* dst, int count, int flag) {
    for (int i = 0; i < count; i++) {
        dst[i].alpha = src[i].alpha;
        // The qualified name calls this very map, even where a subclass overrides it.
        KeloColorMapper::map(&dst[i].color, src[i].color, 0, 0, flag);
    }
}

// Gives one linear factor in place of the curve. For the curved types brightMult shapes the curve,
// so darkMult alone counts: exposure 0.5, darkMult 1 and brightMult 2 give 0.5 there and 1
// otherwise. The floor keeps each channel above zero.
void KeloColorMapper::getMultiplier(Color& out) {
    const bool curved = type == gammaMapping || type == intensityGammaMapping || type == reinhardMapping;
    out = adaptationOnly ? Color::white() : exposure * (curved ? darkMult : std::max(darkMult, brightMult));
    for (int i = 0; i < 3; i++) out[i] = std::max(out[i], 1e-6f);
}

} // namespace KUtils
