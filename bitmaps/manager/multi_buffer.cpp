/*
 * Answers lookups into a set of images behind one name: it picks the tile from the coordinates and
 * the token values, and asks the manager for it the first time. load(), alphaFromLuminance and
 * initFiltering read no pixels but note what each tile is to get, so they belong before the first
 * lookup. Lookups then go through getTile, which finds a handle in a sparse table or leaves it to
 * loadTile. Each handle in the table is one reference, which freeMem gives back.
 */
#include "bitmaps/manager/multi_buffer.h"

#include "bitmaps/buffers/color_curve.h"
#include "bitmaps/manager/asset_search.h"
#include "bitmaps/manager/bitmap_manager.h"
#include "bitmaps/manager/tile_names.h"
#include "imageio/files/image_files.h"

#include <kelo/texture.h>

#include <atomic>
#include <cmath>
#include <vector>

namespace KUtils {

namespace {

// An array that takes memory only for the blocks in use. Any thread may ask for any element, and none ever
// moves.
template<class T, int blockSize, int blockCount> class GrowingArray {
public:
    static constexpr int size = blockSize * blockCount;

    GrowingArray() = default;
    ~GrowingArray() { clear(); }
    GrowingArray(const GrowingArray&) = delete;

    // i must lie in 0 to size - 1, as nothing checks it. With blocks of 10, element 25 is item 5
    // of block 2.
    T& operator[](int i) {
        std::atomic<T*>& block = blocks[i / blockSize];
        T* items = block.load(std::memory_order_acquire);
        if (!items) {
            // The empty brackets zero the items, so new tiles begin as null. If another thread
            // puts in its block first, the exchange fails and writes that block to `items`, and
            // `fresh` frees its own.
            std::unique_ptr<T[]> fresh(new T[blockSize]());
            if (block.compare_exchange_strong(items, fresh.get())) items = fresh.release();
        }
        return items[i % blockSize];
    }
    // Passes over blocks that were never asked for, where operator[] would make them.
    template<class Action> void forEach(const Action& action) {
        for (auto& block : blocks)
            for (int i = 0; block && i < blockSize; i++) action(block.load()[i]);
    }
    // Ends every reference that operator[] gave out, so no lookup may be running. The array can be
    // filled again afterwards.
    void clear() {
        for (auto& block : blocks) delete[] block.exchange(nullptr);
    }

private:
    std::atomic<T*> blocks[blockCount] = {};
};

class DefMultiBuffer final : public MultiBuffer {
public:
    DefMultiBuffer(const std::string& name, ResourceManager* resources, ThreadManager* threads,
                   BmpManager& manager, AssetResolver* resolver)
        : name(name),
          kind(getTileNameKind(name, &tokens)),
          resources(resources),
          threads(threads),
          manager(manager),
          resolver(resolver) {}
    ~DefMultiBuffer() override { freeMem(); }

    // Tiles that were not looked up are null in a used row, which the manager ignores. The next
    // lookup loads anew.
    void freeMem() override {
        tables.forEach([this](Tables& some) {
            some.forEach([this](Table& table) {
                table.forEach(
                    [this](std::atomic<BitmapHandle*>& tile) { manager.releaseBitmapHandle(tile); });
            });
        });
        tables.clear();
    }
    ErrorCode setPixels(const void*, int, int, int) override { return imgError(ImgErrorCode::format); }
    ErrorCode load(const char* fileName, const char*, const char*, ProgressCallback* callback,
                   int windows) override {
        name = fileName;
        // Kept for the tiles that load during later lookups, so it must live as long as those.
        progress = callback;
        useWindows = windows;
        alphaKind = findAlphaKind();
        return {};
    }
    bool isLoadedOnDemand() override { return onDemand; }
    void alphaFromLuminance() override { useLuminanceAlpha = 1; }
    // The handle passes 0 or 1, which as a kind of buffer means bufferUnfiltered or bufferMipMap
    // for each tile.
    void initFiltering(int on) override { bufferKind = on; }

