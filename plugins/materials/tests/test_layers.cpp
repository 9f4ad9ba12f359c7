// The BRDFs that the modeller's material is made of, and the measured one.

#include "plugins/common/materials/material.h"
#include "plugins/materials/tests/material_scene.h"

#include <kelo/texture.h>

using namespace KUtils;
using testing::HasSubstr;

namespace {

const Vector above(0, 0, 1), down(0, 0, -1);
const Color white = Color::white(), black, red(1, 0, 0);

// Tiles that are as bright as a function of the angle between half vector and normal says.
struct Measurement : WithInterfaces<KeloPlugin, BitmapInterface> {
    using WithInterfaces::WithInterfaces;
    void getColor(AColor& out, const float uv[2], int) override {
        const float highlight = std::pow(std::cos(fraction(uv[0] * 8) * 1.5707963f), 30.0f);
        out = AColor(Color(height * highlight * (followsAzimuth ? uv[1] : 1)));
    }
    void getFilteredColor(AColor& out, const float uv[2], const float[2], int) override {
        getColor(out, uv, 0);
    }
    void getColorBounds(AColor&, AColor&) override {}
    void getSize(int& w, int& h) override {
        w = width;
        h = 64;
    }
    int width = 512;
    float height = 500;
    bool followsAzimuth = false;
};
PluginType<Measurement> measurementType("Measurement", 9402, {BitmapInterface::ID});

// The world's own axes as those of the map.
struct PlainAxes : KeloUVWGen {
    using KeloUVWGen::KeloUVWGen;
    Vector getUVW(KeloContext&, bool&) override { return {}; }
    Vector getUVWFootprint(KeloContext&, bool&) override { return {}; }
    Transform getUVWTransform(KeloContext&, bool&) override { return Transform::identity(); }
};
PluginType<PlainAxes> plainAxesType("PlainAxes", 9403, {UVWGenInterface::ID});

ParamValues glossy(float glossiness, ParamValues more = {}) {
    more.insert(
        more.begin(),
        {{"transparency", white}, {"hilightGlossiness", glossiness}, {"reflectionGlossiness", glossiness}});
    return more;
}

struct Layer {
    const char* type;
    ParamValues params;
};

KeloPlugin& make(MaterialScene& scene, const Layer& layer) {
    KeloPlugin& brdf = scene.make(layer.type, layer.params);
    if (layer.type != std::string("BRDFSampled")) return brdf;
    scene.set(brdf, {"brdf_bitmap", &scene.add<Measurement>(measurementType)});
    scene.set(brdf, {"brdf_importance_sampling_resolution", 12});
    return brdf;
}

struct Slab {
    Slab(MaterialScene& scene, PluginBase& material, float from = 0, float to = -1)
        : top({-10, -10, from}, {20, 0, 0}, {0, 20, 0}), bottom({-10, -10, to}, {0, 20, 0}, {20, 0, 0}) {
        scene.load("VolumeFog");
        scene.show(top, material);
        scene.show(bottom, material);
    }
    MaterialSurface top, bottom;
};

TEST(Layers, KeepTheLightOfAWhiteRoom) {
    const Layer matt{"BRDFDiffuse", {}}, glass{"BRDFRefraction", {{"glossiness", 1.0f}}};
    const Layer coat{"BRDFReflection", glossy(0.7f, {{"transparency", Color(0.3f)}, {"back_side", 1}})};
    const struct {
        const char* what;
        std::vector<Layer> layers;
        float least;
    } cases[] = {
        {"matt", {matt}, 0.99f},
        {"mirror", {{"BRDFReflection", glossy(1)}}, 0.99f},
        {"Blinn", {{"BRDFReflection", glossy(0.5f)}}, 0.99f},
        {"Phong", {{"BRDFReflection", glossy(0.5f, {{"shaderType", 1}})}}, 0.99f},
        {"Ward", {{"BRDFReflection", glossy(0.5f, {{"shaderType", 2}})}}, 0.99f},
        {"brushed", {{"BRDFReflection", glossy(0.6f, {{"anisotropy", -0.7f}})}}, 0.99f},
        {"softened",
         {{"BRDFReflection", glossy(0.5f, {{"fix_dark_edges", 0}, {"soften_edge", 0.2f}})}},
         0.99f},
        {"dark edges", {{"BRDFReflection", glossy(0.5f, {{"fix_dark_edges", 0}})}}, 0.5f},
        {"lacquer", {coat, matt}, 0.99f},
        {"glass", {glass}, 0.99f},
        {"paint on glass", {{"BRDFDiffuse", {{"transparency", white}}}, glass}, 0.99f},
        {"frosted", {{"BRDFRefraction", {{"glossiness", 0.8f}}}}, 0.5f},
        {"prism",
         {{"BRDFRefraction", {{"glossiness", 1.0f}, {"dispersion_on", 1}, {"dispersion", 30.0f}}}},
         0.99f},
        {"prism that bends all colours alike",
         {{"BRDFRefraction", {{"glossiness", 1.0f}, {"dispersion_on", 1}, {"dispersion", 0.0f}}}},
         0.99f},
        {"frosted, with highlights alone",
         {{"BRDFKeloMtl",
           {{"diffuse", white}, {"refract", white}, {"refract_glossiness", 0.5f}, {"reflect_trace", 0}}}},
         0.9f},
        {"milk", {{"BRDFRefraction", {{"translucency_on", 1}, {"glossiness", 0.9f}}}}, 0.99f},
        {"wax", {{"BRDFRefraction", {{"translucency_on", 1}, {"fog_color", Color(0.5f)}}}}, 0.2f},
        {"measured", {{"BRDFSampled", {{"transparency", black}}}}, 0.1f},
    };
    for (const auto& c : cases) {
        MaterialScene scene;
        Plugins layers;
        for (const Layer& layer : c.layers) layers.push_back(&make(scene, layer));
        Slab slab(scene, scene.stack(layers));
        scene.sequence.gi.on = 1;
        scene.setEnvironment(white);
        scene.begin();
        for (const Vector& dir : {down, Vector(0.96f, 0, -0.28f)}) {
            const Color seen = scene.trace(-dir, dir, 64);
            EXPECT_GE(seen.minComponentValue(), c.least) << c.what << ", along " << dir.x;
            EXPECT_LE(seen.maxComponentValue(), 1.01f) << c.what << ", along " << dir.x;
        }
    }
}

// A lamp counts once, found by its own samples and the surface's rays, or by those alone.
TEST(Layers, HighlightsAreReflectionsOfLights) {
    const Layer layers[] = {
        {"BRDFReflection", glossy(0.6f)},
        {"BRDFReflection", glossy(0.85f)},
        {"BRDFReflection", glossy(0.6f, {{"shaderType", 1}})},
        {"BRDFReflection", glossy(0.8f, {{"shaderType", 2}})},
        {"BRDFReflection", glossy(0.7f, {{"hilightGlossiness", 1.0f}})},
        {"BRDFReflection", glossy(0.7f, {{"hilightGlossiness", 0.99f}})},
        {"BRDFSampled", {}},
        {"BRDFSampled", {{"brdf_nsamples_d_theta", 8}, {"brdf_nsamples_d_phi", 16}}},
        {"BRDFSampled", {{"brdf_importance_sampling_on", 0}}},
    };
    for (const Layer& layer : layers) {
        MaterialScene scene;
        AreaLight& light = scene.add<AreaLight>(areaLight);
        LitSurface lamp({-0.6f, -0.5f, 2}, {0, 1, 0}, {1, 0, 0}, light);
        Floor floor;
        scene.show(floor, scene.stack({&make(scene, layer)}));
        scene.add(lamp);
        scene.begin();
        const Vector from(-0.01f, 0, 0.1f), dir = normalize0({0.1f, 0, -1});
        const float both = scene.trace(from, dir, 256).r;
        light.enabled = 0;
        EXPECT_GT(both, 0.02f);
        EXPECT_NEAR(scene.trace(from, dir, 512).r, both, 0.03f * both) << &layer - layers;
    }
}

// Where no rays are sent, highlights alone show the lamps, large ones too.
TEST(Layers, HighlightsReplaceReflectionsThatAreNotTraced) {
    const Layer coat{"BRDFReflection", glossy(0.7f)},
        metal{"BRDFKeloMtl", {{"diffuse", black}, {"reflect", white}, {"reflect_glossiness", 0.7f}}};
    const struct {
        Layer layer;
        ParamValue untraced;
    } cases[] = {
        {coat, {"trace_reflections", 0}}, {coat, {"subdivs", 0}},           {metal, {"reflect_trace", 0}},
        {metal, {"reflect_depth", 0}},    {metal, {"option_cutoff", 2.0f}},
    };
    for (const auto& c : cases) {
        MaterialScene scene;
        LitSurface lamp({-0.6f, -0.5f, 2}, {0, 1, 0}, {1, 0, 0}, scene.add<AreaLight>(areaLight));
        Floor floor;
        KeloPlugin& layer = make(scene, c.layer);
        scene.show(floor, scene.stack({&layer}));
        scene.add(lamp);
        scene.begin();
        const float traced = scene.trace(above, down, 256).r;
        scene.set(layer, c.untraced);
        scene.restart();
        EXPECT_NEAR(scene.trace(above, down, 256).r, traced, 0.03f * traced) << c.untraced.name;
    }
}

TEST(Layers, ACutoffSavesRaysAndNoLight) {
    for (const char* type : {"BRDFReflection", "BRDFRefraction", "BRDFSampled"}) {
        MaterialScene scene;
        Floor floor;
        KeloPlugin& layer = make(scene, {type, {{"transparency", Color(0.5f)}, {"cutoff", 0.0f}}});
        scene.show(floor, scene.stack({&layer}));
        scene.begin();
        scene.setEnvironment(white);
        const float whole = scene.trace(above, down, 1024).r;
        scene.set(layer, {"cutoff", 1.0f});
        scene.restart();
        scene.setEnvironment(white);
        EXPECT_NEAR(scene.trace(above, down, 1024).r, whole, 0.03f * whole) << type;
    }
}

TEST(Reflection, SharesTheLightWithWhatIsBelow) {
    const Color sky(0.5f), half(0.5f);
    const struct {
        const char* what;
        ParamValues params;
        Color seen;
    } cases[] = {
        {"nothing by default", {{"transparency", black}}, red},
        {"half", {{"transparency", half}, {"color", Color(0, 1, 1)}}, {0.5f, 0.25f, 0.25f}},
        {"a texture over the colour",
         {{"color_tex", AColor(0.2f, -1, 0, 0.5f)}, {"color_tex_mult", 2.0f}},
         {0.45f, 0.25f, 0.25f}},
        {"not traced", {{"trace_reflections", 0}}, red},
        {"no rays", {{"subdivs", 0}}, black},
        {"below the cutoff", {{"color", Color(0.15f)}, {"cutoff", 0.3f}}, Color(0.075f)}, // by chance
        {"too deep", {{"trace_depth", 0}, {"reflect_exit_color", Color(0, 1, 0)}}, {0, 1, 0}},
        {"an unknown model", {{"shaderType", 7}, {"reflectionGlossiness", 0.7f}}, sky},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        MaterialScene scene;
        Floor floor;
        scene.show(floor, scene.stack({&scene.make("BRDFReflection", glossy(1, c.params)),
                                       &scene.make("BRDFLight", {{"color", red}})}));
        scene.setEnvironment(sky);
        scene.begin();
        expectNear(scene.trace(above, down, 16), c.seen, 1e-5f);
    }
}

TEST(Reflection, EndsAtItsDistanceAndOnTheBack) {
    MaterialScene scene;
    Floor floor;
    MaterialSurface ceiling({-10, -10, 3}, {0, 20, 0}, {20, 0, 0});
    KeloPlugin& mirror =
        scene.make("BRDFReflection",
                   glossy(1, {{"reflect_dim_distance_on", 1}, {"reflect_dim_distance_falloff", 0.5f}}));
    scene.show(floor, scene.stack({&mirror}));
    scene.show(ceiling, scene.glow(red));
    scene.setup = [&](KeloSequenceData&) { scene.setEnvironment({0, 0, 1}); };
    scene.begin();
    for (const auto& [distance, seen] : {std::pair(8.0f, red), {4.0f, {0.5f, 0, 0.5f}}, {2.0f, {0, 0, 1}}}) {
        scene.set(mirror, {"reflect_dim_distance", distance});
        scene.restart();
        expectNear(scene.trace(above, down), seen, 1e-5f);
    }
    expectNear(scene.trace(down, above), black, 0);
    scene.set(mirror, {"back_side", 1});
    scene.restart();
    expectNear(scene.trace(down, above), {0, 0, 1}, 1e-5f);
}

TEST(Reflection, BrushingStretchesTheHighlight) {
    auto getStretch = [](ParamValues params) { // of the highlight along x, over that along y
        MaterialScene scene;
        PointLight& light = scene.add<PointLight>(pointLight);
        Floor floor;
        params.push_back({"anisotropy_uvwgen", &scene.add<PlainAxes>(plainAxesType)});
        scene.show(floor, scene.stack({&scene.make("BRDFReflection", glossy(0.6f, params))}));
        scene.begin();
        light.position = {1, 0, 2};
        const float alongX = scene.trace(above, down).r;
        light.position = {0, 1, 2};
        return alongX / scene.trace(above, down).r;
    };
    const float stretch = getStretch({{"anisotropy", 0.5f}});
    EXPECT_GT(stretch, 5);
    EXPECT_NEAR(getStretch({{"anisotropy", -0.5f}}) * stretch, 1, 1e-3f);
    EXPECT_NEAR(getStretch({{"anisotropy", 0.5f}, {"anisotropy_rotation", 0.25f}}) * stretch, 1, 1e-3f);
    EXPECT_NEAR(getStretch({{"anisotropy", 0.5f}, {"shaderType", 1}}), 1, 1e-3f);
}

// Tells where a ray has come to.
struct Screen : Surface {
    Screen() : Surface({-10, -10, -3}, {20, 0, 0}, {0, 20, 0}) {}
    void shade(KeloContext& ctx) override {
        ctx.result.set({float(ctx.hitPoint.x), 1, 1}, black, white, black);
    }
};

TEST(Glass, BendsAndDimsWhatGoesThrough) {
    const Vector slanted(0.6f, 0, -0.8f); // a sine of 0.6 becomes one of 0.4 at an index of 1.5
    const float inside = 0.4f / std::sqrt(0.84f), path = 1 / std::sqrt(0.84f);
    const struct {
        const char* what;
        ParamValues layer, material;
        Color seen;
    } cases[] = {
        {"clear", {}, {}, {inside + 1.5f, 1, 1}},
        {"by a texture", {{"ior", 3.0f}, {"ior_tex", Color(1.5f)}}, {}, {inside + 1.5f, 1, 1}},
        {"tinted twice", {{"color", Color(1, 0.5f, 0)}}, {}, {inside + 1.5f, 0.25f, 0}},
        {"fog",
         {{"fog_color", Color(1, 0.5f, 1)}, {"fog_color_mult", 2.0f}},
         {},
         {inside + 1.5f, std::pow(0.25f, path), 1}},
        {"biased fog",
         {{"fog_color", Color(1, 0.5f, 1)}, {"fog_bias", -1.0f}},
         {},
         {inside + 1.5f, std::pow(0.5f, path * path), 1}},
        {"glowing fog",
         {{"fog_color", Color(1, 0, 1)}, {"fog_emission", Color(3)}},
         {},
         {inside + 1.5f, 3, 1}},
        {"fog disabled", {{"fog_color", black}}, {{"disable_volume_fog", 1}}, {inside + 1.5f, 1, 1}},
        {"straight on at the last depth", {{"trace_depth", 0}}, {}, {2.25f, 1, 1}},
        {"exit colour", {{"trace_depth", 1}, {"exit_color_on", 1}, {"refract_exit_color", red}}, {}, red},
        {"not traced", {{"trace_refractions", 0}}, {}, black},
        {"transparent", {{"transparency", white}}, {}, {2.25f, 1, 1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        MaterialScene scene;
        KeloPlugin& glass = scene.make("BRDFRefraction", {{"glossiness", 1.0f}, {"ior", 1.5f}});
        for (const ParamValue& param : c.layer) scene.set(glass, param);
        Slab slab(scene, scene.stack({&glass}, c.material));
        Screen screen;
        scene.add(screen);
        scene.begin();
        expectNear(scene.trace(-slanted, slanted), c.seen, 1e-4f);
    }
}

// What milk or coloured glass that is a centimetre thick lets pass, a metre of it takes to the power of 100:
// that is too small for a float.
TEST(Glass, LooksAlikeInCentimetresAndInMetres) {
    const struct {
        const char *type, *density;
        ParamValues params;
    } cases[] = {
        {"BRDFKeloMtl", "fog_mult", {{"refract", white}, {"fog_unit_scale_on", 0}}},
        {"BRDFKeloMtl",
         "fog_mult",
         {{"refract", white}, {"translucency", 2}, {"translucency_color", white}, {"fog_unit_scale_on", 0}}},
        {"BRDFRefraction", "fog_color_mult", {}},
        {"BRDFRefraction", "fog_color_mult", {{"translucency_on", 1}}},
    };
    for (const auto& c : cases) {
        const auto getColor = [&](float centimetre) {
            MaterialScene scene;
            KeloPlugin& glass = scene.make(c.type, c.params);
            scene.set(glass, {"fog_color", Color(0.3f, 0.2f, 0.1f)});
            scene.set(glass, {c.density, 1 / centimetre});
            Slab slab(scene, scene.stack({&glass}), 0, -centimetre);
            scene.setEnvironment(white);
            scene.begin();
            return scene.trace(above, down, 64);
        };
        const Color seen = getColor(1);
        EXPECT_GT(seen.minComponentValue(), 0.01f);
        expectNear(getColor(0.01f), seen, 1e-3f);
    }
}

// A drink that reaches into its glass, or glass parts of one material: where they overlap, the one entered
// last counts, and light bends where the medium changes.
TEST(Glass, ObjectsMayOverlap) {
    const auto pass = [](float ior, float length) { return length * std::tan(std::asin(0.6f / ior)); };
    const struct {
        const char* what;
        float from, to;
        bool sameMaterial;
        float inside; // how far the ray moves to the side above z = -2
    } cases[] = {
        {"apart", -1.5f, -2, false, pass(1.5f, 1) + pass(1, 0.5f) + pass(1.33f, 0.5f)},
        {"a drink", -0.5f, -2, false, pass(1.5f, 0.5f) + pass(1.33f, 1.5f)},
        {"a drop in it", -0.25f, -0.75f, false, pass(1.5f, 0.5f) + pass(1.33f, 0.5f) + pass(1, 1)},
        {"one glass", -0.5f, -2, true, pass(1.5f, 2)},
        {"one glass in itself", -0.25f, -0.75f, true, pass(1.5f, 1) + pass(1, 1)},
    };
    for (const char* type : {"BRDFKeloMtl", "BRDFRefraction"})
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << type << ", " << c.what);
            MaterialScene scene;
            const auto makeGlass = [&](float ior) -> PluginBase& {
                if (type == std::string("BRDFRefraction"))
                    return scene.stack({&scene.make(type, {{"glossiness", 1.0f}, {"ior", ior}})});
                return scene.stack({&scene.make(
                    type,
                    {{"diffuse", black}, {"refract", white}, {"refract_ior", ior}, {"refract_depth", 8}})});
            };
            PluginBase &glass = makeGlass(1.5f), &drink = makeGlass(1.33f);
            Slab outer(scene, glass), inner(scene, c.sameMaterial ? glass : drink, c.from, c.to);
            Screen screen;
            scene.add(screen);
            scene.begin();
            const Vector slanted(0.6f, 0, -0.8f);
            EXPECT_NEAR(scene.trace(-slanted, slanted).r, c.inside + pass(1, 1), 1e-4f);
        }
}

TEST(Glass, ShadowsAndAlpha) {
    for (const auto& [affects, clear] : {std::pair(0, 0.0f), {0, 0.5f}, {1, 0.0f}, {1, 0.5f}}) {
        MaterialScene scene;
        const Color tint(1, 0.5f, 0);
        Floor pane;
        scene.show(pane, scene.stack({&scene.make("BRDFRefraction", {{"color", tint},
                                                                     {"transparency", Color(clear)},
                                                                     {"affect_shadows", affects},
                                                                     {"affect_alpha", affects}})}));
        scene.begin();
        EXPECT_EQ(pane.material->blocksAllLight(), !affects && clear == 0);
        EXPECT_EQ(scene.shade(above, down, rayShadow).transparency,
                  mix(affects ? tint : black, white, clear));
        EXPECT_EQ(scene.shade(above, down).alpha,
                  affects ? tint.whiteComplement() * (1 - clear) : Color(1 - clear));
    }
}

TEST(Glass, TranslucentBodiesAreLitFromBehind) {
    for (const auto& [thickness, seen] : {std::pair(2.0f, Color(0.5f, 0.25f, 0)), {0.5f, black}}) {
        MaterialScene scene;
        scene.add<PointLight>(pointLight).position = {0, 0, -3};
        Slab slab(scene, scene.stack({&scene.make("BRDFRefraction", {{"translucency_on", 1},
                                                                     {"glossiness", 1.0f},
                                                                     {"color", Color(0.5f)},
                                                                     {"translucency", Color(1, 0.5f, 0)},
                                                                     {"thickness", thickness}})}));
        scene.begin();
        expectNear(scene.trace(above, down), seen, 1e-5f);
    }
}

TEST(Glow, ShinesAsItsSwitchesSay) {
    const Color color(1, 2, 4), passing(1, 0.5f, 2);
    MaterialScene scene;
    Floor floor;
    KeloPlugin& light = scene.make("BRDFLight", {{"color", color}, {"colorMultiplier", 2.0f}});
    scene.show(floor, scene.make("MtlSingleBRDF", {{"brdf", &light}}));
    scene.begin();
    EXPECT_TRUE(floor.material->blocksAllLight());
    EXPECT_EQ(scene.trace(down, above), color * 2);
    EXPECT_EQ(scene.traceChannels(above, down, {channelSelfIllumination})[channelSelfIllumination],
              color * 2);

    scene.set(light, {"emitOnBackSide", 0});
    scene.set(light, {"transparency", white});
    scene.restart();
    EXPECT_EQ(scene.trace(down, above), black);
    EXPECT_EQ(scene.trace(above, down), color * 2);
    EXPECT_EQ(scene.shade(above, down, rayShadow).transparency, white);

    scene.set(light, {"transparency", passing});
    scene.set(light, {"multiplyByOpacity", 1});
    scene.set(light, {"compensateExposure", 1});
    scene.restart();
    struct : CameraExposure {
        Color getColor() override { return {0, 0.25f, 1}; }
    } exposure;
    CameraExposure* const usual = std::exchange(scene.sequence.cameraExposure, &exposure);
    EXPECT_EQ(scene.shade(above, down).color, Color(0, 8, 0));
    EXPECT_EQ(scene.shade(above, down).transparency, Color(1, 0.5f, 1));
    scene.sequence.cameraExposure = usual;
}

TEST(Measured, BitmapsThatDoNotFitAreToldOfAndReflectNothing) {
    const struct {
        int width;
        float height;
        ParamValues params;
        const char* message;
    } cases[] = {
        {512, 1, {{"brdf_bitmap", static_cast<PluginBase*>(nullptr)}}, "[BRDFSampled] No bitmap specified"},
        {0, 1, {}, "[BRDFSampled] No bitmap dimensions specified"},
        {500,
         1,
         {{"brdf_nsamples_d_theta", 6}},
         "(500 x 64) does not match the given number of angular samples (6 x 1)"},
        {32, 1, {}, "angular samples (0 x 64)"},
        {512, 1, {{"brdf_nsamples_d_theta", 8}, {"brdf_nsamples_d_phi", 0}}, "angular samples (8 x 0)"},
        {512,
         0,
         {{"brdf_importance_sampling_view_terms", -1}, {"brdf_importance_sampling_resolution", 0}},
         ""},
    };
    for (const auto& c : cases) {
        MaterialScene scene;
        Measurement& data = scene.add<Measurement>(measurementType);
        data.width = c.width;
        data.height = c.height;
        ParamValues params = c.params;
        params.insert(params.begin(), {"brdf_bitmap", &data});
        Floor floor;
        scene.show(floor, scene.stack({&scene.make("BRDFSampled", params),
                                       &scene.make("BRDFLight", {{"color", red}})}));
        scene.setEnvironment(white);
        scene.begin();
        EXPECT_THAT(scene.progress.text, HasSubstr(c.message));
        EXPECT_EQ(scene.trace(above, down), red * 0.5f) << c.message;
    }
}

TEST(Measured, LooksAlikeOnBothSidesOfTheView) {
    MaterialScene scene;
    PointLight& light = scene.add<PointLight>(pointLight);
    Measurement& data = scene.add<Measurement>(measurementType);
    data.followsAzimuth = true;
    Floor floor;
    scene.show(floor, scene.stack({&scene.make("BRDFSampled", {{"brdf_bitmap", &data}})}));
    scene.begin();
    light.position = {1, 1, 2};
    const float left = scene.trace({0.5f, 0, 1}, {-0.5f, 0, -1}).r;
    light.position = {1, -1, 2};
    EXPECT_GT(left, 0.01f);
    EXPECT_NEAR(scene.trace({0.5f, 0, 1}, {-0.5f, 0, -1}).r / left, 1, 1e-3f);
}

TEST(Measured, ReflectsObjectsAloneOnAMatte) {
    Color seen[2];
    for (const bool roofed : {false, true}) {
        MaterialScene scene;
        Floor floor;
        MaterialSurface roof({-1000, -1000, 3}, {0, 2000, 0}, {2000, 0, 0});
        KeloPlugin& base = scene.stack({&make(scene, {"BRDFSampled", {}}), &scene.make("BRDFDiffuse", {})});
        scene.show(floor, scene.make("MtlWrapper", {{"base_material", &base}, {"matte_surface", 1}}));
        if (roofed) scene.show(roof, scene.glow(red));
        scene.setEnvironment(Color(0, 1, 0));
        scene.begin();
        seen[roofed] = scene.trace(above, down);
    }
    EXPECT_EQ(seen[0], Color(0, 1, 0));
    EXPECT_GT(seen[1].r, 0.2f);
    EXPECT_NEAR(seen[1].r + seen[1].g, 1, 0.05f);
}

TEST(Layers, GlossyOnesRegisterTheirMapsOnce) {
    MaterialScene scene;
    Floor floor;
    scene.show(floor,
               scene.stack({&scene.make("BRDFReflection", glossy(0.7f, {{"interpolation_on", 1},
                                                                        {"transparency", Color(0.5f)}})),
                            &scene.make("BRDFRefraction", {{"interpolation_on", 1}, {"color", red}})}));
    scene.setup = [](KeloSequenceData& sequence) { sequence.interpolationMaps = 1; };
    scene.setEnvironment(white);
    scene.begin();
    EXPECT_TRUE(scene.renderer.getIrradianceMap(1));
    EXPECT_FALSE(scene.renderer.getIrradianceMap(2));
    auto channels =
        scene.traceChannels(above, down, {channelReflection, channelRawReflection, channelRefraction});
    expectNear(channels[channelColor], {1, 0.5f, 0.5f}, 1e-3f);
    expectNear(channels[channelReflection], Color(0.5f), 1e-3f);
    expectNear(channels[channelRawReflection], white, 1e-3f);
    expectNear(channels[channelRefraction], red * 0.5f, 1e-3f);
}

} // namespace
