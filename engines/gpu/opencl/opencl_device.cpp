/*
 * Runs kernels through OpenCL: it opens a context on one device, builds the programs, and hands
 * out buffers, images, kernels and queues behind the engine's general interfaces.
 * newOpenCLDevice() creates the context first and builds the main program in it; buffers, kernels
 * and queues made afterwards share that context. Work goes through a CLQueue, whose writes, reads
 * and launches only enqueue commands, while finish() waits for them and reports what failed.
 * During opening, a failed context or program gives null; later failures to create, enqueue or run
 * something throw.
 */
#include "engines/gpu/opencl/opencl_device.h"

#include "engines/gpu/opencl/program_build.h"
#include "engines/gpu/source/kernel_source.h"

#include <chrono>
#include <mutex>

namespace KUtils::gpu {

namespace {

using CommandQueue = Owned<cl_command_queue, clReleaseCommandQueue>;
using Event = Owned<cl_event, clReleaseEvent>;

// Owns a cl_mem, which may be a buffer or an image, since newImage() wraps its result here too.
struct CLBuffer final : DeviceBuffer {
    CLBuffer(cl_mem memory, size_t size) : memory(memory) {
        handle = uintptr_t(memory);
        bytes = size;
    }
    Owned<cl_mem, clReleaseMemObject> memory;
};
// The cast is unchecked, so only memory made by an OpenCLDevice may come here.
cl_mem getBuffer(const DeviceBuffer& memory) { return static_cast<const CLBuffer&>(memory).memory.get(); }

// Host memory of OpenCL: a buffer that no kernel gets, mapped for all its life.
struct CLHostMemory final : HostMemory {
    // The mapping blocks, so data is usable as soon as the constructor ends. If mapping fails,
    // check() throws and the destructor does not run, but the member memory is still released.
    CLHostMemory(cl_context context, cl_command_queue queue, size_t bytes) : queue(queue) {
        cl_int status;
        memory.reset(clCreateBuffer(context, CL_MEM_ALLOC_HOST_PTR, bytes, nullptr, &status));
        check(status);
        data = clEnqueueMapBuffer(queue, memory.get(), CL_TRUE, CL_MAP_READ | CL_MAP_WRITE, 0, bytes, 0,
                                  nullptr, nullptr, &status);
        check(status);
    }
    // Unmapping is itself only a command, so clFinish() lets it complete before the member memory
    // is released. The queue is borrowed from the device, which must therefore outlive this
    // object.
    ~CLHostMemory() override {
        clEnqueueUnmapMemObject(queue, memory.get(), data, 0, nullptr, nullptr);
        clFinish(queue);
    }
    cl_command_queue queue;
    Owned<cl_mem, clReleaseMemObject> memory;
};

struct CLKernel final : Kernel {
    Owned<cl_kernel, clReleaseKernel> kernel;
    std::mutex mutex; // a cl_kernel has one set of arguments for all threads
};

// newQueue() creates the OpenCL queue without out-of-order execution, so a launch sees the writes
// enqueued before it without waiting for their events.
class CLQueue final : public Queue {
public:
    explicit CLQueue(CommandQueue queue) : queue(std::move(queue)) {}

