// A light is found by its samples and by rays that meet it, and may be one of many that a point chooses from.
// However the work is shared, the light counts once.

#include "plugins/scene/tests/light_scene.h"

#include <kelo/fragment.h>

#include <deque>

using namespace KUtils;

namespace {

// Most tests look along this direction at a floor at height 0. Its negation, -down, serves where a
// ray must first meet a mirror overhead.
const Vector down(0, 0, -1);
constexpr float squareShare = 0.55413f; // of the sky: a square of side 2 at height 1

// Hands the questions of the renderer on to a material that can be exchanged after the surface is
// built. The pointer is borrowed and is used without a null check, so it has to be set before a
// ray meets the surface; addSurface does so at once.
struct MaterialSurface : Surface {
    using Surface::Surface;
    void shade(KeloContext& ctx) override { material->shade(ctx); }
    bool blocksAllLight() override { return material->blocksAllLight(); }
    const MaterialInterface* getMaterial() override { return material; }
    // With nullptr as the answer, a path has no BSDF to go on with here and the hit is shaded by
    // the material instead. The Paths tests render one scene with each answer and compare the
    // brightness.
    BSDFInterface* getPathBSDF() override { return asksForShade ? nullptr : material->getPathBSDF(); }
    MaterialInterface* material = nullptr;
    bool asksForShade = false; // paths end here, and go on as rays of the material
};

// Builds the small scenes of these tests. A typical test sets tune, adds lights and sheets, calls
// begin() and then traces. The add functions return the plugin they made, so that parameters can
// be chained; what concerns the surface itself goes through surfaces.back(), which is why the
// order of the calls matters.
class Stage : public LightScene {
public:
    using LightScene::LightScene;

    TestLight& dome() { return addLight("LightDome").set("subdivs", 1); }
    // The default height of 1 is the one that squareShare is computed for. Another height needs
    // another expected value.
    TestLight& rectangle(float height = 1) {
        return addLight("LightRectangle").set("subdivs", 1).place({0, 0, height});
    }
    // The expected share of 0.25 is (radius / distance)^2 with a radius of 1 and this distance of
    // 2.
    TestLight& sphere() { return addLight("LightSphere").set("subdivs", 1).place({0, 0, 2}); }
    // A portal is the same rectangle with another mode, so it sits at height 1 and covers
    // squareShare of the sky. The tests use mode 1 for a plain portal and mode 2 for a simple one.
    TestLight& portal(int mode) { return rectangle().set("lightPortal", mode); }

    // Its BRDF, which is black.
    TestLight& addSurface(const Vector& corner, const Vector& u, const Vector& v,
                          const char* type = "BRDFKeloMtl") {
        // The two kinds of BRDF name their colour differently. Starting from black means that a
        // surface gives back nothing but what a test asks for. The comparison goes through
        // std::string because comparing two char pointers would compare addresses.
        TestLight& brdf =
            addLight(type).set(type == std::string("BRDFDiffuse") ? "color" : "diffuse", Color());
        // Since surfaces is a deque, appending leaves references to earlier elements valid. The
        // scene is given this element by reference and more surfaces may follow, so a vector,
        // which moves its elements as it grows, would not do.
        MaterialSurface& surface = surfaces.emplace_back(corner, u, v);
        surface.material = &addLight("MtlSingleBRDF").set("brdf", &brdf.plugin).as<MaterialInterface>();
        add(surface);
        // The result is the BRDF and not the single-BRDF material around it. It can therefore be
        // tuned further, or be passed to cover() as a layer of another material.
        return brdf;
    }
    // The order of the two edges decides which side is the front: x cross y points up, y cross x
    // points down. At 200 by 200 around the origin, the sheet hides practically the whole sky from
    // a point close to it.
    TestLight& addSheet(float height, bool looksUp = true, const char* type = "BRDFKeloMtl") {
        const Vector x(200, 0, 0), y(0, 200, 0);
        return addSurface({-100, -100, height}, looksUp ? x : y, looksUp ? y : x, type);
    }
    // A white floor returns all the light it receives, so what the camera sees equals the share of
    // the light that arrives. This is what lets the tables state plain numbers such as 1 for a
    // full dome.
    TestLight& addFloor() { return addSheet(0).set("diffuse", Color::white()); }
    // A sheet that bends nothing, as both sides of a thin pane do.
    TestLight& addPane(float height) {
        // With an index of refraction of 1 the rays go straight on, and a white refraction takes
        // nothing from them. The last setting lets light samples through as well, so a lamp behind
        // the pane should be as bright as an open one.
        return addSheet(height)
            .set("refract", Color::white())
            .set("refract_ior", 1.0f)
            .set("refract_affect_shadows", 1);
    }
    // Gives the last surface another material.
    TestLight& cover(const char* type) {
        // The surface must already exist, as back() on an empty deque is undefined. Its former
        // material is no longer used by the surface, but the BRDF that addSurface returned can
        // live on in the new material.
        TestLight& material = addLight(type);
        surfaces.back().material = &material.as<MaterialInterface>();
        return material;
    }
    // The layers are evaluated before the body runs. A call such as cover(type, {&addSheet(0)})
    // thus adds the sheet first, and surfaces.back() is then that very sheet.
    TestLight& cover(const char* type, const std::vector<TestLight*>& layers) {
        TestLight& material = cover(type);
        // The parameter has to be given to the plugin before it can be looked up, and the list
        // needs its length before its entries are set. The order of the vector becomes the order
        // of the layers; the case "under a glossy layer" passes the gloss first.
        material.give<DefPluginListParam>("brdfs");
        auto* list = static_cast<DefPluginListParam*>(material.plugin.getParameter("brdfs"));
        list->setCount(int(layers.size()), 0);
        for (int i = 0; TestLight * layer : layers) list->setObject(&layer->plugin, nullptr, i++, 0);
        return material;
    }
    // The sheet becomes the one layer of a material that can switch its shadow off. It stays a
    // surface that rays meet, so light samples and rays have to treat it alike.
    void addShadowlessSheet(float height) { cover("MtlOrlith", {&addSheet(height)}).set("cast_shadow", 0); }
    // A matte that shows the share of the light that reaches it, before a white background.
    void makeMatte() { cover("MtlWrapper").set("matte_surface", 1).set("shadows", 1); }
    // The roof covers x from 0 to 1000 at height 0.5, with its edge right above the origin. Half
    // of the sky is hidden from there by symmetry, and so is a lamp at (1, 0, 1), whose ray to the
    // origin crosses the roof at x = 0.5.
    void addHalfRoof() { addSurface({0, -1000, 0.5f}, {1000, 0, 0}, {0, 2000, 0}); }
    // The eye is at height 0.1, below the lamps, panes and roofs that stand over a floor at 0, so
    // the floor is what it meets first. The result is the red channel alone: a colour test has to
    // use trace() instead, or put what it measures into red.
    float lookDown(int samples = 2048) { return trace({0, 0, 0.1f}, down, samples).r; }

