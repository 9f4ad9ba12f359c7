#pragma once

// The heights of a map over one face, and where a ray meets them.

#include "geometry/meshplugins/displaced_mesh/displacement_map.h"

#include <optional>

namespace KUtils {

// How a face lies on the map.
struct Tri2dMapData {
    // uvs: in units of the whole map. Returns nothing for a face that lies too far out to count its texels.
    static std::optional<Tri2dMapData> bindTriangle(const DisplacementMap2d&,
                                                    const std::array<Vector, 3>& uvs);

    MapPoint toMap(double u, double v) const {
        return corners[0] + (corners[1] - corners[0]) * u + (corners[2] - corners[0]) * v;
    }
    TracePoint baryInUV(MapPoint) const; // of a face without area: always its last corner
    double getArea() const {
        return cross(corners[1] - corners[0], corners[2] - corners[0]) / 2;
    } // negative when mirrored
    std::vector<HeightTriangle> enumerateCells() const;

    const DisplacementMap2d* map;
    std::array<MapPoint, 3> corners;
    double lowest, highest; // a little beyond all heights over the face
    MapRegion region;
    std::optional<MapPoint> tile; // where the map's repetition begins that holds the whole face
};

// A face at one time, and the directions in which its corners rise.
struct Prism {
    std::array<TracePoint, 3> points, normals;

    TracePoint getCorner(int k, double height) const { return points[k] + normals[k] * height; }
    TracePoint getPoint(const TracePoint& weights, double height) const {
        return getCorner(0, height) * weights.x + getCorner(1, height) * weights.y +
               getCorner(2, height) * weights.z;
    }
};

struct HeightFieldHit {
    double distance;
    MapPoint place;
    HeightTriangle triangle;
    int texelNode;
};

// The first hit inside the ray's segment. skippedNode: the texel on which the ray starts, and which it does
// not hit again there.
std::optional<HeightFieldHit> intersectHeightField(const Tri2dMapData&, const Prism&, const RayQuery&,
                                                   int skippedNode);

} // namespace KUtils
