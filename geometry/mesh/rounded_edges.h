#pragma once

// Normals that make hard edges look round without changing the mesh.

#include <kelo/mesh.h>

#include <vector>

class RoundedEdges {
public:
    explicit RoundedEdges(MeshInfo&);
    // The normal at a point of a face, in the object's space and of unit length.
    KUtils::Vector getNormal(MeshInfo&, int face, const float w[3], float radius) const;

private:
    // partners[3 f + k] belongs to edge k of face f, which runs from corner k to the next one. It is the same
    // edge of the face on the other side, or -1.
    std::vector<int> partners;
    std::vector<bool> smooth; // indexed like partners: both sides of the edge have one normal
};
