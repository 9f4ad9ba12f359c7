/*
 * Finds the hits of rays in the server's geometry set: the hits of one ray, one by one for a
 * callback, or the nearest hit for each ray of a packet. Nothing is traced before the geometry is
 * built, and an Access is held while the set is in use; the thread index comes from it. A GPU
 * batch first goes to the device for the static triangles. The set then adds the rest, or does
 * everything where the device's answer does not count.
 */
#include "engines/rt/server/rt_server.h"

#include <kelo/context.h>

namespace KUtils {

// The callback's last answer is kept in more: after a false, the closing call, which brings the
// count and no hit, is left out. It does come when there was no hit or nothing is built.
int RTServer::intersectAll(RayQuery* ray, int thread, IntersectCallback2* callback, double epsilon) {
    int count = 0;
    bool more = true;
    if (isBuilt()) {
        const Access access(*this, thread, 1);
        ray->threadIndex = access.thread;
        count = set.findAll(*ray, access.thread, epsilon, [&](GeometrySet::Kind kind, int i) {
            return more = callback->onHit(ray, true, i, kind, set.findIndex(kind, ray->hitPrimitive));
        });
    }
    if (more) callback->onHit(ray, false, count, GeometrySet::nothing, 0);
    return count;
}

void RTServer::tracePacket(int thread, std::span<RayQuery> rays) {
    if (!isBuilt()) return;
    const Access access(*this, thread, int(rays.size()));
    for (RayQuery& ray : rays) set.findNearest(ray, access.thread, ray.minDistance);
}

// Devices know a triangle by where it is stored.
int RTServer::findSkipIndex(const RayQuery& ray) const {
    const KeloContext* sender = ray.context ? ray.context->parent : nullptr;
    const bool leavesHit = sender && ray.skipFaceId && sender->hitID == ray.skipFaceId;
    return leavesHit ? set.sets[0].still.findFace(sender->hitPrimitive) : -1;
}

void RTServer::takeDeviceHit(RayQuery& ray, const float* result, size_t stride) {
    // The results lie field by field, with one float per ray in each: with 100 rays, the index of
    // ray 3 is at 3 + 3 * 100 = 303.
    const float distance = result[0], weight2 = result[stride], weight1 = result[2 * stride];
    const double index = result[3 * stride];
    SDTreeBunch& faces = set.sets[0].still;
    // Written so that a NaN fails too; the ray then keeps what it had.
    if (!(index >= 0 && index < faces.count())) return;
    SimpleStaticTriangle& face = faces[int(index)];
    ray.hitDistance = distance;
    ray.hitPrimitive = &face;
    ray.hitFaceId = face.id;
    ray.hitBary[0] = 1 - weight1 - weight2;
    ray.hitBary[1] = weight1;
    ray.hitBary[2] = weight2;
}

void RTServer::tracePacketsOnGPU(int thread, GPUBatch& batch) {
    if (!isBuilt()) return;
    // The former size is read before the resize below, as the device is told both.
    const size_t count = batch.rays.size(), previousCount = batch.skipIndices.size();
    constexpr size_t resultFloats = 16; // a ray; devices may use all
    batch.origins.assign(4 * count, 0);
    batch.directions.assign(4 * count, 0);
    batch.minDistances.resize(count);
    batch.maxDistances.resize(count);
    batch.skipIndices.resize(count);
    batch.results.resize(resultFloats * count);
    for (size_t i = 0; i < count; i++) {
        const RayQuery& ray = *batch.rays[i];
        std::copy_n(ray.origin, 3, &batch.origins[4 * i]);
        std::copy_n(ray.direction, 3, &batch.directions[4 * i]);
        batch.minDistances[i] = float(ray.minDistance);
        batch.maxDistances[i] = float(ray.maxDistance);
        batch.skipIndices[i] = findSkipIndex(ray);
    }
    gpu->traceRayPacket(batch.origins.data(), batch.directions.data(), batch.minDistances.data(),
                        batch.maxDistances.data(), 0, 0, 0, 0, batch.skipIndices.data(), batch.results.data(),
                        int(previousCount), int(count), thread);

    const bool answered = gpu->isMixedTraceMode();
    const Access access(*this, thread, int(count));
    for (size_t i = 0; i < count; i++) {
        RayQuery& ray = *batch.rays[i];
        const bool counts = answered && !ray.getSideMode(); // devices see both sides
        if (counts) takeDeviceHit(ray, &batch.results[i], count);
        set.findNearest(ray, access.thread, ray.minDistance,
                        counts ? GeometrySet::withoutStillTriangles : GeometrySet::everything);
    }
}

} // namespace KUtils
