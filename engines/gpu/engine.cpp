// The engine's set-up, launches and release. What it sends to the devices in between is in
// engine_uploads.cpp.

#include "engines/gpu/engine.h"

#include "engines/gpu/scene/blocks.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils::gpu {

// Expects the backend's own mode to have been turned into engineSingleKernel already. An unknown
// number only gets a warning here, as initRenderer then takes the multi-kernel mode for it.
void RTOpenCL_impl::announce(int engineMode) const {
    if (engineMode == engineSingleKernel)
        log.info("Initializing %s renderer (single kernel version)...", backend.name);
    else if (engineMode == engineMultiKernel)
        log.info("Initializing OpenCL renderer (multi-kernel version)...");
    else if (engineMode == engineIntersectionOnly)
        log.info("Initializing OpenCL renderer (intersection only)...");
    else if (engineMode != engineProcessor)
        log.warn("Unknown OpenCL renderer (%i)", engineMode);
}

// A device that cannot be set up leaves the work to the others.
void RTOpenCL_impl::openDevices() {
    // The old devices go before new ones are opened. Both bitmap sets describe what the devices
    // hold, so they must be emptied with them, or images would count as present on devices that
    // have none.
    devices.clear();
    bitmaps = lightBitmaps = Bitmaps();
    std::vector<std::unique_ptr<Device>> opened = backend.openDevices(*mode, log);
    for (size_t i = 0; i < opened.size(); i++) {
        try {
            devices.push_back(std::make_unique<OCLTraceDevice>(std::move(opened[i]), *mode, log));
        } catch (const BuildError&) {
            // BuildError derives from DeviceError, so it has to be caught first. BuildCancelled is
            // not caught here and ends the whole set-up in initRenderer.
            log.warn(failedBuild);
        } catch (const DeviceError& error) {
            // This number counts the opened devices. If device 0 fails here, device 1 becomes
            // devices[0] and later messages call it 0.
            log.warn(failedSetUp, error.status, int(i));
        }
    }
}

// Returns the number of worker slots that renderSamplePacket accepts, or 0 if no device can work.
int RTOpenCL_impl::initRenderer(KeloRenderer* renderer, int engineMode) {
    // Must come before openDevices, because the workers hold plain pointers to the devices that it
    // destroys.
    releaseScene();
    log = {renderer->getSequenceData()->progress};
    if (engineMode == backend.ownMode) engineMode = engineSingleKernel;
    announce(engineMode);
    const bool isKnown = engineMode == engineSingleKernel || engineMode == engineIntersectionOnly;
    const EngineMode wanted = isKnown ? EngineMode(engineMode) : engineMultiKernel;
    // A device that was lost may have a context that is of no use any more, so all are opened anew.
    const bool anyLost =
        std::ranges::any_of(devices, [](const auto& device) { return device->isLost.load(); });
    // The exchange stands first so that the new mode is stored whatever the other conditions say.
    const bool isNew = std::exchange(mode, wanted) != wanted || devices.empty() || anyLost;
    try {
        if (isNew) openDevices();
    } catch (const BuildCancelled&) {
        // The mode is already stored at this point, so it is the empty list that makes the next
        // call open the devices again.
        devices.clear();
        return 0;
    }
    if (devices.empty()) {
        log.warn("initDevices() failed.");
        return 0;
    }

    scene.emplace(*renderer, log, bitmaps.table, wanted == engineMultiKernel);
    scene->block.mostPassedSurfaces = 50;
    scene->block.mostBounces = 20;
    scene->block.tileWidth = scene->block.tileHeight = tileSize;
    onAllDevices(failedSetUp, &OCLTraceDevice::beginScene);
    // The light cache stays on a device from one render to the next, so only newly opened devices
    // need it.
    if (isNew) uploadLightCache();
    if (shades()) {
        log.info("Initializing material kernels");
        send(packConstants(), "Error %d transferring sampling tables to device %i");
    }
    log.info("Number of %s devices: %i\n", backend.name, int(devices.size()));
    // Slots are handed out device by device: with two devices of 8 slots each, slots 0 to 7 belong
    // to the first and 8 to 15 to the second. A device that was lost in the steps above gets none.
    for (const auto& device : devices)
        for (int i = 0; !device->isLost && i < device->device->workerSlots; i++)
            workers.push_back({device.get(), {}});
    return int(workers.size());
}

void RTOpenCL_impl::finishRendering(KeloRenderer*) {
    // The log is cleared last, since the statistics still print through it.
    for (int i = 0; const auto& device : devices) device->printStatistics(i++, log);
    releaseScene();
    log = {};
}

