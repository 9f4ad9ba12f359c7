/*
 * Keeps its own RGB copy of an image and paints it scaled, with a frame around a chosen region.
 * readImage fills the copy strip by strip, and OnPaint samples it through paintPart without going
 * back to the source buffer. Mouse positions, origin and invalidated areas are in window units,
 * while paintPart works in screen pixels; pixelRatio converts between them. Changes of zoom, size
 * or pixel ratio pass through moveImageTo, which puts origin back within its limits. setImageSize
 * must come before readImage, which otherwise finds nothing to read.
 */
#include "core/window/picture_view.h"

#include "imageio/region/pixel_formats.h"

#include <cmath>

namespace KUtils {

using namespace MN_GUI;

namespace {

constexpr int pixelSize = 3;
constexpr int surroundColor = 0x303030, regionColor = 0xFF3030;

// The pixels of the image that one pixel of the screen stands for, along one axis.
struct Span {
    int first, end, step;
};

// Takes at most four samples along the axis. At a scale of 0.125, screen pixel 2 covers image
// pixels 16 to 24 and step is (8 + 3) / 4 = 2, so 16, 18, 20 and 22 are read. At a scale of 2,
// screen pixel 5 shows only image pixel 2.
Span spanOf(int screenPixel, double scale, int imageSize) {
    constexpr int mostSamples = 4;
    // Rounding in the division must not lead past the last image pixel. The cap also keeps first +
    // 1 within imageSize, without which the bounds of std::clamp would be invalid.
    const int first = std::min(int(screenPixel / scale), imageSize - 1);
    const int end = scale >= 1 ? first + 1 : std::clamp(int((screenPixel + 1) / scale), first + 1, imageSize);
    return {first, end, (end - first + mostSamples - 1) / mostSamples};
}

// All pixels that the scaled rectangle touches.
Rect scaled(const Rect& r, double scale) {
    // The start is rounded down and the end up: x = 1 and width = 1 at a scale of 1.5 run from 1.5
    // to 3, which gives left 1 and width 2.
    const int left = int(r.x * scale), top = int(r.y * scale);
    const int right = int(std::ceil((r.x + r.width) * scale)),
              bottom = int(std::ceil((r.y + r.height) * scale));
    return {left, top, right - left, bottom - top};
}

// On a screen with a scale of 150 %, the pixels of the screen and of the window cut each other in half.
Rect withNeighbours(const Rect& r) { return {r.x - 1, r.y - 1, r.width + 2, r.height + 2}; }

} // namespace

// --- the image

void PictureView::setImageSize(int w, int h) {
    imageWidth = w;
    imageHeight = h;
    // The zeroed memory is the black image, and std::calloc matches the std::free in the type of
    // rgb.
    rgb.reset(static_cast<uint8_t*>(std::calloc(size_t(w) * size_t(h), pixelSize)));
    if (!rgb) throw std::bad_alloc();
    blackFrom = 0;
    moveImageTo(origin);
    // A region that reaches beyond the new image is cut, or vanishes. getRegion has let go of the
    // mutex before setRegion takes it, which matters because std::mutex can't be locked twice by
    // one thread.
    setRegion(intersect(getRegion(), {0, 0, w, h}));
    changed();
}

// No more than a strip: while pixels are read render threads wait, and so do the events of this thread.
Rect PictureView::readImage(PixelBufferInterface& image, int channel, const Rect& wanted) {
    const Rect part = intersect(wanted, {0, 0, imageWidth, imageHeight});
    if (isEmpty(part)) return {};
    constexpr int pixelsAtOnce = 1 << 18;
    // A part 1920 pixels wide is read 262144 / 1920 = 136 rows at a time. The lower limit of 1
    // makes sure that even a very wide part advances.
    const int rows = std::clamp(pixelsAtOnce / part.width, 1, part.height), rowBytes = part.width * pixelSize;
    std::vector<uint8_t> strip(size_t(rows) * size_t(rowBytes));
    const int rect[] = {part.x, part.y, part.x + part.width, part.y + rows, part.width, rows};
    // A strip that can't be read becomes black and still counts as read, so the caller moves on
    // instead of asking for it again.
    if (!image.getPixels(channel, -1, rect, pixelRGB8, rows * rowBytes, strip.data(), 0, 0, nullptr))
        std::ranges::fill(strip, uint8_t(0));
    for (int row = 0; row < rows; row++)
        std::copy_n(&strip[size_t(row) * size_t(rowBytes)], rowBytes,
                    &rgb[(size_t(part.y + row) * size_t(imageWidth) + size_t(part.x)) * pixelSize]);
    // Never moves back when a higher part is read again. Rows above it that were skipped are still
    // zero from setImageSize, so they show black too.
    blackFrom = std::max(blackFrom, part.y + rows);
    Rect shown = withNeighbours(toWindow({part.x, part.y, part.width, rows}));
    InvalidateRect(&shown);
    // The caller passes this in again until it is empty: 300 rows at 136 a time take strips of
    // 136, 136 and 28, and then the height is 0.
    return {part.x, part.y + rows, part.width, part.height - rows};
}

// --- where it stands

double PictureView::getScale() const {
    if (zoom != zoomToFit) return zoomSteps[zoom];
    // Before both sizes are known there is nothing to fit; 1 avoids a division by zero here and in
    // zoomAround, which divides by the scale.
    if (imageWidth <= 0 || imageHeight <= 0 || width <= 0 || height <= 0) return 1;
    // An 800 wide window at a pixelRatio of 1.5 has 1200 screen pixels, so a 2400 wide image gets
    // 0.5 if its height fits as well. The 1.0 keeps small images from being enlarged.
    return std::min({1.0, width * pixelRatio / imageWidth, height * pixelRatio / imageHeight});
}

Rect PictureView::toWindow(const Rect& r) const {
    const Rect fromOrigin = scaled(r, getScale() / pixelRatio);
    return {origin.x + fromOrigin.x, origin.y + fromOrigin.y, fromOrigin.width, fromOrigin.height};
}

Point PictureView::toImage(Point p) const {
    // The result is a corner between pixels, so size itself is allowed: in an image 100 wide, only
    // a right edge of 100 takes in the last column.
    const auto along = [scale = getScale() / pixelRatio](int offset, int size) {
        return std::clamp(int(std::lround(offset / scale)), 0, size);
    };
    return {along(p.x - origin.x, imageWidth), along(p.y - origin.y, imageHeight)};
}

// An image smaller than the window stands in its middle; a larger one leaves no margin.
void PictureView::moveImageTo(Point wanted) {
    // room is the window's size less the image's. For a window of 800 and an image of 1000 it is
    // -200, and the start may lie between -200 and 0.
    const auto along = [](int start, int room) { return room >= 0 ? room / 2 : std::clamp(start, room, 0); };
    const Rect shown = toWindow({0, 0, imageWidth, imageHeight});
    origin = {along(wanted.x, width - shown.width), along(wanted.y, height - shown.height)};
    InvalidateRect(nullptr);
}

void PictureView::zoomAround(int step, Point fixed) {
    // Has to be read before zoom changes, as getScale depends on it.
    const double before = getScale();
    zoom = std::clamp(step, zoomToFit, int(std::size(zoomSteps)) - 1);
    // Keeps the image point under fixed in place: with fixed at 400, the origin at 100 and a
    // doubled scale, the new origin is 400 - 300 * 2 = -200. moveImageTo may still shift it to its
    // limits.
    const auto along = [factor = getScale() / before](int at, int start) {
        return at - int(std::lround((at - start) * factor));
    };
    moveImageTo({along(fixed.x, origin.x), along(fixed.y, origin.y)});
    changed();
}

void PictureView::stepZoom(int direction, Point fixed) {
    // Finds the neighbouring step even when the scale lies between two, as with "Fit": from 0.3,
    // zooming in goes to 0.5 and out to 0.25. Past the largest step the index is one too high,
    // which zoomAround clamps.
    const double* next = direction > 0 ? std::ranges::upper_bound(zoomSteps, getScale())
                                       : std::ranges::lower_bound(zoomSteps, getScale());
    const int step = int(next - zoomSteps) - (direction < 0);
    const Rect shown = toWindow({0, 0, imageWidth, imageHeight});
    // Below the smallest step comes "Fit", which only a very large image needs.
    if (step >= 0 || shown.width > width || shown.height > height) zoomAround(step, fixed);
}

int PictureView::OnCreate() { return SetCursor(cursorCross); }

int PictureView::OnSize(int w, int h) {
    width = w;
    height = h;
    moveImageTo(origin);
    return 0;
}

// --- painting

int PictureView::OnPaint(PaintStruct* paint) {
    if (const double ratio = GetPixelRatio(); ratio != pixelRatio) { // the first time, and on another screen
        pixelRatio = ratio;
        moveImageTo(origin);
    }
    struct Parts : UpdateRectsCallback {
        void process(Rect* rect) override { all.push_back(*rect); }
        std::vector<Rect> all;
    } parts;
    EnumUpdateRects(paint, &parts);
    paint->SetPen(noColor, 0);
    paint->SetBrush(surroundColor);
    paint->DrawRect(0, 0, width, height);
    for (const Rect& part : parts.all) paintPart(*paint, part);

    if (const Rect frame = toWindow(getRegion()); !isEmpty(frame)) {
        paint->SetBrush(noColor);
        paint->SetPen(regionColor, 1);
        paint->DrawRect(frame.x, frame.y, frame.width - 1, frame.height - 1);
    }
    return 0;
}

void PictureView::paintPart(PaintStruct& paint, const Rect& inWindow) const {
    const double scale = getScale();
    Rect shown = scaled({0, 0, imageWidth, imageHeight}, scale);
    // The corner is rounded once for the whole image, and each part samples relative to it, so
    // parts painted separately fit together without a shift.
    shown.x = int(std::lround(origin.x * pixelRatio));
    shown.y = int(std::lround(origin.y * pixelRatio));
    const Rect part = intersect(shown, withNeighbours(scaled(inWindow, pixelRatio)));
    if (isEmpty(part)) return;
    // The columns are the same for each row, so their spans are worked out once.
    std::vector<Span> columns;
    for (int x = 0; x < part.width; x++) columns.push_back(spanOf(part.x + x - shown.x, scale, imageWidth));
    std::vector<uint8_t> pixels(size_t(part.width) * size_t(part.height) * pixelSize);
    uint8_t* out = pixels.data();
    for (int y = 0; y < part.height; y++) {
        const Span rows = spanOf(part.y + y - shown.y, scale, imageHeight);
        // Later rows start no higher, so nothing below has been read either; the rest of pixels
        // keeps its initial zeros and is painted black.
        if (rows.first >= blackFrom) break;
        for (const Span& column : columns) {
            // At most 4 by 4 samples go into a screen pixel, so a sum stays within 16 * 255 = 4080
            // and the work is bounded at small scales. A Span is never empty, so count is at least
            // 1.
            int sum[pixelSize] = {}, count = 0;
            for (int v = rows.first; v < rows.end; v += rows.step)
                for (int u = column.first; u < column.end; u += column.step, count++)
                    for (int i = 0; i < pixelSize; i++)
                        sum[i] += rgb[size_t((int64_t(v) * imageWidth + u) * pixelSize + i)];
            for (int total : sum) *out++ = uint8_t(count == 1 ? total : total / count);
        }
    }
    paint.DrawImage(part.x, part.y, part.width, part.height, pixels.data());
}

// --- the region

Rect PictureView::getRegion() {
    std::lock_guard lock(regionMutex);
    return region;
}

// The lock ends before InvalidateRect, which may wait for the GUI thread; held any longer, it
// could block that thread in getRegion.
void PictureView::setRegion(const Rect& inImage) {
    {
        std::lock_guard lock(regionMutex);
        region = inImage;
    }
    InvalidateRect(nullptr);
}

void PictureView::forgetRegion() {
    // Ends a drag in progress too, or the next mouse move would draw a region again.
    regionStart.reset();
    setRegion({});
    changed();
}

// A click, even an unsteady one, takes the region away.
void PictureView::dragRegionTo(Point mouse) {
    constexpr int clickRadius = 3;
    const Point a = toImage(*regionStart), b = toImage(mouse);
    const Rect drawn{std::min(a.x, b.x), std::min(a.y, b.y), std::abs(a.x - b.x), std::abs(a.y - b.y)};
    const bool isClick = std::abs(mouse.x - regionStart->x) <= clickRadius &&
                         std::abs(mouse.y - regionStart->y) <= clickRadius;
    // A drag can be empty without being a click, for instance along a straight line or entirely
    // beside the image.
    setRegion(isClick || isEmpty(drawn) ? Rect{} : drawn);
}

int PictureView::OnLButtonDown(int x, int y, bool, bool) {
    regionStart = Point{x, y};
    return SetFocus();
}

int PictureView::OnLButtonUp(int x, int y, bool, bool) {
    // There may be no start any more, for example after forgetRegion during the drag. Listeners
    // hear of the region only here, not at each mouse move.
    if (!regionStart) return 0;
    dragRegionTo({x, y});
    regionStart.reset();
    changed();
    return 0;
}

// --- moving and zooming

int PictureView::OnRButtonDown(int x, int y, bool, bool) {
    grip = Point{x - origin.x, y - origin.y};
    return SetCursor(cursorSizeAll);
}

int PictureView::OnRButtonUp(int, int, bool, bool) {
    grip.reset();
    return SetCursor(cursorCross);
}

int PictureView::OnMouseMove(int x, int y, bool, bool) {
    if (grip) moveImageTo({x - grip->x, y - grip->y});
    if (regionStart) dragRegionTo({x, y});
    return 0;
}

int PictureView::OnMouseWheel(int delta, int x, int y) {
    constexpr int notch = 120; // touch pads send parts of it
    // Deltas add up across events: three of 50 make one step at the third and leave 30 for later.
    // One large delta can make several steps.
    for (wheelRest += delta; std::abs(wheelRest) >= notch;) {
        const int direction = wheelRest > 0 ? 1 : -1;
        wheelRest -= direction * notch;
        stepZoom(direction, {x, y});
    }
    return 0;
}

int PictureView::OnKeyDown(int key) {
    if (key == keyPlus || key == keypadPlus) stepZoom(1, {width / 2, height / 2});
    if (key == keyMinus || key == keypadMinus) stepZoom(-1, {width / 2, height / 2});
    return 0;
}

} // namespace KUtils
