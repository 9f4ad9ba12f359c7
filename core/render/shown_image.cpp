/*
 * Fetches pixels from the rendered image with an sRGB filter added to the caller's, then draws the
 * stamp directly into the buffer that was filled. The stamp is laid out when the look or the size
 * changes, not at each request. A new look replaces the whole layout under the mutex, and a reader
 * holds the lock just long enough to share the current one, so a request finishes with the layout
 * it began with.
 */
#include "core/render/shown_image.h"

#include "imageio/region/pixel_formats.h"

#include <limits>

namespace KUtils {

namespace {

constexpr int stampMargin = 2; // pixels around the text

// Linear near zero and a power above, meeting at about 0.04045; 0.5 becomes about 0.735. Negative
// values take the linear branch and so never reach std::pow.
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

ShownImage::Layout ShownImage::layOut(const Look& look, KLRegionData::Size size) {
    if (look.stamp.empty()) return {look, size, {}, 0, {}};
    // Splits the free room: with 80 rows left, modes 0, 1 and 2 give 0, 40 and 80.
    const auto align = [](int mode, int room) { return mode <= 0 ? 0 : mode == 1 ? room / 2 : room; };
    const int room = size.width - 2 * stampMargin;
    const TextBitmap text = drawText(look.stamp.c_str(), room);
    const int barHeight = text.height + 2 * stampMargin;
    // A bar taller than the image starts at row 0 and loses its lower rows.
    const Rows bar{std::max(align(look.vertAlign, size.height - barHeight), 0), barHeight};
    return {look, size, text, stampMargin + align(look.horizAlign, room - text.width), bar};
}

// Returns nothing if look and size are unchanged. A new curve changes every row; otherwise the old
// bar must be redrawn to erase it, and the new one to show it. Either may be empty.
std::vector<ShownImage::Rows> ShownImage::setLook(const Look& look) {
    const KLRegionData::Size size = image.getSize();
    std::lock_guard lock(mutex);
    if (layout->look == look && layout->size == size) return {};
    const auto old = std::exchange(layout, std::make_shared<Layout>(layOut(look, size)));
    if (old->look.sRGB != look.sRGB) return {{0, size.height}};
    return {old->bar, layout->bar};
}

// Draws the stamp: white text on a bar across the image, which is darker and opaque there.
template<class Component>
void ShownImage::drawStamp(const Layout& layout, const int rect[6], bool hasAlpha, void* pixels) {
    constexpr Component full = std::numeric_limits<Component>::max();
    const int left = rect[0], top = rect[1], width = rect[4], height = rect[5], components = hasAlpha ? 4 : 3;
    const Rows& bar = layout.bar;
    // Just the rows that the bar shares with the requested rectangle; the buffer's first row is
    // the rectangle's top.
    for (int y = std::max(bar.top, top); y < std::min(bar.top + bar.count, top + height); y++) {
        Component* pixel = static_cast<Component*>(pixels) + int64_t(y - top) * width * components;
        for (int x = left; x < left + width; x++, pixel += components) {
            // The bar is wider than the text, so isSet() is also asked about places outside it.
            const bool isInk = layout.text.isSet(x - layout.textLeft, y - bar.top - stampMargin);
            for (int i = 0; i < 3; i++) pixel[i] = isInk ? full : pixel[i] / 2;
            if (hasAlpha) pixel[3] = full;
        }
    }
}

int ShownImage::getPixels(int channel, int alphaChannel, const int rect[6], int format, int bufferSize,
                          void* buffer, int bgr, int filterCount, PixelFilter** filters) {
    return getPixelsEx(channel, alphaChannel, rect, format, bufferSize, buffer, bgr, filterCount, filters, 1);
}

int ShownImage::getPixelsEx(int channel, int alphaChannel, const int rect[6], int format, int bufferSize,
                            void* buffer, int bgr, int filterCount, PixelFilter** filters,
                            int filterArgument) {
    // Guards the pointer alone, so that setLook() need not wait while pixels are fetched.
    std::unique_lock lock(mutex);
    const std::shared_ptr<const Layout> current = layout;
    lock.unlock();

    const bool has8Bits = format == pixelRGB8 || format == pixelRGBA8;
    const bool has16Bits = format == pixelRGB16 || format == pixelRGBA16;
    ToSRGB toSRGB;
    // A copy, since the caller's array must not grow. A negative count adds no filters.
    std::vector<PixelFilter*> all(filters, filters + std::max(filterCount, 0));
    if (current->look.sRGB && (has8Bits || has16Bits)) all.push_back(&toSRGB);
    if (!image.getPixelsEx(channel, alphaChannel, rect, format, bufferSize, buffer, bgr, int(all.size()),
                           all.data(), filterArgument))
        return 0;

    // Only the picture gets a stamp. Other channels are data for programs.
    if (current->bar.count == 0 || channel != image.findChannelByAlias(channelRGBColor)) return 1;
    // All three colours are treated alike, so the stamp needs no regard for bgr.
    if (has8Bits) drawStamp<uint8_t>(*current, rect, format == pixelRGBA8, buffer);
    if (has16Bits) drawStamp<uint16_t>(*current, rect, format == pixelRGBA16, buffer);
    return 1;
}

} // namespace KUtils
