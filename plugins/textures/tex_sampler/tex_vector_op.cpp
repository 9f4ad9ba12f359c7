// Arithmetic on two vectors, each with a multiplier. Every result is an output of its own; the texture's
// vector is the sum.

#include "plugins/common/textures/outputs.h"
#include "plugins/common/textures/texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// A vector input times its multiplier. The formulas below refer to such an object instead of
// copying it, so it must outlive them; TexVectorOp keeps both of its own as members.
struct Scaled {
    Vector operator()(KeloContext& ctx) const { return vector(ctx) * mult(ctx); }
    Range<Vector> bounds() const { return vector.bounds() * mult.bounds(); }
    // size: what the multiplier scales, the vector's length or one of its components
    Vector gradient(KeloContext& ctx, float size) const {
        // The product rule: for a component of 3 with a multiplier of 2, the vector's gradient
        // counts twice and the multiplier's three times.
        return vector.gradient(ctx) * mult(ctx) + mult.gradient(ctx) * size;
    }
    // One gradient has to serve three components here, so the length of the vector is taken as the
    // size.
    Vector gradient(KeloContext& ctx) const { return gradient(ctx, vector(ctx).length()); }

    VectorInput vector;
    FloatInput mult{1};
};

Formula<Vector> resultOf(const Scaled& a) {
    return {std::cref(a), [&] { return a.bounds(); }, [&](KeloContext& ctx) { return a.gradient(ctx); }};
}

// The component is taken after the scaling, so the outputs x, y and z include mult_a: the vector
// (1, 2, 3) with a multiplier of 2 gives y = 4. i is captured by value because the parameter ends
// with this call.
Formula<float> componentOf(const Scaled& a, int i) {
    return {[&, i](KeloContext& ctx) { return a(ctx)[i]; },
            [&, i] {
                const Range<Vector> all = a.bounds();
                return Range<float>{all.min[i], all.max[i]};
            },
            [&, i](KeloContext& ctx) { return a.gradient(ctx, a.vector(ctx)[i]); }};
}

// op: std::plus or std::minus
template<class Op> Formula<Vector> sumOf(const Scaled& a, const Scaled& b, Op op) {
    // The gradient of a sum or difference is the sum or difference of the gradients, so the same
    // op serves all three parts.
    return {[&, op](KeloContext& ctx) { return op(a(ctx), b(ctx)); },
            [&, op] { return op(a.bounds(), b.bounds()); },
            [&, op](KeloContext& ctx) { return op(a.gradient(ctx), b.gradient(ctx)); }};
}

// The bounds come from the lowest and the highest corner of each vector's range alone: with mixed signs they
// can be too narrow.
template<class Value>
Formula<Value> productOf(const Scaled& a, const Scaled& b, Value op(const Vector&, const Vector&)) {
    // Value follows from what op returns: float for dot, Vector for cross. The formula has a value
    // and bounds but names no gradient.
    return {[&, op](KeloContext& ctx) { return op(a(ctx), b(ctx)); },
            [&, op] {
                // Both multipliers can be drawn out of either product, so the vectors' bounds are
                // taken without them and scaled afterwards: with multipliers of 3 and 0.5, a dot
                // product of 2 becomes 2 * 1.5 = 3.
                return ofEnds(a.vector.bounds(), b.vector.bounds(), op) * (a.mult.bounds() * b.mult.bounds());
            }};
}

class TexVectorOp : public WithInterfaces<KeloPlugin, TextureVectorInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.add("vector_a", a.vector.texture, noDefault, "The first vector");
        table.add("vector_b", b.vector.texture, noDefault, "The second vector");
        table.add("mult_a", a.mult.texture, noDefault, "Multiplier for the first vector");
        table.add("mult_b", b.mult.texture, noDefault, "Multiplier for the second vector");
        table.addOutput("dot_product", outputs.add(productOf(a, b, dot)), "The dot product");
        table.addOutput("cross_product", outputs.add(productOf(a, b, cross)), "The cross product");
        table.addOutput("sum", outputs.add(sumOf(a, b, std::plus())), "The sum");
        table.addOutput("difference", outputs.add(sumOf(a, b, std::minus())), "The difference");
        table.addOutput("result_a", outputs.add(resultOf(a)), "The first vector times the first multiplier");
        table.addOutput("result_b", outputs.add(resultOf(b)),
                        "The second vector times the second multiplier");
        table.addOutput("x", outputs.add(componentOf(a, 0)), "The x-component of the first vector");
        table.addOutput("y", outputs.add(componentOf(a, 1)), "The y-component of the first vector");
        table.addOutput("z", outputs.add(componentOf(a, 2)), "The z-component of the first vector");
    }

    Vector getTexVector(KeloContext& ctx) override { return a(ctx) + b(ctx); }
    void getTexVectorBounds(Vector& min, Vector& max) override { (a.bounds() + b.bounds()).get(min, max); }

private:
    Scaled a, b;
    Outputs outputs;
};

} // namespace

KeloPluginDesc& texVectorOp() {
    static PluginType<TexVectorOp> type("TexVectorOp", 2005072202, {});
    return type;
}
