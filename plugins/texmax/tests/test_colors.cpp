// The textures that work on the colours of others.

#include "plugins/texmax/tests/texmax_scene.h"

using namespace KUtils;

namespace {

TEST(ColorCorrection, CorrectsInItsOrder) {
    // A map wins over the source colour: the red does not show.
    expectValues(
        "ColorCorrection", "",
        {{"", {}},
         {"source_color: [1, 0, 0, 1], texture_map: @place", {0.2f, 0.4f, 0.6f, 1}, {0.2f, 0.4f, 0.6f}}});
    // Codes 4 to 7 give a channel's complement: blue becomes 1 - 0.3 = 0.7, and alpha 1 - 1.5 =
    // -0.5. Code 8 is the mean, 0.6. Saturation works around the lightness (0.3 + 0.9) / 2 = 0.6,
    // which even full saturation keeps: 0.2 to 1. Contrast turns around 0.5 before brightness is
    // added, so 0.6 becomes 0.7 and then 0.5. The advanced case gives 0.3 squared plus the offset,
    // 0.19. With just green switched on, the offsets of 1 for red and blue have no effect.
    expectValues("ColorCorrection", "source_color: [0.3, 0.6, 0.9, 1.5]",
                 {{"rewire_red: 8", {0.6f, 0.6f, 0.9f, 1.5f}},
                  {"rewire_red: 11, rewire_green: -1, rewire_blue: 4, rewire_alpha: 6", {0, 0, 0.7f, 0.1f}},
                  {"rewire_red: 9, rewire_green: 5, rewire_blue: 10, rewire_alpha: 7", {1, 0.4f, 0, -0.5f}},
                  {"saturation: -1", {0.6f, 0.6f, 0.6f, 1.5f}},
                  {"saturation: 1", {0.2f, 0.6f, 1, 1.5f}},
                  {"tint_strength: 1, hue_tint: [0, 1, 0, 1]", {0.3f, 0.9f, 0.3f, 1.5f}},
                  {"contrast: 2, brightness: -0.2", {0, 0.5f, 1, 1.5f}},
                  {"lightness_mode: 1, adv_brightness: 2, adv_contrast: 0.5, adv_base: 4, adv_offset: 0.1",
                   {0.19f, 0.46f, 0.91f, 1.5f}},
                  {"lightness_mode: 1, adv_use_green: true, adv_rgb_brightness: [0, 0.5, 0], "
                   "adv_rgb_contrast: [1, 0.5, 1], adv_rgb_offset: [1, 0.1, 1]",
                   {0.3f, 0.19f, 0.9f, 1.5f}},
                  {"lightness_mode: 1, adv_base: 0, adv_contrast: 2", {0, 0, 0, 1.5f}}});
    // A shift of 840 degrees is two turns and 120 degrees, yet it is not wrapped: the colour
    // becomes black and alpha stays.
    expectValues("ColorCorrection", "source_color: [1, 0, 0, 1]",
                 {{"hue_shift: 120", {0, 1, 0, 1}}, {"hue_shift: 840", {0, 0, 0, 1}}});
}

TEST(ColorCorrect, HasASwitchForEachStage) {
    // The first case sets values of three stages without their switches, and nothing changes.
    // Gamma applies to alpha too: 0.4 / 2 = 0.2 squares to 0.04, and 2 to 4. The source has hue
    // 210, HSL lightness 0.6 and HSV value 0.8. Premultiplying uses the new alpha, 2 * 0.25 = 0.5.
    // With the value halved to (0.2, 0.3, 0.4), channels 4 and 15 see the changed colour, while 8
    // and 9 still reach the source. Normalizing after a clamp to 0.5..0.7 puts 0.6 at 0.5; an
    // empty range gives zeros.
    expectValues(
        "ColorCorrect", "source_color: [0.4, 0.6, 0.8, 2]",
        {{"pre_invert: true, hsl_hue_offset: 90, red_gain: 3, post_mono: true", {0.4f, 0.6f, 0.8f, 2}},
         {"preprocess: true, pre_unmult_alpha: true, pre_gamma: 2", {0.04f, 0.09f, 0.16f, 4}},
         {"preprocess: true, pre_unmult_alpha: true, pre_mono: true, pre_invert: true",
          {0.4f, 0.4f, 0.4f, -1}},
         {"preprocess: true, pre_contrast: 2, pre_brightness: -0.4, pre_clamp: true", {0, 0.3f, 0.7f, 1}},
         {"hsl_on: true, hsl_hue_offset: 120, hsl_hue_gain: 240", {0.4f, 0.6f, 0.8f, 1}},
         {"hsl_on: true, hsl_saturation_gain: 0, hsl_lightness_gain: 0.5, hsl_lightness_offset: 0.1",
          grey(0.4f)},
         {"hsv_on: true, hsv_saturation_gain: 0", grey(0.8f)},
         {"hsv_on: true, hsv_saturation_offset: 0.5, hsv_value_gain: 0.5", {0, 0.2f, 0.4f, 1}},
         {"rgba_on: true", all(0.4f)},
         {"rgba_on: true, green_channel: 1, blue_channel: 2, alpha_channel: 3, alpha_gain: 0.25, "
          "premultiply_new_alpha: true",
          {0.2f, 0.3f, 0.4f, 0.5f}},
         {"rgba_on: true, red_channel: 10, green_channel: 14, blue_channel: 12, alpha_channel: 16, "
          "alpha_offset: 0.1",
          {210 / 360.0f, 0.5f, 0.6f, 0.1f}},
         {"hsv_on: true, hsv_value_gain: 0.5, rgba_on: true, red_channel: 4, green_channel: 9, blue_channel: "
          "15, alpha_channel: 8",
          {0.3f, 0.6f, 0.4f, 2}},
         {"postprocess: true, post_mono: true, post_invert: true", {0.4f, 0.4f, 0.4f, 2}},
         {"postprocess: true, post_clamp: true, post_clamp_min: 0.5, post_clamp_max: 0.7, "
          "post_clamp_normalize: true",
          {0, 0.5f, 1, 1}},
         {"postprocess: true, post_clamp: true, post_clamp_max: 0, post_clamp_normalize: true", {}}});
    // Hue does wrap here: red turned by -30 degrees ends at 330. With an alpha of 0 the colour is
    // not divided, and a negative channel becomes 0 under the gamma, while 0.25 becomes its root
    // 0.5.
    expectValues("ColorCorrect", "",
                 {{"source_color: [1, 0, 0, 1], hsv_on: true, hsv_hue_offset: -30", {1, 0, 0.5f, 1}},
                  {"source_color: [-1, 0.25, 1, 0], preprocess: true, pre_unmult_alpha: true, pre_gamma: 0.5",
                   {0, 0.5f, 1, 0}}});
}

TEST(Conversions, GiveTheirValues) {
    // The mean includes alpha: (0.1 + 0.2 + 0.3 + 1) / 4 = 0.4. The value counts just as long as
    // there is no texture.
    expectValues("ColorTextureToMono", "value: 2",
                 {{"", all(2)}, {"color_texture: [0.1, 0.2, 0.3, 1]", all(0.4f)}});
    expectValues("TexColorToFloat", "", {{"", all(0)}, {"input: @place", all(0.6f), {0.3f, 0.6f, 0.9f}}});
    expectValues("TexFloatToColor", "", {{"", grey(0)}, {"input: 0.3", grey(0.3f)}});
    // Each input channel weights one tint, and blue's is left at its default: green is 0.1 * 1,
    // and blue 0.2 * 0.5 + 0.3 = 0.4. Alpha passes through.
    expectValues("TexRGBTintMax", "red: [0, 1, 0], green: [1, 0, 0.5]",
                 {{"texture: [0.1, 0.2, 0.3, 0.4]", {0.2f, 0.1f, 0.4f, 0.4f}}});
    // The modes take the alpha of the first colour, of the second, or the product 0.5 * 0.4 = 0.2.
    // The product is the default and also serves for an unknown mode.
    expectValues("TexRGBMultiplyMax", "color_a: [1, 2, 3, 0.5], color_b: [0.1, 0.1, 0.2, 0.4]",
                 {{"alpha_mode: 0", {0.1f, 0.2f, 0.6f, 0.5f}},
                  {"alpha_mode: 1", {0.1f, 0.2f, 0.6f, 0.4f}},
                  {"", {0.1f, 0.2f, 0.6f, 0.2f}},
                  {"alpha_mode: 7", {0.1f, 0.2f, 0.6f, 0.2f}}});
    // Without a colour space gamma is ignored and the multiplier alone works. Space 1 raises to 1
    // / 2.2 and turns negatives into 0. Space 2 is the sRGB curve towards linear light, whose
    // straight part divides by 12.92: that covers 0.04 and continues below zero for -0.2. Alpha
    // stays 0.3 throughout.
    expectValues("TexMaxGamma", "input: [0.5, -0.2, 0.04, 0.3]",
                 {{"multiplier: 2, gamma: 2", {1, -0.4f, 0.08f, 0.3f}},
                  {"color_space: 1", {0.5f, -0.2f, 0.04f, 0.3f}},
                  {"color_space: 1, gamma: 2.2", {0.7297f, 0, 0.2315f, 0.3f}},
                  {"color_space: 2", {0.2140f, -0.01548f, 0.003096f, 0.3f}}});
    // Green is flipped to 0.3 before the swap carries it into red. Swapping first would flip the
    // former red instead.
    expectValues("TexNormalMapFlip", "texmap: [0.2, 0.7, 0.9, 1]",
                 {{"flip_green: true, swap_redgreen: true", {0.3f, 0.2f, 0.9f, 1}},
                  {"flip_red: true", {0.8f, 0.7f, 0.9f, 1}}});
    // Both orders of the modifiers. By default the multiplier comes first, 0.2 * 0.5 = 0.1,
    // inverted to 0.9, and alpha is the mean of the result. In the other mode 0.2 is inverted to
    // 0.8 and then halved to 0.4, while alpha is the weighted brightness of the colour before the
    // halving: 0.3 * 0.8 + 0.59 * 0.6 + 0.11 * 0.4 = 0.638.
    expectValues("TexOutput",
                 "texmap: [0.2, 0.4, 0.6, 1], color_mult: [0.5, 0.5, 0.5, 1], invert: true, invert_alpha: "
                 "false, alpha_from_intensity: 1",
                 {{"", {0.9f, 0.8f, 0.7f, 0.8f}}, {"compatibility_with: 1", {0.4f, 0.3f, 0.2f, 0.638f}}});
}

TEST(Combining, LaysATextureOverAValue) {
    // The multiplier blends: 0.2 * 0.5 + 3 * 0.5 = 1.6, or 0.6 once the texture is clamped to 1. A
    // negative texture counts as 0 even without the clamp, which leaves 0.1.
    expectValues("TexCombineFloat", "value: 0.2, texture_multiplier: 0.5",
                 {{"", all(0.2f)},
                  {"texture: [3, 3, 3, 1]", all(1.6f)},
                  {"texture: [3, 3, 3, 1], texture_clamp: true", all(0.6f)},
                  {"texture: [-1, -1, -1, 1]", all(0.1f)}});
    // The texture is taken as already multiplied by its alpha: red keeps 1 - 0.25 of itself and
    // blue is added in full. In the last case inversion precedes the multiplier and includes
    // alpha, so (1 - 0) * 2 = 2 and alpha ends at 0.
    expectValues(
        "TexCombineColor", "color: [1, 0, 0]",
        {{"", {1, 0, 0, 1}},
         {"texture: [0, 0, 1, 0.25]", {0.75f, 0, 1, 1}},
         {"texture: [0, 0, 4, 3], texture_multiplier: 0.5, result_invert: true, result_multiplier: 2",
          {1, 2, 0, 1}},
         {"result_invert: true, result_multiplier: 2", {0, 2, 2, 0}}});
    // In contrast to the previous type, the texture is multiplied by its alpha and nothing is
    // clamped. An alpha of 2 gives red (1 - 2) * 3 = -3 and blue 1 * 2 * 3 = 6. The result's alpha
    // is not multiplied.
    expectValues("TexCombineColorLightMtl", "color: [1, 0, 0], result_multiplier: 3",
                 {{"", {3, 0, 0, 1}}, {"texture: [0, 0, 1, 2]", {-3, 0, 6, 1}}});
}

TEST(Combining, MixesMasksAndReckons) {
    // A map replaces the amount: at a mean of 0.4 the amount 1 is ignored. The curve needs a map,
    // so the first case stays at 0.25. It rises from 0.3 to 0.7: 0.4 is a quarter of the way, and
    // 3 * 0.0625 - 2 * 0.015625 = 0.15625. From 0.7 upwards the mix is complete.
    expectValues("TexMix", "",
                 {{"mix_amount: 0.25, use_curve: 1", grey(0.25f)},
                  {"mix_amount: 1.5", grey(1)},
                  {"mix_amount: 1, mix_map: @place", grey(0.4f), {0.3f, 0.4f, 0.5f}},
                  {"use_curve: 1, mix_map: @place", grey(0.15625f), {0.3f, 0.4f, 0.5f}},
                  {"use_curve: 1, mix_map: @place", grey(1), {0.8f, 0.8f, 0.8f}}});
    // The mask's weight is the mean of its colour, 0.75 / 3 = 0.25, and its inverse 0.75. Without
    // a mask there is nothing to invert.
    expectValues("TexMaskMax", "texture: [0.4, 0.4, 0.4, 0.4]",
                 {{"invert_mask: true", all(0.4f)},
                  {"mask: [0, 0, 0.75, 0]", all(0.1f)},
                  {"mask: [0, 0, 0.75, 0], invert_mask: true", all(0.3f)}});
    // The operators in order: sum, difference, absolute difference, product, quotient, lesser and
    // greater. A division by zero gives 1, also for 0 / 0 in alpha. A number past the last
    // operator gives middle grey.
    expectValues("TexCompMax", "sourceA: [0.2, 0.6, 2, 0], sourceB: [0.4, 0.3, 0, 0]",
                 {{"", {0.6f, 0.9f, 2, 0}},
                  {"operator: 1", {-0.2f, 0.3f, 2, 0}},
                  {"operator: 2", {0.2f, 0.3f, 2, 0}},
                  {"operator: 3", {0.08f, 0.18f, 0, 0}},
                  {"operator: 4", {0.5f, 2, 1, 1}},
                  {"operator: 5", {0.2f, 0.3f, 0, 0}},
                  {"operator: 6", {0.4f, 0.6f, 2, 0}},
                  {"operator: 7", grey(0.5f), {}, false}});
}

TEST(Layers, BlendInEveryMode) {
    // The place in the list is the number of the blend mode. Mode 2 adds without a limit, 0.25 +
    // 0.8 = 1.05, where mode 11 stops at 1. Mode 6 gives 1 - (1 - 0.25) / 0.8 = 0.0625, and mode
    // 14 picks its formula by the lower layer: 2 * 0.25 * 0.8 = 0.4 for red, 1 - 2 * 0.4 * 0.8 =
    // 0.36 for green. The last entry lies past the known modes and expects black.
    const Color expected[] = {{0.8f, 0.2f, 0.4f},
                              {0.525f, 0.4f, 0.65f},
                              {1.05f, 0.8f, 1.3f},
                              {0, 0.4f, 0.5f},
                              {0.25f, 0.2f, 0.4f},
                              {0.2f, 0.12f, 0.36f},
                              {0.0625f, 0, 0.75f},
                              {0.05f, 0, 0.3f},
                              {0.8f, 0.6f, 0.9f},
                              {0.85f, 0.68f, 0.94f},
                              {1, 0.75f, 1},
                              {1, 0.8f, 1},
                              {0.4f, 0.24f, 0.72f},
                              {0.45f, 0.72f, 1},
                              {0.4f, 0.36f, 0.88f},
                              {0.4f, 0.456f, 0.882f},
                              {0.7f, 0.24f, 0.72f},
                              {0.8f, 0.2f, 0.4f},
                              {1, 0, 1},
                              {0.55f, 0.4f, 0.5f},
                              {0.65f, 0.56f, 0.58f},
                              {0.9f, 0.25f, 0.46667f},
                              {0.225f, 0.58846f, 0.9f},
                              {0.9f, 0.225f, 0.45f},
                              {0.22222f, 0.53333f, 0.8f},
                              {}};
    std::vector<ValueCase> cases;
    // The number of cases so far is the mode of the next one, so expected must keep its order
    // without gaps.
    for (const Color& c : expected)
        cases.push_back({"blend_modes: [0, " + std::to_string(cases.size()) + "]", AColor(c)});
    expectValues("TexLayeredMax", "textures: [[0.25, 0.6, 0.9, 1], [0.8, 0.2, 0.4, 1]]", cases);
}

TEST(Layers, CoverEachOtherWhateverTheLengthsOfTheLists) {
    // Opacities and masks make no layer by themselves. In the second case the lower entry takes no
    // part, since the upper colour comes out unmixed.
    expectValues("TexLayeredMax", "",
                 {{"opacities: [1, 1], masks: [@place]", {}},
                  {"textures: [@uvw, [0.4, 0.4, 0.4, 0.5]]", {0.4f, 0.4f, 0.4f, 0.5f}}});
    // Without blend modes the two layers are averaged. A missing opacity counts as 1, so hiding
    // the first layer leaves pure blue, and surplus opacities are ignored. Two half-opaque layers
    // give an alpha of 0.5 + 0.5 * 0.5 = 0.75. In the last case the mask is 0.6 / 3 = 0.2: red
    // keeps 0.8, blue gets 0.2, and the overall alpha halves both.
    expectValues(
        "TexLayeredMax", "textures: [[1, 0, 0, 1], [0, 0, 1, 1]]",
        {{"", {0.5f, 0, 0.5f, 1}},
         {"opacities: [0]", {0, 0, 1, 1}},
         {"opacities: [0, 0, 1, 1]", {}},
         {"blend_modes: [0, 2], opacities: [0.5, 0.5]", {0.5f, 0, 0.5f, 0.75f}},
         {"blend_modes: [0, 0], masks: [null, @place], alpha: 0.5", {0.4f, 0, 0.1f, 0.5f}, {0.6f, 0, 0}}});
}

// The colour of "/place" rises by a third along u.
TEST(Colors, HandOnTheSlopesOfTheirInputs) {
    // The slope is given in thirds, so 1 means that the input's slope comes through unchanged, as
    // it does in spite of a contrast of 3. Inversion turns the sign: 0.5 * -1 * 3 = -1.5. The
    // quotient 1 / x has the slope -1 / 0.25 = -4 at x = 0.5. Halfway to a product with 0.2, the
    // layers keep 0.5 + 0.5 * 0.2 = 0.6.
    const struct {
        const char *type, *params;
        float thirds;
    } cases[] = {{"ColorCorrection", "texture_map: @place, contrast: 3", 1},
                 {"ColorCorrect", "texture_map: @place", 1},
                 {"TexOutput", "texmap: @place, bump_amount: -2", -2},
                 {"TexNormalMapFlip", "texmap: @place", 0},
                 {"TexMaxGamma", "input: @place", 0},
                 {"TexCombineFloat", "texture: @place, texture_multiplier: 0.5", 0.5f},
                 {"TexCombineColor",
                  "texture: @place, texture_multiplier: 0.5, result_invert: true, result_multiplier: 3",
                  -1.5f},
                 {"TexCombineColorLightMtl", "texture: @place, result_multiplier: 3", 3},
                 {"TexRGBMultiplyMax", "color_a: @place, color_b: @place", 1},
                 {"TexMaskMax", "texture: @place, mask: [0.25, 0.25, 0.25, 1], invert_mask: true", 0.75f},
                 {"TexMix", "color2: @place, mix_amount: 0.25", 0.25f},
                 {"TexCompMax", "sourceA: @place, sourceB: [1, 1, 1, 1], operator: 2", -1},
                 {"TexCompMax", "sourceA: [1, 1, 1, 1], sourceB: @place, operator: 4", -4},
                 {"TexCompMax", "sourceA: @place, sourceB: [1, 1, 1, 1], operator: 5", 1},
                 {"TexCompMax", "sourceA: @place, sourceB: [1, 1, 1, 1], operator: 6", 0},
                 {"TexLayeredMax",
                  "textures: [@place, [0.2, 0.2, 0.2, 1]], blend_modes: [0, 5], opacities: [1, 0.5]", 0.6f}};
    for (const auto& c : cases)
        EXPECT_NEAR(TexMaxScene(c.type, c.params).gradientAt({0.5f, 0.5f, 0.5f}, {0.1f, 0, 0}).x,
                    c.thirds / 3, 1e-4f)
            << c.type << " " << c.params;
}

// "/place" reaches from transparent black to white.
TEST(Colors, TellTheirBounds) {
    // Bounds are reckoned from the ranges of the inputs, not from actual colours: a texture minus
    // itself still reaches from -1 to 1. A range that crosses zero has 0 as its least absolute
    // difference: 0..1 less 0.25 gives 0..0.75. In the ramp the plain colour of 3 does not count.
    // Tangents carry the curve beyond its points: a slope of 2 over 0.4 leads from 0 down to -0.8,
    // and from 0.4 up to 1.2.
    const struct {
        const char *type, *params;
        AColor min, max;
    } cases[] = {
        {"TexCombineFloat", "value: 0.2", all(0.2f), all(0.2f)},
        {"TexCombineFloat", "value: 1, texture: @place, texture_multiplier: -1", all(1), all(2)},
        {"TexCombineColor", "color: [2, 0, 0], texture: @place", grey(0), {3, 1, 1, 1}},
        {"TexRGBTintMax", "texture: @place, red: [-1, 0, 1]", {-1, 0, 0, 0}, {0, 1, 2, 1}},
        {"TexMaskMax", "texture: @place, mask: [0.25, 0.25, 0.25, 1], invert_mask: true", {}, all(0.75f)},
        {"TexCompMax", "sourceA: @place, sourceB: @place, operator: 1", all(-1), all(1)},
        {"TexCompMax",
         "sourceA: @place, sourceB: [0.25, 0.5, 2, 1], operator: 2",
         {0, 0, 1, 0},
         {0.75f, 0.5f, 2, 1}},
        {"TexLayeredMax",
         "textures: [@place, [0.5, 0.5, 0.5, 1]], blend_modes: [0, 4]",
         {0, 0, 0, 1},
         grey(0.5f)},
        {"TexLayeredMax",
         "textures: [@place, [0.5, 0.5, 0.5, 1]], blend_modes: [0, 2], masks: [null, @place]",
         {},
         {1.5f, 1.5f, 1.5f, 1}},
        {"TexGradRamp", "positions: [0, 1], colors: [@place, [3, 3, 3, 1]]", {}, all(1)},
        {"TexBezierCurve", "", all(0), all(1)},
        {"TexBezierCurve",
         "input_float: @place, points: [0.4, 0, 0, 0, 0.1, 0.2, 0.6, 0.4, -0.1, -0.2, 0, 0], types: [1, 1]",
         all(-0.8f), all(1.2f)},
        {"TexBezierCurve", "points: [0, 2, 0, 0, 0, 0, 1, 3, 0, 0, 0, 0]", all(2), all(3)}};
    for (const auto& c : cases) {
        // The comparisons below name no case of their own, so the trace tells which one failed.
        SCOPED_TRACE(std::string(c.type) + " " + c.params);
        const Range<AColor> found = TexMaxScene(c.type, c.params).getBounds();
        expectNear(found.min, c.min);
        expectNear(found.max, c.max);
    }
}

TEST(BezierCurve, FollowsItsPointsAndTangents) {
    // A point takes six numbers: its place, then its incoming and its outgoing tangent, both
    // relative to it. Here the tangents are zero, which still gives a straight line.
    const std::string line = "points: [0, 0, 0, 0, 0, 0, 1, 1, 0, 0, 0, 0]";
    // Its middle lies at (0.5, 0.875).
    const std::string arch = "points: [0, 0.5, 9, 9, 0.25, 0.25, 1, 0.5, -0.25, 0.75, 9, 9]";
    // No points leave the input as it is, and a single complete point gives a constant. Three
    // sample points replace the arch by straight pieces: at 0.25 that is halfway between 0.5 and
    // 0.875, so 0.6875. Beyond the ends the curve goes on along the tangent if the point's type is
    // 1: 0.5 - 1 * 1 = -0.5 on the left, and 0.5 - 3 * 1 = -2.5 on the right. Otherwise, or with
    // end tangents off, it stays level. The points may also come in falling order.
    expectValues(
        "TexBezierCurve", "",
        {{"input_float: 0.3", all(0.3f)},
         {"input_float: 0.3, points: [5, 0.7, 0, 0, 0, 0, 1]", all(0.7f)},
         {"input_float: 0.25, " + line, all(0.25f)},
         {"input_float: 0.25, num_bezier_points: -5, " + line, all(0.25f)},
         {"input_float: 0.5, types: [1, 2], " + arch, all(0.875f)},
         {"input_float: @place, types: [1, 2], " + arch, all(0.875f), {0.5f, 0.5f, 0.5f}},
         {"input_float: @place, types: [1, 2], num_bezier_points: 3, " + arch,
          all(0.6875f),
          {0.25f, 0.25f, 0.25f}},
         {"input_float: -1, types: [1], " + arch, all(-0.5f)},
         {"input_float: 2, types: [1, 1], " + arch, all(-2.5f)},
         {"input_float: 2, types: [1], " + arch, all(0.5f)},
         {"input_float: -1, types: [1], use_end_tangents: false, " + arch, all(0.5f)},
         {"input_float: 0.9, points: [1, 4, 0, 0, 0, 0, 0.5, 4, 0, 0, 0, 0, 0, 4, 0, 0, 0, 0]", all(4)}});
}

} // namespace
