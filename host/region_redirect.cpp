/*
 * Forwards the region calls of a render to an optional target; the HDC variant also keeps a
 * painted copy of the image and draws it into a registered QImage. beginImage creates the copy,
 * updateRegion and markRegion change it, show draws a part of it, and endImage drops it. Each
 * object guards its copy with its own mutex, and contextMutex guards the table of handles. Where
 * both are needed, contextMutex is taken second.
 */
#include "host/region_redirect.h"

#include "imageio/region/pixel_formats.h"
#include "imageio/region/region_data.h"

#include <QPainter>

#include <algorithm>
#include <map>

using namespace KUtils;

void RedirectRegionDoneCallback::beginSequence(KeloSequenceData* sequence) {
    if (target) target->beginSequence(sequence);
}
void RedirectRegionDoneCallback::endSequence() {
    if (target) target->endSequence();
}
void RedirectRegionDoneCallback::beginImage(const KeloImageData& image) {
    if (target) target->beginImage(image);
}
void RedirectRegionDoneCallback::endImage(int aborted) {
    if (target) target->endImage(aborted);
}
void RedirectRegionDoneCallback::beginFrame(KeloFrameData* frame) {
    if (target) target->beginFrame(frame);
}
void RedirectRegionDoneCallback::endFrame() {
    if (target) target->endFrame();
}
// Null without a target, so callers have to expect it.
KLRegionData* RedirectRegionDoneCallback::getRegionData() {
    return target ? target->getRegionData() : nullptr;
}
void RedirectRegionDoneCallback::fillRegion(const Color& color, const Color& alpha, int left, int top,
                                            int right, int bottom) {
    if (target) target->fillRegion(color, alpha, left, top, right, bottom);
}
void RedirectRegionDoneCallback::setChannels(Table<RegionChannelCallback*>* channels) {
    if (target) target->setChannels(channels);
}
void RedirectRegionDoneCallback::updateRegion(KLRegionData* region, int flag) {
    if (target) target->updateRegion(region, flag);
}
void RedirectRegionDoneCallback::markRegion(const Color& color, int value, int left, int top, int right,
                                            int bottom) {
    if (target) target->markRegion(color, value, left, top, right, bottom);
}
void RedirectRegionDoneCallback::regionDone(int left, int top, int right, int bottom) {
    if (target) target->regionDone(left, top, right, bottom);
}
void RedirectRegionDoneCallback::regionBegin(int left, int top, int right, int bottom) {
    if (target) target->regionBegin(left, top, right, bottom);
}
void RedirectRegionDoneCallback::reserved() {
    if (target) target->reserved();
}
PixelBufferInterface* RedirectRegionDoneCallback::getPixelBuffer() {
    return target ? target->getPixelBuffer() : nullptr;
}

// --- painting

static std::mutex contextMutex;
// The images are not owned; whoever registers one must remove its handle before destroying it.
static std::map<uint64_t, QImage*> deviceContexts;

// Handles count up from 1 and are not used again, so an outdated one finds nothing instead of a
// newer image.
uint64_t addDeviceContext(QImage* image) {
    static uint64_t last = 0;
    std::lock_guard lock(contextMutex);
    deviceContexts[++last] = image;
    return last;
}

// Waits for a drawing under way, since show holds the same mutex while it paints. Afterwards the
// image is no longer touched through this handle.
void removeDeviceContext(uint64_t handle) {
    std::lock_guard lock(contextMutex);
    deviceContexts.erase(handle);
}

static QRgb toScreen(const Color& color) {
    // Scales by 256 and cuts off: 0.5 gives 128, 1.0 would give 256 and is held at 255, and
    // negative values give 0.
    const auto byte = [](float value) { return int(std::clamp(value * 256, 0.0f, 255.0f)); };
    return qRgb(byte(color.r), byte(color.g), byte(color.b));
}

// Gives the colors row by row, or an empty vector if there is no color channel, the size does not
// fit or the reading fails.
std::vector<Color> getRegionColors(KLRegionData& region, int width, int height) {
    const int channel = region.findChannelByAlias(channelRGBColor);
    // Counted in 64 bits because getPixels takes the size as an int. At 12 bytes a color, 16384 by
    // 16384 pixels come to 3221225472 bytes, which is above INT32_MAX and gives no colors.
    const int64_t size = int64_t(width) * height * int64_t(sizeof(Color));
    if (channel < 0 || width <= 0 || height <= 0 || size > INT32_MAX) return {};
    std::vector<Color> colors(size_t(width) * size_t(height));
    // Starts at 0 and not at the region's place in the image, which the callers add themselves.
    const int whole[] = {0, 0, width, height, width, height};
    const int alpha = region.findChannelByAlias(channelAlphaElement);
    if (!region.getPixels(channel, alpha, whole, pixelRGBFloat, int(size), colors.data(), 0, 0, nullptr))
        return {};
    return colors;
}

void HDCRegionDoneCallback::beginImage(const KeloImageData& image) {
    // The target is called before the mutex is taken, here and in the methods below, so a slow
    // target does not block other threads at this copy.
    RedirectRegionDoneCallback::beginImage(image);
    std::lock_guard lock(mutex);
    painted = QImage(image.width, image.height, QImage::Format_RGB32);
    // A new QImage has undefined content, which would show wherever nothing is rendered yet.
    painted.fill(Qt::black);
}

void HDCRegionDoneCallback::endImage(int aborted) {
    RedirectRegionDoneCallback::endImage(aborted);
    std::lock_guard lock(mutex);
    // With a null image the other methods paint nothing until the next beginImage.
    painted = {};
}

void HDCRegionDoneCallback::updateRegion(KLRegionData* region, int flag) {
    RedirectRegionDoneCallback::updateRegion(region, flag);
    int r[8] = {};
    region->getRegion(r);
    const int left = r[0], top = r[1], width = r[4], height = r[5];
    const std::vector<Color> colors = getRegionColors(*region, width, height);
    std::lock_guard lock(mutex);
    // A region that reaches beyond the image is left out as a whole, not clipped, because setPixel
    // needs valid coordinates.
    if (colors.empty() || !painted.rect().contains(QRect(left, top, width, height))) return;
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++)
            painted.setPixel(left + x, top + y, toScreen(colors[size_t(y) * size_t(width) + size_t(x)]));
    show(QRect(left, top, width, height));
}

void HDCRegionDoneCallback::markRegion(const Color& color, int value, int left, int top, int right,
                                       int bottom) {
    RedirectRegionDoneCallback::markRegion(color, value, left, top, right, bottom);
    std::lock_guard lock(mutex);
    // Changes only the copy; the mark becomes visible when show next draws this area. right and
    // bottom are exclusive.
    if (!painted.isNull())
        QPainter(&painted).fillRect(left, top, right - left, bottom - top, QColor(toScreen(color)));
}

void HDCRegionDoneCallback::regionDone(int left, int top, int right, int bottom) {
    RedirectRegionDoneCallback::regionDone(left, top, right, bottom);
    std::lock_guard lock(mutex);
    show(QRect(left, top, right - left, bottom - top));
}

// The caller must hold the object's mutex, as painted is read here. The handle is looked up for
// each drawing, since its image may have been removed in the meantime.
void HDCRegionDoneCallback::show(const QRect& area) {
    std::lock_guard lock(contextMutex);
    auto context = deviceContexts.find(deviceContext);
    if (context != deviceContexts.end() && !painted.isNull())
        QPainter(context->second).drawImage(area.topLeft(), painted, area);
}
