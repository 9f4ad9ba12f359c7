/*
 * Sends light through glass at one point, be it clear, frosted or split by wavelength. init copies
 * what the point needs; getNewContext then usually calls bend, which leaves the relative index,
 * the normals and the unscattered ray in the sampler, and setupContext reads these to aim a child.
 * So init has to run before getNewContext, and getNewContext before setupContext. Light that goes
 * straight on is kept apart, in passThrough.
 */
#include "plugins/materials/brdf_refraction/glass_sampler.h"

#include "plugins/common/materials/reflection_lobes.h"
#include "plugins/common/spectrum.h"
#include "sdk/types/value_functions.h"

#include <kelo/fragment.h>

namespace KUtils {

constexpr int glassSequence = 0x61A55000, deepestRefraction = 149;
constexpr float sharpestGlossiness = 0.9999f;

// Returns -1 for clear glass, and also for a glossiness that is not a number, because the
// comparison is negated. So 0.99995 gives -1, while -0.2 is treated as 0.
float getGlassExponent(float glossiness) {
    if (!(glossiness <= sharpestGlossiness)) return -1;
    return ReflectionModel::get(phongReflection)->getExponent(std::max(glossiness, 0.0f));
}

void MyGlossyGlassBRDF::init(KeloContext& ctx, const GlassSettings& frame, const GlassPoint& point) {
    settings = &frame;
    passThrough = clamp(point.transparency, 0, 1);
    // A color of 0.8 at a transparency of 0.25 gives 0.8 * 0.75 = 0.6, before the caustic share.
    // If that share is 1, a shadow ray with affectShadows passes 0.25 + 0.6 = 0.85.
    filter = clamp(point.color * passThrough.whiteComplement(), 0, 1) * getCausticShare(ctx);
    affectAlpha = frame.affectAlpha ? alphaTraced : alphaOpaque;
    ownIor = point.ior;
    iorVaries = point.iorVaries;
    exponent = getGlassExponent(point.glossiness);
    disperses = frame.dispersionOn && frame.abbe > 0;
    numSamples = frame.subdivs * frame.subdivs;
    bends = ctx.depth < getMaxDepth(*ctx.renderer->getSequenceData(), frame.traceDepth);
    // With affectShadows, the glass casts its shadow as if it did not bend the light.
    if (frame.affectShadows && ctx.isShadowRay()) passThrough += filter;
    // Rays that carry rayRefraction report no channels: getRenderChannels returns null for them.
    writeChannels = !(ctx.rayFlags & rayRefraction);
    sharp.totalReflection = false;
    map = exponent >= 0 ? frame.map.get(ctx) : nullptr;
    mapExponent = exponent;
}

Color MyGlossyGlassBRDF::getLightMult(Color& light) {
    light *= passThrough;
    return {};
}

Color MyGlossyGlassBRDF::eval(KeloContext&, const Vector&, Color& light, Color& unshadowed, float, int) {
    unshadowed *= passThrough;
    return getDiffuseColor(light);
}

const RenderChannelsInfo* MyGlossyGlassBRDF::getRenderChannels() {
    return writeChannels ? &RenderChannelsInfo::refractChannels : nullptr;
}

// Divides the index of the glass by that of what surrounds it: 1.5 within a medium of 1.2 gives
// 1.25. Without a volume ownIor is used as it is, and an unknown surrounding index gives 1, which
// does not bend the ray.
float MyGlossyGlassBRDF::relativeIor(KeloContext& ctx) const {
    if (!ctx.volume) return ownIor;
    // A back side means that the ray leaves, unless the normal is flipped, which swaps the two.
    const bool leaves = ctx.backSide != ctx.normalFlipped;
    const bool isSinglePane = leaves && !ctx.currentVolume(nullptr); // the ray has never entered an object
    if (isSinglePane) return 1;
    const std::optional<float> outer = ctx.getOuterIOR(leaves);
    return outer ? (iorVaries ? ownIor : ctx.volume->getIOR(ctx)) / *outer : 1;
}

void MyGlossyGlassBRDF::bend(KeloContext& ctx) {
    ior = relativeIor(ctx);
    // Zero, negative numbers and results that are not a number fail this test too, and leave the
    // ray unbent.
    if (!(ior > 1e-6f && ior < 1e6f)) ior = 1;
    geomNormal = ctx.normalFlipped ? -ctx.geomNormal : ctx.geomNormal;
    normal = getBendNormal(ctx.rayDir, ctx.normalFlipped ? -ctx.normal : ctx.normal, geomNormal);
    sharp = refractWithDerivatives(ctx.rayDir, normal, ior, ctx.dDdx, ctx.dDdy);
}

void MyGlossyGlassBRDF::traceForward(KeloContext& ctx, int doDiffuse) {
    if (!bends && (settings->exitColorOn || !settings->reflectExitColor.isBlack())) {
        // bend runs first because totalReflection decides which exit color applies. With no exit
        // color in use the code goes on below instead, and getNewContext lets the ray pass unbent.
        bend(ctx);
        const bool shows = settings->traceRefractions && settings->exitColorOn;
        return storeTraceResult(ctx, sharp.totalReflection ? settings->reflectExitColor
                                     : shows               ? settings->refractExitColor
                                                           : Color());
    }
    TracedLayer::traceForward(ctx, doDiffuse);
    writeChannel(ctx, channelRefractionGlossiness, exponent);
}

int MyGlossyGlassBRDF::getNumSamples(KeloContext& ctx, int flags) {
    // Without spreading, the rays would all take the direction in sharp, so more than one would
    // add nothing.
    return spreads() ? TracedLayer::getNumSamples(ctx, flags) : 0;
}

KeloContext* MyGlossyGlassBRDF::getNewContext(KeloContext& ctx, int& sequenceID, int kind) {
    // Beyond the maximum depth rays still go straight on, so this fixed limit is what ends a long
    // row of surfaces: a context at depth 149 still sends a ray, one at 150 does not.
    if (kind == noRays || !settings->traceRefractions || !mayRefract(ctx) || ctx.depth > deepestRefraction)
        return nullptr;
    if (bends)
        bend(ctx);
    else
        sharp = {ctx.rayDir, ctx.dDdx, ctx.dDdy, false};

    sequenceID = glassSequence;
    const uint32_t flags = sharp.totalReflection        ? spawnMirror
                           : spreads() && exponent >= 0 ? spawnGlossyRefraction
                                                        : spawnRefraction;
    return spawn(ctx, flags, sharp.dir, settings->cutoff);
}

float MyGlossyGlassBRDF::setupContext(KeloContext& ctx, KeloContext& child, float u, int) {
    const std::optional<Vector> dir = !spreads()  ? sharp.dir
                                      : disperses ? sampleDispersed(ctx, child, u)
                                                  : sampleFrosted(ctx, child, u);
    if (!dir) return 0;
    // Transparent shadows let light samples pass this surface, so the ray meets lights as the ray before it
    // would have.
    if (settings->affectShadows) child.continueRay(ctx);
    child.copyRayState(ctx);
    child.setDir(*dir);
    child.maxt = unlimited;
    child.dOdx = ctx.dPdx;
    child.dOdy = ctx.dPdy;
    // These derivatives belong to the unscattered ray, even where the direction was drawn by
    // chance.
    child.dDdx = sharp.dDir1;
    child.dDdy = sharp.dDir2;
    return 1;
}

// Frosted glass is made of small faces that lean by chance. Where these would not bend the ray, at an IOR of
// 1, the ray itself is scattered.
std::optional<Vector> MyGlossyGlassBRDF::sampleFrosted(KeloContext& ctx, KeloContext& child, float u) const {
    const float v = getDMCParam(child, 1);
    if (std::abs(ior - 1) <= 0.001f) return sampleCosineLobe(ctx.rayDir, exponent, u, v);
    const Refraction ray =
        refractWithDerivatives(ctx.rayDir, sampleCosineLobe(normal, exponent, u, v), ior, {}, {});
    // A face that reflects totally yields no direction, which makes setupContext return 0.
    return ray.totalReflection ? std::nullopt : std::optional(ray.dir);
}

// Each wavelength bends in its own way. A ray that has none yet takes one, and its colour.
std::optional<Vector> MyGlossyGlassBRDF::sampleDispersed(KeloContext& ctx, KeloContext& child,
                                                         float u) const {
    if (ctx.wavelength == 0) {
        // The wavelength has a random parameter of its own, since u and parameter 1 already place
        // the face. A value of 0.5 picks the middle of the range.
        child.wavelength =
            shortestWavelength + (longestWavelength - shortestWavelength) * getDMCParam(child, 2);
        child.weight = filter / chance * getWavelengthWeight(child.wavelength);
        // pathWeight is the product along the path, so it has to be redone once weight has
        // changed.
        child.pathWeight = ctx.pathWeight * child.weight;
    }
    // Clear glass has the exponent -1, which describes no lobe, so the narrowest frosted one takes
    // its place.
    const float narrowness = exponent >= 0 ? exponent : getGlassExponent(sharpestGlossiness);
    const Vector face = sampleCosineLobe(normal, narrowness, u, getDMCParam(child, 1));
    const Refraction ray =
        refractWithDerivatives(ctx.rayDir, face, brdfFitCurve(child.wavelength, ior, settings->abbe), {}, {});
    // A positive product means that the ray goes on through the surface; a negative one means that
    // the leaning face sent it back to the side it came from, and the sample is dropped.
    const bool passes = dot(ray.dir, geomNormal) * dot(ctx.rayDir, geomNormal) > 0;
    return passes && !ray.totalReflection ? std::optional(ray.dir) : std::nullopt;
}

} // namespace KUtils
