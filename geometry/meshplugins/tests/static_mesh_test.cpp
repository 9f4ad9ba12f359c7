/*
 * Checks a GeomStaticMesh from the scene file to the hit: texture coordinates, material ids,
 * motion, culling, sampling and messages about bad input. Most tests place a simple mesh with a
 * node, begin a frame and compare a few rays with values worked out by hand. Others ask the mesh
 * directly for its data at a given time or pass it a packet of rays. Normals are compared
 * unnormalized in several places, where their length is twice the area of the triangle.
 */
#include "geometry/meshplugins/tests/mesh_scene.h"

#include <kelo/environment.h>
#include <kelo/geometry.h>

using namespace KUtils;
using testing::ElementsAre;

namespace {

// The offset centres the square on the origin, one unit below it, and the material turns what the
// hit knows into a colour: u as red, v as green and the material id as blue.
TEST(StaticMesh, RendersFromASceneFile) {
    MeshScene scene(square + "," + node("square", R"("transform": {"matrix": [1,0,0, 0,1,0, 0,0,1],
                                                                  "offset": [-1, -1, -1]})"));
    scene.width = scene.height = 4;
    scene.material->look = [](KeloContext& ctx) {
        auto* uvw = queryInterface<MappedSurface>(ctx.shadeData);
        auto* names = queryInterface<MappedSurface2>(ctx.shadeData);
        auto* surface = queryInterface<SurfaceInfoInterface>(ctx.shadeData);
        const Vector uv = uvw->getUVW(ctx, names->getMapChannelByName("uv"));
        return Color(uv.x, uv.y, float(surface->getMaterialID(ctx)));
    };
    const std::vector<Color> image = scene.renderColors();
    ASSERT_EQ(image.size(), 16u);
    // The view is 0.83 wide there: from 0.29 to 0.71 on the texture, a quarter of that a pixel.
    for (int y = 0; y < 4; y++)
        for (int x = 0; x < 4; x++) {
            const Color& pixel = image[size_t(4 * y + x)];
            // For x = 0 this gives 0.5 - 1.5 * 0.1036 = 0.345. Half a pixel is 0.052 on the
            // texture, so the tolerance admits a sample anywhere inside its pixel. Green falls as
            // y grows, because the first row is the top one.
            EXPECT_NEAR(pixel.r, 0.5 + (x - 1.5) * 0.1036, 0.06) << x << ", " << y;
            EXPECT_NEAR(pixel.g, 0.5 - (y - 1.5) * 0.1036, 0.06) << x << ", " << y;
            if (x != 3 - y) { // the diagonal has some of both
                // The square is split from its lower left to its upper right corner. The pixel (3,
                // 1) lies right of that line, as 3 > 2, in the first face with id 4.
                EXPECT_NEAR(pixel.b, x > 3 - y ? 4 : 7, 1e-4f) << x << ", " << y;
            }
        }
    EXPECT_EQ(scene.progress.text.find("mesh \""), std::string::npos) << scene.progress.text;
}

// The node scales by 3 and moves by 10, so the square covers x from 10 to 16 and y from 0 to 6.
TEST(StaticMesh, FindsThePlaceOfATexturePoint) {
    MeshScene scene(square + "," + node("square", R"("transform": {"matrix": [3,0,0, 0,3,0, 0,0,3],
                                                                  "offset": [10, 0, 0]})"));
    scene.begin();
    uint64_t firstFace = 0;
    ASSERT_TRUE(scene.trace({15, 1, 5}, {0, 0, -1}, [&](KeloContext& ctx) {
        firstFace = ctx.hitID;
        EXPECT_EQ(ctx.faceIndex, 0);
        // Back in the mesh's own space, (15, 1) becomes ((15 - 10) / 3, 1 / 3).
        expectNear(queryInterface<ObjectShadeInstance>(ctx.shadeInstance)->getObjectPoint(ctx),
                   {5 / 3.f, 1 / 3.f, 0});
    }));

    auto* mapping = scene.find<InvertMappingInterface>("node");
    ASSERT_TRUE(mapping);
    IntersectionData hit;
    const float uvw[3] = {0.25f, 0.5f, 0};
    ASSERT_TRUE(mapping->invertMapping(uvw, 1, hit, 0));
    // The texture point (0.25, 0.5) is (0.5, 1) on the mesh and (11.5, 3) in the world. It lies
    // above the diagonal, in face 1 with corners 0, 2 and 3: a quarter of (2, 2) and a quarter of
    // (0, 2) make (0.5, 1), which leaves 0.5 for the first corner. The normal's length is 6 * 6 =
    // 36.
    expectNear(Vector(TracePoint(hit.point)), {11.5f, 3, 0});
    EXPECT_EQ(hit.faceIndex, 1);
    expectNear(Vector(hit.bary), {0.5f, 0.25f, 0.25f});
    expectNear(Vector(hit.geomNormal), {0, 0, 36});
    // The ids of the faces of one node follow each other in the order of the faces.
    EXPECT_EQ(hit.hitFaceId, firstFace + 1);

    // This point is 0.05 outside the texture. A tolerance of 0.1 moves it to the edge at u = 1,
    // which is x = 16 in the world, while 0.04 is too little.
    const float beside[3] = {1.05f, 0.5f, 0};
    ASSERT_TRUE(mapping->invertMapping(beside, 1, hit, 0.1f));
    EXPECT_EQ(hit.faceIndex, 0);
    expectNear(Vector(TracePoint(hit.point)), {16, 3, 0}, 1e-3f);
    EXPECT_FALSE(mapping->invertMapping(beside, 1, hit, 0.04f));
    // The hit still held the result of the successful call, so a failed one has to clear it.
    EXPECT_TRUE(!hit.shadeable && !hit.shadeData && !hit.shadeInstance && !hit.hitFaceId);
    EXPECT_FALSE(mapping->invertMapping(uvw, 2, hit, 0)) << "no such channel";
}

// The face list has seven entries: one good triangle, one that names vertex 9 of 3, and a single
// index left over. The lists of normals, texture faces and material ids reach the first face only.
TEST(StaticMesh, ReportsWhatIsWrongAndShowsTheRest) {
    MeshScene scene(R"({"type": "GeomStaticMesh", "name": "bad", "params": {
        "vertices": [0,0,0, 1,0,0, 0,1,0], "faces": [0,1,2, 0,1,9, 2], "normals": [0,0,1], "faceNormals": [0,0,0],
        "map_channels": [{"channel": 1, "vertices": [0,0,0, 1,0,0, 0,1,0], "faces": [0,1,3]}],
        "edge_visibility": [], "face_mtlIDs": [4]}},)" +
                    node("bad", R"("visible": true)"));
    scene.begin();
    // Collects just the lines that name the mesh. Their number and order must match the expected
    // ones exactly.
    std::vector<std::string> messages;
    std::istringstream lines(scene.progress.text);
    for (std::string line; std::getline(lines, line);)
        if (const size_t at = line.find("mesh \"bad\""); at != line.npos) messages.push_back(line);
    const char* expected[] = {"The faces of mesh \"bad\" are not all triangles",
                              "Face vertex index out of range for mesh \"bad\".",
                              "Face normals count (1) doesn't match face count (2) for mesh \"bad\"",
                              "Texture face count (1) doesn't match face count (2) for mesh \"bad\"",
                              "Face texture vertex index out of range for mesh \"bad\".",
                              "Face mtlIDs count (1) doesn't match face count (2) for mesh \"bad\""};
    // Has to stop the test on a mismatch, since the loop below reads both lists with one index.
    ASSERT_EQ(messages.size(), std::size(expected)) << scene.progress.text;
    for (size_t i = 0; i < messages.size(); i++) EXPECT_NE(messages[i].find(expected[i]), std::string::npos);

    EXPECT_TRUE(scene.trace({0.2f, 0.2f, 1}, {0, 0, -1}, [](KeloContext& ctx) {
        EXPECT_EQ(ctx.faceIndex, 0);
        EXPECT_EQ(queryInterface<SurfaceInfoInterface>(ctx.shadeData)->getMaterialID(ctx), 4);
        EXPECT_EQ(queryInterface<SurfaceInfoInterface>(ctx.shadeData)->getEdgeMask(ctx), 7);
        // Everything may be asked of a face that the lists do not reach.
        ctx.faceIndex = 1;
        auto* surface = queryInterface<SurfaceInfoInterface>(ctx.shadeData);
        EXPECT_EQ(surface->getMaterialID(ctx), 0);
        EXPECT_EQ(queryInterface<MappedSurface>(ctx.shadeData)->getUVWTransform(ctx, 1).offs, Vector());
        // For this call and the next no result is compared; it is enough that they return for a
        // face without data.
        queryInterface<ChamferedEdgesInterface>(ctx.shadeData)->getChamferedNormal(ctx, 1);
        Vector dx, dy;
        queryInterface<NormalDerivativesInterface>(ctx.shadeData)->getNormalDerivatives(ctx, dx, dy);
        auto* info = queryInterface<MeshGeometryInfoInterface>(ctx.shadeInstance);
        // The face with the bad vertex still counts, so that the numbers of the faces stay those
        // of the file.
        EXPECT_EQ(info->getPolygonCount(0), 2);
    }));
}

