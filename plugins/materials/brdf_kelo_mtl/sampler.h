#pragma once

// Diffuse, reflecting, refracting and shining layers of one surface at one point. What the upper layers take,
// the lower ones lack.

#include "plugins/common/materials/fresnel.h"
#include "plugins/common/materials/material.h"
#include "plugins/materials/brdf_kelo_mtl/params.h"

namespace KUtils {

struct LayerViews;

// The standard material's sampler.
class DRR_BRDF : public BRDFSampler, public BSDFSampler {
public:
    DRR_BRDF();
    ~DRR_BRDF();
    void initPoint(KeloContext&, const KeloMtlFrame&, const KeloMtlPoint&);

    BRDFSampler* getBRDF(int side) override;
    KeloVolume* getVolume(KeloContext&) override { return material->volume; }

    Color getDiffuseColor(Color& light) override;
    Vector getDiffuseNormal(KeloContext&) override { return normal; }
    Color getLightMult(Color& light) override;
    Color eval(KeloContext&, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override;
    int getUseIrradianceMap() override { return material->useIrradianceMap; }
    void traceForward(KeloContext&, int doDiffuse) override;
    bool drawsRay() override;
    KeloContext* drawRay(KeloContext&) override;
    Color getTransparency(KeloContext&) override;
    Color getSelfIllumination(KeloContext&) override;
    int getNumSubBRDFs() override { return 2; }
    BRDFSampler* getSubBRDF(int i, float& weight) override;

private:
    friend class GlossyRays;
    friend struct LayerViews;

    static constexpr uint32_t reflectionSequence = 159729069, refractionSequence = 9999683,
                              dispersionSequence = 159994938;

    void computeWeights(KeloContext&);
    void setReflectivity(KeloContext&);
    void shareLight(KeloContext&);
    SurfaceFrame getFrame(KeloContext&) const;

    // Answers to light of density lightPdf, relative to white layers.
    float evalDiffuse(const Vector& L, float lightPdf) const;
    float evalHilight(KeloContext&, const Vector& L, float lightPdf) const;
    float evalRefractedLight(const Vector& L, float lightPdf) const;

    // The light that comes in, before its weight. background, black before, gets what shows of it; alpha,
    // where it is wanted, the share that rays have hit.
    Color computeReflection(KeloContext&, Color& background, Color* alpha);
    Color computeRefraction(KeloContext&, Color& background);
    Color traceGlossyReflection(KeloContext&, uint32_t flags, Color& alpha);
    Color traceGlossyRefraction(KeloContext&, uint32_t flags, Color& alpha);

    bool tracesReflectionFrom(const KeloContext&) const; // worth a ray, above the depth
    bool tracesRefractionFrom(const KeloContext&) const;
    KeloContext* spawnReflection(KeloContext&, uint32_t flags);
    KeloContext* spawnRefraction(KeloContext&, uint32_t flags, const Color& weight);
    // Gives the child its direction, and tint the colour of the wavelength that it takes, if any. False: the
    // surface is in the way.
    using Aim = bool (DRR_BRDF::*)(KeloContext&, KeloContext& child, float u, Color& tint) const;
    bool aimReflection(KeloContext&, KeloContext& child, float u, Color& tint) const;
    bool aimRefraction(KeloContext&, KeloContext& child, float u, Color& tint) const;
    bool aimDispersed(KeloContext&, KeloContext& child, float u, Color& tint) const;
    bool keepAbove(const KeloContext&, LobeSample&) const;

    KeloContext* spawn(KeloContext&, const Color& weight, uint32_t flags, const Vector& dir, int affectAlpha,
                       bool seesHilights) const;
    // Releases the child, of which each ray begins as a copy. Black without one.
    Color traceGlossy(KeloContext&, KeloContext* child, Aim, int count, uint32_t sequenceID,
                      Color& alpha) const;
    int getNumSamples(const KeloContext&, int subdivs, bool wantsAlpha) const;

    const KeloMtlFrame* material = nullptr;
    KeloMtlPoint point;
    KeloContext* context = nullptr;
    Vector frontNormal, frontGeomNormal; // as the geometry has them
    bool onBack = false;

    // Of the side that was asked for last:
    int weighedSide = -1; // none yet
    Vector normal, geomNormal;
    Vector bendNormal;     // where the smooth normal looks away from the ray, that of the face
    bool backSide = false; // the ray comes from behind them
    bool gathers = false;  // diffuse rays may meet the same lights
    bool matt = false;     // the diffuse layer alone: nothing is known about the others
    Color diffuseWeight, reflectWeight, refractWeight;
    bool tracesReflection = false;
    bool glossyReflection = false, glossyRefraction = false, hilight = false;
    Vector mirror, refracted;
    bool totalReflection = false;
    float ior = 1; // relative to the other side
    float refractExponent = 0;
    ReflectionLobe reflectLobe, hilightLobe;

    std::unique_ptr<LayerViews> views; // null until somebody asks for single layers
};

} // namespace KUtils
