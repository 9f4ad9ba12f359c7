// Gradients and ramps. From black at 0 to white at 1, the grey is the place on the ramp.

#include "plugins/texmax/tests/texmax_scene.h"

using namespace KUtils;

namespace {

const std::string blackToWhite = "positions: [0, 1], colors: [[0, 0, 0, 0], [1, 1, 1, 1]]";

TEST(GradRamp, HasItsShapes) {
    const Vector p(0.3f, 0.6f, 0);
    expectValues("TexGradRamp", blackToWhite,
                 {{"", grey(0.09f), p},
                  {"gradient_type: 1", grey(0.4f), p},
                  {"gradient_type: 2", grey(0.42426f), p},
                  {"gradient_type: 3", {}, p},
                  {"gradient_type: 4", grey(0.3f), p},
                  {"gradient_type: 5", {}, p},
                  {"gradient_type: 5, texture_map: @place", grey(0.3f), p},
                  {"gradient_type: 7", grey(0.5f), p},
                  {"gradient_type: 7", grey(0.25f), {0.8f, 0.2f, 0}},
                  {"gradient_type: 7", grey(0), {0, 0, 0}},
                  {"gradient_type: 8", grey(0.44721f), p},
                  {"gradient_type: 8", grey(1), {0, 0, 0}},
                  {"gradient_type: 9", grey(0.17621f), p},
                  {"gradient_type: 10", grey(0.29517f), p},
                  {"gradient_type: 11", grey(0.8f), p},
                  {"gradient_type: 12", {}, p}});

    // Type 6 depends on the ray and the normal, which expectValues leaves alone, so this scene is
    // set by hand. The two vectors have the dot product -0.8, and the place on the ramp is its
    // size, 0.8.
    TexMaxScene facing("TexGradRamp", blackToWhite + ", gradient_type: 6");
    facing.ctx->rayDir = {0.6f, 0, -0.8f};
    facing.ctx->normal = {0, 0, 1};
    expectNear(facing.valueAt({}), grey(0.8f));
}

// With t the place between two keys, the types expect at t = 0.25: 0 holds the first key, 1 is
// linear, 2 is t * t = 0.0625, 3 is 1 - 0.75 * 0.75 = 0.4375, and 4 is 3tt - 2ttt = 0.15625.
TEST(GradRamp, InterpolatesBetweenSortedKeys) {
    std::vector<ValueCase> cases;
    // The number of cases gathered so far serves as the interpolation type, so the order of the
    // expected values matters.
    for (float expected : {0.0f, 0.25f, 0.0625f, 0.4375f, 0.15625f, 0.25f, 0.25f})
        cases.push_back({"interpolation: " + std::to_string(cases.size()), grey(expected), {0.25f, 0, 0}});
    cases.push_back({"interpolation: 7", {}, {0.25f, 0, 0}});
    expectValues("TexGradRamp", blackToWhite + ", gradient_type: 4", cases);

    // Sorted, the keys are red at 0, the place texture at 0.5 and blue at 1. An interpolation
    // stays with its key through the sorting: red is listed second, so its 2 rules the first span,
    // and at u = 0.25 red is 0.75 * 1 + 0.25 * 0.25 = 0.8125. Type 7 at (0.2, 0.15) lands on 0.75,
    // half-way from the place colour to blue, hence (0.1, 0.075, 0.5). The place texture with
    // interpolation 0 is held past the last key, which gives 1.75, outside the bounds.
    expectValues("TexGradRamp", "positions: [1, 0, 0.5], colors: [[0, 0, 1, 1], [1, 0, 0, 1], @place]",
                 {{"gradient_type: 4, interpolation: [1, 2, 1]", {0.8125f, 0, 0, 1}, {0.25f, 0, 0}},
                  {"gradient_type: 4, interpolation: [0, 1]", {1, 0, 0, 1}, {0.25f, 0, 0}},
                  {"gradient_type: 4", {0, 0, 1, 1}, {1.75f, 0, 0}},
                  {"gradient_type: 4, interpolation: [1, 1, 0]", {1.75f, 0, 0, 1}, {1.75f, 0, 0}, false},
                  {"gradient_type: 4", {1, 0, 0, 1}, {-0.25f, 0, 0}},
                  {"gradient_type: 8, interpolation: 0", {1, 0, 0, 1}},
                  {"gradient_type: 7", {0.1f, 0.075f, 0.5f, 1}, {0.2f, 0.15f, 0}},
                  {"gradient_type: 10", {0.4f, 0.4f, 0, 1}, {0.4f, 0.4f, 0}}});

    // Half-way between two key frames. Lists of different lengths jump, and so does a colour before a
    // texture.
    expectValues("TexGradRamp", "positions: [0]",
                 {{"colors: {keys: [[-1, [[0, 0, 0, 1]]], [1, [[1, 0.5, 0, 1]]]]}", {0.5f, 0.25f, 0, 1}},
                  {"colors: {keys: [[-1, [[1, 0, 0, 1]]], [1, []]]}", {1, 0, 0, 1}},
                  {"colors: {keys: [[-1, [[1, 0, 0, 1]]], [1, [@place]]]}", {1, 0, 0, 1}}});
}

// A key needs both a position and a colour. Without a pair the result is empty, and with one
// position for two colours the first colour covers the map, though the second would win at a place
// such as 0.9 if it counted.
TEST(Ramps, MakeDoWithTooFewKeys) {
    for (const char* type : {"TexGradRamp", "TexOstrelGrad"})
        for (const char* shape :
             {"gradient_type: 2", "gradient_type: 7", "gradient_type: 8", "gradient_type: 10"})
            expectValues(
                type, shape,
                {{"", {}},
                 {"positions: [0, 1]", {}},
                 {"positions: [0.1], colors: [[1, 0, 0, 0], [0, 1, 0, 1]]", {1, 0, 0, 1}, {0.9f, 0.1f, 0}}});
}

TEST(Ramps, AreShiftedByNoise) {
    const PerlinNoise noise;
    const Vector p(0.33f, 0.52f, 0);
    // The phase is scaled along with the place, so a higher octave also moves faster through the
    // third dimension of the noise.
    auto octave = [&](float scale, float origin = 0) {
        return noise.noise({}, (p.x * 10 + origin) * scale, (p.y * 10 + origin) * scale, 0.3f * scale);
    };
    const std::string shaken = "noise_amount: 0.2, noise_size: 2, noise_phase: 0.3";
    auto shifted = [&](float n) { return grey(p.x + 0.2f * n); };
    // With 2.5 levels the third octave, whose full weight would be 1/4, counts by half, hence the
    // division by 8. Type 2 adds up absolute values. The thresholds in the last case turn the
    // noise into a fixed 0.9, so the grey is 0.33 + 0.18 = 0.51.
    expectValues(
        "TexGradRamp", blackToWhite + ", gradient_type: 4, " + shaken,
        {{"", shifted(octave(1)), p},
         {"noise_type: 1, noise_levels: 2.5", shifted(octave(1) + octave(2) / 2 + octave(4) / 8), p},
         {"noise_type: 2, noise_levels: 2", shifted(std::abs(octave(1)) + std::abs(octave(2)) / 2), p},
         {"noise_treshold_low: 0.99, noise_treshold_high: 0.95", shifted(0.9f), p}});
    // This ramp falls as v grows, so the same shift enters with a minus. Its noise is also read
    // one unit further along both axes.
    expectValues("TexGradient", shaken, {{"", grey(1 - p.y - 0.2f * octave(1, 1)), p}});
}

// The third colour lies at v = 0 and the first at 1. With the middle at 0.2, v = 0.1 is half-way
// from blue to green, and v = 0.4 is (0.4 - 0.2) / 0.8 = 0.25 of the way from green to red. A
// middle of 0 or 1 leaves one span without length, and green is expected there. Type 1 takes twice
// the distance from the centre: (0.06, 0.08) away gives 0.2.
TEST(Gradient, RunsThroughThreeColors) {
    expectValues("TexGradient", "color1: [1, 0, 0, 1], color2: [0, 1, 0, 1], color3: [0, 0, 1, 1]",
                 {{"", {0, 0, 1, 1}, {0, -2, 0}},
                  {"middle: 0.2", {0, 0.5f, 0.5f, 1}, {0, 0.1f, 0}},
                  {"middle: 0.2", {0.25f, 0.75f, 0, 1}, {0, 0.4f, 0}},
                  {"middle: 1", {0, 1, 0, 1}, {0, 1, 0}},
                  {"middle: 0", {0, 1, 0, 1}},
                  {"type: 1", {0, 0.4f, 0.6f, 1}, {0.56f, 0.58f, 0}},
                  {"type: 1", {1, 0, 0, 1}}});
    expectNear(TexMaxScene("TexGradient", "").gradientAt({0, 0.2f, 0}, {0.1f, 0.1f, 0}), {0, 1, 0});
    expectNear(TexMaxScene("TexGradient", "has_textures: true").gradientAt({0, 0.2f, 0}, {0.1f, 0.1f, 0}),
               {0, -0.5f, 0});
}

TEST(OstrelGrad, HasItsShapes) {
    std::vector<ValueCase> cases;
    for (float expected :
         {0.3f, 0.55279f, 0.6f, 0.7f, 0.59033f, 0.82379f, 0.29517f, 0.8f, 0.25167f, 0.4f, 0.0f})
        cases.push_back(
            {"gradient_type: " + std::to_string(cases.size()), grey(expected), {0.3f, 0.6f, 0.8f}});
    // The place colour here is (0, 0.6, 0), whose average is 0.2 and whose red is 0, so this tells
    // a reading by average from one by red.
    cases.push_back({"type: 4, texture_map: @place", grey(0.2f), {0, 0.6f, 0}});
    expectValues("TexOstrelGrad", blackToWhite, cases);
}

// The keys are black at 0.2 and white at 0.8; the third colour has no position and drops out. Past
// the last key the line runs on, (0.9 - 0.2) / 0.6 = 7/6, but at 1 itself the value is 1. Type 2
// jumps half-way, type 3 keeps the key before and type 4 takes the key after.
TEST(OstrelGrad, InterpolatesAndRunsOnToOne) {
    expectValues("TexOstrelGrad", "positions: [0.8, 0.2], colors: [[1, 1, 1, 1], [0, 0, 0, 1], [9, 9, 9, 1]]",
                 {{"", grey(0), {0.1f, 0, 0}},
                  {"", grey(7.0f / 6), {0.9f, 0, 0}},
                  {"", grey(1), {1, 0, 0}},
                  {"interpolation: 1", grey(0.15625f), {0.35f, 0, 0}},
                  {"interpolation: 2", grey(0), {0.45f, 0, 0}},
                  {"interpolation: 2", grey(1), {0.55f, 0, 0}},
                  {"interpolation: 3", grey(0), {0.75f, 0, 0}},
                  {"interpolation: 4", grey(1), {0.25f, 0, 0}}});
    // Two keys at one position leave a span of no length to divide by; the key listed last is
    // expected beyond it.
    expectValues("TexOstrelGrad", "positions: [0.5, 0.5], colors: [[1, 1, 1, 1], [0, 0, 0, 1]]",
                 {{"", grey(0), {0.7f, 0, 0}}});
}

TEST(OstrelGrad, FollowsNormalAndPlace) {
    const struct {
        const char* params;
        float expected;
    } cases[] = {{"type: 1", 0.8f},
                 {"type: 1, normal_type: 4", 0.6f},
                 {"type: 1, normal_type: 8", 0.6f},
                 {"type: 1, normal_function: 1", 0},
                 {"type: 2", -3},
                 {"type: 2, normal_type: 5", 2},
                 {"type: 2, normal_type: 7", -2},
                 {"type: 2, normal_type: 9", 3},
                 {"type: 2, normal_type: 10", 0}};
    for (const auto& c : cases) {
        TexMaxScene scene("TexOstrelGrad", c.params);
        // A quarter turn about z swaps x and y up to sign, so readings along the camera's axes
        // differ from those along the world's.
        scene.render.renderer.getFrameData()->worldToCam.m = {{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}};
        scene.ctx->rayDir = {0, 0, -1};
        scene.ctx->normal = {-0.6f, 0, 0.8f};
        scene.ctx->hitPoint = {1, 2, -3};
        // The number is read from curve_output and not as a colour, since no keys are set and
        // values such as -3 lie off the ramp.
        EXPECT_NEAR(scene.getOutput<TextureFloatInterface>("/t", "curve_output").getTexFloat(*scene.ctx),
                    c.expected, 1e-6f)
            << c.params;
    }
}

// The texture hands its blend to the curve and takes the curve's answer back, so the two plugins
// refer to each other. The curve runs from 1 down to 0, and with black and white as the end
// colours the red must become 1 - plain.
TEST(Ostrel, SendsItsBlendThroughACurve) {
    const std::string inverting =
        another("TexBezierCurve", "/curve",
                "input_float: @t.curve_output, points: [0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0]");
    const std::pair<const char*, std::string> cases[] = {
        {"TexOstrelGrad", blackToWhite},
        {"TexOstrelNoise", "noise_color2: [1, 1, 1], noise_size: 1"},
        {"TexOstrelWood", "noise_color2: [1, 1, 1], grain_str: 0, low_tresh: 0"}};
    for (const auto& [type, params] : cases) {
        const Vector p(0.3f, 0.9f, 0.4f);
        const float plain = TexMaxScene(type, params).valueAt(p).color.r;
        TexMaxScene curved(type, params + ", use_curve_input: true, curve_input: @curve", inverting);
        EXPECT_NEAR(curved.valueAt(p).color.r, 1 - plain, 1e-4f) << type;
        // A plain value of 0.5 would equal its own inverse, and the check above would pass even
        // with the curve ignored.
        EXPECT_GT(std::abs(plain - 0.5f), 0.01f) << type;
    }
}

} // namespace
