#pragma once

// Triangles by eights, as columns.

#include "kelo/ray.h"
#include "kelo/raytree/wide_tree.h"

#include <limits>

namespace KUtils::raytree {

struct alignas(64) StillTriangles {
    static constexpr int size = 8;

    float corner[3][3][size]; // corner, axis
    int face[size];

    // Unused places hold numbers that no test accepts.
    StillTriangles() { std::fill_n(&corner[0][0][0], 9 * size, std::numeric_limits<float>::quiet_NaN()); }
    void set(int i, int index, const float v[9]) {
        for (int k = 0; k < 9; k++) corner[k / 3][k % 3][i] = v[k];
        face[i] = index;
    }
};

struct TriangleHit {
    double distance = 1e18;
    float bary[3] = {}; // weights of the corners
    int face = -1;
};

enum SideMode { bothSides = 0, frontSide = 1, backSide = 2 }; // front: the normal looks against the ray

// A ray as the eightfold tests want it. Boxes are tested a little large: what their rounding adds or loses is
// less than that, and less than what the triangle test may be off.
struct WalkRay {
    double origin[3], direction[3];
    double start, end; // a hit lies strictly between
    int side;
    // boxes: distance = scale * bound + shift, on the near and on the far side
    float scale[3], nearShift[3], farScale[3], farShift[3];
    int nearRow[3];
    // triangles: the axis along which the ray mostly runs and the two others, the shear that makes it run
    // along it, the origin in two parts
    int along, u, v;
    float shearU, shearV, from[3], restU, restV;

    WalkRay(const double o[3], const float d[3], double start, double end, int side)
        : start(start), end(end), side(side) {
        for (int i = 0; i < 3; i++) {
            origin[i] = o[i], direction[i] = d[i];
            from[i] = float(o[i]);
            setSlab(i);
        }
        along = std::abs(d[0]) > std::abs(d[1]) ? 0 : 1;
        if (std::abs(d[2]) > std::abs(d[along])) along = 2;
        u = (along + 1) % 3, v = (along + 2) % 3;
        double rest = origin[along] - from[along];
        shearU = float(direction[u] / direction[along]), shearV = float(direction[v] / direction[along]);
        restU = float(origin[u] - from[u] - shearU * rest),
        restV = float(origin[v] - from[v] - shearV * rest);
    }

private:
    void setSlab(int i) {
        constexpr double largest = 1e24, wider = 1 + 0x1p-20;
        double inverse = 1 / direction[i];
        if (!(std::abs(inverse) < largest)) inverse = std::copysign(largest, direction[i]);
        scale[i] = float(inverse);
        farScale[i] = float(inverse * wider);
        nearRow[i] = 2 * i + (direction[i] < 0);
        double margin = (std::abs(origin[i]) * 0x1p-21 + 1e-12) * std::abs(inverse);
        double near = -origin[i] * scale[i] - margin, far = -origin[i] * farScale[i] + margin;
        // Numbers out of range leave the axis untested.
        nearShift[i] = std::abs(near) < 1e37 ? float(near) : NAN;
        farShift[i] = std::abs(far) < 1e37 ? float(far) : NAN;
    }
};

} // namespace KUtils::raytree
