// Direct light: every light that reaches the object integrates itself.

#include "core/shading/shading.h"
#include "core/shading/tracing.h"

#include <kelo/fragment.h>
#include <kelo/shadedata.h>

namespace KUtils {

namespace {

using Lights = Table<LightInterface*>;

// The lights of the hit's object, else those that are linked to it; null: all.
const Lights* linkedLights(KeloContext& ctx) {
    if (!ctx.shadeData) return nullptr;
    auto* own = queryInterface<LightListInterface>(ctx.shadeData);
    const Lights* lights = own ? own->getLightList() : nullptr;
    LightLinkerInterface* linker = ctx.renderer->getState()->lightLinker;
    if (!lights && linker && ctx.objectKey) lights = linker->getLights(ctx.objectKey);
    return lights && lights->count() >= 0 ? lights : nullptr;
}

const Lights& sceneLights(KeloContext& ctx) {
    static const Lights none;
    auto* all = queryInterface<LightListInterface>(sequenceOf(ctx)->lightManager);
    return all ? *all->getLightList() : none;
}

template<class Visit> void forEachLight(KeloContext& ctx, Visit visit) {
    const Lights* linked = linkedLights(ctx);
    for (LightInterface* light : linked ? *linked : sceneLights(ctx))
        if (light) visit(*light);
}

Color directLight(KeloContext& ctx, BRDFSampler& brdf) {
    Color sum;
    if (!sequenceOf(ctx)->options.light_doLights) return sum;
    forEachLight(ctx, [&](LightInterface& light) {
        Color color;
        light.evalDirectLight(color, ctx, brdf, nullptr);
        brdf.lightFinished(1);
        sum += color;
    });
    return sum;
}

class SceneLights final : public DirectLightManager,
                          public LightListInterface,
                          public LightSelectionInterface {
public:
    PluginInterface* newInterface(InterfaceID id) override {
        if (id == LightListInterface::ID) return static_cast<LightListInterface*>(this);
        if (id == LightSelectionInterface::ID) return static_cast<LightSelectionInterface*>(this);
        return DirectLightManager::newInterface(id);
    }
    PluginBase* getPlugin() override { return this; }

    void renderBegin(KeloRenderer* renderer) override {
        selections = std::vector<Selection>(renderer->getState()->threads.size());
        collect(renderer);
    }
    void renderEnd(KeloRenderer*) override {
        selections.clear();
        lights.setCount(0);
    }
    void frameBegin(KeloRenderer* renderer) override { collect(renderer); }
    Color evalLight(KeloContext& ctx, BRDFSampler& brdf) override { return directLight(ctx, brdf); }

    Lights* getLightList() override { return &lights; }

    int gatherLights(KeloContext& ctx) override {
        Lights& selected = selections[size_t(ctx.threadIndex)].lights;
        selected.setCount(0);
        if (sequenceOf(ctx)->options.light_doLights)
            forEachLight(ctx, [&](LightInterface& light) { selected.append(&light); });
        return selected.count();
    }
    int getLightCount(KeloContext& ctx) override {
        return selections[size_t(ctx.threadIndex)].lights.count();
    }
    LightInterface* getLight(KeloContext& ctx, int i) override {
        return selections[size_t(ctx.threadIndex)].lights[i];
    }

private:
    struct alignas(64) Selection {
        Lights lights;
    };

    void collect(KeloRenderer* renderer) {
        struct Collector : EnumPluginCallback {
            explicit Collector(Lights& lights) : lights(lights) {}
            int process(Plugin* plugin) override {
                if (auto* light = queryInterface<LightInterface>(plugin)) lights.append(light);
                return 1;
            }
            Lights& lights;
        } collector(lights);
        lights.setCount(0);
        if (PluginManager* plugins = renderer->getPluginManager()) plugins->enumPlugins(&collector);
    }

    Lights lights;
    std::vector<Selection> selections;
};

} // namespace

std::unique_ptr<DirectLightManager> newDirectLightManager() { return std::make_unique<SceneLights>(); }

Color DefaultGlobalLightManager::evalLight(KeloContext& ctx, BRDFSampler& brdf) {
    return directLight(ctx, brdf);
}

// Both sides of the surface. The receiver gets what the light falls on and what comes back.
Color KeloContext::evalLight(BSDFSampler* sampler) {
    Color sum;
    const KeloSequenceData* sequence = sequenceOf(*this);
    Fragment* channels = depth == 0 ? result.fragment : nullptr;
    diffuseFilter = Color();
    if (!sampler || !sequence || !sequence->globalLightManager) return sum;
    for (int side = 0; side < 2; side++) {
        BRDFSampler* brdf = sampler->getBRDF(side);
        if (!brdf) continue;
        if (side) flipNormal();
        sum += sequence->globalLightManager->evalLight(*this, *brdf);
        if (channels) {
            Color white = Color::white();
            diffuseFilter += brdf->getDiffuseColor(white);
        }
        if (side) flipNormal();
    }
    if (channels) {
        channels->setValue(channelDiffuse, &diffuseFilter);
        channels->setValue(channelLighting, &sum);
        channels->setValue(channelTotalLight, &sum);
    }
    return sum;
}

Color KeloContext::evalDiffuse() {
    const KeloSequenceData* sequence = sequenceOf(*this);
    if (!sequence || !sequence->globalLightManager) return {};
    const Color light = sequence->globalLightManager->evalDiffuse(*this);
    if (result.fragment && depth == 0) {
        const Color reflected = light * diffuseFilter;
        result.fragment->setValue(channelRawGI, &light);
        result.fragment->setValue(channelGI, &reflected);
        result.fragment->setValue(channelTotalLight, &reflected);
    }
    return light;
}

Color KeloContext::reflectDiffuse(const Color& color) {
    const Color before = pathWeight;
    const bool showsRawLight = depth == 0 && result.fragment && result.fragment->getValuePtr(channelRawGI);
    if (!showsRawLight) {
        if (color.isBlack()) return {};
        pathWeight *= color;
    }
    const Color light = evalDiffuse();
    pathWeight = before;
    return light * color;
}

DefaultGlobalLightManager* newDefaultGlobalLightManager() { return new DefaultGlobalLightManager; }
void deleteDefaultGlobalLightManager(DefaultGlobalLightManager* manager) { delete manager; }

} // namespace KUtils
