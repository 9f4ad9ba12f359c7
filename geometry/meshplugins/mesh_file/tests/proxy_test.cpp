/*
 * Checks mesh file proxies from the written file to the rendered pixel. Tests write voxels into
 * the fixture's folder, describe a scene around a proxy, begin a frame and then trace single rays
 * or render an image. Where a plain mesh can show the same sheet, it gives the expected result;
 * elsewhere small triangles are placed so that their height or position tells which frame or voxel
 * was hit. Several tests run twice, with and without a GPU engine registered, because the proxy
 * then hands out another kind of shade instance. Messages collected in the scene's progress show
 * what was opened, read or refused.
 */
#include "geometry/meshplugins/mesh_file/tests/proxy_scene.h"

#include "scenedata/export/kelo_mesh_file.h"
#include "scenedata/values/tests/bytes.h"
#include "sdk/text/wide_text.h"

#include <kelo/core.h>
#include <kelo/engine.h>

using namespace KUtils;
using testing::HasSubstr;

namespace {

const std::string plain = R"("dynamic_geometry": false)";

// Makes the renderer say that a GPU engine is at work.
struct GPUEngine : RTRendererInterface {
    PluginBase* getPlugin() override { return nullptr; }
    int getEngineKind() override { return 2; }
    void lockScene(int) override {}
    void unlockScene(int) override {}
};

// Returns what a grid of rays sees of the instances. The engine is declared before the scene, so
// it is still there when the scene is destroyed.
std::vector<Seen> lookAt(const std::string& instances, bool motionBlur, bool onGPU) {
    GPUEngine engine;
    MeshScene scene(instances);
    // Has to come before begin, where the proxy is set up for the frame.
    if (onGPU) scene.renderer.addInterface(&engine, false);
    scene.setup = [=](KeloSequenceData& s) { s.motionBlur.on = motionBlur; };
    scene.begin();
    // One probe ray makes sure that the wanted path is taken: the shade instance offers
    // MeshGeometryInfoInterface just when a GPU engine is registered. Without this check both runs
    // could silently test the same code.
    EXPECT_TRUE(scene.trace({0.1f, 0.1f, 10}, {0, 0, -1}, [=](KeloContext& ctx) {
        EXPECT_EQ(bool(queryInterface<MeshGeometryInfoInterface>(ctx.shadeInstance)), onGPU)
            << "a plain mesh";
    }));
    const std::vector<Seen> seen = look(scene);
    scene.end();
    scene.renderer.removeInterface(&engine);
    return seen;
}

// Compares the proxy with the same sheet as a plain mesh, under each placement. The five strips
// put voxel borders across the sheet, so a mistake in face numbers or in the choice of voxel shows
// up as a difference. The plain mesh is looked at once per placement and serves both runs.
TEST_F(Proxies, ShowWhatTheMeshItselfShows) {
    const Sheet sheet(12);
    writeMeshFile(path, {inStrips(sheet, 5)});
    for (const Placement& placement : placements) {
        const auto direct =
            look(sheet.asPlugin(plain) + "," + node("sheet", placement.params), placement.moves);
        for (const bool onGPU : {false, true}) {
            SCOPED_TRACE(std::string(placement.name) + (onGPU ? ", for a GPU" : ""));
            expectSameSurface(lookAt(placedProxyOf(path, "", placement.params), placement.moves, onGPU),
                              direct);
        }
    }
}

TEST_F(Proxies, MoveAsTheMeshItselfDoes) {
    const Sheet sheet(12);
    // Both frames hold the sheet at the same positions, only cut differently. Motion can therefore
    // come from the stored velocities alone, and nothing may rely on voxels or faces matching from
    // frame to frame.
    writeMeshFile(path, {inStrips(sheet, 5, true), inStrips(sheet, 2, true)});
    // One sample for the node keeps its own motion out of the comparison.
    const std::string alone = R"("nsamples": 1)";
    const auto direct = look(sheet.asPlugin(plain, true) + "," + node("sheet", alone), true);
    for (const bool onGPU : {false, true})
        expectSameSurface(lookAt(placedProxyOf(path, "", alone), true, onGPU), direct);
}

// Takes the way of a real export: the sheet goes through KeloMeshData and KeloMeshFile instead of
// the test's own writer, and the proxy's image must agree with that of the plain mesh.
TEST_F(Proxies, RenderWhatWasExported) {
    const Sheet sheet(8);
    auto data = std::make_shared<OrlKeloCore::KeloMeshData>();
    data->setup(true, false, true, true);
    auto uv = std::make_shared<OrlKeloCore::GeomMapChannel>(1);
    for (size_t i = 0; i < sheet.vertices.size(); i++) {
        data->addVertex(sheet.vertices[i]);
        data->addNormal(sheet.normals[i]);
        uv->tverts->table().append(sheet.uvws[i]);
    }
    for (size_t i = 0; i < sheet.faces.size(); i += 3)
        data->addFace(sheet.faces[i], sheet.faces[i + 1], sheet.faces[i + 2]);
    for (int id : sheet.materialIDs) data->addFaceMtlID(id);
    // The sheet has one uvw per vertex, so the map's faces can use the same indices as the mesh.
    uv->faces->table() = data->faces->table();
    data->map_channels->add(uv);
    OrlKeloCore::KeloMeshFile file;
    file.addMesh(data);
    // Without a file the images would say nothing, so the test stops here.
    ASSERT_TRUE(file.save({narrowToWide(path)}));

    const std::string ahead = R"("transform": {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [0, 0, -3]})";
    const auto render = [](const std::string& instances) {
        MeshScene scene(instances);
        scene.width = scene.height = 16;
        scene.material->look = [](KeloContext& ctx) {
            const Vector uvw = queryInterface<MappedSurface>(ctx.shadeData)->getUVW(ctx, 1);
            // One colour carries three answers, v in red, the normal's x in green and the material
            // ID in blue, so a single image compares them all.
            return Color(uvw.y, ctx.normal.x,
                         float(queryInterface<SurfaceInfoInterface>(ctx.shadeData)->getMaterialID(ctx)));
        };
        return scene.renderColors();
    };
    const std::vector<Color> image = render(placedProxyOf(path, "", ahead));
    const std::vector<Color> direct = render(sheet.asPlugin(plain) + "," + node("sheet", ahead));
    ASSERT_EQ(image.size(), 256u);
    // The middle pixel must show the sheet. Otherwise two empty images would agree and the test
    // would pass.
    EXPECT_GT(image[8 * 16 + 8].r, 0.1f);
    for (size_t i = 0; i < image.size(); i++)
        expectNear({image[i].r, image[i].g, image[i].b}, {direct[i].r, direct[i].g, direct[i].b}, 1e-4f);
}

TEST_F(Proxies, AreScaledAndTurnedUpright) {
    writeMeshFile(path, {{TestVoxel().withTriangles({{0, 2, 2}, {3, 2, 2}, {0, 2, 5}}, {{0, 1, 2}})}});
    // Turning upright takes (x, y, z) to (x, -z, y), and the scale then doubles it: the file's
    // point (1, 2, 3) becomes (2, -6, 4). The ray goes down at x = 2, y = -6 and so must hit at z
    // = 4.
    MeshScene scene(placedProxyOf(path, R"(, "scale": 2, "flip_axis": true)"));
    scene.begin();
    EXPECT_TRUE(scene.trace({2, -6, 10}, {0, 0, -1}, [](KeloContext& ctx) {
        EXPECT_EQ(ctx.hitPoint.z, 4);
        // The object point is in the file's own coordinates, before scale and turn.
        expectNear(queryInterface<ObjectShadeInstance>(ctx.shadeInstance)->getObjectPoint(ctx), {1, 2, 3});
    }));
}

// A triangle that rises by one unit per frame is started half a frame in. Depth and velocity must
// follow for single rays, and a packet must find the same as they do.
TEST_F(Proxies, FollowTheirVelocities) {
    const auto rising = [] { return triangleAt(0).withVelocities({{0, 0, 1}, {0, 0, 1}, {0, 0, 1}}); };
    writeMeshFile(path, {{rising()}, {rising()}});
    // The plain cases add half the ray's time to the height of 0.5 at the start: time 0.75 gives
    // 0.5 + 0.375 = 0.875, which is a depth of 9.125. More samples for the node must not change
    // this. The last case holds one moment of the animation, so its velocity is 0.
    const struct {
        const char* params;
        int samples;
        float time, depth, velocity;
    } cases[] = {{"", 1, 0, 9.5f, 1},
                 {"", 1, 0.5f, 9.25f, 1},
                 {"", 1, 0.75f, 9.125f, 1},
                 {"", 3, 0.25f, 9.375f, 1},
                 {"", 3, 0.75f, 9.125f, 1},
                 {R"(, "anim_speed": 4)", 1, 0.5f, 9, 4},
                 {R"(, "anim_speed": -1)", 1, 0.4f, 9.2f, -1},
                 {R"(, "anim_type": 3)", 2, 0.5f, 9.5f, 0}};
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        MeshScene scene(placedProxyOf(path, R"(, "anim_offset": 0.5)" + std::string(one.params),
                                      R"("nsamples": )" + std::to_string(one.samples)));
        scene.setup = [](KeloSequenceData& s) { s.motionBlur.on = 1; };
        scene.shutter[0] = 0;
        scene.begin();
        const auto check = [&](KeloContext& ctx) {
            EXPECT_NEAR(ctx.hitDistance, one.depth, 1e-6);
            // The velocity asked for is the way over the frame's interval, not per frame, so the
            // expected value is scaled by it.
            const double interval = scene.frame->frameEnd - scene.frame->frameStart;
            expectNear(queryInterface<ObjectShadeInstance>(ctx.shadeInstance)->getVelocity(ctx),
                       {0, 0, float(one.velocity * interval)});

            // Sends the same ray again as a packet in which only lane 7 is filled. A mix-up of
            // lane number and position in the ray list, which is 0 here, would read empty lanes.
            const auto packet = std::make_unique<RayPacket>();
            packet->origin[0][7] = packet->origin[1][7] = 0.25f;
            packet->origin[2][7] = 10;
            packet->direction[2][7] = -1;
            packet->time[7] = one.time;
            // The search limit is set twice, in the hits and in end, to a distance beyond the
            // triangle.
            double starts[packetSize] = {}, end = packet->hits.hitDistance[7] = 100;
            const uint8_t ray = 7;
            // The cast holds only because motion blur is on, which gives the proxy a tree with
            // moving boxes.
            auto& tree = static_cast<BunchPrimitive<MovingBox>&>(*ctx.hitPrimitive);
            ASSERT_TRUE(tree.intersectPacket(*packet, packet->hits, starts, &end, &ray, 1));
            tree.setIntersectionDataPacket(*packet, packet->hits, &ray, 1);
            // The triangle is level, so the z of any corner tells its height at the ray's time.
            EXPECT_NEAR(packet->hits.p0[2][7], 10 - one.depth, 1e-6);
            // Equal shade instances mean that the packet chose the same segment of the motion as
            // the single ray.
            EXPECT_EQ(packet->hits.shadeInstance[7], ctx.shadeInstance);
            EXPECT_EQ(tree.getGeomNormalPacket(*packet, packet->hits, 7), Vector(0, 0, 1));
        };
        EXPECT_TRUE(scene.trace({0.25f, 0.25f, 10}, {0, 0, -1}, check, one.time));
    }
}

