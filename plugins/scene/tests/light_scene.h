/*
 * Builds small scenes lit by light plugins from shared libraries and compares what surfaces show
 * with expected colours. A scene creates lights by type name and returns references on which
 * parameters are chained; it keeps the lights' wrappers, and these keep the parameter objects,
 * because plugins receive plain pointers. Lights and surfaces are added before begin(), and after
 * it rays are traced, photons are collected or a light's GPU record is copied out. The free
 * functions supply a floor, a table-driven check along it and comparisons of records.
 */
#pragma once

// The light libraries as the core loads them, over surfaces whose answer is known.

#include "core/shading/tests/test_scene.h"
#include "sdk/params/def_params.h"

#include <kelo/gpu_source.h>

#include <bit>

namespace KUtils {

class TestLight {
public:
    explicit TestLight(Plugin* made) : plugin(*static_cast<KeloPlugin*>(made)) {}

    // Keeps the parameter object alive as long as this wrapper, since the plugin is handed just
    // its address. The list stores base pointers, so the address is cast back to Param first.
    // Returning *this allows chaining.
    template<class Param, class... Value> TestLight& give(const char* name, const Value&... value) {
        params.push_back(std::make_unique<Param>(name, value...));
        EXPECT_TRUE(plugin.setParameter(static_cast<Param*>(params.back().get()))) << name;
        return *this;
    }
    // The type of the value picks the parameter class, so 1 and 1.0f make different parameters:
    // write 4.0f for an intensity and 1 for a switch.
    TestLight& set(const char* name, float value) { return give<DefFloatParam>(name, value); }
    TestLight& set(const char* name, int value) { return give<DefIntParam>(name, value); }
    TestLight& set(const char* name, const Color& value) { return give<DefColorParam>(name, value); }
    TestLight& set(const char* name, PluginBase* value) { return give<DefPluginParam>(name, value); }
    // The missing z axis is the cross product of the others; the default x and y give (0, 0, 1).
    TestLight& place(const Vector& at, const Vector& x = {1, 0, 0}, const Vector& y = {0, 1, 0}) {
        return place(at, x, y, cross(x, y));
    }
    TestLight& place(const Vector& at, const Vector& x, const Vector& y, const Vector& z) {
        return give<DefTransformParam>("transform", TraceTransform({x, y, z}, TracePoint(at)));
    }
    // Part has to be an interface that the plugin offers, as the result is dereferenced at once.
    template<class Part> Part& as() { return *queryInterface<Part>(&plugin); }

