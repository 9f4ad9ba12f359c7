#pragma once

// NDTree::Tree lies over primitives that plug-ins make. Some are mere boxes until a ray reaches them. Then
// the resource manager loads them: what they insert gets a tree of its own below their box, which is deleted
// when they are unloaded. So a ray finds the same hits whatever is loaded, and reads without a lock.

#include "kelo/primitive.h"
#include "kelo/ray_server.h"
#include "kelo/raytree/triangle_tree.h"
#include "kelo/use_clock.h"

#include <unordered_map>

namespace KUtils::NDTree {

// Makes a primitive's box a little larger, as it may be rounded or flat.
inline void pad(StaticBox& box) {
    for (int i = 0; i < 3; i++) {
        box.min[i] -= std::ldexp(1.0f, std::ilogb(box.min[i] ? box.min[i] : 1) - 15);
        box.max[i] += std::ldexp(1.0f, std::ilogb(box.max[i] ? box.max[i] : 1) - 15);
    }
}

inline bool toBounds(StaticBox box, raytree::StillBounds& bounds) {
    if (box.isEmpty()) return false;
    pad(box);
    for (int i = 0; i < 3; i++) {
        bounds.lo[i] = box.min[i];
        bounds.hi[i] = box.max[i];
    }
    return bounds.isWithinReach();
}

inline bool toBounds(MovingBox box, raytree::MovingBounds& bounds) {
    if (box.isEmpty()) return false;
    pad(box.b);
    pad(box.d);
    for (int i = 0; i < 3; i++) {
        bounds.lo[i] = box.b.min[i];
        bounds.hi[i] = box.b.max[i];
        bounds.lo1[i] = box.b.min[i] + box.d.min[i];
        bounds.hi1[i] = box.b.max[i] + box.d.max[i];
    }
    bounds.lo[3] = box.t0;
    bounds.hi[3] = box.t1;
    return bounds.isWithinReach();
}

template<class Box> struct BoundsOf;
template<> struct BoundsOf<StaticBox> {
    using Bounds = raytree::StillBounds;
    using Node = raytree::StillNode;
};
template<> struct BoundsOf<MovingBox> {
    using Bounds = raytree::MovingBounds;
    using Node = raytree::MovingNode;
};

template<class Box> class Tree final : public DynamicRaycaster<Box> {
public:
    using Primitive = DynamicPrimitive<Box>;

    ~Tree() override { freeMem(); }

    void init(ResourceManager* manager, RayServerInterface* server) {
        freeMem();
        resourceManager = manager;
        useClock = manager ? &getUseClock(*manager) : nullptr;
        rayServer = server;
    }
    // To be called before the first ray. Otherwise that ray's thread builds the tree, alone.
    void build(ProgressCallback* progress, ThreadManager* threadManager, int threadCount) {
        getSubtree(top, progress, threadManager, threadCount);
    }
    void freeMem() {
        for (Primitive* primitive : top.children) collapse(0, primitive);
        top.clear();
        groups.clear();
    }
    bool isEmpty() const { return top.children.empty(); }
    typename BoundsOf<Box>::Bounds getBounds() const {
        const Subtree* subtree = top.subtree;
        return subtree ? subtree->tree.box : typename BoundsOf<Box>::Bounds();
    }

    // Returns the nearest hit inside the ray's segment. Its owner stays loaded until the caller releases
    // ray.hitResource. walkRay: the same ray, prepared once for all trees that it visits.
    GenericPrimitive* intersectRay(int thread, RayQuery& ray, raytree::WalkRay& walkRay) {
        if (top.children.empty()) return nullptr;
        if (!walk(top, ray, walkRay, thread)) return nullptr;
        Resource* owner = ray.hitPrimitive;
        while (owner && !owner->record) owner = owner->parent;
        if (owner) resourceManager->useResource(thread, owner);
        ray.hitResource = owner;
        return ray.hitPrimitive;
    }

    int insert(int thread, Primitive* primitive, GeometryGenerator* owner, int id) override {
        primitive->parent = owner;
        primitive->id = uint32_t(id);
        if (resourceManager)
            resourceManager->addResource(thread, primitive, static_cast<DynamicRaycaster<Box>*>(this));
        Group* group = owner && owner->record ? findOrMake(owner) : loading ? loading : &top;
        std::lock_guard lock(group->mutex);
        group->children.push_back(primitive);
        group->retire();
        return 1;
    }
    void remove(int thread, Primitive* primitive) override {
        collapse(thread, primitive);
        Group* group = find(primitive->parent);
        if (!group) group = &top;
        std::lock_guard lock(group->mutex);
        if (std::erase(group->children, primitive)) group->retire();
    }
    void invalidate(int, Primitive* primitive) override {
        if (Group* group = find(primitive)) {
            if (const Subtree* subtree = group->subtree)
                resourceManager->subMemUsage(subtree->tree.getMemUsage());
            group->clear();
        }
    }
    int newRayID() override { return rayServer->newRayID(); }
    int newRayIDs(int count) override { return rayServer->newRayIDs(count); }
    uint64_t getMemUsage() override {
        std::lock_guard lock(mutex);
        uint64_t sum = sizeof *this + top.getMemUsage();
        for (auto& [primitive, group] : groups) sum += group->getMemUsage();
        return sum;
    }

private:
    struct Group;
    struct Leaf {
        static constexpr int size = 1;
        using Bounds = typename BoundsOf<Box>::Bounds;
        using Node = typename BoundsOf<Box>::Node;

        Primitive* primitive;
        bool onDemand;
        mutable std::atomic<Group*> below = nullptr; // the group of what the primitive inserted
        // The first of these when it was loaded last. By now it may be gone: it only serves to fetch the
        // memory while the group is on its way, too.
        mutable std::atomic<const void*> hint = nullptr;
    };
    struct Subtree {
        raytree::WideTree<Leaf> tree;
    };

    // The primitives that one primitive has inserted, in that order, and the tree over them.
    struct Group {
        // Rays read these four only. first and firstIsAll are valid once there is a subtree.
        std::atomic<const Subtree*> subtree = nullptr;
        std::atomic<Primitive*> first = nullptr;
        // the only child, as large as its owner's box: rays ask it without a subtree
        std::atomic<bool> firstIsAll = false;
        // the resource manager's clock when a ray last came here
        std::atomic<int64_t> lastUse = -1;

        std::mutex mutex, building;
        std::vector<Primitive*> children;
        // The last subtree is in use. Rays that are under way may still read the earlier ones.
        std::vector<std::unique_ptr<const Subtree>> subtrees;

        void retire() { subtree = nullptr; }
        void clear() {
            std::lock_guard lock(mutex);
            subtree = nullptr;
            subtrees.clear();
            children.clear();
        }
        uint64_t getMemUsage() const {
            const Subtree* own = subtree;
            return own ? uint64_t(own->tree.getMemUsage()) : 0;
        }
    };

    // Unloads the primitive, and takes it out of the resource manager.
    void collapse(int thread, Primitive* primitive) {
        if (!primitive->record) return;
        if (resourceManager->isLoaded(primitive)) {
            DynamicRaycaster<Box>* self = this;
            resourceManager->subMemUsage(primitive->unload(resourceManager, thread, self));
        }
        resourceManager->removeResource(thread, primitive);
        std::lock_guard lock(mutex);
        groups.erase(primitive);
    }

    Group* find(Resource* owner) {
        if (!owner) return nullptr;
        std::lock_guard lock(mutex);
        auto found = groups.find(owner);
        return found == groups.end() ? nullptr : found->second.get();
    }

    Group* findOrMake(Resource* owner) {
        std::lock_guard lock(mutex);
        std::unique_ptr<Group>& group = groups[owner];
        if (!group) group = std::make_unique<Group>();
        return group.get();
    }

    bool walk(Group& group, RayQuery& ray, raytree::WalkRay& walkRay, int thread) {
        const Subtree* subtree = group.subtree.load(std::memory_order_acquire);
        if (!subtree) subtree = getSubtree(group, nullptr, nullptr, 1);
        if (!subtree->tree.root) return false;
        raytree::TriangleHit unused;
        return raytree::walk<Leaf>(subtree->tree.root, walkRay, Visitor{*this, ray, thread}, unused);
    }

    struct Visitor {
        Tree& tree;
        RayQuery& ray;
        int thread;

        // Intersects the leaf's primitive. A hit ends the ray's segment, and the whole search where any
        // blocker will do.
        bool operator()(const Leaf& leaf, raytree::WalkRay& walkRay) const {
            ray.segEnd = walkRay.end;
            bool hit =
                leaf.onDemand ? tree.enter(leaf, ray, walkRay, thread) : leaf.primitive->intersect(ray) != 0;
            ray.segStart = walkRay.start;
            if (!hit) return false;
            walkRay.end = ray.hitDistance;
            walkRay.isDone = ray.flags & queryAnyBlocker && blocksAllLight(*ray.hitPrimitive);
            return true;
        }
    };

    bool enter(const Leaf& leaf, RayQuery& ray, raytree::WalkRay& walkRay, int thread) {
        const char* hint = static_cast<const char*>(leaf.hint.load(std::memory_order_relaxed));
        for (int line = 0; line < 3; line++) __builtin_prefetch(hint + 64 * line);
        Group* below = leaf.below.load(std::memory_order_acquire);
        if (!below || !below->subtree.load(std::memory_order_acquire)) below = load(leaf, thread);
        Primitive* first = below->first.load(std::memory_order_relaxed);
        if (!first) return false;
        const int64_t now = useClock->load(std::memory_order_relaxed);
        if (below->lastUse.load(std::memory_order_relaxed) != now) {
            below->lastUse.store(now, std::memory_order_relaxed);
            resourceManager->touchParent(thread, first);
        }
        return below->firstIsAll.load(std::memory_order_relaxed) ? first->intersect(ray)
                                                                 : walk(*below, ray, walkRay, thread);
    }

    // Loads a primitive whose box a ray has reached. The resource manager unloads nothing while a ray is
    // under way, so the primitive stays until the ray has passed.
    Group* load(const Leaf& leaf, int thread) {
        Group* below = findOrMake(leaf.primitive);
        std::lock_guard lock(below->building);
        if (!below->subtree) {
            expand(*below, leaf.primitive, thread);
            resourceManager->addMemUsage(getSubtree(*below, nullptr, nullptr, 1)->tree.getMemUsage());
            resourceManager->releaseResource(thread, leaf.primitive);
        }
        leaf.hint.store(below->first, std::memory_order_relaxed);
        leaf.below.store(below, std::memory_order_release);
        return below;
    }

    void expand(Group& group, Primitive* primitive, int thread) {
        Group* before = std::exchange(loading, &group);
        try {
            resourceManager->useResource(thread, primitive);
        } catch (...) {
            loading = before;
            group.clear(); // the primitive may have inserted a part before it failed
            throw;
        }
        loading = before;
    }

    const Subtree* getSubtree(Group& group, ProgressCallback* progress, ThreadManager* threadManager,
                              int threadCount) {
        std::lock_guard lock(group.mutex);
        if (const Subtree* built = group.subtree) return built;
        auto subtree = std::make_unique<Subtree>();
        group.first = group.children.empty() ? nullptr : group.children.front();
        group.firstIsAll = &group != &top && group.children.size() == 1 && !group.children.front()->record;
        std::vector<typename Leaf::Bounds> items;
        for (size_t i = 0; i < group.children.size() && !group.firstIsAll; i++) {
            typename Leaf::Bounds bounds;
            if (!toBounds(group.children[i]->getBBox(), bounds)) continue;
            bounds.setIndex(int(i));
            items.push_back(bounds);
        }
        subtree->tree.build(items, threadManager, threadCount, progress,
                            [&](Leaf& leaf, const auto* item, int) {
                                leaf.primitive = group.children[size_t(item->index())];
                                leaf.onDemand = leaf.primitive->record;
                            });
        group.subtree = subtree.get();
        group.subtrees.push_back(std::move(subtree));
        return group.subtree;
    }

    // of the primitive that this thread loads: takes what it inserts for an owner that is no resource
    static inline thread_local Group* loading = nullptr;

    ResourceManager* resourceManager = nullptr;
    const std::atomic<int64_t>* useClock = nullptr;
    RayServerInterface* rayServer = nullptr;
    Group top;
    std::mutex mutex; // of groups
    std::unordered_map<Resource*, std::unique_ptr<Group>> groups;
};

} // namespace KUtils::NDTree
