// The matt surface of subsurface materials: rays from inside see another colour.

#include "plugins/materials/brdf_diffuse/diffuse_sampler.h"
#include "sdk/types/value_functions.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

class BRDFDiffuse_forSSS : public SimpleBSDF<MyDiffuseBRDF> {
public:
    explicit BRDFDiffuse_forSSS(KeloPluginDesc* desc) : SimpleBSDF(desc) {
        paramList.setParamCache("color", &color);
        paramList.setParamCache("color_tex", &colorTex);
        paramList.setParamCache("color_tex_mult", &colorTexMult);
        paramList.setParamCache("transparency", &transparency);
        paramList.setParamCache("transparency_tex", &transparencyTex);
        paramList.setParamCache("transparency_tex_mult", &transparencyTexMult);
        paramList.setParamCache("back_color", &backColor);
        paramList.setParamCache("roughness", &roughness);
        paramList.setParamCache("use_irradiance_map", &useIrradianceMap);
    }

    void initBSDF(KeloContext& ctx, MyDiffuseBRDF& sampler, int) override {
        const bool shadow = ctx.rayFlags & rayShadow, inside = ctx.rayFlags & rayBackColour;
        Color diffuse, passing;
        if (inside) {
            diffuse = textureOver(ctx, backColor, 1, Color::white());
        } else {
            diffuse = shadow ? color : textureOver(ctx, colorTex, colorTexMult, color);
            passing = textureOver(ctx, transparencyTex, transparencyTexMult, transparency);
        }
        if (const float gamma = getWorkflowGamma(ctx); gamma != 1) diffuse = pow_color(diffuse, gamma);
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

KeloPluginDesc& brdfDiffuseForSSS() {
    static PluginType<BRDFDiffuse_forSSS> type(
        "BRDFDiffuse_forSSS", 0x77A08B37, {BSDFInterface::ID}, [](auto& params) {
            params.addParamColor("color", {1, 1, 1});
            params.addParamTexture("color_tex");
            params.addParamFloat("color_tex_mult", 1);
            params.addParamColor("transparency", {0, 0, 0});
            params.addParamTexture("transparency_tex");
            params.addParamFloat("transparency_tex_mult", 1);
            params.addParamTexture("back_color", {1, 1, 1, 1}, -1, "Color on the back sides of the material");
            params.addParamTextureFloat("roughness");
            params.addParamBool("use_irradiance_map", true);
        });
    return type;
}
