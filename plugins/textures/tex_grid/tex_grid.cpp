// Lines along the whole numbers of u and v, which fade into the fill where pixels grow large.

#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Along one axis: 1 in the fill, 0 on a line. The grid is the product of both axes.
float getFill(float x, float width) { return fraction(x) >= width / 2 && fraction(x) <= 1 - width / 2; }

double getFillArea(double x, double width) { // the integral of getFill from 0 to x
    const double cells = std::floor(x);
    // Each whole cell adds 1 - width, and the clamp counts the fill passed in the last one. With
    // width 0.1 and x 2.5 that is 1.8 + 0.45 = 2.25. width may not exceed 1, or the limits of the
    // clamp would cross.
    return cells * (1 - width) + std::clamp(x - cells - width / 2, 0.0, 1 - width);
}

// The width is saturated first to keep getFillArea's clamp valid. size must not be 0, but its sign
// does not matter. A size of 1 gives 1 - width wherever x lies.
float getMeanFill(double x, double size, float width) {
    const double line = saturated(width);
    return float((getFillArea(x + size / 2, line) - getFillArea(x - size / 2, line)) / size);
}

class TexGrid : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        table.add("line_color", line.texture, noDefault, "The color of the lines; white if there is none");
        table.add("fill_color", fill.texture, noDefault,
                  "The color between the lines; black if there is none");
        table.add("u_width", uWidth.texture, 0.1f, "U Width");
        table.add("v_width", vWidth.texture, 0.1f, "V Width");
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        return getMix(ctx, line, fill, getFill(uvw.x, uWidth(ctx)) * getFill(uvw.y, vWidth(ctx)));
    }

    AColor evalAtFiltered(KeloContext& ctx, const UVWPoint& p) override {
        const float du = p.footprint.x, dv = p.footprint.y;
        // A footprint that is tiny or not a number falls back to the point value, which also keeps
        // getMeanFill from dividing by zero.
        if (!(std::abs(du * dv) >= 1e-12f)) return evalAt(ctx, p.uvw);
        // The mean over the box is the product of the means along u and v, because the pattern
        // itself is such a product.
        const float share = getMeanFill(p.uvw.x, du, uWidth(ctx)) * getMeanFill(p.uvw.y, dv, vWidth(ctx));
        return getMix(ctx, line, fill, saturated(share));
    }
    AlphaKind findAlphaKind() override { return mix(line.alphaKind(), fill.alphaKind()); }

    void getBounds(AColor& min, AColor& max) override { (line.bounds() | fill.bounds()).get(min, max); }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient(ctx, p);
    }

    ColorInput line{AColor(1, 1, 1, 1)}, fill{AColor(0, 0, 0, 1)};
    FloatInput uWidth, vWidth;
};

KeloPluginDesc& texGrid() {
    static PluginType<TexGrid> type("TexGrid", 2005051303, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexGrid", "Grid Texture plugin for Kelo", texGrid)
