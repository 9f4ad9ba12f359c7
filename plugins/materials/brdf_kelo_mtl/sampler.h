#pragma once

// Diffuse, reflecting, refracting and shining layers of one surface at one point. What the upper layers take,
// the lower ones lack.

#include "plugins/common/materials/diffuse_rays.h"
#include "plugins/common/materials/fresnel.h"
#include "plugins/common/materials/material.h"
#include "plugins/materials/brdf_kelo_mtl/params.h"

namespace KUtils {

class DRR_BRDF : public BRDFSampler, public BSDFSampler {
public:
    DRR_BRDF() : reflectView(*this), refractView(*this), diffuseView(*this) {}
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
    Color getTransparency(KeloContext&) override;
    Color getSelfIllumination(KeloContext&) override;
    int getNumSubBRDFs() override { return 2; }
    BRDFSampler* getSubBRDF(int i, float& weight) override;

private:
    friend class GlossyReflection;
    friend class GlossyRefraction;

    // One layer on its own, for engines that choose one by chance.
    struct LayerView : BRDFSampler {
        explicit LayerView(DRR_BRDF& all) : all(all) {}
        void traceForward(KeloContext& ctx, int doDiffuse) override {
            BRDFSampler::traceForward(ctx, doDiffuse);
        }
        DRR_BRDF& all;
    };
    // Light that it does not take goes on to the layers below.
    struct TracedView : LayerView {
        TracedView(DRR_BRDF& all, const Color& weight) : LayerView(all), weight(weight) {}
        Color getDiffuseColor(Color& light) override;
        Color getLightMult(Color& light) override;
        Color eval(KeloContext&, const Vector&, Color&, Color&, float, int) override;
        Color getTransparency(KeloContext&) override { return weight.whiteComplement(); }
        virtual float evalLight(KeloContext&, const Vector& L, float lightPdf) const = 0;
        const Color& weight;
    };
    struct ReflectView : TracedView {
        explicit ReflectView(DRR_BRDF& all) : TracedView(all, all.reflectWeight) {}
        float evalLight(KeloContext& ctx, const Vector& L, float lightPdf) const override {
            return all.evalHilight(ctx, L, lightPdf);
        }
        int getNumSamples(KeloContext&, int) override { return all.material->reflectSubdivs; }
        KeloContext* getNewContext(KeloContext&, int& sequenceID, int kind) override;
        float setupContext(KeloContext&, KeloContext& child, float u, int) override;
    };
    struct RefractView : TracedView {
        explicit RefractView(DRR_BRDF& all) : TracedView(all, all.refractWeight) {}
        float evalLight(KeloContext&, const Vector& L, float lightPdf) const override {
            return all.evalRefractedLight(L, lightPdf);
        }
        int getNumSamples(KeloContext&, int) override { return all.material->refractSubdivs; }
        KeloContext* getNewContext(KeloContext&, int& sequenceID, int kind) override;
        float setupContext(KeloContext&, KeloContext& child, float u, int) override;
    };
    struct DiffuseView : LayerView {
        using LayerView::LayerView;
        Color getDiffuseColor(Color& light) override;
        Color getLightMult(Color& light) override { return getDiffuseColor(light); }
        Color eval(KeloContext&, const Vector&, Color&, Color&, float, int) override;
        int getNumSamples(KeloContext&, int) override;
        KeloContext* getNewContext(KeloContext&, int& sequenceID, int kind) override;
        float setupContext(KeloContext&, KeloContext& child, float u, int) override;
        DiffuseReflectionSampler rays;
    };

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
    // false: the surface is in the way
    bool aimReflection(KeloContext&, KeloContext& child, float u) const;
    bool aimRefraction(KeloContext&, KeloContext& child, float u) const;
    bool aimDispersed(KeloContext&, KeloContext& child, float u, Color& weight) const;
    bool keepAbove(const KeloContext&, LobeSample&) const;

    KeloContext* spawn(KeloContext&, const Color& weight, uint32_t flags, const Vector& dir, int affectAlpha,
                       bool seesHilights) const;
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
    Color refractShare; // of what the reflection leaves
    bool tracesReflection = false;
    bool glossyReflection = false, glossyRefraction = false, hilight = false;
    Vector mirror, refracted;
    bool totalReflection = false;
    float ior = 1; // relative to the other side
    float refractExponent = 0;
    ReflectionLobe reflectLobe, hilightLobe;

    ReflectView reflectView;
    RefractView refractView;
    DiffuseView diffuseView;
};

// Bends a ray at the surface. ior: of the side behind the normal, relative to the side before it.
struct RefractedRay {
    Vector dir;
    bool totalReflection;
};
RefractedRay refract(const Vector& in, const Vector& normal, float ior);
} // namespace KUtils
