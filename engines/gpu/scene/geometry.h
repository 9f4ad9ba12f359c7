#pragma once

// Packs the ray server's geometry into the records that devices read.

#include "engines/common/ray_server.h"
#include "engines/gpu/log.h"
#include "engines/gpu/records.h"

namespace KUtils::gpu {

// These three also write the counts and boxes of what they pack into the render block.
Uploads packStaticTree(RTRayserver&, RenderBlock&);
Uploads packMotionTree(RTRayserver&, RenderBlock&, const Log&);
Uploads packMovingTriangles(RTRayserver&, RenderBlock&);

// These pack parts of a package. packNormals moves the normals out of it. packNodes adds one plain node,
// which gets the triangles of no instance.
Uploads packNormals(ScenePackage&, bool moving);
Uploads packNodes(const ScenePackage&, bool moving);
Uploads packMapChannels(const ScenePackage&, bool moving);

// Packs the meshes on demand, but not the records of their instances: these hold materials, so bindMaterials
// packs them.
Uploads packDynamicMeshes(const OCLBVHTree&);

struct Placement {
    const DynamicGeometryRecord* record;
    int segment; // of the instance's motion; -1: it stands still
};
std::vector<Placement> getPlacements(const OCLBVHTree&); // as OCLBVHTree::primIndices counts them
DynamicInstance makeInstance(OCLBVHTree&, const Placement&);

} // namespace KUtils::gpu
