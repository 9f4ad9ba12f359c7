#pragma once

// Surfaces with the materials of the plug-in libraries, looked at ray by ray.

#include "core/shading/tests/lights.h"
#include "sdk/params/def_params.h"

#include <variant>

namespace KUtils {

struct ParamValue {
    const char* name;
    std::variant<int, float, Color, AColor, PluginBase*> value;
};

class MaterialSurface : public Surface {
public:
    using Surface::Surface;
    void shade(KeloContext& ctx) override { material->shade(ctx); }
    MaterialInterface* material = nullptr;
};

struct Floor : MaterialSurface {
    Floor() : MaterialSurface({-10, -10, 0}, {20, 0, 0}, {0, 20, 0}) {}
};

class MaterialScene : public TestScene {
public:
    MaterialScene() {
        for (const char* library : {"MtlSingleBRDF", "BRDFDiffuse", "BRDFKeloMtl"}) {
            const std::string path = std::string(KELO_STAGE "/keloplugins/kelo_") + library + ".so";
            EXPECT_TRUE(plugins->loadLibrary(path.c_str(), nullptr, &progress)) << progress.text;
        }
    }
    ~MaterialScene() {
        renderer.endSequence();
        plugins->deleteAll(); // before their parameters
    }

    KeloPlugin& make(const char* type, std::initializer_list<ParamValue> values) {
        KeloPlugin& plugin = *getKeloPlugin(plugins->newPlugin(type, nullptr, 0));
        for (const ParamValue& param : values) set(plugin, param);
        return plugin;
    }
    // From the next begin on.
    void set(KeloPlugin& plugin, const ParamValue& given) {
        struct {
            KeloPluginParameter* operator()(int v) { return new DefIntParam(name, v); }
            KeloPluginParameter* operator()(float v) { return new DefFloatParam(name, v); }
            KeloPluginParameter* operator()(const Color& v) { return new DefAColorParam(name, AColor(v)); }
            KeloPluginParameter* operator()(const AColor& v) { return new DefAColorParam(name, v); }
            KeloPluginParameter* operator()(PluginBase* v) { return new DefPluginParam(name, v); }
            const char* name;
        } makeParam{given.name};
        params.emplace_back(std::visit(makeParam, given.value));
        ASSERT_TRUE(plugin.setParameter(params.back().get())) << given.name;
    }

    // In a plain material.
    MaterialInterface* makeMaterial(PluginBase& brdf) {
        return queryInterface<MaterialInterface>(&make("MtlSingleBRDF", {{"brdf", &brdf}}));
    }
    MaterialInterface* makeMaterial(const char* brdfType, std::initializer_list<ParamValue> values) {
        return makeMaterial(make(brdfType, values));
    }

    // Ends a render that has begun and begins the next one, with what was set in between.
    void restart() {
        renderer.endFrame();
        renderer.endSequence();
        begin();
    }

private:
    std::vector<std::unique_ptr<KeloPluginParameter>> params;
};

} // namespace KUtils
