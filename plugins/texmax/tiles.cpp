// Bricks or tiles in mortar, laid in one of the mason's bonds or in a bond of one's own.

#include "plugins/common/textures/mapped_texture.h"
#include "plugins/texmax/formulas.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Gives the tiles of every period-th row, or column, another size.
struct Change {
    // Counts from 1, so a period of 2 picks the indices 1, 3, 5. A change that is off meets every
    // index and so leaves the decision to the other one. The period must not be 0 while the change
    // is on; frameBegin sees to that.
    bool meets(int index) const { return !on || (index + 1) % period == 0; }

    int on, period;
    float size;
};

struct Bond {
    Change rows, columns;
    float lineShift; // how far every other row is shifted, beyond half a tile
};

enum BondType : int { custom, running, flemish, english, halfRunning, stack, fineRunning, fineStack };

// Only the custom and Flemish bonds use the line shift of the parameters. An unknown type falls
// back to the custom bond.
Bond getBond(int type, const Bond& own) {
    constexpr Change none{}, halfInEveryOther{1, 2, 0.5f};
    switch (type) {
    case running:
        return {none, none, 0};
    case flemish:
        return {halfInEveryOther, {1, 2, 1}, own.lineShift};
    case english:
        return {halfInEveryOther, {1, 1, 1}, 0};
    case halfRunning:
        return {none, none, 0.25f};
    case stack:
        // Together with the half tile that classify adds, this shifts every other row by a whole
        // tile, so the joints line up.
        return {none, none, 0.5f};
    case fineRunning:
        return {halfInEveryOther, {1, 1, 0.5f}, 0};
    case fineStack:
        return {halfInEveryOther, {1, 1, 0.5f}, 0.5f};
    default:
        return own;
    }
}

constexpr float leastChange = 1e-6f;

// A place along u or v, counted in tiles.
struct Course {
    // The members are initialised in the order they are declared, and each needs the one before. A
    // count of 4 and a gap of 2 percent give gap 0.02, tiles 4.02 and, for place 0.5, at 2.01.
    Course(float place, float count, float gapPercent)
        : gap(gapPercent / 100), tiles(count + gap), at(place * tiles) {}

    // A size of 0.5 doubles both the number of tiles and the place counted in them. The negated
    // test turns away NaN as well as sizes near 0 or below, and then nothing is changed.
    bool resize(float size) {
        if (!(size >= leastChange)) return false;
        tiles /= size;
        at /= size;
        return true;
    }
    bool isInGap() const {
        // The gap is a share of the texture, so multiplying by tiles gives its share of one tile:
        // 0.02 * 4.02 = 0.0804 on either side. After a resize the share grows as the tile shrinks,
        // which keeps the mortar equally wide on the texture.
        const float share = gap * tiles, margin = share > 0.5f ? 1 - share : share;
        return fraction(at) < margin || fraction(at) > 1 - margin;
    }

    float gap, tiles, at;
};

