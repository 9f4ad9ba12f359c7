#include "engines/rt/image/accumulation.h"

namespace KUtils {

void RTBufferColor::add(const AColor& sample) {
    for (int i = 0; i < 3; i++) {
        sum[i] += sample.color[i];
        min[i] = std::min(min[i], sample.color[i]);
        max[i] = std::max(max[i], sample.color[i]);
    }
    sum[3] += sample.alpha;
    count++;
}

AColor RTBufferColor::getMean() const {
    const double share = count ? 1.0 / count : 0;
    return {float(sum[0] * share), float(sum[1] * share), float(sum[2] * share), float(sum[3] * share)};
}

void AccumulationImage::reset(const Region& wanted) {
    region = wanted;
    width = countBlocks(region.width) * blockSide;
    height = countBlocks(region.height) * blockSide;
    pixels.assign(size_t(width) * size_t(height), {});
}

void AccumulationImage::add(std::span<const PixelSample> samples) {
    for (const PixelSample& sample : samples) {
        const int x = sample.x - region.x, y = sample.y - region.y;
        if (x >= 0 && x < width && y >= 0 && y < height)
            pixels[size_t(y) * size_t(width) + size_t(x)].add(sample.color);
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
    const double allowed = (at(x, y).count + 1.0) * threshold;
    return allowed * allowed <= (range * range).power();
}

void AccumulationImage::resolve(int spacing, const WriteRow& write) const {
    std::vector<AColor> row(size_t(region.width));
    for (int y = 0; y < region.height; y++) {
        if (spacing > 1)
            interpolateRow(y, spacing, row);
        else
            for (int x = 0; x < region.width; x++) row[size_t(x)] = at(x, y).getMean();
        write(y, row);
    }
}

// The last column and row of samples are repeated instead of reaching beyond the image.
void AccumulationImage::interpolateRow(int y, int spacing, std::span<AColor> out) const {
    const int top = y - y % spacing, bottom = top + spacing < height ? top + spacing : top;
    const float step = 1 / float(spacing), v = float(y - top) * step;
    auto getColumn = [&](int x) {
        const AColor above = at(x, top).getMean();
        return above + (at(x, bottom).getMean() - above) * v;
    };
    AColor left = getColumn(0);
    for (int start = 0; start < region.width; start += spacing) {
        const AColor right = start + spacing < width ? getColumn(start + spacing) : left;
        for (int x = start; x < std::min(start + spacing, region.width); x++)
            out[size_t(x)] = left + (right - left) * (float(x - start) * step);
        left = right;
    }
}

} // namespace KUtils
