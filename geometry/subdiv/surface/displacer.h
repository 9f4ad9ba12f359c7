#pragma once

// Reads the displacement texture at points of a mesh. Any render thread may ask, with its own index.

#include "geometry/subdiv/surface/displacement_params.h"
#include "geometry/subdiv/surface/mesh_segment.h"

#include <kelo/renderer.h>

#include <mutex>

namespace KUtils {

// Moves a point p with the normal n to p + n * height + lateral, in the scene's space.
struct Offset {
    Vector lateral;
    float height = 0;

    Offset operator+(const Offset& other) const { return {lateral + other.lateral, height + other.height}; }
    Offset operator*(float k) const { return {lateral * k, height * k}; }
    Vector along(const Vector& normal) const { return normal * height + lateral; }
};

// A context to read a texture in while a ray's own context is in use, or without any ray.
class ScratchContext : public KeloContext {
public:
    ScratchContext(KeloRenderer& renderer, int thread);
};

class Displacer {
public:
    // name: for messages
    Displacer(const MeshSegment&, const DisplacementParams&, KeloRenderer&, const char* name);

    // Into how many pieces the edge between two points of the scene shall be cut: at least 1.
    float getEdgeSegmentCount(const Vector& p, const Vector& q) const;
    float getPixelWidth(const Vector& p) const;
    float getReach() const { return reach; } // no point is displaced further
    Offset keepInReach(const Offset&) const;

    Vector readTexture(int thread, MeshPoint) const; // at the start, before amount, shift and range
    Offset displace(int thread, int end, MeshPoint) const;
    // The displacement of the smoothed surface over a point of the mesh, at the segment's start. The shade
    // data give the surface's mapping there.
    Offset displace(int thread, MeshPoint, const Vector& unitNormal, KeloShadeData&) const;
    // The mesh's normal, bent by the slope that the texture has within a pixel.
    Vector evalDisplacementNormal(int thread, MeshPoint, float time) const;

    const DisplacementParams& params;

private:
    template<class Look>
    void visit(int thread, float time, MeshPoint, const Vector& normal, KeloShadeData&, const Look&) const;
    double getViewDistance(const Vector& p) const;
    void setFootprint(KeloContext&) const;
    Matrix getMapAxes(KeloContext&, int end) const;
    Matrix getDeformation(KeloContext&) const;

    const MeshSegment& segment;
    KeloRenderer& renderer;
    const char* name;
    const float reach;
    mutable BaseMeshShadeData shadeData;
    mutable BaseMeshShadeInstance shadeInstance;
    mutable std::once_flag deformationsMade;
    mutable std::vector<Matrix> deformations; // by vertex: the turn from the rest position
};

} // namespace KUtils
