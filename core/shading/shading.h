#pragma once

// What the render sequence makes of shading, in this order: beginShading before the first hook of
// renderBegin, the services into the sequence data, endShading after the last hook of renderEnd.

#include "core/renderer_state.h"

#include <kelo/material.h>

namespace KUtils {

void beginShading(KeloRenderer&); // thread data for every render thread and the workers of GPU engines
void endShading(KeloRenderer&);   // also deletes the irradiance maps

std::unique_ptr<SamplingService> newSamplingService(const KeloSequenceData&);
std::unique_ptr<DirectLightManager> newDirectLightManager();

KeloPluginDesc& volumeMulti(); // a plug-in type that no library offers

struct DefaultIntersectionShader final : KeloIntersectionShader {
    bool keepsResults() override { return true; }
};
extern DefaultIntersectionShader defaultIntersectionShader; // when the host has none

} // namespace KUtils
