/*
 * Builds the displaced triangles of one leaf of a split face. LeafSamples lays a triangle grid
 * over the leaf, reads the displacement at its points and blends it towards coarser grids where
 * fewer segments are wanted. DisplacedGrid chooses between a single triangle, a fan and the welded
 * grid, moves the vertices for each end of the motion segment and drops triangles under water.
 * When shading, it takes the normal from the displacer or, for vector displacement, from
 * differences between displaced points nearby.
 */
#include "geometry/subdiv/surface/displaced_grid.h"

#include "sdk/sampling/basis.h"

namespace KUtils {

namespace {

// Reads the displacement at each point of a leaf's grid, and fades it where the sides want fewer segments.
class LeafSamples {
public:
    LeafSamples(const DisplacedFace& base, const SplitTriangle& leaf, int thread)
        : leaf(leaf), grid{false, levelFor(leaf.mostSegments())} {
        // The grid follows the side that wants the most segments; the other sides may have lower
        // levels and then use only every stride-th point.
        for (int k = 0; k < 3; k++) sideLevels[k] = levelFor(leaf.sides[k]);
        places = grid.getPlaces();
        // From here on places are weights in the base face, no longer in the leaf.
        for (Vector& place : places) place = leaf.placeAt(place);
        samples.resize(places.size());
        grid.forVertices([&](GridIndex p) {
            // Row 0 is tested first, as it would make the remainder divide by zero. In the last
            // row the remainder is 0 at columns 0 and n only.
            const bool corner = p.row == 0 || (p.row == grid.segments() && p.column % p.row == 0);
            if (!corner) samples[grid.indexOf(p)] = base.sampleDisplacement(thread, places[grid.indexOf(p)]);
        });
        // Corners take the place and sample that the leaf already carries, so the displacement is
        // not read again for them.
        for (int k = 0; k < 3; k++) {
            places[onSide(k, 0)] = leaf.corners[k].anchor;
            samples[onSide(k, 0)] = leaf.corners[k].sample;
        }
    }

    // Whether all points are displaced alike, so that the leaf stays a plane.
    bool isFlat() const {
        // Compares with the first sample at each end of the motion. The limit is on the squared
        // length, so offsets may differ by less than 1e-6.
        return std::ranges::all_of(samples, [first = samples[0] * -1](const DisplacementSample& sample) {
            const auto isNone = [](const Offset& d) {
                return d.lateral.lengthSqr() + d.height * d.height < 1e-12;
            };
            return std::ranges::all_of((sample + first).offsets, isNone);
        });
    }

    // The samples, blended with those of coarser grids where the sides want fewer segments.
    std::vector<DisplacementSample> getFaded() const {
        std::vector<DisplacementSample> faded = samples;
        // Points inside only: localSegments divides by weights that are 0 on the sides.
        for (int row = 2; row < grid.segments(); row++)
            for (int column = 1; column < row; column++) {
                const Vector weights = grid.getGridParams({row, column});
                const float segments = localSegments(weights), share = fineShare(segments);
                // Capped because coarseDisplacement cannot go finer than the samples. At the
                // grid's own level a vertex gets back its own sample, so a share of 1 leaves it
                // unchanged.
                const int level = std::min(levelFor(segments), grid.level);
                faded[grid.indexOf({row, column})] =
                    coarseDisplacement(level, weights) * share +
                    coarseDisplacement(std::max(level - 1, 0), weights) * (1 - share);
            }
        for (int k = 0; k < 3; k++) {
            // With 8 segments and a side of level 2 the stride is 2: steps 2 and 6 fade towards
            // the mean of their neighbours' places in the coarser side, while step 4 and the
            // corners keep their samples. Steps between strides stay unfaded, as the triangles do
            // not use them.
            const int stride = grid.segments() >> sideLevels[k];
            // Reads the side's own number and samples, nothing from inside the leaf, so the sides
            // do not depend on how the rest is faded.
            for (int step = stride; step < grid.segments(); step += 2 * stride)
                faded[onSide(k, step)] =
                    fadeIn(leaf.sides[k], samples[onSide(k, step)], samples[onSide(k, step - stride)],
                           samples[onSide(k, step + stride)]);
        }
        return faded;
    }

