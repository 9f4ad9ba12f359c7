#pragma once

// WideTree: bounding boxes in nodes of sixteen. Items are halved again and again by the surface area
// heuristic; then each node takes the halves as its children with which rays have the least to do. The
// parameter Leaf says what the leaves hold, and whether that moves.

#include "kelo/raytree/task_pool.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <vector>

#include <immintrin.h>

namespace KUtils::raytree {

using Float4 = float __attribute__((vector_size(16)));
using Int4 = int __attribute__((vector_size(16)));
using Double4 = double __attribute__((vector_size(32)));

inline Float4 lower(Float4 a, Float4 b) { return _mm_min_ps(a, b); }
inline Float4 upper(Float4 a, Float4 b) { return _mm_max_ps(a, b); }
inline float halfArea(Float4 d) { return d[0] * d[1] + (d[0] + d[1]) * d[2]; }

constexpr int nodeWidth = 16;
constexpr float farAway = 1e30f;

// Whether a box is finite, with lo below hi. Trees leave out what has no such box.
inline bool isWithinReach(Float4 lo, Float4 hi) {
    const auto good = (lo > -farAway) & (lo <= hi) & (hi < farAway);
    return good[0] && good[1] && good[2];
}

// Memory for the nodes and leaves of a tree, freed all at once. Every thread that builds has an Arena of its
// own.
class Arena {
public:
    void* take(size_t bytes, size_t alignment) {
        used = (used + alignment - 1) / alignment * alignment;
        if (used + bytes > size) {
            size = std::max(bytes, std::min<size_t>(total, 1 << 18));
            blocks.emplace_back(static_cast<std::byte*>(::operator new(size, std::align_val_t(64))));
            total += size;
            used = 0;
        }
        used += bytes;
        return blocks.back().get() + used - bytes;
    }
    size_t getMemUsage() const { return total; }

private:
    struct Free {
        void operator()(std::byte* p) const { ::operator delete(p, std::align_val_t(64)); }
    };
    std::vector<std::unique_ptr<std::byte, Free>> blocks;
    size_t used = 0, size = 0, total = 0;
};

// The address of a node, or of a leaf when the lowest bit is set; 0: there is none.
using Child = uintptr_t;

// The box of an item that stands still. The fourth lane of lo carries the item's index.
struct StillBounds {
    static constexpr int axes = 3;

    Float4 lo = {farAway, farAway, farAway}, hi = {-farAway, -farAway, -farAway};

    void add(const StillBounds& b) {
        lo = lower(lo, b.lo);
        hi = upper(hi, b.hi);
    }
    Float4 centre() const { return lo + hi; }
    float cost() const { return halfArea(hi - lo); }
    bool isWithinReach() const { return raytree::isWithinReach(lo, hi); }
    // The added bit makes the lane an ordinary number: sums of denormal ones are slow.
    void setIndex(int index) { lo[3] = std::bit_cast<float>(index | 0x40000000); }
    int index() const { return std::bit_cast<int>(float(lo[3])) & 0x3fffffff; }
};

// The boxes at the times 0 and 1 of an item that moves in a straight line. The fourth lanes of lo and hi hold
// the times between which it exists.
struct MovingBounds {
    static constexpr int axes = 4;

    Float4 lo = {farAway, farAway, farAway, farAway}, hi = {-farAway, -farAway, -farAway, -farAway};
    Float4 lo1 = {farAway, farAway, farAway}, hi1 = {-farAway, -farAway, -farAway};

