/*
 * Adds up the light that a surface reflects from one light source. LightSampler::eval() gets a ray
 * context from the light, hands a LightRays callback to the sampling service and releases the ray
 * once the sum is there. For each sample the callback lets the light aim the ray, traces it if the
 * flags ask for shadow rays, lets the light shade it and passes the outcome to the BRDF sampler.
 */
#include "core/src/shading/tracing.h"

#include <kelo/light.h>

namespace KUtils {

namespace {

class LightRays final : public AdaptiveColorSampler {
public:
    LightRays(LightSampler& light, BRDFSampler& brdf, int flags) : light(light), brdf(brdf), flags(flags) {}

    void sampleColor(Color& out, KeloContext& ctx, KeloContext& ray, float u, float&) override {
        const bool hasRay = light.sampleLight(ctx, ray, u) != 0;
        // Only with shadow rays does a failed sampleLight() end the sample; otherwise the light
        // still shades it, untraced.
        if (flags & evalShadowRays) {
            if (!hasRay) return;
            ray.traceCurrentRay();
        }
        LightSample sample;
        light.shadeSample(ray, sample);
        // Equal shares need one evaluation for both parts. With shares of 1 and 0.5 the light must
        // be scaled differently for each part, so there are two calls whose results add up.
        if (sample.diffuse == sample.specular) {
            out = eval(ctx, sample, sample.diffuse, sample.flags & (evalDiffuseLight | evalSpecularLight));
        } else {
            if (sample.flags & evalDiffuseLight) out += eval(ctx, sample, sample.diffuse, evalDiffuseLight);
            if (sample.flags & evalSpecularLight)
                out += eval(ctx, sample, sample.specular, evalSpecularLight);
        }
    }
    void multResult(float k) override { brdf.multiplyLight(k); }

private:
    Color eval(KeloContext& ctx, const LightSample& sample, float share, int parts) {
        Color shadowed = sample.shadowed * share, unshadowed = sample.unshadowed * share;
        return brdf.eval(ctx, sample.direction, shadowed, unshadowed, sample.probLight, parts);
    }

    LightSampler& light;
    BRDFSampler& brdf;
    int flags;
};

} // namespace

Color LightSampler::eval(KeloContext& ctx, BRDFSampler& brdf) {
    uint32_t sequenceID = 0;
    int flags = evalShadowRays;
    KeloContext* ray = beginSampling(ctx, &brdf, sequenceID, flags);
    // Without a ray context there is nothing to sample or release, and the light adds nothing.
    if (!ray) return {};
    Color sum;
    LightRays rays(*this, brdf, flags);
    sequenceOf(ctx)->samplingService->sample(sum, &rays, ctx, *ray, getNumSamples(ctx, 0), sequenceID);
    ray->release();
    return sum;
}

} // namespace KUtils
