// Lookups a second of every texture type with its defaults, half of them filtered.

#include "tests/textures/all_textures.h"

#include <benchmark/benchmark.h>

using namespace KUtils;

namespace {

void lookUp(benchmark::State& state, const TextureType& type) {
    TextureOnPlane texture(type);
    int i = 0;
    for (auto _ : state) benchmark::DoNotOptimize(texture.getValue(texture.moveTo(i++ & 0xFFF)));
    state.SetItemsProcessed(state.iterations());
}

} // namespace

int main(int count, char** arguments) {
    for (const TextureType& type : findTextureTypes())
        benchmark::RegisterBenchmark((type.library + "/" + type.name).c_str(), lookUp, type)->MinTime(0.1);
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}
