// The way of one ray: from hit to hit through whatever lets it pass, with the fog between them, to the
// environment.

#include "core/render/guard.h"
#include "core/shading/layers.h"
#include "core/shading/shading.h"
#include "core/shading/tracing.h"

#include <kelo/material.h>
#include <kelo/shade_data.h>
#include <kelo/tracing.h>

namespace KUtils {

namespace {

constexpr uint32_t noEnvironmentVolumes = rayNoEnvironmentFog | rayGI | rayShadow;

bool hidesBackFaces(const KeloContext& ctx) {
    return sequenceOf(ctx)->options.geom_backfaceCull && (ctx.isCameraHit() || ctx.isShadowRay());
}

// Takes the nearest hit that counts for the ray into its context.
class NearestHit : public IntersectCallback, public IntersectCallback2 {
public:
    NearestHit(KeloContext& ctx, LightLinkerInterface* linker, ResourceManager* resources)
        : ctx(ctx),
          linker(ctx.rayFlags & rayShadow && ctx.rayLight ? linker : nullptr),
          resources(resources),
          passesBackFaces(hidesBackFaces(ctx)) {}

    bool onHit(RayQuery& ray, GenericPrimitive* hit, int) override { return take(ray, hit); }
    bool onHit(RayQuery* ray, bool hasHit, int, int, int64_t) override {
        return take(*ray, hasHit ? ray->hitPrimitive : nullptr);
    }

    bool called = false, found = false;
    bool stopsAtBlockers = false, blocked = false; // the context learns nothing about such a hit

    // True: the ray goes on.
    bool take(const RayQuery& ray, GenericPrimitive* primitive) {
        called = true;
        if (!primitive) return false;
        if (stopsAtBlockers && (blocked = blocksAllLight(*primitive))) return false;
        IntersectionData hit = getIntersectionData(ray, *primitive);
        if (passes(hit)) return true;

        if (ray.hitResource && resources) {
            resources->useResource(ctx.threadIndex, ray.hitResource);
            hit.heldResource = ray.hitResource;
        }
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
    ResourceManager* resources;
    const bool passesBackFaces;
};

// Whether something shows behind the hit. Where only alpha does, the environment is none of it.
bool goesBehind(KeloContext& ctx, const ShadeResult& total) {
    if (!ctx.hasHit() || !ctx.canContinue()) return false;
    const float cutoff = sequenceOf(ctx)->options.mtl_transpCutoff;
    if (total.transparency.intensity() > cutoff) return true;
    if (!ctx.countsInAllChannels() || total.alphaTransparency.intensity() <= cutoff) return false;
    ctx.rayFlags &= ~rayEnvironment;
    return true;
}

// Between two mirrors a path would go on to the end of the stack, and one that branches at every hit for
// ever.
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

// A ray that starts at an edge would meet the next face there once more: no hit point is more exact than
// this.
double pastOwnEdge(const KeloContext& ctx) {
    if (!ctx.skipID) return 0;
    const TracePoint& p = ctx.rayOrigin;
    const Vector& along = ctx.traceVector;
    const float pace = std::max({std::abs(along.x), std::abs(along.y), std::abs(along.z)});
    return 1e-6 * std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)}) / pace;
}

void fillQuery(KeloContext& ctx, RayQuery& ray, bool anyBlocker) {
    constexpr float beforeOne = 0x1.fffffep-1f; // moving geometry ends where the shutter closes
    const double origin[3] = {ctx.rayOrigin.x, ctx.rayOrigin.y, ctx.rayOrigin.z};
    ray.set(origin, &ctx.traceVector.x, ctx.mint + pastOwnEdge(ctx), ctx.maxt,
            std::min(float(ctx.time), beforeOne));
    ray.skipFaceId = ctx.skipID;
    ray.context = &ctx;
    ray.threadIndex = ctx.threadIndex;
    ray.flags = anyBlocker ? queryAnyBlocker : 0;
}

void castRay(KeloContext& ctx, const KeloSequenceData& sequence, NearestHit& nearest) {
    const RayQuery* known = std::exchange(ctx.knownHit, nullptr);
    if (!sequence.rayServer || ctx.rayDir == Vector()) return;
    if (known && !nearest.take(*known, known->hitPrimitive)) return;
    RayQuery ray;
    fillQuery(ctx, ray, nearest.stopsAtBlockers);
    sequence.rayServer->intersect(ray, ctx.threadIndex, &nearest, 0);
    if (!nearest.called) sequence.rayServer->intersectAll(&ray, ctx.threadIndex, &nearest, 0);
}

// Most shadow rays meet nothing, or something that no light passes, and need no shading. False: this one has
// met something else, which is its hit now.
bool settleShadowRay(KeloContext& ctx, const KeloSequenceData& sequence) {
    NearestHit nearest(ctx, nullptr, sequence.resourceManager);
    nearest.stopsAtBlockers = true;
    castRay(ctx, sequence, nearest);
    if (nearest.found) return false;
    ctx.hitKind = hitNothing;
    nearest.blocked ? ctx.result.setOpaqueBlack() : ctx.result.setTransparent();
    return true;
}

// That of a light, which asks only how much is blocked: not one of a portal, which brings light itself.
bool isPlainShadowRay(KeloContext& ctx) {
    return ctx.isShadowRay() && ctx.rayLight && !(ctx.flags2 & ownDiffuse) &&
           !(ctx.rayFlags & (rayEnvironment | rayLightsOnly)) && !ctx.currentVolume(nullptr) &&
           !hidesBackFaces(ctx) && !ctx.renderer->getState()->lightLinker;
}

