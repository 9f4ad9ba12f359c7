// Traced reflections: one ray for a mirror, many for a glossy surface.

#include "plugins/materials/brdf_kelo_mtl/sampler.h"

#include <kelo/fragment.h>

namespace KUtils {

// --- what all traced layers share

KeloContext* DRR_BRDF::spawn(KeloContext& ctx, const Color& weight, uint32_t flags, const Vector& dir,
                             int affectAlpha, bool seesCaustics) const {
    if (flags & rayGlossy) {
        // Glossy rays that count as diffuse ones see highlights only where caustics are wanted.
        const int asGI = material->glossyRaysAsGI;
        if (ctx.renderer->getSequenceData()->noGISpecular || (asGI && !seesCaustics)) flags |= rayNoSpecular;
        // Mode 1 turns the ray into a diffuse one only on a path that already has a diffuse
        // bounce, so reflections seen directly keep their quality.
        if (asGI == glossyAlwaysGI || (asGI && ctx.giDepth > 0)) flags |= rayGI;
    }
    KeloContext* child = ctx.newSpawnContext(weight, int(flags), dir);
    if (!child) return nullptr;
    // The child keeps its own alpha if the layer affects alpha, or if the caller left out
    // rayEnvironment because it wants the alpha of the objects alone.
    if (affectAlpha != alphaOpaque || !(flags & rayEnvironment)) child->flags2 |= ownAlpha;
    // Passes the flag on only from a parent that has it, so one opaque layer on the path stops all
    // channels from going further.
    if (affectAlpha == alphaAllChannels) child->flags2 |= ctx.flags2 & ownAllChannels;
    if (material->environmentOverride)
        child->setEnvironmentOverride(material->environmentOverride, material->environmentPriority, 1);
    return child;
}

// Gives 0 for photons and for contexts that take one sample. A wanted alpha keeps the full count
// in the latter case.
int DRR_BRDF::getNumSamples(const KeloContext& ctx, int subdivs, bool wantsAlpha) const {
    return ctx.rayFlags & rayPhoton || (ctx.takesOneSample() && !wantsAlpha) ? 0 : subdivs * subdivs;
}

// Reflections fade into the environment before the distance at which they end.
static void dim(KeloContext& ray, float falloff, Color& light, Color& alpha, Color& backdrop) {
    // A ray without an end, or one that met nothing, has nothing to fade.
    if (ray.maxt >= unlimited || !ray.hasHit()) return;
    const float fade = float(ray.maxt) * falloff, left = float(ray.maxt - ray.hitDistance);
    if (left >= fade) return;
    const Color environment = ray.rayFlags & rayEnvironment ? getEnvironmentBehind(ray) : Color();
    // With an end at 100 and a falloff of 0.2 the fade is 20 long; a hit at 90 has 10 left and
    // keeps half of its light.
    const float share = fade > 1e-6f ? left / fade : 1;
    light = mix(environment, light, share);
    backdrop = mix(environment, backdrop, share);
    alpha *= share;
}

// Adds up what the rays of a glossy layer see.
class GlossyRays final : public AdaptiveColorSampler {
public:
    GlossyRays(const DRR_BRDF& surface, DRR_BRDF::Aim aim) : surface(surface), aim(aim) {}
    // Aims the child, traces it and adds to the sums. A valid of 0 marks a direction on the wrong
    // side of the surface, which adds nothing. The sum leaves out the layer's weight because the
    // caller applies it; only out, which goes to the sampler, carries child.weight.
    void sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float u, float& valid) override {
        Color tint = Color::white();
        valid = (surface.*aim)(ctx, child, u, tint);
        if (valid == 0) return;
        child.pathWeight *= tint;
        Color light = child.traceNowOrLater() * tint, hit = child.result.alpha,
              backdrop = child.result.backdrop * tint;
        dim(child, surface.material->dimDistanceFalloff, light, hit, backdrop);
        color += light;
        seen.alpha += hit;
        seen.backdrop += backdrop;
        out = light * child.weight;
    }
    // The three sums must be scaled together, or alpha and backdrop would no longer belong to the
    // colour.
    void multResult(float k) override {
        color *= k;
        seen.alpha *= k;
        seen.backdrop *= k;
    }

    Color color;
    DRR_BRDF::Seen seen;

private:
    const DRR_BRDF& surface;
    DRR_BRDF::Aim aim;
};

// Takes over the child and releases it, so callers must not touch it afterwards. A null child
// gives black and leaves seen as it was. The result is the sum kept in rays, not mean, because
// alpha and backdrop are gathered along with it.
Color DRR_BRDF::traceGlossy(KeloContext& ctx, KeloContext* child, Aim aim, int count, uint32_t sequenceID,
                            Seen& seen) const {
    if (!child) return {};
    if (count > 1) child->oneOfMany = true;
    GlossyRays rays(*this, aim);
    Color mean;
    ctx.renderer->getSequenceData()->samplingService->sample(mean, &rays, ctx, *child, count, sequenceID);
    child->release();
    seen = rays.seen;
    return rays.color;
}

