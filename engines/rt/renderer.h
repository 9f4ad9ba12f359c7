#pragma once

// The engine's renderer. The core takes it for its global light manager, and so it is called around every
// render, frame and image; imageBegin returns when the image has been refined for long enough.

#include "engines/rt/gpu_loader.h"
#include "engines/rt/scene_changes.h"
#include "engines/rt/scene_lock.h"
#include "engines/rt/server/rt_server.h"
#include "engines/rt/work/renderer_data.h"

#include <kelo/sequence.h>

namespace KUtils {

class RTRenderer final : public DefaultGlobalLightManager, public RTRendererInterface {
public:
    explicit RTRenderer(Plugin& engine) : engine(engine) {}

    // Puts itself and its ray server in the place of the core's, up to the end of the render.
    void install(KeloSequenceData&, bool separateWindow, const GPUSettings&);
    bool isRendering() const { return core; }

    PluginInterface* newInterface(InterfaceID) override;
    PluginBase* getPlugin() override { return this; }

    void renderBegin(KeloRenderer*) override;
    void renderEnd(KeloRenderer*) override;
    void frameBegin(KeloRenderer*) override;
    void frameEnd(KeloRenderer*) override;
    void imageBegin(KeloRenderer*) override;

    int getEngineKind() override;
    void lockScene(int shared) override { shared ? sceneLock.lock_shared() : sceneLock.lock(); }
    void unlockScene(int shared) override { shared ? sceneLock.unlock_shared() : sceneLock.unlock(); }

    Controls controls;
    RTRendererData data{controls};

private:
    friend class RTRenderThread;

    struct ThreadCounts {
        int processor, gpu;
    };
    struct Replaced {
        KeloGlobalLightManager* lightManager;
        int kfbOn;
    };

    bool isRemote() const { return core->getSequenceData()->isServer; }
    void lookForServers();
    int startGPU();
    void giveUpGPU();
    ThreadCounts countThreads(int gpuWorkers) const;
    bool runThreads(int gpuWorkers); // false: a device was lost
    void beginImage();
    void tick();
    void tellProgress();
    void applySceneChanges(Bytes list); // while nobody renders

    Plugin& engine;
    KeloRenderer* core = nullptr;
    std::optional<Replaced> replaced;
    bool separateWindow = true;
    int stepTold = 0;
    void* task = nullptr; // the core's name for the source of work

    RTServer server;
    GPUSettings gpuSettings;
    GPULoader gpuLoader;
    RTOpenCLInterface* gpu = nullptr;
    bool hasGivenUpGPU = false;               // the processor renders up to the end of the render
    std::atomic<bool> hasFormsForGPU = false; // a plug-in has heard that devices render
    std::optional<SceneChanges> changes;      // of the frame
    SceneLock sceneLock;
};

} // namespace KUtils
