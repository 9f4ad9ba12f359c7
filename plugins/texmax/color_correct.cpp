// A colour that passes five stages, each with a switch of its own: preparation, changes in HSL and in HSV,
// new channels from any of these, and a finish.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/color_models.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"

#include <kelo/library.h>

using namespace KUtils;

int writeColorCorrectForGpu(GpuText&);

namespace {

// Alpha goes through f like the three colour channels, so a clamp or a gamma given to this reaches
// it too.
template<class Function> AColor mapChannels(const AColor& c, Function f) {
    return {f(c.color.r), f(c.color.g), f(c.color.b), f(c.alpha)};
}

// Limits the channels to min..max and, if asked, stretches that range to 0..1. While the switch is
// off the colour passes unchanged.
struct Clamp {
    AColor operator()(const AColor& c) const {
        if (!on) return c;
        return mapChannels(c, [this](float x) {
            // A NaN fails the comparison and becomes min. The upper limit is applied last, so max
            // wins should min be the larger.
            x = std::min(x > min ? x : min, max);
            // With limits of 0.2 and 0.7, a value of 0.45 becomes 0.25 / 0.5 = 0.5. Equal limits
            // give 0 instead of a division by zero.
            return !normalizes ? x : max == min ? 0 : (x - min) / (max - min);
        });
    }

    bool on, normalizes;
    float min, max;
};

// The first stage. The order matters: grey or division by alpha, then gamma, inversion, contrast
// and brightness, and the clamp at the end. The call operator doesn't look at "on", so the caller
// has to.
struct Preparation {
    // Grey takes precedence over the division, as in the operator below. getTexColor and
    // findAlphaKind rely on this answer to know whether the division happens, so the two
    // conditions must change together.
    bool divides() const { return on && unmultiplies && !mono; } // by the alpha
    AColor operator()(AColor c) const {
        if (mono)
            c.color = Color(c.color.intensity());
        else if (divides() && c.alpha > 1e-6f)
            c.color /= c.alpha;
        // Alpha takes the same gamma, inversion, contrast and brightness as the colour, though it
        // was left out of the grey and the division above.
        return clamp(mapChannels(c, [this](float x) {
            if (gamma != 1) x = std::pow(x, gamma);
            if (std::isnan(x)) x = 0; // a root of negative light
            if (inverts) x = 1 - x;
            // Contrast turns about 0.5, which it leaves in place; brightness comes after it and
            // isn't scaled. With a contrast of 2 and a brightness of 0.1, 0.75 becomes 0.5 + 0.5 +
            // 0.1 = 1.1.
            return (x - 0.5f) * contrast + 0.5f + brightness;
        }));
    }

    bool on, mono, inverts, unmultiplies;
    float brightness, contrast, gamma;
    Clamp clamp;
};

// The last stage. Grey and inversion leave alpha alone, but the clamp includes it. Here too the
// caller checks "on".
struct Finish {
    AColor operator()(AColor c) const {
        if (mono) c.color = Color(c.color.intensity());
        if (inverts) c.color = Color::white() - c.color;
        return clamp(c);
    }

    bool on, mono, inverts;
    Clamp clamp;
};

// A linear change whose two numbers may come from textures, so they are evaluated anew at each
// call. With a gain of 2 and an offset of 0.1, 0.3 becomes 0.7; the defaults of 1 and 0 change
// nothing.
struct Scaling {
    void describe(Parameters& table, const char* offsetName, const char* gainName) {
        table.add(offsetName, offset.texture, 0, "Added to the channel after its gain");
        table.add(gainName, gain.texture, 1, "Multiplies the channel");
    }
    float operator()(KeloContext& ctx, float x) const { return gain(ctx) * x + offset(ctx); }

    FloatInput offset, gain;
};

// One stage for both models, used once with HSL and once with HSV. "brightness" acts on the third
// component, which is the lightness in one and the value in the other.
struct HueStage {
    // Changes the colour c. "model" is c as HSL or HSV; returned is what becomes of it.
    template<class Model> Model apply(KeloContext& ctx, Model model, AColor& c) const {
        // A stage that is off still hands the model back, because the new channels may be made
        // from it, and leaves c with its alpha as it was.
        if (!on) return model;
        // These are references into model, so the assignments below change what is converted and
        // returned. It takes a model of exactly three members with the hue first.
        auto& [h, s, third] = model;
        // std::fmod keeps the sign: 350 + 20 gives 10, but 10 - 30 gives -20 and not 340.
        h = std::fmod(h + (hueOffset + hueGain(ctx)), 360.0f);
        s = saturation(ctx, s);
        third = brightness(ctx, third);
        // The colour is built from the model alone, so the alpha that c had is not carried over.
        // The untouched one remains available as source 8 of the new channels.
        c = AColor(toRGB(model));
        return model;
    }

