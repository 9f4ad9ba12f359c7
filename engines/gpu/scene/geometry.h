#pragma once

// The ray server's geometry as the records of devices.

#include "engines/common/ray_server.h"
#include "engines/gpu/log.h"
#include "engines/gpu/records.h"

namespace KUtils::gpu {

// These also tell the render block of what they pack.
Uploads packStaticTree(RTRayserver&, RenderBlock&);
Uploads packMotionTree(RTRayserver&, RenderBlock&, const Log&);
Uploads packMovingTriangles(RTRayserver&, RenderBlock&);

// The parts of a package; the first takes its normals away. Triangles of no instance get one more node, a
// plain one.
Uploads packNormals(ScenePackage&, bool moving);
Uploads packNodes(const ScenePackage&, bool moving);
Uploads packMapChannels(const ScenePackage&, bool moving);

// Meshes on demand: all but the records of their instances, which hold materials.
Uploads packDynamicMeshes(const OCLBVHTree&);

struct Placement {
    const DynamicGeometryRecord* record;
    int segment; // of its way; -1: it stands still
};
std::vector<Placement> getPlacements(const OCLBVHTree&); // in the order in which the hierarchy counts them
DynamicInstance makeInstance(OCLBVHTree&, const Placement&);

} // namespace KUtils::gpu
