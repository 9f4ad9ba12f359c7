/*
 * Renders the scene in the plug-in manager on a thread of its own and lets scripts edit that
 * scene, in interactive mode also while it renders. render() starts a RenderThread, whose run()
 * calls renderOperation; that builds the sequence and frame data, and renderFrames loops over the
 * frames. Edits first take the lock of sceneUse, which is given the command queue's mutex. In
 * interactive mode they go through rtUtils, and commitChanges hands them on. setup_rt_engine has
 * to come before configureInteractive, which has no effect without rtUtils.
 */
#include "host/advanced_plugin_renderer.h"

#include "host/interpreter.h"
#include "host/intersection_shader.h"
#include "host/problem_report.h"
#include "platform/debug.h"
#include "platform/events.h"
#include "sdk/params/def_params.h"
#include "sdk/progress/abort.h"
#include "sdk/text/wide_text.h"
#include "sdk/types/made.h"

#include <algorithm>
#include <climits>
#include <ranges>
#include <strings.h>

using namespace KUtils;

static OrlithIntersectionShader intersectionShader;

AdvancedPluginRenderer::AdvancedPluginRenderer()
    : scene(std::make_unique<KeloScene>(pluginManager.get())),
      threadManager(newDefaultThreadManager()),
      lightManager(newDefaultGlobalLightManager()) {
    sceneUse->editMutex = &commandQueue.editMutex;
    init(pluginManager.get());
}

AdvancedPluginRenderer::~AdvancedPluginRenderer() {
    clear();
    sceneUse->editMutex = nullptr;
    scene.reset();
    deleteDefaultGlobalLightManager(lightManager);
    InterpreterUnlock unlock; // the last worker may still be on its way out
    deleteDefaultThreadManager(threadManager);
}

PluginInterface* AdvancedPluginRenderer::newInterface(InterfaceID id) {
    if (id == KeloRendererSceneAccess::ID) return static_cast<KeloRendererSceneAccess*>(this);
    if (id == CommandQueueInterface::ID) return static_cast<CommandQueueInterface*>(this);
    if (id == ParameterKeeperInterface::ID) return static_cast<ParameterKeeperInterface*>(this);
    if (id == FrameTimesInterface::ID) return static_cast<FrameTimesInterface*>(this);
    return KeloRTPluginRenderer::newInterface(id);
}

void (*AdvancedPluginRenderer::dropScriptParams)(const std::vector<Plugin*>&) = nullptr;

void AdvancedPluginRenderer::dropReplacedParams(const std::vector<Plugin*>& plugins) {
    if (dropScriptParams) dropScriptParams(plugins);
}

// --- hooks

// The core's hooks, and after them those of the environment overrides and object exclusions.
void AdvancedPluginRenderer::renderBegin() {
    KeloRTPluginRenderer::renderBegin();
    if (auto* host = queryInterface<EnvironmentOverridableInterface>(getSequenceData()))
        host->renderBegin(this);
}
void AdvancedPluginRenderer::renderEnd() {
    KeloRTPluginRenderer::renderEnd();
    if (auto* host = queryInterface<EnvironmentOverridableInterface>(getSequenceData()))
        host->renderEnd(this);
}
void AdvancedPluginRenderer::frameBegin() {
    KeloRTPluginRenderer::frameBegin();
    if (auto* host = queryInterface<EnvironmentOverridableInterface>(getSequenceData()))
        host->frameBegin(this);
}
void AdvancedPluginRenderer::frameEnd() {
    KeloRTPluginRenderer::frameEnd();
    if (auto* host = queryInterface<EnvironmentOverridableInterface>(getSequenceData())) host->frameEnd(this);
    // renderFrames sets imageComplete once the image is done; an abort that shows up by now takes
    // it back, so the frame is not reported to frameRendered.
    ProgressCallback* progress = getSequenceData()->progress;
    if (progress && progress->GetAbort()) imageComplete = false; // an effect such as bloom is missing
}

// --- render

void AdvancedPluginRenderer::createSequenceData() {
    hostSequenceData = std::make_unique<SequenceData>(scene.get());
    hostSequenceData->setDefaults();
    hostSequenceData->intersectionShader = &intersectionShader;
    hostSequenceData->threadManager = threadManager;
    hostSequenceData->globalLightManager = lightManager;
    hostSequenceData->useLocalhost = drUseLocalhost;
}

