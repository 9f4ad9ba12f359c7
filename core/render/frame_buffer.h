#pragma once

// The frame buffer: the last image, for whoever saves or shows it. Its window is made elsewhere, when there
// is a GUI, and draws what getDisplayPixels gives.

#include "imageio/region/region_data.h"

#include <kelo/framebuffer.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <string>

namespace KUtils {

class FrameBuffer;

// All on the GUI thread, but for imageBegins and pixelsChange, which any thread may call.
class FrameBufferView {
public:
    virtual ~FrameBufferView() = default;
    virtual void show(bool) = 0;
    virtual bool isShown() = 0;
    virtual void* getHandle() = 0;
    virtual MN_GUI::GenWnd* getWindow() = 0;
    virtual bool getRegion(int& left, int& top, int& right, int& bottom) = 0; // false: the user has set none
    virtual void imageBegins(int width, int height) {}
    virtual void pixelsChange(int left, int top, int right, int bottom) {}

    // Set when the GUI starts. Null: frame buffers have no window.
    static std::unique_ptr<FrameBufferView> (*make)(FrameBuffer&);
};

class KELO_API FrameBuffer final : public KeloKFB {
public:
    FrameBuffer(KeloKFBNotifyCallback2* host, int index);
    ~FrameBuffer() override;

    PluginInterface* newInterface(InterfaceID) override;
    RegionDoneCallback* getRegionDoneCallback(int) override { return &receiver; }
    void releaseRegionDoneCallback(RegionDoneCallback*) override {}
    void clear() override;
    ErrorCode saveImage(const char* path, int, int, int) override;
    int isShown() override { return view && view->isShown(); }
    void show(bool) override;
    void hide() override;
    void* getWindowHandle() override { return view ? view->getHandle() : nullptr; }
    MN_GUI::GenWnd* getWindow() override { return view ? view->getWindow() : nullptr; }
    int getCurrentChannel() override;
    int getRegion(int& left, int& top, int& right, int& bottom) override;
    void setApplicationName(const char*) override;

    // for the window
    KeloKFBNotifyCallback2* getHost() const { return host; }
    KLRegionData& getImage() { return image; }
    std::string getApplicationName();
    void setCurrentChannel(int channel) { shownChannel = channel; } // -1: the colours
    void setSRGB(bool on) { wantsSRGB = on; }                       // counts where the host leaves the choice
    // Three bytes a pixel, row after row, with the stamp. False: there are no such pixels.
    bool getDisplayPixels(int left, int top, int width, int height, uint8_t* rgb);
    std::string getStampText(); // with its variables filled in; empty: no stamp

private:
    friend class KeloKFB;

    // Where the render puts its image.
    class Receiver final : public RegionDoneCallback {
    public:
        explicit Receiver(FrameBuffer& owner) : owner(owner) {}
        void beginSequence(KeloSequenceData*) override;
        void endSequence() override;
        void beginImage(const KeloImageData&) override;
        void endImage(int aborted) override;
        KLRegionData* getRegionData() override { return &owner.image; }
        void fillRegion(const Color&, const Color& alpha, int left, int top, int right, int bottom) override;
        void setChannels(Table<RegionChannelCallback*>*) override;
        void updateRegion(KLRegionData*, int) override;
        void regionDone(int left, int top, int right, int bottom) override;
        PixelBufferInterface* getPixelBuffer() override { return &owner.image; }

        FrameBuffer& owner;
        KeloSequenceData* sequence = nullptr;
    };
    using Clock = std::chrono::steady_clock;

    std::string expandStamp(std::string text);
    void drawStamp(int left, int top, int width, int height, uint8_t* rgb);

    KeloKFBNotifyCallback2* const host; // may be null
    KLRegionData image;
    Receiver receiver{*this};
    std::unique_ptr<FrameBufferView> view;
    std::atomic<int> shownChannel = -1;
    std::atomic<bool> wantsSRGB = false;

    std::mutex textMutex; // for what follows; never held while the host is called
    std::string applicationName, sceneStamp;
    Clock::time_point start;
    Clock::duration renderTime{};
    bool isRendering = false;
};

} // namespace KUtils
