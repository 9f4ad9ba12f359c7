// The all-purpose surface: diffuse, reflecting, refracting and shining layers, with fog inside.

#include "plugins/materials/brdf_kelo_mtl/sampler.h"
#include "sdk/types/value_functions.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Every parameter with its field: once to declare it for the type, and for each instance to bind it.
template<class Visit> void visitParams(KeloMtlParams& p, Visit visit) {
    const char* const models = "enum=(0:Phong;1:Blinn;2:Ward)";
    const char* const alphaModes = "enum=(0:Color only;1:Color+alpha;2:All channels)";

    // clang-format off
    visit("opacity", p.opacity, 1.0f, "The opacity of the material");
    visit("diffuse", p.diffuse, AColor(0.5f, 0.5f, 0.5f, 1), "The diffuse color of the material");
    visit("roughness", p.roughness, 0.0f, "The roughness of the diffuse part of the material");
    visit("self_illumination", p.selfIllumination, AColor(0, 0, 0, 1), "The self-illumination color of the material");
    visit("self_illumination_gi", p.selfIlluminationGI, true, "true if the self-illumination should affect GI");

    visit("brdf_type", p.brdfType, 1, "The BRDF type (0 - Phong, 1 - Blinn, 2 - Ward)", models);
    visit("reflect", p.reflect, AColor(0, 0, 0, 1), "The reflection color of the material");
    visit("reflect_glossiness", p.reflectGlossiness, 1.0f, "The glossiness of the reflections");
    visit("hilight_glossiness", p.hilightGlossiness, 1.0f, "The glossiness of the hilights");
    visit("hilight_glossiness_lock", p.hilightGlossinessLock, true,
          "true to use the reflection glossiness also for hilights (hilight_glossiness is ignored)");
    visit("fresnel", p.fresnel, false, "true to enable fresnel reflections");
    visit("fresnel_ior", p.fresnelIor, 1.6f, "The ior for calculating the Fresnel term");
    visit("fresnel_ior_lock", p.fresnelIorLock, true,
          "true to use the refraction ior also for the Fresnel term (fresnel_ior is ignored)");
    visit("reflect_subdivs", p.reflectSubdivs, 8, "Subdivs for glossy reflectons");
    visit("reflect_trace", p.reflectTrace, true, "true to trace reflections and false to only do hilights");
    visit("reflect_depth", p.reflectDepth, 5, "The maximum depth for reflections");
    visit("reflect_exit_color", p.reflectExitColor, Color(), "The color to use when the maximum depth is reached");
    visit("hilight_soften", p.hilightSoften, 0.0f,
          "How much to soften hilights and reflections at grazing light angles");
    visit("reflect_dim_distance", p.dimDistance, 1e18f, "How much to dim reflection as length of rays increases");
    visit("reflect_dim_distance_on", p.dimDistanceOn, false, "True to enable dim distance");
    visit("reflect_dim_distance_falloff", p.dimDistanceFalloff, 0.0f, "Fall off for the dim distance");
    visit("reflect_affect_alpha", p.reflectAffectAlpha, 0,
          "Determines how reflections affect the alpha channel (0 - opaque alpha; 1 - alpha is taken from "
          "refractions; 2 - all channels are propagated", alphaModes);
    visit("anisotropy", p.anisotropy, 0.0f,
          "The anisotropy for glossy reflections, from -1 to 1 (0.0 is isotropic reflections)");
    visit("anisotropy_rotation", p.anisotropyRotation, 0.0f, "The rotation of the anisotropy axes, from 0.0 to 1.0");
    visit("anisotropy_derivation", p.anisotropyDerivation, 0,
          "What method to use for deriving anisotropy axes (0 - local object axis; 1 - a specified uvw generator)");
    visit("anisotropy_axis", p.anisotropyAxis, 2, "Which local object axis to use when anisotropy_derivation is 0");
    visit("anisotropy_uvwgen", p.anisotropyUVWGen, UVWGenInterface::ID,
          "The uvw generator to use for anisotropy when anisotropy_derivation is 1");

    visit("refract", p.refract, AColor(0, 0, 0, 1), "The refraction color of the material");
    visit("refract_ior", p.refractIor, 1.6f, "The IOR for refractions");
    visit("refract_glossiness", p.refractGlossiness, 1.0f, "Glossiness for refractions");
    visit("refract_subdivs", p.refractSubdivs, 8, "Subdivs for glossy refractions");
    visit("refract_trace", p.refractTrace, true, "1 to trace refractions; 0 to disable them");
    visit("refract_depth", p.refractDepth, 5, "The maximum depth for refractions");
    visit("refract_exit_color", p.refractExitColor, Color(),
          "The color to use when maximum depth is reached when refract_exit_color_on is true");
    visit("refract_exit_color_on", p.refractExitColorOn, false,
          "If false, when the maximum refraction depth is reached, the material is assumed transparent, instead of "
          "terminating the ray");
    visit("refract_affect_alpha", p.refractAffectAlpha, 0,
          "Determines how refractions affect the alpha channel (0 - opaque alpha; 1 - alpha is taken from "
          "refractions; 2 - all channels are propagated", alphaModes);
    visit("refract_affect_shadows", p.refractAffectShadows, false,
          "true to enable the refraction to affect the shadows cast by the material (as transparent shadows)");
    visit("dispersion_on", p.dispersionOn, false, "true to enable dispersion");
    visit("dispersion", p.dispersion, 50.0f, "abbe value");
    visit("fog_color", p.fogColor, Color::white(), "The absorption (fog) color");
    visit("fog_color_tex", p.fogColorTex, nullptr, "The absorption (fog) color texture");
    visit("fog_mult", p.fogMult, 1.0f, "Multiplier for the absorption");
    visit("fog_bias", p.fogBias, 0.0f, "Bias for the absorption");
    visit("fog_unit_scale_on", p.fogUnitScaleOn, true, "Enable unit scale multiplication, when calculating absorption");

    visit("translucency", p.translucency, 0, "Translucency mode (0 - none)");
    visit("translucency_color", p.translucencyColor, AColor(1, 1, 1, 1), "Filter color for the translucency effect");
    visit("translucency_light_mult", p.translucencyLightMult, 1.0f,
          "A multiplier for the calculated lighting for the translucency effect");
    visit("translucency_scatter_dir", p.translucencyScatterDir, 0.5f,
          "Scatter direction (0.0f is backward, 1.0f is forward)");
    visit("translucency_scatter_coeff", p.translucencyScatterCoeff, 0.0f,
          "Scattering cone (0.0f - no scattering, 1.0f - full scattering");
    visit("translucency_thickness", p.translucencyThickness, 1e18f, "Maximum distance to trace inside the object");

    visit("option_double_sided", p.doubleSided, true, "true if the material is double-sided");
    visit("option_reflect_on_back", p.reflectOnBack, false, "true to compute reflections for back sides of objects");
    visit("option_glossy_rays_as_gi", p.glossyRaysAsGI, 1,
          "Specifies when to treat GI rays as glossy rays (0 - never; 1 - only for rays that are already GI rays; 2 - "
          "always");
    visit("option_cutoff", p.cutoff, 0.001f, "Specifies a cutoff threshold for tracing reflections/refractions");
    visit("option_use_irradiance_map", p.useIrradianceMap, true,
          "false to perform local brute-force GI calculatons and true to use the current GI engine");
    visit("option_energy_mode", p.energyMode, 0,
          "Energy preservation mode for reflections and refractions (0 - color, 1 - monochrome)");
    visit("option_fix_dark_edges", p.fixDarkEdges, 1,
          "true to fix dark edges for glossy reflections with low samples; only set this to false for compatibility "
          "with older versions");
    visit("environment_override", p.environmentOverride, nullptr, "Environment override texture");
    visit("environment_priority", p.environmentPriority, 0,
          "Environment override priority (used when several materials override it along a ray path)");
    // clang-format on

    struct {
        InterpolationMapParams& map;
        const char *on, *minRate, *maxRate, *colorThreshold, *normalThreshold, *samples;
    } maps[] = {
        {p.reflectMap, "refl_interpolation_on", "refl_imap_min_rate", "refl_imap_max_rate",
         "refl_imap_color_thresh", "refl_imap_norm_thresh", "refl_imap_samples"},
        {p.refractMap, "refr_interpolation_on", "refr_imap_min_rate", "refr_imap_max_rate",
         "refr_imap_color_thresh", "refr_imap_norm_thresh", "refr_imap_samples"},
    };
    for (auto& m : maps) {
        visit(m.on, m.map.on, 0);
        visit(m.minRate, m.map.minRate, -1);
        visit(m.maxRate, m.map.maxRate, 1);
        visit(m.colorThreshold, m.map.colorThreshold, 0.25f);
        visit(m.normalThreshold, m.map.normalThreshold, 0.4f);
        visit(m.samples, m.map.samples, 20);
    }
}

