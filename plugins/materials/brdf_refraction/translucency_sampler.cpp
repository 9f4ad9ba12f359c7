/*
 * Lets light shine through a thick body in two stages. SSSBRDF::init finds out whether the ray
 * comes from within and must run before the rest, as traceForward hands the sampler's fields to a
 * TranslucentSampler. A ray from outside is walked into the body, straight or with one turn in the
 * fog. A ray from within is sent out by leave, while eval answers the lights outside.
 */
#include "plugins/materials/brdf_refraction/translucency_sampler.h"

#include "plugins/common/materials/reflection_lobes.h"
#include "plugins/materials/brdf_refraction/glass_sampler.h"
#include "sdk/types/value_functions.h"

#include <kelo/fragment.h>

namespace KUtils {

constexpr uint32_t translucencySequence = 0xC78342;

// The rays of one shading point. Those that have come through the object leave it; all others walk into it.
class TranslucentSampler final : public AdaptiveColorSampler {
public:
    // Without a volume maxFog is 1 and its logarithm 0, so walk draws no depth and scatter can
    // rely on ctx.volume.
    TranslucentSampler(const SSSBRDF& surface, KeloContext& ctx)
        : surface(surface),
          params(*surface.params),
          side(ctx.backSide ? 1 : -1),
          onward(ctx.normal * side),
          maxFog(ctx.volume ? ctx.volume->getMaxFog(ctx) : 1) {}

    void sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float u, float& valid) override {
        const Vector dir = sampleDirection(ctx, child);
        // A wide lobe or a bent normal can point back through the true surface. Such a direction
        // is marked invalid and adds nothing to sum.
        valid = dot(dir, ctx.geomNormal) * side >= 0;
        if (valid == 0) return;
        setReflectDerivs(ctx, child, dir, mirroredRays, unlimited);
        child.copyRayState(ctx);
        child.setDir(dir);
        const Color light = surface.fromWithin ? leave(ctx, child) : walk(ctx, child, u);
        sum += light;
        out = light * surface.filter;
    }
    // traceForward reads sum and not the service's mean, so whatever scale the service applies has
    // to reach sum as well.
    void multResult(float k) override { sum *= k; }

    Color sum;
    Vector getOnward() const { return onward; }

private:
    // With an exponent below 1, part of the directions follow Lambert's law instead of the lobe.
    Vector sampleDirection(const KeloContext& ctx, KeloContext& child) const {
        // An exponent of 0.25 gives the lobe a quarter of the samples: u = 0.1 becomes 0.4 within
        // the lobe, and u = 0.7 becomes 0.6 within Lambert's law.
        const float exponent = surface.exponent;
        if (exponent < 0) return onward;
        const float u = BRDFSampler::getDMCParam(child, 2), v = BRDFSampler::getDMCParam(child, 3);
        const float lobeChance = std::min(exponent, 1.0f);
        if (u < lobeChance) return sampleCosineLobe(onward, exponent, u / lobeChance, v);
        return sampleCosineLobe(ctx.surfaceNormal * side, 1, (u - lobeChance) / (1 - lobeChance), v);
    }

    // SSSBRDF::eval answers to the samples of lights, so rays share the lights that they meet with these.
    Color leave(KeloContext& ctx, KeloContext& ray) const {
        if (!ctx.renderer->getSequenceData()->backFaceTranslucency) return {};
        // Densities count an even hemisphere as 1, so Lambert's law has 2 * cosine, the same
        // figure that eval weighs against. Where nothing gathers, eval takes the lights in full,
        // and the tiny density leaves the rays next to no share of them.
        ray.rayProbability = std::max(surface.gathers ? 2 * dot(ray.rayDir, onward) : 0, 1e-6f);
        return ray.traceCurrentRay();
    }

    Color walk(KeloContext& ctx, KeloContext& ray, float u) const {
        if (!(maxFog > 0)) return {};
        const float logFog = float(std::log(maxFog));
        // The chance to get beyond a depth d is maxFog^d. With maxFog 0.5, a random 0.25 gives
        // depth 2. A random 0 gives infinity, which fails the thickness test, so the ray goes
        // straight on.
        if (logFog <= -1e-6f) {
            const float depth = std::log(BRDFSampler::getDMCParam(ray, 4)) / logFog;
            if (depth <= params.thickness && !meetsSurfaceWithin(ray, depth))
                return scatter(ctx, ray, depth, u);
        }
        ray.maxt = params.thickness;
        ray.rayFlags &= ~rayEnvironment;
        return ray.traceCurrentRay();
    }

