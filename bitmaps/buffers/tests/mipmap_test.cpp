/*
 * Tests the pixel formats and the mipmapped buffer with small images whose results can be worked
 * out by hand. A helper fills a buffer with red values and then prepares its levels; the tests
 * read single pixels of a level or colours at a uv position, with or without a footprint, and
 * compare mainly the red channel. Row 0 is the top of an image while v grows upwards, so v = 0.75
 * lies in the upper of two rows. The last test needs child processes, because it changes an
 * environment variable.
 */
#include "bitmaps/buffers/buffer_kinds.h"
#include "bitmaps/buffers/filters.h"
#include "bitmaps/buffers/mip_levels.h"
#include "platform/environment.h"

#include <gmock/gmock.h>

using namespace KUtils;
using testing::ElementsAreArray;

namespace {

using Buffer = std::unique_ptr<MipMapBmpFloatBuf>;

// A buffer whose red values are these.
Buffer makeBuffer(int kind, int width, int height, const std::vector<float>& red, bool filtered = true) {
    // The size comes first, then the pixels row by row from the top, and initFiltering last, as
    // the smaller levels are derived from the pixels. `red` must hold at least width * height
    // values.
    Buffer buffer = createInMemoryTextureBuffer(kind);
    buffer->setSize(width, height);
    for (int i = 0; i < width * height; i++)
        buffer->setPixel(i % width, i / width, AColor(red[size_t(i)], 0, 0, 1));
    buffer->initFiltering(filtered);
    return buffer;
}

std::vector<int> getSides(MipMapBmpFloatBuf& buffer) {
    std::vector<int> sides;
    for (int i = 0; i < buffer.getNumLevels(); i++)
        sides.insert(sides.end(), {buffer.getLevelWidths()[i], buffer.getLevelHeights()[i]});
    return sides;
}

float red(const AColor& color) { return color.color.r; }

} // namespace

TEST(Pixels, KeepColours) {
    const Color4 color = {1, 0.5f, 0, 1};
    // 0.5 * 255 = 127.5 is rounded up to 128, which is the 0x80 of the green byte.
    EXPECT_EQ(RGB32Bmp(color).argb, 0xFFFF8000);
    EXPECT_EQ(toAColor(Color4(std::bit_cast<RGB32Bmp>(0xFFFFFFFFu))), AColor(1, 1, 1, 1));
    const RGB24Bmp small(color);
    EXPECT_EQ(small.r << 16 | small.g << 8 | small.b, 0xFF8000);
    EXPECT_EQ(toAColor(Color4(HalfBmp(Color4{0.1f, 2, -1, 0.5f}))), AColor(0.099975586f, 2, -1, 0.5f));
    // Integer formats clamp to 0..1, so 2 becomes 1 and the alpha of -1 becomes 0.
    EXPECT_EQ(toAColor(Color4(RGB64Bmp(Color4{1, 0, 2, -1}))), AColor(1, 0, 1, 0));
    // This format keeps values above 1 but has no room for alpha, which reads back as 1. Negative
    // and tiny values become 0, as the next check shows.
    EXPECT_EQ(toAColor(Color4(RGBE32Bmp(Color4{2, 0.5f, 0.25f, 0.3f}))), AColor(2, 0.5f, 0.25f, 1));
    EXPECT_EQ(toAColor(Color4(RGBE32Bmp(Color4{0, -1, 1e-33f, 0.3f}))), AColor(0, 0, 0, 1));
    EXPECT_EQ(RGB32Bmp(Color4{NAN, INFINITY, -1, 0}).argb, 0x00FF00u);
    const Color4 broken = {NAN, INFINITY, -INFINITY, 1e5f};
    EXPECT_EQ(toAColor(Color4(AColorBmp(broken))), AColor(0, brightestHalf, -brightestHalf, 1e5f));
    // Only the colour is compared, since an alpha of 1e5 is beyond the range of a half.
    EXPECT_EQ(toAColor(Color4(HalfBmp(broken))).color, Color(0, brightestHalf, -brightestHalf));
}

