// Two normal maps and two bump maps as one normal map in tangent space.

#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/texture.h"

#include <kelo/library.h>
#include <kelo/material.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

// Adds up to four weighted directions in tangent space and encodes the sum as a colour. The sum is
// not brought back to unit length, so colours can leave the range of 0 to 1 and the bounds have to
// follow the weights.
class TexBlendBumpNormal : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("normalMap1", normals[0].map.texture, noDefault, "First tangent space normal map.");
        table.add("normalMapWeight1", normals[0].weight.texture, 1,
                  "Weight of first tangent space normal map.");
        table.add("normalMap2", normals[1].map.texture, noDefault, "Second tangent space normal map.");
        table.add("normalMapWeight2", normals[1].weight.texture, 1,
                  "Weight of second tangent space normal map.");
        table.add("bumpMap1", bumps[0].map.texture, noDefault, "First bump map.");
        table.add("bumpMapWeight1", bumps[0].weight.texture, 1, "Weight of first bump map.");
        table.add("bumpMap2", bumps[1].map.texture, noDefault, "Second bump map.");
        table.add("bumpMapWeight2", bumps[1].weight.texture, 1, "Weight of second bump map.");
        table.add("sharpen", sharpen, true, "true to give steep bumps more weight than flat ones");
    }

    AColor getTexColor(KeloContext& ctx) override {
        auto* surface = queryInterface<MappedSurface>(ctx.shadeData);
        // A surface without a mapping leaves the bumped normals unturned.
        const Matrix toMap =
            surface ? surface->getUVWTransform(ctx, defaultMapChannel).m : Matrix::identity();
        Vector sum;
        // With sharpen on, a normal with z = 0.8 and a weight of 1 counts 0.2, and one that points
        // backwards, with z = -1, counts 2.
        auto add = [&](const Vector& direction, float weight) {
            const Vector n = normalize0(direction);
            // Sharpening weighs a normal by its tilt: a flat one, with z = 1, does not count.
            sum += n * (sharpen ? weight * (1 - n.z) : weight);
        };
        // Bump maps give a change to the shading normal, so the bumped normal is built first and
        // then turned into the map's space. Normal maps are already in that space and are added as
        // they are.
        for (const Layer& bump : bumps)
            add(toMap *
                    (ctx.normal + cross(ctx.normal, getAutoBump(ctx, bump.map.texture, bumpFacingNormal, 1))),
                bump.weight(ctx));
        for (const Layer& normal : normals) {
            const Color c = normal.map(ctx).color;
            // Takes colours from 0..1 to -1..1: the flat (0.5, 0.5, 1) becomes (0, 0, 1).
            add({2 * c.r - 1, 2 * c.g - 1, 2 * c.b - 1}, normal.weight(ctx));
        }
        // Flat layers under sharpen, or weights of 0, leave nothing to encode; the result is then
        // the flat normal.
        if (sum.lengthSqr() < 1e-6f) sum = {0, 0, 1};
        return {sum.x / 2 + 0.5f, sum.y / 2 + 0.5f, sum.z / 2 + 0.5f, 1};
    }

    // The sum is no longer than the absolute weights together, doubled for sharpen since 1 - z
    // reaches 2. Four weights of 1 with sharpen give 8, a reach of 4 and bounds of -3.5 to 4.5.
    void getTexColorBounds(AColor& min, AColor& max) override {
        float longest = 0;
        for (const Layer* layers : {normals, bumps})
            for (int i = 0; i < 2; i++) {
                const auto [low, high] = layers[i].weight.bounds();
                longest += std::max(std::abs(low), std::abs(high)) * (sharpen ? 2 : 1);
            }
        // At least 1, the length of the flat normal that stands in for an empty sum.
        const Color reach(std::max(longest, 1.0f) / 2);
        min = AColor(Color(0.5f) - reach);
        max = AColor(Color(0.5f) + reach);
    }

private:
    struct Layer {
        // The flat normal as a colour, so a layer without a normal map does not tilt the result.
        ColorInput map{AColor(0.5f, 0.5f, 1, 1)};
        FloatInput weight;
    };
    Layer normals[2], bumps[2];
    bool sharpen;
};

} // namespace

// Kept out of the unnamed namespace because tex_blend.cpp lists it in the plug-in library.
KeloPluginDesc& texBlendBumpNormal() {
    static PluginType<TexBlendBumpNormal> type("TexBlendBumpNormal", 2010022401, {TextureInterface::ID});
    return type;
}
