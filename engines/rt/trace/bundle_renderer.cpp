/*
 * Turns a bundle into samples and gets their colours, either from a GPU engine in portions or
 * through three tasks on this thread. There, the image task queues camera rays, the tracer finds
 * their first hits and the shader adds what they bring to the samples, round after round until
 * nothing waits. Rays point into the one sample vector, so it must not change while any are
 * queued. Picking sends a single ray of its own and leaves the samples alone.
 */
#include "engines/rt/trace/bundle_renderer.h"

#include "engines/rt/trace/camera.h"

#include <kelo/light.h>
#include <kelo/sequence.h>
#include <kelo/tracing.h>

namespace KUtils {

namespace {

constexpr size_t raysInFlight = 8 * packetSize;

bool hasPortals(KeloSequenceData& sequence) {
    auto* all = queryInterface<LightListInterface>(sequence.lightManager);
    return all && std::ranges::any_of(*all->getLightList(), &LightInterface::isPortal);
}

class PickedHits final : public IntersectCallback2 {
public:
    PickedHits(Picks& tables, int64_t lastHit) : tables(tables), lastHit(lastHit) {}

    bool onHit(RayQuery* ray, bool hasHit, int number, int kind, int64_t index) override {
        const int* record = hasHit ? tables.findPickRecord(kind, index) : nullptr;
        if (record && (record[2] != -1 || record[3] != -1))
            hits.push_back({ray->hitDistance, record[2], record[3]});
        // The limit goes by the number passed in, not by how many hits were kept above. A
        // maxHitsPlus1 of 4 makes lastHit 3, which gives true for numbers below 3; a 0 makes it
        // -1, which means no limit.
        return lastHit < 0 || number < lastHit;
    }

    std::vector<RTPickHit> hits;

private:
    Picks& tables;
    int64_t lastHit;
};

} // namespace

bool PacketImageTask::execute(bool, std::span<std::span<RTSample>> records) {
    // A reference, so that what is cut off below is gone from the task's record too, and the next
    // call goes on behind it.
    std::span<RTSample>& left = records.front();
    const size_t count = std::min(left.size(), raysInFlight);
    KeloThreadData* threadData = core.getThreadData(thread);
    for (RTSample& sample : left.first(count)) {
        limits = {sample.bundle->traceDepth, sample.bundle->giDepth};
        RTRay& ray = queue.allocRay(false);
        ray.init(threadData);
        ray.limits = &limits;
        ray.sample = &sample;
        ray.oneOfMany = !raysSplit;
        if (!setSampleRay(ray, sample)) queue.cancelRay(false);
    }
    left = left.subspan(count);
    return !left.empty();
}

BundleRenderer::BundleRenderer(KeloRenderer& core, RTServer& server, int thread, std::function<bool()> stop)
    : core(core),
      server(server),
      thread(thread),
      stop(std::move(stop)),
      pool(*core.getSequenceData()->resourceManager, thread) {
    tasks.add(tracer);
    tasks.add(image);
    tasks.add(shader);
}

void BundleRenderer::attachGPU(RTOpenCLInterface& engine, int slot) {
    gpu = &engine;
    gpuSlot = slot;
}

BundleRenderer::Outcome BundleRenderer::render(const Bundle& bundle, const Schedule& schedule) {
    generateBundleSamples(bundle, schedule, samples);
    return gpu ? renderOnGPU(bundle.header) : renderOnProcessor(bundle.header);
}

BundleRenderer::Outcome BundleRenderer::renderOnProcessor(const RTBundleHeader& header) {
    shader.raysWait = server.tracesOnGPU(thread);
    // A contrast above 1 cuts off indirect light that becomes darker than black. That needs the mean of
    // several rays: most single ones find little light, and some very much.
    const bool needsMeans = core.getSequenceData()->gi.contrast > 1;
    const uint32_t splitting =
        RTBundleHeader::raysSplit | (needsMeans ? RTBundleHeader::progressiveSampling : 0u);
    // With a contrast of 1 and a device that traces, rays stay single whatever the flags say; with
    // 1.5, either of the two flags splits them.
    image.raysSplit = (needsMeans || !shader.raysWait) && header.flags & splitting;
    shader.hasPortals = hasPortals(*core.getSequenceData());
    image.appendRecord(samples);
    // At a stop the shader breaks off without asking for another round, so run() can return true
    // with packets unshaded; hence the second question.
    if (tasks.run(stop) && !stop()) return rendered;
    // Rays still queued point at this bundle's samples, which the next bundle overwrites.
    queue.takeAll();
    return stopped;
}

BundleRenderer::Outcome BundleRenderer::renderOnGPU(const RTBundleHeader& header) {
    for (std::span left = samples; !left.empty();) {
        if (stop()) return stopped;
        const int done = gpu->renderSamplePacket(&header, left.data(), int(left.size()), gpuSlot);
        if (done < 1) return deviceLost;
        left = left.subspan(std::min(size_t(done), left.size()));
    }
    return rendered;
}

ResultBlock::Pick BundleRenderer::pick(const PickRequest& request, Picks& tables) {
    PickedHits picked(tables, int64_t(request.maxHitsPlus1) - 1);
    KeloContext ray;
    ray.init(core.getThreadData(thread));
    if (setCameraRay(ray, core, {request.x, request.y})) {
        RayQuery query;
        makeRayQuery(ray, query);
        server.intersectAll(&query, thread, &picked, request.epsilon);
    }
    return {uint32_t(request.tag), std::move(picked.hits)};
}

} // namespace KUtils
