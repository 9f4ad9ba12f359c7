/*
 * Gives the colours of a texture from one of two stores: an image held whole in memory with its
 * smaller levels, or the tiles of a file that are read on demand. load picks the store from what
 * it learns on opening the file; for tiles, initFiltering must follow before lookups find colours.
 * A lookup turns (u, v) into a place in the image, takes pixels through a function that hides
 * which store they come from, and mixes them by the chosen filter. The sizes of the levels are
 * kept apart from both stores, so the same arithmetic serves either.
 */
#include "bitmaps/buffers/tiled_buffer.h"

#include "bitmaps/buffers/filters.h"
#include "bitmaps/buffers/mip_levels.h"
#include "bitmaps/buffers/tiled_image.h"
#include "imageio/codec/tile_loaders.h"

namespace KUtils {

namespace {

template<class T> class MipMapTiledBuf : public MipMapBmpFloatBuf {
public:
    using OpenTileFile = ErrorCode (*)(const char* fileName, MipMapTileLoaderParams*);

    MipMapTiledBuf(ResourceManager* resources, ThreadManager* threads,
                   std::unique_ptr<MipMapTileLoaderParams> loader, OpenTileFile openTileFile)
        : openTileFile(openTileFile),
          threads(threads),
          loader(std::move(loader)),
          tiles(resources, threads) {}

    // The tiles go first, because their reader uses the loader whose file is closed next. With no
    // sizes left, width and height are 0 and interpolated lookups return an empty colour.
    void freeMem() override {
        tiles.clear();
        levels.clear();
        loader->closeFile();
        sizes.clear();
    }

    ErrorCode setPixels(const void*, int, int, int) override { return imgError(ImgErrorCode::format); }

    ErrorCode load(const char* name, const char*, const char*, ProgressCallback* progress,
                   int useWindows) override {
        // Drops what an earlier load left, so one buffer can load again. The layer and alpha names
        // are ignored.
        freeMem();
        fileName = name;
        // Points into the member, not into the caller's string, which may be gone when tiles are
        // read later.
        loader->fileName = fileName.c_str();
        ErrorCode result = openTileFile(name, loader.get());
        IMGINFO info = *loader;
        // An untiled file is decoded here, with the curve. Of a tiled file no pixels are read yet;
        // its curve is handed to the tiles in initFiltering.
        if (!result.error() && !loader->tiled)
            result = loadImage(levels.image, info, name, nullptr, nullptr, progress, curve);
        if (result.error()) {
            freeMem();
            return result;
        }
        // A tiled file gets one entry, its finest level, which is enough for getWidth and
        // getHeight. initFiltering takes a single entry as the sign that the tiles may still have
        // to be opened.
        if (loader->tiled)
            sizes.add(loader->getLevel(0).width, loader->getLevel(0).height);
        else
            resetLevels();
        windows = ImageWindows(info, useWindows);
        return result;
    }

    bool isLoadedOnDemand() override { return loader->tiled; }
    void alphaFromLuminance() override { takeAlphaFromLuminance(levels.image, threads); }

    void initFiltering(int) override {
        // The image is in memory: its levels are planned anew, and sizes must follow or lookups
        // would not know the new levels.
        if (!loader->tiled || !levels.image.isEmpty()) {
            levels.plan();
            sizes = levels.getSizes();
            return;
        }
        // No entry means that nothing is loaded; several mean that an earlier call has opened the
        // levels.
        if (sizes.count() != 1) return;
        LevelSizes planned;
        planned.plan(getWidth(), getHeight(), loader->roundUp);
        sizes.clear();
        std::vector<TiledLevelSize> tiled;
        // Stops at the shorter of the plan and the file: with 11 levels planned and 9 in the file,
        // 9 are opened. Their sizes come from the file, since its tiles are laid out by them.
        for (int i = 0; i < std::min(planned.count(), loader->levelCount()); i++) {
            const auto& level = loader->getLevel(i);
            sizes.add(level.width, level.height);
            tiled.push_back({level.width, level.height, loader->tileWidth, loader->tileHeight});
        }
        tiles.code = {curve, loader->alphaKind == AlphaKind::multiplied};
        // The function keeps this pointer, so the buffer must stay in place while tiles are open.
        // It may run on several threads at once, and loadTile of the loader has to cope with that.
        tiles.open(tiled, [this](int x, int y, int level, ImgBuffer& buffer) {
            return !loader->loadTile(x, y, level, &buffer).error();
        });
    }

    AColor getNearestColor(const float uv[2], int tiling) override {
        int x, y;
        if (!windows.toPixel(uv, tiling != tileNone, x, y)) return {};
        return withLevels(uv, isStraight(), [&](const auto& fetch) { return fetch(x, y, 0); });
    }
    AColor getInterpolatedColor(const float uv[2], int tiling, bool alone) override {
        double u, v;
        if (!sizes.count() || !windows.toUnit(uv, tiling != tileNone, u, v)) return {};
        // With straight alpha, the mean of colours has to take account of alpha; a mask must not
        // influence it, so alone turns this off.
        const bool straight = isStraight() && !alone;
        return withLevels(uv, straight,
                          [&](const auto& fetch) { return sample(fetch, 0, u, v, tiling, straight); });
    }
    AColor getFilteredColor(const float uv[2], const float size[2], int tiling, bool alone) override {
        if (sizes.count() < 2) return getInterpolatedColor(uv, tiling, alone);
        double u, v;
        if (!windows.toUnit(uv, tiling != tileNone, u, v)) return {};
        // The area of the lookup in pixels of the finest level. A size of (0.01, 0.02) on 1000 by
        // 500 pixels gives 10 * 10 = 100. Multiplying as floats keeps large images from
        // overflowing an int.
        const LevelChoice choice(size[0] * float(getWidth()) * size[1] * float(getHeight()), sizes.count());
        const bool straight = isStraight() && !alone;
        return withLevels(uv, straight, [&](const auto& fetch) {
            Color4 color = sample(fetch, choice.level, u, v, tiling, straight);
            // next is the share of the coarser level. At 0 the finer level alone decides, and the
            // second sample is saved.
            if (choice.next > 0)
                color = mixLevels(color, sample(fetch, choice.level + 1, u, v, tiling, straight), choice.next,
                                  straight);
            return color;
        });
    }

    void setSize(int width, int height) override {
        // The same size keeps the pixels that are there; another size discards them.
        if (width == getWidth() && height == getHeight()) return;
        freeMem();
        levels.image.allocate(width, height);
        // Pixels now come from memory. Left set, this would make isLoadedOnDemand give a wrong
        // answer.
        loader->tiled = 0;
        resetLevels();
        windows = ImageWindows(width, height);
    }
    int getWidth() override { return sizes.count() ? sizes.widths[0] : 0; }
    int getHeight() override { return sizes.count() ? sizes.heights[0] : 0; }
    float getColorDivisor() override { return 1; }
    void getColorRange(AColor& smallest, AColor& largest) override {
        smallest = levels.image.isEmpty() ? loader->minimum : toAColor(levels.image.smallest);
        largest = levels.image.isEmpty() ? loader->maximum : toAColor(levels.image.largest);
    }

    // Which pixels of a tiled file are transparent is known only when they are read.
    AlphaKind getAlphaKind() final {
        return levels.image.isEmpty() ? loader->alphaKind : levels.image.getAlphaKind();
    }

    AColor getPixel(int x, int y) override { return getLevelPixel(x, y, 0); }

    int getNumLevels() override { return sizes.count(); }
    const int* getLevelPixelCounts() override { return sizes.pixelCounts.data(); }
    const int* getLevelWidths() override { return sizes.widths.data(); }
    const int* getLevelHeights() override { return sizes.heights.data(); }
    AColor getLevelPixel(int x, int y, int level) override {
        // Only the level is checked here; x and y must lie within it.
        if (level < 0 || level >= sizes.count()) return {};
        // For tiles, (0, 0) hashes to 0, so a read through here always reports its tile as in use.
        const float any[2] = {};
        return withLevels(any, isStraight(), [&](const auto& fetch) { return fetch(x, y, level); });
    }
    void setFilterType(int type) override {
        // filterAsUsual means bilinear for this buffer. The override is applied here as well as to
        // the initial value, so it holds whether or not a type is set.
        filter = getTexFilteringOverride(type == filterAsUsual ? filterBilinear : type);
    }

private:
    bool isStraight() { return getAlphaKind() == AlphaKind::straight; }
    void resetLevels() {
        levels.reset();
        sizes = levels.getSizes();
    }

    // Calls look with a function that gives pixels (x, y, level).
    template<class Look> AColor withLevels(const float uv[2], bool straight, const Look& look) {
        // A filled image wins over tiles. If neither is there, as between load and initFiltering
        // of a tiled file, the colour is empty.
        if (!levels.image.isEmpty())
            return toAColor(look(
                [&](int x, int y, int level) { return levels.get(level, straight, threads).get(x, y); }));
        if (!tiles.count()) return {};
        // One Lookup serves all pixels that look asks for, even from two levels, so the access to
        // the resource manager begins and ends once.
        typename TiledImage<T>::Lookup lookup(tiles, uv);
        return toAColor(look([&lookup](int x, int y, int level) { return lookup.get(x, y, level); }));
    }

    template<class Fetch>
    Color4 sample(const Fetch& fetch, int level, double u, double v, int tiling, bool straight) {
        PixelAxis x{sizes.widths[size_t(level)], tiling != tileNone},
            y{sizes.heights[size_t(level)], tiling != tileNone};
        // Any tiling wraps both coordinates at this step, even when only one axis repeats.
        x.locate(u, x.repeats);
        y.locate(v, y.repeats);
        if (filter != filterBicubic && filter != filterBiquadratic) {
            // Now the axes part: with tileU, a bilinear sample at the right border mixes in pixels
            // from the left one, while at the top it does not reach round to the bottom. Bicubic
            // and biquadratic filters keep both axes repeating under any tiling but tileNone.
            x.repeats = tiling == tileBoth || tiling == tileU;
            y.repeats = tiling == tileBoth || tiling == tileV;
        }
        return interpolate(filter, x, y, straight, [&](int i, int j) { return fetch(i, j, level); });
    }

    const OpenTileFile openTileFile;
    ThreadManager* const threads;
    std::string fileName;
    // Declared before tiles and so destroyed after them, because their reader uses it.
    const std::unique_ptr<MipMapTileLoaderParams> loader;
    MipLevels<T> levels; // if the image is in memory
    TiledImage<T> tiles; // if it stays in its file
    LevelSizes sizes;    // in both cases
    ImageWindows windows;
    int filter = getTexFilteringOverride(filterBilinear);
};

} // namespace

template<class T>
std::unique_ptr<MipMapBmpFloatBuf> newMipMapTIFBuf(ResourceManager* resources, ThreadManager* threads) {
    // The loader and the function that opens the file must belong to the same format.
    return std::make_unique<MipMapTiledBuf<T>>(resources, threads, std::make_unique<TIFTileLoaderParams>(),
                                               LoadTIFTileHeader);
}
template<class T>
std::unique_ptr<MipMapBmpFloatBuf> newMipMapEXRBuf(ResourceManager* resources, ThreadManager* threads) {
    return std::make_unique<MipMapTiledBuf<T>>(resources, threads, std::make_unique<EXRTileLoaderParams>(),
                                               LoadEXRTileHeader);
}

// The templates are defined in this source file, so a pixel type that callers use needs its line
// here; without one the program does not link.
template std::unique_ptr<MipMapBmpFloatBuf> newMipMapTIFBuf<AColorBmp>(ResourceManager*, ThreadManager*);
template std::unique_ptr<MipMapBmpFloatBuf> newMipMapTIFBuf<RGB32Bmp>(ResourceManager*, ThreadManager*);
template std::unique_ptr<MipMapBmpFloatBuf> newMipMapTIFBuf<RGB24Bmp>(ResourceManager*, ThreadManager*);
template std::unique_ptr<MipMapBmpFloatBuf> newMipMapEXRBuf<HalfBmp>(ResourceManager*, ThreadManager*);
template std::unique_ptr<MipMapBmpFloatBuf> newMipMapEXRBuf<AColorBmp>(ResourceManager*, ThreadManager*);

} // namespace KUtils