    bool on;
    float hueOffset;
    FloatInput hueGain; // added to the hue, in spite of its name
    Scaling saturation, brightness;
};

// Says what an output channel is made from and how it is then scaled. "source" is an index into
// the array in recombine, so the numbers in the help text must follow the order of that array.
struct NewChannel {
    void describe(Parameters& table, const char* name, const char* offsetName, const char* gainName) {
        table.add(
            name, source, 0,
            "0-red, 1-green, 2-blue, 3-alpha, 4-intensity, 5-in_red, 6-in_green, 7-in_blue, 8-in_alpha, "
            "9-in_intensity, 10-hsl_hue, 11-hsl_saturation, 12-hsl_lightness, 13-hsv_hue, "
            "14-hsv_saturation, 15-hsv_value");
        scaling.describe(table, offsetName, gainName);
    }

    int source;
    Scaling scaling;
};

// Runs the stages in the order prepare, inHSL, inHSV, recombine, finish, each on the result of the
// one before. Only recombine looks further back, to the input and to the two models.
class ColorCorrect : public WithGpuText<KeloTexture, writeColorCorrectForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("source_color", input.fallback, AColor(0, 0, 0, 0), "Source color");
        table.add("texture_map", input.texture, noDefault, "The texture being color corrected");

        table.add("preprocess", prepare.on, false, "true to enable preprocessing");
        table.add("pre_brightness", prepare.brightness, 0, "Added to the texture brightness");
        table.add("pre_contrast", prepare.contrast, 1, "Contrast");
        table.add("pre_gamma", prepare.gamma, 1, "Gamma");
        table.add("pre_mono", prepare.mono, false, "true to convert to grayscale");
        table.add("pre_invert", prepare.inverts, false, "true to invert the input color");
        table.add("pre_unmult_alpha", prepare.unmultiplies, false, "true to unmultiply alpha");
        table.add("pre_clamp", prepare.clamp.on, false, "true to clamp the input color");
        table.add("pre_clamp_min", prepare.clamp.min, 0, "low clamp value");
        table.add("pre_clamp_max", prepare.clamp.max, 1, "high clamp value");
        table.add("pre_clamp_normalize", prepare.clamp.normalizes, false,
                  "true to normalize the clamped input to 0.0-1.0");

        table.add("hsl_on", inHSL.on, false, "true to change hue, saturation and lightness");
        table.add("hsl_hue_offset", inHSL.hueOffset, 0, "Added to the hue, in degrees");
        table.add("hsl_hue_gain", inHSL.hueGain.texture, 0, "Added to the hue too, in degrees");
        inHSL.saturation.describe(table, "hsl_saturation_offset", "hsl_saturation_gain");
        inHSL.brightness.describe(table, "hsl_lightness_offset", "hsl_lightness_gain");

        table.add("hsv_on", inHSV.on, false, "true to change hue, saturation and value");
        table.add("hsv_hue_offset", inHSV.hueOffset, 0, "Added to the hue, in degrees");
        table.add("hsv_hue_gain", inHSV.hueGain.texture, 0, "Added to the hue too, in degrees");
        inHSV.saturation.describe(table, "hsv_saturation_offset", "hsv_saturation_gain");
        inHSV.brightness.describe(table, "hsv_value_offset", "hsv_value_gain");

        table.add("rgba_on", recombines, false, "true to make each channel anew of another one");
        red.describe(table, "red_channel", "red_offset", "red_gain");
        green.describe(table, "green_channel", "green_offset", "green_gain");
        blue.describe(table, "blue_channel", "blue_offset", "blue_gain");
        alpha.describe(table, "alpha_channel", "alpha_offset", "alpha_gain");
        table.add("premultiply_new_alpha", premultiplies, false,
                  "true to multiply the new color by the new alpha");

