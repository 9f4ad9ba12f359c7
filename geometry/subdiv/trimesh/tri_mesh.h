#pragma once

// A triangle mesh that knows the faces on either side of every edge.

#include <kelo/box.h>

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

namespace KUtils {

constexpr int nextCorner(int k) { return (k + 1) % 3; }
constexpr int previousCorner(int k) { return (k + 2) % 3; }

// Slot k is the edge from corner k to the next one. Its value is positive where the edge is visible, negative
// where it is the hidden diagonal of a polygon.
struct TriMeshFace {
    std::array<int, 3> vertex = {};
    Vector edgeValue{1, 1, 1};
    std::array<int, 3> edge = {};
};

struct TriMeshEdge {
    struct Use {
        int face = -1, slot = 0;
        int opposite = 0; // the face's vertex that is not on the edge
    };

    int from = 0, to = 0; // in the winding of its first face
    bool visible = false; // in any of its faces
    Vector value;         // the mean of its faces' three values
    int faceCount = 0;
    Use first, second;

    bool isBoundary() const { return faceCount < 2; }
    const Use& across(int face) const { return first.face == face ? second : first; }
};

class MeshDrawer {
public:
    virtual void drawLine(const Vector& a, const Vector& b, int tag) = 0;
    virtual void drawLineWithNormals(const Vector& a, const Vector& b, const Vector& normalA,
                                     const Vector& normalB, int tag) = 0;
    virtual void drawTriangle(const std::array<Vector, 3>& points, const std::array<Vector, 3>& normals,
                              int tag) = 0;
};

// Faces have to name vertices that exist. Functions that change faces leave edges and normals up to date.
class TriMesh {
public:
    // The vertices, as they are or transformed, and what is computed from them.
    struct Shape {
        std::vector<Vector> vertices, vertexNormals, faceNormals;
        std::vector<float> faceAreas; // twice the triangle's
    };
    enum Set { original, transformed };
    static constexpr int stripEnd = -1;

    void freeArrays() { *this = TriMesh(); }
    void copyFrom(const TriMesh&);
    void computeNormals(Set = original);
    void buildEdges();
    uint64_t getMemUsage() const; // without the faces

    std::vector<Vector>& vertices() { return shapes[original].vertices; }
    const std::vector<Vector>& vertices() const { return shapes[original].vertices; }
    int vertexCount() const { return int(vertices().size()); }
    int faceCount() const { return int(faces.size()); }
    int edgeCount() const { return int(edges.size()); }

    StaticBox getBounds() const;
    void transform(const Transform&); // fills the transformed vertices, not their normals
    Vector interpolateNormal(int face, const Vector& weights) const;

    // A set without vertices draws nothing.
    void drawEdges(MeshDrawer&, int tag, Set) const;
    void drawEdgesWithNormals(MeshDrawer&, int tag, Set);
    void drawFaces(MeshDrawer&, int tag, Set);
    void drawFlatFaces(MeshDrawer&, int tag, Set);

    void buildStrips();
    void compactVertices();
    void removeSmallFaces(float threshold); // faces whose entry in faceAreas is below it
    void append(const TriMesh&);
    void splitHiddenDiagonals(); // each quad becomes four triangles around its centre

    std::vector<TriMeshFace> faces;
    std::vector<TriMeshEdge> edges;
    std::array<Shape, 2> shapes;
    std::vector<int> strips; // any three vertices in a row are a face; the winding alternates

private:
    const Shape* getShapeWithNormals(Set);
    void growStrip(int face, int a, int b, std::vector<bool>& visited, std::vector<int>& out) const;
};

// The entries of a face's three vertices.
template<class T> std::array<T, 3> atCorners(const std::vector<T>& values, const std::array<int, 3>& vertex) {
    return {values[vertex[0]], values[vertex[1]], values[vertex[2]]};
}

template<class T> T interpolate(const std::array<T, 3>& corners, const Vector& weights) {
    return corners[0] * weights.x + corners[1] * weights.y + corners[2] * weights.z;
}

} // namespace KUtils
