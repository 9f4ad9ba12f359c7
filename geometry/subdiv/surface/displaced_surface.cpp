// Why there are no cracks. A side that wants at most 16 segments is settled: from then on its points depend
// on itself alone. The triangle on one hand of it may be a leaf while that on the other is split further, for
// the sake of its other sides; the halves of the settled side then inherit half its count, and so have the
// same points. A side with one segment has no point in its middle: the new corner there stands where one of
// its ends does. Grids finer than a side leave their extra vertices on it out.

#include "geometry/subdiv/surface/displaced_surface.h"

#include "sdk/sampling/basis.h"

#include <span>

namespace KUtils {

namespace {

constexpr float leafSegments = 16;
constexpr int deepestSplit = 12;
constexpr int splitsAtOnce = 3; // what is still too large then waits for a ray of its own

// The displacement of a point at the ends of the motion.
struct Sample {
    Ends<Offset> offsets;

    Sample operator+(const Sample& s) const {
        return {{offsets[0] + s.offsets[0], offsets[1] + s.offsets[1]}};
    }
    Sample operator*(float k) const { return {{offsets[0] * k, offsets[1] * k}}; }
};

// Detail fades in between two powers of two, so that nothing jumps when a count crosses one. This is the
// share of the finer grid.
float fineShare(float segments) {
    int exponent;
    const float mantissa = std::frexp(segments, &exponent);
    return mantissa == 0.5f ? 1 : std::log2(2 * mantissa);
}

// Of a point that the finer of a side's two grids has alone.
Sample fadeIn(float segments, const Sample& own, const Sample& before, const Sample& after) {
    const float share = fineShare(segments);
    return own * share + midpoint(before, after) * (1 - share);
}

struct Corner {
    Vector place;  // as the split sees it
    Vector anchor; // where its vertex stands on the face
    Sample sample;
};

struct Side {
    float segments;
    bool settled;
};

// Side k goes from corner k to the next.
struct Triangle {
    std::array<Corner, 3> corners;
    std::array<Side, 3> sides;
    int depth = 0;

    float mostSegments() const { return std::max({sides[0].segments, sides[1].segments, sides[2].segments}); }
    bool isLeaf() const { return mostSegments() <= leafSegments; }
    Vector placeAt(const Vector& weights) const {
        return interpolate(std::array{corners[0].place, corners[1].place, corners[2].place}, weights);
    }
};

class DisplacedFaces;

// A face of the mesh in the scene.
class BaseFace {
public:
    BaseFace(const DisplacedFaces&, int face);

    Vector getPoint(int end, const Vector& place) const { return interpolate(points[end], place); }
    Vector displacedPoint(int end, const Vector& place, const Offset& offset) const {
        return getPoint(end, place) + offset.along(interpolate(normals[end], place));
    }
    Sample sampleDisplacement(int thread, const Vector& place) const;
    Side measure(const Vector& from, const Vector& to, int depth) const;
    MovingBox getBox(std::initializer_list<Vector> places) const; // of whatever lies over their hull

    const DisplacedFaces& faces;
    const MeshSegment& segment;
    const int face;
    Ends<std::array<Vector, 3>> points, normals;
};

class DisplacedFaces final : public FaceSet {
public:
    explicit DisplacedFaces(const Surface& surface) : surface(surface) {
        for (int face = 0; face < surface.segment.mesh().getNumFaces(); face++)
            if (surface.segment.hasArea(face)) meshFaces.push_back(face);
        if (surface.params.keepContinuity && surface.params.hasTexture()) rims.emplace(surface.segment);
    }

    int faceCount() const override { return int(meshFaces.size()); }
    Estimate estimate(int face) const override;
    std::unique_ptr<SurfacePart> getPart(int face, int thread) const override;
    FacePoint toFace(MeshPoint point) const override {
        const auto found = std::ranges::lower_bound(meshFaces, point.face);
        return {found != meshFaces.end() && *found == point.face ? int(found - meshFaces.begin()) : -1,
                point.weights};
    }
    int64_t getMemUsage() const override {
        return int64_t(meshFaces.size() * sizeof(int)) + (rims ? rims->getMemUsage() : 0);
    }

