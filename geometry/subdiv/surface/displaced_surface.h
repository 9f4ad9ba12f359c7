#pragma once

// A mesh whose triangles are cut up and displaced along their interpolated normals. A triangle is split into
// four until no side wants more than 16 segments; each of these leaves is one grid.

#include "geometry/subdiv/surface/tessellated_surface.h"

namespace KUtils {

class DisplacedSurface final : public TessellatedSurface {
public:
    using TessellatedSurface::TessellatedSurface;

    PrimitiveType getTriangleType() const override {
        return segment.moves() ? primitiveMovingDisplacedTriangle : primitiveStaticDisplacedGrid;
    }

private:
    std::unique_ptr<FaceSet> makeFaces() override;
};

} // namespace KUtils
