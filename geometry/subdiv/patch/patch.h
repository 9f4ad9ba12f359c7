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
    std::array<int, 4> cornerLevels = {}; // none above a side that meets it
    // Each begins with the corner before its own. It ends with the one after it, or in a quad with the
    // opposite.
    std::array<OneRing, 4> rings;
    bool classic = false;

    // For the vertices of the grid; those between the sides' own steps are left to conformEdges. Tangents of
    // different rings do not blend: make of them what is wanted, then conform that to getFrameLevels().
    std::vector<LimitPoint> subdivide() const;
    // The steps at which the sides have tangents.
    SideLevels getFrameLevels() const;

    bool isStraight(int side) const { return rings[side].held && rings[(side + 1) % grid.sideCount()].held; }
};

} // namespace KUtils
