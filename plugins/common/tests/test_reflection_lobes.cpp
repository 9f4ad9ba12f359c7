/*
 * Checks reflection models against their own promises: that samples follow the stated density,
 * that the density adds up to 1, and that brushing stretches a lobe without moving it off the
 * mirror direction. The first test integrates the same light in two ways, once through sample and
 * once through getDensity on an even grid over the sphere, and compares the results.
 */
#include "plugins/common/materials/reflection_lobes.h"

#include "sdk/sampling/basis.h"

#include <gtest/gtest.h>

using namespace KUtils;

namespace {

// Equal steps of z cut a sphere into bands of equal area, so even steps of z and phi give
// directions of equal weight. The max keeps rounding from putting a negative number under the
// root.
Vector onSphere(float z, float phi) {
    const float r = std::sqrt(std::max(0.0f, 1 - z * z));
    return {r * std::cos(phi), r * std::sin(phi), z};
}

// Light that is gathered by samples and by summing over all directions.
TEST(ReflectionLobes, DensityTellsWhereSamplesGo) {
    // The order has to match the numbers that ReflectionModel::get takes, 0 to 3.
    enum { phong, blinn, ward, theKelo };
    const struct {
        int type;
        float glossiness, angle, anisotropy;
    } cases[] = {
        {phong, 0, 0.7f, 0},       {phong, 0.6f, 0, 0},        {phong, 0.8f, 1.3f, 0},
        {phong, 0.6f, 0.7f, 0.5f}, {blinn, 0.3f, 0, 0},        {blinn, 0.6f, 0.7f, 0},
        {blinn, 0.8f, 1.3f, 0},    {blinn, 0.6f, 0.7f, -0.5f}, {ward, 0, 0, 0},
        {ward, 0.5f, 0.7f, 0},     {ward, 0.9f, 1.3f, 0},      {ward, 0.6f, 0.3f, 0.5f},
        {theKelo, 0.3f, 0.7f, 0},  {theKelo, 0.6f, 1.3f, 0},   {theKelo, 0.9f, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message()
                     << c.type << ", " << c.glossiness << ", " << c.angle << ", " << c.anisotropy);
        const ReflectionModel& model = *ReflectionModel::get(c.type);
        // The ray travels towards the surface, so its z is negative; angle is measured from the
        // normal in radians.
        const Vector normal(0, 0, 1), in(std::sin(c.angle), 0, -std::cos(c.angle));
        const auto [u, v] = makeOrthonormalBasis(normal);
        const ReflectionLobe lobe = model.makeLobe(model.getExponent(c.glossiness), in, {in.x, in.y, -in.z},
                                                   makeBrushedFrame(u, v, normal, c.anisotropy, 0));
        // Lopsided on purpose: a lobe that leans or is turned the wrong way changes the result.
        auto light = [](const Vector& d) { return 1 + 0.5 * d.x + 0.3 * d.y * d.z; };

        double sampled = 0, summed = 0, total = 0;
        constexpr int n = 100, m = 1000;
        for (int i = 0; i < n * n; i++) {
            const LobeSample s = model.sample(lobe, (float(i % n) + 0.5f) / n, (float(i / n) + 0.5f) / n);
            // Samples already crowd where the density is high, so their plain mean stands for the
            // integral of light times density.
            sampled += light(s.dir) / (n * n);
            EXPECT_NEAR(model.getDensity(lobe, s.dir) / s.pdf, 1, 0.01f);
        }
        for (int i = 0; i < m * m; i++) {
            const Vector d = onSphere((float(i % m) + 0.5f) / m * 2 - 1, 6.2831853f * float(i / m) / m);
            // Densities count the hemisphere's 2 pi as 1. The grid spreads 4 pi over m * m points,
            // so each point weighs 2 / (m * m).
            const double density = model.getDensity(lobe, d) * 2.0 / (double(m) * m);
            total += density;
            summed += density * light(d);
        }
        EXPECT_NEAR(total, 1, 0.001f);
        EXPECT_NEAR(summed, sampled, 0.001f);
    }
    EXPECT_EQ(ReflectionModel::get(-1), nullptr);
    EXPECT_EQ(ReflectionModel::get(4), nullptr);
}

// Brushed metal shows a lamp where it mirrors the rest of the room.
TEST(ReflectionLobes, AnisotropyKeepsTheMirrorDirection) {
    const Vector normal(0, 0, 1), in(0.8f, 0, -0.6f), mirror(0.8f, 0, 0.6f);
    const Matrix plain({1, 0, 0}, {0, 1, 0}, normal), stretched({2, 0, 0}, {0, 0.5f, 0}, normal);
    for (int type = 0; type < 3; type++) {
        const ReflectionModel& model = *ReflectionModel::get(type);
        const ReflectionLobe lobe = model.makeLobe(model.getExponent(0.8f), in, mirror, {plain, stretched});
        const float peak = model.getDensity(lobe, mirror);
        for (float offset : {-0.1f, 0.1f}) {
            // Both offsets are unit vectors at right angles to mirror, so 0.1 tilts the direction
            // by about 5.7 degrees either way.
            const float along = model.getDensity(lobe, normalize0(mirror + Vector(0.6f, 0, -0.8f) * offset)),
                        across = model.getDensity(lobe, normalize0(mirror + Vector(0, 1, 0) * offset));
            EXPECT_GT(peak, 0.9f * along) << type; // wide lobes lean away from the ray
            EXPECT_GT(along, across) << type;
        }
    }
}

} // namespace
