/*
 * Reads the displacement texture at points of a mesh and turns it into offsets in the world, each
 * a sideways vector and a height along the smooth normal. Texture lookups go through visit, which
 * lets the mesh set up a shading context as for a camera ray and then runs a small function on it.
 * The displace methods clamp the value to the range in the parameters and shorten offsets by
 * vectors to the reach found on construction, which bounding boxes count on.
 */
#include "geometry/subdiv/surface/displacer.h"

#include <kelo/sequence.h>

namespace KUtils {

namespace {

// Lets a plain function run where the mesh expects a shader. It keeps only a reference, so the
// function has to live as long as the call.
template<class Look> class DisplacementMeshShader final : public Shadeable {
public:
    explicit DisplacementMeshShader(const Look& look) : look(look) {}
    void shade(KeloContext& ctx) override { look(ctx); }

private:
    const Look& look;
};

// The longest way that a point can be displaced. Vectors grow with the node's scale, and become longer when
// they are split into a part along the smooth normal and one beside it.
float findReach(const MeshSegment& segment, const DisplacementParams& params) {
    // The scale starts at 1 because heights ignore the node's scale, so shrinking the node must
    // not shrink the reach. A range of -1 to 3 along z gives 3; by vectors, in a node scaled by 4,
    // it gives 2 * 3 * 4 = 24.
    float sum = 0, scale = 1;
    for (int i = 0; i < 3; i++) sum += std::max(std::abs(params.minimum[i]), std::abs(params.maximum[i]));
    if (!params.displacesByVectors()) return sum;
    for (int end = 0; end < segment.endCount(); end++)
        for (const Vector& axis : segment.transform(end).m.f) scale = std::max(scale, axis.length());
    return 2 * sum * scale;
}

Matrix withUnitAxes(const Matrix& m) { return {normalize0(m.f[0]), normalize0(m.f[1]), normalize0(m.f[2])}; }

Matrix triangleFrame(const Vector* points, const int* vertex) {
    const Vector e1 = points[vertex[1]] - points[vertex[0]], e2 = points[vertex[2]] - points[vertex[0]];
    return {e1, e2, normalize0(cross(e1, e2))};
}

std::vector<Matrix> findDeformations(MeshInfo& mesh, const Vector* restPositions) {
    std::vector<Matrix> sums(size_t(mesh.getNumVertices()));
    std::vector<float> counts(sums.size());
    for (int face = 0; face < mesh.getNumFaces(); face++) {
        const int* vertex = mesh.getFaces() + 3 * face;
        const Matrix rest = triangleFrame(restPositions, vertex);
        // A rest triangle without area has a determinant of zero and no inverse. NaN and infinity
        // are refused here too.
        if (!std::isnormal(determinant(rest))) continue;
        // Leads from the edges at rest to the present ones. Unit axes drop the stretching, so a
        // deformation turns displacements but does not lengthen them.
        const Matrix turn = withUnitAxes(triangleFrame(mesh.getVertices(), vertex) * inverse(rest));
        for (int k = 0; k < 3; k++) {
            sums[vertex[k]] += turn;
            counts[vertex[k]]++;
        }
    }
    for (size_t v = 0; v < sums.size(); v++)
        sums[v] = counts[v] > 0 ? sums[v] * (1 / counts[v]) : Matrix::identity();
    return sums;
}

} // namespace

ScratchContext::ScratchContext(KeloRenderer& owner, int thread) {
    // Threads that are no render threads share one index. Without threadData each of them uses a spare pool
    // of its own.
    threadData = thread < owner.getNumThreads() ? owner.getThreadData(thread) : nullptr;
    renderer = &owner;
    threadIndex = thread;
}

Displacer::Displacer(const MeshSegment& segment, const DisplacementParams& params, KeloRenderer& renderer,
                     const char* name)
    : params(params),
      segment(segment),
      renderer(renderer),
      name(name),
      reach(findReach(segment, params)),
      shadeData(segment.instance, segment.segment),
      shadeInstance(segment.instance, segment.segment) {}

// An orthographic camera shows everything as large as it would be in the plane of focus.
double Displacer::getViewDistance(const Vector& p) const {
    constexpr int defaultCamera = 0, orthogonalCamera = 7;
    const KeloFrameData& frame = *renderer.getFrameData();
    const int type = renderer.getSequenceData()->camera.type;
    if (type == orthogonalCamera || (type == defaultCamera && frame.projType && frame.infiniteProj))
        return frame.focal_dist > 0 ? frame.focal_dist : 1;
    return (frame.camToWorld.offs - p).length();
}

float Displacer::getEdgeSegmentCount(const Vector& p, const Vector& q) const {
    double size = (TracePoint(p) - q).length();
    if (params.viewDependent) {
        const KeloFrameData& frame = *renderer.getFrameData();
        // The nearer end decides, so swapping p and q changes nothing and two triangles get the
        // same count for the edge they share.
        const double distance = std::min(getViewDistance(p), getViewDistance(q));
        if (distance < 1e-12) return 1;
        // Gives the size in pixels. With a pixelAngle of 1, an edge of length 1 at distance 10 in
        // an image 1000 wide covers 100 pixels, which makes 25 segments for an edgeLength of 4.
        size *= (params.imageWidth ? params.imageWidth : frame.imgWidth) / (distance * frame.pixelAngle);
    }
    const auto count = float(size / params.edgeLength);
    // The limit of 1 is applied last, so it holds even where maxSubdivs is lower.
    return std::isfinite(count) ? std::max(std::min(count, float(params.maxSubdivs)), 1.0f) : 1;
}

float Displacer::getPixelWidth(const Vector& p) const {
    const KeloFrameData& frame = *renderer.getFrameData();
    // Uses the frame's own width: imageWidth changes only the subdivision, not the filtering.
    return float(getViewDistance(p)) * frame.pixelAngle / float(std::max(frame.imgWidth, 1));
}

// Sets the filter width for the texture to one pixel in the surface's plane, counter-clockwise around the
// normal: the camera's axes, turned the shortest way into that plane. Seen from behind there is no shortest
// way.
void Displacer::setFootprint(KeloContext& ctx) const {
    const auto [right, up, back] = withUnitAxes(renderer.getFrameData()->camToWorld.m).f;
    const Vector& n = ctx.surfaceNormal;
    const float nearness = 1 + dot(back, n);
    // Applies to right the rotation that takes back to n. With right (1, 0, 0), back (0, 0, 1) and
    // n (1, 0, 0), nearness is 1 and the result is (0, 0, -1), which lies in the surface's plane.
    // Near zero the division would blow up; right is then almost in the plane already.
    const Vector turned = nearness > 1e-4f ? right - (back + n) * (dot(right, n) / nearness) : right;
    ctx.dPdx = turned * getPixelWidth(Vector(ctx.hitPoint));
    ctx.dPdy = cross(n, ctx.dPdx);
}

template<class Look>
void Displacer::visit(int thread, float time, MeshPoint point, const Vector& normal, KeloShadeData& mapping,
                      const Look& look) const {
    const auto filtered = [&](KeloContext& ctx) {
        // Needs the normal and hit point of the context, so it cannot run earlier, and look needs
        // the filter width when it reads the texture.
        setFootprint(ctx);
        look(ctx);
    };
    DisplacementMeshShader shader(filtered);
    ScratchContext ctx(renderer, thread);
    const float* weights = &point.weights.x;
    // The transforms passed on below are those of the segment's start, so the position at the
    // wanted time is worked out here and handed over.
    const TracePoint place = segment.blend(time, [&](int end) {
        return segment.transform(end) * segment.mesh(end).getInterpolatedPoint(point.face, weights);
    });
    segment.mesh().shadePoint(ctx, point.face, weights, 1, rayEvaluation | rayCamera, time,
                              segment.transform(0), segment.normalMatrix(0), &shader, &mapping,
                              &shadeInstance, &normal, &place);
}

// The directions in the object's space in which u, v and w grow; zero without a mapping.
Matrix Displacer::getMapAxes(KeloContext& ctx, int end) const {
    if (segment.mesh(end).findMapChannel(params.mapChannel) < 0) return {};
    const Matrix toUVW =
        queryInterface<MappedSurface>(ctx.shadeData)->getUVWTransform(ctx, params.mapChannel).m;
    return withUnitAxes(segment.worldToObject(end) * inverse0(toUVW));
}

Matrix Displacer::getDeformation(KeloContext& ctx) const {
    if (!params.restPositions) return Matrix::identity();
    // The first thread that needs the table builds it while the others wait; from then on it is
    // read without a lock. A warning also comes only once.
    std::call_once(deformationsMade, [&] {
        const Vector* points = nullptr;
        int count = 0;
        params.restPositions->getRestPositions(ctx, points, count);
        // The mesh's vertex indices are used on these points, so the counts have to agree.
        if (points && count == segment.mesh().getNumVertices())
            deformations = findDeformations(segment.mesh(), points);
        else if (ProgressCallback* progress = renderer.getSequenceData()->progress)
            progress->WarningMsg("No rest position information for mesh \"%s\"; can't displace deformations",
                                 name);
    });
    if (deformations.empty()) return Matrix::identity();
    const int* vertex = segment.mesh().getFaces() + 3 * ctx.faceIndex;
    // Blending shortens axes that point different ways: the mean of two at right angles has a
    // length of about 0.71.
    return withUnitAxes(
        interpolate(atCorners(deformations, {vertex[0], vertex[1], vertex[2]}), Vector(ctx.bary)));
}

// Shortens an offset that goes beyond the reach. Boxes are made for that reach, so rays would miss what lies
// further out.
Offset Displacer::keepInReach(const Offset& offset) const {
    const float way = offset.lateral.length() + std::abs(offset.height);
    // With a reach of 2, a way of 4 is halved in both parts, which keeps its direction. NaN fails
    // this test and, like infinity, ends as no offset.
    if (way <= reach) return offset;
    return std::isfinite(way) ? offset * (reach / way) : Offset();
}

Vector Displacer::readTexture(int thread, MeshPoint point) const {
    Vector d;
    // Returns the texture's value without amount, shift or clamping, since addToRange applies the
    // first two and the range is not known yet.
    visit(thread, segment.times[0], point, segment.getNormal(0, point), shadeData,
          [&](KeloContext& ctx) { d = params.getDisplacement(ctx); });
    return d;
}

Offset Displacer::displace(int thread, int end, MeshPoint point) const {
    if (!params.hasTexture()) return {{}, params.shift};
    Vector d;
    Matrix axes;
    const bool byTangents = params.displacesByVectors() && params.vectorMode != objectSpaceMode;
    visit(thread, segment.times[end], point, segment.getNormal(end, point), shadeData, [&](KeloContext& ctx) {
        d = params.finish(params.getDisplacement(ctx));
        // Fetched inside the call, as the context is gone once visit returns.
        if (byTangents) axes = getMapAxes(ctx, end);
    });
    if (!params.displacesByVectors()) return {{}, d.z};

    const Vector faceNormal = segment.mesh(end).getGeometricNormal(point.face);
    if (byTangents) {
        // Without a usable mapping there are no sideways directions, and only the height is left.
        if (axes.f[2] == Vector()) return {{}, d.z};
        if (dot(axes.f[2], faceNormal) < 0) axes.f[2] = -axes.f[2]; // the map is mirrored
        d = axes * d;
    }
    // The part along the smooth normal is a height, which no scale of the node changes.
    const Vector n = normalize0(segment.mesh(end).getInterpolatedNormal(point.face, &point.weights.x));
    // Chosen so that the remainder lies in the plane of the face. With n (0.6, 0, 0.8), a face
    // normal of (0, 0, 1) and d (0, 0, 1), the height is 1.25 and the remainder (-0.75, 0, 0). If
    // n lies in that plane the division is not finite, and keepInReach drops the offset.
    const float height = dot(d, faceNormal) / dot(n, faceNormal);
    return keepInReach({segment.transform(end).m * (d - n * height), height});
}

Offset Displacer::displace(int thread, MeshPoint point, const Vector& normal, KeloShadeData& mapping) const {
    if (!params.hasTexture()) return {{}, params.shift};
    const Matrix& toWorld = segment.transform(0).m;
    Vector d, sideways;
    visit(thread, segment.times[0], point, normal, mapping, [&](KeloContext& ctx) {
        d = params.finish(params.getDisplacement(ctx));
        if (!params.displacesByVectors()) return;
        if (params.vectorMode == objectSpaceMode) {
            // The whole vector moves to sideways and d becomes zero, so that its z is not added a
            // second time as a height below.
            sideways = getDeformation(ctx) * std::exchange(d, {});
        } else {
            // The second axis is made perpendicular to the normal and u, whatever the direction of
            // v. Here d.z stays a height along the normal, untouched by the node's scale.
            const Vector t = getMapAxes(ctx, 0).f[0], s = normalize0(cross(normal * toWorld, t));
            sideways = t * d.x + s * d.y;
        }
    });
    if (!params.displacesByVectors()) return {{}, d.z};
    const Vector way = toWorld * sideways;
    // Splits the vector at the normal, which must have unit length. With normal (0, 0, 1), way (3,
    // 0, 2) and d.z 1, the lateral part is (3, 0, 0) and the height 3.
    return keepInReach({way - normal * dot(way, normal), dot(way, normal) + d.z});
}

Vector Displacer::evalDisplacementNormal(int thread, MeshPoint point, float time) const {
    Vector normal = segment.blend(time, [&](int end) { return segment.getNormal(end, point); });
    if (!params.hasTexture()) return normal;
    // Passes a copy of the normal, because the function assigns to normal while visit still holds
    // a reference to its argument.
    visit(thread, time, point, Vector(normal), shadeData, [&](KeloContext& ctx) {
        const Vector bump = params.colorTexture ? getAutoBump(ctx, params.colorTexture, bumpFrameNormal, 1)
                                                : getAutoBump(ctx, params.floatTexture, bumpFrameNormal, 1);
        // Only the amount scales the slope; a constant shift does not tilt the surface.
        const Vector bent = ctx.surfaceNormal - cross(ctx.surfaceNormal, bump * params.amount);
        // A sum of zero length or with NaN has no direction, so the smooth normal stays.
        if (std::isnormal(bent.length())) normal = normalize0(bent);
    });
    return normal;
}

} // namespace KUtils
