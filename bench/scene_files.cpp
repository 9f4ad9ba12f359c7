// Scene files: bytes per second for large meshes.

#include "core/scene/tests/test_plugins.h"

#include <benchmark/benchmark.h>

#include <cstdio>
#include <filesystem>
#include <random>

using namespace testplugins;

// Measures the export of one node with 500000 random vertices. The exporter is made once, outside
// the measured loop, and each iteration writes the file again.
static void writeMesh(benchmark::State& state) {
    const std::string path = std::filesystem::temp_directory_path() / "bench_out.klscene";
    Manager manager = newManager();
    DefVectorListParam vertices("vertices");
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-100, 100);
    vertices.setCount(500000, 0);
    for (Vector& v : vertices.getVectorList(0)) v = {place(random), place(random), place(random)};
    getKeloPlugin(manager->newPlugin("Node", nullptr, 0))->setParameter(&vertices);
    SceneInfoWithPlugMan info(manager.get());
    auto* exporter = KeloPluginsExporterBase::newKeloPluginsExporter(info, path.c_str(), 1);
    for (auto _ : state)
        if (!exporter->exportPlugins(1, 0, 0, 1, 0)) state.SkipWithError("not written");
    KeloPluginsExporterBase::deleteKeloPluginsExporter(exporter);
    // Counts the size of the finished file once for every iteration, so the file may be removed
    // only after this.
    state.SetBytesProcessed(int64_t(state.iterations()) * int64_t(std::filesystem::file_size(path)));
    std::filesystem::remove(path);
    manager->deleteAll();
}
BENCHMARK(writeMesh)->Unit(benchmark::kMillisecond);

// Writes a scene by hand as JSON, then measures how fast it is read. The argument is the number of
// meshes, which share 2000000 vertices: one mesh has all of them, 100 meshes have 20000 each. Both
// files are thus about equally long, and the difference shows the cost of more plugins.
static void readMeshes(benchmark::State& state) {
    const std::string path = std::filesystem::temp_directory_path() / "bench.klscene";
    std::FILE* file = std::fopen(path.c_str(), "wb");
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-100, 100);
    const int meshes = int(state.range(0)), vertices = 2000000 / meshes;
    std::fputs("{\"kelo_scene\":1,\"plugins\":[", file);
    for (int mesh = 0; mesh < meshes; mesh++) {
        // The first number of each list is written here, so the loops start at 1 and can put a
        // comma before every number.
        std::fprintf(file, "%s{\"type\":\"Node\",\"params\":{\"vertices\":[0", mesh ? "," : "");
        // Nine digits are enough to give back the same float.
        for (int i = 1; i < 3 * vertices; i++) std::fprintf(file, ",%.9g", place(random));
        std::fputs("],\"faces\":[0", file);
        // Six indices a vertex are two triangles a vertex, about as in a closed mesh. The
        // remainder keeps each index below the number of vertices.
        for (int i = 1; i < 6 * vertices; i++) std::fprintf(file, ",%d", int(random() % unsigned(vertices)));
        std::fputs("]}}", file);
    }
    std::fputs("]}", file);
    // Closing writes out what is still buffered, which has to happen before the file is read.
    std::fclose(file);

    for (auto _ : state) {
        // A new manager for each iteration, so its making and the deletion of its plugins are part
        // of the measured time.
        Manager manager = newManager();
        KeloScene scene(manager.get());
        if (scene.readFile(path.c_str(), nullptr).error()) state.SkipWithError("not read");
        manager->deleteAll();
    }
    state.SetBytesProcessed(int64_t(state.iterations()) * int64_t(std::filesystem::file_size(path)));
    std::filesystem::remove(path);
}
BENCHMARK(readMeshes)->Arg(1)->Arg(100)->Unit(benchmark::kMillisecond);
