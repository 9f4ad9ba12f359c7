/*
 * Puts each usable face of a mesh into the ray server as one primitive, and turns the hits into
 * points, normals and ids. getFace binds a face to the map; Triangles builds primitives from these
 * bindings, at once or when a ray reaches its box. A primitive's intersect leaves the texel and
 * the place in the ray, and the normal and description calls read them back, so they need a ray
 * that has hit this primitive. Samples take the same way through describe without a ray.
 */
#include "geometry/meshplugins/displaced_mesh/height_field_surface.h"

#include "geometry/mesh/boxed_primitive.h"
#include "geometry/mesh/primitive_sampler.h"
#include "sdk/sampling/sampler_tables.h"

#include <kelo/sequence.h>

#include <cstring>

namespace KUtils {

struct HeightFieldSurface::Face {
    int number;
    Tri2dMapData onMap;
    Ends<std::array<Vector, 3>> points, normals;

    // Corners and normals are blended apart, each between its values at the ends of the segment,
    // so the prism fits exactly one ray time and cannot be kept for another.
    Prism getPrism(const MeshSegment& segment, float time) const {
        Prism prism;
        for (int k = 0; k < 3; k++) {
            prism.points[k] = TracePoint(segment.blend(time, [&](int end) { return points[end][k]; }));
            prism.normals[k] = TracePoint(segment.blend(time, [&](int end) { return normals[end][k]; }));
        }
        return prism;
    }
    std::array<TracePoint, 3> getCorners(const Prism& prism, const HeightTriangle& triangle) const {
        // The heights are read at the grid points themselves, without interpolation, as in the ray
        // test, so these corners span the same flat triangle that a ray meets.
        const auto raise = [&](MapPoint p) {
            return prism.getPoint(onMap.baryInUV(p), onMap.map->getHeight(int(p.u), int(p.v)));
        };
        const auto [a, b, c] = triangle.getCorners();
        return {raise(a), raise(b), raise(c)};
    }
};

template<class Box>
class HeightFieldSurface::DisplacedTri2d final : public PartOfSurface<BunchPrimitive<Box>> {
public:
    DisplacedTri2d(HeightFieldSurface& surface, const Face& face)
        : PartOfSurface<BunchPrimitive<Box>>(surface), face(face) {}

    Box getBBox() override {
        const MeshSegment& segment = this->surface.segment;
        MovingBox box;
        for (double height : {face.onMap.lowest, face.onMap.highest})
            for (int k = 0; k < 3; k++) {
                // A raised point is a weighted mean of the three corners at its height, and that
                // height lies between lowest and highest. The six corners therefore enclose the
                // whole prism, and taking them at the first and last end covers the motion.
                const auto corner = [&](int end) {
                    return face.points[end][k] + face.normals[end][k] * float(height);
                };
                segment.add(box, corner(0), corner(segment.lastEnd()));
            }
        return toBox<Box>(widen(box, 0));
    }
    bool isSplittable() override { return false; }
    void splitBBox(int axis, float pos, Box& below, Box& above) override {
        splitBox(getBBox(), axis, pos, below, above);
    }

    // A ray that starts on a texel does not hit it again at that place. It may hit the same texel on the next
    // face, which can stand up from this one.
    int intersect(RayQuery& ray) override {
        const MeshSegment& segment = this->surface.segment;
        // Both limits belong to the segment. Outside them there are no corners to blend, so a
        // moving surface is not hit.
        if (segment.moves() && (ray.time < segment.times[0] || ray.time > segment.times[1])) return 0;
        // Only the id that intersect or describeUnmet gave out can match here. For a ray from any
        // other face this is -1, and no texel is left out.
        const int skipped = own().findHitNode(face.number, ray.skipFaceId);
        const auto hit = intersectHeightField(face.onMap, face.getPrism(segment, ray.time), ray, skipped);
        if (!hit) return 0;
        // No comparison is needed: the search ends at the old hitDistance and accepts only smaller
        // distances, so this one is nearer.
        ray.hitDistance = hit->distance;
        ray.hitPrimitive = this;
        // With a first id of 700, face 5 and node 12 this gives 705 in the upper 32 bits and 12 in
        // the lower ones.
        ray.hitFaceId = own().getHitID(face.number, hit->texelNode);
        setVector(ray.hitBary, Vector(face.onMap.baryInUV(hit->place)));
        const auto [u, v, upper] = hit->triangle;
        // At u = 100000.3 the texel is 100000 and the inside part 0.3. A single float has steps of
        // 1/128 there and would shift the point visibly within its texel.
        const Extra extra{float(hit->place.u - u), float(hit->place.v - v), u, v, upper};
        std::memcpy(ray.hitExtra, &extra, sizeof extra);
        return 1;
    }

