#pragma once

// The frame buffer keeps the last image, to be shown and saved. Where there is a GUI, it can open a window.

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

    // for FrameBufferWindow
    KeloKFBNotifyCallback2* getHost() const { return host; }
    KLRegionData& getImage() { return image; }
    std::string getApplicationName();
    void setCurrentChannel(int channel); // -1: the colours
    void setSRGB(bool on);               // takes effect where the host leaves the choice to the user
    bool isSRGB();
    KFBOptions getOptions();
    bool isBusy() const { return hasSequence; } // a render is between its begin and its end
    // The image with the sRGB curve and the stamp that the host wants at this moment.
    PixelBufferInterface2& getShownImage();
    std::string getStampText(); // with its variables filled in; empty: no stamp

private:
    friend class KeloKFB;

    // Receives the image from the renderer.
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
        std::atomic<bool> awaitsLayout = false; // up to the first bucket, with which the window redraws all
        std::atomic<bool> isEmpty = true;       // no pixel has come since beginSequence or beginImage
    };
    using Clock = std::chrono::steady_clock;

    StampSettings getUsersStamp();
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

    std::mutex textMutex; // guards the fields below; never held while the host is called
    std::string applicationName, sceneStamp;
    Clock::time_point start;
    Clock::duration renderTime{};
    bool isRendering = false;
};

} // namespace KUtils
