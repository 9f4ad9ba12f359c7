// Nodes whose answers are known by hand.

#include "plugins/texnodes/lattice_noise.h"
#include "plugins/texnodes/tests/nodes.h"

using namespace KUtils;

namespace {

TEST(Library, ShowsItsTypesInOrderUntilItIsStopped) {
    struct Names : EnumPluginDescCallback {
        int process(PluginDesc* type) override {
            names.push_back(type->getName());
            return goesOn;
        }
        bool goesOn = true;
        std::vector<std::string> names;
    } all, first;
    first.goesOn = false;
    TestRender render;
    PluginLibDesc* library =
        render.plugins->loadLibrary(KELO_STAGE "/keloplugins/kelo_TexMaya.so", nullptr, nullptr);
    ASSERT_TRUE(library);
    // A null callback only counts the types. One that returns false ends the count as well, here
    // at 1, after its name has been stored. A new type changes the 41 in both places, and also a
    // checked name if it comes first or last.
    EXPECT_EQ(library->enumPluginDescs(nullptr), 41);
    EXPECT_EQ(library->enumPluginDescs(&first), 1);
    EXPECT_THAT(first.names, testing::ElementsAre("TexSurfaceLuminance"));
    EXPECT_EQ(library->enumPluginDescs(&all), 41);
    EXPECT_EQ(all.names.back(), "TexMayaFluid");
}

TEST(Nodes, GiveTheirValues) {
    // By hand: the dot product is 1 * 2 + 0 * 2 = 2 and the cross product (0, 0, 2). Normalized
    // inputs stand at 45 degrees, which gives 0.707107.
    const std::string vectors = R"("input1": [1,0,0,1], "input2": [2,2,0,1], )";
    // The first three numbers say where the x axis goes: (1, 0, 0) becomes (0, 2, 0) as a vector
    // and (0, 2, 4) as a point, which takes the offset too. From there to (3, 2, 0) the difference
    // is (-3, 0, 4), hence the distance 5.
    const std::string turned = R"({"matrix": [0,2,0, -1,0,0, 0,0,1], "offset": [0,0,4]})";
    // A red picture over blue, so both shares can be read off the result: a mask of 0.4 leaves 0.6
    // red and 0.4 blue. The yellow key is 60 degrees of hue away from red, 1/6 of the circle, so a
    // hue_range of 0.16 misses it and 0.17 reaches it.
    const std::string stencil = onMap + R"("image": [1,0,0,1], "default_color": [0,0,1,1], )";
    // Red shows the noise value and green the rest up to 1. The threshold is added to the value:
    // with a density of 0 it gives 0.25 by itself. A threshold of 5 still ends at plain blue, so
    // the sum is cut off at 1.
    const std::string noise = onMap + R"("color1": [0,1,0], "color2": [1,0,0], )";
    const AColor red(1, 0, 0, 1), blue(0, 0, 1, 1);
    // Odd operands have fixed answers: 0 / 0 and 1 / -1 both give 0 in a division, and so does a
    // gamma of 0. A condition that holds gives 0 and one that fails gives 1. 1 and 1.0000005 count
    // as equal.
    const struct {
        const char* type;
        std::string params;
        AColor expected;
        // Rows that leave this out are asked in the middle of the map. The edge_blend rows go
        // towards its border, where the default color takes over: 4/9 of it at u = 0.05 and all of
        // it near the corner.
        Vector uvw = {0.5f, 0.5f, 0};
    } cases[] = {
        {"MayaMultiplyDivide", R"("operation": 3)", grey(1)},
        {"MayaMultiplyDivide", R"("color1": [2,3,4,0], "color2": [0.5,0,-1,0])", {1, 0, -4, 1}},
        {"MayaMultiplyDivide",
         R"("operation": 2, "color1": [1,0,1,1], "color2": [0.5,0,-1,1])",
         {2, 0, 0, 1}},
        {"MayaMultiplyDivide",
         R"("operation": 3, "color1": [2,9,4,1], "color2": [3,0.5,-1,1])",
         {8, 3, 0.25f, 1}},
        {"MayaGamma", R"("input": [0.25,0.25,-1,0], "gamma": [2,0,2,1])", {0.5f, 0, 0, 1}},
        {"TexRGBToHSV", R"("inRgb": [1,0,1,0.5])", {300, 1, 1, 0.5f}},
        {"TexRGBToHSV", R"("inRgb": [0.2,0.8,0.5,1])", {150, 0.75f, 0.8f, 1}},
        {"TexRGBToHSV", R"("inRgb": [0.5,0.5,0.5,1])", {0, 0, 0.5f, 1}},
        {"TexHSVToRGB", R"("inHsv": [150,0.75,0.8,1])", {0.2f, 0.8f, 0.5f, 1}},
        {"TexHSVToRGB", R"("inHsv": [240,2,1,1])", blue},
        {"TexHSVToRGB", R"("inHsv": [360.5,1,1,1])", grey(0)},
        {"TexHSVToRGB", "", {}},
        {"TexCondition2", R"("first_term": 1, "second_term": 1.0000005)", grey(0)},
        {"TexCondition2", R"("operation": 1, "first_term": 1, "second_term": 1.0000005)", grey(1)},
        {"TexCondition2", R"("operation": 2, "first_term": 2, "second_term": 1)", grey(0)},
        {"TexCondition2", R"("operation": 3)", grey(0)},
        {"TexCondition2", R"("operation": 4)", grey(1)},
        {"TexCondition2", R"("operation": 5, "first_term": 2, "second_term": 1)", grey(1)},
        {"TexCondition2", R"("operation": 9)", grey(1)},
        {"TexVectorProduct", vectors + R"("operation": 1)", grey(2)},
        {"TexVectorProduct", vectors + R"("normalize": true)", grey(0.707107f)},
        {"TexVectorProduct", vectors + R"("operation": 2)", {0, 0, 2, 1}},
        {"TexVectorProduct", vectors + R"("operation": 3, "transform": )" + turned, {0, 2, 0, 1}},
        {"TexVectorProduct", vectors + R"("operation": 4, "transform": )" + turned, {0, 2, 4, 1}},
        {"TexVectorProduct", R"("operation": 0, "input1": [0,0,0,1], "normalize": true)", grey(0)},
        {"TexVectorProduct", R"("operation": 7)", red},
        {"TexDistanceBetween", R"("point1": [1,0,0,1], "point2": [3,2,0,1], "transform1": )" + turned,
         grey(5)},
        {"TexVectorToColor", R"("input": [1,-2,3])", {1, -2, 3, 1}},
        {"TexLuminance", R"("input": [1,2,0,1])", grey(1.48f)},
        {"TexColorAndAlpha", R"("color_input": [1,0,0,1], "alpha_input": 0.25)", {1, 0, 0, 0.25f}},
        {"FloatToTex", R"("input": 3)", grey(3)},
        {"TexMayaConversion", R"("input": 3, "conversion_factor": -2)", grey(-6)},
        {"TexUVWGenToTexture", R"("input": {"plugin": "/uvw"})", {0.1f, 0.2f, 3, 1}, {0.1f, 0.2f, 3}},
        {"TexSetRange",
         R"("value": [0.5,2,0.8,0], "oldMin": [0,0,0.3,0], "oldMax": [1,1,0.3,0], "newMin": [10,0,0,0], "newMax": [20,1,1,0])",
         {15, 2, 5e-7f, 1}},
        {"TexMayaContrast", R"("value": [0.75,0.25,0.5,0.3])", {0.875f, 0.125f, 0.5f, 0.3f}},
        {"TexMayaContrast",
         R"("value": [3,0.2,0.7,1], "contrast": [1,5,2,1], "bias": [0.5,0.2,0,1])",
         {3, 0.5f, 1, 1}},
        {"MayaProjectionTex",
         onMap + R"("base_texture": [1,0,0,0.25], "alpha_from_intensity": 1)",
         {1, 0, 0, 0.25f}},
        {"TexStencil", stencil + R"("color_mult": [0.5,0.5,0.5,1])", {0.5f, 0, 0, 1}},
        {"TexStencil", stencil + R"("color_mult": [0.5,0.5,0.5,1], "mask": 1)", blue},
        {"TexStencil", stencil + R"("mask": 0.4)", {0.6f, 0, 0.4f, 1}},
        {"TexStencil", stencil + R"("key_masking": true, "color_key": [1,0,0,1])", blue},
        {"TexStencil", stencil + R"("key_masking": true, "color_key": [1,0,0,1], "positive_key": true)", red},
        {"TexStencil", stencil + R"("key_masking": true, "color_key": [1,1,0,1], "hue_range": 0.16)", red},
        {"TexStencil", stencil + R"("key_masking": true, "color_key": [1,1,0,1], "hue_range": 0.17)", blue},
        {"TexStencil", stencil + R"("edge_blend": 0.2)", {5 / 9.0f, 0, 4 / 9.0f, 1}, {0.05f, 0.5f, 0}},
        {"TexStencil", stencil + R"("edge_blend": 0.2)", blue, {0.01f, 0.01f, 0}},
        {"TexNoiseMaya",
         noise + R"("noise_type": 0, "depth_max": 0, "threshold": 0.25)",
         {0.75f, 0.25f, 0, 1}},
        {"TexNoiseMaya", noise + R"("density": 0, "threshold": 0.25)", {0.25f, 0.75f, 0, 1}},
        {"TexNoiseMaya", noise + R"("threshold": 5, "color2_tex": [0,0,1,1])", blue},
        {"TexNoiseMaya", noise + R"("noise_type": 5)", grey(0.5f)},
        {"TexNoiseMaya", noise + R"("dimensions": 4, "nouvw_color": [0,0,1,1])", blue},
        {"TexMayaHairColor", "", {}},
        {"TexUserColor", R"("user_attribute": "tint")", grey(0.5f)},
        {"ParticleTex", onMap + R"("shift_mode": false)", {}},
        {"ParticleTex", onMap + R"("shift_mode": true)", {}},
        {"ParticleTex", onMap + R"("shift_mode": true, "map": [1,0,0,1])", red},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type + (" " + c.params));
        // Each row makes a node of its own, so nothing carries over from the row before. The
        // tolerance is absolute: the 5e-7 of TexSetRange, whose old range is empty there, only has
        // to come out close to 0.
        expectNear(Node(c.type, c.params)(c.uvw), c.expected, 1e-4f);
    }
}