    Vector getGeomNormal(const RayQuery& ray) override {
        return own().geometricNormalAt(face, Extra::of(ray).triangle(), ray.time);
    }
    Vector getSmoothNormal(const RayQuery& ray) override {
        return own().shadingNormalAt(face, Extra::of(ray).place(), ray.time, ray.threadIndex);
    }
    Vector getGeomNormalPacket(const RayPacket& packet, const PacketHits& hits, int ray) override {
        return own().geometricNormalAt(face, Extra::of(hits.getHit(ray)).triangle(), packet.time[ray]);
    }
    Vector getSmoothNormalPacket(const RayPacket& packet, const PacketHits& hits, int ray) override {
        return own().shadingNormalAt(face, Extra::of(hits.getHit(ray)).place(), packet.time[ray],
                                     packet.threadIndex);
    }
    void setIntersectionData(const RayQuery& ray, IntersectionData& hit) override {
        const Extra extra = Extra::of(ray);
        own().describe(face, extra.place(), extra.triangle(), ray.time, ray.threadIndex, hit);
    }

private:
    // The texel of a hit and the place inside it. They are kept apart, as one float would be too coarse far
    // out on the map.
    struct Extra {
        float insideU, insideV;
        int u, v, upper;

        static Extra of(const RayHit& hit) {
            Extra extra;
            std::memcpy(&extra, hit.hitExtra, sizeof extra);
            return extra;
        }
        MapPoint place() const { return {u + double(insideU), v + double(insideV)}; }
        HeightTriangle triangle() const { return {u, v, upper != 0}; }
    };
    static_assert(sizeof(Extra) <= sizeof(RayHit::hitExtra));

    // The cast holds because the constructor takes nothing but a HeightFieldSurface.
    HeightFieldSurface& own() const { return static_cast<HeightFieldSurface&>(this->surface); }

