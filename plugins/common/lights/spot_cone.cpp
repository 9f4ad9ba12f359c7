/*
 * Works out where a cone of light can reach, mostly by comparing the angle between its axis and a
 * plane's normal with half the cone's angle. Each query reads the cone afresh from getCone, so
 * nothing is cached between calls. A point p is on a plane's positive side where dot(n, p) + d is
 * above 0.
 */
#include "plugins/common/lights/spot_cone.h"

#include "sdk/sampling/basis.h"

namespace KUtils {

namespace {

// An apex closer to a plane than this counts as on it, and both plane queries then give their
// least restrictive answer.
constexpr float onPlane = 1e-5f;

// The plane through the apex and along a and b, with the axis on its positive side.
LightPlane makePlane(const Vector& apex, const Vector& a, const Vector& b, const Vector& axis) {
    Vector n = normalize0(cross(a, b));
    if (dot(n, axis) < 0) n = -n;
    return {n, -dot(n, apex)};
}

// Both vectors must be unit. Rounding can push their product past 1, where acos gives no number.
float getAngle(const Vector& a, const Vector& b) { return std::acos(std::clamp(dot(a, b), -1.0f, 1.0f)); }

} // namespace

double getConeNormalizer(float outer, float inner) {
    const auto cosHalf = [](float angle) { return std::cos(std::clamp(angle, 0.0f, pi) / 2.0); };
    // Pi times the mean solid angle of the two cones. Two angles of pi give 2 * pi * pi; two of 0
    // give 0.
    return 2 * pi * pi * (1 - (cosHalf(outer) + cosHalf(inner)) / 2);
}

AcceleratedSpotLightInterface::Cone AcceleratedSpotLightInterface::readCone() {
    Cone cone;
    getCone(cone.apex, cone.axis, cone.angle);
    return cone;
}

// A pyramid with six sides around the cone.
void AcceleratedSpotLightInterface::getBoundingPlanes(Table<LightPlane>& planes) {
    const Cone cone = readCone();
    const auto basis = makeOrthonormalBasis(cone.axis);
    // At half a turn the tangent below has no usable value, so one plane across the axis bounds
    // the light.
    if (std::abs(cone.angle - pi) < 0.001f) {
        planes.append(makePlane(cone.apex, basis.second, basis.first, cone.axis));
        return;
    }
    // Dividing by cos(30 degrees) moves the corners out until the middles of the sides touch the
    // cone: a 90 degree cone has radius 1 and corners at 1.155.
    const float radius = std::tan(cone.angle / 2) / std::cos(pi / 6);
    const auto getEdge = [&](int i) {
        const float phi = float(i) * pi / 3;
        return cone.axis + (basis.first * std::cos(phi) + basis.second * std::sin(phi)) * radius;
    };
    for (int i = 0; i < 6; i++) planes.append(makePlane(cone.apex, getEdge(i), getEdge(i + 1), cone.axis));
}

int AcceleratedSpotLightInterface::classifyPlane(const LightPlane& plane) {
    const Cone cone = readCone();
    const float height = dot(plane.n, cone.apex) + plane.d;
    if (!(std::abs(height) >= onPlane)) return 0;
    const int side = height > 0 ? 1 : -1;
    // The whole cone stays on the apex's side if even its outermost ray does not approach the
    // plane. With a 60 degree cone, a normal 50 degrees off the axis gives 80 and passes; 70 gives
    // 100 and answers 0.
    return getAngle(plane.n * float(side), cone.axis) + cone.angle / 2 <= pi / 2 ? side : 0;
}

// The distances from the apex, out[0] to out[1], at which the cone may have rays on the plane's positive
// side.
void AcceleratedSpotLightInterface::getPlaneDistanceRange(float out[2], const LightPlane& plane) {
    const Cone cone = readCone();
    const float height = dot(plane.n, cone.apex) + plane.d;
    out[0] = 0;
    out[1] = unlimited;
    if (std::abs(height) < onPlane) return;
    if (height > 0) {
        // The ray that meets the plane last sets the limit. From height 2, a 60 degree cone aimed
        // straight at the plane ends at 2 / cos(30 degrees) = 2.31.
        const float flattest = getAngle(-plane.n, cone.axis) + cone.angle / 2;
        if (flattest < pi / 2) out[1] = height / std::cos(flattest);
    } else {
        // From behind the plane, the ray nearest to the normal crosses first and sets the start.
        // If even that one never crosses, the range is empty, 0 to 0.
        const float steepest = std::max(0.0f, getAngle(plane.n, cone.axis) - cone.angle / 2);
        if (steepest < pi / 2)
            out[0] = -height / std::cos(steepest);
        else
            out[1] = 0;
    }
}

} // namespace KUtils
