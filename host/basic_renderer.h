#pragma once

// The renderer that scripts drive: frame buffers, progress, and renders that run while the script goes on.

#include "host/advanced_plugin_renderer.h"
#include "host/core_start.h"
#include "host/dr_client.h"
#include "host/frame_buffers.h"
#include "host/render_finished.h"
#include "host/windows.h"

#include <mutex>

class BasicKeloRenderer : public AdvancedPluginRenderer {
public:
    BasicKeloRenderer();
    ~BasicKeloRenderer() override; // ends the render that runs
    static void endAllRenders();

    // Starts a render and returns; what it uses lives until its end.
    void render() override { startRender({}); }
    void startRender(ThingsInUse);
    void cancel_render(bool wait);
    bool is_render_finished() const { return !renderThread || renderThread->finished; }
    bool isRenderingImage() const { return renderActive; }
    bool renderFailed() const { return renderResult == 0; }
    bool isRenderAborted(); // the render that runs, or else the last one

    void set_progress_callback(SimplifiedProgressCallback* callback) { progressCallback = callback; }
    SimplifiedProgressCallback* getScriptsCallback() const { return progressCallback; }
    // The progress window's, while there is one; the script's then listens to it.
    SimplifiedProgressCallback* get_progress_callback() const;
    // An object that cannot be called is ignored.
    void set_render_finished_callback(PyObject* callable) { keepCallable(renderFinishedCallable, callable); }
    void set_render_last_function(PyObject* callable) { keepCallable(lastFunctionCallable, callable); }

    void setup_kfb(void* parentWindow);
    void destroy_kfb(); // ends the render that draws into the frame buffers
    void show_kfb(bool show, const char* scene = nullptr) {
        frameBuffers.show(show, scene ? scene : getSceneFile());
    }
    bool is_kfb_shown() const { return frameBuffers.isShown(); }
    void* kfb_handle() const { return frameBuffers.getWindowHandle(); }
    bool save_kfb_image(const char* path);
    // Saves there what the last render has finished. A part of a picture goes into a new file beside it.
    // Gives the file's name; empty: there is none.
    std::wstring savePicture(const char* path);
    // For scenes with several frames and no file of their own: each is saved here, with its number.
    void saveFramesAs(const char* path) { framesFile = path ? path : ""; }
    int getSavedFrames() const { return savedFrames; }         // of the last render
    int getSamplesPerPixel() const { return samplesPerPixel; } // as far as the progressive engine got; else 0

    void redirect_to_hdc(uint64_t deviceContext) { redirect = frameBuffers.newRedirect(deviceContext); }
    void stop_redirect() { redirect = nullptr; }
    // The frame buffer as files: every channel, or the colours alone.
    bool saveKFBChannels(const std::wstring& path, bool colorOnly);
    bool saveRedirectChannels(const std::wstring& path, bool colorOnly);
    PluginInterface* kfbSettingsInterface() { return frameBuffers.getSettings(); }

    void setup_progress_window(void* parentWindow);
    void show_progress_window(bool show);
    void cleanup_progress_window();
    void* progress_handle() const;

    KUtils::DefaultGlobalLightManager* get_global_light_manager() { return lightManager; }
    bool rt_recompile_geometry(bool commit);
    // Removes the instance of that name and all below it, and tells how many. -1: no interactive engine is
    // on.
    int remove_plugins_by_url_portion(const std::wstring& portion, bool commit);

    // Render servers share the next renders.
    void setup_dr_client();
    // A list of scene files up to the next render, for programs that ask for it.
    void append_to_xml_scene(const char* path) { xmlSceneFiles.push_back(path); }
    int get_xml_scene_count() const { return int(xmlSceneFiles.size()); }
    const char* get_xml_scene_file_at_index(int i) const;

    // How the progressive engine refines an image. A render that takes no edits ends at the first limit;
    // as long as none is set, at the samples of the scene's image sampler.
    struct RTParams {
        float noiseThreshold = 0.001f, timeLimit = 0; // minutes
        int sampleLimit = 0;
        bool showNoiseMask = false, stopWhenDone = false;
    };
    void setRTParams(const RTParams& params) {
        rtParams = params;
        hasRTLimit = params.noiseThreshold > 0 || params.timeLimit > 0 || params.sampleLimit > 0;
    }

protected:
    void prepareSequence(KUtils::KeloSequenceData&) override;
    void frameHook(KUtils::KeloFrameData&, KUtils::KeloSequenceData&) override;
    void modifyFrameData(KUtils::KeloFrameData*) override;
    int renderOperation() override;
    bool frameRendered(int frame) override;
    void modifySequenceData(KUtils::KeloSequenceData*) override;
    void renderActiveBegin() override;
    void renderActiveEnd() override;
    void beginSceneFile() override;
    void hearSceneProblem(int level, const char* text) override;

private:
    SimplifiedProgressCallback* getProgress();
    void tellFailure(const KUtils::ErrorCode&); // to save a picture
    void keepCallable(PythonReference& kept, PyObject* callable);
    void endRender(); // aborts and waits
    void prepareInteractiveEngine();
    void logSceneForServers();
    void finishRender(int result);
    void followRegion();

    std::shared_ptr<QtProgressWindow> progressWindow;
    bool showProgressWindow = false;
    SimplifiedProgressCallback* progressCallback = nullptr;
    ProcessLogCallback processLog;

    FrameBuffers frameBuffers;

    std::mutex regionMutex; // of the members up to the empty line; the window's thread takes it, too
    std::optional<MN_GUI::Rect> region; // that the user had drawn before the render: a later one cuts no film
    MN_GUI::Rect scenesRegion{};        // where the user has drawn none; empty: the whole image
    KUtils::RTEngineInterface* liveEngine = nullptr; // while it renders: it follows the user's region

    std::string framesFile;
    std::atomic<int> savedFrames = 0, samplesPerPixel = 0;
    std::shared_ptr<HDCRegionDoneCallback> redirect;
    std::unique_ptr<XMLDRClient> drClient;
    std::vector<std::string> xmlSceneFiles;

    // Ends a render that takes edits at its first limit.
    struct RTCallback : KUtils::RTEngineCallback {
        explicit RTCallback(BasicKeloRenderer& renderer) : renderer(renderer) {}
        void onStart() override { renderer.followRegion(); } // drawn while the scene was prepared
        void onLimit(int) override { renderer.cancel_render(false); }
        BasicKeloRenderer& renderer;
    } rtCallback{*this};
    RTParams rtParams;
    bool hasRTLimit = false;

    PythonReference renderFinishedCallable, lastFunctionCallable;

    // The render that runs, with all that it uses.
    std::shared_ptr<RenderThread> renderThread;
    ThingsInUse inUse;
    std::unique_lock<std::recursive_mutex> sceneIsBusy; // no edits now: an interactive render is at its scene
    KUtils::RegionDoneCallback* activeRegions = nullptr;
    std::mutex renderMutex; // of activeProgress and the callables; never held while Python is called
    SimplifiedProgressCallback* activeProgress = nullptr;
    std::atomic<bool> renderActive = false, renderAborted = false;
    std::atomic<int> renderResult = -1; // none yet
};
