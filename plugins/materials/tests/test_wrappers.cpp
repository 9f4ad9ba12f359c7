// The materials that are made of BRDFs or of other materials.

#include "plugins/common/material_interfaces.h"
#include "plugins/common/textures/texture.h"
#include "plugins/materials/tests/material_scene.h"

#include <kelo/volume.h>

using namespace KUtils;
using testing::HasSubstr;

namespace {

const Vector above(0, 0, 1), down(0, 0, -1);
const Color white = Color::white(), black, red(1, 0, 0), green(0, 1, 0), blue(0, 0, 1);

// Shines, and lets a part of the light through.
KeloPlugin& film(MaterialScene& scene, const Color& color, float clear) {
    return scene.stack({&scene.make("BRDFLight", {{"color", color}, {"transparency", Color(clear)}})});
}

TEST(Orlith, SwitchesAndAlpha) {
    MaterialScene scene;
    Floor floor;
    KeloPlugin& material =
        scene.stack({nullptr, &scene.make("BRDFLight", {{"color", red}})}, {{"alpha", 0.5f}});
    KeloPlugin& veil = scene.stack({&scene.make("BRDFLight", {{"transparency", white}})}, {{"alpha", 0.5f}});
    scene.show(floor, material);
    scene.begin();
    EXPECT_EQ(scene.shade(above, down).color, red);
    EXPECT_EQ(scene.shade(above, down).alpha, Color(0.5f));
    EXPECT_EQ(scene.shade(above, down, rayGI, 1).alpha, white);
    EXPECT_EQ(scene.shade(above, down, rayShadow, 1).transparency, black);
    EXPECT_TRUE(floor.material->blocksAllLight());
    floor.material = queryInterface<MaterialInterface>(&veil);
    EXPECT_EQ(scene.shade(above, down).alphaTransparency, Color(0.5f));
    floor.material = queryInterface<MaterialInterface>(&material);

    scene.set(material, {"alpha_tex", AColor(0.1f, 0.2f, 0.3f, 0.5f)});
    scene.set(material, {"alpha_tex_mult", 2.0f});
    scene.set(material, {"cast_shadow", 0});
    scene.set(material, {"only_visible_in_secondary", 1});
    scene.restart();
    EXPECT_EQ(scene.shade(above, down).transparency, white);
    expectNear(scene.shade(above, down, rayReflection, 1).alpha, Color(0.65f), 1e-6f);
    EXPECT_EQ(scene.shade(above, down, rayShadow, 1).transparency, white);
    EXPECT_FALSE(floor.material->blocksAllLight());
}

TEST(Orlith, HelpersLiveAsLongAsTheRender) {
    MaterialScene scene;
    scene.load("VolumeFog");
    scene.load("UVWGenChannel");
    KeloPlugin& glass = scene.make("BRDFRefraction", {{"fog_color", Color(0.5f)}});
    KeloPlugin& several = scene.stack({&scene.make("BRDFReflection", {}), &glass,
                                       &scene.make("BRDFRefraction", {{"fog_color", Color(0.25f)}})});
    KeloPlugin& one = scene.stack({&glass});
    struct : EnumPluginCallback {
        int process(Plugin* plugin) override {
            if (queryInterface<DontExportInterface>(plugin)) types.insert(plugin->getPluginDesc()->getName());
            return 1;
        }
        std::multiset<std::string> types;
    } hidden;
    auto getVolume = [](PluginBase& owner) {
        return queryInterface<OrlVolumeProviderInterface>(&owner)->getProvidedVolume();
    };

    scene.begin();
    for (int frame = 0; frame < 2; frame++) {
        scene.plugins->enumPlugins(&hidden);
        EXPECT_THAT(std::exchange(hidden.types, {}),
                    testing::ElementsAre("UVWGenChannel", "VolumeFog", "VolumeFog", "VolumeMulti"));
        EXPECT_EQ(getVolume(one), getVolume(glass));
        KeloContext ctx;
        EXPECT_EQ(queryInterface<VolumetricInterface>(getVolume(several))->getMaxFog(ctx), 0.125f);
        scene.renderer.endFrame();
        if (frame == 0) scene.renderer.beginFrame(scene.frame.get());
    }
    scene.renderer.endSequence();
    scene.plugins->enumPlugins(&hidden);
    EXPECT_THAT(hidden.types, testing::IsEmpty());
}

TEST(Materials, TellTheirIDsToTheChannel) {
    MaterialScene scene;
    Floor floor;
    KeloPlugin &numbered = scene.glow(red), &named = scene.glow(red);
    scene.set(named, {"material_id_color", green});
    KeloPlugin& tagged = scene.make(
        "MtlMaterialID",
        {{"base_mtl", &scene.make("MtlLayeredBRDF", {{"brdfs", Plugins{&scene.make("BRDFDiffuse", {})}}})},
         {"material_id_color", blue}});
    KeloPlugin& bySampler = scene.make("MtlSkp2Sided", {{"front", &tagged}});
    KeloPlugin& overruled = scene.make("MtlMaterialID", {{"base_mtl", &named}, {"material_id_color", blue}});
    KeloPlugin& overruledBySampler = scene.make("MtlSkp2Sided", {{"front", &overruled}});
    KeloPlugin& sheet = scene.make("Mtl2Sided", {{"front", &named}, {"back", &numbered}});
    KeloPlugin& silent =
        scene.make("MtlWrapper", {{"base_material", &tagged}, {"generate_render_elements", 0}});
    scene.show(floor, numbered);
    scene.begin();
    KeloContext any;
    const int id = floor.material->getMaterialID(any);
    EXPECT_GT(id, 0);
    for (const auto& [material, color] : {std::pair(&numbered, Color::makeIntColor(id)),
                                          {&named, green},
                                          {&tagged, blue},
                                          {&bySampler, blue},
                                          {&overruled, blue},
                                          {&overruledBySampler, blue},
                                          {&sheet, green},
                                          {&silent, black}}) {
        floor.material = queryInterface<MaterialInterface>(material);
        EXPECT_EQ(scene.traceChannels(above, down, {channelMaterialID})[channelMaterialID], color);
    }
}

TEST(Materials, WriteTheirColourToListedChannels) {
    struct Channel : RenderChannelBase {
        using RenderChannelBase::RenderChannelBase;
        PluginBase* getPlugin() override { return this; }
        int getChannelIndex() override { return 0; }
    };
    static PluginType<Channel> channelType("Channel", 9404, {RenderChannelInterface::ID});
    MaterialScene scene;
    const ParamValue listed{"channels", Plugins{nullptr, &scene.add<Channel>(channelType)}};
    KeloPlugin& plain = scene.glow(red);
    scene.add<PointLight>(pointLight);
    Floor floor;
    scene.show(floor, plain);
    const Plugins materials = {
        &scene.stack({&scene.make("BRDFLight", {{"color", red}, listed})}),
        &scene.stack({&scene.make("BRDFLight", {{"color", red}})}, {listed}),
        &scene.stack({&scene.make("BRDFDiffuse", {{"color", red}})}, {listed}),
        &scene.make("MtlSkp2Sided",
                    {{"front", &scene.stack({&scene.make("BRDFLight", {{"color", red}})}, {listed})}}),
        &scene.make("Mtl2Sided", {{"front", &plain}, listed}),
        &scene.make("MtlWrapper", {{"base_material", &plain}, listed})};
    scene.begin();
    EXPECT_EQ(scene.traceChannels(above, down, {channelUser})[channelUser], black);
    for (PluginBase* material : materials) {
        floor.material = queryInterface<MaterialInterface>(material);
        expectNear(scene.traceChannels(above, down, {channelUser})[channelUser], red, 1e-6f);
    }
}

TEST(Bump, MovesTheNormalAndThePointOfRays) {
    struct Slope : KeloTexture {
        using KeloTexture::KeloTexture;
        AColor getTexColor(KeloContext&) override { return AColor(white); }
        void getTexColorBounds(AColor&, AColor&) override {}
        Vector getTexGradient(KeloContext&) override { return {1, 0, 0}; }
    };
    static PluginType<Slope> slopeType("Slope", 9405, {TextureInterface::ID});
    struct Ceiling : Surface { // tells where a ray has come from, and its way
        Ceiling() : Surface({-10, -10, 3}, {0, 20, 0}, {20, 0, 0}) {}
        void shade(KeloContext& ctx) override {
            ctx.result.set({ctx.rayDir.x, float(ctx.rayOrigin.z), 0}, black, white, black);
        }
    };
    const std::pair<ParamValues, Color> cases[] = {{{{"map_type", 5}}, {0.8f, 0, 0}},
                                                   {{{"map_type", 3}}, {0.57735f, 0, 0}},
                                                   {{{"bump_shadows", 1}}, {0, 0.5f, 0}},
                                                   {{{"map_type", 9}}, black}};
    for (const auto& [params, seen] : cases) {
        MaterialScene scene;
        Floor floor;
        Ceiling ceiling;
        KeloPlugin& bump = scene.make(
            "MtlBump", {{"base_mtl", &scene.stack({&scene.make("BRDFKeloMtl", {{"reflect", white}})})},
                        {"bump_tex", &scene.add<Slope>(slopeType)},
                        {"bump_tex_mult_tex", 0.5f}});
        for (const ParamValue& param : params) scene.set(bump, param);
        scene.setupFrame = [](KeloFrameData& f) { // the camera lies on its side
            f.camToWorld.m = {{0, -1, 0}, {1, 0, 0}, {0, 0, 1}};
            f.worldToCam = inverse(f.camToWorld);
        };
        scene.show(floor, bump);
        scene.add(ceiling);
        scene.begin();
        expectNear(scene.trace(above, down), seen, 1e-5f);
    }
}

TEST(Materials, WithoutTheirParts) {
    const std::pair<const char*, bool> opaque[] = {
        {"MtlOrlith", false},     {"MtlLayeredBRDF", true}, {"MtlWrapper", true},
        {"MtlWrapperMaya", true}, {"MtlBump", true},        {"MtlRoundEdges", true},
        {"Mtl2Sided", false},     {"MtlSkp2Sided", false},  {"MtlAngleBlend", false},
        {"MtlMulti", true},       {"MtlMaterialID", false}, {"MtlToon", false}};
    for (const auto& [type, isOpaque] : opaque) {
        MaterialScene scene;
        Floor floor;
        scene.show(floor, scene.make(type, {}));
        scene.setEnvironment(red);
        scene.begin();
        EXPECT_EQ(scene.trace(above, down), isOpaque ? black : red) << type;
        EXPECT_TRUE(isOpaque || !floor.material->blocksAllLight()) << type;
    }
}

TEST(Materials, KeepInvalidColoursOutOfTheImage) {
    for (const auto& [blue, isTold] : {std::pair(-2.0f, true), {-1e-4f, false}}) {
        MaterialScene scene;
        Floor floor;
        scene.show(floor, scene.make("MtlSkp2Sided", {{"front", &scene.glow({1, 0, blue})}}));
        scene.begin();
        EXPECT_EQ(scene.trace(above, down), red);
        const std::string text = std::exchange(scene.progress.text, "");
        EXPECT_EQ(text.find("overbright or invalid color") != std::string::npos, isTold) << text;
        scene.trace(above, down);
        EXPECT_EQ(scene.progress.text, "");
    }
}

TEST(Multi, ChoosesByID) {
    const struct {
        std::optional<std::vector<int>> ids;
        int wraps;
        std::vector<std::pair<int, int>> chosen;
        const char* warning;
    } cases[] = {
        {{{5, 9}},
         1,
         {{12, 13}, {15, 11}, {10, 11}, {9, 12}, {-1, 11}},
         "MtlMulti \"name\" has more materials (3) than ids (2).\n"},
        {{}, 0, {{1, 12}, {2, 13}, {4, 11}}, "MtlMulti (name) has no ids_list parameter.\n"},
        {{{-3, -2, -5}}, 1, {{-2, 12}, {7, 11}}, nullptr},
    };
    for (const auto& c : cases) {
        MaterialScene scene;
        Plugins parts;
        for (int number : {11, 12, 13})
            parts.push_back(&scene.make("MtlMaterialID", {{"material_id_number", number}}));
        KeloPlugin& multi = scene.make("MtlMulti", {{"mtls_list", parts}, {"wrap_id", c.wraps}});
        multi.setName("name");
        if (c.ids) scene.set(multi, {"ids_list", *c.ids});
        scene.begin();
        EXPECT_EQ(scene.progress.text.find(" has ") != std::string::npos, c.warning != nullptr);
        EXPECT_THAT(scene.progress.text, HasSubstr(c.warning ? c.warning : ""));

        struct : WithInterfaces<KeloShadeData, SurfaceInfoInterface> {
            int getMaterialID(KeloContext&) override { return id; }
            int id = 0;
        } face;
        KeloContext ctx;
        ctx.shadeData = &face;
        for (const auto& [id, number] : c.chosen) {
            face.id = id;
            EXPECT_EQ(queryInterface<MaterialInterface>(&multi)->getMaterialID(ctx), number) << id;
        }
    }
}

TEST(TwoSided, ShowsTheFarSideAsFarAsItIsTranslucent) {
    MaterialScene scene;
    scene.add<PointLight>(pointLight); // above, and white surfaces answer it with 1
    Floor floor;
    auto paint = [&](const Color& color) {
        return &scene.stack({&scene.make("BRDFDiffuse", {{"color", color}})});
    };
    KeloPlugin& sheet = scene.make("Mtl2Sided", {{"front", paint(red)},
                                                 {"back", paint(green)},
                                                 {"translucency", Color(0.25f)},
                                                 {"force_1sided", 0}}); // as most stored ones have it
    KeloPlugin& apart =
        scene.make("MtlSkp2Sided", {{"front", &scene.glow(red)}, {"back", &scene.glow(green)}});
    scene.show(floor, sheet);
    scene.begin();
    expectNear(scene.trace(above, down), red * 0.75f, 1e-6f);
    expectNear(scene.trace(down, above), red * 0.25f, 1e-6f);
    EXPECT_EQ(scene.shade(above, down, rayShadow).transparency, black);

    // Diffuse rays take one side.
    Color mean;
    constexpr int n = 256;
    scene.trace(down, above, [&](KeloContext& ctx) {
        ctx.rayFlags = rayGI;
        for (uint32_t i = 0; i < n; i++) {
            ctx.sampleIndex = i;
            floor.material->shade(ctx);
            EXPECT_TRUE(ctx.result.color.r == 0 || ctx.result.color.r > 0.999f);
            mean += ctx.result.color / n;
        }
    });
    expectNear(mean, red * 0.25f, 0.08f);

    floor.material = queryInterface<MaterialInterface>(&apart);
    EXPECT_EQ(scene.trace(above, down), red);
    EXPECT_EQ(scene.trace(down, above), green);
}

// The far side of paper sends its rays on in the open, and not inside of a body that would bend them.
TEST(TwoSided, ShowsWhatShinesThroughGlassBehindIt) {
    std::vector<Color> seen;
    for (const auto& [paint, color] : {std::pair("BRDFDiffuse", "color"), {"BRDFKeloMtl", "diffuse"}}) {
        MaterialScene scene;
        Floor paper;
        MaterialSurface pane({-10, -10, -1}, {20, 0, 0}, {0, 20, 0}),
            lamp({-2, -2, -2}, {4, 0, 0}, {0, 4, 0});
        scene.show(paper,
                   scene.make("Mtl2Sided", {{"front", &scene.stack({&scene.make(paint, {{color, white}})})},
                                            {"translucency", white}}));
        pane.material = scene.makeMaterial("BRDFKeloMtl", {{"refract", white}, {"refract_ior", 1.3f}});
        scene.add(pane);
        scene.show(lamp, scene.glow(white));
        scene.sequence.gi.on = 1;
        scene.begin();
        seen.push_back(scene.trace(above, down, 64));
    }
    EXPECT_GT(seen[0].r, 0.1f);
    expectNear(seen[1], seen[0], 0.01f);
}

TEST(TwoSided, LetsLightPassOnceWhereItsSidesAreClear) {
    for (const float translucency : {0.0f, 1e-6f, 0.25f, 1.0f}) {
        MaterialScene scene;
        Floor floor;
        scene.show(floor, scene.make("Mtl2Sided", {{"front", &film(scene, red, 0.5f)},
                                                   {"back", &film(scene, green, 0.75f)},
                                                   {"translucency", Color(translucency)}}));
        scene.begin();
        const ShadeResult seen = scene.shade(above, down);
        expectNear(seen.color, mix(red, green, translucency), 1e-5f);
        expectNear(seen.transparency, Color(0.5f + 0.25f * translucency), 1e-5f);
        expectNear(scene.shade(above, down, rayShadow).transparency, seen.transparency, 1e-5f);
    }
}

// One-sided paint shows the light on its front from behind, too.
TEST(TwoSided, StaysOneSidedInsideOthers) {
    MaterialScene scene;
    scene.add<PointLight>(pointLight); // above
    KeloPlugin& paint = scene.stack({&scene.make("BRDFDiffuse", {{"color", red}})});
    KeloPlugin& sheet = scene.make("MtlSkp2Sided", {{"back", &paint}, {"force_1sided", 1}});
    const Plugins materials = {
        &sheet, &scene.make("MtlToon", {{"base_mtl", &sheet}, {"opacity", 0.0f}}),
        &scene.make("MtlBump", {{"base_mtl", &sheet}, {"bump_tex_color", Color(0.5f)}}),
        &scene.make("MtlSkp2Sided", {{"back", &sheet}})};
    Floor floor;
    scene.show(floor, sheet);
    scene.begin();
    for (PluginBase* material : materials) {
        floor.material = queryInterface<MaterialInterface>(material);
        expectNear(scene.trace(down, above), red, 1e-6f);
    }
}

TEST(TwoSided, TellsTheChannelsOfBothSidesByTheirShares) {
    MaterialScene scene;
    Floor floor;
    scene.show(floor, scene.make("Mtl2Sided", {{"front", &scene.glow(red)},
                                               {"back", &scene.glow(green)},
                                               {"translucency", Color(0.25f)}}));
    scene.begin();
    for (const auto& [from, seen] :
         {std::pair(above, mix(red, green, 0.25f)), {down, mix(green, red, 0.25f)}}) {
        auto channels = scene.traceChannels(from, -from, {channelSelfIllumination});
        expectNear(channels[channelColor], seen, 1e-6f);
        expectNear(channels[channelSelfIllumination], seen, 1e-6f);
    }
}

TEST(AngleBlend, FollowsItsCurve) {
    const struct {
        float degrees;
        ParamValues params;
        float weight;
    } cases[] = {
        {20, {}, 0},
        {80, {}, 1},
        {35, {}, 0.2f},
        {20, {{"flip_view_dir", 0}}, 1},
        {50, {{"blend_function", 1}}, 0.352065f},
        {50, {{"blend_function", 2}}, 0.268941f},
        {50, {{"blend_function", 3}}, 0.240785f},
        {50, {{"blend_function", 4}}, 0.629960f},
        {45, {{"blend_function", 5}}, 0.936f},
        {60, {{"blend_function", 6}}, 0.448f},
        {30, {{"blend_function", -1}}, 0.5f},
        {50, {{"start_angle", 75.0f}, {"stop_angle", 25.0f}}, 0},
    };
    for (const auto& c : cases) {
        MaterialScene scene;
        Floor floor;
        KeloPlugin& blend = scene.make("MtlAngleBlend", {{"mtl_one", &film(scene, red, 0.5f)},
                                                         {"mtl_two", &film(scene, green, 0.75f)},
                                                         {"flip_view_dir", 1}});
        for (const ParamValue& param : c.params) scene.set(blend, param);
        scene.show(floor, blend);
        scene.begin();
        const float angle = c.degrees * (pi / 180);
        const Vector dir(std::sin(angle), 0, -std::cos(angle));
        SCOPED_TRACE(&c - cases);
        const ShadeResult seen = scene.shade(-dir, dir);
        expectNear(seen.color, mix(red, green, c.weight), 1e-4f);
        expectNear(seen.transparency, Color(0.5f + 0.25f * c.weight), 1e-4f);
    }
}

// The bump is gone when the sampler comes back: asked again, the blend would choose the other material.
TEST(Materials, SamplersGoBackToTheirMakers) {
    MaterialScene scene;
    Floor floor;
    KeloPlugin& shining =
        scene.make("MtlSingleBRDF", {{"brdf", &scene.make("BRDFLight", {{"color", green}})}});
    KeloPlugin& blend = scene.make(
        "MtlAngleBlend", {{"mtl_one", &scene.glow(red)}, {"mtl_two", &shining}, {"flip_view_dir", 1}});
    KeloPlugin& bumped =
        scene.make("MtlBump", {{"base_mtl", &blend}, {"map_type", 6}, {"bump_tex_color", Color(1, 0, 0.1f)}});
    scene.show(floor, bumped);
    scene.begin();
    for (int i = 0; i < 2; i++) {
        floor.material = queryInterface<MaterialInterface>(&bumped);
        scene.trace(above, down, [&](KeloContext& ctx) {
            EXPECT_EQ(ctx.result.color, green);
            EXPECT_EQ(ctx.normal, above);
        });
        floor.material = queryInterface<MaterialInterface>(&blend);
        EXPECT_EQ(scene.trace(above, down), red);
    }
}

// A filter, a matte, a say in alpha and indirect light: also under a bump or on one side of a sheet.
TEST(Materials, LookTheSameInsideOthers) {
    MaterialScene scene;
    scene.add<PointLight>(pointLight);
    scene.setEnvironment(blue);
    KeloPlugin& paint = scene.stack({&scene.make("BRDFDiffuse", {{"color", Color(0.5f)}})});
    KeloPlugin& lacquer = scene.make("BRDFKeloMtl", {{"reflect", Color(0.5f)}, {"self_illumination", green}});
    const std::pair<const char*, PluginBase*> bases[] = {
        {"filter", &scene.make("MtlSingleBRDF", {{"brdf", &lacquer}, {"filter", Color(1, 0.5f, 0.25f)}})},
        {"alpha and GI",
         &scene.make("MtlWrapper",
                     {{"base_material", &paint}, {"alpha_contribution", 0.25f}, {"generate_gi", 3.0f}})},
        {"matte",
         &scene.make("MtlWrapper", {{"base_material", &paint}, {"matte_surface", 1}, {"shadows", 1}})},
        {"no channels",
         &scene.make("MtlWrapper", {{"base_material", &paint}, {"generate_render_elements", 0}})},
    };
    Floor floor;
    scene.show(floor, paint);
    std::vector<std::tuple<std::string, PluginBase*, PluginBase*>> cases;
    for (const auto& [name, base] : bases)
        for (const auto& [type, params] : std::initializer_list<std::pair<const char*, ParamValues>>{
                 {"MtlBump", {{"base_mtl", base}, {"bump_tex_color", Color(0.5f)}}},
                 {"MtlSkp2Sided", {{"front", base}}},
                 {"Mtl2Sided", {{"front", base}}},
                 {"MtlAngleBlend", {{"mtl_one", base}, {"mtl_two", &paint}, {"start_angle", 181.0f}}},
                 {"MtlToon", {{"base_mtl", base}, {"opacity", 0.0f}}},
                 {"MtlMaterialID", {{"base_mtl", base}}}})
            cases.emplace_back(std::string(name) + " in " + type, base, &scene.make(type, params));
    scene.begin();

    const std::vector<int> channels = {channelDiffuse,       channelLighting,         channelReflection,
                                       channelRawReflection, channelReflectionFilter, channelSelfIllumination,
                                       channelBackground};
    const auto look = [&](PluginBase* material) {
        floor.material = queryInterface<MaterialInterface>(material);
        const ShadeResult seen = scene.shade(above, down), byDiffuseRay = scene.shade(above, down, rayGI, 1);
        std::vector<Color> colors = {seen.color, seen.alpha, byDiffuseRay.color};
        for (const auto& [alias, value] : scene.traceChannels(above, down, channels)) colors.push_back(value);
        return colors;
    };
    for (const auto& [name, base, wrapped] : cases) {
        SCOPED_TRACE(name);
        const std::vector<Color> expected = look(base), seen = look(wrapped);
        for (size_t i = 0; i < expected.size(); i++) {
            SCOPED_TRACE(i);
            expectNear(seen[i], expected[i], 1e-5f);
        }
    }
}

TEST(Materials, CountTheLightOfTheirRaysOnceInAllChannels) {
    const Color sky(0.5f, 0.25f, 1);
    const std::pair<const char*, ParamValues> layers[] = {
        {"BRDFKeloMtl", {{"diffuse", Color()}, {"refract", Color(0.5f)}, {"refract_affect_alpha", 2}}},
        {"BRDFKeloMtl", {{"diffuse", Color()}, {"reflect", Color(0.5f)}, {"reflect_affect_alpha", 2}}},
        {"BRDFReflection", {{"transparency", Color(0.5f)}, {"affect_alpha", 2}}},
    };
    for (const auto& [type, params] : layers) {
        SCOPED_TRACE(testing::Message() << type << ' ' << params.back().name);
        MaterialScene scene;
        Floor floor;
        scene.show(floor, scene.make("MtlSingleBRDF", {{"brdf", &scene.make(type, params)}}));
        scene.setEnvironment(sky);
        scene.begin();
        auto seen =
            scene.traceChannels(above, down, {channelReflection, channelRefraction, channelBackground});
        const Color picture = seen[channelColor] + seen[channelBackgroundColor];
        EXPECT_FALSE(picture.isBlack());
        expectNear(seen[channelReflection] + seen[channelRefraction] + seen[channelBackground], picture,
                   1e-5f);
    }
}

TEST(Wrapper, AlphaAndIndirectLight) {
    for (const auto& [contribution, alpha, behind] :
         {std::tuple(0.25f, 0.25f, 0.75f), {0.0f, 0.0f, 1.0f}, {-1.0f, 0.0f, 0.0f}}) {
        MaterialScene scene;
        Floor floor;
        scene.show(floor, scene.make("MtlWrapper", {{"base_material", &scene.glow(red)},
                                                    {"alpha_contribution", contribution},
                                                    {"generate_gi", 3.0f}}));
        scene.begin();
        const ShadeResult seen = scene.shade(above, down);
        EXPECT_EQ(seen.color, red);
        EXPECT_EQ(seen.alpha, Color(alpha));
        EXPECT_EQ(seen.alphaTransparency, Color(behind));
        EXPECT_EQ(scene.shade(above, down, rayGI, 1).color, red * 3);
    }
}

TEST(Wrapper, ReceivesAsMuchIndirectLightAsItIsTold) {
    MaterialScene scene;
    Floor floor;
    scene.show(floor,
               scene.make("MtlWrapper", {{"base_material", &scene.stack({&scene.make("BRDFDiffuse", {})})},
                                         {"receive_gi", 0.25f}}));
    scene.sequence.gi.on = 1;
    scene.setEnvironment(white);
    scene.begin();
    expectNear(scene.trace(above, down), Color(0.25f), 1e-5f);
}

TEST(Wrapper, MatteCatchesReflections) {
    const Color sky(0, 0, 0.5f);
    const struct {
        const char* type;
        ParamValues params;
        Color seen, inMirror;
    } cases[] = {
        {"MtlWrapper", {}, red * 0.25f + sky * 0.75f, red * 0.25f + green},
        {"MtlWrapper", {{"reflection_amount", 0.0f}, {"matte_for_secondary_rays", 1}}, sky, sky},
        {"MtlWrapper", {{"reflection_amount", 0.0f}, {"matte_for_secondary_rays", 2}}, sky, sky},
        {"MtlWrapperMaya",
         {{"maya_background_shader_compatibility", 1}, {"reflection_filter_tex", Color(0.5f)}},
         red * 0.5f + sky,
         black},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        MaterialScene scene;
        Floor floor;
        MaterialSurface ceiling({-10, -10, 3}, {0, 20, 0}, {20, 0, 0});
        KeloPlugin& base =
            scene.make("BRDFKeloMtl", {{"reflect", Color(0.25f)}, {"self_illumination", green}});
        KeloPlugin& matte =
            scene.make(c.type, {{"base_material", &scene.stack({&base})}, {"matte_surface", 1}});
        for (const ParamValue& param : c.params) scene.set(matte, param);
        scene.show(floor, matte);
        scene.show(ceiling, scene.glow(red));
        scene.setEnvironment(sky);
        scene.begin();
        expectNear(scene.trace(above, down), c.seen, 1e-6f);
        auto channels = scene.traceChannels(above, down, {channelBackground});
        expectNear(channels[channelColor] + channels[channelBackgroundColor], c.seen, 1e-6f);
        EXPECT_EQ(channels[channelBackground], channels[channelBackgroundColor]);
        expectNear(scene.shade(above, down, spawnMirror, 1).color, c.inMirror, 1e-6f);
    }
}

TEST(Wrapper, AMatteCatchesTheLightOfObjectsAsItsBaseWould) {
    for (const Color& ground : {white, red * 0.5f, black}) {
        MaterialScene scene;
        Floor floor;
        MaterialSurface lamp({-1, -1, 2}, {0, 2, 0}, {2, 0, 0});
        KeloPlugin& paint = scene.stack({&scene.make("BRDFDiffuse", {{"color", ground}})});
        KeloPlugin& matte =
            scene.make("MtlWrapper", {{"base_material", &paint}, {"matte_surface", 1}, {"shadows", 1}});
        scene.show(lamp, scene.glow(white));
        scene.show(floor, paint);
        scene.sequence.gi.on = 1;
        scene.begin();
        const Color expected = scene.trace(above, down, 16);
        EXPECT_EQ(expected.isBlack(), ground.isBlack());
        floor.material = queryInterface<MaterialInterface>(&matte);
        expectNear(scene.trace(above, down, 16), expected, 1e-5f);
    }
}

TEST(Wrapper, AProjectedMatteLooksInMirrorsAsFromTheCamera) {
    struct : WithInterfaces<PluginBase, TextureInterface> {
        AColor getTexColor(KeloContext& ctx) override { return AColor(Color(float(ctx.imageX))); }
        void getTexColorBounds(AColor&, AColor&) override {}
    } backdrop;
    MaterialScene scene;
    Floor floor;
    scene.show(floor, scene.make("MtlWrapper", {{"base_material", &scene.glow(black)},
                                                {"matte_surface", 1},
                                                {"matte_for_secondary_rays", 2}}));
    scene.setupFrame = [](KeloFrameData& f) {
        f.camToWorld.offs = {0, 0, 5};
        f.worldToCam = inverse(f.camToWorld);
    };
    scene.setup = [&](KeloSequenceData& s) {
        auto* map = queryInterface<SequenceDataBgMap>(&s);
        map->background.texture = map->reflection.texture = &backdrop;
    };
    scene.begin();
    const TracePoint seen(1, 0, 0);
    double x, y;
    ASSERT_TRUE(scene.frame->project(&seen.x, x, y));
    EXPECT_NEAR(scene.shade({1, 0, 1}, down, spawnMirror, 1).color.r, x, 1e-4);
}

TEST(Wrapper, MatteWithAReflectingLayerShowsObjectsInPlaceOfTheBackground) {
    for (float glossiness : {1.0f, 0.99f}) {
        MaterialScene scene;
        Floor floor;
        MaterialSurface overhead({-1, -1, 3}, {0, 2, 0}, {2, 0, 0});
        KeloPlugin& coat = scene.make("BRDFReflection",
                                      {{"transparency", Color(0.25f)}, {"reflectionGlossiness", glossiness}});
        KeloPlugin& base = scene.stack({&coat, &scene.make("BRDFDiffuse", {})});
        scene.show(floor, scene.make("MtlWrapper", {{"base_material", &base}, {"matte_surface", 1}}));
        scene.show(overhead, scene.glow(red));
        scene.setEnvironment(blue);
        scene.begin();
        expectNear(scene.trace(above, down), red * 0.25f + blue * 0.75f, 1e-5f);
        expectNear(scene.trace({5, 0, 1}, down), blue, 1e-5f);
    }
}

// Dim rays are ended by chance, but not those that look for what hides the background.
TEST(Wrapper, MatteShowsAllOfAnOpenSkyInADarkMirror) {
    MaterialScene scene;
    Floor floor;
    MaterialSurface mirror({4, -1, 1}, {0, 2, 0}, {2, 0, 0});
    KeloPlugin& coat =
        scene.make("BRDFReflection", {{"transparency", Color(0.25f)}, {"reflectionGlossiness", 0.99f}});
    scene.show(floor, scene.make("MtlWrapper",
                                 {{"base_material", &scene.stack({&coat, &scene.make("BRDFDiffuse", {})})},
                                  {"matte_surface", 1},
                                  {"matte_for_secondary_rays", 1}}));
    scene.show(mirror, scene.stack({&scene.make("BRDFReflection", {{"transparency", Color(0.1f)}}),
                                    &scene.make("BRDFLight", {{"color", black}})}));
    scene.setEnvironment(blue);
    scene.begin();
    expectNear(scene.trace({6, 0, 0.5f}, {-1, 0, 0.5f}, 256), blue * 0.1f, 1e-4f);
}

TEST(Wrapper, MattesCastNoShadowsOnEachOther) {
    for (int hides : {0, 1}) {
        MaterialScene scene;
        scene.add<PointLight>(pointLight);
        Floor floor;
        MaterialSurface roof({-10, -10, 1.5f}, {20, 0, 0}, {0, 20, 0});
        KeloPlugin& matte = scene.make("MtlWrapper", {{"base_material", &scene.glow(red)},
                                                      {"matte_surface", 1},
                                                      {"shadows", 1},
                                                      {"no_gi_on_other_mattes", hides}});
        scene.show(floor, matte);
        scene.show(roof, matte);
        scene.setEnvironment(blue);
        scene.begin();
        EXPECT_EQ(scene.trace(above, down), hides ? blue : black);
    }
}

TEST(Materials, DescribeThemselvesToTheGpu) {
    MaterialScene scene;
    KeloPlugin &light = scene.make("BRDFLight", {{"color", red}}),
               &coat = scene.make("BRDFReflection", {{"transparency", red}});
    KeloPlugin& glass = scene.make("BRDFRefraction", {{"exit_color_on", 1}});
    KeloPlugin& stack = scene.stack({&light, nullptr, &scene.make("BRDFSampled", {})});
    KeloPlugin& sheet = scene.make("Mtl2Sided", {{"front", &stack}});
    KeloPlugin& bump =
        scene.make("MtlBump", {{"base_mtl", &stack}, {"bump_tex_float", 0.5f}, {"map_type", 1}});
    KeloPlugin& multi = scene.make(
        "MtlMulti",
        {{"mtls_list", Plugins{&sheet, nullptr}}, {"ids_list", std::vector{4, 6}}, {"wrap_id", 1}});
    KeloPlugin* const seeThrough[] = {&scene.make("MtlWrapper", {{"base_material", &stack}}),
                                      &scene.make("MtlMaterialID", {{"base_mtl", &stack}}),
                                      &scene.make("MtlSkp2Sided", {{"back", &stack}}),
                                      &scene.make("MtlBump", {{"base_mtl", &stack}})};
    sheet.setName("a \"sheet\"\nbump");
    scene.begin();

    const std::string layer =
        "<coatlayer_begin>\nweight_map\ncolor -1.0 -1.0 -1.0\ndouble_sided 1\nemission\n"
        "color 1.000000 0.000000 0.000000\nemission_on_back\n<coatlayer_end>\n";
    EXPECT_EQ(getGpuText(stack), layer);
    for (KeloPlugin* wrapper : seeThrough) EXPECT_EQ(getGpuText(*wrapper), layer);
    EXPECT_EQ(getGpuText(sheet, "HierarchyDescriptor"),
              "Num_children: 2\nNum_children: 1\nNum_children: 0\nNum_children: 1\nNum_children: 0\n");
    EXPECT_EQ(getGpuText(sheet),
              "dbgmtlname \"a sheet_bump\"\ntwo_sided\n<coatlayer_begin>\nweight_map\ncolor 0.000000 "
              "0.000000 0.000000\n" +
                  layer + "<coatlayer_end>\n<coatlayer_begin>\nweight_map\ncolor 1.0 1.0 1.0\n" + layer +
                  "<coatlayer_end>\n");
    EXPECT_THAT(getGpuText(bump),
                HasSubstr("bump\nfloat 0.500000\nbitmap_mult 1.000000\nbumpIsNormalMap\nbump\n"));
    EXPECT_THAT(getGpuText(coat), HasSubstr("transparency\ncolor 0.000000 1.000000 1.000000\nreference"));
    EXPECT_THAT(getGpuText(coat), testing::EndsWith("reflection_maxdepth 5\n"));
    EXPECT_THAT(
        getGpuText(glass),
        HasSubstr("refraction_maxdepth -1\nrefraction_ior\nfloat 1.550000\nrefraction_exitcolor\ncolor 0.0"));
    EXPECT_EQ(getGpuText(glass, "OCL"), "");

    RTMtlInterface& parts = *queryInterface<RTMtlInterface>(&multi);
    Table<RTMtlInterface*> all;
    EXPECT_EQ(parts.getSubMtls(all), 1);
    EXPECT_EQ(parts.getSubMtlByID(11), all[0]);
    EXPECT_EQ(parts.getSubMtlByID(5), all[0]);
    EXPECT_EQ(parts.getSubMtlByID(6), nullptr);
    EXPECT_EQ(parts.getSubMtlID(1), 6);
    EXPECT_EQ(parts.getSubMtlID(2), -1);
}

} // namespace
