/*
 * Checks which small triangles a grid makes of one large triangle, how a sampler picks among
 * primitives by area, and whether rays find the triangles. The points come from one helper that
 * fills still and moving grids alike, and the grids keep pointers into it. The ray tests run once
 * for each kind of grid: they add it to a ray server, build the trees and trace a raster of rays
 * straight down.
 */
#include "geometry/mesh/grids.h"

#include "geometry/mesh/primitive_sampler.h"
#include "sdk/types/made.h"

#include <gmock/gmock.h>

using namespace KUtils;
using testing::ElementsAre;

namespace {

// The triangle (0,0,0) (1,0,0) (0,1,0), which rises by one in the course of the frame where it moves.
struct Points {
    // Goes row by row, each row one point shorter than the last. For n = 2 the six points are
    // (0,0) (0.5,0) (1,0), then (0,0.5) (0.5,0.5), then (0,1).
    explicit Points(int n) {
        for (int j = 0; j <= n; j++)
            for (int k = 0; k <= n - j; k++) places.emplace_back(float(k) / float(n), float(j) / float(n), 0);
        rise.assign(places.size(), {0, 0, 1});
    }
    // The grid gets a bare pointer into places, so these points must live as long as the grid uses
    // them.
    void give(StaticGrid& grid) const {
        grid.vertices = places.data();
        for (const Vector& p : places) grid.bounds.add(p);
    }
    void give(MovingGrid& grid) const {
        grid.basePositions = places.data();
        grid.velocities = rise.data();
        grid.t0 = 0.25f;
        // The base positions are those of time 0, so at t0 = 0.25 the points have already risen by
        // 0.25, and by 1 at the end.
        for (const Vector& p : places) grid.bounds.addSegment(p + Vector(0, 0, 0.25f), p + rise[0], 0.25f, 1);
    }
    std::vector<Vector> places, rise;
};

// Slots are counted from 0 although the ids start at 10. Collapsing must report 16 for each
// triangle that was made.
template<class Grid> std::vector<int> slotsOf(Grid& grid) {
    std::vector<int> slots;
    grid.firstTriangleID = 10;
    grid.buildTriangles(0);
    for (auto& triangle : grid.getTriangles()) slots.push_back(grid.getSlot(triangle));
    EXPECT_EQ(grid.collapse(nullptr, 0), 16 * int(slots.size()));
    return slots;
}

// The slots follow j * n + k for the upright triangle at step k of row j, and n * n + 1 more for
// the inverted one beside it. For n = 3 the inverted one at k = 0, j = 1 has 3 + 10 = 13.
TEST(Grids, MakeTheTrianglesThatTouchAnActiveVertex) {
    StaticGrid grid;
    EXPECT_THAT(slotsOf(grid), ElementsAre(0));
    grid.resolution = 2;
    EXPECT_THAT(slotsOf(grid), ElementsAre(0, 5, 1, 2));
    grid.resolution = 3;
    // One bit for each vertex in the order of the rows: bit 5 is the inner vertex, which six
    // triangles touch, and bit 9, the second of the next byte, is the last corner, which only one
    // touches.
    const uint8_t middle[2] = {1 << 5, 0}, top[2] = {0, 1 << 1};
    grid.vertexMask = middle;
    EXPECT_THAT(slotsOf(grid), ElementsAre(10, 1, 11, 3, 13, 4));
    grid.vertexMask = top;
    EXPECT_THAT(slotsOf(grid), ElementsAre(6));
}

// The areas are 0 for the first, 0.125 for each of the four grid triangles and 1.5 for the last, 2
// in all.
TEST(PrimitiveSampler, PicksTrianglesByTheirArea) {
    const Points points(2);
    MovingGrid grid;
    grid.resolution = 2;
    points.give(grid);
    grid.buildTriangles(0);
    StaticTriangle nothing, large;
    large.corner[1] = {1, 0, 0};
    large.corner[2] = {0, 3, 0};

    DynamicPrimitiveSampler sampler(6);
    sampler.onTriangleRecord(&nothing);
    for (const MovingGridTriangle& triangle : grid.getTriangles()) sampler.onMovingGridTriangle(&triangle);
    sampler.onTriangleRecord(&large);
    EXPECT_EQ(sampler.getTotalArea(), 2);
    // For u = 0.15625 the area passed is 0.3125, or 2.5 small triangles, which is half way through
    // index 3. That rest r = 0.5 and s = sqrt(v) = 0.5 give the weights (1 - r) s, r s and 1 - s.
    // The first case must skip the triangle without area.
    const struct {
        float u, v;
        int index;
        Vector weights;
    } cases[] = {{0, 1, 1, {1, 0, 0}}, {0.15625f, 0.25f, 3, {0.25f, 0.25f, 0.5f}}, {1, 1, 5, {0, 1, 0}}};
    for (const auto& one : cases) {
        const GenericPrimitive* picked;
        float weights[3];
        EXPECT_EQ(sampler.sampleFace(one.u, one.v, picked, weights), one.index);
        EXPECT_EQ(Vector(weights), one.weights);
        EXPECT_EQ(picked == &large, one.index == 5);
    }
}

template<class Grid> struct GridRays : testing::Test {
    static constexpr bool moves = std::is_same_v<Grid, MovingGrid>;

    GridRays() {
        grid.resolution = 5;
        grid.baseCorners = {{1, 0, 0}, {0.5f, 0.5f, 0}, {0.5f, 0, 0.5f}}; // the corner quarter of its base
        points.give(grid);
        manager->init(2, 0, nullptr, nullptr);
    }
    std::optional<RayHit> trace(float x, float y, float time) {
        struct : IntersectCallback {
            // Copies the whole query, because the ray is a local of trace and the hit is read
            // after it has ended.
            bool onHit(RayQuery& ray, GenericPrimitive* primitive, int) override {
                if (primitive) hit = ray;
                return false;
            }
            std::optional<RayHit> hit;
        } nearest;
        const double from[3] = {x, y, 2};
        const float down[3] = {0, 0, -1};
        RayQuery ray;
        ray.set(from, down, 0, 1e18, time);
        server->intersect(ray, 0, &nearest, 0);
        return nearest.hit;
    }
    // The ids of the hits.
    std::vector<uint64_t> expectTheTriangle() {
        server->buildAccelerators(1, manager.get(), nullptr, nullptr);
        std::vector<uint64_t> ids;
        // The odd starts keep the rays off the slanted border and off the inner edges, where two
        // triangles could both claim a hit.
        for (float y = 0.013f; y < 1; y += 0.07f)
            for (float x = 0.011f; x < 1; x += 0.07f) {
                const std::optional<RayHit> hit = trace(x, y, 0.5f);
                EXPECT_EQ(hit.has_value(), x + y < 1);
                if (!hit) continue;
                // At time 0.5 the moving grid has risen to 0.5, so a ray from height 2 meets it
                // after 1.5.
                EXPECT_NEAR(hit->hitDistance, moves ? 1.5 : 2, 1e-6);
                const Vector base = grid.getBaseBarycentrics(*hit);
                EXPECT_LT(length(base - Vector(1 - x / 2 - y / 2, x / 2, y / 2)), 1e-5f) << x << ", " << y;
                ids.push_back(hit->hitFaceId);
            }
        EXPECT_EQ(trace(0.1f, 0.1f, 0.2f).has_value(), !moves) << "before its time";
        return ids;
    }

    // Declared before the grid, and so destroyed after it, since the grid points into these
    // vectors.
    Points points{5};
    Grid grid;
    Made<ResourceManager, deleteDefaultResourceManager> manager{newDefaultResourceManager()};
    Made<DefaultRayServer, deleteDefaultRayServer> server{newDefaultRayServer()};
};
using GridKinds = testing::Types<StaticGrid, MovingGrid>;
TYPED_TEST_SUITE(GridRays, GridKinds);

// Resolution 5 gives 5 * 5 = 25 triangles. The reset throws them away, and building again must
// give every ray the same id as before.
TYPED_TEST(GridRays, FindTheSameTrianglesAfterACollapse) {
    if constexpr (TestFixture::moves)
        this->server->addMovingPrimitive(&this->grid, nullptr, this->server->newRayID());
    else
        this->server->addStaticPrimitive(&this->grid, nullptr, this->server->newRayID());
    const std::vector<uint64_t> ids = this->expectTheTriangle();
    EXPECT_EQ(this->grid.getTriangles().size(), 25u);
    this->server->resetTrees();
    EXPECT_TRUE(this->grid.getTriangles().empty());
    EXPECT_EQ(this->expectTheTriangle(), ids);
}

// At 0.15 * 5 = 0.75 along both sides the ray meets the inverted triangle of the first cell, slot
// 5 * 5 + 1 = 26. Slot 25 lies between the upright and the inverted ones and belongs to no
// triangle.
TYPED_TEST(GridRays, FindTrianglesThatTheRayServerKeeps) {
    this->grid.expandToStatic(this->server.get(), 0, true);
    this->expectTheTriangle();
    const RayHit hit = *this->trace(0.15f, 0.15f, 0.5f);
    EXPECT_EQ(this->grid.getStoredTriangle(26), hit.hitPrimitive);
    EXPECT_EQ(this->grid.getStoredTriangle(25), nullptr);
}

} // namespace
