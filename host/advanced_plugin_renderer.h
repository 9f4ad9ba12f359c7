#pragma once

// A renderer with everything that one render needs of the core: plug-ins, scene, threads, lights, settings.
// The scene lives for one render; the end of the render deletes it.

#include "host/advanced_plugin_manager.h"
#include "host/sequence_data.h"
#include "sdk/progress/simplified_progress.h"

#include <kelo/engine.h>
#include <kelo/frame_times.h>
#include <kelo/light_manager.h>
#include <kelo/parameter_keeper.h>
#include <kelo/renderer.h>
#include <kelo/scene.h>

#include <atomic>
#include <memory>
#include <optional>
#include <string>

class AdvancedPluginRenderer : public KUtils::KeloRTPluginRenderer,
                               public KUtils::CommandQueueInterface,
                               public KUtils::KeloRendererSceneAccess,
                               public KUtils::ParameterKeeperInterface,
                               public KUtils::FrameTimesInterface,
                               public AdvancedPluginManager {
public:
    AdvancedPluginRenderer();
    ~AdvancedPluginRenderer() override;

    PluginInterface* newInterface(InterfaceID) override;
    PluginBase* getPlugin() override { return this; }
    KUtils::CommandQueue* getCommandQueue() override { return &commandQueue; }
    KUtils::KeloScene* getScene() override { return scene.get(); }
    void dropReplacedParams(const std::vector<Plugin*>&) override;
    // dropReplacedParams for the parameters that scripts gave.
    static void (*dropScriptParams)(const std::vector<Plugin*>&);

    void renderBegin() override;
    void renderEnd() override;
    void frameBegin() override;
    void frameEnd() override;
    void updateFrameTimes(KUtils::KeloFrameData&) override;

    virtual void createSequenceData();
    virtual void createFrameData();
    virtual void prepareSequence(KUtils::KeloSequenceData&) {}
    virtual void frameHook(KUtils::KeloFrameData&, KUtils::KeloSequenceData&); // the times of the frame
    virtual bool frameRendered(int frame) { return true; } // false: the next frames are not wanted
    virtual void render();                                 // returns when a worker has rendered the scene
    virtual bool export_to_klscene(const char* path);
    virtual void cleanUp();        // deletes the scene with its plug-ins and parameters
    virtual int renderOperation(); // 0: the render failed
    void clear() override;         // forgets the chosen view, too

    KUtils::KeloPlugin* new_plugin(const char* type, const std::wstring& name) override;
    KUtils::KeloPlugin* find_plugin(const std::wstring& name) override;
    int lendParameter(KUtils::KeloPlugin&, KUtils::KeloPluginParameter&, bool logChange) override;

    void export_klscene_before_render(const char* path) { exportPath = path ? path : ""; }
    // What is wrong with the scene is told to the listener, or else on standard error.
    bool readKLScene(const char* path, SimplifiedProgressCallback* listener = nullptr);
    const std::string& getSceneFile() const { return sceneFile; } // the last that was read

    // Edits of a scene that the interactive engine renders. Without setup_rt_engine they do nothing.
    void setup_rt_engine();
    void configureInteractive(bool on);
    void set_rt_engine_mode(int mode, bool flag);
    int rt_engine_mode() const { return rtEngineMode; }
    int getRunningMode() const { return runningMode; } // of the last render
    int commitChanges(); // throws where the scene has gone with the end of its render
    void setupNewPlugin(KUtils::KeloPlugin* newPlugin, KUtils::KeloPlugin* oldPlugin, bool commit);

    void setDRUseLocalhost(int flag) { drUseLocalhost = !flag; }

    // The data of the last render, which stay until the next one.
    SequenceData* getHostSequenceData() { return hostSequenceData.get(); }
    FrameData* getHostFrameData() { return hostFrameData.get(); }

protected:
    // Carries one render to a worker. It holds itself until the worker has left it.
    class RenderThread : public KUtils::ThreadProcedure, public std::enable_shared_from_this<RenderThread> {
    public:
        void start(AdvancedPluginRenderer&);
        int run(void* renderer) override;

        std::atomic<bool> idle = false;     // the scene has gone; the script may start the next render
        std::atomic<bool> finished = false; // and the end has been announced
        std::atomic<bool> done = false;     // the worker has left the renderer

    private:
        std::shared_ptr<RenderThread> self;
    };

    virtual void beginSceneFile() {}
    virtual void hearSceneProblem(int level, const char* text) {} // of a scene file that is being read

    int renderFrames();
    void logPluginsBut(const std::set<KUtils::KeloPlugin*>& known);
    bool isInteractive() const { return rtUtils && interactive; }
    // Without one that is on, a render takes no edits: buckets would be rendered while the scene changes.
    static bool isEnabledEngine(KUtils::KeloPlugin*);
    KUtils::KeloPlugin* findEngine();

    std::unique_ptr<KUtils::KeloScene> scene;
    KUtils::ThreadManager* threadManager;
    KUtils::DefaultGlobalLightManager* lightManager;
    std::unique_ptr<SequenceData> hostSequenceData;
    std::unique_ptr<FrameData> hostFrameData;
    std::optional<int> firstFrame; // the animation's, before the edits of this frame
    KUtils::CommandQueue commandQueue;
    bool interactive = false;
    std::unique_ptr<PluginManagerUtilsBase> rtUtils; // of this renderer alone; null until setup_rt_engine
    int rtEngineMode = 0;
    int runningMode = 0; // 0 in any mode where the scene has no engine: buckets are rendered
    int drUseLocalhost = 1;
    std::string exportPath, sceneFile;
    std::atomic<bool> imageComplete = false; // of the last frame, as far as the render has come
};

// Chooses who renders interactively: 0 nobody, 1 the processor, 3 to 5 graphics cards.
void applyRTEngineMode(KUtils::KeloPlugin* engine, int mode);

// Handles the calling thread's events until the condition holds; Python may run meanwhile.
void waitUntil(const std::atomic<bool>& condition);
