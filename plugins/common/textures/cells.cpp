/*
 * Finds the two nearest of the spots scattered one to a cell, and shapes their edges. A table of
 * neighbouring cells, sorted once by how near they can possibly come, lets the search stop early.
 * Random values follow from a cell's coordinates alone, so any thread finds the same spots without
 * shared state.
 */
#include "plugins/common/textures/cells.h"

#include "plugins/common/textures/texture.h"

#include <algorithm>
#include <tuple>

namespace KUtils {

namespace {

// Three steps leave two whole cells between, hence 4; a direct neighbour touches the middle cell
// and gives 0.
constexpr int gap(int steps) { // the square of the whole cells between
    const int between = (steps < 0 ? -steps : steps) - 1;
    return between > 0 ? between * between : 0;
}

constexpr std::array<CellOffset, 343> sortCells() {
    std::array<CellOffset, 343> cells{};
    for (int i = 0; i < 343; i++) {
        const int x = i / 49 - 3, y = i / 7 % 7 - 3, z = i % 7 - 3;
        cells[size_t(i)] = {x, y, z, gap(x) + gap(y) + gap(z)};
    }
    // The coordinates come last to break ties, which makes the order complete and the same
    // everywhere.
    std::ranges::sort(cells, {}, [](const CellOffset& c) {
        return std::tuple(c.bound, c.x * c.x + c.y * c.y + c.z * c.z, c.x, c.y, c.z);
    });
    return cells;
}

} // namespace

constexpr std::array<CellOffset, 343> cellsAround = sortCells();

std::array<Spot, 2> findNearestSpots(const SpotPattern& pattern, const Vector& point) {
    const Vector p = point / std::max(pattern.size * 0.2f, 1e-9f);
    const int32_t x = getCell(p.x), y = getCell(p.y), z = getCell(p.z);
    struct {
        float distance2 = 1e10f;
        uint32_t id = 0;
    } nearest[2];
    for (const CellOffset& step : cellsAround) {
        // Cells are sorted by bound, so no later one can hold a nearer spot as long as jitter
        // stays within 0 to 1. With jitter 0 and the point in a cell's middle, the second distance
        // is 1 and the search ends after the 27 cells of bound 0.
        if (!(float(step.bound) < nearest[1].distance2)) break;
        const uint32_t r1 = nextCellValue(getCellSeed(x + step.x, y + step.y, z + step.z));
        const uint32_t r2 = nextCellValue(r1), r3 = nextCellValue(r2);
        const Vector half(0.5f, 0.5f, 0.5f), corner(float(x + step.x), float(y + step.y), float(z + step.z));
        const Vector away = corner + half +
                            (Vector(toFraction(r1), toFraction(r2), toFraction(r3)) - half) * pattern.jitter -
                            p;
        // A nearer spot replaces the second one and then moves up if it beats the first. r3 is
        // kept so that the spot's chance can continue the cell's sequence.
        if (dot(away, away) < nearest[1].distance2) nearest[1] = {dot(away, away), r3};
        if (nearest[1].distance2 < nearest[0].distance2) std::swap(nearest[0], nearest[1]);
    }

    std::array<Spot, 2> spots;
    for (size_t i = 0; i < 2; i++) {
        // The squared distance as a share of the squared radius, which is density / 2 in cells.
        const float reach2 = 2 * nearest[i].distance2 / std::max(pattern.density, 1e-9f);
        Spot& spot = spots[i];
        spot.chance = toFraction(nextCellValue(nearest[i].id));
        spot.reaches = reach2 < 1;
        if (spot.reaches)
            spot.strength = (1 - std::sqrt(reach2)) * (2 * (spot.chance - 0.75f) * pattern.spottiness + 1);
    }
    return spots;
}

float sharpenGap(float gap, float threshold, float onset) {
    const float edge = threshold > 0.5f ? threshold : 2 * threshold * threshold;
    if (edge <= 0.5f) return saturated((0.5f - edge) + (edge + 0.5f) * gap);
    // For an onset of 0.6, a gap of 0.8 gives 0.5. The test for 1 comes before the division by 1 -
    // onset.
    return gap < onset ? 0 : onset >= 1 ? 1 : saturated((gap - onset) / (1 - onset));
}

} // namespace KUtils
