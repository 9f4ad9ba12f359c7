/*
 * Stands in for both ends of the image code, so that tests need no real application. A loader
 * calls setSize, then allocate, then one of the setPixel methods, and the test reads the
 * floating-point pixels afterwards. In the other direction a writer finds the channels by alias
 * and pulls rows through getPixels, which converts the stored colours to the format asked for.
 */
#pragma once

// Images in memory for the tests: one that the loaders fill, and one that the writers take their pixels from.

#include "imageio/files/image_files.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

using KUtils::AColor;
using KUtils::AlphaKind;

struct LoadedImage : ImgBuffer {
    int width = 0, height = 0;
    std::vector<AColor> pixels;

    void setSize(int w, int h) override {
        width = w;
        height = h;
    }
    int allocate() override {
        // Refuses more than 67,108,864 pixels, so that a damaged size in a test file ends in an
        // error instead of a huge allocation. The product is taken in 64 bits, as it can exceed an
        // int.
        if (int64_t(width) * height > 1 << 26) return 0;
        pixels.assign(size_t(width) * height, {});
        return 1;
    }
    void freeData() override { pixels.clear(); }
    void setPixelPacked(int x, int y, uint32_t argb) override { setPixel(x, y, AColor::fromARGB32(argb)); }
    void setPixel(int x, int y, const AColor& color) override { pixels.at(size_t(y) * width + x) = color; }
    AColor at(int x, int y) const { return pixels.at(size_t(y) * width + x); }
};

// Channel 0 is the colour, channel 1 the alpha.
struct PixelSource : KUtils::PixelBufferInterface {
    int width, height;
    std::vector<AColor> pixels;

    PixelSource(int w, int h) : width(w), height(h), pixels(size_t(w) * h) {}
    // Calls fill(x, y) once for each pixel, row by row from the top.
    template<class Fill> PixelSource(int w, int h, Fill&& fill) : PixelSource(w, h) {
        for (int y = 0; y < h; y++)
            for (int x = 0; x < w; x++) pixels[size_t(y) * w + x] = fill(x, y);
    }

    PluginBase* getPlugin() override { return nullptr; }
    int getWidth() override { return width; }
    int getHeight() override { return height; }
    int getNumChannels() override { return 2; }
    int getChannelInfo(int index, KUtils::ChannelInfo* info) override {
        if (index < 0 || index > 1) return 0;
        *info = index ? KUtils::ChannelInfo{2, "Alpha", 125} : KUtils::ChannelInfo{2, "RGB color", 126};
        return 1;
    }
    // Must agree with getChannelInfo: alias 126 is index 0 and 125 is index 1.
    int findChannelByAlias(int alias) override { return alias == 126 ? 0 : alias == 125 ? 1 : -1; }

    // r holds left, top, right and bottom, then the width and height to deliver; nothing is
    // scaled. In format the hundreds choose three or four components and the rest their size: 301
    // means four of two bytes, so a row of 4 pixels needs 32 bytes.
    int getPixels(int channel, int alphaChannel, const int r[6], int format, int bufferSize, void* buffer,
                  int bgr, int, KUtils::PixelFilter**) override {
        int components = format / 100 == 3 ? 4 : 3, kind = format % 100,
            size = kind == 0   ? 1
                   : kind == 1 ? 2
                               : 4;
        if (channel != 0 || r[0] < 0 || r[1] < 0 || r[2] > width || r[3] > height || format < 200 ||
            bufferSize < r[4] * r[5] * components * size)
            return 0;
        auto* out = static_cast<uint8_t*>(buffer);
        for (int y = 0; y < r[5]; y++)
            for (int x = 0; x < r[4]; x++) {
                const AColor& p = pixels[size_t(y + r[1]) * width + x + r[0]];
                float values[4] = {p.color.r, p.color.g, p.color.b, alphaChannel == 1 ? p.alpha : 1.0f};
                if (bgr) std::swap(values[0], values[2]);
                for (int i = 0; i < components; i++, out += size) {
                    // Written as a test for > 0 so that NaN becomes 0 as well.
                    float clamped = values[i] > 0 ? std::min(values[i], 1.0f) : 0.0f;
                    // Scales by 65536 and caps, so 0.5 gives 32768 and 1 gives 65535. Floats below
                    // are copied without clamping.
                    uint16_t wide = uint16_t(std::min(clamped * 65536, 65535.0f));
                    if (size == 1) *out = uint8_t(std::min(clamped * 256, 255.0f));
                    if (size == 2) std::memcpy(out, &wide, 2);
                    if (size == 4) std::memcpy(out, &values[i], 4);
                }
            }
        return 1;
    }
};
