#pragma once

// The displacement texture as a grid of heights over the unit square, repeated in u and v, with a tree of
// their least and greatest values. Places count in texels. The diagonal from (1, 0) to (0, 1) cuts each texel
// into a lower and an upper triangle.

#include "geometry/subdiv/surface/displacer.h"

namespace KUtils {

struct MapPoint {
    double u = 0, v = 0;

    double operator[](int axis) const { return axis ? v : u; }
    MapPoint operator+(MapPoint p) const { return {u + p.u, v + p.v}; }
    MapPoint operator-(MapPoint p) const { return {u - p.u, v - p.v}; }
    MapPoint operator*(double k) const { return {u * k, v * k}; }
};
inline double cross(MapPoint a, MapPoint b) { return a.u * b.v - a.v * b.u; }

// One half of a texel.
struct HeightTriangle {
    int u = 0, v = 0;
    bool upper = false;

    static HeightTriangle at(MapPoint);
    std::array<MapPoint, 3> getCorners() const; // the right angle first, counter-clockwise
};

struct HeightRange {
    float min, max;

    static HeightRange empty() { return {1e20f, -1e20f}; }
    void add(HeightRange other) { *this = {std::min(min, other.min), std::max(max, other.max)}; }
};

// A rectangle of texels in the tree: its longer side is halved until one texel is left.
struct MapRegion {
    int node = 0; // numbered so that a region comes before its lower half, and that before its upper half
    std::array<int, 2> low = {}, high = {};

    int texelCount() const { return (high[0] - low[0]) * (high[1] - low[1]); }
    bool isTexel() const { return texelCount() == 1; }
    int axis() const { return high[1] - low[1] < high[0] - low[0] ? 0 : 1; }
    int middle() const { return (low[axis()] + high[axis()]) / 2; }
    MapRegion lowerHalf() const;
    MapRegion upperHalf() const;
};

class DisplacementMap2d {
public:
    DisplacementMap2d(const DisplacementParams&, KeloRenderer&);
    bool wasAborted() const { return aborted; } // then nothing else may be called

    float getHeight(int u, int v) const { return heights[wrap(u) + size_t(size) * wrap(v)]; }
    float heightAt(MapPoint) const;
    MapPoint toFirstTile(MapPoint p) const {
        return p - MapPoint{std::floor(p.u / size), std::floor(p.v / size)} * size;
    }
    // How much the texture rises over one texel along u and v. It is read itself, as it is finer than the
    // grid.
    MapPoint getSlopes(MapPoint, int thread) const;

    MapRegion getRoot() const { return {0, {0, 0}, {size, size}}; }
    HeightRange getRange(const MapRegion& region) const { return ranges[region.node]; }
    // For a box of places inside the unit square: findRegion gives the smallest region that holds the box,
    // queryRange the least and greatest height near it.
    MapRegion findRegion(MapPoint low, MapPoint high) const;
    HeightRange queryRange(const MapRegion&, MapPoint low, MapPoint high) const;

    const DisplacementParams params;
    const int size; // texels a side

private:
    size_t wrap(int i) const { return size_t(i >= 0 && i < size ? i : (i % size + size) % size); }
    float readTexture(KeloContext&, MapPoint) const;
    bool checkAbort();
    HeightRange buildTree(const MapRegion&);

    KeloRenderer& renderer;
    bool aborted = false;
    // Plain arrays: a vector would clear them first, which alone could take seconds.
    std::unique_ptr<float[]> heights;
    std::unique_ptr<HeightRange[]> ranges;
};

} // namespace KUtils
