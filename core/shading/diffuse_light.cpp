// Indirect diffuse light, by rays whose hits are shaded in full. No point uses another's light: all they
// share is the frame's DiffuseGuide.

#include "core/render/sample_sequence.h"
#include "core/renderer_state.h"
#include "core/shading/diffuse_guide.h"
#include "core/shading/layers.h"
#include "core/shading/light_channels.h"
#include "core/shading/shading.h"
#include "core/shading/tracing.h"
#include "sdk/sampling/basis.h"

#include <kelo/material.h>
#include <kelo/white_brdf.h>

namespace KUtils {

namespace {

constexpr uint32_t diffuseSequence = 0x3c6ef372, occlusionSequence = 0x2545f491;

// Where a diffuse ray goes: u is the square of its cosine, turn its share of a whole turn around the normal.
struct DiffuseWay {
    DiffuseWay(uint32_t index, uint32_t seed) { std::tie(u, turn) = samples::latticePoint(index, seed); }

    void turnToLight(const KeloContext& from) {
        const DiffuseGuide* guide = from.renderer->getState()->diffuseGuide.get();
        if (guide && !from.isUnoriented()) share = 1 / guide->aim(from.hitPoint, from.normal, u, turn);
    }
    float u, turn;
    float share = 1; // how much the ray's light counts: the less, the more rays go there
};

class DiffuseRays final : public AdaptiveColorSampler {
public:
    explicit DiffuseRays(const KeloContext& ctx, bool mayWait = false, bool keepsLightsApart = false)
        : normal(ctx.normal), mayWait(mayWait), keepsLightsApart(keepsLightsApart) {
        std::tie(tangentU, tangentV) = makeQuickBasis(normal);
        const auto& gi = sequenceOf(ctx)->gi;
        if (gi.ray_distance_on) distance = gi.ray_distance;
    }

    bool aim(KeloContext& ctx, KeloContext& child, const DiffuseWay& way) const { // false: below the surface
        const float u = way.u;
        const auto [cosPhi, sinPhi] = getPointOnCircle(way.turn);
        Vector dir;
        if (ctx.isUnoriented()) {
            const float z = 2 * u - 1, r = std::sqrt(std::max(0.0f, 1 - z * z));
            dir = {r * cosPhi, r * sinPhi, z};
            child.rayProbability = 0.5f;
        } else {
            const float cosine = std::sqrt(u), sine = std::sqrt(1 - u);
            dir = normal * cosine + tangentU * (sine * cosPhi) + tangentV * (sine * sinPhi);
            child.rayProbability = 2 * cosine;
            if (!(dot(dir, ctx.geomNormal) > 0)) return false;
        }
        child.setDir(dir);
        setReflectDerivs(ctx, child, dir, mirroredRays, distance);
        return true;
    }
    void sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float, float& valid) override {
        DiffuseWay way(child.sampleIndex, child.sampleSeed);
        way.turnToLight(ctx);
        valid = aim(ctx, child, way);
        if (valid == 0) return;
        const float share = way.share;
        child.pathWeight *= share;
        if (keepsLightsApart) {
            child.fragmentList = ctx.fragmentList;
            child.result = newResult(ctx);
        }
        out = (mayWait ? child.traceNowOrLater() : child.traceCurrentRay()) * share;
        if (keepsLightsApart) {
            Color light;
            if (child.result.fragment) child.result.fragment->getValue(channelBackgroundColor, &light);
            // Light behind a portal is the portal's own.
            ofLights += child.portalShare < 1 ? out : light * share;
            child.result.clear();
        }
        const float brightness = out.intensity();
        sum += brightness;
        squares += brightness * brightness;
        count++;
    }
    void multResult(float k) override { ofLights *= k; }

    // Of the rays' mean. Only a single ray has none: that of several is above 0, even where they agree.
    float getVariance() const {
        constexpr float least = 1e-20f;
        return count > 1 ? std::max(least, (squares - sum * sum / count) / (count * (count - 1))) : 0;
    }