    void add(const MovingBounds& b) {
        lo = lower(lo, b.lo);
        hi = upper(hi, b.hi);
        lo1 = lower(lo1, b.lo1);
        hi1 = upper(hi1, b.hi1);
    }
    Float4 centre() const {
        Float4 sum = lo + hi;
        Float4 space = sum + lo1 + hi1;
        return Float4{space[0], space[1], space[2], sum[3]};
    }
    float cost() const { return (halfArea(hi - lo) + halfArea(hi1 - lo1)) * (hi[3] - lo[3]); }
    bool isWithinReach() const { return raytree::isWithinReach(lo, hi) && raytree::isWithinReach(lo1, hi1); }
    void setIndex(int index) { lo1[3] = std::bit_cast<float>(index | 0x40000000); }
    int index() const { return std::bit_cast<int>(float(lo1[3])) & 0x3fffffff; }
};

struct alignas(64) StillNode {
    float bounds[6][nodeWidth]; // least x, greatest x, least y, ...
    Child child[nodeWidth];

    void set(int i, const StillBounds& b) {
        for (int axis = 0; axis < 3; axis++) {
            bounds[2 * axis][i] = b.lo[axis];
            bounds[2 * axis + 1][i] = b.hi[axis];
        }
    }
};

struct alignas(64) MovingNode {
    float bounds[6][nodeWidth], change[6][nodeWidth]; // the boxes at time 0, and how they change until time 1
    float time[2][nodeWidth];
    Child child[nodeWidth];

