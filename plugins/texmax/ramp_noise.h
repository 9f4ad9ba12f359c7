#pragma once

// Noise that shifts the place on a gradient.

#include "plugins/common/textures/noise.h"

namespace KUtils {

enum NoiseType : int { noiseRegular, noiseFractal, noiseTurbulence };

struct RampNoise {
    void prepare(); // once after the parameters were read: gives size and smooth their second meanings
    float operator()(const PerlinNoise&, float u, float v, float origin) const;

    float amount;
    int type;
    float size; // after prepare(): how many cells of noise a unit of the map has
    float phase, levels;
    float low, high;
    // How far the corners at both thresholds are rounded, to each side. A share of half the range between
    // them; after prepare() a distance.
    float smooth;
};

} // namespace KUtils
