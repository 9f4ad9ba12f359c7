/*
 * Gives a voxel the tree that its rays need: disks for a point cloud, otherwise triangles, with or
 * without motion. Users are counted per tree, and a mutex guards building, freeing and measuring.
 * Rays take no lock, so whoever sends them must have added itself before with the same motion and
 * not yet removed itself.
 */
#include "scenedata/klmesh/voxel_trees.h"

namespace KUtils {

namespace {

// The faces of a voxel as a tree asks for them. A face with an index beyond the vertices is a point.
struct Triangles {
    explicit Triangles(const MeshVoxel& voxel)
        : faces(voxel.get<IndexTriple>(faceChannel)),
          vertices(voxel.get<Vector>(vertexChannel)),
          velocities(voxel.get<Vector>(velocityChannel)) {}

    // The moved corners are those at time 1, a full velocity away. A face with a bad index
    // collapses to the origin instead of being left out, so the numbers of the other faces still
    // hold.
    void getCorners(int face, bool moved, float out[9]) const {
        const IndexTriple& triple = faces[size_t(face)];
        const bool whole = std::ranges::max(triple) < vertices.size();
        for (uint32_t vertex : triple) {
            Vector p = whole ? vertices[vertex] : Vector();
            if (moved && whole && vertex < velocities.size()) p += velocities[vertex];
            out = std::copy_n(&p.x, 3, out);
        }
    }

    std::span<const IndexTriple> faces;
    std::span<const Vector> vertices, velocities;
};

std::unique_ptr<SDTree> buildStillTree(const Triangles& all, ThreadManager* threadManager) {
    // The copy of `all` holds spans, not vertices: it outlives the caller's object but not the
    // voxel's channels.
    auto tree = std::make_unique<SDTree>(int(all.faces.size()), [all](int face) {
        raytree::StillTriangle triangle;
        all.getCorners(face, false, triangle.v);
        return triangle;
    });
    tree->build(nullptr, threadManager, 0, 1);
    return tree;
}

std::unique_ptr<MBTree> buildMovingTree(const Triangles& all, ThreadManager* threadManager) {
    auto tree = std::make_unique<MBTree>(int(all.faces.size()), [all](int face) {
        raytree::MovingTriangle triangle;
        all.getCorners(face, false, triangle.start);
        all.getCorners(face, true, triangle.end);
        return triangle;
    });
    tree->build(nullptr, threadManager, 0, 1);
    return tree;
}

} // namespace

int64_t VoxelTrees::addUser(ThreadManager* threadManager, VoxelMotion motion) {
    std::lock_guard lock(mutex);
    if (voxel.isPointCloud())
        return disks.addUser(
            [&] { return std::make_unique<pcDiskOctree>(voxel.getPoints(), threadManager); });
    const Triangles triangles(voxel);
    // Other render threads have trees of other voxels to build. They help only with large voxels, for which
    // they would have to wait.
    constexpr size_t manyFaces = 1 << 16;
    if (triangles.faces.size() < manyFaces) threadManager = nullptr;
    // Has to be known before needsMotion reads it.
    if (!moves)
        moves = std::ranges::any_of(triangles.velocities, [](const Vector& v) { return v != Vector(); });
    if (needsMotion(motion)) return moving.addUser([&] { return buildMovingTree(triangles, threadManager); });
    return still.addUser([&] { return buildStillTree(triangles, threadManager); });
}

int64_t VoxelTrees::removeUser(VoxelMotion motion) {
    std::lock_guard lock(mutex);
    if (voxel.isPointCloud()) return disks.removeUser();
    // `moves` is empty until a triangle user was added; then the still count is 0 and nothing is
    // freed.
    return moves && needsMotion(motion) ? moving.removeUser() : still.removeUser();
}

int64_t VoxelTrees::getMemUsage() const {
    std::lock_guard lock(mutex);
    return still.getMemUsage() + moving.getMemUsage() + disks.getMemUsage();
}

bool VoxelTrees::intersect(RayQuery& ray, VoxelMotion motion, uint32_t tag) const {
    // Ids start at 1 within each tag: face 5 of tag 3 has the id 3 * 2^32 + 6. An id from another
    // tag, or 0, gives a difference that is negative and wraps, or is too large, and so skips no
    // face.
    const uint64_t firstID = (uint64_t(tag) << 32) + 1, left = ray.skipFaceId - firstID;
    const int skip = left <= INT32_MAX ? int(left) : -1;
    raytree::TriangleHit hit;
    const bool found = voxel.isPointCloud()  ? disks.tree->intersectRay(ray, skip, hit)
                       : needsMotion(motion) ? moving.tree->intersectRay(ray, skip, hit)
                                             : still.tree->intersectRay(ray, skip, hit);
    if (!found) return false;
    ray.hitDistance = hit.distance;
    std::copy_n(hit.bary, 3, ray.hitBary);
    ray.hitFaceIndex = hit.face;
    ray.hitFaceId = firstID + uint64_t(hit.face);
    return true;
}

} // namespace KUtils
