// Arithmetic on two colours, each with a multiplier. Every result is an output of its own; the texture's
// colour is the one that "mode" names.

#include "plugins/textures/tex_sampler/tex_acolor_op.h"
#include "plugins/common/textures/outputs.h"
#include "plugins/common/textures/texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Computes one of several operations on two scaled colors and offers each result, and single
// channels of the first color, as separate outputs. describe creates the outputs through addResult
// and addChannel, whose callbacks lead back to getColor, getBounds and getGradient with a fixed
// operation. The texture itself calls the same three methods with mode. An operation therefore
// needs matching cases in combine, combineBounds and getGradient, or its bounds and bumps won't
// fit its color.
struct Scaled {
    AColor operator()(KeloContext& ctx) const { return color.straight(ctx) * mult(ctx); }
    Range<AColor> bounds() const { return color.bounds() * mult.bounds(); }
    float intensity(KeloContext& ctx) const { return color(ctx).color.intensity(); } // without the multiplier
    // The product rule: the color's change times the multiplier, plus the multiplier's change
    // times the unscaled intensity.
    Vector gradient(KeloContext& ctx) const {
        return color.gradient(ctx) * mult(ctx) + mult.gradient(ctx) * intensity(ctx);
    }

    ColorInput color;
    FloatInput mult{1};
};

// each() takes two colors, so c is passed twice and the second value ignored. The alpha is raised
// too, but getColor then replaces it.
AColor raised(const AColor& c, float exponent) {
    return each(c, c, [=](float x, float) { return std::pow(x, exponent); });
}
AColor quotient(const AColor& a, const AColor& b) { return each(a, b, std::divides()); }

// Where the divisor's range holds 0, the quotient is unbounded.
Range<AColor> quotientBounds(const Range<AColor>& a, const Range<AColor>& b) {
    // A color used as four flags: a channel is 1 where the divisor's range holds 0. A red from -1
    // to 2 is flagged, a green from 0.5 to 2 isn't.
    const AColor nearZero =
        each(b.min, b.max, [](float low, float high) { return float(low <= 0 && high >= 0); });
    // Replaces an end of the range in the flagged channels only; the others keep the quotient
    // found from the ends.
    auto widen = [&](const AColor& end, float farthest) {
        return each(end, nearZero, [=](float x, float isOpen) { return isOpen != 0 ? farthest : x; });
    };
    const Range<AColor> ends = ofEnds(a, b, quotient);
    return {widen(ends.min, -unlimited), widen(ends.max, unlimited)};
}

AColor absolute(const AColor& c) { return greater(c, -c); }

// These operations compute the alpha just as they do red, green and blue. All others keep the alpha of
// "color_a", and takeB that of "color_b".
bool includesAlpha(int op) {
    return op == takeProductOfBoth || op == takeQuotient || op == takeMinimum || op == takeMaximum;
}

class TexAColorOp : public WithGpuText<KeloTexture, writeColorOpForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("color_a", a.color.texture, noDefault, "The first color");
        table.add("color_b", b.color.texture, noDefault, "The second color");
        table.add("mult_a", a.mult.texture, noDefault, "Multiplier for the first color");
        table.add("mult_b", b.mult.texture, noDefault, "Multiplier for the second color");
        table.add(
            "result_alpha", resultAlpha.texture, noDefault,
            "The alpha for the result; if not specified, the resulting alpha taken from the first color)");
        table.add("mode", mode, takeA,
                  "Which output should be considered as the output of the main texture (0 - result_a, 1 - "
                  "result_b, 2 - product, 3 - sum, 4 - difference, 5 - power, 6 - division, 7 - Minimum, 8 - "
                  "Maximum, 9 - absolute difference)",
                  "enum=(0:result_a;1:result_b;2:product;3:sum;4:difference;5:power;6:division;"
                  "7:minimum;8:maximum;9:absolute difference)"_hint);
        table.addOutput("product", addResult(takeProductOfBoth), "(color_a*mult_a)*(color_b*mult_b)");
        table.addOutput("division", addResult(takeQuotient), "(color_a*mult_a)/(color_b*mult_b)");
        table.addOutput("minimum", addResult(takeMinimum), "Min(color_a*mult_a , color_b*mult_b)");
        table.addOutput("maximum", addResult(takeMaximum), "Max(color_a*mult_a , color_b*mult_b)");
        table.addOutput("sum", addResult(takeSum), "(color_a*mult_a)+(color_b*mult_b)");
        table.addOutput("difference", addResult(takeDifference), "(color_a*mult_a)-(color_b*mult_b)");
        table.addOutput("result_a", addResult(takeA), "color_a*mult_a");
        table.addOutput("result_b", addResult(takeB), "color_b*mult_b");
        table.addOutput("red", addChannel(takeScaledRed), "(color_a*mult_a).r");
        table.addOutput("green", addChannel(takeScaledGreen), "(color_a*mult_a).g");
        table.addOutput("blue", addChannel(takeScaledBlue), "(color_a*mult_a).b");
        table.addOutput("alpha", addChannel(takeScaledAlpha), "(color_a*mult_a).a");
        table.addOutput("intensity", addChannel(takeScaledIntensity),
                        "mult_a*(color_a.r+color_a.g+color_a.b)/3.0");
        table.addOutput("power", addResult(takePower), "(color_a*mult_a)^mult_b");
    }

    AColor getTexColor(KeloContext& ctx) override { return getColor(ctx, mode); }
    void getTexColorBounds(AColor& min, AColor& max) override { getBounds(mode).get(min, max); }
    Vector getTexGradient(KeloContext& ctx) override { return getGradient(ctx, mode); }