// --- reflection

bool DRR_BRDF::tracesReflectionFrom(const KeloContext& ctx) const {
    return tracesReflection && ctx.depth < reflectDepth &&
           (reflectWeight * ctx.pathWeight).intensity() > material->cutoff;
}

// May return null. Otherwise the caller must release the child or hand it to traceGlossy.
KeloContext* DRR_BRDF::spawnReflection(KeloContext& ctx, uint32_t flags) {
    return spawn(ctx, reflectWeight, flags | rayReflection | (glossyReflection ? uint32_t(rayGlossy) : 0),
                 mirror, material->reflectAffectAlpha, ctx.renderer->getSequenceData()->gi.reflect_caustics);
}

// Without glossy reflection it takes the mirror direction with unlimited density and cannot fail.
// Otherwise it draws from the lobe and returns false when the sample falls below the surface.
bool DRR_BRDF::aimReflection(KeloContext& ctx, KeloContext& child, float u, Color&) const {
    LobeSample sample = {mirror, unlimited};
    if (glossyReflection) {
        sample = material->model->sample(reflectLobe, u, getDMCParam(child, 1));
        if (!material->model->keepAbove(reflectLobe, getGround(ctx), sample)) return false;
    }
    const bool ends = material->dimDistanceOn && !(glossyReflection && material->brdfType == keloReflection);
    // The distance becomes the ray's end, from which dim later measures the fade.
    setReflectDerivs(ctx, child, sample.dir, mirroredRays, ends ? material->dimDistance : unlimited);
    child.copyRayState(ctx);
    child.setDir(sample.dir);
    child.rayProbability = getRayDensity(sample, sharedDensity);
    return true;
}

LobeGround DRR_BRDF::getGround(const KeloContext& ctx) const {
    // The ray runs towards the surface, so a positive product means the normal points away from
    // the viewer and must be turned.
    const float side = dot(geomNormal, ctx.rayDir) > 0 ? -1 : 1;
    const bool ownModel = material->brdfType == keloReflection;
    return {geomNormal * side, normal * side, material->fixDarkEdges && !ownModel,
            ownModel ? 0.1f : material->hilightSoften};
}

Color DRR_BRDF::traceGlossyReflection(KeloContext& ctx, uint32_t flags, Seen& seen) {
    const int count = getNumSamples(ctx, material->reflectSubdivs, !(flags & rayEnvironment));
    return traceGlossy(ctx, spawnReflection(ctx, flags), &DRR_BRDF::aimReflection, count, reflectionSequence,
                       seen);
}

// Returns light without reflectWeight, which traceForward applies, while background and alphaOut
// are already weighted. The depth test comes before the cutoff, so even a weak reflection gets the
// exit colour at the limit.
Color DRR_BRDF::computeReflection(KeloContext& ctx, Background& background, Color* alphaOut) {
    if (!tracesReflection) return {};
    if (ctx.depth >= reflectDepth) return material->reflectExitColor;
    if (!tracesReflectionFrom(ctx)) return {};
    const uint32_t flags = alphaOut ? 0 : uint32_t(rayEnvironment); // the alpha counts objects alone

    Color light;
    Seen seen;
    if (glossyReflection) {
        IrradianceMap* map = material->reflectMap.on && !(ctx.rayFlags & noInterpolation)
                                 ? material->reflectIMap.get(ctx)
                                 : nullptr;
        if (map) {
            FreshIrradiance fresh([&] { return traceGlossyReflection(ctx, flags | rayMapSample, seen); });
            // This path returns early: background and alphaOut keep the values the caller gave
            // them.
            map->lookup(light, ctx, &fresh, point->reflectGlossiness, reflectWeight, 0);
            return light;
        }
        light = traceGlossyReflection(ctx, flags, seen);
    } else {
        KeloContext* child = spawnReflection(ctx, flags);
        if (!child) return {};
        Color tint;
        // The result can be ignored, since a mirror ray is never rejected.
        aimReflection(ctx, *child, 0, tint);
        light = child->traceNowOrLater();
        seen = {child->result.alpha, child->result.backdrop};
        dim(*child, material->dimDistanceFalloff, light, seen.alpha, seen.backdrop);
        if (child->result.fragment && ctx.result.fragment)
            mergeChannels(*ctx.result.fragment, *child->result.fragment, reflectWeight);
        child->release();
    }
    // With a weight of 0.4 and an alpha of 0.25, the background share is 0.3 and alphaOut 0.1.
    background = {seen.alpha.whiteComplement() * reflectWeight, seen.backdrop * reflectWeight};
    if (alphaOut) *alphaOut = reflectWeight * seen.alpha;
    return light;
}

} // namespace KUtils
