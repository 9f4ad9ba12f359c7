/*
 * Refines a net of control points over one face, level by level, and collects limit points on the
 * way. The net starts at level 0 with the corners' rings alone. Each step refines the rings, then
 * the sides with the lines beyond them, then the inside, from the old net into a new one. Corners
 * and sides give their limit points when the net reaches their own level, the inside only at the
 * last level. Points near a corner are taken from its ring, as the side stencils start one step
 * away from it.
 */
#include "geometry/subdiv/patch/patch.h"

#include <span>

namespace KUtils {

namespace {

enum class Across { border, triangle, quad };

// Where a neighbour of a point on a side lies: so many steps along the side, on the side itself, on the line
// of points beyond it or on the one inside the face.
enum Line { outerLine, sideLine, innerLine };
struct Tap {
    int step;
    Line line;
    bool joined = true;
};

// Along a side lies a strip of triangles or quads. The triangle on the segment from step t to t + 1 has its
// third corner at step t of the neighbouring line.
constexpr Tap outerTriangles[] = {{-1, outerLine}, {0, outerLine}};
// Outer taps run forwards along the side and inner ones backwards, so that a stencil made of both
// goes round its point counter-clockwise.
constexpr Tap outerQuads[] = {{-1, outerLine, false}, {0, outerLine}, {1, outerLine, false}};
constexpr Tap innerTriangles[] = {{0, innerLine}, {-1, innerLine}};
constexpr Tap innerQuads[] = {{1, innerLine, false}, {0, innerLine}, {-1, innerLine, false}};

// The neighbours of a point inside, counter-clockwise.
constexpr GridIndex aroundInTriangle[] = {{1, 0}, {1, 1}, {0, 1}, {-1, 0}, {-1, -1}, {0, -1}};
// Opposite neighbours stand half the list apart here and in the triangle's list; takeLimitsInside
// relies on this to pair them.
constexpr GridIndex aroundInQuad[] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}, {0, -1}, {1, -1}};

// The control points of one level: those of the face, a line of them beyond each side, and the corners'
// rings.
struct Net {
    FaceGrid grid;
    std::vector<TracePoint> points;
    // For a triangle across the side, only the first segments() entries are used; a quad uses one
    // more.
    std::array<std::vector<TracePoint>, 4> outer;
    std::array<OneRing, 4> rings;

    explicit Net(FaceGrid grid) : grid(grid), points(size_t(grid.vertexCount())) {
        for (int side = 0; side < grid.sideCount(); side++) outer[side].resize(size_t(grid.segments()) + 1);
    }
    TracePoint& operator[](GridIndex p) { return points[grid.indexOf(p)]; }
    const TracePoint& operator[](GridIndex p) const { return points[grid.indexOf(p)]; }

    TracePoint& at(int side, int step, Line line) {
        if (line == outerLine) return outer[side][step];
        // One step towards the corner before the side. On side 0 of a triangle this is (1, 1), so
        // step t of the inner line is (t + 1, 1), the third corner of the triangle on (t, 0) and
        // (t + 1, 0).
        const GridIndex inward = grid.unitCorner(side - 1) - grid.unitCorner(side);
        return (*this)[grid.onSide(side, step) + inward * (line == innerLine)];
    }

    template<class Visit> void forInside(const Visit& visit) const {
        for (int row = 1; row < grid.segments(); row++)
            for (int column = 1; column < grid.lastColumn(row); column++) visit(GridIndex{row, column});
    }
    // Neighbours are summed in opposite pairs, so p must lie inside, where both p + d and p - d
    // exist. In a triangle grid the diagonal (1, 1) is an edge and counts as a neighbour; in a
    // quad grid both diagonals lead to far corners.
    TracePoint applyInside(const VertexMask& mask, GridIndex p) const {
        const Net& net = *this;
        const auto pair = [&](GridIndex d) { return net[p + d] + net[p - d]; };
        const TracePoint axes = pair({1, 0}) + pair({0, 1});
        if (grid.quad) return mask(net[p], axes, pair({1, 1}) + pair({1, -1}));
        return mask(net[p], axes + pair({1, 1}), {});
    }
};

class Subdivider {
public:
    explicit Subdivider(const SubdivPatch& patch)
        : patch(patch), quad(patch.grid.quad), sides(patch.grid.sideCount()), net({quad, 0}) {
        for (int side = 0; side < sides; side++) {
            const OneRing& end = patch.rings[(side + 1) % sides];
            // The end corner's ring begins with the side's start corner, so the face across the
            // side lies between entries 0 and 1. A border at 1 means that there is none.
            across[side] = end.border == 1 ? Across::border : end[1].joined ? Across::triangle : Across::quad;
            setupStencil(side);
        }
        net.rings = patch.rings;
        publishRings(net);
    }

