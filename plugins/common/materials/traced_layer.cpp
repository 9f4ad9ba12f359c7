/*
 * Sends a layer's own rays at one point and turns what they see into colour, opacity and render
 * channels. filter and passThrough must hold the point's values first, as the steps here read
 * them. A reflecting layer runs face, then sendRay, then coverMatte, since each needs the mirror,
 * onMatte or ray that an earlier one left. With a map, its lookup stands between the tracing and
 * storeTraceResult.
 */
#include "plugins/common/materials/traced_layer.h"

#include "plugins/common/materials/reflection_lobes.h"
#include "sdk/types/value_functions.h"

#include <kelo/fragment.h>

namespace KUtils {

// The setting replaces the material's limit and does not cap it: with traceDepth 3 and
// mtl_maxDepth 5 the answer is 3, or 5 once mtl_limitDepth is on.
int getMaxDepth(const KeloSequenceData& sequence, int traceDepth) {
    return traceDepth == -1 || sequence.options.mtl_limitDepth ? sequence.options.mtl_maxDepth : traceDepth;
}

bool mayReflect(const KeloContext& ctx) {
    const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
    return sequence.options.mtl_reflectionRefraction &&
           (!(ctx.rayFlags & rayGI) || sequence.gi.reflect_caustics);
}

bool mayRefract(const KeloContext& ctx) {
    const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
    return sequence.options.mtl_reflectionRefraction &&
           (!(ctx.rayFlags & rayGI) || sequence.gi.refract_caustics);
}

float getCausticShare(const KeloContext& ctx) {
    if (!(ctx.rayFlags & rayPhoton)) return 1;
    auto* surface = queryInterface<DefaultKeloSurfaceProperties>(ctx.surfaceProperties);
    return surface ? surface->generateCaustics : 1;
}

// --- a layer at a point

bool TracedLayer::takesAlphaFromRays(const KeloContext& ctx) const {
    return affectAlpha != alphaOpaque && !(ctx.rayFlags & (rayGI | rayPhoton | rayPrepass));
}

// The background shows where the layer lets light pass, and where its rays have met nothing.
Color TracedLayer::getAlpha(KeloContext& ctx, const Color& traced) {
    const Color own = getTransparency(ctx).whiteComplement();
    // With own 0.8, filter 0.5 and a traced alpha of 0.4 this gives 0.8 - 0.5 * 0.6 = 0.5. The
    // clamp is there because filter may exceed own.
    return takesAlphaFromRays(ctx) ? clamp(own - filter * traced.whiteComplement(), 0, 1) : own;
}

int TracedLayer::getNumSamples(KeloContext& ctx, int) {
    return ctx.rayFlags & rayPhoton || ctx.takesOneSample() ? 0 : numSamples;
}

// Strength 0.01 against a cutoff of 0.04 gives a chance of 0.25. A ray that is sent then carries
// filter / 0.25, four times the weight, so the mean stays the same.
KeloContext* TracedLayer::spawn(KeloContext& ctx, uint32_t flags, const Vector& dir, float cutoff) {
    const float strength = (filter * ctx.pathWeight).intensity();
    chance = strength > cutoff ? 1 : strength / cutoff;
    // The negation also stops a NaN, which 0 / 0 gives where strength and cutoff are both 0.
    if (!(chance > 0) || (chance < 1 && ctx.getDMCValue() >= chance)) return nullptr;
    KeloContext* child = ctx.newSpawnContext(filter / chance, int(flags | mapFlags), dir);
    if (!child) return nullptr;
    if (getNumSamples(ctx, 0) > 1) child->oneOfMany = true;
    if (takesAlphaFromRays(ctx)) child->flags2 |= ownAlpha;
    if (affectAlpha == alphaAllChannels) child->flags2 |= ctx.flags2 & ownAllChannels;
    return child;
}

void TracedLayer::traceForward(KeloContext& ctx, int doDiffuse) {
    if (!map) return BRDFSampler::traceForward(ctx, doDiffuse);
    // The map deals in light before the filter, and storeTraceResult applies the filter of this
    // point: a colour of 0.2 under filter 0.5 is handed over as 0.4 and comes out as 0.2 again.
    FreshIrradiance fresh([&] {
        // Tracing for the map must not write render channels; storeTraceResult fills them
        // afterwards.
        const Temporarily colorAlone(ctx.result.fragment, nullptr);
        mapFlags = rayMapSample;
        BRDFSampler::traceForward(ctx, doDiffuse);
        mapFlags = 0;
        Color light;
        // Dividing by a filter near 0 would blow up, and such light would be filtered away anyway.
        for (int i = 0; i < 3; i++) light[i] = filter[i] > 1e-6f ? ctx.result.color[i] / filter[i] : 0;
        return light;
    });
    Color light;
    map->lookup(light, ctx, &fresh, mapExponent, filter, 0);
    storeTraceResult(ctx, light);
}

void TracedLayer::storeTraceResult(KeloContext& ctx, const Color& light) {
    ctx.result.setPassing(getTransparency(ctx));
    ctx.result.color = light * filter;
    const RenderChannelsInfo* channels = getRenderChannels();
    if (!channels || !ctx.result.fragment) return;
    ctx.result.fragment->setValue(channels->result, &ctx.result.color);
    ctx.result.fragment->setValue(channels->filter, &filter);
    ctx.result.fragment->setValue(channels->raw, &light);
}

void TracedLayer::writeChannel(KeloContext& ctx, int channel, float value) const {
    const Color grey(value);
    if (ctx.result.fragment) ctx.result.fragment->setValue(channel, &grey);
}

void ReflectingLayer::face(const KeloContext& ctx, int flags) {
    // Side 0 for one-sided layers; otherwise side 1 when exactly one of the two flags is set, so
    // that both together cancel out.
    answeringSide = !(flags & bsdfOneSided) && ctx.backSide != ctx.normalFlipped;
    normal = ctx.backSide ? -ctx.normal : ctx.normal;
    geomNormal = ctx.backSide ? -ctx.geomNormal : ctx.geomNormal;
    mirror = getMirrorDirection(ctx.rayDir, normal, geomNormal);
    onMatte = ctx.surfaceFlags & surfaceMatte;
    // coverMatte tests this pointer, so one from an earlier point must not remain.
    ray = nullptr;
}

KeloContext* ReflectingLayer::sendRay(KeloContext& ctx, uint32_t flags, float cutoff) {
    ray = spawn(ctx, onMatte ? flags & ~uint32_t(rayEnvironment) : flags, mirror, cutoff);
    if (ray && onMatte) ray->flags2 |= ownAlpha;
    return ray;
}

void ReflectingLayer::coverMatte(KeloContext& ctx, const Color& covered) const {
    if (onMatte && ray && ctx.result.fragment)
        ctx.result.fragment->setValue(channelReflectionAlpha, &covered);
}

// --- its map

void LayerMap::describe(Parameters& table) {
    table.add("interpolation_on", params.on, 0,
              "Stored only: 1 to trace few glossy rays and interpolate between them");
    table.add("imap_min_rate", params.minRate, -1,
              "Stored only: the resolution of the first pass; 0 is that of the image, -1 half of it");
    table.add("imap_max_rate", params.maxRate, 1,
              "Stored only: the resolution of the last pass; 0 is that of the image, -1 half of it");
    table.add("imap_color_thresh", params.colorThreshold, 0.25f,
              "Stored only: how far colors may differ before more rays are traced");
    table.add("imap_norm_thresh", params.normalThreshold, 0.4f,
              "Stored only: how far normals may differ before more rays are traced");
    table.add("imap_samples", params.samples, 20, "Stored only: how many values are averaged at a point");
}

void LayerMap::renderBegin() {
    map.reset();
    registered = false;
}

void LayerMap::frameBegin(KeloRenderer* renderer, bool wanted, const char* message) {
    const KeloSequenceData& sequence = *renderer->getSequenceData();
    // The exchange comes first, so the first call after renderBegin settles the matter and later
    // frames return here.
    if (std::exchange(registered, true) || !wanted || !params.on || !sequence.interpolationMaps) return;
    if (sequence.progress) sequence.progress->InfoMsg("%s", message);
    map.registerWith(renderer);
}

} // namespace KUtils
