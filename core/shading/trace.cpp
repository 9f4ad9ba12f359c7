// The way of one ray: from hit to hit through whatever lets it pass, with the fog between them, to the
// environment.

#include "core/render/guard.h"
#include "core/shading/layers.h"
#include "core/shading/shading.h"
#include "core/shading/tracing.h"

#include <kelo/material.h>

#include <optional>

namespace KUtils {

namespace {

constexpr uint32_t noEnvironmentVolumes = rayNoEnvironmentFog | rayGI | rayShadow;

// Whether the ray must go on behind the hit. Where what lies behind shows in the alpha alone, the ray no
// longer asks the environment.
bool goesBehind(KeloContext& ctx, const ShadeResult& total) {
    if (!ctx.hasHit() || !ctx.canContinue()) return false;
    const float cutoff = sequenceOf(ctx)->options.mtl_transpCutoff;
    if (total.transparency.intensity() > cutoff) return true;
    if (!ctx.countsInAllChannels() || total.alphaTransparency.intensity() <= cutoff) return false;
    ctx.rayFlags &= ~rayEnvironment;
    return true;
}

// Limits the depth of a path. Between two mirrors it would go on until the stack is full. Where it branches
// at every hit, even that would take for ever, so an abort ends it too.
bool isTooDeep(const KeloContext& ctx) {
    constexpr int usualDepth = 8, deepest = 256;
    return ctx.depth > usualDepth && (ctx.depth > deepest || isAborted(sequenceOf(ctx)->progress));
}

void shadeVolume(KeloContext& ctx, KeloVolume& volume, Layers& layers) {
    layers.begin();
    volume.shadeVolume(ctx);
    ctx.volumeResult.composite(ctx.result);
    layers.end();
}

// Settles the shadow rays that need no shading, as most do: they meet nothing, or something that no light
// passes. Returns false where the ray has met something else, which is now the context's hit.
bool settleShadowRay(KeloContext& ctx) {
    const std::optional<bool> blocked = findBlocker(ctx);
    if (!blocked) return false;
    ctx.hitKind = hitNothing;
    *blocked ? ctx.result.setOpaqueBlack() : ctx.result.setTransparent();
    return true;
}

// The environment's volumes, where the ray sees them.
const Table<KeloVolume*>* findFogAround(const KeloContext& ctx) {
    if (ctx.rayFlags & noEnvironmentVolumes) return nullptr;
    auto* around = queryInterface<SequenceDataEnvironmentVolumes>(ctx.renderer->getSequenceData());
    return around && around->volumes.count() > 0 ? &around->volumes : nullptr;
}

// A part of a ray's way, up to its hit.
struct Stretch {
    TracePoint start;
    TracePoint entry; // where the ray has come into the volume that it runs through
};

void shadeVolumes(KeloContext& ctx, const Stretch& way, Layers& layers) {
    const Temporarily fromStart(ctx.rayOrigin, way.start), fromEntry(ctx.spawnOrigin, way.entry);
    if (ctx.currentVolume(nullptr)) {
        for (VolumeNode* node = ctx.volumeList; node; node = node->next)
            if (ctx.isInside(*node)) shadeVolume(ctx, *node->volume, layers);
    } else if (const Table<KeloVolume*>* around = findFogAround(ctx)) {
        for (KeloVolume* volume : *around) shadeVolume(ctx, *volume, layers);
    }
}

// Shades the fog up to the hit that was found, then the hit itself, or the environment. Returns whether the
// hit lets all light pass.
bool shadeSegment(KeloContext& ctx, const Stretch& way, Layers& layers) {
    ctx.volumeResult.setTransparent();
    shadeVolumes(ctx, way, layers);
    layers.begin();
    ctx.renderer->shadeRayResult(ctx);
    const bool isEmpty = ctx.result.transparency == Color::white();
    const bool isCameraHit = ctx.isCameraHit();
    if (!ctx.hasHit() && (isCameraHit || ctx.flags2 & ownAlpha)) {
        ctx.result.backdrop = ctx.result.color;
        if (isCameraHit &&
            ctx.result.fragment) { // the fragment keeps the background apart, for colour mapping
            ctx.result.fragment->setValue(channelBackgroundColor, &ctx.result.color);
            ctx.result.color.makeZero();
        }
    }
    layers.end();
    return isEmpty;
}

// The empty parts of cut-out pictures are no levels of transparency: there are hundreds of them in a tree.
// But the first hit stays the only one at level 0.
void forgetLevel(KeloContext& ctx) {
    if (ctx.transpDepth > 1) ctx.transpDepth--;
}

// Goes on from hit to hit. The nodes of volumeList live on the stack: where the ray crosses the boundary of a
// volume, this function calls itself with a new node in front.
void passSurfaces(KeloContext& ctx, const PathFields& before, const TracePoint& entry, Layers& layers) {
    do {
        if (ctx.volume) {
            VolumeNode node{ctx.backSide ? ctx.getLeftVolume() : ctx.volume, ctx.volumeList,
                            ctx.backSide ? -1 : 1, ctx.shadeData};
            ctx.volume = nullptr;
            ctx.volumeList = &node;
            passSurfaces(ctx, before, ctx.hitPoint, layers);
            ctx.volumeList = node.next;
            return;
        }
        const TracePoint start = ctx.hitPoint;
        ctx.weight = before.weight * layers.total.transparency;
        ctx.pathWeight = before.pathWeight * layers.total.transparency;
        passHit(ctx);
        const bool isEmpty = shadeSegment(ctx, {start, entry}, layers);
        if (isEmpty && !ctx.volume) forgetLevel(ctx);
    } while (goesBehind(ctx, layers.total));
}

// Gives a context its hit back after its ray has gone on behind it.
class KeepsHit {
public:
    explicit KeepsHit(KeloContext& ctx) : ctx(ctx), first(ctx) { ctx.heldResource = nullptr; }
    KeepsHit(const KeepsHit&) = delete;
    ~KeepsHit() {
        releaseHit(ctx);
        first.sampleDimension = ctx.sampleDimension;
        first.portalShare = ctx.portalShare;
        static_cast<ContextFields&>(ctx) = first;
    }

