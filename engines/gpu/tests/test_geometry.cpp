// What no script can bring to a device: proxies, geometry that moves, and a light map.

#include "engines/gpu/scene/light_cache.h"
#include "engines/rt/tests/engine_render.h"
#include "scenedata/klmesh/tests/mesh_files.h"

#include <gmock/gmock.h>

#include <dlfcn.h>

using namespace KUtils;
using namespace KUtils::gpu;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;

namespace {

struct Outcome {
    Picture picture;
    std::string log;
};

// The engine turns motion blur off; a host may turn it on again.
Outcome render(const std::string& scene, bool onDevice, bool blur = false) {
    static void* const driver = dlopen(KELO_TEST_DRIVER, RTLD_NOW); // the plug-in then finds it by its name
    EXPECT_TRUE(driver);
    EngineRender render(scene, onDevice ? R"("use_opencl": 4)" : "");
    render.renderer.modify = [&](KeloSequenceData& sequence) { sequence.motionBlur.on = blur; };
    render.setupFrame = [&](KeloFrameData& frame) { frame.frameEnd = blur; };
    const Picture picture = render.run(256);
    return {picture, render.progress.text};
}

// Answers the device's render.
Outcome expectAsOnProcessor(const std::string& scene, bool blur = false) {
    const Outcome device = render(scene, true, blur), processor = render(scene, false, blur);
    EXPECT_THAT(device.log, testing::ContainsRegex("[1-9][0-9]* samples rendered"));
    for (size_t i = 0; const AColor& expected : processor.picture.pixels) {
        const AColor& found = device.picture.pixels.at(i++);
        for (int k = 0; k < 3; k++)
            EXPECT_NEAR(found.color[k], expected.color[k], 0.1f * expected.color[k] + 0.005f)
                << i << ' ' << k;
        EXPECT_NEAR(found.alpha, expected.alpha, 0.01f) << i;
    }
    return device;
}

std::string paint(const std::string& name, const std::string& color) {
    return instance("BRDFDiffuse", name + "/brdf", R"("color": )" + color) +
           instance("MtlSingleBRDF", name, link("brdf", name + "/brdf"));
}

std::string placed(const std::string& offset, const std::string& matrix = "1,0,0, 0,1,0, 0,0,1") {
    return R"({"matrix": [)" + matrix + R"(], "offset": [)" + offset + "]}";
}
std::string way(const std::string& from, const std::string& to) {
    return R"("transform": {"keys": [[0, )" + from + "], [1, " + to + "]]}";
}

} // namespace

TEST(DeviceGeometry, FacesOfAProxyChooseTheirMaterials) {
    const TestFolder folder;
    auto withID = [](float x, int id) {
        return triangleAt(x, -4).with(faceInfoChannel, std::vector{FaceInfo{.materialID = id}});
    };
    writeMeshFile(folder / "proxy.klmesh", {{withID(-1, 3), withID(0, 1)}});
    const Picture picture =
        expectAsOnProcessor(
            instance("LightOmni", "omni", R"("intensity": 20)") + paint("red", "[1, 0, 0]") +
            paint("green", "[0, 1, 0]") +
            instance("MtlMulti", "multi",
                     R"("ids_list": [1, 3], "mtls_list": [{"plugin": "green"}, {"plugin": "red"}])") +
            instance("GeomMeshFile", "file", R"("file": ")" + folder / "proxy.klmesh" + '"') +
            instance("OrlithNode", "proxy",
                     KUtils::link("geometry", "file") + ',' + KUtils::link("material", "multi")))
            .picture;
    EXPECT_GT(picture.at(4, 7).color.r, 0.1f);
    EXPECT_GT(picture.at(8, 7).color.g, 0.1f);
}

