/*
 * Pins the colours of wavelengths, glass and glowing bodies to known numbers, and checks that the
 * weights of the whole range average to white.
 */
#include "plugins/common/spectrum.h"

#include <gtest/gtest.h>

using namespace KUtils;

namespace {

void expectNear(const Color& a, const Color& b, float tolerance) {
    for (int i = 0; i < 3; i++) EXPECT_NEAR(a[i], b[i], tolerance) << "component " << i;
}

TEST(Spectrum, SplitsWhiteAndPutsItTogether) {
    expectNear(getWavelengthWeight(0.5f), {0, 2.2713f, 1.1507f}, 1e-4f);
    expectNear(getWavelengthWeight(0.6f), {4.4766f, 0.8881f, 0}, 1e-4f);
    Color sum;
    constexpr int n = 20000;
    // Steps of about 0.016 nm, taken at their middles, are far finer than the 5 nm of the tables.
    for (int i = 0; i < n; i++)
        sum += getWavelengthWeight(shortestWavelength +
                                   (longestWavelength - shortestWavelength) * (float(i) + 0.5f) / n) /
               n;
    expectNear(sum, Color::white(), 1e-4f);
    EXPECT_NEAR(colorMatchingAt(557.5f).x, 0.665f, 1e-6f);
    EXPECT_EQ(colorMatchingAt(359), Vector());
    // The end of the range is exclusive, so 710 nm already counts as outside.
    EXPECT_EQ(colorMatchingAt(710), Vector());
}

TEST(Spectrum, BendsBlueMoreThanRed) {
    EXPECT_NEAR(brdfFitCurve(0.45f, 1.5f, 50), 1.51077f, 1e-5f);
    EXPECT_NEAR(brdfFitCurve(0.5892f, 1.5f, 50), 1.5f, 1e-5f);
    // With an index of 1 the dispersion term is exactly 0, so the comparison can be exact.
    EXPECT_EQ(brdfFitCurve(0.7f, 1, 50), 1);
}

TEST(Spectrum, GlowsFromRedToBlue) {
    expectNear(blackbodyColor(2000), {2.08f, 0.78f, 0.13f}, 0.01f);
    expectNear(blackbodyColor(6500), {0.86f, 1.03f, 1.11f}, 0.01f);
    expectNear(blackbodyColor(10000), {0.64f, 0.99f, 1.38f}, 0.01f);
}

} // namespace
