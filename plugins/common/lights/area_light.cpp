#include "plugins/common/lights/area_light.h"

#include <kelo/fragment.h>
#include <kelo/shade_data.h>

namespace KUtils {

namespace {

// Shadow rays end just before the light's own surface, which they need not meet, and before a wall that the
// light lies on.
constexpr double shadowReach = 1 - 1e-4;
constexpr int deepestPortal = 50;

// The leg with which the ray began, before any glass that shadow rays pass too (ownContinued).
const KeloContext& getFirstLeg(const KeloContext& ray) {
    const KeloContext* leg = &ray;
    while (leg->flags2 & ownContinued && leg->parent) leg = leg->parent;
    return *leg;
}

// The point for which the ray looks for light.
const KeloContext* getSender(const KeloContext& ray) {
    const KeloContext* step = &getFirstLeg(ray);
    if (ray.lobe == lobePortal)
        while (step->parent && !step->isShadowRay()) step = step->parent;
    return step->parent;
}

// Whether the light shines on the object that the ray left.
bool isLightLinked(const KeloContext& ray, const LightInterface* light) {
    const KeloContext* from = getSender(ray);
    if (!from || !from->shadeData) return true;
    auto* own = queryInterface<LightListInterface>(from->shadeData);
    const Table<LightInterface*>* lights = own ? own->getLightList() : nullptr;
    if (!lights) {
        auto* linker = queryInterface<LightLinkerInterface>(from->renderer);
        auto* object = queryInterface<DefaultKeloShadeData>(from->shadeData);
        if (linker && object) lights = linker->getLights(object->getRenderID());
    }
    return !lights || lights->count() < 0 ||
           std::find(lights->begin(), lights->end(), light) != lights->end();
}

bool isAtInfinity(const KeloContext& ctx) { return ctx.hitDistance >= infinitelyFar; }

// The density with which the light's samples go to the ray's hit, seen from where the ray began.
float getSampleDensity(PhotoAreaLight& light, const KeloContext& ray) {
    const TracePoint& from = getFirstLeg(ray).rayOrigin;
    const bool isBent = ray.flags2 & ownContinued && !isAtInfinity(ray);
    return light.getLightPdf(ray.time, from, isBent ? normalize0(Vector(ray.hitPoint - from)) : ray.rayDir);
}

// Render channels count light that a diffuse ray finds as direct light of the point that has sent the ray.
// The ray brings it there in the channel of the background colour.
void tellFoundLight(KeloContext& ctx) {
    if (ctx.lobe == lobeDiffuse && ctx.result.fragment)
        ctx.result.fragment->setValue(channelBackgroundColor, &ctx.result.color);
}

void letPass(KeloContext& ctx) {
    if (ctx.isShadowRay() || ctx.depth < ctx.renderer->getSequenceData()->options.mtl_transpMaxLevels)
        ctx.result.setTransparent();
    else
        ctx.result.setOpaqueBlack();
}

} // namespace

void PhotoAreaLight::describe(Parameters& table, int flags) {
    features = flags;
    PhotoLight::describe(table);
    table.add("subdivs", subdivs, IntDefault(8, mostSubdivs),
              "The square root of the number of light samples in a pixel; the render may take more");
    table.add("storeWithIrradianceMap", storeWithIrradianceMap, false,
              "true if the light counts as indirect light where GI is on");
    table.add("invisible", invisible, false, "true to hide the light itself from the camera");
    table.add("affectReflections", affectReflections, true,
              "true if the light appears in reflections and false otherwise");
    if (flags & withNoDecay)
        table.add("noDecay", noDecay, false, "true for light that is as strong far away as it is near");
    if (flags & withDoubleSided)
        table.add("doubleSided", doubleSided, false, "true if the back of the light shines too");
    if (flags & withLightPortal)
        table.add("lightPortal", lightPortal, 0,
                  "Specifies if the light is a portal light (0 - normal light, 1 - portal light, 2 - simple "
                  "portal light)",
                  "enum=(0:Normal light; 1:Portal Light; 2:Simple portal light)"_hint);
    table.add("objectID", objectID, 0, "The id that the light has in render channels");
}

void PhotoAreaLight::renderBegin(KeloRenderer* renderer) {
    PhotoLight::renderBegin(renderer);
    const KeloSequenceData* sequence = renderer->getSequenceData();
    renderID = sequence->rayServer->newRayID();
    samplerSetting = sequence->samplingService->newSequenceID();
}

void PhotoAreaLight::frameBegin(KeloRenderer* renderer) {
    PhotoLight::frameBegin(renderer);
    findable = shinesAsItLooks() && diffuseContribution == 1 && !hasShadowColor() &&
               !storeWithIrradianceMap && castsShadows;
}

// A light with render channels of its own shares nothing: its channels get only what its samples bring.
bool PhotoAreaLight::sharesWithDiffuseRays() const { return findable && channels.isEmpty(); }

// One portal sample serves all layers of a surface, so a light is shared with portals only if it treats all
// layers alike.
bool PhotoAreaLight::sharesWithPortals() const {
    return sharesWithDiffuseRays() && affectDiffuse && affectSpecular && affectReflections &&
           specularContribution == 1;
}

// --- light samples

bool PhotoAreaLightSampler::begin(KeloContext& ctx, BRDFSampler* brdf, int& wanted) {
    if (!light->enabled || light->leavesToIrradianceMap(ctx)) return false;
    origin = light->getShadowOrigin(ctx);
    float bound = 1;
    weight = beginAreaSampling(ctx, bound);
    if (!(weight > 0)) return false;

    color = light->lightPortal ? Color::white() : light->evalColor(ctx);
    Color arriving = color;
    most = (brdf ? brdf->getLightMult(arriving) : color) * bound;
    if (!light->lightPortal && !light->mayShow(ctx, most, brdf)) return false;

    flags = light->getSampleFlags(ctx, wanted);
    // The rays of a portal's samples are always traced, as they bring its light.
    shadows = light->tracesShadows(flags) || light->lightPortal;
    wanted = shadows ? flags | evalShadowRays : flags;
    sequenceID = uint32_t(light->samplerSetting);
    const float brightness = color.intensity();
    shadowTint = shadows && brightness > 0 ? light->evalShadowColor(ctx) / brightness : Color();
    foundByDiffuseRays = light->sharesWithDiffuseRays() && ctx.diffuseRaysFindLights();
    return true;
}

KeloContext* PhotoAreaLightSampler::newRay(KeloContext& ctx) {
    int kind = spawnLight;
    if (light->lightPortal) kind |= rayGI;
    KeloContext* ray = ctx.newSpawnContext(most, kind, ctx.normal);
    ray->rayLight = light;
    return ray;
}

// Takes more samples where this light makes up much of the pixel's colour: there its noise shows most, and
// further samples are cheap. Surfaces that the light grazes get fewer, but for those that the camera sees.
// Samples are spread evenly only if their number is a power of two. A full portal takes one, as each of its
// samples is a whole path. Measured by bench/efficiency.py.
int PhotoAreaLightSampler::getNumSamples(KeloContext& ctx, int) {
    constexpr float samplesOfFullView = 60, shareOfSky = 0.04f; // diffuse rays find the sky too
    constexpr float leastCosine = 0.1f; // parts of the light may stand higher than its middle
    if (light->lightPortal == fullPortal || light->noDecay) return 1;
    // subpixel_mapping maps the colours of single image samples, of which noisier ones come out darker: each
    // step in the count of light samples would show as a ring.
    if (ctx.giDepth == 0 && ctx.renderer->getSequenceData()->colorMapping.subpixel_mapping)
        return finite ? 1 : 2;
    const float cosine =
        ctx.giDepth == 0 || ctx.isUnoriented() ? 1 : std::max(leastCosine, dot(middle, ctx.normal));
    const float share = finite ? weight * cosine : shareOfSky;
    const float wanted = samplesOfFullView * share * ctx.pathWeight.intensity();
    return wanted >= 3 ? 4 : wanted >= 1 ? 2 : 1;
}

bool PhotoAreaLightSampler::draw(KeloContext& ctx, float u, float v, LightRay& way) {
    hasSample = sampleArea(ctx, u, v, sample);
    if (!hasSample) return false;
    way.origin = origin;
    way.along = finite ? sample.segment : sample.direction;
    way.reach = finite ? shadowReach : getMaxDistance(ctx);
    return true;
}

void PhotoAreaLightSampler::aim(KeloContext& ctx, KeloContext& ray, const LightRay& way) {
    PhotoLightSampler::aim(ctx, ray, way);
    ray.rayProbability = light->sharesWithPortals() ? sample.pdf : unlimited;
    if (!light->lightPortal) return;
    ray.setDir(sample.direction);
    ray.maxt = unlimited;
}

void PhotoAreaLightSampler::shade(const Color& blocked, LightSample& out) {
    out.flags = flags;
    out.diffuse = light->diffuseContribution;
    out.specular = light->specularContribution;
    if (!hasSample) return;
    out.direction = sample.direction;
    out.probLight = sample.pdf;
    out.foundByDiffuseRays = foundByDiffuseRays;
    out.point = finite ? Vector(origin + sample.segment) : sample.direction * unlimited;
    out.unshadowed = sample.color * weight;
    out.shadowed =
        shadowTint * out.unshadowed.intensity() * blocked + out.unshadowed * blocked.whiteComplement();
}

void PhotoAreaLightSampler::shadeSample(KeloContext& ray, LightSample& out) {
    shade(shadows && !light->lightPortal ? ray.result.alpha : Color(), out);
    if (!hasSample) return;
    if (!(ray.portalShare > 0)) out.foundByDiffuseRays = false;
    if (!light->lightPortal) return;
    const bool traced = ray.serial != 0;
    if (!traced && light->lightPortal == simplePortal) ray.renderer->evalEnvironment(ray);
    if (traced || light->lightPortal == simplePortal) out.shadowed *= ray.result.color;
}

int PhotoAreaLightSampler::getPortalMode() { return light->lightPortal; }

bool PhotoAreaLightSampler::isOnlyDimmed() { return !light->lightPortal && shadowTint == Color(); }

float PhotoAreaLightSampler::getShadowProbability(KeloContext& ctx, const Vector& dir, KeloContext&) {
    return light->getLightPdf(ctx.time, ctx.hitPoint, dir);
}

void PhotoAreaLightSampler::getPhotonProbability(KeloContext& ctx, float& position, float& direction) {
    light->getAreaPhotonProbability(ctx, position, direction);
}

// --- rays that meet the light

void PhotoAreaLight::shadeLightSurface(KeloContext& ctx) {
    if (ctx.rayFlags & rayPhoton) return ctx.result.setTransparent();
    if (ctx.isShadowRay() && ctx.rayLight == this) return shadeOwnShadowRay(ctx);
    if (lightPortal) return shadePortal(ctx);
    const bool isBehind = dot(ctx.rayDir, getNormal(ctx.time)) > 0;
    if (ctx.isShadowRay() || (isBehind && !shinesBack())) return shadeAsObstacle(ctx);

    const Seen seen = getVisibility(ctx, isAtInfinity(ctx));
    if (seen == shines)
        shadeSeen(ctx);
    else if (seen == blocks)
        ctx.result.setOpaqueBlack();
    else if (ctx.lobe == lobeSpecular)
        letPass(ctx);
    else // an unseen light still hides other lights from diffuse rays, as it does from shadow rays
        shadeAsObstacle(ctx);

    if (Fragment* fragment = ctx.result.fragment)
        for (int channel : channels.all) fragment->setChannelValue(channel, &ctx.result.color);
}

void PhotoAreaLight::shadeAsObstacle(KeloContext& ctx) {
    invisible ? letPass(ctx) : ctx.result.setPassing(getSurfaceShade(ctx).transparency);
}

PhotoAreaLight::Seen PhotoAreaLight::getVisibility(KeloContext& ctx, bool atInfinity) const {
    const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
    const bool indirect = ctx.rayFlags & rayGI, mirrored = ctx.rayFlags & rayReflection;
    const bool linked = !(indirect || mirrored) || isLightLinked(ctx, this);
    if (ctx.lobe != lobeSpecular && !(lightFlags & evalDiffuseLight)) return passes;
    if (mirrored && !(affectReflections && linked)) return passes;
    if (indirect && ctx.rayFlags & (rayReflection | rayRefraction) && sequence.noGISpecular) return blocks;
    if (indirect) return linked && sequence.options.light_doLights ? shines : passes;
    // Frosted glass before an invisible lamp is lit by it. Before an invisible dome it shows the background.
    const bool lightsGlass =
        ctx.rayFlags & rayGlossy && !atInfinity && lightFlags & evalSpecularLight && isLightLinked(ctx, this);
    return sequence.options.light_onlyGI || (invisible && !mirrored && !lightsGlass) ? passes : shines;
}

// Whether only the reflected rays of the point bring the light's highlights, as its samples bring none there.
// A light without highlights has none to leave.
bool PhotoAreaLight::leavesHighlightsToRays(const KeloContext& point) const {
    return lightFlags & evalSpecularLight &&
           (leavesToIrradianceMap(point) || point.surfaceFlags & surfaceMatte);
}

// The share of this light that comes with a ray which has met it. A portal has dimmed the ray by portalShare,
// which is right only for the part of the light that the portal's samples find too.
float PhotoAreaLight::getRayShare(KeloContext& ctx) {
    if (ctx.rayProbability >= unlimited) return 1; // no light sample finds what a mirror shows
    const KeloContext* sender = getSender(ctx);
    const bool isAlone = ctx.lobe == lobeSpecular && sender && leavesHighlightsToRays(*sender);
    const float density = isAlone ? 0 : getSampleDensity(*this, ctx);
    const bool competes = ctx.lobe == lobeSpecular || (ctx.lobe == lobeDiffuse && sharesWithDiffuseRays());
    const float ofRay = competes ? 1 - powerHeuristic(density, ctx.rayProbability) : 0;
    const float ofPortal = sharesWithPortals() ? powerHeuristic(ctx.portalProbability, density) : 0;
    return ofPortal + (1 - ofPortal) * ofRay / std::max(ctx.portalShare, 1e-6f);
}

void PhotoAreaLight::shadeSeen(KeloContext& ctx) {
    const SurfaceShade surface = getSurfaceShade(ctx);
    ctx.result.setPassing(invisible && ctx.lobe != lobeSpecular && !isAtInfinity(ctx) ? Color::white()
                                                                                      : surface.transparency);
    ctx.result.color = surface.emitted * getRayShare(ctx);
    if (getFirstLeg(ctx).flags2 & ownReflection) ctx.result.color *= specularContribution;
    if (ctx.result.fragment) ctx.result.fragment->setValue(channelSelfIllumination, &ctx.result.color);
    tellFoundLight(ctx);
}

// --- portals

// The ray of one of this light's own samples has arrived. A portal answers with the light that comes in
// through it; samples of other lights bring their colour themselves.
void PhotoAreaLight::shadeOwnShadowRay(KeloContext& ctx) {
    Color light;
    if (lightPortal == simplePortal) {
        ctx.giDepth++;
        ctx.renderer->evalEnvironment(ctx);
        ctx.giDepth--;
        light = ctx.result.color;
    } else if (lightPortal && ctx.depth < deepestPortal) {
        KeloContext* behind = ctx.newSpawnContext(Color::white(), spawnDiffuse, ctx.rayDir);
        behind->rayFlags &= ~(rayShadow | rayKeepSubdivs);
        behind->rayType = rayTypeDiffusePath;
        behind->lobe = lobePortal;
        behind->rayProbability = getLightPdf(ctx.time, ctx.rayOrigin, ctx.rayDir);
        if (sharesWithPortals()) behind->portalProbability = behind->rayProbability;
        // Light through a portal is direct light of the shaded point.
        if (ctx.parent) behind->pathWeight = ctx.parent->pathWeight;
        light = behind->traceRay(ctx.rayOrigin, ctx.traceVector, ctx.hitDistance, ctx.maxt, ctx.hitID);
        behind->release();
    }
    ctx.result.set(light, Color(), Color(), Color()); // the ray ends here
}

void PhotoAreaLight::shadePortal(KeloContext& ctx) {
    const auto& options = ctx.renderer->getSequenceData()->options;
    const KeloContext* sender = getSender(ctx);
    const KeloContext& point = sender ? *sender : ctx;
    const bool diffuse = ctx.isShadowRay() || ctx.lobe != lobeSpecular;
    const bool lightsDiffuse = lightFlags & evalDiffuseLight;
    const bool makesHighlights =
        getSampleFlags(point, 0) & evalSpecularLight && !leavesHighlightsToRays(point);
    const bool lights = diffuse ? lightsDiffuse : makesHighlights;
    if (!lights || !options.light_doLights || dot(ctx.rayDir, getNormal(ctx.time)) > 0 ||
        !isLightLinked(ctx, this))
        return letPass(ctx);

    const bool simple = lightPortal == simplePortal;
    const bool findsLights = !simple && sharesWithPortals();
    const float density = getSampleDensity(*this, ctx);
    float share = ctx.rayProbability < unlimited ? powerHeuristic(ctx.rayProbability, density) : 1;
    if (ctx.isShadowRay()) {
        if (simple || !sharesWithDiffuseRays()) ctx.portalShare = 0;
        return ctx.result.setPassing(Color(findsLights ? share : 1));
    }
    if (diffuse && (ctx.lobe == lobeIndirect || !sharesWithDiffuseRays())) share = 0;
    if (diffuse && simple) {
        ctx.renderer->evalEnvironment(ctx);
        ctx.result.set(ctx.result.color * share, Color(), Color::white(), Color());
        return tellFoundLight(ctx);
    }
    // The ray stays above the cutoff: it must still reach the lights that the portal's samples do not look
    // for.
    if (!diffuse && !findsLights) share = std::max(share, 2 * options.mtl_transpCutoff);
    ctx.portalProbability = findsLights ? density : 0;
    ctx.portalShare *= share;
    // Only light is dimmed: alpha is that of what lies behind.
    ctx.result.set(Color(), Color(share), Color(), Color::white());
}

PluginInterface* AreaLightSurface::newInterface(InterfaceID id) {
    if (id == LightInterface::ID || id == RTLightInterface::ID) return light.newInterface(id);
    return WithInterfaces::newInterface(id);
}

void AreaLightSurface::setIntersectionData(const RayQuery& ray, IntersectionData& hit) {
    hit.shadeable = this;
    hit.shadeData = this;
    hit.faceIndex = int(ray.hitPrimitive->id) - firstFaceID;
    const Vector facing = -Vector(ray.direction);
    if (!describeTriangle(ray, hit)) std::copy_n(&facing.x, 3, hit.geomNormal);
    std::copy_n(hit.geomNormal, 3, hit.smoothNormal);
}

} // namespace KUtils