struct Declare {
    KeloParameterListDesc& list;
    using Text = const char*;
    void operator()(Text name, TextureFloatInterface*, float def, Text desc = nullptr, Text hint = nullptr) {
        list.addParamTextureFloat(name, def, -1, desc, hint);
    }
    void operator()(Text name, TextureInterface*, const AColor& def, Text desc = nullptr,
                    Text hint = nullptr) {
        list.addParamTexture(name, def, -1, desc, hint);
    }
    void operator()(Text name, TextureInterface*, std::nullptr_t, Text desc = nullptr, Text hint = nullptr) {
        list.addParamTexture(name, -1, desc, hint);
    }
    void operator()(Text name, PluginBase*, InterfaceID required, Text desc = nullptr, Text hint = nullptr) {
        list.addParamPlugin(name, required, -1, desc, hint);
    }
    void operator()(Text name, int, bool def, Text desc = nullptr, Text hint = nullptr) {
        list.addParamBool(name, def, -1, desc, hint);
    }
    void operator()(Text name, int, int def, Text desc = nullptr, Text hint = nullptr) {
        list.addParamInt(name, def, -1, desc, hint);
    }
    void operator()(Text name, float, float def, Text desc = nullptr, Text hint = nullptr) {
        list.addParamFloat(name, def, -1, desc, hint);
    }
    void operator()(Text name, const Color&, const Color& def, Text desc = nullptr, Text hint = nullptr) {
        list.addParamColor(name, def, -1, desc, hint);
    }
};

