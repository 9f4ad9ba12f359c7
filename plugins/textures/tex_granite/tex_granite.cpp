// Granite: spots of three colours in a filler, with creases where two spots meet.

#include "plugins/common/textures/cells.h"
#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Blends the two nearest spots at a point with the filler. evalAt reads the inputs, lets
// findNearestSpots find the spots, turns their strengths into the weights a and b, and gives the
// filler what is left of 1. pick chooses the colour of a spot from its own chance, so a spot is
// one colour throughout for a given ratio. getBounds has to allow for the weights that evalAt can
// produce, which differ with creases.
class TexGranite : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table, has3DMapping | hasWrap);
        table.add("color1_tex", color1.texture, noDefault, "The color of most spots");
        table.add("color2_tex", color2.texture, noDefault,
                  "The color of some spots, with mix_ratio between 0 and 1");
        table.add("color3_tex", color3.texture, noDefault, "The color of some spots, with mix_ratio above 0");
        table.add("filler_color_tex", filler.texture, noDefault, "The color between the spots");
        table.add("cell_size", cellSize.texture, noDefault, "The size of the spots; 0.15 if there is none");
        table.add("density", density.texture, noDefault,
                  "How much of the surface the spots fill; 1 if there is none");
        table.add("mix_ratio", mixRatio.texture, noDefault,
                  "How many spots have another color than color1_tex (0 to 1); 0.5 if there is none");
        table.add("spottyness", spottiness.texture, noDefault,
                  "How much the spots differ in strength; 0.3 if there is none");
        table.add("randomness", randomness.texture, noDefault,
                  "How unevenly the spots are spread (0 to 1); 1 if there is none");
        table.add("threshold", threshold.texture, noDefault,
                  "How sharp the edges of the spots are (0 to 1); 0.5 if there is none");
        table.add("creases", creases, true, "true for creases where two spots meet");
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        auto [first, second] =
            findNearestSpots({cellSize(ctx), density(ctx), spottiness(ctx), randomness(ctx)}, uvw);
        // The first spot keeps only its lead over the second: strengths 0.8 and 0.6 leave 0.2 and
        // 0. Where both are equal nothing is left, and the filler shows as a crease.
        if (creases && second.reaches)
            first.strength = std::abs(std::exchange(second.strength, 0) - first.strength);

        // onset stays 0 up to a threshold of 0.5 and then jumps to the square, so 0.6 gives 0.36.
        const float edge = threshold(ctx), onset = edge > 0.5f ? edge * edge : 0;
        const float a = 1 - sharpenGap(1 - first.strength, edge, onset),
                    b = 1 - sharpenGap(1 - second.strength, edge, onset);
        const float ratio = mixRatio(ctx);
        return getMix(ctx, {{pick(first, ratio), a}, {pick(second, ratio), b}, {filler, 1 - a - b}});
    }
    AlphaKind findAlphaKind() override {
        return mix(mix(mix(color1.alphaKind(), color2.alphaKind()), color3.alphaKind()), filler.alphaKind());
    }

    // The colour of a spot. At least three quarters of the spots have color1, whatever the ratio.
    const ColorInput& pick(const Spot& spot, float ratio) const {
        // With ratio 0.2, color1 takes chances below 0.9, color3 those up to 0.95 and color2 the
        // rest. With ratio 1, color3 takes the whole last quarter and color2 appears nowhere.
        if (spot.chance < (ratio >= 0.5f ? 0.75f : 1 - ratio / 2)) return color1;
        return spot.chance < (ratio >= 0.5f ? 0.75f + ratio / 4 : 1 - ratio / 4) ? color3 : color2;
    }

    void getBounds(AColor& min, AColor& max) override {
        const Range<AColor> spots = color1.bounds() | color2.bounds() | color3.bounds(),
                            gaps = filler.bounds();
        // Without creases, overlapping spots can both weigh 1, which leaves the filler a weight of
        // -1. The result is then the sum of two spot colours less the filler, outside the range of
        // the colours themselves.
        const Range<AColor> overlap = creases ? spots : spots + spots - gaps;
        (spots | gaps | overlap).get(min, max);
    }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient3D(ctx, p);
    }

    ColorInput color1{AColor(0, 0, 0, 1)}, color2{AColor(0.549f, 0.784f, 0.392f, 1)},
        color3{AColor(0.627f, 0.824f, 0.823f, 1)}, filler{AColor(0.588f, 0.294f, 0.196f, 1)};
    FloatInput cellSize{0.15f}, density{1}, mixRatio{0.5f}, spottiness{0.3f}, randomness{1}, threshold{0.5f};
    bool creases;
};

KeloPluginDesc& texGranite() {
    static PluginType<TexGranite> type("TexGranite", 200712140, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexGranite", "Granite texture plugin for Kelo", texGranite)
