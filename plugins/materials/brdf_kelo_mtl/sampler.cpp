// How the layers share the light, and what they answer to it.

#include "plugins/materials/brdf_kelo_mtl/sampler.h"

#include "sdk/types/value_functions.h"

#include <kelo/fragment.h>
#include <kelo/shade_data.h>

#include <climits>

namespace KUtils {

namespace {

// The share of the light that is left for a layer below when another has taken this.
Color passBy(const Color& taken, int energyMode) {
    return energyMode ? Color(1 - taken.intensity()) : clamp(Color::white() - taken, 0, 1);
}

// Unlike giDepth, without the glossy rays that count as diffuse ones.
int countDiffuseBounces(const KeloContext& ctx) {
    int count = 0;
    for (const KeloContext* ray = &ctx; ray; ray = ray->parent)
        count += ray->rayFlags & rayGI && !(ray->rayFlags & (rayReflection | rayRefraction));
    return count;
}

} // namespace

void DRR_BRDF::initPoint(KeloContext& ctx, const KeloMtlFrame& frame, const KeloMtlPoint& values, int flags) {
    context = &ctx;
    material = &frame;
    point = &values;
    doubleSided = frame.doubleSided && !(flags & bsdfOneSided) && !values.refracts;
    const bool onBack = ctx.backSide != ctx.normalFlipped;
    side = doubleSided && onBack ? reverseSide : normalSide;
    backSide = onBack && !doubleSided;
    const bool turned = (side == reverseSide) != bool(ctx.normalFlipped);
    normal = turned ? -ctx.normal : ctx.normal;
    geomNormal = turned ? -ctx.geomNormal : ctx.geomNormal;
    isWeighed = false;
    if (point->roughness != 0) ctx.surfaceFlags |= surfaceRough;
}

// Null where no light gets in. Rays that pass such a point have gone through another layer, or a thin sheet,
// unless they come from inside, having got in elsewhere.
KeloVolume* DRR_BRDF::getVolume(KeloContext& ctx) {
    const bool isOpen = !point->refract.isBlack() || !point->transparency.isBlack() || material->translucency;
    const bool leaves = backSide && ctx.currentVolume(nullptr) == material->volume;
    return isOpen || leaves ? material->volume : nullptr;
}

void DRR_BRDF::computeWeights(KeloContext& ctx) {
    const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
    gathers = sequence.globalLightManager->isGatheringPoint(ctx);
    const float most = ctx.rayFlags & rayGI ? 0.95f : 1; // so that light dies out between white walls
    diffuseWeight = clamp(point->diffuse, 0, most);
    if (!point->matt) return weighUpperLayers(ctx, most);
    reflectWeight = refractWeight = Color();
    tracesReflection = tracesRefraction = glossyReflection = glossyRefraction = hilight = false;
}

void DRR_BRDF::weighUpperLayers(KeloContext& ctx, float most) {
    const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
    const auto& options = sequence.options;
    const bool diffuseRay = ctx.rayFlags & rayGI;
    const bool reflects = !diffuseRay || sequence.gi.reflect_caustics,
               refracts = !diffuseRay || sequence.gi.refract_caustics;
    reflectDepth = options.mtl_limitDepth ? options.mtl_maxDepth : material->reflectDepth;
    refractDepth = options.mtl_limitDepth ? options.mtl_maxDepth : material->refractDepth;
    // Diffuse bounces do not count: light that comes through double panes has four faces to pass.
    const int uncounted = diffuseRay ? countDiffuseBounces(ctx) : 0;
    refractDepth = std::min(refractDepth, INT_MAX - uncounted) + uncounted;
    reflectWeight = clamp(point->reflect, 0, most);
    refractWeight = clamp(point->refract, 0, most);
    tracesReflection = material->reflectTrace && options.mtl_reflectionRefraction && reflects;
    tracesRefraction = material->refractTrace && options.mtl_reflectionRefraction && refracts;
    glossyReflection = point->reflectGlossiness < sharpGlossiness;
    hilight = point->hilightGlossiness < sharpGlossiness && reflects;
    glossyRefraction = refracts && (!point->refract.isBlack() || material->translucency) &&
                       (material->dispersionOn || point->refractGlossiness < sharpGlossiness);
    if (glossyRefraction) {
        // The roughness of a clear object that splits colours.
        constexpr double sharpest = 0.00010001659393310547;
        // Few diffuse rays would find the sun or a small lamp behind nearly clear glass, and show it as
        // specks. Where they leave frosted glass, it is at least so rough, and lights a room softly.
        const double least = diffuseRay && backSide ? 0.375 : 0;
        const bool frosted = point->refractGlossiness < sharpGlossiness;
        const double roughness = frosted ? std::max(1.0 - point->refractGlossiness, least) : sharpest;
        refractExponent = float(1 / std::pow(roughness, 3.5) - 1);
    }

    bendNormal = getBendNormal(ctx.rayDir, normal, geomNormal);
    mirror = getMirrorDirection(ctx.rayDir, normal, geomNormal);
    setReflectivity(ctx);
    shareLight(ctx);

    const bool spreadsRays = glossyReflection && tracesReflection;
    if (reflectWeight.isBlack()) hilight = false;
    sharedDensity = spreadsRays && !hilight ? unlimited : 0; // rays alone find the lamps
    if (!spreadsRays && !hilight) return;
    const SurfaceFrame frame = getFrame(ctx);
    const ReflectionModel& model = *material->model;
    if (spreadsRays)
        reflectLobe = model.makeLobe(model.getExponent(point->reflectGlossiness), ctx.rayDir, mirror, frame);
    if (spreadsRays && point->hilightGlossiness == point->reflectGlossiness)
        hilightLobe = reflectLobe;
    else if (hilight)
        hilightLobe = model.makeLobe(model.getExponent(point->hilightGlossiness), ctx.rayDir, mirror, frame);
    const bool sharper = spreadsRays && point->hilightGlossiness > point->reflectGlossiness;
    if (hilight && (sharper || !tracesReflectionFrom(ctx))) // alone, highlights bring what rays would
        sharedDensity = model.getSharedDensity(hilightLobe);
}

// How much a body reflects that bends light by fresnelIor, whichever way the ray goes on here: straight,
// where the material is thin glass or half transparent.
float DRR_BRDF::getReflectedShare(const Vector& in, float fresnelIor) const {
    if (fresnelIor == ior) return getFresnel(in, bendNormal, refracted, ior);
    const Vector outside = backSide ? -refracted : in;
    return getFresnel(outside, bendNormal, refractDirection(outside, bendNormal, fresnelIor).dir, fresnelIor);
}

// Finds where the ray would go on inside, and from that how much the surface reflects at this angle.
void DRR_BRDF::setReflectivity(KeloContext& ctx) {
    const std::optional<float> outerIor = ctx.getOuterIOR(backSide);
    const float fresnelIor = outerIor ? point->fresnelIor / *outerIor : 1;
    ior = outerIor ? point->ior / *outerIor : 1;

    refracted = -bendNormal;
    totalReflection = false;
    if (lengthSqr(refractWeight) > 1e-6 || material->fresnel) {
        const RefractedDirection ray = refractDirection(ctx.rayDir, bendNormal, ior);
        refracted = ray.dir;
        totalReflection = ray.totalReflection;
    }
    if (!totalReflection) {
        if (backSide && !material->reflectOnBack)
            reflectWeight = Color();
        else if (material->fresnel)
            reflectWeight *= std::clamp(getReflectedShare(ctx.rayDir, fresnelIor), 0.0f, 1.0f);
    } else if (material->dispersionOn) {
        reflectWeight = Color();
    } else {
        ior = 1;
        reflectWeight = Color();
        if (ctx.depth >= refractDepth) return;
        // Total reflection: all the light that would leave stays inside.
        std::swap(reflectWeight, refractWeight);
        reflectDepth = refractDepth;
        tracesReflection = tracesRefraction;
        glossyReflection = hilight = false;
    }
}

// Reflection comes first, then refraction, and the diffuse layer has the rest.
void DRR_BRDF::shareLight(KeloContext& ctx) {
    const int mode = material->energyMode;
    // After a total reflection, the reflected light is what the refraction has left inside.
    const bool reflects = totalReflection ? material->refractTrace : material->reflectTrace;
    if (reflects) refractWeight *= passBy(reflectWeight, mode);

    const int translucent = material->translucency;
    if (backSide && (translucent == translucencyInward || (translucent && !(ctx.rayFlags & rayInside)))) {
        const Color light = clamp(point->translucency, 0, 1);
        const float through = translucent == translucencyInward || translucent == translucencyMatt
                                  ? 0
                                  : point->refractGlossiness;
        reflectWeight = Color();
        diffuseWeight = light * (1 - through);
        refractWeight = light * through;
    } else {
        Color above;
        if (reflects) above += reflectWeight;
        if (material->refractTrace) above += refractWeight;
        diffuseWeight *= passBy(above, mode);
    }
}

// The normal and, along the surface, the directions of the brushing.
SurfaceFrame DRR_BRDF::getFrame(KeloContext& ctx) const {
    const Vector n = backSide ? -normal : normal; // towards the ray
    Vector u(1, 0, 0), v(0, 1, 0);
    const float a = point->anisotropy;
    if (std::abs(a) < 1e-12f || std::abs(a) >= 0.999999f) return makeEvenFrame(n);
    if (material->anisotropyDerivation == 0) {
        if (auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance)) {
            const Matrix axes = Matrix::identity();
            const int wanted = material->anisotropyAxis, axis = wanted == 0 || wanted == 1 ? wanted : 2;
            const Vector along = object->objectToWorldVector(ctx, axes.f[axis]),
                         other = object->objectToWorldVector(ctx, axes.f[axis == 0 ? 1 : 0]);
            u = cross(n, getGrooves(n, along, other));
            v = cross(u, n);
        }
    } else if (material->anisotropyDerivation == 1 && material->uvwGen) {
        bool valid = true;
        const Temporarily interpolated(ctx.rayFlags, ctx.rayFlags | rayFrameInterpolated);
        const Transform toUVW = material->uvwGen->getUVWTransform(ctx, valid);
        if (valid) {
            const Matrix mapping = inverse0(toUVW.m);
            u = cross(n, getGrooves(n, mapping.f[1], mapping.f[0]));
            v = cross(n, u);
        }
    }
    return makeBrushedFrame(u, v, n, a, point->rotation * (pi / 180));
}

