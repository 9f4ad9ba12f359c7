/*
 * Sends the same blocks of rays through a ray server and an Embree scene, and reports the speed of
 * each, their ratio and how far their hits differ. On each thread of a benchmark, race picks a
 * block, hands it to traceOurs and then to traceEmbree, and reads the thread's processor clock
 * around both. The threads share the server, the scene and the rays, but keep their own sums.
 * newEmbreeMesh builds a committed scene that can be traced directly or placed as an instance.
 */
#pragma once

// Our rays a second beside Embree's on the same rays. Both take turns on the same cores, and each is charged
// for its own processor time: the ratio holds on a busy machine too.

#include "bench/meters.h"

#include <kelo/ray_server.h>

#include <benchmark/benchmark.h>
#include <embree3/rtcore.h>

namespace KUtils {

struct Ray {
    float from[3], along[3];
};

enum Rays { coherent, incoherent };

struct Nearest final : IntersectCallback {
    // A call without a primitive adds nothing. The sum runs over a whole block, since traceOurs
    // uses one object for all its rays.
    bool onHit(RayQuery&, GenericPrimitive* hit, int) override {
        hits += hit != nullptr;
        return false;
    }
    int hits = 0;
};

inline int traceOurs(RayServerInterface& server, const Ray* rays, int count, int thread) {
    Nearest nearest;
    for (int i = 0; i < count; i++) {
        RayQuery ray;
        double from[3] = {rays[i].from[0], rays[i].from[1], rays[i].from[2]};
        ray.set(from, rays[i].along, 0, 1e18, 0);
        server.intersect(ray, thread, &nearest, 0);
    }
    return nearest.hits;
}

inline int traceEmbree(RTCScene embree, const Ray* rays, int count, Rays kind) {
    int hits = 0;
    RTCIntersectContext context;
    rtcInitIntersectContext(&context);
    if (kind == coherent) context.flags = RTC_INTERSECT_CONTEXT_FLAG_COHERENT;
    for (int i = 0; i < count; i++) {
        RTCRayHit ray = {};
        ray.ray.org_x = rays[i].from[0];
        ray.ray.org_y = rays[i].from[1];
        ray.ray.org_z = rays[i].from[2];
        ray.ray.dir_x = rays[i].along[0];
        ray.ray.dir_y = rays[i].along[1];
        ray.ray.dir_z = rays[i].along[2];
        ray.ray.tfar = INFINITY;
        ray.ray.mask = ~0u;
        // Embree leaves geomID untouched on a miss, so the test below relies on this reset for
        // each ray.
        ray.hit.geomID = ray.hit.instID[0] = RTC_INVALID_GEOMETRY_ID;
        rtcIntersect1(embree, &context, &ray);
        hits += ray.hit.geomID != RTC_INVALID_GEOMETRY_ID;
    }
    return hits;
}

inline void race(benchmark::State& state, RayServerInterface& server, RTCScene embree,
                 const std::vector<Ray>& rays, Rays kind) {
    constexpr int block = 4096;
    // Spreads up to eight threads over the list: of 1,048,576 rays, thread 3 starts at 393,216.
    // The length must be a multiple of 8 * 4096, or a block could run past the end.
    size_t place = rays.size() / 8 * size_t(state.thread_index());
    double ours = 0, embrees = 0, traced = 0, wrong = 0;
    for (auto _ : state) {
        const Ray* some = &rays[place];
        place = (place + block) % rays.size();
        double start = processorTime();
        int hits = traceOurs(server, some, block, state.thread_index());
        double middle = processorTime();
        // Compares totals, so a hit too many and one too few in the same block cancel out.
        wrong += std::abs(hits - traceEmbree(embree, some, block, kind));
        ours += middle - start;
        embrees += processorTime() - middle;
        traced += block;
    }
    using benchmark::Counter;
    state.counters["Mrays/s a thread"] = Counter(traced / ours / 1e6, Counter::kAvgThreads);
    state.counters["Embree's"] = Counter(traced / embrees / 1e6, Counter::kAvgThreads);
    // Above 1 when the server is faster: 2 means that Embree took twice the time.
    state.counters["ratio"] = Counter(embrees / ours, Counter::kAvgThreads);
    state.counters["hits apart"] = wrong;
}

// Embree reads the caller's lists, which must live as long as the scene.
inline RTCScene newEmbreeMesh(RTCDevice device, const void* vertices, size_t vertexCount, const void* faces,
                              size_t faceCount) {
    RTCScene scene = rtcNewScene(device);
    RTCGeometry geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
    rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, vertices, 0, 12,
                               vertexCount);
    rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, faces, 0, 12, faceCount);
    rtcCommitGeometry(geometry);
    rtcAttachGeometry(scene, geometry);
    // The scene holds its own reference once the geometry is attached.
    rtcReleaseGeometry(geometry);
    rtcCommitScene(scene);
    return scene;
}

} // namespace KUtils
