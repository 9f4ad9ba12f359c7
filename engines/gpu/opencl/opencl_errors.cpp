/*
 * Turns OpenCL status codes into messages on standard output and into exceptions. check() is the
 * usual way in: it passes a failure to printCLError(), which looks the code up in two tables, and
 * then throws. printBuildLog() stands apart and shows what the compiler said about a program.
 */
#include "engines/gpu/opencl/opencl_errors.h"

#include <cstdio>

namespace KUtils::gpu {

namespace {

// What status codes mean: `failures` counts down from CL_SUCCESS, `misuses` from CL_INVALID_VALUE.
constexpr const char* failures[] = {"Success!",
                                    "Device not found.",
                                    "Device not available",
                                    "Compiler not available",
                                    "Memory object allocation failure",
                                    "Out of resources",
                                    "Out of host memory",
                                    "Profiling information not available",
                                    "Memory copy overlap",
                                    "Image format mismatch",
                                    "Image format not supported",
                                    "Program build failure",
                                    "Map failure"};
// The position of a text is its meaning, so an entry may be neither left out nor moved.
constexpr const char* misuses[] = {"Invalid value",
                                   "Invalid device type",
                                   "Invalid platform",
                                   "Invalid device",
                                   "Invalid context",
                                   "Invalid queue properties",
                                   "Invalid command queue",
                                   "Invalid host pointer",
                                   "Invalid memory object",
                                   "Invalid image format descriptor",
                                   "Invalid image size",
                                   "Invalid sampler",
                                   "Invalid binary",
                                   "Invalid build options",
                                   "Invalid program",
                                   "Invalid program executable",
                                   "Invalid kernel name",
                                   "Invalid kernel definition",
                                   "Invalid kernel",
                                   "Invalid argument index",
                                   "Invalid argument value",
                                   "Invalid argument size",
                                   "Invalid kernel arguments",
                                   "Invalid work dimension",
                                   "Invalid work group size",
                                   "Invalid work item size",
                                   "Invalid global offset",
                                   "Invalid event wait list",
                                   "Invalid event",
                                   "Invalid operation",
                                   "Invalid OpenGL object",
                                   "Invalid buffer size",
                                   "Invalid mip-map level"};
// Catches a missing or surplus entry, though not two that are swapped. The codes run from -30 to
// -62, which makes 33 texts.
static_assert(std::size(misuses) == CL_INVALID_VALUE - CL_INVALID_MIP_LEVEL + 1);

} // namespace

void printCLError(cl_int status, std::source_location place) {
    // Each code becomes an index into both tables. For -36 failure is 36, beyond its table, and
    // misuse is 6, "Invalid command queue". For -5 failure is 5, "Out of resources", while misuse
    // is -25, which wraps to a huge size_t and fails the range check. Positive codes, and those
    // between the tables such as -20, miss both and are printed as bare numbers. The 64-bit
    // arithmetic keeps the negation of the lowest cl_int from overflowing.
    const auto failure = size_t(-int64_t(status)), misuse = size_t(CL_INVALID_VALUE - int64_t(status));
    const char* text = failure < std::size(failures) ? failures[failure]
                       : misuse < std::size(misuses) ? misuses[misuse]
                                                     : nullptr;
    if (text)
        std::printf("Error %s (%d) at line %i , in file %s !!!\n\n", text, status, int(place.line()),
                    place.file_name());
    else
        std::printf("Error %d at line %i , in file %s !!!\n\n", status, int(place.line()), place.file_name());
}

void printBuildLog(cl_program program, cl_device_id device) {
    const std::string rule = std::string(59, '-') + '\n';
    // getText() gives an empty string where the query fails, so the frame is then printed with
    // nothing in it.
    const std::string log =
        getText(clGetProgramBuildInfo, program, device, cl_program_build_info(CL_PROGRAM_BUILD_LOG));
    std::printf("\n%s\nBuild Log:\n%s\n%s\n", rule.c_str(), log.c_str(), rule.c_str());
}

// The exception is given only the status, so the place of the call has to be printed before the
// throw. By default that place is the line that called check(), because the default argument is
// evaluated there.
void check(cl_int status, std::source_location place) {
    if (status == CL_SUCCESS) return;
    printCLError(status, place);
    throw DeviceError(status);
}

} // namespace KUtils::gpu
