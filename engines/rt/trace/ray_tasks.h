#pragma once

// A path goes on by one segment at a time: the trace task finds the first hits of all waiting rays, and the
// shader task has the core shade them. What the materials send on from there waits for the next round.

#include "engines/rt/server/rt_server.h"
#include "engines/rt/trace/packets.h"
#include "engines/rt/trace/tasks.h"

namespace KUtils {

class PacketShaderTask final : public SimpleTask<RayPacketRef>, private RTRayCallback {
public:
    // Shading may take long: stop() is asked before each packet.
    PacketShaderTask(RayPacketQueue& queue, const std::function<bool()>& stop) : queue(queue), stop(stop) {}

    // Whether the rays that materials send wait for the next round, to be traced together: only a device
    // gains from many rays at once.
    bool raysWait = false;
    bool hasPortals = false;

private:
    void addRay(const KeloContext&) override;
    void addShadowRay(const KeloContext&, const Color& light) override;
    bool takesShadowRays() override { return !hasPortals; }
    bool execute(bool first, std::span<RayPacketRef>) override;
    RTRay& copy(const KeloContext&);

    RayPacketQueue& queue;
    const std::function<bool()>& stop;
};

class PacketRaysTraceTask final : public Task {
public:
    PacketRaysTraceTask(RTServer& server, int thread, RayPacketQueue& queue, PacketShaderTask& shader)
        : server(server), thread(thread), queue(queue), shader(shader) {}

    void pushLevel() override {}
    void executeLevel(bool first) override;
    bool isIdle() const override { return queue.isEmpty(); }
    void popLevel() override {}

private:
    RTServer& server;
    int thread;
    RayPacketQueue& queue;
    PacketShaderTask& shader;
    RTServer::GPUBatch batch;
};

} // namespace KUtils
