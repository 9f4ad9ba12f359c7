// Traced reflections: one ray for a mirror, many for a glossy surface.

#include "plugins/materials/brdf_kelo_mtl/sampler.h"

#include <kelo/fragment.h>

namespace KUtils {

constexpr uint32_t reflectionSequence = 159729069;

// --- what all traced layers share

KeloContext* DRR_BRDF::spawn(KeloContext& ctx, const Color& weight, uint32_t flags, const Vector& dir,
                             int affectAlpha, bool seesHilights) const {
    if (flags & rayGlossy) {
        if (!seesHilights) flags |= rayNoSpecular;
        const int asGI = material->glossyRaysAsGI;
        if (asGI == 2 || (asGI && ctx.giDepth > 0)) flags |= rayGI;
    }
    KeloContext* child = ctx.newSpawnContext(weight, int(flags), dir);
    if (!child) return nullptr;
    if (affectAlpha != alphaOpaque || !(flags & rayEnvironment)) child->flags2 |= ownAlpha;
    if (affectAlpha == alphaAllChannels) child->flags2 |= ctx.flags2 & ownAllChannels;
    if (material->environmentOverride)
        child->setEnvironmentOverride(material->environmentOverride, material->environmentPriority, 1);
    return child;
}

int DRR_BRDF::getNumSamples(const KeloContext& ctx, int subdivs, bool wantsAlpha) const {
    return ctx.rayFlags & rayPhoton || (ctx.takesOneSample() && !wantsAlpha) ? 0 : subdivs * subdivs;
}

// --- reflection

bool DRR_BRDF::tracesReflectionFrom(const KeloContext& ctx) const {
    return tracesReflection && ctx.depth < point.reflectDepth &&
           (reflectWeight * ctx.pathWeight).intensity() > material->cutoff;
}

KeloContext* DRR_BRDF::spawnReflection(KeloContext& ctx, uint32_t flags) {
    return spawn(ctx, reflectWeight, flags | rayReflection | (glossyReflection ? uint32_t(rayGlossy) : 0),
                 mirror, material->reflectAffectAlpha, point.reflectionSeesHilights);
}

bool DRR_BRDF::aimReflection(KeloContext& ctx, KeloContext& child, float u) const {
    LobeSample sample = {mirror, unlimited};
    if (glossyReflection) {
        sample = material->model->sample(reflectLobe, u, getDMCParam(child, 1));
        if (!keepAbove(ctx, sample)) return false;
    }
    const bool ends = material->dimDistanceOn && !(glossyReflection && material->brdfType == keloReflection);
    setReflectDerivs(ctx, child, sample.dir, 0, ends ? material->dimDistance : unlimited);
    child.copyRayState(ctx);
    child.setDir(sample.dir);
    child.rayProbability = std::max(sample.pdf, 1e-6f);
    return true;
}

// A wide lobe on a slanted surface reaches below it. false: nothing comes from there.
bool DRR_BRDF::keepAbove(const KeloContext& ctx, LobeSample& sample) const {
    const float side = dot(geomNormal, ctx.rayDir) > 0 ? -1 : 1;
    const bool ownModel = material->brdfType == keloReflection;
    const LobeGround ground{geomNormal * side, normal * side, material->fixDarkEdges && !ownModel,
                            ownModel ? 0.1f : material->hilightSoften};
    return material->model->keepAbove(reflectLobe, ground, sample);
}

// Reflections fade into the environment before the distance at which they end.
static void dim(KeloContext& ray, float falloff, Color& light, Color& alpha) {
    if (ray.maxt >= unlimited || !ray.hasHit()) return;
    const float fade = float(ray.maxt) * falloff, left = float(ray.maxt - ray.hitDistance);
    if (left >= fade) return;
    const Color environment = ray.rayFlags & rayEnvironment ? getEnvironmentBehind(ray) : Color();
    const float share = fade > 1e-6f ? left / fade : 1;
    light = mix(environment, light, share);
    alpha *= share;
}

// Adds up what the rays of a glossy surface see.
class GlossyReflection final : public AdaptiveColorSampler {
public:
    explicit GlossyReflection(const DRR_BRDF& surface) : surface(surface) {}
    void sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float u, float& valid) override {
        valid = surface.aimReflection(ctx, child, u);
        if (valid == 0) return;
        Color light = child.traceNowOrLater(), hit = child.result.alpha;
        dim(child, surface.material->dimDistanceFalloff, light, hit);
        color += light;
        alpha += hit;
        out = light * surface.reflectWeight;
    }
    void multResult(float k) override {
        color *= k;
        alpha *= k;
    }

    Color color, alpha;

private:
    const DRR_BRDF& surface;
};

Color DRR_BRDF::traceGlossyReflection(KeloContext& ctx, uint32_t flags, Color& alpha) {
    KeloContext* child = spawnReflection(ctx, flags);
    if (!child) return {};
    const int n = getNumSamples(ctx, material->reflectSubdivs, !(flags & rayEnvironment));
    if (n > 1) child->oneOfMany = true;
    GlossyReflection rays(*this);
    Color mean;
    ctx.renderer->getSequenceData()->samplingService->sample(mean, &rays, ctx, *child, n, reflectionSequence);
    child->release();
    alpha = rays.alpha;
    return rays.color;
}

Color DRR_BRDF::computeReflection(KeloContext& ctx, Color& background, Color* alphaOut) {
    if (!tracesReflection) return {};
    if (ctx.depth >= point.reflectDepth) return material->reflectExitColor;
    if (!tracesReflectionFrom(ctx)) return {};
    const uint32_t flags = alphaOut ? 0 : uint32_t(rayEnvironment); // alpha is of objects alone

    Color light, alpha;
    if (glossyReflection) {
        IrradianceMap* map = material->reflectMap.on && !(ctx.rayFlags & noInterpolation)
                                 ? material->reflectIMap.get(ctx)
                                 : nullptr;
        if (map) {
            FreshIrradiance fresh([&] { return traceGlossyReflection(ctx, flags | rayMapSample, alpha); });
            map->lookup(light, ctx, &fresh, point.reflectGlossiness, reflectWeight, 0);
            return light;
        }
        light = traceGlossyReflection(ctx, flags, alpha);
    } else {
        KeloContext* child = spawnReflection(ctx, flags);
        if (!child) return {};
        aimReflection(ctx, *child, 0);
        light = child->traceNowOrLater();
        alpha = child->result.alpha;
        dim(*child, material->dimDistanceFalloff, light, alpha);
        if (child->result.fragment && ctx.result.fragment)
            ctx.result.fragment->add(child->result.fragment, reflectWeight, mergeSamples);
        child->release();
    }
    background = alpha.whiteComplement() * reflectWeight;
    if (alphaOut) *alphaOut = reflectWeight * alpha;
    return light;
}

// --- the layer on its own

KeloContext* DRR_BRDF::ReflectView::getNewContext(KeloContext& ctx, int& sequenceID, int kind) {
    if (kind == noRays || !all.tracesReflectionFrom(ctx)) return nullptr;
    sequenceID = int(reflectionSequence);
    return all.spawnReflection(ctx, rayEnvironment);
}

float DRR_BRDF::ReflectView::setupContext(KeloContext& ctx, KeloContext& child, float u, int) {
    return all.aimReflection(ctx, child, u);
}

} // namespace KUtils