// The height of the triangle tells the frame, which its velocity leads to the next one, if it has any.
TEST_F(Proxies, MoveInTheScenesTime) {
    // The same heights are also written without velocities. Such a file has to stay at the height
    // of its frame however the shutter is set.
    const std::string stillPath = folder / "still.klmesh";
    TestFrames frames, stillFrames;
    for (int i = 0; i < 4; i++) {
        stillFrames.push_back({triangleAt(0, float(i))});
        frames.push_back({triangleAt(0, float(i)).withVelocities({{0, 0, 1}, {0, 0, 1}, {0, 0, 1}})});
    }
    writeMeshFile(path, frames);
    writeMeshFile(stillPath, stillFrames);
    // The ray's time runs from 0 at open to 1 at close. In the third case 0.25 between -0.5 and
    // 0.5 is -0.25, so frame 2 shows 1.75. At half speed, scene frame 5 is at 2.5 in the file, and
    // half a frame more of the scene adds 0.25. With anim_type 2, scene frame 4 is on the way back
    // from 3, so the height falls from 2 to 1.75.
    const struct {
        const char* params;
        int frame;
        double open, close;
        float time, height, stillHeight;
    } cases[] = {{"", 2, 0, 1, 0.25f, 2.25f, 2},
                 {"", 2, 0.25, 0.75, 0.5f, 2.5f, 2},
                 {"", 2, -0.5, 0.5, 0.25f, 1.75f, 2},
                 {"", 3, 0, 1, 0.5f, 3.5f, 3}, // not on its way back to the first
                 {R"(, "anim_speed": 0.5)", 5, 0, 1, 0.5f, 2.75f, 2},
                 {R"(, "anim_type": 2)", 4, 0, 1, 0.25f, 1.75f, 2},
                 {R"(, "anim_type": 1)", 7, 0, 1, 0.5f, 3, 3}};
    // The smoothed mesh takes its geometry from the proxy through another plug-in, and must move
    // alike. The frame rate must make no difference, since the shutter here is counted in frames.
    for (const bool smooth : {false, true})
        for (const float rate : {1.0f, 24.0f})
            for (const auto& one : cases) {
                SCOPED_TRACE(std::string(smooth ? "smoothed, " : "") + std::to_string(rate) + ", case " +
                             std::to_string(&one - cases));
                for (const auto& [file, height] :
                     {std::pair(path, one.height), std::pair(stillPath, one.stillHeight)}) {
                    MeshScene scene(smooth ? smoothedOf(proxyOf(file, one.params), "proxy")
                                           : placedProxyOf(file, one.params),
                                    {}, {"GeomStaticSmoothedMesh"});
                    scene.setup = [](KeloSequenceData& s) { s.motionBlur.on = 1; };
                    scene.framesPerSecond = rate;
                    scene.shutter[0] = one.open;
                    scene.shutter[1] = one.close;
                    scene.begin(one.frame);
                    EXPECT_NEAR(10 - depthAt(scene, 0.2f, 0.2f, one.time), height, 1e-4) << file;
                }
            }
}

