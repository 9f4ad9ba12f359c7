#pragma once

// A runtime compiles for seconds or minutes and cannot be interrupted. So it does that on a thread of its
// own, which a cancelled render leaves behind.

#include "engines/gpu/opencl/opencl_errors.h"
#include "engines/gpu/opencl/program_cache.h"

namespace KUtils::gpu {

struct ProgramRecipe {
    std::string source, options;
    std::optional<ProgramCache> cache = {};
};

// Null where it fails, which has been printed. Throws BuildCancelled.
Program buildProgram(cl_context, cl_device_id, ProgramRecipe, const Log&);

} // namespace KUtils::gpu
