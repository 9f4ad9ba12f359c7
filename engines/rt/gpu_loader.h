#pragma once

// The GPU engine of one render, from its library.

#include "engines/common/gpu_engine.h"

#include <kelo/renderer.h>

namespace KUtils {

struct GPUSettings {
    int engineMode = engineProcessor;
    int mixedMode = mixedDevicesAlone;
    int textureSize = 512, resizeTextures = 1, textureFormat = 1;
};

// KELO_OPENCL_MIXED_MODE, as it was when the process first asked.
MixedMode getMixedMode();

class GPULoader {
public:
    // Null, with a warning, where the engine's library is missing. It is also sought beside the neighbour's.
    RTOpenCLInterface* load(KeloRenderer&, const GPUSettings&, Plugin& neighbour);
    void release(KeloRenderer&);
    Plugin* getInstance() const { return instance; }

private:
    Plugin* instance = nullptr;
};

} // namespace KUtils
