#pragma once

// What rays can hit, and what answers for the hit.

#include "kelo/ray.h"

namespace KUtils {

// Whatever makes geometry, and answers questions about the hits on it: a generator asks its owner what it
// does not know itself. Normals are in world space at the ray's time, of any length.
class KELO_API GeometryGenerator : public Resource {
public:
    virtual Vector getGeomNormalPacket(const RayPacket&, const PacketHits&, int ray) { return {}; }
    virtual Vector getGeomNormal(const RayQuery&) { return {}; }
    virtual Vector getSmoothNormalPacket(const RayPacket& packet, const PacketHits& hits, int ray) {
        return getGeomNormalPacket(packet, hits, ray);
    }
    virtual Vector getSmoothNormal(const RayQuery& ray) { return getGeomNormal(ray); }
    // Describes the hits of the listed rays, which all lie on one primitive. Without an owner the rays are
    // described one by one.
    virtual void setIntersectionDataPacket(RayPacket&, PacketHits&, const uint8_t* rays, int count);
    // Completes, from what the ray knows, the description of a hit that getIntersectionData has begun.
    virtual void setIntersectionData(const RayQuery&, IntersectionData&);
    virtual int getFaceIndex(const GenericPrimitive* hit) { return -1; }
    virtual Shadeable* getHitShadeable();
    virtual KeloShadeInstance* getHitShadeInstance();
    virtual KeloShadeData* getHitShadeData();
    virtual KeloVolume* getHitVolume();
    virtual KeloSurfaceProperties* getHitSurfaceProperties();

    GeometryGenerator* owner() const { return static_cast<GeometryGenerator*>(parent); }

protected:
    // Calls setIntersectionData for each of the rays: for classes that describe single hits themselves.
    void setEachIntersectionData(RayPacket&, PacketHits&, const uint8_t* rays, int count);
};

// What getTypeCode answers: it tells whether the corners of a hit primitive can be read straight from it.
enum PrimitiveType : uint32_t {
    primitiveOther = 0,
    primitiveStaticTriangle = 256,
    primitiveMovingTriangle = 512,
    primitiveStaticGridTriangle = 768, // also triangles that hold corners of their own, even moving ones
    primitiveStaticGrid = 769,
    primitiveMovingGridTriangle = 770,
    primitiveMovingGrid = 771,
    primitiveStaticDisplacedTriangle = 4096,
    primitiveStaticDisplacedGrid = 4112,
    primitiveMovingDisplacedTriangle = 4128,
    primitiveStaticSmoothedFace = 8192,
    primitiveMovingSmoothedFace = 8193,
    primitiveStaticSmoothedTriangle = 8194,
    primitiveMovingSmoothedTriangle = 8195,
};

class KELO_API GenericPrimitive : public GeometryGenerator {
public:
    virtual int intersect(RayQuery&) { return 0; } // fills the query's RayHit, but not segEnd
    virtual uint32_t getTypeCode() { return primitiveOther; }
};

template<class Box> class DynamicRaycaster;

// A primitive in a box tree. With a resource record it is a mere box, until a ray reaches it and expand()
// makes its contents.
template<class Box> class DynamicPrimitive : public GenericPrimitive {
public:
    virtual Box getBBox() = 0;
    virtual bool isSplittable() = 0; // its bounds may be cut at a plane of the tree
    virtual void splitBBox(int axis, float pos, Box& below, Box& above) = 0;
    virtual int64_t expand(DynamicRaycaster<Box>*, int thread) {
        return 0;
    } // inserts its contents; returns the bytes taken
    virtual int64_t collapse(DynamicRaycaster<Box>*, int thread) {
        return 0;
    } // takes them out again; returns the bytes freed

    int64_t load(ResourceManager*, int thread, void* collector) override {
        return expand(static_cast<DynamicRaycaster<Box>*>(collector), thread);
    }
    int64_t unload(ResourceManager*, int thread, void* collector) override {
        auto* raycaster = static_cast<DynamicRaycaster<Box>*>(collector);
        raycaster->invalidate(thread, this);
        return collapse(raycaster, thread);
    }
};

// The base of every primitive that is not made on demand: packet queries call intersectPacket.
template<class Box> class BunchPrimitive : public DynamicPrimitive<Box> {
public:
    // starts is indexed by ray, ends by the position in rays. Returns 1 when any ray has found something
    // nearer than it had.
    virtual int intersectPacket(RayPacket& packet, PacketHits& hits, const double* starts, double* ends,
                                const uint8_t* rays, int count) {
        int any = 0;
        for (int i = 0; i < count; i++) {
            int r = rays[i];
            RayQuery ray = packet.getRay(r);
            ray.segStart = starts[r];
            ray.segEnd = ray.hitDistance = std::min(ends[i], hits.hitDistance[r]);
            if (!this->intersect(ray) || ray.hitDistance >= hits.hitDistance[r]) continue;
            hits.setHit(r, ray);
            any = 1;
        }
        return any;
    }
};

// Describes the surface at the hit that a query has found.
inline IntersectionData getIntersectionData(const RayQuery& ray, GenericPrimitive& hit) {
    IntersectionData data;
    data.primitive = &hit;
    data.hitFaceId = ray.hitFaceId;
    data.hitDistance = ray.hitDistance;
    for (int i = 0; i < 3; i++) data.point[i] = ray.origin[i] + ray.hitDistance * ray.direction[i];
    std::copy_n(ray.hitBary, 3, data.bary);
    hit.setIntersectionData(ray, data);
    return data;
}

// See Shadeable::blocksAllLight.
KELO_API bool blocksAllLight(GenericPrimitive& hit);

// Describes the face and its normal, as it lies at the ray's time, where the ray has hit a triangle of the
// ray server. Returns false for other primitives.
KELO_API bool describeTriangle(const RayQuery&, IntersectionData&);

// A plane or a dome without bounds, tested after all finite geometry. Its intersect() has to reject what lies
// behind the query's present hit.
class KELO_API InfinitePrimitive : public GenericPrimitive {};

// A triangle as the ray server stores it. It keeps its address until the triangles are dropped.
class KELO_API SimpleStaticTriangle : public GenericPrimitive {
public:
    int64_t getMemUsage() override { return sizeof *this; }
    Vector getGeomNormalPacket(const RayPacket&, const PacketHits&, int ray) override;
    Vector getGeomNormal(const RayQuery&) override;
    int intersect(RayQuery&) override;
    uint32_t getTypeCode() override { return primitiveStaticTriangle; }

