// Device functions, compiled for the processor, beside the functions that they stand for there.

#include "engines/gpu/scene/blocks.h"
#include "plugins/common/materials/fresnel.h"
#include "plugins/common/materials/reflection_lobes.h"
#include "plugins/common/textures/noise.h"
#include "sdk/sampling/sampler_tables.h"

#include <gtest/gtest.h>

#include <random>

namespace device {

using float4 = float __attribute__((vector_size(16)));

extern "C" {
float deviceAtan2(float y, float x);
float deviceAcos(float x);
void deviceSample(uint32_t seed, uint32_t index, uint32_t dimension, uint32_t component, const float* base2,
                  const float* base3, float* out);
void deviceDraw(int x, int y, uint32_t index, uint32_t dimension, const float* base2, const float* base3,
                float* out);
// The permutation and the gradients come without arrays of their own: the test passes the base-3
// sampler table as data, and two ints from gpu beside it.
float PerlinNoise_noise(const float* frequency, float4 point, const float* data, int permutation,
                        int gradients);
float sramp(float x, float low, float high, float smooth);
float4 getRefractDir(float4 view, float4 normal, float ior, int* internal);
float getFresnel(float4 view, float4 normal, float4 refracted, float ior);
float4 getSpecularDirEx(float u, float v, float exponent, float* density);
float getSpecularDensity(float4 dir, float4 axis, float exponent);
}

} // namespace device

using namespace KUtils;

namespace {

// googletest builds a new fixture for each test, and the generator starts from its default seed.
// So a test draws the same raw numbers whichever tests ran before it, and a failing case number
// can be met again.
struct Twins : testing::Test {
    static constexpr int cases = 2000;

    float between(float low, float high) { return std::uniform_real_distribution(low, high)(random); }
    // Draws from a cube, not a ball. The braces fix the order of the three draws as x, y, z; as
    // arguments in parentheses their order would be up to the compiler.
    Vector anyPoint(float reach) {
        return {between(-reach, reach), between(-reach, reach), between(-reach, reach)};
    }
    static device::float4 toDevice(const Vector& v) { return device::float4{v.x, v.y, v.z, 0}; }

    // The argument has to be one that packConstants uploads, since the search result is used as
    // found. The pointer leads into `tables` and lives as long as the fixture.
    const float* getTable(gpu::Argument which) const {
        return reinterpret_cast<const float*>(
            std::ranges::find(tables, which, &gpu::Upload::argument)->bytes.data());
    }

    std::mt19937 random;
    const gpu::Uploads tables = gpu::packConstants();
};

} // namespace

TEST_F(Twins, DrawTheSameNumbers) {
    // This sets up the processor's side only. The device's side reads the packed tables, which the
    // fixture made before this body runs.
    initSamplerTables();
    for (int i = 0; i < cases; i++) {
        // The growing shift spreads the indices over all magnitudes: case 0 shifts by 10 and draws
        // below 4194304, case 21 shifts by 31 and draws 0 or 1. The component is 0, 2 or 4.
        const uint32_t seed = random() >> 8, index = random() >> (10 + i % 22), dimension = random() % 300,
                       component = i % 3 * 2;
        alignas(8) float pair[2];
        device::deviceSample(seed, index, dimension, component, getTable(gpu::Argument::samplerBase2),
                             getTable(gpu::Argument::samplerBase3), pair);
        const auto [first, second] = getSamplerValuePair(seed, index, dimension, component);
        ASSERT_NEAR(pair[0], first, 1e-6f) << i;
        ASSERT_NEAR(pair[1], second, 1e-6f) << i;
    }
}

// Few samples make a picture noisy, but as bright as many do.
TEST_F(Twins, DrawEvenlyOverAllPixels) {
    constexpr int width = 400, height = 300, samples = 4;
    for (uint32_t dimension : {64, 65, 90}) {
        int inCorner = 0;
        for (int i = 0; i < width * height * samples; i++) {
            alignas(8) float pair[2];
            // Samples of a pixel follow each other, then pixels along a row. For i = 1605, 1605 /
            // 4 is 401, which gives x = 1, y = 1 and sample 1.
            device::deviceDraw(i / samples % width, i / samples / width, uint32_t(i % samples), dimension,
                               getTable(gpu::Argument::samplerBase2), getTable(gpu::Argument::samplerBase3),
                               pair);
            inCorner += pair[0] < 0.1f && pair[1] < 0.1f;
        }
        // The corner covers 0.1 * 0.1 of the unit square, so 4800 of the 480000 pairs should fall
        // into it. The tolerance allows 144 more or fewer, about two standard deviations of
        // independent random draws.
        EXPECT_NEAR(inCorner / double(width * height * samples), 0.01, 0.0003) << dimension;
    }
}

