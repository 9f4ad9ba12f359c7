// The spot, the sun and the sphere.

#include "plugins/scene/tests/light_scene.h"

#include <kelo/setup.h>

using namespace KUtils;

namespace {

// The direction of the test rays, which look at the floor from just above it.
const Vector down(0, 0, -1);

// Of a point light of intensity 4 at height 2, so far from its foot.
float bare(float x) { return 8 / std::pow(4 + x * x, 1.5f); }
// Where a ray leaving a light at height 2 meets the floor, if it leans by theta from the vertical.
// An angle of 0.25 gives 2 * tan(0.25) = 0.51.
float atAngle(float theta) { return 2 * std::tan(theta); }

// Shows its coordinates as color: u in red, v in green, blue always 1. A wrong offset, scale or
// mirroring of a texture thus shows directly in the result.
Pattern uv([](const Vector& uvw) { return AColor(uvw.x, uvw.y, 1, 1); });

// The beam's half angle is 0.5, so 0.49 is lit and 0.51 dark. A penumbra of 0.2 fades from 0.5 to
// 0.7: x = 1.36827 lies at angle 0.6, half way, and gets half of bare(x) = 0.5622. A penumbra of
// -2 is limited to the cone's full angle of 1, so the light falls as 0.5 - angle: 0.5 on the axis,
// 0.25 at a quarter. Decay regions go by distance from the light: x = 1.5 is 2.5 away and dark, x
// = 4 is 4.47 away and lit.
TEST(SpotLight, ShapesItsBeam) {
    // Intensity 4 at height 2 gives 4 / 2² = 1 at the foot, which keeps the expected values
    // simple. The cases with units set their own intensity instead.
    const auto spot = [](TestLight& light) -> TestLight& { return light.set("intensity", 4.0f); };
    const float inside = atAngle(0.49f), outside = atAngle(0.51f), quarter = atAngle(0.25f);
    // The barn doors stand at 0.35 by default, between these two angles. In the case with a left
    // door of 0.1 and a penumbra of 0.2, the door's edge fades from 0.1 to 0.3, so a quarter gets
    // (0.3 - 0.25) / 0.2 = 1/4; the bottom door of 0.2 leaves (0.4 - 0.25) / 0.2 = 3/4.
    const float door = atAngle(0.34f), behindDoor = atAngle(0.36f);
    // clang-format off
    expectOnFloor("LightSpot", {
        {"hard", spot, {{0, 0, 1}, {inside, 0, bare(inside)}, {0, outside, 0}}},
        {"hard and cubic", [&](TestLight& l) { spot(l).set("falloffType", 1); }, {{inside, 0, bare(inside)}, {outside, 0, 0}}},
        {"penumbra", [&](TestLight& l) { spot(l).set("penumbraAngle", 0.2f); }, {{1.36827f, 0, 0.28110f}, {1.7f, 0, 0}}},
        {"cubic penumbra", [&](TestLight& l) { spot(l).set("penumbraAngle", 0.2f).set("falloffType", 1); }, {{1.36827f, 0, 0.31189f}, {1.7f, 0, 0}}},
        {"penumbra wider than the cone", [&](TestLight& l) { spot(l).set("penumbraAngle", -2.0f); }, {{0, 0, 0.5f}, {quarter, 0, bare(quarter) / 4}}},
        {"no cone", [&](TestLight& l) { spot(l).set("coneAngle", 0.0f); }, {{0, 0, 1}, {0.01f, 0, 0}}},
        {"drop-off", [&](TestLight& l) { spot(l).set("dropOff", 4.0f); }, {{0, 0, 1}, {quarter, 0, bare(quarter) * 0.89321f}}},
        {"linear decay", [&](TestLight& l) { spot(l).set("decay", 1.0f); }, {{0, 0, 2}}},
        {"regions", [&](TestLight& l) { spot(l).set("coneAngle", 3.0f).set("useDecayRegions", 1); },
         {{0, 0, 1}, {1.5f, 0, 0}, {4, 0, bare(4)}, {7, 0, 0}, {9, 0, bare(9)}, {11, 0, 0}}},
        {"doors", [&](TestLight& l) { spot(l).set("barnDoor", 1); }, {{-door, 0, bare(door)}, {-behindDoor, 0, 0}, {0, door, bare(door)}, {0, behindDoor, 0}}},
        {"left and bottom door", [&](TestLight& l) { spot(l).set("barnDoor", 1).set("barnDoorLeft", 0.1f).set("barnDoorBottom", 0.2f).set("penumbraAngle", 0.2f); },
         {{quarter, 0, bare(quarter) / 4}, {-quarter, 0, bare(quarter)}, {0, -quarter, bare(quarter) * 0.75f}, {0, quarter, bare(quarter)}}},
        {"turned", [&](TestLight& l) { spot(l).place({0, 0, 2}, {0.6f, 0, 0.8f}); }, {{0, 0, 0}, {8.0f / 3, 0, bare(8.0f / 3)}}},
        {"slide", [&](TestLight& l) { spot(l).set("coneAngle", 1.5707963f).set("color_tex", &uv); }, {{1, 0, Color(0.25f, 0.5f, 1) * bare(1)}, {0, -1, Color(0.5f, 0.75f, 1) * bare(1)}}},
        {"lumens", [&](TestLight& l) { l.set("units", 1).set("intensity", 1000.0f); }, {{0, 0, 1 / (0.122417f * 19.73921f) / 4}}},
        {"luminance", [&](TestLight& l) { l.set("units", 2).set("intensity", 4000.0f); }, {{0, 0, 1}}},
        {"watts", [&](TestLight& l) { l.set("units", 3).set("intensity", 1000 / 683.0f); }, {{0, 0, 1 / (0.122417f * 19.73921f) / 4}}},
        {"radiance", [&](TestLight& l) { l.set("units", 4).set("intensity", 4000 / 683.0f); }, {{0, 0, 1}}},
        {"lumens without a cone", [&](TestLight& l) { l.set("units", 1).set("coneAngle", 0.0f); }, {{0, 0, 0}}},
        {"cut off", [&](TestLight& l) { spot(l).set("cutoffThreshold", 0.95f); }, {{0, 0, 1}, {quarter, 0, 0}}},
    });
    // The edge of the shadow cuts the disc of radius 0.4. At x = 0 it passes through the centre
    // and leaves half. At -0.2 it passes at half the radius and leaves 0.8045 of the area, and at
    // 0.41 the disc is hidden altogether. The light is sampled, hence the looser tolerance.
    expectOnFloor("LightSpot", {
        {"soft shadow", [&](TestLight& l) { spot(l).set("shadowRadius", 0.4f); }, {{0, 0, 0.5f}, {-0.2f, 0, 0.8045f * bare(0.2f)}, {0.41f, 0, 0}}},
    }, Screen::halfWay, 16, 0.01f);
    // clang-format on
}

// The lumens of a spot are what arrives on a large floor below it, whatever its edge.
TEST(SpotLight, SendsItsLumens) {
    for (const float cone : {0.2f, 1.0f})
        for (const float penumbra : {-2 * cone, -0.5f * cone, -0.1f, 0.0f, 0.1f, 0.7f})
            for (const int falloff : {0, 1}) {
                // A new scene for each mix of cone, penumbra and falloff. The penumbra of twice
                // the cone, inwards, covers the case where the soft edge is wider than the beam
                // itself.
                LightScene scene;
                TestLight& light = scene.addLight("LightSpot").place({0, 0, 1}).set("units", 1);
                light.set("intensity", 1000.0f);
                light.set("coneAngle", cone).set("penumbraAngle", penumbra).set("falloffType", falloff);
                Surface floor = matteFloor();
                scene.add(floor);
                scene.begin();
                constexpr int rings = 1000;
                // The light is at height 1, so the tangent is the radius of the lit disc. Only a
                // positive penumbra widens the beam; a negative one eats into it, and the cone
                // alone sets the reach.
                const float reach = std::tan(cone / 2 + std::max(penumbra, 0.0f)), width = reach / rings;
                double lumens = 0;
                for (int i = 0; i < rings; i++) {
                    const float x = (float(i) + 0.5f) * width;
                    // Sums over thin rings, each sampled at its middle. The ring's area is 2 * pi
                    // * x * width, and the further pi turns the radiance of a matte floor into the
                    // light that arrives on it. On this scale 1000 lumens come to 1.
                    lumens += scene.trace({x, 0, 0.1f}, down).r * pi * 2 * pi * x * width;
                }
                EXPECT_NEAR(lumens, 1, 0.01) << cone << ", penumbra " << penumbra << ", type " << falloff;
            }
}

TEST(SpotLight, SendsPhotonsThatBringTheSameLight) {
    LightScene scene;
    TestLight& light = scene.addLight("LightSpot").set("intensity", 4.0f).place({0, 0, 2});
    scene.begin();
    expectNear(collectPhotons(scene, light, 1 << 14), Color(0.94210f), 0.02f);
}

// Checks the conservative bounds of a beam: planes that enclose it, and the side and range of
// distances it has with respect to a given plane.
TEST(SpotLight, TellsWhereItCannotShine) {
    LightScene scene;
    auto& narrow = scene.addLight("LightSpot").place({0, 0, 10}).as<AcceleratedLightInterface>();
    auto& wide = scene.addLight("LightSpot").set("coneAngle", 4.0f).as<AcceleratedLightInterface>();
    scene.begin();

    Table<LightPlane> planes;
    narrow.getBoundingPlanes(planes);
    ASSERT_EQ(planes.count(), 6);
    // Tests a point one unit below the narrow light, theta off its axis and phi around it. The
    // positive side of each plane is the inner one.
    const auto isEnclosed = [&](float theta, float phi) {
        const Vector p(std::tan(theta) * std::cos(phi), std::tan(theta) * std::sin(phi), 9);
        return std::ranges::all_of(planes,
                                   [&](const LightPlane& plane) { return dot(plane.n, p) + plane.d > 0; });
    };
    // Six planes that touch the cone form a pyramid whose corners stick out to tan(0.5) / cos(30°)
    // = 0.631, an angle of 0.563. So 0.499 must be inside all round and 0.57 outside all round; a
    // looser fit would fail.
    for (float phi = 0; phi < 6.3f; phi += 0.1f)
        EXPECT_TRUE(isEnclosed(0.499f, phi) && !isEnclosed(0.57f, phi));
    // A cone of 4 radians opens beyond a half-space and brings a seventh plane, which faces
    // straight down.
    wide.getBoundingPlanes(planes);
    ASSERT_EQ(planes.count(), 7);
    EXPECT_NEAR(planes[6].n.z, -1, 1e-6f);

    // The side is 1 if the beam is wholly in front of the plane, -1 if wholly behind, 0 if it
    // crosses. The range tells how far from the light the part in front lies. The light is at
    // height 10 with half angle 0.5: above z = 0 the outermost ray runs 10 / cos(0.5) = 11.3949,
    // and x = 1 is first reached after 1 / sin(0.5) = 2.08583.
    const struct {
        LightPlane plane;
        int side;
        float nearest, farthest;
    } cases[] = {
        {{{0, 0, 1}, 0}, 0, 0, 11.3949f},    {{{0, 0, -1}, 0}, 0, 10, unlimited},
        {{{0, 0, 1}, -11}, -1, 0, 0},        {{{0, 0, -1}, 11}, 1, 0, unlimited},
        {{{0, 0, 1}, -10}, 0, 0, unlimited}, {{{1, 0, 0}, -1}, 0, 2.08583f, unlimited},
    };
    for (const auto& [plane, side, nearest, farthest] : cases) {
        float range[2];
        narrow.getPlaneDistanceRange(range, plane);
        EXPECT_EQ(narrow.classifyPlane(plane), side) << plane.d;
        EXPECT_NEAR(range[0], nearest, 1e-3f) << plane.d;
        EXPECT_NEAR(range[1], farthest, 1e-3f) << plane.d;
    }
}

// Distance and scale must not matter: the slanted light has axes of length 2 and lies below the
// floor, yet brings the cosine 0.6 of its tilt. The texture does follow the placement: with its
// origin at x = 1 and its u axis of length 2, point (2, 3) has u = 0.5 and v = 3, which intensity
// 2 turns into (1, 6, 2).
TEST(DirectLight, ShinesAlikeEverywhere) {
    // clang-format off
    expectOnFloor("MayaLightDirect", {
        {"plain", [](TestLight& l) { l.set("intensity", 2.0f).set("color", Color(1, 0.5f, 0)); }, {{0, 0, {2, 1, 0}}, {90, 5, {2, 1, 0}}}},
        {"faint", [](TestLight& l) { l.set("intensity", 5e-4f); }, {{0, 0, 5e-4f}}},
        {"slanted, scaled, below the floor", [](TestLight& l) { l.place({0, 0, -5}, {1.2f, 0, 1.6f}); }, {{0, 0, 0.6f}}},
        {"from below", [](TestLight& l) { l.place({}, {-1, 0, 0}); }, {{0, 0, 0}}},
        {"textured", [](TestLight& l) { l.set("color_tex", &uv).set("intensity", 2.0f).place({1, 0, 0}, {2, 0, 0}); }, {{2, 3, {1, 6, 2}}}},
        {"off", [](TestLight& l) { l.set("enabled", 0); }, {{0, 0, 0}}},
        {"for highlights", [](TestLight& l) { l.set("affectDiffuse", 0); }, {{0, 0, 0}}},
    });
    // The shadow shows its own color, (1, 0, 0), although the light has intensity 2. A bias of 1.1
    // steps past the screen, so its shadow vanishes. The radius counts at unit distance, and 45
    // degrees make it tan(45°) = 1; x = -0.5 is then again at half the radius and gets 0.8045.
    expectOnFloor("MayaLightDirect", {
        {"shadow", [](TestLight& l) { l.set("intensity", 2.0f).set("shadowColor", Color(1, 0, 0)).place({}); }, {{-0.01f, 0, 2}, {0.01f, 0, {1, 0, 0}}}},
        {"no shadows", [](TestLight& l) { l.set("shadows", 0); }, {{1, 0, 1}}},
        {"bias", [](TestLight& l) { l.set("shadowBias", 1.1f); }, {{1, 0, 1}}},
        {"soft", [](TestLight& l) { l.set("shadowRadius", 0.4f); }, {{0, 0, 0.5f}, {-0.2f, 0, 0.8045f}, {0.41f, 0, 0}}},
        {"soft by degrees", [](TestLight& l) { l.set("shadowRadius", 45.0f).set("shadowRadiusMode", 1); }, {{-0.5f, 0, 0.8045f}, {-1.01f, 0, 1}}},
    }, Screen::halfWay, 16, 0.01f);
    // clang-format on
}

// With a bias or without shadows, the shade of coarse objects follows their smooth normals.
TEST(Lights, ShadowsKeepThemFromSheetsWhoseSmoothNormalsAloneFaceThem) {
    // Bias and shadows decide the outcome together: a light from behind is kept out only with
    // shadows on and no bias.
    struct Case {
        const char* type;
        float bias;
        int shadows;
        bool lit;
    };
    for (const auto& [type, bias, shadows, lit] : {Case{"MayaLightDirect", 0, 1, false},
                                                   {"LightOmni", 0, 1, false},
                                                   {"LightSpot", 0, 1, false},
                                                   {"MayaLightDirect", 0.02f, 1, true},
                                                   {"MayaLightDirect", 0, 0, true}}) {
        LightScene scene;
        // The turned y axis makes the light's own z axis point down, so it shines up at the back
        // of the floor from below.
        TestLight& light = scene.addLight(type).place({0, 0, -2}, {1, 0, 0}, {0, -1, 0});
        if (type != std::string("MayaLightDirect")) light.set("bumped_below_surface_check", 1);
        Surface floor = matteFloor();
        // Faces the light, while the floor's true normal faces away from it. With equal normals
        // the cases could not tell which of the two is used.
        floor.smoothNormal = {0, 0, -1};
        light.set("shadowBias", bias).set("shadows", shadows);
        scene.add(floor);
        scene.begin();
        EXPECT_EQ(!scene.trace({0, 0, 0.1f}, {0, 0, -1}).isBlack(), lit) << type << " " << bias;
    }
}

// The intensity is that of a surface, so a ball shines like a point of intensity times radius
// squared: a radius of 0.0001 with 4e8 gives 4, and 4 at distance 2 gives 1. In lumens, 4 *
// 39478.42 is 4 * 1000 * 4 * pi², which spreads over all directions and the ball's surface. Watts
// and radiance divide by 683 lumens per watt. With radius 3 the floor point is inside the ball.
TEST(SphereLight, LightsLikeAPointOfItsSize) {
    // clang-format off
    expectOnFloor("LightSphere", {
        {"plain", [](TestLight& l) { l.set("intensity", 4.0f); }, {{0, 0, 1}, {2, 0, bare(2)}}},
        {"tiny", [](TestLight& l) { l.set("radius", 1e-4f).set("intensity", 4e8f); }, {{0, 0, 1}, {2, 0, bare(2)}}},
        {"lumens", [](TestLight& l) { l.set("radius", 0.5f).set("units", 1).set("intensity", 4 * 39478.42f); }, {{0, 0, 1}}},
        {"luminance", [](TestLight& l) { l.set("radius", 0.5f).set("units", 2).set("intensity", 16000.0f); }, {{0, 0, 1}}},
        {"watts", [](TestLight& l) { l.set("radius", 0.5f).set("units", 3).set("intensity", 4 * 39478.42f / 683); }, {{0, 0, 1}}},
        {"radiance", [](TestLight& l) { l.set("radius", 0.5f).set("units", 4).set("intensity", 16000 / 683.0f); }, {{0, 0, 1}}},
        {"lumens without a size", [](TestLight& l) { l.set("radius", 0.0f).set("units", 1); }, {{0, 0, 0}}},
        {"around the point", [](TestLight& l) { l.set("radius", 3.0f); }, {{0, 0, 1}}},
    }, Screen::none, 16, 0.005f);
    // Intensity 16 at radius 0.5 is worth 4 and would give 1 at the foot; the screen hides half
    // the ball there and all of it at x = 1.
    expectOnFloor("LightSphere", {
        {"half hidden", [](TestLight& l) { l.set("radius", 0.5f).set("intensity", 16.0f); }, {{0, 0, 0.5f}, {1, 0, 0}}},
    }, Screen::halfWay, 16, 0.01f);
    // clang-format on
}

TEST(SphereLight, IsSeenAsAClosedBall) {
    for (const int invisible : {0, 1}) {
        LightScene scene;
        scene.addLight("LightSphere")
            .set("color", Color(1, 2, 3))
            .set("invisible", invisible)
            .place({0, 0, 5});
        scene.begin();
        const Color shine = invisible ? Color() : Color(1, 2, 3);
        // These rays start at the ball's centre: the surface must be seen from inside as well, in
        // whatever direction.
        for (const Vector& dir : {down, -down, Vector(1, 0, 0), Vector(0.3f, -0.5f, 0.2f)})
            expectNear(scene.trace({0, 0, 5}, dir), shine, 0);
        // The ball's radius is 1 by default. These two rays pass just inside and just outside its
        // outline, one seeing the light's color and the other nothing.
        expectNear(scene.trace({0.98f, 0, 0}, -down), shine, 0);
        expectNear(scene.trace({1.01f, 0, 0}, -down), Color(), 0);
    }
}

// Pins the layout of the numbers that each light hands over; changing their order or count breaks
// whatever reads them. A light that is turned off must give an empty record, not one full of
// zeros.
TEST(Lights, DescribeThemselvesToGPUEngines) {
    LightScene scene;
    // Color (1, 0.5, 0) times intensity 2 appears as 2, 1, 0. The placement is turned by a quarter
    // and has one axis of length 2, so that swapped axes or a forgotten division by the scale show
    // up.
    const auto add = [&](const char* type) -> TestLight& {
        return scene.addLight(type)
            .set("color", Color(1, 0.5f, 0))
            .set("intensity", 2.0f)
            .set("shadowBias", 0.25f)
            .place({1, 2, 3}, {0, 2, 0}, {-1, 0, 0});
    };
    TestLight &spot = add("LightSpot").set("specular_contribution", 0.5f), &sun = add("MayaLightDirect");
    TestLight &sphere = add("LightSphere").set("radius", 4.0f), &off = add("LightSphere").set("enabled", 0);
    scene.begin();
    // clang-format off
    EXPECT_THAT(withoutType(getRecord(spot), 3), areFloats({0, 2, 1, 0, 1, 0.25f, 0.877583f, -0.122417f, 0, 1, 13, 1, 0.5f,
                                                            0, -1, 0, 0.5f, 0, 0, 0, 0, 0.5f, 1, 2, 3}));
    EXPECT_THAT(withoutType(getRecord(sun), 1), areFloats({0, 2, 1, 0, 1, 0.25f, 1, 1, 1, 0, 0, 1}));
    EXPECT_THAT(withoutType(getRecord(sphere), 6), areFloats({0, 19, 2, 1, 0, 0.25f, 4, 0, 1, 15, 1, 1, 1, 1, 1,
                                                              1, 2, 3, 4, 1, 0, -1, 0, 0, 0, -1}));
    // clang-format on
    EXPECT_TRUE(getRecord(off).empty());
}

TEST(Lights, TakeTheirBeamsAndBallsAlongWhenTheyMove) {
    // Runs along x at 10 units per unit of time, at height 2. Where the light is thus depends
    // visibly on the time of the ray.
    const auto move = [](double time) { return TraceTransform(Matrix::identity(), {10 * time, 0, 2}); };
    // Bright only within 0.1 of the light's origin along u. A directional light looks alike
    // everywhere, so without such a stripe its movement could not be seen.
    Pattern nearAxis([](const Vector& uvw) { return AColor(Color(std::abs(uvw.x) < 0.1f ? 0.25f : 0.0f)); });
    const struct {
        const char* type;
        size_t recordSize;
        float above;
    } cases[] = {{"LightSpot", 49, 0}, {"MayaLightDirect", 18, 0}, {"LightSphere", 35, 1}};
    for (const auto& [type, recordSize, above] : cases) {
        SCOPED_TRACE(type);
        LightScene scene;
        scene.tune = [](KeloSequenceData& s) { s.motionBlur.on = 1; };
        // The frame spans the whole movement. Its three samples fall at 0, 0.5 and 1, so the times
        // 0.1 and 0.75 tested below need the light between samples.
        scene.setupFrame = [](KeloFrameData& f) {
            f.frameStart = 0;
            f.frameEnd = 1;
        };
        TestLight& light = scene.addLight(type).set("nsamples", 3);
        light.give<MovingParam<TraceTransform, decltype(move)>>("transform", move);
        if (type == std::string("MayaLightDirect")) light.set("color_tex", &nearAxis);
        Surface floor = matteFloor();
        scene.add(floor);
        scene.begin();
        EXPECT_EQ(getRecord(light).size(), recordSize);
        for (const float time : {0.1f, 0.75f})
            for (const Vector& dir : {down, -down}) {
                KeloContext* ctx = scene.renderer.getThreadData(0)->newContext();
                // The ray starts below the light's place at that very time. Looking down it sees
                // the floor lit from height 2, 1 / 2² = 0.25; looking up it meets the ball, but no
                // spot or sun.
                ctx->setRay(0, 0, {TracePoint(10 * time, 0, 0.5f), dir}, spawnCamera, time, 0, unlimited,
                            nullptr, Color::white());
                expectNear(ctx->traceCurrentRay(), Color(dir.z > 0 ? above : 0.25f), 0.01f);
                ctx->release();
            }
    }
}

} // namespace
