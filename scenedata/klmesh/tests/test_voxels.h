/*
 * Builds voxels in memory, together with the box and flags that a file's table keeps for them. The
 * with... calls add channels and return the voxel itself, so they can be chained, and they widen
 * the box where they place vertices. fileOfAllKinds() lays such voxels out as the bytes of a file
 * without using the library's writer.
 */
#pragma once

// Voxels for tests.

#include "scenedata/klmesh/mesh_voxel.h"
#include "scenedata/klmesh/point_cloud.h"
#include "scenedata/values/tests/bytes.h"

namespace KUtils {

// A voxel and what its table says of it.
struct TestVoxel {
    // `dependentID` names the channel whose faces index these elements.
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
    // Call it after withTriangles: it needs the vertices to widen the box. There may be fewer
    // velocities than vertices. The box reaches two frames ahead.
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

    // Copies share the voxel but not box and flags, so a channel added to a copy shows in the
    // original too.
    std::shared_ptr<MeshVoxel> voxel = std::make_shared<MeshVoxel>();
    StaticBox box = {};
    uint32_t flags = voxelGeometry;
};
using TestFrames = std::vector<std::vector<TestVoxel>>;

// From (x, 0, z) one along x and one along y.
inline TestVoxel triangleAt(float x, float z = 0) {
    return TestVoxel().withTriangles({{x, 0, z}, {x + 1, 0, z}, {x, 1, z}}, {{0, 1, 2}});
}

// A small file with a channel of every kind, around the triangle at 0. Nothing is compressed, so that damage
// reaches the numbers themselves.
inline std::string fileOfAllKinds() {
    std::vector<Vector> points;
    std::vector<IndexTriple> faces;
    // i / 2 is a whole division: points come in pairs with the same x, from 0 to 1, and y swaps
    // between 0 and 1. Any three in a row thus make a triangle, and 14 points make 12.
    for (uint32_t i = 0; i < 14; i++) points.emplace_back(float(i / 2) / 6, float(i % 2), float(i % 3) / 9);
    for (uint32_t i = 0; i < 12; i++) faces.push_back({i, i + 1, i + 2});
    TestVoxel strip =
        TestVoxel().withTriangles(points, faces).withVelocities(points).withMap(1, points, faces);
    strip.with(normalChannel, points)
        .with(faceNormalChannel, faces)
        .with(faceInfoChannel, std::vector<FaceInfo>(12));
    strip.with<int>(orientationChannel, {0, 0, 0, 0, 1}).with<int>(objectIDChannel, {4});
    strip.withBytes(userAttributesChannel, "a=1;b=2");
    TestVoxel preview =
        triangleAt(0).withBytes(setNamesChannel, Bytes(1u, "uv", 1u, "set", 1u, 1u, "oak").text);
    // One object with id 7 over voxels 0 up to 2, which are the strip and the cloud written before
    // the preview.
    preview.withBytes(objectTableChannel, Bytes(0u).times(5).with(1u, 7, "A", Bytes(0u).times(5), 2u).text);
    const TestVoxel cloud = triangleAt(0).withMap(1, points, {faces[0]}).onlyPoints(0.9f);

    const auto bytesOf = [](const auto& record) {
        return std::string(reinterpret_cast<const char*>(&record), sizeof record);
    };
    std::string blocks, table = Bytes(3u).text;
    for (const TestVoxel& one : {strip, cloud, preview.asPreview()}) {
        const std::span<const MeshChannel> channels = one.voxel->getChannels();
        // The entry is made before the block grows, as the voxel begins at its present end, behind
        // the 19 bytes of header.
        table += bytesOf(VoxelEntry{19 + blocks.size(), one.box, one.flags});
        blocks += bytesOf(uint32_t(channels.size()));
        // Taken as a ChannelHeader, a channel gives only the bytes of its header. All headers come
        // before the first data.
        for (const ChannelHeader& header : channels) blocks += bytesOf(header);
        for (const MeshChannel& channel : channels)
            blocks.append(reinterpret_cast<const char*>(channel.data.get()), channel.getByteSize());
        blocks.append(4 * channels.size(), 0);
    }
    // The table is there twice, which makes two frames that share the same three voxels.
    return std::string("klmesh", 7) + Bytes(4096u, uint64_t(19 + blocks.size())).text + blocks + table +
           table;
}

} // namespace KUtils
