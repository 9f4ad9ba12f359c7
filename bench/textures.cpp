// Texture lookups a second: in images that are held in memory, and in tiled ones with memory for all of their
// tiles or for a fifth. As in a render, most lookups lie next to the one before, and some somewhere else.

#include "bitmaps/buffers/tests/tiled_files.h"
#include "bitmaps/manager/bitmap_manager.h"
#include "imageio/files/tests/test_images.h"
#include "sdk/threads/thread_manager.h"

#include <kelo/resource.h>

#include <benchmark/benchmark.h>

#include <filesystem>

using namespace KUtils;

namespace {

constexpr int imageSize = 2048, imageCount = 12;

// The wave uses the coordinates of the full image, while the two ramps restart every 64 pixels of
// the level itself. All values lie from 0 to 1.
AColor pattern(int x, int y, int level) {
    const float wave = 0.5f + 0.5f * std::sin(float((x << level) ^ (y << level)) * 0.01f);
    return AColor(wave, float(x & 63) / 63, float(y & 63) / 63, 1);
}

// A static object: the folder is there before any benchmark runs, and goes with all its images
// when the program ends.
struct RemoveFolder {
    std::string folder = "/tmp/kelo_bench_textures/";
    RemoveFolder() { std::filesystem::create_directories(folder); }
    ~RemoveFolder() { std::filesystem::remove_all(folder); }
} files;

// Gives the name of an image and writes it only if it is not there yet, so cases with the same
// type share their files. The shift by 5 pixels an index makes the images differ.
std::string getImage(const std::string& type, int index) {
    const std::string name = files.folder + std::to_string(index) + "." + type;
    if (std::filesystem::exists(name)) return name;
    const auto pixel = [&](int x, int y, int level) { return pattern(x + index * 5, y, level); };
    if (type == "exr") {
        writeTiledEXR(name, imageSize, imageSize, pixel);
    } else if (type == "tif") {
        writeTiledTIFF(name, imageSize, imageSize, 3, pixel);
    } else {
        // These files hold the full image alone, so the pattern is asked for at level 0.
        PixelSource pixels(imageSize, imageSize, [&](int x, int y) { return pixel(x, y, 0); });
        SaveImageFile(name.c_str(), &pixels, 0, -1, -1);
    }
    return name;
}

enum Lookup { nearest, interpolated, filtered };

struct Case {
    const char* name;
    const char* type;
    // pixelSize is in bytes and serves only to work out the memory limit in run().
    int pixelSize, bufferKind, filterType;
    Lookup lookup;
};

class Images {
public:
    Images(const Case& c, int count, int64_t limit) {
        resources->init(getDefaultNumThreads() + 1, limit, nullptr, threads);
        for (int i = 0; i < count; i++) {
            const std::string name = getImage(c.type, i);
            // The parameters point into `name`, which lives until the end of this iteration; the
            // loading is done before that.
            const BitmapLoadParams params = {
                .fileName = name.c_str(), .bufferKind = c.bufferKind, .filterType = c.filterType};
            BitmapHandle* handle = manager->getBitmapHandle(&params);
            manager->loadBitmap(handle, resources, threads, nullptr);
            buffers.push_back(manager->getBitmapBuffer(handle));
        }
    }
    // The bitmaps were loaded with the resources and the threads, so their manager goes first and
    // the threads go last.
    ~Images() {
        deleteDefaultBmpManager(manager);
        deleteDefaultResourceManager(resources);
        deleteDefaultThreadManager(threads);
    }

