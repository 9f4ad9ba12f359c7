#pragma once

// What a ray server holds: triangles and primitives, the trees over them, and the hits along a ray in their
// order.

#include "kelo/ray_server.h"
#include "kelo/raytree/ndtree.h"
#include "kelo/raytree/trees.h"

#include <atomic>
#include <climits>

namespace KUtils {

class GeometrySet {
public:
    enum Kind { nothing, stillTriangle, movingTriangle, stillPrimitive, movingPrimitive, infinitePrimitive };

    // sets[1] is the dynamic set, which can be freed and built alone.
    struct Triangles {
        SDTreeBunch still;
        MBTree2 moving;
    } sets[2];
    // Primitives belong to the plug-ins that made them. Those that are added after a build wait for the next
    // one.
    std::vector<DynamicPrimitive<StaticBox>*> stillPrimitives;
    std::vector<DynamicPrimitive<MovingBox>*> movingPrimitives;
    std::vector<InfinitePrimitive*> infinitePrimitives;

    void build(RayServerInterface* server, int threadCount, ResourceManager* manager,
               ProgressCallback* progress, ThreadManager* threadManager) {
        resourceManager = manager;
        if (progress) progress->SetProgTitle("Building static raycast accelerator...");
        for (Triangles& set : sets) set.still.build(progress, threadManager, threadCount, 0);
        if (progress) progress->SetProgTitle("Building motion blur raycast accelerator...");
        for (Triangles& set : sets) set.moving.build(progress, threadManager, threadCount, 0);
        fill(stillTree, stillPrimitives, server, threadCount, progress, threadManager);
        fill(movingTree, movingPrimitives, server, threadCount, progress, threadManager);
        infiniteNow = infinitePrimitives;
        hasPrimitives = !stillTree.isEmpty() || !movingTree.isEmpty() || !infiniteNow.empty();
    }
    void buildDynamicSet(int threadCount, ProgressCallback* progress, ThreadManager* threadManager) {
        sets[1].still.build(progress, threadManager, threadCount, 0);
        sets[1].moving.build(progress, threadManager, threadCount, 0);
        infiniteNow = infinitePrimitives;
        hasPrimitives = !stillTree.isEmpty() || !movingTree.isEmpty() || !infiniteNow.empty();
    }
    void resetTrees() {
        stillTree.freeMem();
        movingTree.freeMem();
        for (Triangles& set : sets) {
            set.still.freeMem();
            set.moving.freeMem();
        }
        infiniteNow.clear();
    }
    void freeDynamicSet() {
        sets[1].still.freeMem();
        sets[1].moving.freeMem();
        infinitePrimitives.clear();
        infiniteNow.clear();
    }
    void freeMem() {
        resetTrees();
        stillPrimitives.clear();
        movingPrimitives.clear();
        infinitePrimitives.clear();
    }

    StaticBox getBox() const {
        StaticBox box;
        for (const Triangles& set : sets) {
            add(box, set.still.getBounds());
            box.add(set.moving.getBox());
        }
        add(box, stillTree.getBounds());
        raytree::MovingBounds moving = movingTree.getBounds();
        add(box, {moving.lo, moving.hi});
        add(box, {moving.lo1, moving.hi1});
        return box;
    }

    // The first of count successive IDs: 1, 2, ..., and from 1 again when the numbers are used up.
    int newRayIDs(int count) {
        int first = nextID, next;
        do {
            next = first > INT_MAX - count ? 1 : first;
        } while (!nextID.compare_exchange_weak(first, next + count));
        return next;
    }
    void resetIDs() { nextID = 1; }

    // Finds a hit that is nearer than the one that the ray has, behind start. The hit's owner stays loaded
    // until the caller releases ray.hitResource. withoutStillTriangles: the caller has tested those of
    // sets[0] itself.
    enum Search { everything, withoutStillTriangles };
    Kind findNearest(RayQuery& ray, int thread, double start, Search what = everything) {
        ray.segStart = start;
        ray.segEnd = ray.hitDistance = std::min(ray.maxDistance, ray.hitDistance);
        raytree::WalkRay walkRay(ray, ray.getSideMode());
        walkRay.skip = ray.skipFaceId <= INT_MAX ? int(ray.skipFaceId) : -1;
        Kind kind = nothing;
        for (Triangles& set : sets) {
            const bool isTested = what == withoutStillTriangles && &set == sets;
            if (!isTested && set.still.intersectRay(ray, walkRay)) kind = stillTriangle;
            if (!walkRay.isDone && set.moving.intersectRay(ray, walkRay)) kind = movingTriangle;
            if (walkRay.isDone) return kind;
        }
        if (hasPrimitives) findPrimitive(ray, walkRay, thread, start, kind);
        return kind;
    }

