/*
 * Builds a small scene from JSON text for a test and shoots single rays at it. The constructor
 * registers the test's types, loads the libraries that the text needs, passes the text through a
 * temporary file and keeps the material named "formula". A test then calls begin, traces as many
 * rays as it likes and calls end, or begins the next frame. What a test sets in between, such as
 * the material's look or the shutter, lives in public members. The helpers below the class write
 * pieces of the JSON text, which the tests join with commas.
 */
#pragma once

// Scenes of nodes with meshes, rendered or looked at ray by ray.

#include "core/render/sample_sequence.h"
#include "core/render/tests/test_render.h"

#include <kelo/material.h>
#include <kelo/mesh.h>
#include <kelo/scene.h>

#include <gtest/gtest.h>

#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace KUtils {

// Its colour is a formula of the hit.
struct FormulaMaterial : WithInterfaces<KeloPlugin, MaterialInterface> {
    using WithInterfaces::WithInterfaces;
    // The look is called anew for every shading, so a test may replace it after the scene has been
    // read.
    void shade(KeloContext& ctx) override { ctx.result.set(look(ctx), Color(), Color::white(), Color()); }
    bool blocksAllLight() override { return blocksLight; }
    std::function<Color(KeloContext&)> look = [](KeloContext&) { return Color::white(); };
    bool blocksLight = false;
};

// One type object serves all scenes of the process, as a static made at first use. Types
// registered beside it need a number of their own; the node tests use 9003 and 9004.
inline PluginType<FormulaMaterial>& formulaMaterial() {
    static PluginType<FormulaMaterial> type("FormulaMaterial", 9002, {});
    return type;
}

class MeshScene : public TestRenderWith<KeloPluginRenderer> {
public:
    // types: of the test's own; libraries: to load beside those of meshes and nodes
    explicit MeshScene(const std::string& instances, std::initializer_list<PluginDesc*> types = {},
                       std::initializer_list<std::string> libraries = {})
        : scene(plugins.get()) {
        // Types and libraries must be known before the file is read, since the file names its
        // plug-ins by type.
        plugins->registerPluginDesc(&formulaMaterial(), nullptr);
        for (const std::string& name : libraries)
            EXPECT_TRUE(plugins->loadLibrary((KELO_STAGE "/keloplugins/kelo_" + name + ".so").c_str(),
                                             nullptr, &progress));
        for (PluginDesc* type : types) plugins->registerPluginDesc(type, nullptr);
        for (const char* type : {"GeomStaticMesh", "OrlithNode", "GeomMeshFile"}) {
            // A library is loaded if its type's name occurs anywhere in the text, so a scene
            // without nodes does without the node library.
            if (instances.find(type) == instances.npos) continue;
            const std::string library = KELO_STAGE "/keloplugins/kelo_" + std::string(type) + ".so";
            EXPECT_TRUE(plugins->loadLibrary(library.c_str(), nullptr, &progress));
        }
        // The process id keeps test programs that run side by side from reading each other's file.
        const std::string path = testing::TempDir() + "mesh_" + std::to_string(getpid()) + ".klscene";
        // The stream is a temporary that closes at the end of this statement, so the text is
        // complete on disk before it is read.
        std::ofstream(path)
            << R"({"kelo_scene": 1, "plugins": [{"type": "FormulaMaterial", "name": "formula"},)" << instances
            << "]}";
        // Messages from loading are dropped here. The check below then sees those of reading
        // alone, and later searches in progress.text see what rendering reports.
        progress.text.clear();
        EXPECT_FALSE(scene.readFile(path.c_str(), &progress).error());
        std::filesystem::remove(path);
        EXPECT_EQ(progress.text, "");
        // The cast holds because the constructor itself writes "formula" into the file as a
        // FormulaMaterial.
        material = static_cast<FormulaMaterial*>(find<MaterialInterface>("formula"));
    }
    // The sequence is ended first, while the plug-ins that it renders still exist.
    ~MeshScene() {
        end();
        plugins->deleteAll();
    }

