#pragma once

// Triangles as the ray trees store them, and WalkRay, the ray that is tested against them.

#include "kelo/ray.h"
#include "kelo/raytree/wide_tree.h"

namespace KUtils::raytree {

// v: x, y and z of the three corners.
struct StillTriangle {
    float v[9];

    static bool hasArea(const float v[9]) {
        Vector p(v), normal = cross(Vector(v + 3) - p, Vector(v + 6) - p);
        double length = std::sqrt(normal.lengthSqr());
        return length >= 1e-12 && length < INFINITY;
    }
    // Adds the triangle to the bounds. false: it has no area, so no ray can hit it.
    bool getBounds(StillBounds& bounds) const {
        for (int k = 0; k < 9; k += 3) {
            Float4 p = {v[k], v[k + 1], v[k + 2]};
            bounds.lo = lower(bounds.lo, p);
            bounds.hi = upper(bounds.hi, p);
        }
        return hasArea(v);
    }
};

// A triangle that moves from start to end between the times t0 and t1, and exists only between them.
struct MovingTriangle {
    float start[9], end[9];
    float t0 = 0, t1 = 1;

    bool getBounds(MovingBounds& bounds) const {
        if (!(t0 < t1) || !finite(start) || !finite(end)) return false;
        for (int k = 0; k < 9; k += 3) {
            Float4 p = {start[k], start[k + 1], start[k + 2]}, q = {end[k], end[k + 1], end[k + 2]};
            Float4 velocity = (q - p) / (t1 - t0);
            Float4 at0 = p - velocity * t0, at1 = p + velocity * (1 - t0);
            // what rounding may lose when the corners are carried on to the times 0 and 1, and back
            Float4 loss = (upper(at0, -at0) + upper(at1, -at1)) * 0x1p-21f;
            bounds.lo = lower(bounds.lo, at0 - loss);
            bounds.hi = upper(bounds.hi, at0 + loss);
            bounds.lo1 = lower(bounds.lo1, at1 - loss);
            bounds.hi1 = upper(bounds.hi1, at1 + loss);
        }
        bounds.lo[3] = t0;
        bounds.hi[3] = t1;
        return StillTriangle::hasArea(start) || StillTriangle::hasArea(end);
    }

private:
    static bool finite(const float v[9]) {
        Vector p(v), normal = cross(Vector(v + 3) - p, Vector(v + 6) - p);
        return std::isfinite(normal.lengthSqr());
    }
};

// The corners of eight triangles: [corner][axis][triangle]. Places without a triangle hold NaN, which no ray
// hits.
using Corners = float[3][3][8];

struct alignas(64) StillTriangles {
    static constexpr int size = 8;
    using Bounds = StillBounds;
    using Node = StillNode;
    using Triangle = StillTriangle;

    Corners corner;
    int face[size];

    StillTriangles() { std::fill_n(&corner[0][0][0], 9 * size, NAN); }
    void set(int i, int index, const StillTriangle& triangle) {
        for (int k = 0; k < 9; k++) corner[k / 3][k % 3][i] = triangle.v[k];
        face[i] = index;
    }
};

struct alignas(64) MovingTriangles {
    static constexpr int size = 8;
    using Bounds = MovingBounds;
    using Node = MovingNode;
    using Triangle = MovingTriangle;

    Corners corner, change; // the corners at t0, and their way from there to t1
    float t0[size], perTime[size];
    int face[size];

