#pragma once

// The normals and mapping of meshes as plain arrays.

#include "engines/common/gpu_scene.h"

namespace KUtils {

// Both append, and answer where the mesh's indices begin.
int appendNormals(MeshInfoBase&, ScenePackage::Arrays&);
int appendMapping(const ::MapChannel&, ScenePackage::Arrays&);

// The channels that devices can use, by their indices; null where there is none.
std::array<const ::MapChannel*, gpuMapChannels> findGPUChannels(MeshInfoBase&);

} // namespace KUtils
