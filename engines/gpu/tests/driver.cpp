// A CUDA driver without a card: it runs the render kernel, compiled for the processor, one work item after
// the other. It is strict where a card would be: calls need a current context, copies stay within their
// allocation, kernels must stand in the image with the parameters that they are given, and fresh memory holds
// rubbish.

#include "engines/gpu/cuda/driver_api.h"
#include "engines/gpu/records.h"
#include "engines/gpu/tests/planned_failure.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <map>
#include <mutex>
#include <string>

using namespace KUtils::gpu;
using namespace KUtils::gpu::cuda;

// Declares the functions of the list with EXPORTED, which the definitions below need not repeat.
#define KELO_DECLARE(name, ...) EXPORTED Result name(__VA_ARGS__);
KELO_CUDA_FUNCTIONS(KELO_DECLARE)

#define KELO_BUFFER(type, name) Address,
#define KELO_COUNT(name) int,
extern "C" void setMegaKernelParams(KELO_SCENE_ARGUMENTS(KELO_BUFFER, KELO_COUNT) Address);
// With C linkage the linker does not compare parameters, so both declarations must match the
// compiled kernels. describe takes the parameter sizes from them.
extern "C" void simpleRaytraceKernel(Address, Address, Address, uint64_t, uint64_t, uint64_t);

namespace {

// Whatever has a handle of its own here, from a context to a texture. The handle is the address of
// `bytes`; `shape` is set for arrays alone and `image` for modules alone.
struct Object {
    std::vector<std::byte> bytes;
    ArrayShape shape{};
    std::string image;
};

std::mutex mutex;
// A map does not move its nodes, so a pointer from find holds until that object is destroyed.
std::map<uintptr_t, Object> objects; // by the address of their bytes
PlannedFailure planned;
// One element for each card: ten times the major version plus the minor, so 75 means 7.5.
std::vector<int> capabilities{75};
// Each thread has its own stack of contexts, with the current one at the back.
thread_local std::vector<Handle> currentContexts;
thread_local int threadIndex;

// A planned failure comes before the check for a context.
Result enter(const char* call, bool needsContext = true) {
    if (const int failure = planned.getStatus(call)) return Result(failure);
    return needsContext && currentContexts.empty() ? invalidContext : success;
}
// __func__ is that of the function that uses the macro, so failures are planned by names such as
// "cuMemAlloc_v2".
#define ENTER(...)                                                                                           \
    if (const Result refused = enter(__func__ __VA_OPT__(, ) __VA_ARGS__)) return refused
constexpr bool withoutContext = false;

// An object without contents still gets one byte by default, because its address is its key and
// must be its own. Moving a vector keeps its buffer, so the address taken before the move stays
// valid. The filling reads as about 3.4e38 in a float, which helps to show a kernel that uses
// memory nobody wrote.
template<class T> Object& make(T* handle, size_t bytes = 1) {
    Object object;
    object.bytes.assign(bytes, std::byte(0x7F));
    const auto address = uintptr_t(object.bytes.data());
    *handle = T(address);
    const std::lock_guard lock(mutex);
    return objects[address] = std::move(object);
}
// Finds an allocation only by its start, not by an address inside it. With `bytes` given, null
// also means that the object is too small.
template<class T> Object* find(T handle, size_t bytes = 0) {
    const std::lock_guard lock(mutex);
    const auto found = objects.find(uintptr_t(handle));
    return found != objects.end() && bytes <= found->second.bytes.size() ? &found->second : nullptr;
}
// The destroying calls share the planned name "destroy". A second call for the same handle finds
// nothing and gives invalidValue.
template<class T> Result destroy(T handle, bool needsContext = true) {
    if (const Result refused = enter("destroy", needsContext)) return refused;
    const std::lock_guard lock(mutex);
    return objects.erase(uintptr_t(handle)) ? success : invalidValue;
}

size_t getChannelBytes(const ArrayShape& shape) {
    return shape.format == floatChannels ? 4 : shape.format == halfChannels ? 2 : 1;
}

float fromHalf(uint16_t half) {
    // The exponent has a bias of 15 and the fraction ten bits: 0x3E00 has exponent 15 and fraction
    // 512, which makes 1.5. Zero is taken out first, as the formula would give 2^-15 for it.
    const float size = half & 0x7FFF ? std::ldexp(1 + float(half & 0x3FF) / 1024, (half >> 10 & 31) - 15) : 0;
    return half & 0x8000 ? -size : size;
}

struct Function {
    const char* name;
    std::vector<size_t> parameterSizes;
    void (*run)(void** arguments);
};
// `kernel` is a template argument and not a capture, so the lambda converts to the plain pointer
// that `run` holds. The unnamed function pointer serves only to deduce the parameter types. Each
// element of `arguments` points to a value, as cuLaunchKernel receives them.
template<auto kernel, class... Parameters> Function describe(const char* name, void (*)(Parameters...)) {
    return {name, {sizeof(Parameters)...}, [](void** arguments) {
                [&]<size_t... i>(std::index_sequence<i...>) {
                    kernel(*static_cast<Parameters*>(arguments[i])...);
                }
                (std::index_sequence_for<Parameters...>());
            }};
}
// Not const, because cuModuleGetFunction hands out pointers to these as handles.
Function functions[] = {describe<setMegaKernelParams>("setMegaKernelParams", setMegaKernelParams),
                        describe<simpleRaytraceKernel>("simpleRaytraceKernel", simpleRaytraceKernel)};

// Of ".entry NAME( .param .u64 a, .param .u32 b )".
std::vector<size_t> readParameterSizes(const std::string& image, const std::string& name) {
    const size_t start = image.find(".entry " + name + "("), end = image.find(')', start);
    std::vector<size_t> sizes;
    // Up to two digits after ".param .u" give the bits: 64 and 32 become the sizes 8 and 4. A
    // missing entry gives an empty list, which matches no kernel with parameters.
    for (size_t at = start; start != image.npos && (at = image.find(".param .", at + 1)) < end;)
        sizes.push_back(std::stoul(image.substr(at + std::strlen(".param .u"), 2)) / 8);
    return sizes;
}

} // namespace

