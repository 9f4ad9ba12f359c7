/*
 * Converts between grid vertices, small triangles and places on a face cut into a power of two of
 * segments per side. Quads have square grids; on triangles row r holds 2r + 1 small triangles, so
 * r * r come before it. getTriangleCorners() and locate() must agree on numbering and corner
 * order, or weights would go to the wrong vertices.
 */
#include "geometry/subdiv/patch/face_grid.h"

#include <numeric>

namespace KUtils {

int levelFor(float segments) {
    // The negated test also sends NaN to level 0.
    if (!(segments > 1)) return 0;
    int exponent;
    // frexp gives 5 as 0.625 * 2^3, so level 3, but 8 as 0.5 * 2^4, so one is taken off.
    const bool powerOfTwo = std::frexp(segments, &exponent) == 0.5f;
    return exponent - powerOfTwo;
}

Vector FaceGrid::getGridParams(GridIndex p) const {
    const float step = 1 / float(segments());
    return placeAt(float(quad ? p.row : p.row - p.column) * step, float(p.column) * step);
}

std::vector<Vector> FaceGrid::getPlaces() const {
    std::vector<Vector> places;
    places.reserve(size_t(vertexCount()));
    forVertices([&](GridIndex p) { places.push_back(getGridParams(p)); });
    return places;
}

std::array<GridIndex, 3> FaceGrid::getTriangleCorners(int triangle) const {
    const int row = quad ? triangle >> (level + 1) : int(std::sqrt(double(triangle)));
    // In a triangular grid, triangle 7 is in row 2 at position 3, an odd one with corners (2,1),
    // (3,2), (2,2).
    const int inRow = triangle - (quad ? 2 * row * segments() : row * row);
    const GridIndex here{row, inRow / 2}, right = here + GridIndex{0, 1};
    const GridIndex below = here + GridIndex{1, 0}, across = here + GridIndex{1, 1};
    if (quad) return inRow % 2 ? std::array{across, right, below} : std::array{here, below, right};
    return inRow % 2 ? std::array{here, across, right} : std::array{here, below, across};
}

TrianglePoint FaceGrid::locate(const Vector& place) const {
    const auto toGrid = [this](float t) { return t > 0 ? std::min(t, 1.0f) * float(segments()) : 0; };
    const float y = toGrid(quad ? place.y : place.y + place.z);
    // Keeping x at or below y stops the column from passing the end of its row.
    const float x = quad ? toGrid(place.z) : std::min(toGrid(place.z), y);
    // Place 1 belongs to the last cell, not to one beyond it.
    const int row = std::min(int(y), segments() - 1), column = std::min(int(x), segments() - 1);
    const float down = y - float(row), right = x - float(column);
    if (quad) {
        const int first = 2 * (row * segments() + column);
        if (down + right > 1) return {first + 1, {down + right - 1, 1 - down, 1 - right}};
        return {first, {1 - down - right, down, right}};
    }
    const int first = row * row + 2 * column;
    if (down < right) return {first + 1, {1 - right, down, right - down}};
    return {first, {1 - down, down - right, right}};
}

std::vector<std::array<int, 3>> FaceGrid::getWeldedTriangles(const SideLevels& levels) const {
    std::vector<int> welded(size_t(vertexCount()), 0);
    std::iota(welded.begin(), welded.end(), 0);
    for (int side = 0; side < sideCount(); side++) {
        // No side may be finer than the grid. With 8 segments and a side of level 1 the stride is
        // 4: steps 1 and 2 go to 0, 3 to 5 go to 4, 6 and 7 go to 8.
        const int stride = 1 << (level - levels[side]);
        for (int step = 1; step < segments(); step++) {
            // A vertex halfway between two steps moves towards the nearer corner of the side: the other way
            // would fold the grid.
            const int half = 2 * step < segments() ? (stride - 1) / 2 : stride / 2;
            welded[indexOf(onSide(side, step))] = indexOf(onSide(side, (step + half) / stride * stride));
        }
    }
    std::vector<std::array<int, 3>> triangles;
    triangles.reserve(size_t(triangleCount()));
    for (int i = 0; i < triangleCount(); i++) {
        const auto [a, b, c] = atCorners(welded, getTriangleVertices(i));
        // Welding can collapse triangles along a side; these are dropped.
        if (a != b && b != c && c != a) triangles.push_back({a, b, c});
    }
    return triangles;
}

} // namespace KUtils