    // Without a context there are no token values, so the name's tokens stay unexpanded and only
    // tile (0, 0) is used.
    AColor getNearestColor(const float uv[2], int) override {
        BmpFloatBuf* tile = getTile(0, 0, 0, nullptr);
        return tile ? tile->getNearestColor(uv, tileNone) : AColor();
    }
    AColor getInterpolatedColor(const float uv[2], int, bool alone) override {
        BmpFloatBuf* tile = getTile(0, 0, 0, nullptr);
        return tile ? tile->getInterpolatedColor(uv, tileNone, alone) : AColor();
    }
    AColor getFilteredColor(const float uv[2], const float size[2], int, bool alone) override {
        BmpFloatBuf* tile = getTile(0, 0, 0, nullptr);
        return tile ? tile->getFilteredColor(uv, size, tileNone, alone) : AColor();
    }
    void setSize(int, int) override {}
    int getWidth() override { return 0; }
    int getHeight() override { return 0; }
    float getColorDivisor() override { return 1; }
    void getColorRange(AColor& smallest, AColor& largest) override {
        smallest = AColor();
        largest = AColor(1, 1, 1, 1);
    }

    AlphaKind getAlphaKind() override { return alphaKind; }

    AColor getFilteredColorAt(const float uv[2], const float size[2], TileLookupContext& context,
                              bool alone) override {
        return lookUp(uv, context, [&](BmpFloatBuf& tile, const float* inTile, int tiling) {
            return tile.getFilteredColor(inTile, size, tiling, alone);
        });
    }
    AColor getNearestColorAt(const float uv[2], TileLookupContext& context) override {
        return lookUp(uv, context, [](BmpFloatBuf& tile, const float* inTile, int tiling) {
            return tile.getNearestColor(inTile, tiling);
        });
    }
    AColor getInterpolatedColorAt(const float uv[2], TileLookupContext& context, bool alone) override {
        return lookUp(uv, context, [alone](BmpFloatBuf& tile, const float* inTile, int tiling) {
            return tile.getInterpolatedColor(inTile, tiling, alone);
        });
    }

private:
    // The images may be of either kind, and are not known before somebody looks at them. So all colours are
    // made straight, unless the first image has an alpha of which nobody knows what it means.
    AlphaKind findAlphaKind() const {
        std::string first = expandTileName(name, kind, 0, 0);
        IMGINFO header;
        // With tokens the first name is not known yet. The header is read only if the file is
        // found and may be read, and an even number of channels, such as 2 or 4, means that there
        // is an alpha.
        const bool isUndefined = tokens.empty() && reportMissingAsset(first, nullptr, resolver, false) &&
                                 mayReadAsset(first) && !LoadImageHeader(first.c_str(), &header).error() &&
                                 header.alphaKind == AlphaKind::unknown && header.channels % 2 == 0;
        return isUndefined ? AlphaKind::unknown : AlphaKind::straight;
    }

    // Rows of 10 tiles take memory together: tile (3, 2) is element 3 + 10 * 2 = 23, item 3 of
    // block 2.
    static constexpr int across = 10, down = 2001;
    // the tiles for one set of token values
    using Table = GrowingArray<std::atomic<BitmapHandle*>, across, down>;
    using Tables = GrowingArray<Table, 1, 1024>;

    template<class Look> AColor lookUp(const float uv[2], TileLookupContext& context, const Look& look) {
        float inTile[2] = {uv[0], uv[1]}, tile[2] = {};
        if (kind & tilesOfAnyKind) {
            context.getTexCoord(tile);
            // Coordinate 1.25 lies in tile 1 at 0.25. Coordinate 1 lies in tile 0, at 1 - edge. 0
            // is an exception, as its ceiling less 1 would be -1; negative coordinates do get such
            // a number, and getTile refuses them.
            for (int i = 0; i < 2; i++) {
                // The edge between two tiles belongs to the first of them: mostly there is no other.
                tile[i] = tile[i] == 0 ? 0 : std::ceil(tile[i]) - 1;
                constexpr float edge = 1e-6f; // a point on the edge shows the pixel inside of it
                inTile[i] = std::clamp(inTile[i] - tile[i], edge, 1 - edge);
            }
        }
        const int key = tokens.empty() ? 0 : context.getTokenSetKey();
        BmpFloatBuf* buffer = getTile(tile[0], tile[1], key, &context);
        if (!buffer || !buffer->getWidth()) {
            context.tileMissing(0);
            return {};
        }
        // A numbered tile isn't repeated, since its neighbours are other images.
        AColor color = look(*buffer, inTile, kind & tilesOfAnyKind ? int(tileNone) : context.getTileMode());
        const bool isTransparent = color.alpha > 0 && color.alpha < opaqueAlpha;
        // A multiplied 0.25 under alpha 0.5 becomes 0.5. Alpha 0 cannot be divided by, and opaque
        // colours are the same either way.
        if (isTransparent && alphaKind == AlphaKind::straight &&
            buffer->getAlphaKind() == AlphaKind::multiplied)
            color.color /= color.alpha;
        return color;
    }

