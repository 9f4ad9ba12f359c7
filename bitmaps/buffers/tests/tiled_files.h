/*
 * Writes test textures level by level, asking a callback for each pixel, so that a test can tell
 * from a colour which pixel of which level it came from. The EXR library works out the level sizes
 * itself; for TIFF each level is a directory of its own, and its size is halved here.
 */
#pragma once

// Tiled EXR and TIFF files with all their smaller levels, as renderers want them.

#include "imageio/files/image_files.h"

#include <ImfTiledRgbaFile.h>
#include <tiffio.h>

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

// The colour of a pixel (x, y) of a level.
using TexturePixel = std::function<KUtils::AColor(int x, int y, int level)>;

// The rounding decides the sizes and the number of levels: a width of 1000 gives 10 levels rounded
// down and 11 rounded up.
inline void writeTiledEXR(const std::string& name, int width, int height, const TexturePixel& pixel,
                          Imf::LevelRoundingMode rounding = Imf::ROUND_DOWN, int tileSize = 64) {
    Imf::TiledRgbaOutputFile file(name.c_str(), width, height, tileSize, tileSize, Imf::MIPMAP_LEVELS,
                                  rounding, Imf::WRITE_RGBA, 1, Imath::V2f(0, 0), 1, Imf::INCREASING_Y,
                                  Imf::ZIP_COMPRESSION, 2);
    for (int level = 0; level < file.numLevels(); level++) {
        const int w = file.levelWidth(level), h = file.levelHeight(level);
        std::vector<Imf::Rgba> pixels;
        pixels.reserve(size_t(w) * size_t(h));
        for (int y = 0; y < h; y++)
            for (int x = 0; x < w; x++) {
                const KUtils::AColor c = pixel(x, y, level);
                pixels.push_back(Imf::Rgba(c.color.r, c.color.g, c.color.b, c.alpha));
            }
        // The library keeps only the pointer and the strides, counted in pixels, so `pixels` must
        // live until the tiles are written. The last tile indices are inclusive.
        file.setFrameBuffer(pixels.data(), 1, size_t(w));
        file.writeTiles(0, file.numXTiles(level) - 1, 0, file.numYTiles(level) - 1, level);
    }
}

inline void writeTiledTIFF(const std::string& name, int width, int height, int channels,
                           const TexturePixel& pixel, int tileSize = 64) {
    TIFF* tiff = TIFFOpen(name.c_str(), "w");
    for (int level = 0;; level++) {
        // The tags belong to one directory, so they are set again for each level, and before its
        // first tile is written.
        TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
        TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
        TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
        TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, channels);
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
        TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
        TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
        TIFFSetField(tiff, TIFFTAG_PIXAR_TEXTUREFORMAT, "Plain Texture");
        TIFFSetField(tiff, TIFFTAG_TILEWIDTH, tileSize);
        TIFFSetField(tiff, TIFFTAG_TILELENGTH, tileSize);
        std::vector<uint8_t> data(size_t(tileSize) * size_t(tileSize) * size_t(channels));
        for (int top = 0; top < height; top += tileSize)
            for (int left = 0; left < width; left += tileSize) {
                uint8_t* out = data.data();
                for (int y = top; y < top + tileSize; y++)
                    for (int x = left; x < left + tileSize; x++) {
                        // Tiles are written at full size even where they overhang the image. The
                        // part outside repeats the last column or row: in a 600 high image with
                        // tiles of 64, the last tile starts at 576 and 40 of its rows are filler.
                        const KUtils::AColor c =
                            pixel(std::min(x, width - 1), std::min(y, height - 1), level);
                        // The fourth channel is alpha. Values must lie in 0..1; adding 0.5 rounds
                        // to the nearest byte, so 0.5 becomes 128.
                        for (int i = 0; i < channels; i++)
                            *out++ = uint8_t((i < 3 ? c.color[i] : c.alpha) * 255 + 0.5f);
                    }
                TIFFWriteTile(tiff, data.data(), uint32_t(left), uint32_t(top), 0, 0);
            }
        TIFFWriteDirectory(tiff);
        // Goes down to 1 x 1 with sides rounded down but never below 1, as 4 x 1, 2 x 1, 1 x 1.
        if (width == 1 && height == 1) break;
        width = std::max(1, width / 2);
        height = std::max(1, height / 2);
    }
    TIFFClose(tiff);
}
