/*
 * Bends a ray at the border of two media and weighs how much of it is mirrored there. getFresnel
 * needs the bent direction as well as the incoming one, so refractDirection comes first.
 */
#include "plugins/common/materials/fresnel.h"

#include "sdk/sampling/lobes.h"

namespace KUtils {

RefractedDirection refractDirection(const Vector& in, const Vector& normal, float ior) {
    ior = std::max(ior, 1e-6f);
    const Refraction ray = refractWithDerivatives(in, normal, ior, {}, {});
    const float cosIn = dot(in, normal);
    if (!ray.totalReflection || cosIn >= 0) return {ray.dir, ray.totalReflection};
    constexpr float flatSine = 0.95f;
    // The part along the surface is kept and a fixed step of about 0.31 into the medium is added.
    return {normalize0((in - normal * cosIn) / ior - normal * std::sqrt(1 - flatSine * flatSine)), false};
}

float getFresnel(const Vector& in, const Vector& normal, const Vector& refracted, float ior) {
    if (std::abs(ior - 1) < 1e-6f) return 0;
    const double cosIn = -dot(normal, in), cosOut = -dot(normal, refracted);
    if (cosIn == 0 || cosOut == 0) return 1; // along the surface
    auto reflected = [](double f) { return (f - 1) / (f + 1); };
    // Head-on, both polarisations agree: an ior of 1.5 gives 0.2 squared, or 0.04.
    if (cosIn >= 0.999999999999 || cosOut >= 0.999999999999) return float(std::pow(reflected(ior), 2));
    const double across = reflected(ior * cosIn / cosOut), along = reflected(ior * cosOut / cosIn);
    return float((across * across + along * along) / 2);
}

} // namespace KUtils
