/*
 * Bends the normal near sharp edges so that they look rounded. The constructor pairs the sides of
 * faces that share an edge, comparing vertices through findTwins, and marks the pairs whose
 * normals already agree. From the hit face, getNormal spreads across these pairs to the edges
 * within the radius and blends in the normals it finds there. It must be given the mesh that the
 * pairs were made from.
 */
#include "geometry/mesh/rounded_edges.h"

#include "geometry/mesh/twins.h"

#include <algorithm>
#include <tuple>

using KUtils::Vector;

namespace {

constexpr int maxEdges = 500; // the most that one query looks at

// An edge goes by the number of the corner where it begins, 3 * face + k. The next corner stays in
// the same face: 3, 4, 5, then 3 again.
int nextCorner(int k) { return k % 3 == 2 ? k - 2 : k + 1; }

Vector unitOrZero(const Vector& v) {
    const float size = v.length();
    return size < 1e-12f ? Vector() : v / size;
}

const Vector& position(MeshInfo& mesh, int corner) { return mesh.getVertices()[mesh.getFaces()[corner]]; }
Vector normalAt(MeshInfo& mesh, int corner) {
    return normalize0(mesh.getCornerNormal(corner / 3, corner % 3, 0));
}

} // namespace

RoundedEdges::RoundedEdges(MeshInfo& mesh)
    : partners(size_t(mesh.getNumFaces()) * 3, -1), smooth(partners.size()) {
    struct Side {
        int least, greatest, corner;
    };
    const std::vector<int> twins = findTwins(mesh);
    std::vector<Side> sides;
    for (int corner = 0; corner < int(partners.size()); corner++) {
        const int a = twins[size_t(mesh.getFaces()[corner])],
                  b = twins[size_t(mesh.getFaces()[nextCorner(corner)])];
        // An edge between twins has no length; it gets no partner and keeps -1.
        if (a != b) sides.push_back({std::min(a, b), std::max(a, b), corner});
    }
    // Where more than two faces share an edge, the later ones come first, and are joined two by two.
    std::sort(sides.begin(), sides.end(), [](const Side& x, const Side& y) {
        return std::tie(x.least, x.greatest, y.corner) < std::tie(y.least, y.greatest, x.corner);
    });
    // If corners 2, 10 and 20 begin the same edge, they are sorted as 20, 10, 2. Then 20 and 10
    // become partners, and 2 stays alone.
    for (size_t i = 0; i + 1 < sides.size(); i++) {
        const Side &one = sides[i], &other = sides[i + 1];
        if (one.least != other.least || one.greatest != other.greatest) continue;
        partners[size_t(one.corner)] = other.corner;
        partners[size_t(other.corner)] = one.corner;
        // The other face may run along the edge in either direction, so positions decide which of
        // its corners lies at the same end. The normals are compared at that end.
        const bool same = position(mesh, one.corner) == position(mesh, other.corner);
        const int atSameVertex = same ? other.corner : nextCorner(other.corner);
        const float cosine = dot(normalAt(mesh, one.corner), normalAt(mesh, atSameVertex));
        smooth[size_t(one.corner)] = smooth[size_t(other.corner)] = std::abs(cosine - 1) < 0.0001f;
        // Both sides are used up, so the partner must not start a pair of its own.
        i++;
    }
}

Vector RoundedEdges::getNormal(MeshInfo& mesh, int face, const float w[3], float radius) const {
    const Vector p = mesh.getInterpolatedPoint(face, w), n = unitOrZero(mesh.getInterpolatedNormal(face, w));
    const float perRadius = radius > 0 ? 1 / radius : 0;
    Vector sum;
    float weights = 0;

    // Adds how the edge bends the normal at p: the nearer, the more.
    auto addEdge = [&](int corner) {
        const int other = partners[size_t(corner)], end = nextCorner(corner);
        const Vector a = position(mesh, corner), e = position(mesh, end) - a;
        if (e.lengthSqr() < 1e-12) return;
        // s may lie beyond the ends of the edge, while inside is held within them. The distance to
        // the edge itself decides the weight, and the distance to its endless line the blend.
        const float s = dot(p - a, e) / float(e.lengthSqr()), inside = std::clamp(s, 0.0f, 1.0f);
        const float distance = (a + e * inside - p).length();
        if (distance > radius) return;
        auto sideNormal = [&](int first, int second) {
            const Vector n0 = normalAt(mesh, first), n1 = normalAt(mesh, second);
            return std::abs(dot(n0, n1) - 1) < 0.001f ? n0 : unitOrZero(n0 * (1 - inside) + n1 * inside);
        };
        const bool same = position(mesh, other) == position(mesh, corner);
        const int otherEnd = nextCorner(other);
        // The mean of both faces' normals at the nearest point. Where the other face runs the
        // opposite way its corners are swapped, because inside is measured from this corner's end.
        const Vector middle = normalize0(sideNormal(corner, end) +
                                         (same ? sideNormal(other, otherEnd) : sideNormal(otherEnd, other)));
        // On the edge t is 1 and gives the middle normal; at the radius it is 0 and gives n.
        // Halfway along the radius, next to the edge, t is 0.5 and the weight 0.5 to the fourth,
        // 0.0625.
        const float t = 1 - (p - (a + e * s)).length() * perRadius;
        const float weight = std::pow(1 - distance * perRadius, 4.0f);
        sum += (unitOrZero(n * (1 - t) + middle * t) - n) * weight;
        weights += weight;
    };

    int edges[maxEdges], edgeCount = 0, queue[maxEdges] = {face}, queued = 1;
    // Goes outward face by face. A face can be queued again through another edge, but the list of
    // edges seen keeps an edge from counting twice and so ends the search.
    for (int i = 0; i < queued; i++) {
        for (int corner = 3 * queue[i]; corner < 3 * queue[i] + 3; corner++) {
            const Vector a = position(mesh, corner), e = position(mesh, nextCorner(corner)) - a;
            const double length2 = e.lengthSqr();
            const float s = length2 < 1e-12 ? 0.5f : std::clamp(float(dot(p - a, e) / length2), 0.0f, 1.0f);
            if ((a + e * s - p).lengthSqr() > double(radius) * radius) continue;
            // Both sides of a pair give the same number this way. Without a partner, other is -1
            // and the corner itself remains.
            const int other = partners[size_t(corner)], edge = std::max(corner, other);
            if (std::find(edges, edges + edgeCount, edge) != edges + edgeCount) continue;
            if (edgeCount == maxEdges) break;
            edges[edgeCount++] = edge;
            if (other < 0) continue;
            // Reached with a partner only, which addEdge needs. Smooth edges bend nothing but are
            // still crossed, as a sharp one may lie behind them.
            if (!smooth[size_t(corner)]) addEdge(edge);
            if (queued < maxEdges) queue[queued++] = other / 3;
        }
    }
    // The sum holds differences from n, so n is added back before scaling to unit length. Without
    // an edge in reach, n is returned as it is.
    return weights >= 1e-12f ? unitOrZero(sum / weights + n) : n;
}
