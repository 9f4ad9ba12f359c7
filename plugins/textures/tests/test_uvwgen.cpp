/*
 * Tests how texture coordinates are made: the wrapping of a single axis, and the UVWGenChannel
 * plugin that takes a channel or an input generator, transforms and wraps it and reports whether
 * the point is covered. The scene's map supplies coordinates and records in asked which channel
 * was wanted. Generators are asked at the hit and, through hitPoint, beside it, as bump mapping
 * does. Points beside the hit must follow the same map as a real hit there.
 */
#include "plugins/textures/tests/texture_scene.h"

#include "sdk/params/parameter.h"

using namespace KUtils;

namespace {

TEST(UVWGen, WrapsEachAxis) {
    // With onWholeNumbers tiles run from 0 to 1, without it from -0.5 to 0.5, so 0.75 becomes
    // -0.25. A mirrored tile holds the map twice, there and back: 1.75 leaves 0.75, and 2 - 1.5 =
    // 0.5. Coverage below 1 enlarges the coordinate, and what ends up outside the tile is invalid:
    // 0.7 / 0.5 = 1.4. For centred tiles it counts from the left edge: (-0.4 + 0.5) / 0.5 - 0.5 =
    // -0.3.
    struct Case {
        float x, coverage;
        bool crop;
        int wrap;
        bool onWholeNumbers;
        float expected;
        bool valid;
    } cases[] = {
        {1.25f, 1, false, wrapMirror, true, 0.5f, true},   {1.75f, 1, false, wrapMirror, true, 0.5f, true},
        {-0.25f, 1, false, wrapMirror, true, 0.5f, true},  {-0.25f, 1, false, wrapTile, true, 0.75f, true},
        {2.5f, 1, false, wrapOff, true, 2.5f, true},       {0.3f, 0.5f, false, wrapOff, true, 0.6f, true},
        {0.7f, 0.5f, false, wrapTile, true, 1.4f, false},  {1.2f, 1, true, wrapTile, true, 0.2f, false},
        {0.75f, 1, false, wrapTile, false, -0.25f, true},  {0.75f, 1, true, wrapOff, false, 0.75f, false},
        {-0.4f, 0.5f, false, wrapOff, false, -0.3f, true}, {0.4f, 0.5f, false, wrapOff, false, 1.3f, false},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.x);
        // Starts out true for each case, so that a false can come only from the call.
        bool valid = true;
        EXPECT_NEAR(wrapUVWCoord(c.x, c.coverage, c.crop, c.wrap, c.onWholeNumbers, valid).x, c.expected,
                    1e-6f);
        EXPECT_EQ(valid, c.valid);
    }
    bool valid = true;
    wrapUVWCoord(0, 0, false, wrapOff, true, valid);
    EXPECT_FALSE(valid) << "no coverage";
}

TEST(UVWGen, TransformsWhatTheChannelGives) {
    const std::string twice = R"({"matrix": [2,0,0, 0,2,0, 0,0,2], "offset": [0.1,0,0]})";
    // Doubling and shifting takes 0.3 to 0.3 * 2 + 0.1 = 0.7, and the footprint follows the scale
    // but not the offset. Mirroring in wrap_mode 1 passes through the map twice per tile, which
    // doubles the footprint in u as well. duvw_scale changes the footprint alone.
    struct Case {
        std::string params;
        Vector uvw, expected, footprint;
    } cases[] = {
        {"", {0.3f, 0.4f, 7}, {0.3f, 0.4f, 7}, {0.1f, 0.2f, 0}},
        {R"("uvw_transform": )" + twice, {0.3f, 0.4f, 0}, {0.7f, 0.8f, 0}, {0.2f, 0.4f, 0}},
        {R"("wrap_u": 1, "wrap_mode": 1, "tex_transform": )" + twice,
         {1.3f, 0.4f, 0},
         {0.7f, 0.8f, 0},
         {0.2f, 0.4f, 0}},
        {R"("wrap_u": 2)", {0.7f, 0.4f, 0}, {0.3f, 0.4f, 0}, {0.1f, 0.2f, 0}}, // the tile around 0, folded
        {R"("wrap_u": 2, "wrap_mode": 1)", {0.7f, 0.4f, 0}, {0.6f, 0.4f, 0}, {0.2f, 0.2f, 0}},
        {R"("wrap_mode": 1, "coverage": [0.5,1,1])", {0.3f, 0.4f, 0}, {0.6f, 0.4f, 0}, {0.2f, 0.2f, 0}},
        {R"("duvw_scale": 2)", {0.3f, 0.4f, 0}, {0.3f, 0.4f, 0}, {0.2f, 0.4f, 0}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.params);
        TextureScene scene(item("UVWGenChannel", "/uvw", c.params));
        auto& generator = scene.get<UVWGenInterface>("/uvw");
        // Begins as false, so the check below also proves that the generator sets it.
        bool valid = false;
        expectNear(generator.getUVW(scene.at(c.uvw, {0.1f, 0.2f, 0}), valid), c.expected);
        expectNear(generator.getUVWFootprint(*scene.ctx, valid), c.footprint);
        EXPECT_TRUE(valid);

        // beside the hit the map goes on, the way that it goes for a hit there
        scene.ctx->hitPoint = {0.05, 0, 0};
        const Transform map = generator.getUVWTransform(*scene.ctx, valid);
        const Vector beside = generator.getUVW(*scene.ctx, valid);
        // The transform has to agree with the coordinates themselves: its offset is the value at
        // the hit, and its first axis tells how far the map moves per unit of x.
        expectNear(beside, map.offs + map.m.f[0] * 0.05f);
        scene.ctx->hitPoint = {};
        const Vector there = generator.getUVW(scene.at(c.uvw + Vector(0.01f, 0, 0)), valid);
        // Both differences must have the same sign. On the folded half of a mirrored tile the map
        // runs backwards, and the transform has to say so too.
        EXPECT_GT((beside.x - map.offs.x) * (there.x - map.offs.x), 0);
    }
}

