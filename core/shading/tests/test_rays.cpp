// Rays whose colours are known by hand.

#include "core/shading/diffuse_guide.h"
#include "core/shading/tests/test_scene.h"
#include "sdk/params/def_params.h"

#include <deque>

using namespace KUtils;

namespace {

const Vector down(0, 0, -1), up(0, 0, 1);
const Color white = Color::white();

// Returns a maker that builds a new layer for each hit. It holds copies of the colours, since the
// arguments may be temporaries.
Surface::MakeLayer matte(const Color& albedo, const Color& transparency = {}) {
    return [=](KeloContext& ctx) { return new Matte(ctx, albedo, transparency); };
}
Surface::MakeLayer mirror(const Color& filter) {
    return [=](KeloContext& ctx) { return new Mirror(ctx, filter); };
}

// Sends the ray straight on, as glass without refraction: a child that enters and leaves.
struct Boundary : Mirror {
    using Mirror::Mirror;
    // The child keeps the direction and a white weight, so that a boundary changes no colour and
    // the expected values come from the other surfaces alone.
    KeloContext* getNewContext(KeloContext& ctx, int&, int) override {
        return ctx.newSpawnContext(white, spawnRefraction, ctx.rayDir);
    }
    float setupContext(KeloContext& ctx, KeloContext& child, float, int) override {
        child.setDir(ctx.rayDir);
        return 1;
    }
};
TestLayer* boundary(KeloContext& ctx) { return new Boundary(ctx, white); }

// A square around the point, 2 * size wide, that looks along +z.
Surface square(const Vector& centre, float size, Surface::MakeLayer layer) {
    // u x v points along +z. Where a test needs a face that looks down, it swaps the two edges.
    return Surface(centre - Vector(size, size, 0), {2 * size, 0, 0}, {0, 2 * size, 0}, std::move(layer));
}

// White surfaces under a white sky lose nothing, so every point must look white, however the light
// got there. The large depth keeps paths between floor and wall from being cut off, which would
// darken them.
TEST(Shading, WhiteFurnaceStaysWhite) {
    TestScene scene;
    scene.setEnvironment(white);
    scene.sequence.gi.on = 1;
    scene.sequence.dmcGI.depth = 1000;
    Surface floor = square({0, 0, 0}, 10, matte(white));
    Surface wall({-1, -10, 0}, {0, 20, 0}, {0, 0, 10}, matte(white)); // they light each other
    scene.add(floor);
    scene.add(wall);
    scene.begin();
    expectNear(scene.trace({-0.5f, 0, 1}, down, 64), white, 0.005f);
    expectNear(scene.trace({0, 0, 0.2f}, {-1, 0, 0.1f}, 64), white, 0.005f);

    scene.trace({-0.5f, 0, 1}, down, [&](KeloContext& ctx) { // a black wall takes its part of the sky
        Color open, lit;
        // The wall turns black only for this one call and is white again before the checks, as the
        // later traces need it.
        wall.makeLayer = matte(Color());
        scene.lightManager.evalMatte(ctx, open, lit);
        wall.makeLayer = matte(white);
        expectNear(open, white, 1e-5f);
        // The wall is 10 high and 0.5 away, so it rises to an elevation whose tangent is 20 and
        // whose cosine is 0.05. It hides (1 - 0.05) / 2 = 0.475 of the sky, weighted by the
        // cosine, and leaves 0.525.
        EXPECT_NEAR(lit.r, 0.525f, 0.04f);
    });
    scene.sequence.dmcGI.depth = 0; // the first bounce alone loses what the wall would send
    EXPECT_LT(scene.trace({-0.5f, 0, 1}, down, 64).r, 0.9f);
    // Neither lights nor bounces are left, so black must be exact.
    scene.sequence.gi.on = 0;
    expectNear(scene.trace({-0.5f, 0, 1}, down), Color(), 0);
}

TEST(Shading, RaysLeaveTheFacesAroundTheirStart) {
    TestScene scene;
    scene.setEnvironment(white);
    Surface floor = square({0, 0, 7}, 10, matte(Color()));
    scene.add(floor);
    scene.begin();
    scene.trace({1, 1, 8}, down, [&](KeloContext& ctx) { // where its two triangles meet
        const TracePoint hit = ctx.hitPoint;
        // The start is moved to either side of the seam and slightly below the floor. A child that
        // met the black floor again, in the triangle of the hit or in its neighbour, would not be
        // exactly white.
        for (double beside : {-1e-5, 1e-5}) {
            ctx.hitPoint = hit + TracePoint(beside, 0, -1e-6); // as inexact as a hit may be
            KeloContext* child = ctx.newSpawnContext(white, spawnMirror, up);
            expectNear(child->traceCurrentRay(), white, 0);
            child->release();
        }
    });
}

// The opposite danger to leaving a face: a start that is pushed away from the floor must not end
// up beyond the wall beside it, where the child would see the white sky instead of black.
TEST(Shading, RaysStayInTheCornersOfARoom) {
    TestScene scene;
    scene.setEnvironment(white);
    Surface floor = square({0, 0, 7}, 10, matte(Color())),
            wall({1, -10, 0}, {0, 20, 0}, {0, 0, 20}, matte(Color()));
    scene.add(floor);
    scene.add(wall);
    scene.begin();
    scene.trace({0, 0.5f, 8}, {0.9f, 0, -1}, [&](KeloContext& ctx) {
        const Vector towardsWall(0.8f, 0, 0.6f);
        for (double beside : {1e-6, 1e-5}) { // from the wall
            // Moved before the child is spawned, because newSpawnContext takes the start from
            // hitPoint. The camera's ray has met the floor at x = 0.9.
            ctx.hitPoint.x = 1 - beside;
            KeloContext* child = ctx.newSpawnContext(white, spawnMirror, towardsWall);
            expectNear(child->traceCurrentRay(), Color(), 0);
            child->release();
        }
    });
}

// Surfaces in the same place have no order by distance, yet both must be met, and the upper one
// first. The mirror case shows the order: veil, mirror and veil again give 0.5 * 0.5 * 0.5 =
// 0.125, while a mirror met first would give 0.5.
TEST(Shading, RaysMeetBothOfTwoSurfacesThatTouch) {
    const Color half(0.5f), quarter(0.25f);
    const struct {
        const char* name;
        Surface::MakeLayer upper, lower;
        Color seen;
        int upperIsVisible = 1;
    } cases[] = {
        {"a mirror under a veil, which the ray passes twice", matte(Color(), half), mirror(half),
         half * quarter},
        {"a mirror under glass", boundary, mirror(half), half},
        {"a veil under glass", boundary, matte(Color(), half), half},
        {"glass under a veil", matte(Color(), half), boundary, half},
        {"a veil under what the camera does not see", matte(Color()), matte(Color(), half), half, 0},
    };
    for (const auto& [name, upper, lower, seen, upperIsVisible] : cases) {
        SCOPED_TRACE(name);
        TestScene scene;
        scene.setEnvironment(white);
        const Vector u(20, 1, 3), v(-2, 20, 5); // their distances from the eye are rounded in all ways
        // The same corner and edges, so that only the order in which they are added tells the two
        // apart.
        Surface first({-10, -10, 7}, u, v, upper), second({-10, -10, 7}, u, v, lower);
        first.visible = upperIsVisible;
        scene.add(first);
        scene.add(second);
        scene.begin();
        // 22 rays with slightly different slopes, since a single one might happen to be rounded in
        // the right direction.
        for (float x = -4; x < 4; x += 0.37f)
            expectNear(scene.trace({x, 0.3f, 30}, {x / 90, 0.01f, -1}), seen, 1e-6f);
    }
}

TEST(Shading, RaysPassEachFaceOfAPlaceOnce) {
    const Color half(0.5f);
    Surface floor = square({0, 0, 7}, 10, matte(Color(), half)),
            wall({1, -10, 0}, {0, 20, 0}, {0, 0, 20}, matte(Color(), half));
    TestScene corner;
    corner.setEnvironment(white);
    corner.add(floor);
    corner.add(wall);
    corner.begin();
    // Meets the floor at x = 1 - 5e-6, almost in the corner. The child leads down and away from
    // the wall. The result must be half: white would mean that no veil was counted, a quarter that
    // there was one too many.
    corner.trace({0, 0.5f, 8}, {1 - 5e-6f, 0, -1}, [&](KeloContext& ctx) {
        KeloContext* child = ctx.newSpawnContext(white, spawnMirror, {-0.8f, 0, -0.6f});
        expectNear(child->traceCurrentRay(), half, 1e-6f);
        child->release();
    });

    struct : KeloVolume {
        void shadeVolume(KeloContext& ctx) override { ctx.result.setTransparent(); }
    } clear;
    // In a body, right before one of its faces that the ray only grazes.
    Surface top = square({0, 0, 9}, 10, boundary), veil = square({0, 0, 7.00005f}, 10, matte(Color(), half)),
            side({-1, -10, -3}, {0, 20, 0}, {2, 0, 20}, boundary);
    top.inside = side.inside = &clear;
    TestScene body;
    body.setEnvironment(white);
    for (Surface* surface : {&top, &veil, &side}) body.add(*surface);
    body.begin();
    expectNear(body.trace({0, 0, 30}, down), half, 1e-6f);
}

// There is no air between glass and the table on which it stands.
TEST(Shading, GlassDoesNotReflectAboveWhatItTouches) {
    const auto glass = [](KeloContext& ctx) -> TestLayer* { // from inside all light is reflected
        // The side decides: a ray from outside goes straight in, one from inside is thrown back
        // completely.
        return ctx.backSide ? new Mirror(ctx, white) : new Boundary(ctx, white);
    };
    struct : KeloVolume {
        void shadeVolume(KeloContext& ctx) override { ctx.result.setTransparent(); }
    } clear;
    TestScene scene;
    scene.setEnvironment(white);
    const Vector u(20, 1, 3), v(-2, 20, 5); // distances are rounded in all ways
    // The bottom has its edges swapped and so looks down, out of the glass. A ray that comes
    // through the top meets its back, which would be a mirror, at the very place of the black
    // table. Only the table may answer.
    Surface top({-10, -10, 9}, u, v, glass), bottom({-10, -10, 7}, v, u, glass),
        table({-10, -10, 7}, u, v, matte(Color()));
    top.inside = bottom.inside = &clear;
    for (Surface* surface : {&top, &bottom, &table}) scene.add(*surface);
    scene.begin();
    for (float x = -4; x < 4; x += 0.37f)
        expectNear(scene.trace({x, 0.3f, 30}, {x / 90, 0.01f, -1}), Color(), 0);
}

TEST(Shading, EmptyPartsAreNoLevelsOfTransparency) {
    TestScene scene;
    scene.setEnvironment(white);
    scene.sequence.gi.on = 1;
    // Two levels for ten leaves: if leaves that let everything pass were counted, no ray would get
    // down to the floor or from there up to the sky.
    scene.sequence.options.mtl_transpMaxLevels = 2;
    Surface floor = square({0, 0, 0}, 10, matte(white * 0.5f));
    scene.add(floor);
    // The scene is given references, and a deque does not move its elements when it grows at the
    // end.
    std::deque<Surface> leaves;
    for (int i = 0; i < 10; i++)
        scene.add(leaves.emplace_back(square({0, 0, 1 + 0.1f * i}, 1000, matte(Color(), white))));
    scene.begin();
    expectNear(scene.trace({0, 0, 5}, down, 64), white * 0.5f, 0.005f);
}

// The ray passes the pane at x = 0.5, meets the mirror at x = 1.5 and is back at the pane's height
// at x = 2.5, beyond its edge at 1. It ends in the background after a refraction and a reflection,
// and the later of the two must choose the map.
TEST(Shading, MirrorsBehindGlassShowWhatIsToBeReflected) {
    TestScene scene;
    auto* map = queryInterface<SequenceDataBgMap>(&scene.sequence);
    map->reflection.color = {1, 0.5f, 0.25f};
    map->refraction.color = {0, 1, 0};
    Surface pane = square({0, 0, 1}, 1, boundary), floor = square({0, 0, 0}, 10, mirror(white));
    scene.add(pane);
    scene.add(floor);
    scene.begin();
    expectNear(scene.trace({-0.5f, 0, 2}, {1, 0, -1}), map->reflection.color, 1e-6f); // back beside the pane
}

struct UnitBox : DynamicPrimitive<StaticBox> {
    StaticBox getBBox() override {
        StaticBox box;
        box.add(Vector());
        box.add(Vector(1, 1, 1));
        return box;
    }
    // Therefore splitBBox has nothing to do.
    bool isSplittable() override { return false; }
    void splitBBox(int, float, StaticBox&, StaticBox&) override {}
};
// Made when a ray comes near; rays meet one of its tiles.
struct Roof : UnitBox {
    // Reports a hit for any ray that gets here, whatever its direction. The hit primitive is the
    // tile, which is in no raycaster itself, so its parent is the only way from it to the roof.
    int intersect(RayQuery& ray) override {
        tile.parent = this;
        ray.hitDistance = 1;
        ray.hitPrimitive = &tile;
        return 1;
    }
    GenericPrimitive tile;
};
// A managed primitive whose content exists only between expand and collapse. Both return the same
// size, so that the memory counted on loading is given back on unloading.
struct House : UnitBox {
    int isManaged() override { return 1; }
    int64_t expand(DynamicRaycaster<StaticBox>* raycaster, int thread) override {
        // Handing over this as the parent continues the chain from tile to roof to house, on which
        // the holder of a hit is found.
        raycaster->insert(thread, &roof, this, raycaster->newRayID());
        return sizeof roof;
    }
    int64_t collapse(DynamicRaycaster<StaticBox>* raycaster, int thread) override {
        raycaster->remove(thread, &roof);
        return sizeof roof;
    }
    void setIntersectionData(const RayQuery&, IntersectionData&) override {}
    Roof roof;
};

// A context that keeps a hit also keeps the resource behind it loaded, or hitPrimitive would point
// to something that is gone. The resource is the house, two steps above the tile that was hit.
TEST(Shading, HitsHoldWhatCanBeUnloaded) {
    House house;
    TestScene scene;
    scene.add(house);
    scene.begin();
    scene.trace({0.5f, 0.5f, 1.5f}, {0, 0, -1}, [&](KeloContext& ctx) {
        EXPECT_EQ(ctx.hitPrimitive, &house.roof.tile);
        EXPECT_EQ(ctx.heldResource, &house);
        ResourceManager& resources = *scene.sequence.resourceManager;
        // Less than the roof needs, so that the next access would like to unload the house.
        resources.setMemLimit(1);
        resources.beginAccess(0); // unloads what nobody holds
        resources.endAccess(0);
        EXPECT_TRUE(resources.isLoaded(&house));
    });
}

TEST(Shading, MirrorAndPaneComposeExactly) {
    TestScene scene;
    scene.setEnvironment(white);
    auto* map = queryInterface<SequenceDataBgMap>(&scene.sequence);
    // Differs from the white sky of the other rays and so shows that the mirrored ray asks for the
    // reflection map.
    map->reflection.color = {0.2f, 0.4f, 0.8f};
    Surface floor = square({0, 0, 0}, 10, mirror({1, 0.5f, 1}));
    Surface pane = square({0, 0, 1}, 10, matte(Color(), {0.5f, 0.5f, 0.25f}));
    Surface clear = square({0, 0, 3}, 10, matte(Color(), white));
    scene.add(floor);
    scene.add(pane);
    scene.add(clear);
    scene.begin();
    // through the pane, mirrored, and through the pane again
    scene.trace({0, 0, 2}, down, [&](KeloContext& ctx) {
        // Sky, pane, mirror and pane multiplied: 0.2 * 0.5 * 1 * 0.5 for red, 0.4 * 0.5 * 0.5 *
        // 0.5 for green, 0.8 * 0.25 * 1 * 0.25 for blue. Each comes to 0.05. The clear square
        // above has no share in it.
        expectNear(ctx.result.color, {0.2f * 0.25f, 0.4f * 0.5f * 0.25f, 0.8f * 0.0625f}, 1e-6f);
        expectNear(ctx.result.alpha, white, 1e-6f);
        expectNear(ctx.result.transparency, Color(), 1e-6f);
        // The same context went on through the pane to the mirror, but afterwards it must describe
        // the pane again, with the distance from z = 2 to z = 1 and no depth left over.
        EXPECT_EQ(ctx.shadeData, &pane); // the hit is the first one
        EXPECT_NEAR(ctx.hitDistance, 1, 1e-6);
        EXPECT_NE(ctx.serial, 0u);
        EXPECT_EQ(ctx.transpDepth, 0);
    });
    // beside everything, and from behind the pane
    expectNear(scene.trace({0, 0, 2}, up), white, 0);
    expectNear(scene.trace({0, 0, 0.5f}, up), {0.5f, 0.5f, 0.25f}, 1e-6f);

    // One level is too few for this way, so the sky behind the pane is lost. The limit is raised
    // again before the next trace, which needs more.
    scene.sequence.options.mtl_transpMaxLevels = 1;
    expectNear(scene.trace({0, 0, 0.5f}, up), Color(), 0);
    scene.sequence.options.mtl_transpMaxLevels = 50;
    pane.visible = 0; // to the camera, not to the mirrored ray
    // The pane now filters once, on the way up: 0.1, 0.1 and 0.2.
    expectNear(scene.trace({0, 0, 2}, down), {0.2f * 0.5f, 0.4f * 0.5f * 0.5f, 0.8f * 0.25f}, 1e-6f);
}

// Absorbs along its segment and tells what it has seen.
struct Fog : KeloVolume {
    explicit Fog(float density) : density(density) {}
    // Expects the segment between rayOrigin and hitPoint. The share exp(-density * length) passes
    // and the rest becomes alpha, without any colour: density 0.5 over a length of 2 lets 0.37
    // through.
    void shadeVolume(KeloContext& ctx) override {
        const float length = float((ctx.hitPoint - ctx.rayOrigin).length());
        const Color passing(std::exp(-density * length));
        ctx.result.set(Color(), passing, passing.whiteComplement(), passing);
    }
    float density;
};

TEST(Shading, VolumesActWhereThePathIsInThem) {
    TestScene scene;
    scene.setEnvironment(white);
    Fog thin(0.5f), thick(2);
    // Two slabs that overlap: thin from z = 3 to 1, thick from 2 to 0.
    Surface thinTop = square({0, 0, 3}, 10, boundary), thickTop = square({0, 0, 2}, 10, boundary);
    // The ends have swapped edges and look down, so that a ray from above enters through the tops
    // and leaves through the ends.
    Surface thinEnd({-10, -10, 1}, {0, 20, 0}, {20, 0, 0}, boundary),
        thickEnd({-10, -10, 0}, {0, 20, 0}, {20, 0, 0}, boundary);
    thinTop.inside = thinEnd.inside = &thin;
    thickTop.inside = thickEnd.inside = &thick;
    for (Surface* surface : {&thinTop, &thickTop, &thinEnd, &thickEnd}) scene.add(*surface);
    scene.begin();
    // Where the slabs overlap, both absorb: 0.5 * 2 + 2 * 2 = 5. If only the thick one acted
    // there, the exponent would be 4.5.
    expectNear(scene.trace({0, 0, 4}, down), Color(std::exp(-0.5f * 2 - 2 * 2)), 1e-5f);

    // Around everything: on the camera's ray before the first hit, nowhere inside.
    Fog around(0.1f);
    queryInterface<SequenceDataEnvironmentVolumes>(&scene.sequence)->volumes.append(&around);
    // Stops the ray at its first hit, so that volumeResult covers only the unit of length from z =
    // 4 to 3.
    scene.sequence.options.mtl_transpMaxLevels = 0;
    // Checked after the trace: it would still be null if the callback had not run.
    Surface* hit = nullptr;
    scene.trace({0, 0, 4}, down, [&](KeloContext& ctx) {
        hit = static_cast<Surface*>(ctx.shadeData);
        expectNear(ctx.volumeResult.transparency, Color(std::exp(-0.1f)), 1e-5f);
    });
    EXPECT_EQ(hit, &thinTop);
}

TEST(Shading, VolumesShareOnePlace) {
    struct FogPlugin : WithInterfaces<KeloPlugin, VolumetricInterface> {
        using WithInterfaces::WithInterfaces;
        void shadeVolume(KeloContext& ctx) override { fog.shadeVolume(ctx); }
        float getIOR(KeloContext&) override { return ior; }
        Fog fog{1};
        float ior = 1;
    };
    static PluginType<FogPlugin> type("TestFog", 9102, {});
    TestScene scene;
    DefPluginListParam list("volumes");
    // Slots 0 and 2 are filled and slot 1 stays empty, which the combined volume has to bear.
    list.setCount(3, 0);
    for (int i = 0; i < 2; i++) {
        auto& fog = scene.add<FogPlugin>(type);
        fog.fog.density = float(i + 1);
        fog.ior = 1 + float(i);
        list.setObject(&fog, nullptr, 2 * i, 0);
    }
    Plugin* both = scene.plugins->newPlugin("VolumeMulti", nullptr, 0);
    ASSERT_TRUE(both);
    queryInterface<KeloPluginInterface>(both)->setParameter(&list); // no hook has run
    KeloContext ctx;
    ctx.hitPoint = {0, 0, 0.5};
    KeloVolume* volume = queryInterface<VolumetricInterface>(both);
    volume->shadeVolume(ctx);
    // The densities 1 and 2 add up over a length of 0.5.
    expectNear(ctx.result.transparency, Color(std::exp(-1.5f)), 1e-6f);
    EXPECT_EQ(volume->getIOR(ctx), 2);
}

TEST(Shading, ChildrenTakeWhatTheyInherit) {
    TestScene scene;
    scene.begin();
    // Large enough to be seen in spawnOrigin: the child starts at 3 + 0.5 along its direction.
    scene.sequence.options.ray_bias = 0.5f;
    KeloContext& ctx = *scene.renderer.getThreadData(3)->newContext();
    // Of these flags only rayInside may reach the child. The others belong to the parent's own
    // ray.
    ctx.rayFlags =
        rayEnvironment | rayNoEnvironmentFog | rayFreshWeight | rayBackColour | rayInside | rayReflection;
    ctx.pathWeight = Color(0.5f);
    ctx.hitPoint = {1, 2, 3};
    ctx.hitID = 77;
    KeloContext& child = *ctx.newSpawnContext(Color(0.5f), spawnDiffuse, up);
    EXPECT_EQ(child.rayFlags, uint32_t(rayInside | spawnDiffuse | rayTraced)); // and is no reflection
    EXPECT_EQ(child.flags2, uint32_t(ownDiffuse));
    EXPECT_EQ(child.depth, 1);
    EXPECT_EQ(child.giDepth, 1);
    EXPECT_EQ(child.threadIndex, 3);
    EXPECT_EQ(child.skipID, 77u);
    EXPECT_EQ(child.spawnOrigin, TracePoint(1, 2, 3.5));
    EXPECT_EQ(child.pathWeight, Color(0.25f));
    // With rayFreshWeight the path starts anew at white instead of 0.5 * 0.5. Its seed must differ
    // from that of the first child, or both would draw the same random numbers.
    KeloContext& fresh = *ctx.newSpawnContext(Color(0.5f), rayFreshWeight, up);
    EXPECT_EQ(fresh.pathWeight, white);
    EXPECT_NE(fresh.sampleSeed, child.sampleSeed);
    child.release();
    fresh.release();
    ctx.release();

    KeloContext alone; // no renderer: nothing to trace, nothing to crash
    expectNear(alone.traceUnitDir(up, 0, 1), Color(), 0);
    alone.newSerial();
    EXPECT_NE(alone.serial, 0u);
    // Even without a renderer a context must come back, and release() must be able to dispose of
    // it.
    alone.newSameContext()->release();
}

// Only the offsets are set. -from is the right inverse only because the camera is not turned.
void look(KeloFrameData& frame, const TracePoint& from) { // along -z
    frame.camToWorld.offs = from;
    frame.worldToCam.offs = -from;
}

// Checks that guided directions favour the bright cell without changing the mean. aim() moves u
// and turn and returns how much denser the rays are there than even ones, so each ray counts 1 /
// density.
TEST(Guide, SendsDiffuseRaysToTheLightWhereTheyCountLess) {
    constexpr int side = DiffuseGuide::side;
    const TracePoint here{0.3, 0.3, 0}, elsewhere{0.3, 5, 0};
    DiffuseGuide::Place place{DiffuseGuide::findKey(here, up, 1), {}};
    place.light.fill(1);
    // One cell of the table, in row 3 of u and column 7 of turn, is 400 times as bright as the
    // others.
    place.light[3 * side + 7] = 400;
    const DiffuseGuide guide({place}, 1);

    constexpr uint32_t rays = 1 << 16;
    float sum = 0, slope = 0;
    int atLight = 0;
    for (uint32_t i = 0; i < rays; i++) {
        auto [u, turn] = samples::latticePoint(i, 1);
        const float share = 1 / guide.aim(here, up, u, turn);
        sum += share / rays;
        // The weighted mean of u * turn must remain what even points give, 1/2 * 1/2. The sum of
        // the weights alone would not notice directions that are shifted.
        slope += share * u * turn / rays;
        atLight += int(u * side) == 3 && int(turn * side) == 7;
    }
    EXPECT_NEAR(sum, 1, 1e-3);
    EXPECT_NEAR(slope, 0.25, 1e-3);
    EXPECT_GT(atLight, rays / 2);

    float u = 0.7f, turn = 0.2f;
    // Nothing is known about this place, so the numbers stay as they are, with the density 1.
    EXPECT_EQ(guide.aim(elsewhere, up, u, turn), 1);
    EXPECT_EQ(std::pair(u, turn), std::pair(0.7f, 0.2f));
}

TEST(WholeImages, FurnaceStaysWhite) {
    TestScene scene;
    scene.setEnvironment(white);
    scene.width = scene.height = 40;
    scene.setupFrame = [](KeloFrameData& frame) { look(frame, {0, 0, 3}); };
    scene.sequence.gi.on = 1;
    scene.sequence.dmcGI.depth = 1000;
    Surface floor = square({0, 0, 0}, 1, matte(white)), shelf = square({0.5f, 0, 0.5f}, 0.5f, matte(white));
    Surface wall({-1, -1, 0}, {0, 2, 0}, {0, 0, 1}, matte(white));
    scene.add(floor);
    scene.add(shelf);
    scene.add(wall);
    // Each pixel is checked by itself, since a mean could hide dark corners beneath the shelf or
    // along the wall.
    for (const Color& pixel : scene.renderColors()) expectNear(pixel, white, 0.005f);
}

// Surfaces under a white sky, seen from above.
struct SceneFromAbove : TestScene {
    explicit SceneFromAbove(int depth) {
        setEnvironment(white);
        width = height = 64;
        setupFrame = [](KeloFrameData& frame) { look(frame, {0, 0, 3}); };
        sequence.gi.on = 1;
        // One diffuse subdivision. The depth is left to each test, as 0 keeps the first bounce
        // alone.
        sequence.dmcGI = {.subdivs = 1, .depth = depth};
    }
    void addSquare(const Vector& corner, const Vector& u, const Vector& v, Surface::MakeLayer makeLayer) {
        add(surfaces.emplace_back(corner, u, v, std::move(makeLayer)));
    }
    void addStrips(const Color& color) { // with gaps between them: most noise comes from their edges
        // 300 strips, each 0.01 wide and 0.01 apart, cover half of the ground from -3 to 3.
        for (int i = -150; i < 150; i++)
            addSquare({0.02f * float(i), -3, 0}, {0.01f, 0, 0}, {0, 6, 0}, matte(color));
    }
    // A deque, because the scene holds references to surfaces while more are appended.
    std::deque<Surface> surfaces;
};

// On the plain floor the noise comes from diffuse rays, which meet either the sky or the black
// wall, so more of them help. All rays from the strips see the same white sky, and only more
// camera samples smooth the edges.
TEST(WholeImages, TakeDiffuseRaysWhereNoiseComesFromThem) {
    double rays[2]; // for each sample
    for (const bool strips : {false, true}) {
        SceneFromAbove scene(0);
        scene.sequence.imageSampler.fixed_subdivs = 4;
        if (strips) {
            scene.addStrips(white * 0.2f);
        } else { // a floor, and a black wall beside it
            scene.addSquare({-3, -30, 0}, {6, 0, 0}, {0, 60, 0}, matte(white));
            scene.addSquare({3, -30, 0}, {0, 60, 0}, {0, 0, 30}, matte(Color()));
        }
        scene.render([&](KLRegionData&) {
            // 16 is fixed_subdivs squared, the samples of each pixel.
            rays[strips] = double(scene.sequence.rayServer->getRayCount()) / (64 * 64 * 16);
        });
    }
    EXPECT_GT(rays[0], 4);   // four of each hit
    EXPECT_LT(rays[1], 1.8); // at most one of each hit, on half of the picture
}

// What little is seen of a point gets few diffuse rays, of which each counts the more.
TEST(WholeImages, ShowIndirectLightBehindADarkPane) {
    for (const float clear : {1.0f, 0.1f, 0.01f}) {
        SceneFromAbove scene(0);
        scene.sequence.imageSampler.fixed_subdivs = 4;
        scene.addSquare({-3, -3, 0}, {6, 0, 0}, {0, 6, 0}, matte(white * 0.5f));
        // 0.05 before the camera and 0.05 to each side, the pane fills the same angle as the
        // floor, 3 away and 3 to each side. So all light in the picture comes through it.
        scene.addSquare({-0.05f, -0.05f, 2.95f}, {0.1f, 0, 0}, {0, 0.1f, 0}, matte(Color(), white * clear));
        float brightness = 0;
        scene.render([&](KLRegionData& image) {
            const Color* pixels = image.getChannel(0)->pixels<Color>();
            for (int i = 0; i < 64 * 64; i++) brightness += pixels[i].intensity() / (64 * 64);
        });
        // Divided by the pane's transparency, the mean must always be the floor's albedo. The
        // tolerance thus is relative and equally strict for the darkest pane.
        EXPECT_NEAR(brightness / clear, 0.5f, 0.01f) << clear;
    }
}

// Most noise in this picture comes from the edges of strips between two walls. That calls for few diffuse
// rays, which must not be seen: an adaptive sampler would take dark samples for clean ones, and gets no
// fewer.
TEST(WholeImages, AreAsBrightWithFewDiffuseRays) {
    const struct {
        const char* name;
        int sampler, subdivs;
        bool sendsFew;
    } cases[] = {{"too short to look for the best number", fixedSampler, 2, false},
                 {"with few rays", fixedSampler, 6, true},
                 {"adaptive", adaptiveSampler, 6, false}};
    float expected = 0;
    for (const auto& [name, sampler, subdivs, sendsFew] : cases) {
        SCOPED_TRACE(name);
        SceneFromAbove scene(4);
        auto& settings = scene.sequence.imageSampler;
        settings.type = sampler;
        // All three get the same value, so that each pixel takes subdivs * subdivs samples with
        // either sampler and the ray counts can be compared.
        settings.fixed_subdivs = settings.dmc_minSubdivs = settings.dmc_maxSubdivs = subdivs;
        scene.addStrips(white * 0.4f);
        scene.addSquare({-3, -3, 0}, {0, 6, 0}, {0, 0, 6}, matte(white * 0.8f));
        scene.addSquare({3, -3, 0}, {0, 0, 6}, {0, 6, 0}, matte(white * 0.8f));

        float brightness = 0;
        double rays = 0;
        scene.render([&](KLRegionData& image) {
            const Color* pixels = image.getChannel(0)->pixels<Color>();
            for (int i = 0; i < 64 * 64; i++) brightness += pixels[i].intensity() / (64 * 64);
            rays = double(scene.sequence.rayServer->getRayCount()) / (64 * 64 * subdivs * subdivs);
        });
        EXPECT_EQ(rays < 2, sendsFew);
        // The first case sets the measure for the other two.
        if (expected == 0) expected = brightness;
        EXPECT_NEAR(brightness, expected, 0.002);
    }
}

TEST(WholeImages, AreTheSameOnAnyNumberOfThreads) {
    std::vector<Color> images[2];
    for (int i = 0; i < 2; i++) {
        TestScene scene;
        scene.setEnvironment({0.3f, 0.6f, 1});
        scene.width = 100;
        scene.height = 60;
        scene.threads = i ? 8 : 1;
        scene.setupFrame = [](KeloFrameData& frame) { look(frame, {0, 0, 3}); };
        scene.sequence.imageSampler.type = 1;
        scene.sequence.imageSampler.dmc_minSubdivs = 3;
        scene.sequence.gi.on = 1;
        Surface floor = square({0, 0, 0}, 1, matte({0.8f, 0.5f, 0.3f}));
        Surface wall({-0.5f, -1, 0}, {0, 2, 0}, {0, 0, 1}, mirror(Color(0.9f)));
        Surface pane = square({0.5f, 0, 0.5f}, 0.5f, matte(Color(0.5f), Color(0.3f)));
        scene.add(floor);
        scene.add(wall);
        scene.add(pane);
        images[i] = scene.renderColors();
    }
    // Without this check two empty images would pass as equal.
    ASSERT_EQ(images[0].size(), 6000u);
    // Compared bit by bit, without tolerance: even sums taken in another order would be noticed.
    EXPECT_TRUE(images[0] == images[1]);
}

} // namespace
