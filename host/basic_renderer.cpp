/*
 * Runs renders on a worker while the script goes on, one at a time for each renderer. startRender
 * prepares the engine and the render servers, resets the results, puts what the render uses into
 * inUse and starts a RenderThread. renderOperation then renders the scene, deletes it and calls
 * finishRender, which publishes the result and tells the script. Waiting and cancelling go by the
 * flags of the RenderThread and of sceneUse, renderMutex guards the progress pointer against the
 * worker that clears it, and regionMutex guards the region that a live render follows.
 */
#include "host/basic_renderer.h"

#include "gui/progress_window.h"
#include "host/channel_files.h"
#include "host/settings.h"
#include "platform/debug.h"
#include "sdk/files/paths.h"
#include "sdk/text/wide_text.h"

#include <kelo/file_number.h>

#include <filesystem>

using namespace KUtils;

// Guards the set below, which renderers on several threads may enter and leave. The flag after it
// is atomic because startRender reads it without this lock.
static std::mutex rendererMutex;
static std::set<BasicKeloRenderer*> renderers;
static std::atomic<bool> isProcessEnding = false;

BasicKeloRenderer::BasicKeloRenderer() {
    std::lock_guard lock(rendererMutex);
    renderers.insert(this);
}

BasicKeloRenderer::~BasicKeloRenderer() {
    {
        // Leaves the set before anything is torn down, so that endAllRenders cannot meet a
        // renderer that is half destroyed.
        std::lock_guard lock(rendererMutex);
        renderers.erase(this);
    }
    destroy_kfb();
    // destroy_kfb returns at once without frame buffers, and then the render is still to be ended
    // here.
    endRender();
}

void BasicKeloRenderer::endAllRenders() {
    // Comes first, so that startRender refuses new renders while the running ones are being
    // cancelled.
    isProcessEnding = true;
    std::vector<std::shared_ptr<RenderThread>> threads;
    {
        std::lock_guard lock(rendererMutex);
        for (BasicKeloRenderer* renderer : renderers) {
            renderer->cancel_render(false);
            if (renderer->renderThread) threads.push_back(renderer->renderThread);
        }
    }
    // Waits without rendererMutex: events handled meanwhile may create or delete renderers, which
    // need it. The shared pointers keep the flags alive even if their renderer goes.
    for (const auto& thread : threads) waitUntil(thread->done);
}

void BasicKeloRenderer::keepCallable(PythonReference& kept, PyObject* callable) {
    // None is not callable either, so a callback that is set can be replaced but not removed this
    // way.
    if (!callable || !PyCallable_Check(callable)) return;
    PythonReference next = holdReference(callable);
    std::unique_lock lock(renderMutex);
    kept.swap(next);
    lock.unlock(); // the old callable's end may run a script's code
}

SimplifiedProgressCallback* BasicKeloRenderer::get_progress_callback() const {
    return progressWindow ? &progressWindow->getCallback() : progressCallback;
}

// Gives no null: without a window or a script's callback, the messages gather in processLog.
SimplifiedProgressCallback* BasicKeloRenderer::getProgress() {
    SimplifiedProgressCallback* callback = get_progress_callback();
    return callback ? callback : &processLog;
}

void BasicKeloRenderer::tellFailure(const ErrorCode& error) {
    getProgress()->ErrorCodeMsg(error);
    // While a render runs, the window's callback has the script's as its listener, since
    // startRender. Outside a render the script's callback is told directly.
    const bool scriptHears = !progressWindow || sceneUse->rendering;
    if (!scriptHears && progressCallback) progressCallback->ErrorCodeMsg(error);
}

// --- render

