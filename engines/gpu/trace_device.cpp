/*
 * Holds a scene in the memory of one device and launches the kernels that trace samples or packets
 * of rays through it. Uploads fill one buffer or count per scene argument; a launch of a single
 * work item then gathers them, with camera and render settings, into `params`, which sample
 * launches take instead. `areParamsStale` tells when that has to be repeated. Each worker sends
 * samples through its own queue and buffers, while `launchLock` keeps what they share from
 * changing under a running launch. A scene starts with beginScene, then come uploads and launches,
 * then releaseScene.
 */
#include "engines/gpu/trace_device.h"

namespace KUtils::gpu {

namespace {

constexpr size_t paramsBytes = 1024;
using SampleEntry = std::array<float, 4>; // a sample's x, y and number

// For a count of 0 or more: roundUp(130, 64) is 193 / 64 * 64 = 192, and 0 stays 0.
int roundUp(int count, int step) { return (count + step - 1) / step * step; }

// Entries beyond the samples get the number -1: they only fill the last work group.
void packSamples(std::span<const RTSample> samples, std::span<SampleEntry> entries) {
    std::ranges::fill(entries, SampleEntry{0, 0, -1, 0});
    std::ranges::transform(samples, entries.begin(), [](const RTSample& sample) {
        // Floats hold whole numbers exactly up to 16777216, which bounds the sample numbers that
        // arrive unchanged.
        return SampleEntry{float(sample.x), float(sample.y), float(sample.index), 0};
    });
}

// The kernel's results are read into this byte for byte, so the order and size of the fields must
// match what the kernels write.
struct SampleResult {
    AColor color;
    AColor backdrop; // without an alpha
};

// Walks the samples, not the results, so the results of the filling entries at the end are left
// unread.
void unpackResults(const SampleResult* results, std::span<RTSample> samples) {
    for (RTSample& sample : samples) {
        sample.color = results->color;
        sample.backdrop = results++->backdrop.color;
    }
}

} // namespace

// The queue is made from the member `device`, which works because the class declares `device`
// before `queue`.
OCLTraceDevice::OCLTraceDevice(std::unique_ptr<Device> given, EngineMode mode, const Log& log)
    : device(std::move(given)), queue(device->newQueue()), mode(mode) {
    paramsKernel = device->getKernel("setMegaKernelParams");
    if (mode == engineMultiKernel)
        pathKernels = std::make_unique<PathKernels>(*device, log);
    else
        mainKernel =
            device->getKernel(mode == engineSingleKernel ? "simpleRaytraceKernel" : "traceRayPacket");
    groupSize = device->chooseGroupSize(mainKernel ? *mainKernel : *pathKernels->traceCurrentRay, mode, log);

    auto most = size_t(device->mostRays);
    // Ray states may take two thirds of the largest allocation. With states of 100 bytes and an
    // allocation of 1500000, 1500000 / 50 / 3 gives 10000 rays, or 1000000 bytes. A
    // largestAllocation of 0 sets no limit.
    if (device->largestAllocation && !device->hasLocalRayStates)
        most = std::min(most, device->largestAllocation / (rayStateBytes / 2) / 3);
    // Rounded down to whole groups, so that padding in renderSamples can't pass the limit: with
    // 1000 rays and groups of 64 it is 960, and 950 samples are padded to just that.
    mostRays = int(most) / groupSize * groupSize;
    if (mostRays < 1) throw DeviceError(0);
}

// --- the scene

void OCLTraceDevice::beginScene() {
    statistics = {};
    params = device->allocate(paramsBytes, Device::readWrite);
    ensureRayStates(0);
    // runMegaKernelParams dereferences every one of these buffers, so the missing ones are made
    // empty. Making them also marks the parameters as stale, which the new `params` needs after a
    // releaseScene.
    for (size_t i = 0; i < sceneArguments; i++)
        if (!isCountArgument[i] && !buffers[i]) uploadBuffer(Argument(i), {});
    for (ImageSlot slot : {materialTiles, lightTiles, backgroundMap})
        if (!images[slot]) uploadImages(slot, {});
}

void OCLTraceDevice::releaseScene() {
    for (size_t i = 0; i < sceneArguments; i++)
        if (Argument(i) != Argument::bitmaps && Argument(i) != Argument::lightBitmaps) buffers[i].reset();
    counts = {};
    images[backgroundMap].reset();
    packet = {};
    lightCache = {};
    params.reset();
    rayStates.reset();
    if (pathKernels) pathKernels->releaseScene();
}

void OCLTraceDevice::releaseImages() {
    buffers = {};
    images = {};
    if (pathKernels) pathKernels->setImages({});
}

// Frees the old memory first, so the two needn't fit side by side. The old contents are lost, and
// if the allocation throws, the pointer stays null. A caller whose kernels remember the buffer
// must act on a result of true.
bool OCLTraceDevice::reserve(std::unique_ptr<DeviceBuffer>& memory, size_t bytes, Device::Access access) {
    if (memory && memory->bytes >= bytes) return false;
    memory.reset();
    memory = device->allocate(bytes, access);
    return true;
}

void OCLTraceDevice::uploadBuffer(Argument argument, std::span<const std::byte> bytes) {
    std::unique_ptr<DeviceBuffer>& buffer = buffers[size_t(argument)];
    // Unlike the buffers that only grow, these get the exact size: after 400 bytes, an upload of
    // 300 makes a new buffer, while another 400 are written over the old ones.
    if (buffer && buffer->bytes != bytes.size()) buffer.reset();
    // Only a new buffer makes the parameters stale; one written in place is still the buffer they
    // were gathered from.
    areParamsStale |= reserve(buffer, bytes.size(), Device::readOnly);
    if (bytes.empty()) return;
    queue->write(*buffer, bytes.data(), bytes.size());
    // Waits for the write, so the caller's bytes may go once this returns.
    queue->finish();
}

void OCLTraceDevice::upload(const Uploads& uploads) {
    for (const Upload& upload : uploads)
        if (isCountArgument[size_t(upload.argument)]) {
            // Counts are passed to the parameter kernel by value, so a new one always means
            // another run of it. The upload must hold at least an int.
            std::memcpy(&counts[size_t(upload.argument)], upload.bytes.data(), sizeof(int));
            areParamsStale = true;
        } else {
            uploadBuffer(upload.argument, upload.bytes);
        }
}

void OCLTraceDevice::uploadImages(ImageSlot slot, const Texels& texels) {
    images[slot].reset();
    images[slot] = slot == backgroundMap ? device->newMap(texels) : device->newTiles(texels);
}

void OCLTraceDevice::uploadLightCache(std::span<const LightCacheSample> samples,
                                      std::span<const LightCacheNode> nodes) {
    const std::span<const std::byte> arrays[] = {std::as_bytes(samples), std::as_bytes(nodes)};
    // Slot 0 gets the samples and slot 1 the nodes. An empty array still gets a buffer, but no
    // write.
    for (size_t i = 0; i < lightCache.size(); i++) {
        lightCache[i] = device->allocate(arrays[i].size(), Device::readOnly);
        if (!arrays[i].empty()) queue->write(*lightCache[i], arrays[i].data(), arrays[i].size());
    }
    queue->finish();
}

// --- launches

bool OCLTraceDevice::knows(const CameraBlock& camera, const RenderBlock& render) const {
    // The caller must hold launchLock, shared or alone. Bytes are compared, so blocks that differ
    // only in padding count as different, which costs no more than sending them again.
    return !areParamsStale && !std::memcmp(&camera, &sentCamera, sizeof camera) &&
           !std::memcmp(&render, &sentRender, sizeof render);
}

// The caller must hold launchLock alone. If a call throws on the way, the parameters stay stale
// and the next launch of samples sends them anew.
void OCLTraceDevice::runMegaKernelParams(const CameraBlock& camera, const RenderBlock& render) {
    areParamsStale = true; // until all arguments have arrived
    uploadBuffer(Argument::camera, std::as_bytes(std::span(&camera, 1)));
    uploadBuffer(Argument::render, std::as_bytes(std::span(&render, 1)));
    std::vector<KernelArgument> arguments;
    for (size_t i = 0; i < sceneArguments; i++)
        arguments.push_back(isCountArgument[i] ? KernelArgument(counts[i]) : KernelArgument(*buffers[i]));
    arguments.emplace_back(*params);
    queue->launch(*paramsKernel, arguments, 1, 1);
    // Workers launch on queues of their own, which don't wait for this one, so `params` has to be
    // complete before the lock is released.
    queue->finish();
    sentCamera = camera;
    sentRender = render;
    areParamsStale = false;
}

void OCLTraceDevice::reserve(WorkerRecord& worker, int count) {
    if (!worker.queue) worker.queue = device->newQueue();
    if (count <= worker.capacity) return;
    const size_t samples = size_t(count) * sizeof(SampleEntry),
                 results = size_t(count) * sizeof(SampleResult);
    // Should an allocation below throw, the record counts as empty and the next call starts over,
    // instead of relying on buffers of mixed sizes.
    worker.capacity = 0;
    worker.hostSamples = device->allocateHost(samples);
    worker.hostResults = device->allocateHost(results);
    reserve(worker.samples, samples, Device::readOnly);
    reserve(worker.results, results, Device::writeOnly);
    worker.capacity = count;
}

void OCLTraceDevice::ensureRayStates(int count) {
    reserve(rayStates, size_t(count) * rayStateBytes, Device::readWrite);
}

void OCLTraceDevice::launch(WorkerRecord& worker, int count) {
    if (pathKernels) {
        // This may replace the ray states that all workers share, which is why renderSamples holds
        // the lock alone whenever there are path kernels.
        ensureRayStates(count);
        return pathKernels->run(*worker.queue, {*rayStates, *params, *worker.samples, *worker.results,
                                                *images[lightTiles], count, groupSize});
    }
    std::vector<KernelArgument> arguments{*params};
    if (!device->hasLocalRayStates) arguments.emplace_back(*rayStates);
    arguments.insert(arguments.end(), {*worker.samples, *worker.results, *images[materialTiles],
                                       *images[lightTiles], *images[backgroundMap]});
    worker.queue->launch(*mainKernel, arguments, count, groupSize);
}

int OCLTraceDevice::renderSamples(WorkerRecord& worker, const CameraBlock& camera, const RenderBlock& render,
                                  std::span<RTSample> samples) {
    if (mode == engineIntersectionOnly) return 0;
    // What exceeds mostRays is left to the caller, who learns from the returned count where to go
    // on.
    samples = samples.first(std::min(samples.size(), size_t(mostRays)));
    const int padded = roundUp(int(samples.size()), groupSize);
    // The clock starts before the lock is taken, so waiting for other launches counts as writing.
    Times times{Clock::now()};
    reserve(worker, padded);
    const std::span entries(static_cast<SampleEntry*>(worker.hostSamples->data), size_t(padded));
    packSamples(samples, entries);

    // Several threads launch at once, unless they share the buffer of paths or one has new parameters to
    // send.
    std::shared_lock beside(launchLock);
    std::unique_lock alone(launchLock, std::defer_lock);
    if (pathKernels || !knows(camera, render)) {
        // A shared_mutex can't turn a shared hold into an exclusive one, and waiting for the
        // exclusive one while holding the other would block forever. Another worker may send the
        // same parameters in between, so they are compared again under the lock. Either lock is
        // held until the results are read.
        beside.unlock();
        alone.lock();
        if (!knows(camera, render)) runMegaKernelParams(camera, render);
    }
    worker.queue->write(*worker.samples, entries.data(), entries.size_bytes());
    times[1] = Clock::now();
    launch(worker, padded);
    times[2] = Clock::now();
    worker.queue->read(*worker.results, worker.hostResults->data, size_t(padded) * sizeof(SampleResult));
    worker.queue->finish();
    times[3] = Clock::now();

    unpackResults(static_cast<const SampleResult*>(worker.hostResults->data), samples);
    const std::lock_guard lock(statisticsLock);
    count(times);
    statistics.samples += samples.size();
    return int(samples.size());
}

void OCLTraceDevice::tracePacket(const RayPacketArrays& rays, const RenderBlock& render) {
    const std::lock_guard alone(launchLock);
    Times times{Clock::now()};
    // One value of four bytes per ray; origins, directions and results take four of them each.
    const size_t word = size_t(rays.count) * sizeof(float);
    const std::pair<const void*, size_t> arrays[] = {{rays.origins, 4 * word},  {rays.directions, 4 * word},
                                                     {rays.minDistances, word}, {rays.maxDistances, word},
                                                     {rays.skipIndices, word},  {nullptr, 4 * word}};
    for (size_t i = 0; i < packet.size(); i++) reserve(packet[i], arrays[i].second, Device::readWrite);
    std::vector<KernelArgument> arguments;
    for (size_t i = 0; i < packet.size(); i++) {
        if (arrays[i].first) queue->write(*packet[i], arrays[i].first, arrays[i].second);
        arguments.emplace_back(*packet[i]);
    }
    // The tree's buffers go to this kernel directly, not through `params`, so nothing has to be
    // checked or sent first.
    for (Argument tree : {Argument::triangles, Argument::treeNodes, Argument::leafFaces})
        arguments.emplace_back(*buffers[size_t(tree)]);
    arguments.insert(arguments.end(), {{render.box, 16}, {render.box + 4, 16}, rays.count});
    times[1] = Clock::now();
    // The launch is padded to whole groups but the buffers are not, so the kernel also gets the
    // true count as its last argument.
    queue->launch(*mainKernel, arguments, roundUp(rays.count, groupSize), groupSize);
    times[2] = Clock::now();
    queue->read(*packet.back(), rays.results, 4 * word);
    queue->finish();
    times[3] = Clock::now();
    const std::lock_guard lock(statisticsLock);
    count(times);
    statistics.rays += size_t(rays.count);
}

// --- statistics

// Launches overlap: the device is busy while any of them runs.
void OCLTraceDevice::count(const Times& times) {
    Clock::time_point& lastEnd = statistics.lastEnd;
    // With the last end at 10, a launch from 12 to 15 adds 2 idle and 3 busy; one from 8 to 15
    // adds only 5 busy, and one from 6 to 9 adds nothing. Before the first launch there is no end
    // to measure idle time from. The caller holds statisticsLock.
    if (lastEnd != Clock::time_point() && times[0] > lastEnd) statistics.idle += times[0] - lastEnd;
    statistics.busy += std::max(times[3], lastEnd) - std::max(times[0], lastEnd);
    lastEnd = std::max(times[3], lastEnd);
    statistics.writing += times[1] - times[0];
    statistics.tracing += times[2] - times[1];
    statistics.reading += times[3] - times[2];
}

void OCLTraceDevice::printStatistics(int index, const Log& log) {
    const Statistics& s = statistics;
    // Without a counted launch the shares below would divide by zero.
    if (s.busy + s.idle == Clock::duration()) return log.info("Device %i statistics: N/A", index);
    auto percent = [](Clock::duration part, Clock::duration whole) {
        return 100 * double(part.count()) / double(whole.count());
    };
    // Sums the launches even where they overlap, so it can exceed the busy time and serves only as
    // the whole for the three shares.
    const Clock::duration work = s.writing + s.tracing + s.reading;
    log.info("Device %i statistics:", index);
    log.info("  GPU time: %f %%", percent(s.busy, s.busy + s.idle));
    log.info("  GPU ray trace time %f %%", percent(s.tracing, work));
    log.info("  Transfer to GPU time %f %%", percent(s.writing, work));
    log.info("  Transfer from GPU time %f %%", percent(s.reading, work));
    log.info("  %llu samples rendered, %llu rays traced for the processor", (unsigned long long)s.samples,
             (unsigned long long)s.rays);
}

} // namespace KUtils::gpu
