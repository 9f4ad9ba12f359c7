/*
 * Compares the means that the table of sums yields with means computed the slow way, pixel by
 * pixel. One helper makes a buffer of red values, the other integrates a rectangle over the image
 * and its repeated copies; the tests then look up the same rectangles in both. Filtering must be
 * switched on after the pixels are set, because setting them discards the tables and turns it off.
 */
#include "bitmaps/buffers/buffer_kinds.h"
#include "bitmaps/buffers/sat_buffer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

using namespace KUtils;

namespace {

// The pixels are handed over as a bare pointer, so `red` must have width * height values and the
// kind must be the one that matches AColor.
std::unique_ptr<BmpFloatBuf> makeBuffer(int width, int height, const std::vector<float>& red) {
    auto buffer = newSATBmpFloatBufOfKind(kindAColor);
    std::vector<AColor> pixels;
    for (float value : red) pixels.push_back(AColor(value, 0, 0, 1));
    EXPECT_FALSE(buffer->setPixels(pixels.data(), width, height, 0).error());
    return buffer;
}

// The mean over the rectangle, pixel by pixel.
AColor average(int width, int height, const std::vector<float>& red, const float uv[2], const float size[2],
               int tiling) {
    // Red and covered area. The area becomes the alpha.
    double sum[2] = {};
    // The same limits as in the buffer: at least one pixel, at most the whole image.
    const double w = std::clamp(double(size[0]), 1.0 / width, 1.0),
                 h = std::clamp(double(size[1]), 1.0 / height, 1.0);
    const double left = uv[0] - w / 2, top = 1 - uv[1] - h / 2;
    // One copy of the image on each side is enough: the centre lies within the image and the box
    // is at most 1 long, so it reaches out by half an image at most.
    for (int y = -height; y < 2 * height; y++)
        for (int x = -width; x < 2 * width; x++) {
            const auto covered = [](int i, int n, double from, double length) {
                return std::max(0.0, std::min((i + 1.0) / n, from + length) - std::max(double(i) / n, from));
            };
            // A skipped pixel adds nothing, but the division by w * h still counts its area, so
            // colour and alpha fall towards 0 at the edge.
            if ((x < 0 || x >= width) && tiling != tileBoth && tiling != tileU) continue;
            if ((y < 0 || y >= height) && tiling != tileBoth && tiling != tileV) continue;
            const double area = covered(x, width, left, w) * covered(y, height, top, h) / (w * h);
            sum[0] += area * red[size_t((y + height) % height * width + (x + width) % width)];
            sum[1] += area;
        }
    return AColor(float(sum[0]), 0, 0, float(sum[1]));
}

} // namespace

TEST(SummedArea, AveragesRectangles) {
    const std::vector<float> red = {1, 5, 2, 9, 0, 4, 7, 3, 8, 6, 2, 1, 5, 5, 9};
    auto buffer = makeBuffer(5, 3, red);
    const float none[] = {0.5f, 0.5f};
    // The centre of the middle pixel, whose red is 3. Without a table the lookup falls back to
    // interpolation, which is exact on a centre.
    EXPECT_EQ(buffer->getFilteredColor(none, none, 0), AColor(3, 0, 0, 1)) << "there is no table yet";
    EXPECT_EQ(buffer->getNearestColor(none, 0), AColor(3, 0, 0, 1));
    EXPECT_EQ(buffer->getInterpolatedColor(none, 0), AColor(3, 0, 0, 1));
    buffer->initFiltering(1);
    const float places[][2] = {{0.5f, 0.5f}, {0.01f, 0.98f}, {0.95f, 0.3f}, {0.3f, 0.02f}};
    const float sizes[][2] = {{0, 0}, {0.3f, 0.7f}, {1, 0.1f}, {5, 5}};
    for (const auto& uv : places)
        for (const auto& size : sizes)
            for (int tiling = 0; tiling < 4; tiling++) {
                const AColor expected = average(5, 3, red, uv, size, tiling);
                const AColor color = buffer->getFilteredColor(uv, size, tiling);
                EXPECT_NEAR(color.color.r, expected.color.r, 1e-5)
                    << uv[0] << " " << size[0] << " " << tiling;
                EXPECT_NEAR(color.alpha, expected.alpha, 1e-5) << uv[0] << " " << size[0] << " " << tiling;
            }
    auto single = makeBuffer(1, 1, {0.5f});
    single->initFiltering(1);
    const float corner[] = {0.25f, 0.25f};
    // The box grows to the whole image and reaches from -0.25 to 0.75 on both axes, so 0.75 * 0.75
    // = 0.5625 of it is covered, and red is half of that.
    EXPECT_EQ(single->getFilteredColor(corner, none, 0), AColor(0.28125f, 0, 0, 0.5625f));
}

TEST(SummedArea, KeepsSinglePixelsOfLargeImages) {
    std::vector<float> red(1024 * 1024, 1);
    red[1023 * 1024 + 1022] = 0.25f;
    auto buffer = makeBuffer(1024, 1024, red);
    buffer->initFiltering(1);
    const float uv[] = {1022.5f / 1024, 0.5f / 1024}, size[] = {0, 0};
    // The pixel is the difference of sums that are all about a million.
    EXPECT_NEAR(buffer->getFilteredColor(uv, size, 0).color.r, 0.25f, 1e-6);
    const float unknown[] = {NAN, NAN};
    // The box is centred near a corner, so it covers only full pixels because this tiling repeats
    // both axes.
    EXPECT_NEAR(buffer->getFilteredColor(uv, unknown, 1).color.r, 1, 1e-5) << "the whole image";
}
