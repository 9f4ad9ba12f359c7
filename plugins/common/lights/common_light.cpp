/*
 * Turns the parameters that lights share into state for one frame, and answers from it while
 * points are shaded and photons are sent. describe ties the scene's parameters to fields, and
 * frameBegin derives the flags, the exposure, the cached inverse and the motion keys from them.
 * The queries at a point read that state, so frameBegin must have run before them. mayShow decides
 * there whether the light is worth its samples, with the help of getSampleFlags. LightRecord packs
 * the same motion keys into a block of floats for GPU engines, which deleteRTLightData frees.
 */
#include "plugins/common/lights/common_light.h"

#include "sdk/sampling/shutter.h"

#include <kelo/engine.h>
#include <kelo/material.h>

namespace KUtils {

namespace {

// The inverse of a light's transform; zeros where the light is flattened to a plane.
TraceTransform inverse0(const TraceTransform& t) {
    // A point p goes to t.m * p + t.offs, so the way back is m * p - m * t.offs. With a scale of 2
    // and an offset of 6, p = 1 goes to 8, and 0.5 * 8 - 3 gives 1 again.
    const Matrix m = KUtils::inverse0(t.m);
    return {m, -(m * t.offs)};
}

void append(std::vector<float>& data, const Vector& v) { data.insert(data.end(), {v.x, v.y, v.z}); }

// Compares what the surface makes of white light in all with its diffuse part. With 0.8 against
// 0.5 there is a highlight; with 0.5 against 0.5 there is none.
bool makesHighlights(BRDFSampler& brdf) {
    Color white = Color::white(), same = white;
    return brdf.getLightMult(white).intensity() > brdf.getDiffuseColor(same).intensity();
}

} // namespace

void CommonLight::describe(Parameters& table) {
    table.add(
        "enabled", enabled, true,
        "true if the light is casting light (turned on) and false otherwise; it only makes sense to use this "
        "parameter if it is animated, or if another object depends on this node but it must not be rendered");
    table.add("transform", transform, inWorld(), "The placement of the light in the scene");
    table.add("color", color, Color::white(), "Color of the light");
    table.add("color_tex", colorTex, noDefault,
              "A color texture that if present will override the color parameter");
    table.add("shadows", shadows, true, "true if the light casts shadows and false otherwise");
    table.add("shadowColor", shadowColor, Color(),
              "The shadow color. Anything but black is not physically accurate.");
    table.add("shadowColor_tex", shadowColorTex, noDefault,
              "A color texture that if present will override the shadowColor parameter");
    table.add(
        "shadowBias", shadowBias, 0,
        "Shadow offset from the surface. Helps to prevent polygonal shadow artifacts on low-poly surfaces.");
    // getDiffusePhotonCount squares this value in an int, so it needs an upper limit: the square
    // of 46340 still fits into 32 bits, that of 46341 does not. The same holds for causticSubdivs.
    table.add("photonSubdivs", photonSubdivs, IntDefault(500, mostSubdivs),
              "Stored only: the square root of the number of photons for diffuse light");
    table.add("causticSubdivs", causticSubdivs, IntDefault(1000, mostSubdivs),
              "Stored only: the square root of the number of photons for caustics");
    table.add("diffuseMult", diffuseMult, 1, "Multiplier for the diffuse photons.");
    table.add("causticMult", causticMult, 1, "Multiplier for the caustic photons.");
    table.add("cutoffThreshold", cutoffThreshold, 0.001f,
              "Light cut-off threshold (speed optimization). If the light intensity for a point is below "
              "this threshold, the light will not be computed.");
    table.add("affectDiffuse", affectDiffuse, true,
              "true if the light produces diffuse lighting and false otherwise");
    table.add("affectSpecular", affectSpecular, true,
              "true if the light produces specular hilights and false otherwise; those of a light with a "
              "size go only if affectReflections is off, too");
    table.add("bumped_below_surface_check", bumpedBelowSurfaceCheck, false,
              "true if the bumped normal should be used to check if the light dir is below the surface");
    table.add("nsamples", nsamples, IntDefault(0, mostMotionSamples),
              "Number of parameter samples for motion blur.");
    table.add("diffuse_contribution", diffuseContribution, 1, "Diffuse contribution for the light");
    table.add("specular_contribution", specularContribution, 1, "Specular contribution for the light");
    channels.describe(table);
    table.add("use_global_light_level", useGlobalLightLevel, true,
              "true if the light should use the global light level setting");
}

void CommonLight::renderBegin(KeloRenderer*) { channels.read(paramList); }

// The order matters in the second half: sampleParam needs timeSampleCount for the number of keys,
// and motionStart and motionEnd for their times.
void CommonLight::frameBegin(KeloRenderer* renderer) {
    KeloLight::frameBegin(renderer);
    KeloSequenceData* sequence = renderer->getSequenceData();
    const KeloFrameData* frame = renderer->getFrameData();
    inverseTransform = inverse0(transform);
    if (sequence->renderMode == allLightsOn) enabled = 1;

    cameraExposure = sequence->cameraExposure;
    exposure = cameraExposure ? cameraExposure->getMultiplier() : 1;
    // Exposure is asked for point by point only with a camera exposure and a renderer that offers
    // RTRendererInterface. Otherwise the multiplier read above serves the whole frame.
    exposureIsConstant = !cameraExposure || !queryInterface<RTRendererInterface>(renderer);

    // The absolute value keeps negative contributions, which take light away: -0.5 still counts as
    // diffuse, 0 does not.
    const bool diffuse = affectDiffuse && std::abs(diffuseContribution) >= 1e-6f;
    const bool specular = affectSpecular && std::abs(specularContribution) >= 1e-6f;
    lightFlags = diffuse * evalDiffuseLight + specular * evalSpecularLight;
    castsShadows = shadows && sequence->options.light_doShadows;

    motionStart = frame->frameStart;
    motionEnd = frame->frameEnd;
    timeSampleCount = std::max(1, determineMotionBlurSamples(sequence, nsamples));
    transforms = sampleParam("transform", transform, &KeloPluginParameter::getTransform);
    // Only keys that were read from the parameter are moved by the scene offset. Without the
    // parameter they are copies of `transform`, which stays as it is.
    if (transforms.moving() && paramList.isSet("transform"))
        for (TraceTransform& key : transforms) key.offs -= frame->getSceneOffset();
}

// Spreads the samples evenly, with both ends included: 3 samples from 0 to 1 lie at 0, 0.5 and 1.
// Needs a timeSampleCount of at least 2, as 1 would divide by zero; sampleParam calls it only
// then.
double CommonLight::getSampleTime(size_t i) const {
    return motionStart + (motionEnd - motionStart) * double(i) / (timeSampleCount - 1);
}

// A moving light inverts its matrix anew at each call, so a caller that needs the result more than
// once should keep it.
TraceTransform CommonLight::getInverseTransform(double time) const {
    return transforms.moving() ? inverse0(transforms.at(time)) : inverseTransform;
}

int CommonLight::getSampleFlags(const KeloContext& ctx, int wanted) const {
    const KeloSequenceData* sequence = ctx.renderer->getSequenceData();
    int flags = lightFlags | (wanted & evalShadowRays);
    if (ctx.rayFlags & rayGI && sequence->noGISpecular) flags &= ~evalSpecularLight;
    return flags;
}

float CommonLight::getExposure(KeloContext& ctx) const {
    return exposureIsConstant ? exposure : cameraExposure->getMultiplier(ctx);
}

// What the camera sees must show no edge where a light is cut off. So light counts there as bright as colour
// mapping makes it, and is never cut off where it makes a highlight, which may be millions of times brighter.
// Bounced light shows no edges: for it only the picture's exposure counts, not the gamma, which would lift
// the faintest light over the threshold.
// A light that was chosen among many stands for the others, too.
bool CommonLight::mayShow(KeloContext& ctx, const Color& light, BRDFSampler* brdf) const {
    // With a light of 0.0004 and an exposure of 1, a choice weight of 5 gives 0.002, which passes
    // the default threshold of 0.001; with a weight of 1 the light would fail here.
    Color shown = light * (getExposure(ctx) * ctx.lightChoice.weight);
    if (shown.intensity() > cutoffThreshold) return true;
    // Black light must leave before the test for highlights, which would keep it. The negated
    // comparison also turns away NaN.
    if (!(shown.intensity() > 0)) return false;
    KeloColorMapper* mapper = ctx.renderer->getSequenceData()->colorMapper;
    if (ctx.rayFlags & rayGI) {
        // Without a mapper this stays black and the light is left out, which fits, as it has
        // already failed the plain threshold above.
        Color multiplier;
        if (mapper) mapper->getMultiplier(multiplier);
        return (shown * multiplier).intensity() > cutoffThreshold;
    }
    // Without a brdf nothing is known of highlights, and colour mapping alone decides.
    if (brdf && getSampleFlags(ctx, 0) & evalSpecularLight && makesHighlights(*brdf)) return true;
    return mapper && mapper->map(&shown, shown, 0, 0)->intensity() > cutoffThreshold;
}

// Shadow rays start shadowBias above the face that they leave. A point in a volume has no face.
TracePoint CommonLight::getShadowOrigin(const KeloContext& ctx) const {
    return ctx.isUnoriented() ? ctx.hitPoint : ctx.hitPoint + ctx.geomNormal * shadowBias;
}

float CommonLight::drawPhotonTime(KeloContext& photon) {
    KeloSequenceData* sequence = photon.renderer->getSequenceData();
    if (!sequence->movingGeometry) return 0;
    // A sequence without this interface counts as having an efficiency of 1.
    auto* efficiency = queryInterface<SequenceDataShutterEfficiency>(sequence);
    return sqrtEaseCurve(photon.getDMCValue(), efficiency ? efficiency->value : 1);
}

// The photon starts white: neither the light's colour nor getPhotonMult is applied here.
void CommonLight::emit(KeloContext& photon, const TracePoint& from, const Vector& dir, float time) {
    photon.setRay(photon.imageX, photon.imageY, {from, dir}, 0, time, 0, unlimited, nullptr, Color::white());
    photon.rayLight = this;
}

// Without rayPhotonDensities the photon's fields keep their old values, so they may be read only
// where that flag is set.
void CommonLight::setDensities(KeloContext& photon, float position, float direction, const Vector& normal) {
    if (!(photon.rayFlags & rayPhotonDensities)) return;
    photon.positionDensity = position;
    photon.directionDensity = direction;
    photon.lightDirection = normal;
}

// The caller owns the result, which consists of two allocations. The size is stored in bytes, not
// in floats: 20 floats give 80.
RTLightData* LightRecord::newRecord(int type, const std::vector<float>& data) {
    float* copy = new float[data.size()];
    // memcpy, as the first word is no float but the record's type.
    std::memcpy(copy, data.data(), data.size() * sizeof(float));
    return new RTLightData{type, copy, int(data.size() * sizeof(float))};
}

static PointRecord makePointRecord(int type, const CommonLight& light, const Color& c, float diffuse,
                                   float specular) {
    return {.type = type,
            .color = {c.r, c.g, c.b},
            .one = 1,
            .shadowBias = light.shadowBias,
            .stepCount = float(light.transforms.size()),
            .diffuse = diffuse,
            .specular = specular};
}

// Takes the third column of each matrix and no position. A still axis gets unit length, while the
// axes of a moving light keep the length that the transform gives them.
RTLightData* LightRecord::newDirectRecord(const CommonLight& light, const Color& color) {
    std::vector<float> axes;
    for (const TraceTransform& place : light.transforms)
        append(axes, light.transforms.moving() ? place.m.f[2] : normalize0(place.m.f[2]));
    return newRecord(makePointRecord(directRecord, light, color, 1, 1), axes);
}

RTLightData* LightRecord::newOmniRecord(const CommonLight& light, const Color& color,
                                        const Contributions& part) {
    std::vector<float> places;
    for (const TraceTransform& place : light.transforms) append(places, Vector(place.offs));
    return newRecord(makePointRecord(omniRecord, light, color, part.diffuse, part.specular), places);
}

RTLightData* LightRecord::newSpotRecord(const CommonLight& light, const Color& color, float cosEdge,
                                        float cosHotSpot, const Contributions& part) {
    // Counted in floats from the start of the record, as newRecord puts the further numbers
    // directly behind the struct.
    constexpr float firstMatrix = sizeof(SpotRecord) / sizeof(float);
    std::vector<float> places;
    // All matrices come first, with 9 floats per key, then all places with 3. With 2 keys the
    // places begin 18 floats after firstMatrix.
    for (const TraceTransform& place : light.transforms)
        for (const Vector& column : inverse0(place).m.f) append(places, column);
    // These are the light's own places, not the offsets of the inverses, so they are to be
    // subtracted from a point before the matrix is applied.
    for (const TraceTransform& place : light.transforms) append(places, Vector(place.offs));
    const SpotRecord record{.type = spotRecord,
                            .color = {color.r, color.g, color.b},
                            .one = 1,
                            .shadowBias = light.shadowBias,
                            .cosEdge = cosEdge,
                            .cosHotSpot = cosHotSpot,
                            .unused8 = 0,
                            .stepCount = float(light.transforms.size()),
                            .firstMatrix = firstMatrix,
                            .diffuse = part.diffuse,
                            .specular = part.specular};
    return newRecord(record, places);
}

// Fits only records from newRecord, whose new[] and new it matches. The data must go first, as the
// record holds the pointer to it.
void LightRecord::deleteRTLightData(RTLightData* record) {
    if (!record) return;
    delete[] record->data;
    delete record;
}

} // namespace KUtils
