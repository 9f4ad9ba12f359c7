// Tiles in mortar, laid by a pattern text or as a herringbone, with soft edges and round corners.

#include "plugins/texmax/formulas.h"
#include "plugins/texmax/ostrel/basis_noise.h"
#include "plugins/texmax/ostrel/ostrel_texture.h"
#include "plugins/texmax/ostrel/tile_layout.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Numbers from firstPreset on index presets, so style 2 is presets[0] and style 9, English bond,
// is presets[7].
enum Style : int { ownPattern, herringbone, firstPreset };
// Rows are parted by slashes and hold an offset, a height and then the widths, in units of the
// tile's size. "0, 1, 1 / 0.5, 1, 1" is a plain row and one moved by half a tile. A negative
// offset adds up from row to row.
constexpr const char* presets[] = {
    "0, 1, 1",
    "0, 1, 1 / 0.5, 1, 1",
    ".25, 1, 1, .5 / -.5, 1, 1 / -.5, 1, 1 / -.5, 1, 1 / -.5, 1, 1",
    ".25, 1, .5 / -.5, 1, 1 / -.5, 1, 1 / -.5, 1, 1 / -.5, 1, 1",
    "0, 1, 1, .5 / .75, 1, 1, .5",
    "0, 1, 1, 1, .5 / 1.25, 1, 1, 1, .5",
    "0, 1, 1, 1, 1, .5 / 1.75, 1, 1, 1, 1, .5",
    ".25, 1, .5 / 0, 1, 1",
    "0,1,1 / -.25,1,.5 / -.25,1,1 / -.25,1,.5",
    "0,1,.5 / -.25,1,.5 / -.25,1,1 / -.25,1,1",
};

enum Softening : int { hard, bevelled, rounded, eased };

// Tiles and joints along one axis; the variations are in percent.
struct TileAxis {
    // 20 percent becomes 0.1 of a tile, and 100 percent or more becomes 0.5. With noise between -1
    // and 1, two joints that move towards each other then meet in the middle at worst and do not
    // cross.
    TileMeasure getMeasure() const { return {tile, std::min(tileVariation * 0.005f, 0.5f)}; }

    // The distance from a place to the nearer end of a tile, of which half of each joint is taken off first.
    // Negative in the joint.
    float getDepth(float at, float low, float high, float seed) const {
        // Capped at 1 so that, with noise between -1 and 1, a half joint lies between nothing and
        // twice its set width.
        const float variation = std::min(jointVariation / 100, 1.0f);
        auto getHalfJoint = [&](float end) {
            // The noise depends on the end's place and the tile's seed, so a tile's end keeps one
            // width for all points that are measured against it.
            return joint / 2 * (variation > 0.0001f ? 1 + variation * simplexNoise1(end * 31.4f + seed) : 1);
        };
        // For a tile from 0 to 4 with a joint of 0.1, a place at 0.2 gives min(0.2 - 0.05, 3.95 -
        // 0.2) = 0.15.
        return std::min(at - (low + getHalfJoint(low)), high - getHalfJoint(high) - at);
    }

    float tile, joint, tileVariation, jointVariation;
};

// frameBegin turns the chosen text into a TilePattern, so that evalAt has no parsing to do. For
// each point evalAt finds the tile, measures the depth inside its outline, and picks mortar, face
// or a blend of edge and face from that depth.
class TexOstrelTile : public OstrelTexture {
public:
    using OstrelTexture::OstrelTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        ColorSlot::describe(table, colors);
        table.add("lock_edge", edgeAsMortar, true, "lock edge");
        table.add("tile_style", style, ownPattern,
                  "How the tiles are laid (0 - as pattern says, 1 - herringbone, 2 - stacked, 3 - running "
                  "bond, 4 - common Flemish bond, 5 - common bond, 6 - Flemish bond, 7 - the same with two "
                  "whole tiles for each half one, 8 - with three, 9 - English bond, 10 - English cross bond, "
                  "11 - two rows of half tiles and two of whole ones)");
        table.add("tile_size", size, 25, "tile size");
        table.add("tile_width", width.tile, 4, "tile width");
        table.add("tile_height", height.tile, 2, "tile height");
        table.add("edge_width", width.joint, 0.1f, "edge width");
        table.add("edge_height", height.joint, 0.1f, "edge height");
        table.add("tile_width2", width.tileVariation, 0, "tile width 2");
        table.add("tile_height2", height.tileVariation, 0, "tile height 2");
        table.add("edge_width2", width.jointVariation, 0, "edge width 2");
        table.add("edge_height2", height.jointVariation, 0, "edge height 2");
        table.add("soften", softening, rounded, "soften");
        table.add("soften_rad", softWidth, 0.1f, "soften radius");
        table.add("round", hasRoundCorners, true, "round");
        table.add("round_rad", cornerRadius, 0.3f, "round radius");
        describeTileMapping(table);
        distortion.describe(table);
        table.add("pattern", patternText, "0,1,1/.5,.5,1", "pattern string");
    }

    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        // A herringbone leaves the pattern as it was, since evalAt does not read it for that
        // style. A text without a usable row gives an empty pattern, which finds no tile and so
        // shows mortar everywhere.
        if (style == ownPattern)
            pattern = TilePattern(patternText.orEmpty());
        else if (style >= firstPreset && style - firstPreset < std::ssize(presets))
            pattern = TilePattern(presets[style - firstPreset]);
    }

