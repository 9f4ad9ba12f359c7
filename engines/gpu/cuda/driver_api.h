/*
 * Restates by hand the types, numbers and signatures through which the driver's exported functions
 * are called. The structs are passed by pointer and read by the driver as raw memory, so the order
 * of fields, the padding and the reserved tails are part of the contract. KELO_CUDA_FUNCTIONS
 * takes a macro F and expands it for each function, with the exported name first and the
 * parameters after it, so one list can yield both declarations and lookups by name.
 */
#pragma once

// The part of the CUDA driver's interface that the engine calls, so that it builds without a toolkit.

#include <cstddef>
#include <cstdint>

namespace KUtils::gpu::cuda {

using Handle = void*; // of a context, module, function, stream or array
using Address = uint64_t;

// The fixed underlying type lets a Result hold a status that has no name here, so an unlisted code
// can still be passed on as a number.
enum Result : int {
    success = 0,
    invalidValue = 1,
    outOfMemory = 2,
    invalidContext = 201,
    notFound = 500,
    notSupported = 801
};
enum { maxThreadsPerBlock = 0, maxTexture3DWidth = 24, maxTexture3DHeight = 25, preferL1Cache = 2 };
enum ArrayFormat : int { byteChannels = 0x01, halfChannels = 0x10, floatChannels = 0x20 };

struct ArrayShape {
    size_t width, height, depth; // depth 0: the array has two dimensions
    ArrayFormat format;
    unsigned channels, flags;
};

// `kind` selects which of host, device and array the driver reads. x counts bytes, y rows and z
// slices.
struct CopyEnd {
    enum Kind : int { inHost = 1, inArray = 3 };
    size_t x, y, z, level;
    Kind kind;
    const void* host;
    Address device;
    Handle array;
    void* reserved;
    size_t pitch, height;
};
struct Copy3D {
    CopyEnd from, to;
    size_t widthInBytes, height, depth;
};

// After four bytes of padding, the array's 8 bytes and the 120 of `rest` fill the driver's
// 128-byte union.
struct ArrayResource {
    int kind; // 0: an array
    Handle array;
    int rest[30];
    unsigned flags;
};
struct TextureRules {
    enum : int { clamp = 1 };
    int addressModes[3];
    int rest[23]; // zeros mean: the nearest texel, coordinates in texels, bytes read as 0 to 1
};
// The sums hold for 8-byte pointers and size_t. Copy3D, for example, is two ends of 88 bytes plus
// three sizes of 8, which makes 200.
static_assert(sizeof(ArrayShape) == 40 && sizeof(Copy3D) == 200 && sizeof(ArrayResource) == 144 &&
              sizeof(TextureRules) == 104);

// clang-format off
#define KELO_CUDA_FUNCTIONS(F) \
    F(cuInit, unsigned flags) \
    F(cuDeviceGetCount, int* count) \
    F(cuDeviceGet, int* device, int ordinal) \
    F(cuDeviceGetName, char* name, int size, int device) \
    F(cuDeviceComputeCapability, int* major, int* minor, int device) \
    F(cuDeviceGetAttribute, int* value, int attribute, int device) \
    F(cuCtxCreate_v2, Handle* context, unsigned flags, int device) \
    F(cuCtxDestroy_v2, Handle context) \
    F(cuCtxPushCurrent_v2, Handle context) \
    F(cuCtxPopCurrent_v2, Handle* context) \
    F(cuCtxSetCacheConfig, int preference) \
    F(cuModuleLoadData, Handle* module, const void* image) \
    F(cuModuleUnload, Handle module) \
    F(cuModuleGetFunction, Handle* function, Handle module, const char* name) \
    F(cuFuncGetAttribute, int* value, int attribute, Handle function) \
    F(cuLaunchKernel, Handle function, unsigned gridX, unsigned gridY, unsigned gridZ, unsigned blockX, \
      unsigned blockY, unsigned blockZ, unsigned sharedBytes, Handle stream, void** arguments, void** extra) \
    F(cuStreamCreate, Handle* stream, unsigned flags) \
    F(cuStreamDestroy_v2, Handle stream) \
    F(cuStreamSynchronize, Handle stream) \
    F(cuMemAlloc_v2, Address* address, size_t bytes) \
    F(cuMemFree_v2, Address address) \
    F(cuMemHostAlloc, void** data, size_t bytes, unsigned flags) \
    F(cuMemFreeHost, void* data) \
    F(cuMemcpyHtoDAsync_v2, Address to, const void* from, size_t bytes, Handle stream) \
    F(cuMemcpyDtoHAsync_v2, void* to, Address from, size_t bytes, Handle stream) \
    F(cuArray3DCreate_v2, Handle* array, const ArrayShape* shape) \
    F(cuArrayDestroy, Handle array) \
    F(cuMemcpy3D_v2, const Copy3D* copy) \
    F(cuTexObjectCreate, uint64_t* texture, const ArrayResource* resource, const TextureRules* rules, const void* view) \
    F(cuTexObjectDestroy, uint64_t texture)
// clang-format on

} // namespace KUtils::gpu::cuda
