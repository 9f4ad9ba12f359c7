#pragma once

// Triangles that stand still.

#include "kelo/raytree/triangle_leaf.h"

#include <immintrin.h>

namespace KUtils::raytree {

using Float8 = float __attribute__((vector_size(32)));
using Int8 = int __attribute__((vector_size(32)));

using StillTree = WideTree<StillBounds, StillNode, StillTriangles>;

constexpr int walkStackSize = StillTree::maxDepth * (nodeWidth - 1) + 1;

inline bool hasArea(const float v[9]) {
    Vector p(v), normal = cross(Vector(v + 3) - p, Vector(v + 6) - p);
    double length = std::sqrt(normal.lengthSqr());
    return length >= 1e-12 && length < INFINITY;
}

// Where the ray meets the plane of a triangle that it passes through. In double precision: secondary rays
// start at this place. accept(face) is asked last.
template<class Accept>
inline bool meetPlane(const float v[9], int face, WalkRay& ray, const Accept& accept, TriangleHit& hit) {
    double e1[3], e2[3], w[3];
    for (int k = 0; k < 3; k++) {
        e1[k] = double(v[3 + k]) - v[k], e2[k] = double(v[6 + k]) - v[k];
        w[k] = v[k] - ray.origin[k];
    }
    const double* d = ray.direction;
    double n[3] = {e1[1] * e2[2] - e1[2] * e2[1], e1[2] * e2[0] - e1[0] * e2[2],
                   e1[0] * e2[1] - e1[1] * e2[0]};
    double height = w[0] * n[0] + w[1] * n[1] + w[2] * n[2], slope = d[0] * n[0] + d[1] * n[1] + d[2] * n[2];
    double distance = height / slope;
    if (!(distance > ray.start) || !(distance <= ray.end)) return false;
    if (distance == ray.end && !(face < hit.face)) return false; // of two at one place the first one counts
    if (ray.side == frontSide ? slope >= 0 : ray.side != bothSides && slope <= 0) return false;
    if (!accept(face)) return false;
    double q[3] = {w[1] * d[2] - w[2] * d[1], w[2] * d[0] - w[0] * d[2], w[0] * d[1] - w[1] * d[0]};
    double b1 = (e2[0] * q[0] + e2[1] * q[1] + e2[2] * q[2]) / slope;
    double b2 = -(e1[0] * q[0] + e1[1] * q[1] + e1[2] * q[2]) / slope;
    b1 = std::clamp(b1, 0.0, 1.0), b2 = std::clamp(b2, 0.0, 1 - b1);
    hit.distance = ray.end = distance;
    hit.face = face;
    hit.bary[0] = float(1 - b1 - b2), hit.bary[1] = float(b1), hit.bary[2] = float(b2);
    return true;
}

namespace plain {
#define KELO_LANES_TARGET
#include "kelo/raytree/walk.inl"
} // namespace plain

namespace avx {
#define KELO_LANES_AVX
#define KELO_LANES_TARGET , gnu::target("avx2,fma,bmi,bmi2,lzcnt")
#include "kelo/raytree/walk.inl"
#undef KELO_LANES_AVX
} // namespace avx

inline bool hasAvx() {
    static const bool has =
        __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") && __builtin_cpu_supports("bmi2");
    return has;
}

// The tree over any set of triangles that somebody else numbers. It keeps copies of their corners, so that a
// leaf is one run of memory.
class StillTriangleTree {
public:
    // corners(i, float v[9]) is asked from several threads. Triangles without an area are left out.
    template<class Corners>
    void build(ProgressCallback* progress, ThreadManager* threadManager, int threadCount, int count,
               Corners corners) {
        tree.clear();
        std::vector<StillBounds> items;
        items.reserve(size_t(count));
        for (int i = 0; i < count; i++) {
            float v[9];
            corners(i, v);
            if (!hasArea(v)) continue;
            StillBounds item;
            for (int k = 0; k < 9; k += 3) {
                Float4 p = {v[k], v[k + 1], v[k + 2]};
                item.lo = lower(item.lo, p), item.hi = upper(item.hi, p);
            }
            item.setIndex(i);
            items.push_back(item);
        }
        if (threadCount <= 0) threadCount = getDefaultNumThreads();
        tree.build(items, threadManager, threadCount, progress,
                   [&](StillTriangles& leaf, const StillBounds* item, int n) {
                       for (int i = 0; i < n; i++) {
                           float v[9];
                           corners(item[i].index(), v);
                           leaf.set(i, item[i].index(), v);
                       }
                   });
    }
    void clear() { tree.clear(); }
    int64_t getMemUsage() const { return tree.getMemUsage(); }
    StaticBox getBox() const {
        StaticBox box;
        if (tree.root)
            for (int i = 0; i < 3; i++) box.min[i] = tree.box.lo[i], box.max[i] = tree.box.hi[i];
        return box;
    }

    // The nearest triangle strictly inside the ray's segment that accept(face) lets pass.
    template<class Accept>
    bool intersect(const RayQuery& ray, int side, const Accept& accept, TriangleHit& hit) const {
        if (!tree.root) return false;
        WalkRay walkRay(ray.origin, ray.direction, ray.segStart, ray.segEnd, side);
        int visited = 0;
        return hasAvx() ? avx::walk<StillTriangles>(tree.root, walkRay, accept, hit, visited)
                        : plain::walk<StillTriangles>(tree.root, walkRay, accept, hit, visited);
    }

private:
    StillTree tree;
};

} // namespace KUtils::raytree
