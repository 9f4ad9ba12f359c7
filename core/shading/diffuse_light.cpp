// Indirect diffuse light, by rays whose hits are shaded in full. Nothing is kept between points.

#include "core/shading/shading.h"
#include "core/shading/tracing.h"
#include "sdk/sampling/basis.h"

#include <kelo/material.h>

namespace KUtils {

namespace {

constexpr uint32_t diffuseSequence = 0x3c6ef372;

class DiffuseRays final : public AdaptiveColorSampler {
public:
    DiffuseRays(const KeloContext& ctx, bool environmentOnly)
        : normal(ctx.normal), environmentOnly(environmentOnly) {
        std::tie(tangentU, tangentV) = makeOrthonormalBasis(normal);
        const auto& gi = sequenceOf(ctx)->gi;
        if (gi.ray_distance_on) distance = gi.ray_distance;
    }

    void sampleColor(Color& out, KeloContext& ctx, KeloContext& child, float u, float& valid) override {
        const float phi = 6.2831855f * BRDFSampler::getDMCParam(child, 1);
        Vector dir;
        if ((ctx.hitKind & 3) == 2) {
            const float z = 2 * u - 1, r = std::sqrt(std::max(0.0f, 1 - z * z));
            dir = {r * std::cos(phi), r * std::sin(phi), z};
            child.rayProbability = 0.5f;
        } else {
            const float cosine = std::sqrt(u), sine = std::sqrt(1 - u);
            dir = normal * cosine + tangentU * (sine * std::cos(phi)) + tangentV * (sine * std::sin(phi));
            child.rayProbability = 2 * cosine;
            valid = dot(dir, ctx.geomNormal) > 0;
            if (!valid) return;
        }
        child.setDir(dir);
        setReflectDerivs(ctx, child, dir, 0, distance);
        if (environmentOnly) {
            child.setRayResult(0, nullptr, 0);
            ctx.renderer->shadeRayResult(child);
            out = child.result.color;
        } else {
            out = child.traceCurrentRay();
        }
    }

private:
    Vector normal, tangentU, tangentV;
    float distance = unlimited;
    bool environmentOnly;
};

Color gather(KeloContext& ctx, bool environmentOnly) {
    const KeloSequenceData& sequence = *sequenceOf(ctx);
    const bool first = ctx.giDepth == 0;
    KeloContext* child = ctx.newSpawnContext(2, Color::white(), spawnDiffuse, ctx.normal);
    child->rayType = 3;
    const int subdivs = first && ctx.rayType != 3 ? sequence.dmcGI.subdivs : 1;
    DiffuseRays rays(ctx, environmentOnly);
    Color light;
    sequence.samplingService->sample(light, &rays, ctx, *child, subdivs * subdivs, diffuseSequence);
    child->release();

    const auto& gi = sequence.gi;
    light *= first ? gi.primary_multiplier : gi.secondary_multiplier;
    if (first && (gi.saturation != 1 || gi.contrast != 1)) {
        light = mix(Color(light.intensity()), light, gi.saturation);
        for (int i = 0; i < 3; i++)
            light[i] = std::max(0.0f, (light[i] - gi.contrast_base) * gi.contrast + gi.contrast_base);
    }
    auto* surface = queryInterface<DefaultKeloSurfaceProperties>(ctx.surfaceProperties);
    return surface ? light * surface->receiveGI : light;
}

// Lambert's surface without its colour, weighted against diffuse rays as every diffuse layer does it.
class WhiteBRDF final : public BRDFSampler {
public:
    Color getDiffuseColor(Color& light) override { return std::exchange(light, Color()); }
    Color getLightMult(Color& light) override { return std::exchange(light, Color()); }
    Color eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override {
        const float cosine = std::max(0.0f, dot(L, ctx.normal)), p = lightPdf * lightPdf,
                    q = 4 * cosine * cosine;
        unshadowed = Color();
        const Color arriving = std::exchange(light, Color());
        return flags & evalDiffuseLight ? arriving * (cosine * (p / (p + q))) : Color();
    }
    void traceForward(KeloContext& ctx, int) override { ctx.result.setOpaqueBlack(); }
};

// Lights that are stored with the irradiance map answer only here.
Color storedLight(KeloContext& ctx) {
    Color sum;
    auto* lights = queryInterface<LightSelectionInterface>(sequenceOf(ctx)->lightManager);
    if (!lights) return sum;
    WhiteBRDF white;
    const int count = lights->gatherLights(ctx);
    ctx.giDepth++;
    for (int i = 0; i < count; i++) {
        Color color;
        IrradSample sample{};
        lights->getLight(ctx, i)->evalDirectLight(color, ctx, white, &sample);
        sum += color;
    }
    ctx.giDepth--;
    return sum;
}

} // namespace

void DefaultGlobalLightManager::renderBegin(KeloRenderer*) {}
void DefaultGlobalLightManager::renderEnd(KeloRenderer*) {}

int DefaultGlobalLightManager::isGatheringPoint(KeloContext& ctx) {
    const KeloSequenceData* sequence = sequenceOf(ctx);
    if (!sequence || !sequence->gi.on || ctx.rayFlags & (rayShadow | rayPhoton)) return 0;
    return ctx.giDepth == 0 || (sequence->gi.secondary_engine && ctx.giDepth <= sequence->dmcGI.depth);
}

Color DefaultGlobalLightManager::evalDiffuse(KeloContext& ctx) {
    if (!isGatheringPoint(ctx)) return {};
    Color light = gather(ctx, false);
    if (ctx.giDepth == 0 && ctx.rayType != 3) light += storedLight(ctx);
    return light;
}

Color DefaultGlobalLightManager::evalIndirect(KeloContext& ctx, const Color& weight) {
    return evalDiffuse(ctx) * weight;
}

void DefaultGlobalLightManager::evalMatte(KeloContext& ctx, Color& unshadowedGI, Color& litGI) {
    const uint32_t before = ctx.sampleDimension;
    litGI = evalDiffuse(ctx);
    const uint32_t after = std::exchange(ctx.sampleDimension, before); // the same directions again
    unshadowedGI = isGatheringPoint(ctx) ? gather(ctx, true) : Color();
    ctx.sampleDimension = after;
}

} // namespace KUtils
