/*
 * Builds the Hilbert orders of pixels and blocks once, then turns a running position into a pass
 * and a pixel by arithmetic alone. The numbers count through 64 coarse passes, each as long as
 * blockOrder, and then through full passes as long as pixelOrder. passOf and passStart must agree
 * on this layout, since getPixel subtracts the one's result from a position found with the other.
 */
#include "engines/rt/work/schedule.h"

#include <bit>

namespace KUtils {

namespace {

struct Step {
    int x, y;
    Step operator+(const Step& other) const { return {x + other.x, y + other.y}; }
    Step operator*(int k) const { return {x * k, y * k}; }
};

// The curve through a square, from its corner at start to the next one in the direction along.
void walkHilbert(Step start, Step along, Step across, int side, Step limit, std::vector<PixelPosition>& out) {
    const Step opposite = start + (along + across) * (side - 1);
    // A square wholly beyond the limit is skipped unvisited. The smaller coordinate of two
    // opposite corners is tested because along and across may point backwards.
    if (std::min(start.x, opposite.x) >= limit.x || std::min(start.y, opposite.y) >= limit.y) return;
    if (side == 1) return out.push_back({uint16_t(start.x), uint16_t(start.y)});
    const int half = side / 2;
    // The quarters join end to start: the first is transposed, the last transposed and reversed.
    // For side 2 with along to the right the order is (0,0), (0,1), (1,1), (1,0).
    walkHilbert(start, across, along, half, limit, out);
    walkHilbert(start + across * half, along, across, half, limit, out);
    walkHilbert(start + (along + across) * half, along, across, half, limit, out);
    walkHilbert(start + along * (side - 1) + across * (half - 1), across * -1, along * -1, half, limit, out);
}

// Whatever the size, the first step goes to the right.
std::vector<PixelPosition> makeHilbertOrder(int width, int height) {
    // The curve needs a power of two: 5 x 3 pixels are walked as a square of 8, of which 15
    // positions are kept.
    const unsigned side = std::bit_ceil(unsigned(std::max(width, height)));
    Step along{1, 0}, across{0, 1};
    if (std::countr_zero(side) % 2) std::swap(along, across);
    std::vector<PixelPosition> order;
    order.reserve(size_t(width) * size_t(height));
    walkHilbert({0, 0}, along, across, int(side), {width, height}, order);
    return order;
}

} // namespace

Schedule::Schedule(const Region& region)
    : region(region),
      pixelOrder(makeHilbertOrder(region.width, region.height)),
      blockOrder(makeHilbertOrder(countBlocks(region.width), countBlocks(region.height))) {}

int Schedule::passOf(uint64_t position) const {
    // A region of 16 x 8 has 2 blocks and 128 pixels, so fine is 128. Position 3 lies in pass 1,
    // position 300 in pass 64 + 172 / 128 = 65.
    const uint64_t fine = passStart(coarsePasses);
    return int(position < fine ? position / blockOrder.size()
                               : coarsePasses + (position - fine) / pixelOrder.size());
}

uint64_t Schedule::passStart(int pass) const {
    const int coarse = std::min(pass, coarsePasses);
    return uint64_t(coarse) * blockOrder.size() + uint64_t(pass - coarse) * pixelOrder.size();
}

PixelPosition Schedule::getPixel(int pass, uint64_t position) const {
    const uint64_t i = position - passStart(pass);
    if (pass >= coarsePasses) return pixelOrder[i];
    // In that region position 3 is the second of pass 1: block (1,0) with offset (4,0) gives pixel
    // (12,0).
    const PixelPosition block = blockOrder[i], offset = getCoarseOffset(pass);
    return {uint16_t(block.x * blockSide + offset.x), uint16_t(block.y * blockSide + offset.y)};
}

} // namespace KUtils
