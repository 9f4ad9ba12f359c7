#pragma once

// Small triangles over a part of a face, and the parts of a surface that turn into them when they are needed.

#include "geometry/subdiv/surface/mesh_segment.h"

#include <kelo/raytree/uv_tree.h>

#include <memory>
#include <mutex>
#include <optional>

namespace KUtils {

// The ray that asks for a shading normal.
struct Viewer {
    int thread = 0;
    float time = 0;
    float footprint = 0; // the width of the ray there; 0: unknown
};

class Tessellation;

// Finds small triangles in a plane in which their vertices have coordinates.
class TriangleFinder {
public:
    struct Layer {
        const Tessellation* tessellation;
        const std::vector<Vector>* coordinates; // by vertex
    };
    struct Found {
        int layer;
        TrianglePoint point;
    };

    // The plane is spanned by the coordinate firstAxis and the next.
    TriangleFinder(std::vector<Layer>, int firstAxis);
    std::optional<Found> find(const Vector& coordinates, float radius) const;

private:
    Found split(int number) const;

    const std::vector<Layer> layers;
    const int firstAxis;
    const std::vector<int> firstNumbers; // of each layer's triangles; their count at the end
    const UVTree tree;
};

// Small triangles over a part of a face. All threads may ask them at once.
class Tessellation {
public:
    Tessellation(const MeshSegment& segment, int face) : segment(segment), face(face) {}
    virtual ~Tessellation() = default;

    virtual MeshPoint toMesh(const Vector& place) const = 0;
    virtual Vector toPlace(MeshPoint) const = 0;
    virtual Vector getShadingNormal(TrianglePoint, const Viewer&) const = 0; // outward, of any length
    // Where a channel of the mesh is smoothed with the surface: from the scene's space to uvw, and the uvw of
    // each vertex.
    virtual std::optional<Transform> findMapping(const Vector& place, int channelPosition) const {
        return {};
    }
    virtual const std::vector<Vector>* findMapVertices(int channelPosition) const { return nullptr; }
    virtual int64_t getMemUsage() const;

    int triangleCount() const { return int(triangles.size()); }
    std::array<Vector, 3> getCornersAtEnd(int triangle, int end) const {
        return atCorners(points[end], triangles[triangle]);
    }
    std::array<Vector, 3> getCorners(int triangle, float time) const;
    Vector getGeometricNormal(int triangle, float time) const; // outward
    Vector getPlace(TrianglePoint at) const {
        return interpolate(atCorners(places, triangles[at.triangle]), at.weights);
    }
    std::optional<TrianglePoint> locate(const Vector& place) const;
    MovingBox getBox() const;

    const MeshSegment& segment;
    const int face; // of the surface
    Ends<std::vector<Vector>> points;
    std::vector<Vector> places; // on the face
    std::vector<std::array<int, 3>> triangles;

private:
    mutable std::once_flag finderMade;
    mutable std::unique_ptr<TriangleFinder> finder;
};

// A part of a surface either splits into smaller parts, or is tessellated. It gives the same each time.
class SurfacePart {
public:
    using Parts = std::vector<std::unique_ptr<SurfacePart>>;

    virtual ~SurfacePart() = default;
    virtual Parts split(int thread) const { return {}; }
    virtual std::unique_ptr<Tessellation> tessellate(int thread) const { return nullptr; }
    // The box of the triangles, made on trial: no other is as tight, and rays that would miss the triangles
    // never have them made for good.
    virtual MovingBox getBox(int thread) const { return tessellate(thread)->getBox(); }
    virtual float estimateTriangles() const { return 0; }
    virtual int64_t getMemUsage() const = 0;
};

// The faces of a surface, with what they need to know of each other. Their parts do not outlive it.
class FaceSet {
public:
    // What is known of a face without reading a texture.
    struct Estimate {
        MovingBox box;
        float triangles;
    };

    virtual ~FaceSet() = default;
    virtual int faceCount() const = 0;
    virtual Estimate estimate(int face) const = 0;
    virtual std::unique_ptr<SurfacePart> getPart(int face, int thread) const = 0;
    virtual FacePoint toFace(MeshPoint) const = 0; // face -1: it has none
    virtual int64_t getMemUsage() const = 0;
};

} // namespace KUtils
