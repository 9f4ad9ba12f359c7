#pragma once

// From the hit to the surface that shades it.

#include "kelo/bsdf.h"

namespace KUtils {

class KELO_API MaterialInterface : public Interface<0x77770002, "EXT_MATERIAL"> {
public:
    virtual void shade(KeloContext&) = 0; // fills ctx.result; left as it is, the ray passes
    virtual int getMaterialID(KeloContext&) { return 0; }
    virtual bool blocksAllLight() { return false; } // see Shadeable
    virtual BSDFInterface* getOpaqueBSDF() { return nullptr; }
};

class KELO_API Shadeable {
public:
    virtual void shade(KeloContext&) = 0;
    virtual const char* getPluginName() { return nullptr; }
    virtual const MaterialInterface* getMaterial() { return nullptr; } // whose result is its own, unchanged
    // Everywhere and from both sides, in this frame: shadow rays end here without shading. Asked for every
    // one.
    virtual bool blocksAllLight() { return false; }
    // Where the surface blocks all light, and shade does no more than to send light and rays to its sampler:
    // who makes that. Paths pass such surfaces without asking for shade. Null: it must be asked.
    virtual BSDFInterface* getOpaqueBSDF() { return nullptr; }
};

// Shades with the BSDF of the hit's shade data.
class KELO_API BSDFShadeable : public Shadeable {
public:
    void shade(KeloContext&) override;
};

// Shades every hit of a render; plug-ins put their own in its place and call the previous one first.
class KELO_API KeloIntersectionShader {
public:
    virtual ~KeloIntersectionShader() = default;
    virtual void shade(KeloContext&);
    virtual bool keepsResults() { return false; } // of surfaces as they are
};

// What a wrapper material says about a surface; null stands for the defaults.
class KELO_API KeloSurfaceProperties : public PluginBase {};

class KELO_API DefaultKeloSurfaceProperties : public Interface<0xFFFF0003> {
public:
    float generateGI = 1, receiveGI = 1, generateCaustics = 1, receiveCaustics = 1, alphaContribution = 1;
    int matteSurface = 0; // 0 to 3
    int shadows = 0, affectAlpha = 0;
    Color shadowTintColor;
    float shadowBrightness = 1, reflectionAmount = 1, refractionAmount = 1, giAmount = 1;
    int noGIOnOtherMattes = 1, propertiesValid = 1, giSurfaceId = 0;
    float giQualityMultiplier = 1;
};

class KELO_API DefaultKeloSurfaceProperties2 : public Interface<0x77DE57E9> {
public:
    int generateRenderElements = 1;
};

KELO_API void shadeBSDF(KeloContext&, BSDFSampler*);

// N + N x b is the bumped normal. mode 0: a front hit as the ray sees it; 2: the context's axes as they are.
KELO_API Vector getAutoBump(KeloContext&, TextureInterface*, int mode, float deltaScale);
KELO_API Vector getAutoBump(KeloContext&, TextureFloatInterface*, int mode, float deltaScale);
KELO_API Vector getBumpVector(const Vector& from, const Vector& to);

// The child's differentials: mode 0 a mirror ray, 1 directions at infinity, 2 a light at the distance.
KELO_API void setReflectDerivs(KeloContext& parent, KeloContext& child, const Vector& dir, int mode,
                               float distance);
KELO_API int determineMotionBlurSamples(KeloSequenceData*, int requested);

} // namespace KUtils
