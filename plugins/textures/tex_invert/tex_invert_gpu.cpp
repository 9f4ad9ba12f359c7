// The negative for the GPU engines.

#include "plugins/common/gpu/gpu_text.h"

using namespace KUtils;

// Answers three kinds of request: the parameter list, the descriptor and the code. It returns 1
// once it has written the text, and 0 for other requests or if writeColor yields nothing.
int writeInvertForGpu(GpuText& gpu) {
    if (gpu.wantsParamList()) {
        gpu.write("texture\n");
        gpu.data.addFloat(gpu.get<bool>("invert_alpha"));
    } else if (gpu.wantsDescriptor() && gpu.output == "color") {
        gpu.describeColor("texture", "color 1.0 1.0 1.0\n");
        // With invert_alpha the bitmap is passed on and two flags invert it.
        if (gpu.get<bool>("invert_alpha"))
            gpu.source.printf("subtex\nbitmap %i\ninvert_color\ninvert_alpha\n", passOn);
        else
            gpu.source.printf("subtex\nbitmap %i\n", invertColor);
    } else if (gpu.wantsCode() && gpu.output == "color" && gpu.writeColor("texture", gpu.variable)) {
        gpu.write("$variable = (float4)(1.f,1.f,1.f,0.f) - $variable;\n");
    } else {
        return 0;
    }
    return 1;
}