// Seen from far above, the triangle of the mesh lies between x and x + 1.
std::string movingNode(const char* samples, const char* keys) {
    // Both arguments go into the JSON as they are: a number, and a list of transform keys.
    return R"({"type": "GeomStaticMesh", "name": "triangle", "params": {
        "vertices": [0,0,0, 1,0,0, 0,1,0], "faces": [0,1,2]}},)" +
           node("triangle",
                std::string(R"("nsamples": )") + samples + R"(, "transform": {"keys": )" + keys + "}");
}

// The node slides 10 along x while the shutter is open, so at time 0.25 the triangle starts at x =
// 2.5. A ray 0.1 left of that must miss, and one 0.2 to the right must hit. As the motion is even,
// two samples and three must give the same.
TEST(StaticMesh, MovesWithItsNode) {
    const char* identity = R"("matrix": [1,0,0, 0,1,0, 0,0,1])";
    const std::string keys = std::string("[[-0.5, {") + identity + R"(, "offset": [0,0,0]}], [0.5, {)" +
                             identity + R"(, "offset": [10,0,0]}]])";
    for (const char* samples : {"2", "3"}) {
        MeshScene scene(movingNode(samples, keys.c_str()));
        scene.setup = [](KeloSequenceData& s) { s.motionBlur.on = 1; };
        scene.begin();
        for (const float time : {0.0f, 0.25f, 0.5f, 0.75f, 0.99f}) {
            const float x = 10 * time;
            EXPECT_FALSE(scene.trace({x - 0.1f, 0.2f, 9}, {0, 0, -1}, {}, time)) << samples << " at " << time;
            EXPECT_TRUE(scene.trace(
                {x + 0.2f, 0.2f, 9}, {0, 0, -1},
                [&](KeloContext& ctx) {
                    auto* place = queryInterface<ObjectShadeInstance>(ctx.shadeInstance);
                    // 10 within a shutter of one frame, which is also one second at 1 frame per
                    // second.
                    expectNear(place->getVelocity(ctx), {10, 0, 0}, 1e-4f);
                    // The point on the mesh stays the same at all times, because the motion of the
                    // node is taken out at the time of the ray.
                    expectNear(place->getObjectPoint(ctx), {0.2f, 0.2f, 0}, 1e-4f);
                    expectNear(place->worldToObjectPoint(ctx, ctx.hitPoint), {0.2f, 0.2f, 0}, 1e-4f);
                    expectNear(ctx.surfaceNormal, {0, 0, 1});
                },
                time))
                << samples << " at " << time;
        }
    }
}