float valueOf(TextureFloatInterface* texture, KeloContext& ctx, float otherwise) {
    return texture ? texture->getTexFloat(ctx) : otherwise;
}
float shareOf(TextureFloatInterface* texture, KeloContext& ctx) {
    return std::clamp(valueOf(texture, ctx, 1), 0.0f, 1.0f);
}
Color colorOf(TextureInterface* texture, KeloContext& ctx) {
    return texture ? texture->getTexColor(ctx).color : Color();
}

class BRDFKeloMtl : public SimpleBSDF<DRR_BRDF>, public KeloVolume {
public:
    explicit BRDFKeloMtl(KeloPluginDesc* desc) : SimpleBSDF(desc) {
        visitParams(params, [this](const char* name, auto& field, auto...) {
            paramList.setParamCache(name, &field);
        });
    }

    void renderBegin(KeloRenderer* renderer) override {
        SimpleBSDF::renderBegin(renderer);
        params.reflectIMap.reset();
        params.refractIMap.reset();
        mapsRegistered = false;
    }
    void frameBegin(KeloRenderer*) override;
    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        return params.model ? SimpleBSDF::newBSDF(ctx, flags) : nullptr;
    }
    void initBSDF(KeloContext& ctx, DRR_BRDF& sampler, int flags) override {
        sampler.initPoint(ctx, params, gather(ctx, flags & bsdfOneSided));
    }

    bool blocksAllLight() override { return blocksLight; }

    void shadeVolume(KeloContext&) override;
    float getIOR(KeloContext& ctx) override { return valueOf(params.refractIor, ctx, 1); }
    float getMaxFog(KeloContext& ctx) override { return getFogColor(ctx).maxComponentValue(); }

private:
    void setUpFog(KeloRenderer*);
    void registerMaps(KeloRenderer*);
    bool isOpaque(KeloRenderer*);
    KeloMtlPoint gather(KeloContext&, bool oneSided) const;
    Color getFogColor(KeloContext&) const;
    void scatter(KeloContext&, float length);

    KeloMtlFrame params;
    bool mapsRegistered = false, blocksLight = false;
    float fogExponent = 1, fogBias = 1, scatterExponent = 0;
};

// --- once a frame

void BRDFKeloMtl::frameBegin(KeloRenderer* renderer) {
    SimpleBSDF::frameBegin(renderer);
    params.model = ReflectionModel::get(params.brdfType);
    params.uvwGen = getUVWGen(params.anisotropyUVWGen);
    setUpFog(renderer);

    params.constantIor = 1.6f;
    if (params.fresnelIorLock) params.fresnelIor = params.refractIor;
    if (!isOpaque(renderer)) {
        // partly there: light goes straight
        params.refractIor = nullptr;
        params.constantIor = 1;
    }
    blocksLight = params.model && isOpaque(renderer) && !params.refractAffectShadows;
    const bool fog = params.fogColorTex || params.fogColor != Color::white();
    params.volume = params.refractIor || fog ? this : nullptr;
    if (!std::exchange(mapsRegistered, true)) registerMaps(renderer);
}

