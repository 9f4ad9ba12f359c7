#pragma once

// The weights of subdivision. Triangles follow Loop. Quads get Catmull and Clark's face and edge points;
// their vertices follow that scheme only where it is "classic", which asks for a mesh of quads alone.
// Elsewhere vertices follow Loop's rule, in which the far corner of a quad counts as half a neighbour.
//
// Patches compute in double precision. Neighbours reach the points that they share by different sums; rounded
// to floats these are the same, and no ray slips between them.

#include "sdk/types/vector.h"

#include <numbers>
#include <vector>

namespace KUtils {

// Loop's weight of all neighbours together: in a step of subdivision, and for the limit surface.
inline double loopWeight(double valence) {
    const double root = 3 + 2 * std::cos(2 * std::numbers::pi / valence);
    return (40 - root * root) / 64;
}
inline double loopLimitWeight(double valence) {
    const double beta = loopWeight(valence);
    return 8 * beta / (8 * beta + 3);
}

template<class P> P midpoint(const P& a, const P& b) { return (a + b) * 0.5f; }
template<class P> P quadFaceRule(const P& a, const P& b, const P& c, const P& d) {
    return (a + b + c + d) * 0.25f;
}
// The new point on the edge a b. left and right are the far corners of its triangles, or the middles of its
// quads' far sides.
template<class P> P edgeRule(const P& a, const P& b, const P& left, const P& right) {
    return ((a + b) * 3 + (left + right)) * 0.125f;
}

// What a vertex's new position is made of: shares of the vertex, of each neighbour along an edge and of each
// far corner of a quad.
struct VertexMask {
    double own, neighbour, farCorner;

    static VertexMask refining(int neighbours, int farCorners, bool classic);
    static VertexMask limit(int neighbours, int farCorners, bool classic);

    TracePoint operator()(const TracePoint& vertex, const TracePoint& neighbours,
                          const TracePoint& farCorners) const {
        return vertex * own + neighbours * neighbour + farCorners * farCorner;
    }
};

// A point of the limit surface. The tangents span its plane counter-clockwise; which way they look in it, and
// how long they are, depends on the neighbourhood's layout only.
struct LimitPoint {
    TracePoint point, tangentU, tangentV;
};

struct RingEntry {
    TracePoint point;
    bool joined = true; // to the centre by an edge; else it is the far corner of a quad
    bool held = false;
};

// A vertex and what surrounds it, counter-clockwise.
struct OneRing {
    static constexpr int closed = -1;

    TracePoint centre;
    bool held = false; // a held vertex stays where it is, and an edge between two of them stays straight
    std::vector<RingEntry> around;
    int border = closed; // index in the ring: no face lies between this entry and the one before

    int size() const { return int(around.size()); }
    const RingEntry& operator[](int i) const { return around[(i + 2 * size()) % size()]; }

    void refineInto(OneRing& finer, bool classic) const;
    LimitPoint getLimit(bool classic) const;
};

} // namespace KUtils
