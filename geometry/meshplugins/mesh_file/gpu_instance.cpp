/*
 * Gives each voxel of a proxy file the form of a plain mesh for GPU rendering. loadForGPU makes
 * one GPUMeshFileInfo for each voxel flagged as geometry, and GPUMeshFileInstance::compile hands
 * each of them to a MeshInstance of its own. The infos make a mesh for a time on request and keep
 * it, so requests for the same time share one. Vertices for other times than the loaded one come
 * from the voxel's velocities.
 */
#include "geometry/meshplugins/mesh_file/gpu_instance.h"

#include "geometry/mesh/shared_objects.h"
#include "geometry/meshplugins/mesh_file/whole_mesh.h"

namespace KUtils {

VectorList GPUMesh::getMovedVertices() const {
    const std::span<Vector> vertices = voxel.get<Vector>(vertexChannel),
                            velocities = voxel.get<Vector>(velocityChannel);
    // Without movement the result is a view of the voxel's own memory, so the voxel must outlive
    // it.
    if (vertices.empty() || velocities.empty() || frames == 0) return viewAs<Vector>(vertices);
    VectorList moved;
    Vector* p = moved.alloc(int(vertices.size()));
    // With frames 0.5, a velocity of (2, 0, 0) shifts its vertex by (1, 0, 0). Vertices beyond the
    // end of a shorter velocity list stay where they are.
    for (size_t i = 0; i < vertices.size(); i++)
        p[i] = i < velocities.size() ? vertices[i] + velocities[i] * frames : vertices[i];
    return moved;
}

void GPUMesh::update(ProgressCallback*, double time) {
    if (!beginUpdate() || !voxel.getNumFaces()) return;
    for (const MeshChannel& channel : voxel.getChannels()) {
        if (!isAmong(channel.id, mapVertexChannels, mostListedMapChannels)) continue;
        // The same offset leads to the faces: channel mapVertexChannels + 2 is map channel 2, with
        // its faces in mapFaceChannels + 2.
        const int number = channel.id - mapVertexChannels;
        addMapChannel(number, nullptr, viewAs<Vector>(voxel.get<Vector>(channel.id)),
                      viewAs<int>(voxel.get<IndexTriple>(mapFaceChannels + number)));
    }
    Lists lists;
    lists.vertices = getMovedVertices();
    lists.faces = viewAs<int>(voxel.get<IndexTriple>(faceChannel));
    lists.normals = viewAs<Vector>(voxel.get<Vector>(normalChannel));
    lists.faceNormals = viewAs<int>(voxel.get<IndexTriple>(faceNormalChannel));
    // The IDs lie between other members of FaceInfo, so they have to be copied out, unlike the
    // lists above.
    if (const std::span<const FaceInfo> infos = voxel.get<FaceInfo>(faceInfoChannel); !infos.empty())
        std::ranges::transform(infos, lists.materialIDs.alloc(int(infos.size())), &FaceInfo::materialID);
    setLists(lists, nullptr, time);
}

MeshInfo* GPUMeshFileInfo::getMeshInfo(double time) {
    // The deque keeps its elements in place as it grows, so pointers handed out earlier stay
    // valid.
    for (GPUMesh& mesh : meshes)
        if (sameTime(mesh.getTime(), time)) return &mesh;
    // Times that count as the same give exactly 0, which spares getMovedVertices a copy. With
    // baseTime 10, time 10.5 and playbackSpeed 2, the vertices move by 1 frame.
    const double passed = sameTime(time, baseTime) ? 0 : time - baseTime;
    return &meshes.emplace_back(time, *voxel, float(passed * proxy.playbackSpeed));
}

MovingMeshInfo* GPUMeshFileInfo::getMovingMeshInfo(double t0, double t1) {
    MeshInfo *start = getMeshInfo(t0), *end = getMeshInfo(t1);
    // Comparing addresses is enough, since getMeshInfo returns the same mesh for the same time.
    for (DefMovingMeshInfo& way : ways)
        if (way.getStartMesh() == start && way.getEndMesh() == end) return &way;
    start->update(nullptr);
    end->update(nullptr);
    return &ways.emplace_back(start, end);
}

std::shared_ptr<GPUMeshFileInfos> loadForGPU(const ProxyFrame& proxy, double time) {
    auto voxels = std::make_shared<GPUMeshFileInfos>();
    for (int index = 0; index < proxy.file->getNumVoxels(); index++)
        if (proxy.file->getVoxelFlags(index) & voxelGeometry) voxels->emplace_back(proxy, index, time);
    return voxels;
}

void GPUMeshFileInstance::compile(KeloRenderer* renderer, const TraceTransform* placements,
                                  const double* when, int count) {
    // Compiling again must not add a second set of instances to the first.
    clear(renderer);
    ProxyInstance::compile(renderer, placements, when, count);
    for (GPUMeshFileInfo& voxel : *voxels) {
        instances.push_back(std::make_unique<MeshInstance>(&voxel, material, bsdf, renderID, volumetric,
                                                           lights, baseTransform, objectID, nullptr,
                                                           primaryVisibility));
        // These are the transforms and times that ProxyInstance::compile has prepared, not the
        // arguments: they include the file's placement and may have one more sample than count.
        instances.back()->compile(renderer, transforms.data(), times.data(), getSampleCount());
    }
}

void GPUMeshFileInstance::clear(KeloRenderer* renderer) {
    ProxyInstance::clear(renderer);
    for (auto& instance : instances) instance->clear(renderer);
    instances.clear();
}

void GPUMeshFileInstance::setInstanceInfo(MaterialInterface* newMaterial, BSDFInterface* newBSDF,
                                          int newRenderID, VolumetricInterface* newVolumetric,
                                          Table<LightInterface*>* newLights, int newObjectID) {
    ProxyInstance::setInstanceInfo(newMaterial, newBSDF, newRenderID, newVolumetric, newLights, newObjectID);
    for (auto& instance : instances)
        instance->setInstanceInfo(newMaterial, newBSDF, newRenderID, newVolumetric, newLights, newObjectID);
}

} // namespace KUtils
