// A ray is clipped to the prism between the lowest and the highest copy of the face. Over the map its way is
// curved where the normals differ: it is followed in straight pieces from one height to the next, each cut at
// the borders of the map's repetitions, and taken front to back through the tree of heights.

#include "geometry/meshplugins/displaced_mesh/height_field.h"

namespace KUtils {

namespace {

constexpr double slack = 1e-6;     // by which the prism is larger
constexpr double rounding = 1e-9;  // by which a texel's triangles are larger
constexpr double mostTiles = 4096; // repetitions that one face, or one piece of a ray, may cross
constexpr int mostSlabs = 1024;

// A point of the ray over the map.
struct RayPoint {
    MapPoint place;
    double height, distance;
};

RayPoint between(const RayPoint& a, const RayPoint& b, double f) {
    return {a.place + (b.place - a.place) * f, a.height + (b.height - a.height) * f,
            a.distance + (b.distance - a.distance) * f};
}

// A point of the ray over the face: u and v weigh the face's second and third corner.
struct Crossing {
    double u, v, height, distance;

    bool isOverFace() const { return u >= -slack && v >= -slack && u + v <= 1 + slack; }
};

class HeightFieldQuery {
public:
    HeightFieldQuery(const Tri2dMapData& face, const Prism& prism, const RayQuery& ray, int skippedNode)
        : face(face),
          map(*face.map),
          prism(prism),
          origin(ray.origin),
          direction(Vector(ray.direction)),
          rayStart(ray.minDistance),
          nearest(ray.segStart),
          farthest(std::min(ray.segEnd, ray.hitDistance)),
          skippedNode(skippedNode) {}

    std::optional<HeightFieldHit> run() {
        for (int k = 0; k < 3; k++) crossSide(k);
        for (double height : {face.lowest, face.highest})
            if (const Crossing cap = crossLevel(height); cap.isOverFace()) add(cap);
        for (int i = 1; i < count && !hit; i++) {
            const Crossing &in = crossings[i - 1], &out = crossings[i];
            const Crossing middle{(in.u + out.u) / 2, (in.v + out.v) / 2, 0, 0};
            if (out.distance >= nearest && in.distance <= farthest && middle.isOverFace())
                followSlabs(in, out);
        }
        return hit;
    }

private:
    // Keeps the crossings in the order of their distances.
    void add(const Crossing& crossing) {
        if (!std::isfinite(crossing.distance)) return;
        int i = count++;
        for (; i > 0 && crossings[i - 1].distance > crossing.distance; i--) crossings[i] = crossings[i - 1];
        crossings[i] = crossing;
    }

    // Where the ray crosses the plane of the face's copy at that height. The numbers are not finite when it
    // runs along the plane.
    Crossing crossLevel(double height) const {
        const TracePoint corner = prism.getCorner(0, height), way = corner - origin;
        const TracePoint e1 = prism.getCorner(1, height) - corner, e2 = prism.getCorner(2, height) - corner;
        const TracePoint normal = cross(e1, e2), moment = cross(way, direction);
        const double perSlope = 1 / dot(normal, direction);
        return {dot(e2, moment) * perSlope, -dot(e1, moment) * perSlope, height, dot(normal, way) * perSlope};
    }

    // Finds where the ray crosses a side of the prism. The side consists of lines along the normals of an
    // edge. The line at s, from 0 to 1 on the edge, meets the ray where a s^2 + b s + c is 0.
    void crossSide(int k) {
        const TracePoint &normal = prism.normals[k], way = prism.points[k] - origin;
        const TracePoint edge = prism.points[nextCorner(k)] - prism.points[k],
                         turn = prism.normals[nextCorner(k)] - normal;
        const double a = dot(edge, cross(turn, direction)), c = dot(way, cross(normal, direction));
        const double b = dot(way, cross(turn, direction)) + dot(edge, cross(normal, direction));
        const double q = -(b + std::copysign(std::sqrt(b * b - 4 * a * c), b)) / 2;
        for (double s : {c / q, q / a}) {
            if (!(s >= -slack && s <= 1 + slack)) continue;
            const TracePoint n = normal + turn * s, foot = way + edge * s, across = cross(n, direction);
            const double perArea = 1 / dot(across, across),
                         height = dot(cross(direction, foot), across) * perArea;
            if (!(height >= face.lowest - slack && height <= face.highest + slack)) continue;
            TracePoint weights;
            weights[k] = 1 - s;
            weights[nextCorner(k)] = s;
            add({weights.y, weights.z, height, dot(cross(n, foot), across) * perArea});
        }
    }

