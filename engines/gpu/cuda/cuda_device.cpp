/*
 * Opens the CUDA cards that the user selects and offers each as a Device whose memory, textures,
 * streams and kernels are made by calls to the driver. The driver's functions are looked up at run
 * time, so that the program also starts on machines without it. Nearly all work on a card goes
 * through Context::call, which makes the card's context current for a single call. Failures either
 * are printed and passed over, by report(), or also throw a DeviceError, by check(). Memory and
 * streams refer to the context inside their CUDADevice, so they must be destroyed before it.
 */
#include "engines/gpu/cuda/cuda_device.h"

#include "engines/gpu/cuda/driver_api.h"
#include "engines/gpu/selection.h"
#include "platform/environment.h"
#include "platform/shared_library.h"

#include <cstdio>
#include <optional>
#include <source_location>

namespace KUtils::gpu {

using namespace cuda;

namespace {

// The render kernel as PTX, which the driver compiles for its card.
constexpr struct {
    const char *name, *text;
} deviceImage[] = {
#include "device_image.inc"
};

// Holds one pointer for each entry of KELO_CUDA_FUNCTIONS. loadDriver expands the same list to
// fill them, so a function added there is both declared and looked up.
struct Driver {
#define KELO_DECLARE(name, ...) Result (*name)(__VA_ARGS__);
    KELO_CUDA_FUNCTIONS(KELO_DECLARE)
#undef KELO_DECLARE
};

// Loads the driver's library, which then stays loaded. Empty: there is none, or it lacks a function.
std::optional<Driver> loadDriver() {
    std::string error;
    void* library = platform::loadLibrary("libcuda.so.1", error);
    if (!library) return {};
    // Starts without values: the expansion below sets every pointer or leaves the function.
    Driver driver;
// The member's name is also the symbol's, so an entry must carry the suffix that the library
// exports, as in cuCtxCreate_v2.
#define KELO_FIND(name, ...)                                                                                 \
    if (!(driver.name = reinterpret_cast<decltype(driver.name)>(platform::findSymbol(library, #name))))      \
        return {};
    KELO_CUDA_FUNCTIONS(KELO_FIND)
#undef KELO_FIND
    return driver;
}

// The default argument is evaluated where the call stands, so the message shows the caller's file
// and line. check() and settle() hand on the place that they were given for the same reason.
bool report(Result result, std::source_location place = std::source_location::current()) {
    if (result != success)
        std::printf("%s(%i) : Driver API error : %d\n", place.file_name(), int(place.line()), result);
    return result == success;
}
void check(Result result, std::source_location place = std::source_location::current()) {
    if (!report(result, place)) throw DeviceError(result);
}

class Context {
public:
    Context(const Driver& driver, int device) : driver(driver) {
        check(driver.cuCtxCreate_v2(&handle, 0, device));
        // Creating a context leaves it current on this thread. It is taken off at once, so that
        // call() alone decides when it is current. A failure is only printed: if the constructor
        // threw here, the destructor would not run and the context would never be destroyed.
        Handle popped;
        report(driver.cuCtxPopCurrent_v2(&popped));
    }
    Context(const Context&) = delete;
    ~Context() { report(driver.cuCtxDestroy_v2(handle)); }

    // Calls a function of the driver with this context current on the calling thread, and only for that call.
    template<class... Parameters, class... Args>
    Result call(Result (*Driver::*function)(Parameters...), Args... args) const {
        // If the push fails, the function isn't called and there is nothing to pop. After a
        // successful push the pop follows whatever the function returned, and its own failure
        // doesn't replace that result.
        if (const Result pushed = driver.cuCtxPushCurrent_v2(handle)) return pushed;
        const Result result = (driver.*function)(args...);
        Handle popped;
        report(driver.cuCtxPopCurrent_v2(&popped));
        return result;
    }

private:
    // A copy, because the driver in openCUDADevices is a local variable, while contexts live on
    // and need the pointers even to be destroyed.
    const Driver driver;
    Handle handle = nullptr;
};

// Owns an object of the driver, and destroys it within the context that it was made in.
template<class T, Result (*Driver::*destroy)(T)> struct Made {
    explicit Made(const Context& context) : context(context) {}
    Made(const Made&) = delete;
    ~Made() {
        // A value of zero means that nothing was made. As a member, this object is also destroyed
        // when the constructor of its owner throws, so a set-up that fails halfway releases what
        // it had already made. Failures are printed, since a destructor must not throw.
        if (value) report(context.call(destroy, value));
    }
    const Context& context;
    T value{};
};

struct Allocation final : DeviceBuffer {
    Allocation(const Context& context, size_t size) : address(context) {
        // The driver refuses to allocate 0 bytes, so at least 4 are taken. `bytes` keeps the size
        // that was asked for: a request for 0 allocates 4 and records 0.
        check(context.call(&Driver::cuMemAlloc_v2, &address.value, std::max<size_t>(size, 4)));
        handle = address.value;
        bytes = size;
    }
    Made<Address, &Driver::cuMemFree_v2> address;
};

struct LockedMemory final : HostMemory {
    LockedMemory(const Context& context, size_t bytes) : locked(context) {
        const Result result = context.call(&Driver::cuMemHostAlloc, &locked.value, bytes, 0u);
        // Only a lack of lockable memory leads to the ordinary buffer. Any other failure throws.
        if (result == outOfMemory) {
            std::printf("Could allocate %i bytes of non-paged host memory; will use regular buffer\n",
                        int(bytes));
            plain.resize(bytes);
        } else {
            check(result);
        }
        data = result == success ? locked.value : plain.data();
    }
    Made<void*, &Driver::cuMemFreeHost> locked;
    std::vector<std::byte> plain;
};

struct DeviceArray final : DeviceBuffer {
    DeviceArray(const Context& context, const Texels& texels, bool isVolume)
        : array(context), object(context) {
        // Indexed by texels.format, so the order here must follow the numbering of that field.
        constexpr ArrayFormat formats[] = {floatChannels, halfChannels, byteChannels};
        const auto width = size_t(texels.width), height = size_t(texels.height), depth = size_t(texels.depth);
        // A depth of 0 asks the driver for a flat array. A volume gets at least 2 layers: with a
        // depth of 1 the array has 2, and the copy below fills the first.
        const ArrayShape shape{
            width, height, isVolume ? std::max<size_t>(depth, 2) : 0, formats[texels.format], 4, 0};
        check(context.call(&Driver::cuArray3DCreate_v2, &array.value, &shape));

        Copy3D copy{{}, {}, width * texels.getTexelBytes(), height, depth};
        copy.from.kind = CopyEnd::inHost;
        copy.from.host = texels.bytes.data();
        // Rows lie without gaps in the source: 64 texels of 4 bytes make both the width and the
        // pitch 256.
        copy.from.pitch = copy.widthInBytes;
        copy.from.height = height;
        copy.to.kind = CopyEnd::inArray;
        copy.to.array = array.value;
        check(context.call(&Driver::cuMemcpy3D_v2, &copy));

        const ArrayResource resource{0, array.value, {}, 0};
        const TextureRules rules{{TextureRules::clamp, TextureRules::clamp, TextureRules::clamp}, {}};
        check(context.call(&Driver::cuTexObjectCreate, &object.value, &resource, &rules, nullptr));
        handle = object.value;
        bytes = texels.bytes.size();
    }
    // The texture object reads from the array, so it is declared second and thus destroyed first.
    Made<Handle, &Driver::cuArrayDestroy> array;
    Made<uint64_t, &Driver::cuTexObjectDestroy> object;
};

// Has nothing to destroy: the handle belongs to the module and is valid as long as that is loaded.
struct Function final : Kernel {
    Handle function = nullptr;
};

// Writes, reads and launches are only queued, and the driver runs them in order. Memory that is
// passed to write() or read() must therefore stay valid and, for a write, unchanged until finish()
// has returned.
class Stream final : public Queue {
public:
    explicit Stream(const Context& context) : context(context), stream(context) {
        check(context.call(&Driver::cuStreamCreate, &stream.value, 0u));
    }

    void write(const DeviceBuffer& memory, const void* data, size_t bytes) override {
        settle(context.call(&Driver::cuMemcpyHtoDAsync_v2, memory.handle, data, bytes, stream.value));
    }
    void read(const DeviceBuffer& memory, void* data, size_t bytes) override {
        settle(context.call(&Driver::cuMemcpyDtoHAsync_v2, data, memory.handle, bytes, stream.value));
    }
    // The kernel must come from CUDADevice::getKernel, as the cast is not checked. `items` must be
    // a multiple of groupSize, because the driver takes a number of groups: 1024 items in groups
    // of 128 make 8.
    void launch(Kernel& kernel, const std::vector<KernelArgument>& arguments, int items,
                int groupSize) override {
        std::vector<void*> places;
        for (const KernelArgument& argument : arguments)
            places.push_back(const_cast<std::byte*>(argument.bytes.data()));
        settle(context.call(&Driver::cuLaunchKernel, static_cast<Function&>(kernel).function,
                            unsigned(items / groupSize), 1u, 1u, unsigned(groupSize), 1u, 1u, 0u,
                            stream.value, places.data(), nullptr));
    }
    void finish() override { check(context.call(&Driver::cuStreamSynchronize, stream.value)); }

private:
    // Before the exception leaves, waits for what was queued earlier, since the caller may release
    // the memory of those copies while it unwinds. The result of the wait is ignored in favour of
    // the first failure.
    void settle(Result result, std::source_location place = std::source_location::current()) {
        if (result != success) context.call(&Driver::cuStreamSynchronize, stream.value);
        check(result, place);
    }

    const Context& context;
    Made<Handle, &Driver::cuStreamDestroy_v2> stream;
};

// A CUDA card. Its program is the one kernel for all scenes; it compiles no kernels for single materials.
class CUDADevice final : public Device {
public:
    CUDADevice(const Driver& driver, int device) : context(driver, device), module(context) {
        check(context.call(&Driver::cuModuleLoadData, &module.value, deviceImage->text));
        // Only a preference, so a card that refuses it is used all the same.
        report(context.call(&Driver::cuCtxSetCacheConfig, preferL1Cache));
        // Asks for the width, then the height. The limits can only shrink, and a failed query
        // leaves its limit as it was.
        for (int i = 0, most; i < 2; i++)
            if (report(
                    driver.cuDeviceGetAttribute(&most, i ? maxTexture3DHeight : maxTexture3DWidth, device)))
                largestImage[i] = std::min(largestImage[i], most);
        mostRays = 524288;
        hasLocalRayStates = true;
    }

    std::unique_ptr<Queue> newQueue() override { return std::make_unique<Stream>(context); }
    std::unique_ptr<DeviceBuffer> allocate(size_t bytes, Access) override {
        return std::make_unique<Allocation>(context, bytes);
    }
    std::unique_ptr<HostMemory> allocateHost(size_t bytes) override {
        return std::make_unique<LockedMemory>(context, bytes);
    }
    std::unique_ptr<DeviceBuffer> newTiles(const Texels& texels) override {
        return std::make_unique<DeviceArray>(context, texels, true);
    }
    std::unique_ptr<DeviceBuffer> newMap(const Texels& texels) override {
        return std::make_unique<DeviceArray>(context, texels, false);
    }
    std::unique_ptr<DeviceBuffer> newImage(const Texels& texels) override { return newMap(texels); }

    // A name that the module lacks throws, but a failed query for the group size is only printed,
    // as chooseGroupSize bounds the number anyway.
    std::unique_ptr<Kernel> getKernel(const char* name) override {
        auto kernel = std::make_unique<Function>();
        check(context.call(&Driver::cuModuleGetFunction, &kernel->function, module.value, name));
        report(context.call(&Driver::cuFuncGetAttribute, &kernel->largestGroup, maxThreadsPerBlock,
                            kernel->function));
        return kernel;
    }
    std::unique_ptr<Kernel> buildKernel(const std::string&, const std::string&, const Log&) override {
        throw BuildError(notSupported);
    }

    int chooseGroupSize(const Kernel& kernel, EngineMode, const Log& log) override {
        log.info("Maximum kernel work group size: %i", kernel.largestGroup);
        // 1024 becomes 128, and 0 becomes 1, which keeps launch() from dividing by zero.
        return std::clamp(kernel.largestGroup, 1, 128);
    }

private:
    // Must stay before the module, which is made with it and has to be unloaded while it still
    // exists.
    const Context context;
    Made<Handle, &Driver::cuModuleUnload> module;
};

// If the count can't be read it stays 0, and the selection is made from an empty list.
std::vector<int> findSelectedDevices(const Driver& driver, const Log& log) {
    int count = 0;
    report(driver.cuDeviceGetCount(&count));
    std::vector<int> all;
    for (int i = 0, device; i < count; i++)
        if (report(driver.cuDeviceGet(&device, i))) all.push_back(device);
    // Each card counts as both types, so that it is found whether the user's text says CPU or GPU.
    return selectDevices(platform::getEnvironment(selectionVariable).value_or(""),
                         {{"NVIDIA CUDA", all, all}}, log);
}

bool isNewEnough(const Driver& driver, int device, const Log& log) {
    // A failed query leaves 0.0, so the card is turned down.
    int major = 0, minor = 0;
    report(driver.cuDeviceComputeCapability(&major, &minor, device));
    char text[256] = {};
    // One byte less than the buffer is offered, so that its last zero always ends the name.
    const char* name = report(driver.cuDeviceGetName(text, sizeof text - 1, device)) ? text : "UNKNOWN NAME";
    log.info("Device %s has compute capability %d.%d\n", name, major, minor);
    if (major < 2)
        log.warn("WARNING - not using device %s since it does not support a minimum of 2_0 architecture\n",
                 name);
    return major >= 2;
}

} // namespace

std::vector<std::unique_ptr<Device>> openCUDADevices(EngineMode, const Log& log) {
    const std::optional<Driver> driver = loadDriver();
    // cuInit has to come before any other function of the driver. A machine without a usable
    // driver is no error here: the list is just empty.
    if (!driver || driver->cuInit(0) != success) return {};
    log.info("Querying for CUDA devices...");
    std::vector<int> chosen = findSelectedDevices(*driver, log);
    if (chosen.empty()) {
        std::printf("There is no device supporting CUDA.\n");
        return {};
    }
    std::erase_if(chosen, [&](int device) { return !isNewEnough(*driver, device, log); });
    if (chosen.empty()) {
        log.warn("There is no device supporting at least CUDA 2.0.\n");
        return {};
    }
    log.info("Bindless textures not supported.");
    // A device whose memory is full, or that is too old for the render kernel, leaves the work to the others.
    std::vector<std::unique_ptr<Device>> devices;
    for (size_t i = 0; i < chosen.size(); i++) {
        try {
            devices.push_back(std::make_unique<CUDADevice>(*driver, chosen[i]));
        } catch (const DeviceError& error) {
            // The number is the position among the chosen cards, not the driver's number for the
            // device.
            log.warn(failedSetUp, error.status, int(i));
        }
    }
    return devices;
}

} // namespace KUtils::gpu
