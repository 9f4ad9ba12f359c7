#pragma once

// The objects that gather the light of a scene at a point.

#include "kelo/light.h"

namespace KUtils {

class KELO_API KeloGlobalLightManager : public Plugin {
public:
    virtual void renderBegin(KeloRenderer*) {}
    virtual void renderEnd(KeloRenderer*) {}
    virtual void frameBegin(KeloRenderer*) {}
    virtual void frameEnd(KeloRenderer*) {}
    virtual void imageBegin(KeloRenderer*) {} // may render the whole image itself
    virtual void imageEnd(KeloRenderer*) {}
    virtual Color evalLight(KeloContext&, BRDFSampler&) { return {}; }
    virtual Color evalDiffuse(KeloContext&) { return {}; }
    virtual int isGatheringPoint(KeloContext&) { return 0; } // 1: diffuse rays leave here and find lights
    virtual Color getRayContribution(KeloContext&) { return Color::white(); }
};

// Traces paths, whichever GI engine the settings name, and keeps no maps between points: there is nothing to
// save or to reset.
class KELO_API DefaultGlobalLightManager : public KeloGlobalLightManager {
public:
    void renderBegin(KeloRenderer*) override;
    void renderEnd(KeloRenderer*) override;
    Color evalLight(KeloContext&, BRDFSampler&) override;
    Color evalDiffuse(KeloContext&) override;
    int isGatheringPoint(KeloContext&) override;

    Color evalIndirect(KeloContext&, const Color& weight);
    void evalMatte(KeloContext&, Color& unshadowedGI, Color& litGI);

    int saveIrradianceMap(int, const char* path, ProgressCallback*) { return 0; }
    int resetIrradianceMap() { return 0; }
    void getIrradianceMapInfo(int& samples, unsigned& bytes) {
        samples = 0;
        bytes = 0;
    }
    void resetPhotonMaps() {}
    int saveCausticsPhotonMap(const char* path) { return 0; }
    void getCausticsPhotonMapInfo(int& photons, unsigned& bytes) {
        photons = 0;
        bytes = 0;
    }
    int saveGlobalPhotonMap(const char* path) { return 0; }
    void getGlobalPhotonMapInfo(int& photons, unsigned& bytes) {
        photons = 0;
        bytes = 0;
    }
    void resetLightCache() {}
    int saveLightCache(const char* path) { return 0; }
    void getLightCacheInfo(int& samples, unsigned& bytes) {
        samples = 0;
        bytes = 0;
    }
};

KELO_API DefaultGlobalLightManager* newDefaultGlobalLightManager();
KELO_API void deleteDefaultGlobalLightManager(DefaultGlobalLightManager*);

// The scene's lights; answers LightListInterface and LightSelectionInterface.
class KELO_API DirectLightManager : public PluginBase {
public:
    virtual void renderBegin(KeloRenderer*) {}
    virtual void renderEnd(KeloRenderer*) {}
    virtual void frameBegin(KeloRenderer*) {}
    virtual void frameEnd(KeloRenderer*) {}
    virtual Color evalLight(KeloContext&, BRDFSampler&) = 0;
};

// Lists the lights that shine on a hit.
class KELO_API LightSelectionInterface : public Interface<2010032101> {
public:
    virtual int gatherLights(KeloContext&) = 0; // finds the lights of this hit for the next two functions
    virtual int getLightCount(KeloContext&) = 0;
    virtual LightInterface* getLight(KeloContext&, int i) = 0;
};

struct IrradianceMapParams {
    union Word {
        int i;
        float f;
    } words[44];
};

struct IrradianceRecord {
    KeloContext* ctx;
    uint32_t zero[3];
    float distance;
};

class KELO_API IrradianceSampler {
public:
    virtual Color sampleIrradiance(KeloContext&, IrradianceRecord&) = 0;
};

// Stores nothing: each lookup asks the sampler anew.
class KELO_API IrradianceMap {
public:
    virtual int init(int threads, const IrradianceMapParams&, int);
    virtual void lookup(Color& out, KeloContext&, IrradianceSampler*, float glossiness, const Color& weight,
                        int);
    virtual ~IrradianceMap() = default;
};

KELO_API IrradianceMap* newDefaultIrradianceMap();
KELO_API void deleteDefaultIrradianceMap(IrradianceMap*);

class KELO_API IrradianceMapOwner {
public:
    virtual IrradianceMap* createMap() = 0;
    virtual void deleteMap(IrradianceMap*) = 0;
    virtual void hook2(void*) {}
    virtual void hook3(void*) {}
    virtual void hook4() {}
    virtual void hook5() {}
};

} // namespace KUtils
