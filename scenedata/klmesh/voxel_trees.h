#pragma once

// The ray trees of one voxel. Its users share them: the first builds, the last frees.

#include "scenedata/klmesh/mesh_voxel.h"
#include "scenedata/klmesh/point_cloud.h"

#include <kelo/raytree/trees.h>

namespace KUtils {

class VoxelTrees {
public:
    explicit VoxelTrees(const MeshVoxel& voxel) : voxel(voxel) {}

    int64_t addUser(ThreadManager*, VoxelMotion);
    int64_t removeUser(VoxelMotion);
    int64_t getMemUsage() const;
    bool intersect(RayQuery&, VoxelMotion, uint32_t tag) const;

private:
    template<class Tree> struct Shared {
        std::unique_ptr<Tree> tree;
        int users = 0;

        int64_t getMemUsage() const { return tree ? tree->getMemUsage() : 0; }
        template<class Build> int64_t addUser(const Build& build) {
            if (!tree) tree = build();
            return users++ ? 0 : getMemUsage();
        }
        int64_t removeUser() {
            if (users == 0 || --users > 0) return 0;
            return std::exchange(tree, nullptr)->getMemUsage();
        }
    };

    // If no vertex moves, `still` serves all users.
    bool needsMotion(VoxelMotion motion) const { return motion == VoxelMotion::moving && *moves; }

    const MeshVoxel& voxel;
    mutable std::mutex mutex;
    std::optional<bool> moves; // known from the first user on
    Shared<SDTree> still;
    Shared<MBTree> moving;
    Shared<pcDiskOctree> disks;
};

} // namespace KUtils
