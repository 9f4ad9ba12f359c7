// How fast small triangles are made when rays ask for them, and a ground with a hundred million of them.

#include "geometry/meshplugins/tests/displacement/displaced_scene.h"

#include <benchmark/benchmark.h>

#include <sys/resource.h>

using namespace KUtils;

namespace {

constexpr int cells = 28;

// A square ground that just fills the image of the camera above it. Every cell is cut into 2 x 4^level
// triangles.
struct Ground : DisplacedScene {
    Ground(const char* type, int level, int pixels, int threadCount, int megabytes)
        : DisplacedScene(makeMesh(type == smoothed), type,
                         textured + R"("displacement_amount": 0.05, "max_subdivs": 10000, "edge_length": )" +
                             std::to_string(1.5 * 10 / cells / (1 << level))),
          triangles(int64_t(2 * cells * cells) << 2 * level) {
        width = height = pixels;
        threads = threadCount;
        setup = [=](KeloSequenceData& s) {
            s.raycaster.dynMemLimit = megabytes;
            s.imageSampler.type = 0;
            s.imageSampler.fixed_subdivs = 1;
        };
        material->look = [](KeloContext& ctx) {
            return Color(ctx.geomNormal.x, ctx.surfaceNormal.y, float(ctx.hitPoint.z));
        };
    }

    static TestMesh makeMesh(bool quads) {
        TestMesh grid{makeGrid(10, 10, cells, cells, 0, false), {}, ""};
        for (int f = 0; quads && f < grid.mesh.faceCount(); f++)
            grid.mesh.faces[f].edgeValue[f % 2 ? 0 : 1] = -1;
        grid.uvs = grid.mesh.vertices();
        return grid;
    }

    const int64_t triangles;
};

void countTriangles(benchmark::State& state, const Ground& ground) {
    state.counters["triangles"] = double(ground.triangles);
    state.counters["triangles/s"] = {double(ground.triangles), benchmark::Counter::kIsIterationInvariantRate};
}

// The argument is the number of threads. They also discard triangles that they have made: the memory limit is
// only 200 MB.
void tessellate(benchmark::State& state, const char* type) {
    Ground ground(type, 6, 512, int(state.range(0)), 200);
    for (auto _ : state) ground.render();
    countTriangles(state, ground);
}
BENCHMARK_CAPTURE(tessellate, displaced, displaced)
    ->Arg(1)
    ->Arg(8)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MeasureProcessCPUTime();
BENCHMARK_CAPTURE(tessellate, smoothed, smoothed)
    ->Arg(1)
    ->Arg(8)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MeasureProcessCPUTime();

// The argument: the memory limit in megabytes. All runs have to give the pixels of the first.
void largeGround(benchmark::State& state) {
    static std::vector<Color> first;
    Ground ground(displaced, 8, 900, getDefaultNumThreads(), int(state.range(0)));
    for (auto _ : state) {
        const std::vector<Color> pixels = ground.renderColors();
        if (first.empty()) first = pixels;
        if (pixels != first) state.SkipWithError("the image depends on the memory limit");
    }
    countTriangles(state, ground);
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    state.counters["peak MB"] = double(usage.ru_maxrss / 1024);
}
BENCHMARK(largeGround)
    ->Arg(1024)
    ->Arg(2048)
    ->Iterations(1)
    ->Unit(benchmark::kSecond)
    ->UseRealTime()
    ->MeasureProcessCPUTime();

} // namespace