    const Face face;
};

// All faces of the surface: a box until a ray reaches it, unless they are put into the ray server for good.
template<class Box> class HeightFieldSurface::Triangles final : public PartOfSurface<OnDemandPrimitive<Box>> {
public:
    Triangles(HeightFieldSurface& surface, Insertion insertion)
        : PartOfSurface<OnDemandPrimitive<Box>>(surface) {
        RayServerInterface& server = *surface.getSequence().rayServer;
        if (insertion != Insertion::onDemand) {
            makeTriangles();
            // The list must be complete before the first triangle is handed over, since growing it
            // would move the elements. In this case the box itself is not added.
            for (DisplacedTri2d<Box>& triangle : triangles) addPrimitive(server, triangle);
            return;
        }
        const HeightRange heights = surface.map->getRange(surface.map->getRoot());
        // Heights from -0.2 to 0.5 widen the box by 0.5 on every side. That is enough while the
        // normals are no longer than 1. The range of the whole map is used, so no face has to be
        // bound yet.
        this->bounds = toBox<Box>(widen(surface.segment.getBox(), std::max(-heights.min, heights.max)));
        addPrimitive(server, *this);
    }

    // The triangles are left out here; expand and collapse report their size.
    int64_t getMemUsage() override { return sizeof *this; }
    int64_t expand(DynamicRaycaster<Box>* collector, int thread) override {
        makeTriangles();
        // The ids are reserved once, for the number of triangles at the first expansion. Later
        // expansions must not make more, or their ids would run into foreign ones.
        if (!firstID) firstID = collector->newRayIDs(int(triangles.size()));
        int id = *firstID;
        for (DisplacedTri2d<Box>& triangle : triangles) collector->insert(thread, &triangle, this, id++);
        return getSize();
    }
    int64_t collapse(DynamicRaycaster<Box>* collector, int thread) override {
        // Taken before the list is emptied, so that the amount given back equals the amount that
        // expand reported.
        const int64_t size = getSize();
        // The exchanged list lives until the loop ends and keeps the addresses of its elements, so
        // the collector can still find each triangle that it removes.
        for (DisplacedTri2d<Box>& triangle : std::exchange(triangles, {}))
            collector->remove(thread, &triangle);
        return size;
    }

private:
    void makeTriangles() {
        auto& surface = static_cast<HeightFieldSurface&>(this->surface);
        triangles.clear();
        triangles.reserve(size_t(surface.segment.mesh().getNumFaces()));
        for (int f = 0; f < surface.segment.mesh().getNumFaces(); f++)
            if (const std::optional<Face> face = surface.getFace(f)) triangles.emplace_back(surface, *face);
    }
    int64_t getSize() const { return int64_t(triangles.size() * sizeof triangles[0]); }

    std::vector<DisplacedTri2d<Box>> triangles;
    std::optional<int> firstID; // of the triangles, which get the same ids each time
};

HeightFieldSurface::HeightFieldSurface(const SurfaceSource& source,
                                       std::shared_ptr<const DisplacementMap2d> map)
    : Surface(source),
      map(std::move(map)),
      firstFaceID(uint64_t(getSequence().rayServer->newRayIDs(segment.mesh().getNumFaces()))),
      channelPosition(segment.mesh().findMapChannel(params.mapChannel)) {}
// Defined here because the unique pointers need the complete Triangles class to delete it.
HeightFieldSurface::~HeightFieldSurface() = default;

void HeightFieldSurface::insert(Insertion insertion) {
    if (segment.moves())
        moving = std::make_unique<Triangles<MovingBox>>(*this, insertion);
    else
        still = std::make_unique<Triangles<StaticBox>>(*this, insertion);
}

std::optional<HeightFieldSurface::Face> HeightFieldSurface::getFace(int f) const {
    if (channelPosition < 0 || !segment.hasArea(f)) return {};
    const ::MapChannel& channel = *segment.mesh().getMapChannel(channelPosition);
    // The map channel may have fewer faces than the mesh; its index list must not be read beyond
    // its end.
    if (f >= channel.faceCount) return {};
    // Three indices belong to each face: those of face 5 start at 15.
    const int* corner = channel.faces + 3 * f;
    const auto onMap = Tri2dMapData::bindTriangle(
        *map, {channel.vertices[corner[0]], channel.vertices[corner[1]], channel.vertices[corner[2]]});
    if (!onMap) return {};
    Face face{f, *onMap, {}, {}};
    for (int end = 0; end < segment.endCount(); end++) {
        face.points[end] = segment.getCorners(end, f);
        face.normals[end] = segment.getCornerNormals(end, f, params.keepContinuity);
    }
    return face;
}

// The normal of the flat texel triangle, not brought to unit length.
Vector HeightFieldSurface::geometricNormalAt(const Face& face, const HeightTriangle& triangle,
                                             float time) const {
    const Prism prism = face.getPrism(segment, time);
    const double area = face.onMap.getArea();
    // Without an area on the map all corners of a texel fall on the line above one face corner and
    // span nothing, so the unraised face gives the normal.
    const auto [a, b, c] = area == 0 ? prism.points : face.getCorners(prism, triangle);
    // On a mirrored face the texel's corners run the other way round, which would turn the normal
    // inward.
    return Vector(cross(b - a, c - a)) * (area < 0 ? -segment.outside() : segment.outside());
}

// The surface's tangents along u and v, tilted by the texture's slopes.
Vector HeightFieldSurface::shadingNormalAt(const Face& face, MapPoint place, float time, int thread) const {
    const Vector weights(face.onMap.baryInUV(place));
    const Matrix mapAxes = segment.blend(time, [&](int end) {
        MeshInfo& mesh = segment.mesh(end);
        const int position = mesh.findMapChannel(params.mapChannel);
        Matrix axes;
        for (int k = 0; k < 3 && position >= 0; k++) {
            Matrix toUVW;
            mesh.getMapChannel(position)->getVertexMatrix(face.number, k, &toUVW.f[0].x, &mesh);
            axes += inverse0(toUVW) * weights[k];
        }
        return segment.transform(end).m * axes;
    });
    // The face rises along its normals, which may be rounded to keep it together with its neighbours. It is
    // shaded by the mesh's own.
    const Vector n = segment.blend(time, [&](int end) {
        return interpolate(segment.getCornerNormals(end, face.number, false), weights);
    });
    // Slopes are per texel, the axes per whole map: 0.01 on a map of 512 texels becomes 5.12.
    const MapPoint slopes = map->getSlopes(place, thread) * map->size;
    Vector flat[2], tilted[2];
    for (int i = 0; i < 2; i++) {
        // Removes the part along n. Dividing by dot(n, n) is needed because a blend of normals is
        // usually shorter than 1.
        flat[i] = mapAxes.f[i] - n * (dot(mapAxes.f[i], n) / dot(n, n));
        tilted[i] = flat[i] + n * float(slopes[i]);
    }
    // Negative when the uvs are mirrored. With flat axes (2,0,0) and (0,2,0), n = (0,0,1) and
    // slopes 1 and 0, the normal is (-2,0,4): it leans away from the rise.
    const float turn = mixed(flat[0], flat[1], n);
    const Vector normal = cross(tilted[0], tilted[1]) * (turn < 0 ? -1.0f : 1.0f);
    // Zero, infinite or undefined results, as from collapsed uvs, fall back to the mesh's normal.
    return turn != 0 && std::isnormal(normal.length()) ? normal : n;
}

void HeightFieldSurface::describe(const Face& face, MapPoint place, const HeightTriangle& triangle,
                                  float time, int thread, IntersectionData& hit) {
    describeBase({face.number, Vector(face.onMap.baryInUV(place))}, time, hit);
    // Written after describeBase, so that the normals of the relief are the ones that remain.
    setVector(hit.geomNormal, geometricNormalAt(face, triangle, time));
    setVector(hit.smoothNormal, shadingNormalAt(face, place, time, thread));
}

// Describes a point that no ray has met. false: it lies below the water level.
bool HeightFieldSurface::describeUnmet(const Face& face, MeshPoint point, MapPoint place, int thread,
                                       IntersectionData& out) {
    const float height = map->heightAt(place), time = segment.times[0];
    if (height < params.waterLevel) return false;
    describe(face, place, HeightTriangle::at(place), time, thread, out);
    // Replaces the weights that describe derived from the map, which for a face without area there
    // are always those of the last corner.
    setVector(out.bary, point.weights);
    const TracePoint raised = face.getPrism(segment, time).getPoint(TracePoint(point.weights), height);
    std::copy_n(&raised.x, 3, out.point);
    out.hitDistance = 0;
    // The tree covers one repetition only: with a size of 256, 300.5 becomes 44.5. The node is
    // then the one a ray would report, so a ray leaving this point can skip its texel.
    const MapPoint inTile = map->toFirstTile(place);
    out.hitFaceId = getHitID(face.number, map->findRegion(inTile, inTile).node);
    return true;
}

bool HeightFieldSurface::describePoint(MeshPoint point, int thread, IntersectionData& out) {
    const std::optional<Face> face = getFace(point.face);
    return face &&
           describeUnmet(*face, point, face->onMap.toMap(point.weights.y, point.weights.z), thread, out);
}

// Samples are spread over all texels that the face touches; those beside the face are dropped.
std::vector<IntersectionData> HeightFieldSurface::spreadSamples(int item, float density, int thread) {
    std::vector<IntersectionData> samples;
    const std::optional<Face> face = getFace(item);
    if (!face) return samples;
    const Prism prism = face->getPrism(segment, segment.times[0]);
    // Empty when the face's bounds cover more than 2^26 texels; such a face gets no samples.
    const std::vector<HeightTriangle> triangles = face->onMap.enumerateCells();
    DynamicPrimitiveSampler sampler(int(triangles.size()));
    for (const HeightTriangle& triangle : triangles) {
        const auto [a, b, c] = face->getCorners(prism, triangle);
        // The areas are those of the raised triangles, so steep texels get more samples. They are
        // added in list order, which lets the picked number serve as an index.
        sampler.addFace(nullptr, areaOf(Vector(a), Vector(b), Vector(c)));
    }
    const double count = std::min(sampler.getTotalArea() * density, 1e9);
    // A fraction is dropped: a count of 2.7 gives two samples. The limit of 1e9 keeps i within its
    // type.
    for (uint32_t i = 0; i + 1 <= count; i++) {
        const auto [u, v] = getSamplerValuePair(0, i, 0, 0);
        const GenericPrimitive* unused;
        Vector inTexel;
        const int picked = sampler.sampleFace(u, v, unused, &inTexel.x);
        const MapPoint place = interpolate(triangles[picked].getCorners(), inTexel);
        const Vector weights(face->onMap.baryInUV(place));
        IntersectionData sample;
        // Texels at the border reach beyond the face. Samples there are not drawn anew, as that
        // would make the rest denser than asked.
        if (std::min({weights.x, weights.y, weights.z}) >= 0 &&
            describeUnmet(*face, {item, weights}, place, thread, sample))
            samples.push_back(sample);
    }
    return samples;
}

} // namespace KUtils
