// Gathers the light of one lamp at a point, by rays to places on the lamp.

#include "core/shading/tracing.h"

#include <kelo/fragment.h>
#include <kelo/light.h>

namespace KUtils {

namespace {

class LightRays final : public AdaptiveColorSampler {
public:
    LightRays(LightSampler& light, BRDFSampler& brdf, int flags) : light(light), brdf(brdf), flags(flags) {}

    void sampleColor(Color& out, KeloContext& ctx, KeloContext& ray, float u, float&) override {
        LightSample sample;
        if (light.takeSample(ctx, ray, u, flags, sample))
            out = sample.reflect(ctx, brdf);
        else {
            out = sample.reflect(ctx, brdf, sample.diffuse, evalDiffuseLight) +
                  sample.reflect(ctx, brdf, sample.specular, evalSpecularLight);
        }
    }
    void multResult(float k) override { brdf.multiplyLight(k); }

private:
    LightSampler& light;
    BRDFSampler& brdf;
    int flags;
};

// Fills in what the sample brings, and what it would bring without objects in the way. The latter is not
// always the light's own colour: a portal brings what lies behind it, and takes its share of other lights. So
// the ray is sent once more, and then passes all surfaces but those of lights.
void traceWithAndWithoutObjects(LightSampler& light, KeloContext& ray, LightSample& out) {
    const ContextFields aimed = ray;
    ray.traceCurrentRay();
    light.shadeSample(ray, out);
    const bool ofPortal = ray.flags2 & ownDiffuse;
    if (!ofPortal && ray.result.alpha == Color()) return;

    releaseHit(ray);
    releaseResults(ray);
    static_cast<ContextFields&>(ray) = aimed;
    ray.rayFlags |= rayLightsOnly;
    ray.traceCurrentRay();
    ray.rayFlags = aimed.rayFlags;
    LightSample open;
    light.shadeSample(ray, open);
    out.unshadowed = open.shadowed;
    out.foundByDiffuseRays = open.foundByDiffuseRays;
}

} // namespace

bool LightSampler::showsShadows(const KeloContext& ctx) {
    if (ctx.surfaceFlags & surfaceMatte) return true;
    Fragment* channels = ctx.depth == 0 ? ctx.result.fragment : nullptr;
    return channels && (channels->getValuePtr(channelShadow) || channels->getValuePtr(channelRawShadow));
}

bool LightSampler::takeSample(KeloContext& ctx, KeloContext& ray, float u, int flags, LightSample& out) {
    const bool hasRay = sampleLight(ctx, ray, u) != 0;
    if (flags & evalShadowRays) {
        if (!hasRay) return false;
        if (showsShadows(ctx)) {
            traceWithAndWithoutObjects(*this, ray, out);
            return true;
        }
        ray.traceCurrentRay();
    }
    shadeSample(ray, out);
    return true;
}

Color LightSample::reflect(KeloContext& ctx, BRDFSampler& brdf) const {
    if (diffuse == specular && foundByDiffuseRays)
        return reflect(ctx, brdf, diffuse, evalDiffuseLight | evalSpecularLight);
    const Color matt = reflect(ctx, brdf, diffuse, evalDiffuseLight);
    return matt + reflect(ctx, brdf, specular, evalSpecularLight);
}

Color LightSample::reflect(KeloContext& ctx, BRDFSampler& brdf, float share, int parts) const {
    parts &= flags;
    if (!parts) return {};
    Color light = shadowed * share, whole = unshadowed * share;
    const bool alone = parts == evalDiffuseLight && !foundByDiffuseRays;
    return brdf.eval(ctx, direction, light, whole, alone ? unlimited : probLight, parts);
}

Color LightSampler::eval(KeloContext& ctx, BRDFSampler& brdf) {
    uint32_t sequenceID = 0;
    int flags = evalShadowRays;
    KeloContext* ray = beginSampling(ctx, &brdf, sequenceID, flags);
    if (!ray) return {};
    Color sum;
    LightRays rays(*this, brdf, flags);
    sequenceOf(ctx)->samplingService->sample(sum, &rays, ctx, *ray, getNumSamples(ctx, 0), sequenceID);
    ray->release();
    return sum;
}

} // namespace KUtils
