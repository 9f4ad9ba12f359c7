/*
 * Turns a position into the cells and weights to read there, and finds where the content of each
 * cell came from between an earlier and a later grid. findSources builds one SourceSearch, which
 * prepares the slopes of the earlier grid, and then searches from every cell, with the rows shared
 * among threads. The result holds positions in the earlier grid, in cells, stored as colours.
 */
#include "plugins/texnodes/fluid_grid.h"

#include "sdk/threads/thread_manager.h"

#include <vector>

namespace KUtils {

// Position 2.25 gives cells 2 and 3 with weights 0.75 and 0.25. On the last node the second cell
// repeats the first with weight 0. Positions outside, and NaN through the negated test, give no
// taps.
Taps Taps::atNode(double q, int size) {
    if (!(q >= 0 && q <= size - 1)) return {};
    const int first = int(q);
    const float f = float(q - first);
    return {2, {first, std::min(first + 1, size - 1)}, {1 - f, f}};
}

// Values sit at cell centres, hence the 0.5: with 4 cells, u = 0 lies halfway between cells 1 and
// 2. In the outer half of a border cell the clamp keeps that cell's value.
Taps Taps::linear(double u, int size) {
    const double c = size * (u + 0.5);
    return c >= 0 && c <= size ? atNode(std::clamp(c - 0.5, 0.0, size - 1.0), size) : Taps();
}

// The weights add up to 1: in the middle of a cell they are 0.125, 0.75 and 0.125. At the borders
// the missing neighbour is replaced by the border cell. The far end is excluded, since int(c)
// would be one past the last cell.
Taps Taps::quadratic(double u, int size) {
    const double c = size * (u + 0.5);
    if (!(c >= 0 && c < size)) return {};
    const int middle = int(c);
    const float f = float(c - middle);
    return {3,
            {std::max(middle - 1, 0), middle, std::min(middle + 1, size - 1)},
            {(1 - f) * (1 - f) / 2, 0.5f + f * (1 - f), f * f / 2}};
}

namespace {

template<class Cell> constexpr int channelCount = sizeof(Cell) / sizeof(float);
float channel(float cell, int) { return cell; }
float channel(const Color& cell, int i) { return cell[i]; }

// The slopes of one channel along one axis: forward differences, smoothed three times. Smoothing works in
// place, cell after cell, so threads can only share the work by channel and axis.
template<class Cell> std::vector<float> getSlopes(const FluidGrid<Cell>& grid, int which, int axis) {
    const auto [nx, ny, nz] = grid.size;
    const size_t step = grid.indexOf(axis == 0, axis == 1, axis == 2);
    std::vector<float> slopes(size_t(grid.data.count()));
    // The last cell along the axis has no next neighbour and keeps slope 0.
    for (size_t i = 0; i < slopes.size(); i++)
        if (int(i / step % size_t(grid.size[size_t(axis)])) < grid.size[size_t(axis)] - 1)
            slopes[i] = channel(grid.data[int(i + step)], which) - channel(grid.data[int(i)], which);

    // The outer layer is never smoothed, which also keeps the 27 neighbours inside the grid.
    for (int pass = 0; pass < 3; pass++)
        for (int z = 1; z < nz - 1; z++)
            for (int y = 1; y < ny - 1; y++)
                for (int x = 1; x < nx - 1; x++) {
                    float sum = 0;
                    for (int row = 0; row < 9; row++) {
                        const float* three = &slopes[grid.indexOf(x - 1, y + row % 3 - 1, z + row / 3 - 1)];
                        sum += three[0] + three[1] + three[2];
                    }
                    slopes[grid.indexOf(x, y, z)] = sum / 27;
                }
    return slopes;
}

Vector atMostUnit(const Vector& v) { return v.lengthSqr() > 1 ? normalize0(v) : v; }

// Finds the place in a grid that has a given value, by damped Newton steps. Where the grid is flat, the
// search goes on along its first step.
template<class Cell> class SourceSearch {
public:
    SourceSearch(const FluidGrid<Cell>& grid, ThreadManager* threads) : grid(grid) {
        // Job 5 makes channel 1, axis 2. Each job fills a vector of its own, so no locking is
        // needed.
        parallelFor(threads, 3 * channels,
                    [&](int i) { slopes[i / 3][i % 3] = getSlopes(grid, i / 3, i % 3); });
    }

    Vector find(const Vector& start, const Vector& step, const Cell& target) const {
        Vector now = start + step, best = now;
        float leastError = 1e18f;
        for (int tries = 0; tries < 50; tries++) {
            const Cell excess = grid.atNode(now) - target;
            const size_t cell = getCellAt(now);
            float error = 0, steepness = 0;
            Vector newton;
            for (int c = 0; c < channels; c++) {
                const Vector slope(slopes[c][0][cell], slopes[c][1][cell], slopes[c][2][cell]);
                error += std::abs(channel(excess, c)) / channels;
                steepness += dot(slope, slope) / channels;
                // A step of excess / slope would be exact on an even slope; 0.7 damps it, and the
                // channels are averaged. An excess of 0.5 on a slope of 0.5 moves 0.7 cells.
                if (dot(slope, slope) > 0)
                    newton += slope * (0.7f * channel(excess, c) / dot(slope, slope) / channels);
            }
            if (error < leastError) best = now;
            leastError = std::min(leastError, error);
            const bool flat = steepness < 0.0001f;
            // Ends on a close match or, on flat ground, once the search is as far from start as
            // the first step. Otherwise the best of 50 tries counts.
            if (error < 0.001f || (flat && (now - start).lengthSqr() >= step.lengthSqr())) break;
            now += flat ? atMostUnit(step) : -atMostUnit(newton);
        }
        return best;
    }

private:
    // Rounds down and clamps to the grid, so that a search that has left it still finds slopes.
    size_t getCellAt(const Vector& node) const {
        auto along = [&](int i) {
            return node[i] > 0 ? int(std::min<double>(node[i], grid.size[size_t(i)] - 1)) : 0;
        };
        return grid.indexOf(along(0), along(1), along(2));
    }

    static constexpr int channels = channelCount<Cell>;
    // Only a reference: the grid must outlive the search.
    const FluidGrid<Cell>& grid;
    std::vector<float> slopes[channels][3];
};

} // namespace

template<class Cell>
FluidGrid<Color> findSources(const FluidGrid<Cell>& earlier, const FluidGrid<Cell>& later,
                             const FluidStep& step, ThreadManager* threads) {
    const SourceSearch<Cell> search(earlier, threads);
    const bool drifts = step.drift.length() > 0.005f;
    const Resolution& size = earlier.size;
    ColorList sources;
    sources.alloc(earlier.data.count());
    parallelFor(threads, size[1] * size[2], [&](int row) {
        // With 10 rows per layer, row 25 is y = 5, z = 2. Each job writes only its own row.
        const int y = row % size[1], z = row / size[1];
        for (int x = 0; x < size[0]; x++) {
            const Vector node{float(x), float(y), float(z)};
            auto read = [&](const auto& grid) {
                return drifts ? grid.atNode(node - step.drift) : grid.cellOrZero(x, y, z);
            };
            // The first guess goes against the velocity, to where the content should have been.
            const Vector found =
                search.find(node, -mul(step.velocityScale, toVector(read(step.velocity))), read(later));
            sources[int(earlier.indexOf(x, y, z))] = {found.x, found.y, found.z};
        }
    });
    return {sources, size};
}

// The template's body is in this file, so each cell type used elsewhere needs its line here.
template FluidGrid<Color> findSources(const FluidGrid<float>&, const FluidGrid<float>&, const FluidStep&,
                                      ThreadManager*);
template FluidGrid<Color> findSources(const FluidGrid<Color>&, const FluidGrid<Color>&, const FluidStep&,
                                      ThreadManager*);

} // namespace KUtils
