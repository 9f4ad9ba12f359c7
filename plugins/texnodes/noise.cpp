// Two colours, mixed by octaves of noise that may move with time and burst from a centre.

#include "plugins/common/textures/mapped_texture.h"
#include "plugins/texnodes/colors.h"
#include "plugins/texnodes/volume_noise.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Blends two colours by an amount made of a threshold plus noise. evalAt sends the incoming
// coordinates through findPoint, which warps them about a centre, then scales and shifts them, and
// hands the result to the noise pattern. The pattern's settings are plain numbers bound in
// describe, while the colours, threshold, implode, scale and origin are evaluated with the shading
// context, so they can differ from one shading point to the next. The bounds come from the two
// colours alone and need no noise evaluation.
class TexNoiseMaya : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table, has3DMapping | hasWrap);
        // Color1 belongs to a blend amount of 0 and color2 to an amount of 1. With the black and
        // white defaults and no textures the result therefore shows the amount itself: 0.25 gives
        // a quarter grey.
        table.add("color1", color1.plain, Color(0), "First color");
        table.add("color2", color2.plain, Color(1), "Second color");
        table.add("color1_tex", color1.over.texture, noDefault, "Texture for the first color");
        table.add("color2_tex", color2.over.texture, noDefault, "Texture for the second color");
        table.add("color1_tex_mult", color1.mult, 1, "Texture multiplier for the first color");
        table.add("color2_tex_mult", color2.mult, 1, "Texture multiplier for the second color");
        table.add("dimensions", pattern.dimensions, 3, "Two or Three dimensional noise");
        table.add("amplitude", pattern.amplitude, 1,
                  "Amplitude is a scaling factor applied to all the values in the texture, centered around "
                  "the texture's average value.  This means that when you increase Amplitude, the light "
                  "areas get lighter and the dark areas get darker. If the Noise is being used as a bump "
                  "map, then increasing Amplitude will make the bumps higher and the valleys deeper. If you "
                  "set Amplitude to a value greater than 1.0, then those parts of the texture that scale out "
                  "of range will be clipped. On a bump map, this will show up as plateau regions.");
        table.add("ratio", pattern.ratio, 0.707f,
                  "Controls the frequency of the fractal noise.  Increase this value to increase the "
                  "fineness of detail in the fractal.");
        table.add("threshold", threshold.texture, 0,
                  "Threshold is a number that is added to the whole fractal, making it uniformly brighter.  "
                  "If some parts of the fractal are pushed up out of range (greater than 1.0), then they "
                  "will be clipped to 1.0.  If the Noise is being used as a bump map, this will show up as "
                  "plateau regions. ");
        table.add("depth_max", pattern.octaves, 3,
                  "Controls how much calculation is done by the Noise texture");
        table.add("frequency", pattern.frequency, 8,
                  "Determines the fundamental frequency for the noise. As this value increases the noise "
                  "becomes more detailed. It has the inverse effect of the scale parameter.");
        table.add("frequency_ratio", pattern.frequencyRatio, 2,
                  "Determines the relative spacial scale of the noise frequencies. If this ratio is not a "
                  "whole integer then the fractal will not repeat  at the integer uv boundaries.");
        table.add("inflection", pattern.inflection, false,
                  "If true applies a kink in the noise function. This is useful for creating puffy or bumpy "
                  "effects. It is equivalent to abs(noise) * 2 - 1");
        table.add("time", pattern.time, 0,
                  "Animate the Noise texture. Control the rate and amount of change of the texture.");
        table.add("noise_type", pattern.kind, billowNoise,
                  " 0 - Perlin Noise; 1 - Billow; 2 - Wave; 3 - Wispy. Determines which noise to use during "
                  "the fractal iteration.");
        table.add("density", pattern.density, 1,
                  "Controls how many cells there are imbedded in the medium used by the Billow noise type. "
                  "At 1.0, the medium is completely packed with cells. Reduce this value to make the cells "
                  "more sparse. If the texture is being used as a bump map, then low values for Density will "
                  "make it look like a smooth surface with occasional bumps on it.");
        table.add(
            "spottyness", pattern.spottiness, 0.1f,
            "Controls the randomization of the density\tof the individual cells used by the Billow noise "
            "type. When Spottyness is close to 0, all the cells will be the same density.  As you increase "
            "Spottyness, some cells will be denser or thinner than others, in a random fashion.");
        table.add("size_rand", pattern.sizeSpread, 0,
                  "Controls the randomization of the size of the individual blobs used by the Billow noise "
                  "type. When it is close to 0, all the cells will be the same size.  As you increase "
                  "size_rand, some cells will be smaller than others,\tin a random fashion.");
        table.add("randomness", pattern.randomness, 1,
                  "Controls how the cells for the Billow noise type are arranged relative to one another. "
                  "Set randomness to 1.0 to get a realistic random distribution of cells, as would be found "
                  "in nature. If you set Randomness to 0, all the spots are laid out in a completely regular "
                  "pattern.  This can provide interesting effects when used as a bump map;  you can make "
                  "things like insect eyes, or machine-tooled raspy surfaces.");
        table.add("falloff", pattern.falloff, blobFast,
                  "0 - Linear; 1 - Smooth; 2 - Fast; 3 - Bubble Controls the way intensity falls off for "
                  "individual blobs for the Billow noise type. Linear is a uniform falloff from the center "
                  "to a value of zero at the edges of the blobs. Smooth is more natural looking, using a "
                  "gaussian falloff. Fast focuses the intensity more towards the center of the blobs. Bubble "
                  "uses a reverse falloff, fading to zero at the blob center.");
        table.add("num_waves", pattern.waveCount, 5,
                  "Determines how many waves to generate for the Wave noise type. The larger this number the "
                  "more random looking and slower the texture.");
        table.add("implode", implode.texture, 0,
                  "Implode warps the noise function in a concentric fashion about a point defined by the "
                  "implode_center. At a value of zero there is no effect, while at a value of 1.0 it is a "
                  "spherical projection of the noise function, creating a starburst effect. Negative values "
                  "can be used to skew the noise outward instead of inward.");
        table.add("implode_center", implodeCenter.texture, AColor(0.5f, 0.5f, 0.5f, 1),
                  "Implode center in UVW coordinates.");
        table.add("scale", scale.texture, AColor(1, 1, 1, 1), "Scale for the noise UVW coordinates.");
        table.add("origin", origin.texture, AColor(0, 0, 0, 1), "Translation for the noise UVW coordinates.");
    }

    // Adds nothing to the shader source or the OCL data: the arguments are ignored and the result
    // is a constant 0.
    int writeSource(const char*, const char*, const char*, ShaderSource&, OCLData&) override { return 0; }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        // The noise kind and the falloff arrive as plain integers from the scene, so the pattern
        // is asked first whether it can handle its settings. If not, the base class's fallback
        // colour is returned and no noise is evaluated.
        if (!pattern.isKnown()) return noUVWColor->getTexColor(ctx);
        // The threshold is added before the limit on the next line, so it brightens the whole
        // pattern and flattens its peaks: a threshold of 0.3 and noise of 0.9 make 1.2, which ends
        // as 1.
        const float amount = threshold(ctx) + pattern.evaluate(findPoint(ctx, uvw));
        // Amounts above 1 stop at pure color2. The finite test has to come first, because
        // std::min(NaN, 1.0f) returns the NaN and would carry it into the colour; an infinite or
        // NaN amount counts as 1 instead.
        return AColor(mix(color1(ctx), color2(ctx), std::isfinite(amount) ? std::min(amount, 1.0f) : 1));
    }

    // The order matters: the burst works on the incoming coordinates, and scale and origin act on
    // its result. The implode centre thus stays at the same place on the surface when scale or
    // origin changes.
    TracePoint findPoint(KeloContext& ctx, const Vector& uvw) const {
        TracePoint p(uvw);
        // A burst of practically zero would multiply by a power very close to 1, so the centre
        // lookup and the power are skipped.
        if (const float burst = implode(ctx); std::abs(burst) > 1e-6f) {
            const TracePoint center(toVector(implodeCenter(ctx)));
            TracePoint away = p - center;
            // Two-dimensional noise measures the distance to the centre in the UV plane alone.
            // Dropping z here also puts the warped point at the centre's own z.
            if (pattern.dimensions == 2) away.z = 0;
            // A point at distance d from the centre ends at distance d^(1 - burst), in the same
            // direction. With burst 0.5 and d 0.25 the factor is 0.25^-0.5 = 2, so the new
            // distance is 0.5; with burst 1 each such point lands at distance 1. The centre itself
            // is left alone, since a positive burst would multiply a zero vector by infinity and
            // give NaN.
            if (away.length() > 0) p = center + away * std::pow(away.length(), -burst);
        }
        const Color size = scale(ctx).color, shift = origin(ctx).color;
        // Dividing by the size makes a larger scale spread the pattern out, and the shift comes
        // afterwards, so it is not scaled. With a pattern scale of 8, size 2 and shift 0.25, a
        // coordinate of 0.5 becomes 0.5 * 8 / 2 + 0.25 = 2.25. A size of exactly zero is replaced
        // by a tiny one to avoid the division by zero; negative sizes pass and flip the axis.
        for (int i = 0; i < 3; i++)
            p[i] = p[i] * pattern.getScale() / (size[i] != 0 ? size[i] : 1e-6f) + shift[i];
        return p;
    }

    // Joins the ranges of both colours, whichever of them is brighter, so swapping color1 and
    // color2 leaves the bounds unchanged.
    void getBounds(AColor& min, AColor& max) override {
        (color1.bounds() | color2.bounds()).get(min, max);
        min.alpha = max.alpha = 1;
    }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        // The same test for 2 as in findPoint: other values of dimensions take the
        // three-dimensional gradient.
        return pattern.dimensions == 2 ? getIntensityGradient(ctx, p) : getIntensityGradient3D(ctx, p);
    }

    // Each holds the plain colour, the texture that may stand over it and the texture's
    // multiplier, as bound in describe.
    TextureOverColor color1, color2;
    // Shared by the evaluations and only read there; describe binds its settings to the
    // parameters.
    VolumeNoise pattern;
    FloatInput threshold, implode;
    ColorInput implodeCenter, scale, origin;
};

} // namespace

KeloPluginDesc& texNoiseMaya() {
    // Built on the first call and kept for the life of the program, so the returned reference
    // stays valid and later calls give the same descriptor.
    static PluginType<TexNoiseMaya> type("TexNoiseMaya", 0x77DE31A1, {TextureInterface::ID});
    return type;
}
