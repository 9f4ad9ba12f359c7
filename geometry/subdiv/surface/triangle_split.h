#pragma once

// Splits a face of a displaced mesh into triangles that are each small enough for one grid: into four, for as
// long as a side wants more than 16 segments.
//
// Why there are no cracks. A side that wants at most 16 segments is settled: from then on its points depend
// on itself alone. The triangle on one hand of it may be a leaf while that on the other is split further, for
// the sake of its other sides; the halves of the settled side then inherit half its count, and so have the
// same points. A side with one segment has no point in its middle: the new corner there stands where one of
// its ends does. Grids finer than a side leave their extra vertices on it out.

#include "geometry/subdiv/surface/surface.h"

namespace KUtils {

// The displacement of a point at the ends of the motion.
struct DisplacementSample {
    Ends<Offset> offsets;

    DisplacementSample operator+(const DisplacementSample& s) const {
        return {{offsets[0] + s.offsets[0], offsets[1] + s.offsets[1]}};
    }
    DisplacementSample operator*(float k) const { return {{offsets[0] * k, offsets[1] * k}}; }
};

// The share of the finer grid. Detail fades in between two powers of two, so that nothing jumps when a count
// crosses one.
float fineShare(float segments);

// The displacement of a point that only the finer of a side's two grids has. before, after: its neighbours on
// the side.
DisplacementSample fadeIn(float segments, const DisplacementSample& own, const DisplacementSample& before,
                          const DisplacementSample& after);

// Places are weights of the face's corners. Side k goes from corner k to the next.
struct SplitTriangle {
    static constexpr float leafSegments = 16;

    struct Corner {
        Vector place;  // where the split puts the corner
        Vector anchor; // where its vertex stands: on a side without a middle point, at one of its ends
        DisplacementSample sample;
    };

    float mostSegments() const { return std::max({sides[0], sides[1], sides[2]}); }
    bool isLeaf() const { return mostSegments() <= leafSegments; }
    Vector placeAt(const Vector& weights) const {
        return interpolate(std::array{corners[0].place, corners[1].place, corners[2].place}, weights);
    }

    std::array<Corner, 3> corners;
    std::array<float, 3> sides; // how many segments each wants
    int depth = 0;
};

// A face of the mesh as it stands in the scene, and how the texture displaces it.
class DisplacedFace {
public:
    // number: the face's number on the surface. rims: null when faces that meet need not stay together
    DisplacedFace(const Surface&, const RimOwners* rims, int number, int meshFace);

    Vector getPoint(int end, const Vector& place) const { return interpolate(points[end], place); }
    Vector displacedPoint(int end, const Vector& place, const Offset& offset) const {
        return getPoint(end, place) + offset.along(interpolate(normals[end], place));
    }
    DisplacementSample sampleDisplacement(int thread, const Vector& place) const;
    MovingBox getBox(std::initializer_list<Vector> places) const; // of the displaced surface over their hull

    float getMostSegments() const; // of its sides
    SplitTriangle getWhole(int thread) const;
    std::array<SplitTriangle, 4> split(const SplitTriangle&, int thread) const; // the middle one comes last

    const Surface& surface;
    const int number, meshFace;

private:
    float measure(const Vector& from, const Vector& to, int depth) const;
    SplitTriangle::Corner findMiddle(int thread, float segments, const SplitTriangle::Corner& from,
                                     const SplitTriangle::Corner& to) const;

    const MeshSegment& segment;
    const RimOwners* rims;
    Ends<std::array<Vector, 3>> points, normals;
};

} // namespace KUtils
