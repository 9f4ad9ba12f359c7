// The subdivision sampler: cells are divided until their corners agree.

#include "core/render/image_sampler.h"
#include "core/render/sample_sequence.h"

#include <numbers>
#include <vector>

namespace KUtils {

// The places of the subdivision sampler's samples: a grid as fine as the subdivision may get. Cells of all
// sizes have their corners on it, and a sample is taken when a cell first needs it.
struct ImageSampler::Grid {
    double spacing;               // of the samples, in pixels
    int largest;                  // the steps in a side of the largest cells
    int left, top, right, bottom; // of the cells that are filled; the samples reach a cell further
    std::vector<Sample*> samples{size_t(getWidth()) * size_t(bottom - top + 2 * largest + 1)};

    int getWidth() const { return right - left + 2 * largest + 1; }
    size_t getIndex(int x, int y) const {
        return size_t(y - top + largest) * size_t(getWidth()) + size_t(x - left + largest);
    }
    double getPosition(int i) const { return (i + 0.5) * spacing; }

    // Whether a cell is filled, or has a side in common with one that is.
    bool matters(int x, int y, int size) const {
        const int width = std::min(x + size, right) - std::max(x, left);
        const int height = std::min(y + size, bottom) - std::max(y, top);
        return width >= 0 && height >= 0 && width + height > 0;
    }

