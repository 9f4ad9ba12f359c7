/*
 * Cuts a triangle into small ones and hands them to rays, either on demand or for good. A slot
 * number leads to three grid points, and from there to corner weights, vertex indices and, in the
 * derived grids, positions. Triangles made on demand hold just an id and their grid; the id less
 * firstTriangleID gives back the slot, so ids must be reserved before triangles go to a collector
 * or server. What expand has inserted, collapse must remove before the grid goes.
 */
#include "geometry/mesh/grids.h"

#include <bit>
#include <utility>

namespace KUtils {

// With n = 2, slot 1 has the points (1, 0), (2, 0) and (1, 1), hence the columns (0.5, 0.5, 0),
// (0, 1, 0) and (0, 0.5, 0.5).
Matrix gridTriangleCorners(int slot, int n) {
    Matrix corners;
    const std::array<GridPoint, 3> points = gridTrianglePoints(slot, n);
    for (size_t c = 0; c < 3; c++) {
        const float u = float(points[c].k) / float(n), v = float(points[c].j) / float(n);
        corners.f[c] = {1 - u - v, u, v};
    }
    return corners;
}

template<class Box, class Triangle, class Stored>
template<class Visit>
void TriangularGrid<Box, Triangle, Stored>::forActiveSlots(const Visit& visit) const {
    const int n = resolution;
    for (int j = 0; j < n; j++)
        for (int k = 0; k < n - j; k++) {
            // Row j has n - j upright triangles but one fewer inverted, as an inverted one reaches
            // back to k - 1. For n = 2 the visits are 0, 5, 1, 2: n^2 triangles out of 2 n^2
            // slots.
            const int upright = n * j + k, inverted = upright + n * n;
            if (k > 0 && isTriangleActive(inverted)) visit(inverted);
            if (isTriangleActive(upright)) visit(upright);
        }
}

template<class Box, class Triangle, class Stored>
int64_t TriangularGrid<Box, Triangle, Stored>::expand(DynamicRaycaster<Box>* collector, int thread) {
    // Reserved once and kept through collapse, so a triangle has the same id whenever it comes
    // back.
    if (firstTriangleID == unassigned) firstTriangleID = collector->newRayIDs(getSlotCount());
    buildTriangles(thread);
    for (Triangle& triangle : triangles) collector->insert(thread, &triangle, this, int(triangle.id));
    return bytesPerTriangle * int64_t(triangles.size());
}

template<class Box, class Triangle, class Stored>
void TriangularGrid<Box, Triangle, Stored>::expandToStatic(RayServerInterface2* server, int, bool keepTable) {
    // The table gets its full size first, because store receives pointers to its elements.
    if (keepTable) table.assign(size_t(getSlotCount()), nullptr);
    if (firstTriangleID == unassigned) firstTriangleID = server->newRayIDs(getSlotCount());
    forActiveSlots([&](int slot) { store(*server, slot, keepTable ? &table[size_t(slot)] : nullptr); });
}

template<class Box, class Triangle, class Stored>
void TriangularGrid<Box, Triangle, Stored>::buildTriangles(int) {
    triangles.clear();
    triangles.reserve(size_t(resolution * resolution));
    forActiveSlots([this](int slot) {
        Triangle& triangle = triangles.emplace_back();
        triangle.parent = this;
        // Unsigned sums wrap, so getSlot finds the slot even while no ids are assigned: slot 5
        // gets id 4, and 4 - (2^32 - 1) is 5 again.
        triangle.id = uint32_t(firstTriangleID) + uint32_t(slot);
    });
}

template<class Box, class Triangle, class Stored>
int64_t TriangularGrid<Box, Triangle, Stored>::collapse(DynamicRaycaster<Box>* collector, int thread) {
    // Moving a vector leaves its elements where they are, so the addresses below are those that
    // expand inserted. The memory is freed on return, after the removals. A second call finds
    // nothing and returns 0.
    std::vector<Triangle> gone = std::exchange(triangles, {});
    if (collector)
        for (Triangle& triangle : gone) collector->remove(thread, &triangle);
    return bytesPerTriangle * int64_t(gone.size());
}

template<class Box, class Triangle, class Stored>
bool TriangularGrid<Box, Triangle, Stored>::isVertexActive(int k, int j) const {
    const int vertex = gridVertexIndex({k, j}, resolution);
    // Vertex 10 is bit 2 of byte 1.
    return !vertexMask || (vertexMask[vertex / 8] >> vertex % 8 & 1);
}

// The slot must be one that forActiveSlots can reach; others have points outside the grid, and
// their bits may lie past the end of the mask.
template<class Box, class Triangle, class Stored>
bool TriangularGrid<Box, Triangle, Stored>::isTriangleActive(int slot) const {
    return !vertexMask || std::ranges::any_of(gridTrianglePoints(slot, resolution),
                                              [this](GridPoint p) { return isVertexActive(p.k, p.j); });
}

// For n = 2, slot 1 gives 1, 2, 4 and its inverted neighbour, slot 5, gives 4, 3, 1. They run
// along the common edge in opposite directions, so both face the same way.
template<class Box, class Triangle, class Stored>
std::array<int, 3> TriangularGrid<Box, Triangle, Stored>::getVertexIndices(int slot) const {
    const auto [a, b, c] = gridTrianglePoints(slot, resolution);
    return {gridVertexIndex(a, resolution), gridVertexIndex(b, resolution), gridVertexIndex(c, resolution)};
}

// The header declares these two as extern, and the members are defined here alone: a grid of other
// types needs a line of its own.
template class TriangularGrid<StaticBox, StaticGridTriangle, SimpleStaticTriangle>;
template class TriangularGrid<MovingBox, MovingGridTriangle, SimpleMovingTriangle>;

std::array<Vector, 3> StaticGrid::getTriangleVertices(int slot) const {
    const auto [a, b, c] = getVertexIndices(slot);
    return {vertices[a], vertices[b], vertices[c]};
}

void StaticGrid::store(RayServerInterface2& server, int slot, SimpleStaticTriangle** out) {
    // Compiles only while a Vector is exactly three floats.
    const auto corners = std::bit_cast<std::array<float, 9>>(getTriangleVertices(slot));
    server.addStaticTriangleEx(this, firstTriangleID + slot, corners.data(), out);
}

bool StaticGridTriangle::getCorners(float, Vector p[3]) const {
    const auto& grid = static_cast<const StaticGrid&>(*parent);
    std::ranges::copy(grid.getTriangleVertices(grid.getSlot(*this)), p);
    return true;
}

TriangleMotion MovingGrid::getTriangleVertices(int slot) const {
    TriangleMotion motion;
    motion.t0 = t0;
    motion.t1 = t1;
    const std::array<int, 3> indices = getVertexIndices(slot);
    for (size_t c = 0; c < 3; c++) {
        // The start is the position at time 0, not at t0, since velocities count from there.
        motion.start[c] = basePositions[indices[c]];
        motion.change[c] = velocities[indices[c]];
    }
    return motion;
}

// Leaves the triangles alone, so collapse comes first: it removes them from the collector. The ids
// must go because another resolution needs another number of them.
void MovingGrid::resetExpansion(const MovingGrid& other) {
    firstTriangleID = unassigned;
    basePositions = velocities = nullptr;
    vertexMask = nullptr;
    resolution = other.resolution;
}

void MovingGrid::store(RayServerInterface2& server, int slot, SimpleMovingTriangle** out) {
    const TriangleMotion motion = getTriangleVertices(slot);
    float from[9], to[9];
    for (int i = 0; i < 9; i++) {
        const float start = motion.start[i / 3][i % 3], change = motion.change[i / 3][i % 3];
        // The server wants positions at t0 and t1: base 1 and velocity 2 over [0.25, 0.75] give
        // 1.5 and 2.5.
        from[i] = start + change * t0;
        to[i] = start + change * t1;
    }
    server.addMovingTriangleEx(this, firstTriangleID + slot, from, to, t0, t1, out);
}

TriangleMotion MovingGridTriangle::getMotion() const {
    const auto& grid = static_cast<const MovingGrid&>(*parent);
    return grid.getTriangleVertices(grid.getSlot(*this));
}

} // namespace KUtils
