// Nodes that give one value in another form.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/spectrum.h"
#include "plugins/common/textures/common_texture.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"
#include "plugins/texnodes/colors.h"
#include "sdk/types/value_functions.h"

#include <kelo/library.h>

using namespace KUtils;

// Declared outside the unnamed namespace so that it names the function defined in
// conversions_gpu.cpp; the class below takes it as a template argument.
int writeHSVForGpu(GpuText&);

namespace {

class TexRGBToHSV : public WithGpuText<KeloTexture, writeHSVForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("inRgb", input.texture, noDefault, "The color");
        table.addOutput("color", *this, "Hue in degrees, saturation and value, as red, green and blue");
    }

    // Reads the colour free of its alpha, since a colour multiplied by alpha would have its value
    // darkened along with it.
    AColor getTexColor(KeloContext& ctx) override { return toHSVChannels(input.straight(ctx)); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        input.bounds().get(min, max);
        // The value is the largest channel, so its bounds are the largest channels of both ends:
        // (0.1, 0.2, 0.3) to (0.5, 0.9, 0.4) gives 0.3 to 0.9. Hue can lie anywhere from 0 to 360.
        // Saturation stays within 0 to 1 only while no channel is negative, which isProper tests.
        const bool isConstant = min == max, isProper = min.color == greater(min, AColor()).color;
        const float least = min.color.maxComponentValue(), most = max.color.maxComponentValue();
        const float saturation = isProper ? 1 : unlimited;
        min = isConstant ? toHSVChannels(min) : AColor(0, isProper ? 0 : -unlimited, least, min.alpha);
        // For a constant input min already holds the converted colour here, so it is copied and
        // not converted again.
        max = isConstant ? min : AColor(360, saturation, most, max.alpha);
    }

private:
    // The colour is read with straight(), so the kind reported here must be that of the
    // straightened input.
    AlphaKind findAlphaKind() override { return straightened(input.alphaKind()); }

    ColorInput input;
};

class TexHSVToRGB : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("inHsv", input.texture, noDefault,
                  "Hue in degrees, saturation and value, as red, green and blue");
        table.addOutput("color", *this, "The resulting color");
    }

    AColor getTexColor(KeloContext& ctx) override { return fromHSVChannels(input.straight(ctx)); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        input.bounds().get(min, max);
        // Both converted ends are built before get() writes to min and max, so overwriting the
        // arguments does no harm.
        if (min == max) return Range<AColor>{fromHSVChannels(min), fromHSVChannels(min)}.get(min, max);
        // A channel lies between value * (1 - saturation) and the value itself. For values 0.5 to
        // 0.8 and saturations 0.25 to 0.5, grey is 0.5 to 0.75; joined with 1 it is 0.5 to 1, and
        // the product is 0.25 to 0.8.
        const Range<float> values{min.color.b, max.color.b}, grey{1 - max.color.g, 1 - min.color.g},
            whole{1, 1};
        const auto [least, most] = values * (grey | whole);
        // One pair of limits serves all three channels, because the hue decides which channel is
        // the largest. The alpha bounds stay those of the input.
        min.color = Color(least);
        max.color = Color(most);
    }

private:
    AlphaKind findAlphaKind() override { return straightened(input.alphaKind()); }

    ColorInput input;
};

class TexVectorToColor : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("input", input.texture, noDefault, "The vector");
        table.addOutput("color", *this, "The vector as red, green and blue");
    }

    // The alpha of the result is 1, as a vector has none to pass on.
    AColor getTexColor(KeloContext& ctx) override { return toColor(input(ctx)); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        convertEnds(input.bounds(), toColor).get(min, max);
    }

private:
    VectorInput input;
};

class TexLuminance : public KeloTextureFloat {
public:
    using KeloTextureFloat::KeloTextureFloat;

    void describe(Parameters& table) {
        table.add("input", input.texture, noDefault, "The color");
        table.addOutput("luminance", *this, "The brightness of the color");
    }

    float getTexFloat(KeloContext& ctx) override { return convert(input(ctx)); }
    // Luminance is a weighted sum with positive weights, so it rises with each channel and the
    // converted ends of the input's bounds are the bounds of the result.
    void getTexFloatBounds(float& min, float& max) override {
        convertEnds(input.bounds(), convert).get(min, max);
    }

private:
    static float convert(const AColor& c) { return luminance(c.color); }

    ColorInput input;
};

// Joins the colour of one input with the number of another as its alpha. The colour's own alpha is
// taken out first and then dropped.
class TexColorAndAlpha : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("color_input", color.texture, noDefault, "The color");
        table.add("alpha_input", alpha.texture, noDefault, "The alpha; 1 if there is none");
    }

    AColor getTexColor(KeloContext& ctx) override { return AColor(color.straight(ctx).color, alpha(ctx)); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        color.bounds().get(min, max);
        // Replaces the alpha bounds that came with the colour, just as getTexColor replaces the
        // alpha itself.
        alpha.bounds().get(min.alpha, max.alpha);
    }
    // One gradient has to stand for both inputs: the colour's if there is a colour, and the
    // alpha's only without one.
    Vector getTexGradient(KeloContext& ctx) override {
        return color ? color.gradient(ctx) : alpha.gradient(ctx);
    }