    // A place inside the largest cell around a place. It is nowhere near that of the next cells in the same
    // row or column, so a line along them soon meets one.
    std::pair<int, int> getInnerPlace(int x, int y) const {
        const double column = std::floor(double(x) / largest), row = std::floor(double(y) / largest);
        const auto spread = [&](double along, double across) {
            const double turns = along * std::numbers::phi + across * std::numbers::sqrt2;
            return 1 + int((turns - std::floor(turns)) * (largest - 1));
        };
        return {int(column) * largest + spread(row, column), int(row) * largest + spread(column, row)};
    }
};

ImageSampler::Sample& ImageSampler::corner(Grid& grid, int x, int y) {
    Sample*& sample = grid.samples[grid.getIndex(x, y)];
    if (sample) return *sample;
    sample = &newSample();
    sample->area = 0;
    sample->known = false;
    const uint32_t seed = getSeed(x, y);
    double dx = 0, dy = 0;
    if (settings.subdivision_jitter) {
        dx = (samples::value(0, seed, samples::pixelX) - 0.5) * grid.spacing;
        dy = (samples::value(0, seed, samples::pixelY) - 0.5) * grid.spacing;
    }
    const double px = grid.getPosition(x), py = grid.getPosition(y);
    take(*sample, px + dx, py + dy, seed, 0);
    if (Pixel* pixel = findPixel(int(std::floor(px)), int(std::floor(py)))) pixel->samples++;
    return *sample;
}

// Whether the corners of a cell agree, also with a sample inside and with what the cells beside it have found
// on the common sides: posts and joints are thinner than a cell, and pass between most corners.
bool ImageSampler::isEven(Grid& grid, int x, int y, int size, const std::array<Sample*, 4>& corners) {
    float threshold = settings.subdivision_threshold;
    const auto agree = [&](Sample& a, Sample& b) {
        return findDifference(a, b) <= threshold && !region.fragmentsDiffer(&a.fragments, &b.fragments, 1);
    };
    constexpr int around[] = {0, 1, 3, 2, 0};
    for (int i = 0; i < 4; i++)
        if (!agree(*corners[around[i]], *corners[around[i + 1]])) return false;

    threshold *= 2; // or the noise of light would divide too many cells
    const auto [innerX, innerY] = grid.getInnerPlace(x, y);
    const int right = innerX - x, down = innerY - y;
    if (std::min(right, down) >= 0 && std::max(right, down) <= size) {
        Sample& nearest = *corners[(right > size / 2) + 2 * (down > size / 2)];
        if (!agree(nearest, corner(grid, innerX, innerY))) return false;
    }

    const auto fits = [&](Sample& end, int sideX, int sideY) {
        Sample* found = grid.samples[grid.getIndex(sideX, sideY)];
        return !found || !found->known || agree(end, *found);
    };
    for (int i = 1; i < size; i++)
        if (!fits(*corners[0], x + i, y) || !fits(*corners[0], x, y + i) ||
            !fits(*corners[3], x + i, y + size) || !fits(*corners[3], x + size, y + i))
            return false;
    return true;
}

// Takes the samples at the corners of a cell. If they disagree, the cell is divided into four. If they agree,
// the cell is even, and filled with what lies between its corners.
void ImageSampler::divide(Grid& grid, int x, int y, int size, bool fills) {
    if (!grid.matters(x, y, size)) return;
    const std::array corners{&corner(grid, x, y), &corner(grid, x + size, y), &corner(grid, x, y + size),
                             &corner(grid, x + size, y + size)};
    if (size > 1 && !isStopped() && !isEven(grid, x, y, size, corners)) {
        for (int i = 0; i < 4; i++)
            divide(grid, x + i % 2 * (size / 2), y + i / 2 * (size / 2), size / 2, fills);
        return;
    }
    if (!fills) return;
    const double side = size * grid.spacing;
    if (size == 1 && side <= 1) {
        for (Sample* sample : corners) sample->area += float(side * side / 4);
        return;
    }
    const int parts = std::max(1, int(side)); // parts in a side, none larger than a pixel
    const float area = float(side * side / (parts * parts));
    for (int row = 0; row < parts; row++)
        for (int column = 0; column < parts; column++) {
            const double u = (column + 0.5) / parts, v = (row + 0.5) / parts;
            const double shares[] = {(1 - u) * (1 - v), u * (1 - v), (1 - u) * v, u * v};
            for (int i = 0; i < 4; i++)
                add(*corners[i], grid.getPosition(x) + u * side, grid.getPosition(y) + v * side,
                    float(shares[i]) * area);
        }
}

bool ImageSampler::renderSubdivided(const Bucket& area) {
    const int minRate = std::clamp(settings.subdivision_minRate, -6, 4);
    const int maxRate = std::clamp(settings.subdivision_maxRate, minRate, 4);
    const int size = 1 << (maxRate - minRate); // steps of the grid in a side of the largest cells
    const double spacing = std::ldexp(1.0, -maxRate);
    mostSamples = maxRate > 0 ? 1 << 2 * maxRate : 1;

    // All cells that have a corner in the area.
    auto findCell = [&](double sample) { return int(std::floor(sample / size)); };
    const int left = findCell(std::floor(area.x0 / spacing) - 1),
              right = findCell(std::ceil(area.x1 / spacing) - 1) + 1;
    const int top = findCell(std::floor(area.y0 / spacing) - 1),
              bottom = findCell(std::ceil(area.y1 / spacing) - 1) + 1;
    releaseSamples();
    Grid grid{spacing, size, left * size, top * size, right * size, bottom * size};
    // First the cells are only looked at, together with those around them, and then they are filled. What the
    // first look has found is the same in any bucket and any order.
    for (const int margin : {1, 0}) {
        for (int y = top - margin; y < bottom + margin; y++) {
            if (isStopped()) return false;
            for (int x = left - margin; x < right + margin; x++)
                divide(grid, x * size, y * size, size, margin == 0);
        }
        for (size_t i = 0; i < sampleCount; i++) samples[i].known = true;
    }
    for (int y = grid.top; y <= grid.bottom; y++)
        for (int x = grid.left; x <= grid.right; x++)
            if (const Sample* sample = grid.samples[grid.getIndex(x, y)]; sample && sample->area > 0)
                add(*sample, grid.getPosition(x), grid.getPosition(y), sample->area);
    return true;
}

} // namespace KUtils