void AdvancedPluginRenderer::createFrameData() {
    hostFrameData = std::make_unique<FrameData>();
    hostFrameData->setDefaults();
    firstFrame = std::nullopt;
}

static int getFirstFrame(const SequenceDataOutputOptions& output) {
    return output.frames && output.numFrames > 0 ? output.frames[0] : output.frameStart;
}

// Take frame 12 of a range from 10, at 25 frames per second, with animStart 0 and a centre and
// duration of 0.5: a frame lasts 0.04, so t is 0.08, the middle 0.10, and the shutter of 0.02 is
// open from 0.09 to 0.11. With 0 frames per second all three times are animStart.
static void setTimes(KeloFrameData& frame, const KeloSequenceData& sequence,
                     const SequenceDataOutputOptions& output) {
    const long double length = output.framesPerSecond != 0 ? 1.0L / output.framesPerSecond : 0;
    const int64_t n = int64_t(frame.currentFrame) - output.frameStart;
    const long double start = sequence.animStart + n * length, end = sequence.animStart + (n + 1) * length;
    const long double middle = start + (end - start) * sequence.motionBlur.interval_center;
    const long double shutter = length * sequence.motionBlur.duration;
    frame.t = double(start);
    frame.frameStart = double(middle - shutter / 2);
    frame.frameEnd = double(middle + shutter / 2);
}

void AdvancedPluginRenderer::frameHook(KeloFrameData& frame, KeloSequenceData& sequence) {
    const auto& output = *queryInterface<SequenceDataOutputOptions>(&sequence);
    // A server may get the scene after its first frame, and with edits.
    if (!sequence.isServer)
        firstFrame = getFirstFrame(output);
    else if (!firstFrame)
        firstFrame = frame.currentFrame;
    setTimes(frame, sequence, output);
}

// Where an edit gives the animation another first frame, a live render shows that one.
void AdvancedPluginRenderer::updateFrameTimes(KeloFrameData& frame) {
    const KeloSequenceData& sequence = *getSequenceData();
    const auto& output = *queryInterface<SequenceDataOutputOptions>(getSequenceData());
    const int first = getFirstFrame(output);
    // Keeps the distance to the first frame: if that moves from 10 to 25, frame 12 becomes 27.
    // Without a firstFrame nothing moves. The sum is made in 64 bits, as its first step could
    // overflow an int.
    frame.currentFrame = int(int64_t(frame.currentFrame) + first - firstFrame.value_or(first));
    setTimes(frame, sequence, output);
}

int AdvancedPluginRenderer::renderOperation() {
    // A failed export does not stop the render. It is remembered here and told after
    // prepareSequence, since this render's sequence data with its progress callback does not exist
    // yet.
    bool exported = false;
    try {
        exported = exportPath.empty() || export_to_klscene(exportPath.c_str());
    } catch (const std::exception&) { // a parameter without a value, which the render is about to tell
    }
    imageComplete = false;
    createSequenceData();
    createFrameData();
    // Ends the sequence even if prepareSequence threw before there was one to begin, and passes
    // the reason as an argument, because a percent sign in it would be read as a format.
    const auto fail = [this](const char* reason) {
        if (ProgressCallback* progress = hostSequenceData->progress) progress->ErrorMsg("%s", reason);
        endSequence();
        return 0;
    };
    try {
        prepareSequence(*hostSequenceData);
        if (ProgressCallback* progress = hostSequenceData->progress; progress && !exported)
            progress->ErrorMsg("Cannot export the scene to \"%s\"\n", exportPath.c_str());
        return renderFrames();
    } catch (const std::exception& error) {
        return fail(error.what());
    } catch (const char* reason) {
        return fail(reason);
    }
}

