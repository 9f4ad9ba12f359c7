#pragma once

// The triangles of a tree around a point.

#include "kelo/raytree/triangles.h"

namespace KUtils::raytree {

// Squared distance from p to the box of a child.
inline double distance2(const StillNode& node, int i, const Vector& p) {
    double sum = 0;
    for (int axis = 0; axis < 3; axis++) {
        double d =
            std::max({node.bounds[2 * axis][i] - p[axis], p[axis] - node.bounds[2 * axis + 1][i], 0.0f});
        sum += d * d;
    }
    return sum;
}

// Calls visit(face, corners) for the triangles whose boxes lie within the squared distance, which visit may
// reduce. Near ones come first.
template<class Visit> void visitNear(Child child, const Vector& p, double& range2, const Visit& visit) {
    if (!child) return;
    if (child & 1) {
        const auto& leaf = *reinterpret_cast<const StillTriangles*>(child & ~Child(1));
        for (int i = 0; i < StillTriangles::size; i++) {
            if (std::isnan(leaf.corner[0][0][i])) continue;
            Vector corners[3];
            for (int k = 0; k < 9; k++) corners[k / 3][k % 3] = leaf.corner[k / 3][k % 3][i];
            visit(leaf.face[i], corners);
        }
        return;
    }
    const auto& node = *reinterpret_cast<const StillNode*>(child);
    std::pair<double, Child> order[nodeWidth];
    for (int i = 0; i < nodeWidth; i++) order[i] = {distance2(node, i, p), node.child[i]};
    std::sort(order, order + nodeWidth);
    for (auto& [distance, next] : order) {
        if (distance > range2) return;
        visitNear(next, p, range2, visit);
    }
}

} // namespace KUtils::raytree
