// Rock: grains of two colours, where noise lies above and below a threshold.

#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// The height of noise, from 0 to 1, at which the colours meet. Noise seldom comes near 0 or 1, so ratios near
// these ends are moved towards the middle.
float getThreshold(float mixRatio) {
    // For example, ratio 0.15 becomes 0.2 here and 0.22 below, while 0.5 passes unchanged and ends
    // as 0.55.
    const float m = mixRatio <= 0.3f   ? mixRatio * 4 / 3
                    : mixRatio >= 0.7f ? (mixRatio - 0.7f) * 4 / 3 + 0.6f
                                       : mixRatio;
    return m < 0.5f ? m * 1.1f : (m - 0.5f) * 0.9f + 0.55f;
}

// Compares the height of a single noise with the threshold for mix_ratio: color1 lies above it and
// color2 below, with a band of mixed color around it as wide as diffusion.
class TexRock : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table, has3DMapping | hasWrap);
        table.add("color1_tex", color1.texture, noDefault, "The color of the first grains");
        table.add("color2_tex", color2.texture, noDefault, "The color of the second grains");
        table.add("grain_size", grainSize, 0.01f, "The size of the grains");
        table.add("diffusion", diffusion, 1, "How softly the colors meet; 0 gives sharp edges");
        table.add("mix_ratio", mixRatio, 0.5f, "How much of the rock has the second color (0 to 1)");
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        // The floor keeps a grain size of 0 or less from dividing by zero. A size of 0.01 gives 50
        // noise units per unit of uvw.
        const Vector p = uvw / (2 * std::max(grainSize, 1e-9f));
        const float above = (noise->noise({}, p.x, p.y, p.z) + 1) / 2 - getThreshold(mixRatio);
        // The share of color1 runs from 0 to 1 across the band: with diffusion 1, a height 0.2
        // above the threshold gives 0.7. With diffusion 0 the test can't hold, so the division by
        // it is never reached.
        if (std::abs(above) < diffusion / 2) return getMix(ctx, color2, color1, above / diffusion + 0.5f);
        return getColor(ctx, above < 0 ? color2 : color1);
    }
    AlphaKind findAlphaKind() override { return mix(color1.alphaKind(), color2.alphaKind()); }

    // The share in evalAt stays between 0 and 1, so no mix leaves the range of the two colors.
    void getBounds(AColor& min, AColor& max) override { (color1.bounds() | color2.bounds()).get(min, max); }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient3D(ctx, p);
    }

    ColorInput color1{AColor(0.235f, 0, 0, 1)}, color2{AColor(1, 1, 1, 1)};
    float grainSize, diffusion, mixRatio;
};

KeloPluginDesc& texRock() {
    static PluginType<TexRock> type("TexRock", 200712200, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexRock", "Rock texture plugin for Kelo", texRock)
