// The library codecs against themselves and against other programs.

#include "imageio/files/codecs.h"
#include "imageio/files/tests/test_images.h"
#include "imageio/files/writer_settings.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace {

constexpr int width = 37, height = 21; // no multiple of a byte, a block or a tile

// No two pixels alike, and no colour above its alpha, as a renderer leaves them.
AColor testColor(int x, int y) {
    const float alpha = 1 - (x + y) % 5 / 8.0f;
    return AColor(KUtils::Color(x / 36.0f, y / 20.0f, (x * 7 + y * 5) % 30 / 29.0f) * alpha, alpha);
}

float distance(const AColor& a, const AColor& b) {
    return std::max({std::abs(a.color.r - b.color.r), std::abs(a.color.g - b.color.g),
                     std::abs(a.color.b - b.color.b), std::abs(a.alpha - b.alpha)});
}

class Codecs : public testing::Test {
protected:
    void SetUp() override {
        folder = fs::path(testing::TempDir()) / ("codecs" + std::to_string(getpid()));
        fs::create_directories(folder);
        fs::current_path(folder);
    }
    void TearDown() override {
        fs::current_path("/");
        fs::remove_all(folder);
        imageWriterSettings = {};
    }

    static void run(const std::string& command) { ASSERT_EQ(std::system(command.c_str()), 0) << command; }

    static LoadedImage load(const std::string& name, IMGINFO* info = nullptr) {
        LoadedImage image;
        const ErrorCode error = LoadImageBuffer(name.c_str(), &image, info);
        EXPECT_EQ(error.getErrorCode(), 0) << name;
        return image;
    }
    // What another program sees in the file.
    static LoadedImage loadOutside(const std::string& name, int w = width, int h = height) {
        run("convert '" + name + "[0]' -depth 16 -endian LSB rgba:outside.raw");
        LoadedImage image;
        image.setSize(w, h);
        image.allocate();
        std::ifstream file("outside.raw", std::ios::binary);
        for (AColor& pixel : image.pixels) {
            uint16_t v[4] = {};
            file.read(reinterpret_cast<char*>(v), sizeof v);
            pixel = AColor(v[0] / 65535.0f, v[1] / 65535.0f, v[2] / 65535.0f, v[3] / 65535.0f);
        }
        EXPECT_TRUE(file && file.peek() == EOF) << name << " has another size";
        return image;
    }
    static void expectSame(const LoadedImage& a, const LoadedImage& b, float tolerance,
                           const std::string& name) {
        ASSERT_EQ(a.width, b.width) << name;
        ASSERT_EQ(a.height, b.height) << name;
        float worst = 0;
        for (size_t i = 0; i < a.pixels.size(); i++)
            worst = std::max(worst, distance(a.pixels[i], b.pixels[i]));
        EXPECT_LE(worst, tolerance) << name;
    }

    fs::path folder;
};

} // namespace

TEST_F(Codecs, WhatIsWrittenReadsBack) {
    struct Case {
        const char* name;
        int bits;
        bool interleaved;
        float tolerance; // of a smooth image
    };
    const Case cases[] = {
        {"a.png", 8, false, 0.004f}, {"b.png", 16, false, 2e-5f}, {"c.tif", 8, false, 0.004f},
        {"d.tif", 8, true, 0.004f},  {"e.tif", 16, false, 2e-5f}, {"f.tif", 16, true, 2e-5f},
        {"g.tif", 32, false, 0},     {"h.tif", 32, true, 0},      {"i.tif", 12, false, 0.004f}, // taken as 8
    };
    for (const Case& c : cases)
        for (int alpha : {-1, 1}) {
            imageWriterSettings.pngBits = imageWriterSettings.tiffBits = c.bits;
            imageWriterSettings.tiffInterleaved = c.interleaved;
            PixelSource source(width, height, testColor);
            ASSERT_EQ(SaveImageFile(c.name, &source, 0, alpha, -1).getErrorCode(), 0) << c.name;

            IMGINFO info;
            LoadedImage expected;
            expected.setSize(width, height);
            expected.pixels = source.pixels;
            if (alpha < 0)
                for (AColor& pixel : expected.pixels) pixel.alpha = 1;
            expectSame(load(c.name, &info), expected, c.tolerance, c.name);
            LoadedImage outside = loadOutside(c.name);
            if (fs::path(c.name).extension() ==
                ".tif") // colours of TIFF files are divided by their alpha there
                for (AColor& pixel : outside.pixels) pixel.color *= pixel.alpha;
            expectSame(outside, expected, std::max(c.tolerance, 4e-5f), c.name);
            const int bits = c.bits == 12 ? 8 : c.bits, channels = alpha < 0 ? 3 : 4;
            EXPECT_EQ(info.bitsPerPixel, bits * channels) << c.name;
            EXPECT_EQ(info.channels, channels) << c.name;
            EXPECT_EQ(info.bytesPerPixel, bits * channels / 8) << c.name;
        }
    run("pngcheck -q a.png b.png");
    EXPECT_EQ(std::distance(fs::directory_iterator("."), {}), 10) << "something else was left behind";
}
