// Nodes that calculate with colours, channel by channel.

#include "plugins/common/gpu/gpu_text.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/outputs.h"
#include "plugins/common/textures/texture.h"
#include "plugins/texnodes/colors.h"

#include <kelo/library.h>

using namespace KUtils;

// Declared outside the unnamed namespace, so that it names the function defined for the whole
// program, which Gamma takes as a template argument.
int writeGammaForGpu(GpuText&);

namespace {

class MultiplyDivide : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("color1", a.texture, noDefault, "First color");
        table.add("color2", b.texture, noDefault, "Second color");
        table.add("operation", operation, multiply, "Operation (1 - multiply, 2 - divide, 3 - power)");
        table.addOutput("color", *this, "The resulting color");
    }

    // The operands are read straight, and findAlphaKind reports the result as straightened; the
    // two have to agree.
    AColor getTexColor(KeloContext& ctx) override { return combine(a.straight(ctx), b.straight(ctx)); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        ofEnds(a.bounds(), b.bounds(), [&](const AColor& x, const AColor& y) {
            return combine(x, y);
        }).get(min, max);
        // Where the divisor's range holds 0, the quotient is unbounded.
        const Range<AColor> divisor = b.bounds();
        // Only the three colour channels are widened, since alpha is a product of covers in a
        // division too. A divisor that is 0 throughout needs no widening: combine gives 0 for it.
        for (int i = 0; i < 3 && operation == divide; i++)
            if (divisor.min.color[i] <= 0 && divisor.max.color[i] > 0)
                Range<float>::unbounded().get(min.color[i], max.color[i]);
    }

private:
    // Starts at 1 to match the parameter, so 0 is no operation and combine passes the first colour
    // through.
    enum Operation : int { multiply = 1, divide, power };

    AlphaKind findAlphaKind() override { return straightened(mix(a.alphaKind(), b.alphaKind())); }
    AColor combine(const AColor& first, const AColor& second) const {
        if (operation < multiply || operation > power) return AColor(first.color, getCover(a, first));
        const AColor combined = each(first, second, [&](float x, float y) {
            // A divisor below a millionth of the dividend gives 0, which keeps quotients of
            // positive numbers to about a million: 1 / 0.0000001 becomes 0, not ten million. A
            // negative divisor under a positive dividend falls under the same test.
            if (operation == divide) return y == 0 || y < x * 1e-6f ? 0 : x / y;
            return operation == multiply ? x * y : std::pow(x, y);
        });
        // Whatever the operation made of the alpha channel is dropped, and the covers are
        // multiplied instead.
        return AColor(combined.color, getCover(a, first) * getCover(b, second));
    }

    // White is neutral as a factor, a divisor and an exponent, so leaving the second input
    // unconnected keeps the first colour.
    ColorInput a{AColor(1, 1, 1, 1)}, b{AColor(1, 1, 1, 1)};
    int operation;
};

class Gamma : public WithGpuText<KeloTexture, writeGammaForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("input", input.texture, noDefault, "The input color");
        table.add("gamma", gamma.texture, noDefault, "Gamma values");
        table.addOutput("color", *this, "The resulting color");
    }

    AColor getTexColor(KeloContext& ctx) override {
        const AColor exponents = gamma(ctx);
        // The exponents are read once, ahead of the input, and serve all channels of this point.
        return input.changed(ctx, [&](const AColor& c) { return correct(c, exponents); });
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        // Goes through the same correct as the colour, so its special cases shape the bounds too.
        ofEnds(input.bounds(), gamma.bounds(), [this](const AColor& c, const AColor& exponents) {
            return correct(c, exponents);
        }).get(min, max);
    }

private:
    AlphaKind findAlphaKind() override { return input.alphaKind(); }
    AColor correct(const AColor& color, const AColor& gamma) const {
        const AColor corrected = each(color, gamma, [](float x, float g) {
            // A gamma near 0 would divide by zero, and a negative number to a fractional power is
            // NaN; both give 0. With gamma 1 a negative number passes unchanged. Otherwise 0.25
            // with gamma 2 becomes 0.25 to the power 1/2, which is 0.5.
            return g < 1e-6f || (x < 0 && g != 1) ? 0 : std::pow(x, 1 / g);
        });
        return AColor(corrected.color, getCover(input, color));
    }

    ColorInput input{AColor(1, 1, 1, 1)}, gamma{AColor(1, 1, 1, 1)};
};

// Adds, subtracts or averages the textures of three lists. The node's own colour is the result of the third
// list.
class TexPlusMinusAverage : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("operation", operation, sum,
                  "0 - No operation; 1 - Sum; 2 - Subtract from first; 3 - Average");
        table.add("input1D", numberList, noDefault, "The numbers");
        table.add("input2D", pairList, noDefault, "The pairs of numbers, as red and green");
        table.add("input3D", colorList, noDefault, "The colors");
        table.addOutput("output1D", output1D, "The result for the numbers");
        table.addOutput("output2D", output2D, "The result for the pairs");
        table.addOutput("output3D", output3D, "The result for the colors");
    }

    // The outputs read the collected inputs and not the parameter lists, so a changed list takes
    // effect only after this has run.
    void frameBegin(KeloRenderer* renderer) override {
        KeloTexture::frameBegin(renderer);
        collect(numberList, numbers);
        collect(pairList, pairs);
        collect(colorList, colors);
    }

    AColor getTexColor(KeloContext& ctx) override { return output3D.getTexColor(ctx); }
    void getTexColorBounds(AColor& min, AColor& max) override { output3D.getTexColorBounds(min, max); }

