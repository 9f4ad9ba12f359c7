#pragma once

// Materials, and what lies between the hit of a ray and its material.

#include "kelo/bsdf.h"

namespace KUtils {

class KELO_API MaterialInterface : public Interface<0x77770002, "EXT_MATERIAL"> {
public:
    virtual void shade(KeloContext&) = 0; // fills ctx.result; when it leaves that as it is, the ray passes
    virtual int getMaterialID(KeloContext&) { return 0; }
    virtual bool blocksAllLight() { return false; } // see Shadeable
    virtual BSDFInterface* getPathBSDF() { return nullptr; }
};

class KELO_API Shadeable {
public:
    virtual void shade(KeloContext&) = 0;
    virtual const char* getPluginName() { return nullptr; }
    // The material, if shade() gives just what that answers; else null.
    virtual const MaterialInterface* getMaterial() { return nullptr; }
    // True when the surface blocks all light in this frame, everywhere and from both sides: shadow rays then
    // end here without shading. Each shadow ray asks.
    virtual bool blocksAllLight() { return false; }
    // The surface's BSDF, if shade() only sends light and rays to this BSDF's sampler. Paths then use the
    // sampler themselves. Null: shade() must be called.
    virtual BSDFInterface* getPathBSDF() { return nullptr; }
};

// Shades with the BSDF of the hit's shade data.
class KELO_API BSDFShadeable : public Shadeable {
public:
    void shade(KeloContext&) override;
};

// Shades every hit of a render. A plug-in may install a shader of its own, which calls the previous one
// first.
class KELO_API KeloIntersectionShader {
public:
    virtual ~KeloIntersectionShader() = default;
    virtual void shade(KeloContext&);
    virtual bool keepsResults() { return false; } // true: passes on what surfaces answer, unchanged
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

// The normal N that getAutoBump bumps: the one that faces the ray, or the one along cross(dPdy, dPdx),
// whichever way that points.
enum BumpedNormal : int { bumpFacingNormal = 0, bumpFrameNormal = 2 };

// Returns the b for which N + N x b is the bumped normal. which: BumpedNormal
KELO_API Vector getAutoBump(KeloContext&, TextureInterface*, int which, float deltaScale);
KELO_API Vector getAutoBump(KeloContext&, TextureFloatInterface*, int which, float deltaScale);
KELO_API Vector getBumpVector(const Vector& from, const Vector& to);

// How the rays of neighbouring pixels leave a surface: each mirrors the ray that came, all are parallel, or
// they meet at a light.
enum NeighbourRays : int { mirroredRays = 0, parallelRays = 1, meetingRays = 2 };

// Sets the differentials of the child, a ray along dir. neighbours: NeighbourRays; the distance is where
// meeting rays meet, and how far mirrored ones go.
KELO_API void setReflectDerivs(KeloContext& parent, KeloContext& child, const Vector& dir, int neighbours,
                               float distance);
KELO_API int determineMotionBlurSamples(KeloSequenceData*, int requested);

} // namespace KUtils
