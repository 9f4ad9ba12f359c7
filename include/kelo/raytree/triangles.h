#pragma once

// Triangles as the ray trees store them, and WalkRay, the ray that is tested against them.

#include "kelo/ray.h"
#include "kelo/raytree/wide_tree.h"

namespace KUtils::raytree {

// v: x, y and z of the three corners. id: a ray whose skip has this value goes through the triangle.
struct StillTriangle {
    float v[9];
    int id = 0;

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
    int id = 0;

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
    int face[size], id[size];

    StillTriangles() { std::fill_n(&corner[0][0][0], 9 * size, NAN); }
    void set(int i, int index, const StillTriangle& triangle) {
        for (int k = 0; k < 9; k++) corner[k / 3][k % 3][i] = triangle.v[k];
        face[i] = index;
        id[i] = triangle.id;
    }
};

struct alignas(64) MovingTriangles {
    static constexpr int size = 8;
    using Bounds = MovingBounds;
    using Node = MovingNode;
    using Triangle = MovingTriangle;

    Corners corner, change; // the corners at t0, and their way from there to t1
    float t0[size], perTime[size];
    int face[size], id[size];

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
        id[i] = triangle.id;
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
    // A processor waits where one read takes what several writes have just left. A query writes start and end
    // one by one: as neighbours, these two would be copied by one read.
    __m128d originXY, originZ;
    Float4 direction;
    double start; // a hit lies strictly between start and end
    float time;
    int side;
    double end;
    int skip = -1; // the id of the triangle that the ray leaves
    // Set with a hit that ends the walk through all trees, though it may not be the nearest.
    bool isDone = false;
    // boxes: distance = scale * bound + shift, on the near and on the far side
    Float4 scale, nearShift, farShift;
    Int4 nearRow; // where the near bounds of an axis begin in a node; the far ones: ^ nodeWidth
    // triangles: the ray advances most on the axis "along"; u and v are the two others. shear turns the ray
    // parallel to "along". from is the origin in single precision; rest makes up for what that rounding has
    // lost.
    int along, u, v;
    Float4 from, shear, rest;

    // Hits are looked for between the query's segStart and segEnd.
    WalkRay(const RayQuery& ray, int side)
        : WalkRay(ray, TracePoint(ray.origin), Vector(ray.direction), side) {}
    // The same ray in another space, where its direction has the length that gives it the same distances.
    WalkRay(const RayQuery& ray, const TracePoint& origin, const Vector& way, int side)
        : start(ray.segStart), time(ray.time), side(side), end(ray.segEnd) {
        const double o[] = {origin.x, origin.y, origin.z};
        const float d[] = {way.x, way.y, way.z};
        direction = Float4{d[0], d[1], d[2], 0};
        originXY = _mm_set_pd(o[1], o[0]);
        originZ = _mm_set_sd(o[2]);
        from = _mm_movelh_ps(_mm_cvtpd_ps(originXY), _mm_cvtpd_ps(originZ));
        setSlabs();

        // Without branches, as no processor foresees where a ray goes. Sizes compare as integers.
        const auto size = [](float a) { return std::bit_cast<int>(a) & 0x7fffffff; };
        const int x = size(d[0]), y = size(d[1]), z = size(d[2]);
        const int isZ = int(z > x) & int(z > y), isY = int(y >= x) & ~isZ;
        static constexpr int next[] = {1, 2, 0, 1};
        along = 2 * isZ + isY;
        u = next[along];
        v = next[along + 1];
        shear = direction / d[along];
        const auto high = [](Float4 a) { return _mm_cvtps_pd(_mm_movehl_ps(a, a)); };
        const __m128d lost = _mm_set1_pd(o[along] - float(o[along]));
        rest = _mm_movelh_ps(_mm_cvtpd_ps(originXY - _mm_cvtps_pd(from) - _mm_cvtps_pd(shear) * lost),
                             _mm_cvtpd_ps(originZ - high(from) - high(shear) * lost));
    }

    // false: the ray hits nothing, as its origin is not finite, it has no direction, or its segment is empty.
    bool isValid() const {
        const Float4 sum = rest + shear;
        return std::abs(sum[0] + sum[1] + sum[2]) < INFINITY && start < end;
    }

    // Whether the ray passes through the box inside its segment.
    bool meets(const StillBounds& box) const {
        const Float4 a = box.lo * scale, b = box.hi * scale, near = lower(a, b) + nearShift,
                     far = upper(a, b) + farShift;
        return std::max({near[0], near[1], near[2], float(start)}) <=
               std::min({far[0], far[1], far[2], float(end)}) * wider;
    }
    bool meets(const MovingBounds&) const { return true; }

    static constexpr float wider = 1 + 0x1p-20f;

private:
    void setSlabs() {
        constexpr int signBit = int(0x80000000);
        const auto size = [](Float4 a) { return Float4(Int4(a) & ~signBit); };
        // Where the ray hardly moves, it moves so little that no product leaves the range of numbers.
        // (Adding one to the place spares the slow numbers near zero.)
        const Float4 tiny = (size(from) + 1) * 1e-36f + 1e-24f, inverse = 1 / upper(size(direction), tiny);
        scale = Float4(Int4(inverse) | (Int4(direction) & signBit));
        const Float4 margin = (size(from) * 0x1p-21f + 1e-12f) * inverse;
        nearShift = -from * scale - margin;
        farShift = -from * scale + margin;
        nearRow = Int4{0, 2 * nodeWidth, 4 * nodeWidth} + (Int4(direction) >> 31 & nodeWidth);
    }
};

} // namespace KUtils::raytree
