// Rays a second on a million triangles, and the time that their tree takes.

#include "bench/ray_race.h"
#include "sdk/threads/thread_manager.h"

#include <kelo/ray_server.h>
#include <kelo/raytree/trees.h>
#include <kelo/resource.h>

#include <cmath>
#include <random>

using namespace KUtils;

namespace {

// Hills that bend around a sphere: some rays graze, some go far.
struct Mesh {
    // 708 quads along each side, two triangles each, make 2 * 708 * 708 = 1002528 triangles.
    static constexpr int side = 708;

    Mesh() {
        for (int j = 0; j <= side; j++)
            for (int i = 0; i <= side; i++) {
                // The last column repeats the angle of the first, so the seam closes without
                // indices that wrap around. The half step keeps b between 0.5 / 709 and 708.5 /
                // 709 of pi, off the poles, where all points of a row would fall together.
                double a = i * 2 * M_PI / side, b = (j + 0.5) * M_PI / (side + 1);
                double r = 1 + 0.1 * std::sin(20 * a) * std::sin(17 * b) + 0.02 * std::sin(101 * a + 50 * b);
                vertices.insert(vertices.end(),
                                {float(r * std::cos(a) * std::sin(b)), float(r * std::sin(a) * std::sin(b)),
                                 float(r * std::cos(b))});
            }
        for (unsigned j = 0; j < side; j++)
            for (unsigned i = 0; i < side; i++) {
                // A row has side + 1 vertices, so `above` is the same column one row on. The first
                // quad has p = 0 and above = 709 and gives the triangles 0, 1, 710 and 0, 710,
                // 709, which share a diagonal.
                unsigned p = j * (side + 1) + i, above = p + side + 1;
                faces.insert(faces.end(), {p, p + 1, above + 1, p, above + 1, above});
            }
    }
    int count() const { return int(faces.size() / 3); }
    // Fills v with the three corners one after another: k / 3 picks the corner and k % 3 the axis,
    // so v[5] is the z of the second corner.
    void getCorners(int face, float v[9]) const {
        for (int k = 0; k < 9; k++)
            v[k] = vertices[faces[size_t(face) * 3 + size_t(k) / 3] * 3 + size_t(k) % 3];
    }

    std::vector<float> vertices;
    std::vector<unsigned> faces;
};

struct Scene {
    // The body needs the mesh and the managers, which their member initialisers have made by now.
    // Both trees come from the same mesh, so the race compares them on equal triangles.
    Scene() {
        for (int i = 0; i < mesh.count(); i++) {
            float v[9];
            mesh.getCorners(i, v);
            server->addStaticTriangle(nullptr, i + 1, v);
        }
        manager->init(threads + 1, 0, nullptr, threadManager);
        server->buildAccelerators(threads, manager, nullptr, threadManager);
        embree = buildEmbree();
        makeRays();
    }

    RTCScene buildEmbree() {
        return newEmbreeMesh(device, mesh.vertices.data(), mesh.vertices.size() / 3, mesh.faces.data(),
                             mesh.faces.size() / 3);
    }

    // Coherent rays are the pixels of an image from outside; incoherent ones leave the surface in any
    // direction.
    void makeRays() {
        constexpr int width = 1024;
        // The fixed seed gives the same rays in every run.
        std::mt19937 numbers(1);
        std::uniform_real_distribution<float> turn(-1, 1);
        for (int i = 0; i < width * width; i++) {
            float x = float(i % width) / width - 0.5f, y = float(i / width) / width - 0.5f;
            // The slope reaches 0.3 to each side. From a distance of 4, the largest radius of 1.12
            // needs about 0.292, so the whole shape fits in the image. The directions are not of
            // unit length.
            rays[coherent].push_back({{0, -4, 0}, {x * 0.6f, 1, y * 0.6f}});

            float v[9];
            mesh.getCorners(int(numbers() % unsigned(mesh.count())), v);
            Ray ray;
            Vector normal = cross(Vector(v + 3) - Vector(v), Vector(v + 6) - Vector(v)), d;
            // Draws from a cube until the point lies in the unit ball, which favours no direction;
            // the corners of the cube would.
            do d = {turn(numbers), turn(numbers), turn(numbers)};
            while (d.lengthSqr() > 1);
            // Every second ray starts on the other side of its triangle. The flip has to come
            // before the test below, which turns d to the side where the ray starts.
            if (i % 2) normal = -normal;
            if (dot(d, normal) < 0) d = -d;
            for (int k = 0; k < 3; k++) {
                // Starts at the middle of the triangle, moved 0.01 along the normal so that the
                // ray does not begin on its own triangle. The cross product is not of unit length,
                // hence the division.
                ray.from[k] = (v[k] + v[3 + k] + v[6 + k]) / 3 + normal[k] * 0.01f / float(normal.length());
                ray.along[k] = d[k];
            }
            rays[incoherent].push_back(ray);
        }
    }

    static constexpr int threads = 8;
    Mesh mesh;
    DefaultRayServer* server = newDefaultRayServer();
    ResourceManager* manager = newDefaultResourceManager();
    ThreadManager* threadManager = newDefaultThreadManager();
    RTCDevice device = rtcNewDevice(nullptr);
    RTCScene embree;
    std::vector<Ray> rays[2];
};

// Built at the first call and shared by all benchmarks here. If several threads come first
// together, one builds and the others wait, as the language promises for a local static.
Scene& scene() {
    static Scene scene;
    return scene;
}

void traceRays(benchmark::State& state, Rays kind) {
    race(state, *scene().server, scene().embree, scene().rays[kind], kind);
}
BENCHMARK_CAPTURE(traceRays, coherent, coherent)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK_CAPTURE(traceRays, incoherent, incoherent)->Threads(1)->Threads(8)->UseRealTime();

void buildTrees(benchmark::State& state) {
    Scene& all = scene();
    double ours = 0, embrees = 0;
    int64_t bytes = 0;
    for (auto _ : state) {
        double start = wallTime();
        SDTree tree(all.mesh.count(), [&](int face) {
            raytree::StillTriangle triangle;
            all.mesh.getCorners(face, triangle.v);
            return triangle;
        });
        tree.build(nullptr, all.threadManager, int(state.range(0)), 0);
        double middle = wallTime();
        // This build takes no argument from the benchmark, so it is the same work for Arg(1) and
        // Arg(8).
        RTCScene scene = all.buildEmbree();
        ours += middle - start;
        embrees += wallTime() - middle;
        // Released after its time was taken; the SDTree also goes after both spans, at the end of
        // the iteration.
        rtcReleaseScene(scene);
        bytes = tree.getMemUsage();
    }
    state.counters["seconds"] = benchmark::Counter(ours, benchmark::Counter::kAvgIterations);
    state.counters["Embree's"] = benchmark::Counter(embrees, benchmark::Counter::kAvgIterations);
    state.counters["bytes a triangle"] = double(bytes) / all.mesh.count();
}
BENCHMARK(buildTrees)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