        table.add("postprocess", finish.on, false, "true to enable postprocessing");
        table.add("post_mono", finish.mono, false, "true to convert the result to grayscale");
        table.add("post_invert", finish.inverts, false, "true to invert the resulting color");
        table.add("post_clamp", finish.clamp.on, false, "true to clamp the result");
        table.add("post_clamp_min", finish.clamp.min, 0, "low clamp value");
        table.add("post_clamp_max", finish.clamp.max, 1, "high clamp value");
        table.add("post_clamp_normalize", finish.clamp.normalizes, false,
                  "true to normalize the clamped result to 0.0-1.0");
    }

    AColor getTexColor(KeloContext& ctx) override {
        // premultiply_new_alpha has an effect only together with rgba_on, as the new alpha is made
        // in recombine.
        const bool multiplies = recombines && premultiplies;
        // Alpha counts here as soon as the new colour is multiplied by it. The "or" keeps a flag
        // that the caller has already set.
        const Temporarily byAlpha(ctx.alphaCounts, ctx.alphaCounts || multiplies);
        const auto correct = [&](const AColor& given) {
            AColor c = prepare.on ? prepare(given) : given;
            // The models are worked out even when their stages are off. hsl holds the values after
            // the HSL changes but before the HSV ones; hsv is taken from the colour that the HSL
            // stage leaves.
            const HSL hsl = inHSL.apply(ctx, toHSL(c.color), c);
            const HSV hsv = inHSV.apply(ctx, toHSV(c.color), c);
            if (recombines) c = recombine(ctx, c, given, hsl, hsv);
            return finish.on ? finish(c) : c;
        };
        // The preparation divides by alpha itself, so it gets the input as it comes.
        if (prepare.divides()) return correct(input(ctx));
        // When recombine multiplies by the new alpha, the result of correct is already final and
        // is returned directly.
        return multiplies ? correct(input.straight(ctx)) : input.changed(ctx, correct);
    }
    // Gains, offsets and contrast have no limits of their own, so no range is promised.
    void getTexColorBounds(AColor& min, AColor& max) override { Range<AColor>::unbounded().get(min, max); }
    // The gradient is that of the input; the stages don't enter into it.
    Vector getTexGradient(KeloContext& ctx) override { return input.gradient(ctx); }

private:
    // Follows the conditions of getTexColor and must be kept in step with them. The new alpha may
    // be made from any source, so nothing is claimed about it once it multiplies the colour.
    AlphaKind findAlphaKind() override {
        if (recombines && premultiplies) return AlphaKind::unknown;
        return prepare.divides() ? straightened(input.alphaKind()) : input.alphaKind();
    }
    // Hues are divided by 360 to bring them to the scale of the other sources: 180 degrees becomes
    // 0.5.
    AColor recombine(KeloContext& ctx, const AColor& c, const AColor& given, const HSL& hsl,
                     const HSV& hsv) const {
        // clang-format off
        const float sources[] = {c.color.r,     c.color.g,      c.color.b,     c.alpha,     c.color.intensity(),
                                 given.color.r, given.color.g,  given.color.b, given.alpha, given.color.intensity(),
                                 hsl.hue / 360, hsl.saturation, hsl.lightness,
                                 hsv.hue / 360, hsv.saturation, hsv.value};
        // clang-format on
        auto make = [&](const NewChannel& channel) {
            // The cast turns a negative number into a huge one, so a single test covers both ends.
            // An unknown source counts as 0, which leaves just the offset of the channel.
            return channel.scaling(ctx,
                                   size_t(channel.source) < std::size(sources) ? sources[channel.source] : 0);
        };
        // The four are made from the same old values, so none of them sees another's result. The
        // multiplication afterwards uses the new alpha, not that of c.
        AColor made{make(red), make(green), make(blue), make(alpha)};
        if (premultiplies) made.color *= made.alpha;
        return made;
    }

    ColorInput input;
    Preparation prepare;
    HueStage inHSL, inHSV;
    bool recombines, premultiplies;
    NewChannel red, green, blue, alpha;
    Finish finish;
};

} // namespace

// The description is built on the first call and stays for the rest of the program, so the
// reference remains valid.
KeloPluginDesc& colorCorrect() {
    static PluginType<ColorCorrect> type("ColorCorrect", 200905201, {TextureInterface::ID});
    return type;
}
