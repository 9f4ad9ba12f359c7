#pragma once

// What a ray server holds: triangles and primitives, the trees over them, and the hits along a ray in their
// order.

#include "kelo/rayserver.h"
#include "kelo/raytree/sdtreebunch.h"

#include <atomic>
#include <climits>

namespace KUtils {

class GeometrySet {
public:
    enum Kind { nothing, stillTriangle, movingTriangle, stillPrimitive, movingPrimitive, infinitePrimitive };

    struct Triangles {
        SDTreeBunch still;
    };
    Triangles sets[2]; // the second one is the dynamic set
    std::vector<InfinitePrimitive*> infinite;

    void build(int threadCount, ResourceManager* manager, ProgressCallback* progress,
               ThreadManager* threadManager) {
        resourceManager = manager;
        for (Triangles& set : sets) buildTriangles(set, threadCount, progress, threadManager);
        collectInfinite();
    }
    void buildDynamicSet(int threadCount, ProgressCallback* progress, ThreadManager* threadManager) {
        buildTriangles(sets[1], threadCount, progress, threadManager);
        collectInfinite();
    }
    void resetTrees() {
        for (Triangles& set : sets) set.still.freeMem();
    }
    void freeDynamicSet() {
        sets[1].still.freeMem();
        infinite.clear();
        infiniteBuilt.clear();
    }
    void freeMem() {
        resetTrees();
        freeDynamicSet();
    }

    StaticBox getBox() const {
        StaticBox box;
        for (const Triangles& set : sets) box.add(set.still.getBox());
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

    // The hits along one ray. A source keeps what it found until that is the nearest hit.
    class HitWalk {
    public:
        HitWalk(GeometrySet& set, RayQuery& ray, int thread)
            : set(set), ray(ray), thread(thread), start(ray.segStart) {}
        ~HitWalk() {
            for (Kept& one : kept) release(one);
            ray.segStart = start, ray.segEnd = ray.maxDistance;
        }

        // The kind of the next hit, which stands in the ray.
        Kind next() {
            ray.clear(std::min(ray.maxDistance, 1e18));
            int nearest = -1;
            for (int source = 0; source < sources; source++) {
                Kept& own = kept[source];
                if (!own.found) {
                    ray.segStart = from;
                    ray.segEnd = ray.hitDistance;
                    if (!search(source)) continue;
                    own = {true, ray, std::exchange(ray.hitResource, nullptr)};
                } else if (own.hit.hitDistance < ray.hitDistance) {
                    static_cast<RayHit&>(ray) = own.hit;
                } else
                    continue;
                nearest = source;
            }
            if (nearest < 0) return nothing;
            static constexpr Kind kinds[sources] = {stillTriangle, stillTriangle, infinitePrimitive};
            last = &kept[nearest];
            return kinds[nearest];
        }

        // Goes on behind the hit, at least by offset. The surface itself is not met again, however its test
        // rounds.
        void pass(double offset) {
            from = std::max({from, ray.hitDistance + offset, ray.hitDistance * (1 + 1e-12)});
            release(*last);
        }

    private:
        static constexpr int sources = 3;
        struct Kept {
            bool found = false;
            RayHit hit;
            Resource* held = nullptr;
        };

        bool search(int source) {
            if (source < 2) return set.sets[source].still.intersectRay(ray);
            bool any = false;
            for (InfinitePrimitive* primitive : set.infiniteBuilt) any |= primitive->intersect(ray) != 0;
            return any;
        }
        void release(Kept& one) {
            if (one.held) set.resourceManager->releaseResource(thread, one.held);
            one.held = nullptr;
            one.found = false;
        }

        GeometrySet& set;
        RayQuery& ray;
        int thread;
        double start, from = start;
        Kept kept[sources], *last = nullptr;
    };

    ResourceManager* resourceManager = nullptr;

private:
    void buildTriangles(Triangles& set, int threadCount, ProgressCallback* progress,
                        ThreadManager* threadManager) {
        set.still.build(progress, threadManager, threadCount, 0);
    }
    void collectInfinite() { infiniteBuilt = infinite; }

    std::vector<InfinitePrimitive*> infiniteBuilt; // those added later wait for the next build
    std::atomic<int> nextID = 1;
};

} // namespace KUtils