// --- light

float DRR_BRDF::evalDiffuse(const Vector& L, float lightPdf) const {
    const float cosine = dot(normal, L);
    if (!(cosine > 0)) return 0;
    const float smooth = 1 - point->roughness;
    const float answer = (smooth == 1 ? cosine : std::pow(cosine, smooth)) * (1 + smooth) / 2;
    return gathers ? answer * powerHeuristic(lightPdf, 2 * cosine) : answer;
}

float DRR_BRDF::evalHilight(KeloContext& ctx, const Vector& L, float lightPdf) const {
    if (!hilight) return 0;
    float density = material->model->getDensityAbove(hilightLobe, getGround(ctx), L, lightPdf);
    const float cosine = std::max(0.0f, dot(normal, L)), soften = material->hilightSoften;
    if (soften > 0 && cosine < soften && material->brdfType != keloReflection) density *= cosine / soften;
    return weighHilight(density, lightPdf, sharedDensity);
}

// Whether light samples find lamps behind frosted glass, as its rays do where they leave it. With
// refractAffectShadows, only those that the surface before the glass has not found through it.
bool DRR_BRDF::samplesLightsBehind(const KeloContext& ctx) const {
    return glossyRefraction && point->refractGlossiness < sharpGlossiness && backSide && !totalReflection &&
           ctx.depth < refractDepth && (!material->refractAffectShadows || ctx.rayProbability >= unlimited);
}

