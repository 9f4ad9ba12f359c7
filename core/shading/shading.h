#pragma once

// What the renderer asks of shading in a render sequence: the two services for the sequence data,
// beginShading before the first renderBegin hook, endShading after the last renderEnd hook.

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
extern DefaultIntersectionShader defaultIntersectionShader; // for sequences without an intersectionShader

} // namespace KUtils
