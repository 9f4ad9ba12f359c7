/*
 * Keeps two layers of resources: a level, whose loading makes a table of empty tiles, and a tile,
 * whose loading reads its pixels. A Lookup opens an access to the resource manager, finds table
 * and pixels through atomic pointers without a lock, and asks the manager only for what is absent
 * or when it reports use. Pointers are published after what they point to is complete. open and
 * clear change the list of levels without a lock, so no Lookup may be alive during them.
 */
#pragma once

// The levels of an image that stays in its file: single tiles are read when somebody looks at them, and go
// again when the resource manager needs the memory.

#include "bitmaps/buffers/color_curve.h"
#include "imageio/codec/img_buffer.h"
#include "sdk/threads/thread_manager.h"

#include <kelo/resource.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>
#include <new>
#include <vector>

namespace KUtils {

struct TiledLevelSize {
    int width, height, tileWidth, tileHeight;

    // Rounds up, so a partly filled tile at the border counts: 1000 pixels in tiles of 64 give
    // 1063 / 64 = 16. The sum is made in 64 bits because it could overflow an int.
    int across() const { return int((int64_t(width) + tileWidth - 1) / tileWidth); }
    int down() const { return int((int64_t(height) + tileHeight - 1) / tileHeight); }
};

template<class T> class TiledImage {
    class Level;

public:
    // Stores the pixels of a tile at their place in the level; false leaves it black and transparent. Any
    // thread may call it, also for several tiles at once.
    using ReadTile = std::function<bool(int tileX, int tileY, int level, ImgBuffer&)>;

    // Without a resource manager, tiles stay in memory once they are read.
    TiledImage(ResourceManager* given, ThreadManager* threads) : resources(given), threads(threads) {
        if (given) return;
        ownResources = {newDefaultResourceManager(), deleteDefaultResourceManager};
        ownResources->init(0, 0, nullptr, nullptr);
        resources = ownResources.get();
    }
    // Levels must leave the manager before they are destroyed, above all a manager that others
    // share.
    ~TiledImage() { clear(); }
    TiledImage(const TiledImage&) = delete;

    void open(const std::vector<TiledLevelSize>& sizes, ReadTile reader) {
        clear();
        readTile = std::move(reader);
        for (const TiledLevelSize& size : sizes) {
            // The manager holds the address of a level, so each is allocated by itself and does
            // not move when the vector grows. Its index becomes its id, which the reader later
            // gets as the level.
            levels.push_back(std::make_unique<Level>(*this, size, int(levels.size())));
            resources->addResource(-1, levels.back().get(), nullptr);
        }
    }
    void clear() {
        for (const auto& level : levels) {
            // Unloading comes first, while the level is still registered; it also takes the
            // level's tiles out of the manager.
            level->free();
            resources->removeResource(-1, level.get());
        }
        levels.clear();
    }
    int count() const { return int(levels.size()); }
    PixelCode code; // of all levels

    // Reads pixels. Tiles that a Lookup has read stay in memory for as long as it lives.
    class Lookup {
    public:
        // One lookup in 64 tells the resource manager which tiles are in use. To tell it each time would cost
        // more than the lookups themselves.
        Lookup(TiledImage& image, const float uv[2])
            : image(image),
              thread(image.threads ? image.threads->getThreadIndex() : -1),
              tellsUse((std::bit_cast<uint32_t>(uv[0]) ^ std::bit_cast<uint32_t>(uv[1])) * 0x9E3779B1u >>
                           26 ==
                       0) {
            image.resources->beginAccess(thread);
        }
        ~Lookup() { image.resources->endAccess(thread); }
        Lookup(const Lookup&) = delete;

        // x and y must lie within the level, as nothing here checks them.
        Color4 get(int x, int y, int levelIndex) {
            Level& level = *image.levels[size_t(levelIndex)];
            Tile* tiles = level.tiles.load(std::memory_order_acquire);
            // The first lookup in a level has its table made. The pointer is read again
            // afterwards, and is still null if there was no memory.
            if (!tiles) {
                use(level);
                tiles = level.tiles;
                if (!tiles) return Color4{};
            }
            // With tiles of 64 by 64 and 16 across, pixel (130, 70) lies in tile (2, 1), entry 1 *
            // 16 + 2 = 18.
            const int tileX = level.columns.of(x), tileY = level.rows.of(y);
            Tile& tile = tiles[size_t(tileY) * size_t(level.across) + size_t(tileX)];
            const T* pixels = tile.pixels.load(std::memory_order_acquire);
            // A tile in memory normally costs no call to the manager. After a call the pointer
            // must be read again, since it may have been null before.
            if (!pixels || tellsUse) {
                use(tile);
                pixels = tile.pixels;
                if (!pixels) return Color4{};
            }
            // What remains is the place within the tile: (130, 70) becomes (2, 6), which is
            // element 6 * 64 + 2 = 386.
            x -= tileX * level.columns.size;
            y -= tileY * level.rows.size;
            // Tiles hold the values as the file's reader gave them; the code with the curve is
            // applied at each read.
            return image.code.read(pixels[size_t(y) * size_t(level.columns.size) + size_t(x)]);
        }

    private:
        void use(Resource& resource) {
            // Can be released at once: the access that the Lookup opened keeps the tile in memory
            // until it ends.
            image.resources->useResource(thread, &resource);
            image.resources->releaseResource(thread, &resource);
        }

        TiledImage& image;
        const int thread;
        const bool tellsUse;
    };

private:
    struct Tile final : Resource {
        ~Tile() { std::free(pixels); }
        int isManaged() override { return 1; }
        int64_t load(ResourceManager*, int, void*) override {
            return static_cast<Level*>(parent)->loadTile(*this);
        }
        int64_t unload(ResourceManager*, int, void*) override {
            // The exchange gives the pixels to one caller, so they are freed and counted once. A
            // tile without pixels returns 0 bytes.
            T* old = pixels.exchange(nullptr);
            std::free(old);
            return old ? static_cast<Level*>(parent)->tileBytes() : 0;
        }
        std::atomic<T*> pixels = nullptr;
    };

    // Finds the tile of a pixel along one axis.
    struct Tiling {
        // A power of two is divided by shifting, which is quicker for each pixel: 64 gives a shift
        // of 6. A size such as 48 gives -1 and is divided.
        explicit Tiling(int size)
            : size(size),
              shift(std::has_single_bit(unsigned(size)) ? std::countr_zero(unsigned(size)) : -1) {}
        int of(int i) const { return shift >= 0 ? i >> shift : i / size; }
        int size, shift;
    };

    class Level final : public Resource {
    public:
        Level(TiledImage& image, const TiledLevelSize& size, int index)
            : columns(size.tileWidth),
              rows(size.tileHeight),
              across(size.across()),
              image(image),
              count(int64_t(across) * size.down()) {
            id = uint32_t(index);
        }
        int isManaged() override { return 1; }
        int64_t load(ResourceManager* manager, int thread, void*) override {
            // The limit is there because loadTile turns the id of a tile into an int.
            std::unique_ptr<Tile[]> table(count <= INT32_MAX ? new (std::nothrow) Tile[size_t(count)]
                                                             : nullptr);
            if (!table) return 0; // transparent until it is tried again
            for (int64_t i = 0; i < count; i++) {
                // Parent and id must be set before the table is published below, since another
                // thread may then load a tile straight away.
                table[size_t(i)].parent = this;
                table[size_t(i)].id = uint32_t(i);
                manager->addResource(thread, &table[size_t(i)], nullptr);
            }
            tiles.store(table.release(), std::memory_order_release);
            return count * bytesPerEntry;
        }
        int64_t unload(ResourceManager* manager, int thread, void*) override {
            // Taking the table away first means that a second call finds null and returns 0.
            std::unique_ptr<Tile[]> table(tiles.exchange(nullptr));
            if (!table) return 0;
            int64_t bytes = count * bytesPerEntry;
            for (int64_t i = 0; i < count; i++) {
                // The pixels of tiles count too: 256 entries and three loaded tiles of 65536 bytes
                // make 8192 + 196608 = 204800 bytes. Each tile leaves the manager before the table
                // is deleted.
                bytes += table[size_t(i)].unload(manager, thread, nullptr);
                manager->removeResource(thread, &table[size_t(i)]);
            }
            return bytes;
        }
        // Here the manager has not asked for the unloading, so the bytes have to be subtracted
        // from its count by hand.
        void free() { image.resources->subMemUsage(unload(image.resources, -1, nullptr)); }

        int64_t tileBytes() const { return int64_t(columns.size) * rows.size * int64_t(sizeof(T)); }
        int64_t loadTile(Tile& tile) {
            // Zeroed, because the reader may leave out pixels, such as those beyond the border of
            // the image.
            auto* pixels = static_cast<T*>(std::calloc(size_t(tileBytes()), 1));
            if (!pixels) return 0;
            // Undoes the numbering in get: entry 18 with 16 across is tile (2, 1), whose corner is
            // pixel (128, 64).
            const int x = int(tile.id) % across, y = int(tile.id) / across;
            Filler filler(pixels, x * columns.size, y * rows.size, columns.size, rows.size);
            // A reader that fails may have stored some pixels already. The blank tile is still
            // published, so the file is not tried again at each lookup while the tile stays in
            // memory.
            if (!image.readTile(x, y, int(id), filler))
                std::memset(static_cast<void*>(pixels), 0, size_t(tileBytes()));
            tile.pixels.store(pixels, std::memory_order_release);
            return tileBytes();
        }

        std::atomic<Tile*> tiles = nullptr;
        const Tiling columns, rows;
        const int across;

    private:
        // The charge for one entry of the table. Loading and unloading must use the same figure,
        // or the manager's count would drift.
        static constexpr int bytesPerEntry = 32;
        TiledImage& image;
        const int64_t count;
    };

    // Takes the pixels of one tile from a file's reader, and drops those outside it.
    class Filler final : public ImgBuffer {
    public:
        Filler(T* pixels, int left, int top, int width, int height)
            : pixels(pixels), left(left), top(top), width(width), height(height) {}
        // The memory belongs to the tile and has its size already, so the reader's calls to size,
        // allocate or free it change nothing.
        void setSize(int, int) override {}
        int allocate() override { return 1; }
        void freeData() override {}
        void setPixelPacked(int x, int y, uint32_t argb) override {
            setPixel(x, y, AColor::fromARGB32(argb));
        }
        void setPixel(int x, int y, const AColor& color) override { setPixels(x, y, 1, &color); }
        void setPixels(int x, int y, int n, const AColor* colors) override {
            x -= left;
            y -= top;
            if (y < 0 || y >= height) return;
            T* row = pixels + size_t(y) * size_t(width);
            // Clips the run to the tile. With left 64 and width 64, ten pixels from x = 60 start
            // at -4; i runs from 4 to 9 and fills the first six places of the row.
            for (int i = std::max(0, -x); i < std::min(n, width - x); i++)
                row[x + i] = T(toColor4(colors[i]));
        }

    private:
        T* pixels;
        const int left, top, width, height;
    };

    std::shared_ptr<ResourceManager> ownResources;
    // Either the manager that was given or ownResources; the rest of the class need not know
    // which.
    ResourceManager* resources;
    ThreadManager* threads;
    ReadTile readTile;
    std::vector<std::unique_ptr<Level>> levels;
};

} // namespace KUtils
