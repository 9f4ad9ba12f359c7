#pragma once

// From what a material says of itself to its records.

#include "engines/gpu/records.h"

#include <kelo/gpu_source.h>

namespace KUtils::gpu {

// The layers in the order of their beginnings. Slots count their further steps from the first of `steps`.
struct MaterialDescription {
    std::vector<MaterialRecord> layers;
    std::vector<TextureSlot> steps;
};

MaterialDescription parseDescriptor(std::string_view text, bool isLayered);
MaterialDescription describeMaterial(RTMtlInterface&, OCLData&);

} // namespace KUtils::gpu
