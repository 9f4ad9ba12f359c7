/*
 * Loads the library of the OpenCL or CUDA engine and creates the plugin that renders with it.
 * GPULoader::load chooses the engine, has its library sought in up to three places, creates an
 * instance and asks it for the interface that the renderer talks to. Each failure that ends the
 * load gives a warning and null. The loader keeps the instance until release deletes it, so a
 * release belongs between two loads.
 */
#include "engines/rt/gpu_loader.h"

#include "platform/environment.h"
#include "platform/paths.h"
#include "sdk/plugin/plugin_manager.h"

#include <kelo/sequence.h>

namespace KUtils {

namespace {

struct GPUEngine {
    const char *name, *library, *type;
};
constexpr GPUEngine openCL{"OpenCL", "kelo_rtcl.so", "RTOpenCL"}, cuda{"CUDA", "kelo_rtcu.so", "RTCUDA"};

// "/opt/bin/host" and "a.so" give "/opt/bin/a.so". Without a slash, npos + 1 wraps to 0 and the
// bare name is left.
std::string beside(const std::string& path, const char* name) {
    return path.substr(0, path.find_last_of('/') + 1) + name;
}

// Says nothing where nobody listens.
struct Voice {
    // The engine's name is always the first argument, so every format must start its placeholders
    // with a %s for it.
    template<class... Args> void info(const char* format, Args... args) const {
        if (progress) progress->InfoMsg(format, engine, args...);
    }
    // Returns null so that a caller can warn and give up in one statement.
    template<class... Args> std::nullptr_t warn(const char* format, Args... args) const {
        if (progress) progress->WarningMsg(format, engine, args...);
        return nullptr;
    }
    ProgressCallback* progress;
    const char* engine;
};

void loadLibrary(PluginManager& manager, const GPUEngine& engine, Plugin& neighbour, const Voice& voice) {
    if (manager.getPluginDesc(engine.type)) return voice.info("%s renderer plugin already loaded.\n");
    auto load = [&](const std::string& file) {
        return manager.loadLibrary(file.c_str(), nullptr, voice.progress);
    };
    std::string path = beside(platform::executablePath(), engine.library);
    // First beside the executable, then by bare name; the neighbour's folder is tried only if both
    // fail.
    bool loaded = load(path) || load(engine.library);
    if (char own[4096]; !loaded && manager.getPluginFileName(&neighbour, own, sizeof own)) {
        loaded = load(beside(own, engine.library));
        if (loaded) path = beside(own, engine.library);
    }
    if (loaded)
        voice.info("%s renderer plugin successfully loaded from \"%s\"\n", path.c_str());
    else
        voice.warn("Failed to load %s renderer plugin from \"%s\"\n", path.c_str());
}

} // namespace

// Anything but "1" and "2" means mixedDevicesAlone.
MixedMode getMixedMode() {
    static const auto value = platform::getEnvironment("KELO_OPENCL_MIXED_MODE");
    return value == "1" ? mixedSideBySide : value == "2" ? mixedDevicesIntersect : mixedDevicesAlone;
}

RTOpenCLInterface* GPULoader::load(KeloRenderer& core, const GPUSettings& settings, Plugin& neighbour) {
    if (settings.engineMode == engineProcessor) return nullptr;
    const GPUEngine& engine = settings.engineMode == engineCUDA ? cuda : openCL;
    const Voice voice{core.getSequenceData()->progress, engine.name};
    voice.info("%s renderer requested.\n");
    PluginManager* manager = core.getPluginManager();
    if (!manager) return voice.warn("No scene found; cannot create %s renderer plugin.\n");

    // A failure isn't reported back here: it shows when newPlugin finds no such type.
    loadLibrary(*manager, engine, neighbour, voice);
    // An id that no scene uses: on a render server the scene comes later, with ids of its own.
    instance = manager->newPlugin(engine.type, nullptr, ~InstanceID(0));
    if (!instance) return voice.warn("Failed to create %s renderer plugin instance.\n");
    voice.info("%s renderer plugin instance successfully created.\n");
    // Without the interface the instance still exists, so release is due even after this returns
    // null.
    auto* gpu = queryInterface<RTOpenCLInterface>(instance);
    if (!gpu)
        return voice.warn("Could not obtain EXT_RTOPENCL interface from %s renderer plugin instance.\n");
    voice.info("EXT_RTOPENCL interface obtained successfully from %s renderer plugin instance.\n");
    gpu->setTextureOptions(settings.textureSize, settings.resizeTextures, settings.textureFormat);
    gpu->setMixedMode(settings.mixedMode);
    return gpu;
}

void GPULoader::release(KeloRenderer& core) {
    // The exchange clears the pointer, so a second release does nothing.
    if (instance) core.getPluginManager()->deletePlugin(std::exchange(instance, nullptr));
}

} // namespace KUtils
