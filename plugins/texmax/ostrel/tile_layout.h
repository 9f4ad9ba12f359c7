#pragma once

// Finds the tile on which a point lies, as if there were no mortar.

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace KUtils {

struct Tile {
    float left, right, bottom, top;
    int64_t seed;
    bool upright = false;
};

// unit: the size of a plain tile along an axis. variation: by which share of a tile's size its joints may
// move.
struct TileMeasure {
    float unit, variation;
};

// Rows of tiles that repeat in both directions.
class TilePattern {
public:
    TilePattern() = default;
    // "offset, height, width, width... / offset, ...", in plain tiles. A negative offset grows from row to
    // row. The first row without a width ends the pattern; what is no number counts as 0.
    explicit TilePattern(std::string_view text);

    std::optional<Tile> find(float x, float y, const TileMeasure& width, const TileMeasure& height) const;

private:
    struct Row {
        float offset;
        std::vector<float> widths;
    };
    std::vector<Row> rows;
    std::vector<float> heights;
};

// length is that of a tile, and twice its width.
std::optional<Tile> findInHerringbone(float x, float y, float length);

} // namespace KUtils
