/*
 * Samples a displacement texture into a square grid of heights and builds a tree of least and
 * greatest heights over it. The constructor has to fill all the heights before buildTree runs,
 * because a texel's corners reach into the next row and wrap around at the border. After that,
 * heightAt interpolates in the grid, findRegion and queryRange walk the tree, and getSlopes goes
 * back to the texture. An abort can leave both arrays partly filled.
 */
#include "geometry/meshplugins/displaced_mesh/displacement_map.h"

#include "geometry/subdiv/surface/surface.h"

#include <kelo/sequence.h>

namespace KUtils {

namespace {

// Each texel takes a 4-byte height and almost two 8-byte ranges, about 20 bytes. At this size the
// node numbers, up to 2 * 8192 * 8192 - 2, still fit in an int.
constexpr int largestSize = 8192; // texels a side, which take 1.3 gigabytes

// The plane whose points in the world are their own texture coordinates, in every channel.
class SimpleMappedSurface final : public WithInterfaces<KeloShadeData, MappedSurface> {
public:
    // Adds back the scene offset that readTexture takes off, so the texture sees the place in the
    // unit square.
    Transform getUVWTransform(KeloContext& ctx, int) override {
        return {Matrix::identity(), Vector(ctx.refPoint + ctx.renderer->getFrameData()->getSceneOffset())};
    }
};

class MapContext final : public ScratchContext {
public:
    MapContext(KeloRenderer& renderer, int thread, const DisplacementParams& params)
        : ScratchContext(renderer, thread) {
        const float blur = params.filterTexture ? params.filterBlur : 0;
        // World and texture units are the same on this surface, so the blur needs no conversion.
        const RayDerivs footprint{{blur, 0, 0}, {0, blur, 0}, {}, {}};
        setRay(0, 0, {{}, {0, 0, -1}}, rayEvaluation | rayCamera, 0, 0, unlimited, &footprint,
               Color::white());
        shadeData = &surface;
        setRayResult(hitSurface, nullptr);
    }

private:
    SimpleMappedSurface surface;
};

} // namespace

// Rounds down, so negative places work too: -0.25 lies in texel -1 at fraction 0.75. A point on
// the diagonal counts as upper; (2.75, 3.5) has fractions that add up to 1.25 and gives texel (2,
// 3), upper.
HeightTriangle HeightTriangle::at(MapPoint p) {
    const double u = std::floor(p.u), v = std::floor(p.v);
    return {int(u), int(v), p.u - u + p.v - v >= 1};
}

// The upper half is the lower one turned by 180 degrees, which keeps the winding. For texel (2, 3)
// it gives (3, 4), (2, 4), (3, 3).
std::array<MapPoint, 3> HeightTriangle::getCorners() const {
    const MapPoint first{double(u + upper), double(v + upper)};
    const double step = upper ? -1 : 1;
    return {first, first + MapPoint{step, 0}, first + MapPoint{0, step}};
}

// Only for regions of more than one texel: a single texel would give an empty lower half.
MapRegion MapRegion::lowerHalf() const {
    MapRegion half{node + 1, low, high};
    half.high[axis()] = middle();
    return half;
}

MapRegion MapRegion::upperHalf() const {
    // A half of n texels takes 2n - 1 nodes, which come right after this one. In a 3 by 3 root the
    // lower half has 3 texels and nodes 1 to 5, so the upper half starts at 6.
    MapRegion half{node + 2 * lowerHalf().texelCount(), low, high};
    half.low[axis()] = middle();
    return half;
}

DisplacementMap2d::DisplacementMap2d(const DisplacementParams& params, KeloRenderer& renderer)
    : params(params),
      size(std::clamp(params.resolution, 2, largestSize + 1) - 1),
      renderer(renderer),
      heights(new float[size_t(size * size)]),
      ranges(new HeightRange[size_t(2 * size * size - 1)]) {
    aborted = !runOnRenderThreads(*renderer.getSequenceData(), size, true, [&](int v, int thread) {
        MapContext ctx(renderer, thread, params);
        for (int u = 0; u < size; u++) {
            const float height = readTexture(ctx, {double(u), double(v)}) * params.amount + params.shift;
            // A NaN would spoil the comparisons in the tree, so a bad sample counts as a texture
            // value of 0.
            heights[size_t(u + size * v)] = std::isfinite(height) ? height : params.shift;
        }
    });
    if (!checkAbort()) buildTree(getRoot());
}

// Once set, aborted stays set, and progress is not asked again.
bool DisplacementMap2d::checkAbort() {
    ProgressCallback* progress = renderer.getSequenceData()->progress;
    return aborted = aborted || (progress && progress->GetAbort());
}

// Returns the bare texture value, to which callers apply amount and shift. A color texture goes
// before a float one, and without either the value is 0.
float DisplacementMap2d::readTexture(KeloContext& ctx, MapPoint p) const {
    const TracePoint place(p.u / size, p.v / size, 0);
    ctx.hitPoint = ctx.refPoint = place - renderer.getFrameData()->getSceneOffset();
    ctx.surfaceS = float(place.x);
    ctx.surfaceT = float(place.y);
    ctx.newSerial();
    if (params.colorTexture) return params.colorTexture->getTexColor(ctx).color.intensity();
    return params.floatTexture ? params.floatTexture->getTexFloat(ctx) : 0;
}

HeightRange DisplacementMap2d::buildTree(const MapRegion& region) {
    HeightRange& range = ranges[region.node];
    if (region.isTexel()) {
        const auto [u, v] = region.low;
        // Heights are linear within each triangle, so the four corners bound the whole texel.
        const auto [min, max] =
            std::minmax({getHeight(u, v), getHeight(u + 1, v), getHeight(u, v + 1), getHeight(u + 1, v + 1)});
        return range = {min, max};
    }
    constexpr int worthAsking = 1 << 16;
    // The empty result is of no use, but aborted is now set, so the other large regions return at
    // once as well.
    if (region.texelCount() > worthAsking && checkAbort()) return {};
    range = buildTree(region.lowerHalf());
    range.add(buildTree(region.upperHalf()));
    return range;
}

float DisplacementMap2d::heightAt(MapPoint p) const {
    const auto [a, b, c] = HeightTriangle::at(p).getCorners();
    const auto at = [this](MapPoint corner) { return getHeight(int(corner.u), int(corner.v)); };
    // The right angle is corner a, and the distances from it along u and v are the weights of b
    // and c. In an upper triangle they run backwards, hence the absolute values.
    return float(at(a) + std::abs(p.u - a.u) * (at(b) - at(a)) + std::abs(p.v - a.v) * (at(c) - at(a)));
}

// Reads the texture in the first repetition of the grid: the grid repeats, whether the texture does or not.
MapPoint DisplacementMap2d::getSlopes(MapPoint p, int thread) const {
    MapContext ctx(renderer, thread, params);
    const MapPoint inTile = toFirstTile(p);
    const auto rise = [&](MapPoint half) {
        // The two samples lie one texel apart, so their difference is already the rise per texel.
        // The shift would cancel out, so only the amount is applied afterwards.
        return readTexture(ctx, inTile + half) - readTexture(ctx, inTile - half);
    };
    return MapPoint{rise({0.5, 0}), rise({0, 0.5})} * params.amount;
}

MapRegion DisplacementMap2d::findRegion(MapPoint low, MapPoint high) const {
    MapRegion region = getRoot();
    while (!region.isTexel()) {
        // A box that ends exactly on the dividing line still fits the lower half. One that reaches
        // across it stops the search here.
        if (high[region.axis()] <= region.middle())
            region = region.lowerHalf();
        else if (low[region.axis()] >= region.middle())
            region = region.upperHalf();
        else
            break;
    }
    return region;
}

HeightRange DisplacementMap2d::queryRange(const MapRegion& region, MapPoint low, MapPoint high) const {
    const bool covered = low.u <= region.low[0] && low.v <= region.low[1] && high.u >= region.high[0] &&
                         high.v >= region.high[1];
    // A texel that is only partly inside still gives its whole range, so the result can be wider
    // than the box needs but not narrower.
    if (covered || region.isTexel()) return getRange(region);
    // Either this holds and the lower half is searched, or the upper half is, so the empty
    // starting range never comes back as the result.
    const bool allBelow = high[region.axis()] <= region.middle();
    HeightRange range = HeightRange::empty();
    if (allBelow || low[region.axis()] < region.middle())
        range.add(queryRange(region.lowerHalf(), low, high));
    if (!allBelow) range.add(queryRange(region.upperHalf(), low, high));
    return range;
}

} // namespace KUtils
