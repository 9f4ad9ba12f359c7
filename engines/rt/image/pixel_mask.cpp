/*
 * Finds the pixels that are still noisy and turns a stretch of the endless sequence of positions
 * into a list of those to sample. Both queries rest on findOffsets, which counts from the start
 * position and goes round the marks again as needed.
 */
#include "engines/rt/image/pixel_mask.h"

#include "engines/rt/work/work_list.h"

namespace KUtils {

PixelMask::PixelMask(const AccumulationImage& image, const Schedule& schedule, float threshold)
    : size(uint32_t(schedule.pixelOrder.size())) {
    // Going through the indices in order leaves the marks ascending, as the binary search in
    // findOffsets needs.
    for (uint32_t i = 0; i < size; i++)
        if (image.isNoisy(schedule.pixelOrder[i].x, schedule.pixelOrder[i].y, threshold)) marks.push_back(i);
}

// Of the first count marks within reach.
std::vector<uint32_t> PixelMask::findOffsets(uint64_t start, uint32_t count, uint32_t reach) const {
    std::vector<uint32_t> offsets;
    const uint64_t from = start % size;
    size_t next = size_t(std::ranges::lower_bound(marks, from) - marks.begin());
    // With size 10, marks 2 and 7 and start 15, from is 5 and the offsets are 2, 7, 12 and so on.
    for (uint64_t round = 0; hasMarks() && offsets.size() < count; next++) {
        if (next == marks.size()) {
            next = 0;
            round += size;
        }
        const uint64_t offset = round + marks[next] - from;
        if (offset >= reach) break;
        offsets.push_back(uint32_t(offset));
    }
    return offsets;
}

uint32_t PixelMask::distanceToMark(uint64_t start) const {
    // A reach of one whole round is sure to meet a mark, so front() has an element.
    return hasMarks() ? findOffsets(start, 1, size).front() : size;
}

PixelMask::WorkList PixelMask::makeWorkList(uint64_t start, uint32_t count, uint32_t reach) const {
    const std::vector<uint32_t> offsets = findOffsets(start, count, reach);
    const uint32_t run = std::min(count, reach);
    const std::span inRun(offsets.begin(), std::ranges::lower_bound(offsets, run));
    // The dense form is taken if at least a quarter of the run is marked, such as 16 of 64.
    if (4 * inRun.size() >= run) return {encodeDenseWorkList(run, inRun), run, uint32_t(inRun.size())};
    const uint32_t scanned = offsets.size() == count ? offsets.back() + 1 : reach;
    return {encodeSparseWorkList(scanned, offsets), scanned, uint32_t(offsets.size())};
}

} // namespace KUtils
