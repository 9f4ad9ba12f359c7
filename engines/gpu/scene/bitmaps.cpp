#include "engines/gpu/scene/bitmaps.h"

#include "bitmaps/buffers/color_curve.h"
#include "bitmaps/manager/bitmap_manager.h"
#include "bitmaps/manager/tile_names.h"
#include "sdk/types/made.h"

#include <kelo/resource.h>

#include <bit>
#include <optional>
#include <set>

namespace KUtils::gpu {

namespace {

// --- loading

enum ColorTransform { curveBits = 3, alphaFromLuminance = 4 }; // the curve is a ColorCurve::Space

// Calls work(i) for every i below count on several threads, until the render is cancelled.
template<class Work> void forEach(int count, const LoadThreads& threads, const Log& log, const Work& work) {
    struct Job final : MultiThreadedFor {
        Job(const Log& log, const Work& work) : log(log), work(work) {}
        void iteration(int i, int*, int, int) override {
            if (!log.isCancelled()) work(i);
        }
        const Log& log;
        const Work& work;
    } job(log, work);
    const int used = std::min(count, threads.count);
    static_cast<MultiThreadedFor&>(job).run(used > 1 ? threads.manager : nullptr, count, used, nullptr, 0);
}

// Makes the device's image from one of width x height. lookUp(uv, footprint) gives a colour of that; the
// footprint is null where both have the same size.
template<class LookUp>
Image resample(int width, int height, const ImageSizes& sizes, const LoadThreads& threads, const Log& log,
               const LookUp& lookUp) {
    Image image{sizes.fixed ? sizes.fixed : std::min(width, sizes.largest[0]),
                sizes.fixed ? sizes.fixed : std::min(height, sizes.largest[1]),
                {}};
    const float footprint[] = {1 / float(image.width), 1 / float(image.height)};
    const bool keepsSize = image.width == width && image.height == height;
    image.texels.resize(size_t(image.width) * size_t(image.height));
    forEach(image.height, threads, log, [&](int y) {
        AColor* row = &image.texels[size_t(y) * size_t(image.width)];
        for (int x = 0; x < image.width; x++) {
            const float uv[] = {(float(x) + 0.5f) * footprint[0], (float(y) + 0.5f) * footprint[1]};
            row[x] = lookUp(uv, keepsSize ? nullptr : footprint);
        }
    });
    return image;
}

// For baked textures, whose pixels lie in memory. They are smooth and mostly have the size that devices take,
// so the nearest pixel does.
std::optional<Image> loadFromMemory(const OCLBitmap& record, const ImageSizes& sizes,
                                    const LoadThreads& threads, const Log& log) {
    const int width = record.bufferWidth, height = record.bufferHeight;
    if (!width) return {};
    const ColorCurve curve(record.colorTransform & curveBits, record.gamma);
    return resample(width, height, sizes, threads, log, [&](const float* uv, const float*) {
        return toAColor(curve.toLight(
            record.buffer[int((1 - uv[1]) * float(height)) * width + int(uv[0] * float(width))]));
    });
}

// Devices blend texels without a look at their alpha. So an invisible one gets the colour of the visible ones
// beside it.
Color getColorAround(BmpFloatBuf& image, const float* uv) {
    const float size[] = {4 / float(image.getWidth()), 4 / float(image.getHeight())};
    return image.getFilteredColor(uv, size, tileBoth).color;
}

std::optional<Image> loadFromFile(const OCLBitmap& record, const char* fileName, const ImageSizes& sizes,
                                  const LoadThreads& threads, const Log& log) {
    const Made<ResourceManager, deleteDefaultResourceManager> resources{newDefaultResourceManager()};
    resources->init(1, 0, nullptr, nullptr);
    const Made<BmpManager, deleteDefaultBmpManager> manager{newDefaultBmpManager()};
    BitmapLoadParams params;
    params.fileName = fileName;
    params.colorSpace = record.colorTransform & curveBits;
    params.gamma = record.gamma;
    params.useLuminanceAlpha = (record.colorTransform & alphaFromLuminance) != 0;
    BitmapHandle* handle = manager->getBitmapHandle(&params);
    if (!handle) return {};
    manager->loadBitmap(handle, resources.get(), nullptr, log.progress);
    std::optional<Image> image;
    if (BmpFloatBuf* buffer = manager->getBitmapBuffer(handle); buffer && buffer->getWidth() > 0)
        image = resample(buffer->getWidth(), buffer->getHeight(), sizes, threads, log,
                         [&](const float* uv, const float* footprint) {
                             const AColor c = footprint ? buffer->getFilteredColor(uv, footprint, tileBoth)
                                                        : buffer->getNearestColor(uv, tileBoth);
                             return c.alpha <= 0 && buffer->getAlphaKind() == AlphaKind::straight
                                        ? AColor(getColorAround(*buffer, uv), 0)
                                        : c;
                         });
    manager->releaseBitmapHandle(handle);
    return image;
}

Image load(const OCLBitmap& record, const ImageSizes& sizes, const LoadThreads& threads, const Log& log) {
    const char* name = record.fileName.orEmpty();
    log.info("Loading bitmap \"%s\"", name);
    const int tiles = getTileNameKind(name, nullptr) & tilesOfAnyKind;
    const std::string file = tiles ? expandTileName(name, tiles, 0, 0) : name;
    if (tiles) log.warn("Devices show the first tile of \"%s\" in place of all others", name);
    std::optional<Image> image = record.inMemory ? loadFromMemory(record, sizes, threads, log)
                                                 : loadFromFile(record, file.c_str(), sizes, threads, log);
    if (image)
        log.info("Loaded bitmap \"%s\"", name);
    else if (!log.isCancelled())
        log.warn("Failed to load bitmap \"%s\"", name);
    return std::move(image).value_or(Image());
}

// --- tiles

// Returns a 16-bit float. The mantissa is cut, not rounded, and numbers below the least normal one become 0.
uint16_t toHalf(float value) {
    const auto bits = std::bit_cast<uint32_t>(value);
    const uint32_t sign = bits >> 16 & 0x8000, infinity = 0x7C00;
    if (std::isnan(value)) return uint16_t(sign | infinity | 0x200);
    if (std::abs(value) >= 65536) return uint16_t(sign | infinity);
    if (std::abs(value) < 0x1p-14f) return uint16_t(sign);
    return uint16_t(sign | ((bits & 0x7FFFFFFF) - ((127 - 15) << 23)) >> 13);
}

void storeTexel(const AColor& color, TexelFormat format, std::byte* out) {
    const float channels[] = {color.color.r, color.color.g, color.color.b, color.alpha};
    for (int i = 0; i < 4; i++)
        if (format == floatTexels) {
            std::memcpy(out + 4 * i, channels + i, 4);
        } else if (format == halfTexels) {
            const uint16_t half = toHalf(channels[i]);
            std::memcpy(out + 2 * i, &half, 2);
        } else {
            out[i] = std::byte(channels[i] > 0 ? std::lround(std::min(256 * channels[i], 255.0f)) : 0);
        }
}

// Copies a tile out of the image, which goes on with its first column and row behind its last ones.
void fillTile(const Image& image, int left, int bottom, int tile, Texels& out) {
    const size_t tileBytes = size_t(tileSize) * tileSize * out.getTexelBytes();
    std::fill_n(&out.bytes[size_t(tile) * tileBytes], tileBytes, std::byte());
    for (int y = 0; y < tileSize && bottom + y <= image.height; y++)
        for (int x = 0; x < tileSize && left + x <= image.width; x++) {
            const size_t from =
                size_t((bottom + y) % image.height) * size_t(image.width) + size_t((left + x) % image.width);
            const size_t to = (size_t(tile) * tileSize + size_t(y)) * tileSize + size_t(x);
            storeTexel(image.texels[from], out.format, &out.bytes[to * out.getTexelBytes()]);
        }
}

} // namespace

bool Bitmaps::keep(const std::vector<int>& used, const ImageSizes& sizes, const LoadThreads& threads,
                   const Log& log) {
    const std::set<int> wanted(used.begin(), used.end());
    const bool hasChanged =
        std::erase_if(images, [&](const auto& entry) { return !wanted.contains(entry.first); }) > 0;
    std::vector<std::pair<const int, Image>*> missing;
    for (int i = 0; i < table.count(); i++)
        if (!wanted.contains(i)) {
            // Each edit of a baked texture adds a record; the old one is emptied.
            if (table[i].inMemory) table[i] = {};
        } else if (!images.contains(i)) {
            missing.push_back(&*images.try_emplace(i).first);
        }
    // Where there are fewer images than threads, several make the rows of one.
    const int count = int(missing.size());
    const LoadThreads ofEach{threads.manager, threads.count / std::max(count, 1)};
    if (count && log.progress) log.progress->SetProgTitle("Loading textures...");
    forEach(count, threads, log, [&](int i) {
        auto& [index, image] = *missing[size_t(i)];
        image = load(table[index], sizes, ofEach, log);
    });
    if (count && log.progress) log.progress->SetProgTitle("Rendering...");
    if (log.isCancelled())
        for (auto* entry : missing) entry->second = {}; // nobody waits until they have reached the devices
    return hasChanged || count > 0;
}

Tiles cutIntoTiles(const std::map<int, Image>& images, int tableSize, TexelFormat format,
                   ThreadManager* threadManager) {
    struct Place {
        const Image* image;
        int left, bottom;
    };
    Tiles tiles{{}, std::vector(size_t(tableSize), BitmapEntry{-1, 0, 0, 0})};
    std::vector<Place> places;
    for (const auto& [index, image] : images) {
        tiles.directory[size_t(index)] = {int(places.size()), image.width, image.height, 0};
        for (int bottom = 0; bottom < image.height; bottom += tileStep)
            for (int left = 0; left < image.width; left += tileStep) places.push_back({&image, left, bottom});
    }
    const int count = int(places.size());
    if (!count) return tiles;
    tiles.texels = {tileSize, tileSize, count, format, {}};
    tiles.texels.bytes.resize(size_t(count) * tileSize * tileSize * tiles.texels.getTexelBytes());
    parallelFor(threadManager, count, [&](int tile) {
        const Place& from = places[size_t(tile)];
        fillTile(*from.image, from.left, from.bottom, tile, tiles.texels);
    });
    return tiles;
}

Texels toTexels(const Image& image) {
    const auto bytes = std::as_bytes(std::span(image.texels));
    return {image.width, image.height, 1, floatTexels, {bytes.begin(), bytes.end()}};
}

} // namespace KUtils::gpu
