// Places a texture on a mapping channel: frame, repeats, mirroring, stagger and noise. Each number may be a
// texture, or move while the shutter is open.

#include "plugins/texnodes/place_2d.h"
#include "plugins/common/textures/noise.h"
#include "plugins/common/textures/uvwgen_base.h"
#include "sdk/params/parameter.h"

#include <kelo/geometry.h>
#include <kelo/library.h>
#include <kelo/material.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

// Takes a coordinate of the map into the frame, along one axis. Outside the frame it is not valid.
float cover(float x, float coverage, float repeat, bool wraps, bool& valid) {
    // With wrapping, a frame narrower than the map recurs in each unit of it: for x 1.3, coverage
    // 0.5 and repeat 2 the steps are 0.3, 0.6 and 1.2. An x of 0.8 becomes 1.6, beyond the frame.
    // A wrapping frame with coverage 1 or more is not cut, so its tiles simply run on.
    if (coverage < 1 && wraps) x = fraction(x);
    x /= coverage;
    // The flag is cleared here but never set, so one flag can collect the verdicts of both axes.
    if ((coverage < 1 || !wraps) && (x < 0 || x > 1)) valid = false;
    return x * repeat;
}

// std::fmod keeps the sign of x, so negative values are lifted by 2 first: -0.5 becomes 1.5 and
// counts as odd, just as 1.5 does.
bool isInOddTile(float x) { return std::fmod(x, 2.0f) + (x < 0 ? 2 : 0) > 1; }

// Mirrors a coordinate in every other tile, where it then runs backwards.
void mirrorOddTile(float& x, float& slope) {
    if (!isInOddTile(x)) return;
    // Reflects about the middle of the tile, so the result stays in that tile: 1.25 becomes 2 * 1
    // + 1 - 1.25 = 1.75.
    x = 2 * std::floor(x) + 1 - x;
    slope = -slope;
}

// Produces one transform for each hit, from which both the coordinates and their footprint follow.
// The incoming map comes from another UVW generator or from the surface; place then applies noise,
// frame, repeats, stagger, mirroring and the final rotation to it. frameBegin prepares the
// parameter samples and settles whether a number or its texture counts, and the cache lets
// repeated questions about one hit share a single calculation.
class UVWGenMayaPlace2dTexture : public WithGpuText<KeloUVWGen, writePlace2DForGpu> {
public:
    using WithGpuText::WithGpuText;

    void describe(Parameters& table) {
        table.add("uvw_channel", channel, 1, "The mapping channel of the surface");
        table.add("uvw_channel_tex", channelTexture, noDefault,
                  "Used when more than one mesh has UV linking specified for this 2d placement. If present "
                  "will override uvw_channel.");
        table.add("uvwgen", uvwgen, UVWGenInterface::ID,
                  "Optional UVWGen from which the initial uvw coordinates will be taken, instead of the "
                  "surface point");
        addValue(table, coverageU, "coverage_u_tex", 1, "The width of the texture's frame on the mapping");
        addValue(table, coverageV, "coverage_v_tex", 1, "The height of the texture's frame on the mapping");
        addValue(table, frameU, "translate_frame_u_tex", 0, "Where the frame begins along u");
        addValue(table, frameV, "translate_frame_v_tex", 0, "Where the frame begins along v");
        addValue(table, frameAngle, "rotate_frame_tex", 0,
                 "The rotation of the frame about the middle of the mapping, in radians");
        table.add("mirror_u", mirrorsU, false, "true to mirror every other tile along u");
        table.add("mirror_v", mirrorsV, false, "true to mirror every other tile along v");
        table.add("wrap_u", wrapsU, true, "false to show nothing beyond the frame along u");
        table.add("wrap_v", wrapsV, true, "false to show nothing beyond the frame along v");
        table.add("stagger", staggers, false, "true to shift every other row of tiles by half a tile");
        addValue(table, repeatU, "repeat_u_tex", 1, "How often the texture stands in the frame along u");
        addValue(table, repeatV, "repeat_v_tex", 1, "How often the texture stands in the frame along v");
        addValue(table, offsetU, "offset_u_tex", 0, "Shifts the texture in its frame along u, in tiles");
        addValue(table, offsetV, "offset_v_tex", 0, "Shifts the texture in its frame along v, in tiles");
        addValue(table, uvAngle, "rotate_uv_tex", 0, "The rotation of the texture in its frame, in radians");
        addValue(table, noiseU, "noise_u_tex", 0, "How far noise shifts the texture along u");
        addValue(table, noiseV, "noise_v_tex", 0, "How far noise shifts the texture along v");
        table.add("nsamples", requestedSamples, IntDefault(1, mostMotionSamples),
                  "The number of parameter samples to take for motion blur. 0 means the global value. 1 "
                  "means motion blur should be disabled for this plugin.");
        table.add("uv_set_name", channelName, "", "The name of the uv channel that should be used.");
    }

