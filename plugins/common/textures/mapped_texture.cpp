/*
 * Finds where a shading point falls on a uvw map and asks a derived pattern for its colour or
 * slope there. Both go through findPlace: it maps the point by object space, uvw generator or the
 * surface's own mapping, then crops or places it, then shakes it with noise, and answers false
 * where the texture has nothing to show. The noise and the cache of surface maps are held from
 * renderBegin to renderEnd. frameBegin resolves the generator and the noise frequency, so it has
 * to run before any evaluation.
 */
#include "plugins/common/textures/mapped_texture.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

namespace KUtils {

namespace {

// The values of placement_type. The whole texture has to stay 0, since mayLackPlace tests for that
// number.
enum Placement : int { placeWhole, placeCrop, placeSector };

bool isFinite(const Vector& v) { return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z); }

} // namespace

void MappedTexture::describe(Parameters& table, int optional) {
    CommonTexture::describe(table);
    // Where the caller does not ask for an optional parameter, its field keeps the initial value
    // from the header: no tiling, wrapping on, no 3D mapping.
    if (optional & hasTile)
        table.add("tile", tile, 1,
                  "How the image repeats. With 2 and 3, images that are read from disk piece by piece "
                  "(filter_type 3, .klimg) repeat only in U or only in V",
                  "enum=(0:No tiling;1:Tile in UV;2:Tile in UV, but filter tiling only in U;"
                  "3:Tile in UV, but filter tiling only in V;4:Tile in UV, but no filter tiling)"_hint);
    if (optional & has3DMapping)
        table.add("use_3d_mapping", mapsSpace, false,
                  "true to fill the space of the object with the texture, false to use uvwgen");
    // This counts only where a uvw generator supplies the coordinates; the other two mappings
    // ignore it.
    if (optional & hasWrap)
        table.add("wrap", wrap, true, "false for no texture where the coordinates lie beyond -1 to 1");
    table.add("uvwgen", uvwgen, UVWGenInterface::ID, "The uvw generator for the texture");
    table.add("placement_type", placementType, placeWhole,
              "The way the valid portion of the texture is applied: 0 - the whole texture is valid, 1 - "
              "crop, 2 -place",
              "enum=(0:Whole texture is valid;1:Crop;2:Place)"_hint);
    table.add("u", sectorU, 0, "U coordinate of the valid texture sector");
    table.add("v", sectorV, 0, "V coordinate of the valid texture sector");
    table.add("w", sectorWidth, 1, "Width of the valid texture sector");
    table.add("h", sectorHeight, 1, "Height of the valid texture sector");
    table.add("jitter", jitter, 0, "Amount of random placement variation");
    table.add("tile_u", tileU, 0, "If true there is horizontal tiling");
    table.add("tile_v", tileV, 0, "If true there is vertical tiling");
    table.add("uv_noise_on", shakes, 0, "If true the noise is enabled");
    table.add("uv_noise_animate", shakeAnimated, 0, "If true the noise is animated");
    table.add("uv_noise_amount", shakeAmount, 1, "UV noise amount");
    table.add("uv_noise_levels", shakeLevels, 1, "UV noise iterations");
    table.add("uv_noise_size", shakeSize, 1, "UV noise size");
    table.add("un_noise_phase", shakePhase, 0, "UV noise phase");
}

void MappedTexture::renderBegin(KeloRenderer* begun) {
    renderer = begun;
    CommonTexture::renderBegin(renderer);
    noise.take(renderer);
    surfaceMaps.begin(renderer->getSequenceData()->numThreads);
}

// The base is told of the renderer kept since renderBegin, not of the argument. SharedNoise holds
// its own pointer to it, so ours may be cleared before the release.
void MappedTexture::renderEnd(KeloRenderer*) {
    CommonTexture::renderEnd(renderer);
    renderer = nullptr;
    noise.release();
    surfaceMaps.end();
}

void MappedTexture::frameBegin(KeloRenderer* renderer) {
    CommonTexture::frameBegin(renderer);
    surfaceMaps.clear();
    // A size of 0 makes this infinite; findPlace then skips the shake, so the value goes unused.
    noiseParams.frequency = 1 / shakeSize;
    uvwGenerator = getUVWGen(uvwgen);
    ProgressCallback* progress = renderer->getSequenceData()->progress;
    // Shading goes on without a generator, by the surface's own mapping, so a warning is enough.
    if (!uvwGenerator && progress)
        progress->WarningMsg("[CommonMappedTexture] No uvw generator specified.\n");
}

