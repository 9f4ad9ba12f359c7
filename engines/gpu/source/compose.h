#pragma once

// Makes kernels from templates and the code that plug-ins write.

#include <kelo/environment.h>
#include <kelo/gpu_source.h>

#include <optional>

namespace KUtils::gpu {

struct KernelCode {
    std::string source, name;
    // What the kernel takes as its last arguments: one for all floats, if there are any, and one for each
    // image, which stands here by its index in the engine's table.
    std::vector<float> floats;
    std::vector<int> bitmaps;
};

std::optional<KernelCode> composeMaterialKernel(RTMtlInterface&, OCLBitmapTable&); // empty: it has no code
KernelCode composeSkyKernel(const EnvironmentSource& gi, OCLBitmapTable&);

std::vector<int> getBitmapsOf(const OCLData&);

} // namespace KUtils::gpu
