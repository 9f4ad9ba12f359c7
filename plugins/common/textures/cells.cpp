#include "plugins/common/textures/cells.h"

#include <algorithm>
#include <tuple>

namespace KUtils {

namespace {

constexpr int gap(int steps) { // whole cells between
    const int between = (steps < 0 ? -steps : steps) - 1;
    return between > 0 ? between * between : 0;
}

constexpr std::array<CellOffset, 343> sortCells() {
    std::array<CellOffset, 343> cells{};
    for (int i = 0; i < 343; i++) {
        const int x = i / 49 - 3, y = i / 7 % 7 - 3, z = i % 7 - 3;
        cells[size_t(i)] = {x, y, z, gap(x) + gap(y) + gap(z)};
    }
    std::ranges::sort(cells, {}, [](const CellOffset& c) {
        return std::tuple(c.bound, c.x * c.x + c.y * c.y + c.z * c.z, c.x, c.y, c.z);
    });
    return cells;
}

} // namespace

constexpr std::array<CellOffset, 343> cellsAround = sortCells();

} // namespace KUtils
