/*
 * Puts polygons together again from triangles whose inner edges are hidden. The constructor goes
 * through the faces in order: findEnd tells where a polygon's triangles end, and addLoop appends
 * its vertices to an array that all polygons share. A second pass then sets the pointers into that
 * array and works out the centers. All steps rely on a polygon of n triangles having n + 2
 * vertices.
 */
#include "geometry/mesh/polygons.h"

#include <algorithm>
#include <set>

using KUtils::Vector;

namespace {

struct Edge {
    int a, b;
};

Edge edgeOf(MeshInfo& mesh, int face, int k) {
    const int* corner = mesh.getFaces() + 3 * face;
    // The last edge wraps round: for k = 2 it leads from corner 2 to corner 0.
    return {corner[k], corner[(k + 1) % 3]};
}

// The vertices around a polygon from its visible edges. Where these form no single loop, the rest is filled
// with the first vertex.
std::vector<int> walkAround(const std::vector<Edge>& edges, int length) {
    std::vector<int> loop(size_t(length), edges.empty() ? 0 : edges[0].a);
    if (edges.empty()) return loop;
    std::vector<std::pair<int, int>> ends; // vertex, edge
    for (size_t i = 0; i < edges.size(); i++) {
        ends.push_back({edges[i].a, int(i)});
        ends.push_back({edges[i].b, int(i)});
    }
    std::sort(ends.begin(), ends.end());
    int edge = 0, vertex = edges[0].b;
    for (int i = 1; i < length && vertex != loop[0]; i++) {
        loop[size_t(i)] = vertex;
        // The ends are sorted by vertex, so this finds the first edge at the vertex. If that is
        // the edge just walked, the next entry is the way on. Edges may be followed against their
        // direction.
        auto next = std::lower_bound(ends.begin(), ends.end(), std::pair(vertex, 0));
        if (next->second == edge) next++;
        if (next == ends.end() || next->first != vertex) break;
        edge = next->second;
        vertex = edges[size_t(edge)].a == vertex ? edges[size_t(edge)].b : edges[size_t(edge)].a;
    }
    return loop;
}

} // namespace

PolygonMesh::PolygonMesh(MeshInfo& mesh, const KUtils::IntList& firstVertices) {
    const int faceCount = mesh.getNumFaces();
    facePolygons.resize(size_t(faceCount));
    int large = 0;
    for (int first = 0, end; first < faceCount; first = end) {
        end = findEnd(mesh, first);
        std::fill(facePolygons.begin() + first, facePolygons.begin() + end, getCount());
        // The pointer stays null for now, because the vertex array can still move as it grows.
        polygons.push_back({end - first + 2, nullptr, first});
        addLoop(mesh, first, end);
        if (end - first < 3) continue;
        // The list has entries for polygons of three or more triangles alone, hence the separate
        // count. Loop 4, 5, 6, 7, 8 with first vertex 6 becomes 6, 7, 8, 4, 5. A vertex that is
        // not in the loop changes nothing.
        if (large < firstVertices.count()) {
            auto loop = vertices.end() - (end - first + 2);
            auto start = std::find(loop, vertices.end(), firstVertices[large]);
            if (start != vertices.end()) std::rotate(loop, start, vertices.end());
        }
        large++;
    }
    int* loop = vertices.data();
    for (MeshPolygon& polygon : polygons) {
        polygon.vertices = loop;
        loop += polygon.vertexCount;
        Vector sum;
        for (int* v = polygon.vertices; v < loop; v++) sum += mesh.getVertices()[*v];
        centers.push_back(sum / float(polygon.vertexCount));
    }
}

// The index behind the polygon's last triangle, with which every hidden edge has met its partner.
int PolygonMesh::findEnd(MeshInfo& mesh, int face) const {
    std::set<std::pair<int, int>> hidden;
    int open = 0;
    do {
        for (int k = 0; k < 3; k++) {
            if (mesh.isEdgeShown(face, k)) continue;
            const Edge edge = edgeOf(mesh, face, k);
            // Stored with the smaller vertex first, so both directions match. An edge opens at its
            // first sight and closes at its second: two triangles with one hidden edge between
            // them count 1, then 0. An edge without a partner extends the polygon to the last
            // face.
            open += hidden.insert(std::minmax(edge.a, edge.b)).second ? 1 : -1;
        }
        face++;
    } while (open > 0 && face < mesh.getNumFaces());
    return face;
}

void PolygonMesh::addLoop(MeshInfo& mesh, int first, int end) {
    const int* corners = mesh.getFaces() + 3 * first;
    if (end - first < 3) {
        vertices.insert(vertices.end(), corners, corners + 3);
        // Triangles (4, 5, 6) and (4, 6, 7) give 4, 5, 6, 7.
        if (end - first == 2) vertices.push_back(corners[5]);
        return;
    }
    std::vector<Edge> shown;
    for (int face = first; face < end; face++)
        for (int k = 0; k < 3; k++)
            if (mesh.isEdgeShown(face, k)) shown.push_back(edgeOf(mesh, face, k));
    const std::vector<int> loop = walkAround(shown, end - first + 2);
    vertices.insert(vertices.end(), loop.begin(), loop.end());
}
