// One texture from two: mixed by a third, masked, or joined by arithmetic.

#include "plugins/common/textures/blending_texture.h"
#include "plugins/texmax/formulas.h"
#include "plugins/texmax/optional_input.h"

#include <kelo/library.h>

using namespace KUtils;

// Defined in mix_gpu.cpp, so they must stay outside the unnamed namespace. WithGpuText takes them
// as template arguments.
int writeMixForGpu(GpuText&);
int writeMaskForGpu(GpuText&);

namespace {

class TexMixMax : public WithGpuText<Blending_Texture_3d, writeMixForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        Blending_Texture_3d::describe(table);
        table.add("mix_map", map.texture, AColor(0.5f, 0.5f, 0.5f, 1), "Mix amount texture");
        table.add("mix_amount", plainAmount, 0, "Mix amount");
        table.add("transition_upper", upper, 0.7f, "Transition zone - upper");
        table.add("transition_lower", lower, 0.3f, "Transition zone - lower");
        table.add("use_curve", usesCurve, 0, "If true the blend curve is used");
    }

    void frameBegin(KeloRenderer* renderer) override {
        Blending_Texture_3d::frameBegin(renderer);
        // The table gives mix_map a default colour, and amount() tells by testing map whether to
        // use the plain number instead.
        dropDefault(*this, "mix_map", map);
        colors.color1.isCutOut = isOutputOf(paramList, "mix_map", "out_transparency", "color1");
        colors.color2.isCutOut = isOutputOf(paramList, "mix_map", "out_alpha", "color2");
    }

private:
    float amount(KeloContext& ctx, bool&) override {
        if (!map) return plainAmount;
        const float m = map.alone(ctx).color.intensity();
        // The lower limit is tested first and the upper one includes its own value, so limits that
        // meet or cross give a hard step and smoothRamp never sees an empty range: with lower 0.6
        // and upper 0.2, 0.4 gives 0 and 0.6 gives 1.
        return !usesCurve ? m : m < lower ? 0 : m >= upper ? 1 : smoothRamp(m, lower, upper);
    }

    ColorInput map;
    float plainAmount, upper, lower;
    int usesCurve;
};

// Scales the colour and alpha of one texture by the brightness of another. Colour, gradient and
// bounds all go through toCover, so that inversion acts on them alike.
class TexMaskMax : public WithGpuText<KeloTexture, writeMaskForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("texture", input.texture, AColor(1, 1, 1, 1), "The base texture");
        table.add("mask", mask.texture, AColor(1, 1, 1, 1), "The mask texture");
        table.add("invert_mask", inverts, false, "true to invert the mask");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloTexture::frameBegin(renderer);
        dropDefault(*this, "mask", mask);
    }

    AColor getTexColor(KeloContext& ctx) override { return input.joinable(ctx) * getCover(ctx); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        // Inversion swaps the ends: a mask from 0.2 to 0.7 covers 0.3 to 0.8. The bounds of the
        // input are joined with its multiplied ones, so both forms of its colour fit.
        const Range<float> covers =
            mapEnds(getChannelRange(mask.bounds()), [this](float m) { return toCover(m); });
        ((input.bounds() | input.multipliedBounds()) * covers).get(min, max);
    }
    Vector getTexGradient(KeloContext& ctx) override { return input.gradient(ctx) * getCover(ctx); }

private:
    AlphaKind findAlphaKind() override { return multiplied(input.alphaKind()); }
    // Without a mask the cover stays 1 even if inversion is on; inverting the white fallback would
    // blank the texture.
    float toCover(float brightness) const { return mask && inverts ? 1 - brightness : brightness; }
    float getCover(KeloContext& ctx) const { return toCover(mask.alone(ctx).color.intensity()); }

    ColorInput input, mask{AColor(1, 1, 1, 1)};
    bool inverts;
};

// Joins two textures channel by channel. Colours and bounds share combine(), but evalGradient()
// has a switch of its own, so a new operator needs a case in both, and a look at whether its
// extremes lie at the ends of the ranges.
class TexCompMax : public CommonTexture {
public:
    using CommonTexture::CommonTexture;

