// A matt surface that may be partly transparent.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/materials/brdf_diffuse/diffuse_sampler.h"
#include "sdk/types/value_functions.h"

#include <kelo/library.h>

using namespace KUtils;

// Defined in brdf_diffuse_gpu.cpp. The declaration stands outside the unnamed namespace because
// the function would otherwise be a different one, local to this file.
int writeDiffuseForGpu(GpuText&);

namespace {

// Works out the colours at a hit and leaves the reflecting to MyDiffuseBRDF. frameBegin has to run
// before blocksAllLight and initBSDF, as both read colorTexShows.
class BRDFDiffuse : public WithGpuText<SimpleBSDF<MyDiffuseBRDF>, writeDiffuseForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("color", color, Color(1, 1, 1), "The color of the surface");
        table.add("color_tex", colorTex, noDefault, "A texture that covers color as far as it is opaque");
        table.add("color_tex_mult", colorTexMult, 1, "Multiplies the color of color_tex");
        table.add("transparency", transparency, Color(0, 0, 0),
                  "How much light passes the surface, by color");
        table.add("transparency_tex", transparencyTex, noDefault,
                  "A texture that covers transparency as far as it is opaque");
        table.add("transparency_tex_mult", transparencyTexMult, 1,
                  "Multiplies the color of transparency_tex");
        table.add("roughness", roughness, noDefault,
                  "0 is evenly matt; the higher, the more light returns to where it came from, as from clay");
        table.add("use_irradiance_map", useIrradianceMap, true,
                  "Stored only: false to compute GI without a map");
        table.add("use_color_tex_alpha_as_transparency", useAlphaAsTransparency, false,
                  "true if the surface is transparent where color_tex is; transparency is then ignored");
        table.add("gi_transparency_cutoff", giTransparencyCutoff, 0.3f,
                  "Diffuse rays do not pass what is less transparent than this (0 to 1)");
    }

    void frameBegin(KeloRenderer* renderer) override {
        SimpleBSDF::frameBegin(renderer);
        const AColor nothing;
        // The bounds start as the full range, so a texture that does not narrow them counts as
        // visible.
        AColor min(0, 0, 0, 0), max(1, 1, 1, 1);
        if (colorTex) colorTex->getTexColorBounds(min, max);
        colorTexShows = colorTex && !(min == nothing && max == nothing);
    }

    bool weighsItsRays() override { return true; }
    bool blocksAllLight() override {
        // Mirrors the choice in initBSDF: a cut-out may let light through anywhere, otherwise only
        // the transparency or its texture can.
        return !(colorTexShows && useAlphaAsTransparency) && !transparencyTex && transparency.isBlack();
    }

    void initBSDF(KeloContext& ctx, MyDiffuseBRDF& sampler, int flags) override {
        const bool shadow = ctx.rayFlags & rayShadow;
        Color diffuse, passing;
        if (colorTexShows && useAlphaAsTransparency) {
            // The straight colour is not yet multiplied by alpha. The sampler dims it by 1 -
            // passing, which is alpha here, and would otherwise do so a second time.
            const AColor texel = colorTex->getStraightColor(ctx);
            diffuse = texel.color * colorTexMult;
            // An alpha of 0.25 lets 0.75 of the light pass.
            passing = Color(1 - std::clamp(texel.alpha, 0.0f, 1.0f));
        } else {
            diffuse = textureOver(ctx, colorTex, colorTexMult, color);
            passing = textureOver(ctx, transparencyTex, transparencyTexMult, transparency);
        }
        const float share = passing.intensity();
        // With a cutoff of 0.3, a diffuse ray takes a transparency of 0.2 for solid and still
        // passes one of 0.4. As this comes before sampler.init, the surface also gets back the
        // diffuse light that the transparency would have cost.
        if (ctx.isOnDiffusePath() && share > 1e-12f && share < giTransparencyCutoff) passing = Color();
        // Only the diffuse colour is converted; the transparency is a share of light and stays as
        // it is.
        if (const float gamma = getWorkflowGamma(ctx); gamma != 1) diffuse = pow_color(diffuse, gamma);
        // Shadow rays only ask what passes, so the roughness texture is not evaluated for them.
        sampler.init(ctx, diffuse, passing, !(flags & bsdfOneSided),
                     roughness && !shadow ? roughness->getTexFloat(ctx) : 0, useIrradianceMap);
    }

private:
    Color color, transparency;
    float colorTexMult, transparencyTexMult;
    TextureInterface *colorTex = nullptr, *transparencyTex = nullptr;
    TextureFloatInterface* roughness = nullptr;
    int useIrradianceMap, useAlphaAsTransparency;
    float giTransparencyCutoff; // diffuse rays take what is less transparent for solid
    bool colorTexShows = false; // false also for a texture that is known to be black and clear
};

KeloPluginDesc& brdfDiffuse() {
    // Created at the first call and kept, so the returned reference stays valid.
    static PluginType<BRDFDiffuse> type("BRDFDiffuse", 0x77742B0D, {BSDFInterface::ID});
    return type;
}

} // namespace

// Defined in brdf_diffuse_sss.cpp; the library below offers both materials.
KeloPluginDesc& brdfDiffuseForSSS();

KELO_PLUGIN_LIBRARY("BRDFDiffuse", "Diffuse BRDFs for regular and sss materials", brdfDiffuseForSSS,
                    brdfDiffuse)