    // Can run once only: it uses up the net and moves the limit points out.
    std::vector<LimitPoint> run() {
        limit.resize(size_t(patch.grid.vertexCount()));
        takeLimitsOfRim();
        while (net.grid.level < patch.grid.level) {
            refineStep();
            takeLimitsOfRim();
        }
        takeLimitsInside();
        return std::move(limit);
    }

private:
    std::span<const Tap> outerTaps(int side) const {
        if (across[side] == Across::border) return {};
        return across[side] == Across::quad ? std::span<const Tap>(outerQuads) : outerTriangles;
    }
    // The order is counter-clockwise: back along the side, beyond it, forward along it, then
    // inside. refineSide matches refined entries to these taps by index.
    void setupStencil(int side) {
        std::vector<Tap>& taps = stencils[side];
        taps.push_back({-1, sideLine});
        for (const Tap& tap : outerTaps(side)) taps.push_back(tap);
        taps.push_back({1, sideLine});
        for (const Tap& tap : quad ? std::span<const Tap>(innerQuads) : innerTriangles) taps.push_back(tap);
    }
    const OneRing& gatherStencil(int side, int step) {
        gathered.centre = net.at(side, step, sideLine);
        // Without a face beyond, the step back is entry 0 and the step forward entry 1, so the gap
        // lies before entry 1.
        gathered.border = across[side] == Across::border ? 1 : OneRing::closed;
        gathered.around.clear();
        for (const Tap& tap : stencils[side])
            gathered.around.push_back({net.at(side, step + tap.step, tap.line), tap.joined});
        // The next call overwrites this ring. Its held flags are never set, so straight sides must
        // be handled before coming here.
        return gathered;
    }

    // Copies points from the corners' rings, which hold the ends of the sides that meet there, and of the
    // lines beyond them.
    void publishRings(Net& to) const {
        const int last = to.grid.segments();
        for (int side = 0; side < sides; side++) {
            const OneRing &start = to.rings[side], &end = to.rings[(side + 1) % sides];
            // The entry that leads along the side to the next corner: the last in a triangle, the
            // last but one in a quad, where the opposite corner follows it.
            const int ahead = start.size() - (quad ? 2 : 1);
            to.at(side, 0, sideLine) = start.centre;
            // With one segment, steps 1 and last - 1 are the corners themselves, which the centres
            // already give.
            if (last > 1) {
                to.at(side, 1, sideLine) = start[ahead].point;
                to.at(side, last - 1, sideLine) = end[0].point;
            }
            if (across[side] == Across::border) continue;
            // Across a quad, the ring at the start knows steps 0 and 1 of the outer line and the
            // ring at the end knows steps last - 1 and last. Across a triangle, these are step 0
            // and step last - 1.
            const int width = across[side] == Across::quad ? 2 : 1;
            for (int i = 0; i < width; i++) {
                to.outer[side][i] = start[ahead - width + i].point;
                to.outer[side][last - 1 + i] = end[1 + i].point;
            }
        }
    }

    void refineStep() {
        Net finer({quad, net.grid.level + 1});
        for (int side = 0; side < sides; side++) {
            net.rings[side].refineInto(finer.rings[side], patch.classic);
            for (int step = 1; step < net.grid.segments(); step++) refineSide(finer, side, step);
        }
        // Fills the steps next to the corners, which refineSide cannot reach completely. From one
        // segment to two, no side point is refined at all and the whole rim comes from here.
        publishRings(finer);
        const VertexMask mask = VertexMask::refining(quad ? 4 : 6, quad ? 4 : 0, patch.classic);
        finer.forInside([&](GridIndex p) { finer[p] = refineInside(mask, p); });
        net = std::move(finer);
    }

    // Refines one point of a side, and its neighbours on the side and beyond it.
    void refineSide(Net& finer, int side, int step) {
        // The outer line is left unrefined here, as nothing reads it for a straight side. The
        // first segment's middle comes from the start corner's ring.
        if (patch.isStraight(side)) {
            const TracePoint& point = net.at(side, step, sideLine);
            finer.at(side, 2 * step, sideLine) = point;
            finer.at(side, 2 * step + 1, sideLine) = midpoint(point, net.at(side, step + 1, sideLine));
            return;
        }
        gatherStencil(side, step).refineInto(refined, patch.classic);
        finer.at(side, 2 * step, sideLine) = refined.centre;
        for (int i = 0; i < refined.size(); i++) {
            const Tap& tap = stencils[side][i];
            // A point between two old steps is written from both of its ends. Those on the inner
            // line are left to refineInside.
            if (tap.line != innerLine) finer.at(side, 2 * step + tap.step, tap.line) = refined[i].point;
        }
    }

