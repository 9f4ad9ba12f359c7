#pragma once

// The regular grid over a triangle or a quad whose sides are cut into 2^level segments, and how its vertices
// and small triangles are numbered.
//
// Places on the face are (1 - u - v, u, v): a triangle's barycentric weights, or a point of the unit square.
// Rows begin at corner 0 and run towards corner 1; side k goes from corner k to the next one.

#include "geometry/subdiv/trimesh/tri_mesh.h"

namespace KUtils {

constexpr Vector placeAt(float u, float v) { return {1 - u - v, u, v}; }

struct GridIndex {
    int row = 0, column = 0;

    constexpr GridIndex operator+(GridIndex other) const { return {row + other.row, column + other.column}; }
    constexpr GridIndex operator-(GridIndex other) const { return {row - other.row, column - other.column}; }
    constexpr GridIndex operator*(int k) const { return {row * k, column * k}; }
};

// A small triangle, and the weights of its corners.
struct TrianglePoint {
    int triangle = 0;
    Vector weights;
};

// The level of each side, at most the grid's: the neighbour across a side has vertices only at the steps of
// that side's level.
using SideLevels = std::array<int, 4>;

// The least level with so many segments.
int levelFor(float segments);

struct FaceGrid {
    bool quad = false;
    int level = 0;

    int sideCount() const { return quad ? 4 : 3; }
    int segments() const { return 1 << level; }
    int vertexCount() const { return indexOf({segments(), segments()}) + 1; }
    int triangleCount() const { return 1 << (2 * level + quad); }

    int lastColumn(int row) const { return quad ? segments() : row; }
    int indexOf(GridIndex p) const {
        return (quad ? p.row * (segments() + 1) : p.row * (p.row + 1) / 2) + p.column;
    }
    Vector getGridParams(GridIndex) const;
    std::vector<Vector> getPlaces() const; // of all vertices

    // Where corner k lies in a grid of one segment. After the last corner k counts round, and so it does
    // before the first.
    GridIndex unitCorner(int k) const {
        constexpr GridIndex corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
        return corners[(k + sideCount()) % sideCount()];
    }
    GridIndex onSide(int side, int step) const {
        return unitCorner(side) * (segments() - step) + unitCorner(side + 1) * step;
    }

    // visit(vertex) in the order of their numbers
    template<class Visit> void forVertices(const Visit& visit) const {
        for (int row = 0; row <= segments(); row++)
            for (int column = 0; column <= lastColumn(row); column++) visit(GridIndex{row, column});
    }

    std::array<GridIndex, 3> getTriangleCorners(int triangle) const; // counter-clockwise
    std::array<int, 3> getTriangleVertices(int triangle) const {
        const auto [a, b, c] = getTriangleCorners(triangle);
        return {indexOf(a), indexOf(b), indexOf(c)};
    }
    TrianglePoint locate(const Vector& place) const; // a place outside the face is moved to its border
    template<class T> T interpolateAt(const std::vector<T>& values, const Vector& place) const {
        const TrianglePoint at = locate(place);
        return interpolate(atCorners(values, getTriangleVertices(at.triangle)), at.weights);
    }

    // On each side, interpolates the values between the steps of that side's own level.
    template<class T> void conformEdges(std::vector<T>& values, const SideLevels& levels) const {
        for (int side = 0; side < sideCount(); side++) {
            const int stride = 1 << (level - levels[side]);
            const auto at = [&](int step) -> T& { return values[indexOf(onSide(side, step))]; };
            for (int step = 1; step < segments(); step++) {
                const int past = step % stride;
                const float t = float(past) / float(stride);
                if (past) at(step) = at(step - past) * (1 - t) + at(step - past + stride) * t;
            }
        }
    }

    // The triangles that rays meet. A vertex in the middle of a neighbour's edge would leave a gap, as floats
    // cannot place it exactly on that edge. So the nearest vertex that the neighbour has too takes its place,
    // and triangles that lose their area by this are left out.
    std::vector<std::array<int, 3>> getWeldedTriangles(const SideLevels&) const;
};

} // namespace KUtils
