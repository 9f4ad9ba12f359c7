// A layer that light goes through: glass, or a translucent body. The fog inside is a plug-in of its own,
// which also knows the index of refraction.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/helper_plugin.h"
#include "plugins/common/material_interfaces.h"
#include "plugins/common/materials/textured.h"
#include "plugins/materials/brdf_refraction/glass_sampler.h"
#include "plugins/materials/brdf_refraction/translucency_sampler.h"
#include "sdk/params/def_params.h"
#include "sdk/types/value_functions.h"

#include <kelo/library.h>

using namespace KUtils;

// Given to WithGpuText as a template argument below, so the definition in the GPU file has to keep
// this signature.
int writeRefractionForGpu(GpuText&);

namespace {

// What one shaded point needs. Both samplers live inside the object and chosen points to one of
// them, so a plain copy would still point into the first object. initBSDF has to set chosen and
// fog before they are asked for; until then both are null.
struct RefractionBRDF : BSDFSampler {
    BRDFSampler* getBRDF(int side) override { return side == normalSide ? chosen : nullptr; }
    KeloVolume* getVolume(KeloContext&) override { return fog; }

    MyGlossyGlassBRDF glass;
    SSSBRDF translucent;
    BRDFSampler* chosen = nullptr;
    KeloVolume* fog = nullptr;
};

// Holds the parameters of the material, from which initBSDF fills a sampler for each point. The
// fog is created in renderBegin, gets its parameters in frameBegin and is given up in renderEnd,
// so the three have to run in that order.
class BRDFRefraction
    : public WithGpuText<WithInterfaces<SimpleBSDF<RefractionBRDF>, OrlVolumeProviderInterface,
                                        ShortCircuitReflectRefractInterface>,
                         writeRefractionForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters&);

    void renderBegin(KeloRenderer* renderer) override {
        SimpleBSDF::renderBegin(renderer);
        glass.map.renderBegin();
        fog.create(renderer, "VolumeFog");
    }
    void frameBegin(KeloRenderer*) override;
    void renderEnd(KeloRenderer* renderer) override {
        SimpleBSDF::renderEnd(renderer);
        // The pointer leads into the plug-in that fog holds, so it is dropped before fog ends.
        fogVolume = nullptr;
        fog.end(renderer);
    }

    void initBSDF(KeloContext&, RefractionBRDF&, int flags) override;
    bool weighsItsRays() override { return !translucencyOn; }
    // Answers for the whole material, without a point at hand. A transparency texture therefore
    // makes the answer false for glass, since its colors are unknown here; a plain transparency
    // counts as blocking only if it is black.
    bool blocksAllLight() override {
        return translucencyOn ||
               (!glass.affectShadows && !transparency.texture && transparency.plain.isBlack());
    }

    int hasVolumes() override { return true; }
    PluginBase* getProvidedVolume() override { return fog.get(); }
    void setShortCircuit(int) override {
    } // nothing to do: the material itself excludes objects, and glass sends the same rays

private:
    TexturedColor color, transparency, translucency;
    TexturedFloat glossiness;
    // Goes to the fog as well, in frameBegin, so that glass and fog agree on it as long as iorTex
    // is not set.
    float ior;
    // If set, its brightness takes the place of ior and, through iorVaries, also goes before the
    // index of the volume.
    TextureInterface* iorTex;
    Color fogColor, fogEmission;
    float fogColorMult, fogBias;
    bool translucencyOn;
    // The glass sampler keeps a pointer to this, not a copy, so it has to stay in place and
    // unchanged while points are shaded.
    GlassSettings glass;
    TranslucentParams body;

    HelperPlugin fog;
    // Null until frameBegin fetches it, and again after renderEnd. The samplers only borrow it.
    KeloVolume* fogVolume = nullptr;
};

