#pragma once

// What the GPU code of textures with noise has in common.

#include "plugins/common/gpu/gpu_text.h"

namespace KUtils {

// Where the noise tables lie in "mtlData". The first call of ensureNoiseTables puts them there.
struct NoiseOffsets {
    int permutation, gradients;
};
NoiseOffsets ensureNoiseTables(OCLData&);

void declareNoiseParams(ShaderSource&); // as "noiseParams"

// Declares "duvw", the size of a pixel on the map. product names the device function that multiplies "uvwMat"
// by a vector.
void declareFootprint(GpuText&, const char* product);
// Inverts "uvwMat", so that it leads from the map back to the surface. Its axes get unit length, and the
// third one becomes the normal.
void invertMapping(GpuText&);

// Adds a device function for this plug-in, unless the source has it already. Its full name ends in the
// plug-in's number.
void addFunction(GpuText&, const char* name, void writeText(GpuText&));

} // namespace KUtils