TEST(MipMap, PlansLevelsByTheSmallerSide) {
    // Halving stops once the smaller side is 1, so 256 x 16 ends at 16 x 1 and not at 1 x 1. Odd
    // sides round up: 5, 3, 2, 1.
    EXPECT_THAT(getSides(*makeBuffer(kindAColor, 256, 16, std::vector<float>(4096))),
                ElementsAreArray({256, 16, 128, 8, 64, 4, 32, 2, 16, 1}));
    EXPECT_THAT(getSides(*makeBuffer(kindRGB32, 5, 5, std::vector<float>(25))),
                ElementsAreArray({5, 5, 3, 3, 2, 2, 1, 1}));
    // Even a single pixel gets a second level, so a filtered image has at least two to mix.
    EXPECT_THAT(getSides(*makeBuffer(kindRGB64, 1, 1, {1})), ElementsAreArray({1, 1, 1, 1}));
    EXPECT_EQ(makeBuffer(kindAColor, 4, 4, std::vector<float>(16), false)->getNumLevels(), 1);
}

TEST(MipMap, CountsPixelsByWhatASmallerOneCovers) {
    std::vector<float> columns;
    for (int i = 0; i < 25; i++) columns.push_back(i % 5 == 0 ? 1 : i % 5 == 2 ? 10 : 0);
    Buffer odd = makeBuffer(kindAColor, 5, 5, columns);
    // Each row is 1, 0, 10, 0, 0, and a pixel of the 3 wide level covers 5/3 columns. The first
    // one holds column 0 and 2/3 of column 1, hence 1 / (5/3) = 0.6; the middle one holds all of
    // column 2, hence 10 / (5/3) = 6.
    EXPECT_NEAR(red(odd->getLevelPixel(0, 1, 1)), 0.6, 1e-6);
    EXPECT_NEAR(red(odd->getLevelPixel(1, 0, 1)), 6, 1e-5);
    EXPECT_NEAR(red(odd->getLevelPixel(2, 2, 1)), 0, 1e-6);
    EXPECT_NEAR(red(odd->getLevelPixel(0, 0, 3)), 11 / 5.0, 1e-5) << "nothing is lost on the way";
    Buffer even = makeBuffer(kindAColor, 4, 2, {1, 2, 3, 4, 5, 6, 7, 8});
    EXPECT_EQ(red(even->getLevelPixel(1, 0, 1)), 5.5);
    // The 4 x 2 image ends with level 1, which is 2 x 1. A level past the end gives the default
    // colour instead of failing.
    EXPECT_EQ(even->getLevelPixel(0, 0, 2), AColor());

    // large enough to be spread over threads
    Buffer large = makeBuffer(kindRGB64, 1024, 512, std::vector<float>(1024 * 512, 0.5f));
    // Up to here only the full image takes memory, at 8 bytes a pixel; the smaller levels appear
    // with the first look at one of them. The ten levels down to 2 x 1 have 2 * (1 + 4 + ... +
    // 4^9) = (1024 * 512 * 4 - 2) / 3 pixels.
    EXPECT_EQ(large->getMemUsage(), 1024u * 512 * 8);
    EXPECT_NEAR(red(large->getLevelPixel(1, 0, 9)), 0.5, 1e-4);
    EXPECT_EQ(large->getMemUsage(), 8u * (1024 * 512 * 4 - 2) / 3);
}