    // Returns before the copy is made, so data must stay alive and unchanged until finish().
    void write(const DeviceBuffer& memory, const void* data, size_t bytes) override {
        cl_event event = nullptr;
        settle(clEnqueueWriteBuffer(queue.get(), getBuffer(memory), CL_FALSE, 0, bytes, data, 0, nullptr,
                                    &event));
        commands.emplace_back(event);
    }
    // The bytes at data are valid only after finish(), and the memory must live until then.
    void read(const DeviceBuffer& memory, void* data, size_t bytes) override {
        cl_event event = nullptr;
        settle(clEnqueueReadBuffer(queue.get(), getBuffer(memory), CL_FALSE, 0, bytes, data, 0, nullptr,
                                   &event));
        commands.emplace_back(event);
    }
    void launch(Kernel& given, const std::vector<KernelArgument>& arguments, int items,
                int groupSize) override {
        auto& kernel = static_cast<CLKernel&>(given);
        // The lock covers the enqueueing as well as the arguments. OpenCL takes the argument
        // values when the kernel is enqueued, so another thread may set its own once the lock is
        // gone.
        const std::lock_guard lock(kernel.mutex);
        for (cl_uint i = 0; i < arguments.size(); i++)
            settle(clSetKernelArg(kernel.kernel.get(), i, arguments[i].size, arguments[i].bytes.data()));
        // OpenCL 1.x demands that items be a multiple of groupSize: 1024 items in groups of 64
        // make 16 groups, while 1000 items are refused.
        const auto global = size_t(items), group = size_t(groupSize);
        cl_event event = nullptr;
        settle(clEnqueueNDRangeKernel(queue.get(), kernel.kernel.get(), 1, nullptr, &global, &group, 0,
                                      nullptr, &event));
        commands.emplace_back(event);
    }
    // clFinish succeeds even where commands have failed: only their events tell.
    void finish() override {
        // Emptying the list first means that a throw below leaves no old events for the next
        // finish(); done releases them on either way out.
        const std::vector<Event> done = std::exchange(commands, {});
        check(clFinish(queue.get()));
        for (const Event& command : done) {
            cl_int status;
            check(clGetEventInfo(command.get(), CL_EVENT_COMMAND_EXECUTION_STATUS, sizeof status, &status,
                                 nullptr));
            // A negative status is the error that ended the command; a completed one has
            // CL_COMPLETE, which is 0.
            if (status < 0) check(status);
        }
    }

private:
    // Earlier commands may still be using the caller's memory, so the queue is drained before
    // check() throws and that memory can go away. The default for place is evaluated at the call,
    // so the message names the line in write(), read() or launch().
    void settle(cl_int status, std::source_location place = std::source_location::current()) {
        if (status != CL_SUCCESS) clFinish(queue.get());
        check(status, place);
    }

    CommandQueue queue;
    std::vector<Event> commands; // those since the last finish()
};

enum Vendor { otherVendor, amd, nvidia, intel };

// Looks for a vendor in the device's name first, then in the platform's.
Vendor findVendor(const std::string& platformName, const std::string& deviceName) {
    // The device's name goes first because a platform may drive another vendor's processor: an
    // "Intel" processor on an "AMD" platform gives intel. A name without a known word falls
    // through to the platform's.
    for (const std::string& name : {deviceName, platformName})
        for (const auto& [word, vendor] : {std::pair("NVIDIA", nvidia), {"AMD", amd}, {"Intel", intel}})
            if (name.find(word) != name.npos) return vendor;
    return otherVendor;
}

class OpenCLDevice final : public Device {
public:
    explicit OpenCLDevice(DeviceId given)
        : device(std::move(given)),
          platform(getDeviceInfo<cl_platform_id>(device.get(), CL_DEVICE_PLATFORM)),
          platformName(getText(clGetPlatformInfo, platform, cl_platform_info(CL_PLATFORM_NAME))),
          name(getFact(CL_DEVICE_NAME)),
          vendor(findVendor(platformName, name)) {
        cl_device_id id = device.get();
        workerSlots = isOfType(id, CL_DEVICE_TYPE_CPU) ? 1 : 8;
        mostRays = 500000;
        largestAllocation = getDeviceInfo<cl_ulong>(id, CL_DEVICE_MAX_MEM_ALLOC_SIZE);
        // Index 0 is the width and 1 the height. A failed query gives 0 and leaves the present
        // limit, which a device can only lower.
        for (int i = 0; i < 2; i++)
            if (const auto most =
                    getDeviceInfo<size_t>(id, i ? CL_DEVICE_IMAGE2D_MAX_HEIGHT : CL_DEVICE_IMAGE2D_MAX_WIDTH))
                largestImage[i] = int(std::min(size_t(largestImage[i]), most));
    }

    // Returns the status instead of throwing, so that newOpenCLDevice() can warn and give null.
    // ownQueue serves the mapping and unmapping of host memory; rendering commands go through the
    // queues of newQueue().
    cl_int createContext() {
        const cl_context_properties properties[] = {CL_CONTEXT_PLATFORM, cl_context_properties(platform), 0};
        cl_device_id id = device.get();
        cl_int status;
        context.reset(clCreateContext(properties, 1, &id, nullptr, nullptr, &status));
        if (status == CL_SUCCESS) ownQueue.reset(clCreateCommandQueue(context.get(), id, 0, &status));
        return status;
    }

