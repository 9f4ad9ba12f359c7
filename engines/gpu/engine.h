#pragma once

// The GPU engine that the progressive engine drives. It takes the scene from the ray server to all devices,
// keeps it up to date there, and hands them the work. A device on which anything fails is lost for this
// render.

#include "engines/gpu/scene/environment.h"
#include "engines/gpu/scene/lights.h"
#include "engines/gpu/scene/materials.h"
#include "engines/gpu/trace_device.h"

#include <functional>

namespace KUtils::gpu {

// Serves CUDA as well as OpenCL: its Backend tells which.
class RTOpenCL_impl final : public RTOpenCLInterface {
public:
    explicit RTOpenCL_impl(const Backend& backend) : backend(backend) {}
    PluginBase* getPlugin() override { return nullptr; }

    int initRenderer(KeloRenderer*, int engineMode) override;
    void finishRendering(KeloRenderer*) override;
    int renderSamplePacket(const RTBundleHeader*, RTSample*, int count, int slot) override;
    void traceRayPacket(const float* origins, const float* directions, const float* minDistances,
                        const float* maxDistances, int, int, int, int, const int* skipIndices, float* results,
                        int, int count, int thread) override;

    void uploadGeometryTree(RTRayserver*) override;
    void uploadGeometry(KeloRenderer*) override;
    void uploadLights(KeloRenderer*) override;
    void uploadBitmaps(int force) override;
    void updateNodes(int skip) override;
    void addMaterial(RTMtlInterface*) override;
    void removeMaterial(RTMtlInterface*) override;
    void materialPluginChanged(PluginBase*) override;
    void materialPluginRemoved(PluginBase*) override;
    void clearMaterialsChanged() override;
    void freeSceneData() override;

    bool hasMeshLights() override { return scene && scene->hasMeshLights; }
    bool isMixedTraceMode() override;
    int getMaxThreadSlots() override { return int(devices.size()) * threadSlotsPerDevice; }
    void setTextureOptions(int size, int resize, int format) override {
        textureOptions = {size, resize != 0, format};
    }
    void setMixedMode(int given) override {
        mixedMode = given;
        isTaken = true;
    }

    // Whether a render uses this engine: from setMixedMode, its first call, until endRender.
    std::atomic<bool> isTaken = false;
    void endRender();

private:
    static constexpr int threadSlotsPerDevice = 8;

    // What lasts for one frame.
    struct Scene {
        Scene(KeloRenderer& renderer, const Log& log, OCLBitmapTable& bitmaps, bool asCode)
            : renderer(renderer), losses(log), materials(bitmaps, losses, asCode) {}

        KeloRenderer& renderer;
        RTRayserver* server = nullptr;
        RenderBlock block{};
        Losses losses;
        Materials materials;
        TriangleIds triangleIds;
        std::vector<RTMtlInterface*> nodeMaterials; // as last sent to the devices
        std::optional<Environment> environment;     // as last sent to the devices
        std::vector<int> skyBitmaps;
        bool haveMaterialsChanged = false, areLightsCurrent = false, hasMeshLights = false;
    };
    struct Worker {
        OCLTraceDevice* device;
        WorkerRecord record;
    };

    void announce(int engineMode) const;
    void openDevices();
    void releaseScene();
    bool shades() const {
        return scene && mode != engineIntersectionOnly && mixedMode != mixedDevicesIntersect;
    }
    bool hasGeometry() const { return shades() && scene->server; }

    // The message for a device that fails. `format` takes the status, where tellsStatus is set, and the
    // device's number.
    struct Failure {
        Failure(const char* format, bool tellsStatus = true) : format(format), tellsStatus(tellsStatus) {}
        const char* format;
        bool tellsStatus;
    };
    using Action = std::function<void(OCLTraceDevice&)>;
    bool attempt(OCLTraceDevice&, const Failure&, const Action&);
    // Both return the numbers of the devices on which the action has succeeded.
    std::vector<int> onAllDevices(const Failure&, const Action&);
    std::vector<int> send(const Uploads&, const Failure&);

    void uploadLightCache();
    void uploadStaticTree();
    void uploadMotionTree();
    void uploadNormals(ScenePackage& still);
    void uploadMovingNormals(ScenePackage& moving);
    void uploadNodes(const ScenePackage& still, const ScenePackage& moving);
    void uploadMapChannels(const ScenePackage& still, const ScenePackage& moving);
    void uploadMovingTriangles();
    void uploadDynamicMeshes();
    void rebuildMaterialTable();
    void uploadMaterials();
    void uploadEnvironment();
    void uploadMaterialBitmaps();
    void uploadBitmapVolume(const Bitmaps&, OCLTraceDevice::ImageSlot);
    void uploadLightLists(const PackedLights&);
    ImageSizes getImageSizes() const;
    LoadThreads getLoadThreads() const;

    const Backend backend;
    Log log;
    std::optional<EngineMode> mode; // what the devices' programs are built for; empty before set-up
    int mixedMode = mixedDevicesAlone;
    struct {
        int size = 0;
        bool resizes = false;
        int format = floatTexels;
    } textureOptions;
    std::vector<std::unique_ptr<OCLTraceDevice>> devices;
    std::vector<Worker> workers;
    Bitmaps bitmaps, lightBitmaps; // those on the devices: the frames of a render mostly share them
    std::optional<Scene> scene;
};

} // namespace KUtils::gpu
