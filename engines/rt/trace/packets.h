#pragma once

// Rays that wait to be traced, in packets. All of this belongs to one render thread.

#include "engines/common/gpu_engine.h"

#include <kelo/context.h>

#include <deque>
#include <memory>
#include <span>

namespace KUtils {

// A context of the core that knows its pixel. Its path weight is exactly what its colour counts there.
class RTRay final : public KeloContext2 {
public:
    RTRayCallback* getRayCallback(const MaterialInterface& asker) override;

    RTRayCallback* callback = nullptr; // null: its children are traced at once
    RTSample* sample = nullptr;
    Color light; // that a shadow ray brings to the pixel if nothing is in its way
};

struct RTRayPacket {
    std::span<RTRay> getRays() { return {rays, count}; }
    std::span<RayQuery> getQueries() { return {queries, count}; }

    size_t count = 0;
    RayQuery queries[packetSize]; // with the first hits, once the packet is traced
    RTRay rays[packetSize];
};

class RayPacketPool;
struct GiveBack {
    void operator()(RTRayPacket*) const;
    RayPacketPool* pool = nullptr;
};
using RayPacketRef = std::unique_ptr<RTRayPacket, GiveBack>;

class RayPacketPool {
public:
    RayPacketPool(ResourceManager& resources, int thread) : resources(resources), thread(thread) {}
    RayPacketRef take(); // without rays
    void give(RTRayPacket&);
    size_t countTaken() const { return packets.size() - spare.size(); }

private:
    ResourceManager& resources;
    int thread;
    std::deque<RTRayPacket> packets;
    std::vector<RTRayPacket*> spare;
};

// Shadow rays travel among themselves: they have no children, so their packets are soon free again.
class RayPacketQueue {
public:
    explicit RayPacketQueue(RayPacketPool& pool) : pool(pool) {}

    RTRay& allocRay(bool isShadowRay); // as it was left by its last user
    void cancelRay(bool isShadowRay) { open[isShadowRay]->count--; }
    bool isEmpty() const { return full.empty() && !open[0] && !open[1]; }
    std::vector<RayPacketRef> takeAll();
    // Paths through glass fork at every surface: without a limit they would fill the memory.
    bool isCrowded() const { return pool.countTaken() > 256; }

private:
    RayPacketPool& pool;
    std::vector<RayPacketRef> full;
    RayPacketRef open[2];
};

} // namespace KUtils
