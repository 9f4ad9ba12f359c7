/*
 * Finds the place in an environment picture that belongs to a direction, for several ways of
 * laying the surroundings out on it. environmentUV normalizes the direction, mapDirection picks
 * the mapping, and the mappings return v counted from the top, which environmentUV turns round at
 * the end. The z axis points up.
 */
#include "sdk/sampling/environment_layouts.h"

using namespace KUtils;

namespace {

// findEnvironmentLayout uses the index as the enum value, so the order here must follow
// EnvironmentLayout.
constexpr std::string_view layoutNames[] = {"angular",        "cubic",           "spherical",
                                            "mirror_ball",    "screen",          "max_spherical",
                                            "spherical_kelo", "max_cylindrical", "max_shrink_wrap"};

struct UV {
    float u, v;
};

// Rounding can push z of a unit vector slightly past 1, where acos gives NaN.
float angleFromUp(const Vector& d) { return std::acos(std::clamp(d.z, -1.0f, 1.0f)); }
bool isVertical(const Vector& d) { return d.x * d.x + d.y * d.y < 1e-12f; }

// The angle as a share of a full turn, 0 to 1; `along` is the axis that it counts from. Straight up and down
// it is 0.5.
float turn(float across, float along) {
    return isVertical({across, along, 0}) ? 0.5f : (std::atan2(across, along) / pi + 1) * 0.5f;
}

// The y axis is the centre, and the distance from it grows evenly with the angle: the x axis, a
// quarter turn away, lands at 0.5 + 0.25 = 0.75.
UV mapAngular(const Vector& d) {
    const float r = std::sqrt(d.x * d.x + d.z * d.z);
    if (r < 1e-6f) return {0.5f, 0.5f};
    const float k = std::acos(std::clamp(d.y, -1.0f, 1.0f)) / r / (2 * pi);
    return {0.5f + d.x * k, 0.5f - d.z * k};
}

// A cross of six faces, three wide and four high.
UV mapCubic(const Vector& d) {
    const Vector size = vabs(d);
    const int axis = size.z > std::max(size.x, size.y) ? 2 : size.x >= size.y ? 0 : 1;
    struct Face {
        float s, t, depth; // across, down, and towards the face
        int column, row;
    };
    // Two entries for each axis, the positive side first. Straight down, (0, 0, -1), picks entry 2
    // * 2 + 1 = 5, column 1 and row 2, which gives u = 1.5 / 3 and v = 2.5 / 4.
    const Face faces[] = {{-d.y, -d.z, d.x, 2, 1}, {d.y, -d.z, -d.x, 0, 1}, {d.x, -d.z, d.y, 1, 1},
                          {d.x, d.z, -d.y, 1, 3},  {d.x, d.y, d.z, 1, 0},   {d.x, -d.y, -d.z, 1, 2}};
    const Face& face = faces[2 * axis + (d[axis] < 0)];
    // Division by the depth brings the face to -1 to 1, then to 0 to 1; max catches rounding below
    // zero.
    const auto inFace = [&](float x) { return std::max(0.0f, (x / face.depth + 1) * 0.5f); };
    return {(inFace(face.s) + float(face.column)) / 3, (inFace(face.t) + float(face.row)) / 4};
}

UV mapSpherical(const Vector& d) {
    if (isVertical(d)) return {1, d.z > 0 ? 0.0f : 1.0f};
    float longitude = std::atan2(d.y, d.x) / (2 * pi);
    // atan2 gives negative angles for negative y: (0, -1, 0) yields -0.25, becomes 0.75 and ends
    // at u = 0.25.
    if (longitude < 0) longitude += 1;
    return {1 - longitude, angleFromUp(d) / pi};
}

// What a mirrored ball shows: the normal halfway between viewer and direction.
UV mapMirrorBall(const Vector& d) {
    const Vector half(-d.x * 0.5f, (-d.y - 1) * 0.5f, d.z * 0.5f);
    const float length = half.length();
    // This is the case for (0, -1, 0), where the division below would give NaN.
    if (length == 0) return {0.5f, 0.5f};
    return {(half.x / length + 1) * 0.5f, 0.5f - half.z / length * 0.5f};
}

UV mapCylindrical(const Vector& d) {
    const float angle = angleFromUp(d), u = turn(d.x, -d.y);
    // Each of the four bands, cap, two halves of the side and cap, fills a quarter of the height.
    // They join without a gap: at pi / 4 the tangent is 1, and both formulas give 0.25.
    if (angle < pi / 4) return {u, std::tan(angle) * 0.25f};
    if (angle < pi / 2) return {u, 0.5f - std::tan(pi / 2 - angle) * 0.25f};
    if (angle < 3 * pi / 4) return {u, 0.5f + std::tan(angle - pi / 2) * 0.25f};
    return {u, 1 - std::tan(pi - angle) * 0.25f};
}

UV mapShrinkWrap(const Vector& d) {
    // Up is the centre, the horizon a circle of radius 0.25, and down the whole rim at 0.5.
    const float around = 2 * pi * turn(d.x, -d.y), out = angleFromUp(d) / pi;
    return {0.5f - std::cos(around) * out * 0.5f, (out * std::sin(around) + 1) * 0.5f};
}

UV mapDirection(const Vector& d, int layout) {
    switch (layout) {
    case layoutAngular:
        return mapAngular(d);
    case layoutCubic:
        return mapCubic(d);
    case layoutSpherical:
        return mapSpherical(d);
    case layoutMirrorBall:
        return mapMirrorBall(d);
    case layoutMaxSpherical:
    case layoutSphericalKelo:
        return {layout == layoutMaxSpherical ? turn(d.x, -d.y) : turn(d.y, d.x), angleFromUp(d) / pi};
    case layoutMaxCylindrical:
        return mapCylindrical(d);
    case layoutMaxShrinkWrap:
        return mapShrinkWrap(d);
    default:
        // The layout named "screen" has no case above and ends here, like unknown values.
        return {0, 0};
    }
}

} // namespace

EnvironmentLayout findEnvironmentLayout(std::string_view name) {
    // The match is exact, including case.
    const auto found = std::ranges::find(layoutNames, name);
    return found == std::end(layoutNames) ? unknownLayout : EnvironmentLayout(found - layoutNames);
}

Vector environmentUV(const Vector& direction, int layout) {
    const UV uv = mapDirection(normalize0(direction), layout);
    return {uv.u, 1 - uv.v, 0};
}
