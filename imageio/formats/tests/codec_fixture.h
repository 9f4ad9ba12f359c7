#pragma once

// Tests of the library codecs work in their folder and look at images with 16 bits a channel.

#include "imageio/codec/writer_settings.h"
#include "imageio/files/tests/file_test.h"

#include <gmock/gmock.h>

namespace fs = std::filesystem;

constexpr int width = 37, height = 21; // no multiple of a byte, a block or a tile

// No two pixels alike, and no colour above its alpha, as a renderer leaves them.
inline AColor testColor(int x, int y) {
    const float alpha = 1 - (x + y) % 5 / 8.0f;
    return AColor(KUtils::Color(x / 36.0f, y / 20.0f, (x * 7 + y * 5) % 30 / 29.0f) * alpha, alpha);
}

inline float distance(const AColor& a, const AColor& b) {
    return std::max({std::abs(a.color.r - b.color.r), std::abs(a.color.g - b.color.g),
                     std::abs(a.color.b - b.color.b), std::abs(a.alpha - b.alpha)});
}

class Codecs : public FileTest {
protected:
    Codecs() { fs::current_path(path("")); }
    ~Codecs() override {
        fs::current_path("/");
        imageWriterSettings = {};
    }

    static LoadedImage load(const std::string& name, IMGINFO* info = nullptr) {
        LoadedImage image;
        const ErrorCode error = LoadImageBuffer(name.c_str(), &image, info);
        EXPECT_EQ(error.getErrorCode(), 0) << name;
        return image;
    }
    // What another program sees in the file.
    LoadedImage loadOutside(const std::string& name, int w = width, int h = height) const {
        convert("'" + name + "[0]' -depth 16 -endian LSB rgba:outside.raw");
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
};