AColor MappedTexture::evalColor(KeloContext& ctx, bool& valid) {
    UVWPoint p;
    const bool filtered = ctx.isFilteringRequired();
    valid = findPlace(ctx, p, filtered);
    if (!valid) return {};
    return filtered ? evalAtFiltered(ctx, p) : evalAt(ctx, p.uvw);
}

// The slopes are turned into the space of the surface, along unit steps of the map.
Vector MappedTexture::evalGradient(KeloContext& ctx, bool& valid) {
    UVWPoint p;
    // Slopes are measured over the footprint, so it is wanted here even when no filtering is.
    valid = findPlace(ctx, p, true);
    if (!valid) return {};
    Matrix axes = inverse0(getMapSteps(ctx));
    // Only the directions of the axes are kept, so the scale of the map does not scale the slopes
    // a second time.
    for (Vector& axis : axes.f) axis = normalize0(axis);
    return axes * evalUVWGradient(ctx, p);
}

// Turns steps in the world into steps on the map.
Matrix MappedTexture::getMapSteps(KeloContext& ctx) {
    bool ignored = true;
    // The order of choice has to match findMap, or slopes would be turned by another map than the
    // one they were measured on.
    return mapsSpace      ? getObjectSteps(ctx)
           : uvwGenerator ? uvwGenerator->getUVWTransform(ctx, ignored).m
                          : getSurfaceMap(ctx).transform.m;
}

bool MappedTexture::findPlace(KeloContext& ctx, UVWPoint& p, bool wantFootprint) {
    if (!findMap(ctx, p, wantFootprint) || !isFinite(p.uvw)) return false;
    if (placementType == placeCrop) crop(p);
    if (placementType == placeSector && !place(p)) return false;
    // The shake comes last, so it works on the coordinates that the pattern will get. Outside a
    // render there is no noise and the step is left out.
    if (shakes && noise && shakeSize != 0) shake(p);
    return true;
}

bool MappedTexture::findMap(KeloContext& ctx, UVWPoint& p, bool wantFootprint) {
    bool valid = true;
    if (mapsSpace)
        mapBySpace(ctx, p);
    else if (uvwGenerator) {
        p.uvw = uvwGenerator->getUVW(ctx, valid);
        // A hair above 1, so that coordinates rounded just past the edge still count as covered.
        constexpr float edge = 1.000001f;
        if (!wrap && std::max({std::abs(p.uvw.x), std::abs(p.uvw.y), std::abs(p.uvw.z)}) > edge) return false;
        bool ignored = true;
        if (valid && wantFootprint) p.footprint = uvwGenerator->getUVWFootprint(ctx, ignored);
    } else
        valid = mapBySurface(ctx, p, wantFootprint);
    return valid;
}

// Lays the pattern into the object's space. For a ray that has hit nothing the pattern lies on directions.
void MappedTexture::mapBySpace(KeloContext& ctx, UVWPoint& p) {
    if (!ctx.hasHit()) {
        p.uvw = ctx.rayDir;
        return;
    }
    p.uvw = getObjectPoint(ctx, ctx.hitPoint);
    p.footprint = getMappedFootprint(ctx, getObjectSteps(ctx));
}

MappedUVW MappedTexture::getSurfaceMap(KeloContext& ctx) {
    if (const MappedUVW* known = surfaceMaps.find(ctx)) return *known;
    MappedUVW map;
    auto* surface = queryInterface<MappedSurface>(ctx.shadeData);
    // A surface without a mapping is stored as invalid too, so the next lookup need not query it
    // again.
    map.valid = surface;
    if (surface) map.transform = surface->getUVWTransform(ctx, defaultMapChannel);
    surfaceMaps.store(ctx, map);
    return map;
}

bool MappedTexture::mapBySurface(KeloContext& ctx, UVWPoint& p, bool wantFootprint) {
    const MappedUVW map = getSurfaceMap(ctx);
    // The map is relative to refPoint, so one cached transform serves every hit point near it by
    // the difference alone.
    p.uvw = map.transform * Vector(ctx.hitPoint - ctx.refPoint);
    if (wantFootprint) p.footprint = getMappedFootprint(ctx, map.transform.m);
    return map.valid;
}