// The node stands still with its single sample, so any motion comes from the velocities of the
// vertices. At 4 per second the sheet rises by 2 in half a second towards the ray, whose distance
// shrinks by as much. Without motion blur both distances are equal.
TEST(StaticMesh, MovesByItsVelocities) {
    for (const bool blur : {true, false}) {
        MeshScene scene(R"({"type": "GeomStaticMesh", "name": "sheet", "params": {
            "vertices": [0,0,0, 1,0,0, 0,1,0], "faces": [0,1,2], "velocities": [0,0,4, 0,0,4, 0,0,4]}},)" +
                        node("sheet", R"("nsamples": 1)"));
        scene.setup = [=](KeloSequenceData& s) { s.motionBlur.on = blur; };
        scene.begin();
        double distance[2] = {};
        for (int i = 0; i < 2; i++)
            EXPECT_TRUE(scene.trace(
                {0.2f, 0.2f, 9}, {0, 0, -1}, [&](KeloContext& ctx) { distance[i] = ctx.hitDistance; },
                0.5 * i));
        EXPECT_NEAR(distance[0] - distance[1], blur ? 2 : 0, 1e-5);
        scene.end();
        scene.begin(); // a second frame finds everything anew
        EXPECT_TRUE(scene.trace({0.2f, 0.2f, 9}, {0, 0, -1}));
    }
}