void BasicKeloRenderer::startRender(ThingsInUse used) {
    if (isProcessEnding) return;
    if (sceneUse->rendering) {
        platform::debugOutput("A render is running: no other one is started\n");
        return;
    }
    if (isInteractive()) prepareInteractiveEngine(); // may throw: before anything has changed
    KeloPlugin* engine = findEngine();
    // Without an engine in the scene the chosen mode has no effect and counts as 0.
    runningMode = engine ? rtEngineMode : 0;
    if (!isInteractive() && runningMode != 0) {
        applyRTEngineMode(engine, runningMode);
        // Steps in only where the scene sets neither of the two parameters; a choice made there
        // stays.
        if (!engine->paramList.isSet("opencl_texsize") && !engine->paramList.isSet("opencl_resizeTextures"))
            setIntParameter(engine, "opencl_resizeTextures", 0); // a final picture keeps textures as they are
    }
    if (drClient) {
        // An interactive render has logged its scene already, in prepareInteractiveEngine.
        if (!isInteractive()) logSceneForServers();
        drClient->saveScene(xmlSceneFiles);
    }
    renderActive = renderAborted = false;
    // -1 means no result yet. renderFailed asks for 0, so a render that still runs does not count
    // as failed.
    renderResult = -1;
    savedFrames = samplesPerPixel = 0;
    // Shared ownership: the script may drop the window or the redirect during the render, while
    // the worker still uses them through plain pointers such as activeRegions and activeProgress.
    inUse = std::move(used);
    if (progressWindow) inUse.push_back(progressWindow);
    if (redirect) inUse.push_back(redirect);
    activeRegions = redirect ? redirect.get() : frameBuffers.getRegions();
    if (progressWindow) progressWindow->getCallback().setListener(progressCallback);
    activeProgress = getProgress();
    activeProgress->SetAbort(0); // now: a script may abort, or wait for the end, from here on
    activeProgress->SetDone(0);
    activeProgress->SetProgress(0); // else it shows the end of the render before
    if (progressWindow && showProgressWindow)
        progressWindow->postShow(is_kfb_shown() ? kfb_handle() : nullptr);
    xmlSceneFiles.clear();
    // A new object for each render, with all flags false. Whoever still waits for the one before
    // holds a pointer of their own to its flags.
    renderThread = std::make_shared<RenderThread>();
    renderThread->start(*this);
}

void BasicKeloRenderer::logSceneForServers() {
    // A manager for this one log: it scans the scene as it stands and writes it into the same
    // commandQueue, without needing rtUtils.
    PluginManagerUtilsBase edits;
    edits.configure(pluginManager.get(), factory.get(), &commandQueue);
    edits.scanScene();
    edits.logScene(getCameraPlugin());
}

// The scene goes to the engine, and to the render servers, as a log of changes.
void BasicKeloRenderer::prepareInteractiveEngine() {
    KeloPlugin* engine = find_plugin(L"/RTEngine");
    applyRTEngineMode(engine, rtEngineMode);
    if (auto* settings = queryInterface<RTEngineInterface>(engine)) {
        settings->setCallback(&rtCallback);
        settings->setNoiseThreshold(rtParams.noiseThreshold);
        settings->setShowNoiseMask(rtParams.showNoiseMask);
        settings->setSampleLimit(rtParams.sampleLimit);
        settings->setStopWhenDone(rtParams.stopWhenDone);
        settings->setTimeLimit(rtParams.timeLimit);
    }
    rtUtils->scanScene();
    rtUtils->logScene(getCameraPlugin());
    // The comparison turns any mode but 0 into 1: mode 4 becomes 1, the processor, and 0 stays 0.
    if (drClient)
        applyRTEngineMode(engine, rtEngineMode != 0); // each machine has devices of its own, or none
}

