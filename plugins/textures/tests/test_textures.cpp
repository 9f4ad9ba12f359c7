/*
 * Tests what textures have in common: colour modifiers and extra outputs, the mapping with crop,
 * placement, jitter and noise, and the helpers for noise, random numbers, cells and caching. Most
 * texture tests use Place, whose raw colour is the uvw at which it is evaluated, so an expected
 * colour is also the expected position in the map. PlaceScene wraps one such texture together with
 * its generator. The helpers are called directly, without a scene.
 */
#include "plugins/common/textures/cached_texture.h"
#include "plugins/common/textures/cells.h"
#include "plugins/textures/tests/texture_scene.h"

#include <set>

using namespace KUtils;
using testing::HasSubstr;

namespace {

const std::string uvwgen = item("UVWGenChannel", "/uvw") + ",";
// Ends in a comma, so parameters appended to it end in one as well.
const std::string mapped = R"("uvwgen": {"plugin": "/uvw"}, )";

// A scene with a single Place under a fixed name. The params given to it must be empty or end in a
// comma, because one last parameter is put behind them to close the list.
struct PlaceScene : TextureScene {
    explicit PlaceScene(const std::string& params)
        : TextureScene(uvwgen + item("Place", "/texture", mapped + params + R"("un_noise_phase": 0)"),
                       {&Place::type()}) {}
    // Hides the function of the base that takes a name, hence the qualified call.
    AColor colorAt(const Vector& uvw, const Vector& footprint = {}) {
        return TextureScene::colorAt("/texture", uvw, footprint);
    }
    // Looked up once the base has built the scene; the reference is good as long as the scene
    // lives.
    Place& texture = getPlace("/texture");
};

// The default colour for points that the map does not cover.
const AColor nowhere(0.5f, 0.5f, 0.5f, 1);

TEST(CommonTexture, ModifiesColours) {
    const std::string modifiers =
        R"("color_mult": [0.5,0.5,0.5,1], "invert": 1, "invert_alpha": 0, "alpha_from_intensity": 1, )";
    // By default the multiplier comes before the inversion: 0.2 * 0.5 = 0.1, then 1 - 0.1 = 0.9,
    // and alpha is the average of the result, 0.8. With compatibility_with 1 the inversion comes
    // first, (1 - 0.2) * 0.5 = 0.4, and alpha is a weighted sum of the inverted colour before the
    // multiplier: 0.3 * 0.8 + 0.59 * 0.6 + 0.11 * 0.4 = 0.638. Inversion cuts off below 0 but not
    // above 1, so 2 becomes 0 and -1 becomes 2. The alpha 9 of color_offset is ignored.
    struct Case {
        std::string params;
        Vector raw;
        AColor expected;
    } cases[] = {
        {modifiers, {0.2f, 0.4f, 0.6f}, {0.9f, 0.8f, 0.7f, 0.8f}},
        {modifiers + R"("compatibility_with": 1, )", {0.2f, 0.4f, 0.6f}, {0.4f, 0.3f, 0.2f, 0.638f}},
        {modifiers + R"("compatibility_with": 2, )", {0.2f, 0.4f, 0.6f}, {0.1f, 0.2f, 0.3f, 1}},
        {R"("invert": 1, "invert_alpha": 0, )", {2, 0.5f, -1}, {0, 0.5f, 2, 1}},
        {R"("invert": 1, )", {0.2f, 0.4f, 0.6f}, {0.8f, 0.6f, 0.4f, 0}},
        {R"("color_offset": [1,0,0,9], "alpha_mult": 0.5, "alpha_offset": 0.25, )",
         {0.2f, 0, 0},
         {1.2f, 0, 0, 0.75f}},
        {R"("alpha_from_intensity": 2, "alpha_mult": 0.5, )", {}, {0, 0, 0, 1}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.params);
        PlaceScene scene(c.params);
        expectNear(scene.colorAt(c.raw), c.expected);
    }

    PlaceScene scene(R"("invert": 1, )");
    // A hugely negative alpha marks a point without colour. The result is then zero in all
    // channels, and invert is not applied to it.
    scene.texture.alpha = -1e18f; // no colour here
    expectNear(scene.colorAt({0.3f, 0, 0}), {});
    scene.texture.alpha = 1;
    // With this flag invert changes the sign instead of subtracting from 1, so 0.3 becomes -0.3,
    // and alpha is left alone.
    scene.ctx->rayFlags |= rayRawTexture;
    expectNear(scene.colorAt({0.3f, 0, 0}), {-0.3f, 0, 0, 1});
}

TEST(CommonTexture, HasOutputsBesideItsColour) {
    PlaceScene scene("");
    KeloParameterList& params = scene.texture.paramList;
    auto* alpha = static_cast<TextureFloatInterface*>(params.getOutput("out_alpha"));
    auto* intensity = static_cast<TextureFloatInterface*>(params.getOutput("out_intensity"));
    auto* transparency = static_cast<TextureInterface*>(params.getOutput("out_transparency"));
    ASSERT_TRUE(alpha && intensity && transparency);
    // Set before the first lookup, because the three outputs share one evaluation at this point.
    scene.texture.alpha = 0.25f;
    KeloContext& ctx = scene.at({0.3f, 0.6f, 0.9f});
    EXPECT_FLOAT_EQ(alpha->getTexFloat(ctx), 0.25f);
    EXPECT_FLOAT_EQ(intensity->getTexFloat(ctx), 0.6f);
    // Transparency is 1 - 0.25 as an opaque grey. The intensity above is the average of 0.3, 0.6
    // and 0.9.
    expectNear(transparency->getTexColor(ctx), {0.75f, 0.75f, 0.75f, 1});
    EXPECT_EQ(scene.texture.count, 1) << "one point is evaluated once";

    // The same context at another slot must not reuse the earlier result, or a deeper hit would
    // get the colour of a hit before it.
    ctx.slotIndex = 2; // deeper along the path
    alpha->getTexFloat(ctx);
    EXPECT_EQ(scene.texture.count, 2);
    // With the cache switched off two lookups at one point cost two evaluations, from 2 to 4.
    ctx.rayFlags |= rayNoResultCache;
    alpha->getTexFloat(ctx);
    alpha->getTexFloat(ctx);
    EXPECT_EQ(scene.texture.count, 4);
}

TEST(CommonTexture, BoundsItsColours) {
    TextureScene scene(
        item("Place", "/mult") + "," +
            item("Place", "/texture", R"("color_mult": {"plugin": "/mult"}, "alpha_offset": 1)") + "," +
            item("Place", "/inverted", R"("invert": 1)"),
        {&Place::type()});
    // A range that crosses zero: the lowest product comes from the lowest multiplier and the
    // highest colour, -1 * 0.9 = -0.9, so multiplying low by low would be wrong. Its alpha of 0
    // must not reach the result, whose alpha is moved only by alpha_offset.
    scene.getPlace("/mult").low = {-1, -1, -1, 0};
    scene.getPlace("/mult").high = {2, 2, 2, 0};
    AColor low, high;
    for (const char* name : {"/texture", "/inverted"}) {
        Place& texture = scene.getPlace(name);
        texture.low = {0.2f, 0.2f, 0.2f, 0};
        texture.high = {0.8f, 0.9f, 0.8f, 1};
    }
    scene.getPlace("/texture").getTexColorBounds(low, high);
    expectNear(low, {-0.8f, -0.9f, -0.8f, 1});
    expectNear(high, {1.6f, 1.8f, 1.6f, 2});
    scene.getPlace("/inverted").getTexColorBounds(low, high);
    // Inversion swaps the ends: the low green is 1 - 0.9 = 0.1 and the high one 1 - 0.2 = 0.8.
    expectNear(low, {0.2f, 0.1f, 0.2f, 0});
    expectNear(high, {0.8f, 0.8f, 0.8f, 1});
}

TEST(MappedTexture, CropsAndPlacesTheMap) {
    const std::string sector = R"("u": 0.25, "v": 0, "w": 0.5, "h": 0.5, )";
    const std::string crop = sector + R"("placement_type": 1, )", place = sector + R"("placement_type": 2, )";
    // The sector counts v from the top, so v 0 with h 0.5 is the upper half, 0.5 to 1. Cropping
    // stretches it over the tile: u 0 reads 0.25 and u 1 reads 0.75. Placing shrinks the whole map
    // into it: u 0.5 reads (0.5 - 0.25) / 0.5 = 0.5. Points outside get nouvw_color, to which
    // invert is not applied. A width of 0 counts as outside rather than dividing by zero, and
    // without wrapping a tiny excess over 1 is still accepted.
    struct Case {
        std::string params;
        Vector uvw;
        AColor expected;
    } cases[] = {
        {"", {1.5f, 0, 0}, {1.5f, 0, 0, 1}},
        {crop, {0, 0, 0}, {0.25f, 0.5f, 0, 1}},
        {crop, {1, 1, 0}, {0.75f, 1, 0, 1}},
        {place, {0.5f, 0.75f, 0}, {0.5f, 0.5f, 0, 1}},
        {place, {0.1f, 0.75f, 0}, nowhere},
        {place, {3.5f, 0.75f, 0}, nowhere},
        {place + R"("tile_u": 1, )", {3.5f, 0.75f, 0}, {0.5f, 0.5f, 0, 1}},
        {place + R"("nouvw_color": [1,0,0,1], "invert": 1, )", {0.1f, 0.75f, 0}, {1, 0, 0, 1}},
        {R"("placement_type": 2, "w": 0, )", {0, 0.5f, 0}, nowhere},
        {R"("wrap": 0, )", {1.5f, 0, 0}, nowhere},
        {R"("wrap": 0, )", {1.0000005f, 0, 0}, {1.0000005f, 0, 0, 1}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.params);
        PlaceScene scene(c.params);
        expectNear(scene.colorAt(c.uvw), c.expected);
    }

    PlaceScene scene(crop);
    scene.colorAt({}, {0.1f, 0.2f, 0});
    // The footprint shrinks along with the crop: 0.1 * 0.5 and 0.2 * 0.5.
    expectNear(scene.texture.footprint, {0.05f, 0.1f, 0});
}

// The map fills a quarter of a tile, and jitter moves it inside. Of 64 samples 16 should hit it;
// fewer would mean that it was cut off at the edge of the tile.
TEST(MappedTexture, JittersWithinTheTile) {
    PlaceScene scene(R"("placement_type": 2, "w": 0.25, "h": 1, "tile_u": 1, "tile_v": 1, "jitter": 1, )");
    std::set<int> starts;
    for (int tile = 0; tile < 20; tile++) {
        int first = -1, covered = 0;
        for (int i = 0; i < 64; i++) {
            // The map has blue 0 because w is 0, while the colour outside has blue 0.5, so blue
            // alone tells them apart.
            const bool there = scene.colorAt({float(tile) + (float(i) + 0.5f) / 64, 0.5f, 0}).color.b == 0;
            if (there && first < 0) first = i;
            covered += there;
        }
        EXPECT_NEAR(covered, 16, 1) << "tile " << tile;
        starts.insert(first);
    }
    // The place has to vary from tile to tile; chance may repeat a few starts, so just more than
    // half of the 20 must differ.
    EXPECT_GT(starts.size(), 10u);
}

TEST(MappedTexture, ShakesTheMap) {
    PlaceScene scene(
        R"("uv_noise_on": 1, "uv_noise_levels": 1.5, "uv_noise_amount": 10, "uv_noise_size": 0.5, )");
    const PerlinNoise noise;
    NoiseParams params;
    // The reciprocal of uv_noise_size 0.5.
    params.frequency = 2;
    auto shift = [&](float x) { // one full level, and half of the next without the amount
        return std::abs(0.04f *
                        (10 * noise.noise(params, 0, x, 0) + 0.5f * noise.noise(params, 0, 2 * x, 0) / 2));
    };
    for (float v : {0.13f, 0.3f, 0.77f}) {
        // The order matters: u is moved by noise taken at v, and then v by noise taken at the u
        // already moved.
        const float u = 0.1f + shift(v);
        // Guards against a noise of zero, with which the next check would pass without any shift.
        EXPECT_GT(u, 0.1f);
        expectNear(scene.colorAt({0.1f, v, 0}), {u, v + shift(u), 0, 1});
    }
    EXPECT_FALSE(
        std::isnan(PlaceScene(R"("uv_noise_on": 1, "uv_noise_size": 0, )").colorAt({0.1f, 0.2f, 0}).color.r));
    // An absurd number of levels must neither hang the lookup nor overflow.
    PlaceScene endless(R"("uv_noise_on": 1, "uv_noise_levels": 1e30, )");
    EXPECT_TRUE(std::isfinite(endless.colorAt({0.1f, 0.2f, 0}).color.r));
}

TEST(MappedTexture, FindsTheMapWithoutGenerator) {
    TextureScene scene(item("Place", "/texture") + "," + item("Place", "/space", R"("use_3d_mapping": 1)"),
                       {&Place::type()});
    EXPECT_THAT(scene.render.progress.text, HasSubstr("[CommonMappedTexture] No uvw generator specified.\n"));
    expectNear(scene.colorAt("/texture", {0.1f, 0.2f, 0.3f}, {0.5f, 0.25f, 0}), {0.1f, 0.2f, 0.3f, 1});
    // Without a generator the texture asks for channel -1 and uses coordinates and footprint as
    // they come.
    EXPECT_EQ(scene.map.asked, -1);
    expectNear(scene.getPlace("/texture").footprint, {0.5f, 0.25f, 0});

    // With use_3d_mapping the point itself serves as uvw, and where the ray hit nothing, its
    // direction does.
    scene.ctx->hitPoint = {1, 2, 3};
    scene.ctx->rayDir = {0, 0, -1};
    expectNear(scene.colorAt("/space", {}, {0.5f, 0.25f, 0}), {1, 2, 3, 1});
    expectNear(scene.getPlace("/space").footprint, {0.5f, 0.25f, 0});
    scene.ctx->hitKind = hitNothing;
    expectNear(scene.colorAt("/space", {}), {0, 0, -1, 1});

    // No mapping at all gives the colour for uncovered points. The pointer is put back afterwards
    // so that the scene is whole again.
    scene.ctx->shadeData = nullptr;
    expectNear(scene.colorAt("/texture", {}), nowhere);
    scene.ctx->shadeData = &scene.map;
}

TEST(MappedTexture, TurnsSlopesIntoTheSurface) {
    PlaceScene scene("");
    // u runs along y, at twice its pace; v runs against x
    scene.map.transform.m = {{0, -3, 0}, {2, 0, 0}, {0, 0, 1}};
    KeloContext& ctx = scene.at({0.3f, 0.3f, 0}, {0.1f, 0.1f, 0.1f});
    // The intensity is (u + v + w) / 3, so a slope of 1/3 belongs to each axis of the map. Only
    // directions are carried over to the surface: x takes the slope of v with its sign turned, y
    // that of u, and the paces 3 and 2 do not appear in the result.
    expectNear(scene.texture.getTexGradient(ctx), Vector(-1, 1, 1) / 3, 1e-3f);
}

TEST(Noise, IsSmoothAndRepeats) {
    const PerlinNoise noise;
    const NoiseParams params;
    auto at = [&](double x, double y, double z) { return noise.noise(params, x, y, z); };
    // Noise is zero at whole coordinates, so tests that need a nonzero value have to sample
    // between them.
    EXPECT_EQ(at(3, -5, 250), 0);
    // The pattern repeats after 256 along each axis: 0.3 + 256, 0.6 - 256 and -0.2 + 512.
    EXPECT_NEAR(at(0.3, 0.6, -0.2), at(256.3, -255.4, 511.8), 1e-5f);
    EXPECT_EQ(at(INFINITY, 0, 0), 0);
    float least = 0, most = 0, last = at(-8, 0.4, 0.7);
    // A step of 1/64 is exact in binary, so x meets the whole numbers precisely, where a seam
    // between cells would show as a jump.
    for (double x = -8; x < 8; x += 1 / 64.0) {
        const float n = at(x, 0.4, 0.7);
        EXPECT_LT(std::abs(n - last), 0.1f) << x;
        least = std::min(least, n);
        most = std::max(most, n);
        last = n;
    }
    EXPECT_LT(least, -0.2f);
    EXPECT_GT(most, 0.2f);
    EXPECT_LT(most - least, 2);
    EXPECT_EQ(std::set<int>(noise.permutation.begin(), noise.permutation.end()).size(), 256u);
    for (const Vector& g : noise.gradients) EXPECT_NEAR(g.length(), 1, 1e-5f);

    NoiseParams octaves{.gain = 0.606f, .lacunarity = 1.5f, .octaves = 2};
    const double x = 0.3, y = 0.2, z = 0.9;
    // The second octave is sampled at 1.5 times the position with weight 0.606, and the sum is
    // divided by the weights, 1 + 0.606.
    EXPECT_NEAR(noise.fractalNoise(octaves, x, y, z, true),
                (at(x, y, z) + 0.606f * at(x * 1.5, y * 1.5, z * 1.5)) / 1.606f, 1e-6f);
    octaves.octaves = 0;
    // No octaves means no weights either; the result is 0 instead of 0 / 0.
    EXPECT_EQ(noise.fractalNoise(octaves, x, y, z, true), 0);
}

TEST(Noise, IsSharedByTheTexturesOfARender) {
    TextureScene scene(item("Place", "/a") + "," + item("Place", "/b"), {&Place::type()});
    auto& renderer = scene.render.renderer;
    // Queries afresh on each call, because the shared noise disappears with its last user and a
    // kept pointer would dangle.
    auto users = [&] {
        auto* shared = queryInterface<NoiseInterface>(&renderer);
        return shared ? shared->users : 0;
    };
    EXPECT_EQ(users(), 2);
    scene.getPlace("/a").renderEnd(&renderer);
    EXPECT_EQ(users(), 1);
    // A second begin of the same texture must not count it twice, or the noise would outlive its
    // users.
    scene.getPlace("/b").renderBegin(&renderer); // once more
    EXPECT_EQ(users(), 1);
    scene.getPlace("/b").renderEnd(&renderer);
    EXPECT_FALSE(queryInterface<NoiseInterface>(&renderer));
}

TEST(Chance, IsTheSameEverywhere) {
    // Pinned sequences for two seeds: a change in the arithmetic would move patterns that depend
    // on these numbers.
    for (auto [seed, a, b, c] : {std::tuple(0, 0.0009891996160149574, 0.29213330801576376, 0.800866337493062),
                                 {12345678, 0.9627507226541638, 0.4223537016659975, 0.9733598483726382}}) {
        SinRandom random(seed);
        EXPECT_DOUBLE_EQ(random.next(), a);
        EXPECT_DOUBLE_EQ(random.next(), b);
        EXPECT_DOUBLE_EQ(random.next(), c);
    }
    EXPECT_EQ(cellHash(0, 0), 0);
    EXPECT_EQ(cellHash(1, 0), 2384458);
    EXPECT_EQ(cellHash(-3, 7), 16356476);
}

TEST(SoftThreshold, RoundsTheCornersOfARamp) {
    EXPECT_DOUBLE_EQ(softThreshold(0.5, 0.2, 0.8, 0), 0.5);
    EXPECT_EQ(softThreshold(0.1, 0.2, 0.8, 0.05), 0);
    EXPECT_EQ(softThreshold(0.9, 0.2, 0.8, 0.05), 1);
    EXPECT_EQ(softThreshold(0.8, 0.2, 0.8, 0), 1);
    double last = 0;
    // The ramp rises by about 0.001 / 0.6 = 0.0017 a step, so a difference of 0.01 means a jump
    // where a rounded corner meets the straight part or the flat end.
    for (double x = 0.2; x <= 1; x += 1e-3) {
        const double now = softThreshold(x, 0.2, 0.8, 0.1);
        EXPECT_LT(std::abs(now - last), 0.01) << x;
        last = now;
    }
}

TEST(Chance, FillsTheRandomTable) {
    double sum = 0, squares = 0;
    for (float value : getRandomTable()) {
        EXPECT_LE(std::abs(value), 1);
        sum += value;
        squares += value * value;
    }
    EXPECT_NEAR(sum / 65536, 0, 0.01);
    // Values spread evenly over -1 to 1 have a mean of 0 and a mean square of 1/3; the second
    // check catches a table that is centred but too narrow.
    EXPECT_NEAR(squares / 65536, 1 / 3.0, 0.01);
}

TEST(Cells, ComeByTheirDistance) {
    auto at = [](int i) {
        return std::array{cellsAround[size_t(i)].x, cellsAround[size_t(i)].y, cellsAround[size_t(i)].z};
    };
    // Cells at equal distance come in ascending order of x, then y, then z.
    const std::array<int, 3> first[] = {{0, 0, 0}, {-1, 0, 0}, {0, -1, 0}, {0, 0, -1},
                                        {0, 0, 1}, {0, 1, 0},  {1, 0, 0},  {-1, -1, 0}};
    for (int i = 0; i < 8; i++) EXPECT_EQ(at(i), first[i]) << i;
    // The table covers -3 to 3 on each axis, 7 * 7 * 7 = 343 cells, so the last eight are the
    // corners. Their bound of 12 matches three axes with a squared gap of two cells each.
    for (int i = 335; i < 343; i++) {
        EXPECT_EQ(cellsAround[size_t(i)].bound, 12);
        for (int steps : at(i)) EXPECT_EQ(std::abs(steps), 3);
    }
}

TEST(CachedTexture, ComputesAPointOnce) {
    struct Counter : KeloCachedTexture {
        using KeloCachedTexture::KeloCachedTexture;
        // Red counts the evaluations, so a result from the cache repeats the previous number.
        AColor computeColor(KeloContext&) override { return {float(++count), 0, 0, 1}; }
        void getTexColorBounds(AColor&, AColor&) override {}
        int count = 0;
    };
    static PluginType<Counter> type("Counter", 9303, {TextureInterface::ID});
    TextureScene scene(item("Counter", "/count"), {&type});
    auto& texture = scene.get<TextureInterface>("/count");
    KeloContext& ctx = scene.at({});
    EXPECT_EQ(texture.getTexColor(ctx), texture.getTexColor(ctx));
    // Going to a point again starts anew even at the same coordinates; the cache goes by the
    // visit, not by the position.
    EXPECT_EQ(texture.getTexColor(scene.at({})).color.r, 2);
    ctx.rayFlags |= rayNoResultCache;
    texture.getTexColor(ctx);
    EXPECT_EQ(texture.getTexColor(ctx).color.r, 4);
    // a context that was never at a point
    ctx.rayFlags = 0;
    // Serial 0 must not match a cached result, even though caching is allowed again here.
    ctx.serial = 0;
    EXPECT_EQ(texture.getTexColor(ctx).color.r, 5);
}

} // namespace
