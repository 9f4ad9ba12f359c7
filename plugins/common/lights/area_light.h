#pragma once

// Lights that shine from a surface, which rays can meet.
//
// How light is shared, by multiple importance sampling. A point finds an area light in two ways: by samples
// of the light (gather_light.cpp), and by rays that the point's own layers send and that happen to meet the
// light. Each way counts by powerHeuristic of the two densities, both relative to the uniform hemisphere, so
// that together they give the light once:
//   the sample   BRDFSampler::eval weighs it against the layer's rays; its lightPdf is AreaSample::pdf
//   the ray      PhotoAreaLight::getRayShare weighs it against the light's samples; its density is
//                KeloContext::rayProbability, which the layer has set
//
// A diffuse ray may find other light than the samples bring: with a light that has no decay or a shadow
// colour, with a light linker, or with settings that change indirect light. Then the samples bring all and
// the ray nothing. PhotoAreaLight::sharesWithDiffuseRays decides this for the light,
// KeloContext::diffuseRaysFindLights for the point, whose diffuse rays then have lobeIndirect.
//
// A portal is a light whose samples look for the light that lies behind it. It dims other rays that pass it
// by the part that its samples bring; KeloContext::portalShare is what they keep. A light behind a portal is
// first divided between its own samples and the portal's, by portalProbability.
//
// For the author of a light: getLightPdf must be the density with which sampleArea draws. For the author of a
// BRDF: setupContext must set rayProbability, and eval must weigh by the same density.
// plugins/scene/tests/light_balance.cpp finds light that counts twice or is lost.

#include "plugins/common/lights/photo_light.h"

namespace KUtils {

class PhotoAreaLight;

// A sample on the light as its shape draws it.
struct AreaSample {
    Vector segment;   // to the point on the light, or a mere direction when the light is infinitely far
    Vector direction; // unit
    Color color;
    float pdf = unlimited; // of the direction, relative to the uniform hemisphere
};

// Samples an area light for one shading point. Each shape of light derives a sampler that draws places on the
// light; this base does shadows, portals and the cutoff.
class PhotoAreaLightSampler : public PhotoLightSampler {
public:
    void init(PhotoAreaLight& source, KeloContext&) { light = &source; }
    bool begin(KeloContext&, BRDFSampler*, int& flags) final;
    KeloContext* newRay(KeloContext&) final;
    int getNumSamples(KeloContext&, int) final; // the least number, whatever the subdivs
    bool draw(KeloContext&, float u, float v, LightRay&) final;
    void aim(KeloContext&, KeloContext& ray, const LightRay&) final;
    void shade(const Color& blocked, LightSample&) final;
    void shadeSample(KeloContext& ray, LightSample& out) final;
    int getPortalMode() final;
    bool isOnlyDimmed() final;
    float getShadowProbability(KeloContext&, const Vector& dir, KeloContext&) final;
    void getPhotonProbability(KeloContext&, float& position, float& direction) final;

    // Answers the weight of the samples, 0 when no light reaches the point, and sets bound to the largest
    // weight that they may get.
    virtual float beginAreaSampling(KeloContext&, float& bound) = 0;
    // Draws a sample from two numbers in [0, 1). False: it misses the light. May change `weight`.
    virtual bool sampleArea(KeloContext&, float u, float v, AreaSample&) = 0;
    virtual float getMaxDistance(KeloContext&) { return unlimited; }

protected:
    explicit PhotoAreaLightSampler(bool finite) : finite(finite) {}
    // Sets a sample's segment and direction; nearness: 1 / the segment's length. False where it lies below
    // the shaded surface.
    bool pointAt(const Vector& segment, float nearness, const KeloContext&, AreaSample&) const;

    PhotoAreaLight* light = nullptr;
    TracePoint origin; // of shadow rays: the shaded point, moved by the shadow bias
    Color color;       // of the light; white for portals
    float weight = 0;
    Vector middle; // direction of the light's middle; set by beginAreaSampling where samples are points

private:
    const bool finite; // samples are points on the light, not mere directions
    bool hasSample = false, foundByDiffuseRays = true;
    Color shadowTint; // what the shadow colour makes of light with the brightness 1
    Color most;       // the largest answer of the surface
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

    // Of a flat light: points to the side that shines. Other lights have no back.
    virtual Vector getNormal(double /*time*/) const { return {}; }
    // False where samples bring other light than getSurfaceShade shows in their direction.
    virtual bool shinesAsItLooks() const { return !noDecay; }
    bool shinesBack() const { return !(features & withDoubleSided) || (doubleSided && !lightPortal); }

    // Fills the result of a ray that has met the light's surface.
    void shadeLightSurface(KeloContext&);
    // Of a light that is infinitely far.
    bool isSeenBy(KeloContext& ray) const { return getVisibility(ray, true) != passes; }

    int subdivs = 8;
    int invisible = 0, noDecay = 0, doubleSided = 0;
    int lightPortal = noPortal;
    int affectReflections = 1, objectID = 0;
    int features = 0; // AreaLightFlags
    int renderID = 0, samplerSetting = 0;

    friend class PhotoAreaLightSampler;

private:
    enum Seen { passes, blocks, shines };
    Seen getVisibility(KeloContext&, bool atInfinity) const;
    bool leavesHighlightsToRays(const KeloContext& point) const;
    bool sharesWithDiffuseRays() const;
    bool sharesWithPortals() const;
    float getRayShare(KeloContext&);
    void shadeAsObstacle(KeloContext&);
    void shadePortal(KeloContext&);
    void shadeOwnShadowRay(KeloContext&);
    void shadeSeen(KeloContext&);

    bool findable = true; // of the frame: diffuse rays find the same light as the samples
};

inline bool PhotoAreaLightSampler::pointAt(const Vector& segment, float nearness, const KeloContext& ctx,
                                           AreaSample& sample) const {
    sample.segment = segment;
    sample.direction = segment * nearness;
    return nearness < unlimited && light->isAboveSurface(ctx, sample.direction);
}

// The surface of a light, for rays to meet: makes its primitives, and answers for hits on them.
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