    MovingTriangles() {
        std::fill_n(&corner[0][0][0], 9 * size, NAN);
        std::fill_n(&change[0][0][0], 9 * size, 0.0f);
        std::fill_n(t0, size, 0.0f);
        std::fill_n(perTime, size, 0.0f);
    }
    void set(int i, int index, const MovingTriangle& triangle) {
        for (int k = 0; k < 9; k++) {
            corner[k / 3][k % 3][i] = triangle.start[k];
            change[k / 3][k % 3][i] = triangle.end[k] - triangle.start[k];
        }
        t0[i] = triangle.t0;
        perTime[i] = 1 / (triangle.t1 - triangle.t0);
        face[i] = index;
    }
};

struct TriangleHit {
    double distance = 1e18;
    float bary[3] = {}; // weights of the corners
    int face = -1;
};

enum SideMode { bothSides = 0, frontSide = 1, backSide = 2 }; // front: the normal looks against the ray

// A ray, prepared for tests against eight boxes or triangles at once. Boxes are tested a little larger than
// they are, so that rounding never hides a triangle from the ray.
struct WalkRay {
    double origin[3], direction[3];
    double start, end; // a hit lies strictly between
    float time;
    int side;
    bool answered = false; // set when any blocker will do and one was hit: the walk through the trees ends
    // boxes: distance = scale * bound + shift, on the near and on the far side
    Float4 scale, nearShift, farScale, farShift;
    int nearRow[3];
    // triangles: the ray advances most on the axis "along"; u and v are the two other axes. shearU and shearV
    // turn the ray parallel to "along". "from" is the origin in single precision, restU and restV what that
    // has lost.
    int along, u, v;
    float shearU, shearV, from[3], restU, restV;

    // Hits are looked for between the query's segStart and segEnd.
    WalkRay(const RayQuery& ray, int side)
        : start(ray.segStart), end(ray.segEnd), time(ray.time), side(side) {
        for (int i = 0; i < 3; i++) {
            origin[i] = ray.origin[i];
            direction[i] = ray.direction[i];
            from[i] = float(origin[i]);
        }
        setSlabs(ray.direction);
        along = std::abs(direction[0]) > std::abs(direction[1]) ? 0 : 1;
        if (std::abs(direction[2]) > std::abs(direction[along])) along = 2;
        u = (along + 1) % 3;
        v = (along + 2) % 3;
        double rest = origin[along] - from[along], inverse = 1 / direction[along];
        shearU = float(direction[u] * inverse);
        shearV = float(direction[v] * inverse);
        restU = float(origin[u] - from[u] - shearU * rest);
        restV = float(origin[v] - from[v] - shearV * rest);
    }

    // false: the ray hits nothing, as its origin is not finite, it has no direction, or its segment is empty.
    bool isValid() const {
        double sum = 0;
        for (int i = 0; i < 3; i++) sum += std::abs(origin[i]) + std::abs(direction[i]);
        return sum < INFINITY && direction[along] != 0 && start < end;
    }

    // Whether the ray passes through the box inside its segment.
    bool meets(const StillBounds& box) const {
        const Float4 near = (scale < 0 ? box.hi : box.lo) * scale + nearShift,
                     far = (scale < 0 ? box.lo : box.hi) * farScale + farShift;
        auto first = float(start), last = float(end);
        for (int i = 0; i < 3; i++) {
            if (near[i] > first) first = near[i];
            if (far[i] < last) last = far[i];
        }
        return first <= last * (1 + 0x1p-20f);
    }
    bool meets(const MovingBounds&) const { return true; }

private:
    void setSlabs(const float d[3]) {
        using Int4 = int __attribute__((vector_size(16)));
        constexpr float largest = 1e24f, outOfRange = 1e37f, wider = 1 + 0x1p-20f;
        const auto size = [](Float4 a) { return Float4(Int4(a) & 0x7fffffff); };
        const Float4 place = {from[0], from[1], from[2]}, along = {d[0], d[1], d[2], 1};
        const Int4 sign = Int4(along) & int(0x80000000);
        const Float4 inverse = 1 / along;
        scale = size(inverse) < largest ? inverse : Float4(Int4(Float4{} + largest) | sign);
        farScale = scale * wider;
        // by the sign bit, as scale has it: also for -0
        for (int i = 0; i < 3; i++) nearRow[i] = 2 * i + (sign[i] != 0);
        const Float4 margin = (size(place) * 0x1p-21f + 1e-12f) * size(scale);
        const Float4 near = -place * scale - margin, far = -place * farScale + margin;
        // Where these numbers are out of range, NaN leaves the axis untested.
        nearShift = size(near) < outOfRange ? near : Float4{} + NAN;
        farShift = size(far) < outOfRange ? far : Float4{} + NAN;
    }
};

} // namespace KUtils::raytree
