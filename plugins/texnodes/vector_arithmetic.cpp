// Nodes that take colours for vectors and points.

#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"
#include "plugins/texnodes/colors.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// With no transform connected, the vector or point stays as it is.
Transform transformAt(KeloContext& ctx, TextureTransformInterface* texture) {
    return texture ? texture->getTexTransform(ctx) : Transform::identity();
}

class TexVectorProduct : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("operation", operation, dotProduct,
                  "Operation (0 - No operation, 1 - Dot Product, 2 - Cross Product, 3 - Vector Matrix "
                  "Product, 4 - Point Matrix Product)");
        table.add("input1", input1.texture, noDefault, "The first vector, as red, green and blue");
        table.add("input2", input2.texture, noDefault, "The second vector, as red, green and blue");
        table.add("transform", transform, noDefault, "The matrix of operations 3 and 4");
        table.add("normalize", normalizes, false,
                  "When this is true the output vector will be normalized (in case of dot product, the input "
                  "vectors are normalized before the operation)");
        table.addOutput("color", *this, "The resulting vector, as red, green and blue");
    }

    // The point product returns first: it needs no second input, and normalizes has no effect on
    // it, since its result is a position.
    AColor getTexColor(KeloContext& ctx) override {
        const Vector a = toVector(input1(ctx));
        if (operation == pointProduct) return toColor(transformAt(ctx, transform) * a);
        const Vector b = toVector(input2(ctx));
        // Here the inputs are normalized instead of the result. (1, 0, 0) and (2, 2, 0) give
        // 0.7071; normalizing the finished (2, 2, 2) would give 0.577, as it would for every
        // positive product.
        if (operation == dotProduct && normalizes) return toColor(combine(normalize0(a), normalize0(b)));
        // Only the matrix part is applied, because a direction must not take the offset.
        const Vector result = operation == vectorProduct ? transformAt(ctx, transform).m * a : combine(a, b);
        return toColor(normalizes ? normalize0(result) : result);
    }

    void getTexColorBounds(AColor& min, AColor& max) override {
        // Uses the same combine as getTexColor, so a change to an operation reaches the bounds
        // too. What it gives for operations 3 and 4 is replaced below.
        Range<Vector> range = ofEnds(input1.bounds(), input2.bounds(), [&](const AColor& a, const AColor& b) {
            return combine(toVector(a), toVector(b));
        });
        if (operation == vectorProduct || operation == pointProduct) range = Range<Vector>::unbounded();
        // Has to come after the line above, so that a normalized operation 3 gets finite bounds
        // again. Components of a unit vector and dot products of two unit vectors stay within -1
        // and 1.
        if (normalizes && operation != pointProduct) range = Range<Vector>::between(-1, 1);
        convertEnds(range, toColor).get(min, max);
    }

private:
    // The values are the numbers that scenes store in the operation parameter, so their order must
    // stay.
    enum Operation : int { takeFirst, dotProduct, crossProduct, vectorProduct, pointProduct };

    // A dot product fills all three components. Any number that is not an operation, such as 7,
    // gives (1, 0, 0), which shows as red.
    Vector combine(const Vector& a, const Vector& b) const {
        if (operation == dotProduct) return filled<Vector>(dot(a, b));
        return operation == crossProduct ? cross(a, b) : operation == takeFirst ? a : Vector(1, 0, 0);
    }

    int operation;
    ColorInput input1, input2;
    TextureTransformInterface* transform;
    bool normalizes;
};

class TexDistanceBetween : public KeloTextureFloat {
public:
    using KeloTextureFloat::KeloTextureFloat;

    void describe(Parameters& table) {
        table.add("point1", point1.texture, noDefault, "The first point, as red, green and blue");
        table.add("point2", point2.texture, noDefault, "The second point, as red, green and blue");
        table.add("transform1", transform1, noDefault, "Moves the first point");
        table.add("transform2", transform2, noDefault, "Moves the second point");
        table.addOutput("distance", *this, "The distance between the points");
    }

    float getTexFloat(KeloContext& ctx) override {
        return length(transformAt(ctx, transform1) * toVector(point1(ctx)) -
                      transformAt(ctx, transform2) * toVector(point2(ctx)));
    }
    // The transforms can move the points arbitrarily far apart, so no finite upper end is
    // promised.
    void getTexFloatBounds(float& min, float& max) override { Range<float>::unbounded().get(min, max); }

private:
    ColorInput point1, point2;
    TextureTransformInterface *transform1, *transform2;
};

} // namespace

KeloPluginDesc& texVectorProduct() {
    static PluginType<TexVectorProduct> type("TexVectorProduct", 0x77B0E90E, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texDistanceBetween() {
    static PluginType<TexDistanceBetween> type("TexDistanceBetween", 0x77B0E971, {TextureInterface::ID});
    return type;
}