    void describe(Parameters& table) {
        CommonTexture::describe(table);
        table.add("sourceA", left.texture, noDefault, "Left hand side texture.");
        table.add("sourceB", right.texture, noDefault, "Right hand side texture.");
        table.add("operator", operation, add,
                  "0:Add, 1:Subtract, 2:Difference, 3:Multiply, 4:Divide, 5:Minimum, 6:Maximum");
    }

private:
    // The numbers are those of the "operator" parameter, and isKnown() relies on add being first
    // and maximum last.
    enum Operation : int { add, subtract, difference, multiply, divide, minimum, maximum };

    bool isKnown() const { return operation >= add && operation <= maximum; }
    // Where this is false the quotient counts as a constant 1, also for 0.5 / 0, and its gradient
    // as zero. Both switches must ask it to stay in step.
    static bool hasQuotient(float a, float b) { return std::abs(a - b) >= 1e-12f && std::abs(b) >= 1e-12f; }

    float combine(float a, float b) const {
        switch (operation) {
        case add:
            return a + b;
        case subtract:
            return a - b;
        case difference:
            return std::abs(a - b);
        case multiply:
            return a * b;
        case divide:
            return hasQuotient(a, b) ? a / b : 1;
        case minimum:
            return lesser(a, b);
        case maximum:
            return greater(a, b);
        default:
            return 0;
        }
    }
    AColor combine(const AColor& a, const AColor& b) const {
        return each(a, b, [this](float x, float y) { return combine(x, y); });
    }

    AColor evalColor(KeloContext& ctx, bool& valid) override {
        // An unknown operator still gives a colour, zero, but is reported as not valid.
        valid = isKnown();
        return combine(left.joinable(ctx), right.joinable(ctx));
    }
    AlphaKind findAlphaKind() override { return multiplied(mix(left.alphaKind(), right.alphaKind())); }

    void getColorBounds(AColor& min, AColor& max) override {
        const Range<AColor> a = left.bounds(), b = right.bounds();
        ofEnds(a, b, [this](const AColor& x, const AColor& y) { return combine(x, y); }).get(min, max);
        if (operation != difference) return;
        // Where the ranges overlap, both textures can be equal.
        const auto [least, most] = a - b;
        // With a from 0.2 to 0.6 and b from 0.4 to 0.5 the ends differ by 0.1 at least, but a - b
        // runs from -0.3 to 0.2, so the minimum is max(-0.3, -0.2, 0) = 0. For ranges that lie
        // apart the gap between them remains. The maximum is at the ends in either case.
        min = greater(greater(least, -most), AColor());
    }

    Vector evalGradient(KeloContext& ctx, bool& valid) override {
        valid = isKnown();
        // The gradient is that of the brightness, so minimum and maximum choose one texture as a
        // whole here, while combine() chooses for each channel.
        const float a = left(ctx).color.intensity(), b = right(ctx).color.intensity();
        const Vector da = left.gradient(ctx), db = right.gradient(ctx);
        switch (operation) {
        case add:
            return da + db;
        case subtract:
            return da - db;
        case difference:
            return a <= b ? db - da : da - db;
        case multiply:
            return da * b + db * a;
        case divide:
            return hasQuotient(a, b) ? (da * b - db * a) / (b * b) : Vector();
        case minimum:
            return b <= a ? db : da;
        case maximum:
            return b >= a ? db : da;
        default:
            return {};
        }
    }

    ColorInput left, right;
    int operation;
};

} // namespace

KeloPluginDesc& texMix() {
    // Made at the first call; later calls return the same description.
    static PluginType<TexMixMax> type("TexMix", 2008210701, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texMaskMax() {
    static PluginType<TexMaskMax> type("TexMaskMax", 2009031701, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texCompMax() {
    static PluginType<TexCompMax> type("TexCompMax", 2009040156, {TextureInterface::ID});
    return type;
}