// Returns 0 for a failure and 1 otherwise, and a cancelled render is no failure. If beginFrame
// refuses without an abort, the result is 0; with abortCancelled it is 1; with abortFailed it is 1
// at first and turns to 0 in the last line.
int AdvancedPluginRenderer::renderFrames() {
    SequenceData& sequence = *hostSequenceData;
    FrameData& frame = *hostFrameData;
    const auto getAbort = [&] { return sequence.progress ? sequence.progress->GetAbort() : 0; };
    if (!beginSequence(&sequence)) {
        endSequence();
        return getAbort() == abortCancelled;
    }
    int result = 1;
    frame.currentFrame = sequence.frameStart;
    for (int i = 0; i < sequence.numFrames; i++) {
        if (sequence.frames) frame.currentFrame = sequence.frames[i];
        frameHook(frame, sequence);
        if (!beginFrame(&frame)) {
            result = getAbort() != 0;
            break;
        }
        renderImage({});
        imageComplete = !getAbort();
        endFrame();
        if (imageComplete && !frameRendered(frame.currentFrame)) {
            result = 0;
            break;
        }
        // Adds 0 at INT_MAX, where one more would overflow. A list of frames overrides the sum at
        // the next pass.
        frame.currentFrame += frame.currentFrame < INT_MAX;
        if (getAbort()) break;
    }
    endSequence();
    return result && getAbort() != abortFailed;
}

void AdvancedPluginRenderer::cleanUp() {
    std::optional<InterpreterLock> lock;
    if (pluginsGo) lock.emplace();       // else a script could be in the middle of an edit
    // Such a script may need the interpreter to finish its edit, so holding on to it here could
    // leave both waiting. With a hook set, the interpreter is held again when the loop ends, and
    // no script can begin another edit before the scene is cleared.
    while (sceneUse->waitingEdits > 0) { // scripts that wait for the scene hold plug-ins of it
        InterpreterUnlock unlock;
        std::this_thread::yield();
    }
    const auto edits = sceneUse->lockEdits();
    drUseLocalhost = 1;
    clear();
    if (rtUtils) rtUtils->scanScene();
    scene->freeMem();
}

bool AdvancedPluginRenderer::isEnabledEngine(KeloPlugin* plugin) {
    KeloPluginParameter* enabled =
        queryInterface<RTEngineInterface>(plugin) ? plugin->getParameter("enabled") : nullptr;
    return enabled && enabled->getBool(0, 0);
}

// The progressive engine: the host's, or one that a scene file has brought.
KeloPlugin* AdvancedPluginRenderer::findEngine() {
    // Goes from the last plug-in to the first. An enabled engine wins wherever it stands; with
    // engines A and B both off, in this order, the answer is B. Null if there is none.
    KeloPlugin* found = nullptr;
    for (KeloPlugin* plugin : getPlugins() | std::views::reverse) {
        if (isEnabledEngine(plugin)) return plugin; // one of them may render while the other is off
        if (!found && queryInterface<RTEngineInterface>(plugin)) found = plugin;
    }
    return found;
}

void AdvancedPluginRenderer::RenderThread::start(AdvancedPluginRenderer& renderer) {
    // The thread object keeps itself alive until run() takes this reference over, as the caller
    // may drop its own at once.
    self = shared_from_this();
    SceneUse& use = *renderer.sceneUse;
    use.editable = renderer.isInteractive() && std::ranges::any_of(renderer.getPlugins(), isEnabledEngine);
    use.renderThreads = renderer.threadManager;
    use.cancelled = false;
    // Set before the thread starts, because a short render could be over and have cleared it
    // before startThread returns.
    use.rendering = true;
    if (renderer.threadManager->startThread(this, &renderer) == 0) return;
    use.rendering = false;
    platform::debugOutput("No thread could be started for the render\n");
    // A render that never started must look finished, or render() would wait for done without end.
    // Dropping self breaks the cycle that would keep this object for ever.
    idle = finished = done = true;
    self = nullptr;
}

int AdvancedPluginRenderer::RenderThread::run(void* renderer) {
    const std::shared_ptr<RenderThread> keep = std::move(self);
    auto& owner = *static_cast<AdvancedPluginRenderer*>(renderer);
    const int result = owner.renderOperation();
    if (!idle) owner.sceneUse->rendering = false; // else the next render may have begun
    // done is set first, as the assignments go from right to left. A waiter may then drop its
    // pointer, so keep holds the object for the other two.
    idle = finished = done = true;
    return result;
}

// The interpreter is released meanwhile, as whoever is to set the condition may need it. Events
// are pumped on the calling thread, which would otherwise handle none during a long render.
void waitUntil(const std::atomic<bool>& condition) {
    InterpreterUnlock unlock;
    while (!condition) platform::pumpEvents();
}