TEST(UVWGen, TurnsBackAtTheEdgeOfAMirroredTile) {
    // Maps u to 1 - u, so the folds are also tried with the map reversed.
    const std::string turned = R"(, "tex_transform": {"matrix": [-1,0,0, 0,1,0, 0,0,1], "offset": [1,0,0]})";
    for (const std::string& params :
         {std::string(R"("wrap_u": 2)"), R"("wrap_u": 2)" + turned,
          std::string(R"("wrap_u": 2, "wrap_mode": 1)"), R"("wrap_u": 2, "wrap_mode": 1)" + turned})
        for (const float edge : {0.0f, 0.5f, 1.0f}) {
            SCOPED_TRACE(params);
            TextureScene scene(item("UVWGenChannel", "/uvw", params));
            auto& generator = scene.get<UVWGenInterface>("/uvw");
            bool valid = false;
            const Vector there = generator.getUVW(scene.at({edge + 0.01f, 0, 0}), valid);
            scene.at({edge - 0.01f, 0, 0});
            // From 0.01 before the edge, 0.02 leads to 0.01 behind it. Extending the slope at the
            // hit in a straight line would run past the fold and miss the value found there.
            scene.ctx->hitPoint = {0.02, 0, 0}; // bump mapping asks beside the hit
            expectNear(generator.getUVW(*scene.ctx, valid), there);
        }
}

TEST(UVWGen, ChoosesChannelOrInput) {
    // On the back side the double-sided mode takes the next channel, 3 + 1 = 4; without the mode
    // the side makes no difference.
    struct Case {
        const char* params;
        int backSide, channel;
    } cases[] = {{"", 0, 1},
                 {R"("uvw_channel": -1)", 0, -1},
                 {R"("uvw_channel": 3)", 1, 3},
                 {R"("uvw_channel": 3, "use_double_sided_mode": 1)", 0, 3},
                 {R"("uvw_channel": 3, "use_double_sided_mode": 1)", 1, 4}};
    for (const Case& c : cases) {
        TextureScene scene(item("UVWGenChannel", "/uvw", c.params));
        scene.ctx->backSide = c.backSide;
        bool valid;
        scene.get<UVWGenInterface>("/uvw").getUVW(scene.at({}), valid);
        EXPECT_EQ(scene.map.asked, c.channel) << c.params;
    }

    // An input decides on its own, and a texture is none.
    TextureScene scene(item("UVWGenChannel", "/input", R"("uvw_channel": 7, "crop_u": 1)") + "," +
                           item("UVWGenChannel", "/uvw", R"("uvwgen": {"plugin": "/input"})") + "," +
                           item("Place", "/texture", R"("uvwgen": {"plugin": "/uvw"})") + "," +
                           item("UVWGenChannel", "/wrong", R"("uvwgen": {"plugin": "/texture"})"),
                       {&Place::type()});
    bool valid = true;
    auto& generator = scene.get<UVWGenInterface>("/uvw");
    generator.getUVW(scene.at({0.6f, 0, 0}), valid);
    EXPECT_EQ(scene.map.asked, 7);
    // The input crops u to the tile around 0, which ends at 0.5, so 0.6 is outside, and its
    // verdict reaches the caller through the outer generator.
    EXPECT_FALSE(valid);
    scene.get<UVWGenInterface>("/wrong").getUVW(scene.at({}), valid);
    // A plugin of the wrong kind is treated as no input, and the generator falls back to its own
    // default channel.
    EXPECT_EQ(scene.map.asked, 1);
    EXPECT_TRUE(valid);

    // Without any mapping all points are at the origin of the map.
    scene.ctx->shadeData = nullptr;
    expectNear(generator.getUVW(scene.at({5, 5, 5}), valid), {});
    scene.ctx->shadeData = &scene.map;
}

TEST(UVWGen, FollowsMotion) {
    // Declared before the scene, so it is destroyed after the plugin that was given it.
    struct : KeloPluginParameter {
        const char* getName() override { return "uvw_transform"; }
        KeloParameterType getType(int, double) override { return paramtype_transform; }
        TraceTransform getTransform(int, double time) override {
            // Grows with the square of time, so that straight lines between samples can be told
            // from the exact curve.
            return {Matrix::identity(), {time * time, 0, 0}};
        }
    } moving;
    TextureScene scene(item("UVWGenChannel", "/uvw", R"("nsamples": 3)"));
    KeloPlugin& plugin = *scene.render.find("/uvw");
    ASSERT_TRUE(plugin.setParameter(&moving));
    // The frame has to be set before frameBegin, which samples the parameter over it: three
    // samples at 10, 11 and 12 give 100, 121 and 144.
    scene.frame.frameStart = 10;
    scene.frame.frameEnd = 12;
    plugin.frameBegin(&scene.render.renderer);
    auto& generator = scene.get<UVWGenInterface>("/uvw");
    // The time of a context runs from 0 to 1 over the frame. 0.25 is 10.5, half way between the
    // first two samples, hence 110.5 and not 10.5 squared, 110.25.
    for (auto [time, u] : {std::pair(0.0, 100.0f), {0.25, 110.5f}, {0.75, 132.5f}, {1.0, 144.0f}}) {
        bool valid;
        scene.ctx->time = time;
        EXPECT_FLOAT_EQ(generator.getUVW(scene.at({}), valid).x, u) << time;
    }
    scene.render.renderer.endFrame();
}

} // namespace
