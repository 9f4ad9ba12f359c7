#pragma once

// Voxels and files for tests.

#include "scenedata/klmesh/mesh_file.h"
#include "scenedata/klmesh/point_cloud.h"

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

    const std::string path = testing::TempDir() + "klmesh_" + std::to_string(getpid()) + "/";
};

inline std::string contentOf(const std::string& path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

// A voxel and what its table says of it.
struct TestVoxel {
    template<class T> TestVoxel& with(int id, const std::vector<T>& elements, int dependentID = noChannel) {
        voxel->addChannel<T>(id, dependentID, 0, elements);
        return *this;
    }
    TestVoxel& withBytes(int id, const std::string& bytes) {
        return with(id, std::vector(bytes.begin(), bytes.end()));
    }
    TestVoxel& withTriangles(const std::vector<Vector>& vertices, const std::vector<IndexTriple>& faces) {
        for (const Vector& p : vertices) box.add(p);
        return with(vertexChannel, vertices, faceChannel).with(faceChannel, faces);
    }
    TestVoxel& withMap(int number, const std::vector<Vector>& uvws, const std::vector<IndexTriple>& faces) {
        return with(mapVertexChannels + number, uvws, mapFaceChannels + number)
            .with(mapFaceChannels + number, faces);
    }
    TestVoxel& withVelocities(const std::vector<Vector>& velocities) {
        const std::span<const Vector> vertices = voxel->get<Vector>(vertexChannel);
        for (size_t i = 0; i < std::min(vertices.size(), velocities.size()); i++)
            box.add(vertices[i] + velocities[i] * 2);
        return with(velocityChannel, velocities);
    }
    TestVoxel& asPreview() {
        flags = voxelPreview;
        return *this;
    }
    // Its levels of detail, without the triangles that they were made from.
    TestVoxel onlyPoints(float minSize) const {
        voxel->buildPointCloud(minSize);
        voxel->fillLevelChannels();
        TestVoxel points{.box = voxel->getExtraction()->getCube()};
        for (const MeshChannel& channel : voxel->getChannels())
            if (channel.id > faceChannel) points.voxel->addChannel(channel, channel.data.get());
        return points;
    }

    std::shared_ptr<MeshVoxel> voxel = std::make_shared<MeshVoxel>();
    StaticBox box = {};
    uint32_t flags = voxelGeometry;
};
using TestFrames = std::vector<std::vector<TestVoxel>>;

// From (x, 0, z) one along x and one along y.
inline TestVoxel triangleAt(float x, float z = 0) {
    return TestVoxel().withTriangles({{x, 0, z}, {x + 1, 0, z}, {x, 1, z}}, {{0, 1, 2}});
}

inline void writeMeshFile(const std::string& path, const TestFrames& frames, bool append = false) {
    PFileStream stream;
    ASSERT_EQ(stream.create(path.c_str(), append), 0);
    std::unique_ptr<MeshStreamState> state = MeshInterface::openStream(&stream, append);
    ASSERT_TRUE(state);
    for (const std::vector<TestVoxel>& frame : frames) {
        if (&frame != frames.data()) MeshInterface::beginFrame(*state);
        for (const TestVoxel& one : frame)
            MeshInterface::addVoxel(one.voxel.get(), one.box, one.flags, *state);
    }
    ASSERT_TRUE(MeshInterface::finishStream(std::move(state)));
}

} // namespace KUtils
