// BRDFs one behind the other: each gets the light that those before it let pass.

#include "plugins/common/materials/wrapping.h"

#include <kelo/fragment.h>
#include <kelo/library.h>

using namespace KUtils;

namespace {

class MtlLayeredBRDF : public WithSamplers<SamplerMaterial, LayeredBSDF> {
public:
    using WithSamplers::WithSamplers;

    void describe(Parameters& table) { layers.describe(table); }

    void frameBegin(KeloRenderer* renderer) override {
        SamplerMaterial::frameBegin(renderer);
        layers.frameBegin();
    }

    void shade(KeloContext& ctx) override {
        // Without layers there is nothing to trace, so the result is written here. The fragment,
        // which may be absent, is reset to the transparent preset, and the colour and opacity are
        // then set to opaque black, so that the object still hides what lies behind it.
        if (!layers.isEmpty()) return SamplerMaterial::shade(ctx);
        if (ctx.result.fragment) ctx.result.fragment->reset(presetTransparent);
        ctx.result.setOpaqueBlack();
    }
    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        LayeredBSDF* stack = newSampler();
        // A null sampler is returned as it is, and the layers make nothing that would need giving
        // back.
        if (stack) layers.fill(ctx, *stack, flags);
        return stack;
    }
    bool weighsItsRays() override { return layers.weighsItsRays(); }
    bool blocksAllLight() override { return layers.blocksAllLight(); }
    // The material offers itself for path tracing only if it has a layer and the stack weighs its
    // rays.
    BSDFInterface* getPathBSDF() override { return !layers.isEmpty() && weighsItsRays() ? this : nullptr; }

private:
    // The counterpart of newBSDF: returns what fill put into the stack.
    void finish(KeloContext& ctx, LayeredBSDF& stack) override { giveBackLayers(ctx, stack); }

    BRDFStack layers;
};

KeloPluginDesc& mtlLayeredBRDF() {
    static PluginType<MtlLayeredBRDF> type("MtlLayeredBRDF", 0x77742BF2, {MaterialInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("MtlLayeredBRDF", "Layered BRDFs material plugin for Kelo", mtlLayeredBRDF)
