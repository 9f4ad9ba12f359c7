#pragma once

// The records of the scene's lights, tied to the nodes that are their surfaces.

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

// The chances with which lights of these types are drawn, summed up. Suns and skies have one each; all others
// share one.
std::vector<float> makeSelectionTable(const std::vector<int>& types);

} // namespace KUtils::gpu