void AdvancedPluginRenderer::render() {
    auto thread = std::make_shared<RenderThread>();
    thread->start(*this);
    waitUntil(thread->done);
}

// --- scene

bool AdvancedPluginRenderer::export_to_klscene(const char* path) {
    SceneInfoWithPlugMan info(pluginManager.get());
    const Made<KeloPluginsExporterBase, KeloPluginsExporterBase::deleteKeloPluginsExporter> exporter(
        KeloPluginsExporterBase::newKeloPluginsExporter(info, path, 1));
    return exporter && exporter->exportPlugins(1, 0, 0, 1, 0);
}

// Logs the plug-ins that a scene file has added: first all of them, then the parameters that refer to them.
void AdvancedPluginRenderer::logPluginsBut(const std::set<KeloPlugin*>& known) {
    std::vector<KeloPlugin*> plugins = getPlugins();
    std::erase_if(plugins, [&](KeloPlugin* plugin) { return known.contains(plugin); });
    for (KeloPlugin* plugin : plugins) commandQueue.logNewPlugin(plugin);
    for (KeloPlugin* plugin : plugins) rtUtils->rescanPlugin(plugin, false);
}

bool AdvancedPluginRenderer::readKLScene(const char* path, SimplifiedProgressCallback* listener) {
    struct Report : ProblemReport {
        Report(AdvancedPluginRenderer& renderer, SimplifiedProgressCallback* listener)
            : ProblemReport(listener), renderer(renderer) {}
        void WriteMessage(int level, const char* text) override {
            ProblemReport::WriteMessage(level, text);
            renderer.hearSceneProblem(level, text);
        }
        AdvancedPluginRenderer& renderer;
    } report(*this, listener);
    const auto edits = sceneUse->lockEdits();
    const std::vector<KeloPlugin*> before = getPlugins();
    sceneFile = path ? path : "";
    beginSceneFile();
    const ErrorCode error = scene->readFile(path, &report);
    // Also after an error: what was read up to then is in the manager and has to be found and
    // logged like the rest.
    indexPlugins();
    if (rtUtils) rtUtils->scanScene(); // indexPlugins has just named those without a name
    if (isInteractive() && sceneUse->rendering) logPluginsBut({before.begin(), before.end()});
    if (!error.error()) return true;
    char text[512] = "";
    error.getErrorString(text, sizeof text);
    report.WriteLine(text);
    platform::debugOutput("\r\n");
    return false;
}

void AdvancedPluginRenderer::clear() {
    // The camera may be one of the plug-ins about to be deleted, so it is forgotten first.
    setCameraPlugin(nullptr);
    AdvancedPluginManager::clear();
}

// Outside interactive mode the name goes into pluginsByName; otherwise it is left to rtUtils,
// which is why find_plugin has the same two branches. An engine is not logged, whatever the letter
// case of its type.
KeloPlugin* AdvancedPluginRenderer::new_plugin(const char* type, const std::wstring& name) {
    const auto edits = sceneUse->lockEdits();
    if (!isInteractive()) return AdvancedPluginManager::new_plugin(type, name);
    bool isNew = false;
    const bool log = strcasecmp(type, "RTEngine") != 0;
    return rtUtils->newPlugin(wideToUtf8(name).c_str(), type, isNew, log, false, false);
}

// readKLScene holds the edit lock while indexPlugins calls this, so lockEdits must allow the same
// thread to lock again.
KeloPlugin* AdvancedPluginRenderer::find_plugin(const std::wstring& name) {
    const auto edits = sceneUse->lockEdits();
    return isInteractive() ? rtUtils->getPlugin(wideToUtf8(name).c_str())
                           : AdvancedPluginManager::find_plugin(name);
}

int AdvancedPluginRenderer::lendParameter(KeloPlugin& plugin, KeloPluginParameter& parameter,
                                          bool logChange) {
    const auto edits = sceneUse->lockEdits();
    const int result = AdvancedPluginManager::lendParameter(plugin, parameter, logChange);
    if (logChange && interactive) commandQueue.logParamChange(&plugin, &parameter);
    return result;
}

// --- interactive engine

void AdvancedPluginRenderer::setup_rt_engine() {
    if (!rtUtils) rtUtils = std::make_unique<PluginManagerUtilsBase>();
    rtUtils->configure(pluginManager.get(), factory.get(), &commandQueue);
}

