// The matt surface of subsurface materials: rays from inside see another colour.

#include "plugins/materials/brdf_diffuse/diffuse_sampler.h"
#include "sdk/types/value_functions.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Chooses between two looks by the flag rayBackColour: the outer colours with their transparency,
// or an opaque back colour. The rest is left to MyDiffuseBRDF, as in BRDFDiffuse, but without
// cut-out and cutoff.
class BRDFDiffuse_forSSS : public SimpleBSDF<MyDiffuseBRDF> {
public:
    using SimpleBSDF::SimpleBSDF;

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
        table.add("back_color", backColor, AColor(1, 1, 1, 1), "Color on the back sides of the material");
        table.add("roughness", roughness, noDefault,
                  "0 is evenly matt; the higher, the more light returns to where it came from, as from clay");
        table.add("use_irradiance_map", useIrradianceMap, true,
                  "Stored only: false to compute GI without a map");
    }

    void initBSDF(KeloContext& ctx, MyDiffuseBRDF& sampler, int) override {
        const bool shadow = ctx.rayFlags & rayShadow, inside = ctx.rayFlags & rayBackColour;
        Color diffuse, passing;
        // passing stays black here, so the back colour takes up the whole surface. Where its
        // texture is missing or not opaque, white shows.
        if (inside) {
            diffuse = textureOver(ctx, backColor, 1, Color::white());
        } else {
            // A shadow ray needs only the transparency, so the plain colour will do for it. The
            // transparency texture is still read, as it decides how much light passes.
            diffuse = shadow ? color : textureOver(ctx, colorTex, colorTexMult, color);
            passing = textureOver(ctx, transparencyTex, transparencyTexMult, transparency);
        }
        if (const float gamma = getWorkflowGamma(ctx); gamma != 1) diffuse = pow_color(diffuse, gamma);
        // With false for two sides, getBRDF answers for the front whichever side was hit, and
        // never for the reverse side.
        sampler.init(ctx, diffuse, passing, false, roughness && !shadow ? roughness->getTexFloat(ctx) : 0,
                     useIrradianceMap);
    }

private:
    Color color, transparency;
    float colorTexMult, transparencyTexMult;
    TextureInterface *colorTex = nullptr, *transparencyTex = nullptr, *backColor = nullptr;
    TextureFloatInterface* roughness = nullptr;
    int useIrradianceMap;
};

} // namespace

// Stands outside the unnamed namespace because brdf_diffuse.cpp registers it with the library.
KeloPluginDesc& brdfDiffuseForSSS() {
    static PluginType<BRDFDiffuse_forSSS> type("BRDFDiffuse_forSSS", 0x77A08B37, {BSDFInterface::ID});
    return type;
}