    KeloPlugin& plugin;

private:
    std::vector<std::unique_ptr<PluginBase>> params;
};

class LightScene : public TestScene {
public:
    explicit LightScene(int gi = 0) {
        // Capturing this means that tune is looked up when setup runs, so a test may assign it
        // after construction. It comes last and can override the values above it.
        setup = [=, this](KeloSequenceData& s) {
            s.gi.on = gi;
            s.dmcGI.subdivs = 1;
            tune(s);
        };
    }
    TestLight& addLight(const char* type) {
        const std::string name = type;
        // LightRectangle is looked up in kelo_LightRectangle.so, but LightAmbient shares the
        // library of LightOmni, and names that begin with Light and end with Max go to
        // kelo_TexMax.so.
        if (name.starts_with("Light") && name.ends_with("Max")) return addLight(type, "TexMax");
        return addLight(type, name == "LightAmbient" ? "LightOmni" : name);
    }
    TestLight& addLight(const char* type, const std::string& library) {
        const std::string path = KELO_STAGE "/keloplugins/kelo_" + library + ".so";
        // A scene loads each library once; a second light from it reuses the stored list.
        if (!loaded.count(library)) loaded[library] = plugins->loadLibrary(path.c_str(), nullptr, &progress);
        struct Find : EnumPluginDescCallback {
            int process(PluginDesc* desc) override {
                if (std::string(desc->getName()) == type) found = desc;
                // Answers 0 from the match on, so that the search can end there.
                return !found;
            }
            const char* type;
            PluginDesc* found = nullptr;
        } find;
        find.type = type;
        if (PluginLibDesc* list = loaded[library]) list->enumPluginDescs(&find);
        EXPECT_TRUE(find.found) << type;
        // The unique_ptr keeps references returned earlier valid when the vector grows.
        lights.push_back(
            std::make_unique<TestLight>(plugins->newPlugin(find.found->getPluginID(), nullptr, 0)));
        return *lights.back();
    }
    std::function<void(KeloSequenceData&)> tune = [](KeloSequenceData&) {};

private:
    std::map<std::string, PluginLibDesc*> loaded;
    std::vector<std::unique_ptr<TestLight>> lights;
};

// A texture that is a formula of uvw, or of the ray where nothing is hit.
struct Pattern : WithInterfaces<PluginBase, TextureInterface> {
    explicit Pattern(std::function<AColor(const Vector&)> color) : color(std::move(color)) {}
    AColor getTexColor(KeloContext& ctx) override {
        auto* mapped = queryInterface<MappedSurface>(ctx.shadeData);
        // On a mapped surface the formula gets uvw, elsewhere the ray's direction, so one class
        // serves rectangles and domes alike.
        return color(mapped ? mapped->getUVW(ctx, -1) : ctx.rayDir);
    }
    void getTexColorBounds(AColor&, AColor&) override {}
    std::function<AColor(const Vector&)> color;
};

template<class Value, class Move> struct MovingParam : DefConstantParam<Value> {
    // The constant value is the state at time 0; getTransform() answers for other times.
    MovingParam(const char* name, Move move) : DefConstantParam<Value>(name, move(0)), move(move) {}
    TraceTransform getTransform(int, double time) override { return move(time); }
    Move move;
};

inline std::vector<float> getRecord(TestLight& light) {
    auto& gpu = light.as<RTLightInterface>();
    OCLData shared;
    RTLightData* record = gpu.newRTLightData(&shared);
    if (!record) return {};
    // byteSize counts bytes and a float takes 4, so 48 bytes give 12 entries. The copy has to be
    // made before the record is deleted.
    std::vector<float> data(record->data, record->data + record->byteSize / 4);
    EXPECT_EQ(std::bit_cast<int>(data[0]), record->type);
    gpu.deleteRTLightData(record);
    return data;
}

inline Surface matteFloor(const Color& albedo = Color::white()) {
    return Surface({-100, -100, 0}, {200, 0, 0}, {0, 200, 0},
                   [=](KeloContext& ctx) { return new Matte(ctx, albedo); });
}

// A light over a white floor at z = 0, and what the floor shows at some places.
struct FloorCase {
    struct Place {
        float x, y;
        Color expected;
        Place(float x, float y, const Color& expected) : x(x), y(y), expected(expected) {}
        Place(float x, float y, float grey) : Place(x, y, Color(grey)) {}
    };
    const char* what;
    std::function<void(TestLight&)> set;
    std::vector<Place> places;
};

// The light stands at height 2 and looks down. A screen at height 1 covers where x is positive.
enum class Screen { none, halfWay };
inline void expectOnFloor(const char* type, const std::vector<FloorCase>& cases, Screen screen = Screen::none,
                          int samples = 1, float tolerance = 1e-4f) {
    for (const FloorCase& c : cases) {
        LightScene scene;
        // The place comes first and the case's own settings follow.
        c.set(scene.addLight(type).place({0, 0, 2}));
        Surface floor = matteFloor();
        // Black, and it spans x from 0 to 50 at half the light's height.
        Surface half({0, -50, 1}, {50, 0, 0}, {0, 100, 0},
                     [](KeloContext& ctx) { return new Matte(ctx, {}); });
        scene.add(floor);
        if (screen == Screen::halfWay) scene.add(half);
        scene.begin();
        for (const auto& [x, y, expected] : c.places) {
            SCOPED_TRACE(testing::Message() << type << ", " << c.what << ", at " << x << ", " << y);
            // The ray starts below the screen and so cannot hit it; just the way to the light can.
            // From x = 3 that way crosses height 1 at x = 1.5, under the screen.
            expectNear(scene.trace({x, y, 0.1f}, {0, 0, -1}, samples), expected, tolerance);
        }
    }
}

// What photons bring to the unit square about the origin, in the units of the floor's brightness.
inline Color collectPhotons(LightScene& scene, TestLight& light, int photons) {
    Color brought;
    for (int i = 0; i < photons; i++) {
        KeloContext* photon = scene.renderer.getThreadData(0)->newContext();
        photon->rayFlags = rayPhoton | rayDiffusePhoton;
        photon->sampleIndex = uint32_t(i);
        light.as<LightInterface>().emitPhotons(*photon, 1);
        // Follows the ray to the plane z = 0: from height 1 with a z of -0.5 it goes two lengths
        // of the direction.
        const TracePoint hit =
            photon->rayOrigin - photon->rayDir * float(photon->rayOrigin.z / photon->rayDir.z);
        // Rays that rise or run level never land, and this test also drops the results of dividing
        // by a z of 0.
        if (photon->rayDir.z < 0 && std::abs(hit.x) < 0.5 && std::abs(hit.y) < 0.5)
            brought += photon->power * (6.2831853f / float(photons));
        photon->release();
    }
    return brought;
}

// The type is no float: it counts as 0.
inline std::vector<float> withoutType(std::vector<float> record, int type) {
    // at() throws on an empty record, such as getRecord() returns when the light makes none.
    EXPECT_EQ(std::bit_cast<int>(record.at(0)), type);
    record[0] = 0;
    return record;
}

// Lengths have to agree too; the tolerance is absolute, not relative.
inline auto areFloats(const std::vector<float>& expected) {
    return testing::Pointwise(testing::FloatNear(1e-5f), expected);
}

} // namespace KUtils
