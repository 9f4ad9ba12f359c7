/*
 * Serves texture colours from render image files piece by piece, and makes such a file beside an
 * image of another kind. load() sends other images through convertToKLImg, which reuses a copy
 * that still matches its source, or decodes the image into tiles, adds the smaller levels and puts
 * the new file in place last. KLImgLevels then opens the file, and the colour methods turn a point
 * into pixels of one or two levels. initFiltering() comes after load() and opens the smaller
 * levels, writing them if need be; while there are none, filtered colours are interpolated from
 * the full image.
 */
#include "bitmaps/buffers/klimg_buffer.h"

#include "bitmaps/buffers/filters.h"
#include "bitmaps/buffers/klimg_levels.h"
#include "imageio/codec/codec_io.h"
#include "imageio/region/basic_channels.h"
#include "imageio/region/region_data.h"
#include "platform/paths.h"
#include "sdk/files/paths.h"
#include "sdk/progress/progress_callback.h"

#include <kelo/fragment.h>

#include <cctype>
#include <cstdio>
#include <filesystem>
#include <optional>

namespace KUtils {

namespace fs = std::filesystem;

namespace {

// Writes the tiles of an image while it is decoded: each as soon as its last pixel is there.
class TilesBuffer final : public ImgBuffer {
public:
    TilesBuffer(RIFile& file, ProgressCallback* progress) : file(file), progress(progress) {}

    // Has to come before the first pixel, as it lays out the tiles. Resolution and channel list go
    // into the file ahead of all pixels, and ChannelListSearch in klimg_levels.cpp looks no
    // further than the first pixels.
    void setSize(int newWidth, int newHeight) override {
        width = newWidth;
        height = newHeight;
        // Rounded up: 300 pixels need (300 + 127) / 128 = 3 tiles.
        across = (width + tileSize - 1) / tileSize;
        tiles = std::vector<Tile>(size_t(across) * size_t((height + tileSize - 1) / tileSize));
        check(file.WTResolution(width, height, 1));
        KLRegionData region;
        Table<RegionChannelCallback*> channels;
        channels.append(&color);
        channels.append(&alpha);
        region.setChannels(channels);
        check(file.WTChannelInfo(&region));
    }
    // Tiles get their memory in setPixel and lose it in write, so there is nothing to do here.
    int allocate() override { return 1; }
    void freeData() override {}
    void setPixelPacked(int x, int y, uint32_t argb) override { setPixel(x, y, AColor::fromARGB32(argb)); }
    // Pixels may come in any order, but each should come once: a tile is complete when the number
    // of calls reaches the number of its pixels. A decoder that goes row by row keeps one row of
    // tiles in memory at a time.
    void setPixel(int x, int y, const AColor& pixel) override {
        // Asked once a row, not once a pixel.
        if (x == 0 && progress && progress->GetAbort()) throw ImgErrorCode::internal;
        Tile& tile = tiles[size_t(y / tileSize) * size_t(across) + size_t(x / tileSize)];
        const int tileWidth = getExtent(x, width), tileHeight = getExtent(y, height);
        if (tile.colors.empty() && !tile.written) {
            tile.colors.resize(size_t(tileWidth) * size_t(tileHeight));
            tile.alphas.resize(tile.colors.size());
        }
        // The tile is in the file and its memory is gone, so further pixels for it are dropped.
        if (tile.written) return;
        // Rows are as long as the tile is wide, which can be less than tileSize at the right
        // border. In an image 300 wide, pixel (260, 1) has the index 1 * 44 + 4 = 48.
        const size_t i = size_t(y % tileSize) * size_t(tileWidth) + size_t(x % tileSize);
        tile.colors[i] = pixel.color;
        isTransparent |= pixel.alpha < 1;
        tile.alphas[i] = Color(pixel.alpha);
        if (++tile.count == int(tile.colors.size()))
            write(tile, x / tileSize * tileSize, y / tileSize * tileSize);
    }
    // Writes the tiles of which the image has given only some pixels: the others are black.
    void finish(const IMGINFO& info) {
        // An opaque image gets no such tag, and readHeader then takes the kind of its alpha as
        // unknown.
        if (isTransparent) check(file.WriteTagHeader(tagAlphaKind, 0, {int(info.alphaKind)}));
        // A written tile was reset to a count of 0, so it isn't written twice. A tile without a
        // single pixel is left out too, and readTile shows black there.
        for (int y = 0; y < height; y += tileSize)
            for (int x = 0; x < width; x += tileSize)
                if (Tile& tile = tiles[size_t(y / tileSize) * size_t(across) + size_t(x / tileSize)];
                    tile.count)
                    write(tile, x, y);
    }

private:
    static constexpr int tileSize = 128;