    Color ofLights;

private:
    Vector normal, tangentU, tangentV;
    bool mayWait, keepsLightsApart;
    float distance = unlimited;
    float sum = 0, squares = 0, count = 0; // of the brightness that the rays have found
};

// How many diffuse rays a point sends, as a power of two, because only such numbers of directions are spread
// evenly. A camera hit sends as many as the frame's RayBalance says, where the settings ask for no more. Dark
// surfaces send them too: where single samples are colour mapped, a change in their noise would show as an
// edge. What the camera sees only faintly, behind half transparent surfaces, sends less, down to one ray for
// many samples. Not so for an adaptive sampler, which takes dark samples for the end of the noise.
int getDiffuseRaysLog2(const KeloContext& ctx) {
    if (ctx.giDepth > 0 || ctx.takesOneSample()) return 0;
    const int subdivs = std::clamp(sequenceOf(ctx)->dmcGI.subdivs, 1, 1024);
    const int wanted = int(std::lround(2 * std::log2(float(subdivs))));
    if (!ctx.isCameraHit()) return wanted;
    constexpr float faint = 0.25f, faintest = 0.002f;
    const float shown = std::clamp(ctx.weight.maxComponentValue() / faint, faintest, 1.0f);
    const RayBalance& balance = ctx.renderer->getState()->rayBalance;
    const KeloSequenceData& sequence = *sequenceOf(ctx);
    const bool maySendFewer = sequence.imageSampler.type == fixedSampler &&
                              !sequence.colorMapping.subpixel_mapping &&
                              balance.spread.empty(); // one ray would tell the balance no spread
    const float best = std::max(float(wanted), balance.raysLog2) + (maySendFewer ? std::log2(shown) : 0);
    return int(std::floor(best + samples::toUnit(samples::hash(ctx.sampleSeed, diffuseSequence))));
}

// Finds by shadow rays how much of the light from all around is kept away by objects near the point.
class OcclusionRays final : public AdaptiveColorSampler {
public:
    explicit OcclusionRays(const KeloContext& ctx) : rays(ctx), radius(sequenceOf(ctx)->gi.ao_radius) {}

    void sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float, float& valid) override {
        valid = rays.aim(ctx, child, {child.sampleIndex, child.sampleSeed});
        if (valid == 0) return;
        child.maxt = radius;
        child.traceCurrentRay();
        out = child.result.alpha;
    }

private:
    DiffuseRays rays;
    double radius;
};

// Ambient occlusion: the share of the indirect light that it leaves to the point.
float getOpenShare(KeloContext& ctx) {
    const KeloSequenceData& sequence = *sequenceOf(ctx);
    const int subdivs = ctx.takesOneSample() ? 1 : sequence.gi.ao_subdivs;
    KeloContext* child = ctx.newSpawnContext(Color::white(), spawnLight, ctx.normal);
    ctx.sampleDimension--; // diffuse rays must go the same ways with occlusion and without: see evalMatte()
    OcclusionRays rays(ctx);
    Color blocked;
    sequence.samplingService->sample(blocked, &rays, ctx, *child, subdivs * subdivs, occlusionSequence);
    child->release();
    return std::max(0.0f, 1 - sequence.gi.ao_amount * blocked.intensity());
}

// How the GI settings and the surface's receiveGI change the light that diffuse rays bring.
struct Reception {
    Reception(KeloContext& ctx, uint32_t rayFlags) {
        const auto& gi = sequenceOf(ctx)->gi;
        const bool first = ctx.giDepth == 0;
        multiplier = first ? gi.primary_multiplier : gi.secondary_multiplier;
        isGraded = isIndirectLightGraded(ctx);
        auto* surface = queryInterface<DefaultKeloSurfaceProperties>(ctx.surfaceProperties);
        if (surface) received = surface->receiveGI;
        if (gi.ao_on && isBeforeGI(ctx) && !(rayFlags & rayLightsOnly)) received *= getOpenShare(ctx);
    }
    float multiplier, received = 1;
    bool isGraded;
};

