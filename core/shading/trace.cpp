// The way of one ray: from hit to hit through whatever lets it pass, with the fog between them, to the
// environment.

#include "core/render/guard.h"
#include "core/shading/layers.h"
#include "core/shading/shading.h"
#include "core/shading/tracing.h"

#include <kelo/material.h>
#include <kelo/shade_data.h>
#include <kelo/tracing.h>

#include <optional>

namespace KUtils {

namespace {

constexpr uint32_t noEnvironmentVolumes = rayNoEnvironmentFog | rayGI | rayShadow;

bool hidesBackFaces(const KeloContext& ctx) {
    return sequenceOf(ctx)->options.geom_backfaceCull && (ctx.isCameraHit() || ctx.isShadowRay());
}

// Takes the nearest hit that counts for the ray into its context.
class NearestHit {
public:
    NearestHit(KeloContext& ctx, LightLinkerInterface* linker)
        : ctx(ctx),
          linker(ctx.rayFlags & rayShadow && ctx.rayLight ? linker : nullptr),
          passesBackFaces(hidesBackFaces(ctx)) {}

    // The object that the ray leaves. As far as passedUntil, its faces don't count.
    const KeloShadeData* passed = nullptr;
    double passedUntil = -INFINITY;

    bool found = false;
    // With stopsAtBlockers, a hit that blocks all light only sets blocked. The context learns nothing about
    // it.
    bool stopsAtBlockers = false, blocked = false;

    // Returns whether the ray passes its hit and goes on. If not, the context takes over what is held for the
    // hit.
    bool take(RayQuery& ray) {
        if (!ray.hitPrimitive) return false;
        const bool mayBePassed = ray.hitDistance <= passedUntil;
        if (stopsAtBlockers && !mayBePassed) blocked = blocksAllLight(*ray.hitPrimitive);
        if (blocked) return false;
        IntersectionData hit = getIntersectionData(ray, *ray.hitPrimitive);
        if ((mayBePassed && hit.shadeData == passed) || passes(hit)) return true;

        hit.heldResource = std::exchange(ray.hitResource, nullptr);
        ctx.setRayResult(hitSurface, &hit);
        found = true;
        return false;
    }

private:
    bool passes(const IntersectionData& hit) const {
        if (passesBackFaces && dot(Vector(hit.geomNormal), ctx.rayDir) > 0) return true;
        if (ctx.rayFlags & rayLightsOnly) return !queryInterface<LightInterface>(hit.shadeData);
        if (!linker && !ctx.isCameraHit()) return false;
        auto* object = queryInterface<DefaultKeloShadeData>(hit.shadeData);
        if (!object) return false;
        return linker ? !linker->castsShadow(object->getObjectKey(ctx), ctx.rayLight)
                      : !object->getPrimaryVisibility();
    }

