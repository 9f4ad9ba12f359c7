/*
 * Draws a channel, or a rectangle of it, into an RGB8 target by finding the element under each
 * target pixel. Two Axis objects, made in Preview's constructor, map target columns and rows to
 * elements, and draw walks the target's rows. Colours are filtered a row at a time into a span
 * that show turns into bytes; other types and grey colours go pixel by pixel through drawElement,
 * where sample can merge several elements. Pixels without an element turn black when the rectangle
 * fills the target and stay untouched when the whole image is fitted.
 */
#include "imageio/region/preview.h"

#include "imageio/region/pixel_formats.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

using namespace KUtils;

namespace {

uint8_t clampedByte(float v) { return !(v > 0) ? 0 : v < 1 ? uint8_t(v * 256) : 255; }

// Wraps instead of clamping: 1 gives 256 and so 0, -0.25 gives -64 and so 192. NaN and infinity,
// which have no low byte, give 0.
uint8_t rawByte(float v) {
    double whole = std::floor(double(v) * 256);
    return std::isfinite(whole) ? uint8_t(whole - 256 * std::floor(whole / 256)) : 0;
}

// One axis: which element each column or row of the target shows.
struct Axis {
    float scale = 1;
    int64_t offset = 0;
    int elements = 0;       // that there are
    int first = 0, end = 0; // in the target

    Axis(bool fit, int image, int start, int part, int target) {
        const int shown = fit ? image : part;
        // An empty axis keeps first and end at 0, so draw's loop over it has no turns, and the
        // divisions below don't meet a 0.
        if (shown <= 0 || part <= 0 || target <= 0) return;
        scale = shown == target ? 1 : float(shown) / float(target);
        // When fitting, the elements are those of the rectangle, so image column start is element
        // 0. Otherwise they are those of the image, and target column 0 shows element start.
        offset = fit ? -int64_t(start) : start;
        elements = fit ? part : image;
        end = target;
        if (!fit) return;
        // Neighbours share the pixels at their border; each draws those whose element it has.
        first = int(std::clamp<int64_t>(int64_t(target) * start / image, 0, target));
        // One more than the quotient, as the last pixel may be partly covered; draw skips it if
        // find leads outside. An image of 100 with part 10 to 20 on 25 pixels has scale 4, first 2
        // and end 6, of which pixels 3 and 4 show elements 2 and 6.
        end = int(std::clamp<int64_t>(int64_t(target) * (int64_t(start) + part) / image + 1, 0, target));
    }
    int64_t find(int i) const { return int64_t(std::floor(float(i) * scale)) + offset; }
    bool has(int64_t element) const { return element >= 0 && element < elements; }
    // How many elements the box filter merges into pixel i.
    int boxSize(int i) const { return scale > 1 && i != end - 1 ? int(std::ceil(scale)) : 1; }
};

class Preview {
public:
    Preview(bool fit, const PreviewSource& source, const PreviewTarget& target, const PreviewStyle& style)
        : source(source),
          style(style),
          columns(fit, source.width, source.x, source.partWidth, target.width),
          rows(fit, source.height, source.y, source.partHeight, target.height),
          fit(fit) {
        // Alpha is shown as plain clamped values: the grey, box and stereo flags and the filters
        // are dropped, the mask stays.
        if (source.alias != channelAlphaElement && source.alias != channelAlpha) return;
        this->style.flags = previewClamped;
        this->style.filterCount = 0;
    }

    void draw(const PreviewTarget& target) {
        const bool spans = source.type == channelTypeColor && !(style.flags & previewGrey);
        if (spans) forEachFilter([&](PixelFilter& filter) { filter.begin(style.filterArgument); });
        for (int y = rows.first; y < rows.end; y++) {
            const int64_t row = rows.find(y);
            if (fit && !rows.has(row)) continue;
            if (spans && rows.has(row)) readSpan(row);
            for (int x = columns.first; x < columns.end; x++) {
                const int64_t column = columns.find(x);
                uint8_t* out = target.rgb + (int64_t(y) * target.width + x) * 3;
                if (rows.has(row) && columns.has(column))
                    spans ? show(span[size_t(column)], out) : drawElement(x, y, column, row, out);
                else if (!fit)
                    std::fill_n(out, 3, uint8_t(0));
            }
        }
        if (spans) forEachFilter([&](PixelFilter& filter) { filter.end(style.filterArgument); });
    }

private:
    const std::byte* element(int64_t column, int64_t row) const {
        return static_cast<const std::byte*>(source.elements) +
               (row * columns.elements + column) * getChannelElementSize(source.type);
    }

