#pragma once

// The grid of small triangles that a leaf of the split becomes, displaced and cut off at the water.

#include "geometry/subdiv/surface/tessellation.h"
#include "geometry/subdiv/surface/triangle_split.h"

namespace KUtils {

// The leaf's number is that of its face among the surface's. An aborted render leaves the grid empty.
std::unique_ptr<Tessellation> makeDisplacedGrid(const DisplacedFace&, const SplitTriangle& leaf, int thread);

} // namespace KUtils
