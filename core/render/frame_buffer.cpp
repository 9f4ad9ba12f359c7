/*
 * Takes in the image of a render, shows it in a window and saves it to disk. The renderer drives
 * the Receiver from beginSequence through beginImage, the regions and endImage to endSequence, and
 * the Receiver passes each change on to the window, if there is one. Whoever reads the picture
 * goes through getShownImage, which first brings the sRGB curve and the stamp up to date. Atomics
 * and textMutex carry the state between the render's calls and the GUI thread, and the mutex is
 * released before the host is called, since the host may call back.
 */
#include "core/render/frame_buffer.h"

#include "core/render/render_session.h"
#include "core/scene/core_start.h"
#include "core/window/frame_buffer_window.h"
#include "imageio/files/image_files.h"
#include "sdk/text/numbers.h"
#include "sdk/text/replace.h"

#include <kelo/sequence.h>

namespace KUtils {

namespace {

constexpr const char* coreVersion = "1.0";

// Serves as the region when there is no window, and in tellWindow as a notice that names no
// changed pixels.
constexpr MN_GUI::Rect nothing{};

} // namespace

FrameBuffer::FrameBuffer(KeloKFBNotifyCallback2* host, int) : host(host) {}

// Deletes the window on the GUI's thread, between two events, or here when the GUI handles no more events.
FrameBuffer::~FrameBuffer() {
    // Takes over the ownership, so the window is deleted once, wherever that happens. The image
    // and the mutex are members and outlive this body, so the window can use them up to its end.
    std::unique_ptr<FrameBufferWindow> last(window);
    if (last) MN_GUI::onGuiThread(last->getGui(), [&] { last.reset(); });
}

PluginInterface* FrameBuffer::newInterface(InterfaceID id) {
    // Callers that ask for pixels get the picture with curve and stamp, whereas the Receiver's
    // getPixelBuffer hands out the bare image.
    const bool wantsPixels = id == PixelBufferInterface::ID || id == PixelBufferInterface2::ID;
    return wantsPixels ? &getShownImage() : KeloKFB::newInterface(id);
}

void FrameBuffer::clear() {
    image.clearBuffers();
    tellWindow(wholeImage);
}

// --- the window

void FrameBuffer::show(bool on) {
    FrameBufferWindow* existing = window;
    GUIHandler* gui = existing ? &existing->getGui() : getGUIHandler();
    // Hiding never makes a window, and without a GUI nothing happens.
    if (!gui || !(on || existing)) return;
    MN_GUI::onGuiThread(*gui, [&] {
        // Tested again on the GUI thread: two threads may both have found no window, but their
        // actions run here one after the other, so only the first makes it.
        if (!window) window = new FrameBufferWindow(*this, *gui);
        window.load()->setShown(on);
    });
}

void FrameBuffer::hide() { show(false); }
int FrameBuffer::isShown() { return window && window.load()->isShown(); }
void* FrameBuffer::getWindowHandle() { return window ? window.load()->getNativeHandle() : nullptr; }
MN_GUI::GenWnd* FrameBuffer::getWindow() { return window; }

// Right and bottom lie just outside the region: x 10 and width 20 give right 30. An empty region
// returns 0 and leaves the arguments untouched.
int FrameBuffer::getRegion(int& left, int& top, int& right, int& bottom) {
    const MN_GUI::Rect region = window ? window.load()->getRegion() : nothing;
    if (isEmpty(region)) return 0;
    left = region.x;
    top = region.y;
    right = region.x + region.width;
    bottom = region.y + region.height;
    return 1;
}

void FrameBuffer::tellWindow(const MN_GUI::Rect& changed) {
    if (window) window.load()->noteChange(changed);
}

void FrameBuffer::setApplicationName(const char* name) {
    std::lock_guard lock(textMutex);
    applicationName = name ? name : "";
}

std::string FrameBuffer::getApplicationName() {
    // Comes before the lock, because the host can answer through setApplicationName, which takes
    // the same mutex.
    if (host) host->passApplicationName(this);
    std::lock_guard lock(textMutex);
    return applicationName;
}

ErrorCode FrameBuffer::saveImage(const char* path, int, int, int) {
    const int channel = getCurrentChannel();
    if (channel < 0 || !path || receiver.isEmpty)
        return ErrorCode("FrameBuffer::saveImage", noImage, "There is no image to save");
    const int alpha = image.findFileAlpha();
    const bool isPicture = channel == image.findChannelByAlias(channelRGBColor);
    return saveExplained(path, [&] {
        // Only the colour channel is saved along with the layers; another chosen channel is saved
        // by itself.
        return isPicture ? saveImageWithLayers(path, &getShownImage(), channel, alpha)
                         : SaveImageFile(path, &getShownImage(), channel, alpha, -1);
    });
}

// --- what is shown

int FrameBuffer::getCurrentChannel() {
    // Read once, as another thread may change it meanwhile. A channel that this image lacks falls
    // back to the colours, but the choice is kept for a later image that has it.
    const int chosen = shownChannel;
    ChannelInfo info;
    return image.getChannelInfo(chosen, &info) ? chosen : image.findChannelByAlias(channelRGBColor);
}

void FrameBuffer::setCurrentChannel(int channel) {
    shownChannel = channel;
    tellWindow(wholeImage);
}

KFBOptions FrameBuffer::getOptions() {
    KFBOptions options;
    if (host) host->getKFBOptions(&options);
    return options;
}

void FrameBuffer::setSRGB(bool on) {
    wantsSRGB = on;
    tellWindow(nothing);
}

bool FrameBuffer::isSRGB() {
    const int mode = getOptions().sRGBMode;
    return mode == KFBOptions::usersChoice ? wantsSRGB.load() : mode != KFBOptions::off;
}

PixelBufferInterface2& FrameBuffer::getShownImage() {
    const StampSettings stamp = getUsersStamp();
    // Rows whose look has changed are reported to the window at full width, so a new stamp or
    // curve gets redrawn.
    for (const auto& rows : shown.setLook({isSRGB(), getStampText(), stamp.horizAlign, stamp.vertAlign}))
        tellWindow({0, rows.top, INT32_MAX, rows.count});
    return shown;
}

// The scene's stamp goes before the user's. It is copied under the lock and expanded after it,
// since expandStamp locks textMutex again and a std::mutex must not be locked twice by one thread.
std::string FrameBuffer::getStampText() {
    std::string ofScene;
    {
        std::lock_guard lock(textMutex);
        ofScene = sceneStamp;
    }
    if (!ofScene.empty()) return expandStamp(ofScene);
    const StampSettings settings = getUsersStamp();
    return settings.enabled && settings.text ? expandStamp(settings.text) : "";
}

// The host keeps what users choose in a window. Pictures that are rendered without one are the scene's alone.
StampSettings FrameBuffer::getUsersStamp() {
    StampSettings settings;
    if (host && isShown()) host->loadStampSettings(&settings);
    return settings;
}

std::string FrameBuffer::expandStamp(std::string text) {
    {
        std::lock_guard lock(textMutex);
        // During a render this is the time so far, afterwards the duration of the last image.
        const auto time = isRendering ? Clock::now() - start : renderTime;
        char shown[32];
        formatTime(std::chrono::duration_cast<std::chrono::milliseconds>(time).count(), shown);
        replaceAll(text, "%rendertime", shown);
    }
    replaceAll(text, "%kelocore", coreVersion);
    for (int i = 0; host && i < host->getNumStampVariables(); i++) {
        StampVariableInfo variable{};
        char value[128] = "";
        host->getStampVariable(i, &variable);
        host->evalStampVariable(i, value);
        // Ends both texts in their last byte, in case the host has filled the arrays completely.
        // An empty name is skipped, as it would replace every percent sign.
        value[sizeof value - 1] = variable.name[sizeof variable.name - 1] = 0;
        if (*variable.name) replaceAll(text, std::string("%") + variable.name, value);
    }
    return text;
}

// --- the render's side

void FrameBuffer::Receiver::beginSequence(KeloSequenceData* begun) {
    sequence = begun;
    isEmpty = true;
    if (GUIHandler* gui = getGUIHandler()) gui->RegisterMessageLoop(dynamic_cast<MessageLoop*>(owner.host));
    owner.hasSequence = true;
    owner.tellWindow(nothing);
}

void FrameBuffer::Receiver::endSequence() {
    // The pixels stay to be shown and saved, but the callbacks belong to the render that ends
    // here.
    owner.image.detachCallbacks();
    sequence = nullptr;
    if (GUIHandler* gui = getGUIHandler()) gui->UnregisterMessageLoop(dynamic_cast<MessageLoop*>(owner.host));
    owner.hasSequence = false;
    owner.tellWindow(wholeImage);
}

void FrameBuffer::Receiver::beginImage(const KeloImageData&) {
    auto* stamp = queryInterface<SequenceDataFrameStamp>(sequence);
    {
        std::lock_guard lock(owner.textMutex);
        owner.sceneStamp = stamp && stamp->enabled ? stamp->text.orEmpty() : "";
        owner.start = Clock::now();
        owner.isRendering = true;
    }
    awaitsLayout = isEmpty = true;
}

void FrameBuffer::Receiver::endImage(int aborted) {
    if (!aborted) isEmpty = false; // some engines write the image without calling regionDone
    std::lock_guard lock(owner.textMutex);
    owner.renderTime = Clock::now() - owner.start;
    owner.isRendering = false;
}

void FrameBuffer::Receiver::fillRegion(const Color& color, const Color& alpha, int left, int top, int right,
                                       int bottom) {
    KLRegionData& image = owner.image;
    image.fillRect(left, top, right, bottom, color, alpha, image.findChannelByAlias(channelRGBColor),
                   image.findChannelByAlias(channelAlphaElement));
    regionDone(left, top, right, bottom);
}

// Null ends the use of a render's channels. Others are ignored here, as the renderer lays out the image
// itself.
void FrameBuffer::Receiver::setChannels(Table<RegionChannelCallback*>* channels) {
    if (!channels) owner.image.detachCallbacks();
}

void FrameBuffer::Receiver::updateRegion(KLRegionData* bucket, int) {
    if (!bucket) return;
    // A renderer that writes straight into the image from getRegionData passes that same image,
    // which needs no copy.
    if (bucket != &owner.image) owner.image.copyFrom(*bucket);
    int r[8];
    bucket->getRegion(r);
    regionDone(r[0], r[1], r[2], r[3]);
}

void FrameBuffer::Receiver::regionDone(int left, int top, int right, int bottom) {
    isEmpty = false;
    // The exchange lets just one caller see true, even when buckets finish together. That one
    // redraws everything; later ones redraw their own part, so left 32 and right 64 give width 32.
    owner.tellWindow(awaitsLayout.exchange(false) ? wholeImage
                                                  : MN_GUI::Rect{left, top, right - left, bottom - top});
}

void FrameBuffer::Receiver::regionBegin(int, int, int, int) {
    if (awaitsLayout.exchange(false)) owner.tellWindow(wholeImage);
}

KeloKFB* KeloKFB::fromCallback(RegionDoneCallback* callback) {
    auto* receiver = dynamic_cast<FrameBuffer::Receiver*>(callback);
    return receiver ? &receiver->owner : nullptr;
}

KeloKFB* newDefaultKeloKFB(KeloKFBNotifyCallback2* host, int index) {
    auto* frameBuffer = new FrameBuffer(host, index);
    // Called after the constructor, so the host receives a complete object.
    if (host) host->created(frameBuffer);
    return frameBuffer;
}

void deleteDefaultKeloKFB(KeloKFB* frameBuffer) { delete frameBuffer; }

PluginInterface* KeloKFBNotifyCallback::newInterface(InterfaceID id) {
    // Yields null unless the host's class also derives from KeloKFBSaveAll.
    if (id == KeloKFBSaveAll::ID) return dynamic_cast<KeloKFBSaveAll*>(this);
    return PluginBase::newInterface(id);
}

} // namespace KUtils
