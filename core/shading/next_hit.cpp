// Finds what a ray meets next.
//
// The point of a hit is inexact. A ray that began right there could miss what touches the surface, such as
// the table under a glass. Or it could meet the surface once more, at an edge. So where does it begin?
//
//   it comes back       a little before the hit, on the ray that has found it: the next wall of a corner may
//                       be right ahead
//   it goes on behind   a little before the hit; the object's own faces count only from a little behind it
//
// Where the surface touches the one from which the path has come, the ray has to do with both:
//
//   it comes back       a little behind the hit, so that it meets the first surface again
//   it goes on behind   a little behind both

#include "core/renderer_state.h"
#include "core/shading/tracing.h"

#include <kelo/material.h>
#include <kelo/shade_data.h>
#include <kelo/tracing.h>

namespace KUtils {

namespace {

// The part of a ray in which the ray server looks for a hit.
struct Segment {
    TracePoint origin;
    Vector along; // its length is the unit of distances
    double start, end;
    uint64_t skipID; // the face that the ray leaves
    // The object that the ray leaves. As far as passedUntil, its faces don't count.
    const KeloShadeData* passed = nullptr;
    double passedUntil = -INFINITY;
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

// The same ray finds a face at the same distance each time, but for this.
double getRounding(double distance) { return 1e-12 * std::abs(distance); }

// Whether the ray has met its hit right where it left another surface: the two touch.
bool touchesPrevious(const KeloContext& hit) {
    return (hit.hitDistance - hit.mint) * getLargest(hit.traceVector) <=
           2 * getInexactness(hit.rayOrigin, hit.refPoint);
}

// How far before the hit a ray begins that goes on behind it: not as far back as the surface through which
// the path has come. At a grazing angle that one may be far along the ray, but near.
double getRunUp(const Segment& ray, const KeloContext& hit, double step) {
    const double way = std::abs(dot(ray.along, hit.geomNormal)),
                 gap = (hit.hitDistance - hit.mint) * std::abs(dot(hit.traceVector, hit.geomNormal));
    return gap < 2 * step * way ? std::max(gap / (2 * way), step / 8) : step;
}

// Begins a ray at another ray's hit, as told above.
void leaveHit(Segment& ray, const KeloContext& hit) {
    const bool comesBack = dot(ray.along, hit.geomNormal) * dot(hit.rayDir, hit.geomNormal) < 0,
               touches = touchesPrevious(hit);
    const double width = getInexactness(ray.origin);
    if (comesBack && !touches) {
        const TracePoint back = TracePoint(hit.rayDir) * width;
        ray.origin -= back;
        if (ray.end <= 1) ray.along += Vector(back); // to the same light
        return;
    }
    const double step = width / getLargest(ray.along);
    ray.passed = hit.shadeData;
    ray.passedUntil = comesBack ? 0 : step;
    if (touches)
        ray.start = comesBack ? -step : step;
    else
        ray.start = -getRunUp(ray, hit, step);
}

// Where the ray server has to look for the next hit of a context's ray.
Segment getSegment(const KeloContext& ctx) {
    Segment ray{ctx.rayOrigin, ctx.traceVector, ctx.mint, ctx.maxt, ctx.skipID};
    if (!ctx.skipID) return ray;
    if (ctx.skipID == ctx.hitID) { // passHit has set the start
        ray.passed = ctx.shadeData;
        ray.passedUntil = ctx.hitDistance + getStep(ctx);
    } else if (ctx.parent && ctx.parent->hitID == ctx.skipID && ray.start == 0) {
        leaveHit(ray, *ctx.parent);
    } else {
        ray.start += getInexactness(ray.origin) / getLargest(ray.along);
    }
    return ray;
}

void fillQuery(KeloContext& ctx, const Segment& ray, bool anyBlocker, RayQuery& query) {
    // As a float, the time may become 1, where moving geometry has ended.
    constexpr float beforeOne = 0x1.fffffep-1f;
    query.set(&ray.origin.x, &ray.along.x, ray.start, ray.end, std::min(float(ctx.time), beforeOne));
    query.skipFaceId = ray.skipID;
    query.context = &ctx;
    query.threadIndex = ctx.threadIndex;
    query.flags = anyBlocker ? queryAnyBlocker : 0;
}

void giveBack(const KeloContext& ctx, RayQuery& query) {
    if (Resource* held = std::exchange(query.hitResource, nullptr))
        sequenceOf(ctx)->resourceManager->releaseResource(ctx.threadIndex, held);
}

// Lets a query go on whose hit doesn't count: from a little before the hit, for what touches that. From the
// next hit it goes on right behind, and so comes to an end.
void leaveHit(RayQuery& query) {
    const TracePoint origin(query.origin);
    const Vector along(query.direction);
    const double step =
        getInexactness(origin, origin + TracePoint(along) * query.hitDistance) / getLargest(along);
    if (query.hitDistance - query.minDistance <= 2 * step) {
        query.minDistance = query.hitDistance + getRounding(query.hitDistance);
    } else {
        query.minDistance = query.hitDistance - step;
        query.skipFaceId = query.hitFaceId;
    }
    query.clear();
}

// Finds the next hit of a context's ray that counts.
class NextHit {
public:
    NextHit(KeloContext& ctx, LightLinkerInterface* linker, bool stopsAtBlockers)
        : ctx(ctx),
          linker(ctx.rayFlags & rayShadow && ctx.rayLight ? linker : nullptr),
          stopsAtBlockers(stopsAtBlockers),
          passesBackFaces(sequence.options.geom_backfaceCull && (ctx.isCameraHit() || ctx.isShadowRay())) {}