// Rows of an image count from its top, v from its bottom.
void MappedTexture::crop(UVWPoint& p) const {
    p.uvw.x = p.uvw.x * sectorWidth + sectorU;
    // The sector's v counts from the top: with v 0 and height 0.25, y from 0 to 1 becomes 0.75 to
    // 1, the top quarter.
    p.uvw.y = p.uvw.y * sectorHeight + 1 - sectorV - sectorHeight;
    p.footprint.x *= sectorWidth;
    p.footprint.y *= sectorHeight;
}

// The texture lies in a sector of each tile, which jitter moves by chance within the tile.
bool MappedTexture::place(UVWPoint& p) const {
    float &x = p.uvw.x, &y = p.uvw.y;
    // The clamp keeps the number within int, where converting a larger float would be undefined.
    auto getTile = [](float t) { return int(std::clamp(std::floor(t), -1e9f, 1e9f)); };
    // The tile is taken before x and y are wrapped below, so each tile gets its own shift, and the
    // same one for every point in it.
    SinRandom random(cellHash(getTile(x), getTile(y)));
    const float shiftU = float(random.next()) * (1 - sectorWidth) * jitter;
    const float shiftV = float(random.next()) * (1 - sectorHeight) * jitter;
    // A shift by chance replaces the sector's own position instead of adding to it. With jitter 0
    // the shift is 0 and the sector stays at u and v.
    const float left = shiftU != 0 ? shiftU : sectorU;
    const float bottom = 1 - (shiftV != 0 ? shiftV : sectorV) - sectorHeight;

    if (tileU) x -= std::floor(x);
    if (tileV) y -= std::floor(y);
    if (!(x >= left && x <= left + sectorWidth && y >= bottom && y <= bottom + sectorHeight)) return false;
    x = (x - left) / sectorWidth;
    y = (y - bottom) / sectorHeight;
    p.footprint.x /= sectorWidth;
    p.footprint.y /= sectorHeight;
    // A sector of no width or height lets through only points exactly on it, and 0 / 0 above makes
    // those NaN, so they are turned down here.
    return isFinite(p.uvw);
}

void MappedTexture::shake(UVWPoint& p) const {
    p.uvw.x += getShift(p.uvw.y);
    p.uvw.y += getShift(p.uvw.x);
    // Only values above 1 are wrapped, so 1.25 becomes 0.25 while exactly 1 and negative values
    // stay.
    for (int i = 0; i < 2; i++)
        if (p.uvw[i] > 1) p.uvw[i] -= std::floor(p.uvw[i]);
}

float MappedTexture::getShift(float along) const {
    constexpr int mostLevels = 32; // further ones add nothing that a float could hold
    const double phase = shakeAnimated ? shakePhase : 0;
    double sum = 0, scale = 1;
    float levels = shakeLevels;
    for (int i = 0; levels > 0 && i < mostLevels; i++, levels--, scale *= 2) {
        // Octave i is sampled 2^i times as densely and counts 1/2^i as much, so the later ones add
        // ever finer and weaker detail.
        const float weight = levels >= 1 ? shakeAmount : levels;
        sum += weight * noise->noise(noiseParams, 0, along * scale, phase * scale) / scale;
    }
    return float(std::abs(0.04 * sum));
}

Vector MappedTexture::getIntensityGradient3D(KeloContext& ctx, const UVWPoint& p) {
    return measureSlopes(p, [&](const UVWPoint& at) {
        return (ctx.isFilteringRequired() ? evalAtFiltered(ctx, at) : evalAt(ctx, at.uvw)).color.intensity();
    });
}

Vector MappedTexture::getIntensityGradient(KeloContext& ctx, const UVWPoint& p) {
    // A footprint of 0 along w makes measureSlopes skip that axis. An intensity that rises by 1
    // over one unit of u ends up as a slope of -0.01.
    const UVWPoint flat{p.uvw, {p.footprint.x, p.footprint.y, 0}};
    return getIntensityGradient3D(ctx, flat) * -0.01f;
}

} // namespace KUtils
