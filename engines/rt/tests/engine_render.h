/*
 * Runs a render on a second thread while the test's thread edits the scene through a command queue
 * and waits for events. The render's thread holds the queue's editMutex except while the renderer
 * is active, so that is when edits get in. The engine's callbacks note starts, limits and pictures
 * under a second mutex and wake whoever waits. Where both are needed, editMutex is taken first.
 * The scene is put together as text, from helpers whose instances end with a comma because the
 * engine's own comes last.
 */
#pragma once

// A render by the engine's library, on a thread of its own, of a scene that the test edits as a host does.

#include "plugins/common/tests/scene_render.h"
#include "sdk/params/def_params.h"

#include <kelo/engine.h>

#include <condition_variable>
#include <thread>

namespace KUtils {

struct EditedRenderer : KeloRTPluginRenderer, CommandQueueInterface, KeloRendererSceneAccess {
    PluginInterface* newInterface(InterfaceID id) override {
        if (id == CommandQueueInterface::ID) return static_cast<CommandQueueInterface*>(this);
        if (id == KeloRendererSceneAccess::ID) return static_cast<KeloRendererSceneAccess*>(this);
        return KeloRTPluginRenderer::newInterface(id);
    }
    PluginBase* getPlugin() override { return this; }
    CommandQueue* getCommandQueue() override { return &queue; }
    KeloScene* getScene() override { return scene; }
    void modifySequenceData(KeloSequenceData* sequence) override { modify(*sequence); }
    void renderActiveBegin() override {
        onActive(true);
        // First the server's count at the beginning; renderActiveEnd() turns it into the
        // difference.
        rays = getSequenceData()->rayServer->getRayCount();
        queue.editMutex.unlock();
    }
    void renderActiveEnd() override {
        // Taken back before the render goes on, since the guard in start() unlocks it at the end.
        queue.editMutex.lock();
        onActive(false);
        rays = getSequenceData()->rayServer->getRayCount() - rays;
    }

    CommandQueue queue;
    KeloScene* scene = nullptr;
    uint64_t rays = 0; // of the picture
    std::function<void(bool begins)> onActive = [](bool) {};
    std::function<void(KeloSequenceData&)> modify = [](KeloSequenceData&) {};
};

inline std::string instance(const std::string& type, const std::string& name,
                            const std::string& params = "") {
    return R"({"type": ")" + type + R"(", "name": ")" + name + R"(", "params": {)" + params + "}},";
}
inline std::string link(const std::string& parameter, const std::string& name) {
    return '"' + parameter + R"(": {"plugin": ")" + name + R"("})";
}

// A square that faces the camera, which looks down along z. Its paint is "NAME/brdf".
inline std::string square(const std::string& name, float x, float z, float half, const std::string& color) {
    std::string corners;
    // The corners go round the square, so that the faces 0,1,2 and 0,2,3 share the diagonal from
    // the first to the third. With x = 0 and half = 5 they begin at -5,-5 and end at -5,5.
    for (const auto& [u, v] : {std::pair(-1, -1), {1, -1}, {1, 1}, {-1, 1}})
        corners += std::to_string(x + float(u) * half) + ',' + std::to_string(float(v) * half) + ',' +
                   std::to_string(z) + ',';
    // JSON allows no comma after the last number.
    corners.pop_back();
    return instance("GeomStaticMesh", name + "/mesh",
                    R"("faces": [0,1,2, 0,2,3], "vertices": [)" + corners + "]") +
           instance("BRDFDiffuse", name + "/brdf", R"("color": )" + color) +
           instance("MtlSingleBRDF", name + "/mtl", link("brdf", name + "/brdf")) +
           instance("OrlithNode", name,
                    link("geometry", name + "/mesh") + ',' + link("material", name + "/mtl"));
}

inline std::string underSky(const std::string& color) {
    return instance("SettingsEnvironment", "sky", R"("bg_color": )" + color) +
           instance("SettingsGI", "gi", R"("on": true, "secondary_engine": 2)");
}

struct Picture {
    int width = 0;
    std::vector<AColor> pixels;
    const AColor& at(int x, int y) const { return pixels[size_t(y * width + x)]; }
};

class EngineRender : public SceneRenderWith<EditedRenderer>, public RTEngineCallback {
public:
    explicit EngineRender(const std::string& instances, const std::string& engineParams = "")
        : SceneRenderWith(
              {"RTEngine", "Settings", "RenderView", "GeomStaticMesh", "GeomMeshFile",
               "GeomStaticDisplacedMesh", "OrlithNode", "BRDFDiffuse", "BRDFKeloMtl", "MtlSingleBRDF",
               "MtlOrlith", "MtlMulti", "TexChecker", "LightOmni", "LightRectangle", "LightDome"},
              instances + R"({"type": "RTEngine", "name": "engine", "params": {)" + engineParams + "}}"),
          engine(*queryInterface<RTEngineInterface>(find("engine"))) {
        renderer.scene = &scene;
        edits.configure(plugins.get(), nullptr, &renderer.queue);
        engine.setCallback(this);
        engine.setNoiseThreshold(0);
        width = height = 16;
    }
    // The thread must be gone before the scene is cleared under it.
    ~EngineRender() {
        stop();
        scene.clear();
    }

