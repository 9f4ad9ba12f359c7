// What a ray meets next.
//
// Surfaces touch, such as a glass and the table on which it stands. They are then nearer to each other than
// rounding, so that no ray from one of them could tell on which side of the other it begins. All that lies
// within rounding of a hit therefore counts as one place. The ray that has come there meets the faces of the
// place in one order, and a ray that leaves one of them first meets its neighbour in this order. Only behind
// the last face, or in front of the first one, does it come into the open.

#include "core/renderer_state.h"
#include "core/shading/tracing.h"

#include <kelo/material.h>
#include <kelo/shade_data.h>
#include <kelo/tracing.h>

namespace KUtils {

namespace {

struct Ray {
    TracePoint origin;
    Vector along; // its length is the unit of distances
    double start, end;
};
Ray getRay(const KeloContext& ctx) { return {ctx.rayOrigin, ctx.traceVector, ctx.mint, ctx.maxt}; }

template<class V> double getLargest(const V& v) {
    return std::max({std::abs(v.x), std::abs(v.y), std::abs(v.z)});
}

// How far a point may be from where it belongs.
double getInexactness(const TracePoint& p) { return 1e-6 * getLargest(p); }

// How far the hit's place reaches to both sides, on a ray that crosses it.
double getReach(const Ray& ray, const KeloContext& hit) {
    const double width = std::max(getInexactness(ray.origin), getInexactness(hit.refPoint));
    return width / std::max<double>(std::abs(dot(ray.along, hit.geomNormal)), 0.1 * getLargest(ray.along));
}

// The ray that has come to the hit's place. Hits of later rays at the same place are found on this one, and
// have no distance from the start of their own.
KeloContext& getArrival(KeloContext& hit) {
    return hit.hitDistance == 0 && hit.parent ? getArrival(*hit.parent) : hit;
}

// Whether the ray goes on behind the hit's face, and not back to the side from which the arrival has come.
bool goesBehind(const Vector& ray, const KeloContext& hit, const KeloContext& arrival) {
    return dot(ray, hit.geomNormal) * dot(arrival.rayDir, hit.geomNormal) >= 0;
}

// Where the ray server has to look for what a ray meets when it leaves a hit: the ray, made a little longer
// at its start, so that it also finds what touches the hit.
struct WayOut {
    explicit WayOut(const Ray& given) : ray(given) {}
    WayOut(const Ray& given, KeloContext& from) : sender(&from), ray(given) {
        const KeloContext& arrival = getArrival(from);
        if (goesBehind(ray.along, from, arrival)) {
            // It begins a little before the place, to find out whether there is anything else.
            const double reach = getReach(ray, from);
            placeEnd = ray.start + reach;
            ray.start -= reach;
            return;
        }
        // The next wall of a corner may be right ahead: so the ray begins where the place was seen from.
        const double reach = getReach(getRay(arrival), from), way = arrival.hitDistance - arrival.mint;
        comesBackThrough = &from != &arrival || way <= reach;
        const TracePoint back =
            TracePoint(arrival.traceVector) * (comesBackThrough ? reach : std::min(reach, way / 2));
        ray.origin -= back;
        if (ray.end <= 1) ray.along += Vector(back); // to the same light
    }

