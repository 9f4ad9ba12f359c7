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
    static constexpr int sources = 7; // of the geometry, as search numbers them

public:
    enum Kind { nothing, stillTriangle, movingTriangle, stillPrimitive, movingPrimitive, infinitePrimitive };

    // The second one is the dynamic set.
    struct Triangles {
        SDTreeBunch still;
        MBTree2 moving;
    } sets[2];
    // All borrowed. Those added later wait for the next build.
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

    // 1, 2, ...; from 1 again when the numbers are used up.
    int newRayIDs(int count) {
        int first = nextID, next;
        do {
            next = first > INT_MAX - count ? 1 : first;
        } while (!nextID.compare_exchange_weak(first, next + count));
        return next;
    }
    void resetIDs() { nextID = 1; }

    // A hit of the ray that is nearer than the one it has. Its owner stays held in the ray.
    enum Search { everything, withoutStillTriangles }; // somebody else has been through the first set's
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

    // The same for the rays of a packet, in its columns.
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

    // Where a hit primitive of that kind stands among those that were added; -1 for the dynamic set's
    // triangles.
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

    // The hits along one ray. A source keeps what it found until that is the nearest hit.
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

        // The kind of the next hit, which stands in the ray.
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

        // Goes on behind the hit, at least by offset. The surface itself is not met again, however its test
        // rounds.
        void pass(double offset) {
            from = std::max({from, ray.hitDistance + offset, ray.hitDistance * (1 + 1e-12)});
            ray.hitResource = nullptr;
            release(nearest);
        }

    private:
        struct Kept {
            Kept() {}
            union { // every ray makes these: nothing is written before there is a hit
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

    // Whether one part of the geometry has something inside the ray's segment; its owner is held in the ray.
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