    bool buildMainProgram(EngineMode mode, bool allHaveImages, const Log& log) {
        const bool isCached = mode == engineSingleKernel;
        const std::string source = loadKernelModule(isCached ? "mega_kernel.cl" : "opencl_test.cl");
        // allHaveImages speaks for all chosen devices, so a single one without images changes the
        // options of every device.
        const std::string options =
            std::string(" -D USE_BUFFER_FOR_BITMAPS") + (vendor == nvidia ? " -D OPENCL_NVIDIA" : "") +
            (allHaveImages ? "" : " -D IMAGES_NOT_SUPPORTED_ON_DEVICE") +
            " -D INTERSECT_MB_TREE -D USE_LIGHT_TEXTURES -D USE_CARPAINT -D USE_LAYERED_MTL"
            " -D USE_DYNAMIC_BVH -D _MOD2_";
        // This is only logged; the build options are the same either way.
        const bool hasOptions =
            getFact(CL_DEVICE_EXTENSIONS).find("cl_nv_compiler_options") != std::string::npos;
        log.info(hasOptions ? "cl_nv_compiler_options supported!"
                            : "cl_nv_compiler_options extension not found.");
        const std::string tag = makeDeviceTag(platformName, name);
        log.info("Building OpenCL trace program for device %s...", tag.c_str());
        const auto start = std::chrono::steady_clock::now();

        ProgramRecipe recipe{source, options};
        // Source and options go into the cache's data together with device and driver, since a
        // change in any of them can call for another binary.
        if (isCached) recipe.cache.emplace(tag, getFact(CL_DRIVER_VERSION), source + options);
        program = buildProgram(context.get(), device.get(), std::move(recipe), log);
        if (program)
            log.info("OpenCL program built in %g s",
                     std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
        return program != nullptr;
    }

    std::unique_ptr<Queue> newQueue() override {
        cl_int status;
        CommandQueue queue(clCreateCommandQueue(context.get(), device.get(), 0, &status));
        check(status);
        return std::make_unique<CLQueue>(std::move(queue));
    }

    std::unique_ptr<DeviceBuffer> allocate(size_t bytes, Access access) override {
        // Access is used as an index, so the flags must keep the order of its enumerators. The
        // flags say what kernels may do, not the host.
        constexpr cl_mem_flags flags[] = {CL_MEM_READ_WRITE, CL_MEM_WRITE_ONLY, CL_MEM_READ_ONLY};
        return newBuffer(flags[access], bytes, nullptr);
    }
    std::unique_ptr<HostMemory> allocateHost(size_t bytes) override {
        return std::make_unique<CLHostMemory>(context.get(), ownQueue.get(), bytes);
    }

    std::unique_ptr<DeviceBuffer> newTiles(const Texels& texels) override {
        return copyToBuffer(texels.bytes);
    }
    std::unique_ptr<DeviceBuffer> newMap(const Texels& texels) override {
        // Four floats precede the texels, so that a kernel can read the size from the buffer
        // itself: a map of 256 by 128 begins with 256, 128, 0, 0, and its texels start at byte 16.
        const float size[] = {float(texels.width), float(texels.height), 0, 0};
        const auto header = std::as_bytes(std::span(size));
        std::vector<std::byte> bytes(header.begin(), header.end());
        bytes.insert(bytes.end(), texels.bytes.begin(), texels.bytes.end());
        return copyToBuffer(bytes);
    }
    std::unique_ptr<DeviceBuffer> newImage(const Texels& texels) override {
        const cl_image_format format{CL_RGBA, CL_FLOAT};
        cl_image_desc shape{};
        shape.image_type = CL_MEM_OBJECT_IMAGE2D;
        shape.image_width = size_t(texels.width);
        shape.image_height = size_t(texels.height);
        cl_int status;
        // The row pitch is left 0, which means rows without padding. With four floats a texel, 64
        // by 32 texels need 32768 bytes. The cast only suits the signature, as OpenCL copies from
        // the pointer during the call.
        cl_mem image = clCreateImage(context.get(), CL_MEM_READ_ONLY | CL_MEM_COPY_HOST_PTR, &format, &shape,
                                     const_cast<std::byte*>(texels.bytes.data()), &status);
        check(status);
        return std::make_unique<CLBuffer>(image, texels.bytes.size());
    }

    std::unique_ptr<Kernel> getKernel(const char* kernelName) override {
        return newKernel(program, kernelName);
    }
    std::unique_ptr<Kernel> buildKernel(const std::string& source, const std::string& kernelName,
                                        const Log& log) override {
        // The program handle is released on return, but an OpenCL kernel keeps its program alive.
        const Program own =
            buildProgram(context.get(), device.get(), {source, "-cl-denorms-are-zero -w"}, log);
        if (!own) throw BuildError(CL_BUILD_PROGRAM_FAILURE);
        return newKernel(own, kernelName.c_str());
    }

    // Processors allow groups of thousands, which would leave most of their cores idle and overrun their
    // stacks.
    int chooseGroupSize(const Kernel& kernel, EngineMode mode, const Log& log) override {
        // With a largestGroup of 256, the multi-kernel mode on a graphics card gets 128. A
        // processor that allows 8192 gets 64. The device's own limit is applied last, and the
        // result is at least 1.
        int size = mode == engineMultiKernel ? std::min(kernel.largestGroup, 128) : kernel.largestGroup;
        if (isOfType(device.get(), CL_DEVICE_TYPE_CPU) || (vendor == amd && mode == engineSingleKernel))
            size = std::min(size, 64);
        if (mode == engineSingleKernel) log.info("Kernel work group size: %i", size);
        if (mode == engineIntersectionOnly)
            log.info("Maximum kernel work group size: %i", kernel.largestGroup);
        const int most = int(getDeviceInfo(device.get(), CL_DEVICE_MAX_WORK_GROUP_SIZE, size_t(size)));
        log.info("Maximum device work group size: %i", most);
        log.info("Maximum device memory allocation size (MB): %i", int(largestAllocation >> 20));
        return std::max(std::min(size, most), 1);
    }

private:
    std::string getFact(cl_device_info what) const { return getText(clGetDeviceInfo, device.get(), what); }

    // OpenCL refuses buffers of size zero, so an empty allocation gets one byte, while CLBuffer
    // still records 0.
    std::unique_ptr<DeviceBuffer> newBuffer(cl_mem_flags flags, size_t bytes, const void* data) {
        cl_int status;
        cl_mem buffer = clCreateBuffer(context.get(), flags, std::max<size_t>(bytes, 1),
                                       const_cast<void*>(data), &status);
        check(status);
        return std::make_unique<CLBuffer>(buffer, bytes);
    }
    std::unique_ptr<DeviceBuffer> copyToBuffer(std::span<const std::byte> bytes) {
        return newBuffer(CL_MEM_READ_ONLY | CL_MEM_COPY_HOST_PTR, bytes.size(), bytes.data());
    }

    std::unique_ptr<Kernel> newKernel(const Program& from, const char* kernelName) {
        auto kernel = std::make_unique<CLKernel>();
        cl_int status;
        kernel->kernel.reset(clCreateKernel(from.get(), kernelName, &status));
        check(status);
        size_t most;
        // If this query fails, largestGroup keeps its default and the kernel is still returned.
        if (clGetKernelWorkGroupInfo(kernel->kernel.get(), device.get(), CL_KERNEL_WORK_GROUP_SIZE,
                                     sizeof most, &most, nullptr) == CL_SUCCESS)
            kernel->largestGroup = int(most);
        return kernel;
    }

    // The order of these members matters. Each of the first five is initialized from those above
    // it, and destruction runs upwards, so program, queue and context go before the device, which
    // may be a sub-device released with its last owner.
    const DeviceId device;
    const cl_platform_id platform;
    const std::string platformName, name;
    const Vendor vendor;
    Owned<cl_context, clReleaseContext> context;
    CommandQueue ownQueue;
    Program program;
};

} // namespace

bool isOfType(cl_device_id device, cl_device_type type) {
    // A device may report the default bit along with its kind: a default processor gives 3, and
    // without bit 1 that is 2, CL_DEVICE_TYPE_CPU. The comparison is exact, so a failed query,
    // which gives 0, matches no kind.
    return (getDeviceInfo<cl_device_type>(device, CL_DEVICE_TYPE) &
            ~cl_device_type(CL_DEVICE_TYPE_DEFAULT)) == type;
}

std::unique_ptr<Device> newOpenCLDevice(DeviceId id, int index, EngineMode mode, bool allHaveImages,
                                        const Log& log) {
    auto device = std::make_unique<OpenCLDevice>(std::move(id));
    // CL_SUCCESS is 0, so any other status enters this branch.
    if (const cl_int status = device->createContext()) {
        log.warn("clCreateContext() failed for device %i (%i)", index, status);
        return nullptr;
    }
    if (device->buildMainProgram(mode, allHaveImages, log)) return device;
    log.warn(failedBuild);
    log.warn("buildProgram() failed for device %i", index);
    return nullptr;
}

} // namespace KUtils::gpu
