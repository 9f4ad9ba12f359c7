// A rectangle that shines along the negative z axis of its placement, evenly or in a narrow lobe, plain or
// with the colours of a texture. As a portal it lets in the light that comes from behind it.

#include "plugins/common/lights/area_light.h"
#include "plugins/common/lights/light_tex_map.h"
#include "plugins/scene/light_rectangle/rectangle.h"
#include "plugins/scene/light_rectangle/rectangle_surface.h"

#include <kelo/library.h>

#include <cstring>

namespace KUtils {

namespace {

// How the light narrows around the rectangle's normal: as a power of the cosine. The narrower the lobe, the
// more samples are drawn along it instead of over the rectangle.
struct Lobe {
    float share = 0;    // 0: no lobe, 1: all light goes along the normal
    float exponent = 0; // of the cosine

    static Lobe fromParam(float directional) {
        // At this angle half the light is left.
        const double angle = (1 - std::max(0.0, double(directional))) * 1.0471976;
        // The angle runs from 60 degrees at 0 to 0 degrees at 1.
        const double cosine = std::cos(angle);
        // A cosine of 1 has the logarithm 0, by which the next step would divide. Such a light
        // becomes a ray, with all light along the normal.
        if (directional > 0.999999f || cosine >= 1) return {1, unlimited};
        // Solves cosine^n = 0.5. At directional 0 the cosine is 0.5 and n is 1, the plain
        // rectangle; at 0.5 the cosine is 0.866 and n about 4.8.
        const double n = std::log(0.5) / std::log(cosine);
        // One power of the cosine belongs to the rectangle itself, so the lobe has the exponent n
        // - 1. An n of 4.8 gives a share of 0.79 and an exponent of 3.8. The limits at 0 catch an
        // n that rounding leaves just below 1.
        return {float(std::max(0.0, (n - 1) / n)), float(std::max(0.0, n - 1))};
    }
    bool isRay() const { return share > 0.999999f; }
    float at(float cosine) const {
        // The density relative to a uniform hemisphere; the factor makes its mean over the
        // hemisphere 1. A ray has no finite density and returns 0, so callers that need it ask
        // isRay first.
        return isRay() ? 0 : (exponent + 1) * std::pow(std::abs(cosine), exponent);
    }
};

class RectangleLight;

// Draws places on the rectangle for one shaded point. beginAreaSampling sets shape, view, axis and
// solidAngle for that point, and sampleArea and its helpers rely on them, so it has to run first
// for each point.
class RectSampler final : public PhotoAreaLightSampler {
public:
    RectSampler() : PhotoAreaLightSampler(true) {}
    float beginAreaSampling(KeloContext&, float& bound) override;
    bool sampleArea(KeloContext&, float u, float v, AreaSample&) override;

private:
    RectangleLight& rectangle() const;
    bool sampleShape(KeloContext&, float u, float v, AreaSample&);
    Vector drawLobe(float u, float v) const;
    void weigh(float coverage, AreaSample&);

