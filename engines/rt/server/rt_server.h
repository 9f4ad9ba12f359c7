#pragma once

// The progressive engine's ray server: it also tells which geometry a ray has met, and traces many rays at
// once.

#include "engines/rt/server/exporting_server.h"

namespace KUtils {

class RTServer final : public ExportingServer {
public:
    using ExportingServer::startAfresh;

    int intersectAll(RayQuery*, int thread, IntersectCallback2*, double epsilon) override;

    // Each ray gets its nearest hit, whose owner stays held in it.
    void tracePacket(int thread, std::span<RayQuery>);

    // The same, with the static triangles left to the device.
    struct GPUBatch {
        std::vector<RayQuery*> rays;
        std::vector<float> origins, directions, minDistances, maxDistances, results;
        std::vector<int> skipIndices;
    };
    // Whether the device traces the rays that this thread shades.
    bool tracesOnGPU(int thread) {
        return gpu && gpu->isMixedTraceMode() && thread < gpu->getMaxThreadSlots();
    }
    void tracePacketsOnGPU(int thread, GPUBatch&);

private:
    int findSkipIndex(const RayQuery&) const;
    void takeDeviceHit(RayQuery&, const float* result, size_t stride);
};

} // namespace KUtils
