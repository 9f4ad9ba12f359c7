// Gives every registered plug-in type awkward values for each of its parameters, in a tiny render. It may
// refuse them or render what it likes; it may not crash, turn a deaf ear to abort, fill the memory or give
// pixels that are no numbers.
//
//     ./test awkward                                         a fixed sample of the cases of every type
//     KELO_AWKWARD_TYPES=TexChecker,Light ./test awkward     all cases of the types whose names begin so
//     KELO_AWKWARD_ALL=1 ./test --asan awkward               everything, under the address sanitizer
//
// The scene of a case that fails is kept, for ./render.

#include "host/advanced_plugin_renderer.h"
#include "imageio/region/region_data.h"
#include "scenedata/klmesh/tests/test_voxels.h"
#include "sdk/progress/tests/messages.h"
#include "tests/awkward/scenes.h"

#include <gtest/gtest.h>

#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <thread>

using namespace KUtils;
using namespace awkward;
using namespace std::chrono_literals;

namespace {

// Of processor time, since the machine may be busy.
constexpr double secondsBeforeAbort = 0.1;
#ifdef __SANITIZE_ADDRESS__
constexpr double secondsToHear = 5;
#else
constexpr double secondsToHear = 1.5;
#endif
constexpr auto longestWait = 120s; // of the clock: a deadlock
constexpr long mostKilobytes = 2 << 20;
constexpr size_t sampledCases = 24; // of each type
constexpr int mostFailures = 8;     // of each type: the rest are likely the same

enum Verdict { passed = 0, deaf = 101, greedy, notFinite, unreadable };

std::string explain(int status) {
    if (WIFSIGNALED(status)) return std::string("crashes: ") + strsignal(WTERMSIG(status));
    switch (WEXITSTATUS(status)) {
    case deaf:
        return "does not hear the abort";
    case greedy:
        return "takes more than 2 GB";
    case notFinite:
        return "gives a pixel that is not finite";
    case unreadable:
        return "cannot be read: the test is at fault";
    default:
        return "is stopped by the sanitizer";
    }
}

class TinyRenderer : public AdvancedPluginRenderer {
public:
    TinyRenderer() { load_library(KELO_STAGE "/keloplugins/kelo_*.so"); }

    void prepareSequence(KeloSequenceData& sequence) override { sequence.progress = &messages; }
    void modifySequenceData(KeloSequenceData* sequence) override {
        sequence->numThreads = 2;
        // A progressive engine would rest at its limit, and wait for edits.
        for (KeloPlugin* plugin : getPlugins())
            if (auto* engine = queryInterface<RTEngineInterface>(plugin)) engine->setStopWhenDone(true);
    }
    void renderActiveEnd() override {
        KLRegionData& image = *getSequenceData()->imageRegion;
        const Color* pixels = image.getChannel(0)->pixels<Color>();
        for (int i = 0; pixels && i < image.getWidth() * image.getHeight(); i++)
            if (!std::isfinite(pixels[i].r) || !std::isfinite(pixels[i].g) || !std::isfinite(pixels[i].b))
                _exit(notFinite);
    }