    KeloContext* sender = nullptr; // null: the ray leaves no hit
    Ray ray;
    double placeEnd = -INFINITY;   // what the ray finds before this distance lies at the sender's place
    bool comesBackThrough = false; // faces of the place may lie between the hit and where the ray begins
};

// A ray that passes its own hit goes on from there.
bool passesHit(const KeloContext& ctx) { return ctx.skipID && ctx.skipID == ctx.hitID; }

WayOut getWayOut(KeloContext& ctx) {
    Ray ray = getRay(ctx);
    if (passesHit(ctx)) {
        ray.start = ctx.hitDistance;
        if (ray.start >= unlimited) return WayOut(ray); // domes find out themselves which one is next
        return {ray, ctx};
    }
    if (ctx.skipID && ctx.parent && ctx.parent->hitID == ctx.skipID && ray.start == 0)
        return {ray, *ctx.parent};
    if (ctx.skipID) ray.start += getInexactness(ray.origin) / getLargest(ray.along);
    return WayOut(ray);
}

void fillQuery(KeloContext& ctx, const Ray& ray, uint64_t skipID, RayQuery& query) {
    // As a float, the time may become 1, where moving geometry has ended.
    constexpr float beforeOne = 0x1.fffffep-1f;
    query.set(&ray.origin.x, &ray.along.x, ray.start, ray.end, std::min(float(ctx.time), beforeOne));
    query.skipFaceId = skipID;
    query.context = &ctx;
    query.threadIndex = ctx.threadIndex;
}

void giveBack(const KeloContext& ctx, RayQuery& query) {
    if (Resource* held = std::exchange(query.hitResource, nullptr))
        sequenceOf(ctx)->resourceManager->releaseResource(ctx.threadIndex, held);
}

// Distances that differ by less than this share are equal.
constexpr double distanceRounding = 1e-12;

// Lets a query go on behind its hit: to another face at the same distance, and then to what is behind both.
void leaveHit(const KeloContext& ctx, RayQuery& query) {
    giveBack(ctx, query);
    const double least = distanceRounding * std::abs(query.hitDistance);
    const bool isSecond = query.hitDistance - query.minDistance <= 2 * least;
    query.minDistance = query.hitDistance + (isSecond ? least : -least);
    query.skipFaceId = query.hitFaceId;
    query.clear();
}

// Where a face comes among those of its place.
struct Rank {
    bool isExit;  // out of the body around the ray: comes after all faces by which it enters another body
    double after; // how far behind the hit from which the others are looked for
    auto operator<=>(const Rank&) const = default;
};

// Finds the next hit of a context's ray.
class NextHit {
public:
    NextHit(KeloContext& ctx, LightLinkerInterface* linker, bool stopsAtBlockers)
        : ctx(ctx),
          server(*sequenceOf(ctx)->rayServer),
          linker(ctx.rayFlags & rayShadow && ctx.rayLight ? linker : nullptr),
          stopsAtBlockers(stopsAtBlockers),
          passesBackFaces(sequenceOf(ctx)->options.geom_backfaceCull &&
                          (ctx.isCameraHit() || ctx.isShadowRay())) {}

    // Returns whether the context has a hit now.
    bool find() {
        const RayQuery* known = std::exchange(ctx.knownHit, nullptr);
        const WayOut way = getWayOut(ctx);
        if (way.comesBackThrough && takeNeighbour(*way.sender, previous)) return true;
        if (blocked) return false;

        RayQuery query;
        fillQuery(ctx, way.ray, ctx.skipID, query);
        query.flags = stopsAtBlockers ? queryAnyBlocker : 0;
        if (known) {
            static_cast<RayHit&>(query) = *known;
            query.hitResource = known->hitResource;
            if (query.hitResource)
                sequenceOf(ctx)->resourceManager->useResource(ctx.threadIndex, query.hitResource);
        }
        if (!search(query, way.placeEnd, known)) return false;
        if (query.hitDistance <= way.placeEnd) {
            giveBack(ctx, query);
            if (takeNeighbour(*way.sender, next)) return true;
            if (blocked) return false;
            query.clear();
            query.skipFaceId = ctx.skipID;
            query.minDistance = way.placeEnd;
            if (!search(query, way.placeEnd)) return false;
        }
        ctx.rayOrigin = way.ray.origin;
        ctx.traceVector = way.ray.along;
        take(query, query.hitDistance);
        if (ctx.backSide && isInsideBody(ctx)) takeNeighbour(ctx, first);
        return true;
    }

    bool blocked = false; // by a hit that blocks all light: the context learns nothing about it

private:
    // Whether a ray inside a body comes into what touches the body before it leaves that: there is no air
    // between them. Else rounding would decide whether the first body's face reflects the ray.
    static bool isInsideBody(KeloContext& arrival) {
        return arrival.parent && !arrival.isShadowRay() && arrival.currentVolume(nullptr);
    }

    enum Neighbour { first, previous, next };

