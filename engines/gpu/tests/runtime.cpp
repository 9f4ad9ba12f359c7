// Stands in front of the real OpenCL runtime when it is loaded globally before the engine. It lets chosen
// calls fail, counts what is not released, and does what no runtime here would: it offers device fission,
// loses commands that it has accepted, and compiles for as long as a test likes.

#include "engines/gpu/tests/planned_failure.h"

#include <CL/cl_ext.h>

#include <dlfcn.h>

#include <atomic>
#include <cstring>
#include <thread>

namespace {

PlannedFailure planned;
std::atomic<int> objects, dividedUnits;
std::atomic<bool> offersFission, holdsBuilds;
std::atomic<cl_ulong> largestAllocation; // 0: the real one
std::string spoiledWord;

#define REAL(name) reinterpret_cast<decltype(&name)>(dlsym(RTLD_NEXT, #name))

template<class Handle, class... Parameters, class... Args>
Handle create(const char* call, Handle (*real)(Parameters...), cl_int* status, Args... args) {
    if (const cl_int failure = planned.getStatus(call)) {
        if (status) *status = failure;
        return nullptr;
    }
    const Handle made = real(args..., status);
    objects += made != nullptr;
    return made;
}
#define CREATE(name, ...) return create(#name, REAL(name), status, __VA_ARGS__)

template<class... Parameters, class... Args>
cl_int attempt(const char* call, cl_int (*real)(Parameters...), Args... args) {
    const cl_int failure = planned.getStatus(call);
    return failure ? failure : real(args...);
}
#define ATTEMPT(name, ...) return attempt(#name, REAL(name), __VA_ARGS__)

// A test that lets "command" fail has it accepted but not done, as when a card is reset.
template<class... Parameters, class... Args>
cl_int enqueue(const char* call, cl_int (*real)(Parameters...), cl_command_queue queue, cl_event* event,
               Args... args) {
    if (const cl_int failure = planned.getStatus(call)) return failure;
    if (const cl_int failure = planned.getStatus("command")) {
        if (!event) return CL_SUCCESS;
        cl_context context;
        clGetCommandQueueInfo(queue, CL_QUEUE_CONTEXT, sizeof context, &context, nullptr);
        *event = clCreateUserEvent(context, nullptr);
        objects++;
        return clSetUserEventStatus(*event, failure);
    }
    const cl_int status = real(queue, args..., event);
    objects += event && status == CL_SUCCESS;
    return status;
}
#define ENQUEUE(name, ...) return enqueue(#name, REAL(name), queue, event, __VA_ARGS__)

cl_int createPart(cl_device_id device, const cl_device_partition_property_ext* given, cl_uint count,
                  cl_device_id* parts, cl_uint* made) {
    if (const cl_int failure = planned.getStatus("clCreateSubDevicesEXT")) return failure;
    if (given[0] != CL_DEVICE_PARTITION_BY_COUNTS_EXT || given[2] || given[3]) return CL_INVALID_VALUE;
    dividedUnits = int(given[1]);
    const cl_device_partition_property properties[] = {CL_DEVICE_PARTITION_BY_COUNTS, dividedUnits, 0, 0};
    const cl_int status = clCreateSubDevices(device, properties, count, parts, made);
    objects += status == CL_SUCCESS;
    return status;
}
cl_int releasePart(cl_device_id part) {
    objects--;
    return clReleaseDevice(part);
}

} // namespace

// --- for tests

EXPORTED void planFailure(const char* call, int after, int times, int status) {
    planned.plan(call, after, times, status);
}
EXPORTED int countPlannedCalls() { return planned.countCalls(); }
EXPORTED int countObjects() { return objects; }
EXPORTED void offerFission(bool offers) { offersFission = offers; }
EXPORTED int getDividedUnits() { return dividedUnits; }
EXPORTED void setLargestAllocation(int bytes) { largestAllocation = cl_ulong(bytes); }
EXPORTED void holdBuilds(bool holds) { holdsBuilds = holds; }
EXPORTED void spoilSourcesWith(const char* word) { spoiledWord = word; }

// --- devices

