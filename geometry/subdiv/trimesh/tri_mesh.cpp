/*
 * Keeps the derived data of a mesh in step with its faces and vertices. buildEdges is the centre:
 * it finds the edges, recomputes the original set's normals and throws the strips away, and the
 * functions here that change faces end by calling it. buildStrips therefore has to run after the
 * last such change, and it needs current edges. The transformed set is a second copy of the
 * vertices with normals of its own, which the drawing functions compute when their number does not
 * match the faces.
 */
#include "geometry/subdiv/trimesh/tri_mesh.h"

namespace KUtils {

// The copied strips do not survive buildEdges; call buildStrips again if they are needed.
void TriMesh::copyFrom(const TriMesh& other) {
    *this = other;
    computeNormals(transformed);
    buildEdges();
}

void TriMesh::computeNormals(Set set) {
    Shape& shape = shapes[set];
    shape.vertexNormals.assign(shape.vertices.size(), {});
    shape.faceNormals.clear();
    shape.faceAreas.clear();
    if (shape.vertices.empty()) return;
    for (const TriMeshFace& face : faces) {
        const auto [a, b, c] = atCorners(shape.vertices, face.vertex);
        // Its length is twice the area: legs of 3 and 4 at a right angle give 12. Adding it to the
        // corners before normalizing lets large faces weigh more in the vertex normals.
        const Vector normal = cross(b - a, c - a);
        shape.faceAreas.push_back(normal.length());
        shape.faceNormals.push_back(normalize0(normal));
        for (int vertex : face.vertex) shape.vertexNormals[vertex] += normal;
    }
    for (Vector& normal : shape.vertexNormals) normal = normalize0(normal);
}

// Edges are filed in a chain at their smaller vertex.
void TriMesh::buildEdges() {
    edges.clear();
    strips.clear();
    // Transformed vertices of another count belong to an older mesh, and faces could point past
    // their end.
    if (shapes[transformed].vertices.size() != vertices().size()) shapes[transformed] = {};
    computeNormals();

    constexpr int none = -1;
    std::vector<int> head(vertices().size(), none), next;
    for (int f = 0; f < faceCount(); f++) {
        TriMeshFace& face = faces[f];
        for (int k = 0; k < 3; k++) {
            const int from = face.vertex[k], to = face.vertex[nextCorner(k)];
            // Both directions of an edge lead to the same chain: 5 to 2 and 2 to 5 are filed at
            // vertex 2 and told apart from others by the 5.
            const auto [smaller, larger] = std::minmax(from, to);
            int e = head[smaller];
            while (e != none && std::max(edges[e].from, edges[e].to) != larger) e = next[e];
            if (e == none) {
                e = edgeCount();
                // The new edge becomes the head and the old head its successor, so next grows in
                // step with edges.
                next.push_back(std::exchange(head[smaller], e));
                edges.emplace_back();
                edges[e].from = from;
                edges[e].to = to;
            }
            TriMeshEdge& edge = edges[e];
            const TriMeshEdge::Use use{f, k, face.vertex[previousCorner(k)]};
            // A third face on the same edge is counted and adds to the value, but gets no Use;
            // across knows the first two only.
            if (edge.faceCount == 0) edge.first = use;
            if (edge.faceCount == 1) edge.second = use;
            edge.faceCount++;
            edge.value += face.edgeValue;
            edge.visible |= face.edgeValue[k] > 0;
            face.edge[k] = e;
        }
    }
    // An edge is made only when a face uses it, so the count is at least 1.
    for (TriMeshEdge& edge : edges) edge.value /= float(edge.faceCount);
}

uint64_t TriMesh::getMemUsage() const {
    uint64_t bytes = edges.size() * sizeof(TriMeshEdge) + strips.size() * sizeof(int);
    for (const Shape& shape : shapes) {
        bytes +=
            (shape.vertices.size() + shape.vertexNormals.size() + shape.faceNormals.size()) * sizeof(Vector);
        bytes += shape.faceAreas.size() * sizeof(float);
    }
    return bytes;
}

StaticBox TriMesh::getBounds() const {
    StaticBox box;
    for (const Vector& p : vertices()) box.add(p);
    return box;
}

void TriMesh::transform(const Transform& tm) {
    std::vector<Vector>& placed = shapes[transformed].vertices;
    // Starts from the original vertices each time, so transforms do not add up.
    placed = vertices();
    for (Vector& p : placed) p = tm * p;
}

// Needs the original set's normals. The result is not normalized: halfway between two unit normals
// at a right angle its length is about 0.71.
Vector TriMesh::interpolateNormal(int face, const Vector& weights) const {
    return interpolate(atCorners(shapes[original].vertexNormals, faces[face].vertex), weights);
}

const TriMesh::Shape* TriMesh::getShapeWithNormals(Set set) {
    const Shape& shape = shapes[set];
    if (shape.vertices.empty()) return nullptr;
    // Only the count is compared. After a new transform with the same faces, the caller has to run
    // computeNormals(transformed) to refresh the normals.
    if (shape.faceNormals.size() != faces.size()) computeNormals(set);
    return &shape;
}

void TriMesh::drawEdges(MeshDrawer& drawer, int tag, Set set) const {
    const std::vector<Vector>& p = shapes[set].vertices;
    if (p.empty()) return;
    for (const TriMeshEdge& edge : edges) drawer.drawLine(p[edge.from], p[edge.to], tag);
}

void TriMesh::drawEdgesWithNormals(MeshDrawer& drawer, int tag, Set set) {
    const Shape* shape = getShapeWithNormals(set);
    if (!shape) return;
    const std::vector<Vector>&p = shape->vertices, &n = shape->vertexNormals;
    for (const TriMeshEdge& edge : edges)
        drawer.drawLineWithNormals(p[edge.from], p[edge.to], n[edge.from], n[edge.to], tag);
}

void TriMesh::drawFaces(MeshDrawer& drawer, int tag, Set set) {
    const Shape* shape = getShapeWithNormals(set);
    if (!shape) return;
    for (const TriMeshFace& face : faces)
        drawer.drawTriangle(atCorners(shape->vertices, face.vertex),
                            atCorners(shape->vertexNormals, face.vertex), tag);
}

void TriMesh::drawFlatFaces(MeshDrawer& drawer, int tag, Set set) {
    const Shape* shape = getShapeWithNormals(set);
    if (!shape) return;
    for (int f = 0; f < faceCount(); f++) {
        const Vector& n = shape->faceNormals[f];
        drawer.drawTriangle(atCorners(shape->vertices, faces[f].vertex), {n, n, n}, tag);
    }
}

// Extends a strip from the face across its edge between a and b, and goes on across the edge between b and
// the new vertex.
void TriMesh::growStrip(int face, int a, int b, std::vector<bool>& visited, std::vector<int>& out) const {
    while (true) {
        const auto& own = faces[face].edge;
        // The neighbour may run along the edge the other way, so the ends are compared without
        // order.
        const auto e = std::ranges::find_if(
            own, [&](int i) { return std::minmax(edges[i].from, edges[i].to) == std::minmax(a, b); });
        if (e == own.end() || edges[*e].isBoundary()) return;
        const TriMeshEdge::Use& next = edges[*e].across(face);
        if (visited[next.face]) return;
        visited[next.face] = true;
        out.push_back(next.opposite);
        face = next.face;
        // With a = 1, b = 2 and a new vertex 3, the strip goes on across the edge from 2 to 3.
        // Each round marks a face as visited, so the loop ends.
        a = std::exchange(b, next.opposite);
    }
}

void TriMesh::buildStrips() {
    strips.clear();
    std::vector<bool> visited(faces.size());
    for (int f = 0; f < faceCount(); f++) {
        if (visited[f]) continue;
        visited[f] = true;
        const TriMeshFace& face = faces[f];
        // Starts at an edge with an unused neighbour, and puts that edge's ends last in ahead so
        // that the strip can grow across it. With none, slot 1 gives the corners in their own
        // order.
        const auto open = std::ranges::find_if(
            face.edge, [&](int e) { return !edges[e].isBoundary() && !visited[edges[e].across(f).face]; });
        const int slot = open == face.edge.end() ? 1 : int(open - face.edge.begin());

        std::vector<int> ahead{face.vertex[previousCorner(slot)], face.vertex[slot],
                               face.vertex[nextCorner(slot)]};
        std::vector<int> behind;
        growStrip(f, ahead[1], ahead[2], visited, ahead);
        growStrip(f, ahead[1], ahead[0], visited, behind);
        // For example 0 1 2 with 5 behind it becomes 5 5 0 1 2, which leaves 0 1 2 at an even
        // place.
        if (behind.size() % 2) behind.push_back(behind.back()); // a face without area restores the winding
        strips.insert(strips.end(), behind.rbegin(), behind.rend());
        strips.insert(strips.end(), ahead.begin(), ahead.end());
        strips.push_back(stripEnd);
    }
}

void TriMesh::compactVertices() {
    std::vector<bool> used(vertices().size());
    for (const TriMeshFace& face : faces)
        for (int vertex : face.vertex) used[vertex] = true;
    std::vector<int> renumbered(used.size());
    std::vector<Vector> kept;
    for (int v = 0; v < vertexCount(); v++) {
        // The number of vertices kept so far is the new number. If only 0 and 2 of three are used,
        // the table is 0, 1, 1; no face asks for the middle entry.
        renumbered[v] = int(kept.size());
        if (used[v]) kept.push_back(vertices()[v]);
    }
    for (TriMeshFace& face : faces) face.vertex = atCorners(renumbered, face.vertex);
    vertices() = std::move(kept);
    buildEdges();
}

void TriMesh::removeSmallFaces(float threshold) {
    computeNormals();
    std::vector<float>& areas = shapes[original].faceAreas;
    for (size_t f = 0; f < faces.size();) {
        if (!(areas[f] < threshold)) {
            f++;
            continue;
        }
        // The last face fills the gap and its area moves along. f stays, since the moved face has
        // not been tested yet; the order of the faces changes.
        areas[f] = areas[faces.size() - 1];
        faces[f] = faces.back();
        faces.pop_back();
    }
    buildEdges();
}

void TriMesh::append(const TriMesh& other) {
    const std::vector<Vector> moreVertices = other.vertices(); // the other may be this one
    for (TriMeshFace face : std::vector(other.faces)) {
        // The shift relies on the vertices being added after this loop: with 4 here, face 0 1 2
        // becomes 4 5 6.
        for (int& vertex : face.vertex) vertex += vertexCount();
        faces.push_back(face);
    }
    vertices().insert(vertices().end(), moreVertices.begin(), moreVertices.end());
    buildEdges();
}

void TriMesh::splitHiddenDiagonals() {
    std::vector<bool> diagonal(edges.size());
    // Each face goes by its own mark, so both halves of a quad have to mark the diagonal. One at a
    // boundary has no partner and stays.
    std::erase_if(faces, [&](const TriMeshFace& face) {
        for (int k = 0; k < 3; k++) {
            if (!(face.edgeValue[k] < 0) || edges[face.edge[k]].isBoundary()) continue;
            diagonal[face.edge[k]] = true;
            return true;
        }
        return false;
    });
    std::vector<Vector>& p = vertices();
    for (int e = 0; e < edgeCount(); e++) {
        if (!diagonal[e]) continue;
        const int from = edges[e].from, to = edges[e].to;
        // The edge list is still the one from before the faces were erased. Its face numbers no
        // longer hold, but its vertex numbers do.
        const int left = edges[e].first.opposite, right = edges[e].second.opposite, centre = vertexCount();
        p.push_back((p[from] + p[to] + p[left] + p[right]) * 0.25f);
        // The four keep the winding of the two faces they replace. A box goes from 12 faces to 24
        // and from 8 vertices to 14.
        faces.push_back({{from, centre, left}});
        faces.push_back({{centre, to, left}});
        faces.push_back({{right, centre, from}});
        faces.push_back({{right, to, centre}});
    }
    buildEdges();
}

} // namespace KUtils