    // The triangles of a flat leaf: a fan around one vertex inside, which keeps all vertices on the sides.
    std::vector<std::array<int, 3>> getFan() const {
        // With n = 4 the hub is row 3, column 1, which lies inside. It needs n of at least 4: with
        // n = 2 it would be row 2, column 0, a corner.
        const int n = grid.segments(), hub = grid.indexOf({n - n / 4, n / 4});
        std::vector<std::array<int, 3>> fan;
        for (int k = 0; k < 3; k++)
            for (int stride = n >> sideLevels[k], step = 0; step < n; step += stride)
                fan.push_back({hub, onSide(k, step), onSide(k, step + stride)});
        return fan;
    }

    int onSide(int side, int step) const { return grid.indexOf(grid.onSide(side, step)); }

    const SplitTriangle& leaf;
    const FaceGrid grid;
    SideLevels sideLevels = {};
    std::vector<Vector> places;
    std::vector<DisplacementSample> samples;

private:
    // How many segments a point inside the leaf wants: the mean of the sides' numbers, weighted by the
    // inverse of its distance to them.
    float localSegments(const Vector& weights) const {
        float sum = 0, pulls = 0;
        for (int k = 0; k < 3; k++) {
            // Side k lies opposite the previous corner, whose weight falls to 0 on that side and
            // so measures the distance. At weights (1/4, 1/4, 1/2) the pulls are 2, 4 and 4; sides
            // that want 8, 2 and 2 segments give 32 / 10 = 3.2.
            const float pull = 1 / weights[previousCorner(k)];
            sum += pull * leaf.sides[k];
            pulls += pull;
        }
        return std::clamp(sum / pulls, 1.0f, float(grid.segments()));
    }

    // The displacement that a coarser grid over the same samples has at this point.
    DisplacementSample coarseDisplacement(int level, const Vector& weights) const {
        const FaceGrid coarse{false, level};
        const TrianglePoint at = coarse.locate(weights);
        const auto sampleAt = [&](GridIndex p) {
            // Scales a coarse index up to the fine grid: from level 1 to level 3, (2, 1) becomes
            // (8, 4). level must not exceed the grid's.
            return samples[grid.indexOf(p * (1 << (grid.level - level)))];
        };
        const auto [a, b, c] = coarse.getTriangleCorners(at.triangle);
        return interpolate(std::array{sampleAt(a), sampleAt(b), sampleAt(c)}, at.weights);
    }
};

class DisplacedGrid final : public Tessellation {
public:
    DisplacedGrid(const DisplacedFace&, const SplitTriangle& leaf, int thread);

    MeshPoint toMesh(const Vector& place) const override { return {meshFace, place}; }
    Vector toPlace(MeshPoint point) const override { return point.weights; }
    Vector getShadingNormal(TrianglePoint, const Viewer&) const override;

private:
    Vector getNormalByDifferences(const Vector& place, const Viewer&) const;

