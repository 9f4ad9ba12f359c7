#pragma once

// How a surface stands to a direction, or how far it is from the camera, as a number about 0 to 1.

#include "plugins/common/textures/blending_texture.h"
#include "plugins/common/textures/outputs.h"

#include <kelo/context.h>

namespace KUtils {

enum FalloffType : int {
    falloffTowardsAway,
    falloffPerpendicular,
    falloffFresnel,
    falloffShadowLight,
    falloffDistance,
    falloffAngle
};
enum FalloffDirection : int {
    alongViewZ,
    alongViewX,
    alongViewY,
    alongExplicit,
    alongLocalX,
    alongLocalY,
    alongLocalZ,
    alongWorldX,
    alongWorldY,
    alongWorldZ
};

struct Falloff {
    Vector getDirection(KeloContext&) const; // zero where there is none
    float getAmount(KeloContext&) const;     // by distance it is 1 near and 0 far, and goes on beyond

    int type = falloffTowardsAway, direction = alongViewZ;
    float fresnelIor = 1.6f;
    float nearDistance = 0, farDistance = 100;
    float angleStart = 30, angleStop = 75; // degrees
    Vector explicitDirection{0, 0, 1};
};

int writeFalloffForGpu(GpuText&);

// Two colours blended by a falloff. Two libraries offer it under one name, with types that differ a little.
class FalloffTexture : public WithGpuText<Blending_Texture_3d, writeFalloffForGpu> {
public:
    using WithGpuText::WithGpuText;

    void frameBegin(KeloRenderer* renderer) override {
        Blending_Texture_3d::frameBegin(renderer);
        usesInput = usesInput && paramList.isSet("blend_input");
    }

protected:
    void describe(Parameters&, const char* types);
    virtual float getFalloff(KeloContext& ctx) const { return falloff.getAmount(ctx); }

    Falloff falloff;

private:
    float amount(KeloContext&, bool& clamp) override;
    Range<float> getFalloffBounds() const;

    bool extrapolates, usesInput;
    FloatInput blendInput;
    Output<float> blendOutput{
        {[this](KeloContext& ctx) { return getFalloff(ctx); }, [this] { return getFalloffBounds(); }}};
};

} // namespace KUtils
