#pragma once

// Exporters double vertices where the texture has a seam.

#include <kelo/mesh.h>

#include <vector>

// For each vertex the first one that stands at the same place. Those of faces that lie back to back count as
// apart: they are the two sides of a sheet.
std::vector<int> findTwins(MeshInfo&);
