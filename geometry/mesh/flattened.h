#pragma once

// Objects that are flattened to no height, as things in plans are: their matrix has no inverse.

#include "sdk/types/vector.h"

#include <cmath>

namespace KUtils {

// Rounding may leave a trace of the height.
inline bool isFlattened(const Matrix& objectToWorld) {
    const auto& [x, y, z] = objectToWorld.f;
    const double unsheared = std::sqrt(double(x.lengthSqr()) * y.lengthSqr() * z.lengthSqr());
    return !(std::abs(determinant(objectToWorld)) > 1e-6 * unsheared);
}

// World to object for points on the surface and steps along it. These come back from flattened objects, too.
inline TraceTransform invertOnSurface(TraceTransform objectToWorld) {
    Matrix& m = objectToWorld.m;
    if (isFlattened(m)) m += normalTransformMatrix(m); // gives the object a height again
    return inverse(objectToWorld);
}

} // namespace KUtils
