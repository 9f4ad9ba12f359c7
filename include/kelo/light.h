#pragma once

// Lights. A light adds up its own light at a point (evalDirectLight), or gives a sampler to callers that want
// single samples.

#include "kelo/bsdf.h"

#include <optional>

namespace KUtils {

struct KELO_API LightSample {
    Color shadowed, unshadowed;
    float probLight = 1e18f; // density; 1e18 for point lights
    int flags = 0;           // EvalFlags
    Vector point, reserved, direction;
    float diffuse = 1, specular = 1;
    bool foundByDiffuseRays = true; // false: the sample brings all diffuse light, and diffuse rays none

    Color reflect(KeloContext&, BRDFSampler&) const; // all that the surface answers to it
    Color reflect(KeloContext&, BRDFSampler&, float share, int parts) const; // parts: EvalFlags
};

// Samples one light at one shading point. Call beginSampling once; then for each sample sampleLight, trace
// the ray if it gave non-zero and the flags ask for shadows, and shadeSample. takeSample does all that for
// one sample.
class KELO_API LightSampler {
public:
    virtual Color eval(KeloContext&, BRDFSampler&); // for other programs: the renderer calls takeSample
    virtual int getNumSamples(KeloContext&, int) { return 0; } // 0: one sample, a hard shadow
    // Null: no light comes here.
    virtual KeloContext* beginSampling(KeloContext&, BRDFSampler*, uint32_t& sequenceID, int& flags) = 0;
    virtual float sampleLight(KeloContext&, KeloContext& ray, float u) = 0; // 0: no sample
    virtual void shadeSample(KeloContext& ray, LightSample& out) = 0;
    virtual float getShadowProbability(KeloContext&, const Vector& dir, KeloContext& ray) {
        return unlimited;
    }
    virtual void getPhotonProbability(KeloContext&, float& position, float& direction) {
        position = direction = unlimited;
    }
    // To be asked after beginSampling. True: all that the shadow ray does to a sample is to dim it, by the
    // ray's alpha.
    virtual bool isOnlyDimmed() { return false; }

    bool takeSample(KeloContext&, KeloContext& ray, float u, int flags, LightSample& out); // false: no light
    // Whether the surface or a render channel also wants the light as it would be without objects in the way.
    // takeSample sends the ray twice then.
    static bool showsShadows(const KeloContext&);
    static float getDMCParam(KeloContext& ray, int dimension);
};

// The light that a light stores with the irradiance map, and for each of its components how it changes when
// the normal turns. Each is packed as three mantissas and a common exponent.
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
    // The cone of directions that the light faces. It shines no further than a right angle away from them,
    // and less towards that limit.
    Vector axis{0, 0, 1};
    float cosSpread = -1; // 1: a flat light with one side; -1: into all directions
};

class KELO_API LightInterface : public Interface<0x77780005, "EXT_LIGHT"> {
public:
    virtual void evalDirectLight(Color& out, KeloContext&, BRDFSampler&, IrradSample*) = 0;
    virtual int getDiffusePhotonCount() { return 0; }
    virtual int getCausticPhotonCount() { return 0; }
    virtual void emitPhotons(KeloContext& photon, float powerScale) {} // no engine here asks for photons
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

    // The bounds of a light that fades with the square of the distance, asked after its frameBegin. Where
    // there are many such lights, a point asks only some of them, by chance, and evalDirectLight follows the
    // context's lightChoice.
    virtual std::optional<LightBounds> getBounds() { return {}; }
    virtual int getSampleCount() { return 1; } // how many it takes at a camera hit
};

class KELO_API LightListInterface : public Interface<2006102500, "EXT_LIGHT_LIST"> {
public:
    // A negative count stands for all lights. Null entries are skipped.
    virtual Table<LightInterface*>* getLightList() = 0;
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

// Offered by lights that shine only inside a cone: tells on which side of a plane the cone lies, and how far
// it reaches.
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