    struct Tile {
        std::vector<Color> colors, alphas;
        int count = 0;
        bool written = false;
    };

    // The width or height of the tile that holds pixel i: for i = 130 and size 200 it is min(128,
    // 200 - 128) = 72.
    static int getExtent(int i, int size) { return std::min(tileSize, size - i / tileSize * tileSize); }
    // setSize and setPixel have no result, so an exception has to carry a failure to write out
    // through the decoder.
    static void check(const ErrorCode& error) {
        if (error.error()) throw ImgErrorCode::write;
    }
    // x and y are the tile's top left pixel. The tile must hold pixels, as the address of the
    // first one is taken.
    void write(Tile& tile, int x, int y) {
        const int w = getExtent(x, width), h = getExtent(y, height);
        check(file.writeTile(&tile.colors[0].r, channelRGBColor, x, y, w, h, 0, 0));
        check(file.writeTile(&tile.alphas[0].r, channelAlphaElement, x, y, w, h, 0, 0));
        // Frees the memory and sets the count to 0. The mark has to follow, or it would be lost.
        tile = Tile();
        tile.written = true;
    }

    RIFile& file;
    ProgressCallback* progress;
    RGBChannelCallback color;
    AlphaChannelCallback alpha;
    int width = 0, height = 0, across = 0;
    bool isTransparent = false; // some pixels are
    std::vector<Tile> tiles;
};

// The file may be somebody's only copy of a render. So the smaller levels are added to a copy, which takes
// its place when it is whole.
ErrorCode addSmallerLevels(const char* path, ResourceManager* resources, ThreadManager* threads,
                           ProgressCallback* progress, const ColorCurve* curve) {
    // NewFile is made inside, so that its own failure is caught as well.
    const ErrorCode error = catchImgErrors([&] {
        NewFile place(path);
        if (!copyFileByBlocks(path, place.path()) ||
            !KLImgLevels::addTo(place.path(), resources, threads, progress, curve))
            throw ImgErrorCode::write;
        place.replace();
    });
    // Whatever went wrong, the caller gets the code that klimg_buffer.h names for a file that
    // can't be made.
    return error.error() ? imgError(ImgErrorCode::write) : error;
}

class KLImgBmpBuffer final : public BmpFloatBuf {
public:
    KLImgBmpBuffer(ResourceManager* resources, ThreadManager* threads)
        : resources(resources), threads(threads), image(resources, threads) {}

    void freeMem() override { image.close(); }
    ErrorCode setPixels(const void*, int, int, int) override { return {}; }

    ErrorCode load(const char* fileName, const char* layer, const char* alpha, ProgressCallback* callback,
                   int) override {
        image.close();
        // Set before opening, as the curve is applied when tiles are read.
        image.curve = curve;
        image.olderLevels = false;
        // Names the file that gets opened. convertToKLImg puts the copy's name here, so
        // initFiltering adds levels to the copy and not to the image.
        path = fileName;
        if (!isKLImgFileName(fileName)) {
            ErrorCode result =
                convertToKLImg(fileName, layer, alpha, resources, threads, callback, curve, path);
            if (result.error()) return result;
        }
        return image.open(path.c_str(), callback);
    }

    bool isLoadedOnDemand() override { return true; }
    void alphaFromLuminance() override {}
    // Tries the levels in the file, then new ones written through a copy of it, then older ones. A
    // count of 0 means that nothing is loaded.
    void initFiltering(int on) override {
        if (!on || image.count() != 1 || image.openSmallerLevels()) return;
        const ErrorCode error = addSmallerLevels(path.c_str(), resources, threads, nullptr, curve);
        // Another file stands at `path` now, so its table of tags has to be read anew.
        if (!error.error() && !image.open(path.c_str(), nullptr).error() && image.openSmallerLevels()) return;
        // New levels can't be had, for instance where nothing can be written. Older ones hold the
        // file's own numbers instead of light, so with this flag readTile applies the curve to
        // them too. If there are none either, the full image has to do.
        image.olderLevels = true;
        image.openSmallerLevels();
    }

