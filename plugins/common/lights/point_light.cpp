// Lights that shine from a point, or for soft shadows from a small disc or shape around it.

#include "plugins/common/lights/photo_light.h"

namespace KUtils {

void PhotoPointLight::describe(Parameters& table, int flags) {
    PhotoLight::describe(table, flags);
    if (flags & withoutShadowRadius) {
        // Highlights then follow the light's shape: shade reports the direction of each drawn
        // sample, and begin leaves centerDirection unset.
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
    table.add("shadowSubdivs", shadowSubdivs, IntDefault(8, mostSubdivs),
              "The square root of the number of light samples in a pixel, for soft shadows");
    table.add("storeWithIrradianceMap", storeWithIrradianceMap, false,
              "true if the light counts as indirect light where GI is on");
}

void PhotoPointLight::renderBegin(KeloRenderer* renderer) {
    SampledLight::renderBegin(renderer);
    // Taken once per render. begin hands the same number to each of this light's samplers as their
    // sequenceID.
    samplerSetting = renderer->getSequenceData()->samplingService->newSequenceID();
}

void PhotoPointLight::frameBegin(KeloRenderer* renderer) {
    PhotoLight::frameBegin(renderer);
    // A radius texture counts as soft whatever values it holds. With hard shadows getShadowSubdivs
    // answers 0, which getSampleCount raises to one sample; 8 subdivisions give 64.
    softShadows = shadowRadiusTex || shadowRadius > 1e-6f;
}

PointShine PhotoPointLight::getShine(KeloContext& ctx) {
    const Color illumination = getIllumination(ctx);
    // Black illumination makes the whole shine black and saves the texture reads in evalColor and
    // evalShadowColor.
    if (illumination == Color()) return {};
    return {illumination, evalColor(ctx), evalShadowColor(ctx)};
}

bool PhotoPointLight::passesCutoff(KeloContext& ctx, const PointShine& shine, BRDFSampler* brdf) const {
    // Tests the light as it arrives without shadows, because begin asks before any shadow ray
    // exists.
    return mayShow(ctx, shine.illumination * shine.color, brdf);
}

std::optional<LightBounds> PhotoPointLight::getPointBounds(float halfAngle) const {
    const std::optional<float> peak = getPeakColor();
    // Without a known peak or a fixed radius no bounds can be promised, so the answer is none.
    if (!peak || shadowRadiusTex) return {};
    LightBounds bounds{.box = {}, .intensity = *peak};
    const Vector reach(shadowRadius, shadowRadius, shadowRadius);
    // The box takes in the radius around the position of each motion key: a key at x = 10 with
    // radius 2 covers 8 to 12.
    for (const TraceTransform& key : transforms) {
        bounds.box.add(Vector(key.offs) - reach);
        bounds.box.add(Vector(key.offs) + reach);
    }
    // A light with a narrow beam is taken for a flat one, which still has half its brightness at 60 degrees.
    if (halfAngle <= pi / 3 && !transforms.moving()) {
        // The third row of the inverse is the light's z axis in the world, negated because the
        // beam leaves along negative z. A moving light gets no axis, since one direction cannot
        // stand for all its keys.
        bounds.axis = -normalize0(transpose(inverseTransform.m).f[2]);
        bounds.cosSpread = 1;
    }
    return bounds;
}

// Runs before begin. The source must be a PhotoPointLight, as the cast is unchecked. The shine is
// computed once here and then serves every sample of the point.
void PhotoPointLightSampler::init(PhotoLight& source, KeloContext& ctx) {
    light = static_cast<PhotoPointLight*>(&source);
    shine = light->getShine(ctx);
}

bool PhotoPointLightSampler::begin(KeloContext& ctx, BRDFSampler* brdf, int& wanted) {
    if (!light->enabled || !light->passesCutoff(ctx, shine, brdf)) return false;

    flags = light->getSampleFlags(ctx, wanted);
    shadows = light->tracesShadows(flags);
    // The caller learns through wanted that shadow rays are needed, while the flags kept for shade
    // stay as getSampleFlags gave them.
    wanted = shadows ? flags | evalShadowRays : flags;
    sequenceID = uint32_t(light->samplerSetting);
    shadowOrigin = light->getShadowOrigin(ctx);
    if (!light->areaSpeculars) centerDirection = normalize0(light->getLightVector(ctx));
    return true;
}

KeloContext* PhotoPointLightSampler::newRay(KeloContext& ctx) {
    KeloContext* ray = ctx.newSpawnContext(shine.color, spawnLight, ctx.normal);
    ray->rayLight = light;
    return ray;
}

bool PhotoPointLightSampler::draw(KeloContext& ctx, float u, float v, LightRay& way) {
    float reach = 1 - 1e-4f; // ends before a wall that the light lies on
    const bool soft = light->softShadows;
    // Hard shadows pass 0 for u and v, so each draw asks for the same point. getShadowTarget may
    // also change reach.
    const Vector segment = light->getShadowTarget(ctx, shadowOrigin, soft ? u : 0, soft ? v : 0, reach);
    way = {shadowOrigin, segment, reach};
    direction = normalize0(segment);
    target = Vector(shadowOrigin + segment);
    // The result is kept as well as returned, because shade needs it to decide whether the sample
    // has any light.
    return aboveSurface = light->isAboveSurface(ctx, segment);
}

void PhotoPointLightSampler::shade(const Color& blocked, LightSample& out) {
    out.flags = flags;
    out.direction = light->areaSpeculars ? direction : centerDirection;
    out.point = target;
    out.diffuse = light->diffuseContribution;
    out.specular = light->specularContribution;
    // A sample below the surface still gets its flags, direction and point, but its colours are
    // left as they came.
    if (!aboveSurface) return;
    const Color visibility = shadows ? blocked.whiteComplement() : Color::white();
    const auto& [illumination, color, shadowColor] = shine;
    out.unshadowed = color * illumination;
    // Blocked light fades towards the shadow colour, not to black. With blocked 0.25, colour 1,
    // shadow colour 0.2 and illumination 2, this gives (0.2 * 0.25 + 1 * 0.75) * 2 = 1.6, against
    // 2 unshadowed.
    out.shadowed = (shadowColor * visibility.whiteComplement() + color * visibility) * illumination;
}

void PhotoPointLightSampler::getPhotonProbability(KeloContext& ctx, float& position, float& direction) {
    light->getEmissionDensity(ctx, position, direction);
}

} // namespace KUtils
