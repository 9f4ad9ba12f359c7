#include "geometry/subdiv/surface/mesh_segment.h"

namespace KUtils {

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

bool MeshSegment::hasArea(int face) const {
    const float twice = mesh().getGeometricNormal(face).length();
    return twice > 1e-12f && std::isfinite(twice) &&
           std::isfinite(mesh(lastEnd()).getGeometricNormal(face).length());
}

TriMesh MeshSegment::toTriMesh() const {
    TriMesh copy;
    copy.vertices().assign(mesh().getVertices(), mesh().getVertices() + mesh().getNumVertices());
    copy.faces.resize(size_t(mesh().getNumFaces()));
    for (int f = 0; f < copy.faceCount(); f++)
        for (int k = 0; k < 3; k++) {
            copy.faces[f].vertex[k] = mesh().getFaces()[3 * f + k];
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
        if (std::isfinite(start.lengthSqr() + end.lengthSqr())) add(box, start, end);
    }
    return box;
}

MovingBox widen(MovingBox box, float margin) {
    constexpr float rounding = 1e-5f, farthest = 1e18f;
    if (box.isEmpty()) return {};
    for (StaticBox* part : {&box.b, &box.d})
        for (int i = 0; i < 3; i++) {
            const float own = part == &box.b ? margin : 0;
            part->min[i] -= own + (std::abs(part->min[i]) + own + 1) * rounding;
            part->max[i] += own + (std::abs(part->max[i]) + own + 1) * rounding;
            if (!(part->min[i] > -farthest && part->max[i] < farthest)) return {};
        }
    return box;
}

RimOwners::RimOwners(const MeshSegment& segment) : faces(segment.mesh().getFaces()) {
    TriMesh mesh = segment.toTriMesh();
    mesh.buildEdges();
    std::vector<int> ownerOfEdge(mesh.edges.size(), -1);
    vertexOwners.assign(mesh.vertices().size(), -1);
    for (int f = mesh.faceCount() - 1; f >= 0; f--) {
        if (!segment.hasArea(f)) continue;
        for (int k = 0; k < 3; k++)
            ownerOfEdge[mesh.faces[f].edge[k]] = vertexOwners[mesh.faces[f].vertex[k]] = f;
    }
    for (const TriMeshFace& face : mesh.faces)
        for (int e : face.edge) edgeOwners.push_back(ownerOfEdge[e]);
}

MeshPoint RimOwners::toOwner(MeshPoint point) const {
    const int* vertex = faces + 3 * point.face;
    int owner = -1;
    for (int k = 0; k < 3; k++)
        if (point.weights[k] == 0) owner = edgeOwners[3 * point.face + nextCorner(k)];
    for (int k = 0; k < 3; k++)
        if (point.weights[k] == 1) owner = vertexOwners[vertex[k]];
    if (owner < 0) return point;

    MeshPoint same{owner, {}};
    for (int k = 0; k < 3; k++)
        for (int j = 0; j < 3; j++)
            if (faces[3 * owner + j] == vertex[k]) same.weights[j] += point.weights[k];
    return same;
}

} // namespace KUtils
