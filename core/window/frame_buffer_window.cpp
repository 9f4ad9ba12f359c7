/*
 * Shows a frame buffer in a window and turns the user's choices into calls to the frame buffer and
 * its host. noteChange collects changed rectangles; refresh follows the image's size and channels,
 * moves the rectangles to unread, reads them for a limited time, sets the controls and posts the
 * timer again if something is left. changes, hasChanged, refreshIsDue and pace need changeMutex,
 * while unread and the layout are used on the GUI thread without it. Commands that may open
 * dialogs run from a second timer.
 */
#include "core/window/frame_buffer_window.h"

#include "core/render/frame_buffer.h"
#include "sdk/text/format.h"

namespace KUtils {

using namespace MN_GUI;

FrameBufferWindow::FrameBufferWindow(FrameBuffer& frameBuffer, GUIHandler& gui)
    : frameBuffer(frameBuffer),
      gui(gui),
      refreshTimer(gui.NewTimer(this, timerRefresh)),
      commandTimer(gui.NewTimer(this, timerCommand)) {
    handler = &gui;
}

FrameBufferWindow::~FrameBufferWindow() {
    // The timers go first, so that none of their events reaches a window that is being taken down.
    deleteTimer(refreshTimer);
    deleteTimer(commandTimer);
    Release(); // before the members that its events use
}

void FrameBufferWindow::setShown(bool on) {
    if (on && !handle) create(); // the first time, and after the host's window has taken this one along
    // Set before refresh, which returns at once while isShown() is false. That refresh also picks
    // up the changes whose timer ended while the window was hidden.
    shown = on;
    if (!on) {
        stampDialog.Hide();
        Hide();
        picture.forgetRegion(); // the next render may be of another scene
        return;
    }
    refresh();
    Show();
}

int FrameBufferWindow::OnClose() {
    setShown(false);
    return 0;
}

// --- layout

void FrameBufferWindow::create() {
    KeloKFBNotifyCallback2* host = frameBuffer.getHost();
    hostWindow.SetHandle(&gui, host ? host->getParentWindow() : nullptr);
    const std::string application = frameBuffer.getApplicationName();
    const std::string title = (application.empty() ? "Kelo" : application) + " frame buffer";
    constexpr int style = styleTopLevel | styleTitle | styleSystemMenu | styleResizable |
                          styleMinimizeButton | styleMaximizeButton;
    constexpr int marginsInScreen = 24;
    Create(&gui, &hostWindow, title.c_str(), style, 0, 0,
           GetSystemMetric(metricScreenWidth) / marginsInScreen,
           GetSystemMetric(metricScreenHeight) / marginsInScreen + GetSystemMetric(metricTitleBar));
    nativeHandle = GetHandle();
    // followLayout compares the image with these. Emptied, they make it hand size and channels to
    // the new controls even if the image is the same as before.
    imageSize = {};
    channelNames.clear();
    fitToImage();
}

int FrameBufferWindow::OnCreate() {
    // In the order of Tool: the index is also the control's id, by which OnCommand knows it.
    static constexpr struct {
        const char *className, *text, *toolTip; // a combo box has room for its text
    } descriptions[toolCount] = {
        {"ComboBox", "Diffuse reflection", "The channel that is shown and saved"},
        {"ComboBox", "sRGB off", "Shows and saves linear colours through the sRGB curve"},
        {"ComboBox", "1600 %", "Zoom"},
        {"Button", "Stamp...", "A line of text in the image"},
        {"Button", "Save...", "Saves the channel that is shown"},
        {"Button", "Save all...", "Saves each channel to a file of its own"},
        {"Button", "Render", "Renders again"},
        {"Button", "Stop", "Stops the render"},
    };
    const Measures measures(*this);
    rowHeight = measures.controlHeight;
    gap = measures.gap;
    minWidth = gap;
    for (int i = 0; i < toolCount; i++) {
        const auto& tool = descriptions[i];
        tools[i].create(*this, tool.className, i, tool.text, tool.toolTip);
        toolWidths[i] =
            tools[i].kind == kindButton ? measures.buttonWidth(tool.text) : measures.comboWidth(tool.text);
        minWidth += toolWidths[i] + gap;
    }
    tools[toolSRGB].setChoices({"sRGB off", "sRGB on"});
    // Fit is choice 0 and zoom -1, so a choice is the zoom plus 1; updateControls and OnCommand
    // convert the same way.
    std::vector<std::string> zooms{"Fit"};
    for (double step : PictureView::zoomSteps) zooms.push_back(std::to_string(int(step * 100)) + " %");
    tools[toolZoom].setChoices(zooms);
    status.create(*this, "Static", toolCount, "");
    picture.Create(&gui, this, "", styleChild, 0, 0);
    picture.SetFocus();
    constexpr int leastRows = 6;
    return SetMinSize(minWidth, leastRows * rowHeight);
}

// Controls of the view stand on the left, commands on the right.
int FrameBufferWindow::OnSize(int w, int h) {
    int x = gap;
    for (int i = 0; i < toolCount; i++) {
        // Width beyond the minimum goes in front of Save: with minWidth 700 and w 1000, it and the
        // buttons after it move right by 300. In a narrower window nothing moves left.
        if (i == toolSave) x += std::max(w - minWidth, 0);
        tools[i].placeAt({x, gap, toolWidths[i], rowHeight});
        x += toolWidths[i] + gap;
    }
    const int top = rowHeight + 2 * gap;
    picture.SizeMove(0, top, w, h - top - rowHeight);
    status.placeAt({gap, h - rowHeight, w - 2 * gap, rowHeight});
    return 0;
}

// A third of the screen stays free, for the progress window among others.
void FrameBufferWindow::fitToImage() {
    constexpr KLRegionData::Size withoutImage{640, 480};
    const KLRegionData::Size size = imageSize.width > 0 && imageSize.height > 0 ? imageSize : withoutImage;
    const int aroundPicture = 2 * rowHeight + 2 * gap;
    // The smallest of three limits. On a 1920 × 1080 screen with pixel ratio 1 and 64 around the
    // picture, an image of 3840 × 2160 gets min(1, 1280 / 3840, 800 / 2160) = 1/3, which is about
    // 1280 × 720.
    const double scale =
        std::min({1 / GetPixelRatio(), GetSystemMetric(metricScreenWidth) * 2.0 / 3 / size.width,
                  (GetSystemMetric(metricScreenHeight) * 0.8 - aroundPicture) / size.height});
    const auto along = [scale](int imageSize) { return int(std::ceil(imageSize * scale)); };
    Resize(std::max(along(size.width), minWidth), along(size.height) + aroundPicture);
}

// --- following the render

void FrameBufferWindow::noteChange(const Rect& part) {
    constexpr size_t mostParts = 1024; // without an event loop nobody takes the parts away
    std::lock_guard lock(changeMutex);
    // A full list gives way to one rectangle that covers everything, so no change is lost.
    if (changes.size() >= mostParts) changes = {wholeImage};
    if (!isEmpty(part) && std::ranges::find(changes, part) == changes.end()) changes.push_back(part);
    hasChanged = true;
    // One timer serves all changes until a refresh clears refreshIsDue. An empty part gets here
    // too, so that the controls are brought up to date.
    if (!std::exchange(refreshIsDue, true)) postRefresh();
}

void FrameBufferWindow::postRefresh() {
    // 10 ms after the last refresh this waits the remaining 40 of the 50 ms pause; 200 ms after
    // it, the 5 ms of gathering.
    gui.PostTimer(refreshTimer, pace.getDelay(RefreshPace::Clock::now()));
}

void FrameBufferWindow::refresh() {
    if (!isShown()) return; // the refresh stays due, without timers, until the window is shown again
    // Comes before takeChanges, because a new size adds wholeImage to the changes.
    followLayout();
    PixelBufferInterface& image = frameBuffer.getShownImage();
    takeChanges();
    const auto end = RefreshPace::Clock::now() + RefreshPace::longest;
    while (!unread.empty() && RefreshPace::Clock::now() < end) {
        // What readImage returns takes the place of the part and stays in front, for the next
        // round or the next refresh, until it is empty.
        unread.front() = picture.readImage(image, frameBuffer.getCurrentChannel(), unread.front());
        if (isEmpty(unread.front())) unread.pop_front();
    }
    updateControls();
    std::lock_guard lock(changeMutex);
    pace.lastRefresh = RefreshPace::Clock::now();
    // noteChange posts no timer while refreshIsDue is true, so what was noted during this refresh
    // has to be found here, under the same lock.
    refreshIsDue = hasChanged || !unread.empty();
    if (refreshIsDue) postRefresh();
}

// When all has changed, the part that is being read is still read to its end. Else the lower rows of a large
// image, which changes all the time, would never have their turn.
void FrameBufferWindow::takeChanges() {
    std::lock_guard lock(changeMutex);
    const auto isWhole = [&](const Rect& r) {
        return r.x <= 0 && r.y <= 0 && r.width >= imageSize.width && r.height >= imageSize.height;
    };
    if (std::ranges::any_of(changes, isWhole)) {
        changes = {wholeImage};
        // With A partly read and B and C waiting, the rest of A stays and the whole image follows,
        // which covers B and C.
        unread.resize(std::min<size_t>(unread.size(), 1));
    }
    unread.insert(unread.end(), changes.begin(), changes.end());
    changes.clear();
    hasChanged = false;
}

void FrameBufferWindow::followLayout() {
    const KLRegionData::Size size = frameBuffer.getImage().getSize();
    if (size != imageSize) {
        imageSize = size;
        picture.setImageSize(size.width, size.height);
        fitToImage();
        // Takes changeMutex itself, so followLayout must be called without it.
        noteChange(wholeImage);
    }
    std::vector<std::string> names = frameBuffer.getImage().getChannelNames();
    if (names == channelNames) return;
    // The channel that was chosen stays, wherever it stands now.
    const size_t chosen = size_t(tools[toolChannel].getChoice());
    // The name is looked up, not the index: if it has moved from 1 to 4, channel 4 becomes
    // current; if it is gone or none was chosen, -1.
    const auto same =
        chosen < channelNames.size() ? std::ranges::find(names, channelNames[chosen]) : names.end();
    frameBuffer.setCurrentChannel(same != names.end() ? int(same - names.begin()) : -1);
    channelNames = std::move(names);
    tools[toolChannel].setChoices(channelNames);
    tools[toolChannel].choose(frameBuffer.getCurrentChannel());
}

void FrameBufferWindow::updateControls() {
    KeloKFBNotifyCallback2* host = frameBuffer.getHost();
    const KFBOptions options = frameBuffer.getOptions();
    const bool hasImage = !channelNames.empty(), isBusy = frameBuffer.isBusy();
    tools[toolChannel].Enable(hasImage);
    tools[toolSRGB].Enable(options.sRGBMode == KFBOptions::usersChoice);
    if (tools[toolSRGB].getChoice() != frameBuffer.isSRGB()) tools[toolSRGB].choose(frameBuffer.isSRGB());
    if (tools[toolZoom].getChoice() != picture.getZoom() + 1) tools[toolZoom].choose(picture.getZoom() + 1);
    tools[toolStamp].Enable(host);
    tools[toolSave].Enable(host && hasImage);
    tools[toolSaveAll].Enable(queryInterface<KeloKFBSaveAll>(host) && hasImage);
    tools[toolRender].Enable(options.flags & KFBOptions::hasHostAction && !isBusy);
    // OnCommand uses the host without asking for null, and relies on Stop being enabled only with
    // one.
    tools[toolStop].Enable(host && isBusy);

    char text[200] = "No image yet";
    if (const Rect region = picture.getRegion(); !isEmpty(region))
        safeSprintf(text, sizeof text, "%d × %d    Render region: %d × %d at %d, %d    Click to remove it",
                    imageSize.width, imageSize.height, region.width, region.height, region.x, region.y);
    else if (hasImage)
        safeSprintf(text, sizeof text, "%d × %d    Drag: render region    Right drag: move    Wheel: zoom",
                    imageSize.width, imageSize.height);
    status.SetWindowTextA(text);
}

// --- the user

void FrameBufferWindow::onPictureChanged() {
    updateControls();
    const Rect region = picture.getRegion();
    // toldRegion is the region at the last call. A change of zoom alone leaves it equal and ends
    // here, without a call to the host.
    if (region == std::exchange(toldRegion, region)) return;
    if (KeloKFBNotifyCallback2* host = frameBuffer.getHost()) host->regionHasChanged(&frameBuffer);
}

int FrameBufferWindow::OnCommand(int, int id) {
    switch (id) {
    case toolChannel:
        frameBuffer.setCurrentChannel(tools[id].getChoice());
        refresh();
        break;
    case toolSRGB:
        frameBuffer.setSRGB(tools[id].getChoice() != 0);
        refresh();
        break;
    case toolZoom:
        picture.setZoom(tools[id].getChoice() - 1);
        break;
    case toolStop:
        // Stop acts at once; the other buttons fall to the default case and wait for the command
        // timer.
        frameBuffer.getHost()->abortRender();
        break;
    default: // after the button's own event
        command = Tool(id);
        startTimer(commandTimer, 0, true);
    }
    return 0;
}

int FrameBufferWindow::OnTimer(int id) {
    id == timerRefresh ? refresh() : runCommand();
    return 0;
}

// The host may show dialogs or run scripts: this window can be gone when it returns.
void FrameBufferWindow::runCommand() {
    KeloKFBNotifyCallback2& host = *frameBuffer.getHost();
    picture.SetFocus(); // lets the button come up: its release goes to whatever opens now
    refresh();
    // Each branch ends with its call to the host or the dialog, and no member is touched after it.
    switch (command) {
    case toolStamp:
        return stampDialog.open(*this, host);
    case toolSave:
        return host.saveImage(&frameBuffer);
    case toolSaveAll:
        return queryInterface<KeloKFBSaveAll>(&host)->saveAll(&frameBuffer);
    default:
        host.runHostAction();
    }
}

} // namespace KUtils
