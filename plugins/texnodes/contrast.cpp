// Pushes what lies below a pivot towards 0 and what lies above it towards 1.

#include "plugins/common/textures/cached_texture.h"
#include "plugins/common/textures/inputs.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Each side of the pivot is scaled so that rest runs from 0 at its end to 1 at the pivot, where
// both halves meet at 0.5. With pivot 0.5 and contrast 2, a value of 0.25 has rest 0.5 and gives
// 0.125, and 0.75 gives 0.875. A pivot of 0 or 1 can divide by zero; a result that is not finite
// becomes 0 or 1 by side.
float bend(double value, double contrast, double pivot) {
    const bool above = value > pivot;
    const double rest = above ? (1 - value) / (1 - pivot) : value / pivot;
    const double half = std::pow(std::pow(rest, 0.5 / (above ? pivot : 1 - pivot)), contrast) / 2;
    const float result = float(above ? 1 - half : half);
    return std::isfinite(result) ? result : above;
}

class TexMayaContrast : public KeloCachedTexture {
public:
    using KeloCachedTexture::KeloCachedTexture;

    void describe(Parameters& table) {
        table.add("value", value.texture, AColor(0, 0, 0, 1), "The color");
        table.add("contrast", contrast.texture, AColor(2, 2, 2, 1), "The contrast of each channel");
        table.add("bias", bias.texture, AColor(0.5f, 0.5f, 0.5f, 1),
                  "The value of each channel that becomes 0.5 (0 to 1)");
    }

    void getTexColorBounds(AColor& min, AColor& max) override {
        const Range<AColor> c = contrast.bounds(), b = bias.bounds();
        value.bounds().get(min, max);
        for (int i = 0; i < 3; i++) {
            float &low = min.color[i], &high = max.color[i];
            const float weakest = c.min.color[i], pivot = b.min.color[i];
            // With all three inputs fixed, the channel has one exact result. Otherwise 0 to 1
            // holds only if value and pivot stay within 0 to 1 and the contrast is not negative.
            // Both tests must come before low is overwritten.
            const bool isConstant = low == high && weakest == c.max.color[i] && pivot == b.max.color[i];
            const bool hasEnds =
                weakest >= 0 && std::min(low, pivot) >= 0 && std::max(high, b.max.color[i]) <= 1;
            low = isConstant ? bend(low, weakest, pivot) : hasEnds ? 0 : -unlimited;
            high = isConstant ? low : hasEnds ? 1 : unlimited;
        }
    }

private:
    AlphaKind findAlphaKind() override { return value.alphaKind(); }
    AColor computeColor(KeloContext& ctx) override {
        const Color c = contrast(ctx).color, b = bias(ctx).color;
        return value.changed(ctx, [&](AColor given) {
            // Contrast and bias act on each channel by itself; the alpha is not touched.
            for (int i = 0; i < 3; i++) given.color[i] = bend(given.color[i], c[i], b[i]);
            return given;
        });
    }

    ColorInput value, contrast, bias;
};

} // namespace

KeloPluginDesc& texMayaContrast() {
    static PluginType<TexMayaContrast> type("TexMayaContrast", 0x77BF3E31, {TextureInterface::ID});
    return type;
}
