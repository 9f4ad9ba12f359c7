// What a lookup among particles costs as they become more, and how the tracing of a fluid spreads over
// threads.

#include "bench/meters.h"
#include "plugins/texnodes/fluid_grid.h"
#include "plugins/texnodes/point_tree.h"
#include "sdk/threads/thread_manager.h"
#include "sdk/types/made.h"

#include <benchmark/benchmark.h>

#include <random>

using namespace KUtils;

namespace {

// Looks up the particles around a point. The radius shrinks as they become more, so that about four are in
// reach.
void nearParticles(benchmark::State& state) {
    std::mt19937 engine(1);
    std::uniform_real_distribution<float> draw;
    std::vector<Vector> points(size_t(state.range(0)));
    for (Vector& point : points) point = {draw(engine), draw(engine), draw(engine)};
    const iKDTree tree(points);
    const float radius = 1 / std::cbrt(float(points.size()));
    size_t next = 0, found = 0;
    for (auto _ : state) tree.query(points[next++ % 1000], radius, [&](size_t, float) { found++; });
    state.counters["found"] = benchmark::Counter(double(found), benchmark::Counter::kAvgIterations);
}
BENCHMARK(nearParticles)->RangeMultiplier(10)->Range(1000, 1000000);

// Traces a fluid back by one frame, in which its wave has moved by one cell.
void traceFluid(benchmark::State& state) {
    const Resolution size{128, 128, 128};
    auto wave = [&](int shift) {
        FloatList cells;
        cells.alloc(size[0] * size[1] * size[2]);
        for (int i = 0; i < cells.count(); i++) cells[i] = std::sin(0.2f * float(i % size[0] - shift));
        return FluidGrid<float>(cells, size);
    };
    const FluidGrid<float> earlier = wave(0), later = wave(1);
    const FluidGrid<Color> still;
    const Made<ThreadManager, deleteDefaultThreadManager> threads{newDefaultThreadManager()};
    const double own = processorTime(), all = processorTime(CLOCK_PROCESS_CPUTIME_ID);
    for (auto _ : state)
        benchmark::DoNotOptimize(findSources(earlier, later, {still, {}, {}}, threads.get()));
    state.counters["callersShare"] =
        (processorTime() - own) / (processorTime(CLOCK_PROCESS_CPUTIME_ID) - all);
}
BENCHMARK(traceFluid)->Unit(benchmark::kMillisecond)->Iterations(1)->MeasureProcessCPUTime();

} // namespace