    // p is an index in the finer net, where it stands for an old vertex, or for the middle of an old edge or
    // quad.
    TracePoint refineInside(const VertexMask& mask, GridIndex p) const {
        // For p = (5, 2), a is (2, 1), along is (1, 0) and b is (3, 1), so p halves that edge. p =
        // (5, 3) gives b = (3, 2), the far end of a diagonal. p must lie inside, or the points
        // beside the edge would fall off the face.
        const GridIndex a{p.row / 2, p.column / 2}, along{p.row % 2, p.column % 2}, b = a + along;
        if (!along.row && !along.column) return net.applyInside(mask, a);
        if (along.row && along.column) {
            const TracePoint &c = net[{a.row, b.column}], &d = net[{b.row, a.column}];
            return quad ? quadFaceRule(net[a], net[b], c, d) : edgeRule(net[a], net[b], c, d);
        }
        // Across the edge from a to b. In a triangle grid the third corners are a - aside and b +
        // aside, since the diagonals run along (1, 1).
        const GridIndex aside{along.column, along.row};
        if (!quad) return edgeRule(net[a], net[b], net[a - aside], net[b + aside]);
        return edgeRule(net[a], net[b], midpoint(net[a - aside], net[b - aside]),
                        midpoint(net[a + aside], net[b + aside]));
    }

    // Takes the limit points of the corners and sides whose level the net has now.
    void takeLimitsOfRim() {
        // A step of the net covers stride steps of the final grid: at net level 1 of a level 3
        // patch, step 1 goes to step 4 of 8.
        const int level = net.grid.level, stride = 1 << (patch.grid.level - level);
        for (int side = 0; side < sides; side++) {
            const auto at = [&](int step) -> LimitPoint& {
                return limit[patch.grid.indexOf(patch.grid.onSide(side, step * stride))];
            };
            if (patch.cornerLevels[side] == level) at(0) = net.rings[side].getLimit(patch.classic);
            if (patch.sideLevels[side] != level) continue;
            for (int step = 1; step < net.grid.segments(); step++) {
                // Only the point is set; the tangents keep their initial value, which is why
                // getFrameLevels gives such a side level 0.
                if (patch.isStraight(side))
                    at(step).point = net.at(side, step, sideLine);
                else
                    at(step) = gatherStencil(side, step).getLimit(patch.classic);
            }
        }
    }

    // Needs the net at the patch's level, where both grids number their vertices alike.
    void takeLimitsInside() {
        const VertexMask mask = VertexMask::limit(quad ? 4 : 6, quad ? 4 : 0, patch.classic);
        const auto around = quad ? std::span<const GridIndex>(aroundInQuad) : aroundInTriangle;
        const size_t half = around.size() / 2;
        double cosines[4], sines[4];
        for (size_t k = 0; k < half; k++) {
            cosines[k] = std::cos(std::numbers::pi * double(k) / double(half));
            sines[k] = std::sin(std::numbers::pi * double(k) / double(half));
        }
        net.forInside([&](GridIndex p) {
            LimitPoint& out = limit[net.grid.indexOf(p)];
            out.point = net.applyInside(mask, p);
            for (size_t k = 0; k < half; k++) {
                // Opposite neighbours have opposite cosines and sines, so the centre cancels out
                // and one difference does for two. The sums equal those of limitTangents for a
                // closed ring.
                const TracePoint diameter = net[p + around[k]] - net[p - around[k]];
                out.tangentU += diameter * cosines[k];
                out.tangentV += diameter * sines[k];
            }
        });
    }

    const SubdivPatch& patch;
    // Must be declared before net, whose initializer reads it.
    const bool quad;
    const int sides;
    std::array<Across, 4> across = {};
    std::array<std::vector<Tap>, 4> stencils;
    Net net;
    OneRing gathered, refined;
    std::vector<LimitPoint> limit;
};

} // namespace

std::vector<LimitPoint> SubdivPatch::subdivide() const { return Subdivider(*this).run(); }

SideLevels SubdivPatch::getFrameLevels() const {
    SideLevels levels = sideLevels;
    for (int side = 0; side < grid.sideCount(); side++)
        if (isStraight(side)) levels[side] = 0;
    return levels;
}

} // namespace KUtils