TEST_F(Twins, HaveTheSameNoise) {
    const PerlinNoise noise;
    for (int i = 0; i < cases; i++) {
        const NoiseParams params{.frequency = between(0.5f, 2)};
        const Vector p = anyPoint(300);
        ASSERT_NEAR(device::PerlinNoise_noise(&params.frequency, toDevice(p),
                                              getTable(gpu::Argument::samplerBase3), gpu::noisePermutation,
                                              gpu::noiseGradients),
                    noise.noise(params, p.x, p.y, p.z), 2e-4f);
        // Even cases pass a smooth of exactly 0, which a random draw would hardly ever give.
        const float x = between(0, 1), smooth = i % 2 ? between(0, 0.1f) : 0;
        ASSERT_NEAR(device::sramp(x, 0.3f, 0.7f, smooth), softThreshold(x, 0.3, 0.7, smooth), 1e-4f) << x;
    }
}

TEST_F(Twins, BendAndReflectAlike) {
    int totals = 0;
    for (int i = 0; i < cases; i++) {
        // The normal is drawn independently of the view, so the view meets it from either side,
        // and the ior lies below as well as above 1.
        const Vector view = normalize0(anyPoint(1)), normal = normalize0(anyPoint(1));
        const float ior = between(0.5f, 2.5f);
        const auto [refracted, isTotal] = refractDirection(view, normal, ior);
        int internal;
        const device::float4 bent = device::getRefractDir(toDevice(view), toDevice(normal), ior, &internal);
        ASSERT_EQ(bool(internal), isTotal) << i;
        // Directions are compared before the cases of total reflection are left out, so both sides
        // must agree on the vector they return there too.
        ASSERT_LT((Vector(bent[0], bent[1], bent[2]) - refracted).length(), 1e-3f) << i;
        totals += isTotal;
        if (isTotal) continue;
        ASSERT_NEAR(device::getFresnel(toDevice(view), toDevice(normal), bent, ior),
                    getFresnel(view, normal, refracted, ior), 2e-3f)
            << i;
    }
    // Without a single total reflection, the comparison of the flags above would have proved
    // little.
    EXPECT_GT(totals, 0);
}

// Down to lobes within which a float's cosine is 1.
TEST_F(Twins, DrawFromTheSameLobes) {
    for (int i = 0; i < cases; i++) {
        // Exponents spread evenly over the powers of ten, from 0.1 to 10^12.
        const float exponent = std::pow(10.0f, between(-1, 12)), u = between(0.001f, 0.999f);
        float density;
        const device::float4 dir = device::getSpecularDirEx(u, between(0, 1), exponent, &density);
        const float sine = sampleCosineLobe(exponent, u, 0).x;
        // Ratios are compared, not differences: where a float's cosine rounds to 1 the sine is
        // below about 0.00025, and an absolute tolerance of 0.001 would let any such value pass.
        // The angle v is random on the device's side, hence the length over x and y.
        ASSERT_NEAR(std::hypot(dir[0], dir[1]) / sine, 1, 1e-3f) << exponent;
        ASSERT_NEAR(density / getCosineLobeDensity(exponent, u), 1, 1e-3f) << exponent;
        // The density computed again from the direction alone has to match the one that came with
        // the draw, within ten times the tolerance.
        ASSERT_NEAR(device::getSpecularDensity(dir, toDevice({0, 0, 1}), exponent) / density, 1, 1e-2f)
            << exponent;
    }
}

TEST_F(Twins, HaveTheAnglesOfTheLibrary) {
    for (int i = 0; i < cases; i++) {
        // The first cases take x = -1, 0 and 1, the ends and the middle of the arc cosine's range.
        // Every fifth y is 0, so case 0 asks for atan2(0, -1), which is pi.
        const float x = i < 3 ? float(i - 1) : between(-1, 1), y = i % 5 ? between(-1, 1) : 0;
        ASSERT_NEAR(device::deviceAtan2(y, x), std::atan2(y, x), 1e-6f) << y << ", " << x;
        ASSERT_NEAR(device::deviceAcos(x), std::acos(x), 1e-6f) << x;
    }
}
