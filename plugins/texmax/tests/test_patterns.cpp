// Noises, woods and tiles.

#include "plugins/common/textures/blending_texture.h"
#include "plugins/texmax/tests/texmax_scene.h"

using namespace KUtils;

namespace {

// Checks noise, wood and tile textures at chosen points of the map. Where the formula is short,
// the expected value is worked out here from the same Perlin noise and random generator that the
// textures are expected to follow; elsewhere it is a fixed number. Tile layouts are sampled along
// a line and compared as strings of characters, which makes a shifted joint easy to see. Parameter
// texts are put together from shared beginnings that switch off whatever would disturb the case at
// hand.
const PerlinNoise perlin;
// Neither these coordinates nor their halves are whole numbers. Perlin noise is 0 at whole points,
// where a wrong scale or weight would go unnoticed.
const Vector somewhere(1.3f, -2.45f, 0.7f);

// The raw noise has a sign; tests that need a grey bring it to the range around one half with (n +
// 1) / 2.
float noiseAt(const Vector& p) { return perlin.noise({}, p.x, p.y, p.z); }

TEST(NoiseMax, SumsOctavesBetweenThresholds) {
    // One whole unit of phase moves the noise by phaseStep. A phase of 1.25 lies between the first
    // and the second step and blends them with weights 0.75 and 0.25.
    const Vector p = somewhere / 2, phaseStep(9, 17, 51);
    const float n1 = noiseAt(p), n2 = noiseAt(p * 2), n4 = noiseAt(p * 4);
    // Each octave doubles the frequency and halves the weight, and a broken count fades in the
    // last one: with 2.5 iterations the third has 0.5 / 4 = 1/8. Type 2 sums absolute values, and
    // low: -1 turns a sum x into (x + 1) / 2. Thresholds in the wrong order give the same as the
    // defaults, and the unknown type 3 gives black.
    expectValues(
        "TexNoiseMax", "size: 2",
        {{"", grey((n1 + 1) / 2), somewhere},
         {"phase: 1.25", grey((0.75f * noiseAt(p + phaseStep) + 0.25f * noiseAt(p + phaseStep * 2) + 1) / 2),
          somewhere},
         {"type: 1, iterations: 2.5", grey((n1 + n2 / 2 + n4 / 8 + 1) / 2), somewhere},
         {"type: 2, iterations: 2, low: -1", grey((std::abs(n1) + std::abs(n2) / 2 + 1) / 2), somewhere},
         {"low: 0.9, high: 0.1", grey((n1 + 1) / 2), somewhere},
         {"type: 3", grey(0), somewhere}});
}

TEST(NoiseMax, FadesIntoItsAverage) {
    TexMaxScene scene("TexNoiseMax", "type: 2, iterations: 5");
    auto seenWith = [&](const Vector& p, float pixel) {
        return scene.valueAt(p, {pixel, pixel, pixel}).color.r;
    };
    // A pixel far larger than the noise sees only the mean. The weights of five octaves add up to
    // 1 + 1/2 + 1/4 + 1/8 + 1/16 = 1.9375, and 0.1554252 is the mean of a single octave's absolute
    // value.
    EXPECT_NEAR(seenWith(somewhere, 9), 0.1554252f * 1.9375f, 1e-5f);

    // Where octaves are cut, their mean stands in.
    float sharp = 0, blurred = 0;
    constexpr int count = 2000;
    for (int i = 0; i < count; i++) {
        const Vector p = somewhere * (0.173f * float(i));
        sharp += seenWith(p, 0) / count;
        blurred += seenWith(p, 0.35f) / count;
    }
    EXPECT_NEAR(blurred, sharp, 0.025f);
    // Equal means alone would also be reached by a texture that ignores the pixel size, so the
    // blurred value has to differ at a single point.
    EXPECT_NE(seenWith(somewhere, 0.35f), seenWith(somewhere, 0));
}

// Narrow thresholds cut off most of the noise, so the mean of the result is not the result of the
// mean. With low 0.6 and high 0.7 an average noise of 0.5 would give black, although the peaks
// above 0.6 still add light. From far away the texture must return the mean taken after the
// thresholds.
TEST(Noises, KeepTheirMeanFarAway) {
    const struct {
        const char *type, *params;
    } cases[] = {{"TexNoiseMax", "low: 0.6, high: 0.7"},
                 {"TexNoiseMax", "type: 1, low: 0.55, high: 0.6"},
                 {"TexStucco", "thickness: 0.1, threshold: 0.55"}};
    for (const auto& c : cases) {
        TexMaxScene scene(c.type, c.params);
        auto getMean = [&](float pixel) {
            float sum = 0;
            constexpr int count = 2000;
            for (int i = 0; i < count; i++)
                sum += scene.valueAt(somewhere * (1.73f * float(i)), {pixel, pixel, pixel}).color.r;
            return sum / count;
        };
        EXPECT_NEAR(getMean(9), getMean(0), 0.02f) << c.type << " " << c.params;
    }
}

TEST(Procedurals, ShapeTheSharedNoise) {
    const Vector& p = somewhere;
    auto text = [](float x) { return std::to_string(x); };
    // Both are noise values at the place the textures look up with size 2, so thresholds can be
    // set just above or below them.
    const float unit = unitNoise(perlin, {}, p / 2), rise = noiseAt(p / 2) * 0.4f + 0.5f;
    // Two billion iterations can only end in time if the count is limited or the loop is left
    // early.
    expectValues("TexSplat", "size: 2",
                 {{"iterations: 0", grey(0), p},
                  {"iterations: 1, threshold: " + text(unit + 0.01f), grey(0.84375f), p},
                  {"iterations: 2000000000, threshold: 2", grey(1), p}});
    // The noise stands 0.05, 0.25 and 0.45 above the threshold, which is 0.1, 0.5 and 0.9 of the
    // thickness. The results 1/32, 1/2 and 31/32 show a soft ramp that is symmetrical about its
    // middle; below the threshold it is 0.
    expectValues("TexStucco", "size: 2, thickness: 0.5",
                 {{"threshold: " + text(rise + 0.01f), grey(0), p},
                  {"threshold: " + text(rise - 0.05f), grey(0.03125f), p},
                  {"threshold: " + text(rise - 0.25f), grey(0.5f), p},
                  {"threshold: " + text(rise - 0.45f), grey(0.96875f), p}});

    SinRandom random(1);
    Vector drift;
    // The random numbers have to be drawn for z first and x last. Another order would give another
    // direction of drift and fail the phase case below.
    for (int i : {2, 1, 0}) drift[i] = float(2 * random.next() - 1);
    expectValues(
        "TexSmoke", "size: 2",
        {{"iterations: 2", grey(std::pow(std::abs(noiseAt(p / 2)) + std::abs(noiseAt(p)) / 2, 1.5f)), p},
         {"iterations: 1, exponent: 1, phase: 3", grey(std::abs(noiseAt(p / 2 + drift * 3))), p}});

    // At whole numbers all octaves are 0.
    expectValues("TexSpeckle", "size: 5", {{"", grey(63.0f / 64), {0.5f, 1, 0}}});
    // A negative width must not act like its absolute value: 0.00105 gives 0.2, but -0.00105 gives
    // 0.7.
    expectValues("TexMarbleMax", "",
                 {{"vein_width: 0.00175", grey(0.7f)},
                  {"vein_width: 0.00105", grey(0.2f)},
                  {"vein_width: 0.00055", grey(0.86154f)},
                  {"vein_width: -0.00105", grey(0.7f)}});
}

TEST(Swirl, TurnsTheNoiseAroundItsCentre) {
    // Half a unit from the centre the map is turned by a right angle.
    const Vector turned(-0.3f, 0.4f, 0.2f);
    // With constant_detail 2 there are two octaves, the second at twice the frequency and 0.4 of
    // the weight. The sign goes into swirl_intensity, so that the noise is always subtracted from
    // 1, whichever sign it has here.
    const float value = noiseAt(turned) + 0.4f * noiseAt(turned * 2), sign = value < 0 ? -1 : 1;
    expectValues("TexSwirl", "random_seed: 0.2, swirl_intensity: " + std::to_string(sign),
                 {{"constant_detail: 2", all(1 - std::abs(value)), {0.8f, 0.9f, 0}},
                  {"constant_detail: 2, swirl_amount: 1000", {}, {0.8f, 0.9f, 0}},
                  {"constant_detail: 0", all(1), {0.8f, 0.9f, 0}}});
}

// A line of the map, a character a step: '#' where it is red.
std::string drawLine(TexMaxScene& scene, const Vector& from, const Vector& step, int count) {
    std::string line;
    // Samples are taken in the middle of each step, which keeps them off joints that lie on a
    // multiple of the step.
    for (int i = 0; i < count; i++)
        line += scene.valueAt(from + step * (float(i) + 0.5f)).color.r > 0.5f ? '#' : '.';
    return line;
}

// Tiles are red and mortar is blue, so drawLine shows '#' for a tile and '.' for mortar. The
// trailing comma means that a further parameter has to follow.
const std::string wall =
    "color_tiles: [1, 0, 0, 1], color_mortar: [0, 0, 1, 1], horizontal_count: 2, vertical_count: 2, ";

// Sixteen steps cover two tiles of eight characters, six of them tile with one of mortar at each
// end; 2.045 is 2 + 4.5 / 100. A line_shift of 0.25 therefore moves the joints by two characters
// and the half-tile shift of pattern 1 by four. per_row: 0 must leave the row as pattern 0 lays
// it, and with 100 percent holes only mortar is left.
TEST(Tiles, AreLaidInBonds) {
    const struct {
        const char *params, *secondRow;
    } cases[] = {{"pattern_type: 0", ".######..######."},
                 {"line_shift: 0.25", "#..######..#####"},
                 {"pattern_type: 1", "###..######..###"},
                 {"pattern_type: 2", ".######..##..##."},
                 {"pattern_type: 3", "#..##..##..##..#"},
                 {"pattern_type: 4", "#..######..#####"},
                 {"pattern_type: 5, line_shift: 0", ".######..######."},
                 {"pattern_type: 6", ".##..##..##..##."},
                 {"row_modify: 1, per_row: 0, row_change: 0.5", ".######..######."},
                 {"holes: 100", "................"}};
    for (const auto& c : cases) {
        TexMaxScene scene("TexTiles", wall + "horizontal_gap: 4.5, " + c.params);
        EXPECT_EQ(drawLine(scene, {0, 0.6f, 0}, {2 / 2.045f / 16, 0, 0}, 16), c.secondRow) << c.params;
    }
    TexMaxScene fine("TexTiles", wall + "vertical_gap: 4.5, pattern_type: 7");
    EXPECT_EQ(drawLine(fine, {0.1f, 0, 0}, {0, 2 / 2.045f / 16, 0}, 16), ".######..##..##.");
    expectValues("TexTiles", "",
                 {{"", {0.6f, 0.5f, 0.4f, 1}, somewhere},
                  // 1, rounded down, shows the mortar that lies beyond it.
                  {"horizontal_count: 1.5, horizontal_gap: 5", grey(0.7f), {0.9999999f, 0.25f, 0}},
                  {"column_modify: 1, column_change: 0", {}, somewhere, false}});
}

TEST(Tiles, VaryByChance) {
    // The point lies in column 1, as 0.3 * 4 = 1.2, and 7 is the seed. The added half keeps the
    // noise away from whole numbers, where it would be 0.
    const float chance = noiseAt({4 + 1 + 7 + 0.5f, 0, 0});
    // Each variance v scales by 1 - v * chance. With 1 and -1 the colour gets (1 - chance) * (1 +
    // chance), while only the fade reaches alpha.
    expectValues("TexTiles", "horizontal_count: 4, random_seed: 7, color_tiles: [0.5, 0.5, 0.5, 1]",
                 {{"color_variance: 1, fade_variance: -1",
                   AColor(Color(0.5f * (1 - chance * chance)), 1 + chance),
                   {0.3f, 0.5f, 0}}});

    SinRandom random(3);
    std::string expected;
    // One number is drawn for each column from left to right, and a hole appears where it is below
    // 40 percent. The seed must equal random_seed for the two rows to agree.
    for (int column = 0; column < 12; column++) expected += random.next() < 0.4 ? '.' : '#';
    TexMaxScene holed("TexTiles",
                      "color_mortar: [0, 0, 0, 1], horizontal_count: 12, holes: 40, random_seed: 3");
    EXPECT_EQ(drawLine(holed, {0, 0.5f, 0}, {1.0f / 12, 0, 0}, 12), expected);

    TexMaxScene plain("TexTiles", wall + "horizontal_gap: 5");
    for (const char* change : {"random_shift: 1", "edge_roughness: 200"}) {
        TexMaxScene changed("TexTiles", wall + "horizontal_gap: 5, " + change);
        // Only a difference from the plain wall is asked for. The hundred narrow steps are there
        // to catch small moves of the joints.
        EXPECT_NE(drawLine(changed, {0, 0.21f, 0}, {0.01f, 0, 0}, 100),
                  drawLine(plain, {0, 0.21f, 0}, {0.01f, 0, 0}, 100))
            << change;
    }
}

// Brightness serves as height, white tiles standing above black mortar. There is a slope at the
// edge of a joint and none inside a tile.
TEST(Tiles, RiseFromTheMortar) {
    TexMaxScene scene("TexTiles",
                      "color_tiles: [1, 1, 1, 1], color_mortar: [0, 0, 0, 1], horizontal_gap: 10");
    expectNear(scene.gradientAt({0.095f, 0.5f, 0}, {0.01f, 0.01f, 0}), {-1, 0, 0});
    expectNear(scene.gradientAt({0.5f, 0.5f, 0}, {0.01f, 0.01f, 0}), {});
}

std::vector<ValueCase> numberCases(const char* name, int first, std::initializer_list<float> greys) {
    std::vector<ValueCase> cases;
    // Numbers the cases upwards from first, so numberCases("worley_distance", 1, ...) with five
    // greys covers 1 to 5. The inner brackets are needed: without them two character pointers
    // would be added, which does not compile.
    for (float x : greys) cases.push_back({name + (": " + std::to_string(first++)), grey(x), somewhere});
    return cases;
}

// White as the second colour makes the result show the noise itself, and uvw_dist: 0 leaves the
// point where it is, as the next test but one relies on.
const std::string plainNoise = "noise_color2: [1, 1, 1], noise_size: 1, uvw_dist: 0, ";

TEST(OstrelNoise, HasItsBasesAndFractals) {
    // The value by which implementations of Perlin's improved noise are compared.
    expectValues("TexOstrelNoise", plainNoise + "fractal_type: 0",
                 {{"", grey((0.936f * 0.13691996f + 1) / 2), {3.14f, 42, 7}}});
    expectValues("TexOstrelNoise", plainNoise + "noise_phase: 0.35",
                 numberCases("noise_function", 0,
                             {0.52384f, 0.57964f, 0.889f, 0.38627f, 0.62663f, 0.50374f, 0.38781f, 0.5f}));
    expectValues("TexOstrelNoise", plainNoise + "noise_function: 6",
                 numberCases("worley_distance", 1, {0.17964f, 0.47516f, 0.35706f, 0.78068f, 0.36267f}));
    // The worley weights combine several distances in one sum, and a negative weight subtracts.
    expectValues("TexOstrelNoise", plainNoise + "noise_function: 6",
                 {{"worley_F1: -1, worley_F2: 1, worley_F4: 0.5", grey(0.56585f), somewhere}});
    expectValues("TexOstrelNoise",
                 plainNoise + "fractal_levels: 2.5, fractal_lacunarity: 1.9, fractal_H: 0.8, fractal_offset: "
                              "0.6, fractal_gain: 1.5, low_tresh: 2, high_tresh: 0",
                 numberCases("fractal_type", 1,
                             {0.2444f, 0.17112f, 0.25752f, 0.14424f, 0.53838f, 0.52414f, 0.11743f, 0}));
}

// Each expectation is the plain noise read at the place where the changed texture should look. By
// default x and y become the distance from the z axis, sqrt(0.09 + 0.16) = 0.5, and z stays. With
// uvw_dist: 2 it is the distance from the origin, sqrt(1.69) = 1.3. A tex_size of one half doubles
// the coordinates.
TEST(OstrelNoise, ReshapesItsPlace) {
    auto seenAt = [](const Vector& p) {
        return TexMaxScene("TexOstrelNoise", plainNoise + "fractal_type: 0").valueAt(p);
    };
    const Vector p(0.3f, 0.4f, 1.2f);
    expectValues("TexOstrelNoise", "noise_map2: [1, 1, 1, 1], noise_size: 1",
                 {{"", seenAt({0.5f, 0, 1.2f}), p},
                  {"uvw_dist: 2", seenAt({1.3f, 0, 0}), p},
                  {"uvw_dist: 0, tex_size: [0.5, 0.5, 0.5, 1]", seenAt(p * 2), p}});

    // dist_map2 halves the strength from 1.2 to 0.6, which is the strength that also moves x by
    // 0.2 in the OstrelDistortion test.
    TexMaxScene distorted(
        "TexOstrelNoise",
        plainNoise + "use_dist: true, dist_map: @place, dist_str: 1.2, dist_map2: [0.5, 0.5, 0.5, 1]");
    expectNear(distorted.valueAt(p, {0.1f, 0, 0}), seenAt(p + Vector(0.2f, 0, 0)));
}

TEST(OstrelWood, GrowsRings) {
    const std::string calm = "noise_color2: [1, 1, 1], wood_size: 2, low_tresh: 0, trunk_str: 0, radial_str: "
                             "0, angle_str: 0, width_var: 0, gain_var: 0, grain_str: 0";
    // With all chance switched off, only the distance from the z axis counts. 5.5, 2.75 and 3.75
    // divided by the size 2 leave 0.75, 0.375 and 0.875 of a ring, which fits a rise to full at
    // three quarters and a quick fall after it. A tex_skew of one half doubles 2.75 to 5.5, so
    // that point reaches the peak too.
    expectValues("TexOstrelWood", calm,
                 {{"", grey(1), {3.3f, 4.4f, 7}},
                  {"", grey(0.5f), {0, 2.75f, 0}},
                  {"", grey(0.5f), {0, 3.75f, 0}},
                  {"tex_skew: [0.5, 0.5, 0.5, 1]", grey(1), {0, 2.75f, 0}},
                  {"wood_type: 4", grey(0), {0, 2.75f, 0}}});

    const Vector p(20.5f, -11, 4);
    // Red shows the rings and green the grain, which is the same 0.1776 for all four types.
    // grain_lock takes the green away and gives its share back to red: 0.5805 + 0.1776 = 0.7581.
    expectValues("TexOstrelWood",
                 "noise_color2: [1, 0, 0], noise_color3: [0, 1, 0], low_tresh: 0, grain_str: 0.5",
                 {{"", {0.0358f, 0.1776f, 0, 1}, p},
                  {"wood_type: 1", {0.1013f, 0.1776f, 0, 1}, p},
                  {"wood_type: 2", {0.5258f, 0.1776f, 0, 1}, p},
                  {"wood_type: 3", {0.5805f, 0.1776f, 0, 1}, p},
                  {"wood_type: 3, grain_lock: true", {0.7581f, 0, 0, 1}, p}},
                 3e-3f);
}

const std::string paving =
    "noise_color1: [1, 0, 0], noise_color2: [0, 0, 1], noise_color3: [0, 1, 0], tile_size: 1, ";
// Without softening or rounding a point is either face or joint, so that one threshold on red is
// enough to draw the pattern.
const std::string hardPaving = paving + "soften: 0, round: false, edge_width: 1, ";

// Tiles are 4 by 2 with joints 1 wide, and a character is half a unit. Rows below zero must
// continue the pattern, so -0.5 looks like 2.5. In the long pattern text, 0.25 starts the row at
// 1, and the widths 1 and 0.5 put the next joints at 5 and 7; spaces, a plus sign and empty
// entries do no harm. Patterns that cannot be used, style 12 and a width of 0 show no face at all.
TEST(OstrelTile, FollowsItsPattern) {
    const struct {
        const char* params;
        float y;
        const char* row;
    } cases[] = {{"tile_style: 0", 1, ".######..######."},
                 {"tile_style: 0", 2.5f, "###..######..###"},
                 {"tile_style: 0", -0.5f, "###..######..###"},
                 {R"(pattern: "/ +0.25 ,1,, .5, 1 //0,1/0,1,9")", 3, "#..######..##..#"},
                 {R"(pattern: "0,1")", 1, "................"},
                 {R"(pattern: "0,x,1")", 1, "................"},
                 {"tile_style: 6", 1, ".######..##..###"},
                 {"tile_style: 10", 5, "###..######..###"},
                 {"tile_style: 10", 7, "#..##..##..##..#"},
                 {"tile_style: 12", 1, "................"},
                 {"tile_style: 1, edge_height: 1", 1, ".######..##..##."},
                 {"tile_style: 1, edge_height: 1", 3, "###..##..##..###"},
                 {"tile_style: 1, edge_height: 1", -3, ".##..##..######."},
                 {"tile_style: 1, tile_width: 0", 1, "................"}};
    for (const auto& c : cases) {
        TexMaxScene scene("TexOstrelTile", hardPaving + c.params);
        EXPECT_EQ(drawLine(scene, {0, c.y, 0}, {0.5f, 0, 0}, 16), c.row) << c.params << " at " << c.y;
    }
}

TEST(OstrelTile, ShapesItsEdges) {
    const AColor face(1, 0, 0, 1), mortar(0, 0, 1, 1);
    // A depth of 0.1 inside the edge is 0.1 / 0.4 = 0.25 of the softening. Mode 1 keeps 0.25, mode
    // 2 follows a circle with sqrt(1 - 0.75^2) = 0.66144, and mode 3 gives 3 * 0.25^2 - 2 * 0.25^3
    // = 0.15625. In the corner, {0.35, 0.3} is 0.25 from the centre of the rounding at {0.5, 0.5},
    // so its depth is 0.25 and the result 0.625. {0.1, 0.1} is 0.566 away, beyond the radius 0.5,
    // and is mortar unless rounding is off.
    expectValues("TexOstrelTile", paving + "edge_width: 0, edge_height: 0, round_rad: 0.5, soften_rad: 0.4",
                 {{"soften: 1", {0.25f, 0, 0.75f, 1}, {0.1f, 1, 0}},
                  {"soften: 2", {0.66144f, 0, 0.33856f, 1}, {2, 1.9f, 0}},
                  {"soften: 3, lock_edge: false", {0.15625f, 0.84375f, 0, 1}, {3.9f, 1, 0}},
                  {"soften: 1", {0.625f, 0, 0.375f, 1}, {0.35f, 0.3f, 0}},
                  {"soften: 0", mortar, {0.1f, 0.1f, 0}},
                  {"soften: 0, round: false", face, {0.1f, 0.1f, 0}}});

    // By chance the joint at 2 sinks by 0.149 and that at 4 rises by 0.173; a joint of 1 takes 0.454 of a
    // tile.
    expectValues("TexOstrelTile", hardPaving + "tile_style: 2",
                 {{"tile_height2: 80", mortar, {2, 1.85f, 0}},
                  {"tile_height2: 80", face, {2, 2, 0}},
                  {"tile_height2: 80", face, {2, 4, 0}},
                  {"tile_height2: 80", mortar, {2, 4.2f, 0}},
                  {"edge_width2: 100", mortar, {4.42f, 1, 0}},
                  {"edge_width2: 100", face, {4.49f, 1, 0}}});
}

TEST(OstrelDistortion, ReadsItsSourceElsewhereAndLeavesNoTrace) {
    const Vector p(0.3f, 0.4f, 0), pixel(0.1f, 0, 0);
    TexMaxScene scene("TexOstrelDistortion",
                      "map_source: @place, dist_map: @place, dist_str: 0.6, use_dist: true");
    auto& source = scene.get<TextureInterface>("/place");
    // This call places the context. The two reads after it use the same context again, so the last
    // one would show a shift that the distortion had not undone.
    expectNear(source.getTexColor(scene.at(p, pixel)), {0.3f, 0.4f, 0, 1});
    expectNear(scene.color(*scene.ctx), {0.5f, 0.4f, 0, 1});
    expectNear(source.getTexColor(*scene.ctx), {0.3f, 0.4f, 0, 1});
    EXPECT_EQ(scene.ctx->hitPoint, TracePoint());
    // The flag must not stay set either, or it would go on affecting later reads with this
    // context.
    EXPECT_EQ(scene.ctx->rayFlags & rayNoResultCache, 0u);
    // With no source the result is empty, and without use_dist the source is read at the unmoved
    // point.
    expectValues("TexOstrelDistortion", "", {{"", {}}, {"map_source: @place", {0.3f, 0.4f, 0, 1}, p}});
}

} // namespace
