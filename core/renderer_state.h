#pragma once

// What the renderer keeps between two calls. Each section is written by one part of the core: the scene's
// hooks, the image loop, geometry, shading. All parts read it.

#include "core/shading/ray_balance.h"
#include "sdk/plugin/plugin_manager.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

#include <atomic>
#include <memory>
#include <vector>

namespace KUtils {
class DiffuseGuide;
class RemoteWork;
struct RenderSession;
} // namespace KUtils

class KeloRendererState {
public:
    PluginManager* pluginManager = nullptr; // not owned; may be deleted before the renderer
    KUtils::KeloImageData imageData;
    bool frameInProgress = false;
    KUtils::KeloPlugin* cameraPlugin = nullptr; // chosen by the host; null: the first view

    // render sequence
    std::shared_ptr<KUtils::RenderSession> session; // from beginSequence to endSequence
    bool hooksFailed = false;                       // a plug-in threw in renderBegin or frameBegin
    // Keeps what the last scene has told about its images: they may be saved up to the next render.
    std::shared_ptr<KUtils::ImageWriterInterface> lastImageWriter;

    // geometry
    bool treesReady = false; // the ray trees hold the geometry as it is now

    // one for each render thread, then one for each worker of a GPU engine
    std::vector<std::unique_ptr<KUtils::KeloThreadData>> threads;

    // other machines, and the progressive engine that gives them work
    struct RenderClient {
        KUtils::KeloDistributedRenderer* host = nullptr; // null: the renderer shares nothing
        KUtils::ProgressCallback* progress = nullptr;
        int port = 0;
    } client;
    std::shared_ptr<KUtils::RemoteWork> remoteWork; // of one sequence; null: this machine renders alone
    std::atomic<KUtils::DRTask*> engineTask = nullptr;

    // shading
    struct IrradianceMapEntry {
        KUtils::IrradianceMapOwner* owner;
        KUtils::IrradianceMap* map;
    };
    std::vector<IrradianceMapEntry> irradianceMaps;
    std::vector<KUtils::VolumeNode> cameraVolumes; // of the frame: the list with which camera rays begin
    std::shared_ptr<const KUtils::DiffuseGuide> diffuseGuide; // of the frame; null: diffuse rays go evenly
    KUtils::RayBalance rayBalance;                            // of the frame
    KUtils::LightLinkerInterface* lightLinker = nullptr;      // the one that a plug-in added to the renderer
};