// The highlight of a light behind frosted glass.
float DRR_BRDF::evalRefractedLight(const KeloContext& ctx, const Vector& L, float lightPdf) const {
    const float cosine = dot(normal, L);
    if (!samplesLightsBehind(ctx) || refractWeight.intensity() <= 1e-6f || !(cosine > 0)) return 0;
    if (material->dispersionOn && lightPdf < unlimited) return 0; // the rays alone show it in its colours
    double density =
        std::pow(std::max(0.0, double(dot(L, refracted))), double(refractExponent)) * (refractExponent + 1.0);
    if (cosine < 0.1f) density *= cosine * 10;
    return weighHilight(density, lightPdf);
}

Color DRR_BRDF::eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
                     int flags) {
    Color answer;
    weigh();
    if (flags & evalDiffuseLight) answer += diffuseWeight * evalDiffuse(L, lightPdf);
    if (!point->matt && flags & evalSpecularLight && !(ctx.rayFlags & rayNoSpecular)) {
        answer += reflectWeight * evalHilight(ctx, L, lightPdf);
        answer += refractWeight * evalRefractedLight(ctx, L, lightPdf);
    }
    answer *= light;
    light *= point->transparency;
    unshadowed *= point->transparency;
    return answer;
}

Color DRR_BRDF::getDiffuseColor(Color& light) {
    weigh();
    const Color answer = diffuseWeight * light;
    light *= point->transparency;
    return answer;
}

Color DRR_BRDF::getLightMult(Color& light) {
    weigh();
    Color answer = diffuseWeight;
    if (point->hilightGlossiness < 0.999999f) answer += reflectWeight;
    if (point->refractGlossiness < 0.999999f) answer += refractWeight;
    answer *= light;
    light *= point->transparency;
    return answer;
}

Color DRR_BRDF::getSelfIllumination(KeloContext& ctx) {
    const bool hidden = !doubleSided && ctx.backSide;
    return hidden || (ctx.giDepth && !material->selfIlluminationGI) ? Color() : point->selfIllumination;
}

