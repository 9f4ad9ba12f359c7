/*
 * Checks meshes from the reading of their parameters to normals, rounded edges, polygons, boxes,
 * trees, mapping and shading. A small helper owns the lists, hands bare pointers to them to the
 * mesh and builds a new mesh on each update, so a test changes a parameter and updates again.
 * Expected values are worked out by hand on a few triangles. The last test feeds random lists to
 * the same calls and looks for wrong access rather than wrong values.
 */
#include "geometry/mesh/mesh_info.h"
#include "sdk/params/def_params.h"
#include "sdk/params/nested_params.h"
#include "sdk/progress/simplified_progress.h"

#include <kelo/material.h>

#include <gmock/gmock.h>

#include <numbers>
#include <random>

using namespace KUtils;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

// The caller must keep the result alive while a mesh reads it, because the parameters hold only a
// bare pointer. T has to be named when the items are given in braces, since it can't be deduced
// from them.
template<class Param, class T> std::unique_ptr<Param> listOf(const std::vector<T>& items) {
    auto param = std::make_unique<Param>("list");
    param->setCount(int(items.size()), 0);
    for (size_t i = 0; i < items.size(); i++) *param->elementAt(int(i)) = items[i];
    return param;
}

// A mesh and the parameters that it reads.
struct TestMesh {
    // The lists live on the heap, so the pointers in params stay good even if the whole object is
    // moved.
    TestMesh(const std::vector<Vector>& points, const std::vector<int>& corners)
        : vertices(listOf<DefVectorListParam>(points)), faces(listOf<DefIntListParam>(corners)) {
        params.vertices = vertices.get();
        params.faces = faces.get();
        params.meshName = "mesh";
    }
    // Replaces the mesh, so references from an earlier update are dead after this call.
    DefMeshInfo& update(double time = 0) {
        mesh = std::make_unique<DefMeshInfo>(params, time);
        mesh->update(nullptr);
        return *mesh;
    }
    std::vector<int> getFaces() { return {mesh->getFaces(), mesh->getFaces() + 3 * mesh->getNumFaces()}; }

    std::unique_ptr<DefVectorListParam> vertices;
    std::unique_ptr<DefIntListParam> faces;
    MeshInfoParams params;
    // Declared last and so destroyed first: the mesh may point into the lists above.
    std::unique_ptr<DefMeshInfo> mesh;
};

// The corner of a box: two faces that meet at the y axis, one flat, one upright.
TestMesh makeCorner() { return {{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {0, 0, -1}}, {0, 2, 1, 0, 1, 3}}; }

void expectNear(const Vector& a, const Vector& b, float tolerance = 1e-5f) {
    for (int i = 0; i < 3; i++) EXPECT_NEAR(a[i], b[i], tolerance) << "component " << i;
}

// With nothing to weld, move or repair, the mesh makes no copy. The lists must therefore outlive
// it.
TEST(MeshUpdate, ViewsTheListsOfItsParameters) {
    TestMesh test = makeCorner();
    DefMeshInfo& mesh = test.update();
    EXPECT_EQ(mesh.getVertices(), test.vertices->elementAt(0));
    EXPECT_EQ(mesh.getFaces(), test.faces->elementAt(0));
}

TEST(MeshUpdate, TakesFacesInAllTheirForms) {
    TestMesh test = makeCorner();
    // The fraction of 0.9 is cut off, which gives 0. 3e10 is too large for an index, and its whole
    // face becomes 0, 0, 0 instead of going away, so later faces would keep their numbers.
    const auto asVectors = listOf<DefVectorListParam, Vector>({{0.9f, 2, 1}, {0, 1, 3e10f}});
    // The fourth number starts a face that is not complete and is dropped.
    const auto longList = listOf<DefIntListParam, int>({0, 2, 1, 0});
    const DefIntParam single("faces", 3);
    struct Case {
        KeloPluginParameter* param;
        std::vector<int> faces;
    } cases[] = {
        {asVectors.get(), {0, 2, 1, 0, 0, 0}}, // what is out of range becomes a point
        {longList.get(), {0, 2, 1}},
        {const_cast<DefIntParam*>(&single), {}},
        {nullptr, {}},
    };
    for (Case& one : cases) {
        test.params.faces = one.param;
        test.update();
        EXPECT_THAT(test.getFaces(), ElementsAreArray(one.faces));
    }
    test.params.faces = test.faces.get();
    test.params.vertices = nullptr;
    EXPECT_EQ(test.update().getNumFaces(), 0) << "nothing to show";
}

