// Chooses the OpenCL devices that render, and opens them.

#include "engines/gpu/opencl/opencl_setup.h"

#include "engines/gpu/opencl/opencl_device.h"
#include "engines/gpu/selection.h"
#include "platform/environment.h"
#include "sdk/text/format.h"
#include "sdk/threads/thread_manager.h"

#include <CL/cl_ext.h>

#include <functional>
#include <mutex>

namespace KUtils::gpu {

namespace {

// Gets a list from an OpenCL function that tells the list's length when it is called without an array.
template<class T, class Query, class... Args> std::vector<T> getAll(Query query, Args... args) {
    // The first call asks only for the length. OpenCL reports a platform without devices of the
    // wanted type as an error, so that case also ends here with an empty list.
    cl_uint count = 0;
    if (query(args..., 0, nullptr, &count) != CL_SUCCESS || !count) return {};
    std::vector<T> all(count);
    return query(args..., count, all.data(), nullptr) == CL_SUCCESS ? all : std::vector<T>();
}

// Locked, because a runtime that is started by two renders at once shows devices to only one of them.
std::vector<DeviceId> findSelectedDevices(const Log& log) {
    static std::mutex beginning;
    const std::lock_guard lock(beginning);
    // Devices of all platforms are numbered in one sequence, which indexes both all and lines. If
    // the first platform has one processor and two cards, it gets processors {0} and cards {1, 2},
    // and the next platform starts at 3. selectDevices() answers with these numbers, so all and
    // lines must grow together.
    std::vector<PlatformDevices> platforms;
    std::vector<cl_device_id> all;
    std::vector<std::string> lines;
    for (cl_platform_id id : getAll<cl_platform_id>(clGetPlatformIDs)) {
        PlatformDevices& platform = platforms.emplace_back();
        platform.name = getText(clGetPlatformInfo, id, cl_platform_info(CL_PLATFORM_NAME));
        for (cl_device_type type : {CL_DEVICE_TYPE_CPU, CL_DEVICE_TYPE_GPU})
            for (cl_device_id device : getAll<cl_device_id>(clGetDeviceIDs, id, type)) {
                (type == CL_DEVICE_TYPE_CPU ? platform.processors : platform.cards)
                    .push_back(int(all.size()));
                all.push_back(device);
                const std::string name = getText(clGetDeviceInfo, device, cl_device_info(CL_DEVICE_NAME));
                lines.push_back(platform.name + " " + (name.empty() ? "UNKNOWN NAME" : name));
            }
    }
    const std::vector<int> chosen =
        selectDevices(platform::getEnvironment(selectionVariable).value_or(""), platforms, log);
    if (platforms.empty()) {
        log.warn("Could not obtain a list of OpenCL platforms!");
        return {};
    }
    log.info("Found %d OpenCL platforms", int(platforms.size()));
    log.info("Using the following OpenCL devices:");
    std::vector<DeviceId> devices;
    for (int i : chosen) {
        log.info("%s", lines[size_t(i)].c_str());
        // Devices listed by a platform are not the program's to release, so their deleter does
        // nothing. Sub-devices get a real one in takePartOf().
        devices.emplace_back(all[size_t(i)], [](cl_device_id) {});
    }
    if (devices.empty()) log.warn("Could not obtain a list of OpenCL devices!");
    return devices;
}

bool canBeDivided(const DeviceId& device) {
    const std::string extensions =
        getText(clGetDeviceInfo, device.get(), cl_device_info(CL_DEVICE_EXTENSIONS));
    return isOfType(device.get(), CL_DEVICE_TYPE_CPU) &&
           extensions.find("cl_ext_device_fission") != extensions.npos;
}

// Returns a sub-device with that many compute units, or the whole device where it cannot be divided.
DeviceId takePartOf(const DeviceId& device, int units) {
    debugPrintf("CPU TUPLE SIZE = %d\n", units);
    // Extension functions belong to a platform, so they are looked up for the one that owns this
    // device.
    auto find = [platform = getDeviceInfo<cl_platform_id>(device.get(), CL_DEVICE_PLATFORM)](
                    const char* name) { return clGetExtensionFunctionAddressForPlatform(platform, name); };
    const auto divide = reinterpret_cast<clCreateSubDevicesEXT_fn>(find("clCreateSubDevicesEXT"));
    const auto release = reinterpret_cast<clReleaseDeviceEXT_fn>(find("clReleaseDeviceEXT"));
    if (!divide || !release) return device;
    // The first 0 ends the list of counts and the second ends the properties. A single count asks
    // for a single sub-device, and the remaining compute units stay out of it.
    const cl_device_partition_property_ext properties[] = {CL_DEVICE_PARTITION_BY_COUNTS_EXT, cl_ulong(units),
                                                           0, 0};
    cl_device_id part;
    const cl_int status = divide(device.get(), properties, 1, &part, nullptr);
    // The release function becomes the deleter, so the sub-device lives until its last DeviceId is
    // gone.
    if (status == CL_SUCCESS) return {part, release};
    printCLError(status);
    return device;
}

void divideProcessors(std::vector<DeviceId>& devices) {
    // Moves the devices that cannot be divided to the front and returns the rest as a range within
    // devices. Assigning to processors[i] below therefore replaces entries of devices itself. The
    // numbers of devices in later messages follow this new order.
    const auto processors = std::ranges::stable_partition(devices, std::not_fn(canBeDivided));
    std::vector<int> units;
    for (const DeviceId& device : processors)
        units.push_back(int(getDeviceInfo<cl_uint>(device.get(), CL_DEVICE_MAX_COMPUTE_UNITS, 1)));
    // The devices at the front are counted as other devices, and each takes one thread from what
    // the processors share.
    units = shareComputeUnits(units, getDefaultNumThreads(), int(devices.size() - processors.size()));
    for (size_t i = 0; i < units.size(); i++) processors[i] = takePartOf(processors[i], units[i]);
}

} // namespace

// Splits the threads left by the other devices evenly among the processors, with no share above
// the processor's own units. With 16 threads, one other device and two processors of 16 units, 15
// remain and the shares are 7 and 8. When fewer than two threads fall to each, even if the rest is
// negative, every processor gets 1. Without processors the loop does not run, so nothing is
// divided by zero.
std::vector<int> shareComputeUnits(const std::vector<int>& units, int threads, int otherDevices) {
    const int count = int(units.size()), available = threads - otherDevices;
    std::vector<int> shares;
    for (int most : units) {
        const int each = available / count, extra = int(shares.size()) == count - 1 && available % count;
        shares.push_back(each < 2 ? 1 : std::min(each + extra, most));
    }
    return shares;
}

std::vector<std::unique_ptr<Device>> openOpenCLDevices(EngineMode mode, const Log& log) {
    log.info("Querying for OpenCL devices...");
    std::vector<DeviceId> ids = findSelectedDevices(log);
    if (ids.empty()) return {};
    divideProcessors(ids);
    // A failed query gives 0 and counts as having no images. The answer must be complete before
    // the first device is opened, because it goes into the build options of all of them.
    bool allHaveImages = true;
    for (size_t i = 0; i < ids.size(); i++)
        if (!getDeviceInfo<cl_bool>(ids[i].get(), CL_DEVICE_IMAGE_SUPPORT)) {
            log.info("!!WARNING!! Device %i: device does not support images!", int(i));
            allHaveImages = false;
        }
    log.info("Using memory buffers for textures");
    log.info("Using global ray states");

    std::vector<std::unique_ptr<Device>> devices;
    // Opening is all or nothing: if one device gives null, those already opened are destroyed and
    // the caller gets an empty list. The index is read before the new entry is added, so it
    // matches the position in ids.
    for (const DeviceId& id : ids)
        if (!devices.emplace_back(newOpenCLDevice(id, int(devices.size()), mode, allHaveImages, log)))
            return {};
    return devices;
}

} // namespace KUtils::gpu
