/*
 * Begins the first frame of small scenes and checks what the server then holds for a GPU engine:
 * packages of instances and meshes, a tree over the triangles, a hierarchy for meshes on demand,
 * and a queue of material changes. A scene is joined from text fragments that end in a comma,
 * since Export appends the plugins of the paint material after them. Building an Export begins the
 * sequence and the frame, so a test can question the server from its next line on.
 */
#include "engines/rt/server/exporting_server.h"
#include "engines/rt/tests/idle_gpu.h"
#include "plugins/common/tests/scene_render.h"

#include <kelo/material.h>

#include <set>

using namespace KUtils;
using testing::ElementsAre;

namespace {

// A square of 2 x 2 with the map channels 1 and, out of a device's reach, 7.
std::string square(const std::string& name, const std::string& more = "") {
    // The text in more comes before the other parameters and has to bring its own comma. The
    // material numbers 4 and 7 differ so that a test can tell the two triangles apart.
    return R"({"type": "GeomStaticMesh", "name": ")" + name + R"(", "params": {)" + more + R"(
        "vertices": [0,0,0, 2,0,0, 2,2,0, 0,2,0], "faces": [0,1,2, 0,2,3], "face_mtlIDs": [4, 7],
        "map_channels": [{"channel": 1, "vertices": [0,0,0, 1,0,0, 1,1,0, 0,1,0], "faces": [0,1,2, 0,2,3]},
                         {"channel": 7, "vertices": [0,0,0], "faces": [0,0,0, 0,0,0]}]}},)";
}

std::string placed(double x, const std::string& matrix = "1,0,0, 0,1,0, 0,0,1") {
    return R"({"matrix": [)" + matrix + R"(], "offset": [)" + std::to_string(x) + ", 0, 0]}";
}

// The counter runs on through the whole process, so a node's name is unique but depends on the
// tests that ran before.
std::string node(const std::string& mesh, const std::string& transform) {
    static int count = 0;
    return R"({"type": "OrlithNode", "name": "node)" + std::to_string(count++) +
           R"(", "params": {"geometry": {"plugin": ")" + mesh +
           R"("}, "material": {"plugin": "paint"}, "transform": )" + transform + "}},";
}

struct Export {
    explicit Export(const std::string& instances, bool withGPU = true, bool blur = false)
        : render({"GeomStaticMesh", "OrlithNode", "LightRectangle", "BRDFDiffuse", "MtlSingleBRDF"},
                 instances + R"({"type": "BRDFDiffuse", "name": "brdf"},
                     {"type": "MtlSingleBRDF", "name": "paint", "params": {"brdf": {"plugin": "brdf"}}})") {
        if (withGPU) server.setGPUInterface(&gpu);
        render.setup = [=, this](KeloSequenceData& sequence) {
            sequence.rayServer = &server;
            sequence.motionBlur.on = blur;
        };
        frame.frameEnd = 1;
        // ASSERT_TRUE cannot stand in a constructor, so a failed start is reported here and the
        // test body still runs.
        EXPECT_TRUE(render.renderer.beginSequence(&render.sequence) && render.renderer.beginFrame(&frame));
    }

    // The member render is declared last and so destroyed first: its sequence points at server,
    // and server at gpu.
    IdleGPU gpu;
    ExportingServer server;
    KeloFrameData frame;
    SceneRenderWith<KeloPluginRenderer> render;
};

const std::string lamp = R"({"type": "LightRectangle", "name": "lamp"},)";

} // namespace