// The first face uses the bad vertex and shrinks to a point but keeps its place. The box must
// leave that vertex out.
TEST(MeshUpdate, LeavesOutWhatIsNoFiniteNumber) {
    for (float bad : {NAN, INFINITY, -INFINITY}) {
        TestMesh test({{bad, 0, 0}, {1, 0, 0}, {1, 1, 0}, {2, 1, 0}}, {0, 1, 2, 1, 3, 2});
        const auto normals = listOf<DefVectorListParam, Vector>({{0, bad, 0}, {0, 0, 1}, {1, 0, 0}});
        // The last corner of the second face names the bad normal. The whole face then falls back
        // to its geometric normal; a mix of the two good corners would lean towards x.
        const auto faceNormals = listOf<DefIntListParam, int>({1, 1, 1, 2, 2, 0});
        test.params.normals = normals.get();
        test.params.faceNormals = faceNormals.get();
        DefMeshInfo& mesh = test.update();
        EXPECT_THAT(test.getFaces(), ElementsAreArray({0, 0, 0, 1, 3, 2}));
        EXPECT_EQ(Vector(mesh.getBox().min), Vector(1, 0, 0));
        EXPECT_EQ(Vector(mesh.getBox().max), Vector(2, 1, 0));
        const float middle[] = {0.4f, 0.3f, 0.3f};
        expectNear(mesh.getInterpolatedNormal(1, middle), {0, 0, 1});
    }
}

// With a threshold of 1, the vertex at 0.6 joins the one at 0. The vertex at 1.2 is near 0.6 but
// too far from 0, the first of the group, and stays. A threshold of 0 joins only equal points,
// here vertices 0 and 4, and a negative one joins nothing.
TEST(MeshUpdate, WeldsFromTheFirstOfEachGroup) {
    TestMesh test({{0, 0, 0}, {0.6f, 0, 0}, {1.2f, 0, 0}, {0, 5, 0}, {0, 0, 0}, {0, 9, 0}},
                  {0, 1, 2, 3, 4, 5});
    struct Case {
        float threshold;
        std::vector<int> faces;
    };
    for (const Case& one : {Case{1, {0, 0, 2, 3, 0, 5}}, {0, {0, 1, 2, 3, 0, 5}}, {-1, {0, 1, 2, 3, 4, 5}}}) {
        // This parameter ends with each round, so its pointer has to be set anew before the next
        // update.
        DefFloatParam threshold("weld", one.threshold);
        test.params.weldThreshold = &threshold;
        test.update();
        EXPECT_THAT(test.getFaces(), ElementsAreArray(one.faces)) << one.threshold;
    }
}

// Half a unit after the base time, a velocity of 2 has moved the vertex by 2 * 0.5 = 1. At the
// base time nothing moves, and vertices past the end of the velocity list stay where they are.
TEST(MeshUpdate, MovesOnlyWithLaterTimes) {
    TestMesh test = makeCorner();
    const auto velocities = listOf<DefVectorListParam, Vector>({{2, 0, 0}}); // none for the others
    test.params.velocities = velocities.get();
    test.params.velocityBaseTime = 1;
    EXPECT_EQ(test.update(1).getVertices()[0], Vector(0, 0, 0));
    EXPECT_EQ(test.update(1.5).getVertices()[0], Vector(1, 0, 0));
    EXPECT_EQ(test.mesh->getVertices()[1], Vector(0, 1, 0));
}

