/*
 * Tests subdivision patches against results known by other means: polynomials with an exact limit,
 * normals worked out by hand, and a mesh refined as a whole. Most tests build a TriMesh, wrap it
 * in a ControlMesh, set the edge levels and only then ask for patches, whose limit points they
 * compare. Others check the grid of a face alone, the seams between neighbouring patches, and
 * which triangles a ControlMesh refuses. Random meshes come from fixed seeds.
 */
#include "geometry/subdiv/patch/control_mesh.h"
#include "geometry/subdiv/trimesh/refinement.h"
#include "geometry/subdiv/trimesh/shapes.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace KUtils {
namespace {

// The mesh is held by reference and must outlive the function. The second argument is ignored, so
// a vertex has the same point for each value of it.
ControlMesh::PointOf pointsOf(const TriMesh& mesh) {
    return [&mesh](int vertex, int) { return TracePoint(mesh.vertices()[vertex]); };
}

// Hides each edge with that chance; what is left of it are the quads.
TriMesh withQuads(TriMesh mesh, double chance, std::mt19937& random) {
    // All edges start visible. An edge is then hidden in both of its faces, or the two would
    // disagree about the quad; a border edge has no second face to join.
    for (TriMeshFace& face : mesh.faces) face.edgeValue = {1, 1, 1};
    for (const TriMeshEdge& edge : mesh.edges)
        if (!edge.isBoundary() && std::bernoulli_distribution(chance)(random))
            for (const TriMeshEdge::Use& use : {edge.first, edge.second})
                mesh.faces[use.face].edgeValue[use.slot] = -1;
    return mesh;
}

TriMesh quadGrid(int n) {
    TriMesh mesh = makeGrid(float(n), float(n), n, n, 0, false);
    // Counts on makeGrid placing the two triangles of a cell one after the other, with their
    // diagonal on side 1 of the even one and side 0 of the odd one.
    for (int f = 0; f < mesh.faceCount(); f++) mesh.faces[f].edgeValue[f % 2 ? 0 : 1] = -1;
    return mesh;
}

TEST(FaceGrid, FindsItsOwnTriangles) {
    for (const FaceGrid grid : {FaceGrid{false, 0}, {true, 0}, {false, 3}, {true, 3}}) {
        const std::vector<Vector> places = grid.getPlaces();
        ASSERT_EQ(int(places.size()), grid.vertexCount());
        for (int i = 0; i < grid.triangleCount(); i++) {
            // These weights are exact in binary and add up to 1, so the results can be compared
            // without a tolerance. As all three differ, swapped corners would show.
            const Vector weights(0.25f, 0.125f, 0.625f);
            const TrianglePoint at =
                grid.locate(interpolate(atCorners(places, grid.getTriangleVertices(i)), weights));
            ASSERT_EQ(at.triangle, i);
            ASSERT_EQ(at.weights, weights);
        }
        for (const Vector& place : places) ASSERT_EQ(grid.interpolateAt(places, place), place);
        // Coordinates outside the face are clamped to it, and NAN counts as 0.
        EXPECT_EQ(grid.interpolateAt(places, placeAt(-0.01f, NAN)), placeAt(0, 0));
        EXPECT_EQ(grid.interpolateAt(places, placeAt(0, 1.01f)), placeAt(0, 1));
    }
    // The level is the smallest whose power of two reaches the count: 1.5 needs 2 segments, level
    // 1, and 5 needs 8, level 3. Counts below 1 stay at level 0.
    EXPECT_EQ((std::array{levelFor(0.3f), levelFor(1), levelFor(1.5f), levelFor(4), levelFor(5)}),
              (std::array{0, 0, 1, 2, 3}));
}

// Heights x^2 + x y^2 over a regular mesh. Both schemes turn such a polynomial into itself plus its second
// derivatives, weighted by the spread of their basis function.
TEST(Patch, RegularRegionsEqualTheirSplines) {
    const struct {
        const char* name;
        TriMesh mesh;
        double xx, xy, yy; // second moments of the basis function
    } cases[] = {{"bicubic B-spline", quadGrid(5), 1 / 3.0, 0, 1 / 3.0},
                 {"quartic box spline", makeGrid(5, 5, 5, 5, 0, false), 1 / 3.0, 1 / 6.0, 1 / 3.0}};
    for (auto [name, mesh, xx, xy, yy] : cases) {
        SCOPED_TRACE(name);
        for (Vector& p : mesh.vertices()) p.z = p.x * p.x + p.x * p.y * p.y;
        ControlMesh control(mesh);
        control.classic = !control.hasTriangles();
        control.computeEdgeLevels([](int, int) { return 8.0f; });
        // Cell 12 = 2 * 5 + 2 is the centre of the 5 by 5 cells, and 2 * 12 is its first triangle.
        // Nearer the border the patch would not be regular.
        const int middle = control.faceParamFromMesh({2 * 12, {}}).face;
        for (const auto& [p, u, v] : control.getPatch(middle, pointsOf(mesh)).subdivide()) {
            // At x = 2, y = 3 the polynomial is 4 + 18 = 22. The bicubic case adds 1/3 + 2/3 and
            // expects 23; the box spline adds 2 * 3 / 6 more and expects 24.
            ASSERT_NEAR(p.z, p.x * p.x + xx + p.x * p.y * p.y + p.x * yy + 2 * p.y * xy, 1e-12);
            const TracePoint normal = cross(u, v);
            ASSERT_GT(normal.z, 0);
            // For a height field, -normal.x / normal.z is the slope in x and -normal.y / normal.z
            // that in y, so the expected values are the derivatives of the height above.
            ASSERT_NEAR(-normal.x / normal.z, 2 * p.x + p.y * p.y + yy, 0.005);
            ASSERT_NEAR(-normal.y / normal.z, 2 * p.x * p.y + 2 * xy, 0.005);
        }
    }
}

// A vertex at the rim stands out of the ring around it. That tilts its normal only where it has but one face
// or two.
TEST(Patch, NormalsAtTheRim) {
    const struct {
        int neighbours;
        double between; // degrees from one neighbour to the next
        // Two neighbours make one face, the plane through (0,0,1), (1,0,0) and (0,1,0), with
        // normal (1,1,1). Three make two faces that mirror each other in x, so only y tilts. From
        // three neighbours on, the ring spans 180 degrees: 3 * 60, 4 * 45 or 6 * 30.
        Vector normal;
    } cases[] = {
        {2, 90, {1, 1, 1}}, {3, 90, {0, 1, 1}}, {4, 60, {0, 0, 1}}, {5, 45, {0, 0, 1}}, {7, 30, {0, 0, 1}}};
    for (const auto& [neighbours, between, normal] : cases) {
        OneRing ring{{0, 0, 1}, false, {}, 0};
        for (int i = 0; i < neighbours; i++) {
            const double angle = i * between * std::numbers::pi / 180;
            ring.around.push_back({{std::cos(angle), std::sin(angle), 0}});
        }
        const LimitPoint limit = ring.getLimit(false);
        const Vector found = normalize0(Vector(cross(limit.tangentU, limit.tangentV)));
        EXPECT_LT(length(found - normalize0(normal)), 1e-6f) << neighbours;
    }
}

TEST(Patch, AgreesWithRefiningTheWholeMesh) {
    std::mt19937 random(1);
    TriMesh mesh = makeRandomPoints(40, 2, {});
    makeConvexHull(mesh);
    mesh = withQuads(mesh, 0, random);
    // Three refinements cut each edge into 2^3 = 8, the same as the edge levels of 8 below, so
    // each point of a patch has a counterpart among the vertices.
    TriMesh whole = refineMesh(mesh, 3);
    projectToLimit(whole);

    ControlMesh control(mesh);
    control.computeEdgeLevels([](int, int) { return 8.0f; });
    for (int face = 0; face < control.faceCount(); face++)
        for (const LimitPoint& limit : control.getPatch(face, pointsOf(mesh)).subdivide())
            ASSERT_TRUE(std::ranges::any_of(
                whole.vertices(), [&](const Vector& p) { return length(p - Vector(limit.point)) < 1e-6f; }));
}

// Closed to the bit: every edge of every small triangle is met the other way round by exactly one other, with
// the same normals at its ends, unless it lies on the mesh's border.
TEST(Patch, NeighboursShareTheirVerticesAtAnyLevels) {
    using Key = std::array<float, 3>;
    const auto keyOf = [](const TracePoint& p) { return Key{float(p.x), float(p.y), float(p.z)}; };
    std::mt19937 random(2);
    for (int round = 0; round < 12; round++) {
        SCOPED_TRACE(round);
        const bool open = round % 2;
        TriMesh mesh = open ? makeGrid(4, 4, 9, 9, 0.8f, false) : makeRandomPoints(400, 2, {});
        if (!open) makeConvexHull(mesh);
        for (Vector& p : mesh.vertices()) p += Vector(7, 7, 7 + open * std::sin(3 * p.x + p.y));
        // The chance runs through 0, 0.2 and 0.4, changing every second round, so open and closed
        // meshes each meet every chance twice.
        mesh = withQuads(mesh, round / 2 % 3 * 0.2, random);
        ControlMesh control(mesh);
        // About one call in twelve draws 1, 2, 4, 8 or 16 segments and the others give 1, so sides
        // of one face often differ.
        control.computeEdgeLevels([&](int, int) { return float(random() % 12 ? 1 : 1 << random() % 5); });

        std::map<std::pair<Key, Key>, int> edges;
        std::map<Key, Vector> normals;
        int borderSegments = 0, unevenSides = 0;
        for (int face = 0; face < control.faceCount(); face++) {
            const SubdivPatch patch = control.getPatch(face, pointsOf(mesh));
            const std::vector<LimitPoint> limit = patch.subdivide();
            for (int k = 0; k < patch.grid.sideCount(); k++) {
                // A side on the border has no neighbour, so each of its segments, 8 at level 3,
                // must remain unmatched.
                if (patch.rings[(k + 1) % patch.grid.sideCount()].border == 1)
                    borderSegments += 1 << patch.sideLevels[k];
                unevenSides += patch.sideLevels[k] < patch.grid.level;
            }
            for (const auto& triangle : patch.grid.getWeldedTriangles(patch.sideLevels))
                for (int k = 0; k < 3; k++) {
                    const auto& [from, u, v] = limit[triangle[k]];
                    edges[{keyOf(from), keyOf(limit[triangle[nextCorner(k)]].point)}]++;
                    const Vector normal = normalize0(Vector(cross(u, v)));
                    // emplace keeps the first normal stored for a point and returns it, so every
                    // later one is compared with that.
                    ASSERT_LT(length(normals.emplace(keyOf(from), normal).first->second - normal), 1e-6f);
                }
        }
        int unmatched = 0;
        for (const auto& [edge, count] : edges) {
            ASSERT_EQ(count, 1);
            unmatched += !edges.contains({edge.second, edge.first});
        }
        EXPECT_EQ(unmatched, borderSegments);
        EXPECT_EQ(borderSegments > 0, open);
        // Without uneven sides the welding would go untested.
        EXPECT_GT(unevenSides, 0);
    }
}

TEST(ControlMesh, LeavesOutBadTrianglesAndHoldsVerticesOfSeveralFans) {
    TriMesh mesh;
    mesh.vertices() = {{0, 0, 0}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0}, {-1, -1, 0}, {NAN, 0, 0}};
    // Faces 0, 5 and 6 remain, all on the edge from vertex 0 to 1. Face 1 repeats face 0 the other
    // way round; faces 2, 3 and 4 have a repeated vertex, an index out of range and a NAN point.
    mesh.faces = {{{0, 1, 2}}, {{2, 1, 0}}, {{0, 0, 1}}, {{0, 1, 9}}, {{0, 1, 5}}, {{0, 1, 3}}, {{1, 0, 4}}};
    ControlMesh control(mesh);
    EXPECT_EQ(std::tuple(control.faceCount(), control.duplicateCount, control.degenerateCount),
              std::tuple(3, 1, 3));
    EXPECT_EQ(control.faceParamFromMesh({1, {}}).face, -1);
    // The kept faces are numbered anew: 1 is now mesh face 5.
    EXPECT_EQ(control.mapToMeshTriangle({1, placeAt(0, 0)}).face, 5);

    control.computeEdgeLevels([](int, int) { return 1e30f; });
    EXPECT_EQ(control.getGrid(0).level, ControlMesh::deepestLevel);
    control.computeEdgeLevels([](int, int) { return 4.9f; });
    const SubdivPatch patch = control.getPatch(0, pointsOf(mesh));
    const std::vector<LimitPoint> limit = patch.subdivide();
    // The points stand at z = 0, 0.25, 0.5, 0.75 and 1: the wish for 4.9 gives four segments, and
    // the edge shared by three faces stays straight between its ends.
    for (int step = 0; step <= 4; step++)
        EXPECT_EQ(limit[patch.grid.indexOf(patch.grid.onSide(0, step))].point, TracePoint(0, 0, step / 4.0));
}

} // namespace
} // namespace KUtils