// A mesh is kept for its time and handed out again for nearly the same one: 0.0000005 apart is
// still the same mesh, 0.000002 is not. The vertex is at (t, 0, 0) by its keys, and its velocity
// points along z.
TEST(StaticMesh, SharesOneMeshForATime) {
    MeshScene scene(R"({"type": "GeomStaticMesh", "name": "sheet", "params": {
        "vertices": {"keys": [[0, [0,0,0]], [2, [2,0,0]]]}, "faces": [0,0,0], "velocities": [0,0,1]}})");
    scene.begin(); // tells the mesh that it has velocities
    auto* source = scene.find<MeshInfoInterface>("sheet");
    auto getFirst = [&](double time) {
        MeshInfo* mesh = source->getMeshInfo(time);
        // Fills the mesh for its time, so it comes before the vertices are read.
        mesh->update(nullptr);
        return std::pair(mesh, mesh->getVertices()[0]);
    };
    const auto [one, atOne] = getFirst(1);
    EXPECT_EQ(getFirst(1.0000005).first, one);
    EXPECT_NE(getFirst(1.000002).first, one);
    // The order counts: 0.5 has to be asked for before 2, because the later mesh starts from the
    // earliest one. That gives (0.5, 0, 0) plus 1.5 seconds of (0, 0, 1), and not the (2, 0, 0) of
    // the keys.
    const auto [half, atHalf] = getFirst(0.5);
    const auto [two, atTwo] = getFirst(2);
    EXPECT_EQ(atOne, Vector(1, 0, 0));
    EXPECT_EQ(atHalf, Vector(0.5f, 0, 0));
    EXPECT_EQ(atTwo, Vector(0.5f, 0, 1.5f)) << "from the earliest mesh on";

    auto* ways = scene.find<GeomMeshInterface>("sheet");
    MovingMeshInfo* way = ways->getMovingMeshInfo(0.5, 2);
    // The way between two times takes the meshes that exist for them already and makes no copies.
    EXPECT_EQ(way->getStartMesh(), half);
    EXPECT_EQ(way->getEndMesh(), two);
    // Gives back what getFirst took. The mesh must live on, as the way has a hold of its own until
    // it is released.
    source->releaseMeshInfo(two);
    EXPECT_EQ(way->getEndMesh()->getTime(), 2) << "the way holds its meshes";
    ways->releaseMovingMeshInfo(way);
}

// Traces two single rays, copies each hit into a packet and lets the primitive describe it from
// there.
TEST(StaticMesh, DescribesPacketsAsItDoesSingleRays) {
    MeshScene scene(square + "," + node("square", R"("visible": true)"));
    scene.begin();
    auto packet = std::make_unique<RayPacket>();
    packet->count = 2;
    for (int r = 0; r < 2; r++) {
        // At y = 1 the first ray falls right of the diagonal, into face 0, and the second left of
        // it, into face 1. So the index of the ray is also that of its face.
        packet->origin[0][r] = r ? 0.5f : 1.5f;
        packet->origin[1][r] = 1;
        packet->origin[2][r] = 3;
        packet->direction[2][r] = -1;
        packet->maxDistance[r] = 9;
        ASSERT_TRUE(scene.trace({packet->origin[0][r], 1, 3}, {0, 0, -1}, [&](KeloContext& ctx) {
            RayHit hit;
            hit.hitPrimitive = ctx.hitPrimitive;
            hit.hitFaceId = ctx.hitID;
            hit.hitDistance = ctx.hitDistance;
            std::copy_n(ctx.bary, 3, hit.hitBary);
            packet->hits.setHit(r, hit);
        }));
        const uint8_t ray = uint8_t(r);
        // The list names one ray of the packet, so each call fills the slot of that ray.
        packet->hits.hitPrimitive[r]->setIntersectionDataPacket(*packet, packet->hits, &ray, 1);
        EXPECT_EQ(packet->hits.faceIndex[r], r);
        EXPECT_EQ(packet->hits.point[0][r], packet->origin[0][r]);
        EXPECT_EQ(packet->hits.smoothNormal[2][r], 4);
        // The first edge goes to (2, 0, 0) in face 0 and to (2, 2, 0) in face 1, so x is 2 in
        // both.
        EXPECT_EQ(packet->hits.e1[0][r], 2);
        EXPECT_TRUE(packet->hits.shadeData[r] && packet->hits.shadeInstance[r] && packet->hits.shadeable[r]);
    }
}