// The height of the triangle tells the frame.
TEST_F(Proxies, PlayTheirFrames) {
    writeMeshFile(path, {{triangleAt(0, 0)}, {triangleAt(0, 1)}, {triangleAt(0, 2)}});
    // Begins at -1, whose name is fr_-001, so that a series with a negative start can be tested as
    // well.
    for (int frame = -1; frame < 6; frame++) {
        char name[32];
        std::snprintf(name, sizeof name, "fr_%04d.klmesh", frame);
        writeMeshFile(folder / name, {{triangleAt(0, float(frame))}});
    }
    // The second name contains %d but is a file that exists, so it has to be opened as it stands
    // and not be taken for a series.
    const std::string series = folder / "fr_%04d.klmesh", plain = folder / "tree 50%dense.klmesh";
    writeMeshFile(plain, {{triangleAt(0, 1)}});
    // At speed -0.5 the three frames of the first file are at 0, -0.5, -1, -1.5, -2, -2.5, which
    // wrap to 0, 2.5, 2, 1.5, 1, 0.5 and show 0, 2, 2, 1, 1, 0. The links count how often a file
    // was opened: one file with all frames is opened once, and a series once for each change of
    // frame, even back to an earlier one.
    const struct {
        std::string file, params;
        std::vector<int> shown;
        int links;
    } cases[] = {
        {path, R"("anim_type": 0)", {0, 1, 2, 0, 1, 2}, 1},
        {path, R"("anim_type": 1)", {0, 1, 2, 2, 2, 2}, 1},
        {path, R"("anim_type": 2)", {0, 1, 2, 1, 0, 1}, 1},
        {path, R"("anim_type": 3, "anim_offset": 1)", {1, 1, 1, 1, 1, 1}, 1},
        {path, R"("anim_speed": -0.5)", {0, 2, 2, 1, 1, 0}, 1},
        {series, R"("anim_type": 0)", {0, 1, 2, 3, 4, 5}, 6},
        {series, R"("anim_type": 2, "anim_speed": 0.5)", {0, 0, 1, 1, 2, 2}, 3},
        {series, R"("anim_override": true, "anim_length": 1)", {0, 0, 0, 0, 0, 0}, 1},
        {series,
         R"("anim_override": true, "anim_type": 1, "anim_start": 2, "anim_length": 3)",
         {2, 2, 2, 3, 4, 4},
         3},
        {series,
         R"("anim_override": true, "anim_start": -1, "anim_length": 2, "anim_offset": 0.5)",
         {0, -1, 0, -1},
         4},
        {plain, R"("anim_type": 0)", {1, 1}, 1},
    };
    for (const auto& one : cases) {
        MeshScene scene(placedProxyOf(one.file, "," + one.params));
        std::vector<int> shown;
        for (int frame = 0; frame < int(one.shown.size()); frame++) {
            scene.begin(frame);
            // Heights are whole numbers, so the cast loses nothing. A frame that shows no surface
            // gives 10, which no case expects.
            shown.push_back(int(10 - depthAt(scene, 0.2f, 0.2f)));
        }
        EXPECT_EQ(shown, one.shown) << one.params;
        EXPECT_EQ(countOf(scene.progress.text, "\" linked successfully."), one.links) << one.params;
    }
}

