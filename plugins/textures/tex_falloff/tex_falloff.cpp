// Two colours, blended by how the surface stands to a direction or by its distance from the camera.

#include "plugins/common/textures/blending_texture.h"
#include "plugins/common/textures/falloff.h"
#include "plugins/common/textures/outputs.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

class TexFalloff : public WithGpuText<Blending_Texture_3d, writeFalloffForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        Blending_Texture_3d::describe(table);
        table.add("type", falloff.type, falloffTowardsAway,
                  "Type (0 - towards/away, 1 - perpendicular/parallel, 2 - Fresnel, 3 - shadow/light, 4 - "
                  "distance blend) 5 - Angular blend");
        table.add("direction_type", falloff.direction, alongViewZ,
                  "Direction type (0 - viewZ, 1 - viewX, 2 - viewY, 3 - explicit, 4 - localX, 5 - localY, 6 "
                  "- localZ, 7 - worldX, 8 - worldY, 9 - worldZ)");
        table.add("fresnel_ior", falloff.fresnelIor, 1.6f, "IOR for the Fresnel falloff type");
        table.add("dist_extrapolate", extrapolates, false, "Extrapolate for the distance blend falloff type");
        table.add("dist_near", falloff.nearDistance, 0, "Near distance for the distance blend falloff type");
        table.add("dist_far", falloff.farDistance, 100, "Far distance for the distance blend falloff type");
        table.add("explicit_dir", falloff.explicitDirection, Vector(0, 0, 1),
                  "Direction for the explicit direction type");
        table.addOutput("blend_output", blendOutput, "The blending amount, based on the parameters");
        table.add("use_blend_input", usesInput, false);
        table.add("blend_input", blendInput.texture, 0.5f,
                  "If specified and use_blend_input is true, the final blending amount will be taken from "
                  "this texture");
        table.add("angle_start", falloff.angleStart, 30, "Start angle, in degrees, for blend");
        table.add("angle_stop", falloff.angleStop, 75, "Stop angle, in degrees, for blend");
    }

private:
    float amount(KeloContext& ctx, bool& clamp) override {
        clamp = !(falloff.type == falloffDistance && extrapolates);
        return usesInput ? blendInput(ctx) : falloff.getAmount(ctx);
    }

    Falloff falloff;
    bool extrapolates, usesInput;
    FloatInput blendInput;
    Output<float> blendOutput{
        {[this](KeloContext& ctx) { return falloff.getAmount(ctx); },
         [this] {
             return falloff.type == falloffDistance ? Range<float>::unbounded() : Range<float>{0, 1};
         }}};
};

KeloPluginDesc& texFalloff() {
    static PluginType<TexFalloff> type("TexFalloff", 2007110201, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("Falloff", "Falloff texture plugins for Kelo", texFalloff)
