// The hand-over to a GPU engine, with one that runs here.

#include "engines/common/ray_server.h"
#include "engines/rt/tests/engine_render.h"
#include "engines/rt/tests/idle_gpu.h"
#include "platform/environment.h"

#include <set>

using namespace KUtils;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The sky colour is the one GPURender passes to underSky. Only the device's samples have an alpha
// of 1, so the alpha of a mixed pixel is the share that the device rendered.
const AColor ofDevice(1, 0, 1, 1), ofSky(0.25f, 0.5f, 1, 0);

struct Device {
    int workers = 4, engineMode = 0;
    std::atomic<int> callsLeft = INT_MAX, tracedRays = 0;
    std::vector<std::string> calls;
} * device;

class StandIn : public Plugin, public IdleGPU {
public:
    explicit StandIn(KeloPluginDesc* desc) : desc(desc) {}
    PluginDesc* getPluginDesc() override { return desc; }
    PluginInterface* newInterface(InterfaceID id) override {
        return id == ID ? this : Plugin::newInterface(id);
    }

    int initRenderer(KeloRenderer*, int mode) override {
        device->engineMode = mode;
        return device->workers;
    }
    // Takes at most 50 samples a call and returns how many it did, so the caller has to come back
    // for the rest. Once callsLeft is used up it returns 0, which stands for a failure: with 70,
    // the 71st call fails.
    int renderSamplePacket(const RTBundleHeader*, RTSample* samples, int count, int slot) override {
        EXPECT_LT(unsigned(slot), unsigned(device->workers));
        count = std::min(count, 50);
        for (RTSample& sample : std::span(samples, size_t(count))) sample.color = ofDevice;
        return device->callsLeft-- > 0 ? count : 0;
    }

    // Turns false as soon as the calls run out, which is how a failure shows in this mode, since
    // traceRayPacket returns nothing.
    bool isMixedTraceMode() override {
        return device->engineMode == engineIntersectionOnly && device->callsLeft > 0;
    }
    int getMaxThreadSlots() override { return device->workers; }
    void traceRayPacket(const float* origins, const float* directions, const float* minDistances,
                        const float* maxDistances, int, int, int, int, const int* skip, float* results, int,
                        int count, int) override {
        // Results lie in columns of count floats: distance, two barycentric coordinates, face. A
        // face of -1 means no hit, and rays that are not reached after a failure keep it.
        std::fill_n(results, 4 * count, -1);
        device->tracedRays += count;
        // Here callsLeft counts rays, plus one for the check that ends a packet: 100 rays cost
        // 101.
        for (int i = 0; --device->callsLeft > 0 && i < count; i++)
            for (int face = 0; face < server->getNumStaticTriangles(); face++) {
                float v[9];
                server->getStaticTriangle(face, v);
                const Vector dir(directions + 4 * i), from = Vector(origins + 4 * i) - Vector(v);
                const Vector e1 = Vector(v + 3) - Vector(v), e2 = Vector(v + 6) - Vector(v);
                const float volume = dot(e1, cross(dir, e2)), t = dot(e2, cross(from, e1)) / volume;
                const float b1 = dot(from, cross(dir, e2)) / volume, b2 = dot(dir, cross(from, e1)) / volume;
                // The nearest hit so far limits the next one; before there is a hit, the ray's own
                // maximum does.
                const float end = results[3 * count + i] < 0 ? maxDistances[i] : results[i];
                // A ray parallel to the triangle has a volume of 0 and gets infinities or NaN. The
                // conditions are negated as a whole because comparisons with NaN are false, which
                // rejects such rays too.
                if (face == skip[i] ||
                    !(b1 >= 0 && b2 >= 0 && b1 + b2 <= 1 && t > minDistances[i] && t < end))
                    continue;
                int column = 0;
                for (float value : {t, b2, b1, float(face)}) results[count * column++ + i] = value;
            }
    }

    void uploadGeometryTree(RTRayserver* given) override {
        server = given;
        device->calls.push_back("tree");
    }
    void uploadLights(KeloRenderer*) override { device->calls.push_back("lights"); }
    void updateNodes(int changed) override { device->calls.push_back("nodes " + std::to_string(changed)); }
    void materialPluginChanged(PluginBase* plugin) override {
        device->calls.push_back(getKeloPlugin(plugin)->getName());
    }
    void materialPluginRemoved(PluginBase* plugin) override {
        device->calls.push_back(std::string("no ") + getKeloPlugin(plugin)->getName());
    }

private:
    KeloPluginDesc* desc;
    RTRayserver* server = nullptr;
};

struct GPURender : EngineRender {
    explicit GPURender(const std::string& scene, const char* mode = "1")
        : EngineRender(underSky("[0.25, 0.5, 1]") + scene,
                       std::string(R"("progressive_samples_per_pixel": 0, "use_opencl": )") + mode) {
        static PluginType<StandIn> type("RTOpenCL", 9002, {});
        plugins->registerPluginDesc(&type, nullptr);
        device = &state;
        threads = 8;
    }
    // The member state is destroyed before the base class, so the engine has to stop first, or its
    // threads could still reach state through device.
    ~GPURender() { stop(); }
    Device state;
};

