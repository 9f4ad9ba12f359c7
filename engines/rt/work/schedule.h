#pragma once

// The order in which an image is sampled. Each of the first 64 passes takes one pixel of every block of 8 x
// 8, so that a coarse picture is there at once; every later pass takes all pixels. Blocks and pixels follow a
// Hilbert curve, and the positions are numbered through all passes.

#include "engines/rt/controls.h"

#include <vector>

namespace KUtils {

constexpr int blockSide = 8, coarsePasses = blockSide * blockSide;

struct PixelPosition {
    uint16_t x, y;
    bool operator==(const PixelPosition&) const = default;
};

// Within its block. The first 1, 4 and 16 passes make an even grid.
constexpr PixelPosition getCoarseOffset(int pass) {
    auto spread = [](int bits) { return uint16_t(4 * (bits & 1) + 2 * (bits >> 2 & 1) + (bits >> 4 & 1)); };
    return {spread(pass), spread(pass >> 1)};
}

constexpr int countBlocks(int pixels) { return (pixels + blockSide - 1) / blockSide; }

class Schedule {
public:
    explicit Schedule(const Region&);

    int passOf(uint64_t position) const;
    uint64_t passStart(int pass) const;
    uint64_t passEnd(uint64_t position) const { return passStart(passOf(position) + 1); }
    // Within the region; those of coarse passes may lie just beyond its right and bottom edge.
    PixelPosition getPixel(int pass, uint64_t position) const;

    // visit(pass, count) for each pass in which some of the positions lie.
    template<class Visit> void forPasses(uint64_t first, uint64_t count, const Visit& visit) const {
        for (const uint64_t end = first + count; first < end;) {
            const uint64_t next = std::min(passEnd(first), end);
            visit(passOf(first), next - first);
            first = next;
        }
    }

    const Region region;
    const std::vector<PixelPosition> pixelOrder, blockOrder;
};

} // namespace KUtils
