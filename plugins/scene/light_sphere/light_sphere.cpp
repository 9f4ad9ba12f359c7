// A ball that shines evenly. A point samples the cone of directions in which it sees the ball.

#include "plugins/common/lights/shapes.h"
#include "plugins/scene/light_sphere/sphere_surface.h"

#include <kelo/library.h>

namespace KUtils {

namespace {

// The share of the hemisphere over a point that a ball covers: 1 - the cosine at the ball's rim, in a form
// that stays exact for far balls. For a point inside the ball it is 1.
double getCoverage(double radius, double distance) {
    // The negated test also catches a point exactly on the ball and a NaN distance, and keeps the
    // root below from a negative argument.
    if (!(distance > radius)) return 1;
    const double sin2 = radius * radius / (distance * distance);
    // Radius 3 at distance 5: sin2 is 0.36, the cosine is 0.8, and 0.36 / 1.8 gives 0.2.
    return sin2 / (1 + std::sqrt(1 - sin2));
}

float densityOf(double coverage) { return coverage > 1e-6 ? float(1 / coverage) : unlimited; }

// Keeps what one shaded point knows about the ball. beginAreaSampling() fills the fields and
// sampleArea() relies on them, so samples may be drawn only after a begin that did not return 0.
class SphereSampler final : public PhotoAreaLightSampler {
public:
    SphereSampler() : PhotoAreaLightSampler(true) {}
    float beginAreaSampling(KeloContext&, float& bound) override;
    bool sampleArea(KeloContext&, float u, float v, AreaSample&) override;

private:
    Ball ball;
    double distance = 0, coverage = 0;
    Matrix frame; // its z axis points at the ball's centre
};

class SphereLight : public WithInterfaces<SampledLight<PhotoAreaLight, SphereSampler>, LightRecord,
                                          InfiniteGeomGenInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        PhotoAreaLight::describe(table, withNoDecay);
        table.add("radius", radius, 1, "The radius of the light");
        table.add("sphere_segments", segments, 20,
                  "Into how many segments the sphere is cut that the camera sees");
    }

    void frameBeginHook(KeloRenderer*) override;
    // A diffuse surface of radiance 1 gives off pi times its area.
    double getUnitsNormalizer(double time) override { return pi * getArea(time); }

    int getLightKind() override { return lightKindArea; }
    float getLightPdf(double time, const TracePoint& from, const Vector&) override {
        const Ball ball = balls.at(time);
        // Must stay the same formula as the pdf in sampleArea(), so that both ways of finding the
        // light are weighted alike. The direction is ignored: the value holds inside the cone.
        return densityOf(getCoverage(ball.radius, (ball.centre - from).length()));
    }
    SurfaceShade getSurfaceShade(KeloContext& ctx) override { return {evalColor(ctx), Color()}; }
    // Rays meet triangles, which are smaller than the ball, and the light's samples are better than any
    // diffuse ray: so these leave the light to the samples.
    bool shinesAsItLooks() const override { return false; }
    std::optional<LightBounds> getBounds() override;

    void compileGeometry(KeloRenderer* renderer) override {
        if (enabled) surface.compile(renderer, balls, segments);
    }
    void clearGeometry(KeloRenderer*) override { surface.clear(); }

    void emitPhotons(KeloContext&, float powerScale) override;
    void getPhotonDensity(KeloContext&, const Vector& dir, float& out) override;
    void getDistanceLimits(KeloContext&, float& position, float& direction) override;
    void getAreaPhotonProbability(KeloContext& ctx, float& position, float& direction) override {
        getDistanceLimits(ctx, position, direction);
    }

    RTLightData* newRTLightData(OCLData*) override;

    // In world space, with one key for a ball at rest. frameBeginHook() refills it; the surface,
    // the bounds, the samples and the photons all read it, so the hook has to come first in a
    // frame.
    MotionKeys<Ball> balls;

private:
    float getArea(double time) const {
        const float r = balls.at(time).radius;
        return 4 * pi * r * r;
    }