private:
    enum Operation : int { takeFirst, sum, subtract, average };

    // An entry without a texture still counts, as 0.
    template<class Value>
    static void collect(const std::vector<typename TextureKind<Value>::Interface*>& list,
                        std::vector<Input<Value>>& inputs) {
        // Without this the entries of earlier frames would pile up and be counted again.
        inputs.clear();
        for (auto* texture : list) inputs.push_back({{}, texture});
    }

    // read gives an input's value or its bounds.
    template<class Value, class Read> auto fold(const std::vector<Input<Value>>& inputs, Read read) const {
        // An empty list or an unknown operation yields what an unconnected input gives, 0. This
        // also keeps inputs[0] and the division below from meeting an empty list.
        if (inputs.empty() || operation < takeFirst || operation > average) return read(Input<Value>());
        auto result = read(inputs[0]);
        // Taking the first stops the loop at once. For 1, 2, 3 the sum is 6, the subtraction 1 - 2
        // - 3 = -4 and the average 6 / 3 = 2.
        for (size_t i = 1; i < inputs.size() && operation != takeFirst; i++)
            result = operation == subtract ? result - read(inputs[i]) : result + read(inputs[i]);
        return operation == average ? result * (1 / float(inputs.size())) : result;
    }

    // The two functions hold the list by reference and this node by pointer, so they see what
    // frameBegin collects later. The list must therefore be one of the node's own members,
    // refilled in place, and must outlive the output.
    template<class Value> Formula<Value> formulaOf(const std::vector<Input<Value>>& inputs) const {
        return {[&](KeloContext& ctx) {
                    return fold(inputs, [&](const Input<Value>& input) { return input(ctx); });
                },
                [&] { return fold(inputs, std::mem_fn(&Input<Value>::bounds)); }};
    }

    int operation;
    std::vector<TextureFloatInterface*> numberList;
    std::vector<TextureInterface*> pairList, colorList;
    std::vector<FloatInput> numbers;
    std::vector<ColorInput> pairs, colors;
    // Set up while the lists are still empty, which does no harm, as they are read only when a
    // value or its bounds are asked for.
    Output<float> output1D{formulaOf(numbers)};
    Output<AColor> output2D{formulaOf(pairs)}, output3D{formulaOf(colors)};
};

// Gives one of two colours, as the comparison of two numbers decides.
class TexCondition2 : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("operation", operation, equal,
                  "0 : Equal; 1 : Not equal; 2 : Greater than; 3 : Greater or equal; 4 : Less than; 5 : Less "
                  "or equal");
        table.add("first_term", first.texture, 0, "The first number");
        table.add("second_term", second.texture, 0,
                  "The second number, which the first one is compared with");
        table.add("color_if_true", ifTrue.texture, AColor(0, 0, 0, 1),
                  "The color where the comparison holds");
        table.add("color_if_false", ifFalse.texture, AColor(1, 1, 1, 1), "The color where it does not");
    }

    AColor getTexColor(KeloContext& ctx) override {
        // The two colours may differ in alpha kind, so the chosen one is converted to the kind the
        // node reports; otherwise the meaning of alpha would change with the comparison.
        return (holds(first(ctx), second(ctx)) ? ifTrue : ifFalse).as(KeloTexture::getAlphaKind(), ctx);
    }
    // The comparison can turn out differently from point to point, so the bounds span both colours
    // whatever the terms are.
    void getTexColorBounds(AColor& min, AColor& max) override {
        (ifTrue.bounds() | ifFalse.bounds()).get(min, max);
    }

private:
    enum Comparison : int { equal, notEqual, above, atLeast, below, atMost };

    AlphaKind findAlphaKind() override { return mix(ifTrue.alphaKind(), ifFalse.alphaKind()); }

    bool holds(float a, float b) const {
        // Numbers closer than this count as equal: 0.5000005 against 0.5 is equal, at least and at
        // most, but not above. Near 100 neighbouring floats are about 0.0000076 apart, so adding
        // the tolerance changes nothing there and the comparison is exact.
        constexpr float tolerance = 1e-6f;
        switch (operation) {
        case equal:
            return std::abs(a - b) < tolerance;
        case notEqual:
            return std::abs(a - b) > tolerance;
        case above:
            return a - tolerance > b;
        case atLeast:
            return a + tolerance >= b;
        case below:
            return a + tolerance < b;
        case atMost:
            return a - tolerance <= b;
        default:
            // An unknown operation never holds, so the node shows color_if_false.
            return false;
        }
    }

    int operation;
    FloatInput first, second;
    ColorInput ifTrue, ifFalse;
};

} // namespace

KeloPluginDesc& mayaMultiplyDivide() {
    // Made on the first call and kept, so the returned reference stays valid.
    static PluginType<MultiplyDivide> type("MayaMultiplyDivide", 0x77923E46, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& mayaGamma() {
    static PluginType<Gamma> type("MayaGamma", 0x77923E47, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texPlusMinusAverage() {
    static PluginType<TexPlusMinusAverage> type("TexPlusMinusAverage", 0x77BF3A49, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texCondition2() {
    static PluginType<TexCondition2> type("TexCondition2", 0x77BF3B11, {TextureInterface::ID});
    return type;
}
