// Scenes too large to copy: ten thousand nodes on one mesh, and a proxy of twenty million triangles.
// For a figure of memory, run one benchmark alone: --benchmark_filter=manyNodes

#include "bench/ray_race.h"
#include "geometry/meshplugins/mesh_file/tests/proxy_scene.h"

using namespace KUtils;

namespace {

// A hundred by a hundred rough balls of 4,050 triangles, turned and stretched, on a field before the camera.
struct Field {
    // Also fixes the size of the picture in makeRays: 100 rows, 3 apart from z = -30 on, end at z
    // = -327.
    static constexpr int side = 100;

    Field() {
        // Wraps the sheet round a ball, with x as the longitude and y as the latitude. For y = 1
        // the latitude is 1.55, just short of pi / 2, where the cosine is still 0.02, so the rows
        // there do not shrink to a point.
        for (size_t i = 0; i < ball.vertices.size(); i++) {
            const float a = ball.vertices[i].x * pi, b = ball.vertices[i].y * 1.55f;
            ball.normals[i] = {std::cos(a) * std::cos(b), std::sin(a) * std::cos(b), std::sin(b)};
            // The radius swings between 0.85 and 1.15 while the normals stay those of a smooth
            // ball. Both angles must be read before this line overwrites the vertex.
            ball.vertices[i] = ball.normals[i] * (1 + 0.15f * std::sin(7 * a) * std::sin(9 * b));
        }
        std::uniform_real_distribution<float> around(-1, 1);
        for (int i = 0; i < side * side; i++) {
            const float turn = 3 * around(numbers), c = std::cos(turn), s = std::sin(turn);
            // The determinant is the middle stretch alone, 0.8 to 1.6, because c * c + s * s = 1:
            // no placement is flat or mirrored, whatever numbers are drawn.
            const Matrix m({c, 0, s}, {0, 1.2f + 0.4f * around(numbers), 0}, {-s, 0.3f * around(numbers), c});
            placements.push_back({m,
                                  {3.0f * float(i % side - side / 2) + around(numbers), around(numbers) - 20,
                                   -3.0f * float(i / side) - 30 + around(numbers)}});
        }
    }

    std::string asScene() const {
        std::ostringstream text;
        // Nine significant digits bring a float back exactly, so the scene read from this text can
        // have the same placements as the one given to Embree.
        text.precision(9);
        text << ball.asPlugin(R"("dynamic_geometry": true)");
        for (const Transform& t : placements) {
            text << R"(, {"type": "OrlithNode", "name": "node)" << &t - placements.data()
                 << R"(", "params": {"geometry": {"plugin": "sheet"}, "material": {"plugin": "formula"}, )"
                 << R"("transform": {"matrix": [)";
            for (int i = 0; i < 9; i++) text << t.m.f[i / 3][i % 3] << (i < 8 ? "," : R"(], "offset": [)");
            text << t.offs.x << "," << t.offs.y << "," << t.offs.z << "]}}}";
        }
        return text.str();
    }

    RTCScene asEmbree(RTCDevice device) const {
        // The mesh uses the ball's own lists, so this Field must outlive the returned scene and
        // its ball must not change.
        RTCScene mesh = newEmbreeMesh(device, ball.vertices.data(), ball.vertices.size(), ball.faces.data(),
                                      ball.faces.size() / 3);
        RTCScene scene = rtcNewScene(device);
        for (const Transform& placement : placements) {
            RTCGeometry instance = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_INSTANCE);
            rtcSetGeometryInstancedScene(instance, mesh);
            // Embree reads twelve floats from here, three columns and then the offset: Transform
            // must keep its matrix first and its offset right behind it, without gaps.
            rtcSetGeometryTransform(instance, 0, RTC_FORMAT_FLOAT3X4_COLUMN_MAJOR, &placement);
            rtcCommitGeometry(instance);
            rtcAttachGeometry(scene, instance);
            rtcReleaseGeometry(instance);
        }
        rtcCommitScene(scene);
        return scene;
    }

    // Coherent rays are the pixels of an image of the field; incoherent ones leave the balls in any
    // direction.
    std::vector<Ray> makeRays(Rays kind) {
        constexpr int width = 1024;
        std::uniform_real_distribution<float> around(-1, 1);
        std::vector<Ray> rays;
        for (int i = 0; i < width * width; i++) {
            // The slope goes from -0.06 in the top row to nearly -0.56 in the bottom one. From the
            // origin, the first comes down to y = -20 at z = -333, just behind the last balls, and
            // the second at z = -36, near the first ones.
            Vector from, along{float(i % width) / width - 0.5f, -0.06f - 0.5f * float(i / width) / width, -1};
            if (kind == incoherent) {
                const Transform& placement = placements[numbers() % placements.size()];
                const Vector p = ball.vertices[numbers() % ball.vertices.size()];
                // Starts a hundredth outside the surface, so that the ray does not hit the
                // triangle it leaves.
                from = placement * (p * 1.01f);
                along = {around(numbers), around(numbers), around(numbers)};
                // m * p points from the ball's centre to the start; a direction against it would
                // enter the ball and is turned round.
                if (dot(along, placement.m * p) < 0) along = -along;
            }
            rays.push_back({{from.x, from.y, from.z}, {along.x, along.y, along.z}});
        }
        return rays;
    }

    // The fixed seed gives each new Field the same placements. makeRays draws on from the same
    // generator, but only for incoherent rays.
    std::mt19937 numbers{1};
    Sheet ball{45};
    std::vector<Transform> placements;
};