    void followSlabs(const Crossing& in, const Crossing& out) {
        const auto overMap = [this](const Crossing& p) {
            return RayPoint{face.toMap(p.u, p.v), p.height, p.distance};
        };
        const bool straight = prism.normals[0] == prism.normals[1] && prism.normals[1] == prism.normals[2];
        const int slabs = straight ? 1 : std::min(map.params.precision, mostSlabs);
        RayPoint from = overMap(in);
        for (int k = 1; k < slabs && !hit; k++) {
            const Crossing level = crossLevel(in.height + (out.height - in.height) * k / slabs);
            if (!(level.distance > from.distance && level.distance < out.distance && level.isOverFace()))
                continue;
            followPiece(from, overMap(level));
            from = overMap(level);
        }
        if (!hit) followPiece(from, overMap(out));
    }

    void followPiece(const RayPoint& from, const RayPoint& to) {
        if (to.distance < nearest || from.distance > farthest) return;
        if (face.tile) return walkTile(*face.tile, from, to);
        cutAtTiles(0, from, to, [&](double u, const RayPoint& a, const RayPoint& b) {
            cutAtTiles(1, a, b, [&](double v, const RayPoint& c, const RayPoint& d) {
                walkTile({u, v}, c, d);
            });
        });
    }

    // Cuts a piece of the ray at the borders of the map's repetitions, and calls visit(where a repetition
    // begins, start and end of the part in it).
    template<class Visit>
    void cutAtTiles(int axis, const RayPoint& from, const RayPoint& to, const Visit& visit) {
        const double start = from.place[axis] / map.size, end = to.place[axis] / map.size,
                     step = end > start ? 1 : -1;
        double tile = std::floor(start);
        RayPoint rest = from;
        for (int i = 0; tile != std::floor(end) && !hit; i++) {
            if (i == mostTiles) return;
            const RayPoint border = between(from, to, (tile + (step > 0) - start) / (end - start));
            visit(tile * map.size, rest, border);
            rest = border;
            tile += step;
        }
        if (!hit) visit(tile * map.size, rest, to);
    }

    void walkTile(MapPoint start, RayPoint from, RayPoint to) {
        tile = start;
        from.place = from.place - tile;
        to.place = to.place - tile;
        walkTree(face.region, from, to);
    }

    void walkTree(const MapRegion& region, const RayPoint& from, const RayPoint& to) {
        const HeightRange range = map.getRange(region);
        const auto [low, high] = std::minmax(from.height, to.height);
        if (high < range.min - rounding || low > range.max + rounding || to.distance < nearest ||
            from.distance > farthest)
            return;
        if (region.isTexel()) {
            if (region.node == skippedNode && !isFarFromStart(region, from)) return;
            for (bool upper : {false, true})
                intersectCell({region.low[0], region.low[1], upper}, region.node, from, to);
            return;
        }
        const double start = from.place[region.axis()] - region.middle(),
                     end = to.place[region.axis()] - region.middle();
        if (start <= 0 && end <= 0) return walkTree(region.lowerHalf(), from, to);
        if (start >= 0 && end >= 0) return walkTree(region.upperHalf(), from, to);
        const RayPoint border = between(from, to, start / (start - end));
        walkTree(start < 0 ? region.lowerHalf() : region.upperHalf(), from, border);
        if (!hit) walkTree(start < 0 ? region.upperHalf() : region.lowerHalf(), border, to);
    }

    // Whether the ray started on another copy of this texel. A texel lies on a mesh in many places: in each
    // repetition, and on faces that share their uvs.
    bool isFarFromStart(const MapRegion& texel, const RayPoint& p) const {
        if (face.getArea() == 0) return false;
        const auto inScene = [&](MapPoint step) {
            return prism.getPoint(face.baryInUV(p.place + tile + step), p.height);
        };
        const HeightRange range = map.getRange(texel);
        const double extent = (inScene({1, 0}) - inScene({})).length() +
                              (inScene({0, 1}) - inScene({})).length() + (range.max - range.min);
        return (p.distance - rayStart) * direction.length() > extent;
    }

    void intersectCell(const HeightTriangle& triangle, int node, const RayPoint& from, const RayPoint& to) {
        const int u = triangle.u + triangle.upper, v = triangle.v + triangle.upper,
                  step = triangle.upper ? -1 : 1;
        const double base = map.getHeight(u, v), riseU = map.getHeight(u + step, v) - base,
                     riseV = map.getHeight(u, v + step) - base;
        const auto local = [&](const RayPoint& p) {
            return (p.place - MapPoint{double(u), double(v)}) * step;
        };
        const auto above = [&](const RayPoint& p) {
            return p.height - base - local(p).u * riseU - local(p).v * riseV;
        };
        const double f = above(from) / (above(from) - above(to));
        if (!(f >= -rounding && f <= 1 + rounding)) return;
        const RayPoint p = between(from, to, f);
        if (local(p).u + local(p).v > 1 + rounding || p.height < map.params.waterLevel - rounding) return;
        if (!(p.distance > nearest && p.distance < farthest)) return;
        farthest = p.distance;
        hit = {p.distance,
               p.place + tile,
               {triangle.u + int(tile.u), triangle.v + int(tile.v), triangle.upper},
               node};
    }