TEST(Nodes, DescribeThemselvesToTheGpu) {
    // The text has to match in number format and line ends too. The gamma is written as a
    // reciprocal, 1 / 2 = 0.5. The placement has -0.5 because the frame's shift of 0.25 is
    // multiplied by the repeat of 2.
    const char* const cases[][3] = {
        {"MayaGamma", R"("input": [1,0,0,1], "gamma": [1,2,3,1])",
         "color 1.000000 0.000000 0.000000\ngamma 0.500000\n"},
        {"TexRGBToHSV", "", "color 0.0 0.0 0.0 0.0\nsubtex\nbitmap -987\n"},
        {"UVWGenMayaPlace2dTexture",
         R"("repeat_u": 2, "translate_frame_u": 0.25, "offset_v": 3, "wrap_v": false)",
         "uvw_transform 2.000000,0.000000,0.000000,0.000000,1.000000,0.000000,0.000000,0.000000,1.000000,"
         "-0.500000,3.000000,0.000000\nwrap 0,0,0\ncrop 0,0,0\nmap_channel 1\n"}};
    for (const auto& [type, params, text] : cases) EXPECT_EQ(Node(type, params).getDescriptor("/t"), text);
}

TEST(PlusMinusAverage, FoldsEachListForItself) {
    const std::string inputs = item("FloatToTex", "/a", R"("input": 5)") + "," +
                               item("FloatToTex", "/b", R"("input": 1)") + "," +
                               item("TexVectorToColor", "/c", R"("input": [2,4,6])") + ",";
    const std::string lists =
        R"("input1D": [{"plugin": "/a"}, {"plugin": "/b"}, {"plugin": "/b"}], "input3D": [{"plugin": "/c"}, {"plugin": "/c"}], "operation": )";
    // Indexed by operation: the first entry, the sum, the first minus the others, the average, and
    // 0 for an unknown operation. input1D holds 5, 1 and 1, as a plugin listed twice counts twice:
    // 5 + 1 + 1 = 7, 5 - 1 - 1 = 3, 7 / 3.
    const float numbers[] = {5, 7, 3, 7 / 3.0f, 0}, greens[] = {4, 8, 0, 4, 0};
    for (int operation = 0; operation < 5; operation++) {
        Node node("TexPlusMinusAverage", lists + std::to_string(operation), inputs);
        EXPECT_FLOAT_EQ(node.getOutput<TextureFloatInterface>("/t", "output1D").getTexFloat(node.at({})),
                        numbers[operation]);
        // input2D is not given, and an empty list gives the default color for every operation, the
        // average included.
        EXPECT_EQ(node.getOutput<TextureInterface>("/t", "output2D").getTexColor(node.at({})), AColor());
        EXPECT_EQ(node().color.g, greens[operation]);
    }
}

