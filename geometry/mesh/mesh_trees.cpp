// Rays against one mesh alone. Several users share its tree: the first builds it, the last frees it.

#include "geometry/mesh/mesh_info.h"

using namespace KUtils;

namespace {

// Corner k lands in out[3k] to out[3k + 2]. The copy starts at x and takes three floats, so it
// relies on x, y and z lying side by side in a Vector.
void copyCorners(MeshInfo& mesh, int face, float out[9]) {
    const int* corner = mesh.getFaces() + 3 * face;
    for (int k = 0; k < 3; k++) std::copy_n(&mesh.getVertices()[corner[k]].x, 3, out + 3 * k);
}

// Returns the bytes that were freed: 0 while other users remain, or when there is no tree. The
// size has to be read before the tree is destroyed. Both callers hold their mutex.
template<class Tree> int64_t removeUser(int& users, std::unique_ptr<Tree>& tree) {
    if (users > 0) users--;
    if (users > 0 || !tree) return 0;
    const int64_t bytes = tree->getMemUsage();
    tree = nullptr;
    return bytes;
}

// Face i has the id firstId + i, in the hit as in the ray's skipFaceId. find(skipFace, hit) asks the tree.
template<class Find> int intersectFaces(int faceCount, RayQuery& ray, uint64_t firstId, const Find& find) {
    // The subtraction is unsigned, so an id below firstId wraps to a huge number and fails the
    // range test, and no face is skipped. With firstId 1, id 5 skips face 4, and id 0 skips none.
    const uint64_t skip = ray.skipFaceId - firstId;
    raytree::TriangleHit hit;
    if (!find(skip < uint64_t(faceCount) ? int(skip) : -1, hit)) return 0;
    ray.hitDistance = hit.distance;
    std::copy_n(hit.bary, 3, ray.hitBary);
    ray.hitFaceIndex = hit.face;
    ray.hitFaceId = firstId + uint64_t(hit.face);
    return 1;
}

} // namespace

int64_t DefMeshInfo::buildTree(ThreadManager* threadManager) {
    std::lock_guard lock(treeMutex);
    treeUsers++;
    // A later user is counted but gets 0 back, so that the sum of the results holds the tree's
    // memory once.
    if (tree) return 0;
    tree = std::make_unique<SDTree>(faceCount, [this](int face) {
        raytree::StillTriangle triangle;
        copyCorners(*this, face, triangle.v);
        return triangle;
    });
    tree->build(nullptr, threadManager, 0, 1);
    return tree->getMemUsage();
}

int64_t DefMeshInfo::releaseTree() {
    std::lock_guard lock(treeMutex);
    return removeUser(treeUsers, tree);
}

int DefMeshInfo::intersectTree(RayQuery& ray, int firstFaceId) {
    // Takes no lock. A caller's buildTree must have returned before its first ray, and its
    // releaseTree must wait for the last one.
    if (!tree) return 0;
    return intersectFaces(faceCount, ray, uint64_t(firstFaceId),
                          [&](int skip, auto& hit) { return tree->intersectRay(ray, skip, hit); });
}

int DefMeshInfo::intersectPlaced(RayQuery& ray, const TraceTransform& worldToObject, GenericPrimitive& whole,
                                 int firstFaceId) const {
    if (!tree) return 0;
    // The direction takes the matrix without the offset and is not brought to unit length here, so
    // the same distance value marks the same point on the local and on the world ray.
    raytree::WalkRay local(ray, worldToObject * TracePoint(ray.origin),
                           worldToObject.m * Vector(ray.direction), raytree::bothSides);
    GenericPrimitive* const blocker = ray.flags & queryAnyBlocker ? &whole : nullptr;
    const int hits = intersectFaces(faceCount, ray, uint64_t(firstFaceId), [&](int skip, auto& hit) {
        // Set in here because intersectFaces works out the skipped face just before it calls this.
        local.skip = skip;
        return tree->intersectRay(local, blocker, hit);
    });
    if (hits) ray.hitPrimitive = &whole;
    return hits;
}

DefMovingMeshInfo::DefMovingMeshInfo(MeshInfo* start, MeshInfo* end) : start(start), end(end) {
    // With unequal counts the start mesh stands at both ends. The comparison of vertices and the
    // copying of corners can then use one index for both meshes.
    const bool same = start && end && start->getNumVertices() == end->getNumVertices() &&
                      start->getNumFaces() == end->getNumFaces();
    effectiveEnd = same ? end : start;
}

// Releases the start mesh's tree for all users that have not done so.
DefMovingMeshInfo::~DefMovingMeshInfo() {
    // A moving tree belongs to this object and goes with it. When rigid, the users are counted in
    // the start mesh as well, which must therefore still exist here.
    if (rigid)
        for (; users > 0; users--) start->releaseTree();
}

int64_t DefMovingMeshInfo::buildTree(ThreadManager* threadManager) {
    std::lock_guard lock(mutex);
    // The first user decides for all that follow, since releaseTree and intersect go by the same
    // flag. If no vertex moves, the start mesh's still tree serves, and each user is counted there
    // too.
    if (users++ == 0)
        rigid = std::equal(start->getVertices(), start->getVertices() + start->getNumVertices(),
                           effectiveEnd->getVertices());
    if (rigid) return start->buildTree(threadManager);
    if (tree) return 0;
    tree = std::make_unique<MBTree>(start->getNumFaces(), [this](int face) {
        raytree::MovingTriangle triangle;
        copyCorners(*start, face, triangle.start);
        copyCorners(*effectiveEnd, face, triangle.end);
        return triangle;
    });
    tree->build(nullptr, threadManager, 0, 1);
    return tree->getMemUsage();
}

int64_t DefMovingMeshInfo::releaseTree() {
    std::lock_guard lock(mutex);
    if (users == 0) return 0;
    // removeUser lowers the count itself, so the line below is for the rigid case alone.
    if (!rigid) return removeUser(users, tree);
    users--;
    return start->releaseTree();
}

// A face's id holds the tree primitive's id in its upper half, and the face's number plus one in its lower
// half.
int DefMovingMeshInfo::intersect(RayQuery& ray, int treePrimitiveId, float time) {
    // For primitive 2, face 4 has the id 0x200000005.
    const uint64_t upper = uint64_t(uint32_t(treePrimitiveId)) << 32;
    if (rigid) {
        // The start mesh's tree numbers its faces from 1 and knows nothing of the upper half. An
        // id of this primitive is cut to its lower half, so 0x200000005 becomes 5 and skips face
        // 4. An id of another primitive becomes 0, which skips nothing.
        const bool leavesOther = (ray.skipFaceId ^ upper) >> 32;
        const Temporarily ownFace(ray.skipFaceId, leavesOther ? 0 : uint32_t(ray.skipFaceId));
        const int hit = start->intersectTree(ray, 1);
        if (hit) ray.hitFaceId |= upper;
        return hit;
    }
    if (!tree) return 0;
    // The tree learns the time from the ray alone, so the time passed in has to be put there.
    const Temporarily ownTime(ray.time, time);
    return intersectFaces(start->getNumFaces(), ray, upper + 1,
                          [&](int skip, auto& hit) { return tree->intersectRay(ray, skip, hit); });
}
