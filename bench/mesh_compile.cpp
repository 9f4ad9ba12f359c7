// From the lists of a mesh with a million triangles to a scene that rays can enter.

#include "geometry/meshplugins/tests/mesh_scene.h"
#include "sdk/params/def_params.h"

#include <benchmark/benchmark.h>

using namespace KUtils;

static void compileMesh(benchmark::State& state) {
    // 2 * 707 * 707 makes 999,698 triangles.
    constexpr int side = 707;
    DefVectorListParam vertices("vertices");
    DefIntListParam faces("faces");
    vertices.setCount((side + 1) * (side + 1), 0);
    faces.setCount(6 * side * side, 0);
    int* corner = faces.elementAt(0);
    for (int y = 0; y <= side; y++)
        for (int x = 0; x <= side; x++) {
            const int a = y * (side + 1) + x, above = a + side + 1;
            *vertices.elementAt(a) = {float(x), float(y),
                                      5 * std::sin(0.1f * float(x)) * std::cos(0.1f * float(y))};
            // The last column and row have vertices but start no cell; without this the corners
            // would run past the end of the list.
            if (x == side || y == side) continue;
            // Two triangles share the diagonal from a to above + 1. The first cell has a = 0 and
            // above = 708, which gives 0, 1, 709 and 0, 709, 708.
            for (const int vertex : {a, a + 1, above + 1, a, above + 1, above}) *corner++ = vertex;
        }

    MeshScene scene(R"({"type": "GeomStaticMesh", "name": "hills"},)" + node("hills", R"("visible": true)"));
    scene.threads = getDefaultNumThreads();
    auto* mesh = scene.find<KeloPluginInterface>("hills");
    mesh->setParameter(&vertices);
    mesh->setParameter(&faces);
    for (auto _ : state) {
        scene.begin();
        state.PauseTiming();
        // Only begin is timed. The ray falls from above the hills, which reach 5 at most, and its
        // uneven x and y keep it off the edges of the triangles.
        if (!scene.trace({100.3f, 100.2f, 50}, {0, 0, -1})) state.SkipWithError("nothing there");
        scene.end();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(int64_t(state.iterations()) * 2 * side * side);
}
BENCHMARK(compileMesh)->Unit(benchmark::kMillisecond)->UseRealTime();
