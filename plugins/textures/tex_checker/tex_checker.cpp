// A board of two colours: squares half a uv unit wide, which fade into their mean where pixels grow large.

#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

using namespace KUtils;

int writeCheckerForGpu(GpuText&);

namespace {

// The board is the product of two square waves, and so is its mean over a box.
float getWave(double x) { return std::fmod(std::floor(x), 2) == 0 ? 1 : -1; }

double getWaveArea(double x) { // the integral of getWave from 0 to x
    const double rest = x - 2 * std::floor(x / 2);
    return rest < 1 ? rest : 2 - rest;
}

double getMeanWave(double x, double radius) {
    return (getWaveArea(x + radius) - getWaveArea(x - radius)) / (2 * radius);
}

// The share of white: at a point, where it is 0 or 1, or on average over a pixel.
float getWhite(const UVWPoint& p) {
    const double u = 2.0 * pastRounding(p.uvw.x), v = 2.0 * pastRounding(p.uvw.y);
    const double du = p.footprint.x, dv = p.footprint.y;
    if (!(std::abs(4 * du * dv) >= 1e-12)) return (1 + getWave(u) * getWave(v)) / 2;
    return float(1 + getMeanWave(u, du) * getMeanWave(v, dv)) / 2;
}

class TexChecker : public WithGpuText<MappedTexture, writeCheckerForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        table.add("white_color", white.texture, AColor(1, 1, 1, 1), "The white checker color");
        table.add("black_color", black.texture, AColor(0, 0, 0, 0), "The black checker color");
        table.add("contrast", contrast.texture, 1, "Contrast value");
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        return evalShare(ctx, getWhite({uvw, {}}));
    }
    AColor evalAtFiltered(KeloContext& ctx, const UVWPoint& p) override {
        return evalShare(ctx, getWhite(p));
    }

    AColor evalShare(KeloContext& ctx, float share) {
        return getMix(ctx, black, white, share + (1 - contrast(ctx)) * (0.5f - share));
    }
    AlphaKind findAlphaKind() override { return mix(black.alphaKind(), white.alphaKind()); }

    void getBounds(AColor& min, AColor& max) override {
        const auto [low, high] = contrast.bounds();
        const float reach = std::max(std::abs(low), std::abs(high)) / 2;
        mixedBounds(black.bounds(), white.bounds(), {0.5f - reach, 0.5f + reach}).get(min, max);
    }

    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        constexpr float wholeSlope = 100; // getIntensityGradient gives a hundredth
        return getIntensityGradient(ctx, p) * wholeSlope;
    }

    ColorInput white, black;
    FloatInput contrast;
};

KeloPluginDesc& texChecker() {
    static PluginType<TexChecker> type("TexChecker", 2004110502, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexChecker", "Checker-board Texture plugin for Kelo", texChecker)