TEST(MipMap, LooksUpColours) {
    Buffer buffer = makeBuffer(kindAColor, 4, 2, {0, 1, 2, 3, 4, 5, 6, 7});
    struct {
        float u, v;
        int tiling;
        float nearest, interpolated;
    } cases[] = {
        {0.125f, 0.75f, tileBoth, 0, 0},      // a pixel's centre in the top row
        {0.125f, 0.25f, tileBoth, 4, 4},      // the row below
        {0, 0.75f, tileBoth, 0, 1.5f},        // halfway to the other side
        {0, 0.75f, tileV, 0, 0},              // which only v reaches
        {1.125f, -0.25f, tileBoth, 0, 0},     //
        {0.5f, 1, tileNone, 2, 1.5f},         // the edge of the top row belongs to it,
        {1, 0, tileNone, -1, 7},              // those on the other sides to no pixel
        {1.01f, 0.5f, tileNone, -1, -1},      //
        {0.125f, 1.25f, tileU, 4, 4 * 0.75f}, // both axes come back in, but v is not filtered across
        {-1e-20f, 0.75f, tileBoth, 0, 1.5f},  // no hole at the seam
        {NAN, 0.5f, tileBoth, -1, -1},        //
        {3e20f, 0.5f, tileBoth, -1, -1},
    };
    for (const auto& c : cases) {
        const float uv[] = {c.u, c.v};
        // A negative number in the table stands for a position that no pixel covers.
        const auto expected = [](float value) { return value < 0 ? AColor() : AColor(value, 0, 0, 1); };
        EXPECT_EQ(buffer->getNearestColor(uv, c.tiling), expected(c.nearest)) << c.u << " " << c.v;
        EXPECT_EQ(buffer->getInterpolatedColor(uv, c.tiling), expected(c.interpolated)) << c.u << " " << c.v;
    }
    const AColor none(0, 0, 0, noImageAlpha);
    const float uv[] = {0.5f, 0.5f}, size[] = {0.1f, 0.1f};
    // Without initFiltering a filtered lookup reports that there is no image, though the pixels
    // are set.
    EXPECT_EQ(makeBuffer(kindAColor, 4, 2, std::vector<float>(8), false)->getFilteredColor(uv, size, 0),
              none);
    buffer->freeMem();
    EXPECT_EQ(buffer->getNearestColor(uv, 0), none);
    EXPECT_EQ(buffer->getInterpolatedColor(uv, 0), none);
    EXPECT_EQ(buffer->getWidth() + buffer->getHeight() + int(buffer->getMemUsage()), 0);
}

TEST(MipMap, MixesTheLevelsThatSuitTheFootprint) {
    // level 1 is 4, level 2 and the last are 2
    std::vector<float> pixels(64);
    // Each row is 8, 0, 8, 0, 0, 0, 0, 0. Level 1 is then 4, 4, 0, 0, level 2 is 4, 0 and the last
    // level is 2.
    for (int i = 0; i < 64; i++) pixels[size_t(i)] = i % 2 ? 0 : i % 8 < 4 ? 8 : 0;
    Buffer buffer = makeBuffer(kindAColor, 8, 8, pixels);
    // The centre of the pixel in column 1, which is 0 in the full image, so a result above 0 must
    // come from a smaller level.
    const float uv[] = {1.5f / 8, 0.5f + 1 / 16.0f};
    // Takes the side of a square footprint in pixels of the full image.
    const auto at = [&](float pixels) {
        const float size[] = {pixels / 8, pixels / 8};
        return red(buffer->getFilteredColor(uv, size, tileBoth));
    };
    const float level1 = red(buffer->getInterpolatedColor(uv, tileBoth));
    EXPECT_EQ(level1, 0);
    EXPECT_EQ(at(1), 0);
    EXPECT_EQ(at(0), 0);
    // The expected values fit a level of log2(side) - 0.5: a side of 2 * sqrt(2) gives exactly
    // level 1, a side of 4 gives 1.5, and a side of 1 or less stays at the full image.
    EXPECT_NEAR(at(std::sqrt(2.0f) * 2), 4 * 0.75f + 4 * 0.25f, 1e-4); // level 1, between two alike
    EXPECT_NEAR(at(1000), 2, 1e-5);
    // On level 2 the place lies 1/8 of a pixel towards the 0 beyond the seam, hence 4 * 7/8 = 3.5.
    EXPECT_NEAR(at(4), (4 + 3.5f) / 2, 1e-4); // halfway between levels 1 and 2
}

