/*
 * Gives each test a folder of its own process and writes TestVoxel frames into a file there
 * through the streaming calls of MeshInterface.
 */
#pragma once

// Mesh files for tests.

#include "scenedata/klmesh/mesh_file.h"
#include "scenedata/klmesh/tests/test_voxels.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace KUtils {

// A folder that goes with the test.
struct TestFolder {
    TestFolder() { std::filesystem::create_directories(path); }
    ~TestFolder() { std::filesystem::remove_all(path); }
    std::string operator/(const std::string& name) const { return path + name; }

    // The slash at the end lets operator/ just append the name.
    const std::string path = testing::TempDir() + "klmesh_" + std::to_string(getpid()) + "/";
};

// A file that cannot be opened gives an empty text.
inline std::string contentOf(const std::string& path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

// Being void lets it use ASSERT. The stream is declared before the state that writes to it, so it
// outlives it.
inline void writeMeshFile(const std::string& path, const TestFrames& frames, bool append = false) {
    PFileStream stream;
    ASSERT_EQ(stream.create(path.c_str(), append), 0);
    std::unique_ptr<MeshStreamState> state = MeshInterface::openStream(&stream, append);
    ASSERT_TRUE(state);
    for (const std::vector<TestVoxel>& frame : frames) {
        // The first frame is not begun here; with `append`, where its voxels go depends on the
        // file.
        if (&frame != frames.data()) MeshInterface::beginFrame(*state);
        for (const TestVoxel& one : frame)
            MeshInterface::addVoxel(one.voxel.get(), one.box, one.flags, *state);
    }
    ASSERT_TRUE(MeshInterface::finishStream(std::move(state)));
}

} // namespace KUtils