TEST(Mesh, GivesNormals) {
    const float even[3] = {0.5f, 0.25f, 0.25f};
    TestMesh test = makeCorner();
    // Without a list of normals, interpolation gives the normal of the face.
    DefMeshInfo& flat = test.update();
    expectNear(flat.getGeometricNormal(0), {0, 0, 1});
    expectNear(flat.getInterpolatedNormal(1, even), {-1, 0, 0});
    // Both faces have a right angle at vertex 0 and one of 45 degrees at vertex 1.
    const float half = std::numbers::sqrt2_v<float> / 2;
    // Equal angles at vertex 0 give both faces the same weight, so the result is the mean of
    // (0,0,1) and (-1,0,0) at unit length. Corner 1 of the flat face is vertex 2, which no other
    // face uses.
    expectNear(flat.getCornerNormal(0, 0, 1), {-half, 0, half});
    expectNear(flat.getCornerNormal(0, 1, 1), {0, 0, 1});

    // Normals without indices of their own belong to the vertices.
    const auto normals = listOf<DefVectorListParam, Vector>({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}});
    test.params.normals = normals.get();
    DefMeshInfo& smooth = test.update();
    // The corners of face 0 are the vertices 0, 2 and 1, so the weights fall on x, z and y in this
    // order. The sum is not brought to unit length.
    expectNear(smooth.getInterpolatedNormal(0, even), {0.5f, 0.25f, 0.25f});
    expectNear(smooth.getInterpolatedNormal(1, even), {-1, 0, 0}); // vertex 3 has none
    // A step of 0.5 along x moves that much weight from vertex 0 to vertex 2, and so takes 0.5
    // from x and adds 0.5 to z.
    expectNear(smooth.getNormalDerivative(0, {0.5f, 0, 0}, Matrix::identity()), {-0.5f, 0, 0.5f});
    // A face that does not exist gives zero instead of reading past the list.
    EXPECT_EQ(smooth.getNormalDerivative(7, {1, 0, 0}, Matrix::identity()), Vector());
}

// Both meshes have the same shape. In the second the faces share no vertex index, so the two sides
// of the edge can be matched only by position.
TEST(Mesh, RoundsHardEdges) {
    DefMeshInfo& mesh = *new DefMeshInfo(0);
    std::unique_ptr<DefMeshInfo> owner(&mesh);
    TestMesh withSharedVertices = makeCorner();
    TestMesh withVerticesOfEachFace({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 0}, {0, 1, 0}, {0, 0, -1}},
                                    {0, 1, 2, 3, 4, 5});
    for (TestMesh* test : {&withSharedVertices, &withVerticesOfEachFace}) {
        DefMeshInfo& corner = test->update();
        auto at = [&](float x, float radius) {
            const float weights[3] = {0.5f - x, x, 0.5f}; // on the flat face, x beside the edge
            return corner.getRoundedEdgeNormal(0, weights, radius, 1);
        };
        // The point is 0.1 from the edge, farther than the radius, and keeps the normal of its
        // face.
        expectNear(at(0.1f, 0.05f), {0, 0, 1});
        // At half the radius it has gone half of the way to the mean of both sides.
        const float half = std::numbers::sqrt2_v<float> / 2;
        expectNear(at(0.1f, 0.2f), normalize0(Vector(-half, 0, 1 + half)));
        // On the edge itself the normal is the full mean of both sides.
        expectNear(at(0, 0.2f), {-half, 0, half});
    }
}