// The second matrix mirrors the square, which reverses the winding of its triangles. The side
// towards +z must stay the visible one all the same, with a shared tree as well as with triangles
// of the node's own.
TEST(StaticMesh, HidesItsBackWhereItIsTold) {
    for (const char* matrix : {"1,0,0, 0,1,0, 0,0,1", "-1,0,0, 0,1,0, 0,0,1"})
        for (const char* onDemand : {"true", "false"}) {
            SCOPED_TRACE(std::string(matrix) + ", on demand: " + onDemand);
            std::string mesh = square;
            // Finds the first "vertices", which is the mesh's own and not that of the map channel,
            // and puts the flag in front of it.
            mesh.insert(mesh.find("\"vertices\""), std::string("\"dynamic_geometry\": ") + onDemand + ", ");
            MeshScene scene(mesh + "," +
                            node("square", std::string(R"("transform": {"matrix": [)") + matrix +
                                               R"(], "offset": [0, 0, 0]})"));
            scene.setup = [](KeloSequenceData& s) { s.options.geom_backfaceCull = 1; };
            scene.begin();
            // The mirrored square covers x from -2 to 0, so its rays have to go to the other side.
            const float x = matrix[0] == '-' ? -1.0f : 1.0f;
            EXPECT_TRUE(scene.trace({x, 0.5f, 1}, {0, 0, -1}));
            EXPECT_FALSE(scene.trace({x, 0.5f, -1}, {0, 0, 1}));
        }
}

// Scaled by 3, the squares measure 6 x 6 and 0.6 x 0.6, which makes triangles of 18 and 0.18. Ten
// samples for each unit of area are 180 and 1.8, of which 1 is kept, and 2 * 180 + 2 * 1 = 362 in
// all.
TEST(StaticMesh, SpreadsSamplesByArea) {
    // A square of 36 and one of 0.36.
    MeshScene scene(
        R"({"type": "GeomStaticMesh", "name": "squares", "params": {
        "vertices": [0,0,0, 2,0,0, 2,2,0, 0,2,0, 3,0,0, 3.2,0,0, 3.2,0.2,0, 3,0.2,0],
        "faces": [0,1,2, 0,2,3, 4,5,6, 4,6,7]}},)" +
        node("squares", R"("transform": {"matrix": [3,0,0, 0,3,0, 0,0,3], "offset": [0, 0, 1]})"));
    scene.begin();
    ASSERT_TRUE(scene.trace({1, 0.5f, 9}, {0, 0, -1}, [](KeloContext& ctx) {
        auto* sampler = queryInterface<GeometrySamplerInterface>(ctx.shadeInstance);
        ASSERT_TRUE(sampler && sampler->canSample());
        const int64_t total = sampler->initGeometrySampler(10);
        ASSERT_EQ(sampler->getSamplerItemCount(), 4);
        // Without a callback the call just tells how many samples the triangle gets, even before
        // they are made.
        EXPECT_EQ(sampler->enumerateSamples(0, 0, nullptr), 180);
        EXPECT_EQ(sampler->enumerateSamples(2, 0, nullptr), 1);
        EXPECT_EQ(total, 362);

        struct Collect : GeometrySampleCallback {
            int process(GeometrySampleInterface* sample) override {
                const Vector p = sample->getSamplePoint();
                // The first triangle has the corners (0, 0), (6, 0) and (6, 6), so y can't exceed
                // x, and the node's offset puts it at z = 1.
                EXPECT_TRUE(p.x >= 0 && p.x <= 6 && p.y <= p.x + 1e-5f && p.z == 1);
                EXPECT_EQ(sample->getSampleNormal(), Vector(0, 0, 36));
                sum += p;
                // A result of 0 ends the enumeration. The count is at least 1 here, so a stopAt of
                // 0 lets it run to the end.
                return ++count != stopAt;
            }
            Vector sum;
            int count = 0, stopAt = 0;
        } all, some;
        EXPECT_EQ(sampler->enumerateSamples(0, 0, &all), 0) << "not made yet";
        for (int round = 0; round < 2; round++) { // made again after it was freed
            sampler->generateSamples(0, 0);
            EXPECT_EQ(sampler->enumerateSamples(0, 0, &all), 180);
            sampler->freeItem(0);
        }
        // The sum holds the 180 samples of both rounds. Their mean must come near the centre of
        // the triangle, ((0 + 6 + 6) / 3, (0 + 0 + 6) / 3).
        expectNear(all.sum / 360.0f, {4, 2, 1}, 0.1f);
        some.stopAt = 3;
        sampler->generateSamples(0, 0);
        // From sample 170 on there are 10 left, but the callback stops at the third, and the
        // result counts those it was shown.
        EXPECT_EQ(sampler->enumerateSamples(0, 170, &some), 3);
        sampler->resetSampler();
        EXPECT_EQ(sampler->getSamplerItemCount(), 0);
    }));
}

} // namespace
