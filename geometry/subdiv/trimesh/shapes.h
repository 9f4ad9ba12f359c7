#pragma once

// For programs that link this library; the renderer does not use it.
//
// Meshes made from a few numbers. Counts that are too small for a shape give an empty mesh.

#include "geometry/subdiv/trimesh/tri_mesh.h"

namespace KUtils {

TriMesh makeRandomPoints(int count, float size, const Vector& centre); // no faces; draws from rand()
TriMesh makeBox(float halfX, float halfY, float halfZ);                // two triangles a side
TriMesh makeBoxFromBounds(const StaticBox&);
// Around the z axis in n steps; the last step has vertices of its own.
TriMesh makeSphere(float radius, int n);
TriMesh makeDisc(float radius, int n);
TriMesh makeCylinder(float radius, float height, int n, bool capped);

// Rectangles around the origin of the xy plane, the same at every call. Irregular points are joined by
// Delaunay's criterion. jitter: in cells.
TriMesh makeGrid(float width, float height, int columns, int rows, float jitter, bool alternate);
TriMesh makeRectangleMesh(float width, float height, int pointsPerSide, int extraPoints);

// Replaces the faces by the convex hull of the vertices, which it reorders. Fewer than four vertices have no
// hull.
void makeConvexHull(TriMesh&);

} // namespace KUtils
