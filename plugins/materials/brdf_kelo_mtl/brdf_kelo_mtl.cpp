// The all-purpose surface: diffuse, reflecting, refracting and shining layers, with fog inside.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/materials/fog.h"
#include "plugins/materials/brdf_kelo_mtl/sampler.h"
#include "sdk/types/value_functions.h"

#include <kelo/library.h>

using namespace KUtils;

int writeKeloMtlForGpu(GpuText&);

namespace {

// A missing texture gives the fallback; shareOf takes 1 for it and colorOf black.
float valueOf(TextureFloatInterface* texture, KeloContext& ctx, float otherwise) {
    return texture ? texture->getTexFloat(ctx) : otherwise;
}
float shareOf(TextureFloatInterface* texture, KeloContext& ctx) {
    return std::clamp(valueOf(texture, ctx, 1), 0.0f, 1.0f);
}
Color colorOf(TextureInterface* texture, KeloContext& ctx) {
    return texture ? texture->getTexColor(ctx).color : Color();
}

Color toLinear(const KeloContext& ctx, const Color& color) {
    const float gamma = getWorkflowGamma(ctx);
    return gamma == 1 ? color : pow_color(color, gamma);
}

// Each frame, frameBegin finds out how much of the material is the same everywhere, and initBSDF
// then evaluates only the rest at each hit. The material is also the volume inside its objects,
// where shadeVolume applies fog or scatters light.
class BRDFKeloMtl : public WithGpuText<SimpleBSDF<DRR_BRDF>, writeKeloMtlForGpu>, public KeloVolume {
public:
    using WithGpuText::WithGpuText;
    void describe(Parameters& table) { params.describe(table); }

    void renderBegin(KeloRenderer* renderer) override {
        SimpleBSDF::renderBegin(renderer);
        // A new rendering starts without interpolation maps; clearing the flag makes its first
        // frame register them again.
        params.reflectIMap.reset();
        params.refractIMap.reset();
        mapsRegistered = false;
    }
    void frameBegin(KeloRenderer*) override;
    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override {
        // Without a reflection model for the given type there is no sampler at all.
        return params.model ? SimpleBSDF::newBSDF(ctx, flags) : nullptr;
    }
    void initBSDF(KeloContext& ctx, DRR_BRDF& sampler, int flags) override {
        // Three cases: a varying material is gathered at each hit, a pattern copies the common
        // point and replaces its diffuse colour, and an even material uses the common point
        // without a copy.
        if (!everywhere) {
            sampler.ownPoint = gather(ctx);
        } else if (hasPattern) {
            sampler.ownPoint = *everywhere;
            // Shadow rays do not see the diffuse colour, so its texture is spared.
            if (!ctx.isShadowRay()) sampler.ownPoint.diffuse = toLinear(ctx, colorOf(params.diffuse, ctx));
        }
        sampler.initPoint(ctx, params, everywhere && !hasPattern ? *everywhere : sampler.ownPoint, flags);
    }

    bool blocksAllLight() override { return blocksLight; }
    bool weighsItsRays() override { return !params.dimDistanceOn; }

    void shadeVolume(KeloContext&) override;
    float getIOR(KeloContext& ctx) override { return valueOf(params.refractIor, ctx, 1); }
    double getMaxFog(KeloContext& ctx) override { return getFog(ctx).getMost(); }

private:
    void setUpFog(KeloRenderer*);
    void registerMaps(KeloRenderer*);
    bool isOpaque(KeloRenderer*);
    bool isEven() const;
    KeloMtlPoint gather(KeloContext&) const;
    Fog getFog(KeloContext&) const;
    void scatter(KeloContext&, float length);

