/*
 * Builds small test scenes from plug-ins and reads back what single rays see. A test makes
 * plug-ins by type name, which loads their library on first use, gives them parameters, and hangs
 * the material on a surface with show(). Once the render has begun, traceChannels() follows a
 * camera ray with its render channels, while shade() gives the result of one surface. Parameters
 * set later take effect after restart(). The scene owns the parameters and keeps them until its
 * plug-ins are deleted.
 */
#pragma once

// Surfaces with the materials of the plug-in libraries, looked at ray by ray.

#include "core/shading/tests/lights.h"
#include "sdk/params/def_params.h"

#include <kelo/gpu_source.h>

#include <map>
#include <set>
#include <variant>

namespace KUtils {

using Plugins = std::vector<PluginBase*>;

// The type of the value picks the kind of parameter that set() makes: 1 gives an int parameter and
// 1.0f a float one.
struct ParamValue {
    const char* name;
    std::variant<int, float, Color, AColor, PluginBase*, Plugins, std::vector<int>> value;
};
using ParamValues = std::vector<ParamValue>;

// The material is null until show() or the test sets it, and shade() does not check, so it must be
// set before a ray hits the surface.
class MaterialSurface : public Surface {
public:
    using Surface::Surface;
    void shade(KeloContext& ctx) override { material->shade(ctx); }
    MaterialInterface* material = nullptr;
};

// A square of 20 by 20 units at z = 0, with its middle at the origin.
struct Floor : MaterialSurface {
    Floor() : MaterialSurface({-10, -10, 0}, {20, 0, 0}, {0, 20, 0}) {}
};

class MaterialScene : public TestScene {
public:
    // Members are destroyed after this body has run, so `params` outlives the plug-ins deleted
    // here.
    ~MaterialScene() {
        renderer.endSequence();
        plugins->deleteAll(); // before their parameters
    }

    void load(const std::string& library) {
        const std::string path = KELO_STAGE "/keloplugins/kelo_" + library + ".so";
        // The name is noted before the library is loaded, so one that fails is reported once and
        // not tried again.
        if (!loaded.insert(library).second) return;
        EXPECT_TRUE(plugins->loadLibrary(path.c_str(), nullptr, &progress)) << progress.text;
    }
    KeloPlugin& make(const char* type, const ParamValues& values) {
        // Types that live in the library of another type. Any type not listed here is looked for
        // in a library of its own name.
        const std::map<std::string, std::string> guests = {{"BRDFDiffuse_forSSS", "BRDFDiffuse"},
                                                           {"MtlWrapperMaya", "MtlWrapper"}};
        load(guests.contains(type) ? guests.at(type) : type);
        KeloPlugin& plugin = *getKeloPlugin(plugins->newPlugin(type, nullptr, 0));
        for (const ParamValue& param : values) set(plugin, param);
        return plugin;
    }
    // From the next begin on.
    void set(KeloPlugin& plugin, const ParamValue& given) {
        // A visitor with one overload for each type that ParamValue can hold. Color and AColor
        // both end as an AColor parameter, and lists get their size before their items are filled
        // in by index.
        struct {
            KeloPluginParameter* operator()(int v) { return new DefIntParam(name, v); }
            KeloPluginParameter* operator()(float v) { return new DefFloatParam(name, v); }
            KeloPluginParameter* operator()(const Color& v) { return new DefAColorParam(name, AColor(v)); }
            KeloPluginParameter* operator()(const AColor& v) { return new DefAColorParam(name, v); }
            KeloPluginParameter* operator()(PluginBase* v) { return new DefPluginParam(name, v); }
            KeloPluginParameter* operator()(const Plugins& items) {
                auto* list = new DefPluginListParam(name);
                list->setCount(int(items.size()), 0);
                for (int i = 0; PluginBase * item : items) list->setObject(item, nullptr, i++, 0);
                return list;
            }
            KeloPluginParameter* operator()(const std::vector<int>& items) {
                auto* list = new DefIntListParam(name);
                list->setCount(int(items.size()), 0);
                for (int i = 0; int item : items) list->setInt(item, i++, 0);
                return list;
            }
            const char* name;
        } makeParam{given.name};
        // The scene takes ownership before the plug-in sees the parameter. Setting a name again
        // adds a new entry and leaves the old one alive, since the list only grows.
        params.emplace_back(std::visit(makeParam, given.value));
        // A failed assertion leaves only this function: make() still returns the plug-in, and the
        // test runs on but counts as failed.
        ASSERT_TRUE(plugin.setParameter(params.back().get())) << given.name;
    }

