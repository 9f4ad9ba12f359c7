// A point that shines along the negative z axis of its placement, inside a cone or a pyramid.

#include "plugins/common/lights/projection.h"
#include "plugins/common/lights/shapes.h"
#include "plugins/common/lights/spot_cone.h"
#include "plugins/texmax/lights/shaped_light.h"
#include "plugins/texmax/lights/spherical_triangle.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Shines from a point into a cone or a four-sided pyramid. frameBeginHook turns the angles into
// cosines, extents, coverage and density, and the lighting and photon methods rely on these, so it
// must run first in each frame. A cone is tested by the cosine to its axis, a pyramid by where the
// direction crosses the plane at distance 1. Lighting and photons share getBeam, so both fade
// alike towards the edge.
class SpotLightMax : public WithInterfaces<ShapedLight, AcceleratedSpotLightInterface> {
public:
    using WithInterfaces::WithInterfaces;
    PluginInterface* newInterface(InterfaceID) override;
    void frameBeginHook(KeloRenderer*) override;

    double getUnitsNormalizer(double) override { return getConeNormalizer(fallSize, hotSpot); }
    std::optional<LightBounds> getBounds() override {
        // The corners of a pyramid reach further from the axis than half of fallSize, and
        // overshoot ignores the beam, so both take the full angle.
        return getDecayBounds(overshoot || shape == rectangle ? pi : std::abs(fallSize) / 2);
    }
    void getCone(Vector& apex, Vector& axis, float& angle) override {
        apex = Vector(transform.offs);
        axis = -getAxis();
        angle = std::clamp(fallSize, 0.0f, pi);
    }

    Color getIllumination(KeloContext& ctx) override {
        // This vector runs from the point to the light, so a point in front of the light has a
        // positive local.z.
        const Vector toLight = getLightVector(ctx), local = normalize0(inverseTransform.m * toLight);
        if (local.z < 0) return {};
        return projectLight(ctx, getAttenuation(toLight.length()) * (overshoot ? 1 : getBeam(local)));
    }

    void emitPhotons(KeloContext&, float powerScale) override;
    void getEmissionDensity(KeloContext& ctx, float& position, float& direction) override {
        position = 1;
        if (isInBeam(ctx.rayDir)) direction = density;
    }
    void getPhotonDensity(KeloContext&, const Vector& toLight, float& out) override {
        if (enabled && isInBeam(toLight)) out = density;
    }

    RTLightData* newRTLightData(OCLData*) override {
        return newSpotRecord(*this, colorKeys.at(0), cosFall, cosHot);
    }

private:
    Transform getProjectorTransform(const Vector& local) const override {
        return projectFromPoint(local, -extentX, -extentY);
    }
    // local: unit, along the beam or against it
    float getBeam(const Vector& local) const {
        // Dividing by z cancels the sign, so both ways along the beam give the same size. At z = 0
        // the quotients are not finite, and beamRect returns 0.
        if (shape == rectangle) return beamRect(local.x / local.z, local.y / local.z);
        const float cosine = std::min(std::abs(local.z), 1.0f);
        // Cosines shrink as angles grow: with whole angles of 60 and 30 degrees the limits are
        // about 0.866 and 0.966, so a direction 20 degrees off the axis, at 0.940, lies in the
        // ramp.
        return cosine < cosFall ? 0 : cosine < cosHot ? smoothRamp(cosine, cosFall, cosHot) : 1;
    }
    // Always true for a pyramid: the density is the same in all directions, whether they lie in the beam or
    // not.
    bool isInBeam(const Vector& toLight) const {
        return shape == rectangle || dot(toLight, getAxis()) >= cosFall;
    }
    void splitPyramid();

    // Set by frameBeginHook:
    float cosFall = 1, cosHot = 1;
    SphericalTriangle halves[2];     // of the pyramid
    float coverage = 0, density = 0; // of photons; coverage: the beam's share of a hemisphere
};

// newInterface may be called before the first frame, when the members do not yet hold the scene's values: so
// it reads the parameter.
PluginInterface* SpotLightMax::newInterface(InterfaceID id) {
    if (id == AcceleratedLightInterface::ID) {
        // A missing parameter counts as a round beam. Only a rectangular one is refused here.
        KeloPluginParameter* given = paramList.getParam("shape_type");
        if (given && given->getInt(0, 0) == rectangle) return nullptr;
    }
    return WithInterfaces::newInterface(id);
}

void SpotLightMax::frameBeginHook(KeloRenderer*) {
    cosFall = std::cos(fallSize / 2);
    cosHot = std::cos(hotSpot / 2);
    extentX = extentY = std::tan(fallSize / 2);
    if (shape == rectangle) {
        // The root keeps the area of the cross-section the same for every aspect: with 4 the width
        // doubles and the height halves.
        extentX *= std::sqrt(aspect);
        extentY = extentX / aspect;
        splitPyramid();
    } else {
        // A cap's share of the hemisphere: a whole angle of 120 degrees gives 1 - 0.5 = 0.5 and a
        // density of 2. A cone of no width is capped on the next line.
        coverage = 1 - cosFall;
        density = std::min<float>(1 / coverage, unlimited);
    }
}

void SpotLightMax::splitPyramid() {
    const auto corner = [this](double x, double y) {
        return normalize0(TracePoint(x * extentX, y * extentY, -1));
    };
    // Two triangles along one diagonal make up the pyramid. If the first is empty the second is
    // not set up, and its angle is then not used.
    const bool open = halves[0].init(corner(-1, -1), corner(1, -1), corner(1, 1)) &&
                      halves[1].init(corner(-1, -1), corner(1, 1), corner(-1, 1));
    const auto solidAngle = float(halves[0].solidAngle + halves[1].solidAngle);
    coverage = open ? solidAngle / (2 * pi) : 0;
    density = open ? 1 / solidAngle : 0;
}

void SpotLightMax::emitPhotons(KeloContext& photon, float powerScale) {
    const float u = photon.getDMCValue(), v = photon.getDMCValue();
    Vector local(0, 0, -1);
    // Cosines spread evenly between 1 and cosFall give evenly spread directions. The halves of the
    // pyramid are equal by symmetry, so u picks one and is stretched again: 0.7 takes the second
    // with 0.4.
    if (shape != rectangle)
        local = -getDirectionAboutZ(mix(1, cosFall, u), v);
    else if (coverage > 0)
        local = u < 0.5f ? halves[0].sample(2 * u, v) : halves[1].sample(2 * u - 1, v);
    emit(photon, transform.offs, normalize0(transform.m * local), drawPhotonTime(photon));
    // Directions that leave backwards, possible in a cone wider than 180 degrees, carry no power,
    // just as getIllumination gives no light there.
    photon.power = local.z < 0 ? color * (coverage * getBeam(local) * powerScale) : Color();
    setDensities(photon, 1, density, {});
}

} // namespace

KeloPluginDesc& lightSpotMax() {
    static PluginType<SpotLightMax> type("LightSpotMax", 2009032102, {LightInterface::ID});
    return type;
}
