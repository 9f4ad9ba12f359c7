#include "engines/rt/trace/packets.h"

#include <kelo/material.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

// A ray's children are traced later only from its first hit, which the ray keeps for them, and only where
// nothing else wants their result on the way to the pixel.
RTRayCallback* RTRay::getRayCallback(const MaterialInterface& asker) {
    const bool isDirect = transpDepth == 0 && shadeable && shadeable->getMaterial() == &asker;
    return isDirect && renderer->getSequenceData()->intersectionShader->keepsResults() ? callback : nullptr;
}

void GiveBack::operator()(RTRayPacket* packet) const { pool->give(*packet); }

RayPacketRef RayPacketPool::take() {
    if (spare.empty()) spare.push_back(&packets.emplace_back());
    RayPacketRef packet(spare.back(), {this});
    spare.pop_back();
    return packet;
}

void RayPacketPool::give(RTRayPacket& packet) {
    auto release = [&](Resource*& held) {
        if (held) resources.releaseResource(thread, std::exchange(held, nullptr));
    };
    for (RayQuery& query : packet.getQueries()) release(query.hitResource);
    for (RTRay& ray : packet.getRays()) release(ray.heldResource);
    packet.count = 0;
    spare.push_back(&packet);
}

RTRay& RayPacketQueue::allocRay(bool isShadowRay) {
    RayPacketRef& packet = open[isShadowRay];
    if (packet && packet->count == packetSize) full.push_back(std::move(packet));
    if (!packet) packet = pool.take();
    return packet->rays[packet->count++];
}

std::vector<RayPacketRef> RayPacketQueue::takeAll() {
    for (RayPacketRef& packet : open)
        if (packet) full.push_back(std::move(packet));
    return std::exchange(full, {});
}

} // namespace KUtils
