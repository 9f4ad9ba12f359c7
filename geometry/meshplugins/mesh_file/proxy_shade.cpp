/*
 * Works out texture coordinates, face info, user attributes, positions, normals and velocity for a
 * hit on a placed mesh file. Queries that need the voxel build a HitVoxel from the context and
 * read it by faceIndex and bary. User attributes are the one thing kept between calls: they are
 * merged once per voxel behind a shared mutex and numbered in a table common to all instances. For
 * object points and for smooth and geometric normals, a segment at rest uses the world values in
 * the context, and a moving one goes back to the voxel.
 */
#include "geometry/meshplugins/mesh_file/proxy_shade.h"

#include "geometry/meshplugins/mesh_file/proxy_instance.h"

#include <kelo/renderer.h>
#include <kelo/sequence.h>

namespace KUtils {

namespace {

using HitVoxel = MeshFileInstance::HitVoxel;

// A corner whose u lies beyond has no place on the texture.
constexpr float unmapped = 1e29f;

// The way in the world on which u or v grows by 1, for a face whose uvs do not span a plane: along an edge on
// which it changes.
Vector alongAnEdge(const Vector& e1, double change1, const Vector& e2, double change2) {
    // A change of 1e-6 or less counts as none, which keeps the divisor away from zero. If neither
    // edge changes the coordinate, the result is a zero vector.
    if (std::abs(change1) > 1e-6) return e1 / float(change1);
    return std::abs(change2) > 1e-6 ? e2 / float(change2) : Vector();
}

// The matrix that takes a way in the world to the changes of u and v, and to its part along the normal.
Matrix worldToUVW(const CornerValues& t, const Vector& e1, const Vector& e2) {
    // Solves e1 = du1 * dPdu + dv1 * dPdv, and the same for e2. With uvs (0,0), (1,0), (0,1) and
    // edges (2,0,0), (0,4,0), det is 1, the ways are the edges themselves, and the inverse has
    // 0.5, 0.25 and 1 on its diagonal.
    const double du1 = double(t[1].x) - t[0].x, dv1 = double(t[1].y) - t[0].y;
    const double du2 = double(t[2].x) - t[0].x, dv2 = double(t[2].y) - t[0].y;
    const double det = du1 * dv2 - du2 * dv1;
    const bool spans = std::abs(det) >= 1e-12;
    const Vector dPdu = spans ? e1 * float(dv2 / det) - e2 * float(dv1 / det) : alongAnEdge(e1, du1, e2, du2);
    const Vector dPdv = spans ? e2 * float(du1 / det) - e1 * float(du2 / det) : alongAnEdge(e1, dv1, e2, dv2);
    // Both ways are zero when all corners share one uv, so the inverse has to accept a singular
    // matrix.
    return inverse0({dPdu, dPdv, normalize0(cross(dPdu, dPdv))});
}

} // namespace

MeshFileShadeData::MeshFileShadeData(MeshFileInstance& placed) : WithInterfaces(placed), placed(placed) {}

int MeshFileShadeData::getObjectID(KeloContext& ctx) {
    // An objectID of 0 on the node counts as not set.
    if (instance.objectID) return instance.objectID;
    return int(BlockReader(HitVoxel(placed, ctx)->getBytes(objectIDChannel)).takeWord());
}

Transform MeshFileShadeData::getUVWTransform(KeloContext& ctx, int channel) {
    const HitVoxel voxel(placed, ctx);
    // A point map leads from object space to uvw, so the world has to be taken back to object
    // space first. It goes before the corners.
    if (const Transform* map = voxel->getPointMap(channel, ctx.faceIndex))
        return {map->m * instance.inverseTransforms[0].m,
                *map * voxel->getSurfacePoint(ctx.faceIndex, ctx.bary)};
    const std::optional<CornerValues> corners = voxel->getMapCorners(channel, ctx.faceIndex);
    if (!corners) return Transform::identity();
    Vector uvw = corners->at(ctx.bary);
    // Only z is reset; the matrix is built from x and y of the corners, so z has no part in it.
    if (!std::isfinite(uvw.z)) uvw.z = 0;
    return {worldToUVW(*corners, ctx.edge1, ctx.edge2), uvw};
}

Vector MeshFileShadeData::getUVW(KeloContext& ctx, int channel) {
    const HitVoxel voxel(placed, ctx);
    if (const Transform* map = voxel->getPointMap(channel, ctx.faceIndex))
        return *map * voxel->getSurfacePoint(ctx.faceIndex, ctx.bary);
    // Corners without a place are left out and the rest is not scaled up: weights 0.5, 0.25, 0.25
    // with only the second corner mapped, at (1,1,1), give 0.25 in each coordinate.
    Vector uvw;
    if (const std::optional<CornerValues> corners = voxel->getMapCorners(channel, ctx.faceIndex))
        for (size_t k = 0; k < 3; k++)
            if ((*corners)[k].x < unmapped) uvw += (*corners)[k] * ctx.bary[k];
    return uvw;
}

double MeshFileShadeData::getLastVertexWeight(KeloContext& ctx, int channel) {
    const HitVoxel voxel(placed, ctx);
    const std::optional<CornerValues> corners = voxel->getMapCorners(channel, ctx.faceIndex);
    // No map at all counts as wholly unmapped, a point map as wholly mapped.
    if (!corners) return voxel->getPointMap(channel, ctx.faceIndex) ? 0 : 1;
    double weight = 0;
    for (size_t k = 0; k < 3; k++)
        if ((*corners)[k].x > unmapped) weight += ctx.bary[k];
    return weight;
}

int MeshFileShadeData::getMaterialID(KeloContext& ctx) {
    return HitVoxel(placed, ctx)->getFaceInfo(ctx.faceIndex).materialID;
}
int MeshFileShadeData::getFaceValue(KeloContext& ctx) {
    return int(HitVoxel(placed, ctx)->getFaceInfo(ctx.faceIndex).value);
}
int MeshFileShadeData::getEdgeMask(KeloContext& ctx) {
    return HitVoxel(placed, ctx)->getFaceInfo(ctx.faceIndex).getEdgeMask();
}

MeshFileShadeData::UserAttributeSet::UserAttributeSet(UserAttributes all) : attributes(std::move(all)) {
    static std::mutex mutex;
    static std::map<UserAttributes, int> numbers{{UserAttributes(), 0}};
    std::lock_guard lock(mutex);
    // The size is taken before the insertion, and emplace keeps an entry that exists. The empty
    // set is 0, the first other set 1, and a repeated set gets its old number back.
    number = numbers.emplace(attributes, int(numbers.size())).first->second;
}

const MeshFileShadeData::UserAttributeSet& MeshFileShadeData::getUserAttributes(const KeloContext& ctx) {
    {
        std::shared_lock lock(mutex);
        const auto known = attributeSets.find(ctx.voxelIndex);
        if (known != attributeSets.end()) return known->second;
    }
    // Built without the lock, since reading the voxel may take long. The node's attributes come
    // first, and the voxel only adds those missing.
    UserAttributes all = instance.getUserAttributes();
    all.addMissing(UserAttributes(HitVoxel(placed, ctx)->getText(userAttributesChannel)));
    std::lock_guard lock(mutex);
    // Another thread may have stored the same voxel meanwhile; its entry then stays. References
    // into a std::map survive later insertions, so the result holds until forgetAttributes.
    return attributeSets.emplace(ctx.voxelIndex, std::move(all)).first->second;
}

const char* MeshFileShadeData::getUserAttribute(KeloContext& ctx, const char* name) {
    return getUserAttributes(ctx).attributes.find(name);
}
int MeshFileShadeData::getUserAttributeSetID(KeloContext& ctx) { return getUserAttributes(ctx).number; }

MeshFileShadeInstance::MeshFileShadeInstance(MeshFileInstance& placed, Segment segment)
    : BaseShadeInstance(placed, segment), placed(placed) {}

Vector MeshFileShadeInstance::getObjectPoint(KeloContext& ctx) {
    if (!segment.moving) return Vector(instance.inverseTransforms[0] * ctx.hitPoint);
    return HitVoxel(placed, ctx)->getSurfacePoint(ctx.faceIndex, ctx.bary);
}

Vector MeshFileShadeInstance::getVelocity(KeloContext& ctx) {
    const HitVoxel voxel(placed, ctx);
    const Vector velocity = voxel->getSurfaceVelocity(ctx.faceIndex, ctx.bary) * placed.proxy.playbackSpeed;
    const KeloFrameData& frame = *ctx.renderer->getFrameData();
    const double interval = frame.frameEnd - frame.frameStart;
    const auto k = size_t(segment.index);
    // With several samples, segment.index must leave room for k + 1. A step of 0 means that only
    // the mesh's own velocity counts.
    const double step = instance.getSampleCount() > 1 ? instance.times[k + 1] - instance.times[k] : 0;
    if (step == 0) return instance.transforms[k].m * (velocity * float(interval));
    const Vector p = voxel->getSurfacePoint(ctx.faceIndex, ctx.bary);
    // The point's way over the segment joins the node's motion and the mesh's own, then is
    // stretched to the whole interval: a step of 0.25 in an interval of 1 multiplies it by 4.
    const TracePoint way =
        instance.transforms[k + 1] * (p + velocity * float(step)) - instance.transforms[k] * p;
    return Vector(way * (interval / step));
}

Vector MeshFileShadeInstance::getWorldPosition(KeloContext& ctx, int firstSample) {
    return firstSample && !segment.moving ? Vector(ctx.hitPoint)
                                          : BaseShadeInstance::getWorldPosition(ctx, firstSample);
}

Vector MeshFileShadeInstance::fromWorld(const Vector& normal, int firstSample) const {
    return firstSample ? normal
                       : normalize0(instance.baseTransform.m * (instance.inverseTransforms[0].m * normal));
}

Vector MeshFileShadeInstance::fromVoxel(const KeloContext& ctx, const Vector& normal, int firstSample) const {
    // The voxel's normals know nothing of the side the ray came from, so the flip noted in the
    // context is applied here.
    return placeNormal(ctx.normalFlipped ? -normal : normal, firstSample);
}

Vector MeshFileShadeInstance::getWorldNormal(KeloContext& ctx, int firstSample) {
    return fromWorld(ctx.normal, firstSample);
}

Vector MeshFileShadeInstance::getSmoothNormal(KeloContext& ctx, int firstSample) {
    if (!segment.moving) return fromWorld(ctx.surfaceNormal, firstSample);
    return fromVoxel(ctx, HitVoxel(placed, ctx)->getObjectShadingNormal(ctx.faceIndex, ctx.bary),
                     firstSample);
}

Vector MeshFileShadeInstance::getGeometricNormal(KeloContext& ctx, int firstSample) {
    if (!segment.moving) return fromWorld(ctx.geomNormal, firstSample);
    return fromVoxel(ctx, HitVoxel(placed, ctx)->getObjectGeomNormal(ctx.faceIndex), firstSample);
}

} // namespace KUtils
