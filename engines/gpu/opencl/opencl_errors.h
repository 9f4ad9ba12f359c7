#pragma once

// Helpers for calls to OpenCL: they check a status, own an object, or ask for a text or a value.

#include "engines/gpu/device.h"

#include <CL/cl.h>

#include <source_location>

namespace KUtils::gpu {

void printCLError(cl_int status, std::source_location = std::source_location::current());
void printBuildLog(cl_program, cl_device_id);

// Prints any status but CL_SUCCESS, and throws it as a DeviceError.
void check(cl_int status, std::source_location = std::source_location::current());

template<class Handle, cl_int release(Handle)> struct Release {
    void operator()(Handle handle) const { release(handle); }
};
template<class Handle, cl_int release(Handle)>
using Owned = std::unique_ptr<std::remove_pointer_t<Handle>, Release<Handle, release>>;
using Program = Owned<cl_program, clReleaseProgram>;

// A text of any length from one of the clGet...Info functions; empty where that fails.
template<class Query, class... Args> std::string getText(Query query, Args... args) {
    size_t size = 0;
    if (query(args..., 0, nullptr, &size) != CL_SUCCESS) return "";
    std::string text(size, '\0');
    return query(args..., size, text.data(), nullptr) == CL_SUCCESS ? text.c_str() : "";
}

template<class T> T getDeviceInfo(cl_device_id device, cl_device_info what, T otherwise = {}) {
    T value;
    return clGetDeviceInfo(device, what, sizeof value, &value, nullptr) == CL_SUCCESS ? value : otherwise;
}

} // namespace KUtils::gpu