// Measures the time from the scene's text to the first point that is shaded.
void manyNodes(benchmark::State& state) {
    const std::string text = Field().asScene();
    for (auto _ : state) {
        const double start = wallTime(), processorStart = processorTime(CLOCK_PROCESS_CPUTIME_ID);
        MeshScene scene(text);
        scene.threads = getDefaultNumThreads();
        scene.width = scene.height = 512;
        // Threads of the render may call look at the same time; the flag lets one of them write
        // the counters, once for each scene.
        std::once_flag first;
        scene.material->look = [&](KeloContext&) {
            std::call_once(first, [&] {
                state.counters["seconds to the first hit"] = wallTime() - start;
                state.counters["of the processor"] = processorTime(CLOCK_PROCESS_CPUTIME_ID) - processorStart;
            });
            return Color::white();
        };
        scene.render();
    }
    state.counters["peak MB"] = peakMegabytes();
}
BENCHMARK(manyNodes)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

struct Rivals {
    // Members are built in the order of their declaration before this body runs: field comes
    // first, because the others are made from it. Eight threads cover the thread indices 0 to 7
    // that the benchmarks below pass to the server.
    Rivals() {
        ours.threads = 8;
        ours.begin();
        for (const std::vector<Ray>& some : rays) // expands all geometry that they reach, before the race
            traceOurs(*ours.sequence.rayServer, some.data(), int(some.size()), 0);
    }
    Field field;
    MeshScene ours{field.asScene()};
    RTCScene embree = field.asEmbree(rtcNewDevice(nullptr));
    // Indexed by Rays in traceInstances, so the order must follow the enum: coherent is 0.
    std::vector<Ray> rays[2] = {field.makeRays(coherent), field.makeRays(incoherent)};
};

void traceInstances(benchmark::State& state, Rays kind) {
    // Never deleted: the plug-in libraries are unloaded before static objects are destroyed.
    static Rivals& rivals = *new Rivals;
    race(state, *rivals.ours.sequence.rayServer, rivals.embree, rivals.rays[kind], kind);
}
BENCHMARK_CAPTURE(traceInstances, coherent, coherent)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK_CAPTURE(traceInstances, incoherent, incoherent)->Threads(1)->Threads(8)->UseRealTime();

// Hills from -1 to 1 in 32 x 32 voxels of 19,602 triangles.
void writeHills(const std::string& path) {
    constexpr int tiles = 32, cells = 99;
    const Sheet tile(cells);
    std::vector<IndexTriple> faces(tile.faces.size() / 3);
    std::memcpy(faces.data(), tile.faces.data(), tile.faces.size() * sizeof(int));
    PFileStream stream;
    stream.create(path.c_str(), 0);
    std::unique_ptr<MeshStreamState> file = MeshInterface::openStream(&stream, false);
    for (int t = 0; t < tiles * tiles; t++) {
        std::vector<Vector> vertices;
        for (int i = 0; i < (cells + 1) * (cells + 1); i++) {
            // Neighbouring tiles repeat their common border: column 99 of tile 0 and column 0 of
            // tile 1 are both step 99 of 3168, x = -0.9375, computed from equal integers, so no
            // crack opens between them.
            const float x = 2.0f * float(t % tiles * cells + i % (cells + 1)) / (tiles * cells) - 1;
            const float y = 2.0f * float(t / tiles * cells + i / (cells + 1)) / (tiles * cells) - 1;
            vertices.emplace_back(
                x, y, 0.05f * std::sin(19 * x) * std::cos(13 * y) + 0.002f * std::sin(400 * x * y));
        }
        const TestVoxel voxel = TestVoxel().withTriangles(vertices, faces);
        MeshInterface::addVoxel(voxel.voxel.get(), voxel.box, voxel.flags, *file);
    }
    MeshInterface::finishStream(std::move(file));
}

// Renders a near view that holds a hundredth of the hills, then all of them under a memory limit (the
// argument, in megabytes), then all without one.
void largeProxy(benchmark::State& state) {
    const TestFolder folder;
    writeHills(folder / "hills.klmesh");
    const auto render = [&](const std::string& name, const char* distance, int limit) {
        MeshScene scene(placedProxyOf(folder / "hills.klmesh", "",
                                      R"("transform": {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [0,0,-)" +
                                          std::string(distance) + "]}"));
        scene.threads = 8;
        scene.width = scene.height = 768;
        scene.setup = [=](KeloSequenceData& s) { s.raycaster.dynMemLimit = limit; };
        // The normal and the face number become the colour, so comparing pixels also notices a
        // wrong triangle, not just a wrong outline.
        scene.material->look = [](KeloContext& ctx) {
            return Color(ctx.normal.x, ctx.normal.y, float(ctx.faceIndex));
        };
        const double start = processorTime(CLOCK_PROCESS_CPUTIME_ID);
        std::vector<Color> colors;
        scene.render([&](KLRegionData& image) {
            const Color* pixels = image.getChannel(0)->pixels<Color>();
            colors.assign(pixels, pixels + scene.width * scene.height);
            state.counters[name + ": MB at the end"] =
                double(scene.sequence.resourceManager->getMemUsage() >> 20);
        });
        state.counters[name + ": processor seconds"] = processorTime(CLOCK_PROCESS_CPUTIME_ID) - start;
        state.counters[name + ": peak MB"] = peakMegabytes();
        return colors;
    };
    for (auto _ : state) {
        // The order matters: the peak belongs to the process and can only rise, so the smallest
        // view comes first and the unlimited render last. The digits in the names keep this order
        // in the report, which sorts counters by name.
        render("1 near", "0.24", 0);
        const std::vector<Color> limited = render("2 limited", "2.45", int(state.range(0)));
        if (render("3 whole", "2.45", 0) != limited) state.SkipWithError("the pixels differ");
    }
}
BENCHMARK(largeProxy)->Arg(280)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

} // namespace