TEST(Temperature, GoesFromRedToBlue) {
    const Color ember = Node("TexTemperatureToColor", R"("input": [0,0,0,1])")().color;
    EXPECT_EQ(ember.r, 1);
    EXPECT_LT(ember.g, 0.2f);
    expectNear(Node("TexTemperatureToColor", R"("input": [2,2,2,1], "temperature": 5000)")(),
               {0.64f / 1.38f, 0.99f / 1.38f, 1, 1}, 0.01f);
}

TEST(Projection, IsTransparentWhereItDoesNotReach) {
    Node node(
        "MayaProjectionTex",
        R"("uvwgen": {"plugin": "/frame"}, "base_texture": [1,1,1,0.25], "transparency_mult": [2,2,2,1], "transparency_offset": [0.1,0,0,1])",
        item("UVWGenMayaPlace2dTexture", "/frame", R"("wrap_u": false)") + ",");
    auto& transparency = node.getOutput<TextureInterface>("/t", "out_transparency");
    // (1 - 0.25) * 2 = 1.5, and the offset makes it 1.6 in red. At u = 1.5, outside the frame, the
    // answer is plain 1 without factor or offset.
    expectNear(transparency.getTexColor(node.at({0.5f, 0.5f, 0})), {1.6f, 1.5f, 1.5f, 1});
    expectNear(transparency.getTexColor(node.at({1.5f, 0.5f, 0})), grey(1));
    const Range<AColor> bounds = ColorInput{{}, &transparency}.bounds();
    expectNear(bounds.min, {0.1f, 0, 0, 1}); // as the color outside is opaque
    expectNear(bounds.max, {1.6f, 1.5f, 1.5f, 1});
    EXPECT_THAT(Node("MayaProjectionTex", "").render.progress.text,
                testing::HasSubstr("/t is missing its base texture"));
}

