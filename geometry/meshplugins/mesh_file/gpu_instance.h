#pragma once

// GPU engines know only plain meshes. For them all voxels of the frame are read at once, and each becomes a
// mesh with instances of its own.

#include "geometry/mesh/mesh_info.h"
#include "geometry/mesh/mesh_instance.h"
#include "geometry/meshplugins/mesh_file/proxy_frame.h"

#include <deque>

namespace KUtils {

// The mesh of one voxel, as a view of its lists. frames: for how many frames the vertices have moved with
// their velocities.
class GPUMesh final : public DefMeshInfo {
public:
    GPUMesh(double time, const MeshVoxel& voxel, float frames)
        : DefMeshInfo(time), voxel(voxel), frames(frames) {}

    using DefMeshInfo::update;
    void update(ProgressCallback*, double time) override;

private:
    VectorList getMovedVertices() const;

    const MeshVoxel& voxel;
    const float frames;
};

// Takes the place of a geometry plug-in for the mesh of one voxel. The meshes that it hands out live as long
// as it does.
class GPUMeshFileInfo final : public WithInterfaces<PluginBase, MeshInfoInterface, GeomMeshInterface> {
public:
    // baseTime: when the vertices are where the voxel has them
    GPUMeshFileInfo(const ProxyFrame& proxy, int index, double baseTime)
        : proxy(proxy), voxel(*proxy.file, index), baseTime(baseTime) {}

    MeshInfo* getMeshInfo(double time) override;
    void releaseMeshInfo(MeshInfo*) override {}
    MovingMeshInfo* getMovingMeshInfo(double t0, double t1) override;
    void releaseMovingMeshInfo(MovingMeshInfo*) override {}

    int isDynamicGeometry() override { return 1; }
    int isEnvironmentGeometry() override { return 0; }
    int hasVelocities() override { return 0; } // GPUMeshFileInstance gives its instances all samples

private:
    const ProxyFrame proxy;
    const HeldVoxel voxel;
    const double baseTime;
    std::deque<GPUMesh> meshes;
    std::deque<DefMovingMeshInfo> ways;
};

// One for each voxel that shows; the instances of a frame share them.
using GPUMeshFileInfos = std::deque<GPUMeshFileInfo>;
std::shared_ptr<GPUMeshFileInfos> loadForGPU(const ProxyFrame&, double time);

class GPUMeshFileInstance final : public ProxyInstance {
public:
    template<class... Arguments>
    explicit GPUMeshFileInstance(std::shared_ptr<GPUMeshFileInfos> voxels, const Arguments&... arguments)
        : ProxyInstance(arguments...), voxels(std::move(voxels)) {}

    PluginInterface* newInterface(InterfaceID id) override {
        return id == MeshInstance::ownMaterial ? material : ProxyInstance::newInterface(id);
    }
    void compile(KeloRenderer*, const TraceTransform* transforms, const double* times, int count) override;
    void clear(KeloRenderer*) override;
    void setInstanceInfo(MaterialInterface*, BSDFInterface*, int renderID, VolumetricInterface*,
                         Table<LightInterface*>* lights, int objectID) override;

private:
    const std::shared_ptr<GPUMeshFileInfos> voxels;
    std::vector<std::unique_ptr<MeshInstance>> instances; // one a voxel
};

} // namespace KUtils