TEST_F(Proxies, ShowTheObjectsOfTheirLists) {
    const auto object = [](int id, const char* name, uint32_t start, uint32_t end) {
        return Bytes(id, name, Bytes(0u).times(4), start, end);
    };
    // The three objects own the voxels 0 to 1, 2, and 3 to 4; the end is not included. The sixth
    // voxel is a preview that belongs to none and must stay hidden in all cases.
    const Bytes objects(0u, 0u, 0u, 0u, 5u, 3u, object(1, "A", 0, 2), object(5, "B", 2, 3),
                        object(7, "C", 3, 5));
    std::vector<TestVoxel> voxels;
    for (int i = 0; i < 6; i++) voxels.push_back(triangleAt(float(i)));
    voxels.back().withBytes(objectTableChannel, objects.text).asPreview();
    writeMeshFile(path, {voxels});
    // Type 1 shows only what is listed, otherwise listed objects are hidden. Empty lists hide
    // everything only with type 1 and a list of IDs that is given. In the fourth case A and ID 5
    // are hidden, while the lower-case c does not match C and ID 6 does not exist, so voxels 3 and
    // 4 remain.
    const std::pair<const char*, const char*> cases[] = {
        {R"("visibility_lists_type": 1)", "11111."},
        {R"("visibility_list_names": [])", "11111."},
        {R"("visibility_lists_type": 1, "visibility_list_ids": [])", "......"},
        {R"("visibility_list_names": ["A", "c"], "visibility_list_ids": [5, 6])", "...11."},
        {R"("visibility_lists_type": 1, "visibility_list_names": ["C"], "visibility_list_ids": [1])",
         "11.11."},
    };
    for (const auto& [params, expected] : cases) {
        MeshScene scene(placedProxyOf(path, std::string(",") + params));
        // The second frame makes sure that the choice outlives the first.
        for (int frame = 0; frame < 2; frame++) {
            scene.begin(frame);
            std::string shown;
            for (int i = 0; i < 6; i++) shown += depthAt(scene, float(i) + 0.2f, 0.2f) ? '1' : '.';
            EXPECT_EQ(shown, expected) << params << ", frame " << frame;
        }
    }
}

