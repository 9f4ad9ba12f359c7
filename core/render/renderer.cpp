// One render from beginSequence to endSequence. All of this runs on one thread, and so do the hooks of the
// plug-ins; only the buckets of an image are rendered by many.

#include "core/network/remote_work.h"
#include "core/render/cameras.h"
#include "core/render/guard.h"
#include "core/render/render_session.h"
#include "core/renderer_state.h"
#include "core/scene/asset_paths.h"
#include "core/scene/edit_replay.h"
#include "core/shading/diffuse_guide.h"
#include "core/shading/shading.h"

#include <kelo/frame_buffer.h>
#include <kelo/frame_times.h>
#include <kelo/scene.h>

#include <numbers>

namespace KUtils {

namespace {

// Sequence data always have this extension: their constructor adds it.
Table<RegionChannelCallback*>& getChannels(KeloSequenceData& sequence) {
    return queryInterface<SequenceDataOutputChannels>(&sequence)->channels;
}

// Clears what an earlier render may have left in the sequence data.
void clearLeftovers(KeloSequenceData& sequence) {
    // Runs before a render and again from detachPlugins. It must come before addOwnChannels,
    // because it empties the table of channels.
    sequence.regsGen = nullptr;
    sequence.pixelFilter = nullptr;
    sequence.keloCamera = nullptr;
    sequence.cameraSampler = nullptr;
    sequence.channelFactors = nullptr;
    sequence.imageRegion = nullptr;
    sequence.flags = 0;
    sequence.resetMaterialIDs();
    if (auto* output = queryInterface<SequenceDataOutputOptions>(&sequence)) output->flags = 0;
    getChannels(sequence).setCount(0);
}

// Called on an emptied table and before registerChannel runs, so colour and alpha stand ahead of
// the channels of plug-ins.
void addOwnChannels(RenderSession& session, KeloSequenceData& sequence) {
    getChannels(sequence).append(&session.colorChannel);
    getChannels(sequence).append(&session.alphaChannel);
}

void detachPlugins(KeloSequenceData& sequence) {
    // The image is detached while the pointer is there: clearLeftovers sets it to null below.
    if (sequence.imageRegion) sequence.imageRegion->detachCallbacks();
    if (RegionDoneCallback* receiver = sequence.regionDone) {
        // The receiver may keep an image of its own, which the sequence data need not point to at
        // this moment. It also lets go of the table of channels before that is emptied.
        if (KLRegionData* data = receiver->getRegionData()) data->detachCallbacks();
        receiver->setChannels(nullptr);
    }
    clearLeftovers(sequence);
    if (auto* environment = queryInterface<SequenceDataBgMap>(&sequence)) environment->setDefaults();
    if (auto* fog = queryInterface<SequenceDataEnvironmentVolumes>(&sequence)) fog->volumes.setCount(0);
}

// The session owns the services, and the sequence data merely point to them. removeServices has to
// take these pointers out again before the session is freed.
void installServices(RenderSession& session, KeloRenderer& renderer) {
    KeloSequenceData& sequence = *renderer.getSequenceData();
    session.lightManager = newDirectLightManager();
    session.samplingService = newSamplingService(sequence);
    // Kept before the default is put in its place below, so that the host gets back what it gave,
    // even if that was null.
    session.hostShader = sequence.intersectionShader;

    sequence.renderer = &renderer;
    sequence.numThreads = getDefaultNumThreads();
    sequence.multithreaded = sequence.numThreads > 1;
    sequence.resourceManager = session.resourceManager.get();
    sequence.rayServer = session.rayServer.get();
    sequence.lightManager = session.lightManager.get();
    sequence.samplingService = session.samplingService.get();
    if (!sequence.intersectionShader) sequence.intersectionShader = &defaultIntersectionShader;
    sequence.colorMapper = &session.colorMapper;
    sequence.cameraExposure = &session.cameraExposure;
    sequence.frameBuffer = KeloKFB::fromCallback(sequence.regionDone);
    if (auto* output = queryInterface<SequenceDataOutputOptions>(&sequence))
        output->imageWriter = session.imageWriter.get();
    addOwnChannels(session, sequence);
}

// Takes all that belongs to this render out of the sequence data.
void removeServices(RenderSession& session, KeloSequenceData& sequence) {
    // Comes first, as it needs the image and the receiver to detach the channels from them.
    detachPlugins(sequence);
    if (auto* output = queryInterface<SequenceDataOutputOptions>(&sequence)) output->imageWriter = nullptr;
    sequence.intersectionShader = session.hostShader;
    sequence.resourceManager = nullptr;
    sequence.rayServer = nullptr;
    sequence.lightManager = nullptr;
    sequence.samplingService = nullptr;
    sequence.colorMapper = nullptr;
    sequence.cameraExposure = nullptr;
    sequence.frameBuffer = nullptr;
    sequence.renderer = nullptr;
}

// Light managers and camera have the same four hooks.
template<class Action> void forManagers(const KeloSequenceData& sequence, const Action& action) {
    // Each of the three may be missing. The action must be generic, since it is called with
    // different types, always in this order.
    if (sequence.lightManager) action(*sequence.lightManager);
    if (sequence.globalLightManager) action(*sequence.globalLightManager);
    if (sequence.keloCamera) action(*sequence.keloCamera);
}

// Sets the frame to its defaults, except for the time and the region, which the host has just written.
void resetFrame(KeloFrameData& frame, const FrameFields& given) {
    // Wipes the frame, so the values to keep come from a copy taken in beginFrame. The sizes of
    // the bitmap are not among them: plug-ins set them, or completeFrameData fills them in.
    frame.setDefaults();
    frame.t = given.t;
    frame.frameStart = given.frameStart;
    frame.frameEnd = given.frameEnd;
    frame.currentFrame = given.currentFrame;
    frame.r_left = given.r_left;
    frame.r_width = given.r_width;
    frame.r_top = given.r_top;
    frame.r_height = given.r_height;
}

// Puts the sizes and both regions back over what the plug-ins have set. Unlike resetFrame it
// leaves times and other settings alone.
void takeRegions(KeloFrameData& frame, const FrameFields& given) {
    frame.rgn_left = given.rgn_left;
    frame.rgn_width = given.rgn_width;
    frame.rgn_top = given.rgn_top;
    frame.rgn_height = given.rgn_height;
    frame.imgWidth = given.imgWidth;
    frame.imgHeight = given.imgHeight;
    frame.bmp_width = given.bmp_width;
    frame.bmp_height = given.bmp_height;
    frame.r_left = given.r_left;
    frame.r_width = given.r_width;
    frame.r_top = given.r_top;
    frame.r_height = given.r_height;
}

// The camera's pose when the shutter opens and closes.
void findCameraMotion(const KeloSequenceData& sequence, KeloFrameData& frame) {
    // Without blur or a sampler the two poses stay as they are, so readers must not rely on them
    // then.
    if (!sequence.motionBlur.on || !sequence.cameraSampler) return;
    for (int end = 0; end < 2; end++) {
        TraceTransform& pose = end ? frame.camEnd : frame.camStart;
        const TracePoint& from = frame.camToWorld.offs;
        // The position moves as a point and the three axes as directions, because a shift must not
        // change an axis.
        sequence.cameraSampler->transformPointToTime(&pose.offs.x, &from.x, end);
        for (int i = 0; i < 3; i++)
            sequence.cameraSampler->transformDirToTime(&pose.m.f[i].x, &frame.camToWorld.m.f[i].x, end);
    }
}

// Lays out the image for the frame. When only a part is rendered, the rest of the image stays as it is.
void prepareImage(KLRegionData& image, const KeloFrameData& frame, KeloSequenceData& sequence) {
    // The layout always spans the whole bitmap. With 1920 by 1080 pixels and a region 400 wide,
    // the part flag is set, and the pixels outside the region keep what an earlier render left
    // there.
    const int whole[] = {0, 0, frame.bmp_width, frame.bmp_height};
    const bool isPart = frame.r_width < frame.bmp_width || frame.r_height < frame.bmp_height;
    image.layOut(whole, getChannels(sequence), isPart, savesAlpha(sequence), sequence.threadManager);
}

void checkFieldOfView(RenderSession& session, const KeloSequenceData& sequence, const KeloFrameData& frame) {
    constexpr double pi = std::numbers::pi;
    // Other projections may well see more than half a circle, so the limit of pi holds for flat
    // ones alone. The comparisons are written so that a field of view that is not a number is
    // reported too.
    const bool isFlat = isFlatProjection(sequence.camera.type) && !frame.infiniteProj;
    if (!isFlat || (frame.fov > 0 && frame.fov < pi) || !sequence.progress) return;
    // The flag lives in the session, so an animation gets the warning once and not for each frame.
    // A value of 45 is taken for degrees, and the text suggests 0.7854.
    if (!std::exchange(session.toldOfView, true))
        sequence.progress->WarningMsg(
            "The camera's field of view is %g radians, but must lie between 0 and 3.14: "
            "%g degrees would be %.4g\n",
            frame.fov, frame.fov, frame.fov * pi / 180);
}

// Each sample sees the scene at one moment and through one point of the lens, so a blur is as smooth as its
// subdivs ask only if every pixel takes that many samples. The subdivision sampler takes none between samples
// that agree. In a blur they may agree by chance, so the adaptive sampler stands in for it.
void sampleBlur(KeloSequenceData& sequence) {
    // Must run after the plug-ins' set-up, which writes these settings, and before anything reads
    // the sampler.
    const auto& lens = sequence.cameraDof;
    const auto& shutter = sequence.motionBlur;
    if (!lens.on && !shutter.on) return;
    // A blur that is off counts as 1. With 8 subdivs for the lens and 6 for the shutter, each
    // pixel must take at least 8.
    const int least = std::max(lens.on ? lens.subdivs : 1, shutter.on ? shutter.subdivs : 1);
    auto& sampler = sequence.imageSampler;
    if (sampler.type == subdivisionSampler) {
        sampler.type = adaptiveSampler;
        sampler.dmc_minSubdivs = 1;
        // The rate is a power of two: 2 gives 4 subdivs. The clamp keeps the result between 1 and
        // 16, and a negative rate from becoming an invalid shift.
        sampler.dmc_maxSubdivs = 1 << std::clamp(sampler.subdivision_maxRate, 0, 4);
        sampler.dmc_threshold = sampler.subdivision_threshold;
    }
    // Raises the settings of both samplers, whichever is chosen, and lowers none. In the case
    // above the maximum of 4 becomes 8, so it never falls below the minimum.
    for (int* subdivs : {&sampler.fixed_subdivs, &sampler.dmc_minSubdivs, &sampler.dmc_maxSubdivs})
        *subdivs = std::max(*subdivs, least);
}

void showTitle(KeloSequenceData& sequence, const KeloFrameData& frame) {
    if (!sequence.progress) return;
    const auto* output = queryInterface<SequenceDataOutputOptions>(&sequence);
    const bool isAnimation = output && output->numFrames > 1;
    const std::string what = isAnimation ? "frame " + std::to_string(frame.currentFrame) : "image";
    sequence.progress->SetProgTitle(("Rendering " + what + "...").c_str());
}

void prepareRayServer(RenderSession& session, const KeloSequenceData& sequence) {
    const auto& settings = sequence.raycaster;
    RayServerParams params;
    params.maxDepth = settings.maxLevels;
    params.faceLevelCoef = settings.faceLevelCoef;
    params.minLeafSize = settings.minLeafSize;
    session.rayServer->setParams(params);
}

} // namespace

// Prepares a repeated set-up in the middle of a render. The services stay installed, unlike in
// removeServices, but the host's shader or the default returns, and the own channels are added
// again because detachPlugins has emptied the table.
void forgetSetUp(RenderSession& session, KeloSequenceData& sequence) {
    detachPlugins(sequence);
    if (auto* units = queryInterface<SequenceDataUnitsInfo>(&sequence)) units->setDefaults();
    sequence.intersectionShader = session.hostShader ? session.hostShader : &defaultIntersectionShader;
    addOwnChannels(session, sequence);
}

// Used at the start and again after edits. The order matters: plug-ins write the settings, the
// blur corrects them, the renderer may change them, and the values below are derived from the
// result.
bool setUpSequence(KeloRenderer& renderer) {
    RenderSession& session = *renderer.getState()->session;
    KeloSequenceData& sequence = *renderer.getSequenceData();
    const bool good = session.hooks.run(PluginHooks::setupSequence);
    sampleBlur(sequence);
    renderer.modifySequenceData(&sequence);
    sequence.multithreaded = sequence.numThreads > 1;
    sequence.movingGeometry = sequence.motionBlur.on;
    // Subdivs count along one side of a square: 50 of them mean 2500 samples.
    sequence.diffuseSamples = sequence.dmcGI.subdivs * sequence.dmcGI.subdivs;
    if (sequence.options.mtl_limitDepth) sequence.maxTraceDepth = sequence.options.mtl_maxDepth;
    // A frame may put in another filter; endFrame restores this one.
    session.pixelFilter = sequence.pixelFilter;
    // The default is made when the plug-ins have left the place empty. The session owns it, and
    // reset frees the one from an earlier set-up.
    if (!sequence.keloCamera) {
        session.camera.reset(newDefaultCameraSampler(sequence.camera.type, 0, nullptr));
        sequence.keloCamera = session.camera.get();
    }
    return good;
}

bool setUpFrame(KeloRenderer& renderer, bool isEdited) {
    RenderSession& session = *renderer.getState()->session;
    KeloSequenceData& sequence = *renderer.getSequenceData();
    KeloFrameData& frame = *renderer.getFrameData();
    // Starts from the frame as the host gave it, not as the last set-up left it, so that repeating
    // this does not pile up changes.
    resetFrame(frame, session.givenFrame);
    auto* host = isEdited ? queryInterface<FrameTimesInterface>(&renderer) : nullptr;
    // After an edit the host may have new times. They must be in the frame before the plug-ins
    // read it.
    if (host) host->updateFrameTimes(frame);
    const bool good = session.hooks.run(PluginHooks::setupFrame);
    if (!sequence.motionBlur.on) { // nothing but the frame's own time shows, whatever the shutter's centre
        // Moves the interval to start at the frame's time and keeps its length: time 10 with 9.5
        // to 10.5 becomes 10 to 11. The end must be moved first, since it needs the old start.
        frame.frameEnd += frame.t - frame.frameStart;
        frame.frameStart = frame.t;
    }
    // The workstation tells a server its part of the image. Edits of the scene are newer than that.
    if (sequence.isServer && !isEdited) takeRegions(frame, session.givenFrame);
    renderer.modifyFrameData(&frame);
    completeFrameData(sequence, frame);
    // Copied after completeFrameData, which may have just filled in the size.
    sequence.imageWidth = frame.bmp_width;
    sequence.imageHeight = frame.bmp_height;
    return good;
}

void layOutImage(KeloRenderer& renderer) {
    KeloRendererState& state = *renderer.getState();
    KeloSequenceData& sequence = *renderer.getSequenceData();
    const KeloFrameData& frame = *renderer.getFrameData();
    state.imageData.width = frame.bmp_width;
    state.imageData.height = frame.bmp_height;
    RegionDoneCallback* receiver = sequence.regionDone;
    if (receiver) {
        // The receiver gets the channels before beginImage, so it can make room for them there.
        receiver->setChannels(&getChannels(sequence));
        receiver->beginImage(state.imageData);
    }
    KLRegionData* kept = receiver ? receiver->getRegionData() : nullptr;
    // An image kept by the receiver is used directly, which saves a copy. Otherwise the session's
    // own is used, and it lasts no longer than the render.
    sequence.imageRegion = kept ? kept : &state.session->image;
    if (sequence.isServer && !kept)
        return; // the buckets go to the workstation: nobody looks at an image here
    prepareImage(*sequence.imageRegion, frame, sequence);
}

// --- sequence

int KeloPluginRenderer::beginSequence(KeloSequenceData* sequence) {
    // A host may begin anew without ending the last render. That one is closed here first, since
    // its services are still in its sequence data.
    if (state->session) endSequence();
    if (!sequence || !state->pluginManager) return 0;
    sequenceData = sequence;
    ProgressCallback* progress = sequence->progress;
    bool good = true;
    state->hooksFailed = false;
    const bool finished = guarded(progress, [&] {
        // Goes before installServices, which adds to the table of channels that this empties.
        clearLeftovers(*sequence);
        forgetMissingAssets(progress);
        // The writer of the last render, which endSequence has kept, goes away here.
        state->lastImageWriter = nullptr;
        state->session = std::make_shared<RenderSession>(*this, *state->pluginManager);
        RenderSession& session = *state->session;
        installServices(session, *this);
        if (sequence->regionDone) sequence->regionDone->beginSequence(sequence);

        // Copied before the first set-up, as the plug-ins write into the same parameters from then
        // on.
        session.givenParams = *sequence;
        good = setUpSequence(*this);
        if (sequence->threadManager)
            sequence->threadManager->setLowPriority(sequence->options.misc_lowThreadPriority);
        // Reads the raycaster's settings, so it has to wait until the plug-ins have written them.
        prepareRayServer(session, *sequence);

        // Channels come before renderBegin, and the plug-ins' renderBegin before that of the light
        // managers and the camera, which can thus build on what the plug-ins have prepared.
        good &= session.hooks.run(PluginHooks::registerChannel);
        beginShading(*this);
        renderBegin();
        forManagers(*sequence, [&](auto& manager) { manager.renderBegin(this); });
        beginReplay(*this);
        if (!state->remoteWork) state->remoteWork = connectServers(*this);
    });
    // A failure leaves the session in place. endSequence, or the next beginSequence, takes it
    // down.
    return finished && good && !state->hooksFailed;
}

void KeloPluginRenderer::endSequence() {
    if (!sequenceData || !state->session) return;
    ProgressCallback* progress = sequenceData->progress;
    // A frame still open is ended while its plug-ins, managers and session exist.
    if (state->frameInProgress) endFrame();
    endReplay(*this);
    state->remoteWork.reset();
    state->engineTask = nullptr;
    // Each step has its own guard, so a failure in one does not keep the next from cleaning up.
    guarded(progress, [&] { renderEnd(); });
    guarded(progress, [&] { forManagers(*sequenceData, [&](auto& manager) { manager.renderEnd(this); }); });
    guarded(progress, [&] {
        RegionDoneCallback* receiver = sequenceData->regionDone;
        // The receiver is told of the end after it has let go of the channels, so it cannot reach
        // into plug-ins from there.
        removeServices(*state->session, *sequenceData);
        if (receiver) receiver->endSequence();
    });
    endShading(*this);
    // Moved out before the session is freed, so that the writer outlives the render until the next
    // one begins.
    state->lastImageWriter = std::move(state->session->imageWriter);
    // Comes after removeServices, because the sequence data pointed to objects that the session
    // owns.
    state->session.reset();
    sequenceData = nullptr;
    frameData = nullptr;
}

void KeloPluginRenderer::renderBegin() {
    // The hook returns nothing, so a failure goes into a flag, which beginSequence reads at its
    // end. frameBegin does the same for beginFrame.
    state->hooksFailed |= !state->session->hooks.run(PluginHooks::renderBegin);
}
void KeloPluginRenderer::renderEnd() { state->session->hooks.renderEnd(); }
void KeloPluginRenderer::frameBegin() {
    state->hooksFailed |= !state->session->hooks.run(PluginHooks::frameBegin);
}
void KeloPluginRenderer::frameEnd() { state->session->hooks.frameEnd(); }

// --- frame

int KeloPluginRenderer::beginFrame(KeloFrameData* frame) {
    if (!sequenceData || !state->session || !frame) return 0;
    RenderSession& session = *state->session;
    KeloSequenceData& sequence = *sequenceData;
    frameData = frame;
    // Set before anything can fail, because endFrame does nothing without it, and the failure path
    // below relies on endFrame.
    state->frameInProgress = true;
    session.imageFinished = false;
    bool good = true;
    state->hooksFailed = false;
    const bool finished = guarded(sequence.progress, [&] {
        // setUpFrame resets the very frame that the host passed, so its fields are saved first.
        // Edits later start from this copy again.
        session.givenFrame = *frame;
        good = setUpFrame(*this);
        if (sequence.regionDone) sequence.regionDone->beginFrame(frame);
        if (sequence.colorMapper) sequence.colorMapper->frameBegin(this);

        frameBegin();
        completeFrameData(sequence, *frame); // again: hooks of frameBegin may have changed settings
        checkFieldOfView(session, sequence, *frame);
        // Needs the final camera matrix and shutter, hence after the frame hooks.
        findCameraMotion(sequence, *frame);
        const int64_t megabyte = 1 << 20;
        // The limit is given in megabytes. The product is made in 64 bits: 4096 of them are
        // 4294967296 bytes, which an int could not hold.
        session.resourceManager->init(sequence.numThreads + 1, sequence.raycaster.dynMemLimit * megabyte,
                                      sequence.progress, sequence.threadManager);
        // Geometry is compiled after the plug-ins' frameBegin, which may still change it, and
        // before the managers begin, which may need to trace rays.
        compileGeometry();
        forManagers(sequence, [&](auto& manager) { manager.frameBegin(this); });
    });
    if (finished && good && !state->hooksFailed && !isAborted(sequence.progress)) return 1;
    endFrame(); // the host does not call it after a failure
    return 0;
}

void KeloPluginRenderer::renderImage(const KeloImageData& image) {
    if (!sequenceData || !frameData || !state->session) return;
    KeloSequenceData& sequence = *sequenceData;
    RegionDoneCallback* receiver = sequence.regionDone;
    // layOutImage then replaces width and height with those of the frame, so a size from the host
    // does not last.
    state->imageData = image;

    bool good = guarded(sequence.progress, [&] {
        showTitle(sequence, *frameData);
        layOutImage(*this);
        if (state->remoteWork) state->remoteWork->beginImage();
        findCameraVolumes(*this);
        learnDiffuseGuide(*this);
        findRayBalance(*this);
        renderActiveBegin();
        if (sequence.globalLightManager) sequence.globalLightManager->imageBegin(this);
        // Without the buckets the work around them still runs, so the light manager gets
        // imageBegin and imageEnd and can do its calculation alone.
        if (!sequence.options.gi_dontRenderImage) renderBuckets(*this, getChannels(sequence));
        if (sequence.globalLightManager) sequence.globalLightManager->imageEnd(this);
    });
    // Stands outside the guard, so that it also runs after a failure or an abort, as do the ends
    // of the remote work and the receiver.
    renderActiveEnd();
    if (state->remoteWork) state->remoteWork->endImage();
    const bool aborted = !good || isAborted(sequence.progress);
    // endFrame saves the file by this flag. An image whose rendering was skipped can still count
    // as finished, except in the mode withoutImage.
    state->session->imageFinished = !aborted && sequence.options.gi_dontRenderImage != withoutImage;
    if (receiver) receiver->endImage(aborted);
    if (state->session->imageFinished && !sequence.isServer) explainBlackImage(*this);
}

void KeloPluginRenderer::endFrame() {
    // A second call, or one after a failed beginFrame that has ended the frame itself, returns
    // here, so the end hooks do not run twice.
    if (!sequenceData || !state->session || !state->frameInProgress) return;
    KeloSequenceData& sequence = *sequenceData;
    ProgressCallback* progress = sequence.progress;
    guarded(progress, [&] {
        // The managers end first, while the geometry and the plug-ins' frame data are still there.
        forManagers(sequence, [&](auto& manager) { manager.frameEnd(this); });
        clearGeometry();
    });
    guarded(progress, [&] { frameEnd(); }); // after an abort an effect such as bloom is missing
    // Comes after the plug-ins' frameEnd, which may still change the image. The abort is checked
    // again, since it may have been set after the image was finished.
    if (state->session->imageFinished && !isAborted(progress)) guarded(progress, [&] { saveFrame(*this); });
    if (sequence.colorMapper) sequence.colorMapper->frameEnd(this);
    sequence.pixelFilter = state->session->pixelFilter;
    // A host may reuse the frame data, and this frame's region must not pass for one that it has
    // given for the next.
    if (frameData) frameData->r_left = frameData->r_width = frameData->r_top = frameData->r_height = 0;
    state->frameInProgress = false;
    state->session->imageFinished = false;
    if (sequence.regionDone) sequence.regionDone->endFrame();
}

// --- access

KeloRenderer::KeloRenderer() : state(std::make_unique<KeloRendererState>()) {}
// Destructors stand here, where the type of the state is complete, as unique_ptr needs it to
// delete.
KeloRenderer::~KeloRenderer() = default;
KeloPluginRenderer::KeloPluginRenderer() = default;
KeloPluginRenderer::~KeloPluginRenderer() = default;

void KeloPluginRenderer::init(PluginManager* manager) {
    state->pluginManager = manager;
    // Null is allowed, but beginSequence then refuses to start.
    if (!manager) return;
    manager->registerPluginDesc(&volumeMulti(), nullptr);
    manager->registerPluginDesc(&bitmapBuffer(), nullptr);
}

// Asks the renderer itself first, then the sequence data, then the global light manager, so the
// renderer's own interface wins. Outside a render the last two are not asked.
PluginInterface* KeloPluginRenderer::newInterface(InterfaceID id) {
    if (id == KeloPluginRendererInterface::ID) return static_cast<KeloPluginRendererInterface*>(this);
    if (PluginInterface* own = KeloRenderer::newInterface(id)) return own;
    if (!sequenceData) return nullptr;
    if (PluginInterface* found = sequenceData->newInterface(id)) return found;
    return queryInterface(sequenceData->globalLightManager, id);
}

PluginManager* KeloPluginRenderer::getPluginManager(KeloRenderer*) { return state->pluginManager; }
PluginManager* KeloRenderer::getPluginManager() { return state->pluginManager; }

KeloImageData* KeloRenderer::getImageData() { return &state->imageData; }
int KeloRenderer::getNumThreads() const {
    return sequenceData ? sequenceData->numThreads : getDefaultNumThreads();
}
bool KeloRenderer::isFrameInProgress() const { return state->frameInProgress; }

// After this the renderer acts as if no render were open, and endSequence returns at once, until
// reopenSequenceData gives the pointer back. The session stays alive meanwhile.
KeloSequenceData* KeloRenderer::releaseSequenceData() { return std::exchange(sequenceData, nullptr); }
void KeloRenderer::reopenSequenceData(KeloSequenceData* sequence) { sequenceData = sequence; }

// Gives whole numbers for whole frames: their times are rounded sums, and miss them by a little.
double KeloPluginRenderer::getTimeInFrames(double time) {
    auto* output = queryInterface<SequenceDataOutputOptions>(sequenceData);
    // Without a usable frame rate the time is returned unchanged. The negated test also catches a
    // rate that is not a number.
    if (!output || !(output->framesPerSecond > 0)) return time;
    // At 25 frames per second, with the animation starting at 0 and its first frame being 1, a
    // time of 0.4 gives 11. A result of 10.9999999 is snapped to 11, while 10.5 stays.
    const double frame = output->frameStart + (time - sequenceData->animStart) * output->framesPerSecond;
    const double whole = std::round(frame);
    return std::abs(frame - whole) < 1e-6 ? whole : frame;
}

Vector KeloRenderer::getViewDirection() {
    // The camera looks along its negative third axis; before any frame the default is that of an
    // unrotated camera.
    return frameData ? normalize0(-frameData->camToWorld.m.f[2]) : Vector(0, 0, -1);
}

void KeloRenderer::setCameraRaySampler(KeloCamera* camera, int mode, KeloCamera* second) {
    constexpr int uninstall = 1;
    if (!sequenceData) return;
    if (mode != uninstall) {
        sequenceData->keloCamera = camera;
    } else if (second && sequenceData->keloCamera == second) {
        // The camera is removed only if it is still the one in use, so a late call cannot throw
        // out a successor. It gets its renderEnd here, as forManagers no longer reaches it
        // afterwards.
        second->renderEnd(this);
        sequenceData->keloCamera = nullptr;
    }
}

void KeloRTPluginRenderer::setCameraPlugin(KeloPlugin* view) {
    auto* access = queryInterface<CommandQueueInterface>(this);
    CommandQueue* edits = access ? access->getCommandQueue() : nullptr;
    if (edits) edits->logChosenView(view);
    // While edits are being replayed from the queue, the choice is logged but not applied at once.
    // Otherwise it takes effect directly, and getPending sets up this view last in the next
    // set-up.
    if (!edits || !edits->isReplayed()) state->cameraPlugin = view;
}

const KeloPlugin* KeloRTPluginRenderer::getCameraPlugin() const { return state->cameraPlugin; }

} // namespace KUtils
