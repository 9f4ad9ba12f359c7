/*
 * Declares the collector that receives pixels, the progress callback that carries the abort and
 * done flags, and the renderer that connects them. The renderer owns its frame buffer and
 * redirect, but neither the collector nor the progress callback, so the caller has to keep those
 * two alive until the render is over.
 */
#pragma once

// Renders while its caller waits, and hands every pixel to a script instead of showing it.

#include "host/advanced_plugin_renderer.h"
#include "host/frame_buffer_callback.h"
#include "host/region_redirect.h"

class PreviewOutputCollector {
public:
    virtual ~PreviewOutputCollector() = default;
    virtual void init(int, int) = 0;
    virtual void setAbort(int) = 0;
    virtual int getAbort() = 0;
    virtual void clearPixel(int x, int y) = 0;
    // Coordinates are those of the image, with the region's left and top already added.
    virtual void setPixel(int x, int y, const KUtils::Color&) = 0;
    virtual void updateImage() = 0;
    virtual void updateRect(int left, int top, int right, int bottom) = 0;
};

// Takes orders and tells whether the preview is done; messages are not kept.
class PreviewRenderProgressCallback : public KUtils::ProgressCallback {
public:
    PreviewRenderProgressCallback() = default;
    // Atomics cannot be copied, so the values are read one after the other; a copy made during a
    // change may pair an old value with a new one.
    PreviewRenderProgressCallback(const PreviewRenderProgressCallback& other)
        : abort(int(other.abort)), done(int(other.done)) {}

    int Init() override { return 1; }
    int Done() override { return 1; }
    void SetTotal(int) override {}
    int GetTotal() override { return 0; }
    void SetProgress(int) override {}
    int GetProgress() override { return 0; }
    void SetMainTitle(const char*) override {}
    void SetProgTitle(const char*) override {}
    int CheckForAbort() override { return GetAbort(); }
    int GetAbort() override { return abort; }
    void SetAbort(int value) override { abort = value; }
    int DoesMessageProcessing() override { return 0; }
    void ProcessMessages() override {}
    int GetPause() override { return 0; }
    void SetPause(int) override {}
    void DumpMsg(int, int, const char*, ...) override {}
    void DisableDump() override {}
    void EnableDump() override {}
    void IncMsgIndent() override {}
    void DecMsgIndent() override {}
    void ClearException() override {}
    void SetException(int, const char*) override {}

    virtual ~PreviewRenderProgressCallback() = default;
    virtual int GetDone() { return done; }
    virtual void SetDone(int value) { done = value; }

private:
    // Atomic, since one thread may set abort while another polls it. done starts at 1, so a
    // callback that was never given to a renderer counts as finished; init sets it to 0 and
    // renderOperation back to 1.
    std::atomic<int> abort = 0, done = 1;
};

// Lets the base class forward a call to the frame buffer first and then gives the same pixels to
// the collector.
class PreviewKFBRedirectCallback : public RedirectRegionDoneCallback {
public:
    PreviewKFBRedirectCallback(KUtils::RegionDoneCallback* target, PreviewOutputCollector& collector)
        : RedirectRegionDoneCallback(target), collector(collector) {}

    void updateRegion(KLRegionData*, int flag) override;
    void markRegion(const KUtils::Color&, int, int left, int top, int right, int bottom) override;
    void regionDone(int left, int top, int right, int bottom) override;

private:
    PreviewOutputCollector& collector;
};

// Every render needs an init of its own.
class PreviewRenderer : public AdvancedPluginRenderer {
public:
    // Needed for a renderer that got an init but no render, which still holds its frame buffer.
    ~PreviewRenderer() override { releaseOutput(); }

    virtual void init(PreviewOutputCollector*, PreviewRenderProgressCallback*);
    void render() override;      // nothing without init
    static void endAllRenders(); // and start no more

protected:
    void prepareSequence(KUtils::KeloSequenceData&) override;
    int renderOperation() override;

private:
    // May be called repeatedly: without a frame buffer it returns at once.
    void releaseOutput();

    PreviewRenderProgressCallback* progress = nullptr;
    // The frame buffer gets its address in init; the destructor deletes that buffer before this
    // member goes.
    MyKFBCallback kfbCallback;
    KUtils::KeloKFB* kfb = nullptr;
    // Obtained from kfb and given back to it before kfb is deleted.
    KUtils::RegionDoneCallback* kfbRegions = nullptr;
    std::unique_ptr<PreviewKFBRedirectCallback> redirect;
};