// A progressive render that takes no edits ends by itself, with the picture that the scene's settings ask
// for.
void BasicKeloRenderer::modifySequenceData(KeloSequenceData* sequence) {
    // A render that takes edits gets no plug-in here, hence no engine, and keeps the settings from
    // prepareInteractiveEngine.
    KeloPlugin* plugin = isInteractive() ? nullptr : findEngine();
    auto* engine = queryInterface<RTEngineInterface>(plugin);
    if (!engine) return;
    const auto& sampler = sequence->imageSampler;
    // Once setRTParams has set any limit, its sample limit counts even if it is 0. Otherwise the
    // sampler decides: 576 samples stay 576, while 4e9 is cut to 1e9, which an int can hold.
    engine->setSampleLimit(hasRTLimit ? rtParams.sampleLimit : int(std::min(sampler.getMostSamples(), 1e9)));
    engine->setTimeLimit(rtParams.timeLimit);
    engine->setNoiseThreshold(rtParams.noiseThreshold);
    engine->setShowNoiseMask(rtParams.showNoiseMask);
    // Set whatever rtParams says, as this render has to end without the user.
    engine->setStopWhenDone(true);
    // A depth of 3 gives 4, and a negative one gives 1. Clamping to INT_MAX - 1 keeps the addition
    // from overflowing.
    if (!plugin->paramList.isSet("gi_depth"))
        engine->setGIDepth(std::clamp(sequence->dmcGI.depth, 0, INT_MAX - 1) + 1);
    if (!plugin->paramList.isSet("trace_depth")) engine->setTraceDepth(INT_MAX); // materials have their own
    if (!plugin->paramList.isSet("progressive_samples_per_pixel"))
        engine->setProgressiveSamplesPerPixel(false); // its thin first passes would stay in the picture
}

void BasicKeloRenderer::renderActiveBegin() {
    renderActive = true;
    // Only an interactive render holds this lock. It has to be released on the thread that took it
    // in renderOperation, as the mutex demands.
    if (!sceneIsBusy) return;
    {
        std::lock_guard lock(regionMutex);
        liveEngine = queryInterface<RTEngineInterface>(findEngine());
    }
    // From here on edits may be committed, while the engine refines the picture.
    sceneIsBusy.unlock();
}

void BasicKeloRenderer::renderActiveEnd() {
    {
        // The engine is withdrawn under the lock, so that followRegion on the window's thread is
        // either through with it or finds null.
        std::lock_guard lock(regionMutex);
        liveEngine = nullptr;
    }
    // Shuts edits out again for the rest of the render. A mutex is there only if renderOperation
    // took it, and lock() would throw without one or if it were held already.
    if (sceneIsBusy.mutex() && !sceneIsBusy) sceneIsBusy.lock();
    // Zeroed, so that samplesPerPixel becomes 0 where the scene has no progressive engine.
    RTStatistics statistics{};
    if (auto* engine = queryInterface<RTEngineInterface>(findEngine())) engine->getStatistics(&statistics);
    samplesPerPixel = int(statistics.samples);
    renderActive = false;
}

void BasicKeloRenderer::prepareSequence(KeloSequenceData& sequence) {
    sequence.regionDone = activeRegions;
    for (const char* line : {"", "", "----------------------------------------"})
        activeProgress->InfoMsg("%s", line);
    sequence.progress = activeProgress;
    frameBuffers.setProgressCallback(activeProgress);
    // The region as drawn now holds for this render; followRegion replaces it only while a live
    // engine is set.
    region = frameBuffers.getDrawnRegion();
    sequence.kfbOn = 1;
    sequence.kfbFlags = usualKFBFlags;
    sequence.distributedRenderer = drClient.get();
    if (auto* capabilities = queryInterface<SequenceDataCapabilitiesNotification>(&sequence))
        capabilities->transferAssets = 1;
    if (getPlugins().empty())
        activeProgress->WarningMsg(
            "The scene is empty: read it before each render, which takes it along at its end\n");
    else if (!getScene()->getRenderView())
        activeProgress->WarningMsg(
            "The scene has no RenderView: its camera stands at the origin and looks down\n");
}

void BasicKeloRenderer::frameHook(KeloFrameData& frame, KeloSequenceData& sequence) {
    AdvancedPluginRenderer::frameHook(frame, sequence);
    if (!region || isInteractive()) return; // the user may take the region of a live render away
    // Puts the user's region into the frame first; the output settings then get the same four
    // values from there.
    modifyFrameData(&frame);
    KeloPlugin* output = find_plugin(L"/SettingsOutput");
    setIntParameter(output, "r_left", frame.r_left);
    setIntParameter(output, "r_width", frame.r_width);
    setIntParameter(output, "r_top", frame.r_top);
    setIntParameter(output, "r_height", frame.r_height);
}

