/*
 * Gives the mesh of one motion segment in scene space and builds what tessellation needs around
 * it: corners, normals, boxes and a table that settles shared edges. Positions and normals are
 * computed at each call, with the transform of the segment end asked for. RimOwners works on a
 * welded copy of the mesh, so faces that touch without sharing vertices still find each other
 * there.
 */
#include "geometry/subdiv/surface/mesh_segment.h"

#include "geometry/mesh/twins.h"

namespace KUtils {

static constexpr float farthest = 1e18f; // trees hold no larger coordinates

MeshSegment::MeshSegment(BaseMeshInstance& instance, Segment segment)
    : instance(instance),
      segment(segment),
      times{segment.moving ? instance.getSampleFraction(segment.index) : 0,
            segment.moving ? instance.getSampleFraction(segment.index + 1) : 1},
      meshes{instance.getMesh(segment.index), instance.getNextMesh(segment.index)} {}

std::array<Vector, 3> MeshSegment::getCorners(int end, int face) const {
    const int* vertex = mesh().getFaces() + 3 * face;
    return {Vector(getVertex(end, vertex[0])), Vector(getVertex(end, vertex[1])),
            Vector(getVertex(end, vertex[2]))};
}

std::array<Vector, 3> MeshSegment::getCornerNormals(int end, int face, bool continuous) const {
    std::array<Vector, 3> normals;
    for (int k = 0; k < 3; k++)
        normals[k] = normalize0(normalMatrix(end) * mesh(end).getCornerNormal(face, k, continuous));
    return normals;
}

Vector MeshSegment::getNormal(int end, MeshPoint point) const {
    return normalMatrix(end) * mesh(end).getInterpolatedNormal(point.face, &point.weights.x);
}

// The face needs area at the start, but at the last end a finite normal is enough, so it may
// shrink to nothing on the way. A NaN length fails the first comparison and counts as no area.
bool MeshSegment::hasArea(int face) const {
    const float twice = mesh().getGeometricNormal(face).length();
    return twice > 1e-12f && std::isfinite(twice) &&
           std::isfinite(mesh(lastEnd()).getGeometricNormal(face).length());
}

TriMesh MeshSegment::toTriMesh(bool welded) const {
    const std::vector<int> twins = welded ? findTwins(mesh()) : std::vector<int>();
    TriMesh copy;
    copy.vertices().assign(mesh().getVertices(), mesh().getVertices() + mesh().getNumVertices());
    copy.faces.resize(size_t(mesh().getNumFaces()));
    for (int f = 0; f < copy.faceCount(); f++)
        for (int k = 0; k < 3; k++) {
            const int vertex = mesh().getFaces()[3 * f + k];
            // Welding changes the indices alone: the vertex array keeps its full length, so an
            // index still fits the mesh's own vertices.
            copy.faces[f].vertex[k] = welded ? twins[vertex] : vertex;
            copy.faces[f].edgeValue[k] = mesh().isEdgeShown(f, k) ? 1 : -1;
        }
    return copy;
}

void MeshSegment::add(MovingBox& box, const Vector& start, const Vector& end) const {
    box.addSegment(start, end, times[0], times[1]);
}

MovingBox MeshSegment::getBox() const {
    MovingBox box;
    for (int vertex = 0; vertex < mesh().getNumVertices(); vertex++) {
        const Vector start(getVertex(0, vertex)), end(getVertex(lastEnd(), vertex));
        // A NaN coordinate makes the comparison false, so such a vertex is left out like one that
        // is too far away.
        if (start.length() + end.length() < farthest) add(box, start, end);
    }
    return box;
}

MovingBox widen(MovingBox box, float margin) {
    constexpr float rounding = 1e-5f;
    if (box.isEmpty()) return {};
    for (StaticBox* part : {&box.b, &box.d})
        for (int i = 0; i < 3; i++) {
            const float own = part == &box.b ? margin : 0;
            part->min[i] -= own + (std::abs(part->min[i]) + own + 1) * rounding;
            part->max[i] += own + (std::abs(part->max[i]) + own + 1) * rounding;
            // Negated so that NaN also ends in the empty box.
            if (!(part->min[i] > -farthest && part->max[i] < farthest)) return {};
        }
    return box;
}

RimOwners::RimOwners(const MeshSegment& segment) {
    TriMesh mesh = segment.toTriMesh(true);
    mesh.buildEdges();
    std::vector<int> ownerOfEdge(mesh.edges.size(), -1);
    vertexOwners.assign(mesh.vertices().size(), -1);
    // Runs backwards so that the lowest face with area has the last word: if faces 2 and 5 share
    // an edge, 5 is entered first and 2 replaces it.
    for (int f = mesh.faceCount() - 1; f >= 0; f--) {
        if (!segment.hasArea(f)) continue;
        for (int k = 0; k < 3; k++)
            ownerOfEdge[mesh.faces[f].edge[k]] = vertexOwners[mesh.faces[f].vertex[k]] = f;
    }
    for (const TriMeshFace& face : mesh.faces) {
        faces.push_back(face.vertex);
        for (int e : face.edge) edgeOwners.push_back(ownerOfEdge[e]);
    }
}

MeshPoint RimOwners::toOwner(MeshPoint point) const {
    const std::array<int, 3>& vertex = faces[point.face];
    int owner = -1;
    for (int k = 0; k < 3; k++)
        if (point.weights[k] == 0) owner = edgeOwners[3 * point.face + nextCorner(k)];
    // A corner has two zero weights, so the loop above has already given it an edge's owner. The
    // vertex's owner has to be set afterwards to win.
    for (int k = 0; k < 3; k++)
        if (point.weights[k] == 1) owner = vertexOwners[vertex[k]];
    if (owner < 0) return point;

    // Moves each weight to the corner with the same welded vertex: corners 7, 8, 9 with weights
    // 0.25, 0.75, 0 become 0.75, 0.25, 0 on an owner with corners 8, 7, 4.
    MeshPoint same{owner, {}};
    for (int k = 0; k < 3; k++)
        for (int j = 0; j < 3; j++)
            if (faces[owner][j] == vertex[k]) same.weights[j] += point.weights[k];
    return same;
}

} // namespace KUtils