    std::deque<MaterialSurface> surfaces;
};

// A texture from a function, which is asked again at each lookup with the context of that moment.
// It can thus depend on the direction of the ray or on the point that is shaded. The bounds are
// left as the caller passed them.
struct Grey : WithInterfaces<PluginBase, TextureInterface> {
    explicit Grey(std::function<float(KeloContext&)> value) : value(std::move(value)) {}
    AColor getTexColor(KeloContext& ctx) override { return AColor(Color(value(ctx))); }
    void getTexColorBounds(AColor&, AColor&) override {}
    std::function<float(KeloContext&)> value;
};

// Each scene is rendered with GI off and on. Without GI a light is found by its samples; with GI
// the rays of the floor can meet it too. Equal results mean that the two ways share the light
// without counting it twice or losing a part.
TEST(OpenFloor, IsAsBrightWithGIAsWithout) {
    // The texture is brighter toward +x by as much as it is darker toward -x, so over the sky its
    // mean is 1, as for a plain dome. It is static because the lambdas of the table become
    // function pointers and cannot capture.
    static Grey slope([](KeloContext& ctx) { return 1 + ctx.rayDir.x; });
    // Stands for a scene whose brightness is not stated. Such a case still requires that GI makes
    // no difference.
    constexpr float unknown = -1;
    // The expected values add and subtract shares of the sky. A rectangle that shines as the dome
    // does replaces what it hides: (1 - squareShare) + squareShare = 1. If it is invisible, or the
    // dome casts no shadows, nothing is hidden and the sum is 1 + squareShare. If it gives no
    // diffuse light, 1 - squareShare remains. Grey shadows of 0.5 return half of what is hidden,
    // hence 1 + squareShare / 2. A shadow distance of 0.5 ends before the rectangle at height 1
    // and so hides nothing.
    const struct {
        const char* what;
        float expected;
        void (*build)(Stage&);
        void (*tune)(KeloSequenceData&) = [](KeloSequenceData&) {};
    } cases[] = {
        // clang-format off
        {"dome", 1, [](Stage& s) { s.dome(); }},
        {"invisible dome", 1, [](Stage& s) { s.dome().set("invisible", 1); }},
        {"whole dome", 1, [](Stage& s) { s.dome().set("dome_spherical", 1); }},
        {"textured dome", 1, [](Stage& s) { s.dome().set("use_dome_tex", 1).set("dome_tex", &slope).set("tex_resolution", 16); }},
        {"two domes", 2, [](Stage& s) { s.dome(); s.dome(); }},
        {"half a dome", 0.5f, [](Stage& s) { s.dome().set("diffuse_contribution", 0.5f); }},
        {"dome for highlights", 0, [](Stage& s) { s.dome().set("affectDiffuse", 0); }},
        {"stored dome", 1, [](Stage& s) { s.dome().set("storeWithIrradianceMap", 1); }},
        {"dome without shadows", 1 + squareShare, [](Stage& s) { s.dome().set("shadows", 0); s.rectangle(); }},
        {"dome with grey shadows", 1 + squareShare / 2, [](Stage& s) { s.dome().set("shadowColor", Color(0.5f)); s.rectangle(); }},
        {"dome with short shadows", 1 + squareShare, [](Stage& s) { s.dome().set("dome_rayDistanceMode", 2).set("dome_rayDistance", 0.5f); s.rectangle(); }},
        {"dome with GI's distance, which is off", 1, [](Stage& s) { s.dome().set("dome_rayDistanceMode", 1); s.rectangle(); }, [](KeloSequenceData& s) { s.gi.ray_distance = 0.5f; }},
        {"short diffuse rays", 1, [](Stage& s) { s.dome(); }, [](KeloSequenceData& s) { s.gi.ray_distance_on = 1; }},
        {"stronger GI", 1, [](Stage& s) { s.dome(); }, [](KeloSequenceData& s) { s.gi.primary_multiplier = 2; }},
        {"grey GI", 1, [](Stage& s) { s.dome().set("color", Color(1, 0, 0)); }, [](KeloSequenceData& s) { s.gi.saturation = 0; }},
        {"no lights", 0, [](Stage& s) { s.dome(); }, [](KeloSequenceData& s) { s.options.light_doLights = 0; }},
        {"no shadows", 1 + squareShare, [](Stage& s) { s.dome(); s.rectangle(); }, [](KeloSequenceData& s) { s.options.light_doShadows = 0; }},
        {"roof without a shadow", 1, [](Stage& s) { s.dome(); s.addShadowlessSheet(1); }},
        {"culled roof", 1, [](Stage& s) { s.dome(); s.addSheet(1); }, [](KeloSequenceData& s) { s.options.geom_backfaceCull = 1; }},

        {"rectangle", squareShare, [](Stage& s) { s.rectangle(); }},
        {"far rectangle", 0.12330f, [](Stage& s) { s.rectangle(3); }},
        {"rectangle behind glass", 0.12330f, [](Stage& s) { s.rectangle(3); s.addPane(2.9f); }},
        {"rectangle behind glass that GI cannot pass", squareShare, [](Stage& s) { s.rectangle(); s.addPane(0.5f); }, [](KeloSequenceData& s) { s.gi.refract_caustics = 0; }},
        {"rectangle before a dome", 1, [](Stage& s) { s.dome(); s.rectangle(); }},
        {"invisible rectangle before a dome", 1 + squareShare, [](Stage& s) { s.dome(); s.rectangle().set("invisible", 1); }},
        {"rectangle for highlights before a dome", 1 - squareShare, [](Stage& s) { s.dome(); s.rectangle().set("affectDiffuse", 0); }},
        {"doubled rectangle", 2 * squareShare, [](Stage& s) { s.rectangle().set("diffuse_contribution", 2.0f); }},
        {"two-sided rectangle in lumens", squareShare, [](Stage& s) { s.rectangle().set("doubleSided", 1).set("units", 1).set("intensity", 25132.74f); }},
        {"directional rectangle", 1.49f, [](Stage& s) { s.rectangle().set("directional", 0.5f); }},
        {"rectangle without decay", unknown, [](Stage& s) { s.rectangle().set("noDecay", 1); }},
        {"rectangle that heeds its normal", unknown, [](Stage& s) { s.rectangle().set("ignoreLightNormals", 0); }},
        {"omni", 1, [](Stage& s) { s.addLight("LightOmni").place({0, 0, 1}); }},
        {"spot", 0.25f, [](Stage& s) { s.addLight("LightSpot").place({0, 0, 2}); }},
        {"sun", 1, [](Stage& s) { s.addLight("MayaLightDirect"); }},
        {"sun before a dome", 2, [](Stage& s) { s.dome(); s.addLight("MayaLightDirect"); }},
        {"sun behind a portal", 2, [](Stage& s) { s.dome(); s.portal(1); s.addLight("MayaLightDirect"); }},
        {"fading omni", 0.25f, [](Stage& s) { s.addLight("LightOmniMax").set("decay_type", 2).place({0, 0, 2}); }},
        {"spot with a hot spot", 1, [](Stage& s) { s.addLight("LightSpotMax").set("hotspot", 0.5f).place({0, 0, 2}); }},
        {"beam before a dome", 2, [](Stage& s) { s.dome(); s.addLight("LightDirectMax").place({0, 0, 2}); }},
        {"ambient", 0.5f, [](Stage& s) { s.addLight("LightAmbientMax"); }},
        {"sphere", 0.25f, [](Stage& s) { s.sphere(); }},
        {"coarse sphere", 0.25f, [](Stage& s) { s.sphere().set("sphere_segments", 3); }},
        {"sphere before a dome", 1, [](Stage& s) { s.dome(); s.sphere(); }},
        {"invisible sphere before a dome", 1.25f, [](Stage& s) { s.dome(); s.sphere().set("invisible", 1); }},
        {"sphere without decay", 0.93301f, [](Stage& s) { s.sphere().set("noDecay", 1); }},
        {"portal before a sphere", 0.25f, [](Stage& s) { s.sphere(); s.rectangle(0.5f).set("lightPortal", 1); }},

        {"portal before a dome", 1, [](Stage& s) { s.dome(); s.portal(1); }},
        {"portal before half a dome", 0.5f, [](Stage& s) { s.dome().set("diffuse_contribution", 0.5f); s.portal(1); }},
        {"portal before a rectangle", 0.12330f, [](Stage& s) { s.rectangle(3); s.portal(1); }},
        {"portal without shadows before a dome", 1, [](Stage& s) { s.dome(); s.portal(1).set("shadows", 0); }},
        {"simple portal before a dome", 1, [](Stage& s) { s.dome(); s.portal(2); }},
        // clang-format on
    };
    for (const auto& c : cases) {
        float light[2];
        for (const int gi : {0, 1}) {
            Stage stage(gi);
            // The settings are in place before begin(), as in the other tests that tune. The floor
            // is added after the scene of the case, so it is the last surface.
            stage.tune = c.tune;
            c.build(stage);
            stage.addFloor();
            stage.begin();
            light[gi] = stage.lookDown();
        }
        // The result without GI is the one compared with the expected value. The result with GI is
        // tied to it by this check and may be off by up to 0.02 in all.
        EXPECT_NEAR(light[1], light[0], 0.01f) << c.what;
        if (c.expected != unknown) {
            EXPECT_NEAR(light[0], c.expected, 0.01f) << c.what;
        }
    }
}

// Roughness changes how much a floor returns for each direction of light, so the samples and the
// rays must weigh directions in the same way. No absolute brightness is stated, since a rough
// floor need not return 1.
TEST(OpenFloor, IsAsBrightWithGIAsWithoutWhenRough) {
    for (const std::string type : {"BRDFKeloMtl", "BRDFDiffuse"}) {
        float light[2];
        for (const int gi : {0, 1}) {
            Stage stage(gi);
            stage.dome();
            stage.addSheet(0, true, type.c_str())
                .set(type == "BRDFDiffuse" ? "color" : "diffuse", Color::white())
                .set("roughness", 0.8f);
            stage.begin();
            light[gi] = stage.lookDown();
        }
        EXPECT_NEAR(light[1], light[0], 0.01f) << type;
    }
}

// The pane hangs just under the lamp, so each reflected ray that would find the lamp passes the
// glass first. The contribution of 2 makes a path that forgets this factor behind glass visible as
// a wrong ratio.
TEST(OpenFloor, ReflectsALightBehindGlassAsAnOpenOne) {
    float light[2];
    for (const bool glazed : {false, true}) {
        Stage stage;
        stage.rectangle(3).set("specular_contribution", 2.0f);
        if (glazed) stage.addPane(2.9f);
        stage.addSheet(0)
            .set("reflect", Color::white())
            .set("reflect_glossiness", 0.6f)
            .set("reflect_subdivs", 1);
        stage.begin();
        light[glazed] = stage.lookDown();
    }
    // A ratio also fails when the open lamp is not seen at all, because a division by zero gives
    // infinity or NaN and neither is near 1.
    EXPECT_NEAR(light[1] / light[0], 1, 0.01f);
}

// Where the samples of a lamp bring no highlights, or none in full, blurred rays find the rest.
TEST(BlurredRays, FindALampWhateverItsSamplesDo) {
    // These helpers are static so that the lambdas of the table can name them and still become
    // plain function pointers.
    static const auto addGlossyFloor = [](Stage& s, bool matte = false) {
        TestLight& floor = s.cover("MtlOrlith", {&s.addSheet(0)
                                                      .set("reflect", Color::white())
                                                      .set("reflect_glossiness", 0.6f)
                                                      .set("reflect_subdivs", 1)});
        // The second cover() replaces the first material on the surface, but the wrapper keeps it
        // as its base. The floor therefore shades as before, now inside a matte.
        if (matte) s.cover("MtlWrapper").set("base_material", &floor.plugin).set("matte_surface", 1);
    };
    // The second axis is negated, which turns the rectangle over. It then shines up at the glass
    // from below, while the plain rectangle() shines down.
    static const auto addLampBelow = [](Stage& s, bool invisible) {
        s.rectangle().set("invisible", invisible).place({0, 0, -1}, {1, 0, 0}, {0, -1, 0});
    };
    // The flag changes one thing in each scene that moves work between samples and rays, or that
    // should not matter at all. The two images must therefore be equally bright, whichever
    // technique finds the lamp.
    const struct {
        const char* what;
        void (*build)(Stage&, bool changed);
    } cases[] = {
        // clang-format off
        {"stored lamp", [](Stage& s, bool stored) { s.rectangle().set("storeWithIrradianceMap", stored); addGlossyFloor(s); }},
        {"stored lamp that makes no highlights", [](Stage& s, bool stored) { s.rectangle().set("affectSpecular", 0).set("storeWithIrradianceMap", stored); addGlossyFloor(s); }},
        {"stored lamp behind a portal", [](Stage& s, bool stored) { s.rectangle(3).set("storeWithIrradianceMap", stored); s.portal(1); addGlossyFloor(s); }},
        {"lamp over a matte", [](Stage& s, bool matte) { s.rectangle(); addGlossyFloor(s, matte); }},
        {"lamp behind a portal over a matte", [](Stage& s, bool matte) { s.rectangle(3); s.portal(1); addGlossyFloor(s, matte); }},
        {"invisible lamp behind frosted glass", [](Stage& s, bool invisible) { addLampBelow(s, invisible); s.addSheet(0); s.cover("MtlOrlith", {&s.addLight("BRDFRefraction").set("glossiness", 0.6f).set("subdivs", 1)}); }},
        {"invisible lamp behind frosted glass that splits colours", [](Stage& s, bool invisible) { addLampBelow(s, invisible); s.addSheet(0); s.cover("MtlOrlith", {&s.addLight("BRDFRefraction").set("glossiness", 0.6f).set("subdivs", 1).set("dispersion_on", 1)}); }},
        {"sky behind an invisible lamp, through clear glass that splits colours", [](Stage& s, bool splits) { s.dome().set("dome_spherical", 1).set("intensity", 0.3f); addLampBelow(s, true); s.addSheet(0, false).set("refract", Color::white()).set("refract_subdivs", 1).set("dispersion_on", splits); }},
        {"sky behind an invisible lamp without highlights, through frosted glass", [](Stage& s, bool hasLamp) { s.dome().set("dome_spherical", 1); if (hasLamp) s.rectangle(9).set("invisible", 1).set("affectSpecular", 0).place({0, 0, -1}, {1, 0, 0}, {0, -1, 0}); s.addSheet(0, false).set("refract", Color::white()).set("refract_glossiness", 0.6f).set("refract_subdivs", 1); }},
        {"lamp before an object of frosted glass that splits colours", [](Stage& s, bool onlyRays) { s.rectangle().set("u_size", 0.1f).set("v_size", 0.1f).set("intensity", 20).place({0, 0, -1}, {1, 0, 0}, {0, -1, 0}); s.addSheet(0, false).set("refract", Color::white()).set("refract_glossiness", 0.8f).set("refract_subdivs", 1).set("dispersion_on", 1).set("refract_affect_shadows", onlyRays); }},
        {"lamp before an object of frosted glass that casts pale shadows", [](Stage& s, bool pale) { s.addLight("LightOmni").place({0, 0, -1}); s.addSheet(0, false).set("refract", Color::white()).set("refract_glossiness", 0.6f).set("refract_subdivs", 1).set("refract_affect_shadows", pale); }},
        {"floor under frosted glass, with and without caustics of mirrors", [](Stage& s, bool mirrors) { s.tune = [=](KeloSequenceData& d) { d.gi.reflect_caustics = mirrors; }; s.rectangle(2).set("u_size", 0.5f).set("v_size", 0.5f).set("intensity", 16); s.addSheet(1).set("refract", Color::white()).set("refract_glossiness", 0.5f).set("refract_subdivs", 1); s.addFloor(); }},
        {"invisible lamp before an object of frosted glass", [](Stage& s, bool invisible) { addLampBelow(s, invisible); s.addSheet(0, false).set("refract", Color::white()).set("refract_glossiness", 0.6f).set("refract_subdivs", 1); }},
        // clang-format on
    };
    for (const auto& c : cases) {
        float light[2];
        for (const bool changed : {false, true}) {
            Stage stage(1);
            c.build(stage, changed);
            stage.begin();
            light[changed] = stage.lookDown(4096);
        }
        // The lower limit keeps a scene from passing when the lamp is lost in both runs and little
        // but stray light is left.
        EXPECT_GT(light[0], 0.05f) << c.what;
        EXPECT_NEAR(light[1] / light[0], 1, 0.02f) << c.what;
    }
}

// At intensity 0.01 and distance 5 a spot brings the floor 0.01 / 25 = 0.0004, which a cutoff may
// well drop. A glossy reflection shows the lamp itself and can be far brighter, so the cutoff must
// not take the lamp out of it.
TEST(OpenFloor, ReflectsLightsThatAreTooFaintToLightIt) {
    for (const char* type : {"LightOmni", "LightSpot", "LightRectangle", "LightSphere"}) {
        float light[2];
        for (const bool cutOff : {false, true}) {
            Stage stage;
            TestLight& lamp = stage.addLight(type).set("intensity", 0.01f).place({0, 0, 5});
            // A threshold of 0 leaves nothing to cut off, which makes this run the reference. The
            // other run keeps the default threshold.
            if (!cutOff) lamp.set("cutoffThreshold", 0.0f);
            stage.addSheet(0).set("reflect", Color::white()).set("reflect_glossiness", 0.8f);
            stage.begin();
            light[cutOff] = stage.lookDown(64);
        }
        EXPECT_GT(light[0], 0.001f) << type;
        EXPECT_NEAR(light[1] / light[0], 1, 0.01f) << type;
    }
}

// A ray from the floor can pass the pane and meet the rectangle. The floor is not linked to that
// light, so the hit must bring nothing, although no light sample was involved that could have been
// left out.
TEST(OpenFloor, GetsNoUnlinkedLightThroughGlass) {
    // The renderer reads the lights of an object from its shade data. This one offers a list that
    // is present but empty, which means no lights at all; it is not the same as having no list.
    struct NoLights : WithInterfaces<KeloShadeData, LightListInterface> {
        Table<LightInterface*>* getLightList() override { return &lights; }
        Table<LightInterface*> lights;
    };
    struct Unlit : MaterialSurface {
        using MaterialSurface::MaterialSurface;
        void shade(KeloContext& ctx) override {
            // The list has to be in the context before the material is shaded, because the lights
            // are looked up during shading.
            ctx.shadeData = &none;
            material->shade(ctx);
        }
        NoLights none;
    } floor({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
    Stage stage(1);
    stage.rectangle();
    stage.addPane(0.5f);
    TestLight& white = stage.addLight("BRDFDiffuse").set("color", Color::white());
    floor.material = &stage.addLight("MtlSingleBRDF").set("brdf", &white.plugin).as<MaterialInterface>();
    stage.add(floor);
    stage.begin();
    // Exactly 0 is required: the scene has no other light, so even one ray that counts the
    // rectangle would show.
    EXPECT_EQ(stage.lookDown(64), 0);
}

// Dispersion sends the colours along different rays. The intensity of all channels is compared
// instead of red alone, so that light which is merely spread over the colours does not count as
// lost.
TEST(OpenFloor, IsAsBrightUnderGlassThatDisperses) {
    float light[2];
    for (const int disperses : {0, 1}) {
        Stage stage(1);
        stage.dome();
        // The pane normally lets light samples through. Here that is switched off again, so the
        // light of the dome has to come to the floor by rays through the glass.
        stage.addPane(1).set("refract_affect_shadows", 0).set("dispersion_on", disperses);
        stage.addFloor();
        stage.begin();
        light[disperses] = stage.trace({0, 0, 0.1f}, down, 4096).intensity();
    }
    EXPECT_NEAR(light[1], light[0], 0.03f);
}

// A white reflection under a white sky must show 1 at any glossiness. A reflected ray can reach
// the sky through the portal or beside it; if both the portal and the sky behind it counted, the
// result would rise above 1.
TEST(OpenFloor, ReflectsTheSkyOnceThroughAPortal) {
    for (const bool underDome : {false, true})
        for (const int mode : {1, 2})
            for (const float glossiness : {0.3f, 0.7f, 1.0f}) {
                Stage stage;
                if (underDome)
                    stage.dome();
                else
                    stage.setEnvironment(Color::white());
                stage.portal(mode);
                stage.addSheet(0)
                    .set("reflect", Color::white())
                    .set("reflect_glossiness", glossiness)
                    .set("brdf_type", 0)
                    .set("reflect_subdivs", 1);
                stage.begin();
                EXPECT_NEAR(stage.lookDown(), 1, 0.01f)
                    << "dome " << underDome << ", mode " << mode << ", glossiness " << glossiness;
            }
}

// Bumps turn the normal away from the face, and send part of a glossy reflection into the floor.
TEST(OpenFloor, ReflectsTheWholeSkyFromSlantedBumps) {
    // The two BRDFs name their model and glossiness differently, so the table holds the name of
    // the model parameter and the loop below picks the other names.
    const struct {
        const char *brdf, *model;
        int type;
        float glossiness;
    } cases[] = {
        {"BRDFKeloMtl", "brdf_type", 0, 0.5f},     {"BRDFKeloMtl", "brdf_type", 1, 0.5f},
        {"BRDFKeloMtl", "brdf_type", 1, 0.9f},     {"BRDFKeloMtl", "brdf_type", 2, 0.9f},
        {"BRDFReflection", "shaderType", 0, 0.5f}, {"BRDFReflection", "shaderType", 0, 0.9f},
        {"BRDFReflection", "shaderType", 2, 0.9f},
    };
    for (const auto& c : cases)
        for (const float tilt : {-0.5f, 0.1f, 0.5f}) {
            // The camera grazes the sheet, and the tilt decides how the bumps face it. With the
            // unnormalized normal (tilt, 0, 1), the dot product toward the eye is 0.2 - 0.98 *
            // tilt: 0.69 for -0.5, 0.10 for 0.1, and -0.29 for 0.5. In the last case the shading
            // normal points away from the viewer, though the face itself is still seen from the
            // front.
            Stage stage;
            stage.dome();
            stage.addSheet(0);
            TestLight& brdf = stage.addLight(c.brdf).set(c.model, c.type);
            if (c.brdf == std::string("BRDFReflection"))
                brdf.set("transparency", Color::white())
                    .set("reflectionGlossiness", c.glossiness)
                    .set("hilightGlossiness", c.glossiness)
                    .set("subdivs", 1);
            else
                brdf.set("reflect", Color::white())
                    .set("reflect_glossiness", c.glossiness)
                    .set("reflect_subdivs", 1);
            stage.cover("MtlSingleBRDF").set("brdf", &brdf.plugin);
            // This changes the normal used for shading and leaves the shape flat. It is set on the
            // last surface, after cover() has changed the material of that same surface.
            stage.surfaces.back().smoothNormal = normalize0({tilt, 0, 1});
            stage.begin();
            // The ray starts half its length before the origin, at (-0.49, 0, 0.1), and so meets
            // the sheet at the origin.
            const Vector flat(0.98f, 0, -0.2f);
            EXPECT_NEAR(stage.trace(flat * -0.5f, flat, 1024).r, 1, 0.02f)
                << c.brdf << ' ' << c.type << ", glossiness " << c.glossiness << ", tilt " << tilt;
        }
}

// Where a mirror would show the lamp, a rough floor has neither a star nor specks.
TEST(OpenFloor, SpreadsTheHighlightsOfSmallLamps) {
    for (const char* lamp : {"LightOmni", "LightSphere"}) {
        Stage stage;
        TestLight& light = stage.addLight(lamp).place({2, 0, 0.5f});
        if (lamp == std::string("LightSphere")) light.set("radius", 0.02f).set("subdivs", 1);
        stage.addSheet(0)
            .set("reflect", Color::white())
            .set("reflect_glossiness", 0.5f)
            .set("reflect_subdivs", 1);
        stage.begin();
        const auto look = [&](float x) {
            const Vector eye(-2, 0, 0.5f);
            return stage.trace(eye, normalize0(Vector(x, 0, 0) - eye), 1024).r;
        };
        // Averaging both sides cancels a steady slope of the highlight across the middle. What is
        // left is the level that the middle may differ from by 10 percent; a star would be
        // brighter and a gap darker.
        const float beside = (look(-0.3f) + look(0.3f)) / 2;
        EXPECT_GT(beside, 0) << lamp;
        EXPECT_NEAR(look(0.001f), beside, 0.1f * beside) << lamp;
    }
}

// The floor has highlights but sends no reflected rays. From the eye, the way up to the mirror at
// height 2 and back comes down on the origin vertically, just as lookDown() does. The highlight
// must therefore look the same in both, for a perfect mirror as for one of glossiness 0.999.
TEST(OpenFloor, ShowsAHighlightWithoutReflectionsInMirrorsAndNearMirrors) {
    for (const bool stacked : {false, true})
        for (const float glossiness : {1.0f, 0.999f}) {
            Stage stage;
            stage.tune = [](KeloSequenceData& s) { s.gi.reflect_caustics = 1; };
            stage.addLight("LightOmni").place({-0.5f, 0, 1});
            TestLight& shine = stage.addLight("BRDFReflection")
                                   .set("transparency", Color::white())
                                   .set("trace_reflections", 0)
                                   .set("hilightGlossiness", 0.3f);
            stage.addSheet(0);
            if (stacked)
                stage.cover("MtlOrlith", {&shine});
            else
                stage.cover("MtlSingleBRDF").set("brdf", &shine.plugin);
            stage.addSheet(2, false)
                .set("reflect", Color::white())
                .set("reflect_glossiness", glossiness)
                .set("hilight_glossiness_lock", 0)
                .set("hilight_glossiness", 1.0f);
            stage.begin();
            // One sample is enough here, as the light comes from a point and no rays are
            // scattered. The view through the mirror takes 64 because its rays may be slightly
            // blurred.
            const float seen = stage.lookDown(1);
            EXPECT_GT(seen, 0.01f) << stacked;
            EXPECT_NEAR(stage.trace({0, 0, 0.1f}, -down, 64).r, seen, 0.01f * seen)
                << stacked << ", glossiness " << glossiness;
        }
}

// The dome is hidden from reflections, yet what it lights has to appear in them. The rays that the
// mirrored floor sends out belong to the floor, and must not inherit the mirror's ban.
TEST(OpenFloor, IsLitInAMirrorByLightsThatMirrorsDoNotShow) {
    Stage stage(1);
    stage.dome().set("affectReflections", 0);
    stage.addFloor();
    // The mirror has sides of 0.02 and faces down. It hides about 0.0004 / pi = 0.00013 of the sky
    // from the floor, far below the tolerance.
    stage.addSurface({-0.01f, -0.01f, 1}, {0, 0.02f, 0}, {0.02f, 0, 0}).set("reflect", Color::white());
    stage.begin();
    EXPECT_NEAR(stage.trace({0, 0, 0.5f}, -down, 1024).r, 1, 0.01f);
}

// The light that comes by way of a surface is rendered alone and compared with the difference of
// the full image and the image without GI. A light that a GI ray meets directly counts as direct
// light and must not appear in it.
TEST(IndirectLight, IsShownAlone) {
    for (const char* type : {"LightOmni", "LightRectangle", "LightSphere", "LightDome"}) {
        const auto look = [&](int gi, int onlyGI) {
            Stage stage(gi);
            stage.tune = [=](KeloSequenceData& s) { s.options.light_onlyGI = onlyGI; };
            stage.addLight(type).place({-1.5f, 0, 1});
            stage.addFloor();
            // This grey ceiling covers x above 0 and faces down. The lamps stand at x = -1.5, so
            // they light its underside, and it passes light on to the floor.
            stage.addSurface({0, -1000, 2}, {0, 2000, 0}, {1000, 0, 0}).set("diffuse", Color(0.5f));
            stage.begin();
            return stage.lookDown();
        };
        const float whole = look(1, 0), direct = look(0, 0), indirect = look(1, 1);
        EXPECT_NEAR(indirect, whole - direct, 0.02f * whole) << type;
        EXPECT_GT(indirect, 0) << type;
        // With GI off there is no indirect light to show, and the direct light must be left out
        // too. The result is exactly 0.
        EXPECT_EQ(look(0, 1), 0) << type;
    }
}

// The expected brightness is 1 - amount * share, and never below 0. At radius 2 the share is 1 -
// 1/4 = 0.75, so an amount of 0.8 leaves 1 - 0.6 = 0.4. At radius 0.9 the sheet is out of reach
// and keeps its full brightness. An amount of 3 at a huge radius would give -2 and has to end at
// 0.
TEST(IndirectLight, IsDimmedByWhatIsNear) {
    // Of a surface that shines at height 1, the cosine-weighted share 1 - 1 / radius^2 is within the radius.
    const struct {
        float radius, amount, expected;
    } cases[] = {{0.9f, 0.8f, 1}, {2, 0.8f, 0.4f}, {2, 0, 1}, {1e6f, 1, 0}, {1e6f, 3, 0}};
    for (const auto& [radius, amount, expected] : cases) {
        Stage stage(1);
        stage.tune = [=](KeloSequenceData& s) {
            s.gi.ao_on = 1;
            s.gi.ao_radius = radius;
            s.gi.ao_amount = amount;
        };
        stage.addFloor();
        stage.addSheet(1, false).set("self_illumination", Color::white());
        stage.begin();
        EXPECT_NEAR(stage.lookDown(), expected, 0.02f) << "radius " << radius << ", amount " << amount;
    }
}

// The matte evaluation returns the GI as it would be without obstacles and the GI that really
// arrives. A real sheet may lower the second value alone, and the invisible rectangle may lower
// neither.
TEST(MatteSurface, LosesGIOnlyWhereSomethingIsInTheWay) {
    struct Catcher : Surface {
        using Surface::Surface;
        // The two results go into red and green, so one trace brings both back. The cast relies on
        // the scene using the default light manager.
        void shade(KeloContext& ctx) override {
            Color unshadowedGI, litGI;
            static_cast<DefaultGlobalLightManager*>(ctx.renderer->getSequenceData()->globalLightManager)
                ->evalMatte(ctx, unshadowedGI, litGI);
            ctx.result.set({unshadowedGI.r, litGI.r, 0}, Color(), Color::white(), Color());
        }
    };
    for (const int stored : {0, 1}) {
        Color seen[2];
        for (const bool roofed : {false, true}) {
            Stage stage(1);
            stage.dome().set("storeWithIrradianceMap", stored);
            stage.rectangle().set("invisible", 1);
            if (roofed) stage.addSheet(0.5f);
            Catcher floor({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
            stage.add(floor);
            stage.begin();
            seen[roofed] = stage.trace({0, 0, 0.1f}, down, 256);
        }
        EXPECT_GT(seen[0].g, 0.5f);
        // Without a roof the two values agree closely. Both are compared with green, after the
        // check above has made sure that it is not a trivial 0.
        expectNear(seen[0], {seen[0].g, seen[0].g, 0}, 1e-4f);
        // The black sheet at height 0.5 hides the dome and the rectangle. The light that arrives
        // falls to 0, while red must still equal the value of the open scene.
        expectNear(seen[1], {seen[0].g, 0, 0}, 1e-3f);
    }
}

// A matte shows the background, darkened by the share of light that objects take away. Lights,
// portals and other mattes are no such objects: without a roof or with a matte one the background
// stays whole, and the black half roof leaves half. For the ambient light, half of which casts
// shadows, the roof hides that half completely and again 0.5 remains.
TEST(MatteSurface, IsDarkenedByObjectsAlone) {
    const struct {
        const char* what;
        void (*build)(Stage&);
    } cases[] = {
        // clang-format off
        {"portal", [](Stage& s) { s.portal(1).set("subdivs", 8); }},
        {"simple portal", [](Stage& s) { s.portal(2).set("subdivs", 8); }},
        {"portal before a dome", [](Stage& s) { s.portal(1).set("subdivs", 8); s.dome().set("subdivs", 8); }},
        {"rectangle before a dome", [](Stage& s) { s.rectangle().set("subdivs", 8); s.dome().set("subdivs", 8); }},
        {"soft ambient light, half of it without shadows", [](Stage& s) { s.addLight("LightAmbient").set("ambient_shade", 0.5f).set("shadowRadius", 0.01f).place({0.1f, 0, 1}); }},
        // clang-format on
    };
    constexpr float sky = 0.3f;
    enum Roof { noRoof, blackRoof, matteRoof };
    for (const auto& c : cases)
        for (const int gi : {0, 1})
            for (const Roof roof : {noRoof, blackRoof, matteRoof}) {
                Stage stage(gi);
                stage.tune = [](KeloSequenceData& s) { s.dmcGI.subdivs = 8; };
                stage.setEnvironment(Color(sky));
                c.build(stage);
                // makeMatte() works on the last surface, so it has to follow the roof directly for
                // the roof and follow the floor directly for the floor.
                if (roof != noRoof) stage.addHalfRoof();
                if (roof == matteRoof) stage.makeMatte();
                stage.addFloor();
                stage.makeMatte();
                stage.begin();
                // Dividing by the sky turns the colour into the share that reaches the matte, so
                // the expected values do not depend on how bright the background is.
                EXPECT_NEAR(stage.lookDown(16) / sky, roof == blackRoof ? 0.5f : 1, 0.02f)
                    << c.what << ", GI " << gi << ", roof " << roof;
            }
}

// Of the 20 lights, 18 shine in green and stand where the roof does not reach. Of the two red
// ones, the roof hides the one at x = 1. Red therefore has to be 1/2, and the green lights must
// not thin out the shadow of the red one, however seldom that light is chosen.
TEST(MatteSurface, ShowsTheShadowOfOneAmongManyLights) {
    Stage stage;
    stage.tune = [](KeloSequenceData& s) {
        s.imageSampler.fixed_subdivs = s.imageSampler.dmc_maxSubdivs = 8;
    };
    stage.setEnvironment(Color::white());
    for (int i = 0; i < 18; i++) stage.addLight("LightOmni").set("color", Color(0, 1, 0)).place({-1, 0, 1});
    for (const float x : {-1.0f, 1.0f})
        stage.addLight("LightOmni").set("color", Color(1, 0, 0)).place({x, 0, 1});
    stage.addHalfRoof();
    stage.addFloor();
    stage.makeMatte();
    stage.begin();
    EXPECT_NEAR(stage.lookDown(256), 0.5f, 0.02f);
}

// Fog darkens light by its colour for each unit of way. Two slabs of thickness 1 give a way of 2,
// so the colour (1, 0.5, 0.1) becomes (1, 0.25, 0.01).
TEST(Shadows, TakeTheColourOfTheGlassThatTheyCross) {
    for (const char* type : {"LightOmni", "LightRectangle"}) {
        Color lit[2];
        for (const bool tinted : {false, true}) {
            Stage stage;
            // An intensity of 1e4 at distance 100 gives 1e4 / 100^2 = 1. From so far away, light
            // arrives almost vertically, even from the rectangle, and crosses each slab over a
            // length very close to 1.
            stage.addLight(type).set("intensity", 1e4f).place({0, 0, 100});
            stage.addFloor();
            // Two slabs, each of thickness 1, whose sides are of one material.
            for (const float bottom : {1.0f, 3.0f}) {
                stage.addSheet(bottom, false)
                    .set("refract", Color::white())
                    .set("refract_affect_shadows", 1)
                    .set("fog_unit_scale_on", 0)
                    .set("fog_color", tinted ? Color(1, 0.5f, 0.1f) : Color::white());
                // The pointer has to be taken before the next sheet is added, as surfaces.back()
                // then means another surface. Each slab looks outward on both sides and has one
                // material, so entering and leaving belong to the same glass.
                MaterialInterface* glass = stage.surfaces.back().material;
                stage.addSheet(bottom + 1);
                stage.surfaces.back().material = glass;
            }
            stage.begin();
            lit[tinted] = stage.trace({0, 0, 0.1f}, down);
        }
        // Dividing by the light through clear glass cancels the size, distance and angle of the
        // lamp, and only the tint of the fog is left.
        expectNear(lit[1] / lit[0], {1, 0.25f, 0.01f}, 1e-3f);
    }
}

TEST(Shadows, HaveTheColourThatTheirTextureHasAtTheShadedPoint) {
    // The texture is 0.5 at the floor and 0 at the sheet at height 0.5 that casts the shadow. The
    // expected half of squareShare arises when it is looked up at the floor; looked up at the
    // sheet, it would give black.
    Grey byHeight([](KeloContext& ctx) { return ctx.hitPoint.z < 0.25 ? 0.5f : 0.0f; });
    Stage stage;
    stage.rectangle().set("shadowColor_tex", &byHeight);
    stage.addFloor();
    stage.addSheet(0.5f);
    stage.begin();
    EXPECT_NEAR(stage.lookDown(256), 0.5f * squareShare, 0.01f);
}

// Covers four cases in which blurred rays could lose how much of the background shows: through
// frosted glass, through glass whose refraction leaves alpha alone, in a reflection too faint to
// trace for its light, and in a sharp reflection of a half transparent sheet.
TEST(GlossyRays, KeepAlphaAndTransparency) {
    const auto getAlpha = [](Stage& stage) {
        // The starting value cannot be mistaken for a real alpha, so a callback that never runs
        // makes the test fail.
        float alpha = -1;
        stage.begin();
        stage.trace({0, 0, 2}, down, [&](KeloContext& ctx) { alpha = ctx.result.alpha.r; });
        return alpha;
    };
    Stage frosted;
    // The flag serves as the height and as the direction, so this makes a slab from 0 to 1 whose
    // sides both look outward.
    for (const bool top : {true, false})
        frosted.addSheet(top, top)
            .set("refract", Color(0.5f))
            .set("refract_glossiness", 0.95f)
            .set("refract_affect_alpha", 1);
    // Each side lets half of the ray through, so 0.5 * 0.5 = 0.25 of the background shows and
    // alpha is 1 - 0.25 = 0.75.
    EXPECT_NEAR(getAlpha(frosted), 0.75f, 1e-3f);

    Stage dull;
    dull.addSheet(0).set("reflect_affect_alpha", 1).set("refract", Color(0.5f));
    // The reflection is set to affect alpha but the refraction is not. The glass therefore counts
    // as fully opaque, although half of the light passes.
    EXPECT_EQ(getAlpha(dull), 1);

    Stage dim; // its rays are too faint to be traced for their light
    dim.addSurface({-0.01f, -0.01f, 1.9f}, {0.02f, 0, 0}, {0, 0.02f, 0})
        .set("refract", Color::white())
        .set("refract_affect_alpha", 1);
    dim.addSheet(0)
        .set("reflect", Color(0.05f))
        .set("reflect_glossiness", 0.9f)
        .set("reflect_affect_alpha", 1)
        .set("option_glossy_rays_as_gi", 2);
    // The camera looks through the tiny clear pane at height 1.9 and meets the floor. A reflection
    // of 0.05 shows the empty background to that degree, which leaves an alpha of 0.95 even though
    // its light is not worth a ray.
    EXPECT_NEAR(getAlpha(dim), 0.95f, 1e-3f);

    Stage mirror;
    mirror.setEnvironment(Color::white());
    mirror.addSheet(0).set("reflect", Color::white()).set("reflect_glossiness", 0.99f);
    mirror.addSheet(1, true, "BRDFDiffuse")
        .set("transparency", Color(0.5f))
        .set("gi_transparency_cutoff", 0.9f);
    mirror.begin();
    // The reflected ray crosses the sheet at height 1 on its way to the white environment, and a
    // transparency of 0.5 lets half through. A cutoff for GI above that transparency must not
    // change what a sharp reflection shows.
    EXPECT_NEAR(mirror.lookDown(1), 0.5f, 1e-3f);
}

// A path may stop by chance if the survivors are weighted up to make good what the others would
// have brought. The test checks both sides of this: the mean is right, and fewer rays are traced.
TEST(Paths, ThatEndByChanceLoseNoLight) {
    // Between two grey sheets that shine: 1 + 1/2 + 1/4 + ... for each of eight bounces.
    Stage stage(1);
    stage.tune = [](KeloSequenceData& s) { s.dmcGI.depth = 7; };
    for (const float height : {0.0f, 0.2f})
        stage.addSheet(height).set("diffuse", Color(0.5f)).set("self_illumination", Color::white());
    stage.begin();
    // Eight bounces add nine terms, 1 + 1/2 + ... + 1/256 = 2 - 1/256. Without early ends, each
    // path could need eight rays. The limit below allows four on average, which makes 8192 + 4 *
    // 16384 = 73728 rays in all.
    constexpr int samples = 8192, paths = 2 * samples; // the first hit sends two
    EXPECT_NEAR(stage.lookDown(samples), 2 - 1.0f / 256, 0.01f);
    EXPECT_LT(stage.sequence.rayServer->getRayCount(), samples + 4u * paths);
}

// A path can ask a surface for its BSDF and go on by itself, or have the material shade the hit.
// The first is a shortcut, so over a range of materials and lights both have to give the same
// brightness.
TEST(Paths, ThatSkipTheMaterialBringTheSameLight) {
    static Grey waves(
        [](KeloContext& ctx) { return 0.05f * std::sin(20 * float(ctx.hitPoint.x + ctx.hitPoint.z)); });
    // A case changes the scene in up to three steps: coat sets parameters of a BRDF, cover may put
    // another material around it, and light adds the lamps. The defaults are a matt surface and a
    // small invisible lamp near the top of the walls.
    const struct {
        const char* what;
        void (*coat)(TestLight&) = [](TestLight&) {};
        void (*light)(Stage&) = [](Stage& s) { s.rectangle(0.9f).set("u_size", 0.2f).set("invisible", 1); };
        void (*cover)(Stage&, TestLight& brdf) = [](Stage&, TestLight&) {};
        float contrast = 1; // of the indirect light that the camera sees
    } cases[] = {
        {"matt"},
        {"shining", [](TestLight& t) { t.set("self_illumination", Color(0.1f)); }},
        {"glossy", [](TestLight& t) { t.set("reflect", Color(0.5f)).set("reflect_glossiness", 0.6f); }},
        {"glossy under a stored light",
         [](TestLight& t) { t.set("reflect", Color(0.5f)).set("reflect_glossiness", 0.6f); },
         [](Stage& s) { s.rectangle(0.9f).set("invisible", 1).set("storeWithIrradianceMap", 1); }},
        {.what = "glossy in stronger contrast",
         .coat = [](TestLight& t) { t.set("reflect", Color(0.5f)).set("reflect_glossiness", 0.6f); },
         .contrast = 2},
        {"mirror under a matt coat", [](TestLight& t) { t.set("reflect", Color(0.4f)); }},
        {"behind glass", [](TestLight&) {},
         [](Stage& s) {
             s.rectangle(2);
             s.addPane(0.5f);
         }},
        {"with a hard shadow", [](TestLight&) {},
         [](Stage& s) {
             s.addLight("LightOmni").place({0.3f, 0, 0.8f});
         }},
        {"under the sky", [](TestLight&) {}, [](Stage& s) { s.dome(); }},
        {"under a simple portal", [](TestLight&) {},
         [](Stage& s) {
             s.setEnvironment(Color::white());
             s.portal(2);
         }},
        {"half transparent", [](TestLight& t) { t.set("opacity", 0.6f); }},
        {"half transparent and glossy",
         [](TestLight& t) {
             t.set("opacity", 0.6f).set("reflect", Color(0.5f)).set("reflect_glossiness", 0.6f);
         }},
        {.what = "under a glossy layer",
         .cover =
             [](Stage& s, TestLight& brdf) {
                 TestLight& gloss = s.addLight("BRDFReflection").set("transparency", Color(0.4f));
                 s.cover("MtlOrlith", {&gloss.set("reflectionGlossiness", 0.6f).set("subdivs", 1), &brdf});
             }},
        {.what = "bumpy",
         .cover =
             [](Stage& s, TestLight& brdf) {
                 s.cover("MtlOrlith", {&brdf}).set("bump_on", 1).set("bump_tex", &waves);
             }},
        {.what = "between bumpy mirrors",
         .light = [](Stage& s) { s.dome(); },
         .cover =
             [](Stage& s, TestLight& brdf) {
                 // cover runs once for each surface right after it is added, so a count of one
                 // means the floor. It stays matt, while both walls lose their diffuse colour and
                 // become mirrors.
                 if (s.surfaces.size() == 1) return; // the floor
                 brdf.set("diffuse", Color()).set("reflect", Color(0.3f));
                 s.cover("MtlOrlith", {&brdf}).set("bump_on", 1).set("bump_tex", &waves);
             }},
    };
    for (const auto& c : cases) {
        float brightness[2];
        for (const bool asksForShade : {false, true}) {
            Stage stage(1);
            stage.tune = [&](KeloSequenceData& s) {
                s.dmcGI.depth = 3;
                s.gi.reflect_caustics = 1;
                s.gi.contrast = c.contrast;
                s.gi.contrast_base = 0;
            };
            // The surface is added while the argument is evaluated, so inside this function it is
            // the last one, as cover() needs. coat comes first, so what cover sets on the same
            // parameter wins.
            auto finish = [&](TestLight& brdf) {
                c.coat(brdf);
                c.cover(stage, brdf);
            };
            // The three surfaces form a trough: a floor, and walls of height 1 at x = 0.5 and x =
            // -0.5. The edges of the walls are ordered so that both face inward, and light can
            // bounce between them several times.
            finish(stage.addFloor().set("diffuse", Color(0.7f)));
            finish(stage.addSurface({0.5f, -2, 0}, {0, 0, 1}, {0, 4, 0}).set("diffuse", Color(0.8f)));
            finish(stage.addSurface({-0.5f, -2, 0}, {0, 4, 0}, {0, 0, 1}).set("diffuse", Color(0.8f)));
            // The lights are added after this loop. The pane of "behind glass" thus keeps its own
            // path BSDF in both runs, and just the floor and the walls differ.
            for (MaterialSurface& surface : stage.surfaces) surface.asksForShade = asksForShade;
            c.light(stage);
            stage.begin();
            brightness[asksForShade] = stage.lookDown(4096);
        }
        EXPECT_GT(brightness[0], 0.05f) << c.what;
        EXPECT_NEAR(brightness[0] / brightness[1], 1, 0.01f) << c.what;
    }
}

// Counts the rays of a single camera sample, which makes the number of rays itself the result. It
// should grow with the subdivs and with how much a light or a floor contributes, and shrink where
// other samples share the work.
TEST(Paths, TakeMoreRaysWhereMuchDependsOnThem) {
    // Subdivs are squared to give rays: a light with 3 sends 9. With subdivs of 4 and a pixel of
    // 2, the 16 rays are shared by 2 * 2 = 4 samples, which leaves 4 for each.
    const struct {
        const char* what;
        unsigned rays; // beside the camera's
        float floor;
        int gi; // subdivs; 0: off
        void (*build)(Stage&) = [](Stage&) {};
        bool mapsSamples = false;
        int imageSubdivs = 0; // the pixel's samples share those of a light; 0: they do not
    } cases[] = {
        {"dark floor", 2, 0.1f, 1},
        {"bright floor", 2, 0.8f, 1},
        {"bright floor with subdivs", 8, 0.8f, 3},
        {"far light", 1, 1, 0, [](Stage& s) { s.rectangle(20); }},
        {"near light", 4, 1, 0, [](Stage& s) { s.rectangle(); }},
        {"near light, samples mapped one by one", 1, 1, 0, [](Stage& s) { s.rectangle(); }, true},
        {"near light with subdivs", 9, 1, 0, [](Stage& s) { s.rectangle().set("subdivs", 3); }},
        {"subdivs that the pixel's samples share", 4, 1, 0,
         [](Stage& s) { s.rectangle(20).set("subdivs", 4); }, false, 2},
        {"near portal, and the ray behind it", 2, 1, 0, [](Stage& s) { s.portal(1); }},
        {"dome", 2, 1, 0, [](Stage& s) { s.dome(); }},
    };
    for (const auto& c : cases) {
        Stage stage(c.gi > 0);
        stage.tune = [&](KeloSequenceData& s) {
            s.dmcGI.subdivs = c.gi;
            // The comparison turns into 0 or 1, so adaptive sampling is fully on in the case where
            // the pixel's samples share the rays, and off in the others.
            s.dmcSampler.adaptive_amount = c.imageSubdivs > 0;
            s.imageSampler.fixed_subdivs = c.imageSubdivs;
            s.colorMapping.subpixel_mapping = c.mapsSamples;
        };
        stage.addSheet(0).set("diffuse", Color(c.floor));
        c.build(stage);
        stage.begin();
        stage.lookDown(1);
        // The 1 is the ray of the camera. The count has to be exact, since the scene is traced
        // just once and its brightness is not looked at.
        EXPECT_EQ(stage.sequence.rayServer->getRayCount(), 1 + c.rays) << c.what;
    }
}

// At each of the 16 sheets a ray could both go through and be reflected. If each meeting doubled
// the rays, 2^16 = 65536 could come from one sample; the limit is 200.
TEST(Paths, DoNotMultiplyBetweenHalfTransparentThings) {
    constexpr int sheets = 16, samples = 256;
    Stage stage(1);
    stage.tune = [](KeloSequenceData& s) { s.gi.reflect_caustics = 1; };
    stage.addFloor();
    for (int i = 0; i < sheets; i++)
        stage.addSheet(1 + 0.1f * float(i))
            .set("diffuse", Color(0.5f))
            .set("reflect", Color(0.5f))
            .set("reflect_glossiness", 0.6f)
            .set("reflect_subdivs", 1)
            .set("opacity", 0.3f);
    stage.begin();
    stage.trace({0, 0, 4}, down, samples);
    EXPECT_LT(stage.sequence.rayServer->getRayCount(), 200u * samples);
}

// Lights of all kinds over a floor, some of which look away from it.
std::vector<TestLight*> addLights(Stage& stage, int count) {
    std::vector<TestLight*> lights;
    for (int i = 0; i < count; i++) {
        // Each property draws from a dimension of its own, so that position, tilt and intensity of
        // a light do not follow one another.
        const auto chance = [&](uint32_t dimension) { return samples::value(uint32_t(i), 5, dimension); };
        const char* others[] = {"LightOmni", "LightSpot", "LightSphere", "LightSpotMax"};
        // Every third light is of another kind, and the kinds repeat after 12: index 0 is an omni,
        // 3 a spot, 6 a sphere and 9 the other spot. The conditions on i % 12 below rely on this
        // order and set parameters that belong to that kind.
        TestLight& light = stage.addLight(i % 3 ? "LightRectangle" : others[i / 3 % 4]);
        if (i % 12 == 3) light.set("coneAngle", 1 + 3 * chance(5));
        if (i % 12 == 6) light.set("radius", 0.2f).set("subdivs", 1).set("invisible", 1);
        if (i % 12 == 9) light.set("decay_type", 2).set("fallsize", 1 + 2 * chance(5));
        if (i % 3)
            light.set("u_size", 0.2f)
                .set("v_size", 0.3f)
                .set("subdivs", 1)
                .set("invisible", 1)
                .set("doubleSided", int(i % 7 == 0));
        // The tilt runs from -2.5 to 2.5 radians for a chance from 0 to 1. Beyond about 1.57
        // either way a light is turned over. The height runs from -0.3 to 2.7, so some lights are
        // even below the floor.
        const float tilt = 5 * chance(3) - 2.5f;
        light.set("intensity", 0.1f + 5 * chance(4))
            .set("cutoffThreshold", 0.0f)
            .place({12 * chance(0) - 6, 12 * chance(1) - 6, 3 * chance(2) - 0.3f},
                   {std::cos(tilt), 0, std::sin(tilt)});
        lights.push_back(&light);
    }
    return lights;
}

// evalLight() may pick a few lights at random, and the mean over many samples has to equal the sum
// over all lights. The reference calls each linked light itself at the same points, so both share
// the same scene and context.
TEST(ManyLights, GiveByChanceWhatAllOfThemGive) {
    // Gives the same list for any object and lets each light cast shadows. The list also serves as
    // the reference below, even in the cases where the linker is not registered.
    struct Linker : LightLinkerInterface {
        PluginBase* getPlugin() override { return nullptr; }
        Table<LightInterface*>* getLights(int) override { return &lights; }
        int castsShadow(int, LightInterface*) override { return 1; }
        Table<LightInterface*> lights;
    };
    const struct {
        int count, unlinkedStep;
        bool indirect;
    } cases[] = {{100, 0, false}, {100, 3, false}, {100, 0, true}, {6, 0, true}, {6, 2, true}};
    for (const auto& [count, unlinkedStep, indirect] : cases) {
        SCOPED_TRACE(testing::Message()
                     << count << " lights, step " << unlinkedStep << ", indirect " << indirect);
        Stage stage;
        stage.tune = [](KeloSequenceData& s) {
            s.imageSampler.fixed_subdivs = s.imageSampler.dmc_maxSubdivs = 8;
        };
        std::vector<TestLight*> lights = addLights(stage, count);
        lights.push_back(&stage.dome().set("intensity", 0.1f));
        Surface floor = matteFloor();
        stage.add(floor);
        stage.begin();
        Linker linker;
        // A step of 0 keeps all lights. A step of 3 leaves out indices 0, 3, 6 and so on, and a
        // step of 2 among six lights also leaves out the dome, which is at index 6.
        for (size_t i = 0; i < lights.size(); i++)
            if (!unlinkedStep || i % size_t(unlinkedStep))
                linker.lights.append(&lights[i]->as<LightInterface>());
        if (unlinkedStep) stage.renderer.addInterface(&linker, 0);

        constexpr uint32_t samples = 1024;
        float chosen = 0, all = 0;
        uint64_t rays = 0;
        for (uint32_t i = 0; i < samples; i++)
            stage.trace(
                {0, 0, 0.01f}, down,
                [&, indirect = indirect](KeloContext& ctx) {
                    Matte white(ctx, Color::white());
                    // These two make the context look like a hit of an indirect ray that stands
                    // for many, where fewer lights may be asked.
                    ctx.giDepth = indirect;
                    ctx.oneOfMany = indirect;
                    const uint64_t before = stage.sequence.rayServer->getRayCount();
                    chosen += ctx.evalLight(&white).r;
                    // The rays are counted before the reference loop runs, which sends rays of its
                    // own.
                    rays += stage.sequence.rayServer->getRayCount() - before;
                    for (LightInterface* light : linker.lights) {
                        Color color;
                        light->evalDirectLight(color, ctx, white, nullptr);
                        all += color.r;
                    }
                },
                i);
        EXPECT_NEAR(chosen / all, 1, 0.02f);
        // Eight rays for each sample are far fewer than one for each of about a hundred lights.
        // This shows that lights are really chosen and not all evaluated.
        EXPECT_LE(rays, 8 * samples);
        // The linker ends with this round of the loop, before the stage does, so the renderer must
        // let go of it here.
        if (unlinkedStep) stage.renderer.removeInterface(&linker);
    }
}

// A light of intensity 1000 stands behind a wall and brings nothing. Judged by strength alone it
// would win nearly every choice: it weighs 1000 / 10 * 0.316 = 31.6 against about 1 for a lamp
// overhead. The weak light would then be found about once in 33 samples, with great noise, so the
// choice must not rest on unshadowed strength alone.
TEST(ManyLights, AreNotLostBesideAStrongOneBehindAWall) {
    for (const auto& [count, mostNoise] : {std::pair(2, 1.01), std::pair(20, 8.0)}) {
        Stage stage;
        for (int i = 1; i < count; i++) stage.addLight("LightOmni").place({-0.1f * float(i), 0, 1});
        stage.addLight("LightOmni").set("intensity", 1000.0f).place({3, 0, 1});
        stage.addSurface({2, -50, -1}, {0, 100, 0}, {0, 0, 50});
        Surface floor = matteFloor();
        stage.add(floor);
        stage.begin();
        constexpr uint32_t samples = 1024;
        double sum = 0, squares = 0;
        for (uint32_t i = 0; i < samples; i++)
            stage.trace(
                {0, 0, 0.01f}, down,
                [&](KeloContext& ctx) {
                    Matte white(ctx, Color::white());
                    ctx.giDepth = ctx.oneOfMany = true;
                    const double light = ctx.evalLight(&white).r;
                    sum += light;
                    squares += light * light;
                },
                i);
        // The mean square over the squared mean is 1 when all samples agree, and 1 plus the
        // relative variance otherwise. With two lights, 1.01 means almost no noise, while the pure
        // choice by strength would give about 33. With 20 lights, up to 8 is allowed.
        EXPECT_LT(squares * samples / (sum * sum), mostNoise) << count;
    }
}

// When a few lights are chosen for many, each one is weighted up. The channels of the lights must
// get the same weights as the image, or their sum would no longer match it.
TEST(ManyLights, WriteTheirWholeLightToTheirChannels) {
    struct Sums : Fragment {
        // Adds up instead of replacing, so the sums cover all samples and all lights of a channel.
        // There is room for the channels 0 and 1, which are the ones handed out below.
        void setChannelValue(int channel, const void* value) override {
            sums[channel] += static_cast<const Color*>(value)->r;
        }
        // clang-format off
        int getTag() override { return 0; }
        void setTag(int) override {}
        void add(Fragment*, const Color&, int) override {}
        void scale(const Color&, int) override {}
        void setColor(const Color&) override {}
        void copyChannelValue(int, void*) override {}
        void* getChannelValuePtr(int) override { return nullptr; }
        int getValue(int, void*) override { return 0; }
        void setValue(int, const void*) override {}
        void* getValuePtr(int) override { return nullptr; }
        void reset(int) override {}
        void mapColor(KeloColorMapper*, int, double, double) override {}
        void getSampleValue(float*) override {}
        // clang-format on
        float sums[2] = {};
    } channels;
    Stage stage(1);
    stage.tune = [](KeloSequenceData& s) {
        s.imageSampler.fixed_subdivs = s.imageSampler.dmc_maxSubdivs = 8;
    };
    const std::vector<TestLight*> lights = addLights(stage, 100);
    Surface floor = matteFloor();
    stage.add(floor);
    stage.begin();
    // Lights with an even index write to channel 0 and the others to channel 1, so each light has
    // exactly one channel and the two sums can be added without an overlap.
    for (size_t i = 0; i < lights.size(); i++) lights[i]->as<LightInterface>().addChannel(int(i % 2));

    float whole = 0;
    for (uint32_t i = 0; i < 64; i++)
        stage.trace(
            {0, 0, 0.01f}, down,
            [&](KeloContext& ctx) {
                Matte white(ctx, Color::white());
                ctx.result.fragment = &channels;
                // evalDiffuse() brings the light that GI rays find. Both parts have to be in the
                // channels, since a light may be met by a ray as well as by its samples.
                whole += ctx.evalLight(&white).r + ctx.evalDiffuse().r;
                // The fragment is local to the test, so it is taken out of the context before the
                // renderer goes on with it.
                ctx.result.fragment = nullptr;
            },
            i);
    // Both channels need a fair part of the light. Otherwise a single one that received everything
    // would satisfy the check of the sum.
    EXPECT_GT(std::min(channels.sums[0], channels.sums[1]), 0.1f * whole);
    EXPECT_NEAR(channels.sums[0] + channels.sums[1], whole, 1e-4f * whole);
}

// The lamp at distance 1 gives 1, so the image is the diffuse colour plus the 1 of the
// self-illumination. With maps this is 0.2 + 1 = 1.2; without them 1.5 is expected, so the plain
// colour counts as 0.5.
TEST(Materials, HaveTheirPlainColoursWithoutMaps) {
    for (const int maps : {1, 0}) {
        Stage stage;
        stage.tune = [=](KeloSequenceData& s) { s.options.mtl_doMaps = maps; };
        stage.addLight("LightOmni").place({0, 0, 1});
        // All three colours are equal, so the value is 0.2 wherever the ray lands and whether or
        // not the surface has texture coordinates.
        TestLight& checker = stage.addLight("TexChecker")
                                 .set("white_color", Color(0.2f))
                                 .set("black_color", Color(0.2f))
                                 .set("nouvw_color", Color(0.2f));
        stage.addSheet(0).set("diffuse", &checker.plugin).set("self_illumination", Color::white());
        stage.begin();
        EXPECT_NEAR(stage.lookDown(1), maps ? 1.2f : 1.5f, 1e-4f);
    }
}

} // namespace
