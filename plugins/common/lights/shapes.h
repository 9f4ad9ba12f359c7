#pragma once

// Even samples of the simple shapes that lights are made of.

#include "sdk/sampling/basis.h"

namespace KUtils {

// The unit direction with the height z, turned about the z axis by a share of a whole turn from x.
inline Vector getDirectionAboutZ(float z, float turn) {
    const float r = std::sqrt(std::max(0.0f, 1 - z * z));
    const auto [cos, sin] = getPointOnCircle(turn);
    return {r * cos, r * sin, z};
}

// An even sample of the disc around the origin whose radii are x and y, from two numbers in [0, 1).
inline Vector getPointOnDisc(const Vector& x, const Vector& y, float u, float v) {
    const auto [cos, sin] = getPointOnCircle(v);
    return (x * cos + y * sin) * std::sqrt(u);
}

} // namespace KUtils
