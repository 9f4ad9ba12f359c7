// The small texture libraries at points whose colours are known by hand.

#include "plugins/common/fft.h"
#include "plugins/common/textures/outputs.h"
#include "plugins/textures/tests/texture_scene.h"
#include "sdk/params/def_params.h"

#include <numbers>

using namespace KUtils;

namespace {

// One texture, "/t", over the test's own map.
struct OneTexture : TextureScene {
    // The scene is joined as text, with others in front of /uvw and /t, so others must end in a
    // comma unless it is empty. Normal and ray are set against each other, so a test that changes
    // neither sees the surface head on.
    OneTexture(const char* type, std::string params, const std::string& others = "")
        : TextureScene(
              {"UVWGenChannel", "UVWGenObject", "UVWGenPlanarWorld", "UVWGenEnvironment", libraryOf(type)},
              others + item("UVWGenChannel", "/uvw") + "," + item(type, "/t", withMap(type, params))) {
        ctx->normal = ctx->geomNormal = {0, 0, 1};
        ctx->rayDir = {0, 0, -1};
    }
    // The operators and Float3ToAColor come from TexSampler's library and TexBlendBumpNormal from
    // TexBlend's; other types have a library of their own name.
    static const char* libraryOf(std::string_view type) {
        return type.ends_with("Op") || type == "Float3ToAColor" ? "TexSampler"
               : type == "TexBlendBumpNormal"                   ? "TexBlend"
                                                                : type.data();
    }
    // Adds the /uvw link unless params already name a uvwgen or the type is on the list. The list
    // is searched as plain text for the library's name, so TexAColorOp is found as TexSampler.
    // Empty params get no comma after the link.
    static std::string withMap(const char* type, const std::string& params) {
        constexpr std::string_view unmapped = "TexSampler TexBlend TexFalloff TexInvert TexFresnel";
        if (unmapped.find(libraryOf(type)) != unmapped.npos || params.find("uvwgen") != params.npos)
            return params;
        return R"("uvwgen": {"plugin": "/uvw"})" + (params.empty() ? "" : "," + params);
    }
    AColor operator()(const Vector& uvw = {}, const Vector& footprint = {}) {
        return colorAt("/t", uvw, footprint);
    }
};

AColor grey(float x, float alpha = 1) { return AColor(Color(x), alpha); }

TEST(Patterns, GiveTheirColors) {
    // At a blend_amount of 0.5 red becomes (0.2 + 1) / 2 = 0.6. With composite, color_b covers by
    // 0.5 times its alpha of 0.5, so red is 0.2 * 0.75 + 1 * 0.5 = 0.65.
    const char* const ab = R"("color_a": [0.2,0.4,0.6,1], "color_b": [1,0,0,0.5], )";
    // Ends at the mode so that each case can append its number and, after it, further parameters.
    // Mode 2 multiplies: red is 0.2 * 0.5 = 0.1.
    const std::string operands = R"("color_a": [0.2,0.4,0.6,1], "color_b": [0.5,0.5,0.5,0.5], "mode": )";
    struct Case {
        const char* type;
        std::string params;
        Vector uvw;
        AColor expected;
        Vector footprint = {};
    } cases[] = {
        {"TexGrid", "", {0.06f, 0.5f, 0}, grey(0)},
        {"TexGrid", "", {-0.01f, 0.5f, 0}, grey(1)},
        {"TexGrid", R"("v_width": 0.5)", {0.5f, 0.8f, 0}, grey(1)},
        {"TexGrid", R"("v_width": 0.5)", {-3.3f, 0.71f, 0}, grey(0.55f), {1, 1, 0}},
        {"TexGrid", R"("u_width": 2, "v_width": 2)", {0.3f, 0.7f, 0}, grey(1), {1, 1, 0}},
        {"TexBulge", "", {1.5f, -0.5f, 0}, grey(1)},
        {"TexBulge", "", {0.02f, 0.5f, 0}, grey(0)},
        {"TexBulge", "", {0.3f, 0.5f, 0}, grey(0.802469f)},
        {"TexMarble", R"("amplitude": 0)", {0.3f, 0, 0}, {0.3f, 0, 0, 1}},
        {"TexMarble", R"("amplitude": 0)", {0.3f, 0.5f, 0}, {1.04246f, 1.06066f, 1.06066f, 1}},
        {"TexMarble", R"("amplitude": 0, "diffusion": 0)", {0, 0.2f, 0}, grey(1)},
        {"TexWood",
         R"("layer_size": 11, "grain_contr": 0, "filler_color_tex": [0,0,0,1], "vein_color_tex": [1,1,1,1])",
         {0.3f, 0.6f, 0},
         grey(1 / 9.0f)},
        // Two rings, 3.375 and 27.375 wide, of which the last goes on.
        {"TexWood",
         R"("layer_size": 4, "age": 0.5, "randomness": 0, "grain_contr": 0, "filler_color_tex": [0,0,0,1], "vein_color_tex": [1,1,1,1], "center_v": -200)",
         {0.5f, 0, 0},
         grey(0.25f / (0.25f + 2 * (200 - 3.375f) / 27.375f))},
        // Whole coordinates that were rounded down show what lies beyond them.
        {"TexWood",
         R"("layer_size": 4, "age": 0.5, "randomness": 0, "grain_contr": 0, "filler_color_tex": [0,0,0,1], "vein_color_tex": [1,1,1,1], "center_v": -3)",
         {0.5f, -1e-7f, 0},
         grey(0.25f / (0.25f + 2 * 3 / 3.375f))},
        {"TexChecker", "", {-1e-7f, 0.25f, 0}, grey(1)},
        {"TexChecker", "", {1000.9999f, 0.25f, 0}, grey(1), {1e-6f, 0.1f, 0}},
        {"TexGranite", R"("density": 0)", {0.31f, 0.2f, 0.1f}, {0.588f, 0.294f, 0.196f, 1}},
        {"TexLeather", R"("density": 0, "crease_color": [0,1,0])", {0.31f, 0.2f, 0.1f}, {0, 1, 0, 0}},
        // Without jitter a quarter cell beside a spot: its strength is 1 - sqrt(2 / 16).
        {"TexLeather",
         R"("size": 5, "randomness": 0, "spottyness": 0, "threshold": 0.5)",
         {0.75f, 0.5f, 0.5f},
         grey(0.646447f, 0.646447f)},
        {"TexLeather",
         R"("size": 5, "randomness": 0, "spottyness": 0, "threshold": 1)",
         {1, 0.5f, 0.5f},
         grey(0, 0)},
        // Noise is 0 at the origin: 0.05 below the threshold.
        {"TexRock", R"("color1_tex": [0,0,0,1])", {}, grey(0.55f)},
        {"TexRock", R"("diffusion": 0, "mix_ratio": 0.3)", {}, {0.235f, 0, 0, 1}},
        {"TexCloth", R"("v_color": [0,1,0,1])", {0.1875f, 0.1875f, 0}, {0, 1, 0, 1}},
        {"TexCloth", "", {0.1875f, 0.6875f, 0}, grey(1)},
        {"TexCloth", R"("gap_color": [1,0,0,1])", {0.45f, 0.45f, 0}, {1, 0, 0, 1}},
        {"TexCloth", R"("gap_color": [1,0,0,1])", {0.5f, 0.2f, 0}, {1, 0, 0, 1}},
        {"TexCloth", R"("gap_color": [1,0,0,1])", {0.6f, 0.5f, 0}, {1, 0, 0, 1}},
        {"TexCellular", R"("density": 0)", {}, grey(0)},
        {"TexCellular", R"("density": 0, "type": 2)", {}, grey(0)},
        {"TexCellular", R"("density": 0, "type": 2, "spread": 2)", {}, grey(0)},
        {"TexNoise", R"("use_3d_mapping": false, "noiseType": 1, "octaves": 0)", {0.3f, 0.4f, 0}, grey(0.5f)},
        {"TexNoise",
         R"("use_3d_mapping": false, "noiseType": 3, "octaves": 0, "bias": -1, "size": 2)",
         {1, 0.4f, 0},
         grey(0.260287f)},
        {"TexNoise", R"("mix_ratio": 0.25)", {}, grey(1 / 3.0f)},
        {"TexNoise", R"("color1_tex": [0.4,0.4,0.4,0.5], "color1_tex_mult": 2)", {}, grey(0.65f)},
        {"TexWater", "", {}, {0.5f, 0.5f, 0, 1}},
        {"TexBlend", ab + std::string(R"("blend_amount": 0.5)"), {}, {0.6f, 0.2f, 0.3f, 0.75f}},
        {"TexBlend",
         ab + std::string(R"("blend_amount": 0.5, "composite": true)"),
         {},
         {0.65f, 0.3f, 0.45f, 1}},
        {"TexBlendBumpNormal", R"("sharpen": false)", {}, {0.5f, 0.5f, 2.5f, 1}},
        {"TexBlendBumpNormal", R"("normalMap1": [1,0.5,0.5,1])", {}, {1, 0.5f, 0.5f, 1}},
        {"TexAColor", "", {}, grey(0.5f)},
        {"TexInvert", R"("texture": [0.2,0.4,1.5,0.8], "invert_alpha": true)", {}, {0.8f, 0.6f, -0.5f, 0.2f}},
        {"TexInvert", "", {}, {}},
        {"TexUVW", "", {3.5f, -2, 0}, {3.5f, -2, 0, 1}},
        {"TexUVW", R"("component": 2)", {0.25f, 0.5f, 0.75f}, grey(0.5f)},
        {"TexAColorOp", operands + "2", {}, {0.1f, 0.2f, 0.3f, 0.5f}},
        {"TexAColorOp", operands + "3", {}, {0.7f, 0.9f, 1.1f, 1}},
        {"TexAColorOp", operands + R"(5, "mult_a": 2, "mult_b": 2)", {}, {0.16f, 0.64f, 1.44f, 1}},
        {"TexAColorOp", operands + "6", {}, {0.4f, 0.8f, 1.2f, 2}},
        {"TexAColorOp", operands + "7", {}, {0.2f, 0.4f, 0.5f, 0.5f}},
        {"TexAColorOp", operands + R"(9, "result_alpha": -0.25)", {}, {0.3f, 0.1f, 0.1f, 0.25f}},
        {"TexAColorOp", operands + R"(12, "mult_a": 2)", {}, {0.4f, 0.8f, 1.2f, 1}},
        {"Float3ToAColor",
         R"("float1": 1.5, "float2": 0.25, "alpha": 0.3, "invert": true)",
         {},
         {0, 0.75f, 0, 0.3f}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.type + (" " + c.params));
        OneTexture texture(c.type, c.params);
        expectNear(texture(c.uvw, c.footprint), c.expected, 1e-4f);
        // The bounds must hold the expected colour as well, so a range that is too narrow fails
        // here even where the colour itself is right.
        expectWithin(ColorInput{{}, &texture.get<TextureInterface>("/t")}.bounds(), c.expected);
    }
}

// Sets surface and ray by hand and compares only red. For TexFresnel a ray with positive z comes
// from behind the surface; the one at 60 degrees gives 1 for the camera but 0 for a shadow ray.
// With TexFalloff's angles of 75 and 30, a ray at 45 degrees lies a third of the way up from 30,
// hence 1 / 3.
TEST(Patterns, FollowTheSurfaceAndTheRay) {
    const float half = std::sqrt(0.5f);
    struct Case {
        const char *type, *params;
        Vector normal, ray;
        float red;
        uint32_t flags = rayCamera;
    } cases[] = {
        {"TexSnow", R"("surface_tex": [0,0,0,1])", {0, 1, 0}, {0, -1, 0}, 0.88771f},
        {"TexSnow", "", {0, 0.5f, 0.866f}, {0, -1, 0}, 0.5f},
        {"TexFresnel", "", {0, 0, 1}, {0, 0, -1}, 0.953479f},
        {"TexFresnel", R"("invert": true)", {0, 0, 1}, {half, 0, -half}, 1 - 0.942712f},
        {"TexFresnel", "", {0, 0, 1}, {0.34202f, 0, 0.939693f}, 0.951316f},
        {"TexFresnel", "", {0, 0, 1}, {0.866f, 0, 0.5f}, 1},
        {"TexFresnel", "", {0, 0, 1}, {0.866f, 0, 0.5f}, 0, rayShadow},
        {"TexFresnel",
         R"("fresnel_ior": 1, "white_color_tex": [0.5,0,0,0], "white_color_tex_mult": 2, "use_multiplier_as_exponent": true)",
         {0, 0, 1},
         {0, 0, -1},
         0.25f},
        {"TexFalloff", "", {0, 0, 1}, {1, 0, 0}, 0.5f},
        {"TexFalloff", R"("type": 1, "direction_type": 1)", {0.6f, 0, 0.8f}, {0, 0, -1}, 0.4f},
        {"TexFalloff", R"("type": 1, "direction_type": 7)", {0.6f, 0, 0.8f}, {1, 0, 0}, 0.4f},
        {"TexFalloff", R"("type": 2, "fresnel_ior": 1.5)", {0, 0, 1}, {0, 0, -1}, 0.04f},
        {"TexFalloff", R"("type": 4, "dist_far": 2)", {0, 0, 1}, {0, 0, -1}, 0},
        {"TexFalloff", R"("type": 4, "dist_far": 2, "dist_extrapolate": true)", {0, 0, 1}, {0, 0, -1}, -0.5f},
        {"TexFalloff",
         R"("type": 5, "angle_start": 75, "angle_stop": 30)",
         {0, 0, 1},
         {half, 0, -half},
         1 / 3.0f},
        {"TexFalloff", R"("use_blend_input": true, "blend_input": 0.2)", {0, 0, 1}, {1, 0, 0}, 0.2f},
        {"TexFalloff", R"("use_blend_input": true)", {0, 0, 1}, {0, 0, -1}, 0},
    };
    for (const Case& c : cases) {
        OneTexture texture(c.type, c.params);
        texture.ctx->normal = c.normal;
        texture.ctx->rayDir = c.ray;
        texture.ctx->rayFlags = c.flags;
        texture.ctx->hitPoint = texture.ctx->refPoint = {0, 3, 0};
        EXPECT_NEAR(texture({}, {0.01f, 0, 0}).color.r, c.red, 1e-4f) << c.type << " " << c.params;
    }
}

// Takes one sample from the middle of each unit cube in a block of 20 by 20 by 10, so each channel
// of the mean is the share of one colour. The third colour gets 1 - 0.8 = 0.2, and the first two
// split the 0.8 into 0.75 and 0.05.
TEST(Patterns, GraniteDealsOutItsColorsByTheMixRatio) {
    OneTexture granite("TexGranite",
                       R"("cell_size": 5, "randomness": 0, "spottyness": 0, "color1_tex": [1,0,0,1],
                                        "color2_tex": [0,1,0,1], "color3_tex": [0,0,1,1], "mix_ratio": 0.8)");
    AColor mean;
    for (int i = 0; i < 4000; i++)
        mean +=
            granite({float(i % 20) + 0.5f, float(i / 20 % 20) + 0.5f, float(i / 400) + 0.5f}) * (1 / 4000.0f);
    // A share of 0.75 counted over 4000 independent draws scatters by about 0.007, so 0.02 leaves
    // room for chance.
    expectNear(mean, {0.75f, 0.05f, 0.2f, 1}, 0.02f);
}

TEST(Patterns, CellularDistancesRiseAndHaveNoSeams) {
    OneTexture cellular("TexCellular", R"("density": 2, "size": 1, "spread": 1)");
    auto& components = cellular.getOutput<TextureVectorInterface>("/t", "components");
    Vector before;
    for (int i = 0; i < 600; i++) {
        cellular.ctx->hitPoint = {i * 0.01 - 3, 0.3, 0.7};
        const Vector d = components.getTexVector(*cellular.ctx);
        ASSERT_TRUE(d.x <= d.y && d.y <= d.z) << i;
        // A step of 0.01 can't change the distance to a spot by more than 0.01, nor that to the
        // nearest, second or third one. A larger jump would mean that a spot drops out of the
        // search at a cell border. The roots are compared because the limit holds for distances
        // and not for their squares. The first step has nothing before it to compare with.
        for (int k = 0; k < 3 && i; k++) ASSERT_NEAR(std::sqrt(d[k]), std::sqrt(before[k]), 0.0101f) << i;
        before = d;
    }
}

TEST(Patterns, WaterRepeatsMovesAndFollowsItsSeed) {
    // Builds a fresh texture for each reading, so nothing carries over from one to the next.
    // params is appended to a list and must begin with a comma unless it is empty. The height is
    // read from blue.
    auto heightAt = [](const std::string& params, float u, double time = 0) {
        OneTexture water("TexWater",
                         R"("use_3d_mapping": false, "resolution": 0, "wind_magnitude": 10)" + params);
        // The time is changed between two frames, so that whatever is prepared at the start of a
        // frame sees the new one.
        water.render.renderer.endFrame();
        water.frame.t = time;
        water.render.renderer.beginFrame(&water.frame);
        return water({u, 0.4f, 0}).color.b;
    };
    const float height = heightAt("", 0.25f);
    // If the water were flat, the repeat, the doubling and the standstill below would hold without
    // proving a thing, so a real height is required first.
    EXPECT_GT(std::abs(height), 1e-5f);
    EXPECT_FLOAT_EQ(heightAt("", -0.75f), height);
    EXPECT_FLOAT_EQ(heightAt(R"(, "height_mult": 2)", 0.25f), 2 * height);
    // With movement_rate at 0 the time of 7 changes nothing by itself. The check after it has a
    // wind parameter with a key at 7, which must still be read at the current time.
    EXPECT_FLOAT_EQ(heightAt(R"(, "movement_rate": 0)", 0.25f, 7), height);
    EXPECT_NE(
        heightAt(R"(, "movement_rate": 0, "wind_direction_mult": {"keys": [[0, 0], [7, 1]]})", 0.25f, 7),
        height);
    EXPECT_NE(heightAt("", 0.25f, 7), height);
    EXPECT_NE(heightAt(R"(, "seed": 2)", 0.25f), height);
}

// The wave makes 3 turns across and 2 down, so the forward transform must gather it in one value,
// at 2 * 16 + 3 = 35. That value is 1 and not 128, the number of samples, so the forward direction
// does the scaling and the way back has none.
TEST(FFT, FindsAWaveAndGivesItBack) {
    constexpr int width = 16, height = 8;
    std::vector<Complex> wave(width * height);
    for (int i = 0; i < width * height; i++)
        wave[size_t(i)] =
            std::polar(1.0, -2 * std::numbers::pi * (3.0 * (i % width) / width + 2.0 * (i / width) / height));
    std::vector<Complex> values = wave;
    ASSERT_TRUE(fft2d(values, width, height, fftForwards, nullptr));
    for (size_t i = 0; i < values.size(); i++)
        EXPECT_NEAR(std::abs(values[i]), i == 2 * width + 3, 1e-5f) << i;
    ASSERT_TRUE(fft2d(values, width, height, fftBackwards, nullptr));
    for (size_t i = 0; i < values.size(); i++) EXPECT_NEAR(std::abs(values[i] - wave[i]), 0, 1e-5f);
    // 64 by 2 also makes 128 values, so it is the shape that is refused and not the size of the
    // vector.
    EXPECT_FALSE(fft2d(values, 64, 2, fftForwards, nullptr));
}

// Reads the outputs with both operands and with float_a alone. A missing float_b counts as 0 for
// product, sum and difference, but as 1 for ratio, power, min, sin and cos. So min gives 1 and sin
// gives sin(6), while with both operands it is the sine of their product, 18.
TEST(Operators, GiveValuesBoundsAndGradients) {
    OneTexture numbers("TexFloatOp", R"("float_a": 6, "float_b": 3)"), alone("TexFloatOp", R"("float_a": 6)");
    struct Case {
        const char* output;
        float ofBoth, ofOne;
    } cases[] = {{"product", 18, 0},
                 {"ratio", 2, 6},
                 {"sum", 9, 6},
                 {"difference", 3, 6},
                 {"power", 216, 6},
                 {"min", 3, 1},
                 {"max", 6, 6},
                 {"sin", std::sin(18.0f), std::sin(6.0f)},
                 {"cos", std::cos(18.0f), std::cos(6.0f)}};
    for (const Case& c : cases) {
        EXPECT_FLOAT_EQ(numbers.getOutput<TextureFloatInterface>("/t", c.output).getTexFloat(*numbers.ctx),
                        c.ofBoth)
            << c.output;
        EXPECT_FLOAT_EQ(alone.getOutput<TextureFloatInterface>("/t", c.output).getTexFloat(*alone.ctx),
                        c.ofOne)
            << c.output;
    }

    // The three functions give value, range and gradient. As a rises along x and b along y, each
    // component of a result's gradient tells which operand it came from.
    Output<float> a({[](KeloContext&) { return 2.0f; },
                     [] {
                         return Range<float>{-1, 2};
                     },
                     [](KeloContext&) { return Vector(1, 0, 0); }});
    Output<float> b({[](KeloContext&) { return 4.0f; },
                     [] {
                         return Range<float>{1, 4};
                     },
                     [](KeloContext&) { return Vector(0, 1, 0); }});
    DefPluginParam first("float_a", &a), second("float_b", &b);
    KeloPlugin& op = *numbers.render.find("/t");
    // The new parameters bear the names of the numbers 6 and 3 and take their place for the checks
    // below.
    op.setParameter(&first);
    op.setParameter(&second);
    op.paramList.cacheParams(0, {});
    const FloatInput product{0, &numbers.getOutput<TextureFloatInterface>("/t", "product")};
    const FloatInput ratio{0, &numbers.getOutput<TextureFloatInterface>("/t", "ratio")};
    // By the product rule this is 4 * (1, 0, 0) + 2 * (0, 1, 0).
    expectNear(product.gradient(*numbers.ctx), {4, 2, 0});
    // By the quotient rule x is 1 / 4 and y is -2 / (4 * 4) = -0.125.
    expectNear(ratio.gradient(*numbers.ctx), {0.25f, -0.125f, 0});
    // The ends of the two ranges multiply to -1, -4, 2 and 8, so the least value comes from the
    // low end of a with the high end of b, not from both low ends.
    EXPECT_EQ(product.bounds().min, -4);
    EXPECT_EQ(product.bounds().max, 8);

    // mult_b makes the second vector (8, 10, 12), so the dot product is 8 + 20 + 36 = 64. The y
    // output is that of vector_a.
    OneTexture vectors("TexVectorOp", R"("vector_a": [1,2,3], "vector_b": [4,5,6], "mult_b": 2)");
    EXPECT_EQ(vectors.getOutput<TextureFloatInterface>("/t", "dot_product").getTexFloat(*vectors.ctx), 64);
    EXPECT_EQ(vectors.getOutput<TextureFloatInterface>("/t", "y").getTexFloat(*vectors.ctx), 2);
    expectNear(vectors.getOutput<TextureVectorInterface>("/t", "cross_product").getTexVector(*vectors.ctx),
               {-6, 12, -6});
    expectNear(vectors.getOutput<TextureVectorInterface>("/t", "difference").getTexVector(*vectors.ctx),
               {-7, -8, -9});
}

// Checks bounds that follow from the operands' ranges. color_a is a fixed 0.2 and color_b runs
// from -0.5 to 0.5, so mode 9, the absolute difference, spans 0 to 0.7: it vanishes where color_b
// is 0.2 and is greatest at -0.5. Mode 6 divides by a range that contains 0, so its bounds are
// practically open.
TEST(Operators, BoundColors) {
    const std::string others =
        item("TexAColorOp", "/edge",
             R"("color_a": [0.5,0.5,0.5,1], "mult_a": {"plugin": "/place", "output": "facing_ratio"})") +
        "," + item("TexSampler", "/place") + ","; // -0.5 to 0.5
    const std::string operands = R"("color_a": [0.2,0.2,0.2,1], "color_b": {"plugin": "/edge"}, "mode": )";
    const struct {
        int mode;
        float min, max;
    } cases[] = {{1, -0.5f, 0.5f}, {2, -0.1f, 0.1f}, {3, -0.3f, 0.7f}, {6, -1e18f, 1e18f},
                 {7, -0.5f, 0.2f}, {8, 0.2f, 0.5f},  {9, 0, 0.7f}};
    for (const auto& c : cases) {
        OneTexture op("TexAColorOp", operands + std::to_string(c.mode), others);
        const auto [min, max] = ColorInput{{}, &op.get<TextureInterface>("/t")}.bounds();
        EXPECT_FLOAT_EQ(min.color.g, c.min) << c.mode;
        EXPECT_FLOAT_EQ(max.color.g, c.max) << c.mode;
    }
}

// The inputs come first in the text, each followed by a subtex line, and then the lines of the
// operation itself, so the order of the inputs matters. Only the beginning is compared, which lets
// a case stop in the middle of a line.
TEST(Patterns, DescribeThemselvesToTheGpu) {
    // The text is compared character by character, so 1.0 and 1.000000 can't stand in for one
    // another.
    const std::string red = "color 1.000000 0.000000 0.000000\n", black = "color 0.0 0.0 0.0\n",
                      white = "color 1.0 1.0 1.0\n";
    const std::string next = "subtex\n", one = "color 1 1 1 1\nsubtex\n";
    const struct {
        const char *type, *params;
        std::string beginning;
    } cases[] = {
        {"TexAColor", R"("texture": [1,0,0,1])", red},
        {"TexInvert", R"("texture": [1,0,0,1])", red + next + "bitmap -999\n"},
        {"TexBlend", R"("color_a": [1,0,0,1])", red},
        {"TexAColorOp", R"("color_a": [1,0,0,1], "mult_b": 2, "mode": 3)",
         red + next + white + next + black + next + "float 2.000000\n" + next +
             "bitmap -995\ntexacolorop_mode 3\n"},
        {"Float3ToAColor", R"("invert": true)",
         one + one + one + one + "bitmap -975\nuvw_transform 1.000000 0.000000 "},
        {"TexFalloff", R"("color2": [1,0,0,1], "type": 2, "direction_type": 7)",
         black + next + red + next +
             "bitmap -996\nblend_globaltype 1\nblend_dir 7\nblend_type 2\nblend_fresnel_ior 1.600000\n"},
        {"TexFresnel", R"("white_color_tex": [1,0,0,1])",
         "color 0.000000 0.000000 0.000000 1.000000\n" + next + red + next +
             "bitmap -996\nblend_globaltype 3\n"},
    };
    for (const auto& c : cases)
        EXPECT_THAT(OneTexture(c.type, c.params).getDescriptor("/t"), testing::StartsWith(c.beginning))
            << c.type;
}

TEST(Sampler, TellsThePointInEachSpace) {
    OneTexture sampler("TexSampler", "");
    KeloFrameData& frame = *sampler.render.renderer.getFrameData();
    // The first three vectors are the camera's axes in the world: its x points along world y and
    // its y along world -x. The hit (1, 2, 3) less the offset (0, 0, 5) is (1, 2, -2), which
    // measured along those axes is (2, -1, -2).
    frame.camToWorld = {{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}}, {0, 0, 5}};
    // The frame holds both directions, so the inverse has to follow a change of the camera.
    frame.worldToCam = inverse(frame.camToWorld);
    // Added to points given in the world: x = 1 becomes 11, and the offset of camToWorld gets the
    // same 10. pointCamera stays free of it.
    frame.sceneOffset[0] = 10;
    // imageY counts rows from the opposite edge to pixelCenter: 3.2 lies in row 3, whose middle is
    // 480 - 3.5 = 476.5.
    frame.bmp_height = 480;
    KeloContext& ctx = sampler.at({0.1f, 0.2f, 0});
    ctx.hitPoint = {1, 2, 3};
    ctx.imageX = 10.7;
    ctx.imageY = 3.2;
    const std::pair<const char*, Vector> cases[] = {
        {"point", {11, 2, 3}},         {"pointObject", {11, 2, 3}},
        {"pointCamera", {2, -1, -2}},  {"pixelCenter", {10.5f, 476.5f, 0}},
        {"uvCoord", {0.1f, 0.2f, 0}},  {"tangentUCamera", {0, -1, 0}},
        {"tangentVCamera", {1, 0, 0}}, {"view_dir", {0, 0, -1}}};
    for (const auto& [output, expected] : cases) {
        SCOPED_TRACE(output);
        expectNear(sampler.getOutput<TextureVectorInterface>("/t", output).getTexVector(ctx), expected);
    }
    expectNear(sampler.getOutput<TextureTransformInterface>("/t", "camToWorld").getTexTransform(ctx).offs,
               {10, 0, 5});
    EXPECT_EQ(sampler.get<TextureFloatInterface>("/t").getTexFloat(ctx), 1);
}

