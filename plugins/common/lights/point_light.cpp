#include "plugins/common/lights/photo_light.h"

namespace KUtils {

void PhotoPointLight::describe(Parameters& table, int flags) {
    PhotoLight::describe(table, flags);
    if (flags & withoutShadowRadius) {
        areaSpeculars = 1;
    } else {
        table.add("shadowRadius", shadowRadius, 0,
                  "The size of the light; 0.0 is a point light, larger values produces soft (area) shadows");
        table.add("shadowRadius_tex", shadowRadiusTex, noDefault,
                  "A float texture that if present will override the shadows radius parameter");
        table.add("areaSpeculars", areaSpeculars, false,
                  "If true, the hilights will match the shape of the light; if false, hilights will always "
                  "be calculated as from a point light");
    }
    table.add("shadowSubdivs", shadowSubdivs, 8);
    table.add("storeWithIrradianceMap", storeWithIrradianceMap, false);
}

void PhotoPointLight::renderBegin(KeloRenderer* renderer) {
    SampledLight::renderBegin(renderer);
    samplerSetting = renderer->getSequenceData()->samplingService->newSequenceID();
}

void PhotoPointLight::frameBegin(KeloRenderer* renderer) {
    PhotoLight::frameBegin(renderer);
    softShadows = shadowRadiusTex || shadowRadius > 1e-6f;
}

void PhotoPointLightSampler::init(PhotoLight& source, KeloContext& ctx) {
    light = static_cast<PhotoPointLight*>(&source);
    illumination = light->getIllumination(ctx);
    color = source.evalColor(ctx);
    shadowColor = source.evalShadowColor(ctx);
}

KeloContext* PhotoPointLightSampler::beginSampling(KeloContext& ctx, BRDFSampler*, uint32_t& sequenceID,
                                                   int& wanted) {
    const float brightness = (illumination * color).intensity();
    if (!light->enabled || !(light->getExposure(ctx) * brightness > light->cutoffThreshold)) return nullptr;

    flags = light->getSampleFlags(ctx, wanted);
    shadows = light->tracesShadows(ctx, flags);
    wanted = shadows ? flags | evalShadowRays : flags;
    sequenceID = uint32_t(light->samplerSetting);
    shadowOrigin = light->getShadowOrigin(ctx);
    if (!light->areaSpeculars) centerDirection = normalize0(light->getLightVector(ctx));

    KeloContext* ray = ctx.newSpawnContext(light->softShadows ? dimensionsSpread : dimensionsSharp, color,
                                           spawnLight, ctx.normal);
    ray->rayLight = light;
    return ray;
}

float PhotoPointLightSampler::sampleLight(KeloContext& ctx, KeloContext& ray, float u) {
    float reach = 1;
    const bool soft = light->softShadows;
    const Vector segment =
        light->getShadowTarget(ctx, shadowOrigin, soft ? u : 0, soft ? getDMCParam(ray, 1) : 0, reach);
    aboveSurface = light->isAboveSurface(ctx, segment);
    ray.rayOrigin = shadowOrigin;
    ray.rayDir = normalize0(segment);
    ray.traceVector = segment;
    ray.mint = 0;
    ray.maxt = reach;
    setReflectDerivs(ctx, ray, ray.rayDir, 2, segment.length() * reach);
    return aboveSurface && shadows;
}

void PhotoPointLightSampler::shadeSample(KeloContext& ray, LightSample& out) {
    out.flags = flags;
    out.direction = light->areaSpeculars ? ray.rayDir : centerDirection;
    out.point = Vector(ray.rayOrigin + ray.traceVector);
    out.diffuse = light->diffuseContribution;
    out.specular = light->specularContribution;
    if (!aboveSurface) return;
    const Color visibility = shadows ? ray.result.alpha.whiteComplement() : Color::white();
    out.unshadowed = color * illumination;
    out.shadowed = (shadowColor * visibility.whiteComplement() + color * visibility) * illumination;
}

void PhotoPointLightSampler::getPhotonProbability(KeloContext& ctx, float& position, float& direction) {
    light->getEmissionDensity(ctx, position, direction);
}

} // namespace KUtils
