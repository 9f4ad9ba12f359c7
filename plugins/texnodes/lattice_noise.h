#pragma once

// Noises over the library's table of random values, about -1 to 1. They have 32 cells in a unit, and repeat
// after it.

#include "sdk/types/vector.h"

namespace KUtils {

float randomTableValue(int index);

float latticeNoise2D(const TracePoint&);
float latticeNoise3D(const TracePoint&);
// This noise flickers, and repeats in time too.
float timeNoise4D(const TracePoint&, double time, int samplesPerUnit);

// The fraction of x, from 0 to below 1. Numbers too large to have a fraction give 0.
inline double unitFraction(double x) {
    const double part = std::abs(x) <= 1e9 ? x - std::floor(x) : 0;
    return part < 1 ? part : 0;
}

} // namespace KUtils
