#pragma once

// Space in unit cells with something by chance in each: how patterns of grains, scales and bubbles find what
// lies nearest.

#include "sdk/types/vector.h"

#include <array>
#include <cstdint>

namespace KUtils {

// The start of a cell's own sequence of random values, each of which counts as a fraction of 2^32.
constexpr uint32_t getCellSeed(int32_t x, int32_t y, int32_t z) {
    const uint32_t a = uint32_t(x), b = uint32_t(y), c = uint32_t(z);
    const uint32_t h = (((a << 3) ^ (b >> 2) ^ a ^ b) * 131779 + 3 * c - b + 1299689) * 19394489;
    return ((c ^ h) << 1) ^ h;
}
constexpr uint32_t nextCellValue(uint32_t value) { return value * 1217 + 179424671; }

constexpr float toFraction(uint32_t value) { return float(value * 0x1p-32); }
inline int32_t getCell(float x) { return x > -1e9f ? int32_t(std::floor(std::min(x, 1e9f))) : -1000000000; }

struct CellOffset {
    int x, y, z;
    int bound; // the least squared distance between points of this cell and of the middle one
};

// All cells up to three away, by bound: a search ends at the first bound beyond what it has found.
extern const std::array<CellOffset, 343> cellsAround;

// One round spot in every cell, which is strongest in its middle.
struct SpotPattern {
    float size, density;
    float spottiness; // how much the spots differ in strength
    float jitter;     // 0: in the middle of the cell, 1: anywhere in it
};
struct Spot {
    float strength = 0; // at the point; about 0 to 1
    float chance = 0;   // the spot's own number, 0 to 1
    bool reaches = false;
};
std::array<Spot, 2> findNearestSpots(const SpotPattern&, const Vector& point);

// Sharpens the edge of a spot. gap is 0 in the spot's middle and 1 outside; the higher the threshold, the
// steeper the step between them. With a high threshold, gaps up to onset give 0.
float sharpenGap(float gap, float threshold, float onset);

} // namespace KUtils
