// Renders a scene at fixed samples and says how long it took, how many rays that were a second, and where the
// time went:   bench_room [SCENE [IMAGE [SUBDIVS]]]

#include "imageio/region/region_data.h"
#include "platform/debug.h"
#include "sdk/plugin/plugin_manager.h"
#include "sdk/progress/simplified_progress.h"

#include <kelo/core.h>
#include <kelo/renderer.h>
#include <kelo/scene.h>
#include <kelo/sequence.h>

#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <dlfcn.h>
#include <execinfo.h>
#include <filesystem>
#include <sys/time.h>

using namespace KUtils;

namespace {

struct Messages : SimplifiedProgressCallback {
    // Errors and warnings go to stderr, which keeps stdout for the results.
    void DumpMsg(int, int level, const char* format, ...) override {
        if (level > messageWarning) return;
        va_list arguments;
        va_start(arguments, format);
        std::vfprintf(stderr, format, arguments);
        va_end(arguments);
    }
    void WriteLine(const char*) override {}
};

// Takes the stacks of running threads at a steady pace: a sample counts for the innermost job that it is in.
class Profile {
public:
    // A sample every 4 ms of processor time fills 65536 places after about 262 s, summed over all
    // threads: with 8 busy threads, after some 33 s. Later samples are dropped.
    static constexpr int maxSamples = 1 << 16, maxDepth = 24;

    void start() {
        void* warm[1];
        backtrace(warm, 1); // the first call loads a library, which no signal handler may do
        // A handler has to be a plain function, so the lambda captures nothing and finds the
        // profile through the static instance.
        std::signal(SIGPROF, [](int) { instance.take(); });
        setPace(4000);
    }
    void stop() { setPace(0); }

    void print() const {
        // take() also counts samples that found no place, so count can exceed what is stored.
        const int taken = std::min<int>(count, maxSamples);
        constexpr const char* jobs[] = {"tracing", "textures", "lights", "materials", "other"};
        int share[std::size(jobs)] = {};
        for (int i = 0; i < taken; i++) share[jobOf(stacks[i])]++;
        for (size_t i = 0; i < std::size(jobs); i++)
            std::printf("%-10s %5.1f %%\n", jobs[i], 100.0 * share[i] / std::max(taken, 1));
    }

    static Profile instance;

private:
    struct Stack {
        int depth;
        void* frames[maxDepth];
    };

    static void setPace(int microseconds) {
        // The first pair is the interval and the second the time to the first signal; zeros stop
        // the timer. ITIMER_PROF runs with the processor time of the whole process, so waiting
        // threads do not add samples.
        itimerval pace{{0, microseconds}, {0, microseconds}};
        setitimer(ITIMER_PROF, &pace, nullptr);
    }
    void take() {
        // Handlers may run on several threads at once. The atomic increment gives each its own
        // place without a lock, which a handler must not wait for.
        int i = count++;
        if (i < maxSamples) stacks[i].depth = backtrace(stacks[i].frames, maxDepth);
    }
    // Returns an index into the jobs of print(). Goes from the innermost frame outwards and stops
    // at the first match, so a texture lookup that a material asked for counts as textures, not as
    // materials.
    static int jobOf(const Stack& stack) {
        // The first two frames belong to the signal handling, not to the interrupted work.
        for (int i = 2; i < stack.depth; i++) {
            Dl_info place;
            if (!dladdr(stack.frames[i], &place)) continue;
            // Only the part from the last slash is searched, so that a folder's name can't match.
            const char* library = std::strrchr(place.dli_fname, '/');
            auto in = [&](const char* name) { return library && std::strstr(library, name); };
            // dladdr may find the library but no symbol, and then dli_sname is null.
            auto at = [&](const char* name) { return place.dli_sname && std::strstr(place.dli_sname, name); };
            if (at("findIntersection")) return 0;
            if (in("kelo_Tex") || in("kelo_UVW") || at("BitmapBuffer")) return 1;
            if (in("kelo_Light")) return 2;
            if (in("kelo_BRDF") || in("kelo_Mtl")) return 3;
        }
        return 4;
    }

    std::atomic<int> count = 0;
    // About 13 MB with 64-bit pointers. They are part of the static instance, so that the handler
    // has no need to allocate.
    Stack stacks[maxSamples];
};

Profile Profile::instance;

int fail(const ErrorCode& error) {
    char text[1024];
    error.getErrorString(text, sizeof text);
    std::fprintf(stderr, "%s\n", text);
    return 1;
}

} // namespace

int main(int argc, char** argv) {
    // Both paths are made absolute before the current folder changes below; a relative argument
    // would otherwise be looked up in the scene's folder.
    const auto scenePath =
        std::filesystem::absolute(argc > 1 ? argv[1] : SOURCE_FOLDER "/examples/room.klscene");
    const auto imagePath = argc > 2 ? std::filesystem::absolute(argv[2]) : "";
    const int subdivs = argc > 3 ? std::atoi(argv[3]) : 4;
    platform::setDebugOutput([](const char*) {});
    std::filesystem::current_path(scenePath.parent_path()); // the scene names its files from there

    keloInit(0, nullptr);
    Messages progress;
    DefaultPluginManager* plugins = newDefaultPluginManager();
    plugins->loadLibrary(KELO_STAGE "/keloplugins/kelo_*.so", nullptr, &progress);
    // Made outside the block and deleted after it, so that the renderer, the scene and the
    // sequence are gone before the managers that they were given.
    ThreadManager* threads = newDefaultThreadManager();
    {
        KeloRTPluginRenderer renderer;
        renderer.init(plugins);
        KeloScene scene(plugins);
        if (ErrorCode error = scene.readFile(scenePath.c_str(), &progress); error.error()) return fail(error);

        DefaultGlobalLightManager lights;
        KeloSequenceData sequence;
        KeloFrameData frame;
        sequence.progress = &progress;
        sequence.threadManager = threads;
        sequence.globalLightManager = &lights;
        renderer.beginSequence(&sequence);
        // Set after beginSequence(), so that these values replace whatever that call leaves in the
        // sampler.
        sequence.imageSampler.type = 0; // the same number of samples in every run
        sequence.imageSampler.fixed_subdivs = subdivs;
        // Without an image argument no file name is set. The interface is asked for first, since
        // the sequence may not offer it.
        if (argc > 2)
            if (auto* output = queryInterface<SequenceDataOutputOptions>(&sequence))
                output->setFileName(imagePath.c_str());
        renderer.beginFrame(&frame);

        timespec before, after;
        // Only the rendering is timed, with the start and stop of the profile; loading the scene
        // and beginFrame() are not.
        clock_gettime(CLOCK_MONOTONIC, &before);
        Profile::instance.start();
        renderer.renderImage({});
        Profile::instance.stop();
        clock_gettime(CLOCK_MONOTONIC, &after);
        const double seconds =
            double(after.tv_sec - before.tv_sec) + double(after.tv_nsec - before.tv_nsec) * 1e-9;
        // Read while the frame and the sequence are still open.
        const double rays = double(sequence.rayServer->getRayCount());

        renderer.endFrame();
        renderer.endSequence();
        // The samples are the square of the argument: the default of 4 gives 16 a pixel.
        std::printf("%d x %d, %d samples a pixel, %d threads: %.2f s, %.2f million rays a second\n",
                    frame.imgWidth, frame.imgHeight, subdivs * subdivs, sequence.numThreads, seconds,
                    rays / seconds * 1e-6);
        Profile::instance.print();
        scene.clear();
    }
    deleteDefaultThreadManager(threads);
    deleteDefaultPluginManager(plugins);
    keloDone();
}
