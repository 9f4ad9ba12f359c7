// A floor that shows the light that it measures.

#include "plugins/scene/tests/light_scene.h"

#include <kelo/texture.h>

using namespace KUtils;

namespace {

struct Showing : Surface {
    using Surface::Surface;
    void shade(KeloContext& ctx) override {
        ctx.result.set(Color(value(ctx)), Color(), Color::white(), Color());
    }
    std::function<float(KeloContext&)> value;
};

TEST(SurfaceLuminance, CountsEachLightOnce) {
    // Shares of the sky: a square of side 2 at height 1 has the first, all around it the rest.
    constexpr float squareShare = 0.55413f, rest = 1 - squareShare;
    const float expected[] = {0, squareShare, rest / 2, squareShare + rest / 2};
    for (int gi : {0, 1})
        for (int mode = 0; mode < 4; mode++) {
            LightScene scene(gi);
            scene.addLight("LightRectangle").set("subdivs", 1).place({0, 0, 1});
            auto& meter = scene.addLight("TexSurfaceLuminance", "TexMaya")
                              .set("luminance_mode", mode)
                              .as<TextureFloatInterface>();
            Showing floor({-100, -100, 0}, {200, 0, 0}, {0, 200, 0}),
                ceiling({-100, -100, 2}, {0, 200, 0}, {200, 0, 0});
            floor.value = [&](KeloContext& ctx) { return meter.getTexFloat(ctx); };
            // Diffuse rays read 0 from the meter.
            ceiling.value = [&](KeloContext& ctx) { return 0.5f + meter.getTexFloat(ctx); };
            scene.add(floor);
            scene.add(ceiling);
            scene.begin();
            const float found = scene.trace({0, 0, 0.1f}, {0, 0, -1}, 2048).r;
            // Rays alone also bring their share of the light's surface.
            if (gi && mode == 2)
                EXPECT_GT(found, expected[mode]);
            else
                EXPECT_NEAR(found, expected[mode], 0.01) << "GI " << gi << ", mode " << mode;
        }
}

TEST(SurfaceLuminance, SendsNoRayFromASurfaceThatIsBeingDisplaced) {
    LightScene scene(0);
    scene.addLight("LightRectangle").set("subdivs", 1).place({0, 0, 1});
    auto& meter = scene.addLight("TexSurfaceLuminance", "TexMaya").as<TextureFloatInterface>();
    Showing floor({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
    floor.value = [&](KeloContext& ctx) {
        ctx.rayFlags |= rayEvaluation;
        return meter.getTexFloat(ctx);
    };
    scene.add(floor);
    scene.begin();
    EXPECT_EQ(scene.trace({0, 0, 0.1f}, {0, 0, -1}, 16).r, 0);
}

} // namespace