void AdvancedPluginRenderer::configureInteractive(bool on) {
    if (rtUtils) interactive = on;
}

int AdvancedPluginRenderer::commitChanges() {
    if (!rtUtils || !interactive) return 0;
    const std::unique_lock edits(commandQueue.editMutex, std::try_to_lock); // else a render has the scene
    if (edits && pluginManager->enumPlugins(nullptr) == 0)
        throw std::runtime_error("there is no scene to edit: a render takes its scene along when it ends");
    return rtUtils->commitChanges();
}

void AdvancedPluginRenderer::set_rt_engine_mode(int mode, bool flag) {
    const auto edits = sceneUse->lockEdits();
    static DontExportInterface dontExport;
    if (!rtUtils) return;
    rtEngineMode = mode;
    // The engine's own settings are no change of the scene.
    const Temporarily unlogged(rtUtils->commandQueue->logging, false);
    // Looked up before newPlugin, which may add the host's engine, and findEngine could then
    // return that one instead.
    KeloPlugin* const scenesOwn = findEngine();
    bool isNew = false;
    if (KeloPlugin* engine = rtUtils->newPlugin("/RTEngine", "RTEngine", isNew, false, false, false)) {
        // The host's engine renders in place of the scene's own, and so with its settings. These are all
        // numbers, read at time 0 like those of other engines.
        if (isNew && scenesOwn)
            for (int i = 0; KeloPluginParameter* setting = scenesOwn->paramList.getParam(i); i++)
                engine->setParameter(
                    factory->make<DefRealParam>(setting->getName(), setting->getDouble(0, 0)));
        if (!queryInterface<DontExportInterface>(engine)) engine->addInterface(&dontExport, 0);
        // These come after the copied settings, so that the scene's own values for the same names
        // do not prevail.
        engine->setParameter(factory->make<DefIntParam>("separate_window", 0));
        engine->setParameter(factory->make<DefIntParam>("enabled", mode != 0));
        if (auto* settings = queryInterface<RTEngineInterface>(engine)) settings->setDistributedMode(flag);
    }
}

// With newPlugin alone this adds or updates, with oldPlugin alone it deletes, with both it
// replaces; the same plug-in twice is only rescanned. Both are checked first, so a foreign plug-in
// throws before anything has changed.
void AdvancedPluginRenderer::setupNewPlugin(KeloPlugin* newPlugin, KeloPlugin* oldPlugin, bool commit) {
    const auto edits = sceneUse->lockEdits();
    if (!rtUtils) return;
    for (KeloPlugin* plugin : {newPlugin, oldPlugin})
        if (plugin && pluginManager->getPlugin(plugin->instanceID) != plugin)
            throw std::runtime_error("the plug-in belongs to another scene");
    if (newPlugin) rtUtils->rescanPlugin(newPlugin, false);
    if (oldPlugin && oldPlugin != newPlugin) {
        // The chosen view is forgotten, as the next plug-in may get its place in memory. A live render does
        // so itself when it deletes the view.
        if (!commandQueue.isReplayed() && oldPlugin == getCameraPlugin()) setCameraPlugin(nullptr);
        // References move to the new plug-in before the old one is deleted, or they would be left
        // pointing at freed memory.
        if (newPlugin) rtUtils->replacePlugin(oldPlugin, newPlugin, false);
        if (pluginsGo) pluginsGo({oldPlugin});
        rtUtils->deletePluginAndParams(oldPlugin, true);
    }
    if (commit) commitChanges();
}

// Mode 0 turns the engine off; 1, 3, 4 and 5 turn it on with use_opencl at 0, 1, 2 and 4. Any
// other mode, such as 2, leaves enabled as it is, so the table's entries 0 and 2 are never read. A
// null engine is accepted, as setIntParameter checks for it.
void applyRTEngineMode(KeloPlugin* engine, int mode) {
    setIntParameter(engine, "separate_window", 0);
    if (mode == 0) setIntParameter(engine, "enabled", 0);
    if (mode != 1 && (mode < 3 || mode > 5)) return;
    constexpr int openCLKinds[] = {0, 0, 0, 1, 2, 4};
    setIntParameter(engine, "enabled", 1);
    setIntParameter(engine, "use_opencl", openCLKinds[mode]);
}
