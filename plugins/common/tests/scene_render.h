/*
 * Writes a scene to a temporary file, reads it back through the real scene reader and leaves it
 * ready to render. Types and libraries are registered first, because the scene names its plug-ins
 * by type. Tests then fetch plug-ins by name, and the destructor ends the sequence before it
 * clears the scene.
 */
#pragma once

// A render whose plug-ins are the real ones, loaded from their libraries and given as the text of a scene.

#include "core/render/tests/test_render.h"

#include <kelo/scene.h>

#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace KUtils {

template<class Renderer> class SceneRenderWith : public TestRenderWith<Renderer> {
public:
    using TestRenderWith<Renderer>::plugins, TestRenderWith<Renderer>::progress;

    // The scene: {"type": ..., "name": ..., "params": {...}}, ...; types are the test's own.
    SceneRenderWith(const std::vector<const char*>& libraries, const std::string& instances,
                    std::initializer_list<KeloPluginDesc*> types = {}) {
        for (KeloPluginDesc* type : types) plugins->registerPluginDesc(type, nullptr);
        for (const char* name : libraries) {
            const std::string library = KELO_STAGE "/keloplugins/kelo_" + std::string(name) + ".so";
            EXPECT_TRUE(plugins->loadLibrary(library.c_str(), nullptr, nullptr)) << library;
        }
        // The process number keeps tests that run side by side from writing to the same file.
        const std::string path = testing::TempDir() + "scene_" + std::to_string(getpid()) + ".klscene";
        // The stream is a temporary, so the file is flushed and closed by the end of this
        // statement, before it is read.
        std::ofstream(path) << R"({"kelo_scene": 1, "plugins": [)" << instances << "]}";
        EXPECT_FALSE(scene.readFile(path.c_str(), &progress).error());
        std::filesystem::remove(path);
        EXPECT_EQ(progress.text, "") << instances;
    }
    ~SceneRenderWith() {
        this->renderer.endSequence();
        scene.clear();
    }

    // Gives null if no plug-in has the name. The cast is unchecked, so ask only for plug-ins that
    // are a KeloPlugin.
    KeloPlugin* find(const std::string& name) {
        struct : EnumPluginCallback {
            int process(Plugin* plugin) override {
                if (plugin->getName() && plugin->getName() == name) found = plugin;
                return !found;
            }
            std::string name;
            Plugin* found = nullptr;
        } search;
        search.name = name;
        plugins->enumPlugins(&search);
        return static_cast<KeloPlugin*>(search.found);
    }

    // Built after the base class, whose plugins it needs, and destroyed before it.
    KeloScene scene{plugins.get()};
};
using SceneRender = SceneRenderWith<FormulaRenderer>;

} // namespace KUtils