TEST(SceneExport, InstancesShareTheirMeshAndKnowTheirTriangles) {
    Export scene(square("a") + square("b") + node("a", placed(0)) + node("b", placed(3)) +
                 node("a", placed(6, "-2,0,0, 0,1,0, 0,0,1")) + lamp);
    const auto package = scene.server.getStaticScenePackage(0);
    ASSERT_EQ(package->instances.size(), 4u);
    ASSERT_EQ(package->meshes.size(), 3u);
    EXPECT_THAT(package->triangleInstance, ElementsAre(0, 0, 1, 1, 2, 2, 3, 3)) << "the lamp too";

    const DeviceInstance& mirrored = package->instances[2];
    EXPECT_EQ(mirrored.mesh, 0);
    // Triangle 5 is the second one of instance 2, as there are two per instance: 5 - 2 * 2 = 1.
    EXPECT_EQ(package->triangleId[5] - mirrored.firstId, 1);
    EXPECT_EQ(mirrored.materialId, int(scene.render.find("paint")->instanceID));
    EXPECT_TRUE(mirrored.mirrored);
    // The determinant is -2, so plain cofactors would turn z into -2. The expected 2 keeps the
    // normal on its side in spite of the mirroring, and its length shows that the matrix does not
    // normalize.
    EXPECT_EQ(mirrored.normalMatrix * Vector(0, 0, 1), Vector(0, 0, 2));
    EXPECT_EQ(mirrored.inverse * Vector(4, 1, 0), Vector(1, 1, 0));

    const PackageMesh& second = package->meshes[1];
    // Of the five slots only channel 1 is filled. The indices of mesh b begin there at 6, behind
    // the six of mesh a, and are moved on by a's four vertices: 0, 1, 2 becomes 4, 5, 6.
    EXPECT_THAT(second.channelFirstIndex, ElementsAre(-1, 6, -1, -1, -1));
    EXPECT_THAT(package->channel[1].indices, ElementsAre(0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7));
    const int normal = package->mesh.indices.at(size_t(second.firstIndex) + 5);
    EXPECT_EQ(normalize0(Vector(&package->mesh.vertices.at(3 * size_t(normal)))), Vector(0, 0, 1));
    EXPECT_EQ(package->materials.size(), 1u);

    EXPECT_EQ(package->instances[3].materialId, DeviceInstance::lightGeometry);
    const auto lights = scene.server.getStaticScenePackage(ScenePackage::lightsOnly);
    EXPECT_THAT(lights->lightInstances, ElementsAre(3));
    EXPECT_THAT(lights->lights, ElementsAre(queryInterface<RTLightInterface>(scene.render.find("lamp"))));
    EXPECT_TRUE(lights->instances.empty());
}

TEST(SceneExport, NothingIsKeptWithoutAGPUEngine) {
    Export scene(square("a") + node("a", placed(0)) + lamp, false);
    EXPECT_EQ(scene.server.getStaticScenePackage(0), nullptr);
    EXPECT_TRUE(scene.server.staticInstances.empty());
    EXPECT_EQ(scene.server.getNumLeafFaceRefs(), 0);
    EXPECT_EQ(scene.server.getNumDynamicTriangles(), 2) << "the lamp can be compiled alone";
}

TEST(SceneExport, TheTreeLeadsToEveryTriangle) {
    std::string row = square("a");
    for (int i = 0; i < 100; i++) row += node("a", placed(3 * i));
    Export scene(row);
    RTRayserver& server = scene.server;
    EXPECT_GT(server.getNumTreeNodes(), 20);
    for (int triangle = 0; triangle < 200; triangle++) {
        float v[9];
        server.getStaticTriangle(triangle, v);
        const Vector middle = (Vector(v) + Vector(v + 3) + Vector(v + 6)) / 3;
        // Goes down by the triangle's centre. Two children lie side by side, so the comparison
        // adds 1 for the one above the split; a node without a child is a leaf.
        const SDNode* at = server.getTreeNode(0);
        while (at->child) at = server.getTreeNode(at->child->index + (middle[at->axis] > at->split));
        std::set<int> found;
        for (int i = 0; i < at->count; i++) found.insert(server.getLeafFaceIndex(at->first + i));
        EXPECT_TRUE(found.contains(triangle)) << triangle;
    }
    EXPECT_EQ(server.getTreeNode(server.getNumTreeNodes()), nullptr);
}