    const Surface& surface;
    const int meshFace;
};

DisplacedGrid::DisplacedGrid(const DisplacedFace& base, const SplitTriangle& triangle, int thread)
    : Tessellation(base.surface.segment, base.number), surface(base.surface), meshFace(base.meshFace) {
    // An aborted build leaves a tessellation without vertices or triangles.
    if (surface.isAborted()) return;
    LeafSamples leaf(base, triangle, thread);
    std::vector<DisplacementSample> faded;
    const bool flat = leaf.isFlat();
    // A single triangle drops the vertices on the sides, which a neighbouring leaf may still use;
    // with keepContinuity they must stay.
    if (flat && !surface.params.keepContinuity) {
        const std::array corners{leaf.onSide(0, 0), leaf.onSide(1, 0), leaf.onSide(2, 0)};
        for (int vertex : corners) {
            places.push_back(leaf.places[vertex]);
            faded.push_back(leaf.samples[vertex]);
        }
        // The samples must follow the new vertex numbers 0 to 2, as the water test below looks
        // them up by vertex.
        leaf.samples = faded;
        triangles = {{0, 1, 2}};
    } else {
        // Must come before the places are moved out. The samples stay in the leaf for the water
        // test.
        faded = leaf.getFaded();
        places = std::move(leaf.places);
        triangles =
            flat && leaf.grid.level >= 2 ? leaf.getFan() : leaf.grid.getWeldedTriangles(leaf.sideLevels);
    }

    for (int end = 0; end < segment.endCount(); end++) {
        points[end].resize(places.size());
        for (size_t v = 0; v < places.size(); v++)
            points[end][v] = base.displacedPoint(end, places[v], faded[v].offsets[end]);
    }
    // A triangle is left out when all its corners lie below the water level.
    const auto isDry = [&](int vertex) {
        // Reads the unfaded height at the first end of the motion only. One dry corner keeps a
        // triangle, so those that cross the water line stay whole. Erasing triangles leaves the
        // vertices and their numbers as they were.
        return leaf.samples[vertex].offsets[0].height >= surface.params.waterLevel;
    };
    std::erase_if(triangles,
                  [&](const std::array<int, 3>& corners) { return std::ranges::none_of(corners, isDry); });
}

Vector DisplacedGrid::getShadingNormal(TrianglePoint at, const Viewer& viewer) const {
    const Vector place = getPlace(at);
    if (surface.params.displacesByVectors()) return getNormalByDifferences(place, viewer);
    return surface.displacer.evalDisplacementNormal(viewer.thread, toMesh(place), viewer.time);
}

// Displaces points on either side of this one, along two tangents, at a distance of the ray's width. The
// normal stands across the two differences.
Vector DisplacedGrid::getNormalByDifferences(const Vector& place, const Viewer& viewer) const {
    const Displacer& displacer = surface.displacer;
    return segment.blend(viewer.time, [&](int end) {
        const std::array<Vector, 3> corners = segment.getCorners(end, meshFace);
        const Vector e1 = corners[1] - corners[0], e2 = corners[2] - corners[0],
                     n = normalize0(segment.getNormal(end, toMesh(place)));
        // Turns a vector in space into its parts along e1, e2 and n; the first two are the changes
        // of u and v.
        const Matrix toFace = inverse0({e1, e2, n});
        const float width =
            viewer.footprint > 0 ? viewer.footprint : displacer.getPixelWidth(interpolate(corners, place));
        // Smaller steps vanish in rounding.
        const float step = std::max(width, 1e-5f * (e1.length() + e2.length()));
        const auto displacedTangent = [&](const Vector& tangent) {
            // The three changes sum to 0, so the weights still sum to 1 after the step. The place
            // may leave the triangle.
            const Vector way = toFace * (tangent * step), change(-way.x - way.y, way.x, way.y);
            const Offset ahead = displacer.displace(viewer.thread, end, toMesh(place + change));
            const Offset behind = displacer.displace(viewer.thread, end, toMesh(place - change));
            // The tangent of the displaced surface by a central difference: the two offsets lie 2
            // * step apart.
            return tangent + (ahead.along(n) - behind.along(n)) / (2 * step);
        };
        const auto [t1, t2] = makeOrthonormalBasis(n);
        return cross(displacedTangent(t1), displacedTangent(t2));
    });
}

} // namespace

// The result keeps a reference to the face's surface, which must outlive it. The leaf is read only
// during construction.
std::unique_ptr<Tessellation> makeDisplacedGrid(const DisplacedFace& face, const SplitTriangle& leaf,
                                                int thread) {
    return std::make_unique<DisplacedGrid>(face, leaf, thread);
}

} // namespace KUtils
