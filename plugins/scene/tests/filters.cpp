/*
 * Checks pixel filters by rendering and reading the filter that the sequence data holds while a
 * frame is in progress. One test compares radii and weights with figures worked out beforehand;
 * the other steps through frames by hand while animated settings choose a filter, switch it off
 * and ask for an unknown one. The pointer is null again once a frame has ended, so weights can be
 * asked for only in the render callback or between beginFrame and endFrame.
 */
#include "plugins/common/tests/scene_render.h"

using namespace KUtils;
using testing::HasSubstr;

namespace {

// The params text is pasted between braces, so it must be a bare list of JSON members.
SceneRender makeRender(const std::string& type, const std::string& params) {
    return SceneRender({"AAFilters", "SettingsImageFilter"},
                       R"({"type": ")" + type + R"(", "name": "/filter", "params": {)" + params + "}}");
}

TEST(Filters, Weights) {
    struct Case {
        const char *type, *params;
        // The radius is half the size: 3 gives 1.5. Weights need not be 1 at the centre: the
        // Gaussian has a deviation of half its radius, 0.75, and starts at 1 / (2 pi 0.75^2) =
        // 0.2829421. A size of 0 must still weigh 1 at the centre, without dividing by zero.
        double radius, weights[4]; // half a pixel apart
    } cases[] = {
        {"FilterArea", R"("size": 2)", 1, {1, 1, 1, 0}},
        {"FilterBox", "", 0.75, {1, 1, 0, 0}},
        {"FilterTriangle", R"("size": 2)", 1, {1, 0.5, 0, 0}},
        {"FilterLanczos", R"("size": 3)", 1.5, {1, 0.8269933, 0.4134967, 0}},
        {"FilterCatmullRom", "", 2, {1, 0.5625, 0, -0.0625}},
        {"FilterSinc", "", 2, {1, 0.57316, 0, -0.06368}},
        {"FilterGaussian", "", 1.5, {0.2829421, 0.2265634, 0.1163201, 0.0382918}},
        {"FilterCookVariable", "", 1.5, {0.8946008, 0.6734016, 0.2624802, 0}},
        {"FilterMitNet", "", 2, {5.33333, 3.20833, 0.33333, -0.20833}},
        {"FilterTriangle", R"("size": 0)", 0, {1, 0, 0, 0}},
        {"FilterGaussian", R"("size": 0)", 0, {1, 0, 0, 0}},
        {"FilterBox", R"("size": 0)", 0, {1, 0, 0, 0}},
    };
    for (const Case& c : cases) {
        SceneRender render = makeRender(c.type, c.params);
        render.render([&](KLRegionData&) { // its parameters were read again for the frame
            ImageFilter* filter = render.sequence.pixelFilter;
            // A failed ASSERT leaves only the lambda, so the remaining cases still run.
            ASSERT_TRUE(filter) << c.type;
            EXPECT_EQ(filter->getRadius(), c.radius) << c.type;
            for (int i = 0; i < 4; i++) {
                EXPECT_NEAR(filter->getWeight(i * 0.5, 0), c.weights[i], 1e-5) << c.type << " " << i;
                // The negative offset on the other axis shows that the filter is symmetric and
                // treats x and y alike.
                EXPECT_NEAR(filter->getWeight(0, -i * 0.5), c.weights[i], 1e-5) << c.type << " " << i;
            }
        });
        EXPECT_EQ(render.sequence.pixelFilter, nullptr);
    }
    SceneRender render = makeRender("FilterBox", "");
    render.render([&](KLRegionData&) { // a square with its left and upper edges
        EXPECT_EQ(render.sequence.pixelFilter->getWeight(-0.75, 0.7), 1);
        EXPECT_EQ(render.sequence.pixelFilter->getWeight(0.75, 0), 0);
    });
}

// Each frame has a filter of its own, and none outlives its frame.
TEST(Filters, SettingsChooseOneForEachFrame) {
    // At the times 0, 1 and 2 the settings are on with type 0, off, and on with type 6, which is
    // unknown.
    SceneRender render =
        makeRender("SettingsImageFilter", R"("size": 4, "on": {"keys": [[0, 1], [1, 0], [2, 1]]},
                                                              "type": {"keys": [[0, 0], [1, 0], [2, 6]]})");
    ASSERT_TRUE(render.renderer.beginSequence(&render.sequence));
    KeloFrameData frame;
    for (int i = 0; i < 3; i++) {
        frame.t = i;
        ASSERT_TRUE(render.renderer.beginFrame(&frame));
        render.renderer.renderImage({});
        ImageFilter* filter = render.sequence.pixelFilter;
        EXPECT_EQ(filter != nullptr, i == 0) << i;
        if (filter) {
            EXPECT_EQ(filter->getRadius(), 2);
            // The same weight as FilterSinc has above at this offset and radius.
            EXPECT_NEAR(filter->getWeight(0.5, 0), 0.57316, 1e-5);
        }
        EXPECT_EQ(render.progress.text.find("Unknown image filter") != std::string::npos, i == 2) << i;
        render.renderer.endFrame();
        EXPECT_EQ(render.sequence.pixelFilter, nullptr);
    }
}

} // namespace