// The fog between start and the hit.
void shadeVolumes(KeloContext& ctx, const TracePoint& start, Layers& layers) {
    const Temporarily fromStart(ctx.rayOrigin, start);
    if (ctx.currentVolume(nullptr)) {
        for (VolumeNode* node = ctx.volumeList; node; node = node->next)
            if (ctx.isInside(*node)) shadeVolume(ctx, *node->volume, layers);
    } else if (!(ctx.rayFlags & noEnvironmentVolumes)) {
        auto* around = queryInterface<SequenceDataEnvironmentVolumes>(ctx.renderer->getSequenceData());
        if (around)
            for (KeloVolume* volume : around->volumes) shadeVolume(ctx, *volume, layers);
    }
}

// Up to the hit that has been found, and the hit.
void shadeSegment(KeloContext& ctx, const TracePoint& start, Layers& layers) {
    ctx.volumeResult.setTransparent();
    shadeVolumes(ctx, start, layers);
    layers.begin();
    ctx.renderer->shadeRayResult(ctx);
    const bool background = ctx.isCameraHit() && !ctx.hasHit();
    if (background && ctx.result.fragment) // which keeps it apart, for colour mapping
    {
        ctx.result.fragment->setValue(channelBackgroundColor, &ctx.result.color);
        ctx.result.color.makeZero();
    }
    layers.end();
}

// From hit to hit. Where the ray crosses into or out of a volume, its list of volumes grows by a node, which
// lives in one more call.
void passSurfaces(KeloContext& ctx, Layers& layers) {
    do {
        if (KeloVolume* crossed = std::exchange(ctx.volume, nullptr)) {
            VolumeNode node{crossed, ctx.volumeList, ctx.backSide ? -1 : 1};
            ctx.volumeList = &node;
            passSurfaces(ctx, layers);
            ctx.volumeList = node.next;
            return;
        }
        ctx.mint = ctx.hitDistance;
        ctx.skipID = ctx.hitID;
        ctx.transpDepth++;
        const TracePoint start = ctx.hitPoint;
        ctx.renderer->findIntersection(ctx);
        shadeSegment(ctx, start, layers);
    } while (goesBehind(ctx, layers.total));
}

// Goes on behind the first hit, which the context keeps.
void traceBehind(KeloContext& ctx, Layers& layers) {
    ContextFields first = ctx;
    ctx.heldResource = nullptr;
    passSurfaces(ctx, layers);
    releaseHit(ctx);
    first.sampleDimension = ctx.sampleDimension;
    first.portalShare = ctx.portalShare;
    static_cast<ContextFields&>(ctx) = first;
}

// The chance that a ray is traced at all. Pictures of mirrors and clear glass stay free of noise, and so does
// alpha.
float getSurvival(const KeloContext& ctx) {
    const bool isSpecular = ctx.rayFlags & (rayReflection | rayRefraction) && !ctx.isShadowRay();
    if (ctx.limits && isSpecular && ctx.depth > ctx.limits->traceDepth) return 0;
    if (ctx.depth < 2 || !(ctx.rayFlags & (rayGI | rayGlossy)) || ctx.isShadowRay()) return 1;
    const bool isBeforeGI = ctx.parent && ctx.parent->giDepth == 0; // a glossy ray may itself count as GI
    if (isBeforeGI && ctx.flags2 & (ownAlpha | ownAllChannels)) return 1;
    // The root spares dim paths, which a bright surface may yet make up for; measured by bench/efficiency.py.
    return std::min(1.0f, std::sqrt(2.5f * ctx.pathWeight.maxComponentValue()));
}

} // namespace

void makeRayQuery(KeloContext& ctx, RayQuery& ray) { fillQuery(ctx, ray, isPlainShadowRay(ctx)); }

Color KeloContext::traceNowOrLater() {
    const bool needsMore = flags2 & (ownAlpha | ownAllChannels) || rayFlags & (rayFreshWeight | rayMapSample);
    if (!parent || !parent->rayCallback || needsMore) return traceCurrentRay();
    result.setOpaqueBlack();
    const float survival = getSurvival(*this);
    if (survival < 1 && !(getDMCValue() < survival)) return {};
    pathWeight /= survival;
    parent->rayCallback->addRay(*this);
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
    NearestHit nearest(ctx, state->lightLinker, sequence->resourceManager);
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

    const float survival = ctx.knownHit ? 1 : getSurvival(ctx); // one that has waited has had its chance
    if (survival < 1) {
        if (!(ctx.getDMCValue() < survival)) {
            ctx.hitKind = hitNothing;
            ctx.result.setOpaqueBlack();
            return {};
        }
        ctx.pathWeight /= survival;
    }

    if (!isPlainShadowRay(ctx))
        findIntersection(ctx);
    else if (settleShadowRay(ctx, *getSequenceData()))
        return {};

    Layers layers(ctx);
    shadeSegment(ctx, ctx.rayOrigin, layers);
    if (goesBehind(ctx, layers.total)) traceBehind(ctx, layers);
    ctx.result = layers.total;
    if (survival < 1) {
        ctx.pathWeight *= survival;
        ctx.result.color /= survival;
    }
    if (ctx.result.fragment && ctx.isCameraHit() && ctx.hasHit()) setDefaultRenderChannels(ctx);
    return ctx.result.color;
}

} // namespace KUtils