    AColor getNearestColor(const float uv[2], int tiling) override {
        if (!image.count()) return noImage;
        PixelAxis x, y;
        // No offset, as the pixel under the point is wanted: u = 0.257 in a width of 100 gives
        // pixel 25.
        if (!locate(uv, 0, tiling, 0, x, y)) return {};
        return toAColor(
            TiledImage<AColorBmp>::Lookup(image.tiles, uv).get(x.index(x.first), y.index(y.first), 0));
    }
    AColor getInterpolatedColor(const float uv[2], int tiling, bool alone) override {
        if (!image.count()) return noImage;
        TiledImage<AColorBmp>::Lookup lookup(image.tiles, uv);
        return toAColor(sample(lookup, uv, 0, tiling, alone));
    }
    AColor getFilteredColor(const float uv[2], const float size[2], int tiling, bool alone) override {
        if (image.count() < 2) return getInterpolatedColor(uv, tiling, alone);
        // The geometric mean of the footprint's two sides, in pixels of the full image.
        const float pixels = std::sqrt(size[0] * float(getWidth()) * size[1] * float(getHeight()));
        // A pixel of level n is about 2^n pixels wide. A footprint of 6 gives level 2 and a share
        // of 6 / 4 - 1 = 0.5, so levels 2 and 3 are mixed by halves. With just 3 levels, level
        // stops at 1 and the share 6 / 2 - 1 = 2 is cut to 1, which shows the last level alone.
        // NaN ends up at level 0.
        const int level = pixels > 1 ? std::min(std::ilogb(pixels), image.count() - 2) : 0;
        const float next = pixels > 1 ? std::min(std::ldexp(pixels, -level) - 1, 1.0f) : 0;
        TiledImage<AColorBmp>::Lookup lookup(image.tiles, uv);
        Color4 color = sample(lookup, uv, level, tiling, alone);
        if (next > 0)
            color = mixLevels(color, sample(lookup, uv, level + 1, tiling, alone), next,
                              image.isStraight() && !alone);
        return toAColor(color);
    }

    // x and y must lie inside the image: they are neither wrapped nor clamped here.
    AColor getPixel(int x, int y) override {
        if (!image.count()) return {};
        const float any[2] = {};
        return toAColor(TiledImage<AColorBmp>::Lookup(image.tiles, any).get(x, y, 0));
    }

    void setSize(int, int) override {}
    int getWidth() override { return image.getWidth(); }
    int getHeight() override { return image.getHeight(); }
    float getColorDivisor() override { return 1; }
    void getColorRange(AColor& smallest, AColor& largest) override {
        // The true range is unknown, as tiles are read only when they are needed.
        smallest = AColor();
        largest = AColor(1, 1, 1, 1);
    }
    AlphaKind getAlphaKind() override { return image.getAlphaKind(); }

private:
    static constexpr AColor noImage = AColor(0, 0, 0, noImageAlpha);

    // The pixel `offset` pixels to the left of a point and above it. False outside an axis that doesn't
    // repeat.
    bool locate(const float uv[2], int level, int tiling, double offset, PixelAxis& x, PixelAxis& y) {
        // otherAxisOnly is the tiling that repeats the other axis but not this one.
        const auto place = [&](PixelAxis& axis, double position, int otherAxisOnly) {
            // False for NaN too. The bound keeps the numbers for floorToInt within an int.
            if (!(std::fabs(position) * axis.size < 1e9)) return false;
            const bool wraps = tiling != tileNone && tiling != otherAxisOnly;
            // -0.25 becomes 0.75.
            if (wraps) position -= floorToInt(position);
            axis.place(position * axis.size - offset);
            // One pixel beyond the border is let through, since a point in the outer half of the
            // first pixel has first = -1 when the offset is 0.5. index() then takes the border
            // pixel again.
            return wraps || (axis.first >= -1 && axis.first <= axis.size);
        };
        const TiledLevelSize& size = image.getSize(level);
        x = {size.width, tiling == tileBoth || tiling == tileU};
        y = {size.height, tiling == tileBoth || tiling == tileV};
        // v grows upwards, but rows count from the top.
        return place(x, uv[0], tileV) && place(y, 1 - double(uv[1]), tileU);
    }
    // The offset of 0.5 puts the pixels' centres on whole numbers: u = 0.5 in a width of 3 gives
    // 1.5 - 0.5 = 1, the middle pixel with fraction 0. With `alone`, colours are mixed without
    // regard to alpha.
    Color4 sample(TiledImage<AColorBmp>::Lookup& lookup, const float uv[2], int level, int tiling,
                  bool alone) {
        PixelAxis x, y;
        if (!locate(uv, level, tiling, 0.5, x, y)) return Color4{};
        const int place = image.getPlace(level, alone);
        return interpolate(filterBilinear, x, y, image.isStraight() && !alone,
                           [&](int i, int j) { return lookup.get(i, j, place); });
    }

