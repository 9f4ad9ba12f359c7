// Snow on what faces along y: the more, the further the normal is turned that way.

#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

class TexSnow : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table, has3DMapping | hasWrap);
        table.add("snow_tex", snow.texture);
        table.add("surface_tex", surface.texture);
        table.add("threshold", threshold.texture);
        table.add("depth_decay", depthDecay.texture);
        table.add("thickness", thickness.texture);
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector&) override {
        const float above = ctx.normal.y - threshold(ctx), depth = above * depthDecay(ctx);
        if (!(above > 0 && depth > 0)) return surface(ctx);
        return mix(surface(ctx), snow(ctx), thickness(ctx) * (1 - 1 / (2 * depth * std::sqrt(depth) + 1)));
    }

    void getBounds(AColor& min, AColor& max) override { (snow.bounds() | surface.bounds()).get(min, max); }
    Vector evalUVWGradient(KeloContext&, const UVWPoint&) override { return {}; }

    ColorInput snow{AColor(1, 1, 1, 1)}, surface{AColor(0.5f, 0, 0, 1)};
    FloatInput threshold{0.5f}, depthDecay{5}, thickness{1};
};

KeloPluginDesc& texSnow() {
    static PluginType<TexSnow> type("TexSnow", 200801120, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexSnow", "Snow texture plugin for Kelo", texSnow)
