#pragma once

// Which voxels of a frame hold which of the objects that a mesh file was made from.

#include "scenedata/klmesh/mesh_interface.h"

#include <set>

namespace KUtils {

struct MeshFileObjectRecord {
    int id = 0;
    std::string name;
    uint32_t voxelStart = 0, voxelEnd = 0;
};

class MeshFileObjectTable {
public:
    // Reads the table from the last preview voxel of the current frame; nothing if that has none. Of a table
    // that ends early, the complete records are kept.
    static std::optional<MeshFileObjectTable> read(MeshInterface&);

    // A bit for each voxel: whether it belongs to an object with one of these names or ids. With include off:
    // whether it belongs to none of them.
    std::vector<bool> selectVisibleVoxels(const std::set<std::string>& names, const std::set<int>& ids,
                                          bool include, int voxelCount) const;

private:
    std::vector<MeshFileObjectRecord> records;
};

} // namespace KUtils
