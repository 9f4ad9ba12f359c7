#pragma once

// Lights with an intensity in photometric units, and the two kinds of them: those that shine from a point,
// which may be blurred for soft shadows, and those that shine from a surface that rays can meet.

#include "plugins/common/lights/common_light.h"
#include "plugins/common/lights/sampled_light.h"

#include <kelo/geometry.h>
#include <kelo/material.h>

namespace KUtils {

enum LightUnits : int { unitsDefault, unitsLumens, unitsLuminance, unitsWatts, unitsRadiance };

// Which parameters a light has.
enum PointLightFlags : int { withoutIntensity = 1, withoutShadowRadius = 2 };
enum AreaLightFlags : int { withNoDecay = 1, withLightPortal = 2, withDoubleSided = 4 };

// A light with an intensity in one of the LightUnits. Its newLightSampler must answer a PhotoLightSampler.
class PhotoLight : public CommonLight {
public:
    using CommonLight::CommonLight;
    void describe(Parameters&, int flags = 0); // PointLightFlags
    void frameBegin(KeloRenderer*) override;
    void evalDirectLight(Color& out, KeloContext&, BRDFSampler&, IrradSample*) override;

    int getSampleCount() override { return std::max(1, getShadowSubdivs() * getShadowSubdivs()); }

    Color evalColor(KeloContext&);
    Color evalShadowColor(KeloContext&);
    Color getLevel(const KeloContext&) const; // the scene's light level, or white for a light that ignores it

    // The divisor that turns lumens into the light's colour. It follows from the light's size, at a time in
    // [0, 1] of the motion interval.
    virtual double getUnitsNormalizer(double time) = 0;
    // Called by frameBegin when the transforms are known, before units are converted.
    virtual void frameBeginHook(KeloRenderer*) {}
    virtual int getShadowSubdivs() = 0;

    int units = unitsDefault;
    float intensity = 1;
    TextureFloatInterface* intensityTex = nullptr;
    int storeWithIrradianceMap = 0;
    bool bypassTextureCaches = false; // textures are seen from the light, not from the surface

    float intensityMultiplier = 1; // of the frame: the unit factor
    MotionKeys<Color> colorKeys, shadowColorKeys;
    MotionKeys<float> unitFactorKeys, intensityKeys;

protected:
    bool hasShadowColor() const;
    // For getBounds: the brightest that the colour gets. None where textures or shadow colours make it
    // unknown.
    std::optional<float> getPeakColor() const;

    ReflectedLight gather(KeloContext&, BRDFSampler&, IrradSample*, bool mayWait = false);
    // Whether the irradiance map brings this light to the point: it stores such lights for all that the
    // camera sees directly or in mirrors.
    bool leavesToIrradianceMap(const KeloContext& ctx) const {
        return storeWithIrradianceMap && !ctx.giDepth && !ctx.isOnDiffusePath() &&
               ctx.renderer->getSequenceData()->gi.on;
    }

    bool answers(const KeloContext& ctx, const IrradSample* stored) const {
        return enabled && (storeWithIrradianceMap || !stored) && !leavesToIrradianceMap(ctx);
    }

private:
    float toDefaultUnits(float amount, const Color& tint, double time);
    float getIntensityAt(KeloContext&);

    double luminousScale = 1, fluxScale = 1;
};

class PhotoPointLight;

// What a point light has for one shading point, before anything casts a shadow.
struct PointShine {
    Color illumination, color, shadowColor;
};

class PhotoPointLightSampler final : public PhotoLightSampler {
public:
    void init(PhotoLight&, KeloContext&);
    bool begin(KeloContext&, BRDFSampler*, int& flags) override;
    KeloContext* newRay(KeloContext&) override;
    bool draw(KeloContext&, float u, float v, LightRay&) override;
    void shade(const Color& blocked, LightSample&) override;
    void shadeSample(KeloContext& ray, LightSample& out) override { shade(ray.result.alpha, out); }
    bool isOnlyDimmed() override { return shine.shadowColor == Color(); }
    void getPhotonProbability(KeloContext&, float& position, float& direction) override;

private:
    PhotoPointLight* light = nullptr;
    int flags = 0;
    bool aboveSurface = false;
    PointShine shine;
    TracePoint shadowOrigin;
    Vector direction, target; // of the sample
    Vector centerDirection;
};

class PhotoPointLight : public SampledLight<PhotoLight, PhotoPointLightSampler> {
public:
    using SampledLight::SampledLight;
    void describe(Parameters&, int flags = 0); // PointLightFlags
    void renderBegin(KeloRenderer*) override;
    void frameBegin(KeloRenderer*) override;
    int getShadowSubdivs() override { return softShadows ? shadowSubdivs : 0; }

    // The way from the origin to a point of the light's shape, drawn by u and v. Only objects within `reach`
    // times that way cast shadows.
    virtual Vector getShadowTarget(KeloContext&, const TracePoint& origin, float u, float v,
                                   float& reach) = 0;
    virtual Vector getLightVector(KeloContext&) = 0; // towards the light's centre
    virtual Color getIllumination(KeloContext&) = 0; // beam and attenuation at the point
    virtual void getEmissionDensity(KeloContext&, float& position, float& direction) = 0;
    // What the light has for this point. Its textures are read only inside the beam.
    virtual PointShine getShine(KeloContext&);
    virtual bool passesCutoff(KeloContext&, const PointShine&, BRDFSampler*) const;

    float shadowRadius = 0;
    TextureFloatInterface* shadowRadiusTex = nullptr;
    int shadowSubdivs = 8;
    bool softShadows = false; // of the frame
    int areaSpeculars = 0;    // highlights have the light's shape
    int samplerSetting = 0;

protected:
    float getShadowRadius(KeloContext& ctx) const {
        return shadowRadiusTex ? shadowRadiusTex->getTexFloat(ctx) : shadowRadius;
    }
    // For getBounds: the bounds of a light whose beam spreads by halfAngle around its negative z axis.
    std::optional<LightBounds> getPointBounds(float halfAngle = pi) const;
};

} // namespace KUtils
