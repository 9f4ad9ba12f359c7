#pragma once

// Light at the border of a clear medium. `in` points towards the surface; ior is that of the side behind the
// normal, relative to the side before it.

#include "sdk/types/vector.h"

namespace KUtils {

struct RefractedDirection {
    Vector dir;
    // True only for a ray that leaves the medium: one that cannot enter is let in at a flat angle.
    bool totalReflection;
};
RefractedDirection refractDirection(const Vector& in, const Vector& normal, float ior);

// The share of unpolarised light that is reflected.
float getFresnel(const Vector& in, const Vector& normal, const Vector& refracted, float ior);

} // namespace KUtils