TEST(SceneExport, MovingInstancesHaveBothEnds) {
    const std::string way =
        R"({"keys": [[0, )" + placed(0) + "], [1, " + placed(5, "0,1,0, -1,0,0, 0,0,1") + "]]}";
    Export scene(square("a") + node("a", way), true, true);
    const auto package = scene.server.getMovingScenePackage(0);
    ASSERT_EQ(package->instances.size(), 1u);
    const DeviceInstance& instance = package->instances[0];
    EXPECT_EQ(instance.triangleCount, 2);
    EXPECT_EQ(instance.endTransform.offs, Vector(5, 0, 0));
    EXPECT_THAT(instance.rotation, ElementsAre(1, 0, 0, 0));
    // A quarter turn about z: the cosine and the sine of its half, 45 degrees, are both sqrt(0.5),
    // and the scalar part comes first.
    EXPECT_NEAR(instance.endRotation[0], std::sqrt(0.5f), 1e-5f);
    EXPECT_NEAR(instance.endRotation[3], -std::sqrt(0.5f), 1e-5f);
    EXPECT_EQ(package->endChannel[1].indices, package->channel[1].indices);
    EXPECT_GE(scene.server.getNumMBLeafRefs(), 2);
}

TEST(SceneExport, MeshesOnDemandAreStoredOnceBelowAHierarchy) {
    Export scene(square("a", R"("dynamic_geometry": true,)") + node("a", placed(0)) + node("a", placed(10)) +
                 node("a", placed(10)));
    OCLBVHTree& tree = *scene.server.dynamicTree;
    tree.buildTree(nullptr, nullptr, 1, 0);
    ASSERT_EQ(tree.meshes.size(), 1u);
    const OCLDynamicMesh& mesh = *tree.meshes[0];
    // Corners are written out as positions: these nine numbers are the corners 0, 2 and 3 of the
    // second triangle.
    EXPECT_THAT(std::span(mesh.faces).last(9), ElementsAre(0, 0, 0, 2, 2, 0, 0, 2, 0));
    // The second word is 11, the count of 2 moved past two low bits that are both set.
    EXPECT_THAT(mesh.nodes, ElementsAre(0, 2 << 2 | 3));
    EXPECT_THAT(mesh.faceValues, ElementsAre(4, 7));
    EXPECT_EQ(mesh.channels[1].vertices.size(), 12u);

    // The two at one place cannot be parted: an empty leaf, and one with both.
    ASSERT_EQ(tree.nodes.size(), 5u);
    EXPECT_EQ(tree.nodes[0].word0, 1u << 2);
    EXPECT_EQ(tree.nodes[0].word1, 6);
    EXPECT_EQ(tree.primIndices[tree.nodes[1].word0 >> 2], 0);
    EXPECT_FLOAT_EQ(tree.nodes[1].box.max[0], 2.0001f);
    EXPECT_EQ(tree.nodes[3].word1, 0);
    EXPECT_EQ(tree.nodes[4].word1, 2);

    scene.render.renderer.endFrame();
    tree.buildTree(nullptr, nullptr, 1, 0);
    // With the frame ended a single node remains, marked as holding nothing, so there is still a
    // root to read.
    ASSERT_EQ(tree.nodes.size(), 1u);
    EXPECT_EQ(tree.nodes[0].word1, BVHNode::nothing);
}

TEST(SceneExport, AChangedMaterialIsQueued) {
    Export scene(square("a") + node("a", placed(0)));
    auto* paint = queryInterface<MaterialInterface>(scene.render.find("paint"));
    auto* instance = static_cast<KeloStaticGeometry*>(scene.server.staticInstances[0].instance);
    instance->setInstanceInfo(paint, nullptr, 1, nullptr, nullptr, 1);
    ASSERT_EQ(scene.server.updates.size(), 1u);
    EXPECT_EQ(scene.server.updates[0].newMtl, paint);
    // Taking the material away adds no update to the one queued above, yet the instance's own
    // record has to change.
    instance->setInstanceInfo(nullptr, nullptr, 1, nullptr, nullptr, 1);
    EXPECT_EQ(scene.server.updates.size(), 1u);
    EXPECT_EQ(scene.server.staticInstances[0].materialId, DeviceInstance::noMaterial);
    scene.server.forgetMaterial(paint->getPlugin());
    EXPECT_TRUE(scene.server.materials.empty());
}
