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
        table.add("snow_tex", snow.texture, noDefault, "The color of the snow");
        table.add("surface_tex", surface.texture, noDefault, "The color of the surface under the snow");
        table.add(
            "threshold", threshold.texture, noDefault,
            "How steeply a surface must face along Y for snow to lie on it (0 to 1); 0.5 if there is none");
        table.add("depth_decay", depthDecay.texture, noDefault,
                  "How soon the snow covers surfaces beyond the threshold; 5 if there is none");
        table.add("thickness", thickness.texture, noDefault,
                  "How much of the surface the snow covers at most (0 to 1); 1 if there is none");
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector&) override {
        const float above = ctx.normal.y - threshold(ctx), depth = above * depthDecay(ctx);
        // Both must be positive: a negative above times a negative decay would otherwise pass for
        // a depth, and the root needs a positive one. Written as a negation, the test also sends
        // NaN to the bare surface.
        if (!(above > 0 && depth > 0)) return getColor(ctx, surface);
        // The share of snow rises from 0 towards the thickness. With normal.y = 1 and the default
        // inputs, above is 0.5, depth is 2.5 and the share is 1 - 1 / (2 * 3.95 + 1), about 0.89.
        return getMix(ctx, surface, snow, thickness(ctx) * (1 - 1 / (2 * depth * std::sqrt(depth) + 1)));
    }
    AlphaKind findAlphaKind() override { return mix(snow.alphaKind(), surface.alphaKind()); }

    // A mix lies between its two colours while the thickness is from 0 to 1, so both ranges
    // together bound it.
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

// texSnow has internal linkage, so the library has to be declared in the same file.
KELO_PLUGIN_LIBRARY("TexSnow", "Snow texture plugin for Kelo", texSnow)
