#pragma once

// Bounds of things that stand still and of things that move.

#include "kelo/forward.h"

namespace KUtils {

struct StaticBox {
    float min[3] = {1e20f, 1e20f, 1e20f}, max[3] = {-1e20f, -1e20f, -1e20f};

    bool isEmpty() const { return max[0] < min[0] || max[1] < min[1] || max[2] < min[2]; }
    void add(const Vector& p) {
        for (int i = 0; i < 3; i++) {
            min[i] = std::min(min[i], p[i]);
            max[i] = std::max(max[i], p[i]);
        }
    }
    void add(const StaticBox& b) {
        for (int i = 0; i < 3; i++) {
            min[i] = std::min(min[i], b.min[i]);
            max[i] = std::max(max[i], b.max[i]);
        }
    }
    float distance2(const Vector& p) const {
        float sum = 0;
        for (int i = 0; i < 3; i++) {
            float d = std::max({min[i] - p[i], p[i] - max[i], 0.0f});
            sum += d * d;
        }
        return sum;
    }
    // to the farthest corner
    float maxDistance2(const Vector& p) const {
        float sum = 0;
        for (int i = 0; i < 3; i++) {
            float d = (min[i] + max[i]) / 2 > p[i] ? max[i] - p[i] : p[i] - min[i];
            sum += d * d;
        }
        return sum;
    }
};

// b(t) = b + t d for t in [t0, t1], both fractions of the frame's motion interval.
struct MovingBox {
    float t0 = 1e20f, t1 = -1e20f;
    StaticBox b, d;

    StaticBox at(float t) const {
        StaticBox box;
        for (int i = 0; i < 3; i++) {
            box.min[i] = b.min[i] + t * d.min[i];
            box.max[i] = b.max[i] + t * d.max[i];
        }
        return box;
    }
    // a point that goes from p0 to p1 between the two times
    void addSegment(const Vector& p0, const Vector& p1, float start, float end) {
        Vector velocity = (p1 - p0) / (end - start);
        b.add(p0 - velocity * start);
        d.add(velocity);
        t0 = std::min(t0, start);
        t1 = std::max(t1, end);
    }
    bool isEmpty() const { return !(t1 > t0) || (b.isEmpty() && d.isEmpty()); }
};

} // namespace KUtils
