// The progressive engine beside the bucket renderer, on one thread and on many, and how soon it shows edits:
// bench_progressive [SCENE [MATERIAL'S BRDF]]

#include "bench/meters.h"
#include "engines/rt/tests/engine_render.h"

using namespace KUtils;

namespace {

// Enough for a render of some seconds, beside which the wait for its last bundles (0.2 s) hardly counts.
constexpr int subdivs = 8;

struct Speed {
    double perSecond, perProcessorSecond; // rays
};

struct Room : EngineRender {
    // The plug-ins are loaded before the scene is read, since the file can only use types that are
    // known by then.
    Room(const std::string& path, int threadCount) : EngineRender("", R"("gi_depth": 4)") {
        plugins->loadLibrary(KELO_STAGE "/keloplugins/kelo_*.so", nullptr, nullptr);
        if (scene.readFile(path.c_str(), &progress).error()) throw std::runtime_error("cannot read " + path);
        edits.scanScene();
        threads = threadCount;
        keepsPictures = false;
        renderer.onActive = [this](bool begins) {
            threadManager->setLowPriority(false);
            // One subtraction serves both calls: at the beginning it turns 0 into the starting
            // time, and at the end the starting time into the duration. Beginning at 100 s and
            // ending at 107 s leaves 7. A further render would add its duration to that.
            wall = wallTime() - wall;
            processor = processorTime(CLOCK_PROCESS_CPUTIME_ID) - processor;
            if (begins) sequence.imageSampler = {.type = fixedSampler, .fixed_subdivs = subdivs};
        };
    }
    // Renders the scene at half its width and height.
    Speed measure(bool progressive) {
        // Sizes that the scene does not set are left alone. A second call on the same Room would
        // halve the rest again, so main builds a new Room for each measurement.
        if (KeloPlugin* output = find("/output"))
            for (const char* name :
                 {"img_width", "img_height", "bmp_width", "bmp_height", "rgn_width", "rgn_height"})
                if (output->paramList.isSet(name))
                    set<DefIntParam>(output, name, output->getParameter(name)->getInt(0, 0) / 2);
        set<DefIntParam>(find("engine"), "enabled", int(progressive));
        if (progressive) {
            // 64 passes, the square of the subdivs that onActive fixes for the image sampler, so
            // that both ways of rendering do comparable work.
            run(subdivs * subdivs);
        } else {
            const std::lock_guard lock(renderer.queue.editMutex);
            render();
        }
        // Valid only after the render has ended, when onActive has turned both clocks into
        // durations.
        return {double(renderer.rays) / wall, double(renderer.rays) / processor};
    }
    double wall = 0, processor = 0;
};

template<class Action> double timeOf(const Action& action) {
    const double start = wallTime();
    action();
    return wallTime() - start;
}

// Measures how soon the first pass follows an edit of the material "paint". The render still runs afterwards.
void timeEdits(Room& room, const char* paint, const char* kind, double (*clock)()) {
    room.start();
    std::vector<double> delays;
    for (int i = 0; i < 21; i++) {
        // Lets the render get going again, so that each edit interrupts work in progress.
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        const double start = clock();
        // The grey rises from 0 to 1 in steps of 0.05, so no edit repeats the colour before it.
        room.set<DefColorParam>(room.find(paint), "diffuse", Color(float(i) / 20));
        room.commitAndWait();
        room.waitFor([&] { return room.events.publishesSinceStart > 0; });
        delays.push_back(clock() - start);
    }
    // Of 21 sorted delays, number 10 has ten on either side and is the median.
    std::ranges::sort(delays);
    std::printf("first pass after a material edit: %.3f s %s (median), %.3f s (worst)\n", delays[10], kind,
                delays.back());
}

} // namespace

int main(int argc, char** argv) {
    // Made absolute before the working folder changes; afterwards a relative argument would point
    // elsewhere.
    const auto path = std::filesystem::absolute(argc > 1 ? argv[1] : SOURCE_FOLDER "/examples/room.klscene");
    std::filesystem::current_path(path.parent_path()); // the scene names its files from there
    const int threads = getDefaultNumThreads();
    std::setvbuf(stdout, nullptr, _IOLBF, 0);

    // Each temporary Room is destroyed before the next is built, so no two compete for the
    // processor or for memory.
    const Speed buckets = Room(path, threads).measure(false), many = Room(path, threads).measure(true);
    const Speed one = Room(path, 1).measure(true);
    std::printf("million rays a second:           buckets %.2f, progressive %.2f (%.2f of it)\n",
                buckets.perSecond * 1e-6, many.perSecond * 1e-6, many.perSecond / buckets.perSecond);
    std::printf("the same a second of processor:  buckets %.2f, progressive %.2f (%.2f of it)\n",
                buckets.perProcessorSecond * 1e-6, many.perProcessorSecond * 1e-6,
                many.perProcessorSecond / buckets.perProcessorSecond);
    // The second figure leaves out time lost to other programs: if each processor second of 8
    // threads yields 0.9 of what a single thread gets, it shows 7.2.
    std::printf("%d threads against one:           %.2f times (%.2f by processor time)\n", threads,
                many.perSecond / one.perSecond, threads * many.perProcessorSecond / one.perProcessorSecond);

    const char* paint = argc > 2 ? argv[2] : "/mtl/wall/brdf";
    // The processor clock suits a single thread, as waiting for a busy machine does not count.
    // This Room is gone before the one with all threads is built.
    if (Room alone(path, 1); alone.find(paint))
        timeEdits(alone, paint, "of one thread", [] { return processorTime(CLOCK_PROCESS_CPUTIME_ID); });
    else
        return std::fputs("there is no such material\n", stderr);
    Room room(path, threads);
    timeEdits(room, paint, "by the clock", wallTime);
    // timeEdits leaves the render running; the pause makes sure that stop meets it in full work.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    std::printf("stop:                             %.3f s\n", timeOf([&] { room.stop(); }));
}
