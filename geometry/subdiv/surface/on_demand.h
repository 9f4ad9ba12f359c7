#pragma once

// The parts of a tessellated surface as primitives: made when a ray reaches them, deleted when memory is
// short.

#include "geometry/mesh/boxed_primitive.h"
#include "geometry/subdiv/surface/surface.h"
#include "geometry/subdiv/surface/tessellation.h"

namespace KUtils {

class TessellatedSurface;

// All triangles of a tessellation. A hit is known by the primitive's id and the triangle's number.
template<class Box> class MicroTriangles final : public PartOfSurface<TreePrimitive<Box>> {
public:
    MicroTriangles(TessellatedSurface&, std::unique_ptr<Tessellation>);

    int intersect(RayQuery&) override;
    Vector getGeomNormal(const RayQuery&) override;
    Vector getGeomNormalPacket(const RayPacket&, const PacketHits&, int ray) override;
    void setIntersectionData(const RayQuery&, IntersectionData&) override;
    uint32_t getTypeCode() override;

    int64_t getSize() { return int64_t(sizeof *this) + tessellation->getMemUsage() + tree.getMemUsage(); }

    const std::unique_ptr<const Tessellation> tessellation;

private:
    std::conditional_t<std::is_same_v<Box, StaticBox>, SDTree, MBTree> tree;
};

constexpr int triangleOfHit(uint64_t hitID) { return int(uint32_t(hitID)) - 1; }

template<class Box> class OnDemandPart final : public PartOfSurface<OnDemandPrimitive<Box>> {
public:
    OnDemandPart(TessellatedSurface&, std::unique_ptr<SurfacePart>, const MovingBox&);
    virtual ~OnDemandPart() = default;

    int64_t getMemUsage() override;
    int64_t expand(DynamicRaycaster<Box>*, int thread) override;
    int64_t collapse(DynamicRaycaster<Box>*, int thread) override;

private:
    const std::unique_ptr<const SurfacePart> part;
    // An expanded part has either children or triangles.
    std::vector<std::unique_ptr<OnDemandPart>> children;
    std::unique_ptr<MicroTriangles<Box>> triangles;
};

// The part that is the whole surface. It splits into clusters of faces that lie together.
std::unique_ptr<SurfacePart> makeWholePart(TessellatedSurface&);

} // namespace KUtils