    void renderBegin(KeloRenderer* renderer) override {
        // The cache is set up for the number of render threads, and like the noise it is given
        // back in renderEnd.
        cache.begin(renderer->getSequenceData()->numThreads);
        noise.take(renderer);
    }
    void renderEnd(KeloRenderer*) override {
        cache.end();
        noise.release();
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloUVWGen::frameBegin(renderer);
        // Results of the previous frame would hold outdated placement values.
        cache.clear();
        source = getUVWGen(uvwgen);
        // At least one sample exists, and each starts as the plain values, so parameters that
        // cannot be found keep them.
        samples.assign(
            size_t(std::max(1, determineMotionBlurSamples(renderer->getSequenceData(), requestedSamples))),
            plain);
        const KeloFrameData& frame = *renderer->getFrameData();
        for (size_t k = 0; k < placementValueCount; k++) {
            if (!paramList.isSet(textureNames[k]))
                textures[k] = nullptr; // its default would hide the plain value
            KeloPluginParameter* given = paramList.getParam(placementNames[k]);
            // Runs only with motion samples, which also keeps the divisor below from being zero.
            // Three samples are read at the start, the middle and the end of the interval.
            for (size_t i = 0; given && samples.size() > 1 && i < samples.size(); i++) {
                samples[i][k] = given->getFloat(
                    0, std::lerp(frame.frameStart, frame.frameEnd, double(i) / double(samples.size() - 1)));
                // A number that moves within the interval wins over its texture, which getValues
                // would otherwise let replace it.
                if (samples[i][k] != samples[0][k]) textures[k] = nullptr;
            }
        }
    }

    Vector getUVW(KeloContext& ctx, bool& valid) override {
        return getUVWTransform(ctx, valid) * Vector(ctx.hitPoint - ctx.refPoint);
    }
    Vector getUVWFootprint(KeloContext& ctx, bool& valid) override {
        return getMappedFootprint(ctx, getUVWTransform(ctx, valid).m);
    }
    Transform getUVWTransform(KeloContext& ctx, bool& valid) override {
        const MappedUVW* known = cache.find(ctx);
        // The validity is cached along with the transform, so a hit outside the frame is not
        // calculated again either.
        const MappedUVW mapped = known ? *known : place(ctx);
        if (!known) cache.store(ctx, mapped);
        valid = mapped.valid;
        return mapped.transform;
    }
    int queryMapChannel(const float uvw[3], InvertMappingInterface* query, IntersectionData* found,
                        float radius) override {
        // The intersection is dereferenced, so a missing one, like a missing query, gives 0.
        return query && found ? query->invertMapping(uvw, channel, *found, radius) : 0;
    }

private:
    // Registers a value twice, as a number and as a texture. The name is kept as a bare pointer
    // and read in frameBegin, so it must outlive this call, as string literals do.
    void addValue(Parameters& table, PlacementValue which, const char* textureName, float def,
                  const char* description) {
        table.add(placementNames[which], plain[which], def, description);
        table.add(textureName, textures[which], def,
                  "A float texture that if present will override the plain number");
        textureNames[which] = textureName;
    }

    // A connected generator comes first and may clear valid. Without one, and without a mapped
    // surface, the identity is used and valid stays as it was.
    Transform getSourceMap(KeloContext& ctx, bool& valid) const {
        if (source) return source->getUVWTransform(ctx, valid);
        auto* surface = queryInterface<MappedSurface>(ctx.shadeData);
        if (!surface) return Transform::identity();
        auto* names = channelName.empty() ? nullptr : queryInterface<MappedSurface2>(ctx.shadeData);
        const int named = names ? names->getMapChannelByName(channelName.c_str()) : -1;
        // A channel found by name takes precedence, then the channel texture, then the plain
        // number. The value -1 stands for no name given or none found.
        return surface->getUVWTransform(ctx, named != -1      ? named
                                             : channelTexture ? channelTexture->getTexInt(ctx)
                                                              : channel);
    }

    Placement2D getValues(KeloContext& ctx) const {
        Placement2D values = plain;
        if (samples.size() > 1) {
            const double place = double(samples.size() - 1) * ctx.time;
            // With five samples and time 0.3, place is 1.2, so samples 1 and 2 are mixed with 0.2.
            // The upper limit keeps i + 1 inside the list: at time 1 the pair is 3 and 4, mixed
            // fully towards the last.
            const size_t i = size_t(std::clamp(std::floor(place), 0.0, double(samples.size() - 2)));
            for (size_t k = 0; k < placementValueCount; k++)
                values[k] = mix(samples[i][k], samples[i + 1][k], float(place - double(i)));
        }
        // Textures come last, so they replace the interpolated number. The pointers left here are
        // those that frameBegin kept.
        for (size_t k = 0; k < placementValueCount; k++)
            if (textures[k]) values[k] = textures[k]->getTexFloat(ctx);
        return values;
    }

