// A parallel beam that leaves the plane of the light's x and y axes along its negative z axis.

#include "plugins/common/lights/shapes.h"
#include "plugins/texmax/lights/shaped_light.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Lights what lies in front of a plane with a parallel beam, round or rectangular. frameBeginHook
// derives the half sizes extentX and extentY, which the beam, the projector map and the photons
// share, so it must run before them. getIllumination takes the point into the light's space, where
// x and y give the place in the beam and -z the depth for the attenuation.
class DirectLightMax : public ShapedLight {
public:
    using ShapedLight::ShapedLight;

    void frameBeginHook(KeloRenderer*) override {
        extentX = fallSize;
        extentY = shape == rectangle ? fallSize / aspect : fallSize;
    }
    int getLightKind() override { return lightKindDirect; }
    double getUnitsNormalizer(double) override { return hasSize() ? pi * pi * fallSize * fallSize : 1; }

    Color getIllumination(KeloContext& ctx) override {
        const Vector local = toLocal(ctx.hitPoint);
        if (local.z > 0) return {};
        const float beam = overshoot            ? 1
                           : shape == rectangle ? beamRect(local.x, local.y)
                                                : beamCircle(local.x, local.y);
        // The distance counts from the light's plane, not from its centre, so the light fades
        // equally across the beam.
        return projectLight(ctx, getAttenuation(-local.z) * beam);
    }
    Vector getLightVector(KeloContext&) override { return getAxis(); }
    // A light without a size stands for the sun: objects behind its plane cast shadows too.
    Vector getShadowTarget(KeloContext& ctx, const TracePoint& from, float u, float v,
                           float& reach) override {
        if (!hasSize()) reach = unlimited;
        const Vector axis = getAxis();
        // Keeps only the part along the axis, so that shadow rays run parallel to the beam: an
        // offset of (3, 0, 4) with the axis (0, 0, 1) becomes (0, 0, 4).
        return axis * dot(Vector(transform.offs - from), axis) + sampleShadowShape(ctx, u, v);
    }

    void getEmissionDensity(KeloContext&, float& position, float& direction) override {
        position = 1;
        direction = getDensity();
    }
    void getPhotonDensity(KeloContext&, const Vector&, float& out) override {
        if (enabled) out = getDensity();
    }
    void emitPhotons(KeloContext& photon, float powerScale) override {
        // Two declarations in sequence fix the order of the draws, which the arguments of one call
        // would not.
        const float u = photon.getDMCValue(), v = photon.getDMCValue();
        const Vector x = transform.m.f[0] * extentX, y = transform.m.f[1] * extentY;
        const Vector place =
            shape == rectangle ? x * (2 * u - 1) + y * (2 * v - 1) : getPointOnDisc(x, y, u, v);
        emit(photon, transform.offs + place, -getAxis(), drawPhotonTime(photon));
        photon.power = color * (std::numbers::sqrt2_v<float> / 2 * fallSize * fallSize * powerScale);
        setDensities(photon, 1, getDensity(), {});
    }

    RTLightData* newRTLightData(OCLData*) override { return newDirectRecord(*this, color); }

private:
    Transform getProjectorTransform(const Vector& local) const override {
        // The beam's width fills the map: with extentX = 2, x from -2 to 2 gives u from 0 to 1.
        // Depth plays no part, as the rays are parallel.
        const float du = 0.5f / extentX, dv = 0.5f / extentY;
        return {{{du, 0, 0}, {0, dv, 0}, {0, 0, 1}}, {0.5f + du * local.x, 0.5f + dv * local.y, 0}};
    }
    float beamCircle(float x, float y) const {
        const float r = std::hypot(x, y);
        // Testing the hot spot before the ramp gives a hard edge when it is as large as the beam.
        return r > std::abs(fallSize) ? 0 : r <= hotSpot ? 1 : smoothRamp(r, fallSize, hotSpot);
    }
    bool hasSize() const { return fallSize > 1e-6f; }
    float getDensity() const {
        const float area = (shape == rectangle ? 1 : pi) * extentX * extentY;
        // A vanishing area yields the cap instead of a division by zero.
        return area > 1 / unlimited ? 1 / area : unlimited;
    }
};

} // namespace

KeloPluginDesc& lightDirectMax() {
    static PluginType<DirectLightMax> type("LightDirectMax", 2009032103, {LightInterface::ID});
    return type;
}