    struct : Messages {
        int GetAbort() override {
            if (callsToCancel > 0 && --callsToCancel == 0) SetAbort(1);
            return Messages::GetAbort();
        }
        std::atomic<int> callsToCancel = 0; // 0: never
    } messages;
};

double getProcessorSeconds() { return double(std::clock()) / CLOCKS_PER_SEC; }

// Aborts the case that takes its time, and ends the process when that does not help.
[[noreturn]] void watch(const std::atomic<size_t>& current, Messages& messages) {
    size_t watched = SIZE_MAX;
    double start = 0;
    std::chrono::steady_clock::time_point began;
    while (true) {
        std::this_thread::sleep_for(20ms);
        if (std::exchange(watched, current) != current) {
            start = getProcessorSeconds();
            began = std::chrono::steady_clock::now();
        }
        const double used = getProcessorSeconds() - start;
        const auto waited = std::chrono::steady_clock::now() - began;
        if (used > secondsBeforeAbort) messages.SetAbort(1);
        if (used > secondsBeforeAbort + secondsToHear || waited > longestWait) _exit(deaf);
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        if (usage.ru_maxrss > mostKilobytes) _exit(greedy);
    }
}

// In a process of its own, from the current case on.
[[noreturn]] void renderCases(const Subject& subject, const std::vector<Case>& cases,
                              std::atomic<size_t>& current) {
    TinyRenderer renderer;
    std::thread(watch, std::cref(current), std::ref(renderer.messages)).detach();
    const auto render = [&](int callsToCancel) {
        renderer.messages.SetAbort(0);
        renderer.messages.text.clear();
        if (!renderer.readKLScene("scene.klscene")) _exit(unreadable);
        renderer.messages.callsToCancel = callsToCancel;
        renderer.renderOperation();
        renderer.messages.callsToCancel = 0;
        renderer.cleanUp();
    };
    for (; current < cases.size(); current++) {
        std::ofstream("scene.klscene") << subject.makeScene(cases[current]);
        render(0);
        if (current > 0) continue;
        for (int calls = 1; calls < 250; calls += 19) render(calls); // cancelled between any two hooks
    }
    _exit(passed);
}

// Child processes count on it too.
std::atomic<size_t>& newSharedCounter() {
    void* shared = mmap(nullptr, sizeof(size_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    return *new (shared) std::atomic<size_t>(0);
}

void tryCases(const Subject& subject, const std::vector<Case>& cases) {
    std::atomic<size_t>& current = newSharedCounter();
    for (int failures = 0; current < cases.size() && failures < mostFailures; current++, failures++) {
        std::fflush(nullptr);
        const pid_t child = fork();
        if (child == 0) renderCases(subject, cases, current);
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        if (status == passed) break;
        const auto kept =
            std::filesystem::absolute(subject.type + "_" + std::to_string(current) + ".klscene");
        std::ofstream(kept) << subject.makeScene(cases[current]);
        ADD_FAILURE() << subject.type << " " << explain(status) << "\n    with "
                      << toText(cases[current].params).substr(0, 400) << "\n    in " << kept.string();
    }
    munmap(&current, sizeof current);
}

// Evenly spread, so that most parameters have a part in it.
std::vector<Case> takeSample(const std::vector<Case>& cases) {
    const size_t step = cases.size() / sampledCases | 1;
    std::vector<Case> sample;
    for (size_t i = 0; i < cases.size(); i++)
        if (cases[i].isEssential || i % step == 0) sample.push_back(cases[i]);
    return sample;
}

bool isNamed(const std::string& type, const char* beginnings) {
    std::istringstream list(beginnings);
    for (std::string beginning; std::getline(list, beginning, ',');)
        if (type.starts_with(beginning)) return true;
    return false;
}

std::vector<KeloPluginDesc*> findTypes(PluginManager& manager) {
    struct : EnumPluginDescCallback {
        int process(PluginDesc* desc) override {
            auto* type = dynamic_cast<KeloPluginDesc*>(desc);
            if (type && ids.insert(type->getPluginID()).second) types.push_back(type);
            return 1;
        }
        std::set<PluginID> ids;
        std::vector<KeloPluginDesc*> types;
    } collect;
    manager.enumPluginDescs(&collect);
    return collect.types;
}

// Whatever the scenes write goes there too.
void enterWorkingFolder(const std::filesystem::path& folder) {
    std::filesystem::create_directories(folder);
    std::filesystem::current_path(folder);
    std::ofstream(imageName, std::ios::binary)
        << "#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 2 +X 2\n"
        << "\x80\x40\x20\x80\x20\x80\x40\x80\x40\x20\x80\x80\x80\x80\x80\x81";
    std::ofstream(proxyName, std::ios::binary) << KUtils::fileOfAllKinds();
}

// Takes up the types that no other worker has.
void tryTypes(const char* named, bool whole, std::atomic<size_t>& next, std::atomic<size_t>& tried) {
    TinyRenderer renderer;
    PluginManager& manager = *renderer.getPluginManager();
    std::vector<KeloPluginDesc*> types = findTypes(manager);
    std::ranges::sort(types, {}, [](KeloPluginDesc* type) { return type->getPluginID(); });
    for (size_t i = next++; i < types.size(); i = next++) {
        if (named && !isNamed(types[i]->getName(), named)) continue;
        const Subject subject(manager, *types[i]);
        const std::vector<Case> cases = whole ? subject.makeCases() : takeSample(subject.makeCases());
        tryCases(subject, cases);
        tried += cases.size();
    }
}

TEST(AwkwardValues, HarmNoPlugin) {
    const char* named = std::getenv("KELO_AWKWARD_TYPES");
    const bool all = std::getenv("KELO_AWKWARD_ALL");
    const std::filesystem::path folder = KELO_STAGE "/../awkward";
    std::filesystem::remove_all(folder);
    setenv("OCL_ICD_VENDORS", folder.c_str(), 1); // no devices: their compilers cannot be interrupted
    std::atomic<size_t>& next = newSharedCounter();
    std::atomic<size_t>& tried = newSharedCounter();
    std::fflush(nullptr);
    for (unsigned worker = 0; worker < (all ? std::thread::hardware_concurrency() : 2); worker++) {
        if (fork() != 0) continue;
        enterWorkingFolder(folder / std::to_string(worker));
        tryTypes(named, named || all, next, tried);
        std::fflush(nullptr);
        _exit(HasFailure());
    }
    for (int status; wait(&status) > 0;) EXPECT_EQ(status, 0) << "a worker has told why";
    std::cout << tried << " cases\n";
    EXPECT_GT(tried, 0u);
}

} // namespace
