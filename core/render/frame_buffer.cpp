#include "core/render/frame_buffer.h"

#include "core/render/render_session.h"
#include "imageio/files/image_files.h"
#include "imageio/region/label.h"
#include "imageio/region/pixel_formats.h"
#include "sdk/text/numbers.h"
#include "sdk/text/replace.h"

#include <kelo/sequence.h>

#include <cstring>
#include <vector>

namespace KUtils {

namespace {

constexpr const char* coreVersion = "1.0";

// For an image without negative light.
struct ToSRGB : PixelFilter {
    void apply(Color* pixels, int count, int) override {
        for (int p = 0; p < count; p++)
            for (int i = 0; i < 3; i++) {
                float& v = pixels[p][i];
                v = v <= 0.0031308f ? 12.92f * v : 1.055f * std::pow(v, 1 / 2.4f) - 0.055f;
            }
    }
};

} // namespace

std::unique_ptr<FrameBufferView> (*FrameBufferView::make)(FrameBuffer&) = nullptr;

FrameBuffer::FrameBuffer(KeloKFBNotifyCallback2* host, int) : host(host) {}

FrameBuffer::~FrameBuffer() = default;

PluginInterface* FrameBuffer::newInterface(InterfaceID id) {
    PluginInterface* pixels = image.newInterface(id);
    return pixels ? pixels : KeloKFB::newInterface(id);
}

void FrameBuffer::clear() {
    image.clearBuffers();
    if (view) view->pixelsChange(0, 0, image.getWidth(), image.getHeight());
}

void FrameBuffer::show(bool on) {
    if (on && !view && FrameBufferView::make) view = FrameBufferView::make(*this);
    if (view) view->show(on);
}

void FrameBuffer::hide() { show(false); }

int FrameBuffer::getCurrentChannel() {
    const int chosen = shownChannel;
    return image.getChannel(chosen) ? chosen : image.findChannelByAlias(channelRGBColor);
}

int FrameBuffer::getRegion(int& left, int& top, int& right, int& bottom) {
    return view && view->getRegion(left, top, right, bottom);
}

void FrameBuffer::setApplicationName(const char* name) {
    std::lock_guard lock(textMutex);
    applicationName = name ? name : "";
}

std::string FrameBuffer::getApplicationName() {
    if (host) host->passApplicationName(this);
    std::lock_guard lock(textMutex);
    return applicationName;
}

ErrorCode FrameBuffer::saveImage(const char* path, int, int, int) {
    const int channel = getCurrentChannel();
    if (channel < 0 || !path) return ErrorCode("FrameBuffer::saveImage", 1, "There is no image to save");
    const int alpha = image.findChannelByAlias(channelAlphaElement);
    return saveExplained(path, [&] { return SaveImageFile(path, &image, channel, alpha, -1); });
}

// --- display

bool FrameBuffer::getDisplayPixels(int left, int top, int width, int height, uint8_t* rgb) {
    KFBOptions options;
    if (host) host->getKFBOptions(&options);
    constexpr int usersChoice = 2;
    const bool sRGB = options.sRGBMode == usersChoice ? wantsSRGB.load() : options.sRGBMode != 0;
    ToSRGB toSRGB;
    PixelFilter* filters[] = {&toSRGB};
    const int rect[] = {left, top, left + width, top + height, width, height};
    const int64_t size = int64_t(width) * height * getPixelFormatSize(pixelRGB8);
    if (size > INT32_MAX ||
        !image.getPixels(getCurrentChannel(), -1, rect, pixelRGB8, int(size), rgb, 0, sRGB, filters))
        return false;
    drawStamp(left, top, width, height, rgb);
    return true;
}

// White on a darker bar along the top or bottom of the image.
void FrameBuffer::drawStamp(int left, int top, int width, int height, uint8_t* rgb) {
    const std::string text = getStampText();
    if (text.empty()) return;
    StampSettings settings;
    if (host) host->loadStampSettings(&settings);
    const TextBitmap bitmap = drawText(text.c_str(), image.getWidth() - 4);
    auto align = [](int mode, int room) { return mode <= 0 ? 0 : mode == 1 ? room / 2 : room; };
    const int barHeight = bitmap.height + 4,
              barTop = align(settings.vertAlign, image.getHeight() - barHeight);
    const int textLeft = 2 + align(settings.horizAlign, image.getWidth() - 4 - bitmap.width);
    for (int y = std::max(barTop, top); y < std::min(barTop + barHeight, top + height); y++)
        for (int x = 0; x < width; x++) {
            uint8_t* pixel = rgb + (size_t(y - top) * size_t(width) + size_t(x)) * 3;
            const bool set = bitmap.isSet(left + x - textLeft, y - barTop - 2);
            for (int i = 0; i < 3; i++) pixel[i] = set ? 255 : pixel[i] / 2;
        }
}

std::string FrameBuffer::getStampText() {
    std::string ofScene;
    {
        std::lock_guard lock(textMutex);
        ofScene = sceneStamp;
    }
    if (!ofScene.empty()) return expandStamp(ofScene);
    StampSettings settings;
    if (host) host->loadStampSettings(&settings);
    return settings.enabled && settings.text ? expandStamp(settings.text) : "";
}

std::string FrameBuffer::expandStamp(std::string text) {
    {
        std::lock_guard lock(textMutex);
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
        value[sizeof value - 1] = variable.name[sizeof variable.name - 1] = 0;
        if (*variable.name) replaceAll(text, std::string("%") + variable.name, value);
    }
    return text;
}

// --- the render's side

void FrameBuffer::Receiver::beginSequence(KeloSequenceData* begun) { sequence = begun; }

void FrameBuffer::Receiver::endSequence() {
    owner.image.detachCallbacks();
    sequence = nullptr;
}

void FrameBuffer::Receiver::beginImage(const KeloImageData& data) {
    auto* stamp = queryInterface<SequenceDataFrameStamp>(sequence);
    {
        std::lock_guard lock(owner.textMutex);
        owner.sceneStamp = stamp && stamp->enabled ? stamp->text.orEmpty() : "";
        owner.start = Clock::now();
        owner.isRendering = true;
    }
    if (owner.view) owner.view->imageBegins(data.width, data.height);
}

void FrameBuffer::Receiver::endImage(int) {
    std::lock_guard lock(owner.textMutex);
    owner.renderTime = Clock::now() - owner.start;
    owner.isRendering = false;
}

void FrameBuffer::Receiver::fillRegion(const Color& color, const Color& alpha, int left, int top, int right,
                                       int bottom) {
    KLRegionData& image = owner.image;
    image.fillRect(left, top, right, bottom, color, alpha, image.findChannelByAlias(channelRGBColor),
                   image.findChannelByAlias(channelAlphaElement));
}

// The render lays out the image itself.
void FrameBuffer::Receiver::setChannels(Table<RegionChannelCallback*>* channels) {
    if (!channels) owner.image.detachCallbacks();
}

void FrameBuffer::Receiver::updateRegion(KLRegionData* bucket, int) {
    if (!bucket) return;
    if (bucket != &owner.image) owner.image.copyFrom(*bucket);
    int r[8];
    bucket->getRegion(r);
    regionDone(r[0], r[1], r[2], r[3]);
}

void FrameBuffer::Receiver::regionDone(int left, int top, int right, int bottom) {
    if (owner.view) owner.view->pixelsChange(left, top, right, bottom);
}

KeloKFB* KeloKFB::fromCallback(RegionDoneCallback* callback) {
    auto* receiver = dynamic_cast<FrameBuffer::Receiver*>(callback);
    return receiver ? &receiver->owner : nullptr;
}

KeloKFB* newDefaultKeloKFB(KeloKFBNotifyCallback2* host, int index) {
    auto* frameBuffer = new FrameBuffer(host, index);
    if (host) host->created(frameBuffer);
    return frameBuffer;
}

void deleteDefaultKeloKFB(KeloKFB* frameBuffer) { delete frameBuffer; }

PluginInterface* KeloKFBNotifyCallback::newInterface(InterfaceID id) {
    if (id == KeloKFBSaveAll::ID) return dynamic_cast<KeloKFBSaveAll*>(this);
    return PluginBase::newInterface(id);
}

} // namespace KUtils
