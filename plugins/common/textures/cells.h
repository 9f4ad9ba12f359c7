#pragma once

// Space in unit cells with something by chance in each: how patterns of grains, scales and bubbles find what
// lies nearest.

#include <array>
#include <cstdint>

namespace KUtils {

// Every cell has a sequence of its own; a value counts as a fraction of 2^32.
constexpr uint32_t getCellSeed(int32_t x, int32_t y, int32_t z) {
    const uint32_t a = uint32_t(x), b = uint32_t(y), c = uint32_t(z);
    const uint32_t h = (((a << 3) ^ (b >> 2) ^ a ^ b) * 131779 + 3 * c - b + 1299689) * 19394489;
    return ((c ^ h) << 1) ^ h;
}
constexpr uint32_t nextCellValue(uint32_t value) { return value * 1217 + 179424671; }

struct CellOffset {
    int x, y, z;
    int bound; // the squared distance that a point of the middle cell keeps from this one at least
};

// All cells up to three away, by bound: a search ends at the first bound beyond what it has found.
extern const std::array<CellOffset, 343> cellsAround;

} // namespace KUtils
