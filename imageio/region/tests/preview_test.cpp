/*
 * Draws tiny pictures with resampleChannelToRGB8 and compares the bytes with values worked out by
 * hand. The tests share draw, which also tells which bytes were written at all. They cover the
 * conversion of single elements, the choice of elements when shrinking, the joining of stereo
 * halves, and pictures put together from buckets.
 */
#include "imageio/region/preview.h"

#include <gmock/gmock.h>

#include <vector>

using namespace KUtils;
using testing::ElementsAre;

namespace {

using Bytes = std::vector<int>;

// The picture's red, green and blue bytes; -1 where nothing was drawn.
Bytes draw(bool fit, const PreviewSource& source, int width, int height, const PreviewStyle& style = {}) {
    // The same picture is drawn over a ground of ones and a ground of twos. A byte that drawing
    // leaves alone differs between the two, while a written one is equal in both, whatever its
    // value.
    std::vector<uint8_t> drawn[2] = {std::vector<uint8_t>(size_t(width * height * 3), 1),
                                     std::vector<uint8_t>(size_t(width * height * 3), 2)};
    Bytes result;
    for (auto& rgb : drawn) resampleChannelToRGB8(fit, source, {rgb.data(), width, height}, style);
    for (size_t i = 0; i < drawn[0].size(); i++)
        result.push_back(drawn[0][i] == drawn[1][i] ? drawn[0][i] : -1);
    return result;
}

TEST(Preview, ShowsValues) {
    struct Doubled : PixelFilter {
        void apply(Color* pixels, int count, int argument) override {
            for (int i = 0; i < count; i++) pixels[i] *= float(argument);
        }
    } doubled;
    PixelFilter* filters[] = {&doubled};
    const Color color(1.5f, 0.25f, -0.25f), inside(0.5f, 0.25f, 0);
    const float number = 0.5f;
    const int id = 1;
    // A component is scaled by 256: without clamping 1.5 gives 384, whose low byte is 128, and
    // -0.25 gives 192. A vector is first moved from -1..1 to 0..1, so 0.25 becomes 0.625 and then
    // 160. Grey is the mean, (0.5 + 0.25 + 0) / 3 = 0.25 or 64. The mask leaves a float channel as
    // it is, and a Float2 channel draws nothing.
    const struct {
        int type, alias;
        const void* element;
        PreviewStyle style;
        Bytes expected;
    } cases[] = {
        {channelTypeColor, 0, &color, {}, {255, 64, 0}},
        {channelTypeColor, 0, &color, {.flags = 0}, {128, 64, 192}},
        {channelTypeColor, 0, &color, {.flags = previewOutOfRange}, {0, 0, 0}},
        {channelTypeColor, 0, &inside, {.flags = previewOutOfRange}, {127, 127, 127}},
        {channelTypeColor, 0, &inside, {.flags = previewGrey | previewClamped}, {64, 64, 64}},
        {channelTypeColor, 0, &inside, {.mask = {0xFF, 0, 0xFF}}, {128, 0, 0}},
        {channelTypeColor,
         0,
         &inside,
         {.filters = filters, .filterCount = 1, .filterArgument = 2},
         {255, 128, 0}},
        {channelTypeColor, channelAlphaElement, &color, {.flags = previewGrey | 0x10}, {255, 64, 0}},
        {channelTypeFloat, 0, &number, {.mask = {0, 0, 0}}, {128, 128, 128}},
        {channelTypeVector, 0, &color, {}, {255, 160, 96}},
        {channelTypeInt, 0, &id, {}, {127, 0, 0}},
        {channelTypeFloat2, 0, &color, {}, {-1, -1, -1}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        EXPECT_EQ(draw(false, {test.type, test.alias, test.element, 1, 1, 0, 0, 1, 1}, 1, 1, test.style),
                  test.expected);
    }
}

TEST(Preview, FiltersWithBox) {
    std::vector<float> elements;
    for (int i = 0; i < 16; i++) elements.push_back(float(i) / 256);
    const PreviewSource source = {channelTypeFloat, 0, elements.data(), 4, 4, 0, 0, 4, 4};
    // Element i shows as byte i, so the result names the elements taken: the first of each 2 x 2
    // block.
    EXPECT_THAT(draw(false, source, 2, 2), ElementsAre(0, 0, 0, 2, 2, 2, 8, 8, 8, 10, 10, 10));
    // The first block averages 0, 1, 4 and 5 to 2.5, shown as 2.
    EXPECT_THAT(draw(false, source, 2, 2, {.flags = previewClamped | previewBoxFilter}),
                ElementsAre(2, 2, 2, 2, 2, 2, 8, 8, 8, 10, 10, 10))
        << "the last column and row show single elements";
}

TEST(Preview, JoinsStereoPictures) {
    const Color pictures[] = {Color(0.25f), Color(0.5f), Color(0.75f), Color(1)}; // two pixels each
    auto show = [&](int mode) {
        return draw(false, {channelTypeColor, 0, pictures, 4, 1, 0, 0, 4, 1}, 4, 1,
                    {.flags = previewClamped | mode << previewStereoShift});
    };
    // Modes 1 and 2 take red or green, respectively, from the left picture and the other two
    // components from the right one. The joined picture is two pixels wide; the rest turns black.
    EXPECT_THAT(show(1), ElementsAre(64, 192, 192, 128, 255, 255, 0, 0, 0, 0, 0, 0));
    EXPECT_THAT(show(2), ElementsAre(192, 64, 192, 255, 128, 255, 0, 0, 0, 0, 0, 0));
    // Here whole pixels alternate: the first comes from the left picture, the second from the
    // right.
    EXPECT_THAT(show(3), ElementsAre(64, 64, 64, 255, 255, 255, 0, 0, 0, 0, 0, 0));
}

TEST(Preview, BucketsMeetWithoutGaps) {
    constexpr int width = 97;
    std::vector<float> image;
    for (int i = 0; i < width; i++) image.push_back(float(i) / 256);
    // Targets smaller than, near and larger than the source; with 1, nine of the ten buckets may
    // have no pixel to draw.
    for (int target : {1, 30, 96, 97, 98, 200}) {
        const Bytes whole =
            draw(true, {channelTypeFloat, 0, image.data(), width, 1, 0, 0, width, 1}, target, 1);
        Bytes joined(whole.size(), -1);
        for (int x = 0; x < width; x += 10) {
            const int part = std::min(10, width - x);
            const Bytes bucket =
                draw(true, {channelTypeFloat, 0, &image[size_t(x)], width, 1, x, 0, part, 1}, target, 1);
            for (size_t i = 0; i < joined.size(); i++)
                if (bucket[i] >= 0) joined[i] = bucket[i];
        }
        EXPECT_EQ(joined, whole) << target;
        // Without this, a gap in the whole picture would go unnoticed if the buckets left the same
        // one.
        EXPECT_THAT(whole, testing::Each(testing::Ge(0)));
    }
}

} // namespace
