// Leather: cells with creases between them. The alpha falls in the creases.

#include "plugins/common/textures/cells.h"
#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

class TexLeather : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table, hasWrap);
        table.add("cell_color_tex", cell.over.texture);
        table.add("crease_color_tex", crease.over.texture);
        table.add("cell_color", cell.plain, Color(1));
        table.add("crease_color", crease.plain, Color(0));
        table.add("cell_color_tex_mult", cell.mult, 1);
        table.add("crease_color_tex_mult", crease.mult, 1);
        table.add("size", size.texture);
        table.add("density", density.texture);
        table.add("spottyness", spottiness.texture);
        table.add("randomness", randomness.texture);
        table.add("threshold", threshold.texture);
        table.add("creases", creases, true);
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        const auto [first, second] =
            findNearestSpots({size(ctx), density(ctx), spottiness(ctx), randomness(ctx)}, uvw);
        const float height = creases && second.reaches ? std::abs(second.strength - first.strength)
                                                       : first.strength + second.strength;
        const float edge = threshold(ctx), depth = sharpenGap(1 - height, edge, edge * edge * edge);
        return AColor(mix(cell(ctx), crease(ctx), depth), 1 - depth);
    }

    void getBounds(AColor& min, AColor& max) override {
        (cell.bounds() | crease.bounds()).get(min, max);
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