    KeloMtlFrame params;
    std::optional<KeloMtlPoint> everywhere; // none: the material varies over the surface
    bool hasPattern = false;                // of all that everywhere holds, only the diffuse colour varies
    bool mapsRegistered = false, blocksLight = false;
    float fogLengthPower = 1, scatterExponent = 0;
};

// --- once a frame

void BRDFKeloMtl::frameBegin(KeloRenderer* renderer) {
    SimpleBSDF::frameBegin(renderer);
    params.model = ReflectionModel::get(params.brdfType);
    params.uvwGen = getUVWGen(params.anisotropyUVWGen);
    setUpFog(renderer);

    if (params.dispersion == 0) params.dispersionOn = 0;
    params.constantIor = 1.6f;
    // Has to come before the index is cleared below, so that a locked Fresnel index keeps the
    // value meant for refraction.
    if (params.fresnelIorLock) params.fresnelIor = params.refractIor;
    if (!isOpaque(renderer)) {
        // Light goes straight through a surface that is only partly there.
        params.refractIor = nullptr;
        // An index of 1 does not bend the ray.
        params.constantIor = 1;
    }
    blocksLight = params.model && isOpaque(renderer) && !params.refractAffectShadows;
    const bool fog = params.fogColorTex || params.fogColor != Color::white();
    // White fog absorbs nothing, so it needs no volume.
    params.volume = params.refractIor || fog ? this : nullptr;
    // exchange returns the old flag, so this is true once after each renderBegin.
    const bool isFirstFrame = !std::exchange(mapsRegistered, true);
    if (isFirstFrame) registerMaps(renderer);

    // Values may change from frame to frame, so the point of the last one must not survive.
    everywhere.reset();
    if (!isEven()) return;
    // This context has no hit behind it. rayEvaluation makes gather read the glossiness of black
    // layers too.
    KeloContext anywhere;
    anywhere.renderer = renderer;
    anywhere.rayFlags = rayEvaluation;
    hasPattern = !isConstant(params.diffuse);
    // A pattern cannot be evaluated without a hit, so it is taken out while gather runs, which
    // then uses grey 0.5. initBSDF needs the texture back later.
    const Temporarily plain(params.diffuse, hasPattern ? nullptr : params.diffuse);
    const KeloMtlPoint point = gather(anywhere);
    // With a pattern the diffuse part is that grey, so only the reflection can trigger the
    // warning.
    const float brightest = std::max(point.diffuse.maxComponentValue(), point.reflect.maxComponentValue());
    if (isFirstFrame && brightest >= 2)
        warn(renderer,
             "Material \"%s\" gives back %g times the light that it gets: its colours go from 0 to 1\n",
             getName() ? getName() : "", brightest);
    // initBSDF reads a pattern as it is: undimmed by the opacity, and with the normal towards the ray.
    if (!hasPattern || (point.transparency == Color() && !point.refracts)) everywhere = point;
}

// Whether the material is the same everywhere, but for its diffuse colour.
bool BRDFKeloMtl::isEven() const {
    const KeloMtlParams& p = params;
    // The diffuse texture is missing from the list on purpose: frameBegin treats it as a pattern.
    return std::ranges::all_of(
        std::initializer_list<PluginInterface*>{p.opacity, p.roughness, p.selfIllumination, p.reflect,
                                                p.reflectGlossiness, p.hilightGlossiness, p.fresnelIor,
                                                p.anisotropy, p.anisotropyRotation, p.refract, p.refractIor,
                                                p.refractGlossiness, p.translucencyColor},
        isConstant);
}

bool BRDFKeloMtl::isOpaque(KeloRenderer* renderer) {
    // Looks at the parameter as it was given, not at its texture. No parameter or a number of at
    // least 1 means opaque; anything else, even a white texture, counts as possibly transparent.
    KeloPluginParameter* given = paramList.getParam("opacity");
    if (!given) return true;
    const double time = renderer->getFrameData() ? renderer->getFrameData()->t : 0;
    switch (given->getType(0, time)) {
    case paramtype_int:
    case paramtype_float:
    case paramtype_double:
        return given->getDouble(0, time) >= 1;
    default:
        return false;
    }
}

void BRDFKeloMtl::setUpFog(KeloRenderer* renderer) {
    auto* units = queryInterface<SequenceDataUnitsInfo>(renderer->getSequenceData());
    if (params.fogUnitScaleOn && units)
        params.fogMult *= float(100 * units->meters_scale); // fog colours are per centimetre
    params.fogMult = std::max(params.fogMult, 0.0f);
    params.fogColor = clamp(params.fogColor, 0, 1);
    fogLengthPower = getFogLengthPower(params.fogBias);
    // The limit keeps 1 - forward above 0, as the next line divides by a power of it. A direction
    // of 0 gives the exponent 0, and 0.5 gives 2^3.5 - 1 = 10.3.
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
    // A layer gets a map only if it is traced, its map is on and a glossiness has a real texture.
    // The hilight counts for the reflection as well.
    if (params.reflectTrace && params.reflectMap.on &&
        (isRealTexture(params.reflectGlossiness) || isRealTexture(params.hilightGlossiness)))
        add(params.reflectIMap, "reflection");
    if (params.refractTrace && params.refractMap.on && isRealTexture(params.refractGlossiness))
        add(params.refractIMap, "refraction");
}

// --- once a shading point

KeloMtlPoint BRDFKeloMtl::gather(KeloContext& ctx) const {
    // Evaluates the textures at one hit in an order that matters: opacity and refraction come
    // first because they decide whether a shadow ray can stop early and whether the normal has to
    // be turned.
    const KeloMtlFrame& p = params;
    const float opacity = shareOf(p.opacity, ctx);
    // A picture's own alpha may cut the surface out, and must not darken it, too.
    const auto shownColor = [&](TextureInterface* texture) {
        return texture && opacity < opaqueAlpha ? texture->getStraightColor(ctx).color
                                                : colorOf(texture, ctx);
    };
    KeloMtlPoint point;
    point.transparency = Color(1 - opacity);
    point.ior = valueOf(p.refractIor, ctx, p.constantIor);
    point.refract = shownColor(p.refract);
    // Nothing else matters to a shadow ray that is blocked.
    const bool shadow = ctx.isShadowRay();
    if (shadow && point.refract.intensity() < 1e-12f && opacity > 0.999999f) return point;

    // A refracting object has an inside: its textures see the normal as it is, not flipped towards the ray.
    point.refracts = point.refract.intensity() > 0.001f;
    // The normal is turned back further down. A return in between would leave the context changed
    // for whoever uses it next.
    const bool flipped = point.refracts && ctx.normalFlipped;
    if (flipped) ctx.flipNormal();
    if (!shadow && opacity >= 1e-12f)
        point.diffuse = p.diffuse ? shownColor(p.diffuse) * opacity : Color(0.5f);
    // Kept just below 1.
    point.roughness = std::min(valueOf(p.roughness, ctx, 0), 0.999f);
    // Render channels show the values of black layers too.
    const bool all = ctx.result.fragment || ctx.rayFlags & rayEvaluation;
    const bool glossy = ctx.renderer->getSequenceData()->options.mtl_glossy;
    if (!shadow && glossy && (all || p.translucency || !point.refract.isBlack()))
        point.refractGlossiness = shareOf(p.refractGlossiness, ctx);

    point.reflect = shownColor(p.reflect) * opacity;
    const bool reflects = !point.reflect.isBlack();
    if (reflects || all) {
        if (glossy) point.reflectGlossiness = shareOf(p.reflectGlossiness, ctx);
        point.hilightGlossiness =
            p.hilightGlossinessLock ? point.reflectGlossiness : shareOf(p.hilightGlossiness, ctx);
    }
    // Dimmed only now, because the tests above ask for the refraction of the material itself: 0.8
    // with an opacity of 0.5 still counts as 0.8 there and becomes 0.4 here.
    point.refract *= opacity;
    if (reflects && p.fresnel) point.fresnelIor = valueOf(p.fresnelIor, ctx, 1.6f);
    if (p.translucency) point.translucency = shownColor(p.translucencyColor) * opacity;
    point.selfIllumination = shownColor(p.selfIllumination) * opacity;
    // Negative values would take light away from the picture.
    for (int i = 0; i < 3; i++) point.selfIllumination[i] = std::max(point.selfIllumination[i], 0.0f);
    if (reflects) point.anisotropy = valueOf(p.anisotropy, ctx, 0);
    // The texture gives turns, the sampler gets degrees: 0.25 becomes 90.
    if (point.anisotropy != 0) point.rotation = valueOf(p.anisotropyRotation, ctx, 0) * 360;
    if (flipped) ctx.flipNormal();

    for (Color* color : {&point.diffuse, &point.reflect, &point.refract, &point.translucency})
        *color = toLinear(ctx, *color);
    point.matt = !reflects && point.refract.isBlack() && !p.translucency;
    return point;
}

// --- inside the object

Fog BRDFKeloMtl::getFog(KeloContext& ctx) const {
    // The plain colour was clamped in setUpFog already; a texture has to be clamped at each point.
    return {params.fogColorTex ? clamp(colorOf(params.fogColorTex, ctx), 0, 1) : params.fogColor,
            params.fogMult};
}

void BRDFKeloMtl::shadeVolume(KeloContext& ctx) {
    const float length = float((ctx.hitPoint - ctx.rayOrigin).length());
    // Only rays inside the object scatter. Shadow rays are merely dimmed by the fog, over the
    // distance from their origin to the hit.
    if (params.translucency && (ctx.rayFlags & (rayInside | rayShadow)) == rayInside)
        return scatter(ctx, length);
    ctx.result.setPassing(getFog(ctx).getTransmittance(getFogLength(ctx, length, fogLengthPower)));
}

// Finds light that has entered the object elsewhere and turns once on its way here, at a depth drawn by
// chance.
void BRDFKeloMtl::scatter(KeloContext& ctx, float length) {
    const Fog fog = getFog(ctx);
    const float extinction = fog.getExtinction();
    const Color passing = fog.getTransmittance(getFogLength(ctx, length, fogLengthPower));
    // Without extinction the depth below would be a division by 0, and nothing could scatter
    // anyway.
    if (!(extinction > 0)) return ctx.result.setPassing(passing);

    KeloContext* ray = ctx.newSpawnContext(Color::white(), rayEnvironment, -ctx.geomNormal);
    if (!ray) return ctx.result.setOpaqueBlack();
    // Without this flag the new ray cannot enter scatter again through shadeVolume, so light turns
    // only once.
    ray->rayFlags &= ~rayInside;
    // Turns an even random number into a depth: 0.5 with an extinction of 2 gives 0.69 / 2 = 0.35.
    // Put the other way, chance is exp(-extinction x depth), by which the weight is divided below.
    const float chance = ray->getDMCValue(), depth = -std::log(chance) / extinction;
    // The drawn depth lies behind the hit, so the ray crosses the object without scattering and is
    // only dimmed.
    if (depth > length) {
        ctx.result.setPassing(passing);
    } else if (depth > params.translucencyThickness || std::isinf(extinction)) {
        ctx.result.setOpaqueBlack();
    } else {
        const Color weight = fog.getTransmittance(depth) * (params.translucencyLightMult / chance);
        ray->pathWeight *= weight;
        const float which = ray->getDMCValue(), phi = ray->getDMCValue(),
                    back = params.translucencyScatterCoeff;
        // One random number picks the direction and is then stretched to 0 to 1 for use in the
        // lobe. With back at 0.6, 0.7 goes forward with 0.1 / 0.4 = 0.25, and 0.3 goes back with
        // 0.3 / 0.6 = 0.5. The test for back <= 0 avoids dividing by 0.
        const bool forward = which > back || back <= 0;
        const float u = forward ? (which - back) / (1 - back) : which / back;
        const Vector dir = sampleCosineLobe(ctx.rayDir, scatterExponent, u, phi);
        // The light is looked for from the point where it turns, not from the surface.
        ray->spawnOrigin = ctx.rayOrigin + ctx.rayDir * depth;
        ray->skipID = 0;
        const Color light = ray->traceUnitDir(forward ? dir : -dir, 0, unlimited);
        ctx.result.set(light * weight, Color(), Color::white(), Color());
    }
    // The three outcomes above meet here, so the context is released exactly once; the earlier
    // returns happen before there is one.
    ray->release();
}

KeloPluginDesc& brdfKeloMtl() {
    static PluginType<BRDFKeloMtl> type("BRDFKeloMtl", 0x77BF8D7F, {BSDFInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("BRDFKeloMtl", "The BRDF of the KeloMtl", brdfKeloMtl)