    // Splits the lookups into 64 parts, whatever the number of threads, so that one thread and
    // eight do the same work. With 1 << 18 lookups a part makes 4096, as 64 walks of 64 steps.
    void lookUp(Lookup lookup, int threadCount, int lookups) {
        struct Job : MultiThreadedFor {
            void iteration(int part, int*, int, int) override {
                AColor sum;
                // A part has its own start in every round, as parts stay below 1000. The places
                // looked at therefore don't depend on which thread takes the part.
                uint32_t random = uint32_t(round * 1000 + part) * 2654435761u;
                for (int i = 0; i < count; i += 64) {
                    // Unsigned numbers wrap around, which this generator relies on.
                    random = random * 1664525 + 1013904223;
                    // The low bits of such a generator repeat soon, so higher bits are mixed in
                    // before the remainder picks an image.
                    BmpFloatBuf& buffer = *(*buffers)[(random ^ random >> 15) % buffers->size()];
                    // The upper 12 bits give u and bits 8 to 19 give v, both in steps of 1 / 4096
                    // from 0 to just below 1.
                    float uv[2] = {float(random >> 20) / 4096, float(random >> 8 & 4095) / 4096};
                    const float size[2] = {3.0f / imageSize, 3.0f / imageSize};
                    // Each step goes 1.3 pixels to the right, a walk about 83 pixels. It can pass
                    // u = 1, where the lookup goes by tileBoth.
                    for (int j = 0; j < 64; j++, uv[0] += 1.3f / imageSize)
                        sum += lookup == nearest        ? buffer.getNearestColor(uv, tileBoth)
                               : lookup == interpolated ? buffer.getInterpolatedColor(uv, tileBoth)
                                                        : buffer.getFilteredColor(uv, size, tileBoth);
                }
                // Without a use of the sum, the compiler could drop the lookups.
                benchmark::DoNotOptimize(sum);
            }
            std::vector<BmpFloatBuf*>* buffers;
            Lookup lookup;
            int count, round;
        } job;
        job.buffers = &buffers;
        job.lookup = lookup;
        job.count = lookups / 64;
        job.round = round++;
        job.run(threads, 64, threadCount, nullptr, 0);
    }

private:
    ThreadManager* threads = newDefaultThreadManager();
    ResourceManager* resources = newDefaultResourceManager();
    BmpManager* manager = newDefaultBmpManager();
    std::vector<BmpFloatBuf*> buffers;
    int round = 0;
};

// With one image, all of its pixels stay in memory; with more, there is room for a fifth of their pixels.
void run(benchmark::State& state, const Case& c, int threadCount, int images) {
    // The smaller levels add a quarter, a sixteenth and so on, which comes to 4 / 3 of the full
    // image.
    constexpr int64_t pixels = int64_t(imageSize) * imageSize * 4 / 3;
    // Twelve images of 8 bytes a pixel get 12 * 5592405 * 8 / 5 bytes, about 107 MB.
    const int64_t limit = images > 1 ? images * pixels * c.pixelSize / 5 : 0;
    // A sixteenth of the lookups under pressure, where tiles have to be loaded again and again.
    const int lookups = images > 1 ? 1 << 18 : 1 << 22;
    Images loaded(c, images, limit);
    loaded.lookUp(c.lookup, 8, lookups); // loads levels and tiles, which is not measured
    for (auto _ : state) loaded.lookUp(c.lookup, threadCount, lookups);
    state.SetItemsProcessed(state.iterations() * lookups);
}

const Case cases[] = {
    {"memory/nearest", "bmp", 4, bufferMipMap, 0, nearest},
    {"memory/bilinear", "bmp", 4, bufferMipMap, 0, interpolated},
    {"memory/bicubic", "bmp", 4, bufferMipMap, 1, interpolated},
    {"memory/biquadratic", "bmp", 4, bufferMipMap, 2, interpolated},
    {"memory/mipmap", "bmp", 4, bufferMipMap, 0, filtered},
    {"memory/summed_area", "bmp", 4, bufferSummedArea, 0, filtered},
    {"tiled_exr/nearest", "exr", 8, bufferMipMap, 0, nearest},
    {"tiled_exr/bilinear", "exr", 8, bufferMipMap, 0, interpolated},
    {"tiled_exr/bicubic", "exr", 8, bufferMipMap, 1, interpolated},
    {"tiled_exr/biquadratic", "exr", 8, bufferMipMap, 2, interpolated},
    {"tiled_exr/mipmap", "exr", 8, bufferMipMap, 0, filtered},
    {"tiled_tiff/mipmap", "tif", 3, bufferMipMap, 0, filtered},
    {"klimg/mipmap", "bmp", 16, bufferTileCache, 0, filtered},
};

// Registers the benchmarks while the static objects are initialised, before main() runs. `cases`
// has to stand above it.
const int registered = [] {
    for (const Case& c : cases)
        for (int images : {1, imageCount})
            for (int threads : {1, 8}) {
                // The names that begin with "memory" are for images held whole, so they run only
                // with one image.
                const bool memory = c.name[0] == 'm';
                if (memory && images > 1) continue;
                const std::string name = std::string(c.name) + (images > 1 ? "/pressure" : "/warm") +
                                         "/threads:" + std::to_string(threads);
                // The case is captured by reference, since `cases` lasts as long as the program;
                // the loop variables are captured by value. The lookups run on other threads too,
                // so the processor time of the whole process is measured.
                benchmark::RegisterBenchmark(
                    name.c_str(),
                    [&c, threads, images](benchmark::State& state) { run(state, c, threads, images); })
                    ->MeasureProcessCPUTime()
                    ->UseRealTime()
                    ->Unit(benchmark::kMillisecond);
            }
    return 0;
}();

} // namespace