    // Null outside the numbered tiles.
    BmpFloatBuf* getTile(float u, float v, int key, TileLookupContext* context) {
        // Written as a negation so that NaN is refused too, before anything is cast to int. Keys
        // end below 1024 * 1024; a negative one uses the table of key 0.
        if (!(u >= 0 && u < across && v >= 0 && v < down) || key >= decltype(tables)::size * Tables::size)
            return nullptr;
        key = std::max(key, 0);
        std::atomic<BitmapHandle*>& tile =
            tables[key / Tables::size][key % Tables::size][int(u) + across * int(v)];
        BitmapHandle* handle = tile.load(std::memory_order_acquire);
        return manager.getBitmapBuffer(handle ? handle : loadTile(tile, int(u), int(v), context));
    }

    // Several threads may come here with the same tile: the manager loads it for the first of them.
    BitmapHandle* loadTile(std::atomic<BitmapHandle*>& tile, int u, int v, TileLookupContext* context) {
        std::string path = expandTileName(name, kind, u, v);
        if (context)
            path = expandUserTokens(path, tokens,
                                    [&](const char* token) { return context->getTokenValue(token); });
        reportMissingAsset(path, progress, resolver, manager.getAbortOnMissingAsset());
        BitmapLoadParams params;
        params.fileName = path.c_str();
        params.bufferKind = bufferKind;
        params.useWindows = useWindows;
        params.useLuminanceAlpha = useLuminanceAlpha;
        if (curve) {
            params.colorSpace = curve->space;
            params.gamma = curve->gamma;
        }
        BitmapHandle* handle = manager.getBitmapHandle(&params);
        // The error is not looked at: the handle is stored all the same, so a bad tile is not
        // tried again at each lookup.
        manager.loadBitmap(handle, resources, threads, progress);
        BmpFloatBuf* buffer = manager.getBitmapBuffer(handle);
        if (buffer && buffer->isLoadedOnDemand()) onDemand = true;

        BitmapHandle* other = nullptr;
        // Only a handle whose load has been tried is published, so whoever finds one need not
        // wait. A thread that comes second gives back its own reference, and `other` then holds
        // the first one's handle.
        if (tile.compare_exchange_strong(other, handle)) return handle;
        manager.releaseBitmapHandle(handle);
        return other;
    }

    std::string name;
    // Stands before `kind`, whose initializer fills it.
    std::vector<std::string> tokens;
    const int kind;
    ResourceManager* const resources;
    ThreadManager* const threads;
    BmpManager& manager;
    AssetResolver* const resolver;
    ProgressCallback* progress = nullptr;
    int bufferKind = 0, useWindows = 1, useLuminanceAlpha = 0;
    AlphaKind alphaKind = AlphaKind::straight; // of the colours that lookups give
    std::atomic<bool> onDemand = false;
    GrowingArray<Tables, 1, 1024> tables;
};

} // namespace

std::unique_ptr<MultiBuffer> newMultiBuffer(const std::string& name, ResourceManager* resources,
                                            ThreadManager* threads, BmpManager& manager,
                                            AssetResolver* resolver) {
    return std::make_unique<DefMultiBuffer>(name, resources, threads, manager, resolver);
}

} // namespace KUtils
