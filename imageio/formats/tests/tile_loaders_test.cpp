/*
 * Checks that single tiles of mip-mapped TIFF and EXR textures load into the right place, and
 * which files count as tiled textures at all. Each test writes its own file, has a header function
 * fill a loader with the levels, and then asks that loader for tiles by column, row and level. The
 * pixels are computed from their coordinates, so a tile that lands in the wrong place shows as a
 * wrong colour.
 */
#include "imageio/codec/tile_loaders.h"

#include "imageio/formats/exr/exr.h"
#include "imageio/formats/tests/codec_fixture.h"

#include <tiffio.h>

#include <thread>

namespace {

// The tiles are squares with an edge of tile pixels; 0 stores the level as rows without tiles.
struct TextureLevel {
    int width, height, tile;
};

// A tiled RGB texture of 8 bits whose pixels tell their level and place.
void writeTexture(const char* name, const std::vector<TextureLevel>& levels, int orientation = 1,
                  bool texture = true) {
    TIFF* tiff = TIFFOpen(name, "w");
    for (size_t i = 0; i < levels.size(); i++) {
        const TextureLevel& level = levels[i];
        TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, level.width);
        TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, level.height);
        TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
        TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 3);
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
        TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
        TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
        TIFFSetField(tiff, TIFFTAG_ORIENTATION, orientation);
        if (texture) TIFFSetField(tiff, TIFFTAG_PIXAR_TEXTUREFORMAT, "Plain Texture");
        if (level.tile) {
            TIFFSetField(tiff, TIFFTAG_TILEWIDTH, level.tile);
            TIFFSetField(tiff, TIFFTAG_TILELENGTH, level.tile);
        }
        // Holds one whole tile or, without tiles, one row. Tiles at the edges are written in full
        // too, so their padding needs room as well.
        std::vector<uint8_t> data(size_t(std::max(level.tile * level.tile, level.width)) * 3);
        for (int y = 0; y < level.height; y += level.tile ? level.tile : 1)
            for (int x = 0; x < (level.tile ? level.width : 1); x += level.tile) {
                for (size_t p = 0; p < data.size() / 3; p++) {
                    // In a tile of 16 at x = 32, y = 16, pixel p = 18 stands in column 2 of row 1
                    // and gets red 34 and green 17. Levels must stay below 256 pixels a side, or
                    // the bytes wrap and places are no longer distinct.
                    data[p * 3] = uint8_t(level.tile ? x + int(p) % level.tile : int(p));
                    data[p * 3 + 1] = uint8_t(level.tile ? y + int(p) / level.tile : y);
                    data[p * 3 + 2] = uint8_t(i);
                }
                if (!level.tile) {
                    TIFFWriteScanline(tiff, data.data(), uint32_t(y));
                    // Without tiles x grows by 0, so the loop would never end by itself.
                    break;
                }
                TIFFWriteTile(tiff, data.data(), uint32_t(x), uint32_t(y), 0, 0);
            }
        // Ends this level and starts an empty directory for the next, which is why all tags are
        // set anew in each round.
        TIFFWriteDirectory(tiff);
    }
    TIFFClose(tiff);
}

// Puts a level together from its tiles. The image has the exact size of the level, so tiles at the
// edges must be cut: a width of 100 takes 7 tiles of 16, the last with just 4 columns in use. A
// failed tile is reported without stopping, as ASSERT_EQ cannot leave a function that returns a
// value.
LoadedImage loadTiles(MipMapTileLoaderParams& loader, int level) {
    const MipMapTileLoaderParams::Level size = loader.getLevel(level);
    LoadedImage image;
    image.setSize(size.width, size.height);
    image.allocate();
    for (int y = 0; y < size.tilesDown; y++)
        for (int x = 0; x < size.tilesAcross; x++)
            EXPECT_EQ(loader.loadTile(x, y, level, &image).getErrorCode(), 0)
                << level << ": " << x << ", " << y;
    return image;
}

} // namespace

using TileLoaders = Codecs;

TEST_F(TileLoaders, TiffTilesStandWhereTheyBelong) {
    writeTexture("a.tif", {{100, 60, 16}, {50, 30, 16}, {25, 15, 16}, {12, 7, 16}});
    TIFTileLoaderParams loader;
    loader.fileName = "a.tif";
    ASSERT_EQ(LoadTIFTileHeader("a.tif", &loader).getErrorCode(), 0);
    EXPECT_EQ(loader.tiled, 1);
    EXPECT_EQ(loader.displayWidth, 100);
    ASSERT_EQ(loader.levelCount(), 4);
    // 25 by 15 pixels in tiles of 16 need two across and one down.
    EXPECT_EQ(loader.getLevel(2).tilesAcross, 2);
    EXPECT_EQ(loader.getLevel(2).tilesDown, 1);

    // Threads that want different levels of the one file at once.
    std::vector<std::thread> threads;
    for (int level = 0; level < 4; level++)
        threads.emplace_back([&loader, level] {
            // Several rounds give the threads more chances to interleave. They share the loader
            // alone; each fills an image of its own.
            for (int round = 0; round < 5; round++) {
                const LoadedImage image = loadTiles(loader, level);
                for (int y = 0; y < image.height; y++)
                    for (int x = 0; x < image.width; x++)
                        ASSERT_LT(distance(image.at(x, y), AColor(x / 255.0f, y / 255.0f, level / 255.0f, 1)),
                                  1e-6f);
            }
        });
    // The threads hold a reference to the loader, so they must be done before its file is closed.
    for (std::thread& thread : threads) thread.join();

    loader.closeFile();
    fs::remove("a.tif");
    LoadedImage image;
    // With the file closed and gone a tile must give an error, and the second request shows that
    // the first failure leaves nothing behind that changes the answer.
    EXPECT_EQ(loader.loadTile(0, 0, 0, &image).getErrorCode(), 2);
    EXPECT_EQ(loader.loadTile(0, 0, 0, &image).getErrorCode(), 2);
}

