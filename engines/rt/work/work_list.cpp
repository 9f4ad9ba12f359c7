/*
 * Writes the marked offsets of a run as a bitmap or as a list, and reads either back. The top bit
 * of the leading count tells them apart, so a run must stay below 2^31 positions. The sparse form
 * is the shorter one when fewer than about one position in 32 is marked.
 */
#include "engines/rt/work/work_list.h"

#include "engines/rt/work/bytes.h"

#include <algorithm>

namespace KUtils {

constexpr uint32_t denseMark = 0x80000000;

std::vector<std::byte> encodeDenseWorkList(uint32_t positions, std::span<const uint32_t> offsets) {
    std::vector<std::byte> list;
    appendValue(list, positions | denseMark);
    // Appends zeroed bytes, rounded up: 10 positions take 2, and offset 9 becomes bit 1 of the
    // second.
    list.resize(sizeof positions + (positions + 7) / 8);
    for (uint32_t i : offsets) list[sizeof positions + i / 8] |= std::byte(1 << i % 8);
    return list;
}

std::vector<std::byte> encodeSparseWorkList(uint32_t positions, std::span<const uint32_t> offsets) {
    std::vector<std::byte> list;
    appendValue(list, positions);
    appendValues(list, offsets);
    return list;
}

std::optional<std::vector<uint32_t>> decodeWorkList(std::span<const std::byte> list, uint64_t positions) {
    uint32_t first;
    if (!takeValue(list, first) || (first & ~denseMark) != positions) return {};
    std::vector<uint32_t> offsets;
    if (first & denseMark) {
        if (list.size() != (positions + 7) / 8) return {};
        for (uint32_t i = 0; i < positions; i++)
            if (int(list[i / 8]) >> i % 8 & 1) offsets.push_back(i);
        return offsets;
    }
    takeValues(list, list.size() / sizeof first, offsets);
    // Finds equal neighbours too, so 3, 3 is refused. With the order proved, testing the last
    // offset against positions covers them all.
    const bool ascending = std::ranges::adjacent_find(offsets, std::greater_equal()) == offsets.end();
    // Bytes left over mean that the size was no multiple of four.
    if (!list.empty() || !ascending || (!offsets.empty() && offsets.back() >= positions)) return {};
    return offsets;
}

} // namespace KUtils
