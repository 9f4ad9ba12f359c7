// Reads single tiles of TIFF files, for textures that are loaded piece by piece.

#include "imageio/codec/tile_loaders.h"
#include "imageio/formats/tiff/tiff_pixels.h"

#include <algorithm>

namespace {

// Absent sizes stay 0, which tiled() reports as not tiled and the header loader refuses for
// further levels.
struct Layout { // of one directory
    uint32_t width = 0, height = 0, tileWidth = 0, tileHeight = 0;
    uint16_t bits = 0, samples = 0;

    explicit Layout(TIFF* tiff) {
        TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &width);
        TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &height);
        TIFFGetField(tiff, TIFFTAG_TILEWIDTH, &tileWidth);
        TIFFGetField(tiff, TIFFTAG_TILELENGTH, &tileHeight);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_BITSPERSAMPLE, &bits);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLESPERPIXEL, &samples);
    }
    bool tiled() const {
        return tileWidth && tileHeight && tileWidth <= INT32_MAX && tileHeight <= INT32_MAX;
    }
    // The parameters hold one tile size for all levels, so each level has to agree with the first.
    bool sameTiles(const Layout& other) const {
        return tileWidth == other.tileWidth && tileHeight == other.tileHeight && bits == other.bits &&
               samples == other.samples;
    }
    MipMapTileLoaderParams::Level level() const {
        // Rounds up, so that a partial tile at the edge counts: (300 + 256 - 1) / 256 = 2. The sum
        // is made in 64 bits because two 32-bit sizes could overflow.
        return {int32_t((int64_t(width) + tileWidth - 1) / tileWidth),
                int32_t((int64_t(height) + tileHeight - 1) / tileHeight), int32_t(width), int32_t(height)};
    }
};

// Textures made for renderers tell their format. Mirrored ones would put the pixels of a tile into another
// one.
bool isMipMapped(TIFF* tiff) {
    const char* format = nullptr;
    uint16_t orientation = ORIENTATION_TOPLEFT;
    TIFFGetField(tiff, TIFFTAG_ORIENTATION, &orientation);
    // Orientations outside 1 to 8 are let through because storeRow does not mirror for them
    // either.
    return TIFFIsTiled(tiff) && TIFFGetField(tiff, TIFFTAG_PIXAR_TEXTUREFORMAT, &format) && format &&
           (orientation < 2 || orientation > 8);
}

} // namespace

// Fills params from the first directory, then from one directory for each smaller level. A file
// without usable tiles is no error: it returns early with tiled still 0.
ErrorCode LoadTIFTileHeader(const char* fileName, MipMapTileLoaderParams* params) {
    return catchImgErrors([&] {
        const TIFFHandle tiff = openTIFF(fileName, readTIFF);
        readTIFFInfo(tiff.get(), params);
        params->dataX = params->dataY = params->displayX = params->displayY = 0;
        params->dataWidth = params->displayWidth = params->width;
        params->dataHeight = params->displayHeight = params->height;
        // Set to 1 only at the very end, so a failure on the way cannot leave a half-read list of
        // levels marked as usable.
        params->tiled = 0;
        params->levels.clear();

        const Layout first(tiff.get());
        if (!first.tiled()) return;
        requireTIFFTile(fileName, tiff.get());
        params->tileWidth = int32_t(first.tileWidth);
        params->tileHeight = int32_t(first.tileHeight);
        if (!isMipMapped(tiff.get())) return;

        std::vector<MipMapTileLoaderParams::Level> levels = {first.level()};
        // Halving limits how many directories are followed, however long the file's chain is: a
        // size of 1024 allows 11 rounds, hence 12 levels with the first.
        for (uint32_t size = std::max(first.width, first.height); size; size /= 2) {
            // The number of levels so far is also the index of the next directory. Failing to go
            // there simply ends the list.
            if (!TIFFSetDirectory(tiff.get(), tdir_t(levels.size()))) break;
            const Layout next(tiff.get());
            if (!next.width || !next.height || next.width > first.width || next.height > first.height ||
                !next.sameTiles(first))
                throw ImgErrorCode::format;
            levels.push_back(next.level());
        }
        params->levels = std::move(levels);
        params->tiled = 1;
    });
}

