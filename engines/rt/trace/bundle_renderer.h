#pragma once

// What one render thread does with a bundle: it takes the samples, on the processor or through a GPU engine,
// or looks what the pick ray meets.

#include "engines/rt/trace/ray_tasks.h"
#include "engines/rt/work/picks.h"

namespace KUtils {

// Sends camera rays, a few packets at a time.
class PacketImageTask final : public SimpleTask<std::span<RTSample>> {
public:
    PacketImageTask(KeloRenderer& core, int thread, RayPacketQueue& queue)
        : core(core), thread(thread), queue(queue) {}

    // Whether a camera ray's hit may send several rays of a kind, as the settings ask.
    bool raysSplit = false;

private:
    bool execute(bool first, std::span<std::span<RTSample>>) override;

    KeloRenderer& core;
    int thread;
    RayPacketQueue& queue;
    RayLimits limits;
};

class BundleRenderer {
public:
    // stop() is asked every few milliseconds.
    BundleRenderer(KeloRenderer&, RTServer&, int thread, std::function<bool()> stop);
    void attachGPU(RTOpenCLInterface& engine, int slot);

    enum Outcome { rendered, stopped, deviceLost };
    Outcome render(const Bundle&, const Schedule&);
    std::span<const RTSample> getSamples() const { return samples; }

    ResultBlock::Pick pick(const PickRequest&, Picks& tables);

private:
    Outcome renderOnProcessor(const RTBundleHeader&);
    Outcome renderOnGPU(const RTBundleHeader&);

    KeloRenderer& core;
    RTServer& server;
    int thread;
    std::function<bool()> stop;
    RTOpenCLInterface* gpu = nullptr;
    int gpuSlot = -1;

    std::vector<RTSample> samples;
    RayPacketPool pool;
    RayPacketQueue queue{pool};
    PacketShaderTask shader{queue, stop};
    PacketRaysTraceTask tracer{server, thread, queue, shader};
    PacketImageTask image{core, thread, queue};
    TaskList tasks;
};

} // namespace KUtils