// The user's region counts once more after the scene's output settings, which may have any name and a region
// of their own.
void BasicKeloRenderer::modifyFrameData(KeloFrameData* frame) {
    std::lock_guard lock(regionMutex);
    // Noted before the user's region overwrites it: followRegion goes back to it when that region
    // is removed.
    scenesRegion = {frame->r_left, frame->r_top, frame->r_width, frame->r_height};
    if (!region) return;
    frame->r_left = region->x;
    frame->r_top = region->y;
    frame->r_width = region->width;
    frame->r_height = region->height;
}

// A live render begins its picture anew where the user has drawn a region or removed one.
void BasicKeloRenderer::followRegion() {
    const std::optional<MN_GUI::Rect> drawn = frameBuffers.getDrawnRegion();
    std::lock_guard lock(regionMutex);
    // Also called by onStart, when often nothing has changed; an equal region must not start the
    // picture anew.
    if (!liveEngine || drawn == region) return;
    region = drawn;
    MN_GUI::Rect wanted = drawn.value_or(scenesRegion);
    // With no region drawn and none in the scene, an image of 640 by 480 gives {0, 0, 640, 480}.
    if (wanted.width <= 0 || wanted.height <= 0) {
        PixelBufferInterface& image = *frameBuffers.getPixels();
        wanted = {0, 0, image.getWidth(), image.getHeight()};
    }
    liveEngine->setRenderRegion(wanted.x, wanted.y, wanted.width, wanted.height);
}

int BasicKeloRenderer::renderOperation() {
    // Keeps edits out while the scene is prepared; renderActiveBegin lets them in.
    if (isInteractive()) sceneIsBusy = std::unique_lock(commandQueue.editMutex);
    const int result = AdvancedPluginRenderer::renderOperation();
    // Releases the mutex if it is held and forgets it, so that renderActiveEnd of a later render
    // without edits does not lock it.
    sceneIsBusy = {};
    cleanUp();
    finishRender(result);
    return result;
}

void BasicKeloRenderer::finishRender(int result) {
    renderActive = false;
    // Kept because activeProgress is cleared below; isRenderAborted answers from this copy
    // afterwards.
    renderAborted = activeProgress->GetAbort() != 0;
    renderResult = result;
    sceneUse->cancelled = true; // scripts that hear of the end wait for what is left of the render
    activeProgress->SetDone(1);
    if (activeProgress == &processLog) platform::debugOutput(getProcessLog().c_str());
    frameBuffers.setProgressCallback(nullptr);
    PythonReference callable;
    {
        std::lock_guard lock(renderMutex);
        activeProgress = nullptr;
        callable = renderFinishedCallable;
    }
    // Taken out before rendering becomes false, since the next startRender assigns inUse anew.
    ThingsInUse used = std::move(inUse);
    // A local pointer, because the next render replaces the member. After rendering is false, the
    // lines below use locals alone: the renderer itself may be gone.
    const std::shared_ptr<RenderThread> thread = renderThread;
    thread->idle = true;
    sceneUse->rendering = false; // from here on the script may start the next render or delete the renderer
    const std::weak_ptr<void> posted = postRenderFinished(std::move(callable), std::move(used));
    // Set only after the end has been posted, so whoever waits in cancel_render can count on that.
    thread->finished = true;
    wakeScript(posted);
}

void BasicKeloRenderer::cancel_render(bool wait) {
    const std::shared_ptr<RenderThread> thread = renderThread;
    if (!thread || thread->finished) return;
    sceneUse->cancelled = true;
    {
        // finishRender clears the pointer under the same lock, so the callback is either still in
        // use here or skipped.
        std::lock_guard lock(renderMutex);
        if (activeProgress) activeProgress->SetAbort(1);
    }
    // A thread of the render, with an index of 0 or more, would wait for itself for ever; it only
    // asks for the abort.
    const bool isOwnThread = threadManager->getThreadIndex() >= 0;
    if (wait && !isOwnThread) waitUntil(thread->finished);
}

bool BasicKeloRenderer::isRenderAborted() {
    std::lock_guard lock(renderMutex);
    return activeProgress ? activeProgress->GetAbort() : renderAborted.load();
}

