#pragma once

// Where the results of a pass wait until all of them are there. The passes of the coarse picture, and the
// first fine one, leave in their order; after that a complete pass need not wait for those before it.

#include "engines/rt/work/bundle.h"

#include <array>

namespace KUtils {

class SubSamplesBufferRing {
public:
    struct Pass {
        int number;
        std::vector<PixelSample> samples;
    };

    void reset(const Schedule&);
    // The passes that have a slot: from the first one that has not been taken.
    int getOldest() const { return oldest; }
    int getEnd() const { return oldest + slotCount; }
    void addSamples(uint8_t slotByte, std::span<const PixelSample>, uint64_t skipped);
    std::optional<Pass> takeCompletePass();

private:
    struct Slot {
        std::vector<PixelSample> samples;
        uint64_t accounted = 0; // positions, with or without a sample
        bool taken = false;     // before an older pass
    };

    Slot& getSlot(int pass) { return slots[size_t(pass % slotCount)]; }
    bool isComplete(int pass);

    std::array<Slot, slotCount> slots;
    int oldest = 0;
    uint64_t blocks = 0, pixels = 0;
};

} // namespace KUtils