    float getShake(const Vector& uvw, float amount, int layer) const {
        // Written as a negation so that a NaN amount gives no shift, just like zero and negative
        // ones.
        if (!(amount > 1e-8f) || !noise) return 0;
        // The layer serves as the third noise coordinate, so u and v get different patterns
        // instead of moving together along a diagonal.
        return 3 * amount *
               noise->fractalNoise({.gain = 0.606f, .lacunarity = 1.5f, .octaves = 6}, 17 * uvw.x, 17 * uvw.y,
                                   layer, true);
    }

    MappedUVW place(KeloContext& ctx) const {
        bool valid = true;
        const Transform map = getSourceMap(ctx, valid);
        if (!valid) return {map, false};
        const Placement2D p = getValues(ctx);
        // cover and stretch divide by the coverage; a frame this thin shows nothing.
        if (std::abs(p[coverageU]) < 1e-7f || std::abs(p[coverageV]) < 1e-7f) return {map, false};

        const Transform turnFrame = turnAboutMiddle(p[frameAngle]), turnUV = turnAboutMiddle(p[uvAngle]);
        const Vector asked = map * Vector(ctx.hitPoint - ctx.refPoint); // beside the hit, if a bump asks
        // This offset belongs to the reference point, and the matrix built below carries it on to
        // the hit. The noise is added as a plain shift before the frame turns, and does not enter
        // the matrix.
        Vector uvw =
            turnFrame * (map.offs + Vector(getShake(asked, p[noiseU], 0), getShake(asked, p[noiseV], 1), 0));
        // The frame's start is subtracted before scaling, in units of the map; the offset is added
        // after the repeats, so 1 means a whole tile.
        uvw.x = cover(uvw.x - p[frameU], p[coverageU], p[repeatU], wrapsU, valid) + p[offsetU];
        uvw.y = cover(uvw.y - p[frameV], p[coverageV], p[repeatV], wrapsV, valid) + p[offsetV];
        // Has to precede mirroring along u, since half a tile can move x into another tile: with y
        // 1.3, an x of 0.7 becomes 1.2, which is then mirrored.
        if (staggers && isInOddTile(uvw.y)) uvw.x += 0.5f;

        // The rate at which cover changes its result: repeat 4 in a coverage of 0.5 gives 8 tiles
        // per unit of the map.
        auto stretch = [](float repeat, float coverage) { return coverage > 0 ? repeat / coverage : repeat; };
        float slopeU = stretch(p[repeatU], p[coverageU]), slopeV = stretch(p[repeatV], p[coverageV]);
        // The tile of the point that is asked for counts: at the edge of a mirrored one the image turns back.
        const Vector step = turnFrame.m * (asked - map.offs);
        const auto mirror = [](float& x, float& slope, float along) {
            // Steps to the point that is asked for, mirrors there and steps back with the new
            // slope. With x 0.9, slope 2 and along 0.1 that is 1.1, then 1.9 with slope -2, then
            // 2.1; the final transform gives 2.1 - 0.2 = 1.9 at the asked point, as it should.
            x += slope * along;
            mirrorOddTile(x, slope);
            x -= slope * along;
        };
        if (mirrorsV) mirror(uvw.y, slopeV, step.y);
        if (mirrorsU) mirror(uvw.x, slopeU, step.x);
        const Matrix repeat({slopeU, 0, 0}, {0, slopeV, 0}, {0, 0, 1});
        // Read the matrices from right to left: map, frame rotation, repeats, texture rotation, in
        // the order in which the offset went through them. The offset takes the whole of turnUV,
        // including its shift about the middle, while the matrix takes just the rotation.
        return {{turnUV.m * repeat * turnFrame.m * map.m, turnUV * uvw}, valid};
    }

    int channel, requestedSamples;
    TextureIntInterface* channelTexture;
    CharString channelName;
    PluginBase* uvwgen;
    // Looked up from uvwgen at each frame start; null means the surface supplies the mapping.
    UVWGenInterface* source = nullptr;
    bool mirrorsU, mirrorsV, wrapsU, wrapsV, staggers;
    Placement2D plain;
    // A null entry means that the number counts. frameBegin clears entries in place.
    std::array<TextureFloatInterface*, placementValueCount> textures;
    std::array<const char*, placementValueCount> textureNames;
    std::vector<Placement2D> samples; // over the motion interval
    SharedNoise noise;
    ShadeCache<MappedUVW, rayNoMappingCache> cache;
};

} // namespace

KeloPluginDesc& uvwGenMayaPlace2dTexture() {
    static PluginType<UVWGenMayaPlace2dTexture> type("UVWGenMayaPlace2dTexture", 0x77B049B0,
                                                     {UVWGenInterface::ID});
    return type;
}
