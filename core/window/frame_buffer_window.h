#pragma once

// A frame buffer's window: a row of controls, the picture, a status line.
//
// The render never waits for it. It notes what has changed and starts a timer, and the GUI thread fetches
// that when the timer ends; while nothing changes, nothing runs.

#include "core/window/picture_view.h"
#include "core/window/stamp_dialog.h"
#include "imageio/region/region_data.h"

#include <chrono>
#include <deque>

namespace KUtils {

class FrameBuffer;

constexpr MN_GUI::Rect wholeImage{0, 0, INT32_MAX, INT32_MAX};

// When the window shows the next change: at once, but not without a pause after the last time, which leaves
// render threads the image's lock and the GUI thread its other events.
struct RefreshPace {
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::milliseconds pause{50}, gathering{5}; // for what changes together
    static constexpr std::chrono::milliseconds longest{30}; // the next refresh goes on with a large image

    int getDelay(Clock::time_point now) const { // milliseconds
        const auto rest = std::max<Clock::duration>(lastRefresh + pause - now, gathering);
        return int(std::chrono::ceil<std::chrono::milliseconds>(rest).count());
    }

    Clock::time_point lastRefresh{}; // its end
};

class FrameBufferWindow : public MN_GUI::GenWnd {
public:
    // On the GUI thread.
    FrameBufferWindow(FrameBuffer&, GUIHandler&);
    ~FrameBufferWindow() override;
    void setShown(bool);

    // From any thread, without waiting.
    GUIHandler& getGui() const { return gui; }
    bool isShown() const { return shown && handle; } // also while it is minimised
    void* getNativeHandle() const { return handle ? nativeHandle.load() : nullptr; }
    MN_GUI::Rect getRegion() { return picture.getRegion(); }
    void noteChange(const MN_GUI::Rect& inImage); // empty: only the controls need a look

    int OnCreate() override;
    int OnClose() override;
    int OnSize(int w, int h) override;
    int OnKeyDown(int key) override { return picture.OnKeyDown(key); }
    int OnCommand(int code, int id) override;
    int OnTimer(int id) override;

private:
    enum Tool {
        toolChannel,
        toolSRGB,
        toolZoom,
        toolStamp,
        toolSave,
        toolSaveAll,
        toolRender,
        toolStop,
        toolCount
    };
    enum Timer { timerRefresh, timerCommand };

    void create();
    void postRefresh(); // with changeMutex
    void refresh();
    void takeChanges();
    void followLayout();
    void fitToImage();
    void updateControls();
    void onPictureChanged();
    void runCommand();

    FrameBuffer& frameBuffer;
    GUIHandler& gui;
    void *const refreshTimer, *const commandTimer;
    std::atomic<bool> shown = false;
    std::atomic<void*> nativeHandle = nullptr;

    GenWnd hostWindow;
    Control tools[toolCount], status;
    PictureView picture{[this] { onPictureChanged(); }};
    StampDialog stampDialog{[this] { noteChange({}); }};
    int toolWidths[toolCount] = {}, rowHeight = 0, gap = 0, minWidth = 0;
    Tool command = toolSave; // what the command timer will run

    // as the window shows them
    KLRegionData::Size imageSize;
    std::vector<std::string> channelNames;
    MN_GUI::Rect toldRegion{};
    std::deque<MN_GUI::Rect> unread; // parts that have changed

    std::mutex changeMutex; // for what follows
    std::vector<MN_GUI::Rect> changes;
    bool hasChanged = false, refreshIsDue = false;
    RefreshPace pace;
};

} // namespace KUtils