namespace {

// Stays in the parameters' file between calls, so that further tiles need neither a new open nor,
// on the same level, a new TIFFPixels.
struct OpenTIFF : MipMapTileLoaderParams::File {
    explicit OpenTIFF(const char* fileName) : tiff(openTIFF(fileName, readTIFF)) {}

    void selectLevel(int newLevel) {
        if (pixels && level == newLevel) return;
        // Dropped before the directory changes, since it holds the old one's fields. If a step
        // below throws, pixels stays empty and the next call starts over; level is set last for
        // the same reason.
        pixels.reset();
        if (!TIFFSetDirectory(tiff.get(), tdir_t(newLevel))) throw ImgErrorCode::read;
        pixels = std::make_unique<TIFFPixels>(tiff.get());
        level = newLevel;
    }

    // The way for files that are not native: the library converts the whole tile to 8-bit RGBA. x
    // and y must be the corner of a tile inside the image.
    void loadRGBATile(int x, int y, ImgBuffer* destination) {
        const int64_t tileWidth = pixels->tileWidth, tileHeight = pixels->tileHeight;
        raster.resize(size_t(tileWidth) * size_t(tileHeight));
        if (!TIFFReadRGBATile(tiff.get(), uint32_t(x), uint32_t(y), raster.data())) throw ImgErrorCode::read;
        const int columns = int(std::min<int64_t>(tileWidth, pixels->width - x));
        const int rows = int(std::min<int64_t>(tileHeight, pixels->height - y));
        for (int row = 0; row < rows; row++) { // the raster's run upwards
            const uint32_t* p = &raster[size_t(tileHeight - 1 - row) * size_t(tileWidth)];
            for (int i = 0; i < columns; i++)
                destination->setPixel(x + i, y + row,
                                      KUtils::AColor(TIFFGetR(p[i]) / 256.0f, TIFFGetG(p[i]) / 256.0f,
                                                     TIFFGetB(p[i]) / 256.0f, TIFFGetA(p[i]) / 256.0f));
        }
    }

    TIFFHandle tiff;
    // Means something only while pixels is set.
    int level = -1;
    std::unique_ptr<TIFFPixels> pixels;
    std::vector<uint32_t> raster;
};

} // namespace

ErrorCode TIFTileLoaderParams::loadTile(int tileX, int tileY, int level, ImgBuffer* destination) {
    // Held for the whole call, because the open file, its current directory and the block are
    // shared by all tiles.
    const std::lock_guard guard(lock);
    const ErrorCode result = catchImgErrors([&] {
        // Checked before the list of levels is indexed below. The tile check in turn keeps tileX *
        // tileWidth below the level's width, so the product fits an int.
        if (!tiled || level < 0 || level >= levelCount()) throw ImgErrorCode::unsupported;
        if (tileX < 0 || tileY < 0 || tileX >= levels[size_t(level)].tilesAcross ||
            tileY >= levels[size_t(level)].tilesDown)
            throw ImgErrorCode::read;
        // Opened with the first tile that is asked for. The cast below relies on file holding an
        // OpenTIFF.
        if (!file) file = std::make_unique<OpenTIFF>(fileName ? fileName : "");
        auto& open = static_cast<OpenTIFF&>(*file);
        open.selectLevel(level);
        TIFFPixels& pixels = *open.pixels;
        // The file may have changed since its header was read.
        if (int64_t(pixels.tileWidth) != tileWidth || int64_t(pixels.tileHeight) != tileHeight ||
            int64_t(pixels.width) != levels[size_t(level)].width ||
            int64_t(pixels.height) != levels[size_t(level)].height)
            throw ImgErrorCode::read;
        if (pixels.native)
            pixels.loadTile(tileX * tileWidth, tileY * tileHeight, destination);
        else
            open.loadRGBATile(tileX * tileWidth, tileY * tileHeight, destination);
    });
    // Callers see one code for all failures, also for the unsupported case above.
    return result.error() ? ErrorCode(nullptr, int(ImgErrorCode::read), "%s", "") : result;
}