KeloContext* spawnDiffuseRay(KeloContext& ctx, const Color& weight, uint32_t rayFlags) {
    KeloContext* child = ctx.newSpawnContext(weight, int(rayFlags), ctx.normal);
    child->rayType = rayTypeDiffusePath;
    return child;
}

// Indirect diffuse light at the point. ofLights, if wanted, gets the part of it that the rays have found on
// the surfaces of lights.
Color gather(KeloContext& ctx, uint32_t rayFlags, Color* ofLights = nullptr) {
    const KeloSequenceData& sequence = *sequenceOf(ctx);
    const auto& gi = sequence.gi;
    const auto [multiplier, received, isGraded] = Reception(ctx, rayFlags);
    const int raysLog2 = getDiffuseRaysLog2(ctx);
    // Only one of 2^rarity samples of the pixel sends a ray. Not so where more than the rays' mean counts.
    const bool onlyMeanCounts =
        !isGraded && !(ctx.surfaceFlags & surfaceMatte) && !sequence.colorMapping.subpixel_mapping;
    const int rarity = onlyMeanCounts ? std::max(0, -raysLog2) : 0;
    const float share = std::ldexp(1.0f, -rarity);
    if (rarity && !(drawChance(ctx) < share)) return {};
    KeloContext* child = spawnDiffuseRay(ctx, Color(multiplier * received / share), rayFlags);
    child->sampleIndex >>= rarity; // so the rays that are sent are spread as evenly as all would be
    DiffuseRays rays(ctx, !isGraded, ofLights);
    Color light;
    sequence.samplingService->sample(light, &rays, ctx, *child, 1 << std::max(0, raysLog2), diffuseSequence);
    child->release();
    if (ofLights) *ofLights = rays.ofLights / share;
    if (std::vector<float>& spread = ctx.renderer->getState()->rayBalance.spread; !spread.empty())
        spread[size_t(ctx.threadIndex)] += rays.getVariance() * std::pow(ctx.pathWeight.intensity(), 2.0f);

    light *= multiplier / share;
    if (isGraded) {
        light = mix(Color(light.intensity()), light, gi.saturation);
        for (int i = 0; i < 3; i++)
            light[i] = std::max(0.0f, (light[i] - gi.contrast_base) * gi.contrast + gi.contrast_base);
    }
    return light * received;
}

struct StoredLight {
    Color lit, unshadowed;
};

// The light of lights with storeWithIrradianceMap. At camera hits they count as indirect light, and answer
// only with giDepth above 0. They have no bounds.
StoredLight getStoredLight(KeloContext& ctx) {
    StoredLight sum;
    if (!isBeforeGI(ctx)) return sum;
    ctx.giDepth++;
    forEachUnboundedLight(ctx, [&](LightInterface& light) {
        WhiteBRDF white;
        Color color;
        IrradSample sample{};
        light.evalDirectLight(color, ctx, white, &sample);
        sum.lit += color;
        sum.unshadowed += white.getUnshadowed();
    });
    ctx.giDepth--;
    return sum;
}

} // namespace

Color reflectStoredLight(KeloContext& ctx, BRDFSampler& brdf) {
    if (!isBeforeGI(ctx) || !sequenceOf(ctx)->globalLightManager->isGatheringPoint(ctx)) return {};
    const Color light = getStoredLight(ctx).lit;
    Color white = Color::white();
    return light.isBlack() ? Color() : light * brdf.getDiffuseColor(white);
}

