#pragma once

// Lights that shine from a surface. Light samples and rays that meet the surface by chance share its light:
// each counts by how likely it was, against how likely the other way was.

#include "plugins/common/lights/photo_light.h"

namespace KUtils {

class PhotoAreaLight;

// A sample on the light as its shape draws it.
struct AreaSample {
    Vector segment;   // to the point on the light, or a mere direction when the light is infinitely far
    Vector direction; // unit
    Color color;
    float pdf = unlimited; // of the direction, relative to the uniform hemisphere
    Vector point, normal;  // on the light
};

// One for each shape: the base knows shadows, portals and surfaces, the shape where its light comes from.
class PhotoAreaLightSampler : public PhotoLightSampler {
public:
    void init(PhotoAreaLight& source, KeloContext&) { light = &source; }
    bool begin(KeloContext&, BRDFSampler*, int& flags) final;
    KeloContext* newRay(KeloContext&) final;
    int getNumSamples(KeloContext&, int) final; // the least, whatever the subdivs
    bool draw(KeloContext&, float u, float v, LightRay&) final;
    void aim(KeloContext&, KeloContext& ray, const LightRay&) final;
    void shade(const Color& blocked, LightSample&) final;
    void shadeSample(KeloContext& ray, LightSample& out) final;
    int getPortalMode() final;
    bool isOnlyDimmed() final;
    float getShadowProbability(KeloContext&, const Vector& dir, KeloContext&) final;
    void getPhotonProbability(KeloContext&, float& position, float& direction) final;

    // The weight of samples, 0 when no light arrives; bound is raised to what may come at most.
    virtual float beginAreaSampling(KeloContext&, float& bound) = 0;
    // From two numbers in [0, 1); false when they hit nothing. May change the weight.
    virtual bool sampleArea(KeloContext&, float u, float v, AreaSample&) = 0;
    virtual float getMaxDistance(KeloContext&) { return unlimited; }

protected:
    explicit PhotoAreaLightSampler(bool finite) : finite(finite) {}

    PhotoAreaLight* light = nullptr;
    TracePoint origin; // the point, moved by the shadow bias
    Color color;       // of the light; white for portals
    float weight = 0;

private:
    const bool finite; // samples are points, not directions
    bool hasSample = false, foundByDiffuseRays = true;
    Color shadowColor, most; // most: what the surface may reflect
    int flags = 0;
    AreaSample sample;
};

struct SurfaceShade {
    Color emitted, transparency;
};

class PhotoAreaLight : public WithInterfaces<PhotoLight, GeomGenInterface> {
public:
    using WithInterfaces::WithInterfaces;
    void describe(Parameters&, int flags = 0); // AreaLightFlags
    void renderBegin(KeloRenderer*) override;
    void frameBegin(KeloRenderer*) override;
    bool isPortal() override { return lightPortal; }
    int getShadowSubdivs() override { return subdivs; }
    void clearGeometry(KeloRenderer*) override {}
    int getRenderID(KeloContext&) override { return renderID; }

    // Density, relative to the uniform hemisphere, with which samples of the light take this direction.
    virtual float getLightPdf(double time, const TracePoint& from, const Vector& dir) = 0;
    virtual SurfaceShade getSurfaceShade(KeloContext&) = 0; // at a hit
    virtual void getAreaPhotonProbability(KeloContext&, float& position, float& direction) = 0;

    // False where samples bring other light than getSurfaceShade shows in their direction. Such a light is
    // left to its samples by diffuse rays.
    virtual bool shinesAsItLooks() const { return !noDecay; }
    bool shinesBack() const { return !(features & withDoubleSided) || (doubleSided && !lightPortal); }

    // A ray that met the light's surface.
    void shadeLightSurface(KeloContext&);
    bool isSeenBy(KeloContext& ray) const { return getVisibility(ray) != passes; }

    int subdivs = 8;
    int invisible = 0, noDecay = 0, doubleSided = 0;
    int lightPortal = noPortal;
    int affectReflections = 1, objectID = 0;
    int features = 0; // AreaLightFlags
    int renderID = 0, samplerSetting = 0;
    Vector lightNormal; // of the frame: where it shines

    friend class PhotoAreaLightSampler;

private:
    enum Seen { passes, blocks, shines };
    Seen getVisibility(KeloContext&) const;
    bool sharesWithDiffuseRays(const KeloContext&) const;
    bool sharesWithPortals(const KeloContext&) const;
    float getRayShare(KeloContext&);
    void shadeAsObstacle(KeloContext&);
    void shadePortal(KeloContext&);
    void shadeOwnShadowRay(KeloContext&);
    void shadeSeen(KeloContext&);

    bool findable = true; // of the frame: diffuse rays would find the same light as its samples
};

// What rays meet: the generator of the light's primitives and the shade data of hits on them.
class AreaLightSurface : public GeometryGenerator,
                         public WithInterfaces<KeloShadeData, DefaultKeloShadeData>,
                         public Shadeable {
public:
    explicit AreaLightSurface(PhotoAreaLight& light) : light(light) {}
    PluginInterface* newInterface(InterfaceID) override;
    int getRenderID() override { return light.renderID; }
    int getPrimaryVisibility() override { return !light.invisible; }
    int getObjectID(KeloContext&) override { return light.objectID; }
    void shade(KeloContext& ctx) override { light.shadeLightSurface(ctx); }
    Shadeable* getHitShadeable() override { return this; }
    KeloShadeData* getHitShadeData() override { return this; }
    void setIntersectionData(const RayQuery&, IntersectionData&) override;

protected:
    PhotoAreaLight& light;
    int firstFaceID = 0;
};

} // namespace KUtils
