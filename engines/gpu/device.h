#pragma once

// The thin layer between the engine and a device, which OpenCL and CUDA each implement. A call that fails
// prints its place and status and throws a DeviceError. A Device outlives all queues, buffers and kernels
// that it has made.

#include "engines/common/gpu_engine.h"
#include "engines/gpu/log.h"

#include <array>
#include <cstring>
#include <memory>
#include <span>
#include <stdexcept>
#include <vector>

namespace KUtils::gpu {

constexpr const char* failedSetUp = "Error %d setting up device %i";
constexpr const char* failedBuild = "Failed to compile OpenCL kernels, falling back to CPU code.";

struct DeviceError : std::runtime_error {
    explicit DeviceError(int status) : runtime_error("A call to a device has failed"), status(status) {}
    int status;
};
struct BuildError : DeviceError {
    using DeviceError::DeviceError;
};
// Thrown where the user cancels the render while a runtime compiles. It is no failure, so no message follows.
struct BuildCancelled {};

// A buffer or an image in a device's memory.
struct DeviceBuffer {
    virtual ~DeviceBuffer() = default;
    uint64_t handle = 0; // what a kernel gets as its argument
    size_t bytes = 0;
};

// Memory of the host that the device can read and write by itself, which makes copies fast.
struct HostMemory {
    virtual ~HostMemory() = default;
    void* data = nullptr;
};

struct Kernel {
    virtual ~Kernel() = default;
    int largestGroup = 128;
};

struct KernelArgument {
    KernelArgument(const DeviceBuffer& memory) : KernelArgument(&memory.handle, sizeof memory.handle) {}
    KernelArgument(int value) : KernelArgument(&value, sizeof value) {}
    KernelArgument(const void* value, size_t size) : size(size) { std::memcpy(bytes.data(), value, size); }

    alignas(16) std::array<std::byte, 16> bytes{};
    size_t size;
};

// Commands for a device, which carries them out in order. A queue serves one thread at a time. Host memory
// that was given to write or read is in use until finish() has returned or any call has thrown. Only finish()
// tells whether the commands have succeeded.
class Queue {
public:
    virtual ~Queue() = default;
    virtual void write(const DeviceBuffer&, const void* data, size_t bytes) = 0;
    virtual void read(const DeviceBuffer&, void* data, size_t bytes) = 0;
    virtual void launch(Kernel&, const std::vector<KernelArgument>&, int items, int groupSize) = 0;
    virtual void finish() = 0;
};

enum TexelFormat : int { floatTexels, halfTexels, byteTexels }; // the type of each of a texel's four channels

// Does not clear new elements: one thread would need longer for that than all threads need to fill them.
template<class T> struct UnclearedMemory : std::allocator<T> {
    template<class U> struct rebind { using other = UnclearedMemory<U>; };
    void construct(T*) {}
};

struct Texels {
    size_t getTexelBytes() const { return format == floatTexels ? 16 : format == halfTexels ? 8 : 4; }

    int width = 1, height = 1, depth = 1;
    TexelFormat format = floatTexels;
    using Bytes = std::vector<std::byte, UnclearedMemory<std::byte>>;
    Bytes bytes = Bytes(16, std::byte());
};

class Device {
public:
    enum Access { readWrite, writeOnly, readOnly }; // what kernels may do with a buffer

    virtual ~Device() = default;
    virtual std::unique_ptr<Queue> newQueue() = 0;
    // A buffer of no bytes has a handle, too.
    virtual std::unique_ptr<DeviceBuffer> allocate(size_t bytes, Access) = 0;
    virtual std::unique_ptr<HostMemory> allocateHost(size_t bytes) = 0;
    // Images. newTiles and newMap store them as the render kernel reads them, newImage as the code of
    // plug-ins does.
    virtual std::unique_ptr<DeviceBuffer> newTiles(const Texels&) = 0;
    virtual std::unique_ptr<DeviceBuffer> newMap(const Texels&) = 0;
    virtual std::unique_ptr<DeviceBuffer> newImage(const Texels&) = 0;

    virtual std::unique_ptr<Kernel> getKernel(const char* name) = 0; // from the program of the engine's mode
    virtual std::unique_ptr<Kernel> buildKernel(const std::string& source, const std::string& name,
                                                const Log&) = 0;
    // Returns the size of the work groups of all launches. The kernel given is the one that does the most
    // work.
    virtual int chooseGroupSize(const Kernel&, EngineMode, const Log&) = 0;

    int workerSlots = 8;
    int mostRays = 0;             // in one launch
    size_t largestAllocation = 0; // in bytes; 0: there is no limit to heed
    int largestImage[2] = {10000000, 10000000};
    bool hasLocalRayStates = false;
};

struct Backend {
    const char* name;
    // Returns the devices with their programs built. Empty: set-up has failed, and a message has said why.
    std::vector<std::unique_ptr<Device>> (*openDevices)(EngineMode, const Log&);
    bool takesAnyTexelFormat;
    EngineMode ownMode; // the engine mode that stands for this backend's single kernel
};

} // namespace KUtils::gpu
