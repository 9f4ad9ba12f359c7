#pragma once

// Directions around a normal.

#include "sdk/types/vector.h"

#include <utility>

// Two unit vectors across the unit vector n and each other.
inline std::pair<KUtils::Vector, KUtils::Vector> makeOrthonormalBasis(const KUtils::Vector& n) {
    KUtils::Vector u = cross(n, {0.643782f, 0.98432f, 0.324632f});
    if (u.lengthSqr() < 1e-12) u = cross(n, {0.432902f, 0.43223f, 0.908953f});
    u = normalize0(u);
    return {u, normalize0(cross(n, u))};
}

// As makeOrthonormalBasis, without a root (after Duff and others), for random directions: it does not matter
// which two vectors come out. They jump where n.z passes -0.5. If that were 0, as for the normals of walls,
// rounding would make them jump from point to point.
inline std::pair<KUtils::Vector, KUtils::Vector> makeQuickBasis(const KUtils::Vector& n) {
    const float sign = n.z > -0.5f ? 1 : -1, a = -1 / (sign + n.z), b = n.x * n.y * a;
    return {{1 + sign * n.x * n.x * a, sign * b, -sign * n.x}, {b, sign + n.y * n.y * a, -n.y}};
}

// Cosine and sine of a share of a whole turn in [0, 1], to a few millionths and without a branch.
inline std::pair<float, float> getPointOnCircle(float turn) {
    const float x = 3.14159265f * (turn - 0.5f), x2 = x * x; // half the angle, less a right angle
    const float s =
        x * (1 + x2 * (-0.16666657f + x2 * (0.0083330255f + x2 * (-0.00019807419f + x2 * 2.6019031e-6f))));
    const float c =
        1 + x2 * (-0.5f + x2 * (0.04166664f + x2 * (-0.0013888378f + x2 * (2.4760495e-5f - x2 * 2.605e-7f))));
    return {2 * s * s - 1, -2 * s * c};
}
