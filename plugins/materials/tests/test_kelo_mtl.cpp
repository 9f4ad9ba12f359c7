/*
 * Renders small scenes with BRDFKeloMtl whose right answer is known beforehand, mostly from energy
 * conservation, Fresnel's equations or plain geometry. Each test builds its own MaterialScene,
 * adds surfaces and lights, calls begin() and then traces rays, or uses the trace callback to
 * reach the KeloContext of the hit and question the material there. Slabs of glass or wax are
 * pairs of faces whose normals point outwards, so that a ray enters at one and leaves at the
 * other. Parameters left out keep the plugin's defaults, and some expected values rest on these.
 */
#include "plugins/common/materials/material.h"
#include "plugins/common/materials/reflection_lobes.h"
#include "plugins/materials/tests/material_scene.h"

#include <deque>

using namespace KUtils;

namespace {

const Vector down(0, 0, -1);
const Color white = Color::white(), black;

TEST(KeloMtl, FresnelTakesFromTheDiffuseLayer) {
    MaterialScene scene;
    PointLight& light = scene.TestRenderWith::add<PointLight>(pointLight);
    light.position = {std::sqrt(3.0f), 0, 1}; // 60 degrees off, so that its colour is 1
    Floor opaque, half;
    opaque.material = scene.makeMaterial("BRDFKeloMtl", {{"reflect", white}, {"fresnel", 1}});
    half.material =
        scene.makeMaterial("BRDFKeloMtl", {{"reflect", white}, {"fresnel", 1}, {"opacity", 0.5f}});
    scene.add(opaque);
    scene.begin();
    // The restart before the second pass must not change the answers.
    for (int frame = 0; frame < 2; frame++, scene.restart()) {
        // The light falls at 60 degrees on a diffuse colour of 0.5, which makes 1 * 0.5 * 0.5 =
        // 0.25; the reflective layer takes 5.325 percent of this and leaves 0.23669.
        expectNear(scene.trace({0, 0, 1}, down), Color(0.23669f), 1e-5f);
        scene.trace({0, 0, 1}, down, [&](KeloContext& ctx) {
            ctx.result.clear();
            half.material->shade(ctx);
            // This is more than half of 0.23669, because opacity halves the reflection as well as
            // the diffuse layer: 0.5 * 0.25 * (1 - 0.05325 / 2) = 0.12167.
            expectNear(ctx.result.color, Color(0.12167f), 1e-5f);
            expectNear(ctx.result.transparency, Color(0.5f), 0);
        });
    }
}

// Nothing grows brighter among white walls, and only what is said to be lost is lost.
TEST(KeloMtl, KeepsTheLightOfAWhiteRoom) {
    const struct {
        const char* what;
        std::initializer_list<ParamValue> params;
        // Whatever one layer reflects is taken from those below it: the mirror gives 0.6 + 0.4 * 1
        // = 1, the cutout 0.3 of itself and 0.7 of the wall behind. The monochrome case alone may
        // stray, with each channel anywhere from 0.33 to 1.67.
        float expected, tolerance;
    } cases[] = {
        {"matt", {{"diffuse", white}}, 1, 1e-4f},
        {"grey", {}, 0.5f, 1e-4f},
        {"rough", {{"diffuse", white}, {"roughness", 0.8f}}, 1, 1e-4f},
        {"mirror", {{"diffuse", white}, {"reflect", Color(0.6f)}}, 1, 1e-4f},
        {"lacquer", {{"diffuse", white}, {"reflect", white}, {"fresnel", 1}}, 1, 1e-4f},
        {"metal", {{"diffuse", black}, {"reflect", white}, {"reflect_glossiness", 0.7f}}, 1, 1e-4f},
        {"cutout", {{"diffuse", white}, {"opacity", 0.3f}}, 1, 1e-4f},
        {"glass", {{"refract", white}, {"reflect", white}, {"fresnel", 1}}, 1, 1e-4f},
        {"monochrome",
         {{"diffuse", white}, {"reflect", Color(1, 0, 0)}, {"option_energy_mode", 1}},
         1,
         0.67f},
    };
    for (int type = 0; type < 4; type++)
        for (const auto& c : cases)
            for (const Vector& dir : {down, Vector(0.96f, 0, -0.28f)}) {
                SCOPED_TRACE(testing::Message() << c.what << ", model " << type << ", along " << dir.x);
                MaterialScene scene;
                Floor floor;
                KeloPlugin& brdf = scene.make("BRDFKeloMtl", c.params);
                scene.set(brdf, {"brdf_type", type});
                PluginBase* reference = &brdf;
                floor.material =
                    queryInterface<MaterialInterface>(&scene.make("MtlSingleBRDF", {{"brdf", reference}}));
                scene.add(floor);
                scene.sequence.gi.on = 1;
                scene.setEnvironment(white);
                scene.begin();
                expectNear(scene.trace(-dir, dir, 4), Color(c.expected), c.tolerance);
            }
}

// Where the diffuse colour alone varies, the rest of the material is not read again.
TEST(KeloMtl, AnEvenTextureLooksLikeItsColor) {
    for (const ParamValue& more : std::initializer_list<ParamValue>{{"roughness", 0.5f},
                                                                    {"reflect", Color(0.5f)},
                                                                    {"refract", Color(0.5f)},
                                                                    {"opacity", 0.5f},
                                                                    {"opacity", 1.5f},
                                                                    {"option_double_sided", 0}}) {
        MaterialScene scene;
        PointLight& light = scene.TestRenderWith::add<PointLight>(pointLight);
        // The light hangs over the seam between the two surfaces, so the points at x = -0.5 and
        // 0.5 get it at the same angle and distance, and only the way the colour is supplied
        // differs.
        light.position = {0, 0, 2};
        const AColor color(0.2f, 0.4f, 0.6f, 1);
        MaterialSurface plain({-1, -1, 0}, {1, 0, 0}, {0, 2, 0}), textured({0, -1, 0}, {1, 0, 0}, {0, 2, 0});
        scene.show(plain, scene.make("MtlSingleBRDF",
                                     {{"brdf", &scene.make("BRDFKeloMtl", {{"diffuse", color}, more})}}));
        PluginBase* texture = &scene.make("TexAColor", {{"texture", color}});
        scene.show(textured,
                   scene.make("MtlSingleBRDF",
                              {{"brdf", &scene.make("BRDFKeloMtl", {{"diffuse", texture}, more})}}));
        scene.begin();
        const Color seen = scene.trace({-0.5f, 0, 1}, down);
        // Two black pixels would agree as well, so the colour must first be seen at all.
        EXPECT_GT(seen.b, 0.01f) << more.name;
        expectNear(scene.trace({0.5f, 0, 1}, down), seen, 1e-6f);
    }
}

// At the rim of a round object the smooth normal looks away from the ray, or just stands across it.
TEST(KeloMtl, RimsStayBright) {
    struct Rim : Floor {
        void setIntersectionData(const RayQuery& ray, IntersectionData& hit) override {
            // The base class has to fill the hit first, since only x of the normal is changed and
            // the rest is kept.
            Floor::setIntersectionData(ray, hit);
            hit.smoothNormal[0] = tilt;
        }
        float tilt = 0;
    };
    // Besides mirrors and ordinary glass, the lists hold indices of refraction below 1 and of
    // exactly 0, which must not lose or add light either.
    for (std::initializer_list<ParamValue> params : std::initializer_list<std::initializer_list<ParamValue>>{
             {{"reflect", white}},
             {{"reflect", white}, {"reflect_glossiness", 0.8f}},
             {{"refract", white}, {"reflect", white}, {"fresnel", 1}},
             {{"refract", white}, {"refract_glossiness", 0.95f}},
             {{"refract", white}, {"dispersion_on", 1}},
             {{"refract", white}, {"reflect", white}, {"fresnel", 1}, {"refract_ior", 0.75f}}, // a bubble
             {{"refract", white}, {"reflect", white}, {"fresnel", 1}, {"refract_ior", 0.0f}},
         })
        for (const auto& [tilt, fall] : {std::pair(0.2f, 0.1f), std::pair(1.0f, 1.0f)}) {
            MaterialScene scene;
            Rim rim;
            rim.tilt = tilt;
            rim.material = scene.makeMaterial("BRDFKeloMtl", params);
            scene.add(rim);
            scene.setEnvironment(white);
            scene.begin();
            // Against a normal of (tilt, 0, 1) the first pair gives 0.2 * 1 - 0.1 = 0.1, above
            // zero, so the normal looks away from the ray; the second gives 1 - 1 = 0, so it
            // stands across.
            const Vector dir = normalize0({1, 0.1f, -fall});
            EXPECT_NEAR(scene.trace(-dir, dir, 16).intensity(), 1, 0.03f) << params.size() << ", " << tilt;
        }
}

// A lamp counts once, found by its own samples, by the surface's rays, or by both.
TEST(KeloMtl, HighlightsAreReflectionsOfLights) {
    // The last two pairs give highlights another glossiness than reflections, and the brightness
    // must still match what the surface's rays find.
    for (int type : {phongReflection, blinnReflection, keloReflection})
        for (const auto& [glossiness, ofHighlight] :
             {std::pair(0.3f, 0.3f), {0.6f, 0.6f}, {0.85f, 0.85f}, {0.6f, 1.0f}, {0.6f, 0.9999f}}) {
            SCOPED_TRACE(testing::Message() << "model " << type << ", glossiness " << glossiness
                                            << ", of highlights " << ofHighlight);
            MaterialScene scene;
            AreaLight& light = scene.TestRenderWith::add<AreaLight>(areaLight);
            LitSurface lamp({-0.6f, -0.5f, 2}, {0, 1, 0}, {1, 0, 0}, light);
            Floor floor;
            floor.material = scene.makeMaterial("BRDFKeloMtl", {{"diffuse", black},
                                                                {"reflect", white},
                                                                {"brdf_type", type},
                                                                {"reflect_glossiness", glossiness},
                                                                {"hilight_glossiness_lock", 0},
                                                                {"hilight_glossiness", ofHighlight}});
            scene.add(floor);
            scene.add(lamp);
            scene.begin();
            const Vector dir = normalize0({0.1f, 0, -1});
            // The ray meets the floor at x = 0, and its mirror image climbs to x = 0.2 at height
            // 2, well within the lamp, which spans -0.6 to 0.4.
            const Color both = scene.trace({-0.01f, 0, 0.1f}, dir, 512);
            // This stops the lamp's own samples, while its surface still shines for rays that hit
            // it. Were the lamp counted twice before, the ratio below would be near 2.
            light.enabled = 0;
            const Color reflected = scene.trace({-0.01f, 0, 0.1f}, dir, 512);
            EXPECT_GT(both.r, 0.01f);
            // A small lamp shows little of what a wide lobe sends below the surface.
            expectNear(both / reflected, white, type == blinnReflection && glossiness < 0.5f ? 0.03f : 0.01f);
        }
}

// A bubble hardly bends light, but shines at a slant as much as thick glass, on both sides of its skin.
TEST(KeloMtl, ThinGlassShinesAtASlant) {
    // By Fresnel's equations, an index of 1.5 at 70 degrees bends the ray to a sine of 0.9397 /
    // 1.5 = 0.6265 and reflects 0.2996 of one polarisation and 0.0425 of the other; their mean is
    // 0.1711.
    const float slant = 70 * (pi / 180), shareOfGlass = 0.1711f;
    for (const float bend : {1.0f, 1.001f, 1.5f})
        for (const bool isInside : {false, true}) {
            MaterialScene scene;
            Floor pane;
            // With black diffuse and no traced refraction, the white environment is seen by
            // reflection alone. The unlocked Fresnel index stays 1.5 while the bending index
            // varies, and reflection on the back is needed for the rays from inside.
            pane.material = scene.makeMaterial("BRDFKeloMtl", {{"diffuse", black},
                                                               {"refract", white},
                                                               {"refract_trace", 0},
                                                               {"refract_ior", bend},
                                                               {"reflect", white},
                                                               {"fresnel", 1},
                                                               {"fresnel_ior_lock", 0},
                                                               {"fresnel_ior", 1.5f},
                                                               {"option_reflect_on_back", 1}});
            scene.add(pane);
            scene.setEnvironment(white);
            scene.begin();
            // Snell's law gives the inner angle that belongs to 70 degrees outside: about 38.8
            // degrees for a bend of 1.5, and still 70 for a bend of 1. Both directions then
            // reflect the same share.
            const float angle = isInside ? std::asin(std::sin(slant) / bend) : slant;
            const Vector dir(std::sin(angle), 0, isInside ? std::cos(angle) : -std::cos(angle));
            EXPECT_NEAR(scene.trace(-dir, dir).r, shareOfGlass, 0.001f) << bend << ' ' << isInside;
        }
}

TEST(KeloMtl, LightGoesThroughGlass) {
    // A slab of glass over a floor that shines, 2 units thick, with a ray that falls slanted.
    struct Glow : Surface {
        using Surface::Surface;
        // Shines white and notes where it was hit last. If no ray arrives, place keeps its 0,
        // which is how the blocked cases below are told apart.
        void shade(KeloContext& ctx) override {
            place = float(ctx.hitPoint.x);
            ctx.result.set(Color::white(), Color(), Color::white(), Color());
        }
        float place = 0;
    };
    const Vector dir(0.6f, 0, -0.8f);
    // The ray starts at (0, 0, 1) and moves 0.75 sideways for each unit it falls. Unbent it
    // reaches the floor at 3 * 0.75 = 2.25; bent to a sine of 0.6 / 1.5 = 0.4 inside the slab, it
    // lands at about 0.75 + 2 * 0.436 = 1.62.
    const float straight = 3 * 0.75f, bent = 0.75f + 2 * std::tan(std::asin(0.6f / 1.5f));
    const struct {
        const char* what;
        std::initializer_list<ParamValue> params;
        // Colour is applied at both faces, 0.5 * 0.5 = 0.25. Fog works along the slanted path of 2
        // / sqrt(0.84) = 2.18 units, so 0.5 to that power leaves 0.22. Then fog_mult 2 squares the
        // colour to 0.25 and fog_bias 1 takes the square root of the path, about 1.48, leaving
        // 0.13.
        float seen, place;
    } cases[] = {
        {"clear", {}, 1, bent},
        {"half opaque", {{"opacity", 0.5f}}, 1, straight},
        {"more than opaque", {{"opacity", 1.5f}}, 1, bent},
        {"thin", {{"refract_ior", 1.0f}}, 1, straight},
        {"too deep", {{"refract_depth", 0}}, 1, straight},
        {"too deep for a colour", {{"refract_depth", 0}, {"refract_exit_color_on", 1}}, 0, 0},
        {"coloured", {{"refract", Color(0.5f)}}, 0.25f, bent},
        {"foggy",
         {{"fog_color", Color(0.5f)}, {"fog_unit_scale_on", 0}},
         std::pow(0.5f, 2 / std::sqrt(0.84f)),
         bent},
        {"foggier",
         {{"fog_color", Color(0.5f)}, {"fog_unit_scale_on", 0}, {"fog_mult", 2.0f}, {"fog_bias", 1.0f}},
         std::pow(0.25f, std::sqrt(2 / std::sqrt(0.84f))),
         bent},
        {"off", {{"refract_trace", 0}}, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        MaterialScene scene;
        KeloPlugin& glass =
            scene.make("BRDFKeloMtl", {{"diffuse", black}, {"refract", white}, {"refract_ior", 1.5f}});
        for (const ParamValue& param : c.params) scene.set(glass, param);
        MaterialInterface* material = scene.makeMaterial(glass);
        // The edges x, y give the top a normal upwards, and y, x give the bottom one downwards, so
        // both point out of the glass. The slabs in later tests keep this order.
        MaterialSurface top({-9, -9, 0}, {18, 0, 0}, {0, 18, 0}),
            bottom({-9, -9, -2}, {0, 18, 0}, {18, 0, 0});
        top.material = bottom.material = material;
        // The gap of 0.001 keeps the floor apart from the lower face and shifts the hit by less
        // than the tolerance of 0.003.
        Glow floor({-9, -9, -2.001f}, {18, 0, 0}, {0, 18, 0});
        scene.add(top);
        scene.add(bottom);
        scene.add(floor);
        scene.begin();
        const Color seen = scene.trace(Vector(0.75f, 0, 0) - dir * 1.25f, dir);
        if (c.seen > 0) expectNear(seen, Color(c.seen), 1e-3f);
        // In the half opaque case both a bent and a straight ray reach the floor, and place holds
        // the one shaded last.
        EXPECT_NEAR(floor.place, c.place, 0.003f);
    }
}

// Diffuse rays alone find the sun behind glass, and hardly ever where the glass is nearly clear.
TEST(KeloMtl, SunlightComesThroughFrostedGlassIntoARoom) {
    const struct {
        float glossiness;
        int panes, depth;
    } cases[] = {{0.7f, 1, 5}, {0.95f, 1, 5}, {0.95f, 2, 5}, {0.95f, 1, 2}};
    for (const auto& [glossiness, panes, depth] : cases) {
        MaterialScene scene;
        PointLight& sun = scene.TestRenderWith::add<PointLight>(pointLight);
        sun.position = {0, 0, 1000};
        // The intensity is the square of the distance, so an inverse square falloff brings about 1
        // down to the floor, and the check below lets the glass keep up to a fifth of it.
        sun.intensity = 1e6f;
        Floor floor;
        floor.material = scene.makeMaterial("BRDFDiffuse", {});
        scene.add(floor);
        MaterialInterface* glass = scene.makeMaterial(
            "BRDFKeloMtl",
            {{"refract", white}, {"refract_glossiness", glossiness}, {"refract_depth", depth}});
        // A deque leaves its elements where they are when it grows at the end, so the surfaces
        // need not be movable and their addresses hold.
        std::deque<MaterialSurface> faces;
        for (float z = 2; z < 2 + float(panes); z++) {
            faces.emplace_back(Vector(-99, -99, z), Vector(198, 0, 0), Vector(0, 198, 0));
            faces.emplace_back(Vector(-99, -99, z - 0.1f), Vector(0, 198, 0), Vector(198, 0, 0));
        }
        for (MaterialSurface& face : faces) {
            face.material = glass;
            scene.add(face);
        }
        scene.sequence.gi.on = 1;
        scene.begin();
        EXPECT_NEAR(scene.trace({0, 0, 1}, down, 256).r, 0.9f, 0.1f)
            << glossiness << " " << panes << " " << depth;
    }
}

// A flat light that rays can hit from either side.
struct Glow : Surface {
    using Surface::Surface;
    void shade(KeloContext& ctx) override {
        // Shadow rays pass through, so this surface never darkens what lies behind it.
        if (ctx.rayFlags & rayShadow) return ctx.result.setTransparent();
        ctx.result.set(white, black, white, black);
    }
};

// What is seen through a bottle is the back of its label, lit from outside.
TEST(KeloMtl, LightFromOutsideMeetsNoFogOnALabel) {
    // Makes the material clear glass at the top face, at z = 0, and leaves only its diffuse label
    // at the bottom face, at z = -2.
    struct Label : KeloTexture {
        using KeloTexture::KeloTexture;
        AColor getTexColor(KeloContext& ctx) override { return AColor(ctx.hitPoint.z < -1 ? black : white); }
        void getTexColorBounds(AColor&, AColor&) override {}
    };
    static PluginType<Label> labelType("Label", 9407, {TextureInterface::ID});
    MaterialScene scene;
    MaterialSurface top({-9, -9, 0}, {18, 0, 0}, {0, 18, 0}), bottom({-9, -9, -2}, {0, 18, 0}, {18, 0, 0});
    Glow lamp({-999, -999, -22}, {1998, 0, 0}, {0, 1998, 0});
    top.material = bottom.material =
        scene.makeMaterial("BRDFKeloMtl", {{"diffuse", white},
                                           {"refract", &scene.add<Label>(labelType)},
                                           {"option_double_sided", 0},
                                           {"fog_color", Color(0.5f)},
                                           {"fog_unit_scale_on", 0}});
    scene.add(top);
    scene.add(bottom);
    scene.add(lamp);
    scene.sequence.gi.on = 1;
    scene.begin();
    // The eye ray crosses 2 units of fog, 0.5 * 0.5 = 0.25, and the light itself arrives unfogged.
    // Fog on the 20 units between lamp and label would leave almost nothing.
    EXPECT_NEAR(scene.trace({0, 0, 1}, down, 64).r, 0.25f, 0.03f);
}

TEST(KeloMtl, WaxScattersLightAheadOrBackAsItIsTold) {
    for (const bool lightAbove : {false, true})
        for (const float back : {0.0f, 1.0f}) {
            MaterialScene scene;
            PointLight& light = scene.TestRenderWith::add<PointLight>(pointLight);
            // Either position is 9 units from the nearest face, as the slab reaches from 0 to -1.
            light.position = {0, 0, lightAbove ? 9.0f : -10.0f};
            light.intensity = 100;
            MaterialSurface top({-9, -9, 0}, {18, 0, 0}, {0, 18, 0}),
                bottom({-9, -9, -1}, {0, 18, 0}, {18, 0, 0});
            top.material = bottom.material =
                scene.makeMaterial("BRDFKeloMtl", {{"diffuse", black},
                                                   {"refract", white},
                                                   {"translucency", 3},
                                                   {"translucency_scatter_coeff", back},
                                                   {"fog_color", Color(0.1f)},
                                                   {"fog_unit_scale_on", 0}});
            scene.add(top);
            scene.add(bottom);
            scene.begin();
            // Coefficient 1 sends light back and 0 sends it ahead, so the top looks bright only
            // for a light above with 1 or a light below with 0; the other two pairs stay at or
            // under 0.01.
            EXPECT_EQ(scene.trace({0, 0, 1}, down, 256).r > 0.01f, lightAbove == (back == 1))
                << lightAbove << ' ' << back;
        }
}

TEST(KeloMtl, WaxThatSwallowsNoRedIsRed) {
    for (const char* parameter : {"fog_color", "fog_color_tex"}) {
        SCOPED_TRACE(parameter);
        MaterialScene scene;
        MaterialSurface top({-9, -9, 0}, {18, 0, 0}, {0, 18, 0}),
            bottom({-9, -9, -1}, {0, 18, 0}, {18, 0, 0});
        top.material = bottom.material =
            scene.makeMaterial("BRDFKeloMtl", {{"refract", white},
                                               {"refract_ior", 1.0f},
                                               {"translucency", 3},
                                               {parameter, Color(2, 0.5f, 0.25f)},
                                               {"fog_unit_scale_on", 0}});
        scene.add(top);
        scene.add(bottom);
        scene.setEnvironment(white);
        scene.begin();
        // An index of 1 leaves the ray straight, so the slab is 1 unit deep and each channel keeps
        // its fog colour to the power of 1. Red at 2 counts as 1, for fog cannot add light.
        expectNear(scene.trace({0, 0, 1}, down), {1, 0.5f, 0.25f}, 0.01f);
    }
}

TEST(KeloMtl, SteepRaysStayInsideGlass) {
    // The last pair has an Abbe number of 0, which is a divisor in the usual dispersion formula
    // and must still give the same answers here.
    for (const auto& [disperses, abbe] : {std::pair(0, 50.0f), {1, 50.0f}, {1, 0.0f}}) {
        MaterialScene scene;
        Floor surface;
        surface.material = scene.makeMaterial("BRDFKeloMtl", {{"diffuse", black},
                                                              {"refract", white},
                                                              {"refract_ior", 1.5f},
                                                              {"reflect_depth", 0},
                                                              {"dispersion_on", disperses},
                                                              {"dispersion", abbe}});
        Glow below({-50, -50, -3}, {100, 0, 0}, {0, 100, 0});
        scene.add(surface);
        scene.add(below);
        scene.setEnvironment(Color(0.25f));
        scene.begin();
        for (float degrees : {0.0f, 30.0f, 39.0f, 45.0f, 80.0f}) {
            const float angle = degrees * 0.01745329f;
            const Vector dir(std::sin(angle), 0, std::cos(angle));
            // The critical angle is asin(1 / 1.5) = 41.8 degrees: below it the ray gets out and
            // sees 0.25, above it the ray is thrown back down to the glowing surface. The nearest
            // angles, 39 and 45, leave room for an index that varies with the wavelength. Total
            // reflection has to work although reflect_depth is 0.
            EXPECT_NEAR(scene.trace(-dir, dir, 16).intensity(), degrees < 41.8f ? 0.25f : 1, 0.01f)
                << degrees;
        }
    }
}

TEST(KeloMtl, ReflectionsFadeWithDistance) {
    for (int type : {phongReflection, keloReflection})
        for (float glossiness : {1.0f, 0.99f})
            for (float falloff : {0.0f, 0.25f, 1.0f}) {
                MaterialScene scene;
                Floor floor;
                floor.material =
                    scene.makeMaterial("BRDFKeloMtl", {{"reflect", white},
                                                       {"brdf_type", type},
                                                       {"reflect_glossiness", glossiness},
                                                       {"reflect_dim_distance_on", 1},
                                                       {"reflect_dim_distance", 4.0f},
                                                       {"reflect_dim_distance_falloff", falloff}});
                // It hangs above the start of the eye ray, so only the reflection can meet it.
                Glow above({-50, -50, 2}, {100, 0, 0}, {0, 100, 0});
                scene.add(floor);
                scene.add(above);
                scene.begin();
                // The reflected ray travels 2 of the 4 units, so a falloff of 1 dims it to 1 - 2 /
                // 4 = 0.5, while with 0.25 or 0 it is still at full strength there. With
                // keloReflection, a glossiness of 0.99 already means no dimming.
                const bool fades = falloff == 1 && !(type == keloReflection && glossiness < 1);
                EXPECT_NEAR(scene.trace({0, 0, 1}, down).r, fades ? 0.5f : 1, 0.01f);
            }
}

TEST(KeloMtl, GlassCastsLightShadowsWhenItMay) {
    for (const auto& [affects, opacity] : {std::pair(0, 1.0f), {0, 0.5f}, {1, 1.0f}, {1, 0.5f}}) {
        MaterialScene scene;
        PointLight& light = scene.TestRenderWith::add<PointLight>(pointLight);
        light.position = {0, 0, 2};
        const Color tint(0.5f, 1, 0);
        Floor floor;
        floor.material = scene.makeMaterial("BRDFDiffuse", {});
        // The eye starts at 0.5, under the pane, so only the shadow ray from floor to light
        // crosses it.
        MaterialSurface pane({-1, -1, 1}, {2, 0, 0}, {0, 2, 0});
        pane.material = scene.makeMaterial(
            "BRDFKeloMtl", {{"refract", tint}, {"refract_affect_shadows", affects}, {"opacity", opacity}});
        scene.add(floor);
        scene.add(pane);
        scene.begin();
        // Only an opaque pane without coloured shadows may count as a full blocker; in the other
        // three cases some light gets through.
        EXPECT_EQ(pane.material->blocksAllLight(), !affects && opacity == 1);
        expectNear(scene.trace({0, 0, 0.5f}, down), mix(white, affects ? tint : black, opacity), 1e-5f);
    }
}

TEST(KeloMtl, AlphaFollowsWhatShows) {
    const struct {
        std::initializer_list<ParamValue> params;
        // A layer that affects alpha shows the empty sky and so takes its share away: refraction
        // of 0.75 leaves 0.25. With both layers affecting it, reflection removes 0.25 and
        // refraction the remaining 0.75.
        float alpha; // before an empty sky
    } cases[] = {
        {{{"reflect", white}}, 1},
        {{{"reflect", white}, {"reflect_affect_alpha", 1}}, 0},
        {{{"reflect", white}, {"reflect_affect_alpha", 1}, {"reflect_glossiness", 0.8f}}, 0},
        {{{"refract", white}, {"refract_affect_alpha", 2}}, 0},
        {{{"refract", Color(0.75f)}, {"refract_affect_alpha", 1}}, 0.25f},
        {{{"reflect", Color(0.25f)},
          {"refract", white},
          {"reflect_affect_alpha", 1},
          {"refract_affect_alpha", 1}},
         0},
        {{{"opacity", 0.25f}}, 0.25f},
    };
    for (const auto& c : cases) {
        MaterialScene scene;
        Floor floor;
        floor.material = scene.makeMaterial("BRDFKeloMtl", c.params);
        scene.add(floor);
        scene.begin();
        scene.trace({0, 0, 1}, down,
                    [&](KeloContext& ctx) { EXPECT_NEAR(ctx.result.alpha.r, c.alpha, 1e-5f) << &c - cases; });
    }
}

// An engine that follows one layer by chance sees what all of them show together.
TEST(KeloMtl, LayersCanBeAskedAlone) {
    for (float glossiness : {1.0f, 0.8f}) {
        MaterialScene scene;
        Floor floor;
        KeloPlugin& brdf = scene.make("BRDFKeloMtl", {{"reflect", Color(0.5f)},
                                                      {"refract", white},
                                                      {"reflect_glossiness", glossiness},
                                                      {"refract_glossiness", glossiness}});
        floor.material = scene.makeMaterial(brdf);
        scene.add(floor);
        scene.setEnvironment(white);
        scene.begin();
        scene.trace({0, 0, 1}, down, [&](KeloContext& ctx) {
            auto* surface = queryInterface<BSDFInterface>(&brdf);
            BSDFSampler* sampler = surface->newBSDF(ctx, 0);
            BRDFSampler* whole = sampler->getBRDF(normalSide);
            ASSERT_EQ(whole->getNumSubBRDFs(), 2);
            EXPECT_EQ(sampler->getBRDF(reverseSide), nullptr);
            float weight;
            Color passed = white, sum;
            // Each layer adds its colour, dimmed by what the layers before it let through: a first
            // layer of 0.5 that passes 0.5, over one of 1, gives 0.5 + 0.5 * 1 = 1.
            for (int i = 0; i < 2; i++) {
                BRDFSampler* layer = whole->getSubBRDF(i, weight);
                layer->traceForward(ctx, 0);
                sum += passed * ctx.result.color;
                passed *= layer->getTransparency(ctx);
            }
            expectNear(sum, white, 0.01f);
            // Each newBSDF is paired with a deleteBSDF, which hands the sampler back for reuse, as
            // the next line shows.
            surface->deleteBSDF(ctx, sampler);
            EXPECT_EQ(surface->newBSDF(ctx, 0), sampler); // kept for the next point
            surface->deleteBSDF(ctx, sampler);
        });
    }
}

TEST(KeloMtl, InterpolatesWhereGlossinessVaries) {
    // Gives 0.7 everywhere and says so in its bounds. It looks the same as the plain number, yet
    // the material has to treat it as varying.
    struct Gloss : WithInterfaces<KeloPlugin, TextureFloatInterface> {
        using WithInterfaces::WithInterfaces;
        float getTexFloat(KeloContext&) override { return 0.7f; }
        void getTexFloatBounds(float& min, float& max) override { min = max = 0.7f; }
    };
    static PluginType<Gloss> glossType("Gloss", 9402, {TextureFloatInterface::ID});
    for (bool varies : {false, true}) {
        MaterialScene scene;
        Floor floor;
        KeloPlugin& brdf = scene.make(
            "BRDFKeloMtl", {{"reflect", white}, {"refl_interpolation_on", 1}, {"reflect_glossiness", 0.7f}});
        PluginBase* texture = &scene.TestRenderWith::add<Gloss>(glossType);
        if (varies) scene.set(brdf, {"reflect_glossiness", texture});
        floor.material = scene.makeMaterial(brdf);
        scene.add(floor);
        scene.begin();
        for (int render = 0; render < 2; render++, scene.restart()) {
            // The message must appear exactly when a texture drives the glossiness: not finding it
            // has to differ from varies.
            EXPECT_NE(scene.progress.text.find("Registering reflection interpolation map") ==
                          std::string::npos,
                      varies);
            scene.setEnvironment(white);
            expectNear(scene.trace({0, 0, 1}, down), white, 1e-3f);
            // The loop's restart runs after this line, so the text of the next render starts empty
            // and the message has to be written afresh.
            scene.progress.text.clear();
        }
    }
}

// Brushed metal spreads a highlight across the v axis of the mapping.
TEST(KeloMtl, BrushingFollowsTheMapping) {
    // Only the transform matters here; the test changes m between evaluations to turn the mapping.
    struct Mapping : KeloUVWGen {
        using KeloUVWGen::KeloUVWGen;
        Vector getUVW(KeloContext&, bool&) override { return {}; }
        Vector getUVWFootprint(KeloContext&, bool&) override { return {}; }
        Transform getUVWTransform(KeloContext& ctx, bool&) override {
            EXPECT_TRUE(ctx.rayFlags & rayFrameInterpolated);
            return {m, {}};
        }
        Matrix m = Matrix::identity();
    };
    struct Image : WithInterfaces<KeloPlugin, TextureInterface> { // of the same interface id
        using WithInterfaces::WithInterfaces;
        // This plugin sits in the mapping slot only to be passed over, so a request for its colour
        // is a failure.
        AColor getTexColor(KeloContext&) override {
            ADD_FAILURE();
            return AColor();
        }
        void getTexColorBounds(AColor&, AColor&) override {}
    };
    static PluginType<Mapping> mappingType("Mapping", 9403, {UVWGenInterface::ID});
    static PluginType<Image> imageType("Image", 9404, {TextureInterface::ID});
    MaterialScene scene;
    Floor floor;
    Mapping& mapping = scene.TestRenderWith::add<Mapping>(mappingType);
    PluginBase* generators[] = {&mapping, &scene.TestRenderWith::add<Image>(imageType)};
    BSDFInterface* surfaces[2];
    for (int i = 0; i < 2; i++)
        surfaces[i] =
            queryInterface<BSDFInterface>(&scene.make("BRDFKeloMtl", {{"diffuse", black},
                                                                      {"reflect", white},
                                                                      {"reflect_glossiness", 0.8f},
                                                                      {"anisotropy", 0.5f},
                                                                      {"anisotropy_derivation", 1},
                                                                      {"anisotropy_uvwgen", generators[i]}}));
    floor.material = scene.makeMaterial("BRDFDiffuse", {});
    scene.add(floor);
    scene.begin();
    scene.trace({0, 0, 1}, down, [&](KeloContext& ctx) {
        auto spreadsAlongX = [&](BSDFInterface* surface) {
            BSDFSampler* sampler = surface->newBSDF(ctx, 0);
            auto answer = [&](const Vector& L) {
                Color light = white, unshadowed = white;
                return sampler->getBRDF(normalSide)
                    ->eval(ctx, L, light, unshadowed, unlimited, evalSpecularLight)
                    .r;
            };
            // Both directions have unit length and lie about 16 degrees off the normal, one
            // towards x and one towards y, so a round highlight would answer alike. The larger
            // value tells which way the lobe is stretched.
            const float x = answer({0.28f, 0, 0.96f}), y = answer({0, 0.28f, 0.96f});
            surface->deleteBSDF(ctx, sampler);
            EXPECT_GT(std::abs(x - y), 0.1f * (x + y));
            return x > y;
        };
        EXPECT_TRUE(spreadsAlongX(surfaces[0]));
        // Now v runs along x, so the spread turns to y.
        mapping.m = {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}};
        EXPECT_FALSE(spreadsAlongX(surfaces[0]));
        // With v upright on the floor, it lies across u.
        mapping.m = {{1, 0, 0}, {0, 0, 1}, {0, 1, 0}};
        EXPECT_FALSE(spreadsAlongX(surfaces[0]));
        // Here v still stands upright, but u runs along y, so the spread is back along x.
        mapping.m = {{0, 0, 1}, {1, 0, 0}, {0, 1, 0}};
        EXPECT_TRUE(spreadsAlongX(surfaces[0]));
        EXPECT_TRUE(spreadsAlongX(surfaces[1])); // without a mapping
    });
}

} // namespace
