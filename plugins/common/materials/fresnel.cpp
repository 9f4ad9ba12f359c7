#include "plugins/common/materials/fresnel.h"

namespace KUtils {

RefractedDirection refractDirection(const Vector& in, const Vector& normal, float ior) {
    const float cosIn = dot(in, normal);
    const bool entering = cosIn < 0;
    const float ratio = entering ? 1 / std::max(ior, 1e-6f) : ior;
    float sinOut = cross(normal, in).length() * ratio;
    if (sinOut >= 1 && !entering) return {in - normal * (2 * cosIn), true};
    if (sinOut >= 1) sinOut = 0.95f;
    const float cosOut = std::sqrt(std::max(0.0f, 1 - sinOut * sinOut));
    return {normalize0((in - normal * cosIn) * ratio + normal * (entering ? -cosOut : cosOut)), false};
}

float getFresnel(const Vector& in, const Vector& normal, const Vector& refracted, float ior) {
    if (std::abs(ior - 1) < 1e-6f) return 0;
    const double cosIn = -dot(normal, in), cosOut = -dot(normal, refracted);
    if (cosIn == 0 || cosOut == 0) return 1; // along the surface
    auto reflected = [](double f) { return (f - 1) / (f + 1); };
    if (cosIn >= 0.999999999999 || cosOut >= 0.999999999999) return float(std::pow(reflected(ior), 2));
    const double across = reflected(ior * cosIn / cosOut), along = reflected(ior * cosOut / cosIn);
    return float((across * across + along * along) / 2);
}

} // namespace KUtils