    const Rectangle* shape = nullptr;
    Rectangle moved; // holds `shape` where the light moves
    RectangleView view;
    Vector axis;          // the normal that points from the shaded side to the light
    float solidAngle = 0; // set unless the light weighsByPlace
};

class RectangleLight : public WithInterfaces<SampledLight<PhotoAreaLight, RectSampler>, LightRecord,
                                             KeloToonInterface, InfiniteGeomGenInterface> {
public:
    using WithInterfaces::WithInterfaces;
    void describe(Parameters&);

    void frameBeginHook(KeloRenderer*) override;
    double getUnitsNormalizer(double time) override;

    int getLightKind() override { return lightKindArea; }
    float getLightPdf(double time, const TracePoint& from, const Vector& dir) override;
    SurfaceShade getSurfaceShade(KeloContext&) override;
    Vector getNormal(double time) const override { return shapes.at(time).normal; }
    // getSurfaceShade gives the same brightness from every side and at every distance. noDecay, a
    // lobe or dimming at a slant change what light samples bring, so rays that meet the light
    // would then see something else.
    bool shinesAsItLooks() const override { return !noDecay && lobe.share == 0 && ignoreLightNormals; }
    std::optional<LightBounds> getBounds() override;
    // Surfaces may answer otherwise to light samples than to glossy rays that meet the light, or send no such
    // rays: then the densities that weigh both show in the picture. So a near light is weighed as if all
    // directions to it were drawn alike, and only others by the density of each place.
    bool weighsByPlace(const RectangleView& view) const {
        constexpr float farRadii = 2;
        // With farRadii at 2 the light counts as far once getSize2 is below 0.25. With a map the
        // density differs from texel to texel, so each place is weighed by itself at any distance.
        return map.isBuilt() || (!noDecay && farRadii * farRadii * view.getSize2() < 1);
    }

    void emitPhotons(KeloContext&, float powerScale) override;
    void getDistanceLimits(KeloContext&, float& position, float& direction) override;
    void getPhotonDensity(KeloContext&, const Vector& dir, float& out) override;
    void getAreaPhotonProbability(KeloContext& ctx, float& position, float& direction) override {
        getDistanceLimits(ctx, position, direction);
    }

    void compileGeometry(KeloRenderer* renderer) override {
        if (enabled) surface.compile(renderer);
    }
    RTLightData* newRTLightData(OCLData*) override;
    int getRTBitmapIndex(OCLData*) override;

    float uSize = 1, vSize = 1, directional = 0;
    int ignoreLightNormals = 1;
    TextureInterface* texture = nullptr;
    int useTexture = 0;

    // One key for a light at rest, one for each transform if it moves; set in frameBeginHook.
    MotionKeys<Rectangle> shapes;
    Lobe lobe;
    LightTexMap map; // of the texture's colours; built only if the light uses one

private:
    RectangleSurface surface{*this, shapes};
};

void RectangleLight::describe(Parameters& table) {
    PhotoAreaLight::describe(table, withNoDecay | withLightPortal | withDoubleSided);
    table.add("u_size", uSize, 1, "The u dimension of the light (actually half-width)");
    table.add("v_size", vSize, 1, "The v dimension of the light (actually half-height)");
    table.add("directional", directional, 0,
              "Narrow the spread of the lighting and make the light directional");
    table.add("ignoreLightNormals", ignoreLightNormals, true,
              "false to dim light that leaves the rectangle at a slant");
    table.add("rect_tex", texture, noDefault, "The light texture");
    table.add("use_rect_tex", useTexture, false, "true if the texture should be used");
    table.add("tex_resolution", map.resolution, IntDefault(512, 4096), "The texture presampling resolution");
    table.add("tex_adaptive", map.adaptivity, 1,
              "The adaptivity of the sampling to the texture brightness (0.0 - no adaptivity; 1.0 - full "
              "adaptivity");
}

void RectangleLight::frameBeginHook(KeloRenderer* renderer) {
    lobe = Lobe::fromParam(directional);
    shapes = MotionKeys(Rectangle::place(transform, uSize, vSize));
    if (transforms.moving() && renderer->getSequenceData()->movingGeometry) {
        // Both sizes are sampled at the keys of the transforms, because the loop below pairs them
        // by index.
        const auto us = sampleParam("u_size", uSize, &KeloPluginParameter::getFloat),
                   vs = sampleParam("v_size", vSize, &KeloPluginParameter::getFloat);
        std::vector<Rectangle> keys;
        for (size_t i = 0; i < transforms.size(); i++)
            keys.push_back(Rectangle::place(transforms[i], us[i], vs[i]));
        shapes = MotionKeys(std::move(keys));
    }

    // Comes before the early return, so that a map of an earlier frame does not live on when the
    // texture is switched off.
    map.clear();
    if (!enabled || !useTexture || !texture) return;
    // The texture is evaluated as if a ray had met the light at this place, so it sees the same
    // surface data as when the light is visible.
    const auto evaluate = [&](KeloContext& ctx, float u, float v) {
        surface.setHit(ctx, u, v);
        return texture->getMultipliedColor(ctx).color;
    };
    constexpr int cells = 1024; // pictures in lamps are smaller than those of skies
    // If no map can be built, the light goes on with its plain colour.
    if (!map.build(renderer, evaluate, cells)) return;
    // The texture gives the colours. `color` becomes their mean, for whatever takes the light as a single
    // colour.
    color = Color(map.getAverage());
    for (Color& key : colorKeys) key = color;
}

double RectangleLight::getUnitsNormalizer(double time) {
    // An evenly shining surface of brightness 1 sends out pi times its area. A rectangle of 2 by 3
    // gives 18.8, and twice that if both sides shine.
    return pi * shapes.at(time).area * (doubleSided ? 2 : 1);
}

std::optional<LightBounds> RectangleLight::getBounds() {
    const std::optional<float> peak = getPeakColor();
    // A portal's light is not known beforehand, and light that does not fade or that is bundled in
    // a lobe does not fit the intensity computed below. So none of them gets bounds.
    if (!peak || lightPortal || noDecay || lobe.share > 0) return {};
    LightBounds bounds{.box = {}, .axis = shapes[0].normal, .cosSpread = doubleSided ? -1.0f : 1.0f};
    // The bounds cover all motion keys: the box grows around the corners of each, and the
    // intensity is the highest of all.
    for (const Rectangle& shape : shapes) {
        for (int i = 0; i < 4; i++) bounds.box.add(Vector(shape.corner(i)));
        bounds.intensity = std::max(bounds.intensity, *peak * shape.area / pi);
        // One axis cannot stand for a light that turns, so the spread opens to all directions, a
        // cosine of -1.
        if (shape.normal != bounds.axis) bounds.cosSpread = -1;
    }
    return bounds;
}

// --- light samples

float densityOf(float solidAngle) { return solidAngle > 1e-6f ? 2 * pi / solidAngle : unlimited; }

RectangleLight& RectSampler::rectangle() const { return static_cast<RectangleLight&>(*light); }

float RectSampler::beginAreaSampling(KeloContext& ctx, float& bound) {
    shape = &rectangle().shapes.at(ctx.time, moved);
    const bool behind = dot(Vector(ctx.hitPoint - shape->centre), shape->normal) < 0;
    if (behind && !light->shinesBack()) return 0;
    const Vector toCentre(shape->centre - origin);
    // If the whole rectangle lies below the horizon of the surface, there is nothing to draw.
    // Points without orientation have no horizon.
    if (!ctx.isUnoriented() && shape->isBelow(light->getHorizon(ctx), toCentre)) return 0;
    view = RectangleView(*shape, toCentre, rectangle().map.isBuilt());
    const float share = view.getCoverage() / pi;
    // Written this way, the test turns down NaN as well as 0.
    if (!(share > 0)) return 0;
    // In front of the light the normal points to the shaded side and has to be reversed; behind it
    // the normal already leads to the light.
    axis = behind ? shape->normal : -shape->normal;
    middle = view.getMiddle();

    const bool byPlace = rectangle().weighsByPlace(view);
    // 0 tells weigh to use the coverage of each place. A light that is not weighed by place needs
    // a solid angle above 0, because weigh may divide by it; the next line sees to that.
    solidAngle = byPlace ? 0 : view.getSolidAngle();
    if (!(byPlace || solidAngle > 0)) return 0;
    if (!light->noDecay) {
        const float spread = std::min(2.0f, 2 * view.getSize2());
        // The bound must not fall below the light's own share. With a getSize2 of 0.25 the spread
        // is 0.5 and its square 0.25.
        bound = std::max(spread * spread, share);
    }
    if (rectangle().lobe.share > 0) {
        // The lobe is strongest where the way to the light is closest to the axis, which is the
        // place of the rectangle nearest to the foot of the perpendicular. If the foot lies
        // outside, clamping moves it to the edge: s = 1.4 becomes 1.
        auto [s, t] = shape->locate(origin);
        const bool before = s > 0 && s < 1 && t > 0 && t < 1;
        const TracePoint nearest = shape->at(std::clamp(s, 0.0f, 1.0f), std::clamp(t, 0.0f, 1.0f));
        const float cosine = before ? 1 : dot(normalize0(Vector(nearest - origin)), axis);
        // A point right before a ray light can get unlimited light. Beside it, at returns 0 for a
        // ray, and the bound becomes 0.
        bound *= before && rectangle().lobe.isRay() ? unlimited : rectangle().lobe.at(cosine);
    }
    return light->noDecay ? 1 : share;
}

bool RectSampler::sampleArea(KeloContext& ctx, float u, float v, AreaSample& sample) {
    // Places drawn along a lobe or by a map need the longer way. A plain light draws over its
    // whole shape.
    if (rectangle().lobe.share > 0 || rectangle().map.isBuilt()) return sampleShape(ctx, u, v, sample);
    const auto [way, nearness, coverage] = view.draw(u, v);
    if (!pointAt(way, nearness, ctx, sample)) return false;
    sample.color = color;
    if (!rectangle().ignoreLightNormals) sample.color *= std::abs(dot(sample.direction, shape->normal));
    weigh(coverage, sample);
    return weight > 0;
}

// For a light without a texture. With noDecay the light is the mean over the solid angle.
void RectSampler::weigh(float coverage, AreaSample& sample) {
    // For a near light this density is the same in all directions, for a far one it depends on the
    // place. It is relative to a uniform hemisphere: a solid angle of 0.1 gives 2 pi / 0.1 = 63.
    sample.pdf = densityOf(solidAngle > 0 ? solidAngle : coverage);
    weight = coverage / (light->noDecay ? solidAngle : pi);
}

// The same for a light with a texture or a lobe. With a lobe it draws the place in one of two ways: along the
// lobe, or over the surface. The densities of both ways weigh the sample, so that together they give the
// light once.
bool RectSampler::sampleShape(KeloContext& ctx, float u, float v, AreaSample& sample) {
    const Lobe& lobe = rectangle().lobe;
    const LightTexMap& map = rectangle().map;
    // At most half the samples follow the lobe, even for a ray. The other way always keeps at
    // least half, so 1 - lobeShare is never near 0.
    const float lobeShare = lobe.share / 2;
    const bool alongLobe = u < lobeShare;
    // Without a map these values stay: the plain colour and an area of 1, which changes nothing in
    // the products below.
    LightTexMap::Texel texel{0, 0, color, 1};
    RectangleView::Place place;
    if (alongLobe) {
        // u has chosen the way and is stretched to serve again: with a lobeShare of 0.4, u = 0.1
        // becomes 0.25.
        const auto met = shape->intersect(origin, drawLobe(u / lobeShare, v));
        // A direction of the lobe may pass beside the rectangle. It counts as a sample without
        // light, since the densities include such directions.
        if (!met) return false;
        const auto [s, t] = *met;
        const Vector way(shape->at(s, t) - origin);
        place = {way, 1 / way.length(), view.getCoverage(way)};
        if (map.isBuilt()) texel = map.lookup(s, t);
    } else {
        // The same for the rest of the range: with a lobeShare of 0.4, u = 0.7 becomes 0.5.
        u = (u - lobeShare) / (1 - lobeShare);
        if (map.isBuilt()) {
            texel = map.sample(u, v);
            u = texel.u;
            v = texel.v;
        }
        place = view.draw(u, v);
    }
    if (!pointAt(place.way, place.nearness, ctx, sample)) return false;

    sample.color = texel.color;
    // The texels come raw from the map and still need the level and the unit factor.
    if (map.isBuilt()) sample.color *= light->getLevel(ctx) * light->unitFactorKeys.at(ctx.time);
    // Makes up for drawing bright texels more often. A place found along the lobe was not chosen
    // by the map, so nothing needs making up there.
    if (!alongLobe) sample.color *= texel.area;
    const float cosine = std::abs(dot(sample.direction, shape->normal));
    if (!rectangle().ignoreLightNormals) sample.color *= cosine;

    if (map.isBuilt()) {
        sample.pdf = densityOf(place.coverage * texel.area);
        weight = light->noDecay ? 1 : place.coverage / pi;
    } else {
        weigh(place.coverage, sample);
    }
    if (lobeShare > 0) {
        const double intensity = lobe.isRay() ? unlimited : lobe.at(cosine);
        // Each density counts with the share of samples that go its way. With a lobeShare of 0.4,
        // a surface density of 2 and a lobe density of 5, they are 1.2 and 2.
        const double bySurface = (1 - lobeShare) * sample.pdf, byLobe = lobeShare * intensity;
        const double sum = bySurface * bySurface + byLobe * byLobe;
        // The squares decide how much each way contributes: 1.2 and 2 give 1.44 / 5.44 = 0.26 and
        // 4 / 5.44 = 0.74, which add up to 1. Dividing by the share of samples makes up for those
        // that went the other way. For a ray the surface way gets 0, as a place drawn there
        // practically never lies exactly on the axis.
        if (alongLobe)
            weight = float(2 / lobeShare * byLobe * byLobe / sum);
        else
            weight *= lobe.isRay() ? 0 : float(intensity / (1 - lobeShare) * bySurface * bySurface / sum);
        sample.pdf = float(std::min<double>(bySurface + byLobe, unlimited));
    }
    return weight > 0;
}

Vector RectSampler::drawLobe(float u, float v) const {
    const Lobe& lobe = rectangle().lobe;
    if (lobe.isRay()) return axis;
    // Turns an even u into a cosine spread like the density of Lobe::at. With exponent 3, u =
    // 0.0625 gives 0.0625^(1/4) = 0.5.
    return shape->lean(axis, std::pow(u, 1 / (lobe.exponent + 1)), v);
}

// --- rays that meet the light

float RectangleLight::getLightPdf(double time, const TracePoint& from, const Vector& dir) {
    const Rectangle shape = shapes.at(time);
    const Vector toCentre(shape.centre - from);
    // Stretches dir until it ends in the plane of the rectangle. If the centre is 10 away along
    // the normal and dir covers 0.5 of that per unit, the factor is 20. The ray must not run
    // parallel to the plane, or this divides by 0.
    const Vector way = dir * (dot(toCentre, shape.normal) / dot(dir, shape.normal));
    const RectangleView view(shape, toCentre, map.isBuilt());
    // The same choice as in beginAreaSampling. Both must ask weighsByPlace, so that a ray gets the
    // density with which the sampler would have drawn its direction.
    float coverage = weighsByPlace(view) ? view.getCoverage(way) : view.getSolidAngle();
    if (map.isBuilt()) {
        const auto [s, t] = shape.locate(from + way);
        coverage *= map.lookup(s, t).area;
    }
    const float bySurface = densityOf(coverage), cosine = std::abs(dot(dir, shape.normal));
    // Mixed in the ratio in which sampleShape splits its samples, half the lobe's share along the
    // lobe.
    return lobe.share > 0 ? mix(bySurface, lobe.at(cosine), lobe.share / 2) : bySurface;
}

SurfaceShade RectangleLight::getSurfaceShade(KeloContext& ctx) {
    if (!map.isBuilt()) return {evalColor(ctx), Color()};
    const AColor texel = texture->getMultipliedColor(ctx);
    Color emitted = texel.color;
    if (ctx.isBlurred()) { // what is seen sharply shows no texels
        const auto [s, t] = shapes.at(ctx.time).locate(ctx.hitPoint);
        emitted = map.lookup(s, t).color;
    }
    // Where the picture has an alpha below 1 the light lets the ray through: an alpha of 0.3
    // leaves a transparency of 0.7.
    return {emitted * getLevel(ctx) * unitFactorKeys.at(ctx.time),
            Color(std::clamp(1 - texel.alpha, 0.0f, 1.0f))};
}

// --- photons

void RectangleLight::getPhotonDensity(KeloContext& ctx, const Vector& dir, float& out) {
    const float cosine = dot(dir, shapes.at(ctx.time).normal);
    // Twice the cosine is the density of cosine-spread directions relative to a uniform
    // hemisphere. A light with one side sends nothing backwards.
    out = doubleSided || cosine >= 0 ? 2 * std::abs(cosine) : 0;
    if (lobe.share > 0) out = mix(out, lobe.at(cosine), lobe.share / 2);
    // Half the photons go to each side, so each direction is half as dense.
    if (doubleSided) out /= 2;
}

void RectangleLight::getDistanceLimits(KeloContext& ctx, float& position, float& direction) {
    const Rectangle shape = shapes.at(ctx.time);
    position = 1 / shape.area;
    if (map.isBuilt()) {
        const auto [s, t] = shape.locate(ctx.hitPoint);
        const float area = map.lookup(s, t).area;
        // The map draws bright texels more often, and their area is smaller by as much. A light of
        // area 4 has a density of 0.25, and 2.5 at a texel with an area of 0.1.
        position = area > 1e-6f ? position / area : unlimited;
    }
    // The ray looks at the light, but the density is asked for the direction in which a photon
    // leaves it.
    getPhotonDensity(ctx, -ctx.rayDir, direction);
}

void RectangleLight::emitPhotons(KeloContext& photon, float powerScale) {
    float weight = powerScale * getPhotonMult(photon);
    float u = photon.getDMCValue(), v = photon.getDMCValue();
    const float time = drawPhotonTime(photon);
    const Rectangle shape = shapes.at(time);
    Color light = colorKeys.at(time);
    if (map.isBuilt()) {
        const LightTexMap::Texel texel = map.sample(u, v);
        u = texel.u;
        v = texel.v;
        // The texel's area makes up for the uneven choice of places.
        light = texel.color * (unitFactorKeys.at(time) * texel.area);
    }
    light *= getLevel(photon);

    float r = photon.getDMCValue();
    const float turn = photon.getDMCValue();
    Vector axis = shape.normal;
    if (doubleSided && !lightPortal) {
        // One random number chooses the side and then serves again: 0.3 takes the back and becomes
        // 0.6, 0.7 stays in front and becomes 0.4.
        if (r < 0.5f) axis = -axis;
        r = r < 0.5f ? 2 * r : 2 * r - 1;
        // Each side gets only half the photons, so each carries double.
        weight *= 2;
    }
    Vector dir = axis;
    if (lobe.isRay()) {
        weight *= 2;
    } else {
        // One power of the cosine more than in drawLobe, for the slant of the surface. Without a
        // lobe this is the square root, which spreads the photons by the cosine.
        dir = shape.lean(axis, std::pow(r, 1 / (lobe.exponent + 2)), turn);
        // Grows from 1 without a lobe to 2 as the share nears 1, so it joins the ray's 2 without a
        // jump.
        weight *= 2 / (2 - lobe.share);
    }
    const TracePoint from = shape.at(u, v);
    if (lightPortal) {
        // A portal has no light of its own: the photon is first sent backwards to ask the
        // environment what comes in from there, and that colour replaces the one computed above.
        // The second emit then sends it into the scene.
        emit(photon, from, -dir, time);
        photon.renderer->evalEnvironment(photon);
        light = photon.result.color;
    }
    emit(photon, from, dir, time);
    photon.power = light * (weight * shape.area / 4 * 2 / pi);
    float density;
    getPhotonDensity(photon, dir, density);
    setDensities(photon, 1 / shape.area, density, shape.normal);
}

// --- for GPU engines

RTLightData* RectangleLight::newRTLightData(OCLData*) {
    if (!enabled) return nullptr;
    // A portal passes on its own flag alone; the others are dropped.
    const int flags = lightPortal ? rectanglePortal
                                  : invisible * rectangleInvisible | noDecay * rectangleNoDecay |
                                        doubleSided * rectangleDoubleSided;
    constexpr size_t recordSize = sizeof(RectangleRecord) / sizeof(float),
                     shapeSize = sizeof(RectangleShape) / sizeof(float);
    const size_t nodes = size_t(std::max(1, timeSampleCount - 1));
    const bool textured = map.isBuilt() && !lightPortal;
    const Rectangle rectangle = shapes.at(0);
    // The map's place is counted in floats from the start of the record: behind it come the nodes,
    // then this shape, then the texels. -1 stands for no map.
    const RectangleShape shape{
        .map = textured ? float(recordSize + nodes + shapeSize) : -1,
        .size = {rectangle.u.length(), rectangle.v.length()},
        .mapMult = intensityMultiplier,
        .bitmap = -1,
        .switches = {float(affectDiffuse), float(affectSpecular), float(affectReflections)},
        .diffuse = diffuseContribution,
        .specular = specularContribution};
    // Starts as zeros; the shape is copied behind the nodes, which stay 0. write then adds the
    // texels at the end, so it must follow the copy for the map's place to be right.
    std::vector<float> more(nodes + shapeSize);
    std::memcpy(&more[nodes], &shape, sizeof shape);
    if (textured) map.write(more);
    more.resize(more.size() + 2);
    const Vector at(transform.offs);
    const RectangleRecord record{.type = rectangleRecord,
                                 .nodes = recordSize - 1,
                                 .place = {at.x, at.y, at.z},
                                 .color = {color.r, color.g, color.b},
                                 .shadowBias = shadowBias,
                                 .one = 1,
                                 .flags = float(flags),
                                 .stepCount = float(timeSampleCount)};
    return newRecord(record, more);
}

int RectangleLight::getRTBitmapIndex(OCLData* data) {
    // Without a texture or without data there is nothing to ask, and the result is -1.
    auto* described = texture && data ? queryInterface<RTTexInterface>(texture->getPlugin()) : nullptr;
    if (!described) return -1;
    ShaderSource source;
    described->writeSource("color", "tempOutParam", "MaterialDescriptor", source, *data);
    int index = -1;
    // Searches the generated source for the first "bitmap " that a number follows. If none
    // follows, the search goes on one character later; if none is found, index stays -1.
    for (const char* text = source.getText(); text && (text = std::strstr(text, "bitmap ")); text++)
        if (std::sscanf(text, "bitmap %i", &index) == 1) break;
    return std::max(index, -1); // negative numbers are operations (operation_codes.h), not bitmaps
}

} // namespace

KeloPluginDesc& lightRectangle() {
    static PluginType<RectangleLight> type("LightRectangle", 0x77838e80, {LightInterface::ID});
    return type;
}

} // namespace KUtils

KELO_PLUGIN_LIBRARY("LightRectangle", "Rectangle light plugin for Kelo", KUtils::lightRectangle)
