#include "test_render.h"

using namespace KUtils;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Light with noise and detail, and objects in stripes.
void makePicture(TestRender& render) {
    render.width = 130, render.height = 70;
    render.renderer.light = [](KeloContext& ctx) {
        float noise = ctx.getDMCValue() * ctx.getDMCValue();
        return Color(noise, std::abs(ctx.rayDir.x) * 3, float(ctx.time) + float(ctx.rayOrigin.y));
    };
    render.renderer.object = [](KeloContext& ctx) { return int(ctx.imageX / 7 + ctx.imageY / 11) % 3; };
}

struct TentFilter : ImageFilter {
    explicit TentFilter(float radius) : radius(radius) {}
    float getRadius() override { return radius; }
    long double getWeight(double x, double y) override {
        return std::max(0.0, 1 - std::hypot(x, y) / radius);
    }
    float radius;
};

TEST(Render, ImageIsTheSameOnAnyNumberOfThreads) {
    TentFilter tent(1.6f);
    for (int sampler = 0; sampler < 3; sampler++)
        for (ImageFilter* filter : {static_cast<ImageFilter*>(nullptr), static_cast<ImageFilter*>(&tent)}) {
            std::vector<Color> images[2];
            for (int i = 0; i < 2; i++) {
                TestRender render;
                makePicture(render);
                render.threads = i ? 8 : 1;
                render.setup = [&](KeloSequenceData& s) {
                    s.imageSampler.type = sampler;
                    s.imageSampler.fixed_subdivs = 2;
                    s.pixelFilter = filter;
                    s.cameraDof.on = s.motionBlur.on = 1;
                };
                render.setupFrame = [](KeloFrameData& f) { f.focal_dist = 10; };
                images[i] = render.renderColors();
            }
            ASSERT_EQ(images[0].size(), 130u * 70);
            EXPECT_TRUE(images[0] == images[1]) << "sampler " << sampler << " filter " << (filter != nullptr);
        }
}

} // namespace
