// A board of two colours: squares half a uv unit wide, which fade into their mean where pixels grow large.

#include "plugins/common/library.h"
#include "plugins/common/textures/mapped_texture.h"

using namespace KUtils;

namespace {

// The board is the product of two square waves, and so is its mean over a box.
float getWave(double x) { return std::fmod(std::floor(x), 2) == 0 ? 1 : -1; }

double getWaveArea(double x) { // from 0 to x
    const double rest = x - 2 * std::floor(x / 2);
    return rest < 1 ? rest : 2 - rest;
}

double getMeanWave(double x, double radius) {
    return (getWaveArea(x + radius) - getWaveArea(x - radius)) / (2 * radius);
}

// White's share of the square, or of the pixel.
float getWhite(const Vector& uvw) { return (1 + getWave(2.0 * uvw.x) * getWave(2.0 * uvw.y)) / 2; }
float getWhite(const UVWPoint& p) {
    const double du = p.footprint.x, dv = p.footprint.y;
    if (!(std::abs(4 * du * dv) >= 1e-12)) return getWhite(p.uvw);
    return float(1 + getMeanWave(2.0 * p.uvw.x, du) * getMeanWave(2.0 * p.uvw.y, dv)) / 2;
}

class TexChecker : public MappedTexture {
public:
    explicit TexChecker(KeloPluginDesc* desc) : MappedTexture(desc, 0) {
        paramList.setParamCache("white_color", &whiteColor);
        paramList.setParamCache("black_color", &blackColor);
        paramList.setParamCache("contrast", &contrast);
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override { return getMix(ctx, getWhite(uvw)); }
    AColor evalAtFiltered(KeloContext& ctx, const UVWPoint& p) override { return getMix(ctx, getWhite(p)); }

    AColor getMix(KeloContext& ctx, float share) {
        const AColor white = whiteColor ? whiteColor->getTexColor(ctx) : AColor(1, 1, 1, 1);
        const AColor black = blackColor ? blackColor->getTexColor(ctx) : AColor();
        const float sharpness = contrast ? contrast->getTexFloat(ctx) : 1;
        const float k = share + (1 - sharpness) * (0.5f - share);
        return black * (1 - k) + white * k;
    }

    void getBounds(AColor& min, AColor& max) override {
        AColor whiteMin(1, 1, 1, 1), whiteMax = whiteMin, blackMin(0, 0, 0, 1), blackMax = blackMin;
        if (whiteColor) whiteColor->getTexColorBounds(whiteMin, whiteMax);
        if (blackColor) blackColor->getTexColorBounds(blackMin, blackMax);
        for (int i = 0; i < 3; i++) {
            min.color[i] = std::min(whiteMin.color[i], blackMin.color[i]);
            max.color[i] = std::max(whiteMax.color[i], blackMax.color[i]);
        }
        min.alpha = std::min(whiteMin.alpha, blackMin.alpha);
        max.alpha = std::max(whiteMax.alpha, blackMax.alpha);
    }

    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient(ctx, p) * 100;
    }

    TextureInterface *whiteColor = nullptr, *blackColor = nullptr;
    TextureFloatInterface* contrast = nullptr;
};

KeloPluginDesc& texChecker() {
    static PluginType<TexChecker> type("TexChecker", 2004110502, {TextureInterface::ID}, [](auto& params) {
        addMappedTextureParams(params, 0);
        params.addParamTexture("white_color", {1, 1, 1, 1}, -1, "The white checker color");
        params.addParamTexture("black_color", {0, 0, 0, 0}, -1, "The black checker color");
        params.addParamTextureFloat("contrast", 1, -1, "Contrast value");
    });
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexChecker", "Checker-board Texture plugin for Kelo", texChecker)
