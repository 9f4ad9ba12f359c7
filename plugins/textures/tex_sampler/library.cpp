// TexSampler and the textures that calculate with colours, numbers and vectors, as one library.

#include <kelo/library.h>

using namespace KUtils;

KeloPluginDesc &float3ToAColor(), &texAColorOp(), &texFloatOp(), &texVectorOp(), &texSampler();

KELO_PLUGIN_LIBRARY("SamplerInfo", "Sampler info texture and vector/color operations for Kelo",
                    float3ToAColor, texAColorOp, texFloatOp, texVectorOp, texSampler)
