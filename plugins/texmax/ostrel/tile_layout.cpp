/*
 * Finds the tile around a point, either in rows read from a pattern text or in a herringbone of
 * fixed proportions. The constructor of TilePattern parses the text once; find then picks the row
 * by y, shifts x by that row's offset, and picks the tile along it, using findInterval both times.
 * Both searches return the tile's outline in the caller's coordinates with a seed that stays the
 * same across the tile, or nothing when the sizes allow no finite result.
 */
#include "plugins/texmax/ostrel/tile_layout.h"

#include "plugins/common/textures/cells.h"
#include "plugins/texmax/ostrel/basis_noise.h"

#include <charconv>
#include <numeric>

namespace KUtils {

namespace {

std::vector<std::string_view> split(std::string_view text, char delimiter) { // without empty pieces
    std::vector<std::string_view> pieces;
    for (size_t start = 0, end; start < text.size(); start = end + 1) {
        // Without a further delimiter find returns npos, which min turns into the end of the text,
        // so the last piece is kept.
        end = std::min(text.find(delimiter, start), text.size());
        if (end > start) pieces.push_back(text.substr(start, end - start));
    }
    return pieces;
}

float readNumber(std::string_view text) {
    // std::from_chars accepts neither leading blanks nor a plus sign, so they are removed first.
    // Text that it cannot read leaves number at 0.
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n+"), text.size()));
    float number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    // std::from_chars also reads "inf" and "nan", which would spoil the sums of sizes.
    return std::isfinite(number) ? number : 0;
}

struct Interval {
    float low, high;
    int64_t number; // counts on through all repetitions of the sizes
};

size_t wrapIndex(int64_t number, size_t count) {
    // % keeps the sign of the number in C++, so the count is added and the remainder taken again:
    // -1 of 3 gives (-1 + 3) % 3 = 2.
    return size_t((number % int64_t(count) + int64_t(count)) % int64_t(count));
}

// Finds the interval around x where intervals of these sizes follow one another, again and again.
std::optional<Interval> findInterval(float x, const std::vector<float>& sizes, const TileMeasure& measure,
                                     float seed) {
    const float period = std::accumulate(sizes.begin(), sizes.end(), 0.0f) * measure.unit;
    // No sizes, or sizes that add up to 0, make x / period infinite or NaN, so the search ends
    // before sizeOf can divide by a count of zero.
    if (!std::isfinite(x / period) || !std::isfinite(period)) return {};
    auto sizeOf = [&](int64_t number) { return sizes[wrapIndex(number, sizes.size())] * measure.unit; };

    // With sizes 1 and 0.5 and a unit of 4 the period is 6. For x = 11 the repetition is 1 and
    // local is 5, so k becomes 1, the number 1 * 2 + 1 = 3, and the interval 10 to 12.
    const int repetition = getCell(x / period);
    const float local = x - float(repetition) * period;
    size_t k = 0;
    float start = 0;
    while (k + 1 < sizes.size() && (start + sizes[k]) * measure.unit <= local) start += sizes[k++];
    const int64_t number = repetition * int64_t(sizes.size()) + int64_t(k);
    const float low = start * measure.unit + float(repetition) * period, high = low + sizeOf(number);
    if (measure.variation <= 0.0001f) return {{low, high, number}};

    // Moves a joint by a share of the interval it moves into. The result hangs on the joint's
    // place and the seed, not on x, so the tiles on both sides agree on where their joint is.
    auto moveJoint = [&](float at, int64_t above) {
        const float chance = simplexNoise1(at * 31.4f + seed);
        return at + measure.variation * chance * sizeOf(chance > 0 ? above : above - 1);
    };
    const Interval moved{moveJoint(low, number), moveJoint(high, number + 1), number};
    // A moved joint can leave x in the neighbour. Its far joint has to be moved as well, and its
    // number returned, so that the whole neighbour reports one outline.
    if (x < moved.low) return {{moveJoint(low - sizeOf(number - 1), number - 1), moved.low, number - 1}};
    if (x > moved.high) return {{moved.high, moveJoint(high + sizeOf(number + 1), number + 2), number + 1}};
    return moved;
}

// The herringbone repeats in blocks of four by four cells, and two cells make a tile. For each cell: the
// middle of its tile, in cells, and the tile's number within the block.
constexpr struct {
    bool upright;
    float x, y;
    int number;
} herringbone[4][4] = {{{false, 1, 0.5f, 1}, {false, 1, 0.5f, 1}, {true, 2.5f, 1, 1}, {true, 3.5f, 0, 0}},
                       {{false, 0, 1.5f, 0}, {true, 1.5f, 2, 2}, {true, 2.5f, 1, 1}, {false, 4, 1.5f, 4}},
                       {{true, 0.5f, 3, 3}, {true, 1.5f, 2, 2}, {false, 3, 2.5f, 3}, {false, 3, 2.5f, 3}},
                       {{true, 0.5f, 3, 3}, {false, 2, 3.5f, 2}, {false, 2, 3.5f, 2}, {true, 3.5f, 4, 4}}};

} // namespace

TilePattern::TilePattern(std::string_view text) {
    for (std::string_view row : split(text, '/')) {
        std::vector<float> numbers;
        for (std::string_view token : split(row, ',')) numbers.push_back(readNumber(token));
        // A row needs an offset, a height and at least one width. The first row with less ends the
        // reading, and the rows before it stay.
        if (numbers.size() < 3) break;
        // rows and heights grow together, since find uses one index for both. "0,1,1/.5,.5,1"
        // gives the offsets 0 and 0.5, the heights 1 and 0.5, and one width of 1 in each row.
        rows.push_back({numbers[0], {numbers.begin() + 2, numbers.end()}});
        heights.push_back(numbers[1]);
    }
}

std::optional<Tile> TilePattern::find(float x, float y, const TileMeasure& width,
                                      const TileMeasure& height) const {
    const std::optional<Interval> up = findInterval(y, heights, height, 3.14f);
    if (!up) return {};
    const Row& row = rows[wrapIndex(up->number, rows.size())];
    // An offset from 0 up is the same in every repetition of the row. A negative one is multiplied
    // by the running row number: -0.25 with a unit of 4 shifts row 3 by 3.
    const float offset = row.offset * width.unit, shift = offset >= 0 ? offset : -offset * float(up->number);
    const std::optional<Interval> along =
        findInterval(x + shift, row.widths, width, up->low * 1.325f + 31.41213f);
    if (!along) return {};
    // The interval was found at x + shift, so the shift is taken off again to return to the
    // caller's coordinates.
    return Tile{along->low - shift, along->high - shift, up->low, up->high,
                (up->number - 101) * 1000 + along->number};
}

std::optional<Tile> findInHerringbone(float x, float y, float length) {
    const float cell = length / 2, block = 2 * length;
    if (!std::isfinite(x / cell) || !std::isfinite(y / cell) || !std::isfinite(block)) return {};
    const int64_t column = getCell(x / block), row = getCell(y / block);
    const float left = block * float(column), bottom = block * float(row);
    // Rounding can put a point near the block's border at cell 4 or -1; the clamp keeps it inside
    // the table.
    const auto& tile = herringbone[std::clamp(getCell((y - bottom) / cell), 0, 3)]
                                  [std::clamp(getCell((x - left) / cell), 0, 3)];

    const float halfWidth = tile.upright ? 0.5f : 1, halfHeight = tile.upright ? 1 : 0.5f;
    // A tile cut by the block's border gets one seed from both blocks. A lying tile 4 adds 4, as
    // much as the next column does for its tile 0; an upright tile 4 adds 4000, as much as the
    // next row does.
    const int64_t seed = 4 * (250 * (4 * row - 101) + column) + tile.number * (tile.upright ? 1000 : 1);
    return Tile{left + (tile.x - halfWidth) * cell,
                left + (tile.x + halfWidth) * cell,
                bottom + (tile.y - halfHeight) * cell,
                bottom + (tile.y + halfHeight) * cell,
                seed,
                tile.upright};
}

} // namespace KUtils
