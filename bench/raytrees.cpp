// Rays a second on a million triangles, beside Embree's on the same rays. Both take turns on the same cores,
// and each is charged for its own processor time: the ratio holds on a busy machine too.

#include "sdk/threads/thread_manager.h"

#include <kelo/rayserver.h>
#include <kelo/raytree/trees.h>
#include <kelo/resource.h>

#include <benchmark/benchmark.h>
#include <embree3/rtcore.h>

#include <chrono>
#include <cmath>
#include <ctime>
#include <random>

using namespace KUtils;

namespace {

double processorTime() {
    timespec now;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return double(now.tv_sec) + double(now.tv_nsec) * 1e-9;
}
double wallTime() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// Hills that bend around a sphere: some rays graze, some go far.
struct Mesh {
    static constexpr int side = 708;

    Mesh() {
        for (int j = 0; j <= side; j++)
            for (int i = 0; i <= side; i++) {
                double a = i * 2 * M_PI / side, b = (j + 0.5) * M_PI / (side + 1);
                double r = 1 + 0.1 * std::sin(20 * a) * std::sin(17 * b) + 0.02 * std::sin(101 * a + 50 * b);
                vertices.insert(vertices.end(),
                                {float(r * std::cos(a) * std::sin(b)), float(r * std::sin(a) * std::sin(b)),
                                 float(r * std::cos(b))});
            }
        for (unsigned j = 0; j < side; j++)
            for (unsigned i = 0; i < side; i++) {
                unsigned p = j * (side + 1) + i, above = p + side + 1;
                faces.insert(faces.end(), {p, p + 1, above + 1, p, above + 1, above});
            }
    }
    int count() const { return int(faces.size() / 3); }
    void getCorners(int face, float v[9]) const {
        for (int k = 0; k < 9; k++)
            v[k] = vertices[faces[size_t(face) * 3 + size_t(k) / 3] * 3 + size_t(k) % 3];
    }

    std::vector<float> vertices;
    std::vector<unsigned> faces;
};

struct Ray {
    float from[3], along[3];
};

enum Rays { coherent, incoherent };

struct Scene {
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
        RTCScene scene = rtcNewScene(device);
        RTCGeometry geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
        rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3,
                                   mesh.vertices.data(), 0, 12, mesh.vertices.size() / 3);
        rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, mesh.faces.data(), 0,
                                   12, mesh.faces.size() / 3);
        rtcCommitGeometry(geometry);
        rtcAttachGeometry(scene, geometry);
        rtcReleaseGeometry(geometry);
        rtcCommitScene(scene);
        return scene;
    }

    // An image from outside; and what leaves the surface in any direction.
    void makeRays() {
        constexpr int width = 1024;
        std::mt19937 numbers(1);
        std::uniform_real_distribution<float> turn(-1, 1);
        for (int i = 0; i < width * width; i++) {
            float x = float(i % width) / width - 0.5f, y = float(i / width) / width - 0.5f;
            rays[coherent].push_back({{0, -4, 0}, {x * 0.6f, 1, y * 0.6f}});

            float v[9];
            mesh.getCorners(int(numbers() % unsigned(mesh.count())), v);
            Ray ray;
            Vector normal = cross(Vector(v + 3) - Vector(v), Vector(v + 6) - Vector(v)), d;
            do d = {turn(numbers), turn(numbers), turn(numbers)};
            while (d.lengthSqr() > 1);
            if (i % 2) normal = -normal;
            if (dot(d, normal) < 0) d = -d;
            for (int k = 0; k < 3; k++) {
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

Scene& scene() {
    static Scene scene;
    return scene;
}

struct Nearest final : IntersectCallback {
    bool onHit(RayQuery&, GenericPrimitive* hit, int) override {
        hits += hit != nullptr;
        return false;
    }
    int hits = 0;
};

int traceOurs(const Ray* rays, int count, int thread) {
    Nearest nearest;
    for (int i = 0; i < count; i++) {
        RayQuery ray;
        double from[3] = {rays[i].from[0], rays[i].from[1], rays[i].from[2]};
        ray.set(from, rays[i].along, 0, 1e18, 0);
        scene().server->intersect(ray, thread, &nearest, 0);
    }
    return nearest.hits;
}

int traceEmbree(const Ray* rays, int count, Rays kind) {
    int hits = 0;
    RTCIntersectContext context;
    rtcInitIntersectContext(&context);
    if (kind == coherent) context.flags = RTC_INTERSECT_CONTEXT_FLAG_COHERENT;
    for (int i = 0; i < count; i++) {
        RTCRayHit ray = {};
        ray.ray.org_x = rays[i].from[0];
        ray.ray.org_y = rays[i].from[1];
        ray.ray.org_z = rays[i].from[2];
        ray.ray.dir_x = rays[i].along[0];
        ray.ray.dir_y = rays[i].along[1];
        ray.ray.dir_z = rays[i].along[2];
        ray.ray.tfar = INFINITY;
        ray.ray.mask = ~0u;
        ray.hit.geomID = RTC_INVALID_GEOMETRY_ID;
        rtcIntersect1(scene().embree, &context, &ray);
        hits += ray.hit.geomID != RTC_INVALID_GEOMETRY_ID;
    }
    return hits;
}

void traceRays(benchmark::State& state, Rays kind) {
    constexpr int block = 4096;
    const std::vector<Ray>& rays = scene().rays[kind];
    size_t place = rays.size() / 8 * size_t(state.thread_index());
    double ours = 0, embrees = 0, traced = 0, wrong = 0;
    for (auto _ : state) {
        const Ray* some = &rays[place];
        place = (place + block) % rays.size();
        double start = processorTime();
        int hits = traceOurs(some, block, state.thread_index());
        double middle = processorTime();
        wrong += std::abs(hits - traceEmbree(some, block, kind));
        ours += middle - start;
        embrees += processorTime() - middle;
        traced += block;
    }
    using benchmark::Counter;
    state.counters["Mrays/s a thread"] = Counter(traced / ours / 1e6, Counter::kAvgThreads);
    state.counters["Embree's"] = Counter(traced / embrees / 1e6, Counter::kAvgThreads);
    state.counters["ratio"] = Counter(embrees / ours, Counter::kAvgThreads);
    state.counters["hits apart"] = wrong;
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
        RTCScene scene = all.buildEmbree();
        ours += middle - start;
        embrees += wallTime() - middle;
        rtcReleaseScene(scene);
        bytes = tree.getMemUsage();
    }
    state.counters["seconds"] = benchmark::Counter(ours, benchmark::Counter::kAvgIterations);
    state.counters["Embree's"] = benchmark::Counter(embrees, benchmark::Counter::kAvgIterations);
    state.counters["bytes a triangle"] = double(bytes) / all.mesh.count();
}
BENCHMARK(buildTrees)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
