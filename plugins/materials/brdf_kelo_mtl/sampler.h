#pragma once

// Diffuse, reflecting, refracting and shining layers of one surface at one point. What the upper layers take,
// the lower ones lack.

#include "plugins/common/materials/fresnel.h"
#include "plugins/common/materials/material.h"
#include "plugins/materials/brdf_kelo_mtl/params.h"

namespace KUtils {

struct LayerViews;

// The sampler of BRDFKeloMtl, the standard material.
class DRR_BRDF : public BRDFSampler, public BSDFSampler {
public:
    DRR_BRDF();
    ~DRR_BRDF();
    void initPoint(KeloContext&, const KeloMtlFrame&, const KeloMtlPoint&, int flags); // BSDFFlags
    KeloMtlPoint ownPoint; // room for the point's values where the material varies over the surface

    BRDFSampler* getBRDF(int asked) override { return asked == side ? this : nullptr; }
    KeloVolume* getVolume(KeloContext&) override;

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

    // For whatever needs the layers' weights. Many rays pass half transparent surfaces without these.
    void weigh() {
        if (!std::exchange(isWeighed, true)) computeWeights(*context);
    }
    void computeWeights(KeloContext&);
    void weighUpperLayers(KeloContext&, float most); // reflection and refraction
    void setReflectivity(KeloContext&);
    float getReflectedShare(const Vector& in, float fresnelIor) const;
    void shareLight(KeloContext&);
    SurfaceFrame getFrame(KeloContext&) const;

    bool samplesLightsBehind(const KeloContext&) const;
    // What each layer would answer to a light sample if it were white. lightPdf: the density of the sample.
    float evalDiffuse(const Vector& L, float lightPdf) const;
    float evalHilight(KeloContext&, const Vector& L, float lightPdf) const;
    float evalRefractedLight(const KeloContext&, const Vector& L, float lightPdf) const;

    // What a layer's rays meet: the share of objects, and the light of the environment elsewhere.
    struct Seen {
        Color alpha, backdrop;
    };
    struct Background {
        Color share, light;
    };

    // The light that a layer's rays bring, before the layer's weight. background must be black, and gets the
    // share in which the background shows, with its light; alpha, if it is not null, gets the share in which
    // rays have hit objects.
    Color computeReflection(KeloContext&, Background& background, Color* alpha);
    Color computeRefraction(KeloContext&, Background& background);
    Color traceGlossyReflection(KeloContext&, uint32_t flags, Seen&);
    Color traceGlossyRefraction(KeloContext&, uint32_t flags, Seen&);

    bool tracesReflectionFrom(const KeloContext&) const; // the layer is worth a ray, and the depth allows it
    bool tracesRefractionFrom(const KeloContext&) const;
    KeloContext* spawnReflection(KeloContext&, uint32_t flags);
    KeloContext* spawnRefraction(KeloContext&, uint32_t flags, const Color& weight);
    // Gives the child its direction, and sets tint to the colour of the wavelength if the child takes one.
    // False: the surface is in the way.
    using Aim = bool (DRR_BRDF::*)(KeloContext&, KeloContext& child, float u, Color& tint) const;
    bool aimReflection(KeloContext&, KeloContext& child, float u, Color& tint) const;
    bool aimRefraction(KeloContext&, KeloContext& child, float u, Color& tint) const;
    bool aimDispersed(KeloContext&, KeloContext& child, float u, Color& tint) const;
    LobeGround getGround(const KeloContext&) const;

    KeloContext* spawn(KeloContext&, const Color& weight, uint32_t flags, const Vector& dir, int affectAlpha,
                       bool seesCaustics) const;
    // Sends `count` rays that begin as copies of the child, and releases the child. Black if that is null.
    Color traceGlossy(KeloContext&, KeloContext* child, Aim, int count, uint32_t sequenceID, Seen&) const;
    int getNumSamples(const KeloContext&, int subdivs, bool wantsAlpha) const;

    const KeloMtlFrame* material = nullptr;
    const KeloMtlPoint* point = nullptr;
    KeloContext* context = nullptr;
    int side = normalSide; // the one that answers
    bool doubleSided = true;
    Vector normal, geomNormal; // of that side
    bool backSide = false;     // the ray comes from behind the normals

    // Set by weigh:
    bool isWeighed = false;
    Vector bendNormal;    // the normal, or that of the face where the smooth one looks away from the ray
    bool gathers = false; // diffuse rays are sent too, and may find the same lights
    Color diffuseWeight, reflectWeight, refractWeight;
    bool tracesReflection = false, tracesRefraction = false;
    // What follows is not computed for a point that is matt.
    int reflectDepth = 0, refractDepth = 0;
    bool glossyReflection = false, glossyRefraction = false, hilight = false;
    Vector mirror, refracted;
    bool totalReflection = false;
    float ior = 1; // relative to the other side
    float refractExponent = 0;
    ReflectionLobe reflectLobe, hilightLobe;
    float sharedDensity = 0; // see weighHilight

    std::unique_ptr<LayerViews> views; // null until somebody asks for single layers
};

} // namespace KUtils
