/*
 * Gathers the samples of several passes at once, each in its own slot, and releases a pass when
 * its positions are all accounted for. There is no lock in here: RTImageBuffer makes these calls
 * under its mutex.
 */
#include "engines/rt/image/sample_ring.h"

namespace KUtils {

void SubSamplesBufferRing::reset(const Schedule& schedule) {
    slots = {};
    oldest = 0;
    blocks = schedule.blockOrder.size();
    pixels = schedule.pixelOrder.size();
}

bool SubSamplesBufferRing::isComplete(int pass) {
    return !getSlot(pass).taken && getSlot(pass).accounted >= (pass < coarsePasses ? blocks : pixels);
}

void SubSamplesBufferRing::addSamples(uint8_t slotByte, std::span<const PixelSample> samples,
                                      uint64_t skipped) {
    // With 8 slots, say, oldest 13 and slot byte 2 this gives 13 + (2 + 8 - 5) % 8 = 18.
    const int pass = oldest + (slotByte + slotCount - oldest % slotCount) % slotCount;
    Slot& slot = getSlot(pass);
    if (slotByte != getSlotByte(pass) || slot.taken || isComplete(pass)) return;
    slot.samples.insert(slot.samples.end(), samples.begin(), samples.end());
    slot.accounted += samples.size() + skipped;
}

std::optional<SubSamplesBufferRing::Pass> SubSamplesBufferRing::takeCompletePass() {
    // Up to pass coarsePasses only the oldest may leave, which keeps these in order.
    const int end = oldest <= coarsePasses ? oldest + 1 : getEnd();
    for (int pass = oldest; pass < end; pass++) {
        if (!isComplete(pass)) continue;
        Pass complete{pass, std::move(getSlot(pass).samples)};
        // If pass 101 leaves before 100, its slot stays taken until 100 has left too; then both
        // are cleared for new passes.
        getSlot(pass).taken = true;
        while (getSlot(oldest).taken) getSlot(oldest++) = {};
        return complete;
    }
    return {};
}

} // namespace KUtils
