// Two colours blended by solid noise. Octaves finer than a pixel are left out, and far away the pattern fades
// into its average.

#include "plugins/texmax/noise_max.h"

#include "plugins/common/textures/blending_texture.h"
#include "plugins/texmax/formulas.h"
#include "plugins/texmax/ramp_noise.h"

#include <kelo/library.h>

using namespace KUtils;

int writeNoiseForGpu(GpuText&);

namespace {

constexpr float fadedLevels = -3; // with fewer octaves to a pixel than this, only the average is left

// Noise that changes with the phase: each whole phase reads the noise at a place of its own, and a phase
// between two whole ones blends their values.
float phaseNoise(const PerlinNoise& noise, const Vector& p, float phase) {
    auto atPhase = [&](float whole) {
        const Vector q = p + Vector(9, 17, 51) * whole;
        return noise.noise({}, q.x, q.y, q.z);
    };
    const float start = std::floor(phase);
    return phase == start ? atPhase(start) : mix(atPhase(start), atPhase(start + 1), phase - start);
}

float sumNoise(int type, const PerlinNoise& noise, const Vector& p, float phase, float levels) {
    auto octave = [&](float scale) { return phaseNoise(noise, p * scale, phase); };
    switch (type) {
    case noiseRegular:
        return (octave(1) + 1) / 2;
    case noiseFractal:
        return (sumOctaves(levels, octave) + 1) / 2;
    case noiseTurbulence:
        return sumOctaves(levels, [&](float scale) { return std::abs(octave(scale)); });
    default:
        return 0;
    }
}

// The weight of the octaves that a pixel is too large to show: those from "shown" to "wanted", and what the
// octave that is just fading out has lost.
float getCutWeight(float shown, float wanted) {
    const float whole = std::floor(shown);
    if (wanted - whole <= 1) return 0;
    const float following = sumOctaves(wanted - whole - 1, [](float) { return 0.5f; });
    return (1 - (shown - whole) + following) / std::exp2(whole);
}

float applyThresholds(float x, float low, float high) {
    return saturated(low < high ? (x - low) / (high - low) : x);
}

// The mean of what a function gives at random places and phases.
template<class Function> float measureMean(int count, Function valueAt) {
    SinRandom random(1);
    auto draw = [&] { return 327.67f * float(random.next()); };
    float sum = 0;
    for (int i = 0; i < count; i++) {
        const Vector p{draw(), draw(), draw()};
        sum += valueAt(p, draw());
    }
    return sum / float(count);
}

class TexNoise : public WithGpuText<Blending_Texture, writeNoiseForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        Blending_Texture::describe(table, has3DMapping);
        table.add("size", size.texture, 1, "Size");
        table.add("phase", phase.texture, 0, "Phase");
        table.add("iterations", iterations.texture, 3, "Number of iterations for the fractal generator");
        table.add("low", low.texture, 0, "Low threshold");
        table.add("high", high.texture, 1, "High threshold");
        table.add("type", type, noiseRegular,
                  "The type of the noise (0 - regular, 1 - fractal, 2 - turbulence)");
    }

    void frameBegin(KeloRenderer* renderer) override {
        Blending_Texture::frameBegin(renderer);
        average = TypicalNoise(paramList).averageValue();
        if (type == noiseTurbulence) meanOctave = getMeanAbsoluteNoise();
    }

private:
    float getSize(KeloContext& ctx) const {
        const float given = size(ctx);
        return given == 0 ? 1 : given;
    }

    float pattern(KeloContext& ctx, const UVWPoint& p, bool) override {
        const float cell = getSize(ctx), wanted = std::min(iterations(ctx), mostOctaves);
        const Vector extent = vabs(p.footprint);
        const float pixel = (extent.x + extent.y + extent.z) / (3 * std::abs(cell));
        const bool filtered = pixel > 0;
        const float levels = filtered ? std::min(wanted, -std::log2(pixel)) : wanted;
        if (levels < fadedLevels) return average;

        const float shown = std::max(levels, 1.0f);
        float value = sumNoise(type, *noise, p.uvw / cell, phase(ctx), shown);
        if (!filtered) return applyThresholds(value, low(ctx), high(ctx));

        if (type == noiseTurbulence) value += meanOctave * getCutWeight(shown, wanted);
        if (const float from = low(ctx), to = high(ctx); from < to)
            value = float(softThreshold(value, from, to, std::min(0.2f * pixel, 0.4f)));
        return mix(average, saturated(value), std::min((levels - fadedLevels) / (1 - fadedLevels), 1.0f));
    }

    Vector patternGradient(KeloContext& ctx, const UVWPoint& p) override {
        return Blending_Texture::patternGradient(ctx, p) * getSize(ctx);
    }

    FloatInput size, phase, iterations, low, high;
    int type;
    float average = 0, meanOctave = 0;
};

} // namespace

TypicalNoise::TypicalNoise(const KeloParameterList& params) : type(params.getBound<int>("type")) {
    auto middleOf = [&](const char* name) {
        const FloatInput input{0, params.getBound<TextureFloatInterface*>(name)};
        const Range<float> range = input.boundsAt(params.getTime());
        return (range.min + range.max) / 2;
    };
    size = middleOf("size");
    if (size == 0) size = 1;
    phase = middleOf("phase");
    levels = std::min(middleOf("iterations"), mostOctaves);
    low = middleOf("low");
    high = middleOf("high");
}

float TypicalNoise::averageValue() const {
    if (levels < fadedLevels) return 0.5f;
    const float shown = std::max(levels, 1.0f);
    if (low < high && (low > 0 || high < 1)) { // what is cut off moves the mean
        const PerlinNoise noise;
        return measureMean(1000, [&](const Vector& p, float) { // few, as each texture pays in each frame
            return applyThresholds(sumNoise(type, noise, p, phase, shown), low, high);
        });
    }
    constexpr float ofTurbulentOctave = 0.1554252f;
    float average = type == noiseRegular || type == noiseFractal ? 0.5f : 0;
    if (type == noiseTurbulence) average = sumOctaves(shown, [](float) { return ofTurbulentOctave; });
    return applyThresholds(average, low, high);
}

float KUtils::getMeanAbsoluteNoise() {
    static const float mean = measureMean(10000, [noise = PerlinNoise()](const Vector& p, float phase) {
        return std::abs(phaseNoise(noise, p, phase));
    });
    return mean;
}

KeloPluginDesc& texNoiseMax() {
    static PluginType<TexNoise> type("TexNoiseMax", 2007110104, {TextureInterface::ID});
    return type;
}
