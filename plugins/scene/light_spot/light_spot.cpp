// A point that shines along the negative z axis of its placement, inside a cone whose edge may be soft and
// which four barn doors may cut. Its textures are thrown through the cone like a slide.

#include "plugins/common/lights/photo_light.h"
#include "plugins/common/lights/projection.h"
#include "plugins/common/lights/shapes.h"
#include "plugins/common/lights/spot_cone.h"

#include <kelo/library.h>

namespace KUtils {

namespace {

enum FalloffType : int { falloffLinear, falloffCubic };

// A soft edge of the beam: all light passes up to the inner value, none beyond the outer one.
struct Edge {
    float inner = 0, outer = 0;

    // The sign of the penumbra decides which side of the angle softens: 0.5 with 0.1 gives 0.5 to
    // 0.6, with -0.1 it gives 0.4 to 0.5.
    static Edge at(float angle, float penumbra) {
        return {std::min(angle, angle + penumbra), std::max(angle, angle + penumbra)};
    }
    // For a hard edge inner equals outer, and the two comparisons then catch every x before the
    // division by zero. Between 0.4 and 0.6, an x of 0.45 gets a share of 0.75.
    float getShare(float x) const { return x <= inner ? 1 : x >= outer ? 0 : (outer - x) / (outer - inner); }
};

struct DecayRegion {
    float start = 0, end = 0;

    // Compares squares to spare a root: a region from 3 to 6 holds squared distances from 9 to 36,
    // both ends included.
    bool holds(float distance2) const { return distance2 >= start * start && distance2 <= end * end; }
};

// The beam is described by values that frameBeginHook derives from the parameters, so it has to
// run before anything that shades, emits photons or asks for densities. Shading goes through
// getIllumination, which multiplies the shares of cone and doors and applies the decay. Photons
// use only the plain cone.
class SpotLight : public WithInterfaces<PhotoPointLight, AcceleratedSpotLightInterface, LightRecord> {
public:
    using WithInterfaces::WithInterfaces;
    void describe(Parameters&);
    void frameBeginHook(KeloRenderer*) override;

    int getLightKind() override { return lightKindPoint; }
    double getUnitsNormalizer(double) override { return std::numbers::pi * solidAngle; }
    std::optional<LightBounds> getBounds() override {
        return decay == 2 ? getPointBounds(cone.outer) : std::nullopt;
    }
    void getCone(Vector& apex, Vector& axis, float& angle) override;

    Color getIllumination(KeloContext&) override;
    PointShine getShine(KeloContext&) override;
    Vector getLightVector(KeloContext& ctx) override {
        return Vector(transforms.at(ctx.time).offs - ctx.hitPoint);
    }
    Vector getShadowTarget(KeloContext&, const TracePoint& from, float u, float v, float& reach) override;

    void emitPhotons(KeloContext&, float powerScale) override;
    void getPhotonDensity(KeloContext&, const Vector& toLight, float& out) override;
    void getEmissionDensity(KeloContext&, float& position, float& direction) override {
        position = 1;
        direction = getConeDensity();
    }

    RTLightData* newRTLightData(OCLData*) override;

private:
    // toLight has unit length and is in the light's own space.
    float getConeShare(const Vector& toLight) const;
    // Both arguments must describe the same angle: the linear falloff reads theta, the cubic one
    // cosTheta.
    float getEdgeShare(float theta, float cosTheta) const;
    double getSolidAngle() const;
    float getDoorShare(float across, float along, float firstDoor, float secondDoor) const;
    // A cone covers 2 pi (1 - cosHalfCone) of solid angle; the factor 2 pi is left out here. A
    // half angle of 60 degrees gives 2. A cone of zero width would divide by zero, so the result
    // is capped.
    float getConeDensity() const { return std::min<float>(1 / (1 - cosHalfCone), unlimited); }

    float coneAngle = 1, penumbraAngle = 0, dropOff = 0, decay = 2;
    int falloffType = falloffLinear;
    int barnDoor = 0;
    float barnDoorLeft = 0, barnDoorRight = 0, barnDoorTop = 0, barnDoorBottom = 0;
    int useDecayRegions = 0;
    DecayRegion regions[3];

