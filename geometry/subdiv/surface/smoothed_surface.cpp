/*
 * Tessellates a mesh whose faces are smoothed by subdivision and, if wanted, displaced by a
 * texture. The control mesh is set up first, with edge levels and map seams; each face then makes
 * its grid from it: limit points and normals at the ends of the motion, welded triangles, and last
 * the displaced vertices. Mapping channels are smoothed later, when displacement or shading first
 * asks for them. Grids and parts refer to the face set by plain reference, so it has to outlive
 * them.
 */
#include "geometry/subdiv/surface/smoothed_surface.h"

#include <kelo/sequence.h>

namespace KUtils {

namespace {

// Normals are computed in double precision, as limit points are, so that neighbouring faces round to the same
// floats.
TracePoint unitNormal(const LimitPoint& p) {
    const TracePoint normal = cross(p.tangentU, p.tangentV);
    const double size = normal.length();
    return size > 0 ? normal * (1 / size) : TracePoint();
}

// The matrix that takes the tangents of one point to those of another, and normal to normal; zero when either
// has no plane.
Matrix mapTangents(const LimitPoint& from, const LimitPoint& to) {
    // The test is relative, so it does not depend on the scale: two tangents of length 1 must
    // enclose an angle whose sine exceeds 2e-6. Zero tangents fail, as 0 > 0 is false.
    const auto hasPlane = [](const LimitPoint& p) {
        return cross(p.tangentU, p.tangentV).length() >
               1e-6 * (dot(p.tangentU, p.tangentU) + dot(p.tangentV, p.tangentV));
    };
    if (!hasPlane(from) || !hasPlane(to)) return {};
    const TracePoint m = unitNormal(from), n = unitNormal(to);
    const double perArea = 1 / cross(from.tangentU, from.tangentV).length();
    // These weights split a vector in the plane into shares of the two tangents. For tangents
    // (2,0,0) and (0,1,0), perArea is 0.5 and shareU is (0.5,0,0), so the vector (2,0,0) has share
    // 1 of U and 0 of V and lands on to.tangentU.
    const TracePoint shareU = cross(from.tangentV, m) * perArea, shareV = cross(m, from.tangentU) * perArea;
    Matrix map;
    for (int i = 0; i < 3; i++)
        map.f[i] = Vector(to.tangentU * shareU[i] + to.tangentV * shareV[i] + n * m[i]);
    return map;
}

std::vector<Matrix> mapTangents(const SubdivPatch& patch, const std::vector<LimitPoint>& from,
                                const std::vector<LimitPoint>& to) {
    std::vector<Matrix> maps(from.size());
    for (size_t v = 0; v < maps.size(); v++) maps[v] = mapTangents(from[v], to[v]);
    patch.grid.conformEdges(maps, patch.getFrameLevels());
    return maps;
}

std::vector<Vector> getPoints(const std::vector<LimitPoint>& limit) {
    std::vector<Vector> points(limit.size());
    for (size_t v = 0; v < limit.size(); v++) points[v] = Vector(limit[v].point);
    return points;
}

// The vector turned into the plane across n, as long as it was.
Vector projectToTangentPlane(const Vector& v, const Vector& n) {
    return normalize0(v - n * dot(v, n)) * v.length();
}

class SmoothedFaces final : public FaceSet {
public:
    SmoothedFaces(const Surface& surface, const SmoothingParams& smoothing)
        : surface(surface),
          segment(surface.segment),
          control(segment.toTriMesh(surface.params.keepContinuity)) {
        control.classic = smoothing.classic && !control.hasTriangles();
        // Levels are measured at the segment's start and used for both ends, so a vertex has the
        // same number and place in the grid at either end.
        control.computeEdgeLevels([this](int a, int b) {
            return this->surface.displacer.getEdgeSegmentCount(Vector(segment.getVertex(0, a)),
                                                               Vector(segment.getVertex(0, b)));
        });
        if (surface.params.keepContinuity) rims.emplace(segment);

        MeshInfo& mesh = segment.mesh();
        const MapBorders meshBorders = mesh.getSmoothUVBorders() ? MapBorders::internal : MapBorders::all;
        const auto borders = smoothing.mapBorders == SmoothingParams::asTheMeshSays
                                 ? meshBorders
                                 : MapBorders(smoothing.mapBorders);
        for (int i = 0; mesh.getSmoothUV() && i < mesh.getNumMapChannels(); i++) {
            const ::MapChannel& channel = *mesh.getMapChannel(i);
            // A channel that covers too few faces gets an entry as well, left empty, so that
            // positions here stay equal to the mesh's channel positions.
            layouts.emplace_back();
            if (channel.faceCount >= mesh.getNumFaces())
                layouts.back() = control.buildMapSeams(channel.faces, channel.vertexCount, borders);
        }
    }

