#pragma once

// Puts the faces of a mesh instance into the ray server as triangles, and tells what a ray has hit there.

#include "geometry/mesh/base_mesh_instance.h"

#include <kelo/rayserver.h>

namespace KUtils {

// Serves the instance while it stands still, or one segment of its motion.
class MeshGeomGen : public GeometryGenerator {
public:
    MeshGeomGen(BaseMeshInstance& instance, BaseMeshShadeData& shadeData, Segment segment)
        : instance(instance), segment(segment), shadeData(shadeData), shadeInstance(instance, segment) {}
    virtual ~MeshGeomGen() = default;

    void registerGeometry(KeloRenderer*);
    virtual void changeMaterial(MaterialInterface* before, MaterialInterface* now) = 0;

    void setIntersectionData(const RayQuery&, IntersectionData&) override;
    Shadeable* getHitShadeable() override { return &shadeData; }
    KeloShadeInstance* getHitShadeInstance() override { return &shadeInstance; }
    KeloShadeData* getHitShadeData() override { return &shadeData; }
    KeloVolume* getHitVolume() override { return instance.volume; }

    int getFirstFaceID() const { return firstFaceID; }

protected:
    // Between the two notices that tell which instance the triangles belong to.
    virtual void beginInstance(RayServerInterface2&) = 0;
    virtual void endInstance(RayServerInterface2&) = 0;
    virtual void addFaces(RayServerInterface2&, ThreadManager*) = 0;
    // The hit triangle and its smooth normal, at the ray's time.
    virtual void describeFace(const RayQuery&, IntersectionData&) = 0;

    MeshInfo& mesh() const { return *instance.getMesh(segment.index); }
    void placeCorners(MeshInfo&, int sample, int face, float out[9]) const;

    BaseMeshInstance& instance;
    const Segment segment;
    BaseMeshShadeData& shadeData;
    BaseMeshShadeInstance shadeInstance;
    RayServerInterface2* rayServer = nullptr;
    int firstFaceID = 0;
};

class StaticMeshGeomGen final : public MeshGeomGen {
public:
    using MeshGeomGen::MeshGeomGen;
    void changeMaterial(MaterialInterface* before, MaterialInterface* now) override;

private:
    void beginInstance(RayServerInterface2&) override;
    void endInstance(RayServerInterface2&) override;
    void addFaces(RayServerInterface2&, ThreadManager*) override;
    void describeFace(const RayQuery&, IntersectionData&) override;
    uint64_t key() const { return uintptr_t(&instance); }
};

class MovingMeshGeomGen final : public MeshGeomGen {
public:
    using MeshGeomGen::MeshGeomGen;
    void changeMaterial(MaterialInterface* before, MaterialInterface* now) override;

private:
    void beginInstance(RayServerInterface2&) override;
    void endInstance(RayServerInterface2&) override;
    void addFaces(RayServerInterface2&, ThreadManager*) override;
    void describeFace(const RayQuery&, IntersectionData&) override;
    uint64_t key() const { return uintptr_t(this); }
};

} // namespace KUtils