    // Computed anew for each frame:
    float penumbra = 0, cosHalfCone = 1, tanHalfCone = 0;
    Edge cone, coneInCosines; // coneInCosines: negated cosines, which grow outwards like angles
    double solidAngle = 0;    // of the beam, where its edge counts as far as light passes it
};

void SpotLight::describe(Parameters& table) {
    constexpr ParamHint radians = "units=(radians)"_hint;
    constexpr float twentyDegrees = 0.34906587f;
    PhotoPointLight::describe(table);
    table.add("coneAngle", coneAngle, 1, "The entire spot cone, in radians", radians);
    table.add("penumbraAngle", penumbraAngle, 0,
              "The penumbra region, in radians; positive is outside the spot cone; negative is inside",
              radians);
    table.add("dropOff", dropOff, 0, "The dropOff attribute");
    table.add("falloffType", falloffType, falloffLinear,
              "The type of transition in the penumbra region; 0 - linear; 1 - smooth cubic",
              "enum=(0:Linear; 1:Smooth cubic)"_hint);
    table.add(
        "decay", decay, 2,
        "How light fades with distance: 0 not at all, 1 by the distance, 2 by its square, as in nature");
    table.add("barnDoor", barnDoor, false, "true to produce a barn door effect.");
    table.add("barnDoorLeft", barnDoorLeft, twentyDegrees,
              "angle between the light direction and the left barn door, which is on the side of +x",
              radians);
    table.add("barnDoorRight", barnDoorRight, twentyDegrees,
              "angle between the light direction and the right barn door, which is on the side of -x",
              radians);
    table.add("barnDoorTop", barnDoorTop, twentyDegrees,
              "angle between the light direction and the top barn door", radians);
    table.add("barnDoorBottom", barnDoorBottom, twentyDegrees,
              "angle between the light direction and the bottom barn door", radians);
    // With the default distances, points nearer than 1, between 2 and 3, between 6 and 8 or beyond
    // 10 stay dark once this is on.
    table.add("useDecayRegions", useDecayRegions, false, "True to use decay regions.");
    table.add("startDistance1", regions[0].start, 1, "Start of first decay region");
    table.add("endDistance1", regions[0].end, 2, "End of first decay region");
    table.add("startDistance2", regions[1].start, 3, "Start of second decay region");
    table.add("endDistance2", regions[1].end, 6, "End of second decay region");
    table.add("startDistance3", regions[2].start, 8, "Start of third decay region");
    table.add("endDistance3", regions[2].end, 10, "End of third decay region");
}

// The order matters: the cone needs the penumbra, the cosines need the cone, and getSolidAngle
// reads both edges through getEdgeShare.
void SpotLight::frameBeginHook(KeloRenderer*) {
    // An inward penumbra reaches at most across the whole cone. A coneAngle of 1 with a
    // penumbraAngle of -3 gives -1, so the edge runs from -0.5 to 0.5 and the linear falloff
    // passes half the light on the axis.
    penumbra = penumbraAngle < 0 ? std::max(penumbraAngle, -coneAngle) : penumbraAngle;
    cosHalfCone = std::cos(coneAngle / 2);
    tanHalfCone = std::tan(coneAngle / 2);
    cone = Edge::at(coneAngle / 2, penumbra);
    coneInCosines = {-std::cos(cone.inner), -std::cos(cone.outer)};
    solidAngle = getSolidAngle();
}

void SpotLight::getCone(Vector& apex, Vector& axis, float& angle) {
    apex = Vector(transform.offs);
    axis = -normalize0(transform.m.f[2]);
    angle = std::clamp(coneAngle + std::abs(penumbraAngle), 0.0f, pi);
}

// Neither the drop-off nor the doors count: they take away some of the light's lumens.
double SpotLight::getSolidAngle() const {
    // Sums thin rings around the axis, each weighted by the share that passes at its middle. A
    // hard cone with a half angle of 0.5 comes to about 0.769, which is 2 pi (1 - cos 0.5). The
    // loop runs once a frame, not for each shaded point.
    constexpr int rings = 1000; // around the axis
    // No direction is further than pi from the axis, so a wider edge must not add rings.
    const double width = std::min(cone.outer, pi) / double(rings);
    double sum = 0;
    for (int i = 0; i < rings; i++) {
        const double theta = (i + 0.5) * width;
        const float share = getEdgeShare(float(theta), float(std::cos(theta)));
        sum += share * 2 * std::numbers::pi * std::sin(theta) * width;
    }
    return sum;
}

// --- the beam

Color SpotLight::getIllumination(KeloContext& ctx) {
    const Vector toLight = getLightVector(ctx);
    const auto distance2 = float(toLight.lengthSqr());
    // Written as a negation so that NaN is turned away along with zero; the direction and the
    // division below need a positive distance.
    if (!(distance2 > 0)) return {};
    const auto holdsPoint = [&](const DecayRegion& region) { return region.holds(distance2); };
    if (useDecayRegions && std::ranges::none_of(regions, holdsPoint)) return {};

    // Points on the beam's axis lie towards -z, so seen from there the light is towards +z and w.z
    // is 1. Normalizing comes after the transform, which may scale.
    const Vector w = normalize0(getInverseTransform(ctx.time).m * toLight);
    float share = getConeShare(w);
    if (share > 0 && barnDoor)
        share *= getDoorShare(w.x, w.z, barnDoorLeft, barnDoorRight) *
                 getDoorShare(w.y, w.z, barnDoorTop, barnDoorBottom);
    if (!(share > 0)) return {};
    // The exponent is halved because the distance is already squared: at distance 3 with decay 1,
    // 9 to the power 0.5 is 3. The usual decay of 2 needs no power at all.
    return Color(share / (decay == 2 ? distance2 : std::pow(distance2, decay / 2)));
}

float SpotLight::getConeShare(const Vector& toLight) const {
    // Rounding can push z slightly past 1, where acos would give NaN.
    const float cosTheta = std::clamp(toLight.z, -1.0f, 1.0f), theta = std::acos(cosTheta);
    float share = getEdgeShare(theta, cosTheta);
    if (dropOff > 0) {
        constexpr float quarterTurn = 1.57f, steepness = 1.33f;
        // The phase starts near -quarterTurn on the axis, where nothing is taken away, and stops
        // at quarterTurn, where everything is. Without the cap the sine would fall again and light
        // would return further out. With dropOff 4 and theta 0.5 the phase is -0.24, which takes
        // about 0.38 from the share.
        const float phase = std::min(std::sqrt(dropOff) * steepness * theta - quarterTurn, quarterTurn);
        share -= (std::sin(phase) + 1) / 2;
    }
    // In the soft edge the drop-off can take more than the share that is left.
    return std::max(share, 0.0f);
}

float SpotLight::getEdgeShare(float theta, float cosTheta) const {
    if (falloffType == falloffLinear) return cone.getShare(theta);
    // getShare tests the inner value first; this test makes the outer one win should the two
    // cosines be out of order.
    const float k = -cosTheta > coneInCosines.outer ? 0 : coneInCosines.getShare(-cosTheta);
    // Smooths the ramp so that it is level at both ends: 0.25 becomes about 0.16, while 0.5 stays
    // 0.5.
    return k * k * (3 - 2 * k);
}

float SpotLight::getDoorShare(float across, float along, float firstDoor, float secondDoor) const {
    // The direction runs almost parallel to the doors' edges, so it has no usable angle between
    // them.
    if (across * across + along * along < 1e-6f) return 0;
    const float angle = std::atan2(across, along);
    // The angle is that of the direction to the light, so a point on the +x side has a negative
    // one and meets the first door. At -0.5 with a door at 0.35 and no penumbra, that door lets
    // nothing through.
    return std::min(Edge::at(firstDoor, penumbra).getShare(-angle),
                    Edge::at(secondDoor, penumbra).getShare(angle));
}

PointShine SpotLight::getShine(KeloContext& ctx) {
    if (!colorTex && !intensityTex && !shadowColorTex) return PhotoPointLight::getShine(ctx);
    const auto project = [this](const Vector& local) {
        return projectFromPoint(local, tanHalfCone, tanHalfCone);
    };
    // Has to stay in scope until the base class has returned, since the textures are looked up
    // during that call.
    const ProjectedSurface slide(ctx, getInverseTransform(ctx.time), project);
    return PhotoPointLight::getShine(ctx);
}

// For soft shadows the light is a disc at right angles to its axis.
Vector SpotLight::getShadowTarget(KeloContext& ctx, const TracePoint& from, float u, float v, float&) {
    const TraceTransform place = transforms.at(ctx.time);
    const Vector toCentre(place.offs - from);
    if (!softShadows) return toCentre;
    return toCentre + getPointOnDisc(place.m.f[0], place.m.f[1], u, v) * getShadowRadius(ctx);
}

// --- photons: even over the cone, without its soft edge and its doors

void SpotLight::emitPhotons(KeloContext& photon, float powerScale) {
    // Even steps in z cover even areas on a sphere, so this spreads photons evenly over the cone.
    // With a half angle of 60 degrees, a draw of 0.5 gives z = 0.75, which has half the solid
    // angle on either side.
    const float z = mix(1, cosHalfCone, photon.getDMCValue()), turn = photon.getDMCValue();
    const float time = drawPhotonTime(photon);
    const TraceTransform place = transforms.at(time);
    emit(photon, place.offs, -normalize0(place.m * getDirectionAboutZ(z, turn)), time);
    // The factor 1 - cosHalfCone is the inverse of the uncapped cone density, so a narrower cone
    // emits less power at the same intensity.
    photon.power = evalColor(photon) * ((1 - cosHalfCone) * getPhotonMult(photon) * powerScale);
    // These densities must agree with what getEmissionDensity reports.
    setDensities(photon, 1, getConeDensity(), {});
}

void SpotLight::getPhotonDensity(KeloContext& photon, const Vector& toLight, float& out) {
    // Here and outside the cone `out` is left as the caller set it.
    if (!enabled) return;
    // No minus sign as in emitPhotons: toLight points back at the light, so it is compared with
    // +z.
    const Vector axis = normalize0(transforms.at(drawPhotonTime(photon)).m.f[2]);
    if (dot(toLight, axis) >= cosHalfCone) out = getConeDensity();
}

// --- for GPU engines

RTLightData* SpotLight::newRTLightData(OCLData*) {
    return newSpotRecord(*this, colorKeys.at(0), cosHalfCone, cosHalfCone - std::cos(penumbra),
                         {diffuseContribution, specularContribution});
}

} // namespace

KeloPluginDesc& lightSpot() {
    static PluginType<SpotLight> type("LightSpot", 0x77827d1b, {LightInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("LightSpot", "Spot light plugin for Kelo", KUtils::lightSpot)