private:
    AlphaKind findAlphaKind() override { return getAlphaKindOf(mode); }
    AlphaKind getAlphaKindOf(int op) const {
        const AlphaKind ofA = a.color.alphaKind(), ofB = b.color.alphaKind();
        // takeA, takePower and takeB depend on the alpha of a single color, so they don't mix in
        // the other's kind.
        return straightened(op == takeA || op == takePower ? ofA : op == takeB ? ofB : mix(ofA, ofB));
    }

    // x is the first operand, already multiplied. takeA and takeB reach the default and return it
    // as it is.
    AColor combine(KeloContext& ctx, int op, const AColor& x) const {
        switch (op) {
        case takeProductOfBoth:
            return x * b(ctx);
        case takeSum:
            return x + b(ctx);
        case takeDifference:
        // The distance is only a difference here; getColor makes it absolute at the end.
        case takeDistance:
            return x - b(ctx);
        case takePower:
            // The exponent is mult_b alone, and color_b isn't read.
            return raised(x, b.mult(ctx));
        case takeQuotient:
            return quotient(x, b(ctx));
        case takeMinimum:
            return lesser(x, b(ctx));
        case takeMaximum:
            return greater(x, b(ctx));
        default:
            return x;
        }
    }

    AColor getColor(KeloContext& ctx, int op) const {
        // takeB puts b in the place of the first operand, so its color, multiplier and alpha all
        // come from b.
        const Scaled& first = op == takeB ? b : a;
        // The color is kept without its multiplier because its alpha may be needed below.
        const AColor plain = first.color.straight(ctx);
        AColor result = combine(ctx, op, plain * first.mult(ctx));
        // A result_alpha texture wins over both other choices. Without one, an alpha of 0.5 with
        // mult_a 2 stays 0.5 for a sum, but enters a product as 1.
        result.alpha = resultAlpha.orElse(includesAlpha(op) ? result.alpha : plain.alpha)(ctx);
        return op == takeDistance ? absolute(result) : result;
    }

    Range<AColor> combineBounds(int op) const {
        const Range<AColor> x = a.bounds(), y = b.bounds();
        switch (op) {
        case takeB:
            return y;
        case takeProductOfBoth:
            return x * y;
        case takeSum:
            return x + y;
        case takeDifference:
            return x - y;
        case takeDistance:
            // A difference from -3 to 1 gives distances from 0 to 3. One from -5 to -2 gives 0 to
            // 5, which is wider than needed but still holds every value.
            return {greater((x - y).min, AColor()), greater((x - y).max, -(x - y).min)};
        case takePower:
            // The exponent's range is that of mult_b, to match combine.
            return ofEnds(x, b.mult.bounds(), raised);
        case takeQuotient:
            return quotientBounds(x, y);
        case takeMinimum:
            // The smaller of the low ends and the smaller of the high ends: 0 to 1 with 0.5 to 0.7
            // gives 0 to 0.7.
            return {lesser(x.min, y.min), lesser(x.max, y.max)};
        case takeMaximum:
            return {greater(x.min, y.min), greater(x.max, y.max)};
        default:
            return x;
        }
    }

    Range<AColor> getBounds(int op) const {
        Range<AColor> range = combineBounds(op);
        // Follows the choice of alpha in getColor: the unscaled color's alpha, unless the
        // operation includes alpha. The two must change together.
        const Range<AColor> alphas = includesAlpha(op) ? range : (op == takeB ? b : a).color.bounds();
        (resultAlpha ? resultAlpha.bounds() : Range<float>{alphas.min.alpha, alphas.max.alpha})
            .get(range.min.alpha, range.max.alpha);
        return range;
    }

    // Works on intensities, not on single channels. x and y are the scaled intensities, and da and
    // db already include the change of the multipliers.
    Vector getGradient(KeloContext& ctx, int op) const {
        const Vector da = a.gradient(ctx), db = b.gradient(ctx);
        const float plainA = a.intensity(ctx), plainB = b.intensity(ctx), x = plainA * a.mult(ctx),
                    y = plainB * b.mult(ctx);
        switch (op) {
        case takeB:
            return db;
        case takeProductOfBoth:
            return da * y + db * x;
        case takeSum:
            return da + db;
        case takeDifference:
            return da - db;
        case takeDistance:
            // The slope of an absolute value: where x is below y the difference is negative, so
            // its gradient is turned around.
            return x <= y ? db - da : da - db;
        case takePower:
            return {};
        case takeQuotient:
            // The quotient rule. Where y is 0 there is no slope to give, so the gradient is zero
            // instead of a division by zero.
            return y != 0 ? (da * y - db * x) / (y * y) : Vector();
        case takeMinimum:
            return plainB <= plainA ? db : da;
        case takeMaximum:
            return plainB >= plainA ? db : da;
        default:
            return da;
        }
    }

    // The callbacks hold this and their own copy of op, so an output doesn't depend on mode. They
    // point to this very object, so it must neither move nor go away while its outputs are in use.
    Output<AColor>& addResult(ColorOperation op) {
        auto& result = outputs.add<AColor>({[=, this](KeloContext& ctx) { return getColor(ctx, op); },
                                            [=, this] { return getBounds(op); },
                                            [=, this](KeloContext& ctx) { return getGradient(ctx, op); }});
        result.alphaKind = [=, this] { return getAlphaKindOf(op); };
        return result.withGpuText(*this, [=](GpuText& gpu) { return describeColorOperation(gpu, op); });
    }

    Output<float>& addChannel(TextureOperation channel) {
        auto read = [=](const AColor& c) {
            if (channel == takeScaledIntensity) return c.color.intensity();
            // Relies on takeScaledRed, takeScaledGreen and takeScaledBlue following each other in
            // the enum: green minus red is index 1.
            return channel == takeScaledAlpha ? c.alpha : c.color[channel - takeScaledRed];
        };
        auto bounds = [=, this] {
            const Range<AColor> colors = a.color.bounds();
            // Reading the two ends is enough, since no channel, nor the intensity, falls when the
            // color rises. The multiplier's range comes in afterwards.
            return Range<float>{read(colors.min), read(colors.max)} * a.mult.bounds();
        };
        auto gradient = [=, this](KeloContext& ctx) {
            // a.gradient follows the intensity, which alpha has no part in. Red, green and blue
            // all share that gradient.
            return channel == takeScaledAlpha ? Vector() : a.gradient(ctx);
        };
        return outputs.add<float>({[=, this](KeloContext& ctx) { return read(a(ctx)); }, bounds, gradient})
            .withGpuText(*this, [=](GpuText& gpu) { return describeColorChannel(gpu, channel); });
    }

    Scaled a, b;
    // Has no fallback number, because a missing texture means that the alpha comes from the
    // colors.
    FloatInput resultAlpha;
    // Read only for the texture's own color, bounds, gradient and alpha kind.
    int mode;
    Outputs outputs;
};

} // namespace

KeloPluginDesc& texAColorOp() {
    static PluginType<TexAColorOp> type("TexAColorOp", 2005072206, {TextureInterface::ID});
    return type;
}
