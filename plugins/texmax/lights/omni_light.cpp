// A point that shines into all directions. It throws its projector map six times, onto the sides of a cube.

#include "plugins/common/lights/shapes.h"
#include "plugins/texmax/lights/atten_light.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// The axes that u, v and the depth run along, and their signs: for +x, -x, +y, -y, +z, -z.
constexpr struct {
    int u, v, depth;
    float uSign, vSign, depthSign;
} cubeFaces[] = {
    {2, 1, 0, 1, 1, -1}, {2, 1, 0, -1, 1, 1},  {0, 2, 1, 1, 1, -1},
    {0, 2, 1, 1, -1, 1}, {0, 1, 2, -1, 1, -1}, {0, 1, 2, 1, 1, 1},
};

class OmniLightMax : public AttenLight {
public:
    using AttenLight::AttenLight;

    double getUnitsNormalizer(double) override { return 4 * std::numbers::pi * std::numbers::pi; }
    std::optional<LightBounds> getBounds() override { return getDecayBounds(); }
    Color getIllumination(KeloContext& ctx) override {
        return projectLight(ctx, getAttenuation(getLightVector(ctx).length()));
    }

    void getEmissionDensity(KeloContext&, float& position, float& direction) override {
        position = 1;
        direction = overSphere;
    }
    void getPhotonDensity(KeloContext&, const Vector&, float& out) override { out = overSphere; }
    void emitPhotons(KeloContext& photon, float powerScale) override {
        const float u = photon.getDMCValue(), v = photon.getDMCValue();
        emit(photon, transform.offs, getDirectionAboutZ(1 - 2 * u, v), drawPhotonTime(photon));
        photon.power = color * (powerScale / overSphere);
        setDensities(photon, 1, overSphere, {});
    }

    RTLightData* newRTLightData(OCLData*) override {
        return enabled ? newOmniRecord(*this, colorKeys.at(0)) : nullptr;
    }

private:
    // The density of directions spread evenly over the sphere; 1 is that of a hemisphere.
    static constexpr float overSphere = 0.5f;

    Transform getProjectorTransform(const Vector& local) const override {
        const Vector size = vabs(local);
        const int major = size.x >= std::max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;
        const auto& face = cubeFaces[2 * major + (local[major] < 0)];
        const float depth = face.depthSign * local[major];
        const float du = -0.5f * face.uSign / depth, dv = -0.5f * face.vSign / depth;
        const float u = du * local[face.u], v = dv * local[face.v];
        Matrix change;
        change.f[face.u] = {du, 0, 0};
        change.f[face.v] = {0, dv, 0};
        change.f[face.depth] = {-u / depth, -v / depth, face.depthSign};
        return {change, {0.5f + u, 0.5f + v, 0}};
    }
};

} // namespace

KeloPluginDesc& lightOmniMax() {
    static PluginType<OmniLightMax> type("LightOmniMax", 2009032101, {LightInterface::ID});
    return type;
}
