#pragma once

// For programs that link this library; the renderer does not use it.
//
// Refinement of a whole mesh: each step puts a vertex on every edge and cuts every face into four. The old
// vertices keep their numbers; that of edge e follows them at place e.

#include "geometry/subdiv/trimesh/tri_mesh.h"

namespace KUtils {

// By Loop's rules; two faces with a hidden edge between them count as a quad.
TriMesh refineOnce(const TriMesh&);
TriMesh refineMesh(const TriMesh&, int steps);
// Cuts every face into four, but smooths nothing. Edge e becomes the edges 2e and 2e + 1; three for each face
// follow.
TriMesh splitFourWay(const TriMesh&);

// relaxVertices smooths by one step without new vertices; projectToLimit moves the vertices onto the limit
// surface. Both look along visible edges only.
void relaxVertices(TriMesh&);
void projectToLimit(TriMesh&);

} // namespace KUtils
