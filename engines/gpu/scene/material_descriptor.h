#pragma once

// Turns the descriptor that a material writes of itself into its records.

#include "engines/gpu/records.h"

#include <kelo/gpu_source.h>

namespace KUtils::gpu {

// `layers` stand in the order in which they begin in the text. `next` of a slot counts from the first of
// `steps`.
struct MaterialDescription {
    std::vector<MaterialRecord> layers;
    std::vector<TextureSlot> steps;
};

MaterialDescription parseDescriptor(std::string_view text, bool isLayered);
MaterialDescription describeMaterial(RTMtlInterface&, OCLData&);

} // namespace KUtils::gpu
