// Nodes that share one tree of their mesh show what their own triangles would.

#include "geometry/meshplugins/tests/mesh_scene.h"
#include "geometry/meshplugins/tests/surfaces.h"

#include "geometry/mesh/boxed_primitive.h"

#include <set>

using namespace KUtils;

namespace {

// A bent sheet with smooth normals, texture coordinates and material ids.
std::string sheet(bool shared, bool deforms = false) {
    // With "dynamic_geometry" the nodes share one tree of the mesh; without it the renderer gets
    // the triangles of each node, which serve as the reference.
    return Sheet(12).asPlugin(std::string(R"("dynamic_geometry": )") + (shared ? "true" : "false"), deforms);
}

// Both looks take the same node and the same placement and differ in the flag alone, so any
// difference between the surfaces comes from the shared tree.
TEST(SharedMesh, ShowsWhatRealTrianglesShow) {
    for (const Placement& placement : placements) {
        SCOPED_TRACE(placement.name);
        const std::string placed = node("sheet", placement.params);
        expectSameSurface(look(sheet(true) + "," + placed, placement.moves),
                          look(sheet(false) + "," + placed, placement.moves));
    }
}

TEST(SharedMesh, ChangesItsShapeAsRealTrianglesDo) {
    const std::string placed = node("sheet", R"("nsamples": 3, "transform": {"keys": [
        [-0.5, {"matrix": [1,0,0, 0,2,0, 0,0,1], "offset": [0,0,0]}],
        [0.5, {"matrix": [1,0,0, 0,2,0, 0,0,1], "offset": [0.5,0,0]}]]})");
    expectSameSurface(look(sheet(true, true) + "," + placed, true),
                      look(sheet(false, true) + "," + placed, true));
}

