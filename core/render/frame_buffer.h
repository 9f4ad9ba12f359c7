#pragma once

// The frame buffer: the last image, for whoever saves or shows it. It gets a window where there is a GUI.

#include "core/render/shown_image.h"

#include <kelo/frame_buffer.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <string>

namespace KUtils {

class FrameBufferWindow;

class KELO_API FrameBuffer final : public KeloKFB {
public:
    FrameBuffer(KeloKFBNotifyCallback2* host, int index);
    ~FrameBuffer() override;

    PluginInterface* newInterface(InterfaceID) override;
    RegionDoneCallback* getRegionDoneCallback(int) override { return &receiver; }
    void releaseRegionDoneCallback(RegionDoneCallback*) override {}
    void clear() override;
    ErrorCode saveImage(const char* path, int, int, int) override;
    int isShown() override;
    void show(bool) override;
    void hide() override;
    void* getWindowHandle() override;
    MN_GUI::GenWnd* getWindow() override;
    int getCurrentChannel() override;
    int getRegion(int& left, int& top, int& right, int& bottom) override;
    void setApplicationName(const char*) override;

    // for the window
    KeloKFBNotifyCallback2* getHost() const { return host; }
    KLRegionData& getImage() { return image; }
    std::string getApplicationName();
    void setCurrentChannel(int channel); // -1: the colours
    void setSRGB(bool on);               // counts where the host leaves the choice
    bool isSRGB();
    KFBOptions getOptions();
    bool isBusy() const { return hasSequence; } // a render is between its begin and its end
    // Asks the host again how the image is to look.
    PixelBufferInterface2& getShownImage();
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
        void regionBegin(int left, int top, int right, int bottom) override;
        PixelBufferInterface* getPixelBuffer() override { return &owner.image; }

        FrameBuffer& owner;
        KeloSequenceData* sequence = nullptr;
        std::atomic<bool> awaitsLayout = false; // the render clears the image after beginImage
        std::atomic<bool> isEmpty = true;       // nothing has been rendered since
    };
    using Clock = std::chrono::steady_clock;

    std::string expandStamp(std::string text);
    void tellWindow(const MN_GUI::Rect& changed);

    KeloKFBNotifyCallback2* const host; // may be null
    KLRegionData image;
    ShownImage shown{image};
    Receiver receiver{*this};
    std::atomic<FrameBufferWindow*> window = nullptr; // owned; made once, on the GUI thread
    std::atomic<bool> hasSequence = false;
    std::atomic<int> shownChannel = -1;
    std::atomic<bool> wantsSRGB = false;
    std::atomic<bool> savesAlpha = true; // as the scene of its image says

    std::mutex textMutex; // for what follows; never held while the host is called
    std::string applicationName, sceneStamp;
    Clock::time_point start;
    Clock::duration renderTime{};
    bool isRendering = false;
};

} // namespace KUtils
