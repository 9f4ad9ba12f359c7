#pragma once

// The pixels that are still noisy, in the order of the schedule. Positions wrap around.

#include "engines/rt/image/accumulation.h"

namespace KUtils {

class PixelMask {
public:
    PixelMask(const AccumulationImage&, const Schedule&, float threshold);
    explicit PixelMask(std::vector<uint32_t> marks, uint32_t size) : marks(std::move(marks)), size(size) {}

    bool hasMarks() const { return !marks.empty(); }
    std::span<const uint32_t> getMarks() const { return marks; }
    uint32_t distanceToMark(uint64_t start) const; // the size when there is none

    // About count samples' worth from start on, within the next reach positions.
    struct WorkList {
        std::vector<std::byte> bytes;
        uint32_t positions, marked;
    };
    WorkList makeWorkList(uint64_t start, uint32_t count, uint32_t reach) const;

private:
    std::vector<uint32_t> findOffsets(uint64_t start, uint32_t count, uint32_t reach) const;

    std::vector<uint32_t> marks; // ascending
    uint32_t size;
};

} // namespace KUtils