private:
    AlphaKind findAlphaKind() override { return straightened(color.alphaKind()); }

    ColorInput color;
    // Without a texture the alpha is 1, so the colour comes out opaque.
    FloatInput alpha{1};
};

class FloatToTex : public KeloTextureFloat {
public:
    using KeloTextureFloat::KeloTextureFloat;

    void describe(Parameters& table) { table.add("input", input.texture, 0, "The number that is passed on"); }

    float getTexFloat(KeloContext& ctx) override { return input(ctx); }
    // The number passes through unchanged, so the input's bounds hold as they are.
    void getTexFloatBounds(float& min, float& max) override { input.bounds().get(min, max); }

private:
    FloatInput input;
};

class TexMayaConversion : public KeloTextureFloat {
public:
    using KeloTextureFloat::KeloTextureFloat;

    void describe(Parameters& table) {
        table.add("input", input.texture, noDefault, "The number");
        table.add("conversion_factor", factor, 1, "Multiplies the number");
        table.addOutput("output", *this, "The resulting number");
    }

    float getTexFloat(KeloContext& ctx) override { return input(ctx) * factor; }
    // The bounds take the same factor as the number: an input from 2 to 5 with factor 0.1 gives
    // 0.2 to 0.5.
    void getTexFloatBounds(float& min, float& max) override { (input.bounds() * factor).get(min, max); }

private:
    FloatInput input;
    float factor;
};

class TransformToTex : public WithInterfaces<KeloPlugin, TextureTransformInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.add("input", input, Transform::identity(), "The transform that is passed on");
    }

    // The input is used without a test for null; describe gives it the identity transform as its
    // default.
    Transform getTexTransform(KeloContext& ctx) override { return input->getTexTransform(ctx); }

private:
    TextureTransformInterface* input;
};

class TexUVWGenToTexture : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("input", input, UVWGenInterface::ID,
                  "The uvw generator whose coordinates become red, green and blue");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloTexture::frameBegin(renderer);
        // Looked up anew in each frameBegin, so that getTexColor need not search for the interface
        // at every sample. It stays null if the input offers no generator.
        generator = getUVWGen(input);
    }

    AColor getTexColor(KeloContext& ctx) override {
        // Starts as false without a generator, and getUVW can change it for a point that has no
        // coordinates. In both cases the result is the zero vector, which is opaque black.
        bool valid = generator;
        const Vector uvw = generator ? generator->getUVW(ctx, valid) : Vector();
        return toColor(valid ? uvw : Vector());
    }
    // Coordinates can be any numbers, negative ones too, so no narrower bounds can be promised.
    void getTexColorBounds(AColor& min, AColor& max) override { Range<AColor>::unbounded().get(min, max); }

private:
    PluginBase* input;
    UVWGenInterface* generator = nullptr;
};

// The colour of a glowing body. Its temperature in kelvin is the input's brightness times "temperature".
class TexTemperatureToColor : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("input", input.texture, noDefault,
                  "Its brightness is the temperature; black if there is none");
        table.add("temperature", temperature, 1, "Multiplies the brightness, to give kelvin");
        table.addOutput("color", *this, "The resulting color");
    }

    AColor getTexColor(KeloContext& ctx) override { return glow(input(ctx)); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        convertEnds(input.bounds(), [&](const AColor& c) { return glow(c); }).get(min, max);
    }
    Vector getTexGradient(KeloContext& ctx) override { return input.gradient(ctx); }

private:
    // A brightness of 0.65 with temperature 10000 asks for 6500 kelvin; anything under 1000 is
    // raised to 1000. Dividing by the largest channel brings that channel to 1, so the temperature
    // sets the tint and not the strength of the light. The input's alpha is kept.
    AColor glow(const AColor& c) const {
        if (!input) return {0, 0, 0, 1};
        const Color color = blackbodyColor(std::max(1000.0f, c.color.intensity() * temperature));
        return AColor(makeValid(color / color.maxComponentValue()), c.alpha);
    }

    ColorInput input;
    float temperature;
};

} // namespace

// The description is built on the first call and lives until the program ends, so callers can keep
// the reference. The functions below work the same way.
KeloPluginDesc& texRGBToHSV() {
    static PluginType<TexRGBToHSV> type("TexRGBToHSV", 0x77B09575, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texHSVToRGB() {
    static PluginType<TexHSVToRGB> type("TexHSVToRGB", 0x77B09576, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texVectorToColor() {
    static PluginType<TexVectorToColor> type("TexVectorToColor", 0x77B0E90F, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texLuminance() {
    static PluginType<TexLuminance> type("TexLuminance", 0x77BFB681, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texColorAndAlpha() {
    static PluginType<TexColorAndAlpha> type("TexColorAndAlpha", 0x77C074BD, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& floatToTex() {
    static PluginType<FloatToTex> type("FloatToTex", 0x77BF3A4A, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texMayaConversion() {
    static PluginType<TexMayaConversion> type("TexMayaConversion", 0x77CECC39, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& transformToTex() {
    static PluginType<TransformToTex> type("TransformToTex", 0x77CE7C93, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texUVWGenToTexture() {
    static PluginType<TexUVWGenToTexture> type("TexUVWGenToTexture", 0x77BF3B12, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texTemperatureToColor() {
    static PluginType<TexTemperatureToColor> type("TexTemperatureToColor", 0x77CFB56D,
                                                  {TextureInterface::ID});
    return type;
}