    int faceCount() const override { return control.faceCount(); }
    FacePoint toFace(MeshPoint point) const override { return control.faceParamFromMesh(point); }
    int64_t getMemUsage() const override { return control.getMemUsage() + (rims ? rims->getMemUsage() : 0); }
    std::unique_ptr<SurfacePart> getPart(int face, int thread) const override;

    // The box holds the rings around the face: the patch lies in their hull, as subdivision has no negative
    // weights.
    Estimate estimate(int face) const override {
        MovingBox box;
        // The patch itself is not used: getPatch is called for the vertices it asks for, and each
        // is entered in the box with its motion.
        control.getPatch(face, [&](int vertex, int) {
            segment.add(box, Vector(segment.getVertex(0, vertex)),
                        Vector(segment.getVertex(segment.lastEnd(), vertex)));
            return TracePoint();
        });
        return {widen(box, surface.displacer.getReach()), float(control.getGrid(face).triangleCount())};
    }

    SubdivPatch getPatch(int face, int end, const ControlMesh::MapLayout* layout = nullptr) const {
        return control.getPatch(
            face, [&](int vertex, int) { return segment.getVertex(end, vertex); }, layout);
    }

    const Surface& surface;
    const MeshSegment& segment;
    ControlMesh control;
    std::optional<RimOwners> rims;
    // One for each mapping channel; empty when the mesh does not smooth them.
    std::vector<std::optional<ControlMesh::MapLayout>> layouts;
};

// One face's tessellation. The constructor does the main work; afterwards the channels are what
// may still change, each filled under its own once_flag, so that several threads may shade the
// grid at the same time.
class SmoothedGrid final : public Tessellation {
public:
    SmoothedGrid(const SmoothedFaces&, int face, int thread);

    MeshPoint toMesh(const Vector& place) const override {
        return faces.control.mapToMeshTriangle({face, place});
    }
    Vector toPlace(MeshPoint point) const override { return faces.control.faceParamFromMesh(point).place; }
    Vector getShadingNormal(TrianglePoint, const Viewer&) const override;
    std::optional<Transform> findMapping(const Vector& place, int channelPosition) const override;
    const std::vector<Vector>* findMapVertices(int channelPosition) const override;
    int64_t getMemUsage() const override;

private:
    // A mapping channel, smoothed with the surface. It is made when it is first needed, and empty where the
    // face has no area in it.
    struct Channel {
        std::once_flag made;
        std::vector<Vector> uvws;
        std::vector<Matrix> axes; // how u, v and w run in the scene
    };
    class Mapping;

    const Channel* prepareChannel(int position) const;
    void displace(int thread);
    Offset getOffset(int thread, const Vector& place, const Vector& normal) const;
    Vector getDisplacedNormal(TrianglePoint, const Viewer&) const;

