/*
 * Does the arithmetic behind the triangle primitives: cutting a triangle at a plane into two
 * bounding boxes, still or moving, and meeting it with a ray. Both versions of splitBounds measure
 * the corners' signed heights over the plane and let splitTriangle name the points of each part,
 * which they add to the boxes. A motion is kept as positions at time 0 plus changes per unit of
 * time, so that it can be cut by position or by change in the same way.
 */
#include "geometry/mesh/triangles.h"

namespace KUtils {

namespace {

// Calls add for each corner, and for each point where an edge crosses the plane, with the sides that it
// belongs to. A point in the plane belongs to both.
template<class Add> void splitTriangle(const float height[3], const Add& add) {
    for (int k = 0; k < 3; k++) {
        const int next = (k + 1) % 3;
        add(k, k, 0.0f, height[k] <= 0, height[k] >= 0);
        // The strict test means that the heights have opposite signs, so the divisor is not zero.
        // Heights -1 and 3 give 1 / 4, a quarter of the way along the edge.
        if (height[k] * height[next] < 0) add(k, next, -height[k] / (height[next] - height[k]), true, true);
    }
}

} // namespace

void splitBounds(int axis, float pos, const Vector p[3], StaticBox& below, StaticBox& above) {
    below = above = {};
    const float height[3] = {p[0][axis] - pos, p[1][axis] - pos, p[2][axis] - pos};
    splitTriangle(height, [&](int a, int b, float t, bool isBelow, bool isAbove) {
        const Vector point = a == b ? p[a] : p[a] + (p[b] - p[a]) * t;
        if (isBelow) below.add(point);
        if (isAbove) above.add(point);
    });
    // Interpolated points can miss the plane by rounding; this makes the boxes share exactly the
    // face at pos.
    below.max[axis] = above.min[axis] = pos;
}

// Needs t1 different from t0. The start is carried back to time 0: moving from 0 at time 0.5 to 1
// at time 1 gives change 2 and start -1.
TriangleMotion::TriangleMotion(const Vector from[3], const Vector to[3], float t0, float t1)
    : t0(t0), t1(t1) {
    for (int k = 0; k < 3; k++) {
        change[k] = (to[k] - from[k]) / (t1 - t0);
        start[k] = from[k] - change[k] * t0;
    }
}

MovingBox TriangleMotion::getBox() const {
    MovingBox box;
    for (int k = 0; k < 3; k++) {
        box.b.add(start[k]);
        box.d.add(change[k]);
    }
    box.t0 = t0;
    box.t1 = t1;
    return box;
}

void splitBounds(int axis, float pos, const TriangleMotion& motion, MovingBox& below, MovingBox& above) {
    below = above = {};
    const bool cutsChange = axis & 4;
    axis &= 3;
    const Vector *start = motion.start, *change = motion.change, *cut = cutsChange ? change : start;
    const float height[3] = {cut[0][axis] - pos, cut[1][axis] - pos, cut[2][axis] - pos};
    // Start and change both vary linearly over the triangle, so the fraction t found on the cut
    // one holds for the other too.
    splitTriangle(height, [&](int a, int b, float t, bool isBelow, bool isAbove) {
        for (MovingBox* box : {isBelow ? &below : nullptr, isAbove ? &above : nullptr}) {
            if (!box) continue;
            box->b.add(a == b ? start[a] : start[a] + (start[b] - start[a]) * t);
            box->d.add(a == b ? change[a] : change[a] + (change[b] - change[a]) * t);
            box->t0 = motion.t0;
            box->t1 = motion.t1;
        }
    });
    (cutsChange ? below.d : below.b).max[axis] = pos;
    (cutsChange ? above.d : above.b).min[axis] = pos;
}

// Solves for the plane's distance first and then for the weights of p[1] and p[2]. The members are
// written only when it returns true.
bool TriangleMeeting::find(const Vector p[3], const double o[3], const float dir[3], double start, double end,
                           bool frontOnly) {
    const TracePoint e1(p[1] - p[0]), e2(p[2] - p[0]), d(dir[0], dir[1], dir[2]);
    const TracePoint q(p[0].x - o[0], p[0].y - o[1], p[0].z - o[2]);
    const auto dot = [](const TracePoint& a, const TracePoint& b) {
        return a.x * b.x + a.y * b.y + a.z * b.z;
    };
    const auto cross = [](const TracePoint& a, const TracePoint& b) {
        return TracePoint(a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x);
    };
    const TracePoint n = cross(e1, e2);
    const double slope = dot(d, n), height = dot(n, q);
    if (slope == 0 || (frontOnly && slope > 0)) return false;
    // The distance is height / slope. Multiplying by slope twice keeps the sign of the comparison
    // and puts off the division until the range is passed. With height -4, slope -1 and a range
    // from 0 to 10 this is 6 * -4, a hit; with end 4 it is 0, a miss.
    if ((height - end * slope) * (height - start * slope) >= 0) return false;
    const double perSlope = 1 / slope;
    const TracePoint c = cross(q, d);
    const double u = dot(e2, c) * perSlope, v = -dot(e1, c) * perSlope;
    // u * u <= u holds just for u from 0 to 1, and its negation also turns away NaN. The second
    // part wants v from 0 to 1 - u: for u = v = 0.6 it is 0.2 * 0.6 > 0, a miss.
    if (!(u * u <= u) || (u + v - 1) * v > 0) return false;
    distance = height * perSlope;
    bary[0] = float(1 - u - v);
    bary[1] = float(u);
    bary[2] = float(v);
    return true;
}

} // namespace KUtils