private:
    // Scenes set these parameters for a map of each tile's own. They have no effect: a tile's texture is read
    // by the mapping of the surface.
    static void describeTileMapping(Parameters& table) {
        table.addUnbound<int>("auto", 5, "auto");
        table.addUnbound<bool>("map_uv", true, "map uv");
        table.addUnbound<int>("uv_channel", 1, "uv channel");
        table.addUnbound<float>("rand_X", 0, "random X");
        table.addUnbound<float>("rand_Y", 0, "random Y");
        table.addUnbound<float>("rand_SX", 0, "random SX");
        table.addUnbound<float>("rand_SY", 0, "random SY");
        table.addUnbound<bool>("lock", true, "lock");
        table.addUnbound<int>("rot_uv", 2, "rotate uv");
        table.addUnbound<float>("rand_rot", 0, "random rotation");
        table.addUnbound<bool>("flip_X", true, "flip X");
        table.addUnbound<bool>("flip_Y", true, "flip Y");
        table.addUnbound<bool>("rand_Z", true, "random Z");
        table.addUnbound<bool>("center", true, "center");
        table.addUnbound<int>("center_channel", 1, "center channel");
    }

    void getBounds(AColor& min, AColor& max) override { ColorSlot::boundsOf(colors).get(min, max); }
    AlphaKind findAlphaKind() override { return ColorSlot::findAlphaKind(colors); }

    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        // The names follow the order of the slots: noise_color1 is the face, noise_color2 the
        // mortar and noise_color3 the edge.
        const auto& [face, mortar, edge] = colors;
        // Tile, joint, softening and corner sizes are all measured after this division. With a
        // size of 25, a tile width of 4 covers 100 units of UVW.
        const Vector p = (uvw + distortion(ctx)) / size;
        // A herringbone takes just the tile width, as the length of the tile; its other side is
        // half of that.
        const std::optional<Tile> tile =
            style == herringbone ? findInHerringbone(p.x, p.y, width.tile)
                                 : pattern.find(p.x, p.y, width.getMeasure(), height.getMeasure());
        const float depth = tile ? getDepth(p, *tile) : -1;
        // Written this way round so that a NaN depth also ends as mortar.
        if (!(depth >= 0)) return getColor(ctx, mortar);
        if (softening == hard || depth >= softWidth) return getColor(ctx, face);
        return getMix(ctx, edgeAsMortar ? mortar : edge, face, getProfile(depth / softWidth));
    }

    // The distance from the tile's outline; negative outside.
    float getDepth(const Vector& p, const Tile& tile) const {
        const float seed = float(tile.seed) * 1.23f + 0.1234f;
        // An upright tile lies across the others, so its joints along x come from the height
        // settings and those along y from the width settings.
        const float x = (tile.upright ? height : width).getDepth(p.x, tile.left, tile.right, seed);
        const float y = (tile.upright ? width : height).getDepth(p.y, tile.bottom, tile.top, seed);
        // Rounding matters just where the point is within the radius of two sides at once;
        // elsewhere the nearer side decides.
        if (!hasRoundCorners || x >= cornerRadius || y >= cornerRadius) return std::min(x, y);
        // The corner is an arc about a centre one radius in from both sides. With a radius of 0.3,
        // x = y = 0.1 leaves 0.3 - 0.283 = 0.017, while x = y = 0.05 gives about -0.054 and
        // becomes mortar.
        return std::min({x, y, cornerRadius - std::hypot(cornerRadius - x, cornerRadius - y)});
    }

    // Gives the share of the face colour, where t is 0 at the outline and 1 at the inner end of
    // the soft edge.
    float getProfile(float t) const {
        switch (softening) {
        case bevelled:
            return t;
        case rounded:
            // A quarter circle, steep at the outline and level where it meets the face: t = 0.5
            // gives about 0.87.
            return std::sqrt(1 - (1 - t) * (1 - t));
        case eased:
            return smoothCurve(t);
        default:
            return 1;
        }
    }

    ColorSlot colors[3];
    bool edgeAsMortar, hasRoundCorners;
    int style, softening;
    float size, softWidth, cornerRadius;
    TileAxis width, height;
    Distortion distortion;
    CharString patternText;
    TilePattern pattern;
};

} // namespace

KeloPluginDesc& texOstrelTile() {
    static PluginType<TexOstrelTile> type("TexOstrelTile", 201112011, {TextureInterface::ID});
    return type;
}