    // Returns whether the context has a hit now.
    bool find() {
        const RayQuery* known = std::exchange(ctx.knownHit, nullptr);
        if (!sequence.rayServer || ctx.rayDir == Vector()) return false;
        const Segment ray = getSegment(ctx);
        ctx.rayOrigin = ray.origin; // distances count from here, behind the hit too
        ctx.traceVector = ray.along;
        RayQuery query;
        fillQuery(ctx, ray, stopsAtBlockers, query);
        bool found = known ? takeOver(*known, query) : findNearest(query);
        for (; found; found = findNearest(query)) {
            const bool isNear = query.hitDistance <= ray.passedUntil;
            blocked = stopsAtBlockers && !isNear && blocksAllLight(*query.hitPrimitive);
            if (blocked) break;
            IntersectionData hit = getIntersectionData(query, *query.hitPrimitive);
            if (!(isNear && hit.shadeData == ray.passed) && !passes(hit)) {
                take(hit, query);
                if (isInsideBody()) enterWhatTouches(query);
                return true;
            }
            giveBack(ctx, query);
            leaveHit(query);
        }
        giveBack(ctx, query);
        return false;
    }

    bool blocked = false; // by a hit that blocks all light: the context learns nothing about it

private:
    bool findNearest(RayQuery& query) const {
        return sequence.rayServer->findNearest(query, ctx.threadIndex);
    }

    // For a query that was answered already.
    bool takeOver(const RayQuery& known, RayQuery& query) const {
        static_cast<RayHit&>(query) = known;
        query.hitResource = known.hitResource;
        if (query.hitResource) sequence.resourceManager->useResource(ctx.threadIndex, query.hitResource);
        return query.hitPrimitive;
    }

    bool passes(const IntersectionData& hit) const {
        if (passesBackFaces && dot(Vector(hit.geomNormal), ctx.rayDir) > 0) return true;
        if (ctx.rayFlags & rayLightsOnly) return !queryInterface<LightInterface>(hit.shadeData);
        if (!linker && !ctx.isCameraHit()) return false;
        auto* object = queryInterface<DefaultKeloShadeData>(hit.shadeData);
        if (!object) return false;
        return linker ? !linker->castsShadow(object->getObjectKey(ctx), ctx.rayLight)
                      : !object->getPrimaryVisibility();
    }

    // The context takes over what is held for the hit.
    void take(IntersectionData& hit, RayQuery& query) {
        hit.heldResource = std::exchange(query.hitResource, nullptr);
        ctx.setRayResult(hitSurface, &hit);
    }