TEST_F(Proxies, AnswerFromTheHitVoxel) {
    const std::vector<IndexTriple> face = {{0, 1, 2}};
    // One voxel carries a value for each question and the other has only a triangle, so the test
    // sees both the stored answers and the defaults. The ray at (0.5, 1) meets the rich triangle
    // with weights 0.5, 0.25 and 0.25.
    TestVoxel rich = TestVoxel().withTriangles({{0, 0, 0}, {2, 0, 0}, {0, 4, 0}}, face);
    rich.with<FaceInfo>(faceInfoChannel, {{5, 14, 9}}).with<int>(objectIDChannel, {40});
    rich.with<int>(orientationChannel, {0, 0, 0, 0, 1}).withBytes(userAttributesChannel, "a=2;b=3");
    // Of channel 3 only the second corner is mapped. The third lies exactly on the limit: it adds
    // nothing to the uvw and is not counted as unmapped either, so the weight is 0.5.
    rich.withMap(3, {{2e29f, 0, 0}, {1, 1, 1}, {1e29f, 0, 0}}, face)
        .withMap(1, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, face);
    rich.withMap(4, {{7, 7, 7}}, {{0, 0, 0}});
    writeMeshFile(path, {{triangleAt(10), rich}});
    // The node's ID is 0, so that the voxel's 40 can come through.
    MeshScene scene(placedProxyOf(path, "", R"("objectID": 0)"));
    scene.begin();

    const auto expectRich = [](KeloContext& ctx) {
        auto* surface = queryInterface<SurfaceInfoInterface>(ctx.shadeData);
        auto* mapped = queryInterface<MappedSurface>(ctx.shadeData);
        auto* attributes = queryInterface<KeloSurfaceUserAttributes>(ctx.shadeData);
        // The stored 14 comes back as an edge mask of 6, its lowest three bits.
        EXPECT_EQ(
            std::tuple(surface->getMaterialID(ctx), surface->getFaceValue(ctx), surface->getEdgeMask(ctx)),
            std::tuple(9, 5, 6));
        EXPECT_EQ(queryInterface<DefaultKeloShadeData>(ctx.shadeData)->getObjectID(ctx), 40);
        EXPECT_STREQ(attributes->getUserAttribute(ctx, "b"), "3");
        EXPECT_STREQ(attributes->getUserAttribute(ctx, nullptr), nullptr);
        EXPECT_EQ(ctx.geomNormal, Vector(0, 0, -1));
        EXPECT_EQ(mapped->getUVWTransform(ctx, -1),
                  Transform({{0.5f, 0, 0}, {0, 0.25f, 0}, {0, 0, 1}}, {0.25f, 0.25f, 0}));
        // All corners of channel 4 are at (7, 7, 7), so there is no direction in which uvw grows,
        // and the matrix has to be empty instead of infinite.
        EXPECT_EQ(mapped->getUVWTransform(ctx, 4), Transform(Matrix(), {7, 7, 7}));
        EXPECT_EQ(mapped->getUVW(ctx, 3), Vector(0.25f, 0.25f, 0.25f));
        EXPECT_EQ(mapped->getLastVertexWeight(ctx, 3), 0.5);
    };
    int richSet = 0;
    EXPECT_TRUE(scene.trace({0.5f, 1, 10}, {0, 0, -1}, [&](KeloContext& ctx) {
        expectRich(ctx);
        // Without the held resource the voxel has to be found by its index alone. The answers must
        // be the same, and the resource is put back afterwards.
        Resource* held = std::exchange(ctx.heldResource, nullptr); // as for a point that no ray has found
        expectRich(ctx);
        ctx.heldResource = held;
        richSet = queryInterface<KeloSurfaceUserAttributes>(ctx.shadeData)->getUserAttributeSetID(ctx);
        EXPECT_LT(richSet, 100);
    }));
    // A voxel without these channels answers with material 0, all three edges, object ID 0, no
    // attributes, an identity transform and a weight of 1 for the missing map.
    EXPECT_TRUE(scene.trace({10.2f, 0.2f, 10}, {0, 0, -1}, [&](KeloContext& ctx) {
        auto* surface = queryInterface<SurfaceInfoInterface>(ctx.shadeData);
        auto* mapped = queryInterface<MappedSurface>(ctx.shadeData);
        auto* attributes = queryInterface<KeloSurfaceUserAttributes>(ctx.shadeData);
        EXPECT_EQ(std::pair(surface->getMaterialID(ctx), surface->getEdgeMask(ctx)), std::pair(0, 7));
        EXPECT_EQ(queryInterface<DefaultKeloShadeData>(ctx.shadeData)->getObjectID(ctx), 0);
        EXPECT_STREQ(attributes->getUserAttribute(ctx, "b"), nullptr);
        EXPECT_NE(attributes->getUserAttributeSetID(ctx), richSet);
        EXPECT_EQ(mapped->getUVWTransform(ctx, 1), Transform::identity());
        EXPECT_EQ(mapped->getLastVertexWeight(ctx, 1), 1);
    }));

    scene.sequence.rayServer->newRayIDs(2'000'000);
    // Numbers of attribute sets must not depend on the frame: equal attributes get the same number
    // again, even when the sets kept by voxel have been built anew.
    scene.begin(1);
    EXPECT_TRUE(scene.trace({0.5f, 1, 10}, {0, 0, -1}, [&](KeloContext& ctx) {
        EXPECT_EQ(queryInterface<KeloSurfaceUserAttributes>(ctx.shadeData)->getUserAttributeSetID(ctx),
                  richSet)
            << "the same attributes, the same textures";
    }));
}

