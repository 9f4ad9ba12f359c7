// One texture faded into another, or laid over it with its alpha.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/cached_texture.h"
#include "plugins/common/textures/inputs.h"

#include <kelo/library.h>

using namespace KUtils;

// Outside the unnamed namespace, since the definition is in another source file.
int writeBlendForGpu(GpuText&);

namespace {

class TexBlend : public WithGpuText<KeloCachedTexture, writeBlendForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("color_a", a.texture, noDefault,
                  "The color where blend_amount is 0; black if there is none");
        table.add("color_b", b.texture, noDefault,
                  "The color where blend_amount is 1; white if there is none");
        table.add("blend_amount", amount.texture, noDefault, "How much of color_b shows (0 to 1)");
        table.add("composite", composite, false,
                  "If true, color_b will be composited over color_a with the given weight, taking its alpha "
                  "into account");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloCachedTexture::frameBegin(renderer);
        // Finds out once per frame whether the amount is an output of the very texture that it
        // weighs; computeColor() then has only the flags to read.
        a.isCutOut = isOutputOf(paramList, "blend_amount", "out_transparency", "color_a");
        b.isCutOut = !composite && isOutputOf(paramList, "blend_amount", "out_alpha", "color_b");
    }

    void getTexColorBounds(AColor& min, AColor& max) override {
        const Range<AColor> under = a.bounds(), over = b.bounds();
        // The share of color_a is 1 - amount * alpha when compositing, so the alpha range of
        // color_b is needed too.
        const Range<float> amounts = amount.bounds(), covers{over.min.alpha, over.max.alpha}, whole{1, 1};
        // For amounts from 0 to 1 a straight result is an average of both colours and lies within
        // their union. The composite case below adds ranges as if they were independent, so it can
        // be wider than what occurs: two inputs of 0 to 1 with any amount and alpha give 0 to 2.
        if (getAlphaKind() == AlphaKind::straight)
            (under | over).get(min, max);
        else if (composite)
            (over * amounts + under * (whole - amounts * covers)).get(min, max);
        else
            mixedBounds(under, over, amounts).get(min, max);
    }

    // The product rule on b * t + a * (1 - t * cover), with cover taken as constant. With a cover
    // of 1 and t = 0.25, the slopes of a and b count 0.75 and 0.25.
    Vector getTexGradient(KeloContext& ctx) override {
        const float cover = composite ? b(ctx).alpha : 1;
        const Vector ofA = a.gradient(ctx), ofAmount = amount.gradient(ctx);
        const Vector ofColors = ofA + (b.gradient(ctx) - ofA * cover) * amount(ctx);
        // An amount that does not vary saves reading both colours. Written with a negation, so
        // that a NaN also ends here.
        if (!(ofAmount.lengthSqr() > 1e-12f)) return ofColors;
        return ofColors + ofAmount * (b(ctx).color.intensity() - cover * a(ctx).color.intensity());
    }

private:
    AColor computeColor(KeloContext& ctx) override {
        const AlphaKind kind = KeloTexture::getAlphaKind();
        const float t = amount(ctx);
        // At either end a single input is evaluated. For 1 this holds only without compositing,
        // where the alpha of color_b cannot let color_a through.
        if (std::abs(t) < 1e-6f) return a.as(kind, ctx);
        if (!composite && std::abs(t - 1) < 1e-6f) return b.as(kind, ctx);
        // Straight colours are weighted by their alpha before mixing and divided by the mixed
        // alpha after it, so a transparent input does not tint the result.
        const bool weighs = ctx.alphaCounts && kind == AlphaKind::straight;
        const AColor under = a.as(kind, ctx);
        const AColor over = composite && !weighs ? b.multiplied(ctx) : b.as(kind, ctx);
        // With t = 0.5 and an alpha of 0.5, compositing leaves color_a a share of 1 - 0.25 = 0.75,
        // and plain mixing 0.5. A cut-out color_a gets the plain share.
        const float rest = 1 - (composite && !a.isCutOut ? t * over.alpha : t);
        return weighs ? unweighStraight(weighStraight(over) * t + weighStraight(under) * rest)
                      : over * t + under * rest;
    }
    AlphaKind findAlphaKind() override { return mix(a.alphaKind(), b.alphaKind()); }

    // The GPU text repeats this black and white as its own defaults; keep them the same.
    ColorInput a{AColor(0, 0, 0, 1)}, b{AColor(1, 1, 1, 1)};
    FloatInput amount;
    bool composite;
};

} // namespace

KeloPluginDesc& texBlend() {
    static PluginType<TexBlend> type("TexBlend", 2004120201, {TextureInterface::ID});
    return type;
}

// Defined in tex_blend_bump_normal.cpp and declared here because one library entry lists both
// textures.
KeloPluginDesc& texBlendBumpNormal();

KELO_PLUGIN_LIBRARY("TexBlend", "TexBlend and TexBlendBumpNormal textures.", texBlendBumpNormal, texBlend)
