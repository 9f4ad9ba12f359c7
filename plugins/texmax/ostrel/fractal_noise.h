#pragma once

// Octaves of a basis noise, joined in the classic ways or in Musgrave's.

#include "plugins/texmax/ostrel/basis_noise.h"

#include <array>

namespace KUtils {

enum class NoiseBasis : int { perlin2, perlin3, perlin4, simplex2, simplex3, simplex4, cellular };
enum class Fractal : int { single, sum, turbulence, brownian, absoluteBrownian, multiplied, hybrid, ridged };

struct FractalNoiseParams {
    NoiseBasis basis = NoiseBasis::perlin3;
    Fractal fractal = Fractal::single;
    Metric metric = Metric::euclidean;
    float phase = 0; // the fourth coordinate
    float spread = 1;
    std::array<float, 4> weights{}; // of the nearest cellular distances
    float levels = 1;
    // Each octave is lacunarity times as fine, and weaker by lacunarity^exponent.
    float exponent = 0, lacunarity = 2;
    float offset = 0, gain = 0;
    float low = 0, high = 0;
};

float basisNoise(const Vector&, const FractalNoiseParams&);
float fractalNoise(const Vector&, const FractalNoiseParams&);      // about 0 to 1
float fractalNoiseValue(const Vector&, const FractalNoiseParams&); // 0 at params.low, 1 at params.high

} // namespace KUtils
