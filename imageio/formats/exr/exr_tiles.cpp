// Reads single tiles of EXR files, for textures that are loaded piece by piece.

#include "imageio/codec/tile_loaders.h"
#include "imageio/formats/exr/exr.h"
#include "imageio/formats/exr/exr_streams.h"

#include <ImfFloatAttribute.h>
#include <ImfRgbaFile.h>
#include <ImfThreading.h>
#include <ImfTiledInputFile.h>
#include <ImfVecAttribute.h>

#include <algorithm>

using KUtils::AColor;

// The vector attributes are read last and so win over the single numbers. Alpha gets the least
// component of the minimum and the greatest of the maximum: (0.2, 0.1, 0.5) as minValueVec gives
// 0.1. Without an attribute the caller's value stays.
static void readValueRange(const Imf::Header& header, MipMapTileLoaderParams* params) {
    if (const auto* least = header.findTypedAttribute<Imf::FloatAttribute>("minValue"))
        params->minimum = AColor(KUtils::Color(least->value()), least->value());
    if (const auto* most = header.findTypedAttribute<Imf::FloatAttribute>("maxValue"))
        params->maximum = AColor(KUtils::Color(most->value()), most->value());
    if (const auto* least = header.findTypedAttribute<Imf::V3fAttribute>("minValueVec")) {
        const Imath::V3f& v = least->value();
        params->minimum = AColor(v.x, v.y, v.z, std::min({v.x, v.y, v.z}));
    }
    if (const auto* most = header.findTypedAttribute<Imf::V3fAttribute>("maxValueVec")) {
        const Imath::V3f& v = most->value();
        params->maximum = AColor(v.x, v.y, v.z, std::max({v.x, v.y, v.z}));
    }
}

ErrorCode LoadEXRTileHeader(const char* fileName, MipMapTileLoaderParams* params) {
    return readEXR([&] {
        // Becomes 1 only in the last step, so an early return or an exception leaves the file
        // marked as not tiled.
        params->tiled = 0;
        params->levels.clear();
        {
            // RgbaInputFile opens scan lines and tiles alike, while TiledInputFile throws for a
            // file without tiles. The block ends the first reading before the second begins.
            CheckedEXRStream stream(fileName);
            const Imf::RgbaInputFile file(stream, Imf::globalThreadCount());
            const Imf::Header& header = file.header();
            setIMGINFOFromEXR(params, file.dataWindow(), file.displayWindow());
            readValueRange(header, params);
            if (!header.hasTileDescription() || header.tileDescription().mode != Imf::MIPMAP_LEVELS) return;
        }
        CheckedEXRStream stream(fileName);
        const Imf::TiledInputFile file(stream, Imf::globalThreadCount());
        params->tileWidth = int32_t(file.tileXSize());
        params->tileHeight = int32_t(file.tileYSize());
        params->roundUp = file.levelRoundingMode() == Imf::ROUND_UP;
        // 256 x 128 pixels in tiles of 64 give 4 x 2 tiles at level 0 and 2 x 1 at level 1.
        for (int i = 0; i < file.numLevels(); i++)
            params->levels.push_back(
                {file.numXTiles(i), file.numYTiles(i), file.levelWidth(i), file.levelHeight(i)});
        params->tiled = 1;
    });
}

namespace {

// tiles reads through stream, so stream has to be declared first: it is then built before tiles
// and destroyed after it.
struct OpenEXR : MipMapTileLoaderParams::File {
    explicit OpenEXR(const char* fileName) : stream(fileName), tiles(stream, Imf::globalThreadCount()) {}

    CheckedEXRStream stream;
    Imf::TiledInputFile tiles;
    EXRPixels pixels; // of one tile
};

} // namespace

ErrorCode EXRTileLoaderParams::loadTile(int tileX, int tileY, int level, ImgBuffer* destination) {
    // Threads share the open file and its pixel buffer, so one tile is read at a time.
    const std::lock_guard guard(lock);
    return readEXR([&] {
        // Opened by the first tile and kept for the next ones. If opening throws, file stays null
        // and the next call tries again.
        if (!file) file = std::make_unique<OpenEXR>(fileName ? fileName : "");
        auto& open = static_cast<OpenEXR&>(*file);
        Imf::TiledInputFile& tiles = open.tiles;
        // The window of a tile at the edge is smaller: at a width of 100, the second tile of 64
        // has 36 columns.
        open.pixels.take(tiles, tiles.dataWindowForTile(tileX, tileY, level),
                         [&] { tiles.readTile(tileX, tileY, level); });
        // The target position is in pixels of this level: tile (2, 1) of 64 x 64 goes to (128,
        // 64).
        open.pixels.store(*destination, tileX * int(tiles.tileXSize()), tileY * int(tiles.tileYSize()));
    });
}
