// The progressive engine as the scene holds it, and as the host steers it.

#include "engines/rt/renderer.h"

#include <kelo/library.h>
#include <kelo/sequence.h>
#include <kelo/setup.h>

using namespace KUtils;

namespace {

// Sampling values have two sources here: the parameter table fills given, and the host's setters
// write straight to the renderer's controls. takeParameters joins the two, carrying over only what
// was edited in the table since it last ran.
class RTEngine final : public KeloRenderSettings, public RTEngineInterface {
public:
    using KeloRenderSettings::KeloRenderSettings;

    void describe(Parameters& table) {
        table.add("enabled", enabled, true, "true to enable the RT engine and false to disable it");
        table.add("separate_window", separateWindow, true,
                  "true to open a separate window for the RTEngine, and false to use the Kelo KFB");
        table.add("trace_depth", given.traceDepth, 5, "Maximum trace depth for reflections/refractions etc.");
        // An unbound entry has no field behind it, so its value reaches neither given nor
        // gpuSettings.
        table.addUnbound<bool>("use_gi", true, "true to render GI and false otherwise.");
        table.add("gi_depth", given.giDepth, 3, "Maximum trace depth for GI.");
        table.addUnbound<bool>("gi_reflective_caustics", false, "true to render reflective GI caustics");
        table.addUnbound<bool>("gi_refractive_caustics", true, "true to render refractive GI caustics");
        table.add("bundle_size", given.bundleSize, 128, "Number of samples to transfer over the network.");
        table.add("samples_per_pixel", given.samplesPerPixel, 4, "Number of samples per pixel.");
        table.add("coherent_tracing", given.coherentTracing, false,
                  "true to enable coherent tracing of gi/reflections/refractions etc.");
        table.add(
            "use_opencl", gpuSettings.engineMode, false,
            "What renders: 0 the processor, 1 OpenCL, 2 OpenCL with a kernel for each material, 4 CUDA");
        table.add("stereo_mode", given.stereoMode, 0, "Non-zero to enable side-by-side stereo rendering.");
        table.add("stereo_eye_distance", given.stereoEyeDistance, 6.5f,
                  "Distance between the two cameras for stereo mode.");
        table.add("stereo_focus", given.stereoFocus, 2, "Focus mode (0 - none, 1 - rotation, 2 - shear)");
        table.add("opencl_texsize", gpuSettings.textureSize, 512,
                  "OpenCL Single Kernel maximum texture size - bigger textures are scaled to fit this size");
        table.add("opencl_resizeTextures", gpuSettings.resizeTextures, true,
                  "true to resize textures for the GPU based on opencl_texsize; false to use full resolution "
                  "textures");
        table.add("opencl_textureFormat", gpuSettings.textureFormat, 1,
                  "Format for the textures on the GPU (0 - 32-bit float; 1 - 16-bit half float)");
        table.add("progressive_samples_per_pixel", given.progressiveSampling, 1,
                  "Progressive increase for samples_per_pixel (from 1 to real value). Use this for faster "
                  "feadback");
    }

    PluginInterface* newInterface(InterfaceID id) override {
        // The cast moves the pointer to the second base; the address of the plug-in itself would
        // not do as an RTEngineInterface.
        if (id == RTEngineInterface::ID) return static_cast<RTEngineInterface*>(this);
        return KeloRenderSettings::newInterface(id);
    }
    PluginBase* getPlugin() override { return this; }

    // Switched off in the middle of a render, it goes on to the end.
    void setupSequence(KeloSequenceData* sequence) override {
        paramList.cacheParams(0, TracePoint());
        // A light manager that is null or of another class gives null here, and the code below
        // then deals with this engine's own renderer.
        auto* running = dynamic_cast<RTRenderer*>(sequence->globalLightManager);
        if (running && running != &renderer && running->isRendering()) {
            // The scene's engines take no turns in a render. The one that renders heeds edits of the others.
            if (enabled) takeParameters(running->controls);
            return;
        }
        // Done even while the engine is off: an edit left for later would then overwrite what the
        // host has set since.
        takeParameters(controls);
        if (!enabled && !renderer.isRendering()) return;
        // Works on a copy, so that the bound parameters keep what was chosen. With use_opencl 1
        // and devices that only intersect, the copy's mode becomes engineIntersectionOnly; with
        // use_opencl 0 it stays the processor, whatever the mixed mode.
        GPUSettings settings = gpuSettings;
        settings.mixedMode = getMixedMode();
        if (settings.engineMode != engineProcessor && settings.mixedMode == mixedDevicesIntersect)
            settings.engineMode = engineIntersectionOnly;
        // Reached in the middle of a render too, where install leaves the choice of engine as it
        // was and only renews its hold on the sequence.
        renderer.install(*sequence, separateWindow, settings);
    }

    void noOperation1() override {}
    void noOperation2(int) override {}
    void noOperation3(int) override {}
    void noOperation4(int) override {}

