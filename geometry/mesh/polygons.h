#pragma once

// Finds the polygons that a host has cut into triangles: the triangles of one follow each other, and the
// edges between them are hidden.

#include <kelo/mesh.h>

#include <vector>

class PolygonMesh {
public:
    // firstVertices: where the loops of polygons with three or more triangles begin, in their order
    PolygonMesh(MeshInfo&, const KUtils::IntList& firstVertices);

    int getCount() const { return int(polygons.size()); }
    const MeshPolygon* getPolygons() const { return polygons.data(); }
    int getFacePolygon(int face) const { return facePolygons[size_t(face)]; }
    const KUtils::Vector& getCenter(int polygon) const { return centers[size_t(polygon)]; }

private:
    int findEnd(MeshInfo&, int firstFace) const;
    void addLoop(MeshInfo&, int firstFace, int endFace);

    std::vector<MeshPolygon> polygons;
    std::vector<int> vertices, facePolygons;
    std::vector<KUtils::Vector> centers;
};