    // Takes another face at the hit's place: the first one, or that which comes before or after the hit.
    // Returns false where there is none.
    bool takeNeighbour(KeloContext& from, Neighbour which) {
        KeloContext& arrival = getArrival(from);
        Ray ray = getRay(arrival);
        const TracePoint way = from.refPoint - ray.origin, along(ray.along);
        const double reach = getReach(ray, from),
                     here = &from == &arrival ? from.hitDistance : dot(way, along) / dot(along, along),
                     least = distanceRounding * std::abs(here);
        ray.start = here - reach;
        ray.end = here + reach;

        const bool inBody = isInsideBody(arrival);
        const auto isExit = [&](const Vector& normal) { return inBody && dot(normal, arrival.rayDir) > 0; };
        const Rank own{isExit(from.geomNormal), 0};
        // A face at the same distance as this one comes after it if the ray has met this one first, else
        // before.
        const bool isSecond = &from != &arrival || here - from.mint <= least;
        const double equal = isSecond == goesBehind(from.rayDir, from, arrival) ? -least : least;
        // A ray that comes right between two faces of an object hits both, but crosses one surface.
        const auto isOnEdge = [](const float* bary) { return std::min({bary[0], bary[1], bary[2]}) < 1e-6f; };

        RayQuery query, best;
        std::optional<Rank> bestRank;
        fillQuery(ctx, ray, from.hitID, query);
        for (; server.findNearest(query, ctx.threadIndex); leaveHit(ctx, query)) {
            const IntersectionData hit = getIntersectionData(query, *query.hitPrimitive);
            const bool isSame =
                hit.shadeData == from.shadeData && isOnEdge(query.hitBary) && isOnEdge(from.bary);
            if (query.hitFaceId == from.hitID || isSame || passes(hit)) continue;
            const double gap = query.hitDistance - here;
            const Rank rank{isExit(Vector(hit.geomNormal)), std::abs(gap) <= least ? equal : gap};
            if (which == next ? rank < own : rank > own) continue;
            if (bestRank && (which == previous ? rank < *bestRank : rank > *bestRank)) continue;
            giveBack(ctx, best);
            best = query;
            query.hitResource = nullptr;
            bestRank = rank;
        }
        if (!bestRank) return false;
        blocked = stopsAtBlockers && blocksAllLight(*best.hitPrimitive);
        if (blocked)
            giveBack(ctx, best);
        else
            take(best, &arrival == &ctx ? best.hitDistance : 0);
        return !blocked;
    }

    // Looks for the nearest hit that counts for the ray. At the place that it leaves, none blocks it yet.
    bool search(RayQuery& query, double placeEnd, bool isKnown = false) {
        for (; isKnown || server.findNearest(query, ctx.threadIndex); leaveHit(ctx, query)) {
            isKnown = false;
            if (!query.hitPrimitive) return false;
            blocked = stopsAtBlockers && query.hitDistance > placeEnd && blocksAllLight(*query.hitPrimitive);
            if (blocked) {
                giveBack(ctx, query);
                return false;
            }
            if (!mayPass || !passes(getIntersectionData(query, *query.hitPrimitive))) return true;
        }
        return false;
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
    void take(const RayQuery& query, double distance) {
        IntersectionData hit = getIntersectionData(query, *query.hitPrimitive);
        hit.hitDistance = distance;
        hit.heldResource = query.hitResource;
        ctx.mint = start;
        ctx.setRayResult(hitSurface, &hit);
    }

    KeloContext& ctx;
    RayServerInterface2& server;
    LightLinkerInterface* const linker;
    const bool stopsAtBlockers, passesBackFaces;
    const bool mayPass = passesBackFaces || linker || ctx.rayFlags & rayLightsOnly || ctx.isCameraHit();
    const double start = passesHit(ctx) ? ctx.hitDistance : ctx.mint;
};

bool canTrace(KeloContext& ctx) {
    if (sequenceOf(ctx)->rayServer && ctx.rayDir != Vector()) return true;
    ctx.knownHit = nullptr;
    return false;
}

// Whether a shadow ray from here may end at any object that blocks all light. Not so in fog, and where an
// object may cast no shadow for some light, or only from one side.
bool stopsAtAnyBlocker(KeloContext& ctx) {
    return !(ctx.rayFlags & rayLightsOnly) && !ctx.currentVolume(nullptr) &&
           !sequenceOf(ctx)->options.geom_backfaceCull && !ctx.renderer->getState()->lightLinker;
}

} // namespace

bool findNextHit(KeloContext& ctx, LightLinkerInterface* linker) {
    return canTrace(ctx) && NextHit(ctx, linker, false).find();
}

std::optional<bool> findBlocker(KeloContext& ctx) {
    if (!canTrace(ctx)) return false;
    NextHit next(ctx, nullptr, true);
    if (next.find()) return {};
    return next.blocked;
}

void passHit(KeloContext& ctx) {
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
    const Ray ray{way.origin, way.along, 0, way.reach};
    const WayOut out = hitID ? WayOut(ray, *this) : WayOut(ray);
    if (out.comesBackThrough) return {};
    RayQuery query;
    fillQuery(*this, out.ray, hitID, query);
    query.flags = queryAnyBlocker;
    const Temporarily asShadowRay(rayFlags, rayFlags | rayShadow); // domes let shadow rays pass
    if (!server->findNearest(query, threadIndex)) return false;
    const bool blocked = query.hitDistance > out.placeEnd && blocksAllLight(*query.hitPrimitive);
    giveBack(*this, query);
    if (blocked) return true;
    return {};
}

void makeRayQuery(KeloContext& ctx, RayQuery& query) {
    fillQuery(ctx, getWayOut(ctx).ray, ctx.skipID, query);
    query.flags = isPlainShadowRay(ctx) ? queryAnyBlocker : 0;
}

} // namespace KUtils
