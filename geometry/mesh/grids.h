#pragma once

// For programs that link this library; the renderer does not use it.
//
// A triangle whose edges are cut into n steps: (n + 1)(n + 2) / 2 vertices and n^2 small triangles, which
// exist as primitives only while rays need them. Derived classes compute and keep the vertices.
//
// Vertices stand row after row: j counts the rows from the edge 0-1 to corner 2, k the steps along a row.
// Triangles are known by slots, of which there are 2 n^2: slot n j + k is the upright one at (k, j), slot
// n^2 + n j + k the inverted one before it in its row.

#include "geometry/mesh/boxed_primitive.h"
#include "geometry/mesh/triangles.h"

#include <kelo/ray_server.h>

#include <span>
#include <vector>

namespace KUtils {

struct GridPoint {
    int k, j;
};

constexpr int gridVertexIndex(GridPoint p, int n) { return (2 * n - p.j + 3) * p.j / 2 + p.k; }
constexpr std::array<GridPoint, 3> gridTrianglePoints(int slot, int n) {
    const int j = slot % (n * n) / n, k = slot % n;
    if (slot < n * n) return {{{k, j}, {k + 1, j}, {k, j + 1}}};
    return {{{k, j + 1}, {k - 1, j + 1}, {k, j}}};
}
// Column c: the weights of the grid's corners at the slot's corner c.
Matrix gridTriangleCorners(int slot, int n);

class StaticGridTriangle final : public StillTrianglePrimitive<StaticGridTriangle> {
public:
    uint32_t getTypeCode() override { return primitiveStaticGridTriangle; }
    bool getCorners(float time, Vector p[3]) const;
};

class MovingGridTriangle final : public MovingTrianglePrimitive<MovingGridTriangle> {
public:
    uint32_t getTypeCode() override { return primitiveMovingGridTriangle; }
    TriangleMotion getMotion() const;
};

// Triangle: the class of the triangles that the grid makes on demand. Stored: the ray server's record of a
// triangle.
template<class Box, class Triangle, class Stored> class TriangularGrid : public OnDemandPrimitive<Box> {
public:
    static constexpr int unassigned = -1;
    static constexpr int bytesPerTriangle = 16; // as the resource manager counts them

    virtual ~TriangularGrid() = default; // call collapse first

    bool isSplittable() override { return true; }

    // Three ways to make the triangles: expand hands them to a collector until collapse, expandToStatic puts
    // them into the ray server for good, and buildTriangles only fills getTriangles(), with ids from
    // firstTriangleID on.
    int64_t expand(DynamicRaycaster<Box>*, int thread) override;
    void expandToStatic(RayServerInterface2*, int thread, bool keepTable);
    void buildTriangles(int thread);
    // Without a collector collapse only empties getTriangles().
    int64_t collapse(DynamicRaycaster<Box>*, int thread) override;

    std::span<Triangle> getTriangles() { return triangles; }
    // The ray server's record of a triangle; null unless expandToStatic has kept the table, and for slots
    // without a triangle.
    Stored* getStoredTriangle(int slot) const {
        return size_t(slot) < table.size() ? table[size_t(slot)] : nullptr;
    }

    int getSlot(const GenericPrimitive& triangle) const {
        return int(triangle.id - uint32_t(firstTriangleID));
    }
    bool isVertexActive(int k, int j) const;
    bool isTriangleActive(int slot) const; // when one of its corners is
    std::array<int, 3> getVertexIndices(int slot) const;
    Matrix getTriangleCorners(int slot) const { return gridTriangleCorners(slot, resolution); }

    // Where a hit on one of the grid's triangles lies in the base triangle.
    Vector getBaseBarycentrics(int slot, const Vector& weights) const {
        return baseCorners * (getTriangleCorners(slot) * weights);
    }
    Vector getBaseBarycentrics(const RayHit& hit) const {
        return getBaseBarycentrics(getSlot(*hit.hitPrimitive), Vector(hit.hitBary));
    }
    Vector getBaseBarycentricsPacket(const PacketHits& hits, int ray) const {
        return getBaseBarycentrics(hits.getHit(ray));
    }

    int resolution = 1; // n
    // Column c: the weights of the grid's corner c in the base triangle.
    Matrix baseCorners = Matrix::identity();
    const uint8_t* vertexMask = nullptr; // a bit a vertex, the lowest first; null: all are active
    int firstTriangleID = unassigned;    // reserved at the first expansion, for all slots

private:
    virtual void store(RayServerInterface2&, int slot, Stored** out) = 0;
    template<class Visit> void forActiveSlots(const Visit&) const;
    int getSlotCount() const { return 2 * resolution * resolution; }

    std::vector<Triangle> triangles;
    std::vector<Stored*> table; // by slot
};

class StaticGrid : public TriangularGrid<StaticBox, StaticGridTriangle, SimpleStaticTriangle> {
public:
    uint32_t getTypeCode() override { return primitiveStaticGrid; }
    std::array<Vector, 3> getTriangleVertices(int slot) const;

    const Vector* vertices = nullptr;

private:
    void store(RayServerInterface2&, int slot, SimpleStaticTriangle** out) override;
};

class MovingGrid : public TriangularGrid<MovingBox, MovingGridTriangle, SimpleMovingTriangle> {
public:
    uint32_t getTypeCode() override { return primitiveMovingGrid; }
    TriangleMotion getTriangleVertices(int slot) const;
    // Forgets the ids, vertices and mask, and takes the resolution of the other grid.
    void resetExpansion(const MovingGrid& other);

    const Vector *basePositions = nullptr, *velocities = nullptr; // at ray time t: base + velocity t
    float t0 = 0, t1 = 1;                                         // the grid exists for t in [t0, t1)

private:
    void store(RayServerInterface2&, int slot, SimpleMovingTriangle** out) override;
};

extern template class TriangularGrid<StaticBox, StaticGridTriangle, SimpleStaticTriangle>;
extern template class TriangularGrid<MovingBox, MovingGridTriangle, SimpleMovingTriangle>;

} // namespace KUtils
