#pragma once

// Light that a matt surface sends into all directions alike (Lambert), or, where it is rough, more of it back
// to where it came from (Oren and Nayar).

#include "plugins/common/materials/diffuse_rays.h"
#include "plugins/common/materials/material.h"
#include "plugins/common/materials/textured.h"

namespace KUtils {

// The sampler of BRDFDiffuse.
class MyDiffuseBRDF : public BRDFSampler, public BSDFSampler {
public:
    void init(KeloContext&, const Color& color, const Color& transparency, bool doubleSided, float roughness,
              bool useIrradianceMap);

    BRDFSampler* getBRDF(int side) override;

    Color getDiffuseColor(Color& light) override;
    Color getLightMult(Color& light) override { return getDiffuseColor(light); }
    Color eval(KeloContext&, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override;
    int getUseIrradianceMap() override { return useIrradianceMap; }
    void traceForward(KeloContext&, int doDiffuse) override;
    bool drawsRay() override { return true; }
    KeloContext* drawRay(KeloContext& ctx) override { return ctx.newDiffuseRay(diffuse); }
    Color getTransparency(KeloContext&) override { return transparency; }
    KeloContext* getNewContext(KeloContext&, int& sequenceID, int kind) override;
    float setupContext(KeloContext& ctx, KeloContext& child, float u, int) override {
        return rays.sampleDirection(ctx, child, u);
    }

private:
    float getRoughShare(const Vector& in, const Vector& L, float cosine) const;

    Color diffuse, transparency;
    bool gathers = false; // diffuse rays are sent too, and may find the same lights
    bool doubleSided = true, backSide = false, useIrradianceMap = true;
    bool rough = false;
    float roughA = 1, roughB = 0;
    Vector normal, sideNormal; // of the front, and of the side that getBRDF was asked for
    DiffuseReflectionSampler rays;
};

} // namespace KUtils