    // Calls onHit(kind) for the hits along the ray, in the order of their distances, until it returns false.
    // Returns how many there were. Hits lie at least offset apart, and so far that rounding does not find the
    // same surface again.
    template<class OnHit> int findAll(RayQuery& ray, int thread, double offset, const OnHit& onHit) {
        double start = ray.minDistance;
        int count = 0;
        for (bool more = true; more;) {
            ray.clear();
            ray.hitResource = nullptr;
            const Kind kind = findNearest(ray, thread, start);
            if (!kind) break;
            more = onHit(kind, count++);
            start = std::max({start, ray.hitDistance + offset, ray.hitDistance * (1 + 1e-12)});
            if (ray.hitResource) resourceManager->releaseResource(thread, ray.hitResource);
        }
        ray.segStart = ray.minDistance;
        ray.segEnd = ray.maxDistance;
        ray.hitResource = nullptr;
        return count;
    }

    // The index of a hit primitive, or of the one that has made it, among all that were added of this kind;
    // -1 for the dynamic set's triangles.
    int64_t findIndex(Kind kind, const GenericPrimitive* hit) const {
        if (kind == stillTriangle) return sets[0].still.findFace(hit);
        if (kind == movingTriangle) return sets[0].moving.findFace(hit);
        auto findOwner = [&](const auto& added) -> int64_t {
            for (const Resource* part = hit; part; part = part->parent)
                if (auto at = std::find(added.begin(), added.end(), part); at != added.end())
                    return at - added.begin();
            return -1;
        };
        if (kind == stillPrimitive) return findOwner(stillPrimitives);
        return kind == movingPrimitive ? findOwner(movingPrimitives) : findOwner(infinitePrimitives);
    }

    // The manager that may unload geometry which rays have reached; null while there is no such geometry.
    ResourceManager* getPager() const {
        return stillTree.isEmpty() && movingTree.isEmpty() ? nullptr : resourceManager;
    }

    ResourceManager* resourceManager = nullptr;

private:
    // Looks for a primitive that is nearer than the ray's hit.
    void findPrimitive(RayQuery& ray, raytree::WalkRay& walkRay, int thread, double start, Kind& kind) {
        const auto search = [&](Kind which, const auto& find) {
            ray.segStart = start;
            ray.segEnd = walkRay.end = ray.hitDistance;
            Resource* held = std::exchange(ray.hitResource, nullptr);
            if (!find()) {
                ray.hitResource = held;
                return;
            }
            if (held) resourceManager->releaseResource(thread, held);
            kind = which;
        };
        search(stillPrimitive, [&] { return stillTree.intersectRay(thread, ray, walkRay) != nullptr; });
        if (walkRay.isDone) return;
        search(movingPrimitive, [&] { return movingTree.intersectRay(thread, ray, walkRay) != nullptr; });
        if (walkRay.isDone) return;
        for (InfinitePrimitive* primitive : infiniteNow)
            search(infinitePrimitive, [&] { return primitive->intersect(ray) != 0; });
    }

    template<class Box>
    void fill(NDTree::Tree<Box>& tree, const std::vector<DynamicPrimitive<Box>*>& primitives,
              RayServerInterface* server, int threadCount, ProgressCallback* progress,
              ThreadManager* threadManager) {
        tree.init(resourceManager, server);
        for (DynamicPrimitive<Box>* primitive : primitives)
            tree.insert(0, primitive, primitive->owner(), int(primitive->id));
        tree.build(progress, threadManager, threadCount);
    }
    static void add(StaticBox& box, const raytree::StillBounds& bounds) {
        for (int i = 0; i < 3; i++) {
            box.min[i] = std::min<float>(box.min[i], bounds.lo[i]);
            box.max[i] = std::max<float>(box.max[i], bounds.hi[i]);
        }
    }

    NDTree::Tree<StaticBox> stillTree;
    NDTree::Tree<MovingBox> movingTree;
    std::vector<InfinitePrimitive*> infiniteNow;
    bool hasPrimitives = false; // as of the last build
    std::atomic<int> nextID = 1;
};

} // namespace KUtils