void RTOpenCL_impl::releaseScene() {
    workers.clear();
    for (const auto& device : devices) device->releaseScene();
    scene.reset();
}

// Keeps the devices and their programs for the next render but drops their images, and with them
// the record of what was there. isTaken is cleared last, so that getEngine does not hand out the
// engine while it is being emptied.
void RTOpenCL_impl::endRender() {
    for (const auto& device : devices) device->releaseImages();
    bitmaps = lightBitmaps = Bitmaps();
    isTaken = false;
}

// --- failures

bool RTOpenCL_impl::attempt(OCLTraceDevice& device, const Failure& failure, const Action& action) {
    // Runs an action on one device and turns what it throws into the device's loss. Returns true
    // only if the action ran to its end; a lost device is skipped without a message.
    if (device.isLost) return false;
    try {
        action(device);
        return true;
    } catch (const BuildCancelled&) {
        device.isLost = true;
    } catch (const BuildError&) {
        device.isLost = true;
        log.warn(failedBuild);
    } catch (const DeviceError& error) {
        // The exchange returns the former value, so of several workers that fail at once only the
        // first goes on to print.
        if (device.isLost.exchange(true)) return false; // another worker has printed the message
        const auto place = std::ranges::find(devices, &device, &std::unique_ptr<OCLTraceDevice>::get);
        const int number = int(place - devices.begin());
        if (failure.tellsStatus)
            log.warn(failure.format, error.status, number);
        else
            log.warn(failure.format, number);
    }
    return false;
}

// A failure on one device does not stop the loop, so the others still get the action.
std::vector<int> RTOpenCL_impl::onAllDevices(const Failure& failure, const Action& action) {
    std::vector<int> succeeded;
    for (size_t i = 0; i < devices.size(); i++)
        if (attempt(*devices[i], failure, action)) succeeded.push_back(int(i));
    return succeeded;
}

std::vector<int> RTOpenCL_impl::send(const Uploads& uploads, const Failure& failure) {
    return onAllDevices(failure, [&](OCLTraceDevice& device) { device.upload(uploads); });
}

// --- work

int RTOpenCL_impl::renderSamplePacket(const RTBundleHeader* bundle, RTSample* samples, int count, int slot) {
    // The cast turns a negative slot into a huge number, which the same comparison rejects.
    // areLightsCurrent holds back work between a new tree and the next uploadLights.
    if (count <= 0 || size_t(slot) >= workers.size() || !hasGeometry() || !scene->areLightsCurrent) return 0;
    Worker& worker = workers[size_t(slot)];
    // Several workers may get here at once, so each changes the frame's random value in a copy of
    // its own.
    RenderBlock block = scene->block;
    if (scene->renderer.getSequenceData()->dmcSampler.time_dependent)
        block.frameRandom = getFrameRandom(scene->renderer.getFrameData()->currentFrame);
    // Stays 0 if the device is lost, which tells the caller that no samples were done.
    int done = 0;
    attempt(*worker.device, "Error %d rendering on device %i", [&](OCLTraceDevice& device) {
        done = device.renderSamples(worker.record, makeCameraBlock(scene->renderer, *bundle), block,
                                    {samples, size_t(count)});
    });
    return done;
}

bool RTOpenCL_impl::isMixedTraceMode() {
    // Threads are tied to devices by number, so one lost device would leave some of them without
    // results. The mode therefore ends for all.
    return mixedMode == mixedDevicesIntersect && mode == engineIntersectionOnly && scene && scene->server &&
           std::ranges::none_of(devices, [](const auto& device) { return device->isLost.load(); });
}

void RTOpenCL_impl::traceRayPacket(const float* origins, const float* directions, const float* minDistances,
                                   const float* maxDistances, int, int, int, int, const int* skipIndices,
                                   float* results, int, int count, int thread) {
    if (count <= 0 || !isMixedTraceMode()) return;
    // Thread 9 goes to device 9 / 8 = 1. With two devices, thread 17 gives 2 and wraps round to
    // device 0. The divisor is not 0, as a scene exists only after initRenderer has found devices.
    const size_t number = size_t(thread / threadSlotsPerDevice) % devices.size();
    attempt(*devices[number], "Error %d tracing rays on device %i", [&](OCLTraceDevice& device) {
        device.tracePacket({origins, directions, minDistances, maxDistances, skipIndices, results, count},
                           scene->block);
    });
}

} // namespace KUtils::gpu
