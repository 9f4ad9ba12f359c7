#pragma once

// One placement of a mesh file. It holds no geometry: the ray server gets one box, which opens into the boxes
// of the voxels, which are read when rays reach them.

#include "geometry/meshplugins/mesh_file/proxy_frame.h"
#include "geometry/meshplugins/mesh_file/proxy_sampler.h"
#include "geometry/meshplugins/mesh_file/proxy_shade.h"
#include "geometry/meshplugins/mesh_file/voxel_primitives.h"

namespace KUtils {

class MeshFileInstance final : public WithSampler<ProxyInstance, ProxyMeshUtils>, public GeometryGenerator {
public:
    using WithSampler::WithSampler;

    void compile(KeloRenderer*, const TraceTransform* transforms, const double* times, int count) override;
    void clear(KeloRenderer*) override;
    KeloShadeData* getShadeData(KeloContext&) override { return &shadeData; }
    KeloShadeInstance* getShadeInstance(KeloContext& ctx) override { return getShadeInstanceAt(ctx.time); }

    int64_t initGeometrySampler(float density) override;

    // Fills in all but the face, which the voxel's primitive describes.
    void setIntersectionData(const RayQuery&, IntersectionData&) override;
    Shadeable* getHitShadeable() override { return &shadeData; }
    KeloShadeInstance* getHitShadeInstance() override { return getShadeInstanceAt(0); }
    KeloShadeData* getHitShadeData() override { return &shadeData; }
    KeloVolume* getHitVolume() override { return volume; }

    // The voxel that a shaded point lies on, for as long as this lives.
    class HitVoxel {
    public:
        HitVoxel(const MeshFileInstance&, const KeloContext&);
        const MeshVoxel* operator->() const { return voxel; }

    private:
        std::optional<HeldVoxel> held;
        const MeshVoxel* voxel;
    };

private:
    MeshFileShadeInstance* getShadeInstanceAt(double time);
    GenericPrimitive* getPrimitive();

    MeshFileShadeData shadeData{*this};
    std::vector<std::unique_ptr<MeshFileShadeInstance>> shadeInstances; // one a segment
    // From compile to clear one of these two exists.
    std::unique_ptr<StaticMeshInterfacePrimitive> still;
    std::unique_ptr<MovingMeshInterfacePrimitive> moving;
};

} // namespace KUtils