// Discs of radius 0.03 stand in for the sheet, so the two can only be nearly alike. The test
// therefore counts rays instead of comparing each one.
TEST_F(Proxies, ShowPointCloudsInPlaceOfTriangles) {
    const Sheet sheet(12);
    writeMeshFile(path, {{inStrips(sheet, 1)[0].onlyPoints(0.03f)}});
    for (const Placement& placement : {placements[1], placements[3]}) {
        const auto points = look(placedProxyOf(path, "", placement.params), placement.moves);
        const auto direct =
            look(sheet.asPlugin(plain) + "," + node("sheet", placement.params), placement.moves);
        int hits = 0, alike = 0, stray = 0;
        for (size_t i = 0; i < direct.size(); i++) {
            const Seen &a = points[i], &b = direct[i];
            // Stray hits are rays that meet a disc where the sheet has nothing, as happens where
            // discs reach over its border.
            hits += b.distance > 0;
            stray += a.distance > 0 && b.distance == 0;
            alike += b.distance > 0 && std::abs(a.distance - b.distance) < 0.05 &&
                     length(a.uvw - b.uvw) < 0.02f && dot(a.normal, b.normal) > 0.98f &&
                     length(a.objectPoint - b.objectPoint) < 0.05f;
        }
        EXPECT_GT(alike, 0.97 * hits) << placement.name;
        EXPECT_LT(stray, 0.06 * hits) << placement.name;
        // Guards the shares above, which would mean little if few rays met the sheet.
        EXPECT_GT(hits, 300);
    }
}

TEST_F(Proxies, ReadOnlyVoxelsThatRaysReach) {
    writeMeshFile(path, {{triangleAt(0, 5), triangleAt(0, 0), triangleAt(3)}});
    std::string bytes = contentOf(path);
    // Removes what stands before and after the voxel blocks from the file's size. The division by
    // 3 relies on the three blocks being equally long, as each holds one triangle.
    const size_t block = (bytes.size() - 19 - 4 - 3 * 36 - 4) / 3;
    // Starts in the middle of the second block and stops at three quarters of it, so its
    // neighbours stay whole.
    std::fill_n(&bytes[19 + block * 3 / 2], block / 4, 0); // damage tells when the second one is read
    std::ofstream(path, std::ios::binary) << bytes;
    MeshScene scene(placedProxyOf(path));
    scene.begin();
    const int64_t atFirst = scene.sequence.resourceManager->getMemUsage();
    // This ray passes by all boxes, so the memory in use must not change.
    EXPECT_EQ(depthAt(scene, 9, 9), 0);
    EXPECT_EQ(scene.sequence.resourceManager->getMemUsage(), atFirst);
    // The first voxel lies at height 5, in front of the damaged one at 0. A ray that stops there
    // has no reason to read what is behind.
    EXPECT_EQ(depthAt(scene, 0.2f, 0.2f), 5);
    EXPECT_EQ(depthAt(scene, 3.2f, 0.2f), 10);
    EXPECT_EQ(countOf(scene.progress.text, "damaged"), 0) << "it lies behind the first";
    // This point is inside the boxes but beyond the slanted edges of both triangles. The ray goes
    // on to the second voxel, which is read only now, and its damage is reported.
    EXPECT_EQ(depthAt(scene, 0.9f, 0.9f), 0);
    EXPECT_THAT(scene.progress.text, HasSubstr("Voxel 1 of mesh file \"" + path + "\" is damaged"));
}

TEST_F(Proxies, LackOnlyTheFacesOfVerticesThatAreNoNumbers) {
    TestVoxel voxel =
        TestVoxel().withTriangles({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}}, {{0, 1, 2}, {0, 2, 3}});
    // Vertex 3 belongs only to the second face, so the first face must stay visible.
    voxel.voxel->get<Vector>(vertexChannel)[3].x = NAN;
    // The bad normal is at a corner of the face that remains. The hit must still get a usable
    // normal, here the one of the face.
    voxel.with<Vector>(normalChannel, {{0, NAN, 0}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}});
    writeMeshFile(path, {{voxel}});
    MeshScene scene(placedProxyOf(path));
    scene.begin();
    EXPECT_EQ(depthAt(scene, -0.2f, 0.2f), 0);
    EXPECT_TRUE(scene.trace({0.2f, 0.2f, 10}, {0, 0, -1},
                            [](KeloContext& ctx) { EXPECT_EQ(ctx.normal, Vector(0, 0, 1)); }));
    EXPECT_THAT(scene.progress.text, HasSubstr("Voxel 0"));

    // The mesh handed to other plug-ins is built by another route, so it is checked separately:
    // its box must leave out the bad vertex, and it gives warnings of its own for vertices and
    // normals.
    auto* source = scene.find<MeshInfoInterface>("proxy");
    MeshInfo* mesh = source->getMeshInfo(0);
    mesh->update(&scene.progress);
    EXPECT_EQ(Vector(mesh->getBox().min), Vector());
    EXPECT_THAT(scene.progress.text, HasSubstr("Some vertices of mesh \"proxy\" are no finite numbers"));
    EXPECT_THAT(scene.progress.text, HasSubstr("Some normals of mesh \"proxy\" are no finite numbers"));
    source->releaseMeshInfo(mesh);
}

