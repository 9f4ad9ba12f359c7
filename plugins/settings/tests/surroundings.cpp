/*
 * Checks the settings that tie a scene to its surroundings: the environment's colours, volumes and
 * background objects, and the lights and shadows that the light linker takes from objects. The
 * colour test needs only the settings library, while the others use Surroundings, which adds the
 * small types Fog, Lamp, Object and Veil and real shading. A test begins a sequence, and a frame
 * where it needs one, and reads the extensions found on the sequence or the renderer; the test of
 * background objects compares rendered colours instead. Several checks come after the end of a
 * run, to see that its extensions or lists have gone.
 */
#include "plugins/common/tests/scene_render.h"

#include <kelo/environment.h>
#include <kelo/material.h>

using namespace KUtils;

namespace {

std::string environment(const std::string& params) {
    return R"({"type": "SettingsEnvironment", "params": {)" + params + "}}";
}

TEST(Environment, SourcesFallBackOnEachOther) {
    const Color bg(1, 2, 3), own(4, 5, 6), none;
    // GI, reflection and refraction without a colour of their own take the background's. In the
    // first case the multiplier 2 comes along with it, and in the third the reflection takes the
    // background's colour but its own multiplier 3. In the last, switching off the background, GI
    // and refraction blanks these three, yet reflection, which is not switched off, still gets the
    // background's colour.
    struct Case {
        const char* params;
        Color background, gi, reflection, refraction;
        float reflectionMult;
    } cases[] = {
        {R"("bg_color": [1,2,3], "bg_tex_mult": 2)", bg, bg, bg, bg, 2},
        {R"("bg_color": [1,2,3], "reflect_color": [4,5,6])", bg, bg, own, own, 1},
        {R"("bg_color": [1,2,3], "gi_color": [4,5,6], "refract_color": [4,5,6], "reflect_tex_mult": 3)", bg,
         own, bg, own, 3},
        {R"("bg_color": [1,2,3], "use_gi": false, "use_bg": false, "use_refract": false)", none, none, bg,
         none, 1},
    };
    for (const Case& c : cases) {
        SceneRender render({"Settings"}, environment(c.params));
        ASSERT_TRUE(render.renderer.beginSequence(&render.sequence));
        KeloFrameData frame;
        ASSERT_TRUE(render.renderer.beginFrame(&frame));
        const auto& map = *queryInterface<SequenceDataBgMap>(&render.sequence);
        EXPECT_EQ(map.background.color, c.background) << c.params;
        EXPECT_EQ(map.gi.color, c.gi) << c.params;
        EXPECT_EQ(map.reflection.color, c.reflection) << c.params;
        EXPECT_EQ(map.refraction.color, c.refraction) << c.params;
        EXPECT_EQ(map.reflection.mult, c.reflectionMult) << c.params;
        // The frame keeps the background colour even where use_bg is false; only the map's entry
        // is blanked.
        EXPECT_EQ(frame.background, bg) << c.params;
        EXPECT_EQ(frame.keloRefractBackground, c.refraction) << c.params;
        render.renderer.endSequence();
    }
}

struct Fog : WithInterfaces<KeloPlugin, VolumetricInterface> {
    using WithInterfaces::WithInterfaces;
};
// The linker test compares pointers to lamps and shades nothing, so the light's methods can be
// empty.
struct Lamp : WithInterfaces<KeloPlugin, LightInterface> {
    using WithInterfaces::WithInterfaces;
    void evalDirectLight(Color&, KeloContext&, BRDFSampler&, IrradSample*) override {}
    LightSampler* newLightSampler(KeloContext&) override { return nullptr; }
    void releaseLightSampler(KeloContext&, LightSampler*) override {}
};
struct Object : WithInterfaces<KeloPlugin, GeomGenInterface> {
    using WithInterfaces::WithInterfaces;
    // Takes a new ray ID each time, so whoever looks up an object by ID must read it again after
    // every beginSequence.
    void renderBegin(KeloRenderer* renderer) override {
        id = renderer->getSequenceData()->rayServer->newRayID();
    }
    void compileGeometry(KeloRenderer*) override {}
    void clearGeometry(KeloRenderer*) override {}
    int getRenderID(KeloContext&) override { return id; }
    int id = 0;
};

// Half of what lies behind it shows.
struct Veil : WithInterfaces<KeloPlugin, MaterialInterface> {
    explicit Veil(KeloPluginDesc* desc) : WithInterfaces(desc) { paramList.setParamCache("color", &color); }
    void shade(KeloContext& ctx) override {
        // The veil adds its own colour to half of what is behind it, separately in each channel.
        const Color half(0.5f);
        ctx.result.set(color, half, half, half);
    }
    Color color;
};

// Real shading, and types of the test's own beside those of the library.
struct Surroundings : SceneRenderWith<KeloRTPluginRenderer> {
    explicit Surroundings(const std::string& instances)
        : SceneRenderWith({"Settings", "GeomStaticMesh", "OrlithNode"}, instances,
                          {&fog, &lamp, &object, &veil}) {}
    // The cast is not checked, so T must be the type that the scene gives to this name.
    template<class T> T* get(const char* name) { return static_cast<T*>(find(name)); }

