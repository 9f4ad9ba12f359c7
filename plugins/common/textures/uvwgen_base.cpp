/*
 * Turns a hit into uvw coordinates. A derived class supplies the transform onto its own map;
 * computeMapping then places it, moves each axis into its tile and applies the last
 * transformation, and map keeps the result, from which coordinates, footprint and transform are
 * all read. renderBegin has to come first, since it sizes the cache and allows mappings to be
 * computed. frameBegin empties the cache and finds out which steps can be skipped in this frame.
 */
#include "plugins/common/textures/uvwgen_base.h"

#include "sdk/params/parameter.h"

#include <kelo/material.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

// Runs backwards through every other tile; x counts pairs of tiles.
TileCoord foldPair(float x) {
    // An x of 0.25 gives 0.5 running forwards, an x of 0.75 gives 0.5 running backwards. The slope
    // is 2 because one pair spans two tiles.
    const float t = 2 * fraction(x);
    return t <= 1 ? TileCoord{t, 2} : TileCoord{2 - t, -2};
}

void moveAxis(Transform& map, int axis, const TileCoord& to) {
    map.offs[axis] = to.x;
    // The same component of all columns makes up the row that yields this coordinate. It has to
    // follow the slope, or steps and footprints would no longer fit the new offset.
    for (Vector& column : map.m.f) column[axis] *= to.slope;
}

} // namespace

void UVWGenBase::describe(Parameters& table, bool placedInWorld) {
    table.add("uvw_transform", uvwTransform, TransformDefault(Transform::identity(), placedInWorld),
              "Initial transformation on the uvw coordinates, before mirror, crop etc");
    table.add("uvw_transform_tex", uvwTransformTex, Transform::identity(),
              "A transform texture that if present will override the uvw_transform parameter");
    table.add("tex_transform", texTransform, Transform::identity(),
              "Final transformation on the resulting uvw coordinates, after mirror, crop etc");
    table.add("nsamples", requestedSamples, IntDefault(0, mostMotionSamples),
              "Number of uvw transform samples");
    const char* const wrapModes = "0 - no wrapping, 1 - wrap, 2 - mirror tile";
    table.add("wrap_u", wrap[0], wrapOff, wrapModes);
    table.add("wrap_v", wrap[1], wrapOff, wrapModes);
    table.add("wrap_w", wrap[2], wrapOff, wrapModes);
    table.add("crop_u", crop[0], 0, "1 to crop in the u-direction");
    table.add("crop_v", crop[1], 0, "1 to crop in the v-direction");
    table.add("crop_w", crop[2], 0, "1 to crop in the w-direction");
    table.add("coverage", coverage, Vector(1, 1, 1), "Coverage");
    table.addOutput("uvw_coords", coords,
                    "The uvw coordinates for the specified channel at the current shading point");
    table.add("wrap_mode", wrapMode, 0,
              "Which square wrapping, mirroring, crop and coverage take for the texture (0 - from -0.5 to "
              "0.5, 1 - from 0 to 1, where meshes have their uvs)");
    table.add("duvw_scale", footprintScale, 1, "Additional scale factor for the texture derivatives");
}

TileCoord wrapUVWCoord(float x, float coverage, bool crop, int wrap, bool onWholeNumbers, bool& valid) {
    const float low = onWholeNumbers ? 0 : -0.5f, high = low + 1;
    // Written as a negation so that a coordinate that is no number counts as outside, too.
    if (crop && !(x >= low && x <= high)) valid = false;
    // A coverage other than 1 tiles by itself, whatever wrap says. With 0.5 between 0 and 1, an x
    // of 0.3 becomes 0.6 with a slope of 2, while 0.7 becomes 1.4 and is not valid.
    if (std::abs(coverage - 1) >= 1e-6f) {
        x = fraction(x - low) / coverage + low;
        if (!(x >= low && x <= high)) valid = false;
        return {x, 1 / coverage};
    }
    if (wrap == wrapMirror && onWholeNumbers) return foldPair(x);
    // In the square around 0, 0.7 becomes -0.3. Mirrored axes are only tiled here in that case;
    // computeMapping folds them at its end.
    return {wrap ? fraction(x - low) + low : x};
}

void UVWGenBase::renderBegin(KeloRenderer* renderer) {
    rendering = true;
    cache.begin(renderer->getSequenceData()->numThreads);
}

void UVWGenBase::renderEnd(KeloRenderer*) { cache.end(); }

void UVWGenBase::frameBegin(KeloRenderer* renderer) {
    KeloUVWGen::frameBegin(renderer);
    cache.clear();
    if (!paramList.isSet("uvw_transform_tex")) uvwTransformTex = nullptr; // the default moves nothing
    readPlacement(*renderer);
    // Needs the keys that readPlacement has just set. A moving placement counts even if its first
    // key is the identity.
    isPlaced = uvwTransformTex || placement.moving() || placement[0] != Transform::identity();
    isMovedAfterwards = texTransform.toTransform() != Transform::identity();
    const auto isOff = [](int mode) { return !mode; };
    isWrapped =
        !std::ranges::all_of(wrap, isOff) || !std::ranges::all_of(crop, isOff) || coverage != Vector(1, 1, 1);
}

