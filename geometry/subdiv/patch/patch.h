#pragma once

// The limit surface over one face of a control mesh, from the rings around the face's corners.
//
// Corners and sides have levels of their own, and take their limit points from the net of that level, however
// much further the inside is refined. So faces of different levels agree on what they share.

#include "geometry/subdiv/patch/face_grid.h"
#include "geometry/subdiv/patch/masks.h"

namespace KUtils {

struct SubdivPatch {
    FaceGrid grid;
    SideLevels sideLevels = {};
    std::array<int, 4> cornerLevels = {}; // at most the level of each side that meets the corner
    // The ring of each corner. It begins with the corner before, and ends with the one after, or in a quad
    // with the opposite one.
    std::array<OneRing, 4> rings;
    bool classic = false;

    // The limit points of the grid's vertices. Those between a side's own steps are not computed:
    // conformEdges interpolates them. Tangents of different rings do not blend, so make normals or matrices
    // of them first, then conform these to getFrameLevels().
    std::vector<LimitPoint> subdivide() const;
    // The levels at whose steps the sides have tangents. A straight side has them at its corners only.
    SideLevels getFrameLevels() const;

    bool isStraight(int side) const { return rings[side].held && rings[(side + 1) % grid.sideCount()].held; }
};

} // namespace KUtils
