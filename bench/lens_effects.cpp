// Bloom and glare of the usual size on a frame of 1920 x 1080.

#include "plugins/lenseffects/optics/kernels.h"
#include "plugins/lenseffects/optics/spread.h"
#include "sdk/threads/thread_manager.h"
#include "sdk/types/made.h"

#include <benchmark/benchmark.h>

using namespace KUtils;

namespace {

constexpr int kernelSize = 384;

// The kernel is made anew inside the loop, so its cost is part of the measured time, while the
// thread manager and the frame are set up once. A single bright pixel is the source of the whole
// effect.
template<class MakeKernel> void spreadFrame(benchmark::State& state, const MakeKernel& makeKernel) {
    const Made<ThreadManager, deleteDefaultThreadManager> threads{newDefaultThreadManager()};
    Picture frame(1920, 1080);
    frame.at(900, 500) = Color(1000);
    for (auto _ : state)
        benchmark::DoNotOptimize(
            spread(frame, makeKernel(threads.get()), {nullptr, Color::white()}, threads.get()));
}

void bloom(benchmark::State& state) {
    spreadFrame(state, [](ThreadManager*) { return makeBloomKernel(kernelSize, 4); });
}
// The lens kernel comes in a size of its own and is resampled to that of the bloom, so both
// benchmarks spread the same area.
void glareInColors(benchmark::State& state) {
    spreadFrame(state, [](ThreadManager* threads) {
        return resample(makeLensKernel({.diffraction = true}, {}, threads), kernelSize, kernelSize);
    });
}

BENCHMARK(bloom)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(glareInColors)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
