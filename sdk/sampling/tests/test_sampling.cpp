/*
 * Checks the sampler tables, the lobes, refraction and the frames against fixed numbers and
 * against each other. Fixed numbers hold the sampler to its exact sequence. Densities are compared
 * with the samples they belong to and summed over the sphere, and derivatives are compared with a
 * small real step.
 */
#include "sdk/sampling/frames.h"
#include "sdk/sampling/lobes.h"
#include "sdk/sampling/sampler_tables.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

using namespace KUtils;
using testing::ElementsAreArray;

namespace {

void expectNear(const Vector& a, const Vector& b, float tolerance = 2e-6f) {
    EXPECT_LT((a - b).length(), tolerance) << a.x << ' ' << a.y << ' ' << a.z;
}

TEST(Sampling, TablesArePermutations) {
    // Two threads ask for the tables at the same time, so that the first build is tried under
    // competition.
    std::thread other(initSamplerTables);
    initSamplerTables();
    other.join();
    // Copies, because the tables are sorted below and the originals are const.
    std::vector<uint16_t> base2 = getSamplerBase2Entries(), base3 = getSamplerBase3Entries();
    // The first entries depend on seed, generator and shuffle order, which sorting alone would not
    // reveal.
    EXPECT_THAT(std::vector(base2.begin(), base2.begin() + 8),
                ElementsAreArray({8366, 41134, 24750, 57518, 16558, 49326, 174, 32942}));
    EXPECT_THAT(std::vector(base3.begin(), base3.begin() + 8),
                ElementsAreArray({15239, 37762, 47539, 3640, 31760, 58282, 8227, 24852}));
    for (auto* table : {&base2, &base3}) {
        std::ranges::sort(*table);
        // Once sorted, a permutation of 0 .. n - 1 has each entry equal to its place.
        for (size_t i = 0; i < table->size(); i++) ASSERT_EQ((*table)[i], i);
    }
    EXPECT_EQ(base2.size(), 65536u);
    EXPECT_EQ(base3.size(), 59049u);
}

TEST(Sampling, Values) {
    // Index 1 adds a half to the value of index 0, and index 2 a quarter. Component 2 of dimension
    // 0 is component 0 of dimension 1. Index 65536 is the first with a wider step between
    // dimensions, 1263 instead of 1024.
    struct {
        uint32_t stream, index, dimension, component;
        double value;
    } cases[] = {{0, 0, 0, 0, 0.127656977}, {0, 0, 0, 1, 0.932185483},    {0, 1, 0, 0, 0.627656977},
                 {0, 2, 0, 0, 0.377656977}, {1, 0, 0, 0, 0.867891352},    {0, 0, 1, 0, 0.253145258},
                 {0, 0, 0, 2, 0.253145258}, {0, 65536, 1, 0, 0.686746638}};
    for (auto& c : cases)
        EXPECT_NEAR(getSamplerValue(c.stream, c.index, c.dimension, c.component), c.value, 1e-9);
    // Asking for component 1 still gives the whole pair, in the order of components 0 and 1.
    auto [first, second] = getSamplerValuePair(0, 0, 0, 1);
    EXPECT_FLOAT_EQ(first, 0.127656977f);
    EXPECT_FLOAT_EQ(second, 0.932185483f);
}

TEST(Sampling, Lobes) {
    const Vector in(0.6f, 0, -0.8f);
    const Matrix identity = Matrix::identity();
    auto main = sampleTheKeloLobe(0.25f, 0.125f, 0.5f, in, identity, identity);
    expectNear(main.dir, {0.609346f, 0.462573f, 0.643991f});
    EXPECT_NEAR(main.pdf, 1.895486f, 2e-6f);
    EXPECT_NEAR(evalTheKeloLobe(main.dir, 0.5f, in, identity), main.pdf, 1e-5f);
    // With c = 0 the density is 2 p.z, and p.z is the root of 0.25, so it is 1.
    EXPECT_NEAR(sampleTheKeloLobe(0.25f, 0.125f, 0, in, identity, identity).pdf, 1, 1e-6f);

    expectNear(sampleWardLobe(0.25f, 0.125f, 0.5f, in, identity), {0.899677f, 0.299677f, 0.317449f});
    // u = 0 puts the half vector on the normal whatever v is, which leaves a plain mirror
    // reflection.
    expectNear(sampleWardLobe(0, 0.3f, 0.5f, in, identity), {0.6f, 0, 0.8f});

    // a mirror is no place for 0 / 0
    auto mirror = sampleTheKeloLobe(0, 0, 1, in, identity, identity);
    expectNear(mirror.dir, {0.6f, 0, 0.8f});
    EXPECT_EQ(mirror.pdf, 1e18f);
    EXPECT_EQ(evalTheKeloLobe(mirror.dir, 1, in, identity), 1e18f);
    // At c = 1 a direction off the mirror direction has no density at all.
    EXPECT_EQ(evalTheKeloLobe(main.dir, 1, in, identity), 0);
}

// What is drawn has the density that is told for it, in any frame, and all densities together make one.
TEST(Sampling, LobeDensitiesBelongToTheirSamples) {
    // The three axes are of unit length and at right angles, so the transpose is the inverse. The
    // tilt would reveal a mix-up of the two matrices, which the identity hides.
    Matrix toWorld = Matrix({0.36f, 0.48f, -0.8f}, {-0.8f, 0.6f, 0}, {0.48f, 0.64f, 0.6f}),
           toLocal = transpose(toWorld);
    for (float c : {0.0f, 0.3f, 0.9f})
        for (const Vector& local : {Vector(0, 0, -1), Vector(0.6f, 0, -0.8f), Vector(0.7f, 0.7f, -0.1414f)})
            for (uint32_t i = 0; i < 100; i++) {
                auto [u, v] = getSamplerValuePair(0, i, 0, 0);
                Vector in = toWorld * normalize0(local);
                auto drawn = sampleTheKeloLobe(u, v, c, in, toWorld, toLocal);
                float told = evalTheKeloLobe(drawn.dir, c, in, toLocal);
                // A ratio, because densities differ widely in size between c = 0 and c = 0.9.
                EXPECT_NEAR(told / drawn.pdf, 1, 2e-3f) << c << ' ' << u << ' ' << v;
            }

    double sum = 0;
    const int steps = 400;
    Vector in(0.6f, 0, -0.8f);
    for (int i = 0; i < steps; i++)
        for (int j = 0; j < steps; j++) {
            // Equal steps in z and phi cut the sphere into patches of equal area, so the densities
            // can be added without weights. The halves take the middle of each patch.
            double z = (i + 0.5) / steps * 2 - 1, phi = (j + 0.5) / steps * 2 * M_PI,
                   r = std::sqrt(1 - z * z);
            Vector dir(float(r * std::cos(phi)), float(r * std::sin(phi)), float(z));
            sum += evalTheKeloLobe(dir, 0.5f, in, Matrix::identity());
        }
    EXPECT_NEAR(sum * 2 / steps / steps, 1, 5e-3); // 4 pi of solid angle, and 2 pi in the densities
}

TEST(Sampling, RefractionCarriesDerivatives) {
    const Vector normal(0, 0, 1), a(0.1f, 0, 0), b(0, 0.1f, 0);
    auto straight = refractWithDerivatives({0, 0, -1}, normal, 1.5f, a, b);
    EXPECT_FALSE(straight.totalReflection);
    expectNear(straight.dir, {0, 0, -1});
    // Head on, a sideways change is only scaled by 1 / 1.5.
    expectNear(straight.dDir1, a / 1.5f);

    // The step is at right angles to `in`, so `moved` keeps unit length but for about a millionth.
    Vector in(0.6f, 0, -0.8f), moved(0.6f - 0.8e-3f, 0, -0.8f - 0.6e-3f); // a thousandth of a turn further
    auto bent = refractWithDerivatives(in, normal, 1.5f, moved - in, b);
    // The sine goes from 0.6 to 0.6 / 1.5 = 0.4, and the cosine is the root of 1 - 0.16.
    expectNear(bent.dir, {0.4f, 0, -std::sqrt(0.84f)});
    // The derivative has to match the difference of two refracted rays; what remains is of second
    // order in the step.
    expectNear(bent.dDir1, refractWithDerivatives(moved, normal, 1.5f, a, b).dir - bent.dir, 2e-6f);

    // The ray comes from behind the normal at a sine of 0.8, and 1.5 * 0.8 = 1.2 is more than a
    // sine can be.
    auto total = refractWithDerivatives({0.8f, 0, 0.6f}, normal, 1.5f, a, b);
    EXPECT_TRUE(total.totalReflection);
    expectNear(total.dir, {0.8f, 0, -0.6f});
    expectNear(total.dDir1, a);
}

TEST(Sampling, TriangleFrames) {
    Vector p0(1, 1, 1), p1(3, 1, 1), p2(1, 2, 1.5f), q0, q1(1, 0, 0), q2(0.5f, 1, 0);
    auto m = computeFaceMappingMatrix(p0, p1, p2, q0, q1, q2);
    ASSERT_TRUE(m);
    expectNear(*m * (p1 - p0), q1);
    expectNear(*m * (p2 - p0), q2);
    // The third corner lies on the line through the first two. In the next check the texture
    // triangle is the flat one.
    EXPECT_FALSE(computeFaceMappingMatrix(p0, p1, p1 + (p1 - p0), q0, q1, q2));
    EXPECT_FALSE(computeFaceMappingMatrix(p0, p1, p2, q0, q1, q1));
    EXPECT_EQ(frameFromTwoVectors({}, {}).f[2], Vector());

    Vector a(1, 2, 0), b(0, 1, 1);
    auto [s, t] = decomposeInBasis(a, b, a * 3 - b * 2);
    EXPECT_NEAR(s, 3, 1e-5f);
    EXPECT_NEAR(t, -2, 1e-5f);
    // The second vector is twice the first: det = 5 * 20 - 10 * 10 = 0.
    EXPECT_EQ(decomposeInBasis(a, a * 2, b), (std::array<float, 2>{0, 0}));
}

TEST(Sampling, OffsetCameras) {
    Transform camera(Matrix::identity(), {5, 6, 7});
    EXPECT_EQ(offsetFrameOrigin(camera, 2, 0, 10), Transform(camera.m, {3, 6, 7}));
    for (int mode : {1, 2}) {
        // 3 aside and 4 ahead make the distance to the target 5, and the axes shrink to 4 / 5 =
        // 0.8.
        Transform left = offsetFrameOrigin(camera, 3, mode, 4);
        expectNear(left.offs, {2, 6, 7});
        expectNear(left.offs - left.m.f[2] * 5, {5, 6, 3}); // both look at the point 4 units ahead
        expectNear(left.m.f[1], {0, 0.8f, 0});
        // Mode 1 turns the first axis with the view, mode 2 leaves its direction; its length is
        // 0.8 in both.
        expectNear(left.m.f[0], mode == 1 ? Vector(0.64f, 0, 0.48f) : Vector(0.8f, 0, 0));
    }
    expectNear(offsetFrameOriginForward(camera, 3, 1, 4).offs, {8, 6, 7});
}

} // namespace