    float radius = 1;
    int segments = 20;
    SphereSurface surface{*this};
};

void SphereLight::frameBeginHook(KeloRenderer* renderer) {
    // Only the offset of the transform counts, so scaling the light leaves its radius alone. A
    // negative radius acts like a positive one. This single key stays if nothing moves.
    balls = MotionKeys(Ball{transform.offs, std::abs(radius)});
    if (!transforms.moving() || !renderer->getSequenceData()->movingGeometry) return;
    const MotionKeys<float> radii = sampleParam("radius", radius, &KeloPluginParameter::getFloat);
    std::vector<Ball> keys;
    // The radii are read by the index of the transforms, so both need keys at the same times.
    for (size_t i = 0; i < transforms.size(); i++) keys.push_back({transforms[i].offs, std::abs(radii[i])});
    balls = MotionKeys(std::move(keys));
}

std::optional<LightBounds> SphereLight::getBounds() {
    const std::optional<float> peak = getPeakColor();
    // Without decay the light does not fall off with the squared distance, so an intensity cannot
    // bound it.
    if (!peak || noDecay) return {};
    LightBounds bounds;
    for (const auto& [centre, r] : balls) {
        bounds.box.add(Vector(centre) - Vector(r, r, r));
        bounds.box.add(Vector(centre) + Vector(r, r, r));
        // The largest key decides: a peak of 5 with radii 1 and 2 gives 5 and 20, and 20 stays.
        // This matches the bound of the sampler, as twice the coverage nears r * r / distance² for
        // far balls.
        bounds.intensity = std::max(bounds.intensity, *peak * r * r);
    }
    return bounds;
}

// --- light samples

float SphereSampler::beginAreaSampling(KeloContext& ctx, float& bound) {
    ball = static_cast<SphereLight*>(light)->balls.at(ctx.time);
    const TracePoint toCentre = ball.centre - origin;
    distance = toCentre.length();
    // At the very centre there is no direction to build the frame around. Both early returns leave
    // `bound` untouched.
    if (!(distance > 0)) return 0;
    // The centre lies at least a radius below the horizon, so no part of the ball rises above it.
    if (!ctx.isUnoriented() && dot(Vector(toCentre), light->getHorizon(ctx)) <= -ball.radius) return 0;
    coverage = getCoverage(ball.radius, distance);
    middle = Vector(toCentre * (1 / distance));
    const auto [x, y] = makeQuickBasis(middle);
    frame = {x, y, middle};
    return bound = light->noDecay ? 1 : float(2 * coverage);
}

bool SphereSampler::sampleArea(KeloContext& ctx, float u, float v, AreaSample& sample) {
    // Even steps of the cosine are even steps of the solid angle. u = 0 gives the rim of the cone,
    // u near 1 its axis: with coverage 0.2, u = 0.5 gives a cosine of 0.9 and sin2 = 0.19.
    const double cosTheta = 1 - coverage * (1 - u), sin2 = (1 - cosTheta) * (1 + cosTheta);
    const auto [cosPhi, sinPhi] = getPointOnCircle(v);
    const auto sinTheta = float(std::sqrt(sin2));
    sample.direction = frame * Vector(sinTheta * cosPhi, sinTheta * sinPhi, float(cosTheta));
    if (!light->isAboveSurface(ctx, sample.direction)) return false;

    const double halfChord2 = double(ball.radius) * ball.radius - distance * distance * sin2;
    // From inside the ball, or where rounding at the rim makes the square negative, the segment is
    // as long as the way to the centre. Otherwise it ends at the nearer crossing: radius 3,
    // distance 5 and sin2 = 0.19 leave 4.25, so the length is 4.5 - 2.06 = 2.44.
    const bool meets = distance > ball.radius && halfChord2 > 0;
    sample.segment = sample.direction * float(meets ? distance * cosTheta - std::sqrt(halfChord2) : distance);
    sample.color = color;
    sample.pdf = densityOf(coverage);
    return true;
}

