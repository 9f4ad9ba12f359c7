#pragma once

// What the GPU code of textures with noise has in common.

#include "plugins/common/gpu/gpu_text.h"

namespace KUtils {

// Where the noise tables lie in "mtlData"; the first to ask puts them there.
struct NoiseOffsets {
    int permutation, gradients;
};
NoiseOffsets ensureNoiseTables(OCLData&);

void declareNoiseParams(ShaderSource&); // as "noiseParams"

// Declares "duvw", the size of a pixel on the map, from "uvwMat" and the name of its product with a vector.
void declareFootprint(GpuText&, const char* product);
// Makes "uvwMat" lead back from the map, by unit steps, with the normal as its third axis.
void invertMapping(GpuText&);

// Adds a function of the plug-in, the name followed by its number, unless the source has it already.
void addFunction(GpuText&, const char* name, void writeText(GpuText&));

} // namespace KUtils
