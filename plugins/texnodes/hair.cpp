// What hair and fur know about the strand that was hit. On other surfaces all of it is 0.

#include "plugins/common/textures/outputs.h"
#include "plugins/common/textures/texture.h"
#include "sdk/sampling/sin_random.h"

#include <kelo/library.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

// Reads strand data from the shade data of the current hit, by asking it for an interface and
// falling back to 0 where it has none. Each quantity is a plain function of the context, and these
// functions are then published in two ways: HairTexture wraps one of them as a complete texture,
// while the sampler nodes offer several as separate outputs. Nothing is kept between calls, so a
// result depends only on the context.
template<Color (HairDataInterface::*get)(KeloContext&)> AColor askHair(KeloContext& ctx) {
    auto* hair = queryInterface<HairDataInterface>(ctx.shadeData);
    return hair ? AColor((hair->*get)(ctx)) : AColor();
}
// Constants, because HairTexture takes such a function as a template argument.
constexpr auto getColor = askHair<&HairDataInterface::getHairColor>,
               getIncandescence = askHair<&HairDataInterface::getHairIncandescence>,
               getTransparency = askHair<&HairDataInterface::getHairTransparency>;

float getDistance(KeloContext& ctx) {
    auto* fur = queryInterface<FurDataInterface>(ctx.shadeData);
    return fur ? fur->getStrandDistance(ctx) : 0;
}

float getRandom(KeloContext& ctx) {
    // A random value supplied by the strand itself wins; the index is only the second choice.
    if (auto* own = queryInterface<StrandRandomInterface>(ctx.shadeData)) return own->getStrandRandom(ctx);
    auto* strands = queryInterface<StrandIndexInterface>(ctx.shadeData);
    if (!strands) return 0;
    int index = 0;
    strands->getStrandIndex(ctx, index);
    // The generator is made anew from the index on each call, so all hits on one strand get the
    // same number, whatever was shaded before.
    return float(SinRandom(index).next());
}

// A function and not a constant, since an Output is given its bounds as something to call, next to
// the function for the value.
template<class Value> Range<Value> zeroToOne() { return Range<Value>::between(0, 1); }

// The quantity is fixed at compile time, so each one becomes a plugin class of its own, without
// parameters.
template<AColor get(KeloContext&)> class HairTexture : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    AColor getTexColor(KeloContext& ctx) override { return get(ctx); }
    void getTexColorBounds(AColor& min, AColor& max) override {
        // Fixed limits, as no hit is known when bounds are asked for. Alpha is 1 in both.
        min = AColor(0, 0, 0, 1);
        max = AColor(1, 1, 1, 1);
    }
};

// Also the base of TexHairSampler, which adds its outputs to the one declared here.
class TexKeloFurSampler : public WithInterfaces<KeloPlugin> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.addOutput(
            "distance_along_strand", distance,
            "Distance along the hair strand where the intersection occurred, in the [0,1] range.");
    }

private:
    Output<float> distance{{getDistance, zeroToOne<float>}};
};

class TexHairSampler : public TexKeloFurSampler {
public:
    using TexKeloFurSampler::TexKeloFurSampler;

    void describe(Parameters& table) {
        // This describe hides the inherited one, so without the call the table would lack
        // distance_along_strand.
        TexKeloFurSampler::describe(table);
        table.addOutput("hair_color", color, "Color from hair primitive (if present)");
        table.addOutput("hair_incandescence", incandescence,
                        "Incandescence from hair primitive (if present)");
        table.addOutput("hair_transparency", transparency, "Transparency from hair primitive (if present)");
        table.addOutput("random_by_strand", random,
                        "Random by the hair strand where the intersection occurred, in the [0,1] range.");
    }

private:
    Output<AColor> color{{getColor, zeroToOne<AColor>}}, incandescence{{getIncandescence, zeroToOne<AColor>}},
        transparency{{getTransparency, zeroToOne<AColor>}};
    // Pairs the value with its bounds; a new output needs both here, and an entry in describe.
    Output<float> random{{getRandom, zeroToOne<float>}};
};

} // namespace

// The three texture nodes differ only in the function given to HairTexture and in their names and
// ids.
KeloPluginDesc& texMayaHairColor() {
    static PluginType<HairTexture<getColor>> type("TexMayaHairColor", 0x77CE7CEE, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texMayaHairIncandescence() {
    static PluginType<HairTexture<getIncandescence>> type("TexMayaHairIncandescence", 0x77CE7CEF,
                                                          {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texMayaHairTransparency() {
    static PluginType<HairTexture<getTransparency>> type("TexMayaHairTransparency", 0x77CE7CF0,
                                                         {TextureInterface::ID});
    return type;
}

// The interface list is empty here and for the hair sampler: these nodes are read through their
// outputs, not as a texture.
KeloPluginDesc& texKeloFurSampler() {
    static PluginType<TexKeloFurSampler> type("TexKeloFurSampler", 0x77CEA399, {});
    return type;
}

KeloPluginDesc& texHairSampler() {
    static PluginType<TexHairSampler> type("TexHairSampler", 0x77ECDBED, {});
    return type;
}