void BasicKeloRenderer::endRender() {
    // Checked before the cancel, so that a refused call leaves the render running.
    if (sceneUse->rendering && threadManager->getThreadIndex() >= 0)
        throw std::runtime_error("a callback of the render cannot wait for its end");
    cancel_render(false);
    // Waits for done, not finished: only then has the worker left the renderer, so that its
    // members may go.
    if (renderThread) waitUntil(renderThread->done);
}

// --- frame buffers

void BasicKeloRenderer::setup_kfb(void* parentWindow) {
    destroy_kfb();
    frameBuffers.create(parentWindow);
    frameBuffers.setRegionAction([this] { followRegion(); });
    createProcessLog();
    // The action exists only if a function was given before this call. It reads the member when it
    // runs, so a later replacement is the one called.
    if (lastFunctionCallable)
        frameBuffers.setHostAction([this] {
            InterpreterLock lock;
            // Calls through a copy, which keeps the function alive if it sets another one
            // meanwhile.
            callAndReport(PythonReference(lastFunctionCallable).get());
            return 1;
        });
}

void BasicKeloRenderer::destroy_kfb() {
    if (!frameBuffers) return;
    // Before the buffers go, as the render draws into them.
    endRender();
    redirect = nullptr; // it forwards to a frame buffer
    frameBuffers.destroy();
}

bool BasicKeloRenderer::save_kfb_image(const char* path) {
    const ErrorCode error =
        frameBuffers ? frameBuffers.saveImage(path)
                     : ErrorCode("render", 1, "No image is kept: call setup_kfb(None) before the render");
    if (error.error()) tellFailure(error);
    return !error.error();
}

// The first such name that is free: picture.part.png, picture.part2.png ...
static std::string getPartName(const std::filesystem::path& whole) {
    std::filesystem::path part;
    std::error_code unreadable;
    int number = 1;
    do {
        part = whole;
        // From picture.png this makes picture.part, and the next line picture.part.png. Each round
        // starts from the whole name again, so the numbers do not pile up. A path that cannot be
        // examined counts as free and ends the loop.
        part.replace_extension(number > 1 ? ".part" + std::to_string(number) : ".part");
        part += whole.extension();
        number++;
    } while (std::filesystem::exists(part, unreadable));
    return part;
}

std::wstring BasicKeloRenderer::savePicture(const char* path) {
    if (!frameBuffers || !path) return {};
    const std::string name = imageComplete ? path : getPartName(path);
    const ErrorCode error = frameBuffers.saveImage(name.c_str());
    if (!error.error()) return narrowToWide(name);
    // Having no image yet is no failure to report; the empty name tells the caller.
    if (error.getErrorCode() != KeloKFB::noImage) tellFailure(error);
    return {};
}

bool BasicKeloRenderer::frameRendered(int frame) {
    const auto& output = *queryInterface<SequenceDataOutputOptions>(getSequenceData());
    const bool hasOwnFile = output.fileName && *output.fileName;
    const bool isNumbered = output.numFrames > 1 || output.flags & writerFrameNumber;
    // True lets the render go on: there is nothing to save here, or the scene writes its own
    // files.
    if (framesFile.empty() || hasOwnFile || !isNumbered) return true;
    // For out/pic.png this is 4, so the number goes into pic.png alone. Without a slash, npos + 1
    // wraps to 0 and the whole string is the name.
    const size_t name = framesFile.rfind('/') + 1;
    const std::string numbered = insertFrameNumber(framesFile.substr(name), std::max(output.framePadding, 1),
                                                   getFileNumber(output, frame), true);
    // A frame that cannot be saved ends the animation.
    if (!save_kfb_image((framesFile.substr(0, name) + numbered).c_str())) return false;
    savedFrames++;
    return true;
}

static bool saveChannels(PixelBufferInterface* pixels, const std::wstring& path, bool colorOnly) {
    return !(colorOnly ? saveChannelByAlias(channelRGBColor, pixels, path) : saveAllChannels(pixels, path))
                .error();
}

