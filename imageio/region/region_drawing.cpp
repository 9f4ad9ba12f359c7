// What is drawn over a region's pixels: who renders a bucket, filled rectangles and rows, patterns.

#include "imageio/region/label.h"
#include "imageio/region/rect.h"
#include "imageio/region/region_data.h"

using namespace KUtils;

namespace {

// Dark, and the same for one name wherever it is drawn.
Color getNameColor(const char* name) {
    // b holds the last four bytes of the name and h takes them in again with each step, so the
    // order of the letters counts too. The unsigned arithmetic wraps.
    uint32_t h = 0x71E0FC17, b = 0;
    for (; *name; name++) {
        // Going through signed char extends bytes above 0x7F alike on every platform, whether its
        // char has a sign or not; otherwise two machines could give one name different colours.
        b = b << 8 | uint32_t(int32_t(static_cast<signed char>(*name)));
        h = (((b >> 7 | b << 3) ^ h) * (b + 0x2370CEFC)) + 0x7761001F;
    }
    constexpr float value = 0.18f;
    // The low 16 bits become 0 to 360 degrees, then 0 to just under 6, so sector stays within 0 to
    // 5. With 0x4000 that is 90 degrees, hue 1.5 and about {0.09, 0.18, 0}. The largest component
    // is 0.18 in each sector.
    double hue = (h & 0xFFFF) * double(0.0054931640625f) * double(0.016666668f);
    int sector = int(hue);
    float up = value * float(hue - sector), down = value * float(1 - (hue - sector));
    switch (sector) {
    case 0:
        return {value, up, 0};
    case 1:
        return {down, value, 0};
    case 2:
        return {0, value, up};
    case 3:
        return {0, down, value};
    case 4:
        return {up, 0, value};
    default:
        return {value, 0, down};
    }
}

} // namespace

void KLRegionData::labelBucket(const char* text) {
    const int index = findChannelByAlias(channelDRBucket);
    Color* pixel = getColors(index);
    // An index of -1 ends here as well, since getColors returns null for it; only then may
    // channels be indexed below.
    if (!pixel) return;
    if (!text) text = hostName.c_str();
    auto* alignment = queryInterface<DRBucketChannelSettings>(channels[size_t(index)].callback);
    const int place = alignment ? alignment->getTextAlignment() : textAtRight;
    // Wrapped text leaves two pixels free on either side. Text at the right ends one column before
    // the edge: 5 columns in a width of 40 cover x 34 to 38. isSet is also asked about places
    // outside the bitmap, which form the margins.
    TextBitmap bitmap = drawText(text, place == textWrapped ? width - 4 : 0xFFFFFF);
    Color background = getNameColor(text);
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++)
            *pixel++ = bitmap.isSet(place == textAtRight ? x + bitmap.width - width + 1 : x - 2, y - 2)
                           ? Color::white()
                           : background;
}

// Null for a bad index, for elements that are not laid out as a Color, and before the channel has
// a buffer. Callers test for it and skip the channel.
Color* KLRegionData::getColors(int i) {
    Channel* channel = getChannel(i);
    bool drawable = channel && (channel->type == channelTypeColor || channel->type == channelTypeVector);
    return drawable ? channel->pixels<Color>() : nullptr;
}

void KLRegionData::fillRect(int left, int top, int right, int bottom, const Color& a, const Color& b,
                            int channelA, int channelB) {
    std::shared_lock lock(drawing);
    // Clipping comes after the lock, as layOut may change width and height until then.
    Rect part = intersect({left, top, right, bottom}, {0, 0, width, height});
    if (part.empty()) return;
    auto fill = [&](Color* pixels, const Color& color) {
        for (int y = part.y0; pixels && y < part.y1; y++)
            std::fill_n(pixels + int64_t(y) * width + part.x0, part.x1 - part.x0, color);
    };
    fill(getColors(channelA), a);
    fill(getColors(channelB), b);
}

void KLRegionData::setRowPixels(int x, int y, int count, const AColor* pixels, int colorChannel,
                                int alphaChannel) {
    std::shared_lock lock(drawing);
    if (y < 0 || y >= height) return;
    int64_t row = int64_t(y) * width;
    Color *color = getColors(colorChannel), *alpha = getColors(alphaChannel);
    // The sum is taken in 64 bits so that a large count can't overflow before it is cut to the
    // width. With x = -1 and count = 3, columns 0 and 1 receive pixels[1] and pixels[2].
    int end = int(std::min<int64_t>(int64_t(x) + count, width));
    for (int i = std::max(x, 0); i < end; i++) {
        if (color) color[row + i] = pixels[i - x].color;
        if (alpha) alpha[row + i] = Color(pixels[i - x].alpha);
    }
}

void KLRegionData::setRowBackdrop(int x, int y, int count, const Color* colors) {
    std::shared_lock lock(drawing);
    Color* backdrop = hasBackdrop && y >= 0 && y < height ? channels.back().pixels<Color>() : nullptr;
    const int start = std::max(x, 0), end = int(std::min<int64_t>(int64_t(x) + count, width));
    // A row beside the region gives start >= end, such as 10 and 8 for x = 10 in a width of 8; no
    // pointers may be formed from that.
    if (backdrop && start < end)
        std::copy_n(colors + start - x, end - start, backdrop + int64_t(y) * width + start);
}

void KLRegionData::overlayPattern(int left, int top, int right, int bottom, OverlayPattern pattern) {
    const int channel = findChannelByAlias(channelRGBColor);
    std::shared_lock lock(drawing);
    Color* pixels = getColors(channel);
    Rect part = intersect({left, top, right, bottom}, {0, 0, width, height});
    // x and y count from the region's corner, not the rectangle's, so patterns of adjoining
    // rectangles fit together.
    for (int y = part.y0; pixels && y < part.y1; y++)
        for (int x = part.x0; x < part.x1; x++) {
            Color& c = pixels[int64_t(y) * width + x];
            switch (pattern) {
            case checkeredWithBlack:
                if ((x + y) % 2 == 0) c.makeZero();
                break;
            case everyOtherRowBlack:
                if (y % 2 == 0) c.makeZero();
                break;
            case darker:
                c *= 0.5f;
                break;
            case bluer:
                // Blue goes halfway to 1 while the others halve: {0.2, 0.4, 0.6} becomes {0.1,
                // 0.2, 0.8}. Like darker, it builds on the present colour, so a second pass
                // changes the pixel again.
                c = {c.r / 2, c.g / 2, 1 - (1 - c.b) / 2};
                break;
            case black:
                c.makeZero();
                break;
            }
        }
}
