#pragma once

// Makes the grid of small triangles for a leaf of a split face (see triangle_split.h), displaced and cut off
// at the water level.

#include "geometry/subdiv/surface/tessellation.h"
#include "geometry/subdiv/surface/triangle_split.h"

namespace KUtils {

// An aborted render leaves the grid empty.
std::unique_ptr<Tessellation> makeDisplacedGrid(const DisplacedFace&, const SplitTriangle& leaf, int thread);

} // namespace KUtils
