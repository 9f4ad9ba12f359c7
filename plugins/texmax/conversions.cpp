// Textures that turn the values of others into other values: colours into numbers and back, one channel into
// another, stored colours into light.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/texmax/formulas.h"
#include "plugins/texmax/optional_input.h"

#include <kelo/library.h>

using namespace KUtils;

// Six textures each read one or two inputs at the shading point, put the values through a small
// formula and derive their bounds from the bounds of those inputs. The describe methods tie named
// scene parameters to members, and evaluation relies on those members being filled. Textures that
// pass on or combine an alpha override findAlphaKind, so that a user of the result can tell how
// colour and alpha belong together. Two of the classes also name a function that writes them for
// the GPU engines.
int writeFloatToColorForGpu(GpuText&);
int writeGammaForGpu(GpuText&);

namespace {

class TexFloatToColor : public WithGpuText<KeloTexture, writeFloatToColorForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) { table.add("input", input.texture, 0, "The float value"); }

    AColor getTexColor(KeloContext& ctx) override { return AColor(Color(input(ctx))); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        const Range<float> given = input.bounds();
        min = AColor(Color(given.min));
        max = AColor(Color(given.max));
    }
    Vector getTexGradient(KeloContext& ctx) override { return input.gradient(ctx); }

private:
    FloatInput input;
};

class TexColorToFloat : public KeloTextureFloat {
public:
    using KeloTextureFloat::KeloTextureFloat;

    void describe(Parameters& table) { table.add("input", input.texture, noDefault, "The color value"); }

    float getTexFloat(KeloContext& ctx) override { return input(ctx).color.intensity(); }
    // The bounds hold per channel, while the result is one number, so the lowest channel of the
    // lower bound and the highest of the upper one are taken. Bounds of (0.1, 0.2, 0.3) and (0.5,
    // 0.9, 0.4) give 0.1 to 0.9.
    void getTexFloatBounds(float& min, float& max) override { getChannelRange(input.bounds()).get(min, max); }
    Vector getTexGradient(KeloContext& ctx) override { return input.gradient(ctx); }

private:
    ColorInput input;
};

class ColorTextureToMono : public KeloTextureFloat {
public:
    using KeloTextureFloat::KeloTextureFloat;

    void describe(Parameters& table) {
        table.add("value", factor, 0, "Multiplies the brightness of color_texture");
        table.add("color_texture", input.texture, AColor(0, 0, 0, 0),
                  "The texture whose brightness is the result; white if there is none");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloTextureFloat::frameBegin(renderer);
        // The parameter is listed with transparent black as its default, yet a missing texture has
        // to count as white, the value that the member starts with. This call settles that for the
        // frame, before any value is read.
        dropDefault(*this, "color_texture", input);
    }

    float getTexFloat(KeloContext& ctx) override {
        // A factor of 0 gives 0 without evaluating the input, which saves the work and also holds
        // where the input would return infinity or NaN.
        return factor == 0 ? 0 : input(ctx).color.intensity() * factor;
    }
    void getTexFloatBounds(float& min, float& max) override {
        const Range<AColor> given = input.bounds();
        min = given.min.color.intensity() * factor;
        max = given.max.color.intensity() * factor;
    }

private:
    float factor;
    ColorInput input{AColor(1, 1, 1, 1)};
};

// The texture's red, green and blue are the amounts of three colours that the user chooses.
class TexRGBTint : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("texture", input.texture, AColor(1, 1, 1, 1), "The texture");
        table.add("red", red, Color(1, 0, 0), "The red color");
        table.add("green", green, Color(0, 1, 0), "The green color");
        table.add("blue", blue, Color(0, 0, 1), "The blue color");
    }

    AColor getTexColor(KeloContext& ctx) override { return tint(input(ctx)); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        // The colours in min and max serve first as the input's bounds and are read by the loop
        // below. The result is therefore gathered in a separate range and stored only after the
        // loop. The two alphas stay as the input gave them.
        input.bounds().get(min, max);
        Range<Color> tints{};
        // The order must be that of the channels, because the same index picks the tint and the
        // channel that weighs it.
        const Color* const colors[] = {&red, &green, &blue};
        for (int i = 0; i < 3; i++)
            tints = tints + Range<Color>{*colors[i], *colors[i]} * Range<float>{min.color[i], max.color[i]};
        tints.get(min.color, max.color);
    }
    Vector getTexGradient(KeloContext& ctx) override { return input.gradient(ctx); }

private:
    AlphaKind findAlphaKind() override { return input.alphaKind(); }
    AColor tint(const AColor& c) const {
        // The three weighted colours are added without a clamp, so overlapping tints can exceed 1.
        // With red set to (1, 0.5, 0), a texture value of (0.4, 0, 0) becomes (0.4, 0.2, 0).
        return AColor(red * c.color.r + green * c.color.g + blue * c.color.b, c.alpha);
    }

    ColorInput input;
    Color red, green, blue;
};