bool KeloContext::diffuseRaysFindLights() const {
    const KeloSequenceData* sequence = sequenceOf(*this);
    if (!sequence) return true;
    const auto& gi = sequence->gi;
    const bool altered = giDepth > 0 ? gi.secondary_multiplier != 1
                                     : gi.primary_multiplier != 1 || gi.saturation != 1 || gi.contrast != 1 ||
                                           gi.ao_on || sequence->options.light_onlyGI;
    // Settings with which a diffuse ray may end before it reaches a light that a shadow ray would reach:
    // shadow rays may pass glass, and objects that cast no shadow for their light.
    const bool stoppedSooner = gi.ray_distance_on || !gi.refract_caustics || sequence->noGISpecular ||
                               !sequence->options.mtl_reflectionRefraction ||
                               sequence->options.geom_backfaceCull || sequence->hasShadowlessMaterials ||
                               renderer->getState()->lightLinker;
    if (altered || stoppedSooner || surfaceFlags & surfaceRough) return false;
    if (isUnoriented()) return false; // in fog, diffuse rays ignore how the fog scatters
    auto* surface = queryInterface<DefaultKeloSurfaceProperties>(surfaceProperties);
    return !surface || surface->receiveGI == 1;
}

KeloContext* KeloContext::newDiffuseRay(const Color& color) {
    const KeloSequenceData& sequence = *sequenceOf(*this);
    if (color.isBlack() || !sequence.globalLightManager->isGatheringPoint(*this)) return nullptr;
    const Reception reception(*this, spawnDiffuse);
    const uint32_t seed = samples::derive(~sampleSeed, sampleDimension) ^ samples::hash(diffuseSequence);
    DiffuseWay way(sampleIndex, seed);
    way.turnToLight(*this);
    const Color weight = color * (reception.multiplier * reception.received * way.share);
    // Many paths end here, before their next ray is made: the random number that decides is the first one
    // that this ray would have.
    const float survival = getSurvival(pathWeight * weight);
    if (survival < 1 && !(samples::chance(sampleIndex, seed, samples::firstShading) < survival))
        return nullptr;
    KeloContext* ray = spawnDiffuseRay(*this, weight, spawnDiffuse);
    ray->weight /= survival;
    ray->pathWeight /= survival;
    ray->sampleSeed = seed;
    ray->sampleDimension += survival < 1;
    if (DiffuseRays(*this).aim(*this, *ray, way)) return ray;
    ray->release();
    return nullptr;
}

void DefaultGlobalLightManager::renderBegin(KeloRenderer*) {}
void DefaultGlobalLightManager::renderEnd(KeloRenderer*) {}

int DefaultGlobalLightManager::isGatheringPoint(KeloContext& ctx) {
    const KeloSequenceData* sequence = sequenceOf(ctx);
    if (!sequence || !sequence->gi.on || ctx.rayFlags & (rayShadow | rayPhoton)) return 0;
    if (ctx.giDepth > 0 && !sequence->gi.secondary_engine) return 0;
    return ctx.limits ? ctx.giDepth < ctx.limits->giDepth : ctx.giDepth <= std::max(sequence->dmcGI.depth, 0);
}

Color DefaultGlobalLightManager::evalDiffuse(KeloContext& ctx) {
    if (!isGatheringPoint(ctx)) return {};
    Color ofLights;
    const bool apart = ctx.diffuseRaysFindLights() && wantsFoundLightApart(ctx);
    const Color light = gather(ctx, spawnDiffuse, apart ? &ofLights : nullptr);
    if (apart) moveToDirectLight(ctx, ofLights);
    return light + getStoredLight(ctx).lit;
}

Color DefaultGlobalLightManager::evalIndirect(KeloContext& ctx, const Color& weight) {
    return evalDiffuse(ctx) * weight;
}

void DefaultGlobalLightManager::evalMatte(KeloContext& ctx, Color& unshadowedGI, Color& litGI) {
    unshadowedGI = litGI = Color();
    if (!isGatheringPoint(ctx)) return;
    const uint32_t dimension = ctx.sampleDimension;
    unshadowedGI = gather(ctx, spawnDiffuse | rayLightsOnly);
    ctx.sampleDimension = dimension; // the same directions again
    litGI = gather(ctx, spawnDiffuse);
    const StoredLight stored = getStoredLight(ctx);
    unshadowedGI += stored.unshadowed;
    litGI += stored.lit;
}

} // namespace KUtils