    const SmoothedFaces& faces;
    const FaceGrid grid;
    // Of the limit surface; originalPoints is empty without displacement.
    Ends<std::vector<Vector>> normals, originalPoints;
    std::vector<Matrix> turns; // by vertex, from start to end; only for displacement by vectors
    mutable std::vector<Channel> channels;
};

// The mapping with which the displacement texture is read at a place of the grid. On a seam neighbouring
// grids have different uvws: where they have to stay together, both take the mesh's.
class SmoothedGrid::Mapping final : public RemappedShadeData {
public:
    Mapping(const SmoothedGrid& grid, const Vector& place)
        : RemappedShadeData(grid.segment.instance, grid.segment.segment), grid(grid), place(place) {}

private:
    std::optional<Transform> findMapping(KeloContext&, int channel) override {
        const int position = grid.segment.mesh().findMapChannel(channel);
        const SmoothedFaces& faces = grid.faces;
        // Has to come first: it turns down positions out of range or without a layout, which the
        // next line would dereference.
        if (!grid.prepareChannel(position)) return {};
        if (faces.rims && faces.control.isOnSeam(grid.toMesh(place), *faces.layouts[position])) return {};
        return grid.findMapping(place, position);
    }

    const SmoothedGrid& grid;
    const Vector place;
};

SmoothedGrid::SmoothedGrid(const SmoothedFaces& faces, int face, int thread)
    : Tessellation(faces.segment, face),
      faces(faces),
      grid(faces.control.getGrid(face)),
      channels(faces.layouts.size()) {
    if (faces.surface.isAborted()) return;
    places = grid.getPlaces();
    Ends<std::vector<LimitPoint>> limits;
    // End 0 goes first: its triangles serve both ends, and the turns at end 1 need its limit
    // points.
    for (int end = 0; end < segment.endCount(); end++) {
        const SubdivPatch patch = faces.getPatch(face, end);
        limits[end] = patch.subdivide();
        points[end] = getPoints(limits[end]);
        normals[end].reserve(places.size());
        for (const LimitPoint& p : limits[end])
            normals[end].push_back(Vector(unitNormal(p)) * segment.outside());
        grid.conformEdges(normals[end], patch.getFrameLevels());
        if (end == 0) triangles = grid.getWeldedTriangles(patch.sideLevels);
        if (end == 1 && faces.surface.params.displacesByVectors())
            turns = mapTangents(patch, limits[0], limits[1]);
    }
    if (faces.surface.params.displaces()) displace(thread);
}

// With rims the texture is read at the owning face's point, while the mapping still starts from
// this grid's place. So the grids on both sides of a rim ask for the same mesh point.
Offset SmoothedGrid::getOffset(int thread, const Vector& place, const Vector& normal) const {
    const MeshPoint point = toMesh(place);
    Mapping mapping(*this, place);
    return faces.surface.displacer.displace(thread, faces.rims ? faces.rims->toOwner(point) : point, normal,
                                            mapping);
}

// Displaces all vertices. A triangle is left out when one of its corners lies below the water level.
void SmoothedGrid::displace(int thread) {
    originalPoints = points;
    std::vector<bool> clipBits(places.size());
    for (size_t v = 0; v < places.size(); v++) {
        // One lookup, with the start's normal, serves both ends, so the displacement travels with
        // the surface. It is then laid along each end's own normal.
        Offset offset = getOffset(thread, places[v], normalize0(normals[0][v]));
        clipBits[v] = offset.height < faces.surface.params.waterLevel;
        for (int end = 0; end < segment.endCount(); end++) {
            // The turn can stretch, as mapTangents carries lengths over too, so a lateral offset
            // within reach at the start may exceed it here. This overwrites offset, so end 0 must
            // have used it before.
            if (end == 1 && !turns.empty())
                offset = faces.surface.displacer.keepInReach({turns[v] * offset.lateral, offset.height});
            points[end][v] += offset.along(normalize0(normals[end][v]));
        }
    }
    // The clipped vertices stay in the arrays, so the indices of the remaining triangles hold.
    std::erase_if(triangles, [&](const std::array<int, 3>& t) {
        return clipBits[t[0]] || clipBits[t[1]] || clipBits[t[2]];
    });
}

Vector SmoothedGrid::getShadingNormal(TrianglePoint at, const Viewer& viewer) const {
    if (faces.surface.params.hasTexture()) return getDisplacedNormal(at, viewer);
    return segment.blend(viewer.time, [&](int end) {
        return interpolate(atCorners(normals[end], triangles[at.triangle]), at.weights);
    });
}

// The normal from differences of the displacement over a thousandth of the face: far finer than the
// triangles.
Vector SmoothedGrid::getDisplacedNormal(TrianglePoint at, const Viewer& viewer) const {
    constexpr float step = 0.001f;
    const std::array<int, 3>& corners = triangles[at.triangle];
    const auto normalAt = [&](int end) {
        return normalize0(interpolate(atCorners(normals[end], corners), at.weights));
    };
    const Vector place = getPlace(at), startNormal = normalAt(0);

    Offset slopes[2]; // along u and v
    for (int axis = 0; axis < 2; axis++) {
        const float own = place[1 + axis], other = place[2 - axis];
        // Keeps both samples on the face: u and v run to 1 on a quad, but u + v may not pass 1 on
        // a triangle. At own = 0 the samples lie at 0 and 0.001, and the division below uses that
        // real distance.
        const float low = std::max(own - step, 0.0f), high = std::min(own + step, grid.quad ? 1 : 1 - other);
        const auto offsetAt = [&](float t) {
            return getOffset(viewer.thread, axis ? placeAt(other, t) : placeAt(t, other), startNormal);
        };
        // At the tip of a triangle, where other is 1, there is no room along this axis and the
        // slope stays zero.
        if (high - low > step / 100)
            slopes[axis] = (offsetAt(high) + offsetAt(low) * -1) * (1 / (high - low));
    }

    const auto [q0, q1, q2] = atCorners(places, corners);
    const Vector d1 = q1 - q0, d2 = q2 - q0;
    // Inverts the step from corner differences to u and v, held in y and z. If d1 is 0.5 along u
    // and d2 is 0.5 along v, perArea is 4 and the tangent along u is e1 * 4 * 0.5 = 2 * e1, as e1
    // spans half of u.
    const float perArea = 1 / (d1.y * d2.z - d1.z * d2.y);
    return segment.blend(viewer.time, [&](int end) {
        const auto [p0, p1, p2] = atCorners(originalPoints[end], corners);
        const Vector n = normalAt(end), e1 = (p1 - p0) * perArea, e2 = (p2 - p0) * perArea;
        const auto tangent = [&](const Vector& flat, Offset slope) {
            // The slopes were read at the start, so their lateral part has to be turned for the
            // end; the first corner's turn stands for the whole triangle.
            if (end == 1 && !turns.empty()) slope.lateral = turns[corners[0]] * slope.lateral;
            // Turning the flat triangle's tangent into the plane across n keeps facets out of the
            // shading: with zero slopes the result is the direction of n itself.
            return projectToTangentPlane(flat, n) + slope.along(n);
        };
        const Vector alongU = tangent(e1 * d2.z - e2 * d1.z, slopes[0]),
                     alongV = tangent(e2 * d1.y - e1 * d2.y, slopes[1]);
        return normalize0(cross(alongU, alongV)) * segment.outside();
    });
}

// Returns null when the channel is not smoothed at all, and a channel without uvws when the face
// has no area in it; callers tell the two apart. The first caller computes it while others wait in
// call_once. A position of -1 becomes a huge size_t and is turned down too.
const SmoothedGrid::Channel* SmoothedGrid::prepareChannel(int position) const {
    if (size_t(position) >= channels.size() || !faces.layouts[position]) return nullptr;
    Channel& channel = channels[position];
    std::call_once(channel.made, [&] {
        const ControlMesh::MapLayout& layout = *faces.layouts[position];
        if (!faces.control.hasMapArea(face, layout)) return;
        const Vector* mapVertices = segment.mesh().getMapVertices(position);
        const SubdivPatch patch = faces.control.getPatch(
            face, [=](int, int v) { return TracePoint(mapVertices[v]); }, &layout);
        const std::vector<LimitPoint> mapped = patch.subdivide();
        // Both patches use the channel's layout, so their points and tangents correspond one to
        // one, and the axes lead from uvw to the scene.
        channel.axes = mapTangents(patch, mapped, faces.getPatch(face, 0, &layout).subdivide());
        channel.uvws = getPoints(mapped);
        grid.conformEdges(channel.uvws, patch.sideLevels);
    });
    return &channel;
}

// Has three answers: nothing when the channel is not smoothed, a default Transform where the face
// has no area in it, and otherwise one built on the inverse of the axes, since they run from uvw
// to the scene and the mapping goes the other way.
std::optional<Transform> SmoothedGrid::findMapping(const Vector& place, int channelPosition) const {
    const Channel* channel = prepareChannel(channelPosition);
    if (!channel) return {};
    if (channel->uvws.empty()) return Transform();
    return Transform(inverse0(grid.interpolateAt(channel->axes, place)),
                     grid.interpolateAt(channel->uvws, place));
}

const std::vector<Vector>* SmoothedGrid::findMapVertices(int channelPosition) const {
    const Channel* channel = prepareChannel(channelPosition);
    return channel && !channel->uvws.empty() ? &channel->uvws : nullptr;
}

// Counts all channels, made or not: the resource manager has to be told the same number when the grid is
// deleted.
int64_t SmoothedGrid::getMemUsage() const {
    // With 2 channels and 100 places this counts 200 vectors and 200 matrices even before a
    // channel is made.
    size_t bytes =
        turns.size() * sizeof(Matrix) + channels.size() * places.size() * (sizeof(Vector) + sizeof(Matrix));
    for (int end = 0; end < 2; end++)
        bytes += (normals[end].size() + originalPoints[end].size()) * sizeof(Vector);
    return Tessellation::getMemUsage() + int64_t(bytes);
}

class SmoothedFace final : public SurfacePart {
public:
    SmoothedFace(const SmoothedFaces& faces, int face) : faces(faces), face(face) {}

