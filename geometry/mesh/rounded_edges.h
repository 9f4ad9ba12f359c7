#pragma once

// Normals that make hard edges look round without changing the mesh.

#include <kelo/mesh.h>

#include <vector>

class RoundedEdges {
public:
    explicit RoundedEdges(MeshInfo&);
    // In object space, of unit length.
    KUtils::Vector getNormal(MeshInfo&, int face, const float w[3], float radius) const;

private:
    // Of edge k of face f, which runs from corner k to the next one, at 3 f + k: the same edge of the face on
    // the other side, or -1.
    std::vector<int> partners;
    std::vector<bool> smooth; // both sides have one normal
};
