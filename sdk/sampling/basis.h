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
