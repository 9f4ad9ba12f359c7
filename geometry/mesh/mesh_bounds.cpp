// Boxes around placed, moving and displaced meshes.

#include "geometry/mesh/mesh_info.h"

using namespace KUtils;

namespace {

Vector place(const TraceTransform& tm, const Vector& p) { return Vector(tm * p); }

// Guards the places where numbers from one mesh index the lists of the other.
bool sameCounts(MeshInfo& a, MeshInfo& b) {
    return a.getNumVertices() == b.getNumVertices() && a.getNumFaces() == b.getNumFaces();
}

// Where displacement can take a corner: along its normal, and by a margin in all directions.
class DisplacedCorners {
public:
    // The z range is the way along the normal; x and y only widen the box. From dmin (-0.1, 0, -1)
    // and dmax (0.3, 0.2, 2) come least -1, greatest 2 and margin 0.3.
    DisplacedCorners(const Vector& dmin, const Vector& dmax, int smooth)
        : least(dmin.z),
          greatest(dmax.z),
          smooth(smooth),
          margin(std::max({std::abs(dmin.x), std::abs(dmax.x), std::abs(dmin.y), std::abs(dmax.y)})) {}

    struct Ends {
        Vector low, high;
    };
    Ends get(MeshInfo& mesh, int face, int k, const TraceTransform& tm, const Matrix& nm) const {
        const Vector p = place(tm, mesh.getVertices()[mesh.getFaces()[3 * face + k]]);
        // A mesh without normals is not displaced unless smooth ones are asked for. getMargin
        // tests the same, so such a mesh keeps its plain box.
        if (!smooth && !mesh.getNormals()) return {p, p};
        const Vector n = nm * mesh.getCornerNormal(face, k, smooth);
        const float size = n.length();
        // Written so that a NaN length ends here, too.
        if (!(size > 1e-8f)) return {p, p};
        // Normals come in any length. With length 2, least -1 and greatest 3, the ends are p - 0.5
        // n and p + 1.5 n, at distances 1 and 3.
        return {p + n * (least / size), p + n * (greatest / size)};
    }
    Vector getMargin(MeshInfo& mesh) const {
        return smooth || mesh.getNormals() ? Vector(margin, margin, margin) : Vector();
    }

private:
    float least, greatest;
    int smooth;
    float margin;
};

} // namespace

StaticBox DefMeshInfo::getTransformedBox(const TraceTransform& tm) {
    StaticBox result;
    // Placing the vertices themselves gives a tighter box under rotation than placing the corners
    // of the object's box.
    for (const Vector& p : vertices) result.add(place(tm, p));
    return result;
}

MovingBox DefMeshInfo::getMovingBox(MeshInfo* end, const TraceTransform& tm0, const TraceTransform& tm1,
                                    float t0, float t1) {
    MovingBox result;
    // Without a matching end mesh the shape stays and only the transform moves it.
    const Vector* to = end && sameCounts(*this, *end) ? end->getVertices() : vertices.data();
    for (int i = 0; i < vertices.count(); i++)
        result.addSegment(place(tm0, vertices[i]), place(tm1, to[i]), t0, t1);
    result.t0 = t0;
    result.t1 = t1;
    return result;
}

StaticBox DefMeshInfo::getDisplacedBox(const Vector& dmin, const Vector& dmax, const TraceTransform& tm,
                                       const Matrix& nm, int smooth) {
    const DisplacedCorners corners(dmin, dmax, smooth);
    const Vector margin = corners.getMargin(*this);
    StaticBox result;
    // Goes by faces, not vertices, as a vertex may have a different normal in each face.
    for (int face = 0; face < faceCount; face++)
        for (int k = 0; k < 3; k++) {
            const auto ends = corners.get(*this, face, k, tm, nm);
            for (const Vector& p : {ends.low, ends.high}) {
                // Two opposite corners are enough to take in the whole cube of the margin.
                result.add(p - margin);
                result.add(p + margin);
            }
        }
    return result;
}

MovingBox DefMeshInfo::getMovingDisplacedBox(const Vector& dmin, const Vector& dmax, int smooth, float t0,
                                             float t1, const TraceTransform& tm0, const TraceTransform& tm1,
                                             const Matrix& nm0, const Matrix& nm1, MeshInfo* end) {
    const DisplacedCorners corners(dmin, dmax, smooth);
    const Vector margin = corners.getMargin(*this);
    // Both meshes are read with the same face numbers, so an end mesh with other counts cannot
    // serve and this one takes its place.
    MeshInfo& to = end && sameCounts(*this, *end) ? *end : *this;
    MovingBox result;
    for (int face = 0; face < faceCount; face++)
        for (int k = 0; k < 3; k++) {
            const auto from = corners.get(*this, face, k, tm0, nm0),
                       goal = corners.get(to, face, k, tm1, nm1);
            // Start and goal get the same shift, and low goes with low, high with high, so that
            // each segment follows one displaced point through time.
            for (const Vector& shift : {margin, -margin}) {
                result.addSegment(from.low + shift, goal.low + shift, t0, t1);
                result.addSegment(from.high + shift, goal.high + shift, t0, t1);
            }
        }
    result.t0 = t0;
    result.t1 = t1;
    return result;
}
