// A colour with its channels rewired, its hue turned or tinted, and its saturation and lightness changed.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/color_models.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/texmax/formulas.h"

#include <kelo/library.h>

using namespace KUtils;

int writeColorCorrectionForGpu(GpuText&);

namespace {

// The codes are positions in this array. Code 10, documented as zero, lies just past its end and
// gets its 0 from the range test, as do negative and unknown codes; an eleventh entry would change
// its meaning.
float pickChannel(const AColor& c, int code) {
    const auto [r, g, b] = c.color;
    const float sources[] = {r, g, b, c.alpha, 1 - r, 1 - g, 1 - b, 1 - c.alpha, c.color.intensity(), 1};
    return size_t(code) < std::size(sources) ? sources[code] : 0;
}

// The contrast is a power curve, which leaves a value of "base" as it is.
float applyCurve(float x, float brightness, float contrast, float base, float offset) {
    x *= brightness;
    return (contrast == 1 ? x : base * std::pow(x / base, 1 / contrast)) + offset;
}

// Works on one colour at a time: the channels are rewired, the result is changed as HSL, and each
// RGB channel is then lightened. Alpha takes a path of its own, straight from the input through
// its wire.
class ColorCorrection : public WithGpuText<KeloTexture, writeColorCorrectionForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        const char* const channels = "0-red, 1-green, 2-blue, 3-alpha, 4-redinv, 5-greeninv, 6-blueinv, "
                                     "7-alphainv, 8-monochrome, 9-One, 10-Zero";
        table.add("source_color", input.fallback, AColor(0, 0, 0, 0), "Source color");
        table.add("texture_map", input.texture, noDefault, "The texture being color corrected");
        // By default each channel is wired to itself.
        table.add("rewire_red", wires[0], 0, channels);
        table.add("rewire_green", wires[1], 1, channels);
        table.add("rewire_blue", wires[2], 2, channels);
        table.add("rewire_alpha", wires[3], 3, channels);
        table.add("hue_shift", hueShift, 0, "added to the color hue");
        table.add("saturation", saturation, 0, "added to the color saturation");
        table.add("hue_tint", tint, AColor(0, 0, 0, 0), "Hue tint");
        table.add("tint_strength", tintStrength, 0, "default = 0");
        table.add("brightness", brightness, 0, "default = 0.0 - value is added to the texture brightness");
        table.add("contrast", contrast, 1, "default = 1.0f");
        table.add("lightness_mode", advanced, 0, "Lightness mode (0 - standard, 1 - advanced)");
        table.add("adv_brightness", ofAll.brightness, 1, "Color multiplier");
        table.add("adv_contrast", ofAll.contrast, 1, "Color contrast");
        table.add("adv_base", ofAll.base, 1, "Contrast base");
        table.add("adv_offset", ofAll.offset, 0, "Color offset");
        table.add("adv_use_red", hasOwnCurve[0], false,
                  "true to use the red component ov the adv_rgb_* parameters");
        table.add("adv_use_green", hasOwnCurve[1], false,
                  "true to use the green component ov the adv_rgb_* parameters");
        table.add("adv_use_blue", hasOwnCurve[2], false,
                  "true to use the blue component ov the adv_rgb_* parameters");
        table.add("adv_rgb_brightness", ofEach.brightness, Color(1, 1, 1), "Color multiplier rgb");
        table.add("adv_rgb_contrast", ofEach.contrast, Color(1, 1, 1), "Color contrast rgb");
        table.add("adv_rgb_base", ofEach.base, Color(1, 1, 1), "Contrast base rgb");
        table.add("adv_rgb_offset", ofEach.offset, Color(0, 0, 0), "Color offset rgb");
    }

    // The hue of the tint is the same for the whole frame, so it is worked out once here.
    // getTexColor relies on it and would see 0 or the hue of an earlier frame without this call.
    void frameBegin(KeloRenderer* renderer) override {
        KeloTexture::frameBegin(renderer);
        tintHue = getHue(tint.color);
    }

    AColor getTexColor(KeloContext& ctx) override {
        return input.changed(ctx, [this](const AColor& given) {
            HSL hsl = toHSL(
                {pickChannel(given, wires[0]), pickChannel(given, wires[1]), pickChannel(given, wires[2])});
            hsl.saturation = saturated(hsl.saturation + saturation);
            // A strength of 0 gives the shifted hue and 1 the hue of the tint. Between them the
            // degrees are mixed as plain numbers, not along the shorter way round the circle: a
            // tint of 240 at a strength of 0.25 over a hue of 40 gives 60 + 30 = 90.
            hsl.hue = tintStrength * tintHue + (1 - tintStrength) * (hueShift + hsl.hue);
            Color c = toRGB(hsl);
            // Lightening comes after the return to RGB, so it can differ by channel. The limit to
            // 0..1 is applied after both curves, which may go beyond it in between.
            for (int i = 0; i < 3; i++) c[i] = saturated(lighten(c[i], i));
            // The wire reads the input as given, so an alpha taken from red doesn't see the new
            // hue or brightness.
            return AColor(c, pickChannel(given, wires[3]));
        });
    }
    void getTexColorBounds(AColor& min, AColor& max) override { Range<AColor>::unbounded().get(min, max); }
    // The gradient of the input, without the effect of the correction.
    Vector getTexGradient(KeloContext& ctx) override { return input.gradient(ctx); }

private:
    AlphaKind findAlphaKind() override { return input.alphaKind(); }

    // The standard mode is a straight line about 0.5: with a contrast of 2 and a brightness of
    // 0.1, 0.6 becomes 0.8. The advanced mode ignores those two numbers and uses the common curve,
    // then, where channel i has its switch on, that channel's own curve on the result.
    float lighten(float x, int i) const {
        if (!advanced) return (x - 0.5f) * contrast + 0.5f + brightness;
        x = applyCurve(x, ofAll.brightness, ofAll.contrast, ofAll.base, ofAll.offset);
        if (!hasOwnCurve[i]) return x;
        return applyCurve(x, ofEach.brightness[i], ofEach.contrast[i], ofEach.base[i], ofEach.offset[i]);
    }

    // Holds floats for the curve common to the channels and Colors for the separate ones, where
    // lighten picks the component by its index.
    template<class Value> struct Curve { Value brightness, contrast, base, offset; };

    ColorInput input;
    // In the order red, green, blue, alpha, which getTexColor counts on.
    int wires[4];
    float hueShift, saturation;
    AColor tint;
    float tintStrength, tintHue = 0;
    float brightness, contrast;
    int advanced;
    Curve<float> ofAll;
    Curve<Color> ofEach;
    bool hasOwnCurve[3];
};

} // namespace

KeloPluginDesc& colorCorrection() {
    static PluginType<ColorCorrection> type("ColorCorrection", 200808011, {TextureInterface::ID});
    return type;
}