    // In a plain material.
    MaterialInterface* makeMaterial(PluginBase& brdf) {
        return queryInterface<MaterialInterface>(&make("MtlSingleBRDF", {{"brdf", &brdf}}));
    }
    MaterialInterface* makeMaterial(const char* brdfType, const ParamValues& values) {
        return makeMaterial(make(brdfType, values));
    }

    // The modeller's material.
    KeloPlugin& stack(const Plugins& layers, ParamValues values = {}) {
        // The values are a copy, so adding the layers does not change the caller's list.
        values.push_back({"brdfs", layers});
        return make("MtlOrlith", values);
    }
    KeloPlugin& glow(const Color& color) { return stack({&make("BRDFLight", {{"color", color}})}); }

    void show(MaterialSurface& surface, PluginBase& material) {
        surface.material = queryInterface<MaterialInterface>(&material);
        add(surface);
    }

    // One camera ray with render channels: what they get, the ray's colour as channelColor.
    std::map<int, Color> traceChannels(const Vector& from, const Vector& dir,
                                       const std::vector<int>& aliases) {
        // The callbacks get their full number at once, because `channels` keeps pointers to them,
        // and a vector that grew would move them.
        std::vector<ColorElementChannelCallback> callbacks(aliases.size());
        Table<RegionChannelCallback*> channels;
        for (size_t i = 0; i < aliases.size(); i++) {
            callbacks[i].alias = aliases[i];
            channels.append(&callbacks[i]);
        }
        KLRegionData region;
        // One pixel is enough for one ray.
        const int area[4] = {0, 0, 1, 1};
        region.setRegion(area);
        region.setChannels(channels);
        region.allocBuffers();
        FragmentList list(&region);
        Fragment& fragment = *list.findOrAdd(FragmentList::total);
        KeloContext* ctx = renderer.getThreadData(0)->newContext();
        ctx->fragmentList = &list;
        ctx->result.fragment = &fragment;
        ctx->setRay(0, 0, {TracePoint(from), dir}, spawnCamera, 0, 0, unlimited, nullptr, Color::white());
        // The ray is traced here, so the channels are filled before the loop reads them. If
        // channelColor is among the aliases, the loop puts the fragment's value in place of the
        // ray's colour.
        std::map<int, Color> values = {{channelColor, ctx->traceCurrentRay()}};
        for (int alias : aliases) values[alias] = *static_cast<Color*>(fragment.getValuePtr(alias));
        // The background colour is part of the answer even if it was not asked for. Where the
        // fragment has no such channel, the entry may stay at its default.
        fragment.getValue(channelBackgroundColor, &values[channelBackgroundColor]);
        ctx->release();
        return values;
    }
    // The result of the first surface alone, for a ray with these flags.
    ShadeResult shade(const Vector& from, const Vector& dir, uint32_t flags = spawnCamera, int depth = 0) {
        ShadeResult result;
        trace(from, dir, [&](KeloContext& ctx) {
            // Flags and depth are set once the surface has been hit and before it is shaded, so
            // they bear on the shading alone.
            ctx.rayFlags = flags;
            ctx.depth = depth;
            renderer.shadeRayResult(ctx);
            result = ctx.result;
        });
        return result;
    }

    // Ends a render that has begun and begins the next one, with what was set in between.
    void restart() {
        renderer.endFrame();
        renderer.endSequence();
        begin();
    }

private:
    std::set<std::string> loaded;
    std::vector<std::unique_ptr<KeloPluginParameter>> params;
};

// The material must offer RTMtlInterface, as the pointer is used unchecked. If nothing is written,
// or there is no text, the answer is an empty string; a std::string must not be made from null.
inline std::string getGpuText(PluginBase& material, const char* mode = "MaterialDescriptor") {
    ShaderSource source;
    OCLData data;
    const int written =
        queryInterface<RTMtlInterface>(&material)->writeSource("color", "", mode, source, data);
    return written && source.getText() ? source.getText() : "";
}

} // namespace KUtils
