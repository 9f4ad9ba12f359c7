#pragma once

// Finds vertices at one place: exporters double them where the texture has a seam.

#include <kelo/mesh.h>

#include <vector>

// For each vertex the first one that stands at the same place. Vertices whose faces lie back to back count as
// apart: they are the two sides of a sheet.
std::vector<int> findTwins(MeshInfo&);
