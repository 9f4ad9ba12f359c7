#pragma once

// A mesh whose faces carry a map of heights. Nothing is cut up: each face is one primitive.

#include "geometry/meshplugins/displaced_mesh/height_field.h"
#include "geometry/subdiv/surface/surface.h"

namespace KUtils {

class HeightFieldSurface final : public Surface {
public:
    HeightFieldSurface(const SurfaceSource&, std::shared_ptr<const DisplacementMap2d>);
    ~HeightFieldSurface() override;

    void insert(Insertion) override;
    int beginSampling() override { return segment.mesh().getNumFaces(); }
    std::vector<IntersectionData> spreadSamples(int item, float density, int thread) override;
    bool describePoint(MeshPoint, int thread, IntersectionData&) override;

private:
    struct Face;
    template<class Box> class DisplacedTri2d;
    template<class Box> class Triangles;

    std::optional<Face> getFace(int face) const; // nothing without an area or a place on the map
    Vector geometricNormalAt(const Face&, const HeightTriangle&, float time) const;
    Vector shadingNormalAt(const Face&, MapPoint, float time, int thread) const;
    void describe(const Face&, MapPoint, const HeightTriangle&, float time, int thread, IntersectionData&);
    bool describeUnmet(const Face&, MeshPoint, MapPoint, int thread, IntersectionData&);

    // A hit's id is made of the face's id and the texel's node in the map. findHitNode: -1 for a hit that is
    // not on this face.
    uint64_t getHitID(int face, int node) const {
        return firstFaceID + uint64_t(face) << 32 | uint32_t(node);
    }
    int findHitNode(int face, uint64_t hitID) const {
        return hitID >> 32 == firstFaceID + uint64_t(face) ? int(uint32_t(hitID)) : -1;
    }

    const std::shared_ptr<const DisplacementMap2d> map;
    const uint64_t firstFaceID;
    const int channelPosition;
    std::unique_ptr<Triangles<StaticBox>> still;
    std::unique_ptr<Triangles<MovingBox>> moving;
};

} // namespace KUtils
