#pragma once

// The part of all directions that a triangle covers, seen from a point, and even samples of it after Arvo.

#include "sdk/types/vector.h"

namespace KUtils {

// In double precision, as solid angles are small differences of large numbers.
inline TracePoint normalize0(const TracePoint& p) {
    const double size = p.length();
    return size > 0 ? p * (1 / size) : p;
}

class SphericalTriangle {
public:
    // a, b and c: the unit directions from the point to the corners. False when the triangle covers nothing.
    bool init(const TracePoint& a, const TracePoint& b, const TracePoint& c);
    Vector sample(float u, float v) const; // from two numbers in [0, 1)

    double solidAngle = 0;

private:
    TracePoint a, b, towardsC; // unit; towardsC: at right angles to a, turned towards c
    double sinAlpha = 0, cosAlpha = 0, cosAB = 0;
};

} // namespace KUtils