bool BRDFKeloMtl::isOpaque(KeloRenderer* renderer) {
    KeloPluginParameter* given = paramList.getParam("opacity");
    if (!given) return true;
    const double time = renderer->getFrameData() ? renderer->getFrameData()->t : 0;
    switch (given->getType(0, time)) {
    case paramtype_int:
    case paramtype_float:
    case paramtype_double:
        return given->getDouble(0, time) == 1;
    default:
        return false;
    }
}

void BRDFKeloMtl::setUpFog(KeloRenderer* renderer) {
    fogExponent = params.fogMult;
    auto* units = queryInterface<SequenceDataUnitsInfo>(renderer->getSequenceData());
    if (params.fogUnitScaleOn && units)
        fogExponent *= float(100 * units->meters_scale); // colours are per centimetre
    if (!params.fogColorTex) params.fogColor = clamp(pow_color(params.fogColor, fogExponent), 0, 1);
    fogBias = params.fogBias > 0 ? 1 / (1 + params.fogBias) : 1 - params.fogBias;
    const double forward = std::min(params.translucencyScatterDir, 0.99999f);
    scatterExponent = float(1 / std::pow(1 - forward, 3.5) - 1);
}

void BRDFKeloMtl::registerMaps(KeloRenderer* renderer) {
    const KeloSequenceData& sequence = *renderer->getSequenceData();
    if (!sequence.options.mtl_reflectionRefraction) return;
    auto add = [&](RefIMap& map, const char* layer) {
        if (sequence.progress)
            sequence.progress->InfoMsg("Registering %s interpolation map for BRDFKeloMtl\n", layer);
        map.registerWith(renderer);
    };
    if (params.reflectTrace && params.reflectMap.on &&
        (isRealTexture(params.reflectGlossiness) || isRealTexture(params.hilightGlossiness)))
        add(params.reflectIMap, "reflection");
    if (params.refractTrace && params.refractMap.on && isRealTexture(params.refractGlossiness))
        add(params.refractIMap, "refraction");
}

// --- once a shading point

KeloMtlPoint BRDFKeloMtl::gather(KeloContext& ctx, bool oneSided) const {
    const KeloMtlFrame& p = params;
    const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
    const bool shadow = ctx.rayFlags & rayShadow, glossy = sequence.options.mtl_glossy;
    const float opacity = valueOf(p.opacity, ctx, 1);
    KeloMtlPoint point;
    point.transparency = Color(1 - opacity);
    point.ior = valueOf(p.refractIor, ctx, p.constantIor);
    point.refract = colorOf(p.refract, ctx);

    // Objects that light goes through have an inside: their textures see the surface as it is.
    const bool refracts = point.refract.intensity() > 0.001f, flipped = refracts && ctx.normalFlipped;
    if (flipped) ctx.flipNormal();
    point.doubleSided = p.doubleSided && !oneSided && !refracts;
    if (shadow && point.refract.intensity() < 1e-12f && opacity > 0.999999f) { // it only blocks
        if (flipped) ctx.flipNormal();
        return point;
    }
    if (!shadow && opacity >= 1e-12f)
        point.diffuse = p.diffuse ? colorOf(p.diffuse, ctx) * opacity : Color(0.5f);
    point.roughness = std::min(valueOf(p.roughness, ctx, 0), 0.999f);
    if (!shadow && glossy) point.refractGlossiness = shareOf(p.refractGlossiness, ctx);

    if (p.reflect) {
        point.reflect = colorOf(p.reflect, ctx) * opacity;
        if (glossy) point.reflectGlossiness = shareOf(p.reflectGlossiness, ctx);
        point.hilightGlossiness =
            p.hilightGlossinessLock ? point.reflectGlossiness : shareOf(p.hilightGlossiness, ctx);
    }
    point.refract *= opacity;
    point.fresnelIor = valueOf(p.fresnelIor, ctx, 1.6f);
    point.translucency = colorOf(p.translucencyColor, ctx);
    point.selfIllumination = colorOf(p.selfIllumination, ctx) * opacity;
    for (int i = 0; i < 3; i++) point.selfIllumination[i] = std::max(point.selfIllumination[i], 0.0f);
    point.anisotropy = valueOf(p.anisotropy, ctx, 0);
    point.rotation = valueOf(p.anisotropyRotation, ctx, 0) * 360;
    if (flipped) ctx.flipNormal();

    const auto& gi = sequence.gi;
    const bool noCaustics = sequence.noGISpecular;
    point.reflectionSeesHilights = !noCaustics && (!p.glossyRaysAsGI || gi.reflect_caustics);
    point.refractionSeesHilights = !noCaustics && (!p.glossyRaysAsGI || gi.refract_caustics);

    const auto& options = sequence.options;
    const bool traces = options.mtl_reflectionRefraction, diffuseRay = ctx.rayFlags & rayGI;
    point.tracesReflection = p.reflectTrace && traces && !(diffuseRay && !gi.reflect_caustics);
    point.hilights = !(diffuseRay && !gi.reflect_caustics);
    point.tracesRefraction = p.refractTrace && traces && !(diffuseRay && !gi.refract_caustics);
    point.reflectDepth = options.mtl_limitDepth ? options.mtl_maxDepth : p.reflectDepth;
    point.refractDepth = options.mtl_limitDepth ? options.mtl_maxDepth : p.refractDepth;

    if (const float gamma = getWorkflowGamma(ctx); gamma != 1)
        for (Color* color : {&point.diffuse, &point.reflect, &point.refract, &point.translucency})
            *color = pow_color(*color, gamma);
    return point;
}

