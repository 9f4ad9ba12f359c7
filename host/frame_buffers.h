#pragma once

// A renderer's two frame buffers: the one that the user sees, and the one behind a redirected render. Before
// create, and after destroy, there are none: nothing is shown or saved.

#include "host/frame_buffer_callback.h"
#include "host/region_redirect.h"

class FrameBuffers {
public:
    FrameBuffers() = default;
    FrameBuffers(const FrameBuffers&) = delete;
    ~FrameBuffers() { destroy(); }

    void create(void* parentWindow);
    void destroy();
    explicit operator bool() const { return visible.buffer; }

    void show(bool, const std::string& scene); // the window's title names this file
    bool isShown() const { return visible.buffer && visible.buffer->isShown(); }
    void* getWindowHandle() const { return visible.buffer ? visible.buffer->getWindowHandle() : nullptr; }
    void setHostAction(std::function<int()> action) { visible.callback->setHostAction(std::move(action)); }
    // For each region that the user draws or removes, on the window's thread.
    void setRegionAction(std::function<void()> action) {
        visible.callback->setRegionAction(std::move(action));
    }
    void setProgressCallback(KUtils::ProgressCallback*); // null once the render has ended

    // Where a render's regions go.
    KUtils::RegionDoneCallback* getRegions() const { return visible.regions; }
    std::shared_ptr<HDCRegionDoneCallback> newRedirect(uint64_t deviceContext) const {
        return std::make_shared<HDCRegionDoneCallback>(redirected.regions, deviceContext);
    }

    ErrorCode saveImage(const char* path) { return visible.buffer->saveImage(path, 0, 0, 0); }
    KUtils::PixelBufferInterface* getPixels() {
        return queryInterface<KUtils::PixelBufferInterface>(visible.buffer);
    }
    PluginInterface* getSettings() {
        constexpr InterfaceID frameBufferSettings = 2009101510;
        return queryInterface(visible.buffer, frameBufferSettings);
    }
    std::optional<MN_GUI::Rect> getDrawnRegion() const; // the user's, in the image

private:
    struct One {
        void create(void* parentWindow, int index);
        void destroy();

        std::unique_ptr<MyKFBCallback> callback; // outlives the buffer
        KUtils::KeloKFB* buffer = nullptr;
        KUtils::RegionDoneCallback* regions = nullptr;
    } visible, redirected;
};
