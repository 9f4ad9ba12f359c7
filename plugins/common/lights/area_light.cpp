#include "plugins/common/lights/area_light.h"

#include <kelo/fragment.h>
#include <kelo/shadedata.h>

namespace KUtils {

namespace {

// Whether the light shines on the object that the ray left.
bool isLightLinked(const KeloContext* from, const LightInterface* light) {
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

// The progressive engine traces later and goes on through the portal itself.
bool goesThroughPortal(const KeloContext& ctx, int portal) { return portal && !ctx.pathVertex; }

void setPartial(ShadeResult& result, const Color& transparency) {
    result.set(Color(), transparency, transparency.whiteComplement(), transparency);
}

} // namespace

void addPhotoAreaLightParams(KeloParameterListDesc& params, int flags) {
    addPhotoLightParams(params, 0);
    params.addParamInt("subdivs", 8);
    params.addParamBool("storeWithIrradianceMap", false);
    params.addParamBool("invisible", false);
    params.addParamBool("affectReflections", true, -1,
                        "true if the light appears in reflections and false otherwise");
    if (flags & withNoDecay) params.addParamBool("noDecay", false);
    if (flags & withDoubleSided) params.addParamBool("doubleSided", false);
    if (flags & withLightPortal)
        params.addParamInt(
            "lightPortal", 0, -1,
            "Specifies if the light is a portal light (0 - normal light, 1 - portal light, 2 - simple "
            "portal light)",
            "enum=(0:Normal light; 1:Portal Light; 2:Simple portal light)");
    params.addParamInt("objectID", 0);
}

PhotoAreaLight::PhotoAreaLight(KeloPluginDesc* desc, int flags)
    : WithInterfaces(desc, 0), constructionFlags(flags) {
    paramList.setParamCache("subdivs", &subdivs);
    paramList.setParamCache("invisible", &invisible);
    paramList.setParamCache("affectReflections", &affectReflections);
    paramList.setParamCache("noDecay", &noDecay);
    paramList.setParamCache("doubleSided", &doubleSided);
    paramList.setParamCache("lightPortal", &lightPortal);
    paramList.setParamCache("objectID", &objectID);
}

void PhotoAreaLight::renderBegin(KeloRenderer* renderer) {
    PhotoLight::renderBegin(renderer);
    const KeloSequenceData* sequence = renderer->getSequenceData();
    renderID = sequence->rayServer->newRayID();
    samplerSetting = sequence->samplingService->newSequenceID();
}

void PhotoAreaLight::frameBegin(KeloRenderer* renderer) {
    PhotoLight::frameBegin(renderer);
    lightNormal = -normalize0(transform.m.f[2]);
}

// --- light samples

KeloContext* PhotoAreaLightSampler::beginSampling(KeloContext& ctx, BRDFSampler* brdf, uint32_t& sequenceID,
                                                  int& wanted) {
    if (!light->enabled || light->leavesToIrradianceMap(ctx)) return nullptr;
    origin = light->getShadowOrigin(ctx);
    float bound = 1;
    weight = beginAreaSampling(ctx, bound);
    if (!(weight > 0)) return nullptr;

    color = light->lightPortal ? Color::white() : light->evalColor(ctx);
    Color arriving = color;
    const Color most = (brdf ? brdf->getLightMult(arriving) : color) * bound;
    if (!light->lightPortal && !(light->getExposure(ctx) * most.intensity() > light->cutoffThreshold))
        return nullptr;

    flags = light->getSampleFlags(ctx, wanted);
    shadows = light->tracesShadows(ctx, flags) || light->lightPortal; // a portal's light comes with the ray
    wanted = shadows ? flags | evalShadowRays : flags;
    sequenceID = uint32_t(light->samplerSetting);

    int kind = spawnLight;
    if (light->lightPortal) kind |= rayGI;
    if (light->lightPortal == 1 && ctx.pathVertex) kind |= rayLightInWeight;
    KeloContext* ray = ctx.newSpawnContext(2, most, kind, ctx.normal);
    ray->rayLight = light;
    return ray;
}

float PhotoAreaLightSampler::sampleLight(KeloContext& ctx, KeloContext& ray, float u) {
    hasSample = sampleArea(ctx, u, getDMCParam(ray, 1), sample);
    if (!hasSample) return 0;
    setReflectDerivs(ctx, ray, sample.direction, finite ? 2 : 1,
                     finite ? sample.segment.length() : unlimited);
    ray.rayOrigin = origin;
    ray.setDir(sample.direction);
    ray.mint = 0;
    if (!finite) {
        ray.maxt = getMaxDistance(ctx);
    } else if (goesThroughPortal(ctx, light->lightPortal)) {
        ray.maxt = unlimited;
    } else {
        ray.traceVector = sample.segment;
        ray.maxt = 1;
    }
    return shadows;
}

void PhotoAreaLightSampler::shadeSample(KeloContext& ray, LightSample& out) {
    out.flags = flags;
    out.diffuse = light->diffuseContribution;
    out.specular = light->specularContribution;
    out.direction = ray.rayDir;
    if (!hasSample) return;
    out.probLight = sample.pdf;
    out.point = sample.point;
    out.reserved = sample.normal;
    out.unshadowed = sample.color * weight;
    if (light->lightPortal) {
        const bool traced = ray.serial != 0;
        if (!traced && light->lightPortal == 2) ray.renderer->evalEnvironment(ray);
        out.shadowed = out.unshadowed;
        if (traced || light->lightPortal == 2) out.shadowed *= ray.result.color;
    } else {
        const Color blocked = shadows ? ray.result.alpha : Color();
        out.shadowed = light->evalShadowColor(ray) * blocked + out.unshadowed * blocked.whiteComplement();
    }
}

float PhotoAreaLightSampler::getShadowProbability(KeloContext& ctx, const Vector& dir, KeloContext&) {
    return light->getLightPdf(ctx.time, ctx.hitPoint, dir);
}

void PhotoAreaLightSampler::getPhotonProbability(KeloContext& ctx, float& position, float& direction) {
    light->getAreaPhotonProbability(ctx, position, direction);
}

// --- rays that meet the light

void PhotoAreaLight::shadeLightSurface(KeloContext& ctx) {
    if (ctx.rayFlags & rayPhoton) return ctx.result.setTransparent();
    if (ctx.rayFlags & rayShadow) {
        if (ctx.rayLight == this) return shadeOwnShadowRay(ctx);
        if (invisible || lightPortal) return ctx.result.setTransparent();
        return setPartial(ctx.result, getSurfaceShade(ctx).transparency);
    }

    Seen seen;
    const bool shinesBack = !(constructionFlags & withDoubleSided) || (doubleSided && !lightPortal);
    if (!shinesBack && dot(ctx.rayDir, lightNormal) > 0) {
        seen = passes;
        if (!lightPortal && !invisible && (!(ctx.rayFlags & rayGI) || isLightLinked(ctx.parent, this)))
            return setPartial(ctx.result, getSurfaceShade(ctx).transparency);
    } else {
        seen = getVisibility(ctx);
    }
    if (seen == shines)
        shadeSeen(ctx);
    else if (seen == passes && ctx.depth < ctx.renderer->getSequenceData()->options.mtl_transpMaxLevels)
        ctx.result.setTransparent();
    else
        ctx.result.setOpaqueBlack();

    if (Fragment* fragment = ctx.result.fragment)
        for (int channel : channels.all) fragment->setChannelValue(channel, &ctx.result.color);
}

PhotoAreaLight::Seen PhotoAreaLight::getVisibility(KeloContext& ctx) const {
    const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
    const bool diffuse = ctx.rayFlags & rayGI, mirrored = ctx.rayFlags & rayReflection;
    const bool linked = !(diffuse || mirrored) || isLightLinked(ctx.parent, this);
    if (ctx.flags2 & rayGI && !(lightFlags & evalDiffuseLight)) return passes;
    if (mirrored && !(affectReflections && linked)) return passes;
    if (diffuse && ctx.rayFlags & (rayReflection | rayRefraction) && sequence.noGISpecular) return blocks;
    if (diffuse) return linked ? shines : passes;
    return lightPortal || sequence.options.light_onlyGI || (invisible && !mirrored) ? passes : shines;
}

// The light itself asks what comes from the point that it sampled.
void PhotoAreaLight::shadeOwnShadowRay(KeloContext& ctx) {
    Color light;
    if (lightPortal == 2) {
        ctx.giDepth++;
        ctx.renderer->evalEnvironment(ctx);
        ctx.giDepth--;
        light = ctx.result.color;
    } else if (lightPortal && ctx.depth < 50) {
        KeloContext* behind = ctx.newSpawnContext(0, Color::white(), spawnDiffuse, ctx.rayDir);
        behind->rayFlags &= ~(rayShadow | rayKeepSubdivs);
        behind->rayType = 3;
        behind->rayProbability = getLightPdf(ctx.time, ctx.rayOrigin, ctx.rayDir);
        light = behind->traceRay(ctx.rayOrigin, ctx.traceVector, ctx.hitDistance, ctx.maxt, ctx.hitID);
        behind->release();
    }
    ctx.result.set(light, Color(), Color(), Color()); // nothing behind counts
}

void PhotoAreaLight::shadeSeen(KeloContext& ctx) {
    const double q = ctx.rayProbability, p = getLightPdf(ctx.time, ctx.rayOrigin, ctx.rayDir);
    const float share =
        q < unlimited && p > 0 ? float(q * q / (q * q + p * p)) : 1; // mirrors meet no samples
    if (lightPortal == 1) {
        setPartial(ctx.result, Color(share));
    } else if (lightPortal) {
        ctx.renderer->evalEnvironment(ctx);
        ctx.result.set(ctx.result.color * share, Color(), Color::white(), Color());
    } else {
        const SurfaceShade surface = getSurfaceShade(ctx);
        setPartial(ctx.result, surface.transparency);
        ctx.result.color = surface.emitted * share;
    }
    if (ctx.flags2 & rayReflection) ctx.result.color *= specularContribution;
    if (ctx.result.fragment) ctx.result.fragment->setValue(channelSelfIllumination, &ctx.result.color);
}

PluginInterface* AreaLightSurface::newInterface(InterfaceID id) {
    if (id == LightInterface::ID || id == RTLightInterface::ID) return light.newInterface(id);
    return WithInterfaces::newInterface(id);
}

void AreaLightSurface::setIntersectionData(const RayQuery& ray, IntersectionData& hit) {
    hit.primitive = ray.hitPrimitive;
    hit.shadeable = this;
    hit.shadeData = this;
    hit.hitFaceId = ray.hitFaceId;
    hit.hitDistance = ray.hitDistance;
    for (int i = 0; i < 3; i++) hit.point[i] = ray.origin[i] + ray.hitDistance * ray.direction[i];
    std::copy_n(ray.hitBary, 3, hit.bary);
    hit.faceIndex = int(ray.hitPrimitive->id) - firstFaceID;

    float edges[9] = {};
    Vector normal = -Vector(ray.direction);
    const uint32_t type = ray.hitPrimitive->getTypeCode();
    if (type == primitiveStaticTriangle)
        SimpleStaticTriangle::getEdges(edges, static_cast<SimpleStaticTriangle&>(*ray.hitPrimitive),
                                       ray.time);
    else if (type == primitiveMovingTriangle)
        SimpleMovingTriangle::getEdgesAtTime(edges, static_cast<SimpleMovingTriangle&>(*ray.hitPrimitive),
                                             ray.time);
    if (type != primitiveOther) normal = ray.hitPrimitive->getGeomNormal(ray);
    for (int i = 0; i < 3; i++) {
        hit.p0[i] = edges[i];
        hit.e1[i] = edges[3 + i];
        hit.e2[i] = edges[6 + i];
        hit.geomNormal[i] = hit.smoothNormal[i] = normal[i];
    }
}

} // namespace KUtils
