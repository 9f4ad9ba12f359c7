#include "engines/gpu/opencl/program_build.h"

#include "platform/threads.h"
#include "sdk/text/format.h"
#include "sdk/threads/thread_manager.h"

#include <future>

namespace KUtils::gpu {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

double microsecondsSince(Clock::time_point start) {
    return std::chrono::duration<double, std::micro>(Clock::now() - start).count();
}

// The compiled form of the program; empty where there is none.
std::string getBinary(cl_program program) {
    size_t size = 0;
    if (clGetProgramInfo(program, CL_PROGRAM_BINARY_SIZES, sizeof size, &size, nullptr) != CL_SUCCESS)
        return "";
    std::string binary(size, '\0');
    char* place = binary.data();
    const cl_int status = clGetProgramInfo(program, CL_PROGRAM_BINARIES, sizeof place, &place, nullptr);
    return status == CL_SUCCESS ? binary : "";
}

// Compiles one program on a thread of its own. It needs nothing of the render that has started it, and lives
// until the runtime has done.
class OpenCLBuildThread final : public ThreadProcedure {
public:
    OpenCLBuildThread(cl_context shared, cl_device_id device, ProgramRecipe recipe)
        : device(device), recipe(std::move(recipe)) {
        clRetainContext(shared);
        context.reset(shared);
    }
    ~OpenCLBuildThread() { done.wait(false); }

    // A program that nobody waits for any more is released as soon as it is built.
    std::future<Program> start() {
        std::future<Program> result = task.get_future();
        if (threads->startThread(this, nullptr) != 0) run(nullptr);
        return result;
    }

    int run(void*) override {
        std::exchange(task, {})();
        context.reset();
        done = true;
        done.notify_one();
        return 0;
    }
    const char* getThreadName() override { return "OpenCL build"; }

    std::atomic<bool> done = false;

private:
    Program build() const {
        if (const auto binary = recipe.cache ? recipe.cache->load() : std::nullopt)
            if (Program cached = buildBinary(*binary)) return cached;
        Program built = buildSource();
        if (built && recipe.cache) recipe.cache->store(getBinary(built.get()));
        return built;
    }

    cl_int compile(const Program& program) const {
        const Clock::time_point start = Clock::now();
        const cl_int status =
            clBuildProgram(program.get(), 0, nullptr, recipe.options.c_str(), nullptr, nullptr);
        debugPrintf("clBuildProgram() time = %f\n", microsecondsSince(start));
        return status;
    }

    Program buildBinary(const std::string& binary) const {
        const auto* bytes = reinterpret_cast<const unsigned char*>(binary.data());
        const size_t size = binary.size();
        Program built(clCreateProgramWithBinary(context.get(), 1, &device, &size, &bytes, nullptr, nullptr));
        if (built && compile(built) != CL_SUCCESS) built.reset();
        return built;
    }

    Program buildSource() const {
        const Clock::time_point start = Clock::now();
        const char* text = recipe.source.c_str();
        cl_int status;
        Program built(clCreateProgramWithSource(context.get(), 1, &text, nullptr, &status));
        debugPrintf("clCreateProgramWithSource() time = %f\n", microsecondsSince(start));
        if (status == CL_SUCCESS) {
            debugPrintf("Performing single thread build\n");
            status = compile(built);
        }
        if (status == CL_SUCCESS) return built;
        printCLError(status);
        if (built) printBuildLog(built.get(), device);
        return nullptr;
    }

    Owned<cl_context, clReleaseContext> context; // keeps the device alive, too
    const cl_device_id device;
    const ProgramRecipe recipe;
    std::packaged_task<Program()> task{[this] { return build(); }};
    const std::unique_ptr<ThreadManager, void (*)(ThreadManager*)> threads{newDefaultThreadManager(),
                                                                           deleteDefaultThreadManager};
};

class AbandonedBuilds {
public:
    void add(std::unique_ptr<OpenCLBuildThread> build) {
        const std::lock_guard lock(mutex);
        std::erase_if(builds, [](const auto& earlier) { return earlier->done.load(); });
        builds.push_back(std::move(build));
    }

private:
    std::mutex mutex;
    std::vector<std::unique_ptr<OpenCLBuildThread>> builds;
};

// The builds that cancelled renders have left behind. A compiler crashes when the end of the process destroys
// its static objects under it. Only the main thread's thread_local objects are destroyed before those, so the
// builds are kept, and waited for, in one. A library that another thread has loaded has no such place: there
// `abandoned` is null, and even a cancelled render waits for its build.
AbandonedBuilds* const abandoned = []() -> AbandonedBuilds* {
    if (!platform::isMainThread()) return nullptr;
    thread_local AbandonedBuilds builds;
    return &builds;
}();

} // namespace

Program buildProgram(cl_context context, cl_device_id device, ProgramRecipe recipe, const Log& log) {
    auto build = std::make_unique<OpenCLBuildThread>(context, device, std::move(recipe));
    std::future<Program> result = build->start();
    while (result.wait_for(200ms) != std::future_status::ready)
        if (abandoned && log.isCancelled()) {
            abandoned->add(std::move(build));
            throw BuildCancelled();
        }
    return result.get();
}

} // namespace KUtils::gpu