    // These are static because the renderer is given their addresses, which must stay valid as
    // long as it lives.
    static inline PluginType<Fog> fog{"Fog", 9201, {}, [](auto&) {}};
    static inline PluginType<Lamp> lamp{"Lamp", 9202, {}, [](auto&) {}};
    static inline PluginType<Object> object{"Object", 9203, {}, [](auto&) {}};
    static inline PluginType<Veil> veil{
        "Veil", 9204, {}, [](auto& params) { params.addParamColor("color", {}); }};
};

TEST(Environment, TakesOneVolumeOrMany) {
    for (const char* volumes : {R"({"plugin": "a"})", R"([{"plugin": "a"}])"}) {
        Surroundings render(R"({"type": "Fog", "name": "a"}, )" +
                            environment(R"("environment_volume": )" + std::string(volumes)));
        ASSERT_TRUE(render.renderer.beginSequence(&render.sequence));
        // A reference into the extension, which is still read after endSequence to see that the
        // list has been emptied.
        auto& all = queryInterface<SequenceDataEnvironmentVolumes>(&render.sequence)->volumes;
        ASSERT_EQ(all.count(), 1) << volumes;
        // The cast turns the plug-in into its volume part, whose address can differ from that of
        // the whole object.
        EXPECT_EQ(all[0], static_cast<KeloVolume*>(render.get<Fog>("a")));
        render.renderer.endSequence();
        EXPECT_EQ(all.count(), 0);
    }
}

TEST(Environment, ObjectsStandBeforeTheBackground) {
    // Makes a mesh, its veil and a node that places it at the depth z. The triangle reaches 100
    // units out, far more than its distance, so that it fills the image. The text ends in a comma
    // because more instances follow.
    const auto plane = [](const std::string& name, const char* z, const char* color) {
        return R"({"type": "GeomStaticMesh", "name": "mesh)" + name +
               R"(", "params": {"environment_geometry": true, "faces": [0, 1, 2],
                   "vertices": [-100, -100, 0, 100, -100, 0, 0, 100, 0]}}, {"type": "Veil", "name": "veil)" +
               name + R"(", "params": {"color": )" + color +
               R"(}}, {"type": "OrlithNode", "params": {"geometry": {"plugin": "mesh)" + name +
               R"("}, "material": {"plugin": "veil)" + name +
               R"("}, "transform": {"matrix": [1, 0, 0, 0, 1, 0, 0, 0, 1], "offset": [0, 0, )" + z + "]}}}, ";
    };
    // The result must be the same with motion blur, where geometry has three samples.
    for (const char* shutter : {"false", "true"}) {
        Surroundings render(plane("A", "-2", "[0, 0.25, 0]") + plane("B", "-1", "[0.5, 0, 0]") +
                            R"({"type": "SettingsMotionBlur", "params": {"geom_samples": 3, "on": )" +
                            shutter + "}}, " +
                            environment(R"("num_environment_objects": 2, "bg_color": [1, 1, 1])"));
        // The nearer plane B, at -1, adds red 0.5 to half of what A shows, and A adds green 0.25
        // to half of the white background. Red is 0.5 + 0.5 * 0.5 = 0.75, green 0.5 * (0.25 + 0.5)
        // = 0.375 and blue 0.5 * 0.5 = 0.25. In the wrong order red and green would both be 0.5.
        // The second frame shows that the first left nothing behind.
        for (int frame = 0; frame < 2; frame++)
            for (const Color& color : render.renderColors())
                EXPECT_THAT((std::vector{color.r, color.g, color.b}),
                            testing::Pointwise(testing::FloatNear(1e-5f), {0.75f, 0.375f, 0.25f}))
                    << shutter;
        EXPECT_EQ(queryInterface<SequenceDataEnvironmentGeometry>(&render.sequence), nullptr);
    }
}

TEST(LightLinker, KnowsLightsAndShadowsOfObjects) {
    const std::string scene = R"({"type": "Lamp", "name": "a"}, {"type": "Lamp", "name": "b"},
        {"type": "Lamp", "name": "c"}, {"type": "Object", "name": "x"}, {"type": "Object", "name": "y"})";
    // Each letter is the name of one plug-in, so "ax" lists lamp a and then object x.
    auto list = [](const std::string& names) {
        std::string items;
        for (char name : names)
            items += (items.empty() ? "" : ", ") + (R"({"plugin": ")" + std::string(1, name) + "\"}");
        return R"({"plugins": [)" + items + "]}";
    };
    // Lists for the same object add up: x ignores a and c and keeps only b. The list "b" names no
    // object and "yb" starts with something that is no light, so neither changes anything. In
    // "byy" the repeated object does no harm.
    Surroundings render(scene +
                        R"(, {"type": "SettingsLightLinker", "params": {"ignored_lights": {"list": [)" +
                        list("ax") + "," + list("cx") + "," + list("b") + "," + list("yb") +
                        R"(]}, "ignored_shadow_lights": {"list": [)" + list("byy") + "]}}}");
    for (int i = 0; i < 2; i++) {
        ASSERT_TRUE(render.renderer.beginSequence(&render.sequence));
        // Read inside the loop because each sequence gives the objects new IDs.
        const int x = render.get<Object>("x")->id, y = render.get<Object>("y")->id;
        LightInterface *a = render.get<Lamp>("a"), *b = render.get<Lamp>("b");
        KeloFrameData frame;
        ASSERT_TRUE(render.renderer.beginFrame(&frame));
        auto* linker = queryInterface<LightLinkerInterface>(&render.renderer);
        ASSERT_TRUE(linker);
        ASSERT_TRUE(linker->getLights(x));
        ASSERT_EQ(linker->getLights(x)->count(), 1);
        EXPECT_EQ((*linker->getLights(x))[0], b);
        EXPECT_EQ(linker->getLights(y), nullptr); // all
        EXPECT_FALSE(linker->castsShadow(y, b));
        EXPECT_TRUE(linker->castsShadow(x, b));
        EXPECT_TRUE(linker->castsShadow(y, a));
        render.renderer.endFrame();
        // The linker can be found only between beginFrame and endFrame, so its pointer must not be
        // kept longer.
        EXPECT_EQ(queryInterface<LightLinkerInterface>(&render.renderer), nullptr);
        render.renderer.endSequence();
    }
}

} // namespace
