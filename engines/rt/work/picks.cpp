/*
 * Holds one question at a time, which goes from pending to sent to none under a mutex. send gives
 * it out once, and answer passes the hits to its receiver. A new request overwrites the old one
 * and starts again at pending.
 */
#include "engines/rt/work/picks.h"

namespace KUtils {

void Picks::request(const PickRequest& question, RTPickCallback* receiver) {
    std::lock_guard lock(mutex);
    wanted = question;
    callback = receiver;
    state = pending;
}

std::optional<PickRequest> Picks::send() {
    std::lock_guard lock(mutex);
    if (state != pending) return {};
    state = sent;
    return wanted;
}

// The receiver may ask its next question at once.
void Picks::answer(const ResultBlock::Pick& pick) {
    std::unique_lock lock(mutex);
    // An answer is dropped if the current question has not been sent or bears another tag.
    if (state != sent || int32_t(pick.tag) != wanted.tag) return;
    state = none;
    RTPickCallback* receiver = std::exchange(callback, nullptr);
    lock.unlock();
    if (receiver) receiver->onPick(int(pick.tag), uint32_t(pick.hits.size()), pick.hits.data());
}

void Picks::setLookupTable(uint32_t row, std::span<const RTLookupEntry> entries) {
    std::lock_guard lock(mutex);
    // Row 0 wraps to the largest uint32_t and fails like rows above 5.
    if (row - 1 < tables.size()) tables[row - 1] = entries;
}

const int* Picks::findPickRecord(int row, int64_t key) {
    std::lock_guard lock(mutex);
    if (size_t(row - 1) >= tables.size()) return nullptr;
    const std::span<const RTLookupEntry> table = tables[size_t(row - 1)];
    const auto above = std::ranges::upper_bound(table, key, {}, &RTLookupEntry::key);
    // With keys 10 and 20, key 15 gives the record of 10, and key 5 gives null.
    return above == table.begin() ? nullptr : above[-1].record;
}

} // namespace KUtils