TEST_F(Proxies, RenderTheSamePixelsInLittleMemory) {
    // Many small voxels let the memory limit work, since they can be given back one at a time. The
    // second node shows the same proxy mirrored and larger behind the first, so voxels are wanted
    // by both.
    writeMeshFile(path, {inStrips(Sheet(192), 64)});
    const std::string second =
        R"(, {"type": "OrlithNode", "name": "second", "params": {"geometry": {"plugin": "proxy"},
        "material": {"plugin": "formula"}, "transform": {"matrix": [0,2,0, 2,0,0, 0,0,1], "offset": [0, 0, -4]}}})";
    const auto render = [&](int limit, int64_t& used) {
        MeshScene scene(
            placedProxyOf(path, "", R"("transform": {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [0,0,-3]})") +
            second);
        // Eight threads make it likely that a voxel is dropped by one while others still need
        // voxels.
        scene.threads = 8;
        scene.width = scene.height = 24;
        scene.setup = [&](KeloSequenceData& s) { s.raycaster.dynMemLimit = limit; };
        scene.material->look = [](KeloContext& ctx) {
            const Vector uvw = queryInterface<MappedSurface>(ctx.shadeData)->getUVW(ctx, 1);
            // Shading reads uvs as well as normals, so a wrong voxel after a reload would change
            // the colour.
            return Color(uvw.x, uvw.y, ctx.normal.x);
        };
        std::vector<Color> colors;
        scene.render([&](KLRegionData& image) {
            const Color* pixels = image.getChannel(0)->pixels<Color>();
            colors.assign(pixels, pixels + 24 * 24);
            ResourceManager& memory = *scene.sequence.resourceManager;
            // Measured before the trees are reset, while the voxels that were read are still held.
            // After the reset hardly anything may remain.
            used = memory.getMemUsage();
            scene.sequence.rayServer->resetTrees();
            EXPECT_LT(std::abs(memory.getMemUsage()), 1000) << "all that was taken has been given back";
        });
        return colors;
    };
    int64_t all = 0, some = 0;
    // The colours must be equal to the last bit, because reading a voxel again has to give the
    // same geometry. The sizes prove that the limit had an effect: over 5 MiB without it, under 3
    // MiB with it.
    EXPECT_TRUE(render(0, all) == render(1, some));
    EXPECT_GT(all, 5 << 20);
    EXPECT_LT(some, 3 << 20);
}

TEST_F(Proxies, StayEmptyWithoutASoundFile) {
    writeMeshFile(path, {{triangleAt(0)}});
    // Cutting off the last 10 bytes damages the end of the file while its beginning is still
    // sound.
    std::filesystem::resize_file(path, contentOf(path).size() - 10);
    for (const std::string& name : {path, folder / "missing.klmesh", folder / "other.abc", std::string()}) {
        MeshScene scene(placedProxyOf(name));
        for (int frame = 0; frame < 2; frame++) {
            scene.begin(frame);
            EXPECT_EQ(depthAt(scene, 0.2f, 0.2f), 0);
        }
        // Two frames were begun, but the message may come only once.
        EXPECT_EQ(countOf(scene.progress.text, "Could not load mesh file \"" + name + "\""), 1);
        auto* meshes = scene.find<MeshInfoInterface>("proxy");
        MeshInfo* mesh = meshes->getMeshInfo(0);
        // The mesh has to accept an update without a progress object, and must be empty and at
        // rest, not null.
        mesh->update(nullptr);
        EXPECT_TRUE(mesh->getNumFaces() == 0 && !meshes->isMoving(0));
        meshes->releaseMeshInfo(mesh);
    }
}

TEST_F(Proxies, AreNotOpenedOutsideTheFoldersOfAServer) {
    writeMeshFile(path, {{triangleAt(0)}});
    MeshScene scene(placedProxyOf(path));
    // The folder allowed is not the one with the file. This setting holds for the whole process,
    // so it is taken back below before other tests run.
    confineAssets({folder / "shared"});
    scene.render();
    confineAssets({});
    EXPECT_THAT(scene.progress.text, HasSubstr("Could not load mesh file"));
}

// Asks for answers without looking at them: with a damaged file there is no right answer, and it
// only matters that each call returns.
void askEverything(KeloContext& ctx) {
    auto* mapped = queryInterface<MappedSurface>(ctx.shadeData);
    for (const int channel : {-1, 1}) {
        mapped->getUVWTransform(ctx, channel);
        mapped->getUVW(ctx, channel);
        mapped->getLastVertexWeight(ctx, channel);
    }
    queryInterface<SurfaceInfoInterface>(ctx.shadeData)->getMaterialID(ctx);
    queryInterface<DefaultKeloShadeData>(ctx.shadeData)->getObjectID(ctx);
    queryInterface<ObjectShadeInstance>(ctx.shadeInstance)->getVelocity(ctx);
    queryInterface<DefaultKeloShadeInstance>(ctx.shadeInstance)->getSmoothNormal(ctx, 0);
    if (auto* attributes = queryInterface<KeloSurfaceUserAttributes>(ctx.shadeData))
        attributes->getUserAttribute(ctx, "a");
}

