/*
 * Samples noise, cuts it at two thresholds and weights it, using a scale and a rounding distance
 * that prepare works out beforehand.
 */
#include "plugins/texmax/ramp_noise.h"

#include "plugins/texmax/formulas.h"

namespace KUtils {

void RampNoise::prepare() {
    if (high < low) std::swap(low, high);
    if (size != 0) size = 20 / size;
    // Has to follow the swap, or the distance could be negative. Thresholds 0.2 and 0.6 with a
    // share of 0.5 give 0.1.
    smooth *= (high - low) / 2;
}

float RampNoise::operator()(const PerlinNoise& noise, float u, float v, float origin) const {
    if (amount == 0) return 0;
    const Vector p(u * size + origin, v * size + origin, phase);
    auto octave = [&](float scale) { return noise.noise({}, p.x * scale, p.y * scale, p.z * scale); };
    float n = 0;
    if (type == noiseRegular) n = octave(1);
    if (type == noiseFractal) n = sumOctaves(levels, octave);
    if (type == noiseTurbulence) n = sumOctaves(levels, [&](float scale) { return std::abs(octave(scale)); });
    if (high > low) n = 2 * mix(low, high, float(softThreshold((n + 1) / 2, low, high, smooth))) - 1;
    return n * amount;
}

} // namespace KUtils