TEST(Generators, MapDirectionsAndPlaces) {
    // Doubles x and adds 1 to y. The point (1, 2, 3) thus gives (2, 3), and the environment's u of
    // 0.8436 becomes 1.6872, which wrap_u brings back to 0.6872.
    const std::string moved = R"("uvw_transform": {"matrix": [2,0,0, 0,1,0, 0,0,1], "offset": [0,1,0]})";
    auto layout = [](const std::string& name) { return R"("mapping_type": ")" + name + '"'; };
    struct Case {
        const char* type;
        std::string params;
        float u, v;
    } cases[] = {
        {"UVWGenEnvironment", layout("angular"), 0.5568f, 0.6703f},
        {"UVWGenEnvironment", layout("cubic"), 0.5556f, 0.8125f},
        {"UVWGenEnvironment", "", 0.8436f, 0.8278f},
        {"UVWGenEnvironment", layout("mirror_ball"), 0.4155f, 0.7536f},
        {"UVWGenEnvironment", layout("max_spherical"), 0.9064f, 0.8278f},
        {"UVWGenEnvironment", layout("spherical_kelo"), 0.6564f, 0.8278f},
        {"UVWGenEnvironment", layout("max_cylindrical"), 0.9064f, 0.8498f},
        {"UVWGenEnvironment", layout("max_shrink_wrap"), 0.4283f, 0.5478f},
        {"UVWGenEnvironment", layout("screen"), 0.25f, 0.5f},
        {"UVWGenEnvironment", layout("Spherical"), 0, 1},
        {"UVWGenEnvironment", moved + R"(, "wrap_u": 1, "wrap_v": 2)", 0.6872f, 0.3444f},
        {"UVWGenEnvironment", moved + R"(, "crop_u": 1)", 0.5f, 0.5f},
        {"UVWGenObject", moved, 2, 3},
        {"UVWGenPlanarWorld", moved, 2, 3},
    };
    for (const Case& c : cases) {
        // TexUVW shows the coordinates as colours, u in red and v in green. Naming /gen as the
        // uvwgen keeps withMap from linking /uvw.
        OneTexture uvw("TexUVW", R"("uvwgen": {"plugin": "/gen"})", item(c.type, "/gen", c.params) + ",");
        // 4 + 9 + 36 is 49, so dividing by 7 gives unit length. The three components differ, so a
        // layout that swaps axes is noticed.
        uvw.ctx->rayDir = Vector(2, 3, 6) / 7;
        uvw.ctx->hitPoint = uvw.ctx->refPoint = {1, 2, 3};
        uvw.ctx->imageX = 2;
        uvw.ctx->imageY = 4;
        EXPECT_NEAR(uvw().color.r, c.u, 2e-4f) << c.type << " " << c.params;
        EXPECT_NEAR(uvw().color.g, c.v, 2e-4f) << c.type << " " << c.params;
    }
}

