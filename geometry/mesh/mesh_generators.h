#pragma once

// Puts the faces of a mesh instance into the ray server as triangles, and tells what a ray has hit there.

#include "geometry/mesh/base_mesh_instance.h"

#include <kelo/ray_server.h>

namespace KUtils {

// Shows an instance to rays: the whole one when it stands still, else one segment of its motion.
class MeshGenerator : public GeometryGenerator {
public:
    MeshGenerator(BaseMeshInstance& instance, BaseMeshShadeData& shadeData, Segment segment)
        : instance(instance), segment(segment), shadeData(shadeData), shadeInstance(instance, segment) {}
    virtual ~MeshGenerator() = default;

    virtual void registerGeometry(KeloRenderer*) = 0;
    virtual void changeMaterial(MaterialInterface* before, MaterialInterface* now) = 0;

    Shadeable* getHitShadeable() override { return &shadeData; }
    KeloShadeInstance* getHitShadeInstance() override { return &shadeInstance; }
    KeloShadeData* getHitShadeData() override { return &shadeData; }
    KeloVolume* getHitVolume() override { return instance.volume; }

    int getFaceID(int face) const { return firstFaceID + face; }
    void fillHitRecord(IntersectionData&); // sets the objects that answer for a hit

protected:
    MeshInfo& mesh() const { return *instance.getMesh(segment.index); }

    BaseMeshInstance& instance;
    const Segment segment;
    BaseMeshShadeData& shadeData;
    BaseMeshShadeInstance shadeInstance;
    RayServerInterface2* rayServer = nullptr;
    int firstFaceID = 0;
};

class MeshGeomGen : public MeshGenerator {
public:
    using MeshGenerator::MeshGenerator;

    void registerGeometry(KeloRenderer*) override;
    void setIntersectionData(const RayQuery&, IntersectionData&) override;

protected:
    // addFaces is called between the other two, which tell the ray server to which instance the triangles
    // belong.
    virtual void beginInstance(RayServerInterface2&) = 0;
    virtual void endInstance(RayServerInterface2&) = 0;
    virtual void addFaces(RayServerInterface2&, ThreadManager*) = 0;
    // Returns the normal at the hit and at the ray's time. It may have any length.
    virtual Vector getSmoothNormalAt(const RayQuery&, const IntersectionData& hit) = 0;

    void placeCorners(MeshInfo&, int sample, int face, float out[9]) const;
};

class StaticMeshGeomGen final : public MeshGeomGen {
public:
    using MeshGeomGen::MeshGeomGen;
    void changeMaterial(MaterialInterface* before, MaterialInterface* now) override;

private:
    void beginInstance(RayServerInterface2&) override;
    void endInstance(RayServerInterface2&) override;
    void addFaces(RayServerInterface2&, ThreadManager*) override;
    Vector getSmoothNormalAt(const RayQuery&, const IntersectionData&) override;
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
    Vector getSmoothNormalAt(const RayQuery&, const IntersectionData&) override;
    uint64_t key() const { return uintptr_t(this); }
};

} // namespace KUtils
