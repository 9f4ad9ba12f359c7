#pragma once

// What the engine needs of a device: the thin layer that OpenCL and CUDA each fill in. Whatever fails throws
// a DeviceError, after it has printed the call's place and status. All objects go before their device.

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
// With the render, while a runtime was compiling: there is nothing to tell.
struct BuildCancelled {};

// A buffer or an image.
struct DeviceBuffer {
    virtual ~DeviceBuffer() = default;
    uint64_t handle = 0; // as kernels take it
    size_t bytes = 0;
};

// Of the host, which the device can copy by itself.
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

// Does its work in order, for one thread at a time. The host's memory is in use until finish() has returned
// or any operation has thrown. Only finish() tells that the work has succeeded.
class Queue {
public:
    virtual ~Queue() = default;
    virtual void write(const DeviceBuffer&, const void* data, size_t bytes) = 0;
    virtual void read(const DeviceBuffer&, void* data, size_t bytes) = 0;
    virtual void launch(Kernel&, const std::vector<KernelArgument>&, int items, int groupSize) = 0;
    virtual void finish() = 0;
};

enum TexelFormat : int { floatTexels, halfTexels, byteTexels }; // of each of the four channels

struct Texels {
    size_t getTexelBytes() const { return format == floatTexels ? 16 : format == halfTexels ? 8 : 4; }

    int width = 1, height = 1, depth = 1;
    TexelFormat format = floatTexels;
    std::vector<std::byte> bytes = std::vector<std::byte>(16);
};

class Device {
public:
    enum Access { readWrite, writeOnly, readOnly }; // by kernels

    virtual ~Device() = default;
    virtual std::unique_ptr<Queue> newQueue() = 0;
    virtual std::unique_ptr<DeviceBuffer> allocate(size_t bytes,
                                                   Access) = 0; // also of no bytes it has a handle
    virtual std::unique_ptr<HostMemory> allocateHost(size_t bytes) = 0;
    // As the render kernel reads them, and the last as the code of plug-ins does.
    virtual std::unique_ptr<DeviceBuffer> newTiles(const Texels&) = 0;
    virtual std::unique_ptr<DeviceBuffer> newMap(const Texels&) = 0;
    virtual std::unique_ptr<DeviceBuffer> newImage(const Texels&) = 0;

    virtual std::unique_ptr<Kernel> getKernel(const char* name) = 0; // of the program of the engine's mode
    virtual std::unique_ptr<Kernel> buildKernel(const std::string& source, const std::string& name,
                                                const Log&) = 0;
    // Of all launches; the kernel is the one that does the most work.
    virtual int chooseGroupSize(const Kernel&, EngineMode, const Log&) = 0;

    int workerSlots = 8;
    int mostRays = 0;             // of one launch
    size_t largestAllocation = 0; // 0: it is of no concern
    int largestImage[2] = {10000000, 10000000};
    bool hasLocalRayStates = false;
};

struct Backend {
    const char* name;
    // With their programs. None: set-up has failed, and why has been told.
    std::vector<std::unique_ptr<Device>> (*openDevices)(EngineMode, const Log&);
    bool takesAnyTexelFormat;
    EngineMode ownMode; // the engine mode that stands for its single kernel
};

} // namespace KUtils::gpu
