// Arithmetic on two numbers. Every result is an output of its own; the texture's value is the sum.

#include "plugins/common/textures/outputs.h"
#include "plugins/common/textures/texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// One output as plain functions without state, from which addOutput builds the value, the bounds
// and the gradient.
struct Operation {
    float unsetB; // the second number's value while "float_b" is not set
    float (*value)(float a, float b);
    // The derivatives of the value by a and by b.
    std::pair<float, float> (*slopes)(float a, float b);
    // Null: the bounds are those of value() at the ranges' ends.
    Range<float> (*bounds)(const Range<float>& a, const Range<float>& b) = nullptr;
};

// The ends of the ranges do not bound a wave: for angles from 0 to pi the sine is 0 at both ends
// but 1 between them.
Range<float> ofWave(const Range<float>&, const Range<float>&) { return {-1, 1}; }
// The result is one of the two numbers, so it lies in one of their ranges. For 0 to 1 and 2 to 3
// this gives 0 to 3, which is wider than the minimum needs but contains it.
Range<float> ofEither(const Range<float>& a, const Range<float>& b) { return a | b; }

using Slopes = std::pair<float, float>;
// clang-format off
constexpr Operation
    product   {0, [](float a, float b) { return a * b; },              [](float a, float b) { return Slopes(b, a); }},
    ratio     {1, [](float a, float b) { return b != 0 ? a / b : 0; }, [](float a, float b) { return b != 0 ? Slopes(1 / b, -a / (b * b)) : Slopes(); }},
    sum       {0, [](float a, float b) { return a + b; },              [](float, float) { return Slopes(1, 1); }},
    difference{0, [](float a, float b) { return a - b; },              [](float, float) { return Slopes(1, -1); }},
    power     {1, [](float a, float b) { return std::pow(a, b); },     [](float, float) { return Slopes(); }},
    sine      {1, [](float a, float b) { return std::sin(a * b); },    [](float a, float b) { return Slopes(b * std::cos(a * b), a * std::cos(a * b)); }, ofWave},
    cosine    {1, [](float a, float b) { return std::cos(a * b); },    [](float a, float b) { return Slopes(-b * std::sin(a * b), -a * std::sin(a * b)); }, ofWave},
    minimum   {1, [](float a, float b) { return b <= a ? b : a; },     [](float a, float b) { return Slopes(b > a, b <= a); }, ofEither},
    maximum   {1, [](float a, float b) { return b >= a ? b : a; },     [](float a, float b) { return Slopes(b < a, b >= a); }, ofEither};
// clang-format on

class TexFloatOp : public KeloTextureFloat {
public:
    using KeloTextureFloat::KeloTextureFloat;

    void describe(Parameters& table) {
        table.add("float_a", a.texture, noDefault, "The first number");
        table.add("float_b", b.texture, noDefault, "The second number");
        table.addOutput("product", addOutput(product), "float_a*float_b");
        table.addOutput("ratio", addOutput(ratio), "float_a/float_b");
        table.addOutput("sum", addOutput(sum), "float_a+float_b");
        table.addOutput("difference", addOutput(difference), "float_a-float_b");
        table.addOutput("power", addOutput(power),
                        "The first number raised to the power of the second number");
        table.addOutput("sin", addOutput(sine), "sin(float_a*float_b)");
        table.addOutput("cos", addOutput(cosine), "cos(float_a*float_b)");
        table.addOutput("min", addOutput(minimum), "min(float_a, float_b)");
        table.addOutput("max", addOutput(maximum), "max(float_a, float_b)");
    }

    float getTexFloat(KeloContext& ctx) override { return a(ctx) + b(ctx); }
    void getTexFloatBounds(float& min, float& max) override { (a.bounds() + b.bounds()).get(min, max); }

private:
    // Binds an operation to this texture's inputs. The lambdas refer to op, which works because
    // the operations are constants of the file, and to this object, which must therefore stay in
    // place while the outputs are in use.
    Output<float>& addOutput(const Operation& op) {
        // With float_a at 3 and float_b unset, the product is 3 * 0 = 0, but the ratio is 3 / 1 =
        // 3.
        auto value = [&](KeloContext& ctx) { return op.value(a(ctx), b.orElse(op.unsetB)(ctx)); };
        auto bounds = [&] {
            const Range<float> x = a.bounds(), y = b.orElse(op.unsetB).bounds();
            // A divisor range that touches or spans zero lets the quotient grow without limit,
            // which its ends do not show: 1 / b for b from -1 to 1 is -1 and 1 there. The
            // operation is recognised by its address, so op must be ratio itself and not a copy.
            if (&op == &ratio && y.min <= 0 && y.max >= 0) return Range<float>::unbounded();
            return op.bounds ? op.bounds(x, y) : ofEnds(x, y, op.value);
        };
        auto gradient = [&](KeloContext& ctx) {
            if (&op == &ratio && !b) return Vector();
            // By the chain rule, each input's gradient counts by the slope along that input. For 6
            // / 3 the slopes are 1 / 3 and -6 / 9, so a rising divisor lowers the result.
            const auto [withA, withB] = op.slopes(a(ctx), b.orElse(op.unsetB)(ctx));
            return a.gradient(ctx) * withA + b.gradient(ctx) * withB;
        };
        return outputs.add<float>({value, bounds, gradient});
    }

    FloatInput a, b;
    Outputs outputs;
};

} // namespace

KeloPluginDesc& texFloatOp() {
    static PluginType<TexFloatOp> type("TexFloatOp", 2005072205, {});
    return type;
}
