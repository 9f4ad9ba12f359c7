#pragma once

// What a ray server holds: triangles and primitives, the trees over them, and the hits along a ray in their
// order.

#include "kelo/ray_server.h"
#include "kelo/raytree/ndtree.h"
#include "kelo/raytree/trees.h"

#include <atomic>
#include <bit>
#include <climits>

namespace KUtils {

class GeometrySet {
    static constexpr int sources = 7; // the parts of the geometry that search() tells apart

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
        findFilledSources();
    }
    void buildDynamicSet(int threadCount, ProgressCallback* progress, ThreadManager* threadManager) {
        sets[1].still.build(progress, threadManager, threadCount, 0);
        sets[1].moving.build(progress, threadManager, threadCount, 0);
        infiniteNow = infinitePrimitives;
        findFilledSources();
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

    // findNearest finds a hit that is nearer than the one that the ray has. The hit's owner stays loaded
    // until the caller releases ray.hitResource. withoutStillTriangles: the caller has tested those of
    // sets[0] itself.
    enum Search { everything, withoutStillTriangles };
    bool findNearest(RayQuery& ray, int thread, Search what = everything) {
        bool any = false;
        ray.hitDistance = std::min(ray.maxDistance, ray.hitDistance);
        raytree::WalkRay walkRay(ray, ray.getSideMode());
        for (unsigned left = what == everything ? filled : filled & ~1u; left; left &= left - 1) {
            const int source = std::countr_zero(left);
            ray.segStart = ray.minDistance;
            ray.segEnd = ray.hitDistance;
            Resource* held = std::exchange(ray.hitResource, nullptr);
            if (search(source, ray, walkRay, thread)) {
                if (held) resourceManager->releaseResource(thread, held);
                any = true;
                if (walkRay.answered) break;
            } else {
                ray.hitResource = held;
            }
        }
        return any;
    }

    // Calls findNearest for each ray of the packet.
    bool intersectPacket(RayPacket& packet, int thread) {
        bool any = false;
        PacketHits& hits = packet.hits;
        for (int i = 0; i < int(packet.count); i++) {
            RayQuery ray = packet.getRay(i);
            ray.hitDistance = hits.hitDistance[i];
            ray.hitResource = hits.hitResource[i];
            if (!findNearest(ray, thread)) continue;
            hits.hitResource[i] = ray.hitResource;
            hits.setHit(i, ray);
            any = true;
        }
        return any;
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

    // Goes along one ray from hit to hit. Each part of the geometry keeps the hit that it found until this is
    // the nearest one.
    class HitWalk {
    public:
        HitWalk(GeometrySet& set, RayQuery& ray, int thread)
            : set(set), ray(ray), walkRay(ray, ray.getSideMode()), thread(thread), start(ray.segStart) {}
        ~HitWalk() {
            for (unsigned left = found; left; left &= left - 1) release(std::countr_zero(left));
            ray.segStart = start;
            ray.segEnd = ray.maxDistance;
            ray.hitResource = nullptr;
        }

        // Writes the next hit to the ray, and returns its kind.
        Kind next() {
            ray.clear(std::min(ray.maxDistance, 1e18));
            nearest = -1;
            for (unsigned left = set.filled; left; left &= left - 1) {
                const int source = std::countr_zero(left);
                Kept& own = kept[source];
                if (!(found & 1u << source)) {
                    ray.segStart = from;
                    ray.segEnd = ray.hitDistance;
                    if (!set.search(source, ray, walkRay, thread)) continue;
                    own.hit = ray;
                    found |= 1u << source;
                    own.held = std::exchange(ray.hitResource, nullptr);
                } else if (own.hit.hitDistance < ray.hitDistance) {
                    static_cast<RayHit&>(ray) = own.hit;
                } else
                    continue;
                nearest = source;
            }
            if (nearest < 0) return nothing;
            static constexpr Kind kinds[sources] = {stillTriangle,    movingTriangle, stillTriangle,
                                                    movingTriangle,   stillPrimitive, movingPrimitive,
                                                    infinitePrimitive};
            ray.hitResource = kept[nearest].held;
            return kinds[nearest];
        }

        // Continues behind the hit, at least by offset, and far enough that rounding does not find the same
        // surface again.
        void pass(double offset) {
            from = std::max({from, ray.hitDistance + offset, ray.hitDistance * (1 + 1e-12)});
            ray.hitResource = nullptr;
            release(nearest);
        }

    private:
        struct Kept {
            Kept() {}
            union { // a union leaves the hit uninitialised: every ray makes seven of these
                RayHit hit;
            };
            Resource* held;
        };

        void release(int source) {
            if (kept[source].held) set.resourceManager->releaseResource(thread, kept[source].held);
            found &= ~(1u << source);
        }

        GeometrySet& set;
        RayQuery& ray;
        raytree::WalkRay walkRay;
        int thread;
        double start, from = start;
        Kept kept[sources];
        unsigned found = 0; // a bit for each source that keeps a hit
        int nearest = -1;
    };

    ResourceManager* resourceManager = nullptr;

private:
    void findFilledSources() {
        const bool empty[sources] = {sets[0].still.isEmpty(), sets[0].moving.isEmpty(),
                                     sets[1].still.isEmpty(), sets[1].moving.isEmpty(),
                                     stillTree.isEmpty(),     movingTree.isEmpty(),
                                     infiniteNow.empty()};
        filled = 0;
        for (int source = 0; source < sources; source++) filled |= unsigned(!empty[source]) << source;
    }

    // Looks for a hit inside the ray's segment in one part of the geometry. The hit's owner stays loaded in
    // ray.hitResource.
    bool search(int source, RayQuery& ray, raytree::WalkRay& walkRay, int thread) {
        Triangles& triangles = sets[source / 2 % 2];
        if (source < 4)
            return source % 2 ? triangles.moving.intersectRay(ray, walkRay)
                              : triangles.still.intersectRay(ray, walkRay);
        if (source == 4) return stillTree.intersectRay(thread, ray);
        if (source == 5) return movingTree.intersectRay(thread, ray);
        bool any = false;
        for (InfinitePrimitive* primitive : infiniteNow) {
            ray.segEnd = std::min(ray.segEnd, ray.hitDistance);
            any |= primitive->intersect(ray) != 0;
        }
        return any;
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
    unsigned filled = 0; // a bit for each source that had something at the last build
    std::atomic<int> nextID = 1;
};

} // namespace KUtils
