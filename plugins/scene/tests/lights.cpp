/*
 * Checks light plugins against answers that can be worked out by hand: inverse squares, the share
 * of the sky a parallelogram fills, or a sum over small pieces. Most tests build a scene, add
 * lights and surfaces, call begin() and compare traced colours. Several repeat the same scene with
 * light samples, with rays that happen to meet the light and with both together, since all these
 * ways must agree. Others go to the light's interfaces directly, for sampling densities, photons,
 * GPU records and output channels, or test the texture map from which bright texels are drawn.
 */
#include "plugins/common/lights/light_tex_map.h"
#include "plugins/scene/tests/light_scene.h"

#include <kelo/setup.h>

using namespace KUtils;

namespace {

const Vector down(0, 0, -1);

// Looks for light as a matte surface does, but as if no light had samples of its own.
class RayMatte : public TestLayer {
public:
    using TestLayer::TestLayer;
    // Black answers here and in the next two methods leave light samples nothing to contribute, so
    // whatever the surface shows was brought by its own rays.
    Color getDiffuseColor(Color&) override { return {}; }
    Color getLightMult(Color&) override { return {}; }
    Color eval(KeloContext&, const Vector&, Color&, Color&, float, int) override { return {}; }
    void traceForward(KeloContext& ctx, int doDiffuse) override { BRDFSampler::traceForward(ctx, doDiffuse); }
    KeloContext* getNewContext(KeloContext& ctx, int&, int) override {
        return ctx.newSpawnContext(Color::white(), spawnDiffuse, ctx.normal);
    }
    float setupContext(KeloContext&, KeloContext& child, float u, int) override {
        // Makes directions denser toward the normal, in proportion to the cosine: u = 0.64 gives a
        // height of 0.8 and a radius of 0.6. The direction is built about the world's z axis, so
        // it suits surfaces that face up.
        const float phi = 6.2831853f * getDMCParam(child, 1), r = std::sqrt(1 - u);
        child.setDir({r * std::cos(phi), r * std::sin(phi), std::sqrt(u)});
        return 1;
    }
};

// Light from a parallelogram to a point of the floor, as a share of the whole sky: after Lambert, a sum over
// its edges.
float skyShare(const Vector& toCentre, const Vector& u, const Vector& v) {
    // u and v are half edges. The corners have to go round the outline in order, because each
    // neighbouring pair below is taken as an edge.
    const Vector corners[] = {toCentre - u - v, toCentre + u - v, toCentre + u + v, toCentre - u + v};
    double sum = 0;
    for (size_t i = 0; i < 4; i++) {
        const Vector &a = corners[i], &b = corners[(i + 1) % 4], normal = cross(a, b);
        // The angle between the two corners as seen from the point, weighted by how upright the
        // normal of their plane is. Nothing is clipped at the horizon, so the whole shape must lie
        // above the floor.
        sum += std::atan2(normal.length(), dot(a, b)) * normal.z / normal.length();
    }
    // The sign of the sum depends on which way round the corners run, so it is dropped. A square
    // of half size 1 at height 1 gives about 0.554.
    return float(std::abs(sum) / 6.283185307179586);
}
// The same for a parallel rectangle of half sizes a and b right above.
float skyShare(float a, float b, float height) { return skyShare({0, 0, height}, {a, 0, 0}, {0, b, 0}); }

// Below the lamp 4 / 2² is 1. Two units aside the squared distance is 8 and the cosine 0.7071,
// hence 4 / 8 * 0.7071 = 0.35355.
TEST(OmniLight, FallsWithDistanceAndCosine) {
    LightScene scene;
    TestLight& light = scene.addLight("LightOmni").set("intensity", 4.0f).place({0, 0, 2});
    Surface floor = matteFloor();
    scene.add(floor);
    scene.begin();
    expectNear(scene.trace({0, 0, 1}, down), Color(1.0f), 1e-5f);
    expectNear(scene.trace({2, 0, 1}, down), Color(0.35355f), 1e-5f);
    EXPECT_EQ(light.as<LightInterface>().getDiffusePhotonCount(), 250000);
}

// The screen hangs halfway up to the lamp, so a point at x and a lamp point at l are joined by a
// line that crosses it at (x + l) / 2, and the screen hides the line where that is positive.
TEST(OmniLight, HasSoftShadowsAndTheirColour) {
    for (const bool soft : {false, true}) {
        LightScene scene;
        // Without decay the brightness stays 1 although the lamp is 100 away.
        scene.addLight("LightOmni")
            .set("decay", 0.0f)
            .set("shadowColor", Color(0.25f, 0, 0))
            .set("shadowRadius", soft ? 1.0f : 0.0f)
            .place({0, 0, 100});
        Surface floor = matteFloor(), screen({0, -50, 50}, {50, 0, 0}, {0, 100, 0});
        screen.makeLayer = [](KeloContext& ctx) { return new Matte(ctx, {}); };
        scene.add(floor);
        scene.add(screen);
        scene.begin();
        // The hidden half still brings the shadow colour: red is 0.5 + 0.5 * 0.25 = 0.625, the
        // others 0.5. With a hard shadow the point just left of the edge is fully lit.
        const Color edge(soft ? 0.625f : 1, soft ? 0.5f : 1, soft ? 0.5f : 1); // half of the light is hidden
        expectNear(scene.trace({-0.001f, 0, 1}, down, 64), edge, soft ? 0.02f : 1e-3f);
        // With a lamp radius of 1 the lines from x = -1.5 cross at -0.25 at most, and those from
        // 1.5 at 0.25 at least, so both points lie outside the soft edge.
        expectNear(scene.trace({-1.5f, 0, 1}, down), Color(1.0f), 1e-3f);
        expectNear(scene.trace({1.5f, 0, 1}, down), {0.25f, 0, 0}, 1e-3f);
    }
}

// The shade blends an even light of 0.5 with a point light of 0.5 / 0.5² = 2 below the lamp. A
// shade of 0.45 gives 0.275 + 0.9 = 1.175.
TEST(AmbientLight, MixesLightThatKnowsNoShadow) {
    for (const float shade : {0.0f, 0.45f, 1.0f}) {
        LightScene scene;
        scene.addLight("LightAmbient").set("ambient_shade", shade).set("intensity", 0.5f).place({0, 0, 0.5f});
        Surface floor = matteFloor();
        scene.add(floor);
        scene.begin();
        expectNear(scene.trace({0, 0, 0.1f}, down), Color(0.5f * (1 - shade) + 2 * shade), 1e-4f);
        // So far away the point light's share is about 2e-6, and the even part alone remains.
        expectNear(scene.trace({50, 0, 0.1f}, down), Color(0.5f * (1 - shade)), 1e-3f);
    }
}

// Except for units 0, the colour is divided by its own mean: 0.5 both for grey 0.5 and for (1, 0,
// 0.5). The record therefore carries the hue while the intensity sets the strength.
TEST(Lights, ConvertTheirUnits) {
    struct {
        int units;
        Color color;
        float factor;
    } const cases[] = {
        {0, Color(0.5f), 3},
        {2, Color(0.5f), 3 * 0.001f / 0.5f},
        {4, Color(1.0f), 3 * 0.001f * 683},
        {1, Color(1, 0, 0.5f), 3 * 10 / 0.5f / 39.47842f},
        {3, Color(1.0f), 3 * 10 * 683 / 39.47842f},
        {1, Color(), 0},
    };
    for (auto& [units, color, factor] : cases) {
        LightScene scene;
        scene.tune = [](KeloSequenceData& s) {
            // The scale has to be in place before begin(), so it is set through tune.
            queryInterface<SequenceDataUnitsInfo>(&s)->meters_scale = 0.01;
        };
        TestLight& light =
            scene.addLight("LightOmni").set("units", units).set("intensity", 3.0f).set("color", color);
        scene.begin();
        const std::vector<float> record = getRecord(light);
        ASSERT_EQ(record.size(), 12u);
        // The colour fills entries 1 to 3, after the type. The tolerance grows with the factor and
        // is 0 for black, which must come out as exactly 0 and not as the result of a division by
        // zero.
        for (int i = 0; i < 3; i++)
            EXPECT_NEAR(record[size_t(i) + 1], color[i] * factor, 1e-4f * factor) << units;
    }
}

// A lamp that gets its colour, its intensity and its shadow colour from textures shines as one that has them.
TEST(Lights, ShineAlikeWithTexturesInAllUnits) {
    Pattern white([](const Vector&) { return AColor(1, 1, 1, 1); });
    Pattern grey([](const Vector&) { return AColor(0.25f, 0.25f, 0.25f, 1); });
    // Stands in for the intensity parameter with the same 3e4, while that parameter itself is set
    // to 1.
    struct : WithInterfaces<PluginBase, TextureFloatInterface> {
        float getTexFloat(KeloContext&) override { return 3e4f; }
        void getTexFloatBounds(float& min, float& max) override { min = max = 3e4f; }
    } intensity;
    for (const char* type : {"LightRectangle", "LightOmni", "LightSpot"})
        for (int units = 0; units < 5; units++) {
            // Filled by the untextured run, so "none" must stay first in the list of textures.
            Color plain[2];
            for (const std::string texture : {"none", "color_tex", "intensity_tex", "shadowColor_tex"}) {
                SCOPED_TRACE(testing::Message() << type << ", units " << units << ", " << texture);
                LightScene scene;
                TestLight& light = scene.addLight(type).set("units", units).place({0, 0, 4});
                light.set("intensity", texture == "intensity_tex" ? 1 : 3e4f);
                light.set("shadowColor", Color(0.25f));
                if (texture == "color_tex") light.set(texture.c_str(), &white);
                if (texture == "shadowColor_tex") light.set(texture.c_str(), &grey);
                if (texture == "intensity_tex") light.set(texture.c_str(), &intensity);
                // The roof covers positive x halfway up to the light. Even from the far edge of a
                // rectangle of half size 1, the line to x = 1.5 crosses it at 0.25, so that point
                // is wholly in shadow.
                Surface floor = matteFloor(), roof({0, -5, 2}, {5, 0, 0}, {0, 10, 0});
                roof.makeLayer = [](KeloContext& ctx) { return new Matte(ctx, {}); };
                scene.add(floor);
                scene.add(roof);
                scene.begin();
                for (const int shaded : {0, 1}) {
                    const Color seen = scene.trace({shaded ? 1.5f : -1.5f, 0, 1}, down, 16);
                    if (texture == "none") plain[shaded] = seen;
                    // Compares ratios because the brightness differs widely between units.
                    expectNear(seen / plain[shaded], Color::white(), 1e-3f);
                }
                // Both points are equally far from the light, so their ratio is the shadow colour
                // alone.
                expectNear(plain[1] / plain[0], Color(0.25f), 1e-3f);
            }
        }
}

TEST(RectangleLight, IsAsBrightThroughSamplesAsThroughRays) {
    // The half sizes follow from size times axis length: 1 * 1 and 0.25 * 2. The share is about
    // 0.209, so red should be near 0.209 and blue near 0.627.
    const float expected = skyShare(1, 0.5f, 1.5f);
    for (int way = 0; way < 4;
         way++) { // light samples, rays that meet the surface, both, the irradiance map's
        // Global illumination is on for the last two ways, where the floor also sends rays of its
        // own that can meet the light. They must not count its light twice.
        LightScene scene(way >= 2);
        scene.addLight("LightRectangle")
            .set("u_size", 1.0f)
            .set("v_size", 0.25f)
            .place({0, 0, 1.5f}, {1, 0, 0}, {0, 2, 0}, {3, 0, 1}) // only its z axis leans
            .set("storeWithIrradianceMap", int(way == 3))
            .set("color", Color(1, 2, 3));
        Surface floor = matteFloor();
        // This floor ignores light samples, so the light has to be found by rays.
        if (way == 1) floor.makeLayer = [](KeloContext& ctx) { return new RayMatte(ctx); };
        scene.add(floor);
        scene.begin();
        expectNear(scene.trace({0, 0, 1}, down, 4096), Color(1, 2, 3) * expected, 0.01f);
    }
}

// Covers shapes that are hard to sample evenly: very close, long and thin, off to the side,
// standing on edge and skewed.
TEST(RectangleLight, IsAsBrightAsItLooksFromAnywhere) {
    const struct {
        const char* what;
        Vector at, u, v;
    } cases[] = {
        {"touching", {0.2f, 0.3f, 0.01f}, {1, 0, 0}, {0, 1, 0}},
        {"tube", {0.2f, 0.1f, 0.1f}, {0, 2, 0}, {-0.02f, 0, 0}},
        {"beyond its end", {2.1f, 0, 0.1f}, {2, 0, 0}, {0, 0.2f, 0}},
        {"beyond its corner", {1.1f, -1.1f, 0.05f}, {1, 0, 0}, {0, 1, 0}},
        {"upright", {1, 0, 0.9f}, {0, 1, 0}, {0, 0, 0.8f}},
        {"skewed", {0.5f, 0, 0.3f}, {1, 0, 0}, {0.8f, 0.6f, 0}},
        {"skewed and far", {1, 0, 6}, {1, 0, 0}, {0.8f, 0.6f, 0}},
    };
    for (const auto& [what, at, u, v] : cases) {
        LightScene scene;
        // Each light shines against its z axis, the cross product of u and v. For the upright one
        // that axis is +x, so from x = 1 it faces the origin. A threshold of 0 keeps faint light
        // from being cut off.
        scene.addLight("LightRectangle").place(at, u, v).set("cutoffThreshold", 0.0f);
        Surface floor = matteFloor();
        scene.add(floor);
        scene.begin();
        const float expected = skyShare(at, u, v);
        // Starts just above the floor, since the nearest light hangs at 0.01. Dividing by the
        // expected share makes the tolerance 1 % for dim cases as well.
        EXPECT_NEAR(scene.trace({0, 0, 0.005f}, down, 4096).r / expected, 1, 0.01f) << what;
    }
}

// Where a surface answers otherwise to samples than to rays that meet the light, these densities show.
TEST(RectangleLight, WeighsAllDirectionsAlike) {
    // A drawn direction comes with a density, and a ray that hits the light by chance asks for the
    // density of its direction. Weighting one way against the other works just when both answers
    // agree.
    for (const auto& [noDecay, directional] : {std::pair(0, 0.0f), {1, 0.0f}, {0, 0.5f}}) {
        LightScene scene;
        auto& light = scene.addLight("LightRectangle")
                          .set("noDecay", noDecay)
                          .set("directional", directional)
                          .place({0, 0, 1})
                          .as<LightInterface>();
        Surface floor = matteFloor();
        scene.add(floor);
        scene.begin();
        scene.trace({0, 0, 0.5f}, down, [&](KeloContext& ctx) {
            constexpr float expected = 3; // the light covers a third of the hemisphere
            LightSampler* sampler = light.newLightSampler(ctx);
            uint32_t sequence;
            int flags = 0;
            // The sampler comes from the light and the ray from the sampler; they are given back
            // in reverse order below.
            KeloContext* ray = sampler->beginSampling(ctx, nullptr, sequence, flags);
            ASSERT_TRUE(ray);
            for (const float u : {0.2f, 0.5f, 0.7f}) {
                LightSample sample;
                ASSERT_TRUE(sampler->takeSample(ctx, *ray, u, 0, sample));
                const float byRays = sampler->getShadowProbability(ctx, sample.direction, *ray);
                EXPECT_NEAR(byRays, sample.probLight, 1e-3f) << directional;
                // A narrowed beam may favour some directions, so there just the agreement is
                // checked. Otherwise the density is even: it is 3 wherever the sample falls, as
                // the light fills 2π/3 of the hemisphere's 2π.
                if (directional == 0) {
                    EXPECT_NEAR(byRays, expected, 1e-3f) << noDecay;
                }
            }
            ray->release();
            light.releaseLightSampler(ctx, sampler);
        });
    }
}

// The light faces down, so its front is seen from z = -1 and its back from z = 1. A one-sided back
// is black yet opaque, with alpha 1, whereas an invisible light leaves alpha at 0 when nothing
// lies behind it.
TEST(RectangleLight, IsSeenAsItWasTold) {
    const Color shine(1, 2, 3);
    struct {
        int invisible, doubleSided;
        Color front, back;
        float frontAlpha, backAlpha;
    } const cases[] = {
        {0, 0, shine, Color(), 1, 1},
        {0, 1, shine, shine, 1, 1},
        {1, 0, Color(), Color(), 0, 0},
        {1, 1, Color(), Color(), 0, 0},
    };
    for (auto& c : cases) {
        LightScene scene;
        scene.addLight("LightRectangle")
            .set("invisible", c.invisible)
            .set("doubleSided", c.doubleSided)
            .set("color", shine);
        // Lies behind the camera that looks up, so just the view from above can reach it, and then
        // only through an invisible light.
        Surface mirror({-5, -5, -5}, {10, 0, 0}, {0, 10, 0});
        mirror.makeLayer = [](KeloContext& ctx) { return new Mirror(ctx, Color::white()); };
        scene.add(mirror);
        scene.begin();
        for (const bool front : {true, false})
            scene.trace(
                {0.1f, 0.2f, front ? -1.0f : 1.0f}, {0, 0, front ? 1.0f : -1.0f}, [&](KeloContext& ctx) {
                    // The mirror shows the light once more, from below.
                    const bool throughToMirror = !front && c.invisible;
                    expectNear(ctx.result.color, throughToMirror ? shine : front ? c.front : c.back, 1e-5f);
                    EXPECT_EQ(ctx.result.alpha.r, throughToMirror ? 1 : front ? c.frontAlpha : c.backAlpha);
                });
    }
}

// An empty list of lights for an object must leave it black, while a null answer leaves it lit as
// usual. The mirror and the rays of global illumination are included because they reach the light
// without light samples.
TEST(RectangleLight, ShinesOnlyOnWhatIsLinkedToIt) {
    struct Linker : LightLinkerInterface {
        PluginBase* getPlugin() override { return nullptr; }
        Table<LightInterface*>* getLights(int objectKey) override {
            return objectKey == unlit ? &none : nullptr;
        }
        int castsShadow(int, LightInterface*) override { return 1; }
        Table<LightInterface*> none;
        int unlit = 0;
    } linker;
    // The linker is declared before the scenes and so outlives each of them.
    for (const bool mirrored : {false, true}) {
        LightScene scene(1);
        scene.addLight("LightRectangle").place({0, 0, 1});
        Surface floor = matteFloor();
        if (mirrored) floor.makeLayer = [](KeloContext& ctx) { return new Mirror(ctx, Color::white()); };
        scene.add(floor);
        scene.begin();
        scene.renderer.addInterface(&linker, 0);
        // No longer names the floor, so the first trace shows that the light works at all. Without
        // it the zero below would prove little.
        linker.unlit = 0;
        EXPECT_GT(scene.trace({0, 0, 0.5f}, down, 16).r, 0.1f);
        linker.unlit = floor.renderID;
        EXPECT_EQ(scene.trace({0, 0, 0.5f}, down, 16).r, 0);
        // The same linker is registered again with the next scene, so it is taken out of this one
        // first.
        scene.renderer.removeInterface(&linker);
    }
}

// With full adaptivity a texel's area is the mean over its brightness, so that brightness times
// area is the same wherever a sample falls. Here 3 / 8 = 0.375.
TEST(LightTexMap, DrawsBrightTexelsMoreOften) {
    LightScene scene;
    scene.begin();
    LightTexMap map;
    map.resolution = 2;
    auto build = [&](float adaptivity, std::array<float, 4> grey) {
        map.adaptivity = adaptivity;
        ASSERT_TRUE(map.build(&scene.renderer, [&](KeloContext&, float u, float v) {
            // The first two values are the row of low v, the last two that of high v, with low u
            // first in each.
            return Color(grey[size_t(2 * (v > 0.5f) + (u > 0.5f))]);
        }));
    };
    auto expectTexel = [](const LightTexMap::Texel& texel, float u, float v, float area, float grey) {
        EXPECT_NEAR(texel.u, u, 1e-5f);
        EXPECT_NEAR(texel.v, v, 1e-5f);
        EXPECT_NEAR(texel.area, area, 1e-5f * area);
        EXPECT_EQ(texel.color.r, grey);
    };
    build(1, {1, 3, 0, 8});
    EXPECT_EQ(map.getAverage(), 3);
    // A row is chosen first: they hold 4 and 8 of 12, so 0.5 lies a quarter into the upper row and
    // v = 0.625. In that row the left texel is black, so u runs through the right one alone and
    // becomes 0.75.
    expectTexel(map.sample(0.5f, 0.5f), 0.75f, 0.625f, 0.375f, 8);
    // The far edge, 1, still belongs to the last texel.
    expectTexel(map.lookup(1, 1), 1, 1, 0.375f, 8);
    // A black texel is never drawn at full adaptivity, hence the unlimited area.
    expectTexel(map.lookup(0, 1), 0, 1, unlimited, 0);
    build(0.5f, {1, 3, 0, 8});
    // Half adaptivity averages each choice with an even one. The upper row gets (1/2 + 2/3) / 2 =
    // 7/12 and its right texel (1/2 + 1) / 2 = 3/4. The density is 4 * 7/12 * 3/4 = 7/4, so the
    // area is 4/7.
    expectTexel(map.sample(0.5f, 0.5f), 0.66667f, 0.57143f, 0.57143f, 8);
    build(0, {1, 3, 0, 8});
    // Without adaptivity the numbers pass through unchanged, and even a black texel is drawn with
    // area 1.
    expectTexel(map.sample(0.25f, 0.75f), 0.25f, 0.75f, 1, 0);
    // An all-black map has no brightness to share out, but has to give defined answers.
    build(1, {});
    EXPECT_EQ(map.getAverage(), 0);
    EXPECT_EQ(map.sample(0.5f, 0.5f).area, unlimited);
}

// The details are as small as a cell or far smaller, so one look at each cell would give a mean
// that depends on where the pattern happens to lie.
TEST(LightTexMap, MissesNeitherFinePatternsNorSmallLamps) {
    LightScene scene;
    scene.begin();
    for (const int resolution : {10, 512})
        for (const float place : {0.1f, 0.3333f, 0.5f, 0.7123f}) {
            LightTexMap map;
            map.resolution = resolution;
            map.build(&scene.renderer, [&](KeloContext&, float u, float) {
                // 512 stripe pairs, half of each bright, give 0.5 wherever they begin.
                return Color(std::fmod(u * 512 + place, 1.0f) < 0.5f ? 1.0f : 0.0f);
            });
            EXPECT_NEAR(map.getAverage(), 0.5f, 0.005f) << resolution << ", stripes at " << place;
            map.build(&scene.renderer, [&](KeloContext&, float u, float v) {
                // The disc's area is π * 0.002² = 1.2566e-5, which times 1e5 is 1.2566. At a
                // resolution of 10 it is just a twenty-fifth of a cell wide.
                return Color(std::hypot(u - place, v - place * place) < 0.002f ? 1e5f : 0.0f);
            });
            EXPECT_NEAR(map.getAverage(), 1.2566f, 0.02f) << resolution << ", lamp at " << place;
        }
    // In a whole sky, whose height and turn are u and v, a sun beside a pole covers thin parts of many cells.
    for (const float distance : {0.0f, 0.002f, 0.004f}) {
        LightTexMap map;
        map.build(&scene.renderer, [&](KeloContext&, float u, float v) {
            const float z = 2 * u - 1, r = std::sqrt(1 - z * z), turn = 2 * pi * v;
            // The height's sign is not tested, so there is a sun at both poles. Each fills 0.005²
            // / 4 = 6.25e-6 of the sphere, and the two together bring 1.25.
            const bool sun = std::hypot(r * std::cos(turn) - distance, r * std::sin(turn)) < 0.005f;
            return Color(sun ? 1e5f : 0.0f);
        });
        EXPECT_NEAR(map.getAverage(), 1.25f, 0.02f) << "suns at " << distance;
    }
}

// The four quarters have a mean of 3. How strongly the samples favour the bright ones may change
// the noise, but not the result.
TEST(RectangleLight, ShinesWithItsTexture) {
    Pattern checks([](const Vector& uvw) {
        const float grey = uvw.y < 0.5f ? (uvw.x < 0.5f ? 3 : 1) : uvw.x < 0.5f ? 8 : 0;
        return AColor(grey, grey, grey, 1);
    });
    for (const int gi : {0, 1})
        for (const float adaptivity : {0.0f, 0.5f, 1.0f}) {
            LightScene scene(gi);
            TestLight& light = scene.addLight("LightRectangle")
                                   .set("rect_tex", &checks)
                                   .set("use_rect_tex", 1)
                                   .set("tex_resolution", 2)
                                   .set("tex_adaptive", adaptivity);
            Surface floor({-50, -50, -1}, {100, 0, 0}, {0, 100, 0},
                          [](KeloContext& ctx) { return new Matte(ctx, Color(1.0f)); });
            scene.add(floor);
            scene.begin();

            const std::vector<float> record = getRecord(light);
            // 73 floats, against 12 for the plain lamp above, because the texture's map is
            // appended.
            ASSERT_EQ(record.size() * 4, 292u);
            EXPECT_THAT(std::vector(&record[5], &record[8]), testing::Each(3));
            // This entry holds the index at which the map's block begins, the same 23 that the
            // next check reads from.
            EXPECT_EQ(record[13], 23);
            EXPECT_THAT(std::vector(&record[23], &record[28]), testing::ElementsAre(12, 2, 2, 2, 2));

            // The texture is mirrored. All its quarters are as far from the point below its middle.
            EXPECT_NEAR(scene.trace({-0.5f, 0.5f, -0.5f}, {0, 0, 1}).r, 0, 1e-5f);
            EXPECT_NEAR(scene.trace({0.5f, 0.5f, -0.5f}, {0, 0, 1}).r, 8, 1e-5f);
            // By symmetry each quarter fills a quarter of the share, so the mean brightness
            // counts: 3 * 0.554 is about 1.66.
            const float expected = 3 * skyShare(1, 1, 1);
            EXPECT_NEAR(scene.trace({0, 0, -0.9f}, down, 2048).r, expected, 0.01f * expected);
        }
}

// Compares the floor with a numeric sum over the light's area, also when the rectangle is sheared.
// The shear moves its pieces sideways but keeps the area at 4.
TEST(RectangleLight, NarrowsItsBeam) {
    for (const float directional : {0.5f, 1.0f})
        for (const float skew : {0.0f, 0.8f}) {
            LightScene scene;
            scene.addLight("LightRectangle")
                .set("directional", directional)
                .place({0, 0, 1}, {1, 0, 0}, {skew, 1, 0});
            Surface floor = matteFloor();
            scene.add(floor);
            scene.begin();
            // By small pieces; a beam without spread lights what lies before it, twice as bright.
            auto expected = [&](float x) {
                // On the line y = 0 the lit strip runs from -1 to 1 whatever the skew.
                if (directional == 1) return std::abs(x) < 1 ? 2.0f : 0.0f;
                // Chosen so that the cosine to the power exponent + 1 drops to one half at 30
                // degrees, half of the 60 degrees that 1.0471976 stands for in radians. The
                // exponent is about 3.82.
                const double exponent = std::log(0.5) / std::log(std::cos(0.5 * 1.0471976)) - 1;
                double sum = 0;
                constexpr int n = 200;
                for (int i = 0; i < n * n; i++) {
                    // The integer quotient i / n is the row and i % n the column. With n = 200 the
                    // centres of the pieces run from -0.995 to 0.995.
                    const double dy = (i / n + 0.5) * 2 / n - 1,
                                 dx = (i % n + 0.5) * 2 / n - 1 + skew * dy - x;
                    // The 1 is the squared height of the light over the floor.
                    const double d2 = dx * dx + dy * dy + 1, cosine = 1 / std::sqrt(d2);
                    sum += (exponent + 1) * std::pow(cosine, exponent + 2) / d2 * 4 / (n * n) / 3.14159265;
                }
                return float(sum);
            };
            // Below the middle, near the edge and outside; a fully narrowed beam must leave the
            // last place black.
            for (const float x : {0.0f, 0.75f, 1.5f})
                EXPECT_NEAR(scene.trace({x, 0, 0.5f}, down, 2048).r, expected(x), 0.01f)
                    << directional << " at " << x << ", skewed by " << skew;
        }
}

// The portal passes on the environment's light. Without global illumination the floor gets just
// the part that comes through the opening, about 0.554 of the sky; with it the whole sky counts
// once.
TEST(RectangleLight, LetsLightInAsAPortal) {
    for (const int portal : {1, 2})
        for (const int gi : {0, 1}) {
            LightScene scene(gi);
            scene.addLight("LightRectangle").set("lightPortal", portal).place({0, 0, 1});
            scene.setEnvironment({1, 2, 3});
            Surface floor = matteFloor();
            scene.add(floor);
            scene.begin();
            // With rays of its own the floor sees all of the sky, and none of it twice.
            expectNear(scene.trace({0, 0, 0.5f}, down, 2048), Color(1, 2, 3) * (gi ? 1 : skyShare(1, 1, 1)),
                       0.03f);
            // Seen directly, the portal must add nothing to the environment behind it.
            expectNear(scene.trace({0, 0, 0.5f}, {0, 0, 1}), {1, 2, 3}, 1e-5f);
        }
}

// Under an even sky a white floor shows the sky's own colour, whichever way the light is gathered:
// by samples, by rays alone or by both.
TEST(DomeLight, LightsEvenlyFromItsHalfOfTheSky) {
    for (const int textured : {0, 1})
        for (const int spherical : {0, 1})
            for (int way = 0; way < 3; way++) {
                LightScene scene(way == 2);
                Pattern even([](const Vector&) { return AColor(1, 2, 3, 1); });
                // Colour and texture are both set to the same value while a switch picks one of
                // them. If they were multiplied, the result would be (1, 4, 9).
                scene.addLight("LightDome")
                    .set("color", Color(1, 2, 3))
                    .set("dome_tex", &even)
                    .set("use_dome_tex", textured)
                    .set("tex_resolution", 4)
                    .set("dome_spherical", spherical);
                Surface floor = matteFloor();
                if (way == 1) floor.makeLayer = [](KeloContext& ctx) { return new RayMatte(ctx); };
                scene.add(floor);
                scene.begin();
                expectNear(scene.trace({0, 0, 1}, down, 1024), {1, 2, 3}, 0.01f);
                expectNear(scene.trace({0, 0, 1}, {0.6f, 0, 0.8f}), {1, 2, 3}, 1e-5f);
                // Starts below the floor and looks down, where a half dome is black and a
                // spherical one shines on.
                expectNear(scene.trace({0, 0, -1}, down), Color(1, 2, 3) * float(spherical), 1e-5f);
            }
}

// The sun is half of a cap around the zenith. Its light on the floor must match whether it is
// sampled through the texture or hit by chance.
TEST(DomeLight, SamplesASunInItsTexture) {
    Pattern sun([](const Vector& dir) {
        const float glow = dir.z > 0.9f && dir.x > 0 ? 100 : 0.1f;
        return AColor(glow, glow, glow, 1);
    });
    auto look = [&](int gi, bool rays, int samples) {
        LightScene scene(gi);
        scene.addLight("LightDome").set("dome_tex", &sun).set("use_dome_tex", 1).set("tex_resolution", 40);
        Surface floor = matteFloor();
        if (rays) floor.makeLayer = [](KeloContext& ctx) { return new RayMatte(ctx); };
        scene.add(floor);
        scene.begin();
        return scene.trace({0, 0, 1}, down, samples).r;
    };
    // Weighted by the cosine, a cap down to height 0.9 fills 1 - 0.81 = 0.19 of the sky, and half
    // of it 0.095. The sun's 99.9 above the surrounding 0.1 then gives about 9.59.
    const float expected = (1 - 0.81f) / 2 * 99.9f + 0.1f;
    EXPECT_NEAR(look(0, false, 16), expected, 0.01f * expected);
    EXPECT_NEAR(look(1, false, 64), expected, 0.02f * expected);
    // Fewer than one ray in ten meets the sun, so this way needs far more samples.
    EXPECT_NEAR(look(0, true, 1 << 14), expected, 0.02f * expected);
}

// One dome is hidden from the camera and the other from reflections, so each view must show
// exactly one. The grey environment must appear in neither, and the tolerance of 0 rules out even
// a trace of it.
TEST(DomeLight, HidesWhereItWasTold) {
    LightScene scene;
    scene.setEnvironment(Color(0.5f));
    scene.addLight("LightDome").set("color", Color(1, 0, 0)).set("invisible", 1);
    scene.addLight("LightDome").set("color", Color(0, 1, 0)).set("affectReflections", 0);
    Surface mirror({-5, -5, 0}, {10, 0, 0}, {0, 10, 0});
    mirror.makeLayer = [](KeloContext& ctx) { return new Mirror(ctx, Color::white()); };
    scene.add(mirror);
    scene.begin();
    expectNear(scene.trace({0, 0, 1}, {0, 0, 1}), {0, 1, 0}, 0);
    expectNear(scene.trace({0, 0, 1}, down), {1, 0, 0}, 0);
}

// The picture seen in a mirror must equal the one seen without it, so a blurred or coarser version
// in reflections would show as a difference.
TEST(Lights, ShowTheirPicturesSharplyInMirrors) {
    Pattern slope([](const Vector& v) { return AColor(2 + v.x, 2 + v.y, 0, 1); });
    for (const std::string type : {"Dome", "Rect"}) {
        Color seen[2];
        for (const bool mirrored : {false, true}) {
            LightScene scene;
            scene.addLight(type == "Dome" ? "LightDome" : "LightRectangle")
                .set(type == "Dome" ? "dome_tex" : "rect_tex", &slope)
                .set(type == "Dome" ? "use_dome_tex" : "use_rect_tex", 1)
                .set("tex_resolution", 2)
                .place({0, 0, 4});
            Surface mirror({-5, -5, 0}, {10, 0, 0}, {0, 10, 0});
            mirror.makeLayer = [](KeloContext& ctx) { return new Mirror(ctx, Color::white()); };
            if (mirrored) scene.add(mirror);
            scene.begin();
            // The camera above the mirror looks down; the one without it stands at the mirror
            // image of that place and looks up. Both rays thus meet the light at the same point.
            const float z = mirrored ? -1.0f : 1.0f;
            seen[mirrored] = scene.trace({0, 0, z * -0.5f}, {0.1f, 0.05f, z});
        }
        // Guards against two black pictures that would agree.
        EXPECT_GT(seen[0].r, 1) << type;
        expectNear(seen[1], seen[0], 1e-4f);
    }
}

// Both lights travel 10 units along x per unit of time, and the rays are placed to follow them. A
// light left at the wrong time would be out of place by up to several units.
TEST(Lights, MoveWhileTheShutterIsOpen) {
    LightScene scene;
    scene.tune = [](KeloSequenceData& s) { s.motionBlur.on = 1; };
    auto move = [](double time) { return TraceTransform(Matrix::identity(), {10 * time, 0, 1}); };
    scene.addLight("LightRectangle").give<MovingParam<TraceTransform, decltype(move)>>("transform", move);
    scene.addLight("LightOmni").give<MovingParam<TraceTransform, decltype(move)>>("transform", move);
    Surface floor = matteFloor();
    scene.add(floor);
    scene.setupFrame = [](KeloFrameData& f) {
        f.frameStart = 2;
        f.frameEnd = 3;
        f.sceneOffset[0] = 3;
    };
    scene.begin();
    for (const float time : {0.0f, 0.5f, 0.9f})
        for (const Vector& dir : {down, -down}) {
            KeloContext* ctx = scene.renderer.getThreadData(0)->newContext();
            // The ray's time counts from the start of the frame, 2, and the scene is shifted by 3.
            // At time 0.5 the lights are at 10 * 2.5 - 3 = 22. The ray is set by hand because its
            // time matters.
            ctx->setRay(0, 0, {TracePoint(20 - 3 + 10 * time, 0, 0.5f), dir}, spawnCamera, time, 0, unlimited,
                        nullptr, Color::white());
            ctx->traceCurrentRay();
            // Looking up meets the rectangle, with brightness 1. The floor gets 1 from the lamp at
            // height 1 and about 0.554 from the rectangle.
            const float expected = dir.z > 0 ? 1 : 1 + skyShare(1, 1, 1);
            expectNear(ctx->result.color, Color(expected), 0.05f);
            ctx->release();
        }
}

// Light of 1e-4 may be dropped if the final picture cannot show it, but exposure, colour mapping,
// gamma or the number of lamps can lift it into view. The limit has to take all of them into
// account.
TEST(Lights, AreCutOffWhereThePictureHidesThem) {
    struct : CameraExposure {
        float getMultiplier() override { return multiplier; }
        float getMultiplier(KeloContext&) override { return multiplier; }
        float multiplier = 1;
    } exposure;
    const struct {
        int lamps; // at one place
        // A gamma of 2.2 turns 1e-4 into about 0.015, which shows to the camera. The case expects
        // light on bounced rays to stay cut off, as the last two columns differ.
        float exposure, mapping, gamma;
        bool shows, bounces;
    } cases[] = {{1, 1, 1, 1, false, false},
                 {1, 100, 1, 1, true, true},
                 {1, 1, 100, 1, true, true},
                 {1, 1, 1, 2.2f, true, false},
                 {1000, 1, 1, 1, true, true}};
    for (const char* type : {"LightRectangle", "LightOmni"})
        for (const auto& c : cases) {
            exposure.multiplier = c.exposure;
            LightScene scene;
            scene.tune = [&](KeloSequenceData& s) {
                s.cameraExposure = &exposure;
                s.colorMapping.gamma = c.gamma;
            };
            scene.setupFrame = [&](KeloFrameData& f) { f.dark_mult = c.mapping; };
            // A thousand lamps, each too faint alone, add up to about 0.1 here, so they must not
            // be judged one by one.
            for (int i = 0; i < c.lamps; i++) scene.addLight(type).set("intensity", 1e-4f).place({0, 0, 1});
            Surface floor = matteFloor();
            scene.add(floor);
            scene.begin();
            // Traces the same ray as a camera ray and as one of global illumination, for the two
            // expectations of each case.
            for (const int kind : {int(spawnCamera), int(spawnCamera | rayGI)}) {
                KeloContext* ctx = scene.renderer.getThreadData(0)->newContext();
                ctx->setRay(0, 0, {TracePoint(0, 0, 0.5), down}, kind, 0, 0, unlimited, nullptr,
                            Color::white());
                ctx->traceCurrentRay();
                EXPECT_EQ(ctx->result.color.r > 0, kind & rayGI ? c.bounces : c.shows)
                    << type << ", lamps " << c.lamps << ", exposure " << c.exposure << ", mapping "
                    << c.mapping << ", gamma " << c.gamma << ", ray " << kind;
                ctx->release();
            }
        }
}

// Photons and direct light are two accounts of the same energy. The square has area 1, so the
// power that lands on it equals the mean brightness the white floor shows there.
TEST(Lights, SendPhotonsThatBringTheSameLight) {
    Pattern sky([](const Vector& dir) { return AColor(dir.x > 0 ? 3 : 1, 2, 1, 1); });
    struct {
        const char* type;
        std::function<void(TestLight&)> set;
    } const cases[] = {
        {"LightOmni", [](TestLight&) {}},
        {"LightSphere", [](TestLight& light) { light.set("radius", 0.5f); }},
        {"LightRectangle", [](TestLight&) {}},
        {"LightRectangle", [](TestLight& light) { light.set("directional", 0.5f).set("doubleSided", 1); }},
        {"LightRectangle",
         [&](TestLight& light) {
             light.set("rect_tex", &sky).set("use_rect_tex", 1).set("tex_resolution", 8);
         }},
        {"LightDome", [](TestLight& light) { light.set("dome_targetRadius", 1.3f); }},
        {"LightDome",
         [&](TestLight& light) {
             // From (0, 0, 1) the corners of the square are 1.22 away, within the radius of 1.3.
             light.set("dome_targetRadius", 1.3f)
                 .set("dome_tex", &sky)
                 .set("use_dome_tex", 1)
                 .set("tex_resolution", 8)
                 .set("dome_spherical", 1);
         }},
    };
    for (auto& [type, set] : cases) {
        LightScene scene;
        TestLight& light = scene.addLight(type).place({0, 0, 1});
        set(light);
        Surface floor = matteFloor();
        scene.add(floor);
        scene.begin();

        // On the unit square about the origin
        Color seen, brought;
        // 2048 samples visit each of the 32 * 32 grid points twice.
        constexpr int samples = 1 << 11, photons = 1 << 18;
        for (int i = 0; i < samples; i++) {
            // Takes the centres of the grid's cells, so after the shift by 0.5 the points run from
            // -0.484 to 0.484 and none lies on the border.
            const float x = (float(i % 32) + 0.5f) / 32, y = (float(i / 32 % 32) + 0.5f) / 32;
            scene.trace(
                {x - 0.5f, y - 0.5f, 0.5f}, down,
                [&](KeloContext& ctx) { seen += ctx.result.color / samples; }, uint32_t(i));
        }
        for (int i = 0; i < photons; i++) {
            KeloContext* photon = scene.renderer.getThreadData(0)->newContext();
            // Here the photons are also to carry their densities, which are compared with
            // getPhotonDensity() below.
            photon->rayFlags = rayPhoton | rayDiffusePhoton | rayPhotonDensities;
            photon->sampleIndex = uint32_t(i);
            light.as<LightInterface>().emitPhotons(*photon, 1);
            const TracePoint hit =
                photon->rayOrigin - photon->rayDir * float(photon->rayOrigin.z / photon->rayDir.z);
            if (photon->rayDir.z < 0 && std::abs(hit.x) < 0.5 && std::abs(hit.y) < 0.5)
                brought += photon->power * (6.2831853f / photons);
            float density = 0;
            light.as<LightInterface>().getPhotonDensity(*photon, photon->rayDir, density);
            // The density noted at emission must be the one the light reports afterwards for the
            // same ray; the tolerance is relative.
            ASSERT_NEAR(photon->directionDensity, density, 1e-4f * density);
            photon->release();
        }
        // One tolerance for all three channels, 3 % of the overall brightness, so that a weak
        // channel is not held to a stricter limit than the noise allows.
        expectNear(brought, seen, 0.03f * seen.intensity());
    }
}

// Calls the light directly with a known surface and records what reaches each of the four channel
// lists. The channels' indices select the sums, so they have to stay between 0 and 3.
TEST(Lights, WriteToTheirChannels) {
    struct Channel : WithInterfaces<KeloPlugin, RenderChannelInterface> {
        using WithInterfaces::WithInterfaces;
        int getChannelIndex() override { return index; }
        int index = 0;
    };
    struct Values : Fragment {
        int getTag() override { return 0; }
        void setTag(int) override {}
        void add(Fragment*, const Color&, int) override {}
        void scale(const Color&, int) override {}
        void setColor(const Color&) override {}
        void copyChannelValue(int, void*) override {}
        void setChannelValue(int channel, const void* value) override {
            // Adds instead of overwriting, so contributions written in several steps are counted
            // together.
            sums[size_t(channel)] += *static_cast<const Color*>(value);
        }
        void* getChannelValuePtr(int) override { return nullptr; }
        int getValue(int, void*) override { return 0; }
        void setValue(int, const void*) override {}
        void* getValuePtr(int) override { return nullptr; }
        void reset(int) override {}
        void mapColor(KeloColorMapper*, int, double, double) override {}
        void getSampleValue(float[4]) override {}
        std::array<Color, 4> sums;
    };
    struct Shiny : Matte {
        using Matte::Matte;
        Color eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float p,
                   int flags) override {
            // Taken before Matte::eval() runs, because that receives light by reference and could
            // change it.
            const Color highlight = flags & evalSpecularLight ? light * 0.125f : Color();
            return highlight + Matte::eval(ctx, L, light, unshadowed, p, flags);
        }
    };
    static PluginType<Channel> type("TestChannel", 1003, {RenderChannelInterface::ID});
    LightScene scene;
    TestLight& light = scene.addLight("LightOmni")
                           .set("diffuse_contribution", 0.5f)
                           .set("shadowRadius", 1e-3f)
                           .set("shadowSubdivs", 2)
                           .place({0, 0, 1});
    const char* lists[] = {"channels", "channels_raw", "channels_diffuse", "channels_specular"};
    DefPluginListParam params[] = {DefPluginListParam(lists[0]), DefPluginListParam(lists[1]),
                                   DefPluginListParam(lists[2]), DefPluginListParam(lists[3])};
    for (int i = 0; i < 4; i++) {
        // The qualified name picks the add() that makes plugins, not the one that takes surfaces.
        Channel& channel = scene.TestRenderWith::add<Channel>(type);
        channel.index = i;
        params[i].addPlugin(&channel);
        light.plugin.setParameter(&params[i]);
    }
    Surface floor = matteFloor({0.5f, 0.5f, 0.5f});
    scene.add(floor);
    scene.begin();
    scene.trace({0, 0, 0.5f}, down, [&](KeloContext& ctx) {
        Values values;
        Shiny brdf(ctx, Color(0.5f));
        // Points to a local object, so it is set back to null before the callback ends.
        ctx.result.fragment = &values;
        Color out;
        light.as<LightInterface>().evalDirectLight(out, ctx, brdf, nullptr);
        ctx.result.fragment = nullptr;
        // The lamp brings 1 at height 1, which is the raw value. Diffuse is 1 * 0.5 albedo * 0.5
        // contribution = 0.25, the highlight is 0.125 and not scaled by the contribution, and the
        // full channel holds their sum, 0.375.
        const float expected[] = {0.375f, 1, 0.25f, 0.125f};
        for (size_t i = 0; i < 4; i++) expectNear(values.sums[i], Color(expected[i]), 2e-3f);
        // The returned light has to equal what the first channel received.
        expectNear(out, Color(0.375f), 2e-3f);
    });
}

} // namespace
