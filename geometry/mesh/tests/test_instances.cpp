/*
 * Checks what an instance gives to shaders: its user attributes, its transforms over time and the
 * data of its particle. Most tests compile an instance from two samples at the times 0 and 1, wrap
 * it in a shade instance and ask at time 0.5, so the expected values lie half way between the
 * samples. The context is filled by hand in place of a hit.
 */
#include "geometry/mesh/base_shade.h"

#include <gtest/gtest.h>

using namespace KUtils;

namespace {

BaseInstance makeInstance(const char* attributes = nullptr) {
    return BaseInstance(nullptr, nullptr, nullptr, 5, nullptr, nullptr, TraceTransform::identity(), 6,
                        attributes, 1);
}

TraceTransform movedBy(double x, double y, double z) { return {Matrix::identity(), {x, y, z}}; }

// The first of two equal names wins, and an empty value is found as an empty text, not as null. A
// piece that is not one name, one equals sign and a value ends the reading: "a;b=2" finds no b,
// while "a=1;b" still finds a.
TEST(Instances, ReadUserAttributes) {
    struct Case {
        const char* text;
        const char *a, *b;
    };
    const Case cases[] = {{"a=1;b=2", "1", "2"},       {"a=1;a=2", "1", nullptr},    {"a=;b=2", "", "2"},
                          {"a;b=2", nullptr, nullptr}, {"=1;b=2", nullptr, nullptr}, {"a=1;b", "1", nullptr},
                          {"a=1=2", nullptr, nullptr}, {"", nullptr, nullptr},       {"b=x;", nullptr, "x"}};
    for (const Case& one : cases) {
        const BaseInstance instance = makeInstance(one.text);
        EXPECT_STREQ(instance.findUserAttribute("a"), one.a) << one.text;
        EXPECT_STREQ(instance.findUserAttribute("b"), one.b) << one.text;
    }
    EXPECT_EQ(makeInstance("a=1").findUserAttribute(nullptr), nullptr);
}

// The first sample decides the side for the whole motion. When it mirrors, the normals of the
// later unmirrored sample are turned too, or they would change sides on the way.
TEST(Instances, KeepNormalsOnTheirSide) {
    const TraceTransform mirror({{-1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {});
    const double times[2] = {0, 1};
    BaseInstance instance = makeInstance();
    const TraceTransform first[2] = {mirror, movedBy(0, 0, 0)}, second[2] = {movedBy(0, 0, 0), mirror};
    instance.compile(nullptr, first, times, 2);
    EXPECT_EQ(instance.normalMatrices[0].f[0], Vector(-1, 0, 0));
    EXPECT_EQ(instance.normalMatrices[1].f[0], Vector(-1, 0, 0));
    instance.compile(nullptr, second, times, 2);
    EXPECT_EQ(instance.normalMatrices[0].f[0], Vector(1, 0, 0));
    instance.clear(nullptr);
    // Clearing an instance that is already empty must do no harm.
    instance.clear(nullptr);
    EXPECT_EQ(instance.getSampleCount(), 0);
}

// Half way, the moving instance stands at x = 1, so the world point (1,0,0) is its origin. The
// still one stays at the first sample and gives the point back unchanged. Vectors ignore the
// offset.
TEST(Instances, TakeHitsIntoTheirSpace) {
    BaseInstance instance = makeInstance();
    const TraceTransform way[2] = {movedBy(0, 0, 0), movedBy(2, 0, 0)};
    const double times[2] = {0, 1};
    instance.compile(nullptr, way, times, 2);
    BaseShadeInstance moving(instance, {0, true}), still(instance, {});
    KeloContext ctx;
    ctx.hitPoint = {1, 0, 0};
    ctx.time = 0.5;
    EXPECT_EQ(moving.getObjectPoint(ctx), Vector(0, 0, 0));
    EXPECT_EQ(still.getObjectPoint(ctx), Vector(1, 0, 0));
    EXPECT_EQ(moving.objectToWorldPoint(ctx, {}), Vector(1, 0, 0));
    EXPECT_EQ(moving.worldToObjectVector(ctx, {1, 0, 0}), Vector(1, 0, 0));

    // A quarter turn about z together with a shift. Whatever pose lies half way, going to the
    // world and back must return the same point.
    const TraceTransform rolling[2] = {movedBy(0, 0, 0), {{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}}, {4, 0, 0}}};
    BaseInstance wheel = makeInstance();
    wheel.compile(nullptr, rolling, times, 2);
    BaseShadeInstance turning(wheel, {0, true});
    const Vector back =
        turning.worldToObjectPoint(ctx, TracePoint(turning.objectToWorldPoint(ctx, {1, 2, 3})));
    EXPECT_LT(length(back - Vector(1, 2, 3)), 1e-5f);

    // This matrix drops z and has no inverse, yet the point at the instance's offset must still
    // lead to its origin.
    const Matrix flat({1, 0, 0}, {0, 1, 0}, {0, 0, 0});
    const TraceTransform sliding[2] = {{flat, {}}, {flat, {2, 0, 0}}};
    BaseInstance plan = makeInstance();
    plan.compile(nullptr, sliding, times, 2);
    EXPECT_EQ(BaseShadeInstance(plan, {0, true}).getObjectPoint(ctx), Vector(0, 0, 0));

    // The hit has flipped the normal. In object space it is expected turned back, in world space
    // as the hit left it, and in both cases brought from length 2 to 1.
    ctx.normal = ctx.surfaceNormal = ctx.geomNormal = {0, 0, 2};
    ctx.normalFlipped = 1;
    EXPECT_EQ(still.getSmoothNormal(ctx, 1), Vector(0, 0, -1));
    EXPECT_EQ(still.getGeometricNormal(ctx, 0), Vector(0, 0, -1));
    EXPECT_EQ(still.getWorldNormal(ctx, 1), Vector(0, 0, 1));
}

// The interface is there only once particle data has been set. Index 0 counts as no particle, so
// the 9s must not appear, and index 2 lies past the end of the lists: both give zeros. Channel 3
// has no list and gives 0 as well.
TEST(Instances, PassOnParticleData) {
    BaseInstance instance = makeInstance();
    BaseShadeInstance shade(instance, {});
    KeloContext ctx;
    EXPECT_FALSE(queryInterface<KeloPerParticleDataInterface>(&shade));
    const Vector velocities[2] = {{9, 9, 9}, {1, 2, 3}};
    const float values[2] = {9, 4};
    ParticleChannels channels = {};
    channels.vectors[1] = {velocities, 0, 2};
    channels.floats[3] = {values, 0, 2}; // the place of channel 4
    for (const int index : {0, 1, 2}) {
        instance.setParticleData(&channels, index);
        auto* particle = queryInterface<KeloPerParticleDataInterface>(&shade);
        ASSERT_TRUE(particle);
        EXPECT_EQ(particle->getParticleVelocity(ctx), index == 1 ? velocities[1] : Vector());
        EXPECT_EQ(particle->getParticleFloat(ctx, 4), index == 1 ? 4 : 0);
        EXPECT_EQ(particle->getParticleFloat(ctx, 3), 0);
    }
}

} // namespace
