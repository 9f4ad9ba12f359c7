// Five patterns of solid noise between two colours: splashes, plaster, smoke, speckles and marble.

#include "plugins/common/textures/blending_texture.h"
#include "plugins/texmax/formulas.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Holds what the five patterns share: the size, its guard against zero, and signed noise at a
// point. A pattern overrides frameBegin to call beginWithSize, and divides by size afterwards in
// its pattern method.
class SolidPattern : public Blending_Texture {
public:
    using Blending_Texture::Blending_Texture;

protected:
    void describe(Parameters& table, float usualSize = 1) {
        Blending_Texture::describe(table, has3DMapping);
        table.add("size", size, usualSize, "Size");
    }
    // The patterns divide by size, so a zero has to be replaced before the first of them is
    // evaluated. Just an exact 0 is caught; a negative size stays and mirrors the pattern.
    void beginWithSize(KeloRenderer* renderer, float inPlaceOfZero) {
        Blending_Texture::frameBegin(renderer);
        if (size == 0) size = inPlaceOfZero;
    }
    float noiseAt(const Vector& p) const { return noise->noise({}, p.x, p.y, p.z); }

    float size;
};

// For splashes and plaster a size of 0 thus means an extremely fine pattern, while the other three
// fall back to 1.
constexpr float tinySize = 0.0001f;

// Each round leaves splashes half as large as the one before.
class TexSplat : public SolidPattern {
public:
    using SolidPattern::SolidPattern;

    void describe(Parameters& table) {
        SolidPattern::describe(table);
        table.add("iterations", rounds, 4, "Number of iterations for the fractal generator");
        table.add("threshold", threshold, 0.2f, "Threshold");
        table.add("smoothing", smoothing, 0.02f, "Transition smoothing");
    }

    void frameBegin(KeloRenderer* renderer) override {
        beginWithSize(renderer, tinySize);
        // The limited number is written back, so pattern can loop over it without checking again.
        rounds = toOctaves(float(rounds));
    }

private:
    float pattern(KeloContext&, const UVWPoint& at, bool) override {
        const float low = threshold - smoothing, high = threshold + smoothing;
        Vector p = at.uvw / size;
        // The share of the ground that is still bare. The rounds multiply it, so a point that one
        // splash covers fully stays covered whatever later rounds bring.
        float clean = 1;
        for (int i = 0; i < rounds; i++) {
            const float n = unitNoise(*noise, {}, p);
            // With the defaults, noise below 0.18 covers the point, above 0.22 leaves it bare, and
            // between them the edge is soft. The comparisons come first, so that with a smoothing
            // of 0 the ramp is asked just where the noise equals the threshold.
            clean *= n < low ? 0 : n > high ? 1 : smoothRamp(n, low, high);
            p *= 2;
        }
        return 1 - clean;
    }

    int rounds;
    float threshold, smoothing;
};

class TexStucco : public SolidPattern {
public:
    using SolidPattern::SolidPattern;

    void describe(Parameters& table) {
        SolidPattern::describe(table);
        table.add("thickness", thickness, 4, "Thickness");
        table.add("threshold", threshold, 0.2f, "Threshold");
    }

    void frameBegin(KeloRenderer* renderer) override { beginWithSize(renderer, tinySize); }

private:
    // The plaster's edge rises in a straight line with rounded ends.
    float pattern(KeloContext&, const UVWPoint& p, bool) override {
        // Brings noise from -1..1 to 0.1..0.9. With a threshold of 0.2, noise of 0 lies 0.3 above
        // it, and a thickness of 4 makes that t = 0.075.
        const float above = noiseAt(p.uvw / size) * 0.4f + 0.5f - threshold;
        if (above < 0) return 0;
        const float t = above / thickness;
        // The negation matters for a thickness of 0: right at the threshold t is then 0 / 0, a
        // NaN, which counts as full plaster here.
        if (!(t < 1)) return 1;
        if (t < 0.2f) return 3.125f * t * t;
        // The three pieces meet without a kink: both sides give 0.125 at t = 0.2 and 0.875 at t =
        // 0.8, with a slope of 1.25 at either place.
        return t < 0.8f ? (2 * t - 0.2f) * 0.625f : 1 - 3.125f * (1 - t) * (1 - t);
    }
    // Dividing the point by size makes slopes steeper by 1 / size. Multiplying by it here keeps
    // the bumps equally strong at every size.
    Vector patternGradient(KeloContext& ctx, const UVWPoint& p) override {
        return SolidPattern::patternGradient(ctx, p) * size;
    }

    float thickness, threshold;
};

// Octaves of noise whose points move with the phase: each octave in its own direction, the finer ones faster.
class TexSmoke : public SolidPattern {
public:
    using SolidPattern::SolidPattern;

    void describe(Parameters& table) {
        SolidPattern::describe(table);
        table.add("iterations", octaves, 5, "Iterations");
        table.add("phase", phase, 0, "Phase");
        table.add("exponent", exponent, 1.5f, "Exponent");
    }

