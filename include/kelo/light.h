#pragma once

// Lights: they integrate themselves at a point, or are sampled by whoever asks for a sampler.

#include "kelo/bsdf.h"

#include <optional>

namespace KUtils {

struct KELO_API LightSample {
    Color shadowed, unshadowed;
    float probLight = 1e18f; // density; 1e18 for point lights
    int flags = 0;           // EvalFlags
    Vector point, reserved, direction;
    float diffuse = 1, specular = 1;
    bool foundByDiffuseRays = true; // else the sample brings all of the diffuse light

    Color reflect(KeloContext&, BRDFSampler&) const; // all that the surface answers to it
    Color reflect(KeloContext&, BRDFSampler&, float share, int parts) const; // parts: EvalFlags
};

// One light at one shading point: beginSampling once; for each sample sampleLight, then trace the ray when it
// gave non-zero and the flags ask for shadows, then shadeSample. takeSample does that for one of them.
class KELO_API LightSampler {
public:
    virtual Color eval(KeloContext&, BRDFSampler&);
    virtual int getNumSamples(KeloContext&, int) { return 0; } // 0: one sample, a hard shadow
    virtual KeloContext* beginSampling(KeloContext&, BRDFSampler*, uint32_t& sequenceID,
                                       int& flags) = 0;                     // null: no light here
    virtual float sampleLight(KeloContext&, KeloContext& ray, float u) = 0; // 0: no sample
    virtual void shadeSample(KeloContext& ray, LightSample& out) = 0;
    virtual float getShadowProbability(KeloContext&, const Vector& dir, KeloContext& ray) {
        return unlimited;
    }
    virtual void getPhotonProbability(KeloContext&, float& position, float& direction) {
        position = direction = unlimited;
    }
    // After beginSampling: a sample depends on its ray only in that the ray's alpha takes away from it.
    virtual bool isOnlyDimmed() { return false; }

    bool takeSample(KeloContext&, KeloContext& ray, float u, int flags, LightSample& out); // false: no light
    // Somebody asks for the light without objects too: takeSample must send the ray twice.
    static bool showsShadows(const KeloContext&);
    static float getDMCParam(KeloContext& ray, int dimension);
};

// Raw light and how it changes along x, y and z; mantissa and exponent packed a component.
struct IrradSample {
    uint8_t raw[4];
    uint8_t gradient[3][4];
};

enum LightKind : int {
    lightKindDefault = 0,
    lightKindArea = 1,  // rectangle, sphere
    lightKindPoint = 2, // omni, spot, ambient
    lightKindDirect = 4,
    lightKindDome = 5,
};

// Where a light is while the shutter is open, and what it sends out. A guess will do for the intensity; the
// box and the cone must hold all of its light.
struct LightBounds {
    StaticBox box;
    float intensity = 0; // the most that it gives to a white surface at distance 1
    // It shines no further than a right angle from the directions of this cone, and less towards that limit.
    Vector axis{0, 0, 1};
    float cosSpread = -1; // 1: a flat light with one side; -1: into all directions
};

class KELO_API LightInterface : public Interface<0x77780005, "EXT_LIGHT"> {
public:
    virtual void evalDirectLight(Color& out, KeloContext&, BRDFSampler&, IrradSample*) = 0;
    virtual int getDiffusePhotonCount() { return 0; }
    virtual int getCausticPhotonCount() { return 0; }
    virtual void emitPhotons(KeloContext& photon, float powerScale) {}
    virtual void getDistanceLimits(KeloContext& photon, float& position, float& direction) {
        position = direction = unlimited;
    }
    virtual void getPhotonDensity(KeloContext& photon, const Vector& dir, float& out) {}
    virtual LightSampler* newLightSampler(KeloContext&) = 0; // null: adds nothing here
    virtual void releaseLightSampler(KeloContext&, LightSampler*) = 0;
    virtual bool isPortal() { return false; } // it changes how the samples of lights behind it count
    virtual int getLightKind() { return lightKindDefault; }
    virtual void addChannel(int index, int = 0) {}
    virtual int getChannelCount() { return 0; }
    virtual int getChannel(int i) { return -1; }

    // Of many lights with bounds a point asks only some, by chance; evalDirectLight then follows the
    // context's lightChoice. For lights that fall with the square of the distance; asked after their
    // frameBegin.
    virtual std::optional<LightBounds> getBounds() { return {}; }
    virtual int getSampleCount() { return 1; } // that it takes at a camera hit
};

class KELO_API LightListInterface : public Interface<2006102500, "EXT_LIGHT_LIST"> {
public:
    virtual Table<LightInterface*>*
    getLightList() = 0; // a negative count: all lights; null entries are skipped
};

class KELO_API LightLinkerInterface : public Interface<2011072200, "EXT_LIGHT_LINKER"> {
public:
    virtual Table<LightInterface*>* getLights(int objectKey) = 0; // null: all
    virtual int castsShadow(int objectKey, LightInterface*) = 0;
    virtual void update(KeloRenderer*) {}
};

struct LightPlane {
    Vector n;
    float d; // n . p + d > 0 on the positive side
};

class KELO_API AcceleratedLightInterface : public Interface<2010021901, "EXT_ACCEL_LIGHT"> {
public:
    virtual void getBoundingPlanes(Table<LightPlane>&) = 0; // appends
    virtual int classifyPlane(const LightPlane&) = 0;       // 1, -1, 0
    virtual void getPlaneDistanceRange(float out[2], const LightPlane&) = 0;
    virtual void accelerationHook(void*) {}
    virtual bool isAccelerated(void*) { return true; }
};

class KELO_API KeloToonInterface : public Interface<2005090101, "EXT_KELOTOON_INTERFACE"> {
public:
    virtual int getToonValue() { return 0; }
};

} // namespace KUtils