// Code 0 with tiled 0 stands for a file that is in order but not usable tile by tile; code 3 for
// one whose later levels do not match the tiles of the first.
TEST_F(TileLoaders, TiffHeadersThatPromiseTooMuch) {
    struct Case {
        const char* what;
        std::vector<TextureLevel> levels;
        int orientation;
        bool texture;
        int code, tiled;
    };
    const Case cases[] = {
        {"no texture format", {{100, 60, 16}, {50, 30, 16}}, 1, false, 0, 0},
        {"mirrored", {{100, 60, 16}, {50, 30, 16}}, 3, true, 0, 0},
        {"strips", {{100, 60, 0}}, 1, true, 0, 0},
        {"level without tiles", {{100, 60, 16}, {50, 30, 0}}, 1, true, 3, 0},
        {"level with larger tiles", {{100, 60, 16}, {50, 30, 64}}, 1, true, 3, 0},
        {"one level", {{100, 60, 16}}, 1, true, 0, 1},
    };
    for (const Case& c : cases) {
        writeTexture("a.tif", c.levels, c.orientation, c.texture);
        // A new loader for each case, so that tiled cannot be left over from the one before.
        TIFTileLoaderParams loader;
        EXPECT_EQ(LoadTIFTileHeader("a.tif", &loader).getErrorCode(), c.code) << c.what;
        EXPECT_EQ(loader.tiled, c.tiled) << c.what;
    }
}

TEST_F(TileLoaders, ExrTilesStandWhereTheyBelong) {
    // Multiples of 1/64 up to 99/64 are exact in 16-bit floats, so the comparisons below need no
    // tolerance.
    PixelSource source(100, 60, [](int x, int y) { return AColor(x / 64.0f, y / 64.0f, 2, 1); });
    imageWriterSettings.exrBits = 16;
    imageWriterSettings.exrAttributes = "minValue = 0.5; maxValueVec = (2.0, 4, 3)";
    ASSERT_EQ(SaveImageFile("a.exr", &source, 0, 1, -1).getErrorCode(), 0);
    // Makes mip levels whose sizes round up, in tiles 16 wide and 32 high. The widths are 100, 50,
    // 25, 13, 7, 4, 2, 1, hence 8 levels; rounding down would give 7.
    run("exrmaketiled -m -u -t 16 32 a.exr b.exr");

    EXRTileLoaderParams loader;
    loader.fileName = "b.exr";
    // A file of plain rows is no error, but it offers no levels. The same loader then takes the
    // tiled file.
    ASSERT_EQ(LoadEXRTileHeader("a.exr", &loader).getErrorCode(), 0);
    EXPECT_EQ(loader.tiled, 0);
    EXPECT_EQ(loader.levelCount(), 0);
    ASSERT_EQ(LoadEXRTileHeader("b.exr", &loader).getErrorCode(), 0);
    EXPECT_EQ(loader.tiled, 1);
    EXPECT_TRUE(loader.roundUp);
    EXPECT_EQ(loader.tileHeight, 32);
    EXPECT_EQ(loader.minimum, AColor(0.5f, 0.5f, 0.5f, 0.5f));
    EXPECT_EQ(loader.maximum, AColor(2, 4, 3, 4));
    ASSERT_EQ(loader.levelCount(), 8);
    EXPECT_EQ(loader.getLevel(1).width, 50);
    EXPECT_EQ(loader.getLevel(1).tilesAcross, 4);
    EXPECT_EQ(loader.getLevel(7).width, 1);

    for (int level = 0; level < 8; level++) {
        LoadedImage whole;
        // The reader of whole levels serves as the reference for the tiles.
        ASSERT_EQ(LoadEXRLevel("b.exr", &whole, nullptr, level).getErrorCode(), 0);
        expectSame(loadTiles(loader, level), whole, 0, "level " + std::to_string(level));
    }
    EXPECT_EQ(loadTiles(loader, 0).at(99, 59), source.pixels.back());
    LoadedImage image;
    // Both requests are one past the end: levels run from 0 to 7, and 100 pixels in tiles of 16
    // make columns 0 to 6.
    EXPECT_EQ(loader.loadTile(0, 0, 8, &image).getErrorCode(), 2);
    EXPECT_EQ(loader.loadTile(7, 0, 0, &image).getErrorCode(), 2);
}
