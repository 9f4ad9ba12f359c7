// Marble: one vein for every unit of v, with a soft shoulder, bent by noise.

#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Chooses between a vein color, a filler color and a mix of both by the distance from the nearest
// vein. getBend shifts v with noise, and evalAt folds the shifted v into half a sine wave and
// compares that with the vein's width. Beyond the width, diffusion sets how long the mix lasts and
// contrast how fast it rises.
class TexMarble : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table, has3DMapping | hasWrap);
        table.add("filler_color_tex", filler.texture, noDefault, "The color between the veins");
        table.add("vein_color_tex", vein.texture, noDefault, "The color of the veins");
        table.add("vein_width", veinWidth.texture, noDefault,
                  "How much of the marble the veins fill (0 to 1); 0.1 if there is none");
        table.add("diffusion", diffusion.texture, noDefault,
                  "How softly the veins end; 0.5 if there is none");
        table.add("contrast", contrast.texture, noDefault,
                  "How soon the filler has its full color beside a vein (0 to 1); 0.5 if there is none");
        table.add("amplitude", amplitude.texture, noDefault, "How far the veins bend; 1.5 if there is none");
        table.add(
            "ratio", ratio.texture, noDefault,
            "How strong the finer bends are against the next wider ones (0 to 1); 0.707 if there is none");
        table.add(
            "ripples", ripples.texture, noDefault,
            "How often the veins bend along u, v and w (as red, green and blue); once if there is none");
        table.add("depth_min", depthMin.texture, noDefault,
                  "With depth_max: their mean is the number of ever finer bends; 0 if there is none");
        table.add("depth_max", depthMax.texture, noDefault,
                  "With depth_min: their mean is the number of ever finer bends; 20 if there is none");
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        // The width stays below 1 because 1 - width is a divisor further down.
        const float width = std::min(saturated(veinWidth(ctx)), 0.99999f);
        // The sine is 0 at both ends of the fraction, so a vein runs on without a seam over whole
        // values of v. With width 0.1 it covers fractions below about 0.032 and above about 0.968.
        const float fromVein = std::sin(fraction(uvw.y + getBend(ctx, uvw)) * pi);
        // Written as a negation so that NaN ends here as vein color.
        if (!(fromVein >= width)) return getColor(ctx, vein);

        // Rescales the sine to run from 0 at the vein's edge to 1 midway between veins: 0.55 with
        // width 0.1 gives 0.5.
        const float across = (fromVein - width) / (1 - width), given = diffusion(ctx);
        const float shoulder = 4 * (std::abs(given) < 1e-5f ? 1e-5f : given);
        if (across >= shoulder) return getColor(ctx, filler);
        const float c = saturated(contrast(ctx));
        return getMix(ctx, vein, filler,
                      std::sin(across / shoulder * pi / 2) * (c + 1) + std::max(0.0f, c - 0.5f));
    }
    AlphaKind findAlphaKind() override { return mix(vein.alphaKind(), filler.alphaKind()); }

    float getBend(KeloContext& ctx, const Vector& uvw) {
        const float height = amplitude(ctx);
        // This also stops a negative or NaN amplitude, before the other noise inputs are read.
        if (!(height > 1e-5f)) return 0;
        const NoiseParams params{.gain = ratio(ctx),
                                 .lacunarity = 1.5f,
                                 .octaves = toOctaves((depthMin(ctx) + depthMax(ctx)) / 2)};
        // Each channel scales one axis, so a ripples color of 1 means half a noise unit per unit
        // of u, v or w.
        const Color scale = ripples(ctx).color * 0.5f;
        return 3 * height *
               noise->fractalNoise(params, uvw.x * scale.r, uvw.y * scale.g, uvw.z * scale.b, true);
    }

    void getBounds(AColor& min, AColor& max) override {
        // The largest share evalAt can ask for grows with contrast, so the upper bound of contrast
        // is enough. Contrast 1 gives 2.5, well past pure filler.
        const float c = saturated(contrast.bounds().max);
        mixedBounds(vein.bounds(), filler.bounds(), {0, c + 1 + std::max(0.0f, c - 0.5f)}).get(min, max);
    }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient3D(ctx, p);
    }

    ColorInput filler{AColor(1, 1, 1, 1)}, vein{AColor(0.3f, 0, 0, 1)}, ripples{AColor(1, 1, 1, 1)};
    FloatInput veinWidth{0.1f}, diffusion{0.5f}, contrast{0.5f}, amplitude{1.5f}, ratio{0.707f}, depthMin{0},
        depthMax{20};
};

KeloPluginDesc& texMarble() {
    static PluginType<TexMarble> type("TexMarble", 200712100, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexMarble", "Marble texture plugin for Kelo", texMarble)
