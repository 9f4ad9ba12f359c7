#pragma once

// All voxels of one frame of a mesh file as one mesh, for the plug-ins that smooth or displace it.

#include "geometry/mesh/mesh_info.h"
#include "scenedata/klmesh/mesh_file.h"

namespace KUtils {

struct MeshFileParams {
    MeshInfoParams mesh; // its name and how its uv is smoothed
    std::shared_ptr<MeshFile> file;
    float fileFrame = 0;                   // the frame to read
    float currentFrame = 0;                // the frame to which the file is set again afterwards
    Matrix placement = Matrix::identity(); // a turn and an even scale
};

// Anything wrong with a voxel is reported, and leaves the mesh empty.
class MeshFileMeshInfo final : public DefMeshInfo {
public:
    MeshFileMeshInfo(const MeshFileParams&, double time);
    ~MeshFileMeshInfo() override;

    using DefMeshInfo::update;
    void update(ProgressCallback*, double time) override;

private:
    class Assembly;

    MeshFileParams source;
    std::unique_ptr<Assembly> assembly; // owns the lists
};

// The elements as a list of T, which does not own them; a triple of indices is three ints.
template<class T, class Element> RefList<T> viewAs(std::span<Element> elements) {
    if (elements.empty()) return {};
    return {reinterpret_cast<T*>(elements.data()), int(elements.size_bytes() / sizeof(T))};
}

} // namespace KUtils
