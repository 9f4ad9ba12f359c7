// Clouds of two colours in the space of the object or on a map: noise, shaped by contrast and a mix point.

#include "plugins/common/materials/textured.h"
#include "plugins/common/textures/inputs.h"
#include "plugins/common/textures/noise.h"
#include "plugins/common/textures/texture.h"

#include <kelo/library.h>
#include <kelo/shade_data.h>

#include <numeric>

using namespace KUtils;

namespace {

// Most textures share the random tables of PerlinNoise's constructor; this one draws its own.
PerlinNoise drawLattice() {
    // The fixed seed gives the same tables in every run. Shuffle and gradients draw from one
    // sequence, so changing the order or number of draws changes the look of the noise. Each draw
    // is from 0 to 32767; the first is 48.
    uint32_t state = 3;
    auto draw = [&] { return int((state = state * 214013 + 2531011) >> 16 & 0x7FFF); };
    PerlinNoise lattice;
    std::iota(lattice.permutation.begin(), lattice.permutation.end(), 0);
    // Each place swaps with itself or an earlier one, which keeps every value present exactly
    // once. The first draw, 48, is even, so places 1 and 0 are swapped.
    for (int i = 1; i < 256; i++)
        std::swap(lattice.permutation[size_t(i)], lattice.permutation[size_t(draw() % (i + 1))]);
    for (Vector& gradient : lattice.gradients) {
        // Points outside the unit sphere are drawn again. Otherwise the corners of the cube would
        // get more directions than its faces.
        do {
            for (int i = 0; i < 3; i++) gradient[i] = float(16383 - draw()) / 16383;
        } while (gradient.lengthSqr() >= 1);
        gradient = normalize0(gradient);
    }
    return lattice;
}
const PerlinNoise lattice = drawLattice();

// frameBegin has to run before any color is asked for, as it sets up the generator, the octaves
// and the absolute flag. getTexColor then finds a point, reads the noise there, shapes it into a
// share and mixes the two colors with that.
class TexNoise : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("uvwgen", uvwgen, UVWGenInterface::ID, "Places the noise, unless use_3d_mapping does");
        table.add("persistence", params.amplitudeDivisor, 1, "amplitude(i+1) = amplitude(i) / persistence");
        table.add("amplitude_ratio", params.gain, 1, "amplitude(i+1) = amplitude(i) * amplitude_ratio");
        table.add("frequency_ratio", params.lacunarity, 2, "frequency(i+1) = frequency(i) * frequency_ratio");
        table.add("frequency1", params.frequency, 1, "The starting frequency (just like size)");
        table.add("amplitude1", amplitude, 1, "The starting amplitude");
        table.add("octaves", octaves, 3, "How many ever finer noises are summed, with noiseType 1 to 3");
        table.add("noiseType", type, singleNoise,
                  "0: just noise(), 1: Perlin noise, 2: inflected Perlin noise, 3: marble (with Perlin)");
        table.add("size", size, 1, "scale");
        table.add("inflection", inflection, 0, "1: inflected, 0: not inflected");
        table.add("mix_ratio", mixRatio, 0.5f, "Above 0.5 more of color1 shows, below 0.5 more of color2");
        table.add("bias", bias, 0, "similiar to contrast");
        table.add("color1", color1.plain, Color(1), "The first color");
        table.add("color2", color2.plain, Color(0), "The second color");
        table.add("color1_tex", color1.texture, noDefault,
                  "A texture that covers color1 as far as it is opaque");
        table.add("color2_tex", color2.texture, noDefault,
                  "A texture that covers color2 as far as it is opaque");
        table.add("color1_tex_mult", color1.mult, 1, "Multiplies the color of color1_tex");
        table.add("color2_tex_mult", color2.mult, 1, "Multiplies the color of color2_tex");
        table.add("use_3d_mapping", mapsSpace, true,
                  "true to fill the space of the object with the noise, false to use uvwgen");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloTexture::frameBegin(renderer);
        generator = getUVWGen(uvwgen);
        // The octaves have a field of their own because the type decides whether they count. Type
        // 0, or one outside the list, leaves 0 in params.
        params.octaves = type >= summedNoise && type <= marbleNoise ? toOctaves(float(octaves)) : 0;
        params.absolute = inflection || type == inflectedNoise;
    }

    AColor getTexColor(KeloContext& ctx) override {
        // Noise that is infinite or NaN is replaced by 0, the middle of its range.
        const float raw = getNoise(findPoint(ctx) / size);
        return AColor(mix(color1(ctx), color2(ctx), shape(std::isfinite(raw) ? raw : 0)));
    }

    void getTexColorBounds(AColor& min, AColor& max) override {
        (color1.bounds() | color2.bounds()).get(min, max);
        // The alpha of color1_tex and color2_tex only decides how far they cover the plain colors,
        // so the result is opaque.
        min.alpha = max.alpha = 1;
    }

private:
    // Object space needs a hit. Without one the generator steps in even if use_3d_mapping is on,
    // and if there is no generator either, the ray's direction serves as the point. A missing or
    // invalid mapping otherwise gives the origin, and so one even color.
    Vector findPoint(KeloContext& ctx) const {
        if (mapsSpace && ctx.hasHit()) return getObjectPoint(ctx, ctx.hitPoint);
        if (!generator) return mapsSpace ? ctx.rayDir : Vector();
        bool valid = false;
        const Vector uvw = generator->getUVW(ctx, valid);
        return valid ? uvw : Vector();
    }

    float getNoise(const Vector& p) const {
        // params isn't passed here, so the frequency, gain and octave settings have no effect on
        // type 0.
        if (type == singleNoise) return lattice.noise({}, p.x, p.y, p.z);
        const float sum = lattice.fractalNoise(params, p.x, p.y, p.z, type != marbleNoise);
        // For marble the summed noise shifts the phase of a sine along x, which bends its stripes
        // and keeps the result from -1 to 1.
        return type == marbleNoise ? std::sin(p.x + sum) : sum;
    }

    // Turns noise from -1 to 1 into the share of color2. "bias" bends the noise into an S, "amplitude"
    // stretches it, and where it equals "mix_ratio" both colours count half.
    float shape(float raw) const {
        const float height = (raw + 1) / 2;
        // Bias -1 keeps the plain height and 1 gives the full S. Height 0.25 has 0.146 on the S,
        // so the default bias of 0 gives about 0.198.
        const float bent = mix(height, (1 - std::cos(height * 3.1415f)) / 2, (bias + 1) / 2);
        // Stretches around 0.5: with amplitude 2, 0.75 becomes 1, and with amplitude 0 everything
        // becomes 0.5.
        const float v = (1 + (2 * bent - 1) * amplitude) / 2;
        // Each side of mix_ratio is scaled to fill its own half. With mix_ratio 0.25, 0.125 gives
        // 0.25 and 0.625 gives 0.75. The small additions keep the divisors above 0 when mix_ratio
        // is 0 or 1.
        return v <= mixRatio + 1e-6f ? v / 2 / (mixRatio + 1e-6f)
                                     : 0.5f + (v - mixRatio) / 2 / (1 - mixRatio + 1e-6f);
    }

    PluginBase* uvwgen;
    UVWGenInterface* generator = nullptr;
    NoiseParams params;
    int octaves, type, inflection;
    float amplitude, size, mixRatio, bias;
    TexturedColor color1, color2;
    bool mapsSpace;
};

KeloPluginDesc& texNoise() {
    static PluginType<TexNoise> type("TexNoise", 0xBF36776, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexNoise", "Noise Texture plugin for Kelo", texNoise)
