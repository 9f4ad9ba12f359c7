/*
 * Turns a triangle mesh into triangle and quad faces and hands out, for each face, the patch data
 * needed to subdivide it. The constructor's steps build on each other: bad triangles go first,
 * then edges are built, crowded ones are split so that none joins more than two triangles, faces
 * are formed, and only then can the rings around vertices be walked. computeEdgeLevels() must run
 * before getGrid() or getPatch(), which read its tables. Inside, triangles have compact numbers;
 * sourceFaces and triangles translate to and from the scene's numbers, by which map faces are
 * indexed.
 */
#include "geometry/subdiv/patch/control_mesh.h"

namespace KUtils {

ControlMesh::ControlMesh(TriMesh source) : mesh(std::move(source)) {
    removeBadTriangles();
    mesh.buildEdges();
    splitCrowdedEdges();
    findFaces();
    markManifoldVertices();
}

void ControlMesh::removeBadTriangles() {
    const auto isUsable = [this](int vertex) {
        return vertex >= 0 && vertex < mesh.vertexCount() &&
               std::isfinite(mesh.vertices()[vertex].lengthSqr());
    };
    std::vector<std::pair<std::array<int, 3>, int>> keys;
    for (int f = 0; f < mesh.faceCount(); f++) {
        // Sorted vertices make triangles equal whatever their winding or first corner.
        std::array<int, 3> key = mesh.faces[f].vertex;
        std::ranges::sort(key);
        if (key[0] != key[1] && key[1] != key[2] && std::ranges::all_of(key, isUsable))
            keys.emplace_back(key, f);
    }
    degenerateCount = mesh.faceCount() - int(keys.size());

    // Sorting by key and then by number puts the earliest of equal triangles first, and that one
    // is kept.
    std::ranges::sort(keys);
    for (size_t i = 0; i < keys.size(); i++)
        if (i == 0 || keys[i].first != keys[i - 1].first) sourceFaces.push_back(keys[i].second);
    duplicateCount = int(keys.size() - sourceFaces.size());

    // Back in ascending order, sourceFaces[t] is never below t, so the faces can be moved down in
    // place. If triangle 1 of four repeats triangle 0, sourceFaces becomes 0, 2, 3 and triangles
    // 0, -1, 1, 2.
    std::ranges::sort(sourceFaces);
    triangles.assign(mesh.faces.size(), -1);
    for (size_t t = 0; t < sourceFaces.size(); t++) {
        triangles[sourceFaces[t]] = int(t);
        mesh.faces[t] = mesh.faces[sourceFaces[t]];
    }
    mesh.faces.resize(sourceFaces.size());
}

// An edge of more than two triangles becomes a border of each.
void ControlMesh::splitCrowdedEdges() {
    for (int t = 0; t < mesh.faceCount(); t++)
        for (int slot = 0; slot < 3; slot++) {
            TriMeshFace& triangle = mesh.faces[t];
            // This is a copy because push_back may move the edges. The first triangle keeps the
            // old edge and each other one gets its own.
            TriMeshEdge edge = mesh.edges[triangle.edge[slot]];
            if (edge.faceCount <= 2 || edge.first.face == t) continue;
            edge.first = {t, slot, triangle.vertex[previousCorner(slot)]};
            triangle.edge[slot] = mesh.edgeCount();
            mesh.edges.push_back(edge);
        }
    // The counts are lowered only now, since the loop above has to recognise a crowded edge at
    // each of its triangles.
    for (TriMeshEdge& edge : mesh.edges)
        if (edge.faceCount > 2) edge.faceCount = 1;
}

void ControlMesh::findFaces() {
    const auto isHidden = [this](int e) { return !mesh.edges[e].visible; };
    // A triangle can be half of one quad only. With two or more hidden edges it shows them all,
    // which leaves at most one hidden edge per triangle.
    for (const TriMeshFace& triangle : mesh.faces)
        if (std::ranges::count_if(triangle.edge, isHidden) > 1)
            for (int e : triangle.edge) mesh.edges[e].visible = true;

    faceOfTriangle.assign(mesh.faces.size(), -1);
    for (TriMeshEdge& edge : mesh.edges) {
        const auto [a, b] = std::pair(edge.first, edge.second);
        // Triangles of opposite winding make no quad.
        edge.visible =
            edge.visible || edge.isBoundary() || vertexAt({a.face, a.slot}) == vertexAt({b.face, b.slot});
        if (edge.visible) continue;
        faceOfTriangle[a.face] = faceOfTriangle[b.face] = faceCount();
        // If a runs A, B, C and b runs B, A, D over the hidden edge AB, the quad is D, B, C, A.
        // Corners 0 and 3 lie in b, 1 and 2 in a, and the edge leaving each corner is a side of
        // the quad.
        faces.push_back({true,
                         {{{b.face, previousCorner(b.slot)},
                           {a.face, nextCorner(a.slot)},
                           {a.face, previousCorner(a.slot)},
                           {b.face, nextCorner(b.slot)}}}});
    }
    // Triangles come after all quads; hasTriangles() looks only at the last face.
    for (int t = 0; t < mesh.faceCount(); t++) {
        if (faceOfTriangle[t] >= 0) continue;
        faceOfTriangle[t] = faceCount();
        faces.push_back({false, {{{t, 0}, {t, 1}, {t, 2}}}});
    }
}

// A vertex is manifold when one walk around it meets all its edges.
void ControlMesh::markManifoldVertices() {
    std::vector<int> valences(mesh.vertices().size());
    for (const TriMeshEdge& edge : mesh.edges) {
        valences[edge.from] += edge.visible;
        valences[edge.to] += edge.visible;
    }
    manifold.assign(valences.size(), true);
    for (int f = 0; f < faceCount(); f++)
        for (int k = 0; k < faces[f].sideCount(); k++) {
            // The exchange leaves 0 behind, so each vertex is walked once. Two triangles that
            // touch only at a vertex give it valence 4, but a walk meets 2 edges, so it is not
            // manifold.
            const int vertex = vertexAt(faces[f][k]), valence = std::exchange(valences[vertex], 0);
            if (!valence) continue;
            manifold[vertex] =
                std::ranges::count(gatherRing(f, k, nullptr).around, true, &Neighbour::joined) == valence;
        }
}

// A fine edge raises the level of the other edges of its triangles, and in a second pass these do the same:
// levels change gradually.
void ControlMesh::computeEdgeLevels(const std::function<float(int, int)>& edgeSegmentCount) {
    edgeLevels.clear();
    for (const TriMeshEdge& edge : mesh.edges) {
        // A count of 5.9 is cut to 5 and gives level 3, or 8 segments. NaN passes through min and
        // ends as level 0.
        const float segments = std::min(edgeSegmentCount(edge.from, edge.to), float(1 << deepestLevel));
        edgeLevels.push_back(uint8_t(levelFor(std::trunc(segments))));
    }
    for (int pass = 0; pass < 2; pass++) {
        // Reading from a copy lets a level travel one triangle per pass, whatever the order of the
        // triangles. Hidden edges receive levels but pass none on.
        const std::vector<uint8_t> before = edgeLevels;
        for (const TriMeshFace& triangle : mesh.faces) {
            uint8_t finest = 0;
            for (int e : triangle.edge)
                if (mesh.edges[e].visible) finest = std::max(finest, before[e]);
            for (int e : triangle.edge) edgeLevels[e] = std::max(edgeLevels[e], finest);
        }
    }
    // A vertex gets the lowest level among its edges, hidden ones included; one without edges
    // keeps the deepest.
    vertexLevels.assign(mesh.vertices().size(), deepestLevel);
    for (int e = 0; e < mesh.edgeCount(); e++)
        for (int vertex : {mesh.edges[e].from, mesh.edges[e].to})
            vertexLevels[vertex] = std::min(vertexLevels[vertex], edgeLevels[e]);
}

ControlMesh::Corner ControlMesh::findCorner(int triangle, int vertex) const {
    // The vertex must belong to the triangle, or the slot comes out as 3.
    const std::array<int, 3>& corners = mesh.faces[triangle].vertex;
    return {triangle, int(std::ranges::find(corners, vertex) - corners.begin())};
}

bool ControlMesh::isSeam(const TriMeshEdge& edge, const int* mapFaces) const {
    // An edge is a seam if its two triangles use different map vertices at either end.
    const auto parts = [&](int vertex) {
        return mapVertexAt(findCorner(edge.first.face, vertex), mapFaces) !=
               mapVertexAt(findCorner(edge.second.face, vertex), mapFaces);
    };
    return !edge.isBoundary() && (parts(edge.from) || parts(edge.to));
}

ControlMesh::MapLayout ControlMesh::buildMapSeams(const int* mapFaces, int mapVertexCount,
                                                  MapBorders borders) const {
    const std::vector<bool> none(size_t(mapVertexCount), false);
    // The layout keeps the pointer, so the map faces must outlive it.
    MapLayout layout{mapFaces, none, none};
    for (int t = 0; t < mesh.faceCount(); t++)
        for (int slot = 0; slot < 3; slot++) {
            const TriMeshEdge& edge = mesh.edges[edgeAt({t, slot})];
            const bool seam = isSeam(edge, mapFaces);
            const bool held = borders == MapBorders::all ? seam || edge.isBoundary()
                                                         : seam && borders == MapBorders::internal;
            // Each triangle marks its own map vertices. Where one side of a seam uses 4 and the
            // other 9, both end up marked.
            for (int end : {slot, nextCorner(slot)}) {
                const int mapVertex = mapVertexAt({t, end}, mapFaces);
                if (seam) layout.onSeam[mapVertex] = true;
                if (held) layout.held[mapVertex] = true;
            }
        }
    return layout;
}

// Walks around the vertex from face to face. It starts in the face of the edge "way", and leaves it across
// that edge. false: a border or a seam ended the walk before it came back to that face.
bool ControlMesh::walkRing(int vertex, Corner way, const int* mapFaces, std::vector<Neighbour>& out) const {
    // Home is compared as a face, not a triangle, because the walk may return through the other
    // half of a quad.
    const int home = faceOfTriangle[way.triangle];
    out.push_back({{way.triangle, vertexAt(way) == vertex ? nextCorner(way.slot) : way.slot}, true});
    while (true) {
        const TriMeshEdge& edge = mesh.edges[edgeAt(way)];
        // Seams on hidden edges are passed over, so a quad is never cut along its diagonal.
        if (edge.isBoundary() || (mapFaces && edge.visible && isSeam(edge, mapFaces))) return false;
        const auto [triangle, entry, opposite] = edge.across(way.triangle);
        if (faceOfTriangle[triangle] == home) return true;

        // The walk goes on over the triangle's other edge at the vertex. Neighbours may have
        // opposite winding, so the shared edge can leave the vertex or arrive at it.
        const bool leavesVertex = vertexAt({triangle, entry}) == vertex;
        way = {triangle, leavesVertex ? previousCorner(entry) : nextCorner(entry)};
        const TriMeshEdge& far =
            mesh.edges[edgeAt({triangle, leavesVertex ? nextCorner(entry) : previousCorner(entry)})];
        // A hidden edge opposite the vertex means a quad whose far corner lies in the other half.
        // It goes before the next joined corner, to keep the ring in order.
        if (!far.visible) {
            const TriMeshEdge::Use& otherHalf = far.across(triangle);
            out.push_back({{otherHalf.face, previousCorner(otherHalf.slot)}, false});
        }
        // If the next edge is hidden, it is a diagonal through the vertex, and this neighbour is
        // the quad's far corner, hence not joined.
        out.push_back({{triangle, previousCorner(entry)}, mesh.edges[edgeAt(way)].visible});
    }
}

ControlMesh::Ring ControlMesh::gatherRing(int f, int k, const int* mapFaces) const {
    const Face& face = faces[f];
    const int vertex = vertexAt(face[k]);
    Ring ring;
    // A closed walk already ends at the face's other side. Inside a regular grid of quads it gives
    // 7 neighbours, and the face's own far corner makes 8, of which 4 are joined.
    if (!walkRing(vertex, face[k - 1], mapFaces, ring.around)) {
        ring.border = int(ring.around.size());
        walkRing(vertex, face[k], mapFaces, ring.around);
        // The second walk turns the other way, so it is reversed to keep one direction around the
        // vertex. Entries border - 1 and border are then the two ends of the gap; a lone triangle
        // has border 1.
        std::reverse(ring.around.begin() + ring.border, ring.around.end());
    }
    if (face.quad) ring.around.push_back({face[k + 2], false});
    return ring;
}

FaceGrid ControlMesh::getGrid(int f) const {
    FaceGrid grid{faces[f].quad, 0};
    // The finest side sets the level of the whole grid.
    for (int k = 0; k < grid.sideCount(); k++)
        grid.level = std::max<int>(grid.level, edgeLevels[edgeAt(faces[f][k])]);
    return grid;
}

SubdivPatch ControlMesh::getPatch(int f, const PointOf& pointOf, const MapLayout* layout) const {
    // The map vertex is read in the neighbour's own triangle, which lies on this side of any seam
    // because the ring ends there.
    const auto describe = [&](Corner corner, bool joined) {
        const int vertex = vertexAt(corner), mapVertex = layout ? mapVertexAt(corner, layout->faces) : -1;
        return RingEntry{pointOf(vertex, mapVertex), joined,
                         !manifold[vertex] || (layout && layout->held[mapVertex])};
    };
    SubdivPatch patch;
    patch.grid = getGrid(f);
    patch.classic = classic;
    for (int k = 0; k < patch.grid.sideCount(); k++) {
        const Corner corner = faces[f][k];
        patch.sideLevels[k] = edgeLevels[edgeAt(corner)];
        patch.cornerLevels[k] = vertexLevels[vertexAt(corner)];
        const Ring ring = gatherRing(f, k, layout ? layout->faces : nullptr);
        const RingEntry centre = describe(corner, false);
        patch.rings[k] = {centre.point, centre.held, {}, ring.border};
        patch.rings[k].around.reserve(ring.around.size());
        for (const Neighbour& next : ring.around)
            patch.rings[k].around.push_back(describe(next.corner, next.joined));
    }
    return patch;
}

bool ControlMesh::hasMapArea(int f, const MapLayout& layout) const {
    const auto hasArea = [&](int triangle) {
        const int* corner = layout.faces + 3 * sourceFaces[triangle];
        return corner[0] != corner[1] || corner[1] != corner[2];
    };
    // Corners 0 and 1 lie in the two halves of a quad, and in the same triangle otherwise.
    return hasArea(faces[f][0].triangle) && hasArea(faces[f][1].triangle);
}

bool ControlMesh::isOnSeam(MeshPoint point, const MapLayout& layout) const {
    // The point must lie on a triangle that was kept. Corners are tested before edges, since a
    // corner has two zero weights and would pass for an edge point.
    const int triangle = triangles[point.face];
    for (int k = 0; k < 3; k++)
        if (point.weights[k] == 1) return layout.onSeam[mapVertexAt({triangle, k}, layout.faces)];
    for (int k = 0; k < 3; k++)
        if (point.weights[k] == 0) return isSeam(mesh.edges[edgeAt({triangle, nextCorner(k)})], layout.faces);
    return false;
}

MeshPoint ControlMesh::mapToMeshTriangle(FacePoint point) const {
    const Face& face = faces[point.face];
    float u = std::clamp(point.place.y, 0.0f, 1.0f), v = std::clamp(point.place.z, 0.0f, 1.0f);
    // Beyond the diagonal the point is measured from corner 2. Place (0.75, 0.5) becomes u = 0.25,
    // v = 0.5, which weighs corners 2, 3 and 1 by 0.25, 0.25 and 0.5.
    const bool farHalf = face.quad && u + v > 1;
    const Corner origin = face[farHalf ? 2 : 0];
    if (farHalf) {
        u = 1 - u;
        v = 1 - v;
    }
    Vector weights;
    weights[origin.slot] = 1 - u - v;
    weights[nextCorner(origin.slot)] = u;
    weights[previousCorner(origin.slot)] = v;
    return {sourceFaces[origin.triangle], weights};
}

FacePoint ControlMesh::faceParamFromMesh(MeshPoint point) const {
    // The cast turns a negative face into a huge number, so one comparison rejects both ends of
    // the range.
    const int triangle = size_t(point.face) < triangles.size() ? triangles[point.face] : -1;
    if (triangle < 0) return {-1, {}};
    const int f = faceOfTriangle[triangle];
    // This reverses mapToMeshTriangle: the half without corner 0 is measured from corner 2 and
    // flipped back.
    const bool farHalf = faces[f][0].triangle != triangle;
    const int origin = faces[f][farHalf ? 2 : 0].slot;
    const float u = point.weights[nextCorner(origin)], v = point.weights[previousCorner(origin)];
    return {f, farHalf ? placeAt(1 - u, 1 - v) : placeAt(u, v)};
}

int64_t ControlMesh::getMemUsage() const {
    const size_t tables = (sourceFaces.size() + triangles.size() + faceOfTriangle.size()) * sizeof(int);
    return int64_t(mesh.getMemUsage() + mesh.faces.size() * sizeof(TriMeshFace) +
                   faces.size() * sizeof(Face) + tables + edgeLevels.size() + vertexLevels.size());
}

} // namespace KUtils
