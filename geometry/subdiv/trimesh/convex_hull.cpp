// The hull grows point by point: the faces that a point sees give way to a fan from their horizon.

#include "geometry/subdiv/trimesh/shapes.h"

namespace KUtils {

namespace {

constexpr Vector hullEdgeValues(0.4f, 0.3f, 0);

// Six times the volume of the tetrahedron; positive when p sees the front of the face a b c.
double volume(const Vector& a, const Vector& b, const Vector& c, const Vector& p) {
    const TracePoint origin(a), u = TracePoint(b) - origin, v = TracePoint(c) - origin;
    return dot(cross(u, v), TracePoint(p) - origin);
}

// Swaps to "place" the first vertex from there on whose measure is enough, or the one with the greatest.
template<class Measure>
void choose(std::vector<Vector>& p, size_t place, double enough, const Measure& measure) {
    for (size_t i = place + 1; i < p.size() && measure(p[place]) < enough; i++)
        if (measure(p[i]) > measure(p[place])) std::swap(p[place], p[i]);
}

void startHull(TriMesh& mesh) {
    std::vector<Vector>& p = mesh.vertices();
    choose(p, 1, 1e-6, [&](const Vector& q) { return (q - p[0]).lengthSqr(); });
    choose(p, 2, 1e-6, [&](const Vector& q) { return cross(p[1] - p[0], q - p[0]).lengthSqr(); });
    choose(p, 3, 0.1, [&](const Vector& q) { return std::abs(volume(p[0], p[1], p[2], q)); });
    if (volume(p[0], p[1], p[2], p[3]) > 0) std::swap(p[2], p[3]);
    for (const std::array<int, 3>& face : {std::array{0, 1, 2}, {0, 2, 3}, {1, 0, 3}, {2, 1, 3}})
        mesh.faces.push_back({face, hullEdgeValues});
}

bool sees(const Vector& p, const std::array<Vector, 3>& face) {
    constexpr double rounding = 1e-13;
    const auto& [a, b, c] = face;
    return volume(a, b, c, p) > rounding * length(b - a) * length(c - a) * length(p - a);
}

} // namespace

void makeConvexHull(TriMesh& mesh) {
    mesh.faces.clear();
    if (mesh.vertexCount() >= 4) startHull(mesh);
    std::vector<std::pair<int, int>> seenEdges;
    for (int i = 4; i < mesh.vertexCount(); i++) {
        seenEdges.clear();
        std::erase_if(mesh.faces, [&](const TriMeshFace& face) {
            if (!sees(mesh.vertices()[i], atCorners(mesh.vertices(), face.vertex))) return false;
            for (int k = 0; k < 3; k++) seenEdges.emplace_back(face.vertex[k], face.vertex[nextCorner(k)]);
            return true;
        });
        std::ranges::sort(seenEdges);
        for (const auto& [from, to] : seenEdges)
            if (!std::ranges::binary_search(seenEdges, std::pair(to, from)))
                mesh.faces.push_back({{i, from, to}, hullEdgeValues});
    }
    mesh.buildEdges();
}

} // namespace KUtils
