// The combining textures for the GPU engines.

#include "plugins/common/textures/inputs.h"
#include "plugins/texmax/formulas.h"
#include "plugins/texmax/gpu_numbers.h"

#include <strings.h>

using namespace KUtils;

namespace {

// The same condition as isTextured in the classes for the CPU, so both take the constant path in
// the same cases.
bool isTextured(GpuText& gpu) {
    return gpu.get<TextureInterface*>("texture") && gpu.get<float>("texture_multiplier") != 0;
}

// Writes the opening and then the code of the input texture. Without such code it writes nothing and returns
// false.
bool writeInput(GpuText& gpu, const std::string& opening, const std::string& variable) {
    // The input's code is written to a separate source first. That way a failure leaves the real
    // one untouched, and the opening, which declares the variable, can still be put before the
    // code that fills it.
    ShaderSource aside;
    if (!GpuText(gpu.plugin, "color", "", "OCL", aside, gpu.data).writeColor("texture", variable))
        return false;
    gpu.write(opening);
    gpu.source.append(aside);
    gpu.source.appendShaderSourceFunctions(aside);
    return true;
}

void describeFloat(GpuText& gpu) {
    const float plain = gpu.get<float>("value");
    ShaderSource grey;
    // The number becomes a grey with three equal channels, as a colour is what the description
    // takes.
    grey.printf("color %f %f %f\n", plain, plain, plain);
    gpu.describeColor("texture", grey.getText());
    gpu.source.printf("subtex\nbitmap %i\nfloat %f\nbitmap_mult %f\nblendColor\n", takeIntensity, plain,
                      gpu.get<float>("texture_multiplier"));
}

int writeFloatCode(GpuText& gpu) {
    const float plain = gpu.get<float>("value"), share = gpu.get<float>("texture_multiplier");
    if (!isTextured(gpu)) {
        gpu.source.printf("%s=%ff;\n", gpu.variable.c_str(), plain);
        return 0;
    }
    if (!writeInput(gpu, "{\n  float4 temp;\n", "temp")) return 0;
    // Repeats the steps of TexCombineFloat::combine: the intensity is the mean of three channels,
    // cut off at 0 in either case and at 1 only with texture_clamp. The braces keep temp and
    // intens local to this piece of code.
    gpu.write("  float intens=(temp.x+temp.y+temp.z)/3.0f;\n  if (intens<0.0f) intens=0.0f;\n");
    if (gpu.get<bool>("texture_clamp")) gpu.write("  if (intens>1.0f) intens=1.0f;\n");
    // The share stands directly after a minus sign, where a bare negative number would produce
    // "--", the decrement operator; toSubtrahend prepares it for that place.
    gpu.source.printf("  %s=%ff*(1.0f-%sf)+intens*%ff;\n}\n", gpu.variable.c_str(), plain,
                      toSubtrahend(share).c_str(), share);
    return 1;
}

void describeColor(GpuText& gpu) {
    const ColorInput input{{}, gpu.get<TextureInterface*>("texture")};
    const float share = gpu.get<float>("texture_multiplier"),
                multiplier = gpu.get<float>("result_multiplier");
    Color plain = gpu.get<Color>("color");
    const bool varies = isRealTexture(input.texture);
    if (varies) {
        gpu.describeColor("texture");
        gpu.makeRoomForColor("texture");
    } else { // a descriptor's record has room for one constant: plain and texture become one colour
        // A texture that doesn't vary has equal bounds, so the lower one is its colour.
        const AColor over = input.boundsAt(gpu.getTime()).min;
        plain = plain * (1 - share * saturated(over.alpha)) + over.color * share;
    }
    gpu.source.printf("%s %f %f %f\nbitmap_mult %f\n", varies ? "color_value" : "color", plain.r, plain.g,
                      plain.b, share);
    gpu.write("blendColor\n");
    // The inversion is written before the multiplier, in keeping with the order in which the
    // parameters are documented to act.
    if (gpu.get<bool>("result_invert")) {
        gpu.makeRoomForModifiers();
        gpu.write("invert_color 1\n");
    }
    // A multiplier of practically 1 would change nothing, so its block is left out. Otherwise it
    // is written as a grey colour to be multiplied with what stands above.
    if (std::abs(multiplier - 1) > 1e-6f)
        gpu.source.printf("subtex\ncolor %f %f %f\nsubtex\nbitmap %i\n", multiplier, multiplier, multiplier,
                          takeProduct);
}

int writeColorCode(GpuText& gpu) {
    const auto [r, g, b] = gpu.get<Color>("color");
    const float share = gpu.get<float>("texture_multiplier");
    if (!isTextured(gpu)) {
        gpu.source.printf("%s = (float4)(%f, %f, %f, 1.0f);\n", gpu.variable.c_str(), r, g, b);
        return 1;
    }
    // The number of the plugin makes the name unique, so that several of these textures can stand
    // in the same code. It must match the tempColor$id of the templates below.
    const std::string name = "tempColor" + std::to_string(getGpuID(gpu.plugin));
    const char* const temp = name.c_str();
    if (!writeInput(gpu, "float4 tempColor$id;\n", name)) return 0;
    // The variable holds the texture's colour on the right and the combined one afterwards. The
    // fourth component always comes to 1: an alpha of 0.5 with a share of 1 gives 0.5 + 0.5. A
    // later inversion turns it into 0.
    gpu.source.printf("%s=(float4)(%ff, %ff, %ff, 1.0f)*(1.0f-%sf*%s.w)+%s*%ff;\n", temp, r, g, b,
                      toSubtrahend(share).c_str(), temp, temp, share);
    if (gpu.get<bool>("result_invert"))
        gpu.write("tempColor$id=(float4)(1.0f, 1.0f, 1.0f, 1.0f)-tempColor$id;\n");
    gpu.write("$variable=tempColor$id;\n");
    return 1;
}

} // namespace

