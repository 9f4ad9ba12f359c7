#pragma once

// The mesh of an instance in the scene, at the two ends of one segment of its motion; one end where it stands
// still. Between the ends every point moves in a straight line.

#include "geometry/mesh/base_mesh_instance.h"
#include "geometry/subdiv/patch/control_mesh.h"

namespace KUtils {

// One value for each end.
template<class T> using Ends = std::array<T, 2>;

class MeshSegment {
public:
    MeshSegment(BaseMeshInstance&, Segment);

    bool moves() const { return segment.moving; }
    int endCount() const { return moves() ? 2 : 1; }
    int lastEnd() const { return endCount() - 1; }
    MeshInfo& mesh(int end = 0) const { return *meshes[end]; }
    const TraceTransform& transform(int end) const { return instance.transforms[segment.index + end]; }
    const Matrix& worldToObject(int end) const { return instance.inverseTransforms[segment.index + end].m; }
    const Matrix& normalMatrix(int end) const { return instance.normalMatrices[segment.index + end]; }
    // Interpolates get(end) between the two ends to a ray's time.
    template<class Get> auto blend(float time, const Get& get) const {
        return instance.blend(segment, time, [&](int sample) { return get(sample - segment.index); });
    }
    // The factor that makes the normal from a triangle's winding point outward: -1 in a mirrored instance.
    float outside() const { return instance.mirrored ? -1 : 1; }

    TracePoint getVertex(int end, int vertex) const {
        return transform(end) * mesh(end).getVertices()[vertex];
    }
    std::array<Vector, 3> getCorners(int end, int face) const;
    std::array<Vector, 3> getCornerNormals(int end, int face, bool continuous) const; // of unit length
    Vector getNormal(int end, MeshPoint) const;
    bool hasArea(int face) const;
    // A copy of the mesh at the segment's start, in the object's space, without edges. welded: vertices at
    // one place become one.
    TriMesh toTriMesh(bool welded) const;

    // Adds a point that moves from start to end. Boxes are always kept as MovingBox; where nothing moves, its
    // member b is the whole box.
    void add(MovingBox& box, const Vector& start, const Vector& end) const;
    MovingBox getBox() const; // without vertices that trees cannot hold

    BaseMeshInstance& instance;
    const Segment segment;
    const Ends<float> times; // as rays count them: 0 to 1 while the shutter is open

private:
    const Ends<MeshInfo*> meshes;
};

// Returns the box, larger by the margin and by what rounding may lose. A box that is not finite becomes
// empty, as no tree could hold it.
MovingBox widen(MovingBox, float margin);

template<class Box> Box toBox(const MovingBox& box) {
    if constexpr (std::is_same_v<Box, StaticBox>)
        return box.b;
    else
        return box;
}

// Decides which face reads the displacement for a point on an edge or a corner. The faces that meet there
// differ in their texture coordinates and filter widths, so their common points stay together only when all
// of them ask the same face. Faces meet where their corners stand at the same places, whether they share
// vertices or not.
class RimOwners {
public:
    explicit RimOwners(const MeshSegment&);

    // the same point on the face that owns it; a point inside its face stays
    MeshPoint toOwner(MeshPoint) const;
    int64_t getMemUsage() const {
        return int64_t((2 * edgeOwners.size() + vertexOwners.size()) * sizeof(int));
    }

private:
    std::vector<std::array<int, 3>> faces;
    std::vector<int> edgeOwners, vertexOwners; // by slot of each face, by vertex; -1: none
};

} // namespace KUtils