// The mixed mode is read once in a process.
void inMixedMode(const char* mode, const std::function<void()>& test) {
    // This style starts the program anew for the child instead of only forking it, so the variable
    // is set before the mode has been read there.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Failures recorded in the child do not reach the parent by themselves. They are printed, and
    // the exit code carries the verdict: 0 passes, 1 fails.
    EXPECT_EXIT(
        {
            platform::setEnvironment("KELO_OPENCL_MIXED_MODE", mode);
            test();
            const testing::TestResult& result =
                *testing::UnitTest::GetInstance()->current_test_info()->result();
            for (int i = 0; i < result.total_part_count(); i++) std::cerr << result.GetTestPartResult(i);
            std::_Exit(result.Failed());
        },
        testing::ExitedWithCode(0), "");
}

} // namespace

TEST(GPU, RendersAloneAndTheProcessorWhereItCannot) {
    // Without workers the eight threads of the processor take over. In the last case 70 packets
    // succeed before the device is lost, and still the whole picture must be sky: none of the
    // device's samples may remain in it.
    struct {
        int workers, calls;
        const char *mode, *message;
        AColor color;
    } cases[] = {
        {4, INT_MAX, "1", "Setting up 4 thread(s)", ofDevice},
        {0, INT_MAX, "1", "Setting up 8 thread(s)", ofSky},
        {4, 70, "1", "A device was lost", ofSky},
    };
    for (const auto& [workers, calls, mode, message, color] : cases) {
        GPURender render("", mode);
        render.state.workers = workers;
        render.state.callsLeft = calls;
        EXPECT_THAT(render.run(16).pixels, Each(color)) << message;
        EXPECT_THAT(render.progress.text, HasSubstr(message));
        EXPECT_THAT(render.progress.text, HasSubstr("OpenCL renderer plugin already loaded."));
    }
}

TEST(GPU, WithoutItsPluginTheProcessorRenders) {
    struct Bare : KeloPlugin {
        using KeloPlugin::KeloPlugin;
        PluginBase* getPlugin() override { return this; }
    };
    static PluginType<Bare> type("RTCUDA", 9003, {});
    GPURender render("");
    render.plugins->registerPluginDesc(&type, nullptr);
    render.set<DefIntParam>(render.find("engine"), "use_opencl", int(engineCUDA));
    EXPECT_THAT(render.run(4).pixels, Each(ofSky));
    EXPECT_THAT(render.progress.text,
                HasSubstr("Could not obtain EXT_RTOPENCL interface from CUDA renderer plugin instance."));
}

TEST(GPU, RendersBesideTheProcessor) {
    inMixedMode("1", [] {
        GPURender render("");
        const AColor mixed = render.run(2000).at(3, 3);
        // One less than the device's 4 workers and the processor's 8 threads together.
        EXPECT_THAT(render.progress.text, HasSubstr("Setting up 11 thread(s)"));
        EXPECT_TRUE(mixed.alpha > 0 && mixed.alpha < 1);
    });
}

TEST(GPU, FindsTheSameHitsForTheProcessorAlsoWhenItFails) {
    inMixedMode("2", [] {
        const std::string scene = square("floor", 0, -5, 1.5f, "[1, 0.5, 0]") +
                                  square("roof", 1, -4, 0.5f, "[0, 1, 0]") + instance("LightOmni", "lamp");
        // Rays for a device never split. Nor do the processor's where somebody waits for the picture, so that
        // both pictures are then the same.
        struct Waited : GPURender {
            Waited(const std::string& scene, const char* mode) : GPURender(scene, mode) {
                set<DefIntParam>(find("engine"), "progressive_samples_per_pixel", 1);
            }
        };
        const Picture alone = Waited(scene, "0").run(16);
        for (int calls : {INT_MAX, 3000}) {
            Waited render(scene, "1");
            render.state.workers = render.threads;
            render.state.callsLeft = calls;
            const Picture picture = render.run(16);
            EXPECT_EQ(render.state.engineMode, engineIntersectionOnly);
            // Guards against pictures that agree only because the processor did the tracing alone.
            EXPECT_GT(render.state.tracedRays, 100);
            for (size_t i = 0; i < picture.pixels.size(); i++)
                ASSERT_NEAR(picture.pixels[i].color.g, alone.pixels[i].color.g, 1e-3) << i;
        }
    });
}

TEST(GPU, IsToldOfEdits) {
    GPURender render(square("wall", 0, -5, 1, "[1, 1, 1]") + instance("LightRectangle", "lamp"));
    render.engine.setSampleLimit(4);
    render.start();
    KeloPlugin *paint = render.find("wall/brdf"), *lamp = render.find("lamp");
    // Waits for the commit and empties the list, so that a check sees just the calls since the one
    // before.
    auto takeCalls = [&] {
        render.commitAndWait();
        return std::exchange(render.state.calls, {});
    };
    EXPECT_THAT(takeCalls(), ElementsAre("tree", "lights", "no mark", "nodes 0"));
    render.set<DefColorParam>(paint, "color", Color(1, 0, 0));
    // The edit is reported for the material's parts and for the node that wears it, in an order
    // the test leaves open, and the tree is not sent. The lamp's size below changes a shape, so
    // there the tree goes out again.
    EXPECT_THAT(takeCalls(),
                testing::UnorderedElementsAre("no mark", "wall/brdf", "wall/mtl", "wall", "nodes 0"));
    render.set<DefFloatParam>(lamp, "u_size", 3.0f);
    EXPECT_THAT(takeCalls(), ElementsAre("no mark", "lamp", "tree", "nodes 1", "lights"));
}
