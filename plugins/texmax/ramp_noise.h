#pragma once

// Noise that shifts the place on a gradient.

#include "plugins/common/textures/noise.h"

namespace KUtils {

enum NoiseType : int { noiseRegular, noiseFractal, noiseTurbulence };

struct RampNoise {
    void prepare(); // once after the parameters were read: size and smooth take their second meanings
    float operator()(const PerlinNoise&, float u, float v, float origin) const;

    float amount;
    int type;
    float size; // then: cells of noise in a unit of the map
    float phase, levels;
    float low, high;
    float smooth; // a share of the thresholds' range; then: the width to both sides of each
};

} // namespace KUtils
