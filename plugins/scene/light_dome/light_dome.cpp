// Light from all around, infinitely far: the upper half of its own sky or the whole of it, in one colour or
// with those of an environment texture.

#include "plugins/common/lights/area_light.h"
#include "plugins/common/lights/light_tex_map.h"
#include "plugins/common/lights/shapes.h"

#include <kelo/library.h>
#include <kelo/light_manager.h>

#include <array>

namespace KUtils {

namespace {

// Lights the scene from a sky that is met in two ways: DomeSampler draws directions towards it,
// and rays that leave the scene hit DomePrimitive and get their colour from getSurfaceShade.
// getLightPdf tells for such a ray how densely the sampler draws its direction, so drawSky and
// getArea must agree. Densities are relative to a uniform hemisphere, which makes them 1/2 for a
// plain whole sphere. With a texture, frameBeginHook builds a map of it, and places are drawn,
// looked up and weighed through that map; without one the plain colour serves. Photons start from
// a disc turned towards the scene and choose their direction with drawSky too.
enum RayDistanceMode : int { withoutLimit, asFarAsGIRays, byRayDistance };

class DomeLight;

class DomeSampler final : public PhotoAreaLightSampler {
public:
    DomeSampler() : PhotoAreaLightSampler(false) {}
    float beginAreaSampling(KeloContext&, float& bound) override { return bound = 2; }
    bool sampleArea(KeloContext&, float u, float v, AreaSample&) override;
    float getMaxDistance(KeloContext&) override;

private:
    // The cast holds because DomeLight is the class that names DomeSampler as its sampler.
    DomeLight& dome() const;
};

// The sky as rays meet it: what leaves the scene hits the DomePrimitive.
class DomePrimitive : public InfinitePrimitive {
public:
    explicit DomePrimitive(DomeLight& light) : light(light) {}
    int intersect(RayQuery&) override;

private:
    DomeLight& light;
};

class DomeLight : public WithInterfaces<SampledLight<PhotoAreaLight, DomeSampler>, LightRecord,
                                        InfiniteGeomGenInterface> {
public:
    using WithInterfaces::WithInterfaces;
    void describe(Parameters&);

    void frameBeginHook(KeloRenderer*) override;
    double getUnitsNormalizer(double) override { return spherical ? 2 : 1; }

    int getLightKind() override { return lightKindDome; }
    float getLightPdf(double, const TracePoint&, const Vector& dir) override;
    SurfaceShade getSurfaceShade(KeloContext&) override;
    // With a limit, shadow rays overlook what lies beyond it, while a ray reaches the sky only if
    // it hits nothing at all. Light samples and rays would then give different light.
    bool shinesAsItLooks() const override { return rayDistanceMode == withoutLimit; }
    void compileGeometry(KeloRenderer*) override;

    void emitPhotons(KeloContext&, float powerScale) override;
    void getPhotonDensity(KeloContext&, const Vector& dir, float& out) override;
    void getAreaPhotonProbability(KeloContext&, float& position, float& direction) override;
    void getDistanceLimits(KeloContext& ctx, float& position, float& direction) override {
        getAreaPhotonProbability(ctx, position, direction);
    }
    RTLightData* newRTLightData(OCLData*) override;

    // getDirection and locate map the sky to a square and back: u is the height over the horizon, v the way
    // around.
    Vector getDirection(float u, float v) const;
    std::array<float, 2> locate(const Vector& dir) const;
    // A place of the sky that drawSky has chosen: its direction, the light from there, and 1 / the density of
    // the choice relative to the uniform hemisphere.
    struct Sky {
        Vector dir;
        Color color;
        float area;
    };
    Sky drawSky(float u, float v, const Color& plain, const Color& factor) const;

    TextureInterface* texture = nullptr;
    int useTexture = 0, spherical = 0;
    float targetRadius = 100, emitRadius = 150; // photons start on a disc of targetRadius, emitRadius away
    float rayDistance = 100000;
    int rayDistanceMode = withoutLimit; // how far shadow rays look
    LightTexMap map;
    Vector up; // of the frame: the middle of the upper half

private:
    float getArea(const Vector& dir) const;

    bool oneOfSeveral = false; // the scene has other domes, too
    AreaLightSurface surface{*this};
    // Made while the light itself is still under construction, so the constructor may store the
    // reference but not use it.
    DomePrimitive primitive{*this};
};

void DomeLight::describe(Parameters& table) {
    PhotoAreaLight::describe(table);
    table.add("dome_tex", texture, noDefault,
              "The texture of the sky; its uvw generator turns it, transform does not");
    table.add("use_dome_tex", useTexture, false, "true to use dome_tex in place of the color");
    table.add("tex_resolution", map.resolution, IntDefault(512, 4096), "The texture presampling resolution");
    table.add("dome_targetRadius", targetRadius, 100,
              "Stored only: the radius of the disc that photons start from, in scene units");
    table.add("dome_emitRadius", emitRadius, 150, "Stored only: how far away photons start, in scene units");
    table.add("dome_spherical", spherical, false,
              "true for light from all around, false for the upper half only");
    table.add("tex_adaptive", map.adaptivity, 1,
              "How much more samples go to the bright parts of the texture (0 to 1)");
    table.add("dome_rayDistance", rayDistance, 100000,
              "How far shadow rays look with dome_rayDistanceMode 2, in scene units");
    table.add("dome_rayDistanceMode", rayDistanceMode, int(withoutLimit),
              "How far shadow rays look: 0 without limit, 1 as far as GI rays, 2 dome_rayDistance");
}

void DomeLight::frameBeginHook(KeloRenderer* renderer) {
    up = normalize0(transform.m.f[2]);
    // Each place of the map is evaluated as a ray in its direction that has hit nothing, so the
    // texture answers as it would for a ray that leaves the scene. Without a texture in use, build
    // is not called at all.
    const bool built = useTexture && texture && map.build(renderer, [&](KeloContext& ctx, float u, float v) {
        ctx.clear();
        ctx.setRay(0, 0, {{}, getDirection(u, v)}, 0, 0, 0, unlimited, nullptr, Color::white());
        ctx.setRayResult(hitNothing, nullptr);
        return texture->getTexColor(ctx).color;
    });
    // Also drops the map of an earlier frame, since the other methods ask isBuilt to choose
    // between texture and plain colour.
    if (!built) return map.clear();
    // The mean stands for the whole sky where a single colour is needed, as in newRTLightData.
    // Every motion key gets it, so a colour that changes over time has no effect here.
    color = Color(map.getAverage());
    for (Color& key : colorKeys) key = color;
}

Vector DomeLight::getDirection(float u, float v) const {
    // Equal steps of height cover equal areas of a sphere, so evenly drawn u and v give evenly
    // spread directions. For the whole sky u = 0.25 becomes the height -0.5, for the upper half it
    // stays 0.25.
    return normalize0(transform.m * getDirectionAboutZ(spherical ? 2 * u - 1 : u, v));
}

std::array<float, 2> DomeLight::locate(const Vector& dir) const {
    const Vector local = normalize0(inverseTransform.m * dir);
    // Gives -0.5 to 0.5 of a full turn. The negative half is moved up by 1 in the next line, so
    // that -0.25 becomes 0.75 and v fits the range that getDirection takes.
    const float turn = std::atan2(local.y, local.x) / (2 * pi);
    return {spherical ? std::clamp((local.z + 1) / 2, 0.0f, 1.0f) : local.z, turn < 0 ? turn + 1 : turn};
}

// --- light samples

DomeLight& DomeSampler::dome() const { return static_cast<DomeLight&>(*light); }

DomeLight::Sky DomeLight::drawSky(float u, float v, const Color& plain, const Color& factor) const {
    const float all = spherical ? 2 : 1;
    // Here u and v go straight to a direction. The plain colour must come complete, as factor is
    // applied to the texels alone.
    if (!map.isBuilt()) return {getDirection(u, v), plain, all};
    const LightTexMap::Texel texel = map.sample(u, v);
    // sample has moved the place towards bright texels; the texel's area is 1 / the density of
    // that choice. On a whole sky an area of 0.1 gives 2 * 0.1 = 0.2.
    return {getDirection(texel.u, texel.v), texel.color * factor, all * texel.area};
}

bool DomeSampler::sampleArea(KeloContext& ctx, float u, float v, AreaSample& sample) {
    const DomeLight::Sky sky =
        dome().drawSky(u, v, color, light->getLevel(ctx) * light->unitFactorKeys.at(ctx.time));
    // The sky is infinitely far, so the segment to it has no length of its own and is just the
    // direction.
    sample.segment = sample.direction = sky.dir;
    // Dividing by the density makes up for drawing bright places more often. With an area of 0.2
    // the colour counts 0.2 times and the density below is 5.
    sample.color = sky.color * sky.area;
    sample.pdf = sky.area > 1e-12f ? 1 / sky.area : unlimited;
    // Directions below the surface are drawn as well, since drawSky does not know the surface;
    // they are turned down here.
    return light->isAboveSurface(ctx, sky.dir);
}

float DomeSampler::getMaxDistance(KeloContext& ctx) {
    const auto& gi = ctx.renderer->getSequenceData()->gi;
    // If GI rays have no limit in force, this falls through to the next line, which gives
    // unlimited for this mode.
    if (dome().rayDistanceMode == asFarAsGIRays && gi.ray_distance_on) return gi.ray_distance;
    return dome().rayDistanceMode == byRayDistance ? dome().rayDistance : unlimited;
}

// --- rays that leave the scene

// 1 / the density of this light's samples in direction dir, relative to the uniform hemisphere.
float DomeLight::getArea(const Vector& dir) const {
    const float all = spherical ? 2 : 1;
    if (!map.isBuilt()) return all;
    const auto [u, v] = locate(dir);
    // Must be the same product as in drawSky, or light samples and rays that reach the sky would
    // be weighed by different densities.
    return all * map.lookup(u, v).area;
}

float DomeLight::getLightPdf(double, const TracePoint&, const Vector& dir) {
    const float area = getArea(dir);
    // Time and place do not matter for an infinitely far sky. The threshold is that of sampleArea,
    // so both report the same density for tiny areas.
    return area > 1e-12f ? 1 / area : unlimited;
}

SurfaceShade DomeLight::getSurfaceShade(KeloContext& ctx) {
    // Of several domes, GI and reflection rays collect the light of all: they pass this one, but then no
    // longer see the environment.
    const bool addsToOthers = oneOfSeveral && ctx.rayFlags & (rayGI | rayReflection);
    if (addsToOthers) ctx.rayFlags &= ~rayEnvironment;
    const Color transparency(addsToOthers ? 1.0f : 0.0f);
    if (!map.isBuilt()) return {evalColor(ctx), transparency};
    const auto [u, v] = locate(ctx.rayDir);
    // What is seen sharply shows no texels.
    const Color texel = ctx.isBlurred() ? map.lookup(u, v).color : texture->getTexColor(ctx).color;
    // The same two factors as in sampleArea: the sky is then as bright to rays as to light
    // samples.
    return {texel * getLevel(ctx) * unitFactorKeys.at(ctx.time), transparency};
}

void DomeLight::compileGeometry(KeloRenderer* renderer) {
    // Without its primitive the dome cannot be hit, so a disabled one stays unseen.
    if (!enabled) return;
    auto* scene = queryInterface<LightListInterface>(renderer->getSequenceData()->lightManager);
    // The kind must be tested before the cast, which is valid only as long as no other class
    // reports lightKindDome.
    const auto isOtherDome = [&](LightInterface* other) {
        return other != this && other->getLightKind() == lightKindDome &&
               static_cast<DomeLight*>(other)->enabled;
    };
    oneOfSeveral = scene && std::ranges::any_of(*scene->getLightList(), isOtherDome);
    RayServerInterface& server = *renderer->getSequenceData()->rayServer;
    // A new ID with each call: the order in which the domes are added decides their order in
    // intersect.
    server.addInfinitePrimitive(&primitive, &surface, server.newRayID());
}

int DomePrimitive::intersect(RayQuery& ray) {
    // The dome lies behind everything: a ray that has hit something or that ends somewhere cannot
    // reach it.
    if (ray.hitPrimitive || ray.maxDistance < infinitelyFar) return 0;
    if (!light.spherical && dot(Vector(ray.direction), light.up) < 0) return 0;
    // A ray that has passed a dome can only hit those that were added after it, which have higher ids.
    if (ray.minDistance >= infinitelyFar && ray.skipFaceId >= id) return 0;
    // A shadow ray that hit the dome would find the light blocked by its own sky. Without a
    // context there are no flags to ask, and the dome counts as hit.
    if (ray.context && (ray.context->rayFlags & rayShadow || !light.isSeenBy(*ray.context))) return 0;
    ray.hitPrimitive = this;
    ray.hitFaceId = id;
    std::fill_n(ray.hitBary, 3, 0.0f);
    return 1;
}

// --- photons, from a disc that faces the scene

void DomeLight::emitPhotons(KeloContext& photon, float powerScale) {
    const float u = photon.getDMCValue(), v = photon.getDMCValue();
    // The root spreads the starts evenly: a quarter of the disc's area lies within half its
    // radius, and 0.25 gives just that half.
    const float r = targetRadius * std::sqrt(photon.getDMCValue()), phi = 2 * pi * photon.getDMCValue();
    const float time = drawPhotonTime(photon);
    const Color level = getLevel(photon);
    // The colour keys take the level alone; the texels, raw from the map, take the unit factor as
    // well.
    const Sky sky = drawSky(u, v, colorKeys.at(time) * level, level * unitFactorKeys.at(time));
    const auto [x, y] = makeOrthonormalBasis(sky.dir);
    // The disc lies across the direction, is centred on the light's position and is moved
    // emitRadius towards the sky. From there the photon flies back through the scene.
    emit(photon, transform.offs + x * (r * std::cos(phi)) + y * (r * std::sin(phi)) + sky.dir * emitRadius,
         -sky.dir, time);
    // The power grows with the square of targetRadius, as a larger disc catches more light, and
    // with the area, which is 1 / the density of the direction.
    photon.power = sky.color * (sky.area * targetRadius * targetRadius * getPhotonMult(photon) * powerScale);
    float density;
    getPhotonDensity(photon, -sky.dir, density);
    setDensities(photon, 1, density, -sky.dir);
}

void DomeLight::getPhotonDensity(KeloContext& ctx, const Vector& dir, float& out) {
    const Vector fromCentre(ctx.hitPoint - transform.offs);
    const float disc = pi * targetRadius * targetRadius;
    // For a dir of length 1, the cross product's length is the distance of the photon's line from
    // the centre. Lines that miss the disc get 0; the factor 1.0001 keeps photons from the very
    // rim, so with a radius of 100 the limit is 100.01. The sky is looked up against dir, where
    // the photon came from.
    out = cross(fromCentre, dir).length() > targetRadius * 1.0001f
              ? 0
              : 1 / (disc * std::max(getArea(-dir), 1e-18f));
}

void DomeLight::getAreaPhotonProbability(KeloContext& ctx, float& position, float& direction) {
    getPhotonDensity(ctx, -ctx.rayDir, direction);
    if (!spherical && dot(ctx.rayDir, up) < 0) direction = 0;
    // The density of the start is already part of direction, so position only says whether such a
    // photon can exist: 1 or 0.
    position = direction > 0;
}

// --- for GPU engines

RTLightData* DomeLight::newRTLightData(OCLData*) {
    if (!enabled) return nullptr;
    const Vector at(transform.offs);
    // The map's place is counted in floats from the start of the record, as its texels follow
    // directly behind.
    DomeRecord record{.type = domeRecord,
                      .place = {at.x, at.y, at.z},
                      .color = {color.r, color.g, color.b},
                      .one = 1,
                      .shadowBias = shadowBias,
                      .adaptivity = map.adaptivity,
                      .map = sizeof(DomeRecord) / sizeof(float),
                      .mapMult = intensityMultiplier,
                      .spherical = float(spherical),
                      .axes = {},
                      .hasMap = float(map.isBuilt()),
                      .switches = {float(affectDiffuse), float(affectSpecular), float(affectReflections)},
                      .invisible = float(invisible),
                      .diffuse = diffuseContribution,
                      .specular = specularContribution};
    for (int i = 0; i < 3; i++) std::copy_n(&transform.m.f[i].x, 3, record.axes + 3 * i);
    // These six numbers go out where no map is built. Otherwise they must be cleared first,
    // because write adds to what is there.
    std::vector<float> texels{0, -1, -1, -1, -1, map.adaptivity};
    if (map.isBuilt()) {
        texels.clear();
        map.write(texels);
    }
    return newRecord(record, texels);
}

} // namespace

KeloPluginDesc& lightDome() {
    static PluginType<DomeLight> type("LightDome", 0x77928c00, {LightInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("LightDome", "Dome light plugin for Kelo", KUtils::lightDome)
