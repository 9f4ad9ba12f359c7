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
    // get(end) as it is at a ray's time.
    template<class Get> auto blend(float time, const Get& get) const {
        return instance.blend(segment, time, [&](int sample) { return get(sample - segment.index); });
    }
    // What turns the normal that a triangle's winding gives to the mesh's outside.
    float outside() const { return instance.mirrored ? -1 : 1; }

    TracePoint getVertex(int end, int vertex) const {
        return transform(end) * mesh(end).getVertices()[vertex];
    }
    std::array<Vector, 3> getCorners(int end, int face) const;
    std::array<Vector, 3> getCornerNormals(int end, int face, bool continuous) const; // of unit length
    Vector getNormal(int end, MeshPoint) const;
    bool hasArea(int face) const;
    // At the start, in the object's space, without edges. Welded, vertices at one place are one.
    TriMesh toTriMesh(bool welded) const;

    // Boxes are kept in the moving form; of one that stands still the box b tells all.
    void add(MovingBox& box, const Vector& start, const Vector& end) const;
    MovingBox getBox() const; // of the vertices that are not out of reach

    BaseMeshInstance& instance;
    const Segment segment;
    const Ends<float> times; // as rays count them: 0 to 1 while the shutter is open

private:
    const Ends<MeshInfo*> meshes;
};

// The box, larger by the margin and by what rounding may lose. One that is not finite becomes empty: no tree
// could hold it.
MovingBox widen(MovingBox, float margin);

template<class Box> Box toBox(const MovingBox& box) {
    if constexpr (std::is_same_v<Box, StaticBox>)
        return box.b;
    else
        return box;
}

// Faces that meet differ in their texture coordinates and filter widths. Their common points stay together
// when all of them ask the same face. They meet at places, whether they share their vertices or not.
class RimOwners {
public:
    explicit RimOwners(const MeshSegment&);

    MeshPoint toOwner(MeshPoint) const; // a point inside its face stays
    int64_t getMemUsage() const {
        return int64_t((2 * edgeOwners.size() + vertexOwners.size()) * sizeof(int));
    }

private:
    std::vector<std::array<int, 3>> faces;
    std::vector<int> edgeOwners, vertexOwners; // by slot of each face, by vertex; -1: none
};

} // namespace KUtils
