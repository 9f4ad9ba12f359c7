#pragma once

// The shape of a rectangle light: where its points lie, and how large it looks from elsewhere.

#include "plugins/common/lights/spherical_triangle.h"
#include "plugins/common/motion_keys.h"
#include "sdk/sampling/frames.h"

#include <optional>

namespace KUtils {

// A Rectangle as it looks from one point.
struct RectangleView {
    SphericalTriangle halves[2];
    double solidAngle = 0; // 0: the point doesn't see it
    double cosWidest = 1;  // cosine of the largest angle between two corners
};

struct Rectangle {
    Rectangle() = default;
    Rectangle(const TracePoint& centre, const Vector& u, const Vector& v, const Vector& normal)
        : centre(centre),
          u(u),
          v(v),
          normal(normal),
          area(4 * u.length() * v.length()),
          radius2(dot(u, u) + dot(v, v)) {}
    static Rectangle place(const TraceTransform& tm, float uSize, float vSize) {
        return {tm.offs, tm.m.f[0] * uSize, tm.m.f[1] * vSize, -normalize0(tm.m.f[2])};
    }

    TracePoint centre;
    Vector u, v;       // from the centre to the edges
    Vector normal;     // points to the side that shines
    float area = 0;    // as if u and v stood at right angles
    float radius2 = 0; // of the circle around the corners, squared

    // True where `from` is so far away that all parts of the rectangle look about alike. Samples spread
    // evenly over its area are then as good as those over the solid angle, which cost far more.
    bool looksSmall(const TracePoint& from) const {
        constexpr float radii = 2;
        return Vector(centre - from).lengthSqr() > radii * radii * radius2;
    }
    // s and t run from 0 to 1 over the rectangle.
    TracePoint at(float s, float t) const { return centre + u * (2 * s - 1) + v * (2 * t - 1); }
    // 0 to 3, in order around the edge
    TracePoint corner(int i) const { return at(i == 1 || i == 2, i >= 2); }
    std::array<float, 2> locate(const TracePoint& p) const {
        const auto [s, t] = decomposeInBasis(u, v, Vector(p - centre));
        return {(s + 1) / 2, (t + 1) / 2};
    }

    // Where a ray meets the rectangle: s and t as at() takes them.
    std::optional<std::array<float, 2>> intersect(const TracePoint& from, const Vector& dir) const {
        const float cosine = dot(dir, normal), distance = dot(Vector(centre - from), normal) / cosine;
        if (std::abs(cosine) < 1e-6f || !(distance > 0)) return {};
        const auto place = locate(from + dir * distance);
        const auto [s, t] = place;
        if (!(s >= 0 && s <= 1 && t >= 0 && t <= 1)) return {};
        return place;
    }

    // The cheap form of look() for a rectangle that looksSmall: fills `view` but for its halves.
    void glance(const TracePoint& from, RectangleView& view) const {
        const Vector toCentre(centre - from);
        const float nearness = 1 / dot(toCentre, toCentre);
        view.solidAngle = area * std::abs(dot(toCentre, normal)) * nearness * std::sqrt(nearness);
        view.cosWidest = 1 - 2 * radius2 * nearness;
    }

    RectangleView look(const TracePoint& from) const {
        TracePoint to[4];
        for (int i = 0; i < 4; i++) to[i] = normalize0(corner(i) - from);
        RectangleView view;
        if (view.halves[0].init(to[0], to[1], to[2]) && view.halves[1].init(to[0], to[2], to[3]))
            view.solidAngle = view.halves[0].solidAngle + view.halves[1].solidAngle;
        view.cosWidest = std::min(dot(to[0], to[2]), dot(to[1], to[3]));
        return view;
    }
};

inline Rectangle mix(const Rectangle& a, const Rectangle& b, float t) {
    return {mix(a.centre, b.centre, t), mix(a.u, b.u, t), mix(a.v, b.v, t),
            normalize0(mix(a.normal, b.normal, t))};
}

} // namespace KUtils
