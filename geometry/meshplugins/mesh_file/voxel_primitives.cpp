/*
 * Finds and describes ray hits on the voxels of a mesh file, loading a voxel when its box is
 * opened. The whole mesh's box is merged from the voxel boxes; its expand makes the voxel
 * primitives, whose own expand loads the voxel, prepares its trees and enters a tree primitive in
 * the raycaster. That last one takes the ray into the file's space to intersect it, and later
 * works out position and normals in the world. Collapse undoes these steps in reverse, and both
 * directions return the bytes concerned so that memory can be accounted for.
 */
#include "geometry/meshplugins/mesh_file/voxel_primitives.h"

namespace KUtils {

namespace {

template<class Box> constexpr bool moves = std::is_same_v<Box, MovingBox>;
template<class Box> constexpr VoxelMotion motionOf = moves<Box> ? VoxelMotion::moving : VoxelMotion::still;

// A moving box spans one segment, from the placement at its start to the next one, so segment + 1
// must still be a valid sample. Still boxes use segment 0 alone.
template<class Box> Box placeVoxel(const VoxelSource& source, int index, int segment) {
    const BaseInstance& instance = source.instance;
    const TraceTransform* placement = &instance.transforms[size_t(segment)];
    if constexpr (moves<Box>)
        return placeBox(source.mesh.getVoxelBBox(index), placement[0], placement[1],
                        instance.getSampleFraction(segment), instance.getSampleFraction(segment + 1));
    else
        return placeBox(source.mesh.getVoxelBBox(index), placement[0]);
}

// How much of their velocity the vertices have moved at a ray's time. When the file plays backwards they
// begin at the velocity's end.
float voxelTimeAt(const VoxelSource& source, float rayTime) {
    constexpr float beforeOne = 0x1.fffffep-1f;
    const float time = source.velocityScale * rayTime;
    // Backwards, a scale of -1 and ray time 0.25 give -0.25 + 1 = 0.75. Ray time 0 would give
    // exactly 1, which is held at the largest float below one.
    return source.velocityScale < 0 ? std::min(time + 1, beforeOne) : time;
}

// Where the hit face is at the ray's time; nothing for a disk.
std::optional<WorldTriangle> placeFace(const VoxelSource& source, Segment segment, const MeshVoxel& voxel,
                                       const RayQuery& ray) {
    std::optional<CornerValues> p = voxel.getCorners(vertexChannel, faceChannel, ray.hitFaceIndex);
    if (!p) return std::nullopt;
    const std::vector<TraceTransform>& placements = source.instance.transforms;
    if (!segment.moving) return WorldTriangle::place(placements[0], (*p)[0], (*p)[1], (*p)[2]);
    // Velocities are looked up through the vertex faces, one for each vertex. The time must come
    // from voxelTimeAt, as it does in intersect, or the described triangle would lie elsewhere
    // than the one that was hit.
    if (const std::optional<CornerValues> v =
            voxel.getCorners(velocityChannel, faceChannel, ray.hitFaceIndex))
        for (size_t c = 0; c < 3; c++) (*p)[c] += (*v)[c] * voxelTimeAt(source, ray.time);
    return WorldTriangle::place(source.instance.getTransformAt(segment, ray.time), (*p)[0], (*p)[1], (*p)[2]);
}

} // namespace

template<class Box> int MeshTreePrimitive<Box>::intersect(RayQuery& ray) {
    const MeshVoxelPrimitive<Box>& own = holder();
    const BaseInstance& instance = own.source.instance;
    // Faces get their id from the voxel's primitive, whose own id stays the same when it is unloaded and
    // loaded again.
    const auto query = [&](RayQuery& local) {
        // Inside the voxel, time means the share of the velocity travelled, while the placement
        // and the segment's bounds go by the ray's own time. Only the local ray is changed.
        if (moves<Box>) local.time = voxelTimeAt(own.source, ray.time);
        return own.voxel->intersectRay(local, motionOf<Box>, own.id);
    };
    if constexpr (moves<Box>) {
        // A moving voxel has a primitive for each segment, and one whose time span doesn't hold
        // the ray must not answer. Written this way round, the test also turns away a time that is
        // not a number.
        if (!(ray.time >= own.bounds.t0 && ray.time <= own.bounds.t1)) return 0;
        const TraceTransform now = instance.getTransformAt(own.segment, ray.time);
        // A placement that flattens the mesh, say with a scale of 0, has no inverse, so it gives
        // no hit.
        return determinant(now.m) != 0 && this->intersectIn(inverse(now), ray, query);
    } else {
        return this->intersectIn(instance.inverseTransforms[0], ray, query);
    }
}

template<class Box>
void MeshTreePrimitive<Box>::setIntersectionData(const RayQuery& ray, IntersectionData& hit) {
    TreePrimitive<Box>::setIntersectionData(ray, hit);
    const MeshVoxelPrimitive<Box>& own = holder();
    const BaseInstance& instance = own.source.instance;
    const MeshVoxel& voxel = *own.voxel;
    const int face = hit.faceIndex = ray.hitFaceIndex;
    hit.voxelIndex = own.index;

    // Normals need their own matrices, blended between the segment's two samples in the same way
    // as the placement.
    const auto toWorld = [&](const Vector& normal) {
        return instance.blend(own.segment, ray.time,
                              [&](int k) { return instance.normalMatrices[size_t(k)] * normal; });
    };
    const std::optional<WorldTriangle> triangle = placeFace(own.source, own.segment, voxel, ray);
    triangle.value_or(WorldTriangle()).describe(hit);
    // Mirroring and a turned-around voxel each flip the outside of a face. Both together cancel
    // out: true != true is false, so the side stays 1.
    const float side = instance.mirrored != voxel.isTurnedAround() ? -1 : 1;
    // For a triangle the normal comes from its edges in the world at the ray's time, so velocities
    // count too. A disk has no corners and falls back on the normal stored in the file's space.
    const Vector geomNormal =
        triangle ? cross(triangle->e1, triangle->e2) * side : toWorld(voxel.getObjectGeomNormal(face));
    const std::optional<Vector> stored = voxel.findStoredNormal(face, ray.hitBary);
    setVector(hit.geomNormal, geomNormal);
    setVector(hit.smoothNormal, stored ? toWorld(*stored) : geomNormal);
}

template<class Box>
RayQuery MeshTreePrimitive<Box>::withHit(const RayPacket& packet, const PacketHits& hits, int index) {
    RayQuery ray = packet.getRay(index);
    // Assigns just the RayHit part of the query, so origin, direction and time stay those of the
    // packet's ray.
    static_cast<RayHit&>(ray) = hits.getHit(index);
    return ray;
}

template<class Box>
MeshVoxelPrimitive<Box>::MeshVoxelPrimitive(const VoxelSource& source, int index, int segment)
    : source(source), index(index), segment{segment, moves<Box>} {
    this->bounds = placeVoxel<Box>(source, index, segment);
}

template<class Box> int64_t MeshVoxelPrimitive<Box>::expand(DynamicRaycaster<Box>* collector, int thread) {
    uint64_t bytes = 0;
    voxel = source.mesh.getVoxel(index, &bytes);
    // A voxel that can't be had counts as 0 bytes and leaves the pointer null, which collapse
    // takes as nothing to undo.
    if (!voxel) return 0;
    try {
        const int64_t treeBytes = voxel->prepareTrees(source.threadManager, motionOf<Box>);
        tree.enter(*collector, thread, *this);
        return int64_t(bytes) + treeBytes;
    } catch (...) {
        // When building or entering the trees fails, the voxel is given back and the pointer
        // cleared, so that a later collapse doesn't release it a second time.
        source.mesh.releaseVoxel(std::exchange(voxel, nullptr));
        throw;
    }
}

template<class Box> int64_t MeshVoxelPrimitive<Box>::collapse(DynamicRaycaster<Box>* collector, int thread) {
    if (!voxel) return 0;
    // The tree leaves the raycaster first, then its data goes, and the voxel last, since the trees
    // are released through it.
    collector->remove(thread, &tree);
    const int64_t treeBytes = voxel->releaseTrees(motionOf<Box>);
    uint64_t bytes = 0;
    source.mesh.releaseVoxel(std::exchange(voxel, nullptr), &bytes);
    return int64_t(bytes) + treeBytes;
}

template<class Box> int MeshInterfacePrimitive<Box>::getSegmentCount() const {
    // Three samples of the motion make two segments.
    return moves<Box> ? source.instance.getSampleCount() - 1 : 1;
}

template<class Box>
template<class Visit>
void MeshInterfacePrimitive<Box>::forVoxelsAndSegments(const Visit& visit) const {
    for (int index = 0; index < voxelCount; index++)
        if (source.mesh.getVoxelFlags(index) & voxelGeometry)
            for (int segment = 0; segment < getSegmentCount(); segment++) visit(index, segment);
}

template<class Box>
MeshInterfacePrimitive<Box>::MeshInterfacePrimitive(const VoxelSource& source)
    : source(source), voxelCount(source.mesh.getNumVoxels()) {
    forVoxelsAndSegments(
        [&](int index, int segment) { merge(this->bounds, placeVoxel<Box>(source, index, segment)); });
}

template<class Box>
int64_t MeshInterfacePrimitive<Box>::expand(DynamicRaycaster<Box>* collector, int thread) {
    // IDs are reserved once, so a mesh that closes and opens again gets the same ones. With 5
    // voxels and 2 segments that makes 10 IDs, and voxel 3 of segment 1 has firstID + 8.
    if (firstID == -1) firstID = collector->newRayIDs(getSegmentCount() * voxelCount);
    voxels.clear();
    // The raycaster is given the address of each element, so the array must not move while it
    // grows. The reserved size is an upper limit, as voxels without geometry are left out.
    voxels.reserve(size_t(getSegmentCount()) * size_t(voxelCount));
    forVoxelsAndSegments([&](int index, int segment) {
        collector->insert(thread, &voxels.emplace_back(source, index, segment), this,
                          firstID + segment * voxelCount + index);
    });
    return getArrayBytes();
}

// collector->remove also collapses voxels that are still expanded.
template<class Box>
int64_t MeshInterfacePrimitive<Box>::collapse(DynamicRaycaster<Box>* collector, int thread) {
    for (MeshVoxelPrimitive<Box>& voxel : voxels) collector->remove(thread, &voxel);
    // Measured before the array goes. It counts capacity, as expand did, so the two amounts match.
    const int64_t bytes = getArrayBytes();
    // A fresh vector gives the memory back; clear() would keep the capacity.
    voxels = std::vector<MeshVoxelPrimitive<Box>>();
    return bytes;
}

// The templates' bodies are in this source file, so the two kinds that others may link to have to
// be instantiated here.
template class MeshInterfacePrimitive<StaticBox>;
template class MeshInterfacePrimitive<MovingBox>;

} // namespace KUtils
