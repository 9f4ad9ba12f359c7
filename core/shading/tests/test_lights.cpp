// Light by the laws that it follows, whichever way it is gathered.

#include "core/shading/tests/lights.h"

using namespace KUtils;

namespace {

const Vector down(0, 0, -1);

// The lambda is called long after this function has returned, so it holds its own copy of the
// albedo.
Surface matteFloor(const Color& albedo = Color::white()) {
    return Surface({-10, -10, 0}, {20, 0, 0}, {0, 20, 0},
                   [=](KeloContext& ctx) { return new Matte(ctx, albedo); });
}

TEST(Lights, PointLightFallsWithSquareAndCosine) {
    TestScene scene;
    PointLight& light = scene.add<PointLight>(pointLight);
    Surface floor = matteFloor({1, 0.5f, 0.25f});
    scene.add(floor);
    scene.begin();
    for (float x : {0.0f, 1.0f, 2.5f})
        for (float height : {1.0f, 2.0f, 5.0f}) {
            light.position = {0, 0, height};
            const float d2 = x * x + height * height;
            // Intensity over squared distance, times the cosine at the floor. For x = 1 and height
            // 2 that is 4 / 5 * 2 / 2.236 = 0.716.
            const float expected = 4 / d2 * height / std::sqrt(d2);
            expectNear(scene.trace({x, 0, 0.5f}, down), Color(1, 0.5f, 0.25f) * expected, 1e-5f);
        }
    // Below the floor aim() returns 0, and the result must be exactly black.
    light.position = {0, 0, -1};
    expectNear(scene.trace({0, 0, 0.5f}, down), Color(), 0);
    light.position = {0, 0, 2};
    // From here on the light answers only calls with an IrradSample. At height 2 it gives 4 / 4 =
    // 1, so that the floor shows its albedo.
    light.storedOnly = scene.sequence.gi.on = 1;
    expectNear(scene.trace({0, 0, 0.5f}, down), {1, 0.5f, 0.25f}, 1e-5f);
    // This switch must silence the indirect part, too: at height 1 the floor would otherwise show
    // four times its albedo.
    scene.sequence.options.light_doLights = 0;
    light.position = {0, 0, 1};
    expectNear(scene.trace({0, 0, 0.5f}, down), Color(), 0);
}

// Both lights and their reflection, summed over small pieces.
Color quadrature(std::initializer_list<const AreaLight*> lights, const Vector& point, const Vector& normal) {
    Color sum;
    constexpr int n = 200;
    for (const AreaLight* light : lights)
        for (int i = 0; i < n * n; i++) {
            const Surface& s = *light->surface;
            const Vector to = s.corner + s.u * ((i % n + 0.5f) / n) + s.v * ((i / n + 0.5f) / n) - point;
            // One of n * n equal pieces, taken at its middle. Visibility is not tested: seen from
            // the test's point one light lies to the left and the other to the right, so neither
            // hides the other.
            sum += light->radiance * (dot(normalize0(to), normal) * 2 / light->getPdf(to) / (n * n));
        }
    return sum;
}

TEST(Lights, AreaLightsCountOnceHoweverTheyAreSampled) {
    TestScene scene;
    AreaLight &near = scene.add<AreaLight>(areaLight), &far = scene.TestRenderWith::add<AreaLight>(areaLight);
    far.radiance = {8, 4, 2};
    LitSurface nearSurface({-0.5f, -0.5f, 0.4f}, {0, 1, 0}, {1, 0, 0}, near);
    LitSurface farSurface({1, -1, 2}, {0, 2, 0}, {2, 0, 1}, far);
    Surface floor = matteFloor();
    scene.add(floor);
    scene.add(nearSurface);
    scene.add(farSurface);
    scene.begin();
    const Vector point(0.8f, 0, 0);
    const Color expected = quadrature({&near, &far}, point, {0, 0, 1});
    // The ray starts 0.01 above the floor and thus below both lights, so that it meets nothing but
    // the floor.
    auto look = [&](int gi, int lights, int samples) {
        scene.sequence.gi.on = gi;
        near.enabled = far.enabled = lights;
        return scene.trace(point + Vector(0, 0, 0.01f), down, samples);
    };
    const float tolerance = 0.01f * expected.intensity();
    expectNear(look(0, 1, 64), expected, tolerance);                        // through the lights
    // LitSurface now has the weight 1, but rays find the lights only by chance, which takes more
    // samples.
    expectNear(look(1, 0, 512), expected, tolerance);                       // through the surface's own rays
    expectNear(look(1, 1, 64), expected, tolerance);                        // both, weighted
    // The near light is enabled and getPdf is not 0, yet a camera ray must get practically the
    // whole weight.
    expectNear(scene.trace({0, 0, 0.2f}, {0, 0, 1}), near.radiance, 1e-5f); // the light itself
}

TEST(Lights, LinksDecideWhoIsLitAndWhoCastsShadows) {
    struct Linker : LightLinkerInterface {
        PluginBase* getPlugin() override { return nullptr; }
        Table<LightInterface*>* getLights(int objectKey) override {
            // The empty table leaves the object without lights, while null sets no limit.
            return objectKey == unlit ? &none : nullptr;
        }
        int castsShadow(int objectKey, LightInterface* light) override {
            // 0 only if both the object and the light match, so that setting one of them changes
            // nothing.
            return objectKey != passed || light != passes;
        }
        Table<LightInterface*> none;
        int unlit = -1, passed = -1;
        LightInterface* passes = nullptr;
    } linker;
    TestScene scene;
    PointLight& light = scene.add<PointLight>(pointLight);
    Surface floor = matteFloor();
    Surface screen({-1, -1, 1}, {2, 0, 0}, {0, 2, 0}, [](KeloContext& ctx) { return new Matte(ctx, {}); });
    scene.add(floor);
    scene.add(screen);
    scene.begin();
    // Starts between the floor and the screen: only the shadow ray can meet the screen.
    auto look = [&] { return scene.trace({0, 0, 0.5f}, down).r; };
    EXPECT_EQ(look(), 0);
    scene.renderer.addInterface(&linker, 0);
    linker.passed = screen.renderID;
    EXPECT_EQ(look(), 0); // another light may pass
    linker.passes = &light;
    // 4 / (2 * 2) = 1, as if the screen were not there.
    EXPECT_NEAR(look(), 1, 1e-5f);
    linker.unlit = floor.renderID;
    EXPECT_EQ(look(), 0);
    scene.renderer.removeInterface(&linker);
}

} // namespace