// --- for tests

EXPORTED void planFailure(const char* call, int after, int times, int status) {
    planned.plan(call, after, times, status);
}
EXPORTED int countPlannedCalls() { return planned.countCalls(); }
EXPORTED void setDevices(const int* versions, int count) { capabilities.assign(versions, versions + count); }
// Counts what was made and not yet destroyed, so a test can see what is left over. Functions do
// not count, as they stand in a fixed table.
EXPORTED int countObjects() {
    const std::lock_guard lock(mutex);
    return int(objects.size());
}

// --- for kernels

extern "C" int driverThreadIndex() { return threadIndex; }

extern "C" void driverReadTexture(uint64_t texture, int x, int y, int z, float* texel) {
    // The bytes of a texture hold a pointer to the array's Object, put there by cuTexObjectCreate.
    const Object& array = **reinterpret_cast<Object**>(texture);
    const ArrayShape& shape = array.shape;
    // A negative coordinate becomes a huge size_t, so one comparison catches both ends. A depth of
    // 0 counts as one layer.
    if (size_t(x) >= shape.width || size_t(y) >= shape.height ||
        size_t(z) >= std::max<size_t>(shape.depth, 1))
        std::abort();
    // Texels are read as four channels. In an array of halves, 4 wide and 2 high, texel (1, 1, 0)
    // is number 5 and begins at byte 40.
    const std::byte* at = &array.bytes[((size_t(z) * shape.height + size_t(y)) * shape.width + size_t(x)) *
                                       4 * getChannelBytes(shape)];
    for (int i = 0; i < 4; i++)
        texel[i] = shape.format == floatChannels  ? reinterpret_cast<const float*>(at)[i]
                   : shape.format == halfChannels ? fromHalf(reinterpret_cast<const uint16_t*>(at)[i])
                                                  : float(at[i]) / 255;
}

// --- devices and contexts

Result cuInit(unsigned) { return enter(__func__, withoutContext); }
Result cuDeviceGetCount(int* count) {
    *count = int(capabilities.size());
    return success;
}
// A device is its ordinal, which cuDeviceComputeCapability uses as an index.
Result cuDeviceGet(int* device, int ordinal) {
    *device = ordinal;
    return success;
}
Result cuDeviceGetName(char* name, int size, int device) {
    std::snprintf(name, size_t(size), "Card %d", device);
    return success;
}
Result cuDeviceComputeCapability(int* major, int* minor, int device) {
    *major = capabilities[size_t(device)] / 10;
    *minor = capabilities[size_t(device)] % 10;
    return success;
}
Result cuDeviceGetAttribute(int* value, int, int) {
    *value = 4096;
    return success;
}

Result cuCtxCreate_v2(Handle* context, unsigned, int) {
    // No context is needed, since this call provides one. The push below makes it current for the
    // calling thread.
    ENTER(withoutContext);
    make(context);
    return cuCtxPushCurrent_v2(*context);
}
Result cuCtxDestroy_v2(Handle context) { return destroy(context, withoutContext); }
Result cuCtxPushCurrent_v2(Handle context) {
    if (!find(context)) return invalidContext;
    currentContexts.push_back(context);
    return success;
}
Result cuCtxPopCurrent_v2(Handle* context) {
    // Refuses an empty stack, so back() has an element to return.
    ENTER();
    *context = currentContexts.back();
    currentContexts.pop_back();
    return success;
}
Result cuCtxSetCacheConfig(int) { return enter(__func__); }

