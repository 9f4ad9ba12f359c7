/*
 * Evaluates a pattern made of octaves of one basis noise. fractalNoiseValue asks fractalNoise,
 * which chooses how octaves are combined, and each octave comes from basisNoise, which chooses the
 * basis. Sum and turbulence scale the point through sumOctaves, while the other patterns of
 * several octaves walk an Octaves of their own. Signed results are then taken from -1 to 1 to 0 to
 * 1, and those built from absolute values or ridges stay as they are. At the end the range from
 * low to high is stretched and clamped.
 */
#include "plugins/texmax/ostrel/fractal_noise.h"

#include "plugins/common/textures/noise.h"
#include "plugins/texmax/formulas.h"

namespace KUtils {

namespace {

float getCellularValue(const Vector& p, const FractalNoiseParams& params) {
    size_t order = params.weights.size();
    while (order > 1 && !(std::abs(params.weights[order - 1]) > 0.0001f)) order--;
    // Weights near 0 at the end of the list have been dropped, so fewer distances are searched
    // for, but at least one. The array has room for four weights at most.
    double distances[4], sum = 0;
    cellularDistances(p, params.metric, {distances, order});
    for (size_t i = 0; i < order; i++) sum += distances[i] * params.weights[i];
    // Undone by toUnit for a single octave: a sum of 0.5 with spread 2 gives -0.5 here and 0.25
    // there.
    return float(2 * sum / params.spread - 1);
}

// The point and the amplitude of the current octave. next() goes on to a finer and weaker one.
struct Octaves {
    // Lacunarity 2 with exponent 1 gives a decay of 0.5, so the amplitudes run 1, 0.5, 0.25.
    Octaves(const Vector& p, const FractalNoiseParams& params)
        : params(params),
          p(p),
          whole(toOctaves(params.levels)),
          rest(fraction(params.levels)),
          decay(std::pow(params.lacunarity, -params.exponent)) {}

    float noise() const { return basisNoise(p, params); }
    float raised() const { return noise() + params.offset; }
    void next() {
        p *= params.lacunarity;
        amplitude *= decay;
    }

    const FractalNoiseParams& params;
    Vector p;
    const int whole;
    const float rest, decay;
    float amplitude = 1;
};

// Takes the octave by value, so next() changes a copy. With 2 whole octaves, a rest of 0.5 and a
// decay of 0.5, the weights are 1, 0.5 and 0.5 * 0.25. Without a rest, the last noise isn't
// computed.
template<class Shape> float sumBrownian(Octaves octave, Shape shape) {
    float sum = 0;
    for (int i = 0; i < octave.whole; i++) {
        sum += shape(octave.noise()) * octave.amplitude;
        octave.next();
    }
    return octave.rest == 0 ? sum : sum + shape(octave.noise()) * octave.rest * octave.amplitude;
}

// The first octave counts even if whole is 0. Later factors are 1 plus a shrinking term, so fine
// octaves change the product less and less.
float multiplyOctaves(Octaves octave) {
    float product = octave.raised();
    octave.next();
    for (int i = 0; i < octave.whole; i++) {
        product *= octave.raised() * octave.amplitude + 1;
        octave.next();
    }
    return octave.rest == 0 ? product : product * (octave.raised() * octave.rest * octave.amplitude + 1);
}

// Each octave counts by the height of those before it, so that valleys stay smooth.
float sumHybrid(Octaves octave) {
    float sum = octave.raised(), weight = octave.params.gain * sum;
    octave.next();
    // Stops once the weight is so small that further octaves would hardly show. The cap of 1 keeps
    // high places from amplifying the next octave.
    for (int i = 1; i < octave.whole && weight > 0.001f; i++) {
        weight = std::min(weight, 1.0f);
        const float signal = octave.raised() * octave.amplitude;
        sum += weight * signal;
        weight *= octave.params.gain * signal;
        octave.next();
    }
    return octave.rest == 0 ? sum : sum + octave.raised() * octave.rest * octave.amplitude;
}

// The ridge is highest where the noise crosses 0, and squaring sharpens it. With offset 1, a noise
// of 0.2 gives 0.8 and a signal of 0.64, which times the gain weighs the next octave. At least one
// octave is summed, and rest plays no part.
float sumRidges(Octaves octave) {
    float sum = 0, weight = 1;
    for (int i = 0; i < std::max(octave.whole, 1); i++) {
        const float ridge = octave.params.offset - std::abs(octave.noise()), signal = ridge * ridge * weight;
        sum += signal * octave.amplitude;
        weight = saturated(signal * octave.params.gain);
        octave.next();
    }
    return sum;
}

} // namespace

// The octaves scale p but not the phase, so all octaves move through the fourth dimension at the
// same pace. An unknown basis gives 0.
float basisNoise(const Vector& p, const FractalNoiseParams& params) {
    switch (params.basis) {
    case NoiseBasis::perlin2:
        return perlinNoise2(p.x, p.y);
    case NoiseBasis::perlin3:
        return perlinNoise3(p.x, p.y, p.z);
    case NoiseBasis::perlin4:
        return perlinNoise4(p.x, p.y, p.z, params.phase);
    case NoiseBasis::simplex2:
        return simplexNoise2(p.x, p.y);
    case NoiseBasis::simplex3:
        return simplexNoise3(p.x, p.y, p.z);
    case NoiseBasis::simplex4:
        return simplexNoise4(p.x, p.y, p.z, params.phase);
    case NoiseBasis::cellular:
        return getCellularValue(p, params);
    default:
        return 0;
    }
}

float fractalNoise(const Vector& p, const FractalNoiseParams& params) {
    auto atScale = [&](float scale) { return basisNoise(p * scale, params); };
    auto toUnit = [](float signedValue) { return (signedValue + 1) / 2; };
    switch (params.fractal) {
    case Fractal::single:
        return toUnit(atScale(1));
    case Fractal::sum:
        return toUnit(sumOctaves(params.levels, atScale));
    case Fractal::turbulence:
        return sumOctaves(params.levels, [&](float scale) { return std::abs(atScale(scale)); });
    case Fractal::brownian:
        return toUnit(sumBrownian({p, params}, std::identity()));
    case Fractal::absoluteBrownian:
        return sumBrownian({p, params}, [](float n) { return std::abs(n); });
    case Fractal::multiplied:
        return toUnit(multiplyOctaves({p, params}));
    case Fractal::hybrid:
        return toUnit(sumHybrid({p, params}));
    case Fractal::ridged:
        return sumRidges({p, params});
    default:
        return 0;
    }
}

float fractalNoiseValue(const Vector& p, const FractalNoiseParams& params) {
    const float value = fractalNoise(p, params);
    // With low 0.2 and high 0.7, 0.45 becomes 0.5. If high isn't above low, the value is only
    // clamped, which also avoids a division by 0.
    return saturated(params.high > params.low ? (value - params.low) / (params.high - params.low) : value);
}

} // namespace KUtils
