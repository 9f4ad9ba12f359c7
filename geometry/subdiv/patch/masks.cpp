/*
 * Moves a vertex and its ring one step finer, or takes the vertex to the limit surface, by
 * weighted sums of the points around it. A mask holds the weights; apply sums the ring's joined
 * entries and far corners separately and hands both sums to the mask. Ring entries are refined one
 * by one from the old points beside them. Positions on a border come from the border curve alone,
 * and a held centre keeps its place.
 */
#include "geometry/subdiv/patch/masks.h"

#include <complex>
#include <numbers>

namespace KUtils {

namespace {

using std::numbers::pi;

// The shares sum to 1, so a mask does not depend on where the origin lies. With six neighbours
// loopWeight gives (40 - 16) / 64 = 3/8: the vertex keeps 5/8 and each neighbour gets 1/16. Four
// neighbours and four far corners make valence 6 as well, with 1/32 for a far corner.
VertexMask loopMask(int neighbours, int farCorners, double (*weight)(double)) {
    const double valence = neighbours + farCorners / 2.0, share = weight(valence);
    return {1 - share, share / valence, share / valence / 2};
}

TracePoint apply(const OneRing& ring, VertexMask (*makeMask)(int, int, bool), bool classic) {
    TracePoint neighbours, farCorners;
    int joined = 0;
    for (const RingEntry& entry : ring.around) {
        (entry.joined ? neighbours : farCorners) += entry.point;
        joined += entry.joined;
    }
    return makeMask(joined, ring.size() - joined, classic)(ring.centre, neighbours, farCorners);
}

// The border is a cubic B-spline.
TracePoint borderVertexRule(const OneRing& ring) {
    return (ring[ring.border].point + ring[ring.border - 1].point + ring.centre * 6.0) * (1.0 / 8);
}
TracePoint borderLimit(const OneRing& ring) {
    return (ring[ring.border].point + ring[ring.border - 1].point + ring.centre * 4.0) * (1.0 / 6);
}

TracePoint refineEntry(const OneRing& ring, int i) {
    const TracePoint& point = ring[i].point;
    const bool onBorder = ring.border != OneRing::closed && (i == ring.border || i == ring.border - 1);
    if (onBorder || (ring.held && ring[i].held && ring[i].joined)) return midpoint(ring.centre, point);
    // A far corner becomes the middle of its quad. The entries on either side of it are the quad's
    // other two corners, so it stays a far corner in the finer ring.
    if (!ring[i].joined) return quadFaceRule(ring.centre, point, ring[i + 1].point, ring[i - 1].point);
    const auto beside = [&](int way) {
        // If the next entry is a far corner, the quad's side opposite this edge runs from it to
        // the entry two places on.
        const RingEntry& next = ring[i + way];
        return next.joined ? next.point : midpoint(next.point, ring[i + 2 * way].point);
    };
    return edgeRule(ring.centre, point, beside(1), beside(-1));
}

// The tangent that leads from the border into the surface.
TracePoint inwardTangent(const OneRing& ring) {
    const int n = ring.size(), first = ring.border;
    const auto spoke = [&](int k) { return ring[first + k].point - ring.centre; };
    if (n == 2) return spoke(0) + spoke(1);
    if (n == 3) return spoke(1);
    // The n spokes bound n - 1 faces, which are taken to fill a half turn evenly.
    const double theta = pi / (n - 1);
    TracePoint inner;
    for (int k = 1; k < n - 1; k++) inner += spoke(k) * std::sin(k * theta);
    return inner * (2 - 2 * std::cos(theta)) - (spoke(0) + spoke(n - 1)) * std::sin(theta);
}

std::pair<TracePoint, TracePoint> limitTangents(const OneRing& ring) {
    if (ring.border != OneRing::closed)
        return {ring[ring.border].point - ring[ring.border - 1].point, inwardTangent(ring)};
    const std::complex<double> turn = std::polar(1.0, 2 * pi / ring.size());
    std::complex<double> phase = 1;
    TracePoint u, v;
    for (const RingEntry& entry : ring.around) {
        u += (entry.point - ring.centre) * phase.real();
        v += (entry.point - ring.centre) * phase.imag();
        phase *= turn;
    }
    return {u, v};
}

TracePoint cornerLimitPosition(const OneRing& ring, bool classic) {
    return ring.border == OneRing::closed ? apply(ring, VertexMask::limit, classic) : borderLimit(ring);
}

} // namespace

VertexMask VertexMask::refining(int neighbours, int farCorners, bool classic) {
    if (!classic || neighbours != farCorners) return loopMask(neighbours, farCorners, loopWeight);
    const double n = neighbours;
    // For n = 4 this gives 9/16, 3/32 and 1/64.
    return {(4 * n - 7) / (4 * n), 3 / (2 * n * n), 1 / (4 * n * n)};
}

VertexMask VertexMask::limit(int neighbours, int farCorners, bool classic) {
    if (!classic || neighbours != farCorners) return loopMask(neighbours, farCorners, loopLimitWeight);
    const double n = neighbours;
    return {n / (n + 5), 4 / (n * (n + 5)), 1 / (n * (n + 5))};
}

void OneRing::refineInto(OneRing& finer, bool classic) const {
    // The copy brings the flags, the border and the ring's size; only positions change after it.
    // finer must be another ring, since the entries are computed from the old centre.
    finer = *this;
    if (!held)
        finer.centre =
            border == closed ? apply(*this, VertexMask::refining, classic) : borderVertexRule(*this);
    for (int i = 0; i < size(); i++) finer.around[i].point = refineEntry(*this, i);
}

LimitPoint OneRing::getLimit(bool classic) const {
    const auto [tangentU, tangentV] = limitTangents(*this);
    return {held ? centre : cornerLimitPosition(*this, classic), tangentU, tangentV};
}

} // namespace KUtils