    static bool meetsSurfaceWithin(KeloContext& ray, float distance) {
        // The probe is a context of its own, so the search leaves the ray's limit and hit data
        // alone.
        KeloContext* probe = ray.newSameContext();
        probe->maxt = distance;
        const bool found = ray.renderer->findIntersection(*probe);
        probe->release();
        return found;
    }

    // The depth was drawn by the fog's clearest colour, so the others are weighed relative to that one.
    Color scatter(KeloContext& ctx, KeloContext& ray, float depth, float u) const {
        ray.hitPoint = ray.rayOrigin + ray.rayDir * depth;
        ctx.volume->shadeVolume(ray);
        // With maxFog 0.5 and depth 2 the divisor is 0.25, so a transparency of (0.25, 0.16, 0.04)
        // weighs (1, 0.64, 0.16).
        const Color weight = ray.result.transparency / float(std::pow(maxFog, depth));

        const float back = params.scatterDir;
        // One number serves both choices: with back 0.3, u = 0.15 turns back and u = 0.65 goes on,
        // each leaving 0.5 for the lobe. Testing back > 0 avoids a division by 0.
        const bool turnsBack = back > 0 && u <= back;
        const Vector dir = sampleCosineLobe(onward, std::max(params.scatterCoeff, 0.0f),
                                            turnsBack ? u / back : (u - back) / (1 - back),
                                            BRDFSampler::getDMCParam(ray, 1));
        ray.pathWeight *= weight;
        // The new ray starts in the fog and not on a surface, so there is no surface to skip.
        ray.spawnOrigin = ray.hitPoint;
        ray.skipID = 0;
        return ray.traceUnitDir(turnsBack ? -dir : dir, 0, unlimited) * weight;
    }

    const SSSBRDF& surface;
    const TranslucentParams& params;
    const float side; // 1 or -1: the side of the normals on which the rays go on
    const Vector onward;
    const double maxFog;
};

void SSSBRDF::init(KeloContext& ctx, const TranslucentParams& settings, const Color& color, const Color& glow,
                   float glossiness, int numSubdivs) {
    params = &settings;
    fromWithin = ctx.backSide != ctx.normalFlipped;
    filter = clamp(color, 0, 1);
    translucency = fromWithin ? glow : Color();
    outward = ctx.normalFlipped ? -ctx.normal : ctx.normal;
    exponent = getGlassExponent(glossiness);
    subdivs = numSubdivs;
    gathers = ctx.renderer->getSequenceData()->globalLightManager->isGatheringPoint(ctx);
}

Color SSSBRDF::eval(KeloContext&, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
                    int flags) {
    unshadowed = Color();
    // This empties light before the flags are looked at, so no light is left over even when
    // diffuse light is not asked for.
    const Color lit = getDiffuseColor(light);
    if (!(flags & evalDiffuseLight)) return {};
    const float cosine = std::max(0.0f, dot(outward, L));
    return lit * (gathers ? cosine * powerHeuristic(lightPdf, 2 * cosine) : cosine);
}

void SSSBRDF::traceForward(KeloContext& ctx, int) {
    TranslucentSampler walks(*this, ctx);
    if (KeloContext* child = ctx.newSpawnContext(filter, spawnGlossyRefraction, walks.getOnward())) {
        const int n = ctx.rayFlags & rayPhoton || ctx.takesOneSample() ? 0 : subdivs * subdivs;
        if (n > 1) child->oneOfMany = true;
        Color mean;
        ctx.renderer->getSequenceData()->samplingService->sample(mean, &walks, ctx, *child, n,
                                                                 translucencySequence);
        child->release();
    }
    // sum is kept without the filter, so that the raw channel times the filter channel gives the
    // refraction. If no child was granted, sum is still black.
    ctx.result.set(walks.sum * filter, Color(), Color::white(), Color());
    if (!ctx.result.fragment) return;
    ctx.result.fragment->setValue(channelRefraction, &ctx.result.color);
    ctx.result.fragment->setValue(channelRefractionFilter, &filter);
    ctx.result.fragment->setValue(channelRawRefraction, &walks.sum);
}

} // namespace KUtils