// Colour and gradient both rest on classify, which finds the tile or mortar at a place. It reads
// the bond and the tables of holes and shifts that frameBegin prepares, so frameBegin has to run
// first.
class TexTiles : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        table.add("color_mortar", mortar.texture, AColor(0.7f, 0.7f, 0.7f, 1), "Mortar color");
        table.add("color_tiles", tiles.texture, AColor(0.6f, 0.5f, 0.4f, 1), "Tiles color");
        table.add("horizontal_count", columnCount, 1, "Tiles horizontal count");
        table.add("vertical_count", rowCount, 1, "Tiles vertical count");
        table.add("color_variance", colorVariance, 0, "Color variance");
        table.add("horizontal_gap", columnGap, 0,
                  "The mortar to the left and to the right of each tile, in percent of the texture's width");
        table.add("vertical_gap", rowGap, 0,
                  "The mortar above and below each tile, in percent of the texture's height");
        table.add(
            "pattern_type", bondType, custom,
            "Tiles pattern: 0-Custom Tiles, 1-Running Bond, 2-Common Flemish Bond, 3-English Bond, 4-1/2 "
            "Running Bond, 5-Stack Bond, 6-Fine Running Bond, 7-Fine Stack Bond");
        table.add("line_shift", ownBond.lineShift, 0.5f, "Line shift");
        table.add("random_shift", randomShift, 0, "Random shift");
        table.add("edge_roughness", roughness, 0, "Edge roughness");
        table.add("holes", holePercent, 0, "Holes");
        table.add("random_seed", seed, 0, "Random seed");
        table.add("fade_variance", fadeVariance, 0, "Fade variance");
        table.add("row_modify", ownBond.rows.on, 0, "if 1 - custom row parameters");
        table.add("column_modify", ownBond.columns.on, 0, "if 1 - custom column parameters");
        table.add("per_row", ownBond.rows.period, 1,
                  "every per_row row is modified by corresponding change value");
        table.add("row_change", ownBond.rows.size, 1,
                  "row change value modifying the number of tiles in affected rows");
        table.add("per_column", ownBond.columns.period, 1,
                  "every per_column column is modified by corresponding change value");
        table.add("column_change", ownBond.columns.size, 1,
                  "column change value modifying the number of tiles in affected columns");
    }

    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        bond = getBond(bondType, ownBond);
        // A period of 0 would make Change::meets divide by zero, so such a change is switched off
        // in the frame's copy and the parameter keeps its value.
        for (Change* change : {&bond.rows, &bond.columns})
            if (change->period == 0) change->on = false;
        // Emptied in each frame, as classify takes empty tables to mean no holes and no shifts.
        holes.clear();
        rowShifts.clear();
        if (holePercent > 0 || randomShift != 0) drawChances();
    }