    const ContextFields& get() const { return first; }

private:
    KeloContext& ctx;
    ContextFields first;
};

void traceBehind(KeloContext& ctx, Layers& layers) {
    const KeepsHit kept(ctx);
    passSurfaces(ctx, kept.get(), ctx.rayOrigin, layers);
}

// The chance that a ray is traced at all: below 1 for dim rays behind a diffuse or glossy bounce. Mirrors,
// clear glass and alpha stay free of noise.
float getSurvival(const KeloContext& ctx) {
    const bool isSpecular = ctx.rayFlags & (rayReflection | rayRefraction) && !ctx.isShadowRay();
    if (ctx.limits && isSpecular && ctx.depth > ctx.limits->traceDepth) return 0;
    if (ctx.depth < 2 || !(ctx.rayFlags & (rayGI | rayGlossy)) || ctx.isShadowRay()) return 1;
    const bool isBeforeGI = ctx.parent && ctx.parent->giDepth == 0; // a glossy ray may itself count as GI
    if (isBeforeGI && ctx.flags2 & (ownAlpha | ownAllChannels)) return 1;
    return getSurvival(ctx.pathWeight);
}

// Decides by chance whether the ray is traced. 0: it is not. Else the result is getSurvival, and the ray's
// light must be divided by it, to make up for the rays that ended.
float drawSurvival(KeloContext& ctx) {
    const float survival = getSurvival(ctx);
    if (survival >= 1) return 1;
    if (!(drawChance(ctx) < survival)) return 0;
    ctx.pathWeight /= survival;
    return survival;
}

// A surface may count as more opaque than it looks: it then keeps that part of the environment as its own.
void keepOwnBackdrop(ShadeResult& seen) {
    for (int i = 0; i < 3; i++) {
        const float left = std::max(1 - seen.alpha[i], 0.0f), passing = seen.transparency[i];
        if (left == 0) seen.backdrop[i] = 0;
        if (left < passing) seen.backdrop[i] *= left / passing;
    }
}

// Shades the hit that the context holds, and what shows behind it.
void shadeHits(KeloContext& ctx) {
    Layers layers(ctx);
    shadeSegment(ctx, {ctx.rayOrigin, ctx.rayOrigin}, layers);
    if (goesBehind(ctx, layers.total)) traceBehind(ctx, layers);
    ctx.result = layers.total;
    if (ctx.result.backdrop != Color()) keepOwnBackdrop(ctx.result);
}

// --- paths

bool isColor(const Color& c) { return c.r >= 0 && c.g >= 0 && c.b >= 0 && c.r + c.g + c.b < INFINITY; }

BSDFInterface* findPathSurface(KeloContext& ctx) {
    return ctx.hasHit() && ctx.shadeable && !ctx.volume ? ctx.shadeable->getPathBSDF() : nullptr;
}

// What a path gets from a surface: light, and the ray with which it goes on. Both count times the weight.
struct Departure {
    bool isComplete = true; // false: the material must shade the point in full
    Color light = {};
    KeloContext* ray = nullptr; // the one that has come, if it passes the surface; null: the path ends
    Color weight = Color::white();
};

// A half transparent surface either answers or lets the ray pass, by chance.
Departure leaveSurface(KeloContext& ctx, BSDFSampler& sampler, BRDFSampler& brdf) {
    if (!brdf.drawsRay()) return {.isComplete = false};
    const Color transparency = brdf.getTransparency(ctx);
    const float passing = std::clamp(transparency.intensity(), 0.0f, 1.0f);
    if (passing > 0) {
        if (sampler.getVolume(ctx)) return {.isComplete = false}; // the ray would be inside it
        // A layer that only shows highlights lets all light pass, and would never answer.
        Color light = Color::white();
        if (passing > 0.999999f && !brdf.getLightMult(light).isBlack()) return {.isComplete = false};
        if (passing == 1) forgetLevel(ctx);
        if (drawChance(ctx) < passing) return {.ray = &ctx, .weight = transparency / passing};
    }
    const Color weight(1 / (1 - passing));
    const Temporarily pathWeight(ctx.pathWeight, ctx.pathWeight * weight);
    const Color light = brdf.getSelfIllumination(ctx) +
                        sequenceOf(ctx)->globalLightManager->evalLight(ctx, brdf) +
                        reflectStoredLight(ctx, brdf);
    if (!isColor(light)) return {.isComplete = false}; // the material has to report it
    return {.light = light, .ray = brdf.drawRay(ctx), .weight = weight};
}

Departure leaveSurface(KeloContext& ctx, BSDFInterface& surface) {
    BSDFSampler* sampler = surface.newBSDF(ctx, 0);
    if (!sampler) return {.isComplete = false};
    BRDFSampler* brdf = sampler->getBRDF(normalSide);
    const bool isBehind = !brdf;
    if (isBehind) {
        brdf = sampler->getBRDF(reverseSide);
        ctx.flipNormal();
    }
    const Departure out = brdf ? leaveSurface(ctx, *sampler, *brdf) : Departure{.isComplete = false};
    if (isBehind) ctx.flipNormal();
    surface.deleteBSDF(ctx, sampler);
    return out;
}

// Whether followPath may skip the material's own shading: nobody wants more of this hit than its colour,
// neither channels nor an engine that traces rays later, and there is no fog around it.
bool mayFollow(KeloContext& ctx) {
    constexpr uint32_t unusual = rayShadow | rayPhoton | rayPrepass | rayLightsOnly | rayMapSample;
    const bool isDiffuseRay = ctx.flags2 & ownDiffuse && ctx.isOnDiffusePath();
    // Where single samples are colour mapped, the noise of fewer rays would darken what glossy surfaces show.
    const bool isGlossyRay = ctx.rayFlags & rayGlossy && !(ctx.flags2 & (ownAlpha | ownAllChannels)) &&
                             !sequenceOf(ctx)->colorMapping.subpixel_mapping;
    if (!(isDiffuseRay || isGlossyRay) || ctx.rayFlags & unusual || ctx.result.fragment) return false;
    if (isIndirectLightGraded(ctx)) return false;
    if (ctx.currentVolume(nullptr) || findFogAround(ctx)) return false;
    // A material that replaces the environment for its own rays is being shaded. Its environment must not
    // reach beyond this surface, and only the full shading of the surface sees to that.
    auto* overridable = queryInterface<EnvironmentOverridableInterface>(ctx.renderer->getSequenceData());
    if (overridable && overridable->getEnvironment(ctx)) return false;
    auto* exclusions = queryInterface<ObjectExclusionHostInterface>(ctx.renderer->getSequenceData());
    if (exclusions && ctx.parent && exclusions->findExclusion(*ctx.parent)) return false;
    const MaterialInterface* material = ctx.shadeable->getMaterial();
    return material && !ctx.getRayCallback(*material) && sequenceOf(ctx)->intersectionShader->keepsResults();
}

// Follows a path on which one ray goes on from each hit: it goes from surface to surface in this loop.
// Anything else that a ray meets ends the loop, and is shaded as for any other ray.
bool followPath(KeloContext& first) {
    BSDFInterface* surface = findPathSurface(first);
    if (!surface || !mayFollow(first)) return false;
    first.oneOfMany = true;
    std::optional<KeepsHit> firstHit; // kept where the first ray has passed it
    KeloContext* point = &first;
    Color sum, share = Color::white();
    while (true) {
        const Departure next = surface ? leaveSurface(*point, *surface) : Departure{.isComplete = false};
        if (!next.isComplete) {
            shadeHits(*point);
            sum += share * point->result.color;
            break;
        }
        share *= next.weight;
        sum += share * next.light;
        if (!next.ray) break;
        if (next.ray == point) {
            if (!point->canContinue()) break;
            if (point == &first && !firstHit) firstHit.emplace(first);
            point->pathWeight *= next.weight;
            passHit(*point);
        } else {
            point = next.ray;
            // Only specular rays are left out by chance here: newDiffuseRay has done it for the others.
            const float survival = isTooDeep(*point)             ? 0
                                   : point->lobe == lobeSpecular ? drawSurvival(*point)
                                                                 : 1;
            if (survival == 0) break;
            share *= point->weight / survival;
            point->renderer->findIntersection(*point);
        }
        surface = findPathSurface(*point);
    }
    while (point != &first)
        std::exchange(point, point->parent)->release(); // kept until here: surfaces ask for a ray's parents
    firstHit.reset();
    first.result.set(sum, Color(), Color::white(), Color());
    return true;
}

} // namespace

// The square root spares dim paths, which may yet meet something bright; measured by bench/efficiency.py.
float getSurvival(const Color& pathWeight) {
    return std::min(1.0f, std::sqrt(4 * pathWeight.maxComponentValue()));
}

Color KeloContext::traceNowOrLater() {
    const bool needsMore = flags2 & (ownAlpha | ownAllChannels) || rayFlags & (rayFreshWeight | rayMapSample);
    if (!parent || !parent->rayCallback || needsMore) return traceCurrentRay();
    result.setOpaqueBlack();
    if (drawSurvival(*this) > 0) parent->rayCallback->addRay(*this);
    return {};
}

void KeloPluginRenderer::resetAtmosphere(KeloContext& ctx) {
    ctx.volumeResult.setTransparent();
    if (ctx.result.fragment) ctx.result.fragment->reset(presetTransparent);
}

void KeloPluginRenderer::evalEnvironment(KeloContext& ctx) {
    if (!ctx.serial) ctx.newSerial();
    KeloSequenceData* sequence = getSequenceData();
    Color color;
    auto* overridable = queryInterface<EnvironmentOverridableInterface>(sequence);
    EnvironmentOverrideInterface* instead = overridable ? overridable->getEnvironment(ctx) : nullptr;
    if (!instead || !instead->evalOverride(ctx, color))
        if (auto* map = queryInterface<SequenceDataBgMap>(sequence)) color = map->getEnvironmentColor(ctx);
    ctx.result.set(color, Color::white(), Color(), Color::white());
    if (ctx.result.fragment && !(ctx.rayFlags & rayGI))
        ctx.result.fragment->setValue(channelBackground, &color);
}

int KeloPluginRenderer::findIntersection(KeloContext& ctx) {
    const bool found = findNextHit(ctx, state->lightLinker);
    if (!found) ctx.setRayResult(hitNothing, nullptr);
    return found;
}

void KeloPluginRenderer::shadeRayResult(KeloContext& ctx) {
    KeloSequenceData* sequence = getSequenceData();
    ctx.result.setTransparent();
    if (ctx.hasHit()) {
        KeloIntersectionShader* shader = sequence->intersectionShader;
        (shader ? *shader : defaultIntersectionShader).shade(ctx);
    } else if (ctx.rayFlags & rayEnvironment) {
        auto* geometry = queryInterface<SequenceDataEnvironmentGeometry>(sequence);
        geometry ? geometry->shadeEnvironment(ctx) : evalEnvironment(ctx);
    }
}

Color KeloPluginRenderer::traceRay(KeloContext& ctx) {
    if (!getSequenceData()) return {};
    ctx.newSerial();
    if (ctx.parent && ctx.countsInAllChannels() && !ctx.result.fragment) {
        ctx.fragmentList = ctx.parent->fragmentList;
        ctx.result = newResult(*ctx.parent);
    }
    resetAtmosphere(ctx);
    if (isTooDeep(ctx)) {
        ctx.result.set(Color(), Color(), Color::white(), Color());
        return {};
    }

    const float survival = ctx.knownHit ? 1 : drawSurvival(ctx); // traceNowOrLater has drawn already
    if (survival == 0) {
        ctx.hitKind = hitNothing;
        ctx.result.setOpaqueBlack();
        return {};
    }

    if (!isPlainShadowRay(ctx))
        findIntersection(ctx);
    else if (settleShadowRay(ctx))
        return {};

    if (!followPath(ctx)) shadeHits(ctx);
    if (survival < 1) {
        ctx.pathWeight *= survival;
        ctx.result.color /= survival;
    }
    if (ctx.result.fragment && ctx.isCameraHit() && ctx.hasHit()) setDefaultRenderChannels(ctx);
    return ctx.result.color;
}

} // namespace KUtils
