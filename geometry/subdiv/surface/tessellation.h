#pragma once

// Small triangles over a part of a face, and the parts of a surface that turn into them when they are needed.

#include "geometry/subdiv/surface/mesh_segment.h"

#include <kelo/raytree/uv_tree.h>

#include <memory>
#include <mutex>
#include <optional>

namespace KUtils {

// What a shading normal depends on besides its point: the ray that asks for it.
struct Viewer {
    int thread = 0;
    float time = 0;
    float footprint = 0; // the width of the ray there; 0: unknown
};

class Tessellation;

// Finds the small triangle that covers a point of a plane, in which the triangles' vertices have coordinates:
// their uvws, or their places on a face.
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
    // the number of each layer's first triangle, and at the end the count of all
    const std::vector<int> firstNumbers;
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
    // For a mapping channel that is smoothed with the surface: findMapping gives the way from the scene's
    // space to uvw, findMapVertices the uvw of each vertex.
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
    const int face; // its number on the surface
    Ends<std::vector<Vector>> points;
    std::vector<Vector> places; // on the face
    std::vector<std::array<int, 3>> triangles;

private:
    mutable std::once_flag finderMade;
    mutable std::unique_ptr<TriangleFinder> finder;
};

// A part of a surface is either split into smaller parts or tessellated. Both give the same each time.
class SurfacePart {
public:
    using Parts = std::vector<std::unique_ptr<SurfacePart>>;

    virtual ~SurfacePart() = default;
    virtual Parts split(int thread) const { return {}; }
    virtual std::unique_ptr<Tessellation> tessellate(int thread) const { return nullptr; }
    // Tessellates on trial, only to measure the triangles: no estimate gives a box as tight. A part whose box
    // no ray meets is never tessellated to stay.
    virtual MovingBox getBox(int thread) const { return tessellate(thread)->getBox(); }
    virtual float estimateTriangles() const { return 0; }
    virtual int64_t getMemUsage() const = 0;
};

// The faces of a surface, with what they need to know of each other. A part must not outlive its FaceSet.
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
    virtual FacePoint toFace(MeshPoint) const = 0; // face -1: the surface left the mesh's face out
    virtual int64_t getMemUsage() const = 0;
};

} // namespace KUtils