private:
    struct Spot {
        bool onTile;
        bool isLaid; // false where the bond has tiles of no size
        float tileID;
    };

    // Draws which tiles are holes, and how far each row is shifted. A row's last hole is also the first of
    // the next row: the earlier draw holds.
    void drawChances() {
        constexpr int most = 4096;
        auto sizeOf = [](const Change& change) { return change.size > leastChange ? change.size : 1; };
        // For 4 columns of size 1 and a line shift of 0.5 this is 4, and columns 0 to 4 are drawn.
        // The limit bounds the tables when counts are huge or sizes tiny.
        holesPerRow = std::min(truncated(columnCount / sizeOf(ownBond.rows) + ownBond.lineShift), most);
        const int lastRow = std::min(truncated(rowCount / sizeOf(ownBond.columns)), most);
        // Starting from the seed in each frame repeats the same draws, so the pattern holds still
        // through an animation while the parameters do.
        SinRandom random(seed);
        for (int row = 0; row <= lastRow; row++) {
            for (int column = 0; column <= holesPerRow; column++) {
                const bool isHole = holePercent > 100 * random.next();
                // The first row stores 5 draws in the example above and later rows 4, so the hole
                // of a tile is at 4 * row + column. The draw is made even where it is not stored;
                // skipping it would change all that follow.
                if (column > 0 || row == 0) holes.push_back(isHole);
            }
            rowShifts.push_back(float(random.next()) * randomShift);
        }
    }

    Spot classify(const Vector& uvw) const {
        // The absolute value mirrors the pattern at 0: u = -0.3 reads the same as 0.3.
        const float u = fraction(pastRounding(std::abs(uvw.x))), v = fraction(pastRounding(std::abs(uvw.y)));
        Course x(u + getFray(u, v, 0), columnCount, columnGap), y(v + getFray(u, v, 10), rowCount, rowGap);
        // Kept from before any resize, so that the tile's ID does not depend on the changed count.
        const float plainCount = x.tiles;

        // A change of columns makes their tiles lower, a change of rows makes theirs narrower.
        bool isLaid = true;
        // Both indices are taken before either resize, since resizing one course must not alter
        // whether the other is changed.
        if (bond.rows.meets(truncated(y.at)) && bond.columns.meets(truncated(x.at))) {
            if (bond.columns.on) isLaid &= y.resize(bond.columns.size);
            if (bond.rows.on) isLaid &= x.resize(bond.rows.size);
        }

        const int row = truncated(y.at);
        // Fraying can push the place below 0, and % keeps the sign, so count is added before the
        // second %: row -1 of 5 reads shift 4. Rows past the table start it over.
        if (const int count = int(rowShifts.size())) x.at += rowShifts[size_t((row % count + count) % count)];
        if (row % 2 != 0) x.at += bond.lineShift + 0.5f;
        const int column = truncated(x.at);
        // Calculated in 64 bits so that it cannot overflow an int. A negative key turns into a
        // huge size_t, fails the test below and counts as no hole.
        const size_t key = size_t(int64_t(holesPerRow) * row + column);
        const bool isHole = key < holes.size() && holes[key];
        // For 4 plain tiles, row 1, column 2 and seed 0 the ID is (4 + 2) * 2 + 0.5 = 12.5. The
        // half keeps it off whole numbers when the count is whole, where Perlin noise is 0 and
        // tiles would not vary.
        return {!isHole && !x.isInGap() && !y.isInGap(), isLaid,
                (plainCount + float(column)) * float(row + 1) + float(seed) + 0.5f};
    }

    float getFray(float u, float v, float depth) const {
        if (roughness == 0) return 0;
        return noise->noise({.frequency = 2 * std::min(columnCount, rowCount)}, 10 * u, 10 * v, depth) *
               roughness / 1000;
    }

    // The first factor also scales alpha and may pass 1; the second reaches the colour alone,
    // which is then clamped. A chance of 0.5 and a variance of 0.2 give the factor 1.1.
    AColor vary(const AColor& tile, float chance) const {
        const AColor c = tile * (1 + chance * colorVariance);
        return AColor(saturated(c.color * (1 + chance * fadeVariance)), c.alpha);
    }

    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        const Spot spot = classify(uvw);
        if (!spot.isLaid) return {};
        return spot.onTile ? vary(getColor(ctx, tiles), noise->noise({}, spot.tileID, 0, 0))
                           : getColor(ctx, mortar);
    }
    AlphaKind findAlphaKind() override { return mix(tiles.alphaKind(), mortar.alphaKind()); }

    // Follows the steps of vary for a chance between -1 and 1: a variance of 0.2 gives factors
    // from 0.8 to 1.2. The clamp comes after both factors, and alpha takes only the first, as it
    // does there.
    void getBounds(AColor& min, AColor& max) override {
        auto factors = [](float variance) {
            return Range<float>{1 - std::abs(variance), 1 + std::abs(variance)};
        };
        const Range<AColor> varied = tiles.bounds() * factors(colorVariance),
                            faded = varied * factors(fadeVariance);
        const Range<AColor> ofTiles{AColor(saturated(faded.min.color), varied.min.alpha),
                                    AColor(saturated(faded.max.color), varied.max.alpha)};
        (ofTiles | mortar.bounds()).get(min, max);
    }

    // Looks one footprint further along u and v, and where that crosses between tile and mortar
    // adds a step of 0.01, scaled by the difference in intensity. The sign flips with the side one
    // stands on, so both sides of a joint slope alike. A footprint of 0 finds the same spot again
    // and never reaches the division.
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        const Spot here = classify(p.uvw);
        if (!here.isLaid) return {};
        Vector edge;
        for (int i = 0; i < 2; i++) {
            Vector beside = p.uvw;
            beside[i] += p.footprint[i];
            if (classify(beside).onTile != here.onTile)
                edge[i] = (here.onTile ? 0.01f : -0.01f) / p.footprint[i];
        }
        return (here.onTile ? tiles : mortar).gradient(ctx) +
               edge * (tiles(ctx).color.intensity() - mortar(ctx).color.intensity());
    }

    ColorInput mortar, tiles;
    float columnCount, rowCount, columnGap, rowGap;
    float colorVariance, fadeVariance, randomShift, roughness;
    int bondType, holePercent, seed;
    Bond ownBond, bond{};

    int holesPerRow = 0;
    std::vector<bool> holes;
    std::vector<float> rowShifts;
};

} // namespace

KeloPluginDesc& texTiles() {
    static PluginType<TexTiles> type("TexTiles", 200809051, {TextureInterface::ID});
    return type;
}