    std::unique_ptr<Tessellation> tessellate(int thread) const override {
        return std::make_unique<SmoothedGrid>(faces, face, thread);
    }
    float estimateTriangles() const override { return float(faces.control.getGrid(face).triangleCount()); }
    int64_t getMemUsage() const override { return sizeof *this; }

private:
    const SmoothedFaces& faces;
    const int face;
};

std::unique_ptr<SurfacePart> SmoothedFaces::getPart(int face, int) const {
    return std::make_unique<SmoothedFace>(*this, face);
}

} // namespace

std::unique_ptr<FaceSet> SmoothedSurface::makeFaces() {
    auto made = std::make_unique<SmoothedFaces>(*this, smoothing);
    // The exchange sets the flag while testing it, so making the faces again does not repeat the
    // warnings.
    if (!std::exchange(warned, true)) warnAbout(made->control);
    return made;
}

void SmoothedSurface::warnAbout(const ControlMesh& control) const {
    ProgressCallback* progress = getSequence().progress;
    if (!progress) return;
    if (control.duplicateCount)
        progress->WarningMsg("Some faces of %s were removed because they were duplicates of other faces.",
                             name);
    const bool welded = params.keepContinuity; // welding leaves some faces around a pole without area
    if (control.degenerateCount && !welded)
        progress->WarningMsg("Some faces of %s were removed because they had zero area.", name);
    if (smoothing.classic && control.hasTriangles())
        progress->WarningMsg("%s contains non-quadrangular faces. Switching to hybrid subdivision scheme.",
                             name);
}

} // namespace KUtils
