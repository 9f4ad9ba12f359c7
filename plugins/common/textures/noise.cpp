/*
 * Builds the tables of gradient noise and random values and evaluates them. Every table comes from
 * a generator with a fixed start, so the same scene gets the same pattern in each render.
 * fractalNoise sums octaves of noise, which blends the gradients at the eight corners of a lattice
 * cell. SharedNoise counts the users of the one noise object registered with a renderer, and each
 * take needs a release while that renderer still lives.
 */
#include "plugins/common/textures/noise.h"

#include "platform/environment.h"

#include <kelo/renderer.h>

#include <bit>
#include <cstdlib>
#include <iterator>
#include <memory>

namespace KUtils {

namespace {

float mixed(float a, float b, float t) { return a + (b - a) * t; }
// Its first and second derivatives are 0 at 0 and 1, so neighbouring cells join without a visible
// crease.
float fade(float t) { return t * t * t * (t * (t * 6 - 15) + 10); }

// The whole number below; values a trace below 0 belong to cell 0.
double getLatticeCell(double x) { return x >= 0 ? std::trunc(x) : std::trunc(x - 1 + 1e-9); }
// The mask also wraps negative cells, -1 to 255. Cells too large for a 64-bit integer count as 0,
// since converting them would be undefined.
int wrap256(double cell) { return int((std::abs(cell) < 1e18 ? int64_t(cell) : 0) & 255); }

// The state wraps at 32 bits, and the low 8 are dropped because they repeat soonest in such a
// generator.
struct LinearRandom {
    uint32_t state;
    uint32_t next() { return (state = state * 1664525 + 1013904223) >> 8; } // 24 bits
    float nextSigned() { return float(next()) / (1 << 23) - 1; }
};

} // namespace

// The limit is applied before the conversion, so huge counts cannot overflow the int. 2.9 gives 2;
// NaN gives 0.
int toOctaves(float count) { return count > 0 ? int(std::min(count, 64.0f)) : 0; }

// Both tables begin and end with given values; between these, any order and any directions will do.
PerlinNoise::PerlinNoise() {
    constexpr int first[] = {160, 255, 147, 103, 61, 86, 90, 116, 230, 19, 104, 70, 225, 173, 32, 169};
    constexpr int last[] = {180, 96, 136, 128};
    LinearRandom random{1};

    std::array<bool, 256> placed{};
    for (int n : first) placed[size_t(n)] = true;
    for (int n : last) placed[size_t(n)] = true;
    auto rest = std::copy(std::begin(first), std::end(first), permutation.begin());
    auto end = rest;
    for (int n = 0; n < 256; n++)
        if (!placed[size_t(n)]) *end++ = n;
    // Shuffles only the 236 numbers between the given ones, so the table still holds each of 0 to
    // 255 once. The gradients draw from the same generator afterwards; another draw here would
    // change them all.
    for (auto n = end - rest; n > 1; n--) std::swap(rest[n - 1], rest[random.next() % uint32_t(n)]);
    std::copy(std::begin(last), std::end(last), end);

    for (Vector& g : gradients) {
        // An even height and an even angle spread the directions evenly over the sphere.
        const float z = random.nextSigned(), angle = random.nextSigned() * pi;
        const float r = std::sqrt(1 - z * z);
        g = {r * std::cos(angle), r * std::sin(angle), z};
    }
    gradients[0] = {-0.21515f, -0.946627f, -0.240017f};
    gradients[1] = {-0.779977f, -0.409386f, -0.473328f};
    gradients[2] = {0.498366f, -0.800667f, 0.332512f};
    gradients[254] = {-0.1389f, 0.984226f, 0.109573f};
    gradients[255] = {0.707417f, 0.644714f, 0.289663f};
}

float PerlinNoise::noise(const NoiseParams& params, double x, double y, double z) const {
    const double point[3] = {x * params.frequency, y * params.frequency, z * params.frequency};
    int cell[3];
    Vector t;
    for (int i = 0; i < 3; i++) {
        const double low = getLatticeCell(point[i]);
        // Infinite or NaN coordinates have no cell, and give 0 instead of spreading NaN into the
        // sum.
        if (!std::isfinite(low)) return 0;
        cell[i] = wrap256(low);
        // Subtracting in double first keeps the fraction exact enough far from the origin. For
        // -0.25 the cell is -1 and t is 0.75.
        t[i] = float(point[i] - low);
    }
    auto corner = [&](int i, int j, int k) {
        // Chains z, y and x through the permutation to pick a gradient. The mask lets the far
        // corner of cell 255 meet cell 0, so the pattern repeats without a seam.
        const int row = permutation[size_t((cell[2] + k) & 255)];
        const int line = permutation[size_t((cell[1] + j + row) & 255)];
        return dot(gradients[size_t((cell[0] + i + line) & 255)], t - Vector(float(i), float(j), float(k)));
    };
    const float u = fade(t.x), v = fade(t.y), w = fade(t.z);
    auto edge = [&](int j, int k) { return mixed(corner(0, j, k), corner(1, j, k), u); };
    return mixed(mixed(edge(0, 0), edge(1, 0), v), mixed(edge(0, 1), edge(1, 1), v), w);
}

float PerlinNoise::fractalNoise(const NoiseParams& params, double x, double y, double z, bool normalise,
                                float weight) const {
    float sum = 0, weights = 0, amplitude = 1;
    double scale = 1;
    for (int i = 0; i < params.octaves; i++) {
        float n = noise(params, x * scale, y * scale, z * scale);
        if (params.absolute) n = std::abs(n);
        if (params.kind >= summedNoise && params.kind <= marbleNoise) sum += n * amplitude;
        weights += weight * amplitude;
        scale *= params.lacunarity;
        amplitude *= params.gain / params.amplitudeDivisor;
    }
    // With gain 0.5, divisor 1 and three octaves the divisor here is 1.75 times weight. It stays 0
    // without octaves, which must not be divided by.
    if (normalise && weights != 0) sum /= weights;
    return params.kind == inflectedNoise || params.absolute ? std::abs(sum) : sum;
}

void SharedNoise::take(KeloRenderer* from) {
    // An earlier hold is given back first, so that taking twice does not count this user twice.
    release();
    renderer = from;
    noise = queryInterface<NoiseInterface>(renderer);
    if (!noise) renderer->addInterface(noise = new NoiseInterface, 0);
    noise->users++;
}

void SharedNoise::release() {
    if (noise && --noise->users == 0) {
        // Removed before it is destroyed, so that no later query on the renderer finds a dead
        // object.
        renderer->removeInterface(noise);
        noise->destroy();
    }
    noise = nullptr;
}

double softThreshold(double x, double low, double high, double smooth) {
    auto rise = [](double t) { return t * t * (3 - 2 * t); };
    const double ramp = (x - low) / (high - low);
    if (x < low - smooth) return 0;
    if (x > high + smooth) return 1;
    if (x < low + smooth) return rise((x - (low - smooth)) / (2 * smooth)) * ramp;
    if (x < high - smooth) return ramp;
    // Without smoothing only x equal to high gets here, and taking 1 avoids 0 / 0.
    const double t = smooth > 0 ? rise((x - (high - smooth)) / (2 * smooth)) : 1;
    return ramp * (1 - t) + t;
}

const RandomTable& getRandomTable() {
    // Built on the first call and kept, so later changes to the environment variable have no
    // effect. A nonzero number in it selects start 3, otherwise 2.
    static const auto table = [] {
        const std::string old = platform::getEnvironment("MAYA_RENDERER_OLD_RANDOM_TABLE").value_or("");
        LinearRandom random{std::atoi(old.c_str()) ? 3u : 2u};
        auto values = std::make_unique<RandomTable>();
        for (float& value : *values) value = random.nextSigned();
        return values;
    }();
    return *table;
}

int cellHash(int x, int y) {
    constexpr double tilt = -0.4014257391293844;
    static const double cosTilt = std::cos(tilt), sinTilt = std::sin(tilt);
    double place = std::fmod(x * cosTilt - y * sinTilt, 1);
    if (place < 0) place += 1;
    // The sine may be negative; the mask folds that into 24 bits as well, -1 becoming 16777215.
    // Equal cells always give equal numbers, which MappedTexture::place needs for a steady jitter.
    return int(std::floor(16777215 * std::sin(713.1415522098541 * place))) & 0xFFFFFF;
}

} // namespace KUtils