TEST(Place2D, MovesTheMap) {
    // The order of the steps decides the numbers. Shift, repeat and offset give (0.5 - 0.25) * 2 +
    // 0.1 = 0.6. rotate_frame turns about the middle before the repeat, (1, 0.5) to (0.5, 1) to
    // (0.5, 2); rotate_uv turns after it, (1, 1) to (0, 1).
    const struct {
        const char* params;
        // With wrapping on, the whole part goes before coverage divides: 1.2 becomes 0.2, and 0.2
        // / 0.5 = 0.4. Mirroring turns 1.25 into 1.75. For stagger, v = 1 still belongs to the row
        // that is not shifted.
        Vector from, to;
        // False where the frame does not cover the hit. Coordinates come back even then, such as
        // 0.7 / 0.5 = 1.4, or unchanged where the coverage is 0.
        bool valid = true;
    } cases[] = {
        {"", {0.3f, 0.7f, 2}, {0.3f, 0.7f, 2}},
        {R"("coverage_u": 0.5)", {1.2f, 0, 0}, {0.4f, 0, 0}},
        {R"("coverage_u": 0.5)", {0.7f, 0, 0}, {1.4f, 0, 0}, false},
        {R"("coverage_u": 2, "repeat_u": 3, "wrap_u": false)", {1.5f, 0, 0}, {2.25f, 0, 0}},
        {R"("coverage_u": 2, "repeat_u": 3, "wrap_u": false)", {2.5f, 0, 0}, {3.75f, 0, 0}, false},
        {R"("coverage_v": 0)", {0.3f, 0.7f, 0}, {0.3f, 0.7f, 0}, false},
        {R"("stagger": true)", {0, -0.5f, 0}, {0.5f, -0.5f, 0}},
        {R"("stagger": true)", {0, 1, 0}, {0, 1, 0}},
        {R"("mirror_u": true, "mirror_v": true)", {1.25f, 0.25f, 0}, {1.75f, 0.25f, 0}},
        {R"("mirror_u": true)", {1.001f, 0, 0}, {1.999f, 0, 0}},
        {R"("translate_frame_v": 0.25, "repeat_v": 2, "offset_v": 0.1)", {0, 0.5f, 0}, {0, 0.6f, 0}},
        {R"("repeat_u": 2, "repeat_u_tex": 3)", {0.25f, 0, 0}, {0.75f, 0, 0}},
        {R"("rotate_frame": 1.5707963, "repeat_v": 2)", {1, 0.5f, 0}, {0.5f, 2, 0}},
        {R"("rotate_uv": 1.5707963, "repeat_v": 2)", {1, 0.5f, 0}, {0, 1, 0}},
        {R"("noise_u": 0.1)", {0, 0, 0}, {0, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.params);
        Node node("UVWGenMayaPlace2dTexture", c.params);
        auto& generator = node.get<UVWGenInterface>("/t");
        // The generator gets this by reference and clears it for an uncovered hit, so every row
        // has to start again from true.
        bool valid = true;
        expectNear(generator.getUVWTransform(node.at(c.from), valid).offs, c.to);
        EXPECT_EQ(valid, c.valid);

        // Bump mapping asks beside the hit.
        const Vector step(-0.002f, -0.001f, 0);
        const Vector there = generator.getUVW(node.at(c.from + step), valid);
        // The mapping coordinates return to the hit and only the hit point moves, yet the answer
        // must equal the one for moved coordinates. The row at 1.001 steps over a tile border to
        // 0.999, which is not mirrored; continuing the hit's own 3 - u would give 2.001.
        node.at(c.from).hitPoint = TracePoint(step);
        expectNear(generator.getUVW(*node.ctx, valid), there);
    }
}

TEST(Place2D, FollowsItsKeysWhileTheShutterIsOpen) {
    // Three samples meet the three keys, so 0.75 lies halfway between the values 1 and 5, which is
    // 3. Samples at the two ends alone would give 3.75.
    Node node("UVWGenMayaPlace2dTexture",
              R"("nsamples": 3, "uvw_channel": 4, "offset_u": {"keys": [[0, 0], [0.5, 1], [1, 5]]})");
    node.beginAgain(true);
    node.ctx->time = 0.75f;
    bool valid = true;
    expectNear(node.get<UVWGenInterface>("/t").getUVW(node.at({}), valid), {3, 0, 0});
    EXPECT_EQ(node.map.asked, 4);
}

TEST(LatticeNoise, RepeatsWithoutASeam) {
    // The sign of an index does not matter, and the values repeat after 70000 - 4465 = 65535
    // steps.
    EXPECT_EQ(randomTableValue(-5), randomTableValue(5));
    EXPECT_EQ(randomTableValue(70000), randomTableValue(4465));
    const TracePoint p(-0.001, 0.3, 0.71);
    EXPECT_NEAR(latticeNoise3D(p), latticeNoise3D(p + TracePoint(1, -2, 3)), 1e-5);
    // The points lie on either side of 0, where rounding negative coordinates the wrong way would
    // show as a jump.
    EXPECT_NEAR(latticeNoise2D({-1e-6, 0.3, 0}), latticeNoise2D({1e-6, 0.3, 0}), 1e-3);
    EXPECT_NE(latticeNoise3D(p), latticeNoise3D(p + TracePoint(0, 0, 0.5)));
    EXPECT_NEAR(timeNoise4D(p, 0.3, 50), timeNoise4D(p, 1.3, 50), 1e-4);
    // A time too large to have a usable fraction counts as 0, and so does a coordinate that is
    // NaN.
    EXPECT_EQ(timeNoise4D(p, -1e30, 50), timeNoise4D(p, 0, 50));
    EXPECT_EQ(latticeNoise3D({NAN, 0.3, 0.7}), latticeNoise3D({0, 0.3, 0.7}));
}

TEST(Noise, FollowsEachOfItsParameters) {
    auto sample = [](const std::string& params) {
        Node node("TexNoiseMaya", onMap + R"("use_3d_mapping": false, )" + params);
        std::vector<float> values;
        for (int i = 0; i < 16; i++)
            values.push_back(node({0.07f * float(i), 0.031f * float(i * i), 0.2f}).color.r);
        return values;
    };
    const std::vector<std::string> common = {
        R"("dimensions": 2)",    R"("amplitude": 0.5)",     R"("ratio": 0.3)", R"("depth_max": 2)",
        R"("frequency": 5)",     R"("frequency_ratio": 3)", R"("time": 0.37)", R"("implode": 0.5)",
        R"("scale": [2,1,1,1])", R"("origin": [0.3,0,0,1])"};
    // Indexed by noise_type. Each value must differ from its parameter's default, or the samples
    // would equal the plain ones and the test would fail. A changed default may therefore need
    // another value here.
    const std::vector<std::string> own[] = {{R"("inflection": true)"},
                                            {R"("density": 0.5)", R"("spottyness": 0.9)",
                                             R"("size_rand": 0.5)", R"("randomness": 0.5)", R"("falloff": 0)",
                                             R"("falloff": 1)", R"("falloff": 3)"},
                                            {R"("inflection": true)", R"("num_waves": 2)"},
                                            {R"("inflection": true)"},
                                            {R"("inflection": true)"}};
    for (int kind = 0; kind < 5; kind++) {
        const std::string base = R"("noise_type": )" + std::to_string(kind);
        const std::vector<float> plain = sample(base);
        for (const auto& changes : {common, own[kind]})
            for (const std::string& change : changes)
                EXPECT_NE(sample(base + "," + change), plain) << base << change;
    }
}

} // namespace
