/*
 * Computes what one reflecting layer adds at a shaded point and how much light it leaves for what
 * lies below. init has to run first, since it resets the state and fixes share and passThrough;
 * setPoint then turns glossiness into exponents and lobes, which the light and ray methods read.
 * Lamps are answered in eval, the rest through getNewContext, which opens a child ray, and
 * setupContext, which aims it. Both ways weigh their result with sharedDensity, which setPoint
 * chooses.
 */
#include "plugins/materials/brdf_reflection/reflection_sampler.h"

#include "sdk/types/value_functions.h"

#include <kelo/fragment.h>

namespace KUtils {

constexpr int reflectionSequence = 0x5EF1EC70;

// Resets what setPoint may leave untouched, as setPoint can return early. At the last depth the
// answer can still be true although reflects is false, because traceForward then needs the
// exitColor that setPoint supplies.
bool ReflectionBRDF::init(KeloContext& ctx, const ReflectionSettings& frame, const Color& reflected,
                          int flags) {
    settings = &frame;
    model = ReflectionModel::get(frame.type);
    face(ctx, flags);
    share = clamp(reflected, 0, 1);
    passThrough = frame.traceReflections ? share.whiteComplement() : Color::white();
    affectAlpha = frame.affectAlpha;
    filter = exitColor = Color();
    hilightExponent = reflectionExponent = sharp;
    sharedDensity = 0;
    numSamples = 0;
    map = nullptr;

    const bool shows = !ctx.isShadowRay() && mayReflect(ctx) && (frame.backSide || !ctx.backSide);
    atLastDepth = ctx.depth >= getMaxDepth(*ctx.renderer->getSequenceData(), frame.traceDepth);
    reflects = shows && !atLastDepth;
    return shows;
}

void ReflectionBRDF::setPoint(KeloContext& ctx, const ReflectionPoint& point) {
    filter = clamp(point.color * share, 0, 1) * getCausticShare(ctx);
    exitColor = point.exitColor;
    // Both exponents stay at sharp here, so an anisotropy of almost 1 or -1 gives a plain mirror
    // without highlights.
    if (!reflects || std::abs(point.anisotropy) > 0.999999f) return;
    hilightExponent = remapGlossiness(point.hilightGlossiness);
    reflectionExponent = remapGlossiness(point.reflectionGlossiness);
    if (hilightExponent == sharp && reflectionExponent == sharp) return;

    const SurfaceFrame frame = buildAnisotropicFrame(ctx, point);
    hilightLobe = reflectionLobe = model->makeLobe(reflectionExponent, ctx.rayDir, mirror, frame);
    hilightLobe.exponent = hilightExponent;
    const bool sendsRays = settings->traceReflections && settings->subdivs;
    // sharedDensity stays 0 when rays are sent and the highlight is no glossier than the
    // reflection. With a glossiness of 0.9 for highlights and 0.8 for reflections it comes from
    // the highlight lobe, as it does when no rays are sent.
    if (hilightExponent == sharp)
        sharedDensity = unlimited; // rays alone find the lamps
    else if (!sendsRays || point.hilightGlossiness > point.reflectionGlossiness)
        sharedDensity = model->getSharedDensity(hilightLobe);
    if (reflectionExponent == sharp) return;
    // Reached only by glossy reflections: 8 subdivs give 64 samples, while a mirror keeps the 0
    // from init.
    numSamples = settings->subdivs * settings->subdivs;
    map = onMatte ? nullptr : settings->map.get(ctx);
    mapExponent = reflectionExponent;
}

// Negative glossiness counts as 0; a value above the limit, or one that is not a number, gives
// sharp. So 0.9995 is a mirror for wardReflection and a narrow lobe for the other types.
float ReflectionBRDF::remapGlossiness(float glossiness) const {
    const float sharpest = settings->type == wardReflection ? 0.999f : 0.9999f;
    return glossiness <= sharpest ? model->getExponent(std::max(glossiness, 0.0f)) : sharp;
}

SurfaceFrame ReflectionBRDF::buildAnisotropicFrame(KeloContext& ctx, const ReflectionPoint& point) const {
    // The comparison is negated so that an anisotropy that is not a number gets the even frame
    // too.
    if (!(std::abs(point.anisotropy) >= 1e-6f)) return makeEvenFrame(normal);
    // Also the direction that remains when brushing gives no valid transform.
    Vector grooves(0, 0, 1);
    if (settings->brushing) {
        bool valid = true;
        const Temporarily interpolated(ctx.rayFlags, ctx.rayFlags | rayFrameInterpolated);
        const Transform toUVW = settings->brushing->getUVWTransform(ctx, valid);
        if (valid) {
            const Matrix mapping = inverse0(toUVW.m);
            grooves = getGrooves(normal, mapping.f[1], mapping.f[0]);
        }
    }
    // The second cross product is the part of grooves that lies in the surface, so grooves need
    // not be at right angles to the normal.
    const Vector across = cross(normal, grooves);
    return makeBrushedFrame(across, cross(across, normal), normal, point.anisotropy, point.rotation);
}

// --- light

Color ReflectionBRDF::getDiffuseColor(Color& light) {
    light *= getLightBelow();
    return {};
}

Color ReflectionBRDF::getLightMult(Color& light) {
    // The answer has to be taken before light is dimmed, because light then goes on to what lies
    // below.
    const Color answer = reflects ? light * filter : Color();
    light *= getLightBelow();
    return answer;
}

Color ReflectionBRDF::eval(KeloContext& ctx, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
                           int flags) {
    Color answer;
    if (hilightExponent != sharp && flags & evalSpecularLight && !(ctx.rayFlags & rayNoSpecular)) {
        float density = model->getDensityAbove(hilightLobe, getGround(), L, lightPdf);
        const float cosine = std::max(0.0f, dot(L, normal));
        // Fades the highlight towards grazing light: at a cosine of 0.05 and a soften of 0.1 the
        // density is halved. A soften of 0 never meets the condition, so nothing is divided by
        // zero.
        if (cosine < settings->soften) density *= cosine / settings->soften;
        answer = light * filter * weighHilight(density, lightPdf, sharedDensity);
    }
    // Done even when no highlight was computed, since the layer takes its share from the light
    // below either way.
    light *= getLightBelow();
    unshadowed *= getLightBelow();
    return answer;
}

// --- rays

void ReflectionBRDF::traceForward(KeloContext& ctx, int doDiffuse) {
    if (settings->traceReflections && atLastDepth) return storeTraceResult(ctx, exitColor);
    ReflectingLayer::traceForward(ctx, doDiffuse);
    if (settings->type == phongReflection) return;
    writeChannel(ctx, channelReflectionGlossiness, reflectionExponent);
    writeChannel(ctx, channelHighlightGlossiness, hilightExponent);
}

// At the last depth a black exitColor needs no storing, so the answer may still be true; drawRay
// then returns null because reflects is false.
bool ReflectionBRDF::drawsRay() {
    const bool ends = settings->traceReflections && atLastDepth && !exitColor.isBlack();
    return !ends && !settings->dimOn && !map;
}

KeloContext* ReflectionBRDF::drawRay(KeloContext& ctx) {
    int sequenceID = 0;
    KeloContext* sent = getNewContext(ctx, sequenceID, specularRaysOnly);
    // A direction below the ground makes setupContext return 0. The child is then released here,
    // so the caller gets either a ray that is ready or null.
    if (!sent || setupContext(ctx, *sent, getDMCParam(*sent, 0), specularRaysOnly) != 0) return sent;
    sent->release();
    return nullptr;
}

KeloContext* ReflectionBRDF::getNewContext(KeloContext& ctx, int& sequenceID, int kind) {
    if (kind == noRays || !settings->traceReflections || !reflects || !settings->subdivs) return nullptr;
    sequenceID = reflectionSequence;
    if (reflectionExponent == sharp) return sendRay(ctx, spawnMirror, settings->cutoff);

    uint32_t flags = spawnGlossyReflection;
    const int asGI = settings->glossyAsGI;
    if (asGI == glossyAlwaysGI || (asGI == glossyOnGIRays && ctx.rayFlags & rayGI)) flags |= rayGI;
    if (asGI != glossyNeverGI && !ctx.renderer->getSequenceData()->gi.reflect_caustics)
        flags |= rayNoSpecular;
    return sendRay(ctx, flags, settings->cutoff);
}

float ReflectionBRDF::setupContext(KeloContext& ctx, KeloContext& child, float u, int) {
    LobeSample sample = {mirror, unlimited};
    float distance = settings->dimOn ? settings->dimDistance : unlimited;
    if (reflectionExponent != sharp) {
        sample = model->sample(reflectionLobe, u, getDMCParam(child, 1));
        if (!model->keepAbove(reflectionLobe, getGround(), sample)) return 0;
        // With a dimDistance of 10 and a dimFalloff of 0.4, a drawn 0.5 ends the ray at 10 * (1 -
        // 0.2) = 8.
        if (settings->dimOn) distance *= 1 - getDMCParam(child, 2) * settings->dimFalloff;
    }
    setReflectDerivs(ctx, child, sample.dir, mirroredRays, distance);
    child.copyRayState(ctx);
    child.setDir(sample.dir);
    child.rayProbability = getRayDensity(sample, sharedDensity);
    return 1;
}

// A mirror fades into the environment before dimDistance, where it ends. Glossy rays end at distances drawn
// by chance instead.
Color ReflectionBRDF::getColor(KeloContext&, const Color& traced) {
    if (!settings->dimOn || reflectionExponent != sharp || !ray->hasHit()) return traced;
    const float band = settings->dimFalloff * settings->dimDistance;
    const float left = settings->dimDistance - float(ray->hitDistance);
    // With a dimDistance of 10 and a dimFalloff of 0.5 the band is 5. A hit at 4 leaves 6 and is
    // returned unchanged; a hit at 8 leaves 2, so the traced color counts for 0.4 and the
    // environment for 0.6. A band of almost 0 returns early, as it could not be divided by.
    if (band <= 1e-6f || left >= band) return traced;
    return mix(getEnvironmentBehind(*ray) * ray->weight, traced, left / band);
}

Color ReflectionBRDF::getAlpha(KeloContext& ctx, const Color& traced) {
    coverMatte(ctx, filter * traced);
    const bool keepsOwn = ctx.rayFlags & rayGlossy || settings->type == phongReflection;
    // The layer's own alpha is what it does not let through: a passThrough of 0.7 gives 0.3, and
    // highlights without traced reflections give 0.
    return keepsOwn ? passThrough.whiteComplement() : ReflectingLayer::getAlpha(ctx, traced);
}

} // namespace KUtils