    void frameBegin(KeloRenderer* renderer) override {
        beginWithSize(renderer, 1);
        constexpr int mostDrifts = 19;
        // One drift for each octave, so this also sets how many octaves pattern adds. Without
        // octaves the sum stays 0.
        drifts.resize(size_t(std::clamp(octaves, 0, mostDrifts)));
        // The seed is fixed, so each frame gets the same directions and the smoke moves by its
        // phase alone.
        SinRandom random(1);
        float way = phase;
        for (Vector& drift : drifts) {
            // The numbers are drawn for z first and x last. Another order would send the smoke in
            // other directions.
            for (int i = 2; i >= 0; i--) drift[i] = way * float(2 * random.next() - 1);
            // The drift is added after the point was scaled, and the scale doubles per octave.
            // Seen on the object, each octave thus moves 2.4 / 2 = 1.2 times as far as the one
            // before.
            way *= 2.4f;
        }
    }

private:
    float pattern(KeloContext&, const UVWPoint& at, bool) override {
        const Vector p = at.uvw / size;
        float sum = 0, scale = 1;
        for (const Vector& drift : drifts) {
            // The absolute value folds the noise at 0, which leaves sharp creases between the
            // billows. Each octave is half as strong as the last.
            sum += std::abs(noiseAt(p * scale + drift)) / scale;
            scale *= 2;
        }
        // A sum above 1 is cut before the power is taken. A sum of 0.25 with an exponent of 1.5
        // gives 0.125.
        return sum > 1 ? 1 : saturated(std::pow(sum, exponent));
    }
    Vector patternGradient(KeloContext& ctx, const UVWPoint& p) override {
        return SolidPattern::patternGradient(ctx, p) * size;
    }

    int octaves;
    float phase, exponent;
    std::vector<Vector> drifts;
};

class TexSpeckle : public SolidPattern {
public:
    using SolidPattern::SolidPattern;

    void describe(Parameters& table) { SolidPattern::describe(table); }
    void frameBegin(KeloRenderer* renderer) override { beginWithSize(renderer, 1); }

private:
    // For bump mapping the sum is not cut off at 1, so that bumps go on where the colour is full.
    float pattern(KeloContext&, const UVWPoint& at, bool forGradient) override {
        const Vector p = at.uvw * (10 / size);
        const float sum = sumOctaves(6, [&](float scale) { return unitNoise(*noise, {}, p * scale); });
        return forGradient ? sum : std::min(sum, 1.0f);
    }
    Vector patternGradient(KeloContext& ctx, const UVWPoint& p) override {
        // The counterpart of the factor 10 / size in pattern, so that the size does not change the
        // strength of the bumps.
        return SolidPattern::patternGradient(ctx, p) * (size * 0.1f);
    }
};

// Wavy bands across x, seventeen to a period: four light ones, and three dark ones amid the others.
class TexMarbleMax : public SolidPattern {
public:
    using SolidPattern::SolidPattern;

    void describe(Parameters& table) {
        SolidPattern::describe(table, 70);
        table.add("vein_width", veinWidth, 0.02f, "Vein width");
    }

    void frameBegin(KeloRenderer* renderer) override { beginWithSize(renderer, 1); }

private:
    float pattern(KeloContext&, const UVWPoint& at, bool) override {
        const auto [x, y, z] = at.uvw * (500 / size);
        // The noise bends the bands by up to about seven of them. Adding 10000 keeps the value
        // positive over a wide range of x, because a negative one would leave a negative remainder
        // below. With a vein width of 0.02 the seventeen bands repeat every 17 / 0.02 = 850 units
        // of the scaled x.
        const float across = 7 * noiseAt({x / 100, y / 200, z / 200}) + (x + 10000) * veinWidth;
        const int band = truncated(across) % 17;
        if (band < 4) return 0.2f * noiseAt({x / 70, y / 50, z / 50}) + 0.7f;

        // The mottle does not depend on z: it is the same at every depth.
        const float mottle = 0.2f * noiseAt({x / 100, y / 100, x / 100});
        if (band >= 9 && band <= 11) return mottle + 0.2f;
        return (10.5f - fraction(across)) / 6.5f * 0.3f + mottle + 0.4f;
    }
    Vector patternGradient(KeloContext& ctx, const UVWPoint& p) override {
        return SolidPattern::patternGradient(ctx, p) * (size * 0.2f);
    }

    float veinWidth;
};

} // namespace

KeloPluginDesc& texSplat() {
    static PluginType<TexSplat> type("TexSplat", 2007103001, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texStucco() {
    static PluginType<TexStucco> type("TexStucco", 2007110101, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texSmoke() {
    static PluginType<TexSmoke> type("TexSmoke", 2007110102, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texSpeckle() {
    static PluginType<TexSpeckle> type("TexSpeckle", 2007110103, {TextureInterface::ID});
    return type;
}

KeloPluginDesc& texMarbleMax() {
    static PluginType<TexMarbleMax> type("TexMarbleMax", 2008190601, {TextureInterface::ID});
    return type;
}
