/*
 * Checks lights against brightnesses worked out by hand, on a floor at height 0. The tables give
 * expectOnFloor a name, a function that sets up the light, and points as x, y and expected
 * brightness. The later tests build a LightScene themselves: lights and any surfaces come first,
 * then begin, and after it rays are traced, photons collected or a light's interfaces and records
 * read.
 */
#include "plugins/scene/tests/light_scene.h"

#include <kelo/texture.h>

using namespace KUtils;

namespace {

const Vector down(0, 0, -1);

// For a light at height 2, so far from its foot.
float cosine(float x) { return 2 / std::hypot(2.0f, x); }
float atAngle(float theta) { return 2 * std::tan(theta); }

TestLight& fade(TestLight& light, const std::string& which, float start, float end) {
    const bool near = which == "near";
    return light.set(near ? "near_attenuation" : "far_attenuation", 1)
        .set(near ? "near_attenuation_start" : "far_attenuation_start", start)
        .set(near ? "near_attenuation_end" : "far_attenuation_end", end);
}

TEST(OmniLight, FadesWithDistance) {
    // An unknown type is expected to decay like the linear one. Nearer than the start nothing
    // decays, so a start of 4 leaves the foot fully lit.
    const auto decay = [](int type, float start) {
        return [=](TestLight& light) { light.set("decay_type", type).set("decay_start", start); };
    };
    // clang-format off
    expectOnFloor("LightOmniMax", {
        {"no decay", decay(0, 1), {{0, 0, 1}, {30, 0, cosine(30)}}},
        {"linear", decay(1, 1), {{0, 0, 0.5f}}},
        {"square", decay(2, 1), {{0, 0, 0.25f}, {1.5f, 0, 0.16f * 0.8f}}},
        {"unknown decay", decay(7, 1), {{0, 0, 0.5f}}},
        {"before the decay starts", decay(2, 4), {{0, 0, 1}}},
        {"near", [](TestLight& l) { fade(l, "near", 2.1f, 2.9f); }, {{0, 0, 0}, {1.5f, 0, 0.4f}, {3, 0, cosine(3)}}},
        {"far", [](TestLight& l) { fade(l, "far", 2.25f, 3.25f); }, {{0, 0, 1}, {1.5f, 0, 0.84375f * 0.8f}, {3, 0, 0}}},
        {"sudden", [](TestLight& l) { fade(fade(l, "near", 2, 2), "far", 2, 2); }, {{0, 0, 1}, {0.1f, 0, 0}}},
        {"lumens", [](TestLight& l) { l.set("units", 1).set("intensity", 39478.42f); }, {{0, 0, 1}}},
    });
    // clang-format on
}

// Of a point at x the screen hides the places of the light whose x is above -x.
TEST(OmniLight, CastsTheShadowOfItsShape) {
    // The first size is the full length along the light's x axis; 0 there makes a point, whatever
    // the others are. A line of 0.04 spans -0.02 to 0.02, and from x = -0.01 the part below 0.01
    // is seen, 0.03 / 0.04 = 0.75. A cube shines from its faces: four show 0.75, one everything
    // and one nothing, (4 * 0.75 + 1) / 6 = 2/3. For the ball the size is the radius.
    const auto box = [](float u, float v, float w) {
        return
            [=](TestLight& l) { l.set("shadowRadius", u).set("shadowRadius1", v).set("shadowRadius2", w); };
    };
    // clang-format off
    expectOnFloor("LightOmniMax", {
        {"hard", box(0, 1, 1), {{-0.01f, 0, 1}, {0.01f, 0, 0}}},
        {"line", box(0.04f, 0, 0), {{-0.01f, 0, 0.75f}, {0.01f, 0, 0.25f}, {0.021f, 0, 0}}},
        {"sheet", box(0.04f, 0.1f, 0), {{-0.01f, 0, 0.75f}, {0.021f, 0, 0}}},
        {"cube", box(0.04f, 0.04f, 0.04f), {{-0.01f, 0, 2.0f / 3}, {0.01f, 0, 1.0f / 3}}},
        {"long box", box(0.04f, 0.02f, 0.02f), {{-0.01f, 0, 0.7f}}},
        {"turned line", [&](TestLight& l) { box(0.04f, 0, 0)(l.place({0, 0, 2}, {0, 1, 0}, {-1, 0, 0})); }, {{-0.01f, 0, 1}}},
        {"ball", [](TestLight& l) { l.set("shadowShape", 2).set("shadowRadius", 0.04f); }, {{-0.02f, 0, 0.75f}, {0.042f, 0, 0}}},
        {"ball by a texture", [](TestLight& l) { l.set("shadowShape", 2).set("shadowRadius_tex", 0.04f); }, {{-0.02f, 0, 0.75f}, {0.042f, 0, 0}}},
    }, Screen::halfWay, 32, 0.015f);
    // clang-format on
}

// The light fades from half the hotspot angle to half the fall size, here 0.25 to 0.5, and in a
// cone the fade runs on cosines: at 0.4 it is (cos 0.4 - cos 0.5) / (cos 0.25 - cos 0.5) = 0.476,
// smoothed to 0.46412.
TEST(SpotLight, FadesFromItsHotSpot) {
    const auto spot = [](TestLight& light) -> TestLight& { return light.set("hotspot", 0.5f); };
    // An aspect of 4 doubles the width and halves the height, so the area stays. The fades of both
    // directions are multiplied before smoothing: 0.75 of the way to both edges gives 0.5 * 0.5 =
    // 0.25, smoothed to 0.15625.
    const auto pyramid = [&](TestLight& light) { spot(light).set("shape_type", 1).set("rect_aspect", 4.0f); };
    const float hot = atAngle(0.25f), fading = atAngle(0.4f), width = 2 * atAngle(0.5f), height = width / 4;
    // clang-format off
    expectOnFloor("LightSpotMax", {
        {"cone", spot, {{0, 0, 1}, {hot, 0, cosine(hot)}, {0, fading, 0.46412f * cosine(fading)}, {atAngle(0.51f), 0, 0}}},
        {"unknown shape", [&](TestLight& l) { spot(l).set("shape_type", 5); }, {{0, fading, 0.46412f * cosine(fading)}}},
        {"scaled", [&](TestLight& l) { spot(l).give<DefTransformParam>("transform", TraceTransform(Matrix::identity() * 3, {0, 0, 2})); },
         {{0, fading, 0.46412f * cosine(fading)}}},
        {"overshoot", [](TestLight& l) { l.set("overshoot", 1); }, {{9, 0, cosine(9)}}},
        {"overshoot along the floor", [](TestLight& l) { l.set("overshoot", 1).place({0, 0, 2}, {0, 0, 1}); }, {{1, 0, cosine(1)}, {-1, 0, 0}}},
        {"pyramid", pyramid, {{width / 2, 0, cosine(width / 2)}, {0.75f * width, 0, cosine(0.75f * width) / 2}, {0, 1.01f * height, 0},
                              {0.75f * width, -0.75f * height, 0.15625f * cosine(0.75f * std::hypot(width, height))}}},
        {"closed pyramid", [](TestLight& l) { l.set("shape_type", 1).set("fallsize", 0.0f); }, {{0, 0, 0}}},
        {"lumens of too wide a cone", [](TestLight& l) { l.set("units", 1).set("intensity", 9869.605f).set("fallsize", 4.0f).set("hotspot", -1.0f).set("overshoot", 1); }, {{0, 0, 1}}},
    });
    // clang-format on
}

// A pyramid must answer with null when asked for the accelerated interface, even before the scene
// begins.
TEST(SpotLight, HasAConeOnlyWhileItIsRound) {
    LightScene scene;
    TestLight& round = scene.addLight("LightSpotMax").place({0, 0, 10});
    EXPECT_FALSE(queryInterface<AcceleratedLightInterface>(
        &scene.addLight("LightSpotMax").set("shape_type", 1).plugin));
    scene.begin();
    float range[2];
    round.as<AcceleratedLightInterface>().getPlaneDistanceRange(range, {{0, 0, 1}, 0});
    // The edge of the cone, 0.5 radians off the axis, meets the plane 10 below at a distance of 10
    // / cos 0.5 = 11.3949.
    EXPECT_NEAR(range[1], 11.3949f, 1e-3f);
}

// The sizes are radii here, not angles: between 5 and 10 the light fades, so 7.5 gets 0.5. The
// rectangle keeps its width and divides its height by the aspect. Far fading goes by the distance
// along the beam, 2 all over the floor, so (2 - 1) / (3 - 1) = 0.5 holds even at x = 50.
TEST(DirectLight, ShinesInABeam) {
    const auto beam = [](TestLight& light) -> TestLight& {
        return light.set("fallsize", 10.0f).set("hotspot", 5.0f);
    };
    // clang-format off
    expectOnFloor("LightDirectMax", {
        {"round", beam, {{0, 3, 1}, {0, 7.5f, 0.5f}, {8, 8, 0}}},
        {"rectangle", [&](TestLight& l) { beam(l).set("shape_type", 1).set("rect_aspect", 2.0f); }, {{5, 2.5f, 1}, {7.5f, 3.75f, 0.15625f}, {0, 5.1f, 0}}},
        {"overshoot, fading along the beam", [&](TestLight& l) { fade(beam(l), "far", 1, 3).set("overshoot", 1); }, {{0, 0, 0.5f}, {50, 9, 0.5f}}},
        {"below the floor", [&](TestLight& l) { beam(l).place({0, 0, -1}); }, {{0, 0, 0}}},
        {"lumens", [&](TestLight& l) { beam(l).set("units", 1).set("intensity", 986960.5f); }, {{0, 0, 1}}},
    });
    // The screen lies at height 1 over positive x, so the scaled beam, which starts at 0.9, lights
    // x = 1 from below it. For the soft shadow, rays start up to 1 to either side; those towards x
    // = -0.25 cross the screen's height at -0.25 + s / 2, and the quarter with s above 0.5 is
    // hidden.
    expectOnFloor("LightDirectMax", {
        {"shadow", beam, {{-0.01f, 0, 1}, {0.01f, 0, 0}}},
        {"scaled", [&](TestLight& l) { beam(l).place({0, 0, 0.9f}, {2, 0, 0}, {0, 2, 0}); }, {{1, 0, 1}}},
        {"without a size", [](TestLight& l) { l.set("fallsize", 0.0f).set("overshoot", 1).place({0, 0, 0.9f}); }, {{-1, 0, 1}, {1, 0, 0}}},
        {"soft shadow", [&](TestLight& l) { beam(l).set("shadowRadius", 2.0f); }, {{-0.25f, 3, 0.75f}, {0.51f, 0, 0}}},
    }, Screen::halfWay, 16, 0.01f);
    // clang-format on
}

TEST(Projectors, MapWhatTheyShineOn) {
    // As a fall size this opens the spot light 45 degrees to each side, so half the map is as wide
    // as the place is deep: (1, -2, -4) gives u = 0.5 + 1 / 8 and v = 0.5 - 2 / 8.
    const float rightAngle = 1.5707963f;
    // The omni light picks a side of the cube by the longest coordinate and divides the others by
    // it: (1, -4, 2) gives 0.5 + 1 / 8 and 0.5 - 2 / 8.
    const struct {
        const char* type;
        Vector local, uvw;
        bool hasTrueSlopes = true; // the positive sides of the cube have not
    } cases[] = {
        {"LightOmniMax", {2, 1, -1}, {0.25f, 0.75f, 0}, false},
        {"LightOmniMax", {-2, 1, -1}, {0.75f, 0.75f, 0}},
        {"LightOmniMax", {1, 4, 2}, {0.625f, 0.75f, 0}, false},
        {"LightOmniMax", {1, -4, 2}, {0.625f, 0.25f, 0}},
        {"LightOmniMax", {1, 2, 4}, {0.375f, 0.75f, 0}, false},
        {"LightOmniMax", {1, 2, -4}, {0.625f, 0.75f, 0}},
        {"LightOmniMax", {1, 1, 0}, {0.5f, 1, 0}, false},
        {"LightSpotMax", {1, -2, -4}, {0.625f, 0.25f, 0}},
        {"LightDirectMax", {rightAngle / 2, -rightAngle, -4}, {0.75f, 0, 0}},
    };
    for (const auto& [type, local, uvw, hasTrueSlopes] : cases) {
        SCOPED_TRACE(testing::Message() << type << " at " << local.x << ", " << local.y << ", " << local.z);
        LightScene scene;
        // Turned and moved, so that a projector that mixes up world and light axes fails.
        const Transform place({{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}}, {1, 2, 3});
        TestLight& light = scene.addLight(type).place(place.offs, place.m.f[0], place.m.f[1]);
        if (type != std::string("LightOmniMax")) light.set("fallsize", rightAngle);
        scene.begin();
        auto& projector = light.as<UVWGenInterface>();
        KeloContext ctx;
        ctx.hitPoint = ctx.refPoint = TracePoint(place * local);
        bool valid = false;
        EXPECT_LT(length(projector.getUVW(ctx, valid) - uvw), 1e-5f);
        EXPECT_TRUE(valid);
        if (!hasTrueSlopes) continue;
        // The transform must map a step from refPoint to what getUVW finds at the moved point. The
        // step is short, as a mapping with perspective is only locally straight.
        const Vector step(0.003f, -0.002f, 0.004f);
        ctx.hitPoint = ctx.refPoint + step;
        const Vector miss = projector.getUVWTransform(ctx, valid) * step - projector.getUVW(ctx, valid);
        EXPECT_LT(std::hypot(miss.x, miss.y), 1e-5f);
    }
}

TEST(Projectors, ThrowAMapThatNamesThemAsItsGenerator) {
    for (const char* type : {"LightOmniMax", "LightSpotMax", "LightDirectMax"}) {
        LightScene scene;
        TestLight& light = scene.addLight(type).place({0, 0, 2});
        if (type != std::string("LightOmniMax")) light.set("hotspot", 1.0f);
        TestLight& checker = scene.addLight("TexChecker")
                                 .set("uvwgen", &light.plugin)
                                 .set("white_color", Color(1, 0, 0))
                                 .set("black_color", Color(0, 1, 0));
        // Light and checker refer to each other, so this link has to wait until the checker
        // exists.
        light.set("projector_map", &checker.plugin);
        Surface floor = matteFloor();
        scene.add(floor);
        scene.begin();
        const Color first = scene.trace({0.01f, 0.01f, 1}, down),
                    second = scene.trace({-0.01f, 0.01f, 1}, down);
        expectNear(first + second, {1, 1, 0}, 1e-3f);
        // The sum alone would also fit two points that both see an even mix of red and green.
        EXPECT_EQ(first.r * first.g, 0) << type;
    }
}

TEST(Lights, SendPhotonsThroughTheirBeams) {
    const auto square = [](TestLight& light) { light.set("decay_type", 2); };
    const struct {
        const char* type;
        std::function<void(TestLight&)> set;
        float gain = 1; // over the direct light
    } cases[] = {
        {"LightOmniMax", square},
        {"LightSpotMax", square},
        {"LightSpotMax",
         [&](TestLight& l) { square(l.set("shape_type", 1).set("rect_aspect", 2.0f).set("hotspot", 0.5f)); }},
        {"LightSpotMax", [](TestLight& l) { l.set("shape_type", 1).set("fallsize", 0.0f); }},
        {"LightDirectMax", [](TestLight& l) { l.set("hotspot", 1.0f); }, 1.41421f},
        {"LightDirectMax", [](TestLight& l) { l.set("hotspot", 1.0f).set("shape_type", 1); }, 1.11072f},
    };
    for (const auto& [type, set, gain] : cases) {
        SCOPED_TRACE(type);
        LightScene scene;
        TestLight& light = scene.addLight(type).place({0, 0, 1});
        set(light);
        Surface floor = matteFloor();
        scene.add(floor);
        scene.begin();
        constexpr int side = 32;
        Color seen;
        for (int i = 0; i < side * side; i++)
            seen += scene.trace(
                {(float(i % side) + 0.5f) / side - 0.5f, (float(i / side) + 0.5f) / side - 0.5f, 0.5f}, down);
        seen *= gain / (side * side);
        // The tolerance follows the brightness, so it shrinks to zero for the pyramid with a fall
        // size of 0, which lights nothing.
        expectNear(collectPhotons(scene, light, 1 << 16), seen, 0.03f * seen.r);
    }
}

// A disabled omni light writes no record, but the disabled direct one still does, with 0.5 * 4 = 2
// as its colour.
TEST(Lights, DescribeThemselvesToGPUEngines) {
    LightScene scene;
    scene.tune = [](KeloSequenceData& s) { queryInterface<SequenceDataUnitsInfo>(&s)->meters_scale = 0.01; };
    const auto add = [&](const char* type) -> TestLight& {
        return scene.addLight(type)
            .set("color", Color(0.5f))
            .set("diffuse_contribution", 0.1f)
            .place({1, 2, 3});
    };
    TestLight &omni = add("LightOmniMax"), &off = add("LightOmniMax").set("enabled", 0);
    TestLight& direct = add("LightDirectMax").set("intensity", 4.0f).set("enabled", 0);
    TestLight& spot = add("LightSpotMax").set("hotspot", 0.5f).set("units", 1).set("intensity", 1000.0f);
    scene.begin();
    EXPECT_THAT(withoutType(getRecord(omni), 2), areFloats({0, 0.5f, 0.5f, 0.5f, 1, 0, 1, 1, 1, 1, 2, 3}));
    EXPECT_TRUE(getRecord(off).empty());
    EXPECT_THAT(withoutType(getRecord(direct), 1), areFloats({0, 2, 2, 2, 1, 0, 1, 1, 1, 0, 0, 1}));
    const std::vector<float> record = withoutType(getRecord(spot), 3);
    ASSERT_EQ(record.size(), 25u);
    // Has a tolerance of its own. The comparison below starts at index 4 and passes over the two
    // numbers in between.
    EXPECT_NEAR(record[1], 6600.51f, 0.01f);
    EXPECT_THAT(std::vector(record.begin() + 4, record.end()),
                areFloats({1, 0, 0.877583f, 0.968912f, 0, 1, 13, 1, 1, 1, 0, 0, 0, 1, 0, 0, 0, 1, 1, 2, 3}));
}

TEST(AmbientLight, ServesTheRaysOfItsMode) {
    struct Exposure : CameraExposure {
        Color getColor() override { return {2, 0, 0.5f}; }
    } exposure;
    // The light's 0.5 divided by the exposure: 0.5 / 2 and 0.5 / 0.5. A channel without exposure
    // gives 0 instead of a division by zero.
    const Color exposed(0.25f, 0, 1);
    const struct {
        const char* name;
        int value;
        Color direct, nearGI, farGI;
    } cases[] = {
        {"mode", 0, exposed, {}, exposed}, {"mode", 1, exposed, {}, {}},
        {"mode", 2, {}, {}, exposed},      {"compensate_exposure", 0, Color(0.5f), {}, Color(0.5f)},
        {"enabled", 0, {}, {}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.name << " " << c.value);
        LightScene scene;
        auto& light = scene.addLight("LightAmbientMax")
                          .set("gi_min_distance", 1.0f)
                          .set(c.name, c.value)
                          .as<LightInterface>();
        Surface floor = matteFloor(), roof({-100, -100, 2}, {200, 0, 0}, {0, 200, 0});
        scene.add(floor);
        scene.add(roof);
        scene.begin();
        scene.sequence.cameraExposure = &exposure;
        // Asked for its light, and for a sampler.
        const auto expectLight = [&](float distance, uint32_t flags, const Color& expected) {
            // The starting height is the length of the ray, which gi_min_distance is measured
            // against.
            scene.trace({0, 0, distance}, down, [&](KeloContext& ctx) {
                ctx.rayFlags |= flags;
                Matte white(ctx, Color::white());
                Color color;
                light.evalDirectLight(color, ctx, white, nullptr);
                expectNear(color, expected, 1e-6f);
                // No sampler counts as no light.
                LightSampler* sampler = light.newLightSampler(ctx);
                expectNear(sampler ? sampler->eval(ctx, white) : Color(), expected, 1e-6f);
                light.releaseLightSampler(ctx, sampler);
            });
        };
        // Nearer than gi_min_distance, which must not bear on direct rays.
        expectLight(0.5f, 0, c.direct);
        // A length of exactly 1 is still too near.
        expectLight(1, rayGI, c.nearGI);
        expectLight(1.01f, rayGI, c.farGI);
    }
}

} // namespace
