// Two colours blended by any of the fractal noises, nearly every number of which a texture can scale.

#include "plugins/texmax/ostrel/fractal_noise.h"
#include "plugins/texmax/ostrel/ostrel_texture.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// For each point, evalAt distorts and scales the UVW, folds it by the chosen symmetry, and asks
// fractalNoiseValue for a number with the settings that getParams collects there. reshape then
// sends that number through the optional curve, and the result blends the two colours.
class TexOstrelNoise : public CurvedTexture {
public:
    using CurvedTexture::CurvedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table);
        // The length of colors decides how many slots are registered: two here, as noise_color1
        // and noise_color2 with their maps.
        ColorSlot::describe(table, colors);
        table.add("noise_size", size.value, 25, "noise size");
        table.add("low_tresh", low.value, 0, "default = 0.0f");
        table.add("high_tresh", high.value, 1, "default = 1.0f");
        table.add("noise_phase", phase.value, 0, "noise phase");
        table.add("noise_function", basis, int(NoiseBasis::perlin3), "noise function");
        table.add("worley_distance", metric, int(Metric::euclidean), "worley distance");
        table.add("worley_F1", weights[0].value, 1, "worley F1");
        table.add("worley_F2", weights[1].value, 0, "worley F2");
        table.add("worley_F3", weights[2].value, 0, "worley F3");
        table.add("worley_F4", weights[3].value, 0, "worley F4");
        table.add("worley_spread", spread.value, 3, "worley spread");
        table.add("fractal_type", fractal, int(Fractal::single), "fractal type");
        table.add("fractal_levels", levels.value, 3, "fractal levels");
        table.add("fractal_gain", gain.value, 5, "fractal gain");
        table.add("fractal_offset", offset.value, 0, "fractal offset");
        table.add("fractal_H", exponent.value, 0, "fractal H");
        table.add("fractal_lacunarity", lacunarity.value, 0, "fractal lacunarity");
        distortion.describe(table);
        table.add("uvw_dist", symmetry, aroundAxis, "UVW distortion");
        table.add("tex_size", size.map, noDefault, "texture for the size");
        table.add("tex_low", low.map, noDefault, "texture for low treshhold");
        table.add("tex_high", high.map, noDefault, "texture for high treshhold");
        table.add("tex_phase", phase.map, noDefault, "texture for phase");
        table.add("tex_spread", spread.map, noDefault, "texture for spread");
        table.add("tex_F1", weights[0].map, noDefault, "texture for F1");
        table.add("tex_F2", weights[1].map, noDefault, "texture for F2");
        table.add("tex_F3", weights[2].map, noDefault, "texture for F3");
        table.add("tex_F4", weights[3].map, noDefault, "texture for F4");
        table.add("tex_levels", levels.map, noDefault, "texture for fractal levels");
        table.add("tex_offset", offset.map, noDefault, "texture for fractal offset");
        table.add("tex_gain", gain.map, noDefault, "texture for fractal gain");
        table.add("tex_lacunarity", lacunarity.map, noDefault, "texture for fractal lacunarity");
        table.add("tex_exponent", exponent.map, noDefault, "texture for exponent");
        describeCurve(table);
    }

    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        // low is the noise value that becomes 0 and high the one that becomes 1, so a reversed
        // pair would turn the blend round. The swap sees the plain numbers, before low.map and
        // high.map scale them at a point.
        if (low.value > high.value) std::swap(low.value, high.value);
    }

private:
    // The values are the numbers of "uvw_dist".
    enum Symmetry : int { none, aroundAxis, aroundOrigin };

    void getBounds(AColor& min, AColor& max) override { ColorSlot::boundsOf(colors).get(min, max); }
    AlphaKind findAlphaKind() override { return ColorSlot::findAlphaKind(colors); }

    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        // The distortion is added before the division, so its strength is in UVW units and not in
        // units of the noise. With a size of 25, a UVW of 50 reads the noise at 2.
        Vector p = (uvw + distortion(ctx)) / size(ctx);
        // Points at one distance from the z axis and one height share a value, which gives rings:
        // (3, 4, 5) is read at (5, 0, 5).
        if (symmetry == aroundAxis) p = {std::hypot(p.x, p.y), 0, p.z};
        // Keeps just the distance from the origin, which gives shells: (2, 3, 6) is read at (7, 0,
        // 0).
        if (symmetry == aroundOrigin) p = {p.length(), 0, 0};
        // reshape has to come between the noise and the blend: it publishes the value as
        // curve_output and may return curve_input in its place.
        const float value = reshape(ctx, fractalNoiseValue(p, getParams(ctx)));
        return getMix(ctx, colors[0], colors[1], value);
    }

    // Runs for each evaluated point, because the maps can give every number another value there.
    // The designated initializers must keep the order in which FractalNoiseParams declares its
    // members, or the code does not compile.
    FractalNoiseParams getParams(KeloContext& ctx) const {
        return {.basis = NoiseBasis(basis),
                .fractal = Fractal(fractal),
                .metric = Metric(metric),
                .phase = phase(ctx),
                .spread = spread(ctx),
                .weights = {weights[0](ctx), weights[1](ctx), weights[2](ctx), weights[3](ctx)},
                .levels = levels(ctx),
                .exponent = exponent(ctx),
                .lacunarity = lacunarity(ctx),
                .offset = offset(ctx),
                .gain = gain(ctx),
                .low = low(ctx),
                .high = high(ctx)};
    }

    ColorSlot colors[2];
    int basis, fractal, metric, symmetry;
    // A map multiplies its number and does not replace it: a size of 25 under a map of intensity
    // 0.4 becomes 10. A number of 0 therefore stays 0 whatever its map says.
    MappedNumber size, low, high, phase, spread, weights[4];
    MappedNumber levels, gain, offset, exponent, lacunarity;
    Distortion distortion;
};

} // namespace

KeloPluginDesc& texOstrelNoise() {
    static PluginType<TexOstrelNoise> type("TexOstrelNoise", 201112061, {TextureInterface::ID});
    return type;
}