    void set(int i, const MovingBounds& b) {
        for (int axis = 0; axis < 3; axis++) {
            bounds[2 * axis][i] = b.lo[axis];
            bounds[2 * axis + 1][i] = b.hi[axis];
            change[2 * axis][i] = b.lo1[axis] - b.lo[axis];
            change[2 * axis + 1][i] = b.hi1[axis] - b.hi[axis];
        }
        time[0][i] = b.lo[3];
        time[1][i] = b.hi[3];
    }
};

struct WideTreeStatistics {
    int nodes = 0, leaves = 0, depth = 0;
};

template<class Leaf> class WideTree {
public:
    using Bounds = typename Leaf::Bounds;
    using Node = typename Leaf::Node;
    static constexpr int leafSize = Leaf::size;
    // Deeper parts are halved by the number of their items, which is below 2^30.
    static constexpr int evenDepth = 60, deepest = evenDepth + 31;

    // Reorders the items. makeLeaf(leaf, items, count) fills a new leaf, in any thread. After an abort or a
    // failure the tree is empty.
    template<class MakeLeaf>
    void build(std::span<Bounds> items, ThreadManager* threadManager, int threadCount,
               ProgressCallback* progress, MakeLeaf makeLeaf) {
        clear();
        if (items.empty()) return;
        if (!threadManager || items.size() < 2 * taskSize) threadCount = 1;
        std::vector<Worker> workers(size_t(std::max(threadCount, 1)));
        Part all{boundsOf(items.data(), int(items.size())), items.data(), int(items.size())};
        TaskPool<Task> pool;
        const auto halveAll = [&](const Task& task, int thread) {
            Worker& worker = workers[size_t(thread)];
            halve(*task.part, task.depth, worker, pool);
            if (task.part->halves && task.part->count <= taskSize)
                task.part->halves->costs =
                    new (worker.halves.take(sizeof(Costs), alignof(Costs))) Costs(weigh(*task.part));
        };
        if (!pool.run(threadManager, threadCount, progress, {&all, 1}, halveAll)) return;
        weigh(all);
        Child whole = 0;
        const auto makeNodes = [&](const Task& task, int thread) {
            *task.out = makeNode(*task.part, task.depth, workers[size_t(thread)], pool, makeLeaf);
        };
        if (!pool.run(threadManager, threadCount, progress, {&all, 1, &whole}, makeNodes)) return;
        root = whole;
        box = all.box;
        for (Worker& worker : workers) {
            statistics.nodes += worker.statistics.nodes;
            statistics.leaves += worker.statistics.leaves;
            statistics.depth = std::max(statistics.depth, worker.statistics.depth);
            memory += worker.arena.getMemUsage();
            arenas.push_back(std::move(worker.arena));
        }
    }

    void clear() {
        root = 0;
        box = {};
        arenas.clear();
        memory = 0;
        statistics = {};
    }

    int64_t getMemUsage() const { return int64_t(memory); }

    Child root = 0;
    Bounds box;
    WideTreeStatistics statistics;

private:
    static constexpr int taskSize = 4096, bins = 16;

    // Some of the items. A part without halves becomes a leaf.
    struct Halves;
    struct Part {
        Bounds box;
        Bounds* items;
        int count;
        Halves* halves = nullptr;
    };
    // What rays have to do in a part that is one child of a node, or up to two, and so on.
    struct Costs {
        std::array<float, nodeWidth + 1> of;
        int most; // children that are of use
    };
    struct Halves {
        Part half[2];
        // share[n]: where the part may become n children of a node, the first half best becomes so many of
        // them; 0: the part is one child.
        std::array<uint8_t, nodeWidth + 1> share = {};
        const Costs* costs = nullptr; // where a task has found them
    };
    struct Task {
        Part* part;
        int depth;
        Child* out = nullptr;
    };
    struct alignas(128) Worker {
        Arena arena, halves;
        WideTreeStatistics statistics;
    };

    // Halves the part, and its halves, until each fits into a leaf. Large halves become tasks of their own.
    static void halve(Part& part, int depth, Worker& worker, TaskPool<Task>& pool) {
        if (part.count <= leafSize) return;
        int below = depth > evenDepth ? 0 : partition(part);
        if (below == 0 || below == part.count) below = part.count / 2;
        Bounds* middle = part.items + below;
        const int above = part.count - below;
        part.halves = new (worker.halves.take(sizeof(Halves), alignof(Halves))) Halves{
            {{boundsOf(part.items, below), part.items, below}, {boundsOf(middle, above), middle, above}}};
        for (Part& half : part.halves->half) {
            if (part.count > taskSize)
                pool.add({&half, depth + 1});
            else
                halve(half, depth + 1, worker, pool);
        }
    }

    // Finds the best shares of the part's halves, and of theirs. A ray does as much in a node as in a leaf.
    static Costs weigh(const Part& part) {
        const float visit = part.box.cost();
        Costs costs;
        costs.of.fill(visit);
        costs.most = 1;
        if (!part.halves) return costs;
        Halves& halves = *part.halves;
        if (halves.costs) return *halves.costs;
        const Costs first = weigh(halves.half[0]), second = weigh(halves.half[1]);
        costs.most = std::min(first.most + second.most, nodeWidth);
        for (int n = 2; n <= costs.most; n++) {
            int best = std::max(n - second.most, 1);
            for (int share = best + 1; share <= std::min(n - 1, first.most); share++)
                if (first.of[share] + second.of[n - share] < first.of[best] + second.of[n - best])
                    best = share;
            costs.of[n] = first.of[best] + second.of[n - best];
            halves.share[n] = uint8_t(best);
        }
        for (int n = costs.most + 1; n <= nodeWidth; n++) {
            costs.of[n] = costs.of[costs.most];
            halves.share[n] = halves.share[costs.most];
        }
        costs.of[1] = visit + costs.of[nodeWidth];
        for (int n = 2; n < nodeWidth; n++) {
            if (costs.of[n] < costs.of[1]) continue;
            costs.of[n] = costs.of[1];
            halves.share[n] = 0;
        }
        return costs;
    }

    template<class MakeLeaf>
    Child makeNode(Part& part, int depth, Worker& worker, TaskPool<Task>& pool, MakeLeaf& makeLeaf) {
        worker.statistics.depth = std::max(worker.statistics.depth, depth);
        // A leaf of one item (see NDTree) is costly to test. So even a single item gets a node, whose box
        // spares most rays the test.
        const bool needsBox = leafSize == 1 && depth == 1;
        if (!part.halves && !needsBox) {
            worker.statistics.leaves++;
            auto* leaf = new (worker.arena.take(sizeof(Leaf), alignof(Leaf))) Leaf;
            makeLeaf(*leaf, part.items, part.count);
            return Child(leaf) | 1;
        }
        Part* children[nodeWidth];
        const int count = int(gather(part, nodeWidth, children) - children);
        worker.statistics.nodes++;
        auto* node = new (worker.arena.take(sizeof(Node), alignof(Node))) Node;
        for (int i = 0; i < nodeWidth; i++) {
            node->set(i, i < count ? children[i]->box : Bounds());
            node->child[i] = 0;
        }
        for (int i = 0; i < count; i++) {
            if (children[i]->count > taskSize)
                pool.add({children[i], depth + 1, &node->child[i]});
            else
                node->child[i] = makeNode(*children[i], depth + 1, worker, pool, makeLeaf);
        }
        return Child(node);
    }

    // Writes the parts that hold the part's items as children of one node, and returns the end of the list.
    static Part** gather(Part& part, int places, Part** out) {
        const int share = part.halves ? part.halves->share[size_t(places)] : 0;
        if (share == 0) {
            *out = &part;
            return out + 1;
        }
        return gather(part.halves->half[1], places - share, gather(part.halves->half[0], share, out));
    }

    static Bounds boundsOf(const Bounds* items, int count) {
        Bounds box;
        for (int i = 0; i < count; i++) box.add(items[i]);
        return box;
    }

    // Sorts the items to the two sides of the cheapest plane through their centres. Returns how many lie
    // below it; 0: no plane parts them.
    static int partition(const Part& part) {
        Float4 least = part.items[0].centre(), greatest = least;
        for (int i = 1; i < part.count; i++) {
            Float4 centre = part.items[i].centre();
            least = lower(least, centre);
            greatest = upper(greatest, centre);
        }
        Float4 scale = greatest - least;
        for (int axis = 0; axis < 4; axis++)
            scale[axis] = axis < Bounds::axes && scale[axis] > 1 / farAway && scale[axis] < farAway
                              ? 0.9999f * bins / scale[axis]
                              : 0;

        struct Bin {
            Bounds box;
            int count = 0;
        };
        Bin binned[Bounds::axes][bins];
        for (int i = 0; i < part.count; i++) {
            const Bounds& item = part.items[i];
            Float4 place = (item.centre() - least) * scale;
            for (int axis = 0; axis < Bounds::axes; axis++) {
                Bin& bin = binned[axis][int(place[axis])];
                bin.box.add(item);
                bin.count++;
            }
        }

        float best = INFINITY;
        int bestAxis = -1, bestPlane = 0;
        for (int axis = 0; axis < Bounds::axes; axis++) {
            if (!(scale[axis] > 0)) continue;
            float above[bins];
            Bin side;
            for (int i = bins - 1; i > 0; i--) {
                side.box.add(binned[axis][i].box);
                side.count += binned[axis][i].count;
                above[i] = side.count ? side.box.cost() * visitCost(side.count) : INFINITY;
            }
            side = {};
            for (int i = 1; i < bins; i++) {
                side.box.add(binned[axis][i - 1].box);
                side.count += binned[axis][i - 1].count;
                if (!side.count) continue;
                float cost = side.box.cost() * visitCost(side.count) + above[i];
                if (cost < best) {
                    best = cost;
                    bestAxis = axis;
                    bestPlane = i;
                }
            }
        }
        if (bestAxis < 0) return 0;
        Bounds* middle = std::partition(part.items, part.items + part.count, [&](const Bounds& item) {
            return int(((item.centre() - least) * scale)[bestAxis]) < bestPlane;
        });
        return int(middle - part.items);
    }
    // What a ray costs that reaches a part of the tree with so many items: it enters the part, and tests
    // them.
    static float visitCost(int count) { return float(count) + 0.5f * leafSize; }

    std::vector<Arena> arenas;
    size_t memory = 0;
};

} // namespace KUtils::raytree