// The first three faces share the hidden edges 0-2 and 0-3 and form the pentagon, and the next two
// share 0-2 and form the square. Their number is not given to the mesh, which has to find it from
// the flags.
TEST(Mesh, JoinsTrianglesToPolygons) {
    // A pentagon as a fan, a square, a triangle; hidden edges are those inside.
    TestMesh test({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}, {5, 0, 0}},
                  {0, 1, 2, 0, 2, 3, 0, 3, 4, 0, 1, 2, 0, 2, 3, 3, 4, 5});
    // Three bits for each face, with face 0 in the rightmost group; bit k is set when edge k is
    // visible. Face 0 has 011, so its edges 0-1 and 1-2 show and 2-0 is hidden.
    const auto flags = listOf<DefIntListParam, int>({0b111'110'011'110'010'011});
    // Turns the loop of the first polygon so that it starts at vertex 3. The others have no entry
    // and start at the first corner of their first face.
    const auto first = listOf<DefIntListParam, int>({3});
    test.params.edgeVisibility = flags.get();
    test.params.firstPolygonVertices = first.get();
    DefMeshInfo& mesh = test.update();
    ASSERT_EQ(mesh.getNumPolygons(), 3);
    auto loop = [&](int i) {
        const MeshPolygon& polygon = mesh.getPolygons()[i];
        return std::vector<int>(polygon.vertices, polygon.vertices + polygon.vertexCount);
    };
    EXPECT_THAT(loop(0), ElementsAre(3, 4, 0, 1, 2));
    EXPECT_THAT(loop(1), ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(loop(2), ElementsAre(3, 4, 5));
    EXPECT_EQ(mesh.getFacePolygon(4), 1);
    expectNear(mesh.getPolygonCenter(1), {1.5f, 0, 0});

    // Edges hidden without a partner swallow the rest, whose border is no loop: but it ends.
    const auto broken = listOf<DefIntListParam, int>({0b111'111'111'111'111'110});
    test.params.edgeVisibility = broken.get();
    EXPECT_EQ(test.update().getNumPolygons(), 1);
    // The exact length matters less than that the walk along the border comes to an end.
    EXPECT_EQ(test.mesh->getPolygons()[0].vertexCount, 8);
}

// Vertex 3 belongs to no face and lies far outside, which shows in each box whether unused
// vertices are counted.
TEST(Mesh, BoundsWhatMovesAndSwells) {
    TestMesh test({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {9, 9, 9}}, {0, 1, 2});
    const auto normals = listOf<DefVectorListParam, Vector>({{0, 0, 5}, {0, 0, 5}, {0, 0, 5}, {}});
    test.params.normals = normals.get();
    DefMeshInfo& mesh = test.update();
    const TraceTransform still = TraceTransform::identity(), moved(Matrix::identity(), {1, 0, 0});
    const Matrix id = Matrix::identity();
    EXPECT_EQ(mesh.getBox().max[2], 0);
    EXPECT_EQ(mesh.getTransformedBox(moved).max[0], 10) << "with unused vertices";

    // The third component shifts along the normal, from -1 to 2. The normals have the length 5,
    // which must not scale the shift.
    StaticBox box = mesh.getDisplacedBox({0, 0, -1}, {0, 0, 2}, still, id, 0);
    EXPECT_THAT(std::vector(box.min, box.min + 3), ElementsAre(0, 0, -1));
    EXPECT_THAT(std::vector(box.max, box.max + 3), ElementsAre(1, 1, 2));
    // A sideways shift of 0.5 may go in any direction, so it widens the box on all sides. Along z
    // it adds to the shift of -1, which gives -1.5.
    box = mesh.getDisplacedBox({0.5f, 0, -1}, {}, still, id, 0);
    EXPECT_THAT(std::vector(box.min, box.min + 3), ElementsAre(-0.5f, -0.5f, -1.5f));

    // The box is a line in time, b + t d. Its lower x goes from 0 at time 0.5 to 1 at time 1, so d
    // is 2 and b is 0 - 0.5 * 2 = -1.
    const MovingBox moving = mesh.getMovingBox(&mesh, still, moved, 0.5f, 1);
    EXPECT_EQ(moving.b.min[0], -1);
    EXPECT_EQ(moving.d.min[0], 2);
    EXPECT_EQ(moving.at(1).max[0], 10);
    const MovingBox swelling =
        mesh.getMovingDisplacedBox({0, 0, -1}, {0, 0, 2}, 0, 0, 1, still, moved, id, id, &mesh);
    // Here only the vertices in use count: the largest x is 1 and the move adds 1. The moving box
    // without displacement reached 10.
    EXPECT_EQ(swelling.at(1).max[0], 2);
    EXPECT_EQ(swelling.at(0.5f).max[2], 2);
}

// The first build returns the bytes it took, a second one only adds a user and returns 0. Releases
// mirror this: the bytes come back with the last user, so builds and releases must be paired.
TEST(Mesh, SharesItsTree) {
    TestMesh test({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 5}}, {0, 1, 2});
    DefMeshInfo& mesh = test.update();
    auto trace = [](auto intersect, uint64_t skip) {
        RayQuery ray;
        const double from[3] = {0.2, 0.3, 1};
        const float along[3] = {0, 0, -1};
        ray.set(from, along, 0, 10, 0);
        ray.skipFaceId = skip;
        // Without an id to skip the ray must hit. With the id of the only face it must miss, since
        // nothing else is in its way.
        EXPECT_EQ(intersect(ray), skip == 0);
        return ray;
    };
    auto still = [&](RayQuery& ray) { return mesh.intersectTree(ray, 70); };
    const int64_t bytes = mesh.buildTree(nullptr);
    EXPECT_GT(bytes, 0);
    EXPECT_EQ(mesh.buildTree(nullptr), 0);
    const RayQuery hit = trace(still, 0);
    EXPECT_NEAR(hit.hitDistance, 1, 1e-12);
    // The weights follow from the ray's place: x = 0.2 for the second corner, y = 0.3 for the
    // third, and the rest, 0.5, for the first.
    EXPECT_THAT(hit.hitBary, ElementsAre(0.5f, 0.2f, testing::FloatEq(0.3f)));
    EXPECT_EQ(hit.hitFaceId, 70u);
    trace(still, 70);
    EXPECT_EQ(mesh.releaseTree(), 0);
    EXPECT_EQ(mesh.releaseTree(), bytes);

    // The raised mesh is the same triangle at height 0.5. The other has a different number of
    // vertices, so nothing can be blended with it.
    TestMesh raised({{0, 0, 0.5f}, {1, 0, 0.5f}, {0, 1, 0.5f}, {}}, {0, 1, 2}), other({{0, 0, 0}}, {0, 0, 0});
    // The number 9 given to intersect stands in the upper 32 bits, and face 0 counts as 1 in the
    // lower ones.
    constexpr uint64_t firstId = (uint64_t(9) << 32) + 1;
    for (const bool moves : {true, false}) {
        DefMovingMeshInfo way(&mesh, &(moves ? raised : other).update());
        EXPECT_GT(way.buildTree(nullptr), 0);
        auto halfway = [&](RayQuery& ray) { return way.intersect(ray, 9, 0.5f); };
        const RayQuery met = trace(halfway, 0);
        // Half way the triangle is at height 0.25, which leaves 0.75 of the ray. With the mesh
        // that does not match, the first one stands still and is met after 1.
        EXPECT_NEAR(met.hitDistance, moves ? 0.75 : 1, 1e-6);
        EXPECT_EQ(met.hitFaceId, firstId);
        trace(halfway, firstId);
        EXPECT_GT(way.releaseTree(), 0);
    }
}

TEST(Mesh, BlendsMappingMatricesWhereItIsToldTo) {
    // Two triangles of the sizes 1 and 3, whose mapping is twice and four times as large as they are.
    TestMesh test({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {-3, 0, 0}}, {0, 1, 2, 0, 2, 3});
    DefMeshInfo& mesh = test.update();
    const Vector uvw[] = {{0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {-12, 0, 0}};
    const int faces[] = {0, 1, 2, 0, 2, 3};
    ::MapChannel channel;
    channel.vertices = uvw;
    channel.vertexCount = 4;
    channel.faces = faces;
    channel.faceCount = 2;
    KeloContext ctx;
    // All the weight is on vertex 0, which both triangles share, so blending there takes in both.
    ctx.bary[0] = 1;
    auto scaleOfU = [&](uint32_t flags) {
        ctx.rayFlags = flags;
        return channel.getUVWTransform(ctx, &mesh).m.f[0].x;
    };
    EXPECT_FLOAT_EQ(scaleOfU(0), 2);
    // Weighted by area, the scales 2 and 4 give (1 * 2 + 3 * 4) / 4 = 3.5.
    EXPECT_FLOAT_EQ(scaleOfU(rayFrameInterpolated), (1 * 2 + 3 * 4) / 4.0f);
    // Makes the blend the default for rays without a flag; the flag for one matrix per face still
    // wins over it.
    channel.smoothDerivatives = 1;
    EXPECT_FLOAT_EQ(scaleOfU(0), 3.5f);
    EXPECT_FLOAT_EQ(scaleOfU(rayFramePerFace), 2);
    ctx.faceIndex = 1;
    ctx.bary[0] = 0.25f;
    ctx.bary[2] = 0.75f;
    EXPECT_EQ(channel.getLastVertexWeight(ctx), 0.75);
    ctx.faceIndex = -1;
    // Without a face there is nothing to derive a matrix from, and the identity comes back.
    EXPECT_EQ(channel.getUVWTransform(ctx, &mesh), Transform::identity());
}

TEST(Mesh, ShadesAPointThatNoRayHasFound) {
    TestMesh test({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {0, 1, 2});
    MapChannelParam channels("channels");
    KUtils::MapChannel channel;
    channel.idx = 1;
    for (const Vector& v : {Vector(0, 0, 0), Vector(1, 0, 0), Vector(0, 1, 0)}) channel.verts.append(v);
    for (int i = 0; i < 3; i++) channel.faces.append(i);
    channels.addChannel(channel);
    test.params.mapChannels = &channels;
    DefMeshInfo& mesh = test.update();

    struct Look : Shadeable {
        // Copies everything during the call, because the context loses its shade data when
        // shadePoint returns.
        void shade(KeloContext& ctx) override {
            point = Vector(ctx.hitPoint);
            normal = ctx.normal;
            dir = ctx.rayDir;
            flags = ctx.rayFlags;
            uvw = queryInterface<MappedSurface>(ctx.shadeData)->getUVWTransform(ctx, 1);
        }
        Vector point, normal, dir;
        uint32_t flags;
        Transform uvw;
    } look;
    KeloContext ctx;
    const float weights[3] = {0.5f, 0.25f, 0.25f};
    const TraceTransform twice({{2, 0, 0}, {0, 2, 0}, {0, 0, 2}}, {5, 0, 0});
    mesh.shadePoint(ctx, 0, weights, 0, 0x20001, 0, twice, normalTransformMatrix(twice.m), &look, nullptr,
                    nullptr, nullptr, nullptr);
    // The weights give (0.25, 0.25, 0) in the object; doubled and shifted by 5 along x, this is
    // (5.5, 0.5, 0).
    expectNear(look.point, {5.5f, 0.5f, 0});
    expectNear(look.normal, {0, 0, 1});
    // No frame origin is asked for, so the ray runs against the normal.
    expectNear(look.dir, {0, 0, -1});
    EXPECT_EQ(look.flags, 0x20001u);
    expectNear(look.uvw.offs, {0.25f, 0.25f, 0});
    // The transform takes vectors of the world: (2,0,0) is (1,0,0) in the object, whose mapping
    // equals its positions.
    expectNear(look.uvw.m * Vector(2, 0, 0), {1, 0, 0}); // from the world
    const Vector given(0, 1, 0);
    // The matrix for normals would double the given normal if it were applied, so this shows that
    // it is not.
    mesh.shadePoint(ctx, 0, weights, 0, 0, 0, twice, twice.m, &look, nullptr, nullptr, &given, nullptr);
    expectNear(look.normal, given);
}

// Lists of any length with any numbers: whatever is asked then stays inside them.
TEST(Mesh, StandsAnyNumbers) {
    // A fixed seed repeats the same meshes on each run, so a failure can be found again.
    std::mt19937 random(7);
    auto below = [&](int n) { return int(random() % unsigned(n)); };
    auto someInts = [&](int count, int range) {
        // Gives 0 to count - 1 numbers, so lists may be empty or stop in the middle of a face. One
        // number in about 40 is any int at all, negative ones included; the others are small
        // enough that many fit.
        std::vector<int> list(size_t(below(count)));
        for (int& i : list) i = below(40) ? below(range) : int(random());
        return listOf<DefIntListParam>(list);
    };
    auto someVectors = [&] {
        std::vector<Vector> list(size_t(below(8)));
        // About one vector in nine has a z that is no number.
        for (Vector& v : list) v = Vector(float(below(3)), float(below(3)), below(9) ? float(below(3)) : NAN);
        return listOf<DefVectorListParam>(list);
    };
    int hits = 0;
    for (int round = 0; round < 2000; round++) {
        const auto vertices = someVectors(), normals = someVectors(), velocities = someVectors();
        const auto faces = someInts(30, 8), faceNormals = someInts(30, 8), edges = someInts(3, 1 << 30),
                   ids = someInts(10, 9), first = someInts(4, 8);
        MapChannelParam channels("channels");
        KUtils::MapChannel channel;
        const auto uvw = someVectors();
        const auto uvwFaces = someInts(30, 8);
        for (int i = 0; i < uvw->getCount(0); i++) channel.verts.append(*uvw->elementAt(i));
        for (int i = 0; i < uvwFaces->getCount(0); i++) channel.faces.append(*uvwFaces->elementAt(i));
        channels.addChannel(channel);
        // Gives -1, 0 or 1: no welding, welding of equal points, and welding over a distance that
        // joins neighbours.
        DefFloatParam weld("weld", float(below(3)) - 1);

        MeshInfoParams params;
        params.vertices = vertices.get();
        params.faces = faces.get();
        params.mapChannels = &channels;
        // Left out in about a third of the rounds, so lists also occur without the ones that
        // usually go with them.
        if (below(3)) params.normals = normals.get();
        if (below(3)) params.faceNormals = faceNormals.get();
        if (below(3)) params.edgeVisibility = edges.get();
        params.velocities = velocities.get();
        params.faceMaterialIDs = ids.get();
        params.firstPolygonVertices = first.get();
        params.weldThreshold = &weld;
        DefMeshInfo mesh(params, below(2));
        mesh.update(nullptr);

        KeloContext ctx;
        const float weights[3] = {0.3f, 0.3f, 0.4f};
        std::copy_n(weights, 3, ctx.bary);
        const Matrix id = Matrix::identity();
        // Starts one before the first face and ends one past the last, so each call also meets a
        // face that does not exist.
        for (int face = -1; face <= mesh.getNumFaces(); face++) {
            ctx.faceIndex = face;
            for (const uint32_t flags : {0u, uint32_t(rayFrameInterpolated), uint32_t(rayFramePerFace)}) {
                ctx.rayFlags = flags;
                mesh.getUVWTransform(ctx, -1, id);
            }
            mesh.getLastMapVertexWeight(ctx, 0);
            mesh.getHitMaterialID(ctx);
            mesh.getEdgeFlags(face);
            mesh.getInterpolatedPoint(face, weights);
            mesh.getInterpolatedNormal(face, weights);
            mesh.getNormalDerivative(face, {1, 0, 0}, id);
            mesh.getRoundedEdgeNormal(face, weights, 1, 1);
            for (int k = 0; k < 3; k++) mesh.getCornerNormal(face, k, 1);
        }
        for (int i = 0; i < mesh.getNumPolygons(); i++) mesh.getPolygonCenter(i);
        mesh.getDisplacedBox({}, {1, 1, 1}, TraceTransform::identity(), id, below(2));
        mesh.getTransformedBox(TraceTransform::identity());
        IntersectionData hit;
        const float place[3] = {0.5f, 0.5f, 0};
        hits += mesh.invertMapping(place, 0, hit, TraceTransform::identity(), id, 1);
        mesh.buildTree(nullptr);
        RayQuery ray;
        const double from[3] = {0.7, 0.6, 9};
        const float along[3] = {0, 0, -1};
        ray.set(from, along, 0, 20, 0);
        hits += mesh.intersectTree(ray, 1);
    }
    // Each round can add two hits, one from the mapping and one from the ray. Without this check
    // the test would also pass if all the random meshes came out empty.
    EXPECT_GT(hits, 100);
}

} // namespace
