// The table of scenes has no proxy: scripts write no mesh files.

#include "engines/rt/tests/engine_render.h"
#include "scenedata/klmesh/tests/mesh_files.h"

using namespace KUtils;

TEST(Proxy, LooksAsInTheBucketsAlsoAfterItIsMoved) {
    const TestFolder folder;
    const std::string path = folder / "proxy.klmesh";
    writeMeshFile(path, {{triangleAt(-1, -4), triangleAt(0, -5)}});
    const std::string scene =
        square("floor", 0, -6, 5, "[0.5, 0.5, 0.5]") + instance("LightOmni", "omni", R"("intensity": 20)") +
        instance("SettingsImageSampler", "sampler", R"("type": 0, "fixed_subdivs": 16)") +
        instance("GeomMeshFile", "file", R"("file": ")" + path + '"') +
        instance("OrlithNode", "proxy",
                 R"("geometry": {"plugin": "file"}, "material": {"plugin": "floor/mtl"})");
    // The same scene twice, once in the engine under test and once with it disabled, whose picture
    // is the reference.
    EngineRender render(scene), buckets(scene, R"("enabled": false)");
    render.engine.setSampleLimit(256);
    render.start();

    std::vector<float> brightest;
    for (const double z : {0, 2}) {
        // Starts from the identity, so the second round sets an absolute z of 2 and does not add
        // to the first.
        TraceTransform placement = TraceTransform::identity();
        placement.offs.z = z;
        for (EngineRender* one : {&render, &buckets})
            one->set<DefTransformParam>(one->find("proxy"), "transform", placement);
        render.commitAndWait();
        const Picture picture = render.waitForLimit();
        // Held until the end of the round, so edits are shut out while renderColors runs and the
        // pixels are compared.
        const std::lock_guard lock(buckets.renderer.queue.editMutex);
        float most = 0;
        for (size_t i = 0; const Color& expected : buckets.renderColors()) {
            // The tolerance is a tenth of the expected value: 0.5 may be off by 0.05, and where
            // black is expected the pixel must match exactly.
            EXPECT_NEAR(picture.pixels.at(i++).color.g, expected.g, 0.1f * expected.g) << z;
            most = std::max(most, expected.g);
        }
        brightest.push_back(most);
    }
    EXPECT_GT(brightest[1], 2 * brightest[0]); // it is there, and has come nearer to the light
}