    void setTraceDepth(int depth) override { setAndRestart(controls.traceDepth, depth); }
    void setGIDepth(int depth) override { setAndRestart(controls.giDepth, depth); }
    void setSamplesPerPixel(int count) override { setAndRestart(controls.samplesPerPixel, count); }
    void setCoherentTracing(int on) override { setAndRestart(controls.coherentTracing, on); }
    int setStereo(int mode, float eyeDistance, int focus) override {
        // Distance and focus go first: storing the mode also asks for the restart, and the new
        // image should find all three.
        controls.stereoEyeDistance = eyeDistance;
        controls.stereoFocus = focus;
        setAndRestart(controls.stereoMode, mode);
        return mode;
    }
    void setRenderRegion(int x, int y, int width, int height) override {
        renderer.data.image.setRenderRegion({x, y, width, height});
    }
    // Only raises a flag, so the host's call does not wait for the image to begin anew.
    void restartImage() override { controls.restartWanted = true; }

    void setDistributedMode(int on) override { controls.distributed = on; }
    void setBundleSize(int packets) override { controls.bundleSize = packets; }
    void setProgressiveSamplesPerPixel(int on) override { controls.progressiveSampling = on; }
    void setPaused(int on) override { controls.paused = on; }
    // The number that each worker passes along when it asks for a bundle. Applying a list of edits
    // replaces it with the index of that list.
    void setDataIndex(int index) override { renderer.data.dataIndex = index; }

    // Zero means no limit. Infinity needs no special case where progress is worked out, as a time
    // divided by it is 0.
    void setTimeLimit(float minutes) override { controls.timeLimit = minutes == 0 ? INFINITY : minutes; }
    void setSampleLimit(int samples) override { controls.sampleLimit = samples; }
    void setNoiseThreshold(float threshold) override { controls.noiseThreshold = threshold; }
    void setShowNoiseMask(int on) override { controls.showNoiseMask = on; }
    void setStopWhenDone(int on) override { controls.stopWhenDone = on; }
    // The pointer is read anew whenever an image starts, on the thread that runs the render or on
    // the one that applies edits. The object must live as long as it is set here; null turns the
    // calls to onStart off.
    void setCallback(RTEngineCallback* callback) override { controls.callback = callback; }
    int getStatistics(RTStatistics* out) override {
        *out = renderer.data.image.getStatistics();
        return 1;
    }

    void requestPick(int tag, int maxHitsPlus1, double epsilon, RTPickCallback* callback, double x,
                     double y) override {
        // The request takes the position first and the tag last, unlike the arguments.
        renderer.data.picks.request({x, y, epsilon, maxHitsPlus1, tag}, callback);
    }
    uint32_t setLookupTable(uint32_t row, int count, const RTLookupEntry* entries) override {
        // A null table or a negative count gives an empty span: a count of -1 becomes 0 instead of
        // a huge size_t.
        renderer.data.picks.setLookupTable(row, {entries, entries ? size_t(std::max(count, 0)) : 0});
        return row;
    }

private:
    // The defaults must match those in describe. taken starts out with them, so a differing one
    // would look like an edit at the first takeParameters and overwrite what the host had set
    // before.
    struct Sampling {
        int traceDepth = 5, giDepth = 3, bundleSize = 128, samplesPerPixel = 4;
        int coherentTracing = 0, progressiveSampling = 1, stereoMode = 0, stereoFocus = 2;
        float stereoEyeDistance = 6.5f;
    };

    void setAndRestart(std::atomic<int>& control, int value) {
        // The value is stored before the restart is asked for, or the image could begin anew with
        // the old one.
        control = value;
        restartImage();
    }

    // What the host has set through the interface holds until the parameter changes.
    void takeParameters(Controls& controls) {
        // The argument hides the member of the same name: it may belong to another engine that is
        // rendering. Say trace_depth is edited from 5 to 8: given holds 8 and taken 5, so the
        // control becomes 8. If the host then sets 2, the next call finds 8 in both and leaves the
        // 2 alone.
        auto take = [&](auto member, auto& control) {
            if (given.*member != taken.*member) control = given.*member;
        };
        take(&Sampling::traceDepth, controls.traceDepth);
        take(&Sampling::giDepth, controls.giDepth);
        take(&Sampling::bundleSize, controls.bundleSize);
        take(&Sampling::samplesPerPixel, controls.samplesPerPixel);
        take(&Sampling::coherentTracing, controls.coherentTracing);
        take(&Sampling::progressiveSampling, controls.progressiveSampling);
        take(&Sampling::stereoMode, controls.stereoMode);
        take(&Sampling::stereoFocus, controls.stereoFocus);
        take(&Sampling::stereoEyeDistance, controls.stereoEyeDistance);
        // Comes last, since the comparisons above need the old values.
        taken = given;
    }

    bool enabled, separateWindow;
    Sampling given, taken;
    GPUSettings gpuSettings;
    RTRenderer renderer{*this};
    // Must be declared after renderer, whose member it refers to: members are built in the order
    // of their declaration.
    Controls& controls = renderer.controls;
};

KeloPluginDesc& rtEngine() {
    // Built at the first call and kept, so later calls return the same description.
    static PluginType<RTEngine> type("RTEngine", RTEngineInterface::pluginType,
                                     {RenderSettingsInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("Settings", "Settings for Kelo", rtEngine)
