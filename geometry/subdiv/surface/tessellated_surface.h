#pragma once

// A surface of small triangles. On demand it is a tree of boxes that open when a ray reaches them, and close
// when memory is short: the whole, clusters of faces, the parts of these, and last a ray tree of triangles.

#include "geometry/subdiv/surface/surface.h"
#include "geometry/subdiv/surface/tessellation.h"

#include <map>

namespace KUtils {

template<class Box> class OnDemandPart;

class TessellatedSurface : public Surface {
public:
    explicit TessellatedSurface(const SurfaceSource&);
    ~TessellatedSurface() override;

    void insert(Insertion) override;
    // The primitive that is the whole surface, made at the first call. Box is MovingBox when the surface
    // moves, else StaticBox.
    template<class Box> DynamicPrimitive<Box>& getRoot();

    int beginSampling() override;
    void endSampling() override { sampledFaces = nullptr; }
    std::vector<IntersectionData> spreadSamples(int item, float density, int thread) override;
    // describePoint and invertMapping find nothing unless the surface was inserted with Insertion::indexed.
    bool describePoint(MeshPoint, int thread, IntersectionData&) override;
    bool invertMapping(const float uvw[3], int channelPosition, float radius, int thread,
                       IntersectionData&) override;

    // The surface's faces. They are deleted when nobody holds them any more, and made again at the next call.
    std::shared_ptr<const FaceSet> getFaces();
    virtual PrimitiveType getTriangleType() const = 0;

    // describe and describeHit fill in a hit; describe leaves out its point and primitive.
    void describe(const Tessellation&, TrianglePoint, const Viewer&, IntersectionData&);
    void describeHit(const Tessellation&, int triangle, const RayQuery&, IntersectionData&);

private:
    class StoredTriangles;
    struct Search {
        std::vector<StoredTriangles*> layers;
        std::unique_ptr<TriangleFinder> finder;
    };

    virtual std::unique_ptr<FaceSet> makeFaces() = 0;

    std::optional<Transform> findMapping(KeloContext&, int channel) override;
    MeshPoint findBasePoint(const TracePoint& world, KeloContext&) override;
    bool getHitTriangle(MeshPoint, const GenericPrimitive& hit, float time, float weights[3],
                        Vector corners[3]) override;
    const Tessellation& getTessellation(const GenericPrimitive& hit) const;

    bool store(bool withIndex);
    void describeUnmet(const Tessellation&, TrianglePoint, int thread, IntersectionData&);
    const Search& getFaceSearch(int face);
    const Search& getChannelSearch(int channelPosition);
    bool describeFound(const Search&, const Vector& coordinates, float radius, int thread, IntersectionData&);

    std::mutex facesMutex, searchMutex;
    std::weak_ptr<const FaceSet> faces;
    std::shared_ptr<const FaceSet> storedFaces, sampledFaces;
    std::tuple<std::unique_ptr<OnDemandPart<StaticBox>>, std::unique_ptr<OnDemandPart<MovingBox>>> roots;

    std::vector<std::unique_ptr<StoredTriangles>> stored; // in the order of their faces
    bool indexed = false;
    std::map<int, Search> faceSearches, channelSearches;
};

} // namespace KUtils
