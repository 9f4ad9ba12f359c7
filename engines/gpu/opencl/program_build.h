#pragma once

// An OpenCL runtime compiles for seconds or minutes and cannot be interrupted. So each program is built on a
// thread of its own, which a cancelled render leaves behind.

#include "engines/gpu/opencl/opencl_errors.h"
#include "engines/gpu/opencl/program_cache.h"

namespace KUtils::gpu {

struct ProgramRecipe {
    std::string source, options;
    std::optional<ProgramCache> cache = {};
};

// Null where the build fails, after its log was printed. Throws BuildCancelled where the user cancels.
Program buildProgram(cl_context, cl_device_id, ProgramRecipe, const Log&);

} // namespace KUtils::gpu