    template<class Interface> Interface* find(const char* name) {
        struct Search : EnumPluginCallback {
            int process(Plugin* plugin) override {
                if (plugin->getName() && std::string_view(plugin->getName()) == name) found = plugin;
                // A result of 0 stops the enumeration, so the first plug-in of that name is taken.
                return !found;
            }
            const char* name;
            Plugin* found = nullptr;
        } search;
        search.name = name;
        plugins->enumPlugins(&search);
        return queryInterface<Interface>(search.found);
    }

    // Compiles the geometry; then trace, then end, or begin the next frame.
    void begin(int frameNumber = 0) {
        // A running sequence goes on: its last frame is closed here, and beginSequence is skipped
        // below.
        if (running) renderer.endFrame();
        queryInterface<SequenceDataOutputOptions>(&sequence)->framesPerSecond = framesPerSecond;
        frame = std::make_unique<KeloFrameData>();
        frame->t = frameNumber / framesPerSecond;
        // The shutter is given in frames around the current one. At 25 frames per second, frame 10
        // lies at 0.4 s and is open from 9.5 / 25 = 0.38 s to 10.5 / 25 = 0.42 s.
        frame->frameStart = (frameNumber + shutter[0]) / framesPerSecond;
        frame->frameEnd = (frameNumber + shutter[1]) / framesPerSecond;
        frame->currentFrame = frameNumber;
        ASSERT_TRUE(running || renderer.beginSequence(&sequence));
        ASSERT_TRUE(renderer.beginFrame(frame.get()));
        running = true;
    }
    void end() {
        // A second call does nothing, so a test may end the sequence itself before the destructor
        // does.
        if (!std::exchange(running, false)) return;
        renderer.endFrame();
        renderer.endSequence();
    }
    // The next hit of a ray; false without one.
    bool trace(const Vector& from, const Vector& along, const std::function<void(KeloContext&)>& look = {},
               double time = 0) {
        // The context goes back right after the look, which must therefore copy what it wants to
        // keep. The time runs from 0 where the shutter opens to 1 where it closes.
        KeloContext* ctx = renderer.getThreadData(0)->newContext();
        ctx->setRay(0, 0, {TracePoint(from), along}, spawnCamera, time, 0, unlimited, nullptr,
                    Color::white());
        const bool hit = renderer.findIntersection(*ctx);
        if (hit && look) look(*ctx);
        ctx->release();
        return hit;
    }

    KeloScene scene;
    // Belongs to the plug-in manager and is gone after deleteAll.
    FormulaMaterial* material;
    // This and the shutter are read by begin, so a change counts from the next frame on.
    float framesPerSecond = 1;
    double shutter[2] = {-0.5, 0.5}; // opens and closes, in frames

private:
    bool running = false;
};

// A square of 2 x 2 with texture coordinates from 0 to 1 and a material id for each half.
inline const std::string square = R"({"type": "GeomStaticMesh", "name": "square", "params": {
    "vertices": [0,0,0, 2,0,0, 2,2,0, 0,2,0], "faces": [0,1,2, 0,2,3], "face_mtlIDs": [4, 7],
    "map_channels": [{"channel": 1, "vertices": [0,0,0, 1,0,0, 1,1,0, 0,1,0], "faces": [0,1,2, 0,2,3]}],
    "map_channels_names": ["uv"]}})";

// The params follow a comma and must hold at least one entry; a test with nothing to set passes
// "visible": true.
inline std::string node(const std::string& geometry, const std::string& params) {
    return R"({"type": "OrlithNode", "name": "node", "params": {"geometry": {"plugin": ")" + geometry +
           R"("}, "material": {"plugin": "formula"}, )" + params + "}}";
}

// The tolerance is absolute and applies to each component by itself.
inline void expectNear(const Vector& a, const Vector& b, float tolerance = 1e-5f) {
    for (int i = 0; i < 3; i++) EXPECT_NEAR(a[i], b[i], tolerance) << "component " << i;
}

} // namespace KUtils
