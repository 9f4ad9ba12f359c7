#pragma once

// One device with the scene on it, and the launches that render it. Where a call to the device fails, these
// functions pass on its DeviceError.

#include "engines/gpu/path_kernels.h"

#include <atomic>
#include <chrono>
#include <mutex>
#include <shared_mutex>

namespace KUtils::gpu {

// What one worker thread needs to send samples to a device. Its buffers grow where needed and never shrink.
struct WorkerRecord {
    std::unique_ptr<Queue> queue;
    std::unique_ptr<HostMemory> hostSamples, hostResults;
    std::unique_ptr<DeviceBuffer> samples, results;
    int capacity = 0;
};

struct RayPacketArrays {
    const float *origins, *directions, *minDistances, *maxDistances;
    const int* skipIndices;
    float* results;
    int count;
};

// Serves CUDA as well as OpenCL: `device` is of either.
class OCLTraceDevice {
public:
    enum ImageSlot { materialTiles, lightTiles, backgroundMap };

    OCLTraceDevice(std::unique_ptr<Device>, EngineMode, const Log&);

    // None of these may be called while the device renders. From beginScene to releaseScene every argument
    // has a buffer, if an empty one. What the tiles hold stays for the next scene, until releaseImages.
    void beginScene();
    void releaseScene();
    void releaseImages();
    void upload(const Uploads&);
    void uploadImages(ImageSlot, const Texels&);
    void uploadLightCache(std::span<const LightCacheSample>, std::span<const LightCacheNode>);

    // Several threads call this at once, each with a record of its own. Returns how many samples were
    // rendered, counted from the first one.
    int renderSamples(WorkerRecord&, const CameraBlock&, const RenderBlock&, std::span<RTSample>);
    void tracePacket(const RayPacketArrays&, const RenderBlock&);
    void printStatistics(int index, const Log&);

    const std::unique_ptr<Device> device;
    const std::unique_ptr<Queue> queue;
    std::unique_ptr<PathKernels> pathKernels; // only in engineMultiKernel
    std::atomic<bool> isLost = false;         // a call has failed: unused for the rest of the render

private:
    using Clock = std::chrono::steady_clock;
    using Times = std::array<Clock::time_point, 4>; // the start, and the ends of writing, tracing and reading

    bool reserve(std::unique_ptr<DeviceBuffer>&, size_t bytes, Device::Access); // true: the buffer is new
    void reserve(WorkerRecord&, int count);
    void uploadBuffer(Argument, std::span<const std::byte>);
    bool knows(const CameraBlock&, const RenderBlock&) const;
    void runMegaKernelParams(const CameraBlock&, const RenderBlock&);
    void ensureRayStates(int count);
    void launch(WorkerRecord&, int count);
    void count(const Times&);

    const EngineMode mode;
    std::unique_ptr<Kernel> paramsKernel, mainKernel;
    int groupSize, mostRays;

    std::shared_mutex launchLock; // held alone to change what launches read, else shared
    std::array<std::unique_ptr<DeviceBuffer>, sceneArguments> buffers;
    std::array<int, sceneArguments> counts{};
    std::array<std::unique_ptr<DeviceBuffer>, 3> images;
    std::unique_ptr<DeviceBuffer> params, rayStates;
    std::array<std::unique_ptr<DeviceBuffer>, 6> packet;
    std::array<std::unique_ptr<DeviceBuffer>, 2> lightCache;
    bool areParamsStale = true;
    CameraBlock sentCamera{};
    RenderBlock sentRender{};

    std::mutex statisticsLock;
    struct Statistics {
        Clock::duration busy{}, idle{}, writing{}, tracing{}, reading{};
        Clock::time_point lastEnd;
        uint64_t samples = 0, rays = 0;
    } statistics;
};

} // namespace KUtils::gpu
