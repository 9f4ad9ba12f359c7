#pragma once

// The renderer that scripts drive: frame buffers, progress, and renders that run while the script goes on.

#include "host/advanced_plugin_renderer.h"
#include "host/core_start.h"
#include "host/frame_buffer_callback.h"
#include "host/gui_seam.h"
#include "host/render_finished.h"

#include <kelo/framebuffer.h>

#include <functional>
#include <mutex>

class BasicKeloRenderer : public AdvancedPluginRenderer {
public:
    BasicKeloRenderer() = default;
    ~BasicKeloRenderer() override; // ends the render that runs

    // Starts a render and returns; what it uses lives until its end.
    void render() override { startRender({}); }
    void startRender(ThingsInUse);
    void cancel_render(bool wait);
    bool is_render_finished() const { return !renderThread || renderThread->finished; }
    bool isRenderingImage() const { return renderActive; }
    bool renderFailed() const { return renderResult == 0; }
    bool isRenderAborted() const { return renderAborted; }

    void set_progress_callback(SimplifiedProgressCallback* callback) { progressCallback = callback; }
    SimplifiedProgressCallback* get_progress_callback() const { return progressCallback; }
    // Both ignore what cannot be called.
    void set_render_finished_callback(PyObject* callable) { keepCallable(renderFinishedCallable, callable); }
    void set_render_last_function(PyObject* callable) { keepCallable(lastFunctionCallable, callable); }

    void setup_kfb(void* parentWindow);
    void destroy_kfb(); // ends the render that draws into them
    void show_kfb(bool show);
    bool is_kfb_shown() const { return kfb && kfb->isShown(); }
    void* kfb_handle() const { return kfb ? kfb->getWindowHandle() : nullptr; }
    bool save_kfb_image(const char* path);

    void setup_progress_window(void* parentWindow);
    void show_progress_window(bool show);
    void cleanup_progress_window();
    void* progress_handle() const { return progressWindow ? progressWindow->getHandle() : nullptr; }

    KUtils::DefaultGlobalLightManager* get_global_light_manager() { return lightManager; }

protected:
    void prepareSequence(KUtils::KeloSequenceData&) override;
    void frameHook(KUtils::KeloFrameData&, KUtils::KeloSequenceData&) override;
    int renderOperation() override;
    void renderActiveBegin() override { renderActive = true; }
    void renderActiveEnd() override { renderActive = false; }

private:
    static void keepCallable(PythonReference& kept, PyObject* callable);
    void endRender(); // aborts and waits
    void finishRender(int result);

    std::shared_ptr<ProgressWindow> progressWindow;
    bool showProgressWindow = false;
    SimplifiedProgressCallback* progressCallback = nullptr;
    ProcessLogCallback processLog;

    std::unique_ptr<MyKFBCallback> kfbCallback, kfb2Callback; // outlive their frame buffers
    KUtils::KeloKFB *kfb = nullptr, *kfb2 = nullptr;
    KUtils::RegionDoneCallback *kfbRegions = nullptr, *kfb2Regions = nullptr;

    PythonReference renderFinishedCallable, lastFunctionCallable;

    // The render that runs, with all that it uses.
    std::shared_ptr<RenderThread> renderThread;
    ThingsInUse inUse;
    std::mutex progressMutex; // for the pointer, not for calls that may want the interpreter
    SimplifiedProgressCallback* activeProgress = nullptr;
    std::atomic<bool> cancelled = false, renderActive = false, renderAborted = false;
    std::atomic<int> renderResult = -1; // none yet
};
