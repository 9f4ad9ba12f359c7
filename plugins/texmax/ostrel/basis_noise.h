#pragma once

// Noise of one octave, with tables of its own: Perlin's on a lattice of cubes, Gustavson's on one of
// simplices, and Worley's distances to scattered points. The first two give about -1 to 1, and 0 where a
// coordinate is NaN or beyond 1e17.

#include "sdk/types/vector.h"

#include <span>

namespace KUtils {

float perlinNoise2(float x, float y);
float perlinNoise3(float x, float y, float z);
float perlinNoise4(float x, float y, float z, float w);

float simplexNoise1(float x);
float simplexNoise2(float x, float y);
float simplexNoise3(float x, float y, float z);
float simplexNoise4(float x, float y, float z, float w);

enum class Metric : int { euclidean, squared, manhattan, largest, sumOfRoots, fourthPower };

// Fills the list, which must not be empty, with the roots of the smallest distances, ascending.
void cellularDistances(const Vector& point, Metric, std::span<double> distances);

} // namespace KUtils