TEST(DeviceGeometry, WhatMovesIsSeenWhereItIsWhenTheShutterOpens) {
    auto tile = [](const std::string& name, const std::string& meshParams, const std::string& motion) {
        return instance("GeomStaticMesh", name + "/mesh",
                        meshParams + R"("faces": [0,1,2, 0,2,3], "vertices": [0,0,0, 1,0,0, 1,1,0, 0,1,0])") +
               instance("OrlithNode", name,
                        link("geometry", name + "/mesh") + ',' + KUtils::link("material", "red") + ',' +
                            motion);
    };
    const std::string onDemand = R"("dynamic_geometry": true,)", turned = "0,1,0, -1,0,0, 0,0,1";
    const std::string bends = R"("velocities": [0,0,0, 0,0,0, 1,0,0, 1,0,0],)";
    const Outcome device = expectAsOnProcessor(
        instance("SettingsMotionBlur", "blur", R"("geom_samples": 3)") + paint("red", "[1, 0.1, 0.1]") +
            square("floor", 0, -6, 5, "[0.1, 0.1, 1]") +
            tile("stored", "", way(placed("-1.2,0.2,-4"), placed("1,0,-5", turned))) +
            tile("instance", onDemand, way(placed("0.2,0.2,-4"), placed("0,-1,-3", turned))) +
            tile("bending", onDemand + bends, R"("transform": )" + placed("0.2,-1.2,-4")) +
            instance("LightRectangle", "lamp",
                     R"("intensity": 30, "u_size": 0.05, "v_size": 0.05, )" +
                         way(placed("0,0,-2"), placed("2,0,-1"))),
        true);
    EXPECT_THAT(device.log, testing::ContainsRegex("Moving triangles count = [1-9]"));
    EXPECT_THAT(device.log, HasSubstr("MOVING Area light sample found"));
    for (const auto& [x, y] : {std::pair(5, 5), {10, 5}, {10, 10}})
        EXPECT_GT(device.picture.at(x, y).color.r, 5 * device.picture.at(x, y).color.b) << x << ' ' << y;
}

// --- the light cache

namespace {

struct StoredNode {
    int flags, left, right;
};

// More samples than a block of their sequence holds. Each word has its own number, plus 100 times the
// sample's.
std::string makeLightMap(const std::vector<StoredNode>& nodes, uint32_t samples = 250) {
    std::string file = std::string("kllmap1", 8) + Bytes(samples, uint32_t(nodes.size())).text;
    for (int sample = 0; sample < 250; sample++)
        for (int word = 0; word < 30; word++)
            file += (word == 21 ? Bytes(-sample) : Bytes(float(100 * sample + word))).text;
    for (const auto& [flags, left, right] : nodes)
        file += Bytes(0.f, 1.f, 2.f, 3.f, 4.f, 5.f, flags, 7.f, left, right, 10.f).text;
    return file;
}

const std::vector<StoredNode> tree{{0x40, 1, 249}, {0x81, 120, -1}};

} // namespace

TEST(LightCache, IsFlattenedAndRefusesDamagedFiles) {
    const TestFolder folder;
    GPULightCache cache;
    auto load = [&](const std::string& content) {
        std::ofstream(folder / "map") << content;
        return cache.load((folder / "map").c_str());
    };
    testing::internal::CaptureStdout();
    ASSERT_TRUE(load(makeLightMap(tree)));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "node[1] l=120 r=-1");
    ASSERT_EQ(cache.samples.size(), 250);
    EXPECT_THAT((std::bit_cast<std::array<float, 16>>(cache.samples[2])),
                ElementsAre(200, 201, 202, 1, 222, 223, 224, 0, 218, 219, 220, -2, 203, 204, 205, 0));
    ASSERT_EQ(cache.nodes.size(), 2);
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(&cache.nodes[0]), sizeof(LightCacheNode)),
              Bytes(0x40, 1, 249, 7.f, 0.f, 1.f, 2.f, 10.f, 3.f, 4.f, 5.f, 1.f).text);

    EXPECT_TRUE(load(makeLightMap({})));
    EXPECT_TRUE(cache.samples.size() == 250 && cache.nodes.empty());
    for (const std::string& damaged :
         {std::string(), makeLightMap(tree).substr(0, 999), "K" + makeLightMap(tree).substr(1),
          makeLightMap(tree, ~0u), makeLightMap({{0x80, 250, -1}}), makeLightMap({{0x40, -1, -2}}),
          makeLightMap({{0, 1, -1}}), makeLightMap({{0, 0, -1}})}) {
        EXPECT_FALSE(load(damaged));
        EXPECT_TRUE(cache.samples.empty());
    }
    EXPECT_FALSE(cache.load(nullptr));
}

TEST(LightCache, GoesToTheDevicesWhenTheyAreSetUp) {
    const TestFolder folder;
    const std::filesystem::path before = std::filesystem::current_path();
    std::filesystem::current_path(folder.path);
    EXPECT_THAT(render("", true).log, HasSubstr("Lightmap failed to load. Filling arrays with default data"));
    std::ofstream("c:\\cornell.kllmap") << makeLightMap(tree);
    testing::internal::CaptureStdout();
    EXPECT_THAT(render("", true).log, testing::Not(HasSubstr("Lightmap failed")));
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                HasSubstr("GPU light cache: 250 samples stored\nGPU light cache: 2 nodes stored\n"));
    std::filesystem::current_path(before);
}
