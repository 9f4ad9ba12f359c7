#pragma once

// The part of all directions that a triangle covers, seen from a point, and even samples of it after Arvo.

#include "sdk/types/vector.h"

namespace KUtils {

class SphericalTriangle {
public:
    // From the point to the corners, of any length. False when it covers nothing.
    bool init(const Vector& a, const Vector& b, const Vector& c);
    Vector sample(float u, float v) const; // [0, 1)

    double solidAngle = 0;

private:
    TracePoint a, b, towardsC; // unit; towardsC across a
    double alpha = 0, sinAlpha = 0, cosAlpha = 0, cosAB = 0;
};

} // namespace KUtils
