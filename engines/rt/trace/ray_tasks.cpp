/*
 * Carries paths on by one round: the trace task empties the queue, fills in the first hits and
 * appends the packets for the shader, which has the core shade them and adds each ray's share
 * straight to its sample. Children come back through the callback as copies in the queue. They
 * still refer to their parents, so a parent's packet has to outlive them.
 */
#include "engines/rt/trace/ray_tasks.h"

#include <kelo/tracing.h>

namespace KUtils {

namespace {

void shade(RTRay& ray, const RayQuery& traced, RTRayCallback* callback) {
    ray.callback = callback;
    ray.knownHit = &traced;
    const Color color = ray.traceCurrentRay();
    AColor& pixel = ray.sample->color;
    pixel.color +=
        ray.isShadowRay() ? ray.light * ray.result.alpha.whiteComplement() : color * ray.pathWeight;
    // Only a ray without a parent sets alpha and backdrop; its descendants add nothing but colour.
    if (ray.parent) return;
    pixel.alpha = ray.result.alpha.intensity();
    ray.sample->backdrop = ray.result.backdrop;
}

} // namespace

RTRay& PacketShaderTask::copy(const KeloContext& child) {
    RTRay& ray = queue.allocRay(child.isShadowRay());
    static_cast<ContextFields&>(ray) = child;
    // A list that starts at the child's own node must start at the copy's node instead, or it
    // would still lead into the child.
    if (child.volumeList == &child.ownVolumeNode) ray.volumeList = &ray.ownVolumeNode;
    ray.sample = static_cast<RTRay*>(child.parent)->sample;
    return ray;
}

// The weights of rays leave out the fog before their sender.
void PacketShaderTask::addRay(const KeloContext& child) {
    copy(child).pathWeight *= child.parent->volumeResult.transparency;
}

void PacketShaderTask::addShadowRay(const KeloContext& child, const Color& light) {
    copy(child).light = light * child.parent->pathWeight * child.parent->volumeResult.transparency;
}

bool PacketShaderTask::execute(bool, std::span<RayPacketRef> packets) {
    for (RayPacketRef& packet : packets) {
        if (stop()) break;
        RTRayCallback* callback = raysWait && !queue.isCrowded() ? this : nullptr;
        for (size_t i = 0; i < packet->count; i++) shade(packet->rays[i], packet->queries[i], callback);
        // The queue never mixes the two kinds, so the first ray speaks for the packet.
        if (packet->rays[0].isShadowRay()) packet = nullptr;
    }
    return false;
}

void PacketRaysTraceTask::executeLevel(bool) {
    std::vector<RayPacketRef> packets = queue.takeAll();
    if (packets.empty()) return;
    const bool onGPU = server.tracesOnGPU(thread);
    batch.rays.clear();
    for (RayPacketRef& packet : packets) {
        for (size_t i = 0; i < packet->count; i++) {
            makeRayQuery(packet->rays[i], packet->queries[i]);
            // A ray without a direction keeps its place, so that rays and queries still match by
            // index, but gets no length to search.
            if (packet->rays[i].rayDir == Vector()) packet->queries[i].maxDistance = 0;
            if (onGPU) batch.rays.push_back(&packet->queries[i]);
        }
        if (!onGPU) server.tracePacket(thread, packet->getQueries());
    }
    if (onGPU) server.tracePacketsOnGPU(thread, batch);
    for (RayPacketRef& packet : packets) shader.appendRecord(std::move(packet));
}

} // namespace KUtils
