#pragma once

// A mesh file as rays see it, in three steps: the whole mesh, a voxel, and the voxel's tree, which rays enter
// in the file's own space. Mesh and voxels are boxes that open when a ray reaches them, and close again when
// memory is short. With MovingBox there is one voxel primitive for each voxel and segment of the motion.

#include "geometry/mesh/base_instance.h"
#include "geometry/mesh/boxed_primitive.h"
#include "scenedata/klmesh/mesh_interface.h"

namespace KUtils {

struct VoxelSource {
    MeshInterface& mesh;
    const BaseInstance& instance; // compiled
    ThreadManager* threadManager;
    float velocityScale; // how much of their velocity the vertices go in the motion interval, from -1 to 1
};

template<class Box> class MeshVoxelPrimitive;

template<class Box> class MeshTreePrimitive final : public TreePrimitive<Box> {
public:
    int intersect(RayQuery&) override;
    void setIntersectionData(const RayQuery&, IntersectionData&) override;
    void setIntersectionDataPacket(RayPacket& packet, PacketHits& hits, const uint8_t* rays,
                                   int count) override {
        this->setEachIntersectionData(packet, hits, rays, count);
    }

    Vector getGeomNormal(const RayQuery& ray) override { return Vector(describe(ray).geomNormal); }
    Vector getSmoothNormal(const RayQuery& ray) override { return Vector(describe(ray).smoothNormal); }
    Vector getGeomNormalPacket(const RayPacket& packet, const PacketHits& hits, int ray) override {
        return getGeomNormal(withHit(packet, hits, ray));
    }
    Vector getSmoothNormalPacket(const RayPacket& packet, const PacketHits& hits, int ray) override {
        return getSmoothNormal(withHit(packet, hits, ray));
    }

private:
    static RayQuery withHit(const RayPacket&, const PacketHits&, int ray);
    IntersectionData describe(const RayQuery& ray) { return getIntersectionData(ray, *this); }
    const MeshVoxelPrimitive<Box>& holder() const {
        return static_cast<MeshVoxelPrimitive<Box>&>(*this->parent);
    }
};

template<class Box> class MeshVoxelPrimitive final : public OnDemandPrimitive<Box> {
public:
    MeshVoxelPrimitive(const VoxelSource&, int index, int segment);

    int64_t expand(DynamicRaycaster<Box>*, int thread) override;
    int64_t collapse(DynamicRaycaster<Box>*, int thread) override;

    const VoxelSource& source;
    const int index;
    const Segment segment;
    MeshVoxel* voxel = nullptr; // while it is expanded

private:
    MeshTreePrimitive<Box> tree;
};

template<class Box> class MeshInterfacePrimitive final : public OnDemandPrimitive<Box> {
public:
    explicit MeshInterfacePrimitive(const VoxelSource&); // reads no voxel

    int64_t getMemUsage() override { return sizeof *this; }
    int64_t expand(DynamicRaycaster<Box>*, int thread) override;
    int64_t collapse(DynamicRaycaster<Box>*, int thread) override;

    // Null for anything but an expanded voxel primitive of this mesh.
    const MeshVoxel* getVoxelOf(const Resource* primitive) const {
        if (!primitive || primitive->parent != this) return nullptr;
        return static_cast<const MeshVoxelPrimitive<Box>*>(primitive)->voxel;
    }

private:
    int getSegmentCount() const;
    template<class Visit> void forVoxelsAndSegments(const Visit&) const;
    int64_t getArrayBytes() const { return int64_t(voxels.capacity() * sizeof voxels[0]); }

    const VoxelSource source;
    const int voxelCount;
    int firstID = -1; // voxel v has this + v + segment * voxel count; reserved at the first expansion
    std::vector<MeshVoxelPrimitive<Box>> voxels; // while it is expanded
};

using StaticMeshInterfacePrimitive = MeshInterfacePrimitive<StaticBox>;
using MovingMeshInterfacePrimitive = MeshInterfacePrimitive<MovingBox>;

} // namespace KUtils
