/*
 * Drives a renderer through whole frames for tests, without any geometry. TestRenderWith owns the
 * plug-in manager, the threads and the renderer, and adds a TestSettings plug-in whose callbacks
 * write the thread count and image size as a sequence and a frame are set up. render makes the
 * calls from beginSequence to endSequence in their order and shows the image while the frame is
 * still open. FormulaRenderer answers rays from two functions, which a test can exchange between
 * renders.
 */
#pragma once

// A render whose scene is a formula: what a ray meets, and the light that it brings back.

#include "imageio/region/region_data.h"
#include "sdk/plugin/plugin_manager.h"
#include "sdk/plugin/with_interfaces.h"
#include "sdk/progress/tests/messages.h"
#include "sdk/types/made.h"

#include <kelo/frame_buffer.h>
#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/setup.h>

#include <gmock/gmock.h>

#include <functional>
#include <mutex>

namespace KUtils {

// With more than one render thread, light and object may be called at the same time, so formulas
// that change shared data need a lock.
class FormulaRenderer : public KeloRTPluginRenderer {
public:
    std::function<Color(KeloContext&)> light = [](KeloContext&) { return Color::white(); };
    std::function<int(KeloContext&)> object = [](KeloContext&) {
        return 0;
    }; // its id; 0: the ray leaves the scene

    int findIntersection(KeloContext& ctx) override {
        const int id = object(ctx);
        IntersectionData hit;
        hit.hitDistance = 1;
        // Places the hit one ray direction away from the origin: a ray from (0, 0, 5) along (0, 0,
        // -1) hits at (0, 0, 4). The normal is +z, whatever the direction of the ray.
        const TracePoint p = ctx.rayOrigin + ctx.rayDir;
        hit.point[0] = p.x;
        hit.point[1] = p.y;
        hit.point[2] = p.z;
        hit.geomNormal[2] = hit.smoothNormal[2] = 1;
        ctx.setRayResult(id ? hitSurface : hitNothing, id ? &hit : nullptr);
        ctx.objectKey = id;
        return id != 0;
    }
    void shadeRayResult(KeloContext& ctx) override {
        const bool hit = ctx.hasHit();
        // The light is evaluated for a miss as well; the miss differs in having alpha 0 and full
        // transparency behind it.
        const Color behind(hit ? 0.0f : 1.0f), alpha(hit ? 1.0f : 0.0f);
        ctx.result.set(light(ctx), behind, alpha, behind);
    }
};

// Writes the set-up of a render as a settings plug-in does.
struct TestSettings : KeloRenderSettings {
    using KeloRenderSettings::KeloRenderSettings;
    PluginBase* getPlugin() override { return this; }
    void setupSequence(KeloSequenceData* sequence) override { onSequence(*sequence); }
    void setupFrame(KeloFrameData* frame) override { onFrame(*frame); }
    std::function<void(KeloSequenceData&)> onSequence = [](KeloSequenceData&) {};
    std::function<void(KeloFrameData&)> onFrame = [](KeloFrameData&) {};
};

template<class Renderer> class TestRenderWith {
public:
    TestRenderWith() {
        renderer.init(plugins.get());
        settings = &add<TestSettings>(settingsType());
        // Both callbacks read the fields when a render begins, so a test may change threads, width
        // or height before it calls render. The test's own function runs last and can override
        // these values. As the callbacks hold this, the object must stay where it is.
        settings->onSequence = [this](KeloSequenceData& s) {
            s.numThreads = threads;
            setup(s);
        };
        settings->onFrame = [this](KeloFrameData& f) {
            f.imgWidth = width;
            f.imgHeight = height;
            setupFrame(f);
        };
        sequence.progress = &progress;
        sequence.threadManager = threadManager.get();
        sequence.globalLightManager = &lightManager;
    }
    ~TestRenderWith() {
        // The sequence is ended before the plug-ins are deleted, so that the renderer does not
        // work with plug-ins that are gone.
        renderer.endSequence();
        plugins->deleteAll();
    }

    static PluginType<TestSettings>& settingsType() {
        static PluginType<TestSettings> type("TestSettings", 9001, {});
        return type;
    }
    // Registers the type with this manager, then creates the plug-in, which deleteAll removes in
    // the end. The cast is unchecked: type must be one that creates a T.
    template<class T> T& add(KeloPluginDesc& type, InstanceID id = 0) {
        plugins->registerPluginDesc(&type, nullptr);
        return *static_cast<T*>(plugins->newPlugin(type.getPluginID(), nullptr, id));
    }

    // One frame from begin to end; look at the image before it goes.
    bool render(const std::function<void(KLRegionData&)>& look = {}) {
        // Each render gets fresh frame data, while the sequence data is the same object from one
        // render to the next.
        frame = std::make_unique<KeloFrameData>();
        if (!renderer.beginSequence(&sequence)) {
            renderer.endSequence();
            return false;
        }
        bool begun = renderer.beginFrame(frame.get());
        if (begun) {
            renderer.renderImage({});
            // look runs before endFrame and endSequence. It is not called when the sequence or the
            // frame fails to begin, and the result is then false.
            if (look) look(*sequence.imageRegion);
            renderer.endFrame();
        }
        renderer.endSequence();
        return begun;
    }
    std::vector<Color> renderColors() {
        // Copies the pixels while the image is there. An empty result means that the render did
        // not begin.
        std::vector<Color> colors;
        render([&](KLRegionData& image) {
            const Color* pixels = image.getChannel(0)->pixels<Color>();
            colors.assign(pixels, pixels + image.getWidth() * image.getHeight());
        });
        return colors;
    }

    // Declared first and so destroyed last: the manager outlives the renderer that was initialised
    // with it.
    Made<DefaultPluginManager, deleteDefaultPluginManager> plugins{newDefaultPluginManager()};
    Made<ThreadManager, deleteDefaultThreadManager> threadManager{newDefaultThreadManager()};
    Messages progress;
    DefaultGlobalLightManager lightManager;
    KeloSequenceData sequence;
    std::unique_ptr<KeloFrameData> frame;
    Renderer renderer;
    TestSettings* settings;
    int threads = 2, width = 8, height = 8;
    std::function<void(KeloSequenceData&)> setup = [](KeloSequenceData&) {};
    std::function<void(KeloFrameData&)> setupFrame = [](KeloFrameData&) {};
};
using TestRender = TestRenderWith<FormulaRenderer>;

} // namespace KUtils
