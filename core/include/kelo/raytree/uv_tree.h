#pragma once

// Triangles laid out by their texture coordinates, to find the one that covers a place on the texture.

#include "kelo/raytree/trees.h"

namespace KUtils {

class UVTree {
public:
    // getUVW(i, corners) gives the triangles; those without an area are never found.
    template<class GetUVW> UVTree(int count, GetUVW getUVW) {
        tree.build(nullptr, nullptr, 1, count, [=](int i) {
            Vector corners[3];
            getUVW(i, corners);
            return flatten(corners);
        });
    }

    // The triangle that covers the place, else the one whose border is nearest within the radius, with the
    // weights of its corners there; -1 without any.
    int find(const float uv[2], float radius, float weights[3]) const {
        RayQuery ray;
        const double from[3] = {double(scale) * uv[0], double(scale) * uv[1], -0.1 * scale};
        const float up[3] = {0, 0, 1};
        ray.set(from, up, 0, 0.4 * scale, 0);
        raytree::TriangleHit hit;
        if (tree.intersect(
                ray, raytree::bothSides, [](int) { return true; }, hit)) {
            std::copy_n(hit.bary, 3, weights);
            return hit.face;
        }
        return findNearest({scale * uv[0], scale * uv[1], 0}, scale * radius, weights);
    }
    int64_t getMemUsage() const { return tree.getMemUsage(); }

private:
    static constexpr float scale = 128, inside = 1e-6f;

    // Where the layout folds back on itself the mirrored triangles lie below, and are met first.
    static raytree::StillTriangle flatten(const Vector corners[3]) {
        raytree::StillTriangle triangle;
        for (int i = 0; i < 3; i++) {
            triangle.v[3 * i] = scale * corners[i].x;
            triangle.v[3 * i + 1] = scale * corners[i].y;
            triangle.v[3 * i + 2] = 0;
        }
        const float* v = triangle.v;
        float area = (v[3] - v[0]) * (v[7] - v[1]) - (v[6] - v[0]) * (v[4] - v[1]);
        for (int i = 0; i < 3; i++) triangle.v[3 * i + 2] = area < 0 ? -0.5f / scale : 0;
        return triangle;
    }

    int findNearest(const Vector& p, float radius, float weights[3]) const {
        int found = -1;
        double best2 = double(radius) * radius;
        tree.visitNear(p, best2, [&](int face, const Vector corners[3]) {
            auto take = [&](double distance2, float w0, float w1, float w2) {
                if (!(distance2 < best2)) return;
                best2 = distance2, found = face;
                weights[0] = w0, weights[1] = w1, weights[2] = w2;
            };
            // Weights stay a little inside, so that whoever looks the point up again meets this triangle.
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
                w[i] = float(1 - t) - inside, w[j] = float(t) - inside;
                take(q.lengthSqr() - length2 * t * t, w[0], w[1], w[2]);
            }
        });
        return found;
    }

    raytree::StillTriangleTree tree;
};

} // namespace KUtils
