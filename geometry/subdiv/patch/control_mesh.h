#pragma once

// A mesh as subdivision sees it: triangles, and quads where two of them share their one hidden edge.

#include "geometry/subdiv/patch/patch.h"

#include <functional>

namespace KUtils {

// A point on a triangle of the scene's mesh.
struct MeshPoint {
    int face = 0;
    Vector weights;
};

// A point on a face of a surface, which may be a quad. For its place see FaceGrid.
struct FacePoint {
    int face = 0;
    Vector place;
};

// Which map vertices stay where they are when uvws are smoothed: none, those on seams inside the mesh, or
// those on its borders too.
enum class MapBorders { none, internal, all };

class ControlMesh {
public:
    // 1024 segments a side; such a quad has two million triangles.
    static constexpr int deepestLevel = 10;

    // A uvw set over the faces.
    struct MapLayout {
        const int* faces;               // three map vertices for each of the scene's triangles
        std::vector<bool> onSeam, held; // by map vertex
    };

    // Leaves out triangles that repeat an earlier one, and those without three different, finite vertices.
    explicit ControlMesh(TriMesh source);
    // edgeSegmentCount(a, b): how many segments the edge between two vertices should have
    void computeEdgeLevels(const std::function<float(int, int)>& edgeSegmentCount);
    MapLayout buildMapSeams(const int* mapFaces, int mapVertexCount, MapBorders) const;

    int faceCount() const { return int(faces.size()); } // the quads come first
    bool hasTriangles() const { return !faces.empty() && !faces.back().quad; }
    FaceGrid getGrid(int face) const;
    int64_t getMemUsage() const;

    // Gives the position of a vertex. With a layout the rings around vertices end at its seams; without one
    // mapVertex is -1.
    using PointOf = std::function<TracePoint(int vertex, int mapVertex)>;
    SubdivPatch getPatch(int face, const PointOf&, const MapLayout* = nullptr) const;
    bool hasMapArea(int face, const MapLayout&) const; // no triangle of it has one map vertex at all corners
    bool isOnSeam(MeshPoint, const MapLayout&) const;

    MeshPoint mapToMeshTriangle(FacePoint) const;
    FacePoint faceParamFromMesh(MeshPoint) const; // face -1: the triangle was left out

    bool classic = false; // see masks.h
    int duplicateCount = 0, degenerateCount = 0;

private:
    // A corner of a triangle, and the edge that leaves it.
    struct Corner {
        int triangle, slot;
    };
    struct Face {
        bool quad;
        std::array<Corner, 4> corners; // a quad's diagonal joins 1 and 3

        int sideCount() const { return quad ? 4 : 3; }
        const Corner& operator[](int k) const { return corners[(k + sideCount()) % sideCount()]; }
    };
    struct Neighbour {
        Corner corner;
        bool joined;
    };
    struct Ring {
        std::vector<Neighbour> around;
        int border = OneRing::closed;
    };

    void removeBadTriangles();
    void splitCrowdedEdges();
    void findFaces();
    void markManifoldVertices();

    int vertexAt(Corner c) const { return mesh.faces[c.triangle].vertex[c.slot]; }
    int edgeAt(Corner c) const { return mesh.faces[c.triangle].edge[c.slot]; }
    int mapVertexAt(Corner c, const int* mapFaces) const {
        return mapFaces[3 * sourceFaces[c.triangle] + c.slot];
    }
    Corner findCorner(int triangle, int vertex) const;
    bool isSeam(const TriMeshEdge&, const int* mapFaces) const;
    bool walkRing(int vertex, Corner edge, const int* mapFaces, std::vector<Neighbour>& out) const;
    Ring gatherRing(int face, int corner, const int* mapFaces) const;

    TriMesh mesh;
    std::vector<int> sourceFaces, triangles; // the scene's number of each triangle, and back
    std::vector<Face> faces;
    std::vector<int> faceOfTriangle;
    std::vector<bool> manifold; // by vertex: whether its faces are one fan
    std::vector<uint8_t> edgeLevels, vertexLevels;
};

} // namespace KUtils
