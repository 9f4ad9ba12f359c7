#pragma once

// WideTree: bounding boxes in nodes of eight, built top-down by the surface area heuristic. Its parameter
// Leaf says what the leaves hold, and whether that moves.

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

constexpr int nodeWidth = 8;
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
    // deeper nodes go by the number of items, which each level divides by eight: at most twelve levels follow
    static constexpr int evenDepth = 40;

    // Reorders the items. makeLeaf(leaf, items, count) fills a new leaf, in any thread. After an abort or a
    // failure the tree is empty.
    template<class MakeLeaf>
    void build(std::span<Bounds> items, ThreadManager* threadManager, int threadCount,
               ProgressCallback* progress, MakeLeaf makeLeaf) {
        clear();
        if (items.empty()) return;
        if (!threadManager || items.size() < 2 * taskSize) threadCount = 1;
        std::vector<Worker> workers(size_t(std::max(threadCount, 1)));
        TaskPool<Task> pool;
        Child whole = 0;
        if (!pool.run(threadManager, threadCount, progress, {items.data(), int(items.size()), 1, &whole},
                      [&](const Task& task, int thread) {
                          *task.out = buildRange(task, workers[size_t(thread)], pool, makeLeaf);
                      }))
            return;
        root = whole;
        for (const Bounds& item : items) box.add(item);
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

    struct Task {
        Bounds* items;
        int count, depth;
        Child* out;
    };
    struct alignas(128) Worker {
        Arena arena;
        WideTreeStatistics statistics;
    };
    struct Part {
        Bounds* items;
        int count;
        Bounds box;
    };

    template<class MakeLeaf>
    Child buildRange(const Task& task, Worker& worker, TaskPool<Task>& pool, MakeLeaf& makeLeaf) {
        worker.statistics.depth = std::max(worker.statistics.depth, task.depth);
        // A leaf of one item (see NDTree) is costly to test. So even a single item gets a node, whose box
        // spares most rays the test.
        const bool needsBox = leafSize == 1 && task.depth == 1;
        if (task.count <= leafSize && !needsBox) {
            worker.statistics.leaves++;
            auto* leaf = new (worker.arena.take(sizeof(Leaf), alignof(Leaf))) Leaf;
            makeLeaf(*leaf, task.items, task.count);
            return Child(leaf) | 1;
        }
        Part parts[nodeWidth];
        int count = divide(task, parts);
        worker.statistics.nodes++;
        auto* node = new (worker.arena.take(sizeof(Node), alignof(Node))) Node;
        for (int i = 0; i < nodeWidth; i++) {
            node->set(i, i < count ? parts[i].box : Bounds());
            node->child[i] = 0;
        }
        for (int i = 0; i < count; i++) {
            Task next{parts[i].items, parts[i].count, task.depth + 1, &node->child[i]};
            if (next.count > taskSize)
                pool.add(next);
            else
                *next.out = buildRange(next, worker, pool, makeLeaf);
        }
        return Child(node);
    }

    // Halves the part with the largest surface until the node is full. Below evenDepth it halves the part
    // with the most items, so that the tree ends.
    int divide(const Task& task, Part parts[nodeWidth]) {
        const bool even = task.depth > evenDepth;
        auto weight = [&](const Part& part) { return even ? float(part.count) : part.box.cost(); };
        parts[0] = {task.items, task.count, boundsOf(task.items, task.count)};
        int count = 1;
        while (count < nodeWidth) {
            Part* largest = nullptr;
            for (Part* part = parts; part < parts + count; part++)
                if (part->count > leafSize && (!largest || weight(*part) > weight(*largest))) largest = part;
            if (!largest) break;
            int below = even ? 0 : partition(*largest);
            if (below == 0 || below == largest->count) below = largest->count / 2;
            Bounds* middle = largest->items + below;
            parts[count++] = {middle, largest->count - below, boundsOf(middle, largest->count - below)};
            *largest = {largest->items, below, boundsOf(largest->items, below)};
        }
        return count;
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
