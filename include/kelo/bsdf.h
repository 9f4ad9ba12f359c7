#pragma once

// How a surface scatters light. Densities are relative to the uniform hemisphere: 2 cos for cosine rays, 1e18
// for a mirror. Samplers come from BSDFInterface::newBSDF and go back to it.

#include "kelo/context.h"

namespace KUtils {

// The render channels that a layer fills, by their aliases; -1: none.
struct KELO_API RenderChannelsInfo {
    int result, filter, raw;
    static const RenderChannelsInfo reflectChannels, refractChannels;
};

// Adds the render channels of what a layer's ray has met to those of the ray before it. Channels of light are
// left out, and set to black: the layer's own channel holds all the light that the ray brings.
KELO_API void mergeChannels(Fragment& receiver, Fragment& ofRay, const Color& weight);

// The bump normal as the image plane sees it: (0, 0, 1) faces the camera.
KELO_API void writeBumpNormal(KeloContext&, const Vector& normal, float weight = 1);

enum EvalFlags : int { evalDiffuseLight = 1, evalSpecularLight = 2, evalShadowRays = 8 };

// Which rays getNewContext may send.
enum RayChoice : int { specularRaysOnly = 0, diffuseRaysToo = 1, noRays = 2 };

enum BSDFFlags : int { bsdfOneSided = 1 };

// The side of a surface to which its normal looks, and the other one.
enum SurfaceSide : int { normalSide = 0, reverseSide = 1 };

// For multiple importance sampling: the same light can be found in two ways, by the light's samples and by
// the surface's own rays. This gives the share of one way, from the densities of both; the two shares add up
// to 1. See "How light is shared" in plugins/common/lights/area_light.h.
inline float powerHeuristic(double own, double other) {
    return own > 0 ? float(own * own / (own * own + other * other)) : 0;
}

// One side of a surface at one point: how it reflects light, and which rays it sends.
class KELO_API BRDFSampler {
public:
    // getDiffuseColor and getLightMult both reduce the light to what passes on to the layers below.
    virtual Color getDiffuseColor(Color& light) = 0;
    virtual Vector getDiffuseNormal(KeloContext&);
    virtual Color getLightMult(Color& light) = 0; // the most that the layer can reflect of this light
    // BRDF x cosine x light for the unit direction L towards the light. lightPdf is the density of the
    // light's sample, which the layer weighs against that of its own rays.
    virtual Color eval(KeloContext&, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
                       int flags) = 0;
    virtual void multiplyLight(float) {} // scales what eval has gathered for the current light
    virtual void lightFinished(int addToChannels) {}
    virtual int getUseIrradianceMap() { return 0; }
    // Traces the layer's own rays. There is a default body to call, which does it through getNewContext and
    // setupContext.
    virtual void traceForward(KeloContext&, int doDiffuse) = 0;
    // For paths that send one ray from each hit. True: drawRay can replace traceForward, and the surface's
    // other side adds nothing.
    virtual bool drawsRay() { return false; }
    // A ray drawn by chance from all that the surface sends. Its light times its weight is on average what
    // traceForward would gather. Null: there is none.
    virtual KeloContext* drawRay(KeloContext&) { return nullptr; }
    virtual int getNumSamples(KeloContext&, int flags) { return 0; }
    virtual Color getTransparency(KeloContext&) { return {}; }
    virtual Color getColor(KeloContext&, const Color& traced) { return traced; }
    virtual Color getAlpha(KeloContext&, const Color& traced);
    // kind: RayChoice
    virtual KeloContext* getNewContext(KeloContext&, int& sequenceID, int kind) { return nullptr; }
    virtual float setupContext(KeloContext&, KeloContext& child, float u, int flags) {
        return 0;
    } // 0: rejected
    virtual const RenderChannelsInfo* getRenderChannels() { return nullptr; }
    virtual int getNumSubBRDFs() { return 0; }
    virtual BRDFSampler* getSubBRDF(int i, float& weight) { return nullptr; }
    virtual Color getSelfIllumination(KeloContext&) { return {}; }

    static float getDMCParam(KeloContext& child, int dimension); // dimensions 1 to 4
};

// Both sides of a surface at one point. Samplers derive from both classes in either order: convert with
// static_cast only.
class KELO_API BSDFSampler {
public:
    // Null: this side shows nothing. The answer holds until the other side is asked for.
    virtual BRDFSampler* getBRDF(int side) = 0; // SurfaceSide
    virtual void traceBSDFForward(KeloContext&, int doDiffuse);
    virtual KeloVolume* getVolume(KeloContext&) { return nullptr; }

    Color getBSDFTransparency(KeloContext&);

    BSDFInterface* owner = nullptr; // takes the sampler back
};

// A stack of samplers, layer 0 nearest the ray. A layer with transparency t shows 1 - t of itself.
class KELO_API LayeredBSDF : public BRDFSampler, public BSDFSampler {
public:
    LayeredBSDF();
    ~LayeredBSDF();

    void setNumBSDFs(KeloContext&, int n, int);
    int getNumBSDFs() const;
    void setTransparency(const Color&);                                     // of the whole stack
    void setBSDF(int i, BSDFSampler*, const Color& transparency, int side); // side 1: belongs to the back
    BSDFSampler* getBSDF(int i) const;
    void setRenderChannels(const Table<int>& indices);

    BRDFSampler* getBRDF(int side) override;
    KeloVolume* getVolume(KeloContext&) override;

    Color getDiffuseColor(Color& light) override;
    Vector getDiffuseNormal(KeloContext&) override;
    Color getLightMult(Color& light) override;
    Color eval(KeloContext&, const Vector& L, Color& light, Color& unshadowed, float lightPdf,
               int flags) override;
    void multiplyLight(float) override;
    void lightFinished(int addToChannels) override;
    int getUseIrradianceMap() override;
    void traceForward(KeloContext&, int doDiffuse) override;
    bool drawsRay() override;
    KeloContext* drawRay(KeloContext&) override;
    Color getTransparency(KeloContext&) override;
    int getNumSubBRDFs() override;
    BRDFSampler* getSubBRDF(int i, float& weight) override;
    Color getSelfIllumination(KeloContext&) override;

private:
    struct Layer {
        BSDFSampler* sampler = nullptr;
        Color transparency;
        int side = 0;
        BRDFSampler* brdf = nullptr; // the sampler's answer for the side that was asked for last
        Color through;               // what passes the layer where brdf is null

        Color passed(const Color& own) const { return transparency + (Color::white() - transparency) * own; }
    };
    template<class Light, class Visit> void forEachLayer(Light& light, Visit visit);

    KeloContext* context = nullptr;
    Table<Layer> layers;
    Table<int> channels;
    Color transparency;
};

// Answered by materials, BRDFs and shade data. Normals and sides are the same in both calls.
class KELO_API BSDFInterface : public Interface<0x77770020, "EXT_BSDF"> {
public:
    virtual BSDFSampler* newBSDF(KeloContext&, int flags) = 0; // BSDFFlags; null: nothing to show here
    virtual void deleteBSDF(KeloContext&, BSDFSampler*) = 0;
    virtual bool blocksAllLight() { return false; } // see Shadeable
    // True where the colour is a mere sum of the light that rays bring, each times the path weight which the
    // ray was sent with. An engine may trace such rays later.
    virtual bool weighsItsRays() { return false; }
};

} // namespace KUtils
