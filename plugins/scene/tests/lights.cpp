#include "plugins/scene/tests/light_scene.h"

using namespace KUtils;

namespace {

const Vector down(0, 0, -1);

// Looks for light as a matte surface does, but as if no light had samples of its own.
class RayMatte : public TestLayer {
public:
    using TestLayer::TestLayer;
    Color getDiffuseColor(Color&) override { return {}; }
    Color getLightMult(Color&) override { return {}; }
    Color eval(KeloContext&, const Vector&, Color&, Color&, float, int) override { return {}; }
    void traceForward(KeloContext& ctx, int doDiffuse) override { BRDFSampler::traceForward(ctx, doDiffuse); }
    KeloContext* getNewContext(KeloContext& ctx, int&, int) override {
        return ctx.newSpawnContext(2, Color::white(), spawnDiffuse, ctx.normal);
    }
    float setupContext(KeloContext&, KeloContext& child, float u, int) override {
        const float phi = 6.2831853f * getDMCParam(child, 1), r = std::sqrt(1 - u);
        child.setDir({r * std::cos(phi), r * std::sin(phi), std::sqrt(u)});
        return 1;
    }
};

// Light from a parallel rectangle of half sizes a and b right above, as a share of the whole sky.
float skyShare(float a, float b, float height) {
    auto part = [height](double p, double q) {
        const double edge = std::hypot(p, height);
        return p / edge * std::atan(q / edge);
    };
    return float(4 * (part(a, b) + part(b, a)) / 6.283185307179586);
}

TEST(OmniLight, FallsWithDistanceAndCosine) {
    LightScene scene;
    TestLight& light = scene.addLight("LightOmni").set("intensity", 4.0f).place({0, 0, 2});
    Surface floor = matteFloor();
    scene.add(floor);
    scene.begin();
    expectNear(scene.trace({0, 0, 1}, down), Color(1.0f), 1e-5f);
    expectNear(scene.trace({2, 0, 1}, down), Color(0.35355f), 1e-5f);
    EXPECT_EQ(light.as<LightInterface>().getDiffusePhotonCount(), 250000);
}

TEST(RectangleLight, IsAsBrightThroughSamplesAsThroughRays) {
    const float expected = skyShare(1, 0.5f, 1.5f);
    for (int way = 0; way < 3; way++) { // light samples, rays that meet the surface, both
        LightScene scene(way == 2);
        scene.addLight("LightRectangle")
            .set("u_size", 1.0f)
            .set("v_size", 0.25f)
            .place({0, 0, 1.5f}, {1, 0, 0}, {0, 2, 0})
            .set("color", Color(1, 2, 3));
        Surface floor = matteFloor();
        if (way == 1) floor.makeLayer = [](KeloContext& ctx) { return new RayMatte(ctx); };
        scene.add(floor);
        scene.begin();
        expectNear(scene.trace({0, 0, 1}, down, 4096), Color(1, 2, 3) * expected, 0.01f);
    }
}

} // namespace