    bool isInsideBody() const {
        return ctx.backSide && ctx.transpDepth == 0 && ctx.currentVolume(nullptr) && !ctx.isShadowRay();
    }

    // Where a body touches another one, there is no air between them: a ray inside comes into the other one
    // before it leaves the first. Else rounding would decide whether the first body's face reflects it.
    void enterWhatTouches(const RayQuery& found) {
        const double reach = getStep(ctx) / 4; // no more than rounding
        RayQuery next = found;
        next.clear();
        next.skipFaceId = ctx.hitID;
        next.minDistance = ctx.hitDistance - getRounding(ctx.hitDistance);
        next.maxDistance = ctx.hitDistance + reach;
        if (!findNearest(next)) return;
        IntersectionData hit = getIntersectionData(next, *next.hitPrimitive);
        const bool isNew = hit.shadeData != ctx.shadeData && hit.hitFaceId != ctx.skipID;
        if (isNew && dot(Vector(hit.geomNormal), ctx.rayDir) < 0) take(hit, next);
        giveBack(ctx, next);
    }

    KeloContext& ctx;
    const KeloSequenceData& sequence = *sequenceOf(ctx);
    LightLinkerInterface* const linker;
    const bool stopsAtBlockers, passesBackFaces;
};

// Whether a shadow ray from here may end at any object that blocks all light. Not so in fog, and where an
// object may cast no shadow for some light, or only from one side.
bool stopsAtAnyBlocker(KeloContext& ctx) {
    return !(ctx.rayFlags & rayLightsOnly) && !ctx.currentVolume(nullptr) &&
           !sequenceOf(ctx)->options.geom_backfaceCull && !ctx.renderer->getState()->lightLinker;
}

} // namespace

bool findNextHit(KeloContext& ctx, LightLinkerInterface* linker) {
    return NextHit(ctx, linker, false).find();
}

std::optional<bool> findBlocker(KeloContext& ctx) {
    NextHit next(ctx, nullptr, true);
    if (next.find()) return {};
    return next.blocked;
}

void passHit(KeloContext& ctx) {
    const double step = getStep(ctx);
    if (!touchesPrevious(ctx))
        ctx.mint = ctx.hitDistance - step;
    else if (ctx.transpDepth == 0)
        ctx.mint = ctx.hitDistance + step;
    else // the surface before was the same ray's hit, too
        ctx.mint = ctx.hitDistance + getRounding(ctx.hitDistance);
    ctx.skipID = ctx.hitID;
    ctx.transpDepth++;
    ctx.renderer->findIntersection(ctx);
}

bool isPlainShadowRay(KeloContext& ctx) {
    return ctx.isShadowRay() && ctx.rayLight && !(ctx.flags2 & ownDiffuse) &&
           !(ctx.rayFlags & rayEnvironment) && stopsAtAnyBlocker(ctx);
}

std::optional<bool> KeloContext::isBlocked(const LightRay& way) {
    const bool crosses = volume && dot(way.along, geomNormal) * dot(rayDir, geomNormal) > 0;
    if (crosses || !stopsAtAnyBlocker(*this)) return {};
    RayServerInterface2* server = sequenceOf(*this)->rayServer;
    if (!server) return false;
    Segment ray{way.origin, way.along, 0, way.reach, hitID};
    if (hitID) leaveHit(ray, *this);
    RayQuery query;
    fillQuery(*this, ray, true, query);
    const Temporarily asShadowRay(rayFlags, rayFlags | rayShadow); // domes let shadow rays pass
    if (!server->findNearest(query, threadIndex)) return false;
    const bool blocked = query.hitDistance > ray.passedUntil && blocksAllLight(*query.hitPrimitive);
    giveBack(*this, query);
    if (blocked) return true;
    return {};
}

void makeRayQuery(KeloContext& ctx, RayQuery& query) {
    fillQuery(ctx, getSegment(ctx), isPlainShadowRay(ctx), query);
}

} // namespace KUtils
