#pragma once

// Fog that swallows light along a ray, and may glow as much as it hides.

#include "plugins/common/materials/fog.h"
#include "plugins/common/materials/material.h"

namespace KUtils {

class VolumeFog : public KeloVolumetric {
public:
    using KeloVolumetric::KeloVolumetric;

    void describe(Parameters&);
    void frameBegin(KeloRenderer*) override;

    void shadeVolume(KeloContext&) override;
    float getIOR(KeloContext&) override { return ior; }
    double getMaxFog(KeloContext& ctx) override { return getFog(ctx).getMost(); }

protected:
    Fog getFog(KeloContext&) const;
    void absorb(KeloContext&, const Fog&, float length) const;

    float lengthPower = 1;

private:
    Color emission, color;
    TextureInterface* colorTex = nullptr;
    float colorMult, ior, bias;
};

} // namespace KUtils
