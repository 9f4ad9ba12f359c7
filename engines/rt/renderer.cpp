/*
 * Takes the place of the core's global light manager for one render and refines the image inside
 * imageBegin. install saves what it replaces, renderBegin registers the source of work and loads
 * the GPU engine, and frameBegin prepares for edits; renderEnd puts the saved things back. In
 * between, runThreads starts the worker threads, which call back into tick and applySceneChanges.
 * core is set only from renderBegin to renderEnd, and isRendering, isRemote and most of the steps
 * here rest on it.
 */
#include "engines/rt/renderer.h"

#include "engines/rt/render_thread.h"
#include "sdk/sampling/sampler_tables.h"

#include <kelo/scene.h>
#include <kelo/sequence.h>

#include <shared_mutex>

namespace KUtils {

// Also called after every edit of the settings.
void RTRenderer::install(KeloSequenceData& sequence, bool separate, const GPUSettings& settings) {
    // During a render the light manager in place is this renderer itself: saving it again would
    // lose the one that renderEnd must put back. The window and the GPU settings also stay fixed
    // until the render ends.
    if (!isRendering()) {
        replaced = {sequence.globalLightManager, sequence.kfbOn};
        separateWindow = separate;
        gpuSettings = settings;
        hasGivenUpGPU = hasFormsForGPU = false;
        server.startAfresh();
        if (sequence.motionBlur.on && sequence.progress)
            sequence.progress->WarningMsg("This engine shows no motion blur.\n");
    }
    sequence.options.gi_dontRenderImage = imageFromProgressiveEngine;
    if (separateWindow) sequence.kfbOn = 0;
    sequence.motionBlur.on = 0;
    sequence.raycaster.dynMemLimit = 0;
    sequence.interpolationMaps = 0;
    sequence.rayServer = &server;
    sequence.globalLightManager = this;
}

PluginInterface* RTRenderer::newInterface(InterfaceID id) {
    if (id == RTRendererInterface::ID) return static_cast<RTRendererInterface*>(this);
    return DefaultGlobalLightManager::newInterface(id);
}

// Devices that only trace leave shading to the processor: geometry takes the processor's form.
int RTRenderer::getEngineKind() {
    enum { processorKind = 1, gpuKind = 2 };
    const int mode = gpuSettings.engineMode;
    // Once the GPU has been given up the answer changes from 2 to 1, so plug-ins that are begun
    // anew build the processor's form. hasFormsForGPU notes that some were told 2; without that,
    // giveUpGPU has nothing to rebuild.
    if (mode == engineProcessor || mode == engineIntersectionOnly || hasGivenUpGPU) return processorKind;
    hasFormsForGPU = true;
    return gpuKind;
}

void RTRenderer::renderBegin(KeloRenderer* renderer) {
    // Comes first, since isRemote reads the sequence through core.
    core = renderer;
    data.forgetServers();
    // A render server registers no source: it is given its work and hands out none.
    task = core->registerDRTask(isRemote() ? nullptr : &data);
    gpu = gpuLoader.load(*core, gpuSettings, engine);
    server.setGPUInterface(gpu);
}

void RTRenderer::renderEnd(KeloRenderer* renderer) {
    // The server must let go of the interface before the loader releases it.
    server.setGPUInterface(gpu = nullptr);
    gpuLoader.release(*renderer);
    KeloSequenceData& sequence = *renderer->getSequenceData();
    sequence.options.gi_dontRenderImage = imageFromBuckets;
    if (replaced) {
        sequence.globalLightManager = replaced->lightManager;
        sequence.kfbOn = replaced->kfbOn;
    }
    replaced.reset();
    core = nullptr;
}

void RTRenderer::frameBegin(KeloRenderer* renderer) {
    data.setRenderer(renderer);
    // Needs the GPU interface from renderBegin. The loader's instance may be null, which
    // SceneChanges allows for.
    changes.emplace(*renderer, std::vector{&engine, gpuLoader.getInstance()}, server, gpu);
}

void RTRenderer::frameEnd(KeloRenderer*) { changes.reset(); }

void RTRenderer::imageBegin(KeloRenderer*) {
    KeloSequenceData& sequence = *core->getSequenceData();
    ProgressCallback* progress = sequence.progress;
    initSamplerTables();
    sequence.threadManager->setLowPriority(true);
    if (progress) progress->InfoMsg("Running RTEngine\n");

    // False from runThreads means a lost device. Unless the user has aborted, the image is then
    // begun again with no GPU workers, so a second loss cannot happen and that result is not
    // looked at.
    if (!runThreads(startGPU()) && !(progress && progress->GetAbort())) {
        if (progress) progress->WarningMsg("A device was lost: the processor renders the image anew.\n");
        giveUpGPU();
        runThreads(0);
    }
    // giveUpGPU has already called this if the devices were dropped.
    if (gpu && !hasGivenUpGPU) gpu->finishRendering(core);

    if (!progress) return;
    progress->InfoMsg("Closing RTEngine%s\n", progress->GetAbort() ? " (cancelled)" : "");
    progress->InfoMsg("Max. Mpaths per second: %f\n", data.image.getBestPathsPerSecond() * 1e-6);
    progress->InfoMsg("Sampling level reached: %i samples per pixel\n",
                      int(data.image.getStatistics().samples));
}

int RTRenderer::startGPU() {
    const int workers = gpu && !hasGivenUpGPU ? gpu->initRenderer(core, gpuSettings.engineMode) : 0;
    if (workers < 1) {
        // Needed even if no GPU engine was loaded: plug-ins may have heard that devices render and
        // built forms for them.
        giveUpGPU();
        return 0;
    }
    gpu->uploadGeometryTree(&server);
    gpu->uploadLights(core);
    return std::min(workers, mostGPUWorkers);
}

// Lets the processor render. Displaced meshes gave devices only their base, so all plug-ins begin anew.
void RTRenderer::giveUpGPU() {
    // The flag is set before the plug-ins begin anew, because they ask getEngineKind again. Later
    // calls do nothing.
    if (std::exchange(hasGivenUpGPU, true)) return;
    if (gpu) gpu->finishRendering(core);
    ProgressCallback* progress = core->getSequenceData()->progress;
    if (!hasFormsForGPU || (progress && progress->GetAbort())) return;
    // Alone with the scene, as every plug-in is changed. changes exists only between frameBegin
    // and frameEnd, so this must run within a frame.
    const std::lock_guard lock(sceneLock);
    changes->beginAnew();
}

// Where no server has come, this machine renders after all.
void RTRenderer::lookForServers() {
    const KeloSequenceData& sequence = *core->getSequenceData();
    if (!controls.distributed || isRemote() || sequence.distributedRenderer) return;
    if (sequence.progress)
        sequence.progress->WarningMsg("There is no render server: this machine renders.\n");
    data.loseServers();
}

// Counts this machine's threads even where servers are to render alone: the threads then wait, and take over
// when the last server is lost.
RTRenderer::ThreadCounts RTRenderer::countThreads(int gpuWorkers) const {
    const int threads = core->getNumThreads();
    // With 8 threads and 2 GPU workers: devices that only intersect give 8 and 0, side by side
    // gives 7 and 2, and otherwise 0 and 2. A single thread side by side still counts as 1.
    if (!gpuWorkers || gpuSettings.mixedMode == mixedDevicesIntersect) return {threads, 0};
    return {gpuSettings.mixedMode == mixedSideBySide ? std::max(threads - 1, 1) : 0, gpuWorkers};
}

bool RTRenderer::runThreads(int gpuWorkers) {
    KeloSequenceData& sequence = *core->getSequenceData();
    beginImage();
    lookForServers();
    // The destructor stops the handing out of work and finishes the image even if something below
    // throws. It runs after the job is destroyed and after publish.
    struct Handout {
        explicit Handout(RTRendererData& data) : data(data) { data.start(); }
        ~Handout() {
            data.stop();
            data.image.finish();
        }
        RTRendererData& data;
    } handout(data);
    if (RTEngineCallback* callback = controls.callback) callback->onStart();

    const ThreadCounts counts = countThreads(gpuWorkers);
    // The count of processor threads is also the number of the first GPU thread.
    RTRenderThread job(*this, counts.processor);
    sequence.threadManager->run(counts.processor + counts.gpu, &job, sequence.progress, 0);
    // After a failure the image is not published.
    if (!isRemote() && !job.hasFailed()) data.image.publish();
    return !job.hasLostDevice();
}

// A render server keeps no image.
void RTRenderer::beginImage() {
    if (!isRemote()) data.image.begin(*core, separateWindow);
}

void RTRenderer::tick() {
    if (isRemote()) return;
    // Shared, so it runs alongside other readers of the scene but not during an edit.
    const std::shared_lock lock(sceneLock);
    data.tick();
    tellProgress();
}

// Progress is the share of the sample limit or of the time limit, whichever is nearer. Without both it is
// that of the pixels that are clean enough.
void RTRenderer::tellProgress() {
    constexpr int steps = 1000;
    const RTStatistics done = data.image.getStatistics();
    const int sampleLimit = controls.sampleLimit;
    const double ofSamples = sampleLimit > 0 ? double(done.samples) / sampleLimit : 0;
    // With 50 of 200 samples and 3 of 10 minutes the shares are 0.25 and 0.3, so step 300 of 1000
    // is told. An infinite time limit gives 0.
    const double ofTime = done.milliseconds / 60000.0 / controls.timeLimit;
    const double share =
        ofSamples > 0 || ofTime > 0 ? std::max(ofSamples, ofTime) : data.image.getCleanShare();
    const int step = int(steps * std::min(share, 1.0));
    ProgressCallback* progress = core->getSequenceData()->progress;
    // Ticks come far more often than the step changes, so only a new step is passed on.
    if (!progress || std::exchange(stepTold, step) == step) return;
    progress->SetTotal(steps);
    progress->SetProgress(step);
}

void RTRenderer::applySceneChanges(Bytes list) {
    const std::lock_guard lock(sceneLock);
    // False while the set of edits is still open; the image then goes on as it is.
    const bool isComplete = changes->apply(list);
    ProgressCallback* progress = core->getSequenceData()->progress;
    if (progress && progress->GetAbort())
        return data.image.finish(); // the frame may have no size or channels
    if (isComplete) beginImage();
    // Moves on even for an open set, since the workers pass this index with their next request.
    data.dataIndex = changes->getDataIndex();
    // Render servers that join later need the whole log.
    if (data.queue && !core->getSequenceData()->distributedRenderer) data.queue->dropApplied(data.dataIndex);
    if (!isComplete) return;
    if (RTEngineCallback* callback = controls.callback) callback->onStart();
    if (gpu) gpu->freeSceneData();
}

} // namespace KUtils
