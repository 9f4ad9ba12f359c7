// Two colours, blended as glass divides light: "black" for the share that it reflects, "white" for the rest.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/materials/fresnel.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"
#include "sdk/types/value_functions.h"

#include <kelo/library.h>

using namespace KUtils;

// Blends two colours by the share of light that a surface reflects at the hit. getTexColor gets
// that share from getReflected, reads both sides through getColor and scale, and mixes them, with
// "black" at full reflection. The alpha kind, settled by findAlphaKind, decides whether alpha
// takes part in the mix or is set to 1 in scale. getTexColorBounds follows the same steps as
// getTexColor, so a change to scaling or inversion has to be made in both. The function declared
// here serves as the GPU counterpart, handed to the class as a template argument.
int writeFresnelForGpu(GpuText&);

namespace {

// An index of refraction that a texture may drive. With a volume, getReflected reads only
// fresnelIor.plain and leaves both index textures alone.
struct Index {
    float operator()(KeloContext& ctx) const { return evalTextureFloatOverValue(ctx, texture, plain, mult); }

    float plain, mult;
    TextureFloatInterface* texture;
};

// mult scales a texture only; scale returns a plain fallback colour as it is.
struct Side {
    ColorInput color;
    float mult;
};

class TexFresnel : public WithGpuText<KeloTexture, writeFresnelForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("fresnel_ior", fresnelIor.plain, 1.55f, "Fresnel ior.");
        table.add("fresnel_ior_tex", fresnelIor.texture, noDefault, "Fresnel ior texture");
        table.add("fresnel_ior_tex_mult", fresnelIor.mult, 1, "Fresnel ior texture mult");
        table.add("refract_ior", refractIor.plain, 1.55f,
                  "Refraction ior of the underlying surface; this is ignored if the surface has a volume "
                  "shader (the volume IOR is used).");
        table.add("refract_ior_tex", refractIor.texture, noDefault,
                  "Refraction ior texture for the underlying surface; this is ignored if the surface has a "
                  "volume shader (the volume IOR is used).");
        table.add("refract_ior_tex_mult", refractIor.mult, 1, "Refract ior texture mult");
        table.add("white_color", white.color.fallback, AColor(1, 1, 1, 1), "Refraction color");
        table.add("white_color_tex", white.color.texture, noDefault, "Refraction color texture");
        table.add("white_color_tex_mult", white.mult, 1, "Refraction color texture mult");
        table.add("black_color", black.color.fallback, AColor(0, 0, 0, 1), "Reflection color");
        table.add("black_color_tex", black.color.texture, noDefault, "Reflection color texture");
        table.add("black_color_tex_mult", black.mult, 1, "Reflection color texture mult");
        table.add("use_multiplier_as_exponent", multIsExponent, false,
                  "In some cases we wanted to use the multiplier as an exponent ( final_color = pow( color, "
                  "tex_mult ) ) - in other cases we just want a scalar multiplier ( final_color = color * "
                  "tex_mult )");
        table.addUnbound<bool>("old_way", false, "Process the fresnel texture in the old way.");
        table.add("invert", invert, false, "If true, the resulting texture color will be inverted");
    }

    AColor getTexColor(KeloContext& ctx) override {
        const float reflected = saturated(getReflected(ctx));
        const AColor ofWhite = getColor(ctx, white), ofBlack = getColor(ctx, black);
        // Each colour is weighed by its alpha before the mix, so that a transparent side does not
        // tint the result. An inverted texture has the unknown kind and never gets here, so this
        // return skips no inversion.
        if (ctx.alphaCounts && alphaKind != AlphaKind::unknown)
            return unweighStraight(mix(weighStraight(ofWhite), weighStraight(ofBlack), reflected));
        const AColor color = mix(ofWhite, ofBlack, reflected);
        return invert ? whiteComplement(color) : color;
    }

    void getTexColorBounds(AColor& min, AColor& max) override {
        (getBounds(white) | getBounds(black)).get(min, max);
        // The complement reverses order, so the ends are swapped first: 0.2 to 0.7 becomes 0.3 to
        // 0.8.
        if (invert) {
            std::swap(min, max);
            min = whiteComplement(min);
            max = whiteComplement(max);
        }
    }

private:
    AlphaKind findAlphaKind() override { // an inverted alpha cuts out nothing
        return invert ? AlphaKind::unknown
                      : straightened(mix(white.color.alphaKind(), black.color.alphaKind()));
    }

    // ctx.volume is null for a surface without a volume. Such a surface has no inside, so rays enter it from
    // both sides.
    float getReflected(KeloContext& ctx) const {
        const float ior = ctx.volume ? fresnelIor.plain : fresnelIor(ctx);
        const float bend = ctx.volume ? ctx.getRelativeIOR() : refractIor(ctx);
        // The second flipNormal undoes the first, so ctx leaves with the normal it came with. Both
        // index textures are read before the flip and see the untouched normal.
        const bool flips = !ctx.volume && ctx.backSide;
        if (flips) ctx.flipNormal();
        const Vector normal = ctx.isShadowRay() && ctx.backSide ? -ctx.normal : ctx.normal;
        if (flips) ctx.flipNormal();

        const auto [refracted, totalReflection] = refractDirection(ctx.rayDir, normal, bend);
        // refracted is of use only without total reflection. With it, a shadow ray gets a share of
        // 1 and thus the "black" colour, any other ray 0 and the "white" one.
        return totalReflection ? float(ctx.isShadowRay()) : getFresnel(ctx.rayDir, normal, refracted, ior);
    }

    AColor getColor(KeloContext& ctx, const Side& side) const {
        return scale(side.color.straight(ctx), side);
    }
    AColor scale(const AColor& c, const Side& side) const {
        if (!side.color) return c;
        // Alpha survives only if both the whole texture and this side have a known alpha kind;
        // otherwise the side is opaque.
        const bool hasHoles = alphaKind != AlphaKind::unknown && side.color.alphaKind() != AlphaKind::unknown;
        // A colour of 0.5 with mult 2 becomes 0.25 as an exponent and 1 as a factor.
        return AColor(multIsExponent ? pow_color(c.color, side.mult) : c.color * side.mult,
                      hasHoles ? c.alpha : 1);
    }
    Range<AColor> getBounds(const Side& side) const {
        const auto [min, max] = side.color.bounds();
        const AColor a = scale(min, side), b = scale(max, side);
        // A negative mult turns the order round: 0.2 to 0.6 times -1 is -0.2 to -0.6. Hence the
        // ends are sorted again, channel by channel.
        return {lesser(a, b), greater(a, b)};
    }

    Index fresnelIor, refractIor;
    Side white, black;
    bool multIsExponent, invert;
};

KeloPluginDesc& texFresnel() {
    static PluginType<TexFresnel> type("TexFresnel", 2004110801, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexFresnel", "Fresnel texture plugin for Kelo", texFresnel)