int writeCombineFloatForGpu(GpuText& gpu) {
    if (gpu.wantsParamList()) {
        gpu.write("texture\n");
        // The numbers carry no names, so whoever reads them depends on this order: share, value,
        // clamp. The switch becomes 0 or 1.
        gpu.data.addFloat(gpu.get<float>("texture_multiplier"));
        gpu.data.addFloat(gpu.get<float>("value"));
        gpu.data.addFloat(gpu.get<bool>("texture_clamp"));
    } else if (gpu.wantsDescriptor()) {
        describeFloat(gpu);
    } else {
        return gpu.wantsCode() && writeFloatCode(gpu);
    }
    return 1;
}

int writeCombineColorForGpu(GpuText& gpu) {
    if (gpu.wantsParamList()) {
        gpu.write("texture\n");
        // Three numbers for the colour, then the share and the inversion, again known by their
        // order alone.
        for (int i = 0; i < 3; i++) gpu.data.addFloat(gpu.get<Color>("color")[i]);
        gpu.data.addFloat(gpu.get<float>("texture_multiplier"));
        gpu.data.addFloat(gpu.get<bool>("result_invert"));
    } else if (gpu.wantsDescriptor() && !strcasecmp(gpu.output.c_str(), "color")) {
        describeColor(gpu);
    } else {
        // Reached for code, and also when a descriptor is wanted for an output other than "color";
        // that case yields 0 unless code is wanted as well.
        return gpu.wantsCode() && writeColorCode(gpu);
    }
    return 1;
}

int writeCombineLightColorForGpu(GpuText& gpu) {
    if (!gpu.wantsDescriptor()) return 0;
    const Color& plain = gpu.get<Color>("color");
    const float multiplier = gpu.get<float>("result_multiplier");
    // The length before and after shows whether the texture had anything to describe. If not, the
    // plain colour times the multiplier is written as a constant.
    const int length = gpu.source.getLength();
    gpu.describeColor("texture");
    if (gpu.source.getLength() == length) {
        const Color c = plain * multiplier;
        gpu.source.printf("color %f %f %f %f\n", c.r, c.g, c.b, 1.0);
    } else if (plain != Color::white() || multiplier != 1) {
        gpu.source.printf("subtex\ncolor %f %f %f %f\nbitmap_mult %f\n", plain.r, plain.g, plain.b, 1.0,
                          multiplier);
        gpu.source.printf("bitmap %i\ncompatibility_with 1\n", multiplyByLightColor);
    }
    return 1;
}
