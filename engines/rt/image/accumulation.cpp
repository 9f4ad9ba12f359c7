/*
 * Gathers the samples of a picture per pixel and turns them into rows of mean colors. reset lays
 * out the grid and has to come before add, which sorts samples into it; isNoisy judges a pixel by
 * the extremes around it, and resolve writes the rows, interpolating where only every few pixels
 * were sampled.
 */
#include "engines/rt/image/accumulation.h"

#include "sdk/progress/progress_callback.h"

namespace KUtils {

void RTBufferColor::add(const PixelSample& sample) {
    const Color& color = sample.color.color;
    for (int i = 0; i < 3; i++) {
        sum[i] += color[i];
        backdrop[i] += sample.backdrop[i];
        min[i] = std::min(min[i], color[i]);
        max[i] = std::max(max[i], color[i]);
    }
    sum[3] += sample.color.alpha;
    count++;
}

AColor RTBufferColor::getMean() const {
    // A pixel without samples gives zeros instead of a division by zero.
    const double share = count ? 1.0 / count : 0;
    return {float(sum[0] * share), float(sum[1] * share), float(sum[2] * share), float(sum[3] * share)};
}

Color RTBufferColor::getMeanBackdrop() const {
    const double share = count ? 1.0 / count : 0;
    return {float(backdrop[0] * share), float(backdrop[1] * share), float(backdrop[2] * share)};
}

// A large picture takes seconds to clear, in which its user may cancel the render.
void AccumulationImage::reset(const Region& wanted, ProgressCallback* progress) {
    constexpr size_t part = 1 << 20; // pixels between two looks at the abort flag
    region = wanted;
    // The grid covers whole blocks and may reach beyond the region. Samples out there are kept and
    // help isNoisy and the interpolation, but resolve doesn't write them.
    width = countBlocks(region.width) * blockSide;
    height = countBlocks(region.height) * blockSide;
    const size_t count = size_t(width) * size_t(height);
    pixels.clear();
    // Reserved at once, so that the steps below don't move the pixels: 2500000 of them are cleared
    // in three steps.
    pixels.reserve(count);
    while (pixels.size() < count && !(progress && progress->GetAbort()))
        pixels.resize(std::min(pixels.size() + part, count));
    // After an abort, width and height would promise more pixels than there are.
    if (pixels.size() < count) *this = {};
}

void AccumulationImage::add(std::span<const PixelSample> samples) {
    for (const PixelSample& sample : samples) {
        const int x = sample.x - region.x, y = sample.y - region.y;
        if (x >= 0 && x < width && y >= 0 && y < height)
            pixels[size_t(y) * size_t(width) + size_t(x)].add(sample);
    }
}

bool AccumulationImage::isNoisy(int x, int y, float threshold) const {
    Color min(unlimited), max;
    for (int row = std::max(y - 1, 0); row <= std::min(y + 1, height - 1); row++)
        for (int column = std::max(x - 1, 0); column <= std::min(x + 1, width - 1); column++)
            for (int i = 0; i < 3; i++) {
                min[i] = std::min(min[i], at(column, row).min[i]);
                max[i] = std::max(max[i], at(column, row).max[i]);
            }
    const Color range = max - min;
    // Extremes never draw closer with more samples, so the allowance grows instead: with a
    // threshold of 0.001, 99 samples allow 0.1. Squares are compared, which saves a root.
    const double allowed = (at(x, y).count + 1.0) * threshold;
    return allowed * allowed <= (range * range).power();
}

void AccumulationImage::resolve(int spacing, const WriteRow& write) const {
    std::vector<AColor> row(size_t(region.width));
    std::vector<Color> backdrop(row.size());
    for (int y = 0; y < region.height; y++) {
        resolveRow<AColor>(y, spacing, &RTBufferColor::getMean, row);
        resolveRow<Color>(y, spacing, &RTBufferColor::getMeanBackdrop, backdrop);
        write(y, row, backdrop);
    }
}

// The last column and row of samples are repeated instead of reaching beyond the image.
template<class Value>
void AccumulationImage::resolveRow(int y, int spacing, Value (RTBufferColor::*getMean)() const,
                                   std::span<Value> out) const {
    if (spacing <= 1) {
        for (int x = 0; x < region.width; x++) out[size_t(x)] = (at(x, y).*getMean)();
        return;
    }
    // With a spacing of 4, row 6 lies between rows 4 and 8 and v is 0.5.
    const int top = y - y % spacing, bottom = top + spacing < height ? top + spacing : top;
    const float step = 1 / float(spacing), v = float(y - top) * step;
    auto getColumn = [&](int x) {
        const Value above = (at(x, top).*getMean)();
        return above + ((at(x, bottom).*getMean)() - above) * v;
    };
    Value left = getColumn(0);
    for (int start = 0; start < region.width; start += spacing) {
        const Value right = start + spacing < width ? getColumn(start + spacing) : left;
        for (int x = start; x < std::min(start + spacing, region.width); x++)
            out[size_t(x)] = left + (right - left) * (float(x - start) * step);
        // The right column serves as the next left one, so each is computed once.
        left = right;
    }
}

} // namespace KUtils
