#pragma once

// What all lights share: place, colour, shadows, units, and how these change while the shutter is open.

#include "plugins/common/gpu/light_records.h"
#include "plugins/common/lights/gather_light.h"
#include "plugins/common/motion_keys.h"
#include "sdk/plugin/with_interfaces.h"

#include <kelo/gpu_source.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <cstring>

namespace KUtils {

class KeloLight : public WithInterfaces<KeloPlugin, LightInterface, TopLevelPluginInterface> {
public:
    using WithInterfaces::WithInterfaces;
    void getPhotonDensity(KeloContext&, const Vector&, float& out) override { out = unlimited; }
    LightSampler* newLightSampler(KeloContext&) override { return nullptr; }
    void releaseLightSampler(KeloContext&, LightSampler*) override {}
};

class CommonLight : public KeloLight {
public:
    using KeloLight::KeloLight;
    void describe(Parameters&);

    void renderBegin(KeloRenderer*) override;
    void frameBegin(KeloRenderer*) override;

    int getDiffusePhotonCount() override { return enabled ? photonSubdivs * photonSubdivs : 0; }
    int getCausticPhotonCount() override { return enabled ? causticSubdivs * causticSubdivs : 0; }
    void addChannel(int index, int) override { channels.all.push_back(index); }
    int getChannelCount() override { return int(channels.all.size()); }
    int getChannel(int i) override { return channels.all[size_t(i)]; }

    // As EvalFlags: whether a sample of the light serves diffuse layers and highlights at this point.
    // evalShadowRays is passed on from `wanted`, even for a light without shadows.
    int getSampleFlags(const KeloContext&, int wanted) const;
    bool tracesShadows(int flags) const { return flags & evalShadowRays || castsShadows; }
    // Whether the picture may show so much light at the point. If not, the light is left out there.
    bool mayShow(KeloContext&, const Color& light, BRDFSampler*) const;
    virtual TracePoint getShadowOrigin(const KeloContext&) const;
    bool isAboveSurface(const KeloContext&, const Vector& toLight) const;
    // Nothing that lies below the plane with this normal is above the surface.
    const Vector& getHorizon(const KeloContext& ctx) const {
        return bumpedBelowSurfaceCheck ? ctx.normal : ctx.geomNormal;
    }

    TraceTransform getInverseTransform(double time) const;

    int enabled = 1;
    TraceTransform transform = TraceTransform::identity(), inverseTransform = transform;
    Color color{1, 1, 1}, shadowColor;
    TextureInterface *colorTex = nullptr, *shadowColorTex = nullptr;
    int shadows = 1;
    float shadowBias = 0;
    int photonSubdivs = 500, causticSubdivs = 1000;
    float diffuseMult = 1, causticMult = 1;
    float cutoffThreshold = 0.001f;
    int affectDiffuse = 1, affectSpecular = 1;
    int bumpedBelowSurfaceCheck = 0;
    float diffuseContribution = 1, specularContribution = 1;
    int useGlobalLightLevel = 1;
    int nsamples = 0;
    LightChannels channels;

    // Set by frameBegin:
    int lightFlags = 0;      // EvalFlags of what the light serves at all
    int timeSampleCount = 1; // 1: nothing moves
    bool castsShadows = true;
    MotionKeys<TraceTransform> transforms;

protected:
    // The values of a parameter at the light's motion samples; `still` where the scene does not give it.
    template<class T>
    MotionKeys<T> sampleParam(const char* name, const T& still, T (KeloPluginParameter::*get)(int, double)) {
        KeloPluginParameter* param = paramList.getParam(name);
        std::vector<T> keys(size_t(timeSampleCount), still);
        if (param && keys.size() > 1)
            for (size_t i = 0; i < keys.size(); i++) keys[i] = (param->*get)(0, getSampleTime(i));
        return MotionKeys<T>(std::move(keys));
    }

    float getPhotonMult(const KeloContext& photon) const {
        return photon.rayFlags & rayDiffusePhoton ? diffuseMult : causticMult;
    }
    static float drawPhotonTime(KeloContext& photon);
    // emit sends the photon off. setDensities tells it the densities with which the light has drawn its place
    // and direction.
    void emit(KeloContext& photon, const TracePoint& from, const Vector& dir, float time);
    static void setDensities(KeloContext& photon, float position, float direction, const Vector& normal);

private:
    float getExposure(KeloContext&) const;
    double getSampleTime(size_t i) const;

    double motionStart = 0, motionEnd = 0;
    CameraExposure* cameraExposure = nullptr;
    bool exposureIsConstant = true;
    float exposure = 1;
};

inline bool CommonLight::isAboveSurface(const KeloContext& ctx, const Vector& toLight) const {
    if (ctx.isUnoriented()) return true;
    if (bumpedBelowSurfaceCheck && dot(toLight, ctx.normal) < 1e-6f) return false;
    // A shadow ray that starts on the face misses it, so light would pass through single sheets if the face
    // did not decide. Elsewhere the bumped normal may decide alone: coarse smooth objects then have a smooth
    // shade.
    const bool missesFace = shadowBias <= 0 && castsShadows;
    return dot(toLight, ctx.geomNormal) >= 1e-6f || (bumpedBelowSurfaceCheck && !missesFace);
}

// The record that a light gives to GPU engines.
class LightRecord : public RTLightInterface {
public:
    void deleteRTLightData(RTLightData*) override;

protected:
    // more: the numbers behind the struct, which its comment in light_records.h lists
    template<class Record>
    static RTLightData* newRecord(const Record& record, const std::vector<float>& more) {
        static_assert(sizeof(Record) % sizeof(float) == 0);
        std::vector<float> data(sizeof(Record) / sizeof(float));
        std::memcpy(data.data(), &record, sizeof record);
        data.insert(data.end(), more.begin(), more.end());
        return newRecord(record.type, data);
    }

    // The records of lights without a surface, with what such a light contributes to diffuse layers and to
    // highlights.
    struct Contributions {
        float diffuse = 1, specular = 1;
    };
    static RTLightData* newDirectRecord(const CommonLight&, const Color&);
    static RTLightData* newOmniRecord(const CommonLight&, const Color&, const Contributions& = {1, 1});
    static RTLightData* newSpotRecord(const CommonLight&, const Color&, float cosEdge, float cosHotSpot,
                                      const Contributions& = {1, 1});

private:
    static RTLightData* newRecord(int type, const std::vector<float>&);
};

} // namespace KUtils
