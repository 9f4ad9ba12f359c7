// Reading scene files: bytes per second for large meshes.

#include "core/src/scene/tests/test_plugins.h"

#include <benchmark/benchmark.h>

#include <cstdio>
#include <filesystem>
#include <random>

using namespace testplugins;

static void readMeshes(benchmark::State& state) {
    const std::string path = std::filesystem::temp_directory_path() / "bench.klscene";
    std::FILE* file = std::fopen(path.c_str(), "wb");
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-100, 100);
    const int meshes = int(state.range(0)), vertices = 2000000 / meshes;
    std::fputs("{\"kelo_scene\":1,\"plugins\":[", file);
    for (int mesh = 0; mesh < meshes; mesh++) {
        std::fprintf(file, "%s{\"type\":\"Node\",\"params\":{\"vertices\":[0", mesh ? "," : "");
        for (int i = 1; i < 3 * vertices; i++) std::fprintf(file, ",%.9g", place(random));
        std::fputs("],\"faces\":[0", file);
        for (int i = 1; i < 6 * vertices; i++) std::fprintf(file, ",%d", int(random() % unsigned(vertices)));
        std::fputs("]}}", file);
    }
    std::fputs("]}", file);
    std::fclose(file);

    for (auto _ : state) {
        Manager manager = newManager();
        KeloScene scene(manager.get());
        if (scene.readFile(path.c_str(), nullptr).error()) state.SkipWithError("not read");
        manager->deleteAll();
    }
    state.SetBytesProcessed(int64_t(state.iterations()) * int64_t(std::filesystem::file_size(path)));
    std::filesystem::remove(path);
}
BENCHMARK(readMeshes)->Arg(1)->Arg(100)->Unit(benchmark::kMillisecond);
