#include "plugins/texmax/lights/spherical_triangle.h"

namespace KUtils {

// The unit vector at right angles to a, turned towards b.
static TracePoint across(const TracePoint& a, const TracePoint& b) { return normalize0(b - a * dot(a, b)); }

bool SphericalTriangle::init(const TracePoint& toA, const TracePoint& toB, const TracePoint& c) {
    a = toA;
    b = toB;
    cosAB = dot(a, b);
    solidAngle = 2 * std::atan2(std::abs(dot(a, cross(b, c))), 1 + cosAB + dot(b, c) + dot(c, a));
    towardsC = across(a, c);
    cosAlpha = std::clamp(dot(towardsC, across(a, b)), -1.0, 1.0);
    sinAlpha = std::sqrt((1 - cosAlpha) * (1 + cosAlpha));
    return solidAngle > 1e-7 && sinAlpha > 1e-12;
}

Vector SphericalTriangle::sample(float u, float v) const {
    // The triangle a, b, d with a point d between a and c has the share u of the area.
    const double area = u * solidAngle, sinArea = std::sin(area), cosArea = std::cos(area);
    const double s = sinArea * cosAlpha - cosArea * sinAlpha, t = cosArea * cosAlpha + sinArea * sinAlpha;
    const double p = t - cosAlpha, r = s + sinAlpha * cosAB;
    const double q = std::clamp(((r * t - p * s) * cosAlpha - r) / ((r * s + p * t) * sinAlpha), -1.0, 1.0);
    const TracePoint d = a * q + towardsC * std::sqrt(1 - q * q);
    const double z = 1 - v * (1 - dot(d, b));
    return Vector(b * z + across(b, d) * std::sqrt(std::max(0.0, 1 - z * z)));
}

} // namespace KUtils
