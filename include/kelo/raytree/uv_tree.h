#pragma once

// Triangles laid out by their texture coordinates, to find the one that covers a place on the texture.

#include "kelo/raytree/trees.h"

namespace KUtils {

class UVTree {
public:
    // Returns the corners of triangle i. It is called for as long as the tree exists. Triangles without an
    // area are never found.
    using GetUVW = std::function<void(int i, Vector corners[3])>;

    UVTree(int count, GetUVW get) : getUVW(std::move(get)) {
        tree.build(nullptr, nullptr, 1, count, [this](int i) { return flatten(i); });
    }

    // The triangle that covers the place, else the one whose border is nearest within the radius, with the
    // weights of its corners there; -1 without any.
    int find(const float uv[2], float radius, float weights[3]) const {
        RayQuery ray;
        const double from[3] = {double(scale) * uv[0], double(scale) * uv[1], -0.1 * scale};
        const float up[3] = {0, 0, 1};
        ray.set(from, up, 0, 0.4 * scale, 0);
        raytree::TriangleHit hit;
        if (tree.intersect(ray, -1, hit)) {
            std::copy_n(hit.bary, 3, weights);
            return hit.face;
        }
        return findNearest({scale * uv[0], scale * uv[1], 0}, scale * radius, weights);
    }
    int64_t getMemUsage() const { return tree.getMemUsage(); }

private:
    static constexpr float scale = 128, inside = 1e-6f;

    // Mirrored triangles lie a little below the others: where the layout folds back on itself, find() meets
    // them first.
    raytree::StillTriangle flatten(int i) const {
        Vector corners[3];
        getUVW(i, corners);
        for (Vector& p : corners) p = {scale * p.x, scale * p.y, 0};
        const bool mirrored = cross(corners[1] - corners[0], corners[2] - corners[0]).z < 0;
        raytree::StillTriangle triangle;
        for (int k = 0; k < 3; k++) {
            corners[k].z = mirrored ? -0.5f / scale : 0;
            std::copy_n(&corners[k].x, 3, triangle.v + 3 * k);
        }
        return triangle;
    }

    int findNearest(const Vector& p, float radius, float weights[3]) const {
        int found = -1;
        float best2 = radius * radius;
        tree.visitNear(p, best2, [&](int face) {
            const raytree::StillTriangle triangle = flatten(face);
            const Vector corners[3] = {Vector(triangle.v), Vector(triangle.v + 3), Vector(triangle.v + 6)};
            auto take = [&](double distance2, float w0, float w1, float w2) {
                if (!(distance2 < best2)) return;
                best2 = float(distance2);
                found = face;
                weights[0] = w0;
                weights[1] = w1;
                weights[2] = w2;
            };
            // The weights stay a little inside the triangle, so that a second search for the point that they
            // give finds it again.
            for (int i = 0; i < 3; i++) {
                float w[3] = {inside, inside, inside};
                w[i] = 1 - 2 * inside;
                take((p - corners[i]).lengthSqr(), w[0], w[1], w[2]);
            }
            for (int i = 0; i < 3; i++) {
                const int j = (i + 1) % 3;
                const Vector edge = corners[j] - corners[i], q = p - corners[i];
                const double length2 = edge.lengthSqr(), t = dot(q, edge) / length2;
                if (!(t > 0 && t < 1)) continue;
                float w[3] = {2 * inside, 2 * inside, 2 * inside};
                w[i] = float(1 - t) - inside;
                w[j] = float(t) - inside;
                take(q.lengthSqr() - length2 * t * t, w[0], w[1], w[2]);
            }
        });
        return found;
    }

    GetUVW getUVW;
    raytree::StillTriangleTree tree;
};

} // namespace KUtils