// --- kernels

Result cuModuleLoadData(Handle* module, const void* image) {
    ENTER();
    make(module).image = static_cast<const char*>(image);
    return success;
}
Result cuModuleUnload(Handle module) { return destroy(module); }
Result cuModuleGetFunction(Handle* function, Handle module, const char* name) {
    ENTER();
    // The name alone is not enough: the image must declare the kernel with the parameter sizes of
    // the function compiled here, or the result is notFound.
    for (Function& known : functions)
        if (!std::strcmp(known.name, name) &&
            readParameterSizes(find(module)->image, name) == known.parameterSizes) {
            *function = &known;
            return success;
        }
    return notFound;
}
Result cuFuncGetAttribute(int* value, int, Handle) {
    *value = 1024;
    return enter(__func__);
}
Result cuLaunchKernel(Handle function, unsigned grid, unsigned, unsigned, unsigned block, unsigned, unsigned,
                      unsigned, Handle stream, void** arguments, void**) {
    ENTER();
    if (!find(stream) || !grid) return invalidValue;
    // The work items run on the calling thread before the call returns, and a kernel reads its
    // number through driverThreadIndex. A grid of 64 with blocks of 128 gives the numbers 0 to
    // 8191.
    for (threadIndex = 0; threadIndex < int(grid * block); threadIndex++)
        static_cast<Function*>(function)->run(arguments);
    return success;
}

Result cuStreamCreate(Handle* stream, unsigned) {
    ENTER();
    make(stream);
    return success;
}
Result cuStreamDestroy_v2(Handle stream) { return destroy(stream); }
// There is nothing to wait for, as launches and copies are finished when their calls return.
Result cuStreamSynchronize(Handle) { return enter(__func__); }

// --- memory

Result cuMemAlloc_v2(Address* address, size_t bytes) {
    ENTER();
    if (!bytes) return invalidValue;
    make(address, bytes);
    return success;
}
Result cuMemFree_v2(Address address) { return destroy(address); }
Result cuMemHostAlloc(void** data, size_t bytes, unsigned) {
    ENTER();
    make(data, bytes);
    return success;
}
Result cuMemFreeHost(void* data) { return destroy(data); }
Result cuMemcpyHtoDAsync_v2(Address to, const void* from, size_t bytes, Handle) {
    ENTER();
    // Only the device's side is checked; the host's memory must be large enough by the caller's
    // care.
    if (!find(to, bytes)) return invalidValue;
    std::memcpy(reinterpret_cast<void*>(to), from, bytes);
    return success;
}
Result cuMemcpyDtoHAsync_v2(void* to, Address from, size_t bytes, Handle) {
    ENTER();
    if (!find(from, bytes)) return invalidValue;
    std::memcpy(to, reinterpret_cast<void*>(from), bytes);
    return success;
}

Result cuArray3DCreate_v2(Handle* array, const ArrayShape* shape) {
    ENTER();
    // 4 by 2 texels of four half channels with a depth of 0 take 8 * 4 * 2 = 64 bytes. The shape
    // is kept for driverReadTexture.
    const size_t texels = shape->width * shape->height * std::max<size_t>(shape->depth, 1);
    make(array, texels * shape->channels * getChannelBytes(*shape)).shape = *shape;
    return success;
}
Result cuArrayDestroy(Handle array) { return destroy(array); }
Result cuMemcpy3D_v2(const Copy3D* copy) {
    ENTER();
    const size_t bytes = copy->widthInBytes * copy->height * copy->depth;
    // Takes only a copy from host to array without gaps between rows or slices, so that a single
    // memcpy can do it.
    const bool isPlain = copy->from.kind == CopyEnd::inHost && copy->to.kind == CopyEnd::inArray &&
                         copy->from.pitch == copy->widthInBytes && copy->from.height == copy->height;
    if (!isPlain || !find(copy->to.array, bytes)) return invalidValue;
    std::memcpy(copy->to.array, copy->from.host, bytes);
    return success;
}
Result cuTexObjectCreate(uint64_t* texture, const ArrayResource* resource, const TextureRules*, const void*) {
    ENTER();
    Object* array = find(resource->array);
    if (!array) return invalidValue;
    // Stores the pointer to the Object and not the handle, so the array must outlive the reads
    // through this texture.
    std::memcpy(make(texture, sizeof array).bytes.data(), &array, sizeof array);
    return success;
}
Result cuTexObjectDestroy(uint64_t texture) { return destroy(texture); }
