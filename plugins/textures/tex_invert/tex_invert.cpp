// The negative of a texture.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/cached_texture.h"
#include "plugins/common/textures/inputs.h"

#include <kelo/library.h>

using namespace KUtils;

// Gives the negative of an input texture: white minus its color, and one minus its alpha if
// invert_alpha is set. Color and bounds both go through invert(), so they follow the same rule,
// while the gradient only changes its sign. The GPU text comes from writeInvertForGpu, which the
// class hands to its base as a template argument.
int writeInvertForGpu(GpuText&);

namespace {

class TexInvert : public WithGpuText<KeloCachedTexture, writeInvertForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("texture", input.texture, noDefault, "The texture to be inverted");
        table.add("invert_alpha", invertsAlpha, false, "true to invert the alpha too");
        table.addOutput("color", *this, "The inverted texture color");
    }

    void getTexColorBounds(AColor& min, AColor& max) override {
        const Range<AColor> given = input.bounds();
        // Inverting turns the order around: red from 0.2 to 0.7 becomes 0.8 and 0.3. An alpha that
        // isn't inverted keeps its order, so the ends are sorted again channel by channel.
        const AColor a = invert(given.min), b = invert(given.max);
        min = lesser(a, b);
        max = greater(a, b);
    }
    Vector getTexGradient(KeloContext& ctx) override { return -input.gradient(ctx); }

private:
    AlphaKind findAlphaKind() override { return invertsAlpha ? AlphaKind::unknown : input.alphaKind(); }
    AColor computeColor(KeloContext& ctx) override {
        const auto change = [this](const AColor& c) { return invert(c); };
        return invertsAlpha ? change(input(ctx)) : input.changed(ctx, change);
    }

    AColor invert(const AColor& c) const {
        // Without a texture the result is a default AColor, not the negative of one.
        return input ? AColor(Color::white() - c.color, invertsAlpha ? 1 - c.alpha : c.alpha) : AColor();
    }

    ColorInput input;
    bool invertsAlpha;
};

KeloPluginDesc& texInvert() {
    static PluginType<TexInvert> type("TexInvert", 20050418401, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexInvert", "Invert texture for Kelo", texInvert)