// Five nodes, one behind the other, of which every second one has another material.
std::string row() {
    // The nodes stand at x = 0, 3, 6, 9 and 12; those at 3 and 9 take "other". The text has no
    // comma in front, so the caller puts one there.
    std::string nodes = R"({"type": "FormulaMaterial", "name": "other"})";
    for (int i = 0; i < 5; i++)
        nodes += R"(, {"type": "OrlithNode", "name": "node)" + std::to_string(i) +
                 R"(", "params": {"geometry": {"plugin": "sheet"}, "material": {"plugin": ")" +
                 (i % 2 ? "other" : "formula") +
                 R"("}, "transform": {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [)" + std::to_string(3 * i) +
                 ",0,0]}}}";
    return nodes;
}

// Shoots one ray at the same spot of every node and watches how much memory each ray costs. The
// first one builds the tree, and the others must find it ready.
TEST(SharedMesh, HasOneTreeForAllItsNodes) {
    MeshScene scene(Sheet(60).asPlugin(R"("dynamic_geometry": true)") + "," + row());
    // The material "formula" keeps its white, so a red of 1 or 0.5 tells which of the two
    // materials was hit.
    static_cast<FormulaMaterial*>(scene.find<MaterialInterface>("other"))->look = [](KeloContext&) {
        return Color(0.5f);
    };
    scene.begin();
    ResourceManager& memory = *scene.sequence.resourceManager;
    // The mesh must not have been copied into the static triangles of the ray server.
    EXPECT_EQ(scene.sequence.rayServer->getNumStaticTriangles(), 0);
    std::vector<int64_t> growth;
    std::set<uint64_t> ids;
    for (int i = 0; i < 5; i++) {
        // Measured right before each ray, because the tree is built when a ray first needs it and
        // not in begin.
        const int64_t before = memory.getMemUsage();
        EXPECT_TRUE(scene.trace({3 * float(i) + 0.3f, 0.2f, 5}, {0, 0, -1}, [&](KeloContext& ctx) {
            ctx.shadeable->shade(ctx);
            EXPECT_EQ(ctx.result.color.r, i % 2 ? 0.5f : 1);
            ids.insert(ctx.hitID);
        }));
        growth.push_back(memory.getMemUsage() - before);
    }
    EXPECT_EQ(ids.size(), 5u) << "the same face of each node has an id of its own";
    // The first ray has to cost more than 36 * 7200 = 259200 bytes. Each later one must stay below
    // 1000, far too little for another tree.
    EXPECT_GT(growth[0], 36 * 2 * 60 * 60);
    for (size_t i = 1; i < 5; i++) EXPECT_LT(growth[i], 1000);
}

// A shadow ray stops at something that blocks all light, or else at the nearest hit, from which it goes on.
TEST(SharedMesh, EndsShadowRaysAtAnyNodeThatBlocksLight) {
    MeshScene scene(sheet(true) + "," + row());
    static_cast<FormulaMaterial*>(scene.find<MaterialInterface>("other"))->blocksLight = true;
    scene.begin();
    const auto find = [&](int i, int flags, bool& blocked) {
        // The rays start beyond both ends of the row, odd ones at x = -3 and even ones at x = 15.
        // Their y, z and slant follow from i alone, so a failure comes back with the same number.
        const double from[3] = {i % 2 ? -3.0 : 15.0, 0.01 * (i % 100) - 0.5, 0.1 * (i / 100) - 0.5};
        const float along[3] = {i % 2 ? 1.0f : -1.0f, 0.001f * float(i % 7), 0.01f * float(i % 13) - 0.06f};
        RayQuery ray;
        ray.set(from, along, 0, 1e18, 0);
        ray.flags = flags;
        // hitPrimitive is looked at only after a hit, and before the resource that belongs to the
        // hit is given back.
        blocked = scene.sequence.rayServer->findNearest(ray, 0) && blocksAllLight(*ray.hitPrimitive);
        scene.sequence.resourceManager->releaseResource(0, ray.hitResource);
        return ray.hitDistance;
    };
    int blockedBehind = 0, passed = 0;
    for (int i = 0; i < 1000; i++) {
        bool nearestBlocks, anyBlocks;
        const double nearest = find(i, 0, nearestBlocks), any = find(i, queryAnyBlocker, anyBlocks);
        // A ray may stop at any blocker, near or far. If it finds none, it must report exactly the
        // nearest hit, and that one must not block.
        ASSERT_TRUE(anyBlocks || (any == nearest && !nearestBlocks)) << i;
        // Counts rays whose blocker lies behind a nearer node that lets light through, as with a
        // ray that meets node 0 first and stops at node 1.
        blockedBehind += anyBlocks && any > nearest;
        passed += !anyBlocks && any < 1e18;
    }
    // Both kinds of ray must have occurred, or the check in the loop would have tried just one
    // side of its condition.
    EXPECT_GT(blockedBehind, 0);
    EXPECT_GT(passed, 0);
}

TEST(SharedMesh, FindsThePlaceOfATexturePoint) {
    MeshScene scene(sheet(true) + "," + node("sheet", placements[1].params));
    scene.begin();
    IntersectionData found;
    const float uvw[3] = {0.3f, 0.6f, 0};
    ASSERT_TRUE(scene.find<InvertMappingInterface>("node")->invertMapping(uvw, 1, found, 0));
    // geomNormal is not of unit length, so it is normalized first. The ray then starts 0.01 above
    // the point found and looks straight back at it.
    const Vector normal = normalize0(Vector(found.geomNormal));
    EXPECT_TRUE(scene.trace(Vector(TracePoint(found.point)) + normal * 0.01f, -normal, [&](KeloContext& ctx) {
        // The place found by texture coordinates must carry the same id and shading data as a real
        // hit there.
        EXPECT_EQ(ctx.hitID, found.hitFaceId);
        EXPECT_EQ(ctx.shadeData, found.shadeData);
        EXPECT_EQ(ctx.shadeInstance, found.shadeInstance);
    }));
}

// Places an instance when a ray comes near, as a particle system would.
template<class Box> struct Holder final : OnDemandPrimitive<Box> {
    // The kind of box decides between the still mesh and the moving ones. What the geometry
    // answers is kept in built, which the test compares afterwards.
    int64_t expand(DynamicRaycaster<Box>* collector, int thread) override {
        if constexpr (std::is_same_v<Box, StaticBox>)
            built = geometry->buildStaticDynamicMesh(renderer, thread, collector, nullptr, this);
        else
            built = geometry->buildMovingDynamicMeshes(renderer, thread, collector, this, nullptr);
        return 0;
    }
    // Mirrors expand: what was built for a kind of box is released by the call for that same kind.
    int64_t collapse(DynamicRaycaster<Box>* collector, int thread) override {
        if constexpr (std::is_same_v<Box, StaticBox>)
            geometry->releaseStaticDynamicMesh(renderer, thread, collector);
        else
            geometry->releaseMovingDynamicMeshes(renderer, thread, collector);
        return 0;
    }
    // Neither pointer is owned. Both must be set before the first ray comes near, since expand
    // uses them unchecked.
    DynamicGeometryInterface* geometry;
    KeloRenderer* renderer;
    // Stays at -1 until expand has run, so a 0 means that the geometry was asked and had nothing
    // of this kind to build.
    int built = -1;
};

// Hangs an instance into two holders, one for still and one for moving geometry, without any node.
// With one sample the still holder must build it, with three the moving one, and the other holder
// must come out empty.
TEST(SharedMesh, StandsInsideAnotherPrimitive) {
    for (const int samples : {1, 3}) {
        MeshScene scene(square);
        scene.setup = [](KeloSequenceData& s) { s.motionBlur.on = 1; };
        scene.begin();
        auto* source = scene.find<StaticGeomSourceInterface>("square");
        KeloStaticGeometry* instance =
            source->createInstance(scene.material, nullptr, 1, nullptr, nullptr, {}, 0, nullptr, 1);
        const Matrix one = Matrix::identity();
        // With one sample just the first place counts and the mesh stays at z = 0, 9 below the
        // ray's start. With three, the ray's time 0.75 means 0.25 in frames, halfway between z = 1
        // and z = 4. The mesh is then at 2.5 and the distance 6.5.
        const TraceTransform way[3] = {{one, {0, 0, 0}}, {one, {0, 0, 1}}, {one, {0, 0, 4}}};
        const double times[3] = {-0.5, 0, 0.5};

        Holder<StaticBox> still;
        Holder<MovingBox> moving;
        still.geometry = moving.geometry = queryInterface<DynamicGeometryInterface>(instance);
        still.renderer = moving.renderer = &scene.renderer;
        // Has to come before the rays, which read the shading data; releaseShadeData below is its
        // counterpart.
        still.geometry->prepareDynamicShadeData(&scene.renderer, way, times, samples);
        // The box covers the whole way from z = 0 to z = 4, so a ray that could meet the mesh at
        // some time also enters the holder.
        for (const Vector& corner : {Vector(0, 0, 0), Vector(2, 2, 4)}) {
            still.bounds.add(corner);
            moving.bounds.addSegment(corner, corner, 0, 1);
        }
        RayServerInterface2& server = *scene.sequence.rayServer;
        server.addStaticPrimitive(&still, nullptr, server.newRayID());
        server.addMovingPrimitive(&moving, nullptr, server.newRayID());
        // The second round builds the trees again over the same two holders after resetTrees.
        for (int round = 0; round < 2; round++) {
            server.buildAccelerators(1, scene.sequence.resourceManager, nullptr, nullptr);
            EXPECT_TRUE(scene.trace(
                {1.5f, 0.5f, 9}, {0, 0, -1},
                [&](KeloContext& ctx) {
                    EXPECT_NEAR(ctx.hitDistance, samples == 1 ? 9 : 6.5, 1e-6);
                    EXPECT_EQ(ctx.shadeInstance, instance->getShadeInstance(ctx));
                },
                0.75));
            EXPECT_EQ(still.built, samples == 1);
            EXPECT_EQ(moving.built, samples == 3);
            server.resetTrees();
        }
        // The server lets go first, then the shading data, and last the instance on which both
        // depend.
        server.freeMem();
        still.geometry->releaseShadeData(&scene.renderer);
        source->deleteInstance(instance);
    }
}

} // namespace
