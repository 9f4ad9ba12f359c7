#pragma once

// The limit surface of a mesh, displaced along its own normals. Each face of the control mesh is one grid.

#include "geometry/subdiv/surface/tessellated_surface.h"

namespace KUtils {

struct SmoothingParams {
    static constexpr int asTheMeshSays = -1;

    int mapBorders = asTheMeshSays; // else one of MapBorders
    int classic = 0;
};

class SmoothedSurface final : public TessellatedSurface {
public:
    SmoothedSurface(const SurfaceSource& source, SmoothingParams smoothing)
        : TessellatedSurface(source), smoothing(smoothing) {}

    PrimitiveType getTriangleType() const override {
        return segment.moves() ? primitiveMovingSmoothedFace : primitiveStaticSmoothedFace;
    }

private:
    std::unique_ptr<FaceSet> makeFaces() override;
    void warnAbout(const ControlMesh&) const;

    const SmoothingParams smoothing;
    bool warned = false;
};

} // namespace KUtils
