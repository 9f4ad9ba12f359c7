#include "core/shading/tracing.h"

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

} // namespace

bool LightSampler::takeSample(KeloContext& ctx, KeloContext& ray, float u, int flags, LightSample& out) {
    const bool hasRay = sampleLight(ctx, ray, u) != 0;
    if (flags & evalShadowRays) {
        if (!hasRay) return false;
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