    KeloContext& ctx;
    LightLinkerInterface* linker;
    const bool passesBackFaces;
};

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

struct Segment {
    const KeloContext* sender; // whose hit the ray leaves; null: nobody's
    TracePoint origin;
    Vector along;
    double start, end;
    uint64_t skipID;
    double passedUntil = -INFINITY; // as in NearestHit
};

template<class V> double getLargest(const V& v) {
    return std::max({std::abs(v.x), std::abs(v.y), std::abs(v.z)});
}

// How far a point of a ray may be from where it belongs.
double getInexactness(const TracePoint& p) { return 1e-6 * getLargest(p); }
double getInexactness(const TracePoint& origin, const TracePoint& hit) {
    return std::max(getInexactness(origin), getInexactness(hit));
}

// The same for a hit, in units of its ray's direction.
double getStep(const KeloContext& hit) {
    return getInexactness(hit.rayOrigin, hit.refPoint) / getLargest(hit.traceVector);
}

// Whether the ray has met its hit right where it left another surface: the two touch, as a glass and the
// table under it.
bool touchesPrevious(const KeloContext& hit) {
    return (hit.hitDistance - hit.mint) * getLargest(hit.traceVector) <=
           2 * getInexactness(hit.rayOrigin, hit.refPoint);
}

// Hit points are inexact: at an edge, a ray from there would meet the neighbouring face once more. One that
// comes back starts where the hit was seen from, as the next wall of a corner may be right ahead. One that
// goes on behind the face leaves out this object's other faces for a while, but not what touches the face: so
// it starts a little before it. Of two surfaces that touch, a ray from the second starts behind both, or
// comes back through the first.
void leaveEdge(Segment& ray) {
    const double width = getInexactness(ray.origin);
    const KeloContext* const sender = ray.start == 0 ? ray.sender : nullptr;
    if (!sender || sender->hitID != ray.skipID) {
        ray.start += width / getLargest(ray.along);
        return;
    }
    const bool comesBack = dot(ray.along, sender->geomNormal) * dot(sender->rayDir, sender->geomNormal) < 0;
    const bool touches = touchesPrevious(*sender);
    if (comesBack && !touches) {
        const TracePoint back = TracePoint(sender->rayDir) * width;
        ray.origin -= back;
        if (ray.end <= 1) ray.along += Vector(back); // to the same light
        return;
    }
    const double step = width / getLargest(ray.along);
    ray.passedUntil = comesBack ? 0 : step;
    if (comesBack != touches) {
        ray.start = step;
        return;
    }
    ray.start = -step;
    if (touches) return;
    // Not back to what the ray has come through: at a grazing angle that is far along the ray, but near.
    const double way = std::abs(dot(ray.along, sender->geomNormal)),
                 gap = (sender->hitDistance - sender->mint) *
                       std::abs(dot(sender->traceVector, sender->geomNormal));
    if (gap < 2 * step * way) ray.start = -std::max(gap / (2 * way), step / 8);
}

void fillQuery(KeloContext& ctx, const Segment& segment, RayQuery& ray) {
    // As a float, the time may become 1, where moving geometry has ended.
    constexpr float beforeOne = 0x1.fffffep-1f;
    ray.set(&segment.origin.x, &segment.along.x, segment.start, segment.end,
            std::min(float(ctx.time), beforeOne));
    ray.skipFaceId = segment.skipID;
    ray.context = &ctx;
    ray.threadIndex = ctx.threadIndex;
}

Segment fillQuery(KeloContext& ctx, RayQuery& ray, bool anyBlocker) {
    const bool leavesOwnHit = ctx.skipID && ctx.skipID == ctx.hitID; // passHit has set the start
    Segment segment{
        leavesOwnHit ? &ctx : ctx.parent, ctx.rayOrigin, ctx.traceVector, ctx.mint, ctx.maxt, ctx.skipID};
    if (leavesOwnHit)
        segment.passedUntil = ctx.hitDistance + getStep(ctx);
    else if (ctx.skipID)
        leaveEdge(segment);
    fillQuery(ctx, segment, ray);
    ray.flags = anyBlocker ? queryAnyBlocker : 0;
    return segment;
}

// Lets a ray that passes its hit go on. As in leaveEdge it starts a little before the hit, for what touches
// that. Then it goes on from right behind the next hit, and so comes to an end.
void leaveHit(RayQuery& ray) {
    const TracePoint origin(ray.origin);
    const Vector along(ray.direction);
    const double step =
        getInexactness(origin, origin + TracePoint(along) * ray.hitDistance) / getLargest(along);
    if (ray.hitDistance - ray.minDistance <= 2 * step) {
        ray.minDistance = ray.hitDistance + 1e-12 * std::abs(ray.hitDistance);
    } else {
        ray.minDistance = ray.hitDistance - step;
        ray.skipFaceId = ray.hitFaceId;
    }
    ray.clear();
}

void giveBack(KeloContext& ctx, Resource* held) {
    if (held) sequenceOf(ctx)->resourceManager->releaseResource(ctx.threadIndex, held);
}

// Where a body touches another one, there is no air between them: a ray inside comes into the other one
// before it leaves the first. Else rounding would decide whether the first body's face reflects it.
void enterWhatTouches(KeloContext& ctx, const KeloSequenceData& sequence, RayQuery& ray) {
    const double reach = getStep(ctx) / 4; // no more than rounding
    RayQuery next = ray;
    next.clear();
    next.hitResource = nullptr;
    next.skipFaceId = ctx.hitID;
    next.minDistance = ctx.hitDistance - 1e-12 * std::abs(ctx.hitDistance);
    next.maxDistance = ctx.hitDistance + reach;
    if (!sequence.rayServer->findNearest(next, ctx.threadIndex)) return;
    IntersectionData hit = getIntersectionData(next, *next.hitPrimitive);
    const bool isNew = hit.shadeData != ctx.shadeData && hit.hitFaceId != ctx.skipID;
    if (isNew && dot(Vector(hit.geomNormal), ctx.rayDir) < 0) {
        hit.heldResource = std::exchange(next.hitResource, nullptr);
        ctx.setRayResult(hitSurface, &hit);
    }
    giveBack(ctx, next.hitResource);
}

void castRay(KeloContext& ctx, const KeloSequenceData& sequence, NearestHit& nearest) {
    const RayQuery* known = std::exchange(ctx.knownHit, nullptr);
    if (!sequence.rayServer || ctx.rayDir == Vector()) return;
    RayQuery ray;
    const Segment segment = fillQuery(ctx, ray, nearest.stopsAtBlockers);
    nearest.passedUntil = segment.passedUntil;
    if (segment.sender) nearest.passed = segment.sender->shadeData;
    ctx.rayOrigin = segment.origin; // distances count from here, behind the hit too
    ctx.traceVector = segment.along;
    if (known) {
        static_cast<RayHit&>(ray) = *known;
        ray.hitResource = known->hitResource;
        if (ray.hitResource) sequence.resourceManager->useResource(ctx.threadIndex, ray.hitResource);
    } else if (!sequence.rayServer->findNearest(ray, ctx.threadIndex)) {
        return;
    }
    while (nearest.take(ray)) {
        giveBack(ctx, ray.hitResource);
        leaveHit(ray);
        if (!sequence.rayServer->findNearest(ray, ctx.threadIndex)) return;
    }
    giveBack(ctx, ray.hitResource);
    if (nearest.found && ctx.backSide && ctx.parent && ctx.transpDepth == 0 && ctx.currentVolume(nullptr) &&
        !ctx.isShadowRay())
        enterWhatTouches(ctx, sequence, ray);
}

// Settles the shadow rays that need no shading, as most do: they meet nothing, or something that no light
// passes. Returns false where the ray has met something else, which is now the context's hit.
bool settleShadowRay(KeloContext& ctx, const KeloSequenceData& sequence) {
    NearestHit nearest(ctx, nullptr);
    nearest.stopsAtBlockers = true;
    castRay(ctx, sequence, nearest);
    if (nearest.found) return false;
    ctx.hitKind = hitNothing;
    nearest.blocked ? ctx.result.setOpaqueBlack() : ctx.result.setTransparent();
    return true;
}

// Whether a shadow ray from here may end at any object that blocks all light. Not so in fog, and where an
// object may cast no shadow for some light, or only from one side.
bool stopsAtAnyBlocker(KeloContext& ctx) {
    return !(ctx.rayFlags & rayLightsOnly) && !ctx.currentVolume(nullptr) &&
           !sequenceOf(ctx)->options.geom_backfaceCull && !ctx.renderer->getState()->lightLinker;
}

// Whether this is a light's shadow ray that only asks how much is blocked. A portal's shadow ray also brings
// the light from behind the portal, so it is not plain.
bool isPlainShadowRay(KeloContext& ctx) {
    return ctx.isShadowRay() && ctx.rayLight && !(ctx.flags2 & ownDiffuse) &&
           !(ctx.rayFlags & rayEnvironment) && stopsAtAnyBlocker(ctx);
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
        if (KeloVolume* crossed = std::exchange(ctx.volume, nullptr)) {
            VolumeNode node{crossed, ctx.volumeList, ctx.backSide ? -1 : 1};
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

void passHit(KeloContext& ctx) {
    const double step = getStep(ctx);
    if (!touchesPrevious(ctx)) // as in leaveEdge
        ctx.mint = ctx.hitDistance - step;
    else if (ctx.transpDepth == 0)
        ctx.mint = ctx.hitDistance + step;
    else // the same ray finds all at the same distances again
        ctx.mint = ctx.hitDistance + 1e-12 * std::abs(ctx.hitDistance);
    ctx.skipID = ctx.hitID;
    ctx.transpDepth++;
    ctx.renderer->findIntersection(ctx);
}

// The square root spares dim paths, which may yet meet something bright; measured by bench/efficiency.py.
float getSurvival(const Color& pathWeight) {
    return std::min(1.0f, std::sqrt(4 * pathWeight.maxComponentValue()));
}

std::optional<bool> KeloContext::isBlocked(const LightRay& way) {
    const KeloSequenceData& sequence = *sequenceOf(*this);
    const bool crosses = volume && dot(way.along, geomNormal) * dot(rayDir, geomNormal) > 0;
    if (crosses || !stopsAtAnyBlocker(*this)) return {};
    if (!sequence.rayServer) return false;
    RayQuery ray;
    Segment segment{this, way.origin, way.along, 0, way.reach, hitID};
    if (hitID) leaveEdge(segment);
    fillQuery(*this, segment, ray);
    ray.flags = queryAnyBlocker;
    const Temporarily asShadowRay(rayFlags, rayFlags | rayShadow); // domes let shadow rays pass
    if (!sequence.rayServer->findNearest(ray, threadIndex)) return false;
    const bool blocked = ray.hitDistance > segment.passedUntil && blocksAllLight(*ray.hitPrimitive);
    giveBack(*this, ray.hitResource);
    if (blocked) return true;
    return {};
}

void makeRayQuery(KeloContext& ctx, RayQuery& ray) { fillQuery(ctx, ray, isPlainShadowRay(ctx)); }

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
    KeloSequenceData* sequence = getSequenceData();
    NearestHit nearest(ctx, state->lightLinker);
    castRay(ctx, *sequence, nearest);
    if (!nearest.found) ctx.setRayResult(hitNothing, nullptr);
    return nearest.found;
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
    else if (settleShadowRay(ctx, *getSequenceData()))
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