    ResourceManager* const resources;
    ThreadManager* const threads;
    std::string path;
    KLImgLevels image;
};

// Makes a part of a file name from a layer's name. That may hold any characters, so all but letters and
// digits are written as codes.
std::string toFileName(const char* name) {
    std::string result;
    for (const char* c = name; c && *c; c++)
        if (std::isalnum(static_cast<unsigned char>(*c))) {
            result += *c;
        } else {
            // A slash becomes %2f, so a layer's name can't lead into another folder. The percent
            // sign itself becomes %25, so different names stay different.
            char code[8];
            std::snprintf(code, sizeof code, "%%%02x", static_cast<unsigned char>(*c));
            result += code;
        }
    // The layer "a b" gives ".a%20b". A null or empty name adds nothing, not even the dot.
    return result.empty() ? result : "." + result;
}

// Which file a copy was made from: its size and its time of change. None: the file has gone.
std::optional<RIFile::TagParams> identify(const char* source) {
    const std::string path = platform::nativePath(source);
    std::error_code gone;
    const uint64_t size = fs::file_size(path, gone);
    if (gone) return {};
    const auto time = uint64_t(fs::last_write_time(path, gone).time_since_epoch().count());
    // Each number is split into two halves of 32 bits. They are compared only for equality, so the
    // unit and the start of the time don't matter.
    return RIFile::TagParams{int32_t(size), int32_t(size >> 32), int32_t(time), int32_t(time >> 32)};
}

// Another file may have taken the source's place, an older one too. Copies by other programs don't name
// their source: they count if they are no older, and whole. Without its source a copy is all there is.
bool isUpToDate(const std::string& copy, const char* fileName,
                const std::optional<RIFile::TagParams>& source) {
    RIFile file;
    // A copy that can't be read counts as out of date, so it is made again.
    if (!fs::exists(copy) || file.Open(copy.c_str()).error() || file.ReadInfoTags()) return false;
    if (!source) return true;
    if (const INFOTAG* tag = file.getTagInfo(file.findTag(tagSource, 0))) return tag->tag.p == *source;
    std::error_code gone;
    if (fs::last_write_time(copy, gone) < fs::last_write_time(platform::nativePath(fileName), gone))
        return false;
    // No resources or threads are needed, as no pixels are read here.
    KLImgLevels image(nullptr, nullptr);
    return !image.open(copy.c_str(), nullptr).error() && image.isWhole();
}

} // namespace

std::unique_ptr<BmpFloatBuf> newKLImgBmpBuffer(ResourceManager* resources, ThreadManager* threads) {
    return std::make_unique<KLImgBmpBuffer>(resources, threads);
}

// path is set before anything can fail, and fileName is read after that, so fileName must not
// point into path.
ErrorCode convertToKLImg(const char* fileName, const char* layer, const char* alpha,
                         ResourceManager* resources, ThreadManager* threads, ProgressCallback* progress,
                         const ColorCurve* curve, std::string& path) {
    path = platform::nativePath(fileName) + toFileName(layer) + toFileName(alpha) + ".klimg";
    // Taken before the image is decoded. If the image changes meanwhile, the copy names the former
    // state, and the next call converts again.
    const std::optional<RIFile::TagParams> source = identify(fileName);
    if (isUpToDate(path, fileName, source)) {
        KLImgLevels copy(resources, threads);
        copy.curve = curve;
        const bool isWhole = !copy.open(path.c_str(), nullptr).error() && copy.openSmallerLevels();
        // The copy is current but lacks smaller levels, so these are added without decoding the
        // image again.
        return isWhole ? ErrorCode() : addSmallerLevels(path.c_str(), resources, threads, progress, curve);
    }
    IMGINFO header;
    // Some files load although their header has no description, such as PNG with a palette.
    const ErrorCode ofHeader = LoadImageHeader(fileName, &header);
    // Leaves before a file is made and with the loader's own error, so that a missing image isn't
    // reported as ImgErrorCode::write.
    if (ofHeader.error() && ofHeader.getErrorCode() != int(ImgErrorCode::unsupported)) return ofHeader;

    return catchImgErrors([&] {
        // A pointer, so that NewFile can be made in an inner function, where each of its errors
        // becomes ImgErrorCode::write, and still live on after it.
        std::unique_ptr<NewFile> place;
        if (catchImgErrors([&] { place = std::make_unique<NewFile>(path.c_str()); }).error())
            throw ImgErrorCode::write;
        RIFile file;
        if (file.Create(place->path()).error() || file.WriteHeader(0).error()) throw ImgErrorCode::write;
        TilesBuffer tiles(file, progress);
        IMGINFO info;
        if (ErrorCode error = LoadImageFile(fileName, layer, alpha, &tiles, &info); error.error())
            throw error;
        if (source && file.WriteTagHeader(tagSource, 0, *source).error()) throw ImgErrorCode::write;
        // Waits for the last pixel, and for info, which names the kind of alpha.
        tiles.finish(info);
        // addTo opens the file again by its name, so it has to be closed first.
        if (file.Close().error() || !KLImgLevels::addTo(place->path(), resources, threads, progress, curve))
            throw ImgErrorCode::write;
        place->replace();
    });
}

} // namespace KUtils
