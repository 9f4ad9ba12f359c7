#pragma once

// The light libraries as the core loads them, over surfaces whose answer is known.

#include "core/shading/tests/test_scene.h"
#include "sdk/params/def_params.h"

namespace KUtils {

class TestLight {
public:
    explicit TestLight(Plugin* made) : plugin(*static_cast<KeloPlugin*>(made)) {}

    template<class Param, class... Value> TestLight& give(const char* name, const Value&... value) {
        params.push_back(std::make_unique<Param>(name, value...));
        EXPECT_TRUE(plugin.setParameter(static_cast<Param*>(params.back().get()))) << name;
        return *this;
    }
    TestLight& set(const char* name, float value) { return give<DefFloatParam>(name, value); }
    TestLight& set(const char* name, int value) { return give<DefIntParam>(name, value); }
    TestLight& set(const char* name, const Color& value) { return give<DefColorParam>(name, value); }
    TestLight& set(const char* name, PluginBase* value) { return give<DefPluginParam>(name, value); }
    TestLight& place(const Vector& at, const Vector& x = {1, 0, 0}, const Vector& y = {0, 1, 0}) {
        return give<DefTransformParam>("transform", TraceTransform({x, y, cross(x, y)}, TracePoint(at)));
    }
    template<class Part> Part& as() { return *queryInterface<Part>(&plugin); }

    KeloPlugin& plugin;

private:
    std::vector<std::unique_ptr<PluginBase>> params;
};

class LightScene : public TestScene {
public:
    explicit LightScene(int gi = 0) {
        setup = [=, this](KeloSequenceData& s) {
            s.gi.on = gi;
            s.dmcGI.subdivs = 1;
            tune(s);
        };
    }
    TestLight& addLight(const char* type) {
        return addLight(type, type == std::string("LightAmbient") ? "LightOmni" : type);
    }
    TestLight& addLight(const char* type, const std::string& library) {
        const std::string path = KELO_STAGE "/keloplugins/kelo_" + library + ".so";
        if (!loaded.count(library)) loaded[library] = plugins->loadLibrary(path.c_str(), nullptr, &progress);
        struct Find : EnumPluginDescCallback {
            int process(PluginDesc* desc) override {
                if (std::string(desc->getName()) == type) found = desc;
                return !found;
            }
            const char* type;
            PluginDesc* found = nullptr;
        } find;
        find.type = type;
        if (PluginLibDesc* list = loaded[library]) list->enumPluginDescs(&find);
        EXPECT_TRUE(find.found) << type;
        lights.push_back(
            std::make_unique<TestLight>(plugins->newPlugin(find.found->getPluginID(), nullptr, 0)));
        return *lights.back();
    }
    std::function<void(KeloSequenceData&)> tune = [](KeloSequenceData&) {};

private:
    std::map<std::string, PluginLibDesc*> loaded;
    std::vector<std::unique_ptr<TestLight>> lights;
};

inline Surface matteFloor(const Color& albedo = Color::white()) {
    return Surface({-100, -100, 0}, {200, 0, 0}, {0, 200, 0},
                   [=](KeloContext& ctx) { return new Matte(ctx, albedo); });
}

} // namespace KUtils