    const Tri2dMapData& face;
    const DisplacementMap2d& map;
    const Prism& prism;
    const TracePoint origin, direction;
    const double rayStart;
    double nearest, farthest;
    const int skippedNode;

    Crossing crossings[8];
    int count = 0;
    MapPoint tile;
    std::optional<HeightFieldHit> hit;
};

std::pair<MapPoint, MapPoint> getBounds(const std::array<MapPoint, 3>& p) {
    const auto [left, right] = std::minmax({p[0].u, p[1].u, p[2].u});
    const auto [bottom, top] = std::minmax({p[0].v, p[1].v, p[2].v});
    return {{left, bottom}, {right, top}};
}

} // namespace

std::optional<HeightFieldHit> intersectHeightField(const Tri2dMapData& face, const Prism& prism,
                                                   const RayQuery& ray, int skippedNode) {
    return HeightFieldQuery(face, prism, ray, skippedNode).run();
}

std::optional<Tri2dMapData> Tri2dMapData::bindTriangle(const DisplacementMap2d& map,
                                                       const std::array<Vector, 3>& uvs) {
    const double size = map.size;
    Tri2dMapData face{&map, {}, 0, 0, map.getRoot(), {}};
    for (int k = 0; k < 3; k++) {
        face.corners[k] = MapPoint{uvs[k].x, uvs[k].y} * size;
        if (!(std::abs(face.corners[k].u) + std::abs(face.corners[k].v) < 1e9)) return {};
    }
    const auto [low, high] = getBounds(face.corners);
    const MapPoint first{std::floor(low.u / size), std::floor(low.v / size)};
    const MapPoint tiles = MapPoint{std::floor(high.u / size) + 1, std::floor(high.v / size) + 1} - first;
    if (tiles.u * tiles.v == 1) {
        face.tile = first * size;
        face.region = map.findRegion(low - *face.tile, high - *face.tile);
    }

    HeightRange range = map.getRange(face.region);
    if (map.params.tightBounds && tiles.u * tiles.v <= mostTiles) {
        range = HeightRange::empty();
        for (double v = 0; v < tiles.v; v++)
            for (double u = 0; u < tiles.u; u++) {
                const MapPoint start = (first + MapPoint{u, v}) * size;
                range.add(map.queryRange(map.getRoot(), low - start, high - start));
            }
    }
    face.lowest = range.min - slack * (1 + std::abs(range.min));
    face.highest = range.max + slack * (1 + std::abs(range.max));
    return face;
}

TracePoint Tri2dMapData::baryInUV(MapPoint p) const {
    const double twiceArea = 2 * getArea();
    if (twiceArea == 0) return {0, 0, 1};
    const double u = cross(p - corners[0], corners[2] - corners[0]) / twiceArea;
    const double v = cross(corners[1] - corners[0], p - corners[0]) / twiceArea;
    return {1 - u - v, u, v};
}

// The texels that the face touches: column by column, between the lowest and the highest point that the
// face's edges have in it.
std::vector<HeightTriangle> Tri2dMapData::enumerateCells() const {
    constexpr double mostTexels = 1 << 26;
    std::vector<HeightTriangle> touched;
    const auto [low, high] = getBounds(corners);
    if ((high.u - low.u + 1) * (high.v - low.v + 1) > mostTexels) return touched;
    for (int u = int(std::floor(low.u)); u < high.u; u++) {
        double bottom = high.v, top = low.v;
        for (int k = 0; k < 3; k++) {
            const MapPoint a = corners[k], b = corners[nextCorner(k)];
            const auto [left, right] = std::minmax(a.u, b.u);
            if (left == right || right < u || left > u + 1) continue;
            for (double x : {std::max<double>(left, u), std::min<double>(right, u + 1)}) {
                const double y = a.v + (b.v - a.v) * (x - a.u) / (b.u - a.u);
                bottom = std::min(bottom, y);
                top = std::max(top, y);
            }
        }
        for (int v = int(std::floor(bottom)); v < top; v++)
            for (bool upper : {false, true}) touched.push_back({u, v, upper});
    }
    return touched;
}

} // namespace KUtils