EXPORTED cl_int clGetDeviceInfo(cl_device_id device, cl_device_info what, size_t size, void* value,
                                size_t* needed) {
    if (what == CL_DEVICE_MAX_MEM_ALLOC_SIZE && largestAllocation) {
        *static_cast<cl_ulong*>(value) = largestAllocation;
        return CL_SUCCESS;
    }
    if (what != CL_DEVICE_EXTENSIONS || !offersFission)
        ATTEMPT(clGetDeviceInfo, device, what, size, value, needed);
    constexpr char extensions[] = "cl_ext_device_fission";
    if (needed) *needed = sizeof extensions;
    if (value) std::memcpy(value, extensions, std::min(size, sizeof extensions));
    return CL_SUCCESS;
}
EXPORTED void* clGetExtensionFunctionAddressForPlatform(cl_platform_id platform, const char* name) {
    if (!std::strcmp(name, "clCreateSubDevicesEXT")) return reinterpret_cast<void*>(createPart);
    if (!std::strcmp(name, "clReleaseDeviceEXT")) return reinterpret_cast<void*>(releasePart);
    return REAL(clGetExtensionFunctionAddressForPlatform)(platform, name);
}
EXPORTED cl_context clCreateContext(const cl_context_properties* properties, cl_uint count,
                                    const cl_device_id* devices,
                                    void (*notify)(const char*, const void*, size_t, void*), void* data,
                                    cl_int* status) {
    CREATE(clCreateContext, properties, count, devices, notify, data);
}
EXPORTED cl_command_queue clCreateCommandQueue(cl_context context, cl_device_id device,
                                               cl_command_queue_properties properties, cl_int* status) {
    CREATE(clCreateCommandQueue, context, device, properties);
}

// --- programs

EXPORTED cl_program clCreateProgramWithSource(cl_context context, cl_uint count, const char** texts,
                                              const size_t* lengths, cl_int* status) {
    const char* rubbish = "This is no program.";
    const bool isSpoiled = !spoiledWord.empty() && std::strstr(texts[0], spoiledWord.c_str());
    CREATE(clCreateProgramWithSource, context, count, isSpoiled ? &rubbish : texts, lengths);
}
EXPORTED cl_program clCreateProgramWithBinary(cl_context context, cl_uint count, const cl_device_id* devices,
                                              const size_t* lengths, const unsigned char** binaries,
                                              cl_int* statuses, cl_int* status) {
    CREATE(clCreateProgramWithBinary, context, count, devices, lengths, binaries, statuses);
}
EXPORTED cl_int clBuildProgram(cl_program program, cl_uint count, const cl_device_id* devices,
                               const char* options, void (*notify)(cl_program, void*), void* data) {
    if (const cl_int failure = planned.getStatus("clBuildProgram")) return failure;
    while (holdsBuilds) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return REAL(clBuildProgram)(program, count, devices, options, notify, data);
}
EXPORTED cl_kernel clCreateKernel(cl_program program, const char* name, cl_int* status) {
    CREATE(clCreateKernel, program, name);
}
EXPORTED cl_int clSetKernelArg(cl_kernel kernel, cl_uint index, size_t size, const void* value) {
    ATTEMPT(clSetKernelArg, kernel, index, size, value);
}

// --- memory and commands

EXPORTED cl_mem clCreateBuffer(cl_context context, cl_mem_flags flags, size_t size, void* data,
                               cl_int* status) {
    CREATE(clCreateBuffer, context, flags, size, data);
}
EXPORTED cl_mem clCreateImage(cl_context context, cl_mem_flags flags, const cl_image_format* format,
                              const cl_image_desc* shape, void* data, cl_int* status) {
    CREATE(clCreateImage, context, flags, format, shape, data);
}
EXPORTED cl_int clEnqueueWriteBuffer(cl_command_queue queue, cl_mem buffer, cl_bool blocks, size_t offset,
                                     size_t size, const void* data, cl_uint count, const cl_event* after,
                                     cl_event* event) {
    ENQUEUE(clEnqueueWriteBuffer, buffer, blocks, offset, size, data, count, after);
}
EXPORTED cl_int clEnqueueReadBuffer(cl_command_queue queue, cl_mem buffer, cl_bool blocks, size_t offset,
                                    size_t size, void* data, cl_uint count, const cl_event* after,
                                    cl_event* event) {
    ENQUEUE(clEnqueueReadBuffer, buffer, blocks, offset, size, data, count, after);
}
EXPORTED cl_int clEnqueueNDRangeKernel(cl_command_queue queue, cl_kernel kernel, cl_uint dimensions,
                                       const size_t* offset, const size_t* items, const size_t* group,
                                       cl_uint count, const cl_event* after, cl_event* event) {
    ENQUEUE(clEnqueueNDRangeKernel, kernel, dimensions, offset, items, group, count, after);
}

#define COUNT(name, Handle, change)                                                                          \
    EXPORTED cl_int name(Handle handle) {                                                                    \
        objects += change;                                                                                   \
        return REAL(name)(handle);                                                                           \
    }
COUNT(clRetainContext, cl_context, 1)
COUNT(clReleaseContext, cl_context, -1)
COUNT(clReleaseCommandQueue, cl_command_queue, -1)
COUNT(clReleaseProgram, cl_program, -1)
COUNT(clReleaseKernel, cl_kernel, -1)
COUNT(clReleaseMemObject, cl_mem, -1)
COUNT(clReleaseEvent, cl_event, -1)
