// A colour from four numbers for the GPU engines.

#include "plugins/common/gpu/gpu_text.h"

using namespace KUtils;

int writeChannelsForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor()) return 0;
    for (const char* name : {"float1", "float2", "float3", "alpha"}) {
        gpu.describeFloat(name, "color 1 1 1 1\n");
        gpu.write("subtex\n");
    }
    // joinChannels has no use for a transform: the first of its twelve numbers tells whether to invert.
    gpu.source.printf("bitmap %i\nuvw_transform %f", joinChannels, double(gpu.get<bool>("invert")));
    for (int i = 1; i < 12; i++) gpu.write(" 0.000000");
    gpu.write("\ncompatibility_with 1\n");
    return 1;
}