    void start() {
        progress.SetAbort(0);
        // Read before the thread exists, so that its start cannot be missed.
        const int before = get(&Events::starts);
        thread = std::thread([this] {
            const std::lock_guard lock(renderer.queue.editMutex);
            render();
        });
        waitFor([&] { return events.starts > before; });
    }
    void stop() {
        progress.SetAbort(1);
        if (thread.joinable()) thread.join();
    }
    // To the end of the render.
    Picture run(int samples) {
        // Nothing aborts this render: the join in here returns because the engine is told to stop
        // at the limit instead of resting there.
        engine.setSampleLimit(samples);
        engine.setStopWhenDone(true);
        start();
        thread.join();
        return get(&Events::picture);
    }

    struct Events {
        int starts = 0, publishes = 0;
        std::vector<int> limits; // these two since the last start
        int publishesSinceStart = 0;
        Picture picture;
        std::vector<Picture> firstPictures;
    };
    template<class T> T get(T Events::*what) {
        const std::lock_guard lock(mutex);
        return events.*what;
    }
    // The condition is tested with the mutex held, so it must read the events directly; get()
    // would lock again. After two minutes the whole process is aborted, as a thread that hangs
    // could not be joined.
    void waitFor(const std::function<bool()>& condition) {
        std::unique_lock lock(mutex);
        if (changed.wait_for(lock, std::chrono::seconds(120), condition)) return;
        ADD_FAILURE() << "it takes too long\n" << progress.text;
        std::abort();
    }
    // The picture at the limit that is reported after so many others.
    Picture waitForLimit(size_t earlier = 0) {
        // A start empties the limits, so earlier counts from the last start on.
        waitFor([&] { return events.limits.size() > earlier; });
        return get(&Events::picture);
    }

    KeloPlugin* add(const char* type, const std::string& name) {
        // The caller may hold this lock already, as commitAndWait() does, so the mutex has to let
        // the same thread in repeatedly.
        const std::lock_guard lock(renderer.queue.editMutex);
        bool isNew;
        return edits.newPlugin(name.c_str(), type, isNew, true, false, false);
    }
    template<class Param, class... Value>
    void set(KeloPlugin* plugin, const char* name, const Value&... value) {
        const std::lock_guard lock(renderer.queue.editMutex);
        auto param = std::make_unique<Param>(name, value...);
        ASSERT_TRUE(plugin->setParameter(param.get())) << name;
        renderer.queue.logParamChange(plugin, param.get());
        // The plug-in was given a plain pointer. The former parameter, which the running render
        // may still read, therefore lives on in replaced until commitAndWait() has seen the edits
        // applied.
        replaced.push_back(std::exchange(params[{plugin->instanceID, name}], std::move(param)));
    }
    // Returns when the engine has applied all edits so far. A plug-in that it deletes last tells.
    void commitAndWait() {
        // The caller must not hold editMutex: the unlock below would then not free it, onStart()
        // would wait for it, and mark would never become 0.
        std::unique_lock lock(renderer.queue.editMutex);
        KeloPlugin* last = add("TexChecker", "mark");
        // Noted while editMutex is still held, so that no start can come between this and the
        // commit.
        note([&] { mark = last->instanceID; });
        edits.deletePluginAndParams(last, true);
        edits.commitChanges();
        lock.unlock();
        waitFor([&] { return mark == 0; });
        lock.lock();
        replaced.clear();
        std::erase_if(params, [&](const auto& entry) { return !plugins->getPlugin(entry.first.first); });
    }

    RTEngineInterface& engine;
    PluginManagerUtilsBase edits;
    bool keepsPictures = true;
    Events events; // under the mutex

private:
    template<class Action> void note(const Action& action) {
        const std::lock_guard lock(mutex);
        action();
        changed.notify_all();
    }
    void onStart() override {
        threadManager->setLowPriority(false); // a busy machine would starve it
        const std::lock_guard lock(renderer.queue.editMutex);
        note([&] {
            // Once the marking plug-in is gone, the edits that were made before its deletion have
            // been applied too.
            if (!plugins->getPlugin(mark)) mark = 0;
            events.starts++;
            events.limits.clear();
            events.publishesSinceStart = 0;
        });
    }
    void onLimit(int reason) override {
        note([&] { events.limits.push_back(reason); });
    }
    void onPublish() override {
        KLRegionData& image = *sequence.imageRegion;
        Picture picture{image.getWidth(), {}};
        const Color *colors = image.getChannel(0)->pixels<Color>(),
                    *alphas = image.getChannel(1)->pixels<Color>();
        // Copied before the mutex is taken, so that a waiting test is not held up. Without
        // keepsPictures the picture has a width but no pixels.
        for (int i = 0; keepsPictures && i < image.getWidth() * image.getHeight(); i++)
            picture.pixels.emplace_back(colors[i], alphas[i].r);
        note([&] {
            events.publishesSinceStart++;
            // The copy comes first, as the next line moves the picture away. A start does not
            // reset publishes, so these are the first four pictures of the object's life.
            if (events.publishes++ < 4) events.firstPictures.push_back(picture);
            events.picture = std::move(picture);
        });
    }

    std::map<std::pair<InstanceID, std::string>, std::unique_ptr<KeloPluginParameter>> params;
    std::vector<std::unique_ptr<KeloPluginParameter>> replaced;
    InstanceID mark = 0;
    std::mutex mutex;
    std::condition_variable changed;
    std::thread thread;
};

} // namespace KUtils