void UVWGenBase::readPlacement(KeloRenderer& renderer) {
    placement = MotionKeys(uvwTransform.toTransform());
    KeloPluginParameter* moving = paramList.getParam("uvw_transform");
    const int count = determineMotionBlurSamples(renderer.getSequenceData(), requestedSamples);
    // The single key set above then stays. Fewer than two samples would also make the division by
    // count - 1 below meaningless.
    if (uvwTransformTex || !moving || count < 2) return;

    const KeloFrameData& frame = *renderer.getFrameData();
    const KeloParameterListDesc& declared = *getDesc()->paramListDesc;
    const bool inWorld = declared.getParamDecl(declared.findParam("uvw_transform")).flag;
    std::vector<Transform> keys;
    for (int i = 0; i < count; i++) {
        const double share = double(i) / (count - 1);
        TraceTransform key =
            moving->getTransform(0, frame.frameStart + share * (frame.frameEnd - frame.frameStart));
        // Context points count from the scene's offset, so a placement given in the world has to
        // do the same.
        if (inWorld) key.offs -= frame.getSceneOffset();
        if (i == 0) uvwTransform = key;
        keys.push_back(key.toTransform());
    }
    placement = MotionKeys(std::move(keys));
}

void UVWGenBase::frameEnd(KeloRenderer*) {
    // Lets go of the motion and keeps the key of the frame's start.
    if (placement.moving()) placement = MotionKeys(placement[0]);
}

MappedUVW UVWGenBase::map(KeloContext& ctx) {
    if (const MappedUVW* known = cache.find(ctx)) return *known;
    // Outside of a render the answer is a mapping that is not valid, and it is not stored.
    if (!rendering) return {};
    const MappedUVW mapped = computeMapping(ctx);
    cache.store(ctx, mapped);
    return mapped;
}

MappedUVW UVWGenBase::computeMapping(KeloContext& ctx) {
    MappedUVW mapped;
    mapped.valid = true;
    Transform& t = mapped.transform;
    t = getLocalUVWTransform(ctx, mapped.valid);
    if (!mapped.valid) return mapped;

    if (isPlaced) t = (uvwTransformTex ? uvwTransformTex->getTexTransform(ctx) : placement.at(ctx.time)) * t;
    // The tile of the point that is asked for counts, which may lie beside the hit: at the edge of a mirrored
    // one the image turns back.
    const auto moveIntoTile = [&](int i, auto getTileCoord) {
        // Folding has to look at the asked point, but the offset belongs to the hit. With tiles
        // from 0 to 1, an offset of 0.45 and a step of 0.1, the point 0.55 folds to 0.9 with a
        // slope of -2; the new offset is 1.1, and the step, now -0.2, leads from there to 0.9
        // again.
        const float step = wrap[i] == wrapMirror ? (t.m * Vector(ctx.hitPoint - ctx.refPoint))[i] : 0;
        const TileCoord to = getTileCoord(t.offs[i] + step);
        moveAxis(t, i, {to.x - to.slope * step, to.slope});
    };
    for (int i = 0; i < 3 && isWrapped; i++)
        moveIntoTile(i, [&](float x) {
            return wrapUVWCoord(x, coverage[i], crop[i], wrap[i], wrapMode, mapped.valid);
        });
    if (isMovedAfterwards) t = texTransform.toTransform() * t;
    // The offset is left alone: the hit keeps its coordinates while the steps around it grow.
    t.m *= footprintScale;
    // Mirroring around 0 comes after tex_transform, which can thus move the image across mirrored
    // tiles. Halving x makes pairs of tiles: -0.3 folds to 0.3 with a slope of -1, and 1.3 to 0.7.
    for (int i = 0; i < 3 && isWrapped; i++)
        if (!wrapMode && wrap[i] == wrapMirror)
            moveIntoTile(i, [](float x) {
                const auto [folded, slope] = foldPair(x / 2);
                return TileCoord{folded, slope / 2};
            });
    return mapped;
}

Vector UVWGenBase::getUVW(KeloContext& ctx, bool& valid) {
    const MappedUVW mapped = map(ctx);
    valid = mapped.valid;
    return mapped.transform * Vector(ctx.hitPoint - ctx.refPoint);
}

Vector UVWGenBase::getUVWFootprint(KeloContext& ctx, bool& valid) {
    const MappedUVW mapped = map(ctx);
    valid = mapped.valid;
    return getMappedFootprint(ctx, mapped.transform.m);
}

Transform UVWGenBase::getUVWTransform(KeloContext& ctx, bool& valid) {
    const MappedUVW mapped = map(ctx);
    valid = mapped.valid;
    return mapped.transform;
}

Vector UVWGenBase::Coords::getTexVector(KeloContext& ctx) {
    bool valid;
    return generator.getUVW(ctx, valid);
}

void UVWGenBase::Coords::getTexVectorBounds(Vector& min, Vector& max) {
    min = Vector(-1e18f, -1e18f, -1e18f);
    max = -min;
}

} // namespace KUtils
