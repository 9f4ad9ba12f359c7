// One BRDF behind a filter colour. Where it is partly transparent, a diffuse ray either meets or passes it,
// by chance, and does not branch.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/materials/wrapping.h"

#include <kelo/library.h>

using namespace KUtils;

int writeSingleBRDFForGpu(GpuText&);

namespace {

// shade takes a sampler from newBSDF, first asks it how much light passes, and then either lets
// the ray through, shades in full or chooses between the two by chance. The filter sits in a
// wrapping sampler, so other callers of newBSDF get it too.
class MtlSingleBRDF
    : public WithGpuText<WithSamplers<KeloMaterial, FilteringSampler>, writeSingleBRDFForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("filter", filter, Color(1, 1, 1), "Multiplies the light of the BRDF");
        table.add("brdf", brdf, BSDFInterface::ID, "What the surface does to light");
        table.add("double_sided", doubleSided, true, "1 to make the material double-sided");
        table.add("allow_negative_colors", allowNegativeColors, false,
                  "true to allow negative color components; otherwise they will be clamped to 0");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloMaterial::frameBegin(renderer);
        surface = queryInterface<BSDFInterface>(brdf);
        ProgressCallback* progress = renderer->getSequenceData()->progress;
        // Only warns. The render goes on, and shade draws the material black.
        if (!surface && progress)
            progress->WarningMsg("[MtlSingleBRDF] No BSDF parameter specified to material \"%s\"\n",
                                 getName() ? getName() : "");
        guard.frameBegin();
    }

    void shade(KeloContext& ctx) override {
        if (!surface) return ctx.result.setOpaqueBlack();
        // The chance in the inner shade scales both weights, so they are saved here and restored
        // on return.
        const Temporarily pathWeight(ctx.pathWeight), weight(ctx.weight);
        if (BSDFSampler* sampler = newBSDF(ctx, 0)) {
            // A volume that the context already has is left alone. Only one that was fetched here
            // may be cleared again below, when practically no light passes the surface.
            const bool takesVolume = !ctx.volume;
            if (takesVolume) ctx.volume = sampler->getVolume(ctx);
            shade(ctx, *sampler);
            deleteBSDF(ctx, sampler);
            if (takesVolume && ctx.result.transparency.intensity() < 1e-6f) ctx.volume = nullptr;
        } else {
            ctx.result.setTransparent();
        }
        guard.check(ctx, *this, allowNegativeColors);
    }

    // Agrees with shade, which is opaque black without a BRDF.
    bool blocksAllLight() override { return !surface || surface->blocksAllLight(); }
    BSDFInterface* getPathBSDF() override {
        // A filter that is not white needs the wrapping sampler, which a path BSDF would miss. A
        // one-sided material answers itself, because only its newBSDF adds the one-sided flag.
        if (!surface || filter != Color::white()) return nullptr;
        return doubleSided ? surface : this;
    }

    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        BSDFSampler* sampler = takeSampler(surface, ctx, doubleSided ? flags : flags | bsdfOneSided);
        // White would multiply by 1, so the wrapper is saved.
        if (filter == Color::white()) return sampler;
        // The result may be null, which is passed on to the caller; the filter is set only on a
        // real wrapper.
        FilteringSampler* filtering = wrap(ctx, sampler);
        if (filtering) filtering->factor = filter;
        return filtering;
    }

private:
    // Called for the wrapper; the sampler inside came from takeSampler and has to go back as well.
    void finish(KeloContext& ctx, FilteringSampler& sampler) override { giveBack(ctx, sampler.base); }

    static Color askTransparency(KeloContext& ctx, BSDFSampler& sampler) {
        const Temporarily asking(ctx.rayFlags, ctx.rayFlags | rayAskTransparency);
        return sampler.getBSDFTransparency(ctx);
    }

    void shade(KeloContext& ctx, BSDFSampler& sampler) {
        // Shadow rays need only the transparency, so no light or reflection is worked out for
        // them.
        if (ctx.isShadowRay()) return ctx.result.setPassing(sampler.getBSDFTransparency(ctx));
        const Color transparency = askTransparency(ctx, sampler);
        const float passing = std::max(0.0f, transparency.intensity());
        // Practically nothing is left to shade. It also keeps the divisor 1 - passing below away
        // from zero.
        if (passing > 0.999999f) return ctx.result.setTransparent();
        // Camera and mirror rays are shaded without chance. So is a practically opaque point,
        // which also spares the division by a passing near zero.
        if (!(ctx.rayFlags & (rayGI | rayPhoton | rayPrepass)) || passing < 1e-6f)
            return shadeInFull(ctx, sampler);

        // At a grey transparency of 0.25, a quarter of the rays pass with 0.25 / 0.25 = 1, which
        // averages to 0.25 again. The division keeps a tint.
        if (passing > ctx.getDMCValue())
            return ctx.result.set(Color(), transparency / passing, Color(), Color::white());
        // The remaining rays make up for those that passed: with 0.25 passing, the share is 1 /
        // 0.75, about 1.33, and 0.75 of the rays times 1.33 gives the full light.
        const float share = 1 / (1 - passing);
        ctx.pathWeight *= share;
        ctx.weight *= share;
        shadeInFull(ctx, sampler);
        ctx.result.set(ctx.result.color * share, Color(), Color::white(), Color());
    }

    void shadeInFull(KeloContext& ctx, BSDFSampler& sampler) {
        // The callback is in place for both the direct light and the traced rays, and is removed
        // afterwards so that nothing later uses it.
        if (surface->weighsItsRays()) ctx.rayCallback = ctx.getRayCallback(*this);
        const Color light = ctx.evalLight(&sampler);
        sampler.traceBSDFForward(ctx, 1);
        ctx.rayCallback = nullptr;
        ctx.result.color += light;
    }

    Color filter;
    PluginBase* brdf = nullptr;
    // Used as switches. The GPU text reads double_sided as an int too, so the types have to agree.
    int doubleSided, allowNegativeColors;
    BSDFInterface* surface = nullptr; // of the frame's BRDF
    ColorGuard guard;
};

KeloPluginDesc& mtlSingleBRDF() {
    static PluginType<MtlSingleBRDF> type("MtlSingleBRDF", 0x77742AB2, {MaterialInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("MtlSingleBRDF", "BRDF material plugin for Kelo", mtlSingleBRDF)
