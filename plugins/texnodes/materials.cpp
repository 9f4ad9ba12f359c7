// Materials that change what another one has shaded: its alpha, or how much of it is there.

#include "plugins/common/materials/wrapping.h"
#include "plugins/common/textures/inputs.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Shades a base material first and then alters the result in the context. The common base class
// holds that material, prepares it at the start of a frame and passes requests for a BSDF on to
// it, so the two derived classes differ mainly in shade. One replaces or scales the alpha for
// camera rays, or leaves a hole; the other fades the whole result towards transparency. Both also
// handle a base material that is not set.
class MaterialOverBase : public WithParts<KeloMaterial> {
public:
    using WithParts::WithParts;

    void frameBegin(KeloRenderer* renderer) override {
        KeloMaterial::frameBegin(renderer);
        base.frameBegin();
    }

    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override { return base.newBSDF(ctx, flags); }
    void deleteBSDF(KeloContext& ctx, BSDFSampler* sampler) override { giveBack(ctx, sampler); }

protected:
    static constexpr InterfaceID anyPlugin = 0;

    std::vector<SubMaterial> getParts() const override { return {base}; }

    SubMaterial base;
};

// Changes what camera rays see of its base material; all other rays see that material as it is.
class MayaMtlMatte : public MaterialOverBase {
public:
    using MaterialOverBase::MaterialOverBase;

    void describe(Parameters& table) {
        table.add("mode", mode, opacityGain,
                  "The matte mode (0 - black hole; 1 - solid matte; 2 - opacity gain; 3 - solid alpha)");
        table.add("base_mtl", base.plugin, anyPlugin, "Base material");
        table.add("matte_opacity", opacity.texture, noDefault,
                  "Matte opacity (0 is transparent; 1 is opaque or normal)");
        table.add("alpha_transparency", alphaTransparency.texture, noDefault,
                  "Alpha transparency (used only in mode 3)");
    }

    void shade(KeloContext& ctx) override {
        // The hole needs no full shading, so it branches off before the base material is
        // evaluated.
        if (ctx.isCameraHit() && mode == blackHole) return shadeHole(ctx);
        base.shadeOrBlack(ctx);
        if (!ctx.isCameraHit()) return;

        ShadeResult& result = ctx.result;
        const float share = opacity(ctx);
        // Opacity 1 changes nothing. At 0.25 an opaque base with alpha 1 ends with alpha 0.25 and
        // alpha transparency 0.75.
        if (mode == opacityGain) {
            result.alpha *= share;
            result.alphaTransparency = mix(Color::white(), result.alphaTransparency, share);
        } else {
            // Here the base material's alpha is replaced, not scaled. Mode numbers that are not
            // listed end up here too and act like solidAlpha.
            result.alpha = Color(share);
            // The comparison gives 0 or 1 and nothing between: in mode 3 an input of 0.3 becomes
            // full alpha transparency. A solid matte gets 0 whatever the input.
            result.alphaTransparency = Color(mode != solidMatte && alphaTransparency(ctx) > 0.1);
        }
    }
    // With no base material the answer is yes, and base is not asked.
    bool blocksAllLight() override { return !base.material || base.blocksAllLight(); }

private:
    enum Mode : int { blackHole, solidMatte, opacityGain, solidAlpha };

    // A black hole keeps only the transparency of the base material, which for a shadow ray computes nothing
    // else.
    void shadeHole(KeloContext& ctx) {
        if (!base.material) return ctx.result.clear();
        // The shadow flag holds only until this function returns, so later work on the same
        // context sees the original ray flags.
        const Temporarily inShadow(ctx.rayFlags, ctx.rayFlags | rayShadow);
        base.material->shade(ctx);
        ctx.result.set(Color(), ctx.result.transparency, Color(), ctx.result.transparency);
    }

    int mode;
    FloatInput opacity{1}, alphaTransparency{1};
};

// Fades by exchanging a share of the base material's result for the same share of transparency,
// for all rays alike.
class MtlStreakFade : public MaterialOverBase {
public:
    using MaterialOverBase::MaterialOverBase;

    void describe(Parameters& table) {
        table.add("base_mtl", base.plugin, anyPlugin, "Base material");
        table.add("fade", kept, 1, "1.0f - no fade, < 1.0f - fade");
    }

    void shade(KeloContext& ctx) override {
        if (base.material)
            base.material->shade(ctx);
        else
            ctx.volumeResult.setTransparent();
        // Nothing to fade, so the base result stays exactly as shaded.
        if (kept >= 1) return;
        const float gone = 1 - saturated(kept);
        // Scaling must come before the additions, or the added transparency could be scaled as
        // well. With fade 0.75 the colour keeps 0.75 and an opaque base gets transparency 0.25. A
        // negative fade counts as 0 and leaves nothing but transparency.
        ctx.result.scale(Color(std::max(0.0f, 1 - gone)));
        ctx.result.transparency += Color(gone);
        ctx.result.alphaTransparency += Color(gone);
    }
    int getMaterialID(KeloContext& ctx) override { return base.getMaterialID(ctx); }

private:
    float kept;
};

} // namespace

KeloPluginDesc& mayaMtlMatte() {
    static PluginType<MayaMtlMatte> type("MayaMtlMatte", 0x7792DAE9, {MaterialInterface::ID});
    return type;
}

KeloPluginDesc& mtlStreakFade() {
    static PluginType<MtlStreakFade> type("MtlStreakFade", 0x77CEF5A1, {MaterialInterface::ID});
    return type;
}
