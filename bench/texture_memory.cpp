// A render whose textures take 4 GB, with 400 MB for them and with all they want. KELO_BENCH_TEXTURES changes
// the number of images, of which each takes 180 MB.

#include "bench/meters.h"
#include "bitmaps/buffers/tests/tiled_files.h"
#include "core/textures/tests/render_images.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>
#include <thread>

using namespace KUtils;

namespace {

struct Images {
    // Writes the files with four threads. Thread t takes the images t, t + 4, t + 8 and so on, so
    // no two write the same file, and the list of names is complete before the first one starts.
    Images() {
        std::filesystem::create_directories(folder);
        const char* wanted = std::getenv("KELO_BENCH_TEXTURES");
        const int count = wanted ? std::atoi(wanted) : 23;
        for (int i = 0; i < count; i++) names.push_back(folder + std::to_string(i) + ".exr");
        std::vector<std::thread> threads;
        for (int t = 0; t < 4; t++)
            threads.emplace_back([&, t] {
                for (int i = t; i < count; i += 4)
                    writeTiledEXR(names[size_t(i)], 4096, 4096, [i](int x, int y, int level) {
                        // The shift by level leads back to the pixels of the full image, so all
                        // levels show the same picture. Then >> 4 makes steps of 16 pixels: x =
                        // 100 at level 2 is 400, step 25, and red is 25 / 256.
                        return AColor(float(x << level >> 4) / 256, float(y << level >> 4) / 256,
                                      float(i) / 32, 1);
                    });
            });
        for (std::thread& thread : threads) thread.join();
    }
    ~Images() { std::filesystem::remove_all(folder); }

    const std::string folder = "/tmp/kelo_bench_texture_memory/";
    std::vector<std::string> names;
};

void renderWithin(benchmark::State& state) {
    // Made in the first run and kept for the second, then removed at the end of the program.
    static const Images images;
    static std::vector<Color> first;
    std::vector<Color> pixels;
    std::ofstream("/proc/self/clear_refs") << 5; // resets the peak that peakMegabytes reads
    for (auto _ : state) pixels = renderImages(images.names, 1024, int(state.range(0)));
    state.counters["peak_MB"] = peakMegabytes();
    // The first run leaves its pixels for the next to compare with: a memory limit may cost time,
    // but must not change the image.
    if (first.empty()) first = pixels;
    if (pixels != first) state.SkipWithError("the pixels differ");
}
BENCHMARK(renderWithin)
    ->ArgName("MB")
    ->Arg(400)
    ->Arg(0)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kSecond);

} // namespace