    template<class Action> void forEachFilter(Action action) {
        for (int i = 0; i < style.filterCount; i++)
            if (style.filters[i]) action(*style.filters[i]);
    }

    // The colours of a row, filtered once however many pixels show them.
    void readSpan(int64_t row) {
        // When the target is larger than the source, several target rows find the same row. Row -1
        // can't be asked for, since draw checks has first.
        if (row == spanRow) return;
        spanRow = row;
        const int width = columns.elements;
        span.resize(size_t(width));
        std::memcpy(span.data(), element(0, row), span.size() * sizeof(Color));
        forEachFilter([&](PixelFilter& filter) { filter.apply(span.data(), width, style.filterArgument); });

        enum { alone, leftInRed, leftInGreen, inColumns }; // how one picture shows those of both eyes
        const int stereo = style.flags >> previewStereoShift & 3, half = width / 2;
        if (!stereo) return;
        for (int i = 0; i < half; i++) {
            // left is a reference, right a copy: the left half takes the merged picture, and the
            // rest of the row goes black below.
            Color &left = span[size_t(i)], right = span[size_t(i + half)];
            if (stereo == leftInRed) left = {left.r, right.g, right.b};
            if (stereo == leftInGreen) left = {right.r, left.g, right.b};
            if (stereo == inColumns && i % 2) left = right;
        }
        std::fill(span.begin() + half, span.end(), Color());
    }

    Color sample(int x, int y, int64_t column, int64_t row) const {
        // The last column and row show a single element. Boxes may overlap: at scale 2.5 the box
        // is 3 wide, so pixel 0 merges elements 0 to 2 and pixel 1 elements 2 to 4.
        const bool box = style.flags & previewBoxFilter && (columns.scale > 1 || rows.scale > 1) &&
                         x != columns.end - 1 && y != rows.end - 1;
        const int64_t right =
            box ? std::min<int64_t>(column + columns.boxSize(x), columns.elements) : column + 1;
        const int64_t bottom = box ? std::min<int64_t>(row + rows.boxSize(y), rows.elements) : row + 1;
        Color sum;
        for (int64_t r = row; r < bottom; r++)
            for (int64_t c = column; c < right; c++) {
                float values[3] = {};
                // A float fills the first value alone, which is why drawElement takes r of the
                // result; colours and vectors fill all three.
                std::memcpy(values, element(c, r), size_t(getChannelElementSize(source.type)));
                sum += Color(values[0], values[1], values[2]);
            }
        return sum * (1 / float((right - column) * (bottom - row)));
    }

    void drawElement(int x, int y, int64_t column, int64_t row, uint8_t* out) {
        const auto byte = style.flags & previewClamped ? clampedByte : rawByte;
        switch (source.type) {
        case channelTypeFloat:
            std::fill_n(out, 3, byte(sample(x, y, column, row).r));
            break;
        case channelTypeColor: {
            Color color = sample(x, y, column, row);
            forEachFilter([&](PixelFilter& filter) { filter.apply(&color, 1, style.filterArgument); });
            std::fill_n(out, 3, byte(color.intensity()));
            break;
        }
        case channelTypeInt: {
            int value;
            std::memcpy(&value, element(column, row), sizeof value);
            const Color color = Color::makeIntColor(value);
            for (int i = 0; i < 3; i++) out[i] = uint8_t(color[i] * 255);
            break;
        }
        case channelTypeVector:
            show(sample(x, y, column, row) * 0.5f + Color(0.5f), out);
            break;
        }
    }

    // The mask works on the finished bytes, so a 0 in it blacks out that component. With
    // previewOutOfRange a colour with one component below 0 is black even if another is above 1.
    void show(const Color& color, uint8_t* out) const {
        const auto [low, high] = std::minmax({color.r, color.g, color.b});
        for (int i = 0; i < 3; i++)
            out[i] = style.mask[i] & (style.flags & previewClamped      ? clampedByte(color[i])
                                      : style.flags & previewOutOfRange ? low < 0     ? 0
                                                                          : high >= 1 ? 255
                                                                                      : 127
                                                                        : rawByte(color[i]));
    }

    PreviewSource source;
    PreviewStyle style;
    Axis columns, rows;
    bool fit;
    std::vector<Color> span;
    int64_t spanRow = -1;
};

} // namespace

void resampleChannelToRGB8(bool fit, const PreviewSource& source, const PreviewTarget& target,
                           const PreviewStyle& style) {
    const int elementSize = getChannelElementSize(source.type);
    // Returns with the target untouched: Float2 elements have no drawing here, and without
    // elements or a known type there is nothing to read.
    if (!source.elements || !elementSize || source.type == channelTypeFloat2) return;
    Preview(fit, source, target, style).draw(target);
}
