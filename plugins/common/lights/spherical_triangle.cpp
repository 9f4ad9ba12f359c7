#include "plugins/common/lights/spherical_triangle.h"

namespace KUtils {

namespace {

double dot(const TracePoint& a, const TracePoint& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
TracePoint cross(const TracePoint& a, const TracePoint& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
TracePoint unit(const TracePoint& p) {
    const double size = p.length();
    return size > 0 ? p * (1 / size) : p;
}
// The unit direction across a on the way to b.
TracePoint across(const TracePoint& a, const TracePoint& b) { return unit(b - a * dot(a, b)); }

} // namespace

bool SphericalTriangle::init(const Vector& toA, const Vector& toB, const Vector& toC) {
    a = unit(TracePoint(toA)), b = unit(TracePoint(toB));
    const TracePoint c = unit(TracePoint(toC));
    solidAngle = 2 * std::atan2(std::abs(dot(a, cross(b, c))), 1 + dot(a, b) + dot(b, c) + dot(c, a));
    towardsC = across(a, c);
    cosAB = dot(a, b);
    cosAlpha = std::clamp(dot(towardsC, across(a, b)), -1.0, 1.0);
    alpha = std::acos(cosAlpha);
    sinAlpha = std::sin(alpha);
    return solidAngle > 1e-7 && sinAlpha > 1e-12;
}

Vector SphericalTriangle::sample(float u, float v) const {
    // The triangle a, b, d with a point d between a and c has the share u of the area.
    const double angle = u * solidAngle - alpha, s = std::sin(angle), t = std::cos(angle);
    const double p = t - cosAlpha, r = s + sinAlpha * cosAB;
    const double q = std::clamp(((r * t - p * s) * cosAlpha - r) / ((r * s + p * t) * sinAlpha), -1.0, 1.0);
    const TracePoint d = a * q + towardsC * std::sqrt(1 - q * q);
    const double z = 1 - v * (1 - dot(d, b));
    return Vector(b * z + across(b, d) * std::sqrt(std::max(0.0, 1 - z * z)));
}

} // namespace KUtils
