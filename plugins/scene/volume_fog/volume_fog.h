#pragma once

// Fog that swallows light along a ray, and may glow as much as it hides.

#include "plugins/common/materials/material.h"

namespace KUtils {

class VolumeFog : public KeloVolumetric {
public:
    using KeloVolumetric::KeloVolumetric;

    void describe(Parameters&);
    void frameBegin(KeloRenderer*) override;

    void shadeVolume(KeloContext&) override;
    float getIOR(KeloContext&) override { return ior; }
    float getMaxFog(KeloContext& ctx) override { return getFogColor(ctx).maxComponentValue(); }

protected:
    Color getFogColor(KeloContext&) const; // the share of light that a unit of length lets pass
    void absorb(KeloContext&, const Color& fog, float length) const;

    float lengthPower = 1;

private:
    Color emission, color;
    TextureInterface* colorTex = nullptr;
    float colorMult, ior, bias;
    Color plainFog; // getFogColor's answer if there is no texture
};

} // namespace KUtils
