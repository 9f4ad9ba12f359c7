// The plain colour for the GPU engines.

#include "plugins/common/gpu/gpu_text.h"

#include <strings.h>

using namespace KUtils;

int writeAColorForGpu(GpuText& gpu) {
    if (gpu.wantsParamList()) {
        gpu.write("texture\n");
        return 1;
    }
    // Without a texture the grey is written in the form the request wants, and the result is still
    // 0.
    if (!gpu.get<TextureInterface*>("texture")) {
        gpu.write(gpu.wantsDescriptor() ? "color 0.5 0.5 0.5\n"
                                        : "$variable = (float4)(0.5f, 0.5f, 0.5f, 1.0f);\n");
        return 0;
    }
    // strcasecmp gives 0 for equal text, so this turns away outputs other than "color", in upper
    // or lower case.
    if (strcasecmp(gpu.output.c_str(), "color")) return 0;
    if (!gpu.wantsDescriptor()) return gpu.wantsCode() && gpu.writeColor("texture", gpu.variable);
    // Whether the texture described itself is judged by the growth of the source text.
    const int length = gpu.source.getLength();
    gpu.describeColor("texture");
    return gpu.source.getLength() > length;
}
