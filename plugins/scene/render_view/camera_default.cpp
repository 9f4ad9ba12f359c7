// Gives the render the core's own camera, of the type that the camera settings chose.

#include "plugins/common/installed.h"

#include <kelo/camera.h>
#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/setup.h>

namespace KUtils {

class CameraDefault : public KeloRenderSettings {
public:
    using KeloRenderSettings::KeloRenderSettings;

    void describe(Parameters& table) {
        table.add("orthographic", orthographic, false, "true for a view without perspective");
    }
    PluginBase* getPlugin() override { return nullptr; }

    void setupSequence(KeloSequenceData* sequence) override {
        paramList.cacheParams(0, TracePoint());
        camera.reset(newDefaultCameraSampler(sequence->camera.type, orthographic != 0, nullptr));
        installed.put(sequence->keloCamera, camera.get());
    }
    void renderEnd(KeloRenderer* renderer) override {
        renderer->setCameraRaySampler(nullptr, 1, camera.get());
        installed.remove();
        camera = nullptr;
    }

private:
    struct Delete {
        void operator()(KeloCamera* c) const { deleteDefaultCameraSampler(c); }
    };
    int orthographic;
    std::unique_ptr<KeloCamera, Delete> camera;
    // the last member: takes the camera out of the render before it is deleted
    Installed<KeloCamera> installed;
};

KeloPluginDesc& cameraDefault() {
    static PluginType<CameraDefault> type("CameraDefault", 2012052901, {RenderSettingsInterface::ID});
    return type;
}

} // namespace KUtils