// With refractAffectShadows a refracting object lets shadow rays through, as if it did not bend the light.
Color DRR_BRDF::getTransparency(KeloContext& ctx) {
    if (!(ctx.rayFlags & rayShadow) || !material->refractAffectShadows) return point->transparency;
    Color reflected = point->reflect;
    if (material->fresnel) {
        const Vector n = ctx.backSide ? -ctx.normal : ctx.normal;
        const RefractedDirection ray = refractDirection(ctx.rayDir, n, point->fresnelIor);
        if (!ray.totalReflection)
            reflected *= std::clamp(getFresnel(ctx.rayDir, n, ray.dir, point->fresnelIor), 0.0f, 1.0f);
    }
    const Color through = point->refract * passBy(reflected, material->energyMode);
    return through + point->transparency;
}

// --- one ray for the whole surface

bool DRR_BRDF::drawsRay() {
    const bool fades =
        material->dimDistanceOn || material->reflectMap.on || !material->reflectExitColor.isBlack();
    if (point->refract.isBlack() && !fades) return !material->translucency;
    weigh();
    return point->matt ||
           (refractWeight.isBlack() && !material->translucency && !(tracesReflection && fades));
}

// Each layer's chance follows its share of what they reflect.
KeloContext* DRR_BRDF::drawRay(KeloContext& ctx) {
    weigh();
    if (point->matt || !tracesReflectionFrom(ctx)) return ctx.newDiffuseRay(diffuseWeight);
    // Reflected rays may meet lamps, of whose diffuse light the lamps' own samples bring most: so more of
    // them are sent.
    constexpr float brighter = 3;
    const float reflected = reflectWeight.intensity() * brighter,
                chance = reflected / (reflected + diffuseWeight.intensity());
    const float u = chance < 1 ? ctx.getDMCValue() : 0;
    if (!(u < chance)) return ctx.newDiffuseRay(diffuseWeight / (1 - chance));
    KeloContext* ray = spawnReflection(ctx, rayEnvironment);
    Color tint;
    if (!aimReflection(ctx, *ray, getDMCParam(*ray, 0), tint)) {
        ray->release();
        return nullptr;
    }
    ray->weight /= chance;
    ray->pathWeight /= chance;
    return ray;
}

// --- the whole surface

namespace {

void write(Fragment& receiver, int channel, const Color& value) { receiver.setValue(channel, &value); }

} // namespace

void DRR_BRDF::traceForward(KeloContext& ctx, int doDiffuse) {
    weigh();
    Fragment* receiver = ctx.result.fragment;
    Background behindReflection, behindRefraction;
    Color reflectAlpha;
    const bool wantsAlpha = receiver && receiver->getValuePtr(channelReflectionAlpha);
    Color reflection, refraction;
    if (!point->matt) {
        reflection = computeReflection(ctx, behindReflection, wantsAlpha ? &reflectAlpha : nullptr);
        refraction = computeRefraction(ctx, behindRefraction);
    }
    const Color shine = getSelfIllumination(ctx);
    Color total = reflectWeight * reflection + refractWeight * refraction + shine;
    if (doDiffuse) total += ctx.reflectDiffuse(diffuseWeight, point->transparency);

    if (receiver) {
        write(*receiver, channelReflection, reflectWeight * reflection);
        write(*receiver, channelReflectionFilter, reflectWeight);
        write(*receiver, channelRawReflection, reflection);
        if (wantsAlpha) write(*receiver, channelReflectionAlpha, reflectAlpha);
        if (ctx.depth == 0) {
            write(*receiver, channelRefraction, refractWeight * refraction);
            write(*receiver, channelRefractionFilter, refractWeight);
            write(*receiver, channelRawRefraction, refraction);
            writeBumpNormal(ctx, normal, 1 - point->transparency.intensity());
            write(*receiver, channelReflectionGlossiness, Color(point->reflectGlossiness));
            write(*receiver, channelHighlightGlossiness, Color(point->hilightGlossiness));
            write(*receiver, channelRefractionGlossiness, Color(point->refractGlossiness));
            write(*receiver, channelSelfIllumination, shine);
        }
    }

    const Color& passing = point->transparency;
    ctx.result.set(total, passing, clamp(Color::white() - passing, 0, 1), passing);
    const bool alphaOfReflection = material->reflectAffectAlpha,
               alphaOfRefraction = material->refractAffectAlpha;
    if (ctx.isOnDiffusePath() || ctx.giDepth || !(alphaOfReflection || alphaOfRefraction)) return;
    Color background;
    auto showBackground = [&](const Background& behind) {
        background += behind.share;
        ctx.result.backdrop += behind.light;
    };
    if (alphaOfReflection) showBackground(behindReflection);
    if (alphaOfRefraction) showBackground(behindRefraction);
    ctx.result.alpha = clamp(Color::white() - background, 0, 1);
    ctx.result.alphaTransparency = Color();
}

} // namespace KUtils