// --- inside the object

Color BRDFKeloMtl::getFogColor(KeloContext& ctx) const {
    return params.fogColorTex ? pow_color(colorOf(params.fogColorTex, ctx), fogExponent) : params.fogColor;
}

void BRDFKeloMtl::shadeVolume(KeloContext& ctx) {
    const float length = float((ctx.hitPoint - ctx.rayOrigin).length());
    if (params.translucency && (ctx.rayFlags & (rayInside | rayShadow)) == rayInside)
        return scatter(ctx, length);
    const Color fog = getFogColor(ctx);
    ctx.result.setPassing(fog == Color::white() ? fog : pow_color(fog, std::pow(length, fogBias)));
}

// Light that has entered elsewhere and changes its way once, at a depth drawn by chance.
void BRDFKeloMtl::scatter(KeloContext& ctx, float length) {
    const Color fog = getFogColor(ctx);
    const float densest = fog.maxComponentValue();
    if (densest > 0.9999f) return ctx.result.setTransparent();

    KeloContext* ray = ctx.newSpawnContext(dimensionsNone, Color::white(), rayEnvironment, -ctx.geomNormal);
    if (!ray) return ctx.result.setOpaqueBlack();
    ray->rayFlags &= ~rayInside;
    const float chance = ray->getDMCValue(), depth = densest > 0 ? std::log(chance) / std::log(densest) : 0;
    if (depth > length) {
        ctx.result.setPassing(pow_color(fog, std::pow(length, fogBias)));
    } else if (depth > params.translucencyThickness || densest <= 0) {
        ctx.result.setOpaqueBlack();
    } else {
        const Color weight =
            pow_color(fog, depth) * (params.translucencyLightMult / std::pow(densest, depth));
        ray->pathWeight *= weight;
        const float which = ray->getDMCValue(), phi = ray->getDMCValue(),
                    back = params.translucencyScatterCoeff;
        const bool forward = which > back || back <= 0;
        const float u = forward ? (which - back) / (1 - back) : which / back;
        const Vector dir = sampleCosineLobe(ctx.rayDir, scatterExponent, u, phi);
        ray->spawnOrigin = ctx.rayOrigin + ctx.rayDir * depth;
        ray->skipID = 0;
        const Color light = ray->traceUnitDir(forward ? dir : -dir, 0, unlimited);
        ctx.result.set(light * weight, Color(), Color::white(), Color());
    }
    ray->release();
}

KeloPluginDesc& brdfKeloMtl() {
    static PluginType<BRDFKeloMtl> type("BRDFKeloMtl", 0x77BF8D7F, {BSDFInterface::ID}, [](auto& list) {
        KeloMtlParams fields{};
        visitParams(fields, Declare{list});
    });
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("BRDFKeloMtl", "The BRDF of the KeloMtl", brdfKeloMtl)
