// Reads any bytes as a mesh file, and uses all that comes out as a render would.

#include "scenedata/klmesh/mesh_file.h"
#include "scenedata/klmesh/mesh_sets.h"
#include "scenedata/klmesh/object_table.h"
#include "scenedata/klmesh/tests/test_voxels.h"

#include <unistd.h>

#include <fstream>

using namespace KUtils;

// Each input of libFuzzer goes through a file, since DefMeshFile opens files by name; the process
// id keeps fuzzers that run side by side apart. The file is then read at two times, with masks and
// levels of detail set, and rays are sent into its first voxels. With --seeds= the program writes
// two sample files instead and ends.
static const std::string fileName = "/dev/shm/kelo_fuzz_" + std::to_string(getpid()) + ".klmesh";

// Returns an exit code, so 0 is success. The second file is the first one read back and saved
// without its second voxel, which covers the writer as well.
static int writeSeeds(const std::string& folder) {
    std::ofstream(folder + "/raw.klmesh", std::ios::binary) << fileOfAllKinds();
    DefMeshFile file;
    if (!file.loadFile((folder + "/raw.klmesh").c_str())) return 1;
    file.applyVoxelMask({true, false, true});
    return !file.saveToFile((folder + "/packed.klmesh").c_str());
}

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
    for (int i = 1; i < *count; i++)
        if (const std::string argument = (*arguments)[i]; argument.starts_with("--seeds="))
            std::exit(writeSeeds(argument.substr(8)));
    return 0;
}

// The rays fall from z = 9 with a slight tilt in y. A hit leads to the functions that follow a
// face's indices into the other channels.
static void trace(MeshVoxel& voxel, VoxelMotion motion) {
    voxel.prepareTrees(nullptr, motion);
    for (const double x : {0.1, 0.5, 0.9}) {
        const double from[3] = {x, 0.3, 9};
        const float along[3] = {0, float(x - 0.5) / 20, -1};
        RayQuery ray;
        ray.set(from, along, 0, 1e18, 0.1f);
        if (!voxel.intersectRay(ray, motion, 1)) continue;
        voxel.getSurfacePoint(ray.hitFaceIndex, ray.hitBary);
        voxel.getSurfaceVelocity(ray.hitFaceIndex, ray.hitBary);
        voxel.getObjectShadingNormal(ray.hitFaceIndex, ray.hitBary);
        voxel.getObjectGeomNormal(ray.hitFaceIndex);
        voxel.getFaceInfo(ray.hitFaceIndex);
        voxel.getMapCorners(-1, ray.hitFaceIndex);
        voxel.getPointMap(1, ray.hitFaceIndex);
    }
    voxel.releaseTrees(motion);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::ofstream(fileName, std::ios::binary)
        .write(reinterpret_cast<const char*>(data), std::streamsize(size));
    DefMeshFile file;
    file.loadFile(fileName.c_str());
    // The open stream can still read a file whose name is gone, and a crash further down leaves
    // nothing behind.
    std::remove(fileName.c_str());
    file.setFaceMask({true, false});
    // At 1.5 the fraction moves vertices along their velocities, and the distance of 7.5 can
    // choose a level of detail.
    for (const float time : {0.0f, 1.5f}) {
        file.setCurrentFrame(time);
        file.setDistanceFunction([=](const Vector&) { return 5 * time; });
        if (const auto objects = MeshFileObjectTable::read(file))
            file.applyVoxelMask(objects->selectVisibleVoxels({"A"}, {1}, true, file.getNumVoxels()));
        for (int i = 0; i < std::min(file.getNumVoxels(), 8); i++) {
            const HeldVoxel voxel(file, i);
            DefaultMeshSetsData().readBlock(voxel->getBytes(setNamesChannel));
            trace(*voxel, VoxelMotion::still);
            trace(*voxel, VoxelMotion::moving);
        }
    }
    return 0;
}