bool BasicKeloRenderer::saveKFBChannels(const std::wstring& path, bool colorOnly) {
    return saveChannels(frameBuffers.getPixels(), path, colorOnly);
}

bool BasicKeloRenderer::saveRedirectChannels(const std::wstring& path, bool colorOnly) {
    return saveChannels(redirect ? redirect->getPixelBuffer() : nullptr, path, colorOnly);
}

// --- scene changes

// The problems in the progress window are those of one scene and its render.
void BasicKeloRenderer::beginSceneFile() {
    // A file read into a scene that has plug-ins adds to it, and the problems found so far still
    // apply.
    if (progressWindow && getPlugins().empty()) progressWindow->forgetProblems();
}

// Shows problems with the scene in the progress window too, if there is one: its user does not see the
// console.
void BasicKeloRenderer::hearSceneProblem(int level, const char* text) {
    // Lower levels are graver; those beyond a warning do not bring up the window.
    if (!progressWindow || level > messageWarning) return;
    progressWindow->getCallback().showMessage(level, text);
    progressWindow->postShow(kfb_handle());
}

bool BasicKeloRenderer::rt_recompile_geometry(bool commit) {
    commandQueue.logRecompileGeometry();
    // Without a commit the request stays in the queue.
    if (commit) commitChanges();
    return true;
}

int BasicKeloRenderer::remove_plugins_by_url_portion(const std::wstring& portion, bool commit) {
    if (rtEngineMode == 0) return -1;
    // Held to the end, so that the removals and their commit are not mixed with other edits.
    const auto edits = sceneUse->lockEdits();
    int removed = 0;
    for (const std::wstring& name : getPluginNames()) {
        // The slash keeps longer names out: "node" takes "node" and "node/mtl", but not "node2".
        if (name != portion && name.find(portion + L"/") == std::wstring::npos) continue;
        KeloPlugin* plugin = find_plugin(name);
        if (!plugin) continue;
        // Each removal is only logged; one commit after the loop sends them together.
        setupNewPlugin(nullptr, plugin, false);
        removed++;
    }
    if (commit && removed) commitChanges();
    return removed;
}

// --- render servers

void BasicKeloRenderer::setup_dr_client() {
    // A running render holds a plain pointer to the client that is replaced here.
    endRender();
    drClient = nullptr; // a renderer has one at a time
    constexpr int defaultPort = 20211;
    HostSettings settings("DRClient");
    const int port = settings.value("port", defaultPort).toInt();
    // Writes the port back, so that the settings show the default, too, where it can be changed.
    settings.setValue("port", port);
    drClient = std::make_unique<XMLDRClient>(*this, nullptr, port);
}

const char* BasicKeloRenderer::get_xml_scene_file_at_index(int i) const {
    // The text belongs to the list and is gone once startRender clears it.
    return i >= 0 && i < get_xml_scene_count() ? xmlSceneFiles[size_t(i)].c_str() : nullptr;
}

// --- progress window

void BasicKeloRenderer::setup_progress_window(void* parentWindow) {
    progressWindow = nullptr;
    progressWindow = makeProgressWindow(parentWindow);
    // Only a wish: the window appears when the next render starts.
    showProgressWindow = true;
}

void BasicKeloRenderer::show_progress_window(bool show) {
    if (!progressWindow) return;
    showProgressWindow = show;
    if (show) return;
    MN_GUI::onGuiThread(getGuiHandler(), [window = progressWindow] {
        // Delivered first, as a pending request to show would otherwise arrive after hide() and
        // bring the window back.
        QCoreApplication::sendPostedEvents(window.get()); // a render may just have asked for the window
        window->hide();
    });
}

void* BasicKeloRenderer::progress_handle() const {
    WId handle = 0;
    if (progressWindow)
        MN_GUI::onGuiThread(getGuiHandler(),
                            [&handle, window = progressWindow] { handle = window->winId(); });
    return reinterpret_cast<void*>(handle);
}

void BasicKeloRenderer::cleanup_progress_window() {
    // The script's callback goes too, so later messages reach processLog unless a new one is set.
    progressCallback = nullptr;
    progressWindow = nullptr; // a render that runs keeps it until its end
}