// --- photons

void SphereLight::emitPhotons(KeloContext& photon, float powerScale) {
    const float time = drawPhotonTime(photon);
    const Ball ball = balls.at(time);
    // An even z gives even places on the sphere, as slices of equal height have equal area. Each
    // statement draws one number, because C++ does not fix the order in which arguments are
    // evaluated.
    const float z = 1 - 2 * photon.getDMCValue();
    const Vector normal = getDirectionAboutZ(z, photon.getDMCValue());
    // The root makes directions as dense as their cosine, which is how a diffuse surface shines.
    const float cosine = std::sqrt(photon.getDMCValue());
    const auto [x, y] = makeOrthonormalBasis(normal);
    const Vector dir = Matrix(x, y, normal) * getDirectionAboutZ(cosine, photon.getDMCValue());
    emit(photon, ball.centre + normal * ball.radius, dir, time);
    photon.power = evalColor(photon) * (2 * ball.radius * ball.radius * getPhotonMult(photon) * powerScale);
    // 2 * cosine is cosine / pi relative to the even hemisphere density 1 / (2 * pi).
    // getDistanceLimits() has to report the same pair.
    setDensities(photon, 1 / getArea(time), 2 * cosine, normal);
}

// ctx is a hit on the sphere, or a photon that starts there.
void SphereLight::getPhotonDensity(KeloContext& ctx, const Vector& dir, float& out) {
    const TracePoint& point = ctx.hasHit() ? ctx.hitPoint : ctx.rayOrigin;
    // The normal comes from the centre, since the triangles that rays hit are flat. The absolute
    // value lets dir point to the ball or away from it; at 60 degrees from the normal the result
    // is 1.
    out = 2 * std::abs(dot(normalize0(Vector(point - balls.at(ctx.time).centre)), dir));
}

void SphereLight::getDistanceLimits(KeloContext& ctx, float& position, float& direction) {
    position = 1 / getArea(ctx.time);
    getPhotonDensity(ctx, ctx.rayDir, direction);
}

// --- for GPU engines

RTLightData* SphereLight::newRTLightData(OCLData*) {
    if (!enabled) return nullptr;
    // Counted in floats, since the steps follow directly after the record.
    constexpr float firstStep = sizeof(SphereRecord) / sizeof(float);
    const auto count = float(balls.size());
    std::vector<float> steps;
    for (const auto& [centre, r] : balls)
        steps.insert(steps.end(), {float(centre.x), float(centre.y), float(centre.z), r});
    // `nodes` in the record points here, past four floats for each ball.
    steps.push_back(count);
    // The new floats are zero, one for each step between keys but at least one. Three keys thus
    // make 12 + 1 + 2 + 5 = 20 floats, one key 4 + 1 + 1 + 5 = 11.
    steps.resize(steps.size() + std::max<size_t>(1, balls.size() - 1));
    steps.insert(steps.end(), {-1, 0, 0, 0, -1}); // neither a texture nor a bitmap
    const SphereRecord record{
        .type = sphereRecord,
        .nodes = firstStep + 4 * count,
        .color = {color.r, color.g, color.b},
        .shadowBias = shadowBias,
        .radius = std::abs(radius),
        .invisible = float(invisible),
        .stepCount = count,
        .firstStep = firstStep,
        .switches = {float(affectDiffuse), float(affectSpecular), float(affectReflections)},
        .diffuse = diffuseContribution,
        .specular = specularContribution};
    return newRecord(record, steps);
}

} // namespace

KeloPluginDesc& lightSphere() {
    static PluginType<SphereLight> type("LightSphere", 0x77928b9c, {LightInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("LightSphere", "Sphere light plugin for Kelo", KUtils::lightSphere)