// Ties parameter names to fields and defaults. The GPU writer looks parameters up by the same
// strings, so a name changed here has to change there too.
void BRDFRefraction::describe(Parameters& table) {
    table.add("color", color.plain, Color::white(), "The color of the light that is refracted");
    table.add("color_tex", color.texture, noDefault, "A texture that covers color as far as it is opaque");
    table.add("color_tex_mult", color.mult, 1, "Multiplies the color of color_tex");
    table.add("transparency", transparency.plain, Color(),
              "How much light goes straight on, by color, without being refracted");
    table.add("transparency_tex", transparency.texture, noDefault,
              "A texture that covers transparency as far as it is opaque");
    table.add("transparency_tex_mult", transparency.mult, 1, "Multiplies the color of transparency_tex");
    table.add(
        "ior", ior, 1.55f,
        "IOR for the glass; this is ignored if the surface has a volume shader (the volume IOR is used).");
    table.add("ior_tex", iorTex, noDefault,
              "A texture whose brightness is the index of refraction, in place of ior");
    table.addUnbound<float>("ior_tex_mult", 1, "Stored only: multiplies ior_tex");
    table.add("cutoff", glass.cutoff, 0.01f,
              "Of refractions that would add less than this to the pixel, few are traced, and count more");
    table.add("affect_shadows", glass.affectShadows, false,
              "true if lights shine through the glass, false if it casts a full shadow, as it always does "
              "above an opaque layer");
    table.add("affect_alpha", glass.affectAlpha, false,
              "true if the alpha is that of what is seen through the glass, false if it is opaque");
    table.add("trace_refractions", glass.traceRefractions, true, "false to show nothing through the glass");
    table.add("trace_depth", glass.traceDepth, -1,
              "The maximum refraction bounces (-1 is controlled by the global options)");
    table.add("exit_color_on", glass.exitColorOn, false,
              "true to use refract_exit_color when the maximum depth is reached");
    table.add("reflect_exit_color", glass.reflectExitColor, Color(),
              "The color to use when the maximum depth is reached");
    table.add("refract_exit_color", glass.refractExitColor, Color(),
              "The color to use when maximum depth is reached when exit_color_on is true");

    table.add("fog_color", fogColor, Color::white(), "A fog color: what a scene unit lets through");
    table.add("fog_color_mult", fogColorMult, 1, "A multiplier for the fog plugin");
    table.add("fog_emission", fogEmission, Color(), "Fog emission color");
    table.add("fog_bias", fogBias, 0, "Bias for the fogging distance");

    // At this default the glass is frosted: frameBegin counts it as glossy, and the default of 8
    // subdivs makes 64 samples for a point.
    table.add("glossiness", glossiness.plain, 0.8f, "How clear the glass is, from 0 (frosted) to 1 (clear)");
    table.add("glossiness_tex", glossiness.texture, noDefault,
              "A float texture that if present will override the glossiness parameter");
    table.add("glossiness_tex_mult", glossiness.mult, 1, "Multiplies glossiness_tex");
    table.add("subdivs", glass.subdivs, IntDefault(8, mostSubdivs),
              "The square root of the number of rays that a point of frosted glass sends");
    table.add("dispersion_on", glass.dispersionOn, false, "Whether to enable dispersion");
    // Colors part only if dispersion_on is set and this is above 0, so 0 switches the effect off
    // just as -1 does.
    table.add("dispersion", glass.abbe, -1,
              "The Abbe number: the lower, the more colors part; none do at -1");
    glass.map.describe(table);

    table.add("translucency_on", translucencyOn, false, "Whether or not transluceny should be turned on");
    table.add("translucency", translucency.plain, Color::white(),
              "The color of the light that enters the body where it is lit from outside");
    table.add("translucency_tex", translucency.texture, noDefault,
              "A texture that covers translucency as far as it is opaque");
    table.add("translucency_tex_mult", translucency.mult, 1, "Multiplies the color of translucency_tex");
    table.add("thickness", body.thickness, 1e18f, "How far light travels inside the body, in scene units");
    table.add("scatter_coeff", body.scatterCoeff, 0,
              "How closely scattered light keeps to its way; 0 spreads it evenly");
    table.add("scatter_direction", body.scatterDir, 1,
              "The share of scattered light that turns back (0 to 1)");
}

void BRDFRefraction::frameBegin(KeloRenderer* renderer) {
    SimpleBSDF::frameBegin(renderer);
    // A plain glossiness of 1 without a texture needs no map. This test holds for the whole frame
    // and is coarser than the one for each point: 0.99995 passes here, yet getGlassExponent calls
    // it clear, and the sampler then takes no map.
    glass.map.frameBegin(renderer,
                         glass.traceRefractions && (glossiness.texture || glossiness.plain < 0.999999f),
                         "Registering refraction interpolation map for BRDFRefraction\n");
    // The values are set before fog.frameBegin so that the fog can start the frame with them. The
    // param objects are made anew for each frame, and their ownership passes to fog.
    fog.set(std::make_unique<DefColorParam>("color", fogColor));
    fog.set(std::make_unique<DefFloatParam>("color_mult", fogColorMult));
    fog.set(std::make_unique<DefFloatParam>("ior", ior));
    fog.set(std::make_unique<DefColorParam>("emission", fogEmission));
    fog.set(std::make_unique<DefFloatParam>("bias", fogBias));
    fog.frameBegin(renderer);
    fogVolume = queryInterface<VolumetricInterface>(fog.get());
}

// Works out first what both kinds of sampler share. Translucency returns before transparency and
// the index of refraction are evaluated, as it uses neither.
void BRDFRefraction::initBSDF(KeloContext& ctx, RefractionBRDF& sampler, int) {
    GlassPoint point;
    point.color = color.withoutNegative(ctx);
    // Negative colors are removed before this step, because a negative number raised to a
    // fractional power is not a number.
    if (const float gamma = getWorkflowGamma(ctx); gamma != 1) point.color = pow_color(point.color, gamma);
    // Shadow rays, and renders with glossy effects off, skip the texture and keep the glossiness
    // that GlassPoint starts with.
    if (!ctx.isShadowRay() && ctx.renderer->getSequenceData()->options.mtl_glossy)
        point.glossiness = glossiness(ctx);
    sampler.fog = fogVolume;
    if (translucencyOn) {
        sampler.translucent.init(ctx, body, point.color, translucency(ctx), point.glossiness, glass.subdivs);
        sampler.chosen = &sampler.translucent;
        return;
    }
    point.transparency = transparency(ctx);
    // Tells relativeIor to take point.ior; without a texture the index of the volume wins where
    // there is a volume.
    point.iorVaries = iorTex;
    point.ior = iorTex ? iorTex->getTexColor(ctx).color.intensity() : ior;
    sampler.glass.init(ctx, glass, point);
    sampler.chosen = &sampler.glass;
}

KeloPluginDesc& brdfRefraction() {
    static PluginType<BRDFRefraction> type("BRDFRefraction", 0x2EC6F21B65, {BSDFInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("BRDFRefraction",
                    "All purpose refraction shader that wraps Glass, Glossy Glass, and Translucency",
                    brdfRefraction)
