// Reads any bytes as a scene, repairs it as a render would, and writes it to a file, which must be readable.

#include "core/render/scene_repairs.h"
#include "core/scene/tests/test_plugins.h"
#include "sdk/params/animated_params.h"

#include <kelo/sequence.h>
#include <unistd.h>

#include <fstream>

using namespace testplugins;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const std::string path = "/dev/shm/kelo_fuzz_" + std::to_string(getpid()) + ".klscene";
    [[maybe_unused]] static const int atEnd = std::atexit([] { std::remove(path.c_str()); });
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(data), std::streamsize(size));

    const Manager manager = newManager();
    KeloScene scene(manager.get());
    Messages messages;
    if (!scene.readFile(path.c_str(), &messages).error()) {
        KeloSequenceData sequence;
        sequence.progress = &messages;
        sequence.numThreads = 1;
        SceneRepairs repairs(*manager);
        repairs.apply(sequence);
        repairs.undo();

        SceneInfoWithPlugMan info(manager.get());
        auto* exporter = KeloPluginsExporterBase::newKeloPluginsExporter(info, path.c_str(), 1);
        const bool written = exporter->exportPlugins(1, 0, 0, 1, 0);
        KeloPluginsExporterBase::deleteKeloPluginsExporter(exporter);
        if (written && scene.readFile(path.c_str(), &messages).error()) std::abort();
    }
    manager->deleteAll();
    return 0;
}

// Animated parameters need this function to link; without rays nothing calls it.
double KUtils::rayTime(KeloContext&) { return 0; }
