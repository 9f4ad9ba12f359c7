#pragma once

// Trees over triangles: how a ray finds its way, and where it hits.

#include "kelo/raytree/triangles.h"

namespace KUtils::raytree {

using Float8 = float __attribute__((vector_size(32)));
using Float16 = float __attribute__((vector_size(64)));
using Int8 = int __attribute__((vector_size(32)));

constexpr int walkStackSize = WideTree<StillTriangles>::deepest * (nodeWidth - 1) + 1;

namespace plain {
#define KELO_LANES_TARGET
#include "kelo/raytree/walk.inl"
} // namespace plain

namespace avx {
#define KELO_LANES_AVX
#define KELO_LANES_TARGET , gnu::target("avx2,fma,bmi,bmi2,lzcnt")
#include "kelo/raytree/walk.inl"
} // namespace avx

namespace avx512 {
#define KELO_LANES_AVX512
#define KELO_LANES_TARGET , gnu::target("avx512f,avx512vl,avx512dq,avx512bw,avx2,fma,bmi,bmi2,lzcnt")
#include "kelo/raytree/walk.inl"
#undef KELO_LANES_AVX512
#undef KELO_LANES_AVX
} // namespace avx512

inline const bool hasAvx =
    __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") && __builtin_cpu_supports("bmi2");
// Earlier processors also have the instructions for sixteen numbers, but run slower while they use them.
inline const bool hasFastAvx512 = hasAvx && __builtin_cpu_supports("avx512f") &&
                                  __builtin_cpu_supports("avx512vl") && __builtin_cpu_supports("avx512dq") &&
                                  __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vbmi2");

template<class Leaf, class Ask> bool walk(Child root, WalkRay& ray, const Ask& ask, TriangleHit& hit) {
    if (!ray.isValid()) return false;
    if (hasFastAvx512) return avx512::walk<Leaf>(root, ray, ask, hit);
    return hasAvx ? avx::walk<Leaf>(root, ray, ask, hit) : plain::walk<Leaf>(root, ray, ask, hit);
}

// A tree over triangles that the caller numbers from 0. It keeps copies of their corners, so that a leaf is
// one run of memory.
template<class Leaf> class TriangleTree {
public:
    using Triangle = typename Leaf::Triangle;
    using Bounds = typename Leaf::Bounds;

    // get(i) returns triangle i. Several threads call it. Triangles without an area are left out.
    template<class Get>
    void build(ProgressCallback* progress, ThreadManager* threadManager, int threadCount, int count,
               Get get) {
        tree.clear();
        if (threadCount <= 0) threadCount = getDefaultNumThreads();
        Items items(count);
        items.collect(threadManager, threadCount, get);
        tree.build(items.get(), threadManager, threadCount, progress,
                   [&](Leaf& leaf, const Bounds* item, int n) {
                       for (int i = 0; i < n; i++) leaf.set(i, item[i].index(), get(item[i].index()));
                   });
    }
    void clear() { tree.clear(); }
    bool isEmpty() const { return !tree.root; }
    int64_t getMemUsage() const { return tree.getMemUsage(); }
    const Bounds& getBounds() const { return tree.box; }
    const WideTreeStatistics& getStatistics() const { return tree.statistics; }

    // Whether it is worth to call intersect. A tree of one leaf has no node whose boxes would spare the
    // leaf's test.
    bool mayMeet(const WalkRay& ray) const { return tree.root && (!(tree.root & 1) || ray.meets(tree.box)); }
    // The nearest triangle strictly inside the ray's segment, which then ends there. A triangle for which
    // ends(face) is true also ends the search.
    template<class Ends> bool intersect(WalkRay& ray, const Ends& ends, TriangleHit& hit) const {
        return tree.root && walk<Leaf>(tree.root, ray, ends, hit);
    }
    // The nearest triangle, but for that with the id skip.
    bool intersect(const RayQuery& ray, int skip, TriangleHit& hit) const {
        WalkRay walkRay(ray, ray.getSideMode());
        walkRay.skip = skip;
        const auto never = [](int) { return false; };
        return mayMeet(walkRay) && intersect(walkRay, never, hit);
    }

    // Calls visit(face) for all triangles whose boxes come nearer than the radius, near ones first. visit may
    // lower radius2 on the way.
    template<class Visit>
    void visitNear(const Vector& place, const float& radius2, const Visit& visit) const {
        if (tree.root) visitNear(tree.root, place, radius2, visit);
    }

private:
    template<class Visit>
    static void visitNear(Child child, const Vector& place, const float& radius2, const Visit& visit) {
        if (child & 1) {
            const Leaf& leaf = *reinterpret_cast<const Leaf*>(child & ~Child(1));
            for (int i = 0; i < Leaf::size; i++)
                if (!std::isnan(leaf.corner[0][0][i])) visit(leaf.face[i]);
            return;
        }
        const auto& node = *reinterpret_cast<const typename Leaf::Node*>(child);
        std::pair<float, Child> near[nodeWidth];
        for (int i = 0; i < nodeWidth; i++) {
            StaticBox box;
            for (int k = 0; k < 3; k++) {
                box.min[k] = node.bounds[2 * k][i];
                box.max[k] = node.bounds[2 * k + 1][i];
            }
            near[i] = {node.child[i] ? box.distance2(place) : INFINITY, node.child[i]};
        }
        std::sort(near, near + nodeWidth);
        for (auto [distance2, next] : near)
            if (distance2 < radius2) visitNear(next, place, radius2, visit);
    }

    // The bounds of all triangles, made by several threads, each in its part of the memory.
    class Items {
    public:
        explicit Items(int count) : count(count), memory(new std::byte[size_t(count) * sizeof(Bounds)]) {}

        template<class Get> void collect(ThreadManager* threadManager, int threadCount, const Get& get) {
            struct Job : MultiThreadedFor {
                void iteration(int block, int*, int, int) override { work(block); }
                std::function<void(int)> work;
            } job;
            int blocks = (count + blockSize - 1) / blockSize;
            filled.resize(size_t(blocks));
            job.work = [&](int block) {
                int first = block * blockSize, last = std::min(first + blockSize, count);
                Bounds* out = data() + first;
                for (int i = first; i < last; i++) {
                    auto* bounds = new (out) Bounds;
                    if (!get(i).getBounds(*bounds) || !bounds->isWithinReach()) continue;
                    bounds->setIndex(i);
                    out++;
                }
                filled[size_t(block)] = int(out - data()) - first;
            };
            if (threadManager && threadCount > 1 && blocks > 1)
                static_cast<MultiThreadedFor&>(job).run(threadManager, blocks, threadCount, nullptr, 0);
            else
                for (int block = 0; block < blocks; block++) job.work(block);
        }
        std::span<Bounds> get() {
            Bounds* end = data();
            for (size_t block = 0; block < filled.size(); block++) {
                Bounds* first = data() + block * blockSize;
                end = first == end ? end + filled[block] : std::copy_n(first, filled[block], end);
            }
            return {data(), end};
        }

    private:
        static constexpr int blockSize = 1 << 14;

        Bounds* data() { return reinterpret_cast<Bounds*>(memory.get()); }

        int count;
        std::unique_ptr<std::byte[]> memory;
        std::vector<int> filled;
    };

    WideTree<Leaf> tree;
};

using StillTriangleTree = TriangleTree<StillTriangles>;

} // namespace KUtils::raytree