class TexRGBMultiply : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("color_a", a.texture, AColor(1, 1, 1, 1), "The first texture");
        table.add("color_b", b.texture, AColor(1, 1, 1, 1), "The second texture");
        table.add("alpha_mode", alphaMode, alphaOfBoth,
                  "Alpha mode (0 - from color_a, 1 - from color_b, 2 - multiply");
    }

    AColor getTexColor(KeloContext& ctx) override {
        // Both inputs are fetched in the alpha kind of this texture, since multiplying colours of
        // two different kinds would give a product that fits neither.
        const AlphaKind kind = KeloTexture::getAlphaKind();
        return multiply(a.as(kind, ctx), b.as(kind, ctx));
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        ofEnds(a.bounds(), b.bounds(), [this](const AColor& x, const AColor& y) {
            return multiply(x, y);
        }).get(min, max);
    }
    Vector getTexGradient(KeloContext& ctx) override {
        // This is the product rule, with intensities standing in for the colours: where b has the
        // intensity 0.8, the slope of a counts by 0.8, and the other way round.
        return a.gradient(ctx) * b(ctx).color.intensity() + b.gradient(ctx) * a(ctx).color.intensity();
    }

private:
    enum AlphaMode : int { alphaOfA, alphaOfB, alphaOfBoth };

    AlphaKind findAlphaKind() override {
        // Colours that already contain their alpha can be multiplied as they are only if the
        // alphas are multiplied too: (x * 0.5) * (y * 0.4) is x * y * 0.2. With the alpha of just
        // one input the product would contain the other alpha as well, hence the straightened
        // kind.
        const AlphaKind kind = mix(a.alphaKind(), b.alphaKind());
        return alphaMode == alphaOfBoth ? kind : straightened(kind);
    }
    AColor multiply(const AColor& x, const AColor& y) const {
        // A mode other than 0 or 1 multiplies the alphas.
        return AColor(x.color * y.color, alphaMode == alphaOfA   ? x.alpha
                                         : alphaMode == alphaOfB ? y.alpha
                                                                 : x.alpha * y.alpha);
    }

    ColorInput a, b;
    int alphaMode;
};

class TexMaxGamma : public WithGpuText<KeloTexture, writeGammaForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("input", input.texture, AColor(0.5f, 0.5f, 0.5f, 1), "The input texture");
        table.add("multiplier", multiplier, 1, "The texture multiplier");
        table.add("color_space", colorSpace, linear,
                  "The color space (0 - linear; 1 - inverse gamma; 2 - sRGB)");
        table.add("gamma", gamma, 1, "The gamma value of the texture");
    }

    AColor getTexColor(KeloContext& ctx) override {
        const auto change = [this](const AColor& c) { return decode(c); };
        // Scaling gives the same colour whether or not alpha is already multiplied in, so the
        // linear case works on the input directly. The two curves are not proportional, which is
        // why they go through the input's own method.
        return colorSpace == linear ? change(input(ctx)) : input.changed(ctx, change);
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        // A negative multiplier swaps the lower and the upper end; mapEnds puts them back in
        // order.
        mapEnds(input.bounds(), [this](const AColor& c) { return decode(c); }).get(min, max);
    }

private:
    enum ColorSpace : int { linear, inverseGamma, sRGB };

    AlphaKind findAlphaKind() override { return input.alphaKind(); }
    float decode(float stored) const {
        // The multiplier comes before the curve, so it scales the stored value and not the light:
        // with sRGB, 0.25 times 2 is decoded as 0.5 and gives about 0.214.
        const float x = stored * multiplier;
        if (colorSpace == sRGB) return x < 0.04045f ? x / 12.92f : std::pow((x + 0.055f) / 1.055f, 2.4f);
        if (colorSpace != inverseGamma || std::abs(gamma - 1) <= 1e-6f) return x;
        // With gamma 2, 0.25 becomes 0.5. Zero, negative values and NaN give 0, as a power of a
        // negative base would be NaN, and the upper limit keeps a tiny gamma from producing
        // infinity.
        return x > 0 ? std::min(std::pow(x, 1 / gamma), 1e18f) : 0;
    }
    AColor decode(const AColor& c) const {
        return {decode(c.color.r), decode(c.color.g), decode(c.color.b), c.alpha};
    }

    ColorInput input;
    float multiplier, gamma;
    int colorSpace;
};

} // namespace

KeloPluginDesc& texFloatToColor() {
    static PluginType<TexFloatToColor> type("TexFloatToColor", 2009041701, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texColorToFloat() {
    static PluginType<TexColorToFloat> type("TexColorToFloat", 2009042401, {TextureFloatInterface::ID});
    return type;
}

KeloPluginDesc& colorTextureToMono() {
    // Both interfaces are listed here, whereas TexColorToFloat lists only the one for numbers.
    static PluginType<ColorTextureToMono> type("ColorTextureToMono", 2009072801,
                                               {TextureInterface::ID, TextureFloatInterface::ID});
    return type;
}

KeloPluginDesc& texRGBTint() {
    static PluginType<TexRGBTint> type("TexRGBTintMax", 2009032301, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texRGBMultiply() {
    static PluginType<TexRGBMultiply> type("TexRGBMultiplyMax", 2009032302, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texMaxGamma() {
    static PluginType<TexMaxGamma> type("TexMaxGamma", 2012112601, {TextureInterface::ID});
    return type;
}