// Every word of a file in turn, and each damaged file is a frame of its own.
TEST_F(Proxies, SurviveAnyWordOfTheirFileGoingWrong) {
    const std::string sound = fileOfAllKinds();
    // The second pass starts four places further in this list, so each word of the file gets
    // another wrong value with a GPU than without.
    const uint32_t wrong[] = {0xffffffff, 0x7f7fffff, 0x7f800000, 0x15555556, 0,
                              1,          13,         0x03e90001, 0x6f000000};
    const int words = int(sound.size() - 3) / 4;
    for (const bool onGPU : {false, true}) {
        GPUEngine engine;
        // The name is a pattern, so each file written below is a frame of the series, and one
        // scene can go through them all without being set up again.
        MeshScene scene(
            placedProxyOf(folder / "%d", R"(, "visibility_list_names": ["B"])", R"("objectID": 0)"));
        if (onGPU) scene.renderer.addInterface(&engine, false);
        scene.setup = [](KeloSequenceData& s) { s.motionBlur.on = 1; };
        int hits = 0;
        for (int word = 0; word < words; word++) {
            std::string bytes = sound;
            // The first 3 bytes are never changed; from there the file is taken in steps of 4, and
            // bytes left over at the end also stay as they are.
            std::memcpy(&bytes[size_t(3 + 4 * word)], &wrong[size_t(word + 4 * onGPU) % std::size(wrong)], 4);
            std::ofstream(folder / std::to_string(word), std::ios::binary) << bytes;
            scene.begin(word);
            for (const float x : {0.1f, 0.5f, 0.9f})
                for (const float z : {-9.0f, 9.0f})
                    hits += scene.trace({x, 0.3f, z}, {0, 0, -z}, askEverything, 0.1);
            auto* source = scene.find<MeshInfoInterface>("proxy");
            MeshInfo* mesh = source->getMeshInfo(word);
            mesh->update(nullptr);
            // Corner 2 of each face goes through the face's indices, which may themselves be the
            // damaged word.
            for (int face = 0; face < mesh->getNumFaces(); face++) mesh->getCornerNormal(face, 2, 0);
            source->releaseMeshInfo(mesh);
        }
        // Six rays are sent for each file, so more than half of them have to hit. A proxy that
        // refused each damaged file outright would fail here.
        EXPECT_GT(hits, 3 * words) << "most damage spoils only a part";
        EXPECT_THAT(scene.progress.text, HasSubstr("Could not load mesh file"));
        EXPECT_THAT(scene.progress.text, HasSubstr("is damaged"));
        // The scene has to end before the engine is taken out, and that before the engine goes out
        // of scope.
        scene.end();
        scene.renderer.removeInterface(&engine);
    }
}

TEST_F(Proxies, SpreadSamplesByArea) {
    // The faces have areas of 0.5 and 1.5, so the second should get three quarters of the samples.
    // Scale 2 makes the total of 2 into 8.
    const TestVoxel two =
        TestVoxel().withTriangles({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {-3, 0, 0}}, {{0, 1, 2}, {0, 2, 3}});
    // The preview comes first and gets no item, so item 0 stands for voxel 1. Code that mixes up
    // the two numbers fails at the attribute below.
    writeMeshFile(path,
                  {{triangleAt(9).asPreview(), TestVoxel(two).withBytes(userAttributesChannel, "a=1")}});
    MeshScene scene(placedProxyOf(path, R"(, "scale": 2)"));
    scene.begin();
    scene.trace({0.2f, 0.2f, 1}, {0, 0, -1}, [](KeloContext& ctx) {
        struct : GeometrySampleCallback {
            int process(GeometrySampleInterface* sample) override {
                const Vector p = sample->getSamplePoint();
                // The second face is the one on the negative side of x, so the position tells
                // which face number is right.
                EXPECT_EQ(sample->getSampleFace(), p.x < 0);
                sum += p;
                last = sample;
                return 1;
            }
            Vector sum;
            GeometrySampleInterface* last = nullptr;
        } all;
        auto* sampler = queryInterface<GeometrySamplerInterface>(ctx.shadeInstance);
        // Eight units of area at 100.1 give 800.8, rounded down to 800. The extra 0.1 keeps
        // rounding errors from making it 799.
        sampler->initGeometrySampler(100.1f);
        ASSERT_EQ(sampler->getSamplerItemCount(), 1);
        sampler->generateSamples(0, 0);
        ASSERT_EQ(sampler->enumerateSamples(0, 0, &all), 800);
        // The centres at x = 1/3 and -1, weighted 1 to 3, average to -2/3, and the scale makes it
        // -4/3. In y both centres are at 1/3, which becomes 2/3.
        expectNear(all.sum / 800, Vector(-4, 2, 0) / 3, 0.03f);

        KeloContext point;
        // The sample only has to set the voxel in an empty context for the attributes to be found.
        // It belongs to the item, so it must be used before freeItem.
        all.last->setupContext(point);
        KeloShadeData* data = all.last->getSamplePrimitive()->getHitShadeData();
        EXPECT_STREQ(queryInterface<KeloSurfaceUserAttributes>(data)->getUserAttribute(point, "a"), "1");
        sampler->freeItem(0);
        // No callback is given, which works because an item that was freed has nothing to pass on.
        EXPECT_EQ(sampler->enumerateSamples(0, 0, nullptr), 0);
        // A density of 0 must leave the item without samples.
        sampler->initGeometrySampler(0);
        sampler->generateSamples(0, 0);
        EXPECT_EQ(sampler->enumerateSamples(0, 0, nullptr), 0);
    });
}

} // namespace
