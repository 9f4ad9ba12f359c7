// Leather: cells with creases between them. The alpha falls in the creases.

#include "plugins/common/textures/cells.h"
#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Mixes a cell color and a crease color by how near a point is to the edge of a cell. evalAt finds
// the two nearest spots, turns their strengths into a height and sharpens what is missing from 1
// into a depth, which sets both the mix and the alpha. The inputs are read anew for each point, so
// textures can vary the pattern across a surface.
class TexLeather : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table, hasWrap);
        table.add("cell_color_tex", cell.over.texture, noDefault,
                  "A texture that covers cell_color as far as it is opaque");
        table.add("crease_color_tex", crease.over.texture, noDefault,
                  "A texture that covers crease_color as far as it is opaque");
        table.add("cell_color", cell.plain, Color(1), "The color of the cells");
        table.add("crease_color", crease.plain, Color(0), "The color of the creases");
        table.add("cell_color_tex_mult", cell.mult, 1, "How much of cell_color_tex shows (0 to 1)");
        table.add("crease_color_tex_mult", crease.mult, 1, "How much of crease_color_tex shows (0 to 1)");
        table.add("size", size.texture, noDefault, "The size of the cells; 0.5 if there is none");
        table.add("density", density.texture, noDefault,
                  "How much of the surface the cells fill; 1 if there is none");
        table.add("spottyness", spottiness.texture, noDefault,
                  "How much the cells differ in height; 0.5 if there is none");
        table.add("randomness", randomness.texture, noDefault,
                  "How unevenly the cells are spread (0 to 1); 0.5 if there is none");
        table.add("threshold", threshold.texture, noDefault,
                  "How sharp the edges of the cells are (0 to 1); 0.83 if there is none");
        table.add("creases", creases, true, "true for creases where two cells meet");
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        const auto [first, second] =
            findNearestSpots({size(ctx), density(ctx), spottiness(ctx), randomness(ctx)}, uvw);
        // With creases the height is the difference of the two strengths. Two equal strengths, say
        // 0.6 and 0.6, give height 0, the deepest crease. Without creases, or if the second spot
        // doesn't reach the point, the strengths are added.
        const float height = creases && second.reaches ? std::abs(second.strength - first.strength)
                                                       : first.strength + second.strength;
        // The second limit is the cube of the threshold: 0.83 goes with about 0.57.
        const float edge = threshold(ctx), depth = sharpenGap(1 - height, edge, edge * edge * edge);
        // Depth 0 is pure cell color with alpha 1, depth 1 pure crease color with alpha 0.
        return AColor(mix(cell(ctx), crease(ctx), depth), 1 - depth);
    }

    void getBounds(AColor& min, AColor& max) override {
        (cell.bounds() | crease.bounds()).get(min, max);
        // The alpha comes from the depth and not from the two colors, so their bounds can't limit
        // it.
        min.alpha = 0;
        max.alpha = 1;
    }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient3D(ctx, p);
    }

    TextureOverColor cell, crease;
    FloatInput size{0.5f}, density{1}, spottiness{0.5f}, randomness{0.5f}, threshold{0.83f};
    bool creases;
};

KeloPluginDesc& texLeather() {
    static PluginType<TexLeather> type("TexLeather", 2006072901, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexLeather", "Leather Texture plugin for Kelo", texLeather)