// Bump mapping moves the point beside the hit, and surfaces without corners answer for that point.
TEST(Generators, CountAStepBesideTheHitOnce) {
    // Answers with the hit point itself, wherever it has been moved to, so its answer already
    // contains the step.
    struct : WithInterfaces<KeloShadeInstance, ReferencedSurface> {
        Vector getReferencePoint(KeloContext& ctx) override { return Vector(ctx.hitPoint); }
    } plane;
    const std::string object = item("UVWGenObject", "/object") + ",";
    // The last case reaches the object coordinates through a second generator, where the step
    // could be added once more.
    const std::pair<const char*, const char*> cases[] = {
        {"UVWGenObject", ""},
        {"UVWGenPlanarWorld", ""},
        {"UVWGenChannel", R"("uvwgen": {"plugin": "/object"})"}};
    for (const auto& [type, params] : cases) {
        SCOPED_TRACE(type);
        OneTexture uvw("TexUVW", R"("uvwgen": {"plugin": "/gen"})",
                       object + item(type, "/gen", params) + ",");
        uvw.ctx->shadeInstance = &plane;
        // The hit lies 0.25 beside the reference point. Adding that step to the surface's answer
        // would give 1.5, and leaving it out would give 1; only 1.25 counts it once.
        uvw.ctx->refPoint = {1, 2, 3};
        uvw.ctx->hitPoint = {1.25, 2, 3};
        expectNear(uvw(), {1.25f, 2, 3, 1});
    }
}

// The ray looks along the direction where u jumps between 1 and 0, so a plain difference of two
// coordinates would be close to 1. The sideways change of 0.01 is an angle of about 0.01, and the
// expected footprint spans twice that: 0.02 / (2 * pi), or about 0.0032 of a full turn.
TEST(Generators, PanoramaPixelsStaySmallOnTheSeam) {
    OneTexture scene("TexUVW", "", item("UVWGenEnvironment", "/gen") + ",");
    scene.ctx->rayDir = {1, 0, 0};
    scene.ctx->dDdx = {0, 0.01f, 0};
    bool valid;
    EXPECT_NEAR(getUVWGen(scene.render.find("/gen"))->getUVWFootprint(*scene.ctx, valid).x,
                0.02 / (2 * std::numbers::pi), 1e-5);
}

} // namespace
