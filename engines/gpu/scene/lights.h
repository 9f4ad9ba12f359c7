#pragma once

// Packs the records of the scene's lights, and ties them to the nodes that are the lights' surfaces.

#include "engines/common/ray_server.h"
#include "engines/gpu/losses.h"
#include "engines/gpu/records.h"

namespace KUtils::gpu {

struct PackedLights {
    Uploads uploads;
    int count = 0, domeCount = 0;
    std::vector<int> bitmaps;
};
PackedLights packLights(KeloRenderer&, RTRayserver&, OCLBitmapTable&, const Log&, Losses&);

// The chances with which lights of these types are drawn, as running sums. Each directional light and each
// dome has a share of its own; all other lights together have one.
std::vector<float> makeSelectionTable(const std::vector<int>& types);

} // namespace KUtils::gpu
