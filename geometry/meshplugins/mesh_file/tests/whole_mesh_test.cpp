// The proxy as the plug-ins see it that smooth or displace it.

#include "geometry/meshplugins/mesh_file/tests/proxy_scene.h"

#include "scenedata/values/tests/bytes.h"

#include <set>

using namespace KUtils;

namespace {

// Two frames are read through two MeshInfo objects of one source. Frame 0 is a sheet of 6 by 6
// squares, so 72 triangles over 7 * 7 = 49 points, cut into strips. Frame 1 is a lone triangle.
TEST_F(Proxies, GiveOneMeshOfAllVoxels) {
    const Sheet sheet(6);
    std::vector<TestVoxel> voxels = inStrips(sheet, 3, true);
    // The preview voxel carries the set names and a triangle of its own. That triangle must stay
    // out of the mesh, or the face count below would be 73.
    voxels.push_back(
        triangleAt(5).withBytes(setNamesChannel, Bytes(2u, "first", "second", 0u, 0u).text).asPreview());
    writeMeshFile(path, {voxels, {triangleAt(0, 7).with<FaceInfo>(faceInfoChannel, {{0, 0, 0}})}});
    MeshScene scene(placedProxyOf(path, R"(, "smooth_uv": false)"));
    scene.begin();
    auto* source = scene.find<MeshInfoInterface>("proxy");
    EXPECT_TRUE(source->isMoving(0) && !source->isMoving(1));
    MeshInfo *mesh = source->getMeshInfo(0.5), *next = source->getMeshInfo(1);
    // Asking again for the same time gives the same object, held twice now. The release that
    // follows undoes one hold, so the mesh stays usable until the second release at the end.
    EXPECT_EQ(source->getMeshInfo(0.5), mesh);
    source->releaseMeshInfo(mesh);
    mesh->update(nullptr);
    next->update(nullptr);
    EXPECT_EQ(next->getBox().min[2], 7);
    EXPECT_EQ(next->getEdgeFlags(0) & 7, 7) << "an exporter that knows of no edges marks none";
    EXPECT_GT(depthAt(scene, 0.2f, 0.2f), 9) << "the file is back at its own frame";

    ASSERT_EQ(mesh->getNumFaces(), 72);
    EXPECT_EQ(std::set(mesh->getFaces(), mesh->getFaces() + 3 * 72).size(), 49u) << "borders are joined";
    EXPECT_TRUE(mesh->getSmoothUVBorders() && !mesh->getSmoothUV());
    ASSERT_EQ(mesh->findMapChannelByName("second"), mesh->findMapChannel(1));
    for (int corner = 0; corner < 3 * 72; corner++) {
        const auto vertex = size_t(sheet.faces[size_t(corner)]);
        // Joining and welding renumber the vertices, so values are compared corner by corner
        // through the face lists, not by index. At time 0.5 a vertex has gone half its velocity.
        expectNear(mesh->getVertices()[mesh->getFaces()[corner]],
                   sheet.vertices[vertex] + sheet.velocities[vertex] / 2);
        EXPECT_EQ(mesh->getCornerNormal(corner / 3, corner % 3, 0), sheet.normals[vertex]);
        EXPECT_EQ(mesh->getMapVertices(0)[mesh->getMapFaces(0)[corner]], sheet.uvws[vertex]);
        EXPECT_EQ(mesh->getFaceMtlID(corner / 3), sheet.materialIDs[size_t(corner / 3)]);
        // Face f shows the edges in the bits of f % 8; face 13, for example, has mask 5, its first
        // and third edge.
        EXPECT_EQ(mesh->getEdgeFlags(corner / 3) & 7, corner / 3 % 8);
    }
    source->releaseMeshInfo(mesh);
    source->releaseMeshInfo(next);
}

// Renders the named mesh through a smoothing plug-in and returns what the rays saw. The scene ends
// with the call, so the result is returned by value.
std::vector<Seen> smoothed(const std::string& mesh, const std::string& name,
                           const std::string& placement = placements[1].params) {
    MeshScene scene(smoothedOf(mesh, name, placement), {}, {"GeomStaticSmoothedMesh"});
    scene.begin();
    return look(scene);
}

TEST_F(Proxies, AreSmoothedAsTheMeshItselfIs) {
    const Sheet sheet(6);
    writeMeshFile(path, {inStrips(sheet, 3)});
    std::string edges = R"("edge_visibility": [)"; // as the strips have them
    for (int word = 0; word < 8; word++) {
        int bits = 0;
        // Ten faces share a word, three bits for each. Face 13 is number 3 of word 1, so its mask
        // 5 lies in bits 9 to 11. Eight words have room for 80 faces, and the last eight places
        // are spare.
        for (int i = 0; i < 10; i++) bits |= (10 * word + i) % 8 << 3 * i;
        edges += std::to_string(bits) + (word < 7 ? "," : "]");
    }
    // The borders of voxels are seams of the texture.
    const std::string straightUV = R"(, "smooth_uv": false)";
    expectSameSurface(smoothed(proxyOf(path, straightUV), "proxy"),
                      smoothed(sheet.asPlugin(edges + straightUV), "sheet"));
}

TEST_F(Proxies, KeepTheirScaleAndAxesWhenSmoothed) {
    writeMeshFile(path, {inStrips(Sheet(6), 3)});
    // The proxy's own parameters must look like the same matrix on the node. The first matrix has
    // determinant 8 and keeps the winding of faces; the second has -3.375 and mirrors, so faces,
    // normals and maps have to be turned round.
    const std::pair<const char*, const char*> cases[] = {
        {R"(, "scale": 2, "flip_axis": true)", "2,0,0, 0,0,2, 0,-2,0"},
        {R"(, "scale": -1.5)", "-1.5,0,0, 0,-1.5,0, 0,0,-1.5"}};
    for (const auto& [params, matrix] : cases) {
        SCOPED_TRACE(params);
        const std::vector<Seen> byProxy = smoothed(proxyOf(path, params), "proxy", placements[0].params);
        const std::vector<Seen> byNode =
            smoothed(proxyOf(path), "proxy",
                     R"("transform": {"offset": [0,0,0], "matrix": [)" + std::string(matrix) + "]}");
        // Counts the rays with a distance other than zero, so that two empty pictures can't pass
        // as equal.
        EXPECT_GT(std::ranges::count_if(byNode, &Seen::distance), 100);
        // Stops at the first ray that differs, as one fault would otherwise be reported for a
        // great many rays.
        for (size_t ray = 0; ray < byNode.size() && !HasFailure(); ray++) {
            EXPECT_NEAR(byProxy[ray].distance, byNode[ray].distance, 0.01);
            expectNear(byProxy[ray].normal, byNode[ray].normal, 0.05f);
            expectNear(byProxy[ray].uvw, byNode[ray].uvw, 0.01f);
        }
    }
}

TEST_F(Proxies, GiveNoMeshOfVoxelsThatDisagree) {
    const std::vector<Vector> three(3);
    // With three values the valid indices are 0 to 2, so 3 is the first one out of range.
    const std::vector<IndexTriple> good = {{0, 1, 2}}, bad = {{0, 1, 3}};
    const auto smooth = [&](const auto& faces) {
        return triangleAt(0).with(normalChannel, three).with(faceNormalChannel, faces);
    };
    // Faults inside one voxel are found as it is checked. Count mismatches, such as one normal
    // face for two faces, show up after the voxels are joined. The last case stores integers as
    // normals, and there the message comes from the file itself.
    const struct {
        std::vector<TestVoxel> voxels;
        const char* message;
    } cases[] = {
        {{triangleAt(0).withVelocities(three), triangleAt(1).withVelocities({{}, {}})},
         "Velocity count doesn't match vertex count for mesh \"proxy\""},
        {{triangleAt(0), TestVoxel().withTriangles(three, bad)},
         "Face vertex index out of range for mesh \"proxy\"."},
        {{smooth(bad)}, "There are out of range face normal vertices for mesh \"proxy\""},
        {{smooth(good), triangleAt(1)},
         "Face normals count (1) doesn't match face count (2) for mesh \"proxy\""},
        {{triangleAt(1), triangleAt(0).with<FaceInfo>(faceInfoChannel, {{}})},
         "Face info count (1) doesn't match face count (2) for mesh \"proxy\""},
        {{triangleAt(0).withMap(0, three, bad)},
         "Face texture vertex index out of range for mesh \"proxy\"."},
        {{triangleAt(0).with<int>(normalChannel, {1})}, "Voxel 0 of mesh file"},
    };
    for (const auto& one : cases) {
        writeMeshFile(path, {one.voxels});
        MeshScene scene(proxyOf(path));
        scene.begin();
        auto* source = scene.find<MeshInfoInterface>("proxy");
        MeshInfo* mesh = source->getMeshInfo(0);
        mesh->update(&scene.progress);
        // A refused mesh is left empty, not partly filled: update returns before it hands over
        // lists.
        EXPECT_EQ(mesh->getNumFaces(), 0);
        EXPECT_THAT(scene.progress.text, testing::HasSubstr(one.message));
        source->releaseMeshInfo(mesh);
    }
}

} // namespace