    // the first corner and the edges from it
    static bool getEdges(float out[9], const SimpleStaticTriangle&, float time);

    float p0[3], p1[3], p2[3];
};

namespace Bunch {
class KELO_API SDFace : public SimpleStaticTriangle {};
} // namespace Bunch

// start and end hold the corners as they were added. Building the tree turns each into one corner and the
// edges from it, which edgeForm tells.
class KELO_API SimpleMovingTriangle : public GenericPrimitive {
public:
    int64_t getMemUsage() override { return sizeof *this; }
    Vector getGeomNormalPacket(const RayPacket&, const PacketHits&, int ray) override;
    Vector getGeomNormal(const RayQuery&) override;
    int intersect(RayQuery&) override;
    uint32_t getTypeCode() override { return primitiveMovingTriangle; }

    // False: the time lies outside [t0, t1].
    static bool getEdgesAtTime(float out[9], const SimpleMovingTriangle&, float time);

    float start[9], end[9];
    float t0, t1;
    bool edgeForm = false;
};

// What primitives can ask of the box tree that holds them. Any render thread may call, also from inside
// expand and collapse.
template<class Box> class DynamicRaycaster {
public:
    // Takes out what the primitive owns; its own entries stay, so that a later ray expands it again.
    virtual void invalidate(int thread, DynamicPrimitive<Box>*) = 0;
    // The owner is null or a DynamicPrimitive of the same box.
    virtual int insert(int thread, DynamicPrimitive<Box>*, GeometryGenerator* owner, int id) = 0;
    // Also collapses what is still expanded; the caller deletes the primitive next.
    virtual void remove(int thread, DynamicPrimitive<Box>*) = 0;
    virtual int newRayID() = 0;
    virtual int newRayIDs(int count) = 0;
    virtual ~DynamicRaycaster() = default;
    virtual uint64_t getMemUsage() = 0;
};

// Receives the triangles that a primitive generated.
struct EnumSubTrianglesCallback {
    virtual void onBegin() {}
    virtual int onEnd() { return 0; } // the enumeration's result
    virtual void onMovingTriangle(const SimpleMovingTriangle*) {}
    virtual void onStaticTriangle(const SimpleStaticTriangle*) {}
    virtual void onMovingSubTriangle(const GenericPrimitive*) {}
    virtual void onStaticSubTriangle(const GenericPrimitive*) {}
    virtual void onPlainMovingTriangle(const GenericPrimitive*) {}
    virtual void onTriangleRecord(const GenericPrimitive*) {}
    virtual void onMovingGridTriangle(const GenericPrimitive*) {}
    virtual void onStaticGridTriangle(const GenericPrimitive*) {}
};

} // namespace KUtils
