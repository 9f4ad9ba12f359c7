/*
 * Measures how many segments the sides of a displaced face want, and cuts the face into four by
 * the middles of its sides. getWhole gives the uncut triangle; split takes it, or one of its
 * quarters, and returns the next four, with displacements sampled at the new corners. Every count
 * comes from measure or is half of a settled one, so triangles on both hands of a side can reach
 * the same number without asking each other.
 */
#include "geometry/subdiv/surface/triangle_split.h"

#include <span>

namespace KUtils {

namespace {

// With leaves of 16 segments this allows 16 * 2^12 = 65536 segments on a side of the whole face.
constexpr int deepestSplit = 12;
constexpr Vector faceCorners[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

} // namespace

float fineShare(float segments) {
    int exponent;
    // The mantissa lies in [0.5, 1). 6 segments are 0.75 * 8, which gives log2(1.5), about 0.58. A
    // power of two has mantissa 0.5 and would give 0, but there the finer grid has just faded in
    // completely, hence 1.
    const float mantissa = std::frexp(segments, &exponent);
    return mantissa == 0.5f ? 1 : std::log2(2 * mantissa);
}

DisplacementSample fadeIn(float segments, const DisplacementSample& own, const DisplacementSample& before,
                          const DisplacementSample& after) {
    const float share = fineShare(segments);
    return own * share + midpoint(before, after) * (1 - share);
}

DisplacedFace::DisplacedFace(const Surface& surface, const RimOwners* rims, int number, int meshFace)
    : surface(surface), number(number), meshFace(meshFace), segment(surface.segment), rims(rims) {
    for (int end = 0; end < segment.endCount(); end++) {
        points[end] = segment.getCorners(end, meshFace);
        normals[end] = segment.getCornerNormals(end, meshFace, surface.params.keepContinuity);
    }
}

DisplacementSample DisplacedFace::sampleDisplacement(int thread, const Vector& place) const {
    MeshPoint point{meshFace, place};
    // Faces that meet at a rim read the texture at the owner's point, and so get the same offset
    // there.
    if (rims) point = rims->toOwner(point);
    DisplacementSample sample;
    for (int end = 0; end < segment.endCount(); end++)
        sample.offsets[end] = surface.displacer.displace(thread, end, point);
    return sample;
}

MovingBox DisplacedFace::getBox(std::initializer_list<Vector> places) const {
    const DisplacementParams& params = surface.params;
    const bool byVectors = params.displacesByVectors();
    // Offsets along the normal are bounded by the least and greatest height. Vector offsets may
    // point anywhere, so they count as zero here and the box is widened by their reach at the end.
    const Offset limits[] = {{{}, byVectors ? 0 : params.minimum.z}, {{}, byVectors ? 0 : params.maximum.z}};
    MovingBox box;
    for (const Vector& place : places)
        for (const Offset& start : limits)
            for (const Offset& end : segment.moves() ? std::span<const Offset>(limits) : std::span(&start, 1))
                segment.add(box, displacedPoint(0, place, start),
                            displacedPoint(segment.lastEnd(), place, end));
    return widen(box, byVectors ? surface.displacer.getReach() : 0);
}

// How many segments a side wants. It is measured at the start of the motion, so that the faces that share the
// side agree.
float DisplacedFace::measure(const Vector& from, const Vector& to, int depth) const {
    // The most segments that a side may have; each split halves the number. The default of 256 does not count
    // as a limit: large floors would be too coarse.
    constexpr int usualLimit = 256;
    const int limit = surface.params.maxSubdivs;
    // A limit of 100 is kept as it is, while 256 or more gives 65536. Halving per level ends the
    // splitting: at depth 12 no side can get more than 65536 / 4096 = 16.
    const float most =
        limit < usualLimit ? float(limit) : std::ldexp(SplitTriangle::leafSegments, deepestSplit);
    return std::min(surface.displacer.getEdgeSegmentCount(getPoint(0, from), getPoint(0, to)),
                    std::ldexp(most, -depth));
}

float DisplacedFace::getMostSegments() const {
    float most = 0;
    for (int k = 0; k < 3; k++) most = std::max(most, measure(faceCorners[k], faceCorners[nextCorner(k)], 0));
    return most;
}

SplitTriangle DisplacedFace::getWhole(int thread) const {
    SplitTriangle whole;
    for (int k = 0; k < 3; k++) {
        whole.corners[k] = {faceCorners[k], faceCorners[k], sampleDisplacement(thread, faceCorners[k])};
        whole.sides[k] = measure(faceCorners[k], faceCorners[nextCorner(k)], 0);
    }
    return whole;
}

SplitTriangle::Corner DisplacedFace::findMiddle(int thread, float segments, const SplitTriangle::Corner& from,
                                                const SplitTriangle::Corner& to) const {
    const Vector place = midpoint(from.place, to.place);
    // No vertex stands in the middle of such a side, so the corner borrows the anchor and sample
    // of one end, while its place still moves on for the next split.
    if (segments <= 1) return {place, from.anchor, from.sample};
    const DisplacementSample own = sampleDisplacement(thread, place);
    return {place, place, segments < 2 ? fadeIn(segments, own, from.sample, to.sample) : own};
}

std::array<SplitTriangle, 4> DisplacedFace::split(const SplitTriangle& whole, int thread) const {
    using Corner = SplitTriangle::Corner;
    const int depth = whole.depth + 1;
    const std::array<Corner, 3>& corners = whole.corners;
    const std::array<float, 3>& sides = whole.sides;
    std::array<Corner, 3> middles;
    for (int k = 0; k < 3; k++) middles[k] = findMiddle(thread, sides[k], corners[k], corners[nextCorner(k)]);
    const auto half = [&](float segments, const Corner& from, const Corner& to) {
        const bool settled = segments <= SplitTriangle::leafSegments;
        // A settled side is not measured again: 12 becomes 6 and 6, whatever the surface would ask
        // for, which keeps it equal to the side of a neighbour that stopped at 12.
        return settled ? segments / 2 : measure(from.place, to.place, depth);
    };
    std::array<float, 3> inner;
    // inner[k] is shared by the middle triangle and the quarter at corner k + 1. Measured once, it
    // is the same for both.
    for (int k = 0; k < 3; k++) inner[k] = measure(middles[k].place, middles[nextCorner(k)].place, depth);

    std::array<SplitTriangle, 4> quarters;
    for (int k = 0; k < 3; k++) {
        const int before = previousCorner(k);
        // Corner k comes first and the order of the corners keeps the winding of the whole.
        quarters[k] = {{corners[k], middles[k], middles[before]},
                       {half(sides[k], corners[k], middles[k]), inner[before],
                        half(sides[before], middles[before], corners[k])},
                       depth};
    }
    quarters[3] = {middles, inner, depth};
    return quarters;
}

} // namespace KUtils