    const Surface& surface;
    std::vector<int> meshFaces;
    std::optional<RimOwners> rims;
};

constexpr Vector faceCorners[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

BaseFace::BaseFace(const DisplacedFaces& faces, int face)
    : faces(faces), segment(faces.surface.segment), face(face) {
    for (int end = 0; end < segment.endCount(); end++) {
        points[end] = segment.getCorners(end, faces.meshFaces[face]);
        normals[end] =
            segment.getCornerNormals(end, faces.meshFaces[face], faces.surface.params.keepContinuity);
    }
}

Sample BaseFace::sampleDisplacement(int thread, const Vector& place) const {
    MeshPoint point{faces.meshFaces[face], place};
    if (faces.rims) point = faces.rims->toOwner(point);
    Sample sample;
    for (int end = 0; end < segment.endCount(); end++)
        sample.offsets[end] = faces.surface.displacer.displace(thread, end, point);
    return sample;
}

// A moving face is divided evenly, as its edges want it at the start: all its sides are settled.
Side BaseFace::measure(const Vector& from, const Vector& to, int depth) const {
    const float most = leafSegments * float(1 << (deepestSplit - depth));
    const float segments =
        std::min(faces.surface.displacer.getEdgeSegmentCount(getPoint(0, from), getPoint(0, to)), most);
    return {segments, segments <= leafSegments || segment.moves()};
}

MovingBox BaseFace::getBox(std::initializer_list<Vector> places) const {
    const DisplacementParams& params = faces.surface.params;
    const bool byVectors = params.displacesByVectors();
    const Offset limits[] = {{{}, byVectors ? 0 : params.minimum.z}, {{}, byVectors ? 0 : params.maximum.z}};
    MovingBox box;
    for (const Vector& place : places)
        for (const Offset& start : limits)
            for (const Offset& end : segment.moves() ? std::span<const Offset>(limits) : std::span(&start, 1))
                segment.add(box, displacedPoint(0, place, start),
                            displacedPoint(segment.lastEnd(), place, end));
    return widen(box, byVectors ? faces.surface.displacer.getReach() : 0);
}

Corner findMiddle(const BaseFace& base, int thread, const Side& side, const Corner& from, const Corner& to) {
    const Vector place = midpoint(from.place, to.place);
    if (side.segments <= 1) return {place, from.anchor, from.sample};
    const Sample own = base.sampleDisplacement(thread, place);
    return {place, place, side.segments < 2 ? fadeIn(side.segments, own, from.sample, to.sample) : own};
}

// The three at the corners, then the middle one.
std::array<Triangle, 4> splitFourWay(const BaseFace& base, int thread, const Triangle& whole) {
    const int depth = whole.depth + 1;
    const std::array<Corner, 3>& corners = whole.corners;
    const std::array<Side, 3>& sides = whole.sides;
    std::array<Corner, 3> middles;
    for (int k = 0; k < 3; k++)
        middles[k] = findMiddle(base, thread, sides[k], corners[k], corners[nextCorner(k)]);
    const auto half = [&](const Side& side, bool inherits, const Corner& from, const Corner& to) {
        return inherits ? Side{side.segments / 2, true} : base.measure(from.place, to.place, depth);
    };
    std::array<Side, 3> inner;
    for (int k = 0; k < 3; k++)
        inner[k] = half(sides[previousCorner(k)], base.segment.moves(), middles[k], middles[nextCorner(k)]);

    std::array<Triangle, 4> quarters;
    for (int k = 0; k < 3; k++) {
        const int before = previousCorner(k);
        quarters[k] = {{corners[k], middles[k], middles[before]},
                       {half(sides[k], sides[k].settled, corners[k], middles[k]), inner[before],
                        half(sides[before], sides[before].settled, middles[before], corners[k])},
                       depth};
    }
    quarters[3] = {middles, inner, depth};
    return quarters;
}

class DisplacedGrid final : public Tessellation {
public:
    DisplacedGrid(const BaseFace&, const Triangle& leaf, int thread);

    MeshPoint toMesh(const Vector& place) const override { return {faces.meshFaces[face], place}; }
    Vector toPlace(MeshPoint point) const override { return point.weights; }
    Vector getShadingNormal(TrianglePoint, const Viewer&) const override;

private:
    Vector getNormalByDifferences(const Vector& place, const Viewer&) const;

    const DisplacedFaces& faces;
};

// The samples of a leaf, and what becomes of them.
class LeafSamples {
public:
    LeafSamples(const BaseFace& base, const Triangle& leaf, int thread)
        : leaf(leaf), grid{false, levelFor(leaf.mostSegments())} {
        for (int k = 0; k < 3; k++) sideLevels[k] = levelFor(leaf.sides[k].segments);
        places = grid.getPlaces();
        for (Vector& place : places) place = leaf.placeAt(place);
        samples.resize(places.size());
        grid.forVertices([&](GridIndex p) {
            const bool corner = p.row == 0 || (p.row == grid.segments() && p.column % p.row == 0);
            if (!corner) samples[grid.indexOf(p)] = base.sampleDisplacement(thread, places[grid.indexOf(p)]);
        });
        for (int k = 0; k < 3; k++) {
            places[onSide(k, 0)] = leaf.corners[k].anchor;
            samples[onSide(k, 0)] = leaf.corners[k].sample;
        }
    }

    // All points move alike: the leaf stays a plane.
    bool isFlat() const {
        return std::ranges::all_of(samples, [first = samples[0] * -1](const Sample& sample) {
            const auto isNone = [](const Offset& d) {
                return d.lateral.lengthSqr() + d.height * d.height < 1e-12;
            };
            return std::ranges::all_of((sample + first).offsets, isNone);
        });
    }

    // Every point as the grids of its own density see it.
    std::vector<Sample> getFaded() const {
        std::vector<Sample> faded = samples;
        for (int row = 2; row < grid.segments(); row++)
            for (int column = 1; column < row; column++) {
                const Vector weights = grid.getGridParams({row, column});
                const float segments = localSegments(weights), share = fineShare(segments);
                const int level = std::min(levelFor(segments), grid.level);
                faded[grid.indexOf({row, column})] =
                    coarseDisplacement(level, weights) * share +
                    coarseDisplacement(std::max(level - 1, 0), weights) * (1 - share);
            }
        for (int k = 0; k < 3; k++) {
            const int stride = grid.segments() >> sideLevels[k];
            for (int step = stride; step < grid.segments(); step += 2 * stride)
                faded[onSide(k, step)] =
                    fadeIn(leaf.sides[k].segments, samples[onSide(k, step)],
                           samples[onSide(k, step - stride)], samples[onSide(k, step + stride)]);
        }
        return faded;
    }

    // Of a flat leaf that keeps the points of its sides.
    std::vector<std::array<int, 3>> getFan() const {
        const int n = grid.segments(), hub = grid.indexOf({n - n / 4, n / 4});
        std::vector<std::array<int, 3>> fan;
        for (int k = 0; k < 3; k++)
            for (int stride = n >> sideLevels[k], step = 0; step < n; step += stride)
                fan.push_back({hub, onSide(k, step), onSide(k, step + stride)});
        return fan;
    }

    int onSide(int side, int step) const { return grid.indexOf(grid.onSide(side, step)); }

    const Triangle& leaf;
    const FaceGrid grid;
    SideLevels sideLevels = {};
    std::vector<Vector> places;
    std::vector<Sample> samples;

private:
    // Inside the leaf each side pulls by the inverse of its distance.
    float localSegments(const Vector& weights) const {
        float sum = 0, pulls = 0;
        for (int k = 0; k < 3; k++) {
            const float pull = 1 / weights[previousCorner(k)];
            sum += pull * leaf.sides[k].segments;
            pulls += pull;
        }
        return std::clamp(sum / pulls, 1.0f, float(grid.segments()));
    }

    // As a coarser grid over the same samples interpolates them.
    Sample coarseDisplacement(int level, const Vector& weights) const {
        const FaceGrid coarse{false, level};
        const TrianglePoint at = coarse.locate(weights);
        const auto sampleAt = [&](GridIndex p) {
            return samples[grid.indexOf(p * (1 << (grid.level - level)))];
        };
        const auto [a, b, c] = coarse.getTriangleCorners(at.triangle);
        return interpolate(std::array{sampleAt(a), sampleAt(b), sampleAt(c)}, at.weights);
    }
};

DisplacedGrid::DisplacedGrid(const BaseFace& base, const Triangle& triangle, int thread)
    : Tessellation(base.segment, base.face), faces(base.faces) {
    if (faces.surface.isAborted()) return;
    const DisplacementParams& params = faces.surface.params;
    LeafSamples leaf(base, triangle, thread);
    std::vector<Sample> faded;
    const bool flat = leaf.isFlat();
    if (flat && !params.keepContinuity) {
        const std::array corners{leaf.onSide(0, 0), leaf.onSide(1, 0), leaf.onSide(2, 0)};
        for (int vertex : corners) {
            places.push_back(leaf.places[vertex]);
            faded.push_back(leaf.samples[vertex]);
        }
        leaf.samples = faded;
        triangles = {{0, 1, 2}};
    } else {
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
    // A triangle goes when all its corners are under water.
    const auto isDry = [&](int vertex) {
        return leaf.samples[vertex].offsets[0].height >= params.waterLevel;
    };
    std::erase_if(triangles,
                  [&](const std::array<int, 3>& corners) { return std::ranges::none_of(corners, isDry); });
}

Vector DisplacedGrid::getShadingNormal(TrianglePoint at, const Viewer& viewer) const {
    const Vector place = getPlace(at);
    if (faces.surface.params.displacesByVectors()) return getNormalByDifferences(place, viewer);
    return faces.surface.displacer.evalDisplacementNormal(viewer.thread, toMesh(place), viewer.time);
}

// Over the ray's width, along two tangents.
Vector DisplacedGrid::getNormalByDifferences(const Vector& place, const Viewer& viewer) const {
    const Displacer& displacer = faces.surface.displacer;
    const MeshPoint point = toMesh(place);
    return segment.blend(viewer.time, [&](int end) {
        const std::array<Vector, 3> corners = segment.getCorners(end, point.face);
        const Vector e1 = corners[1] - corners[0], e2 = corners[2] - corners[0],
                     n = normalize0(segment.getNormal(end, point));
        const Matrix toFace = inverse0({e1, e2, n});
        const float width =
            viewer.footprint > 0 ? viewer.footprint : displacer.getPixelWidth(interpolate(corners, place));
        const float step =
            std::max(width, 1e-5f * (e1.length() + e2.length())); // what the weights can tell apart
        const auto displacedTangent = [&](const Vector& tangent) {
            const Vector way = toFace * (tangent * step), change(-way.x - way.y, way.x, way.y);
            const Offset ahead = displacer.displace(viewer.thread, end, {point.face, place + change});
            const Offset behind = displacer.displace(viewer.thread, end, {point.face, place - change});
            return tangent + (ahead.along(n) - behind.along(n)) / (2 * step);
        };
        const auto [t1, t2] = makeOrthonormalBasis(n);
        return cross(displacedTangent(t1), displacedTangent(t2));
    });
}

class DisplacedTriangle final : public SurfacePart {
public:
    DisplacedTriangle(const BaseFace& base, const Triangle& triangle)
        : faces(base.faces), face(base.face), triangle(triangle) {}

    std::unique_ptr<Tessellation> tessellate(int thread) const override {
        return triangle.isLeaf() ? std::make_unique<DisplacedGrid>(BaseFace(faces, face), triangle, thread)
                                 : nullptr;
    }
    Parts split(int thread) const override {
        Parts parts;
        if (!triangle.isLeaf() && !faces.surface.isAborted())
            collect(BaseFace(faces, face), thread, triangle, parts);
        return parts;
    }
    MovingBox getBox(int thread) const override {
        if (triangle.isLeaf()) return SurfacePart::getBox(thread);
        const auto& [a, b, c] = triangle.corners;
        return BaseFace(faces, face).getBox({a.place, b.place, c.place, a.anchor, b.anchor, c.anchor});
    }
    float estimateTriangles() const override { return triangle.mostSegments() * triangle.mostSegments(); }
    int64_t getMemUsage() const override { return sizeof *this; }

private:
    void collect(const BaseFace& base, int thread, const Triangle& piece, Parts& out) const {
        const bool waits =
            piece.depth >= triangle.depth + splitsAtOnce && piece.mostSegments() > 2 * leafSegments;
        if (piece.isLeaf() || waits) return out.push_back(std::make_unique<DisplacedTriangle>(base, piece));
        for (const Triangle& quarter : splitFourWay(base, thread, piece)) collect(base, thread, quarter, out);
    }

    const DisplacedFaces& faces;
    const int face;
    const Triangle triangle;
};

FaceSet::Estimate DisplacedFaces::estimate(int face) const {
    const BaseFace base(*this, face);
    float segments = 0;
    for (int k = 0; k < 3; k++)
        segments = std::max(segments, base.measure(faceCorners[k], faceCorners[nextCorner(k)], 0).segments);
    return {base.getBox({faceCorners[0], faceCorners[1], faceCorners[2]}), segments * segments};
}

std::unique_ptr<SurfacePart> DisplacedFaces::getPart(int face, int thread) const {
    const BaseFace base(*this, face);
    Triangle whole;
    for (int k = 0; k < 3; k++) {
        whole.corners[k] = {faceCorners[k], faceCorners[k], base.sampleDisplacement(thread, faceCorners[k])};
        whole.sides[k] = base.measure(faceCorners[k], faceCorners[nextCorner(k)], 0);
    }
    return std::make_unique<DisplacedTriangle>(base, whole);
}

} // namespace

std::unique_ptr<FaceSet> DisplacedSurface::makeFaces() { return std::make_unique<DisplacedFaces>(*this); }

} // namespace KUtils
