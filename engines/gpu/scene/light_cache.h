#pragma once

// A light map as two flat arrays for devices.

#include "engines/gpu/records.h"

#include <kelo/gpu_source.h>

namespace KUtils::gpu {

class GPULightCache {
public:
    bool load(const char* path);
    void free();

    std::unique_ptr<LightMap> lightMap;
    std::vector<LightCacheSample> samples;
    std::vector<LightCacheNode> nodes;
};

} // namespace KUtils::gpu