TEST(MipMap, FiltersAreExactWhereTheyShouldBe) {
    // A straight line passes every filter; a step makes the bicubic one overshoot, which integers can't show.
    std::vector<float> line, step;
    for (int i = 0; i < 64; i++) {
        line.push_back(float(i % 8) / 8);
        step.push_back(i % 8 < 4 ? 0 : 1);
    }
    for (int filter = 0; filter < 4; filter++) {
        Buffer buffer = makeBuffer(kindAColor, 8, 8, line);
        buffer->setFilterType(filter);
        // This is 0.3 of the way from column 3 to column 4, far enough from the seam that the jump
        // from 7/8 to 0 has no influence.
        const float uv[] = {(3.5f + 0.3f) / 8, 0.5f};
        EXPECT_NEAR(red(buffer->getInterpolatedColor(uv, tileBoth)), 3.3 / 8, 1e-6) << filter;
    }
    const float beside[] = {5 / 8.0f, 0.5f};
    for (int kind : {kindAColor, kindRGB32, kindRGB64}) {
        Buffer buffer = makeBuffer(kind, 8, 8, step);
        buffer->setFilterType(filterBicubic);
        // Halfway between columns 4 and 5 the cubic weights are -1/16, 9/16, 9/16, -1/16. Applied
        // to 0, 1, 1, 1 they give 17/16 = 1.0625, which the integer kinds limit to 1.
        EXPECT_NEAR(red(buffer->getInterpolatedColor(beside, tileBoth)), kind == kindAColor ? 1.0625 : 1,
                    1e-5);
    }
    Buffer soft = makeBuffer(kindAColor, 8, 8, step);
    soft->setFilterType(filterBiquadratic);
    const float centre[] = {4.5f / 8, 0.5f};
    // On a pixel's centre the quadratic weights are 1/8, 3/4, 1/8, and the left neighbour is 0:
    // 3/4 + 1/8 = 0.875.
    EXPECT_NEAR(red(soft->getInterpolatedColor(centre, tileBoth)), 0.875, 1e-6);
}

TEST(MipMap, TakesAlphaFromLuminanceOfOpaqueImages) {
    for (float alpha : {1.0f, 0.5f}) {
        Buffer buffer = createInMemoryTextureBuffer(kindAColor);
        buffer->setSize(2, 1);
        buffer->setPixel(0, 0, AColor(1, 0.5f, 0, 1));
        buffer->setPixel(1, 0, AColor(1, 1, 1, alpha));
        buffer->alphaFromLuminance();
        // Green counts 0.59, so 0.5 of it adds 0.295 to the 0.3 of red. One pixel with an alpha of
        // 0.5 makes the image not opaque, and then each alpha stays as it was.
        EXPECT_FLOAT_EQ(buffer->getPixel(0, 0).alpha, alpha == 1 ? 0.3f + 0.295f : 1);
        EXPECT_FLOAT_EQ(buffer->getPixel(1, 0).alpha, alpha);
    }
}

// The variable counts from the first lookup of a process on.
TEST(TextureFilterDeathTest, IsOverriddenForAllTextures) {
    // This style starts the test program anew for each EXPECT_EXIT, so no child inherits a value
    // that an earlier lookup has kept.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const std::pair<const char*, int> cases[] = {{"1", 1}, {"2", 2}, {"0", 0}, {"", 0}, {"cubic", 0}};
    for (const auto& [text, filter] : cases) {
        platform::setEnvironment("KELO_TEX_FILTERING", text);
        // The exit code carries the result out of the child. The 10 keeps a sum of 0 apart from an
        // ordinary successful exit; a filter of 2 gives 14.
        EXPECT_EXIT(std::_Exit(10 + getTexFilteringOverride(1) + getTexFilteringOverride(2)),
                    testing::ExitedWithCode(10 + 2 * filter), "");
    }
    platform::setEnvironment("KELO_TEX_FILTERING", nullptr);
}
