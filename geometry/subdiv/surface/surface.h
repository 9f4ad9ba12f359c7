#pragma once

// Surface: what a smoothed or displaced instance makes of its mesh for one segment of its motion. It stands
// in the ray server, answers for hits on it, and finds points on it that no ray has met.

#include "geometry/subdiv/surface/displacer.h"

#include <optional>

namespace KUtils {

// Answers with a mapping of its own where it has one, else with the mesh's.
class RemappedShadeData : public BaseMeshShadeData {
public:
    using BaseMeshShadeData::BaseMeshShadeData;

    Transform getUVWTransform(KeloContext&, int channel) override;
    Vector getUVW(KeloContext&, int channel) override;

private:
    virtual std::optional<Transform> findMapping(KeloContext&, int channel) = 0;
};

enum class Insertion {
    onDemand,
    stored,  // at once, as real triangles
    indexed, // like stored, and found by their place on the mesh
};

// What a surface needs of its instance. All of it outlives the surface.
struct SurfaceSource {
    BaseMeshInstance& instance;
    Segment segment;
    const DisplacementParams& params;
    KeloRenderer& renderer;
    const char* name; // for messages
};

class Surface {
public:
    explicit Surface(const SurfaceSource&);
    virtual ~Surface() = default;

    virtual void insert(Insertion) = 0;

    // For samplers: points at the segment's start, described like hits. An item is one of the surface's
    // faces.
    virtual int beginSampling() = 0; // how many items there are
    virtual void endSampling() {}
    virtual std::vector<IntersectionData> spreadSamples(int item, float density, int thread) = 0;
    virtual bool describePoint(MeshPoint, int thread, IntersectionData&) = 0;
    virtual bool invertMapping(const float uvw[3], int channelPosition, float radius, int thread,
                               IntersectionData&);

    // Fills in what every hit tells: who answers for it, and the mesh's face below it.
    void describeBase(MeshPoint, float time, IntersectionData&);
    BaseMeshShadeData& getShadeData() { return shadeData; }
    KeloShadeInstance& getShadeInstance() { return shadeInstance; }

    KeloSequenceData& getSequence() const { return *renderer.getSequenceData(); }
    bool isAborted() const;

    const MeshSegment segment;
    const DisplacementParams& params;
    const Displacer displacer;
    KeloRenderer& renderer;
    const char* const name;

protected:
    // These three answer for a hit on one of the surface's primitives.
    virtual std::optional<Transform> findMapping(KeloContext&, int channel) { return {}; }
    virtual MeshPoint findBasePoint(const TracePoint& world, KeloContext& ctx) {
        return {ctx.faceIndex, Vector(ctx.bary)};
    }
    virtual bool getHitTriangle(MeshPoint, const GenericPrimitive& hit, float time, float weights[3],
                                Vector corners[3]) {
        return false;
    }

private:
    class ShadeData final : public RemappedShadeData {
    public:
        explicit ShadeData(Surface& surface)
            : RemappedShadeData(surface.segment.instance, surface.segment.segment), surface(surface) {}
        int getSubTriangle(int face, const float bary[3], const GenericPrimitive* hit, float time,
                           float weights[3], Vector corners[3]) override {
            return hit && surface.getHitTriangle({face, Vector(bary)}, *hit, time, weights, corners);
        }

    private:
        std::optional<Transform> findMapping(KeloContext& ctx, int channel) override {
            return surface.findMapping(ctx, channel);
        }
        Surface& surface;
    };

    // Points and normals are those of the hit, not those of the mesh below it.
    class ShadeInstance final : public BaseMeshShadeInstance {
    public:
        explicit ShadeInstance(Surface& surface)
            : BaseMeshShadeInstance(surface.segment.instance, surface.segment.segment), surface(surface) {}
        Vector getObjectPoint(KeloContext& ctx) override { return BaseShadeInstance::getObjectPoint(ctx); }
        Vector getSmoothNormal(KeloContext& ctx, int firstSample) override {
            return BaseShadeInstance::getSmoothNormal(ctx, firstSample);
        }
        Vector getGeometricNormal(KeloContext& ctx, int firstSample) override {
            return BaseShadeInstance::getGeometricNormal(ctx, firstSample);
        }
        Vector getOriginalPoint(const TracePoint& world, KeloContext&) override;

    private:
        Surface& surface;
    };

    ShadeData shadeData{*this};
    ShadeInstance shadeInstance{*this};
};

// A primitive of a surface, or the owner of some.
template<class Base> class PartOfSurface : public Base {
public:
    explicit PartOfSurface(Surface& surface) : surface(surface) {}

    void setIntersectionDataPacket(RayPacket& packet, PacketHits& hits, const uint8_t* rays,
                                   int count) override {
        this->setEachIntersectionData(packet, hits, rays, count);
    }
    Shadeable* getHitShadeable() override { return &surface.getShadeData(); }
    KeloShadeData* getHitShadeData() override { return &surface.getShadeData(); }
    KeloShadeInstance* getHitShadeInstance() override { return &surface.getShadeInstance(); }
    KeloVolume* getHitVolume() override { return surface.segment.instance.volume; }

protected:
    Surface& surface;
};

template<class Box> void addPrimitive(RayServerInterface& server, DynamicPrimitive<Box>& primitive) {
    if constexpr (std::is_same_v<Box, StaticBox>)
        server.addStaticPrimitive(&primitive, nullptr, server.newRayID());
    else
        server.addMovingPrimitive(&primitive, nullptr, server.newRayID());
}

// Calls work(i, thread) for every i below count, on the render threads. showProgress: the user sees the
// progress and may abort there; then the result is false.
bool runOnRenderThreads(KeloSequenceData&, int count, bool showProgress,
                        const std::function<void(int, int)>& work);

inline float areaOf(const Vector& a, const Vector& b, const Vector& c) {
    return cross(b - a, c - a).length() / 2;
}

} // namespace KUtils
