#pragma once

// What a material or light hands out for one shading point, kept for the next: one pool a render thread,
// without locks, and without allocation once a thread has as many as it ever needs at a time.

#include <kelo/context.h>

#include <deque>
#include <vector>

namespace KUtils {

// Samplers are made once and filled anew for each point. take answers null outside of begin and end.
template<class Sampler> class SamplerPool {
public:
    void begin(int numThreads) {
        pools = std::vector<Pool>(size_t(numThreads));
        for (Pool& pool : pools) pool.free.reserve(16); // keeps the threads' lists in different cache lines
    }
    void end() { pools.clear(); }

    Sampler* take(const KeloContext& ctx) {
        if (size_t(ctx.threadIndex) >= pools.size()) return nullptr;
        Pool& pool = pools[size_t(ctx.threadIndex)];
        if (pool.free.empty()) return &pool.all.emplace_back().sampler;
        Sampler* sampler = pool.free.back();
        pool.free.pop_back();
        return sampler;
    }
    void giveBack(const KeloContext& ctx, Sampler* sampler) { // on the thread that took it
        if (sampler && size_t(ctx.threadIndex) < pools.size())
            pools[size_t(ctx.threadIndex)].free.push_back(sampler);
    }

private:
    // Each sampler has cache lines of its own: all are written at every hit, and those of other threads may
    // lie next to them.
    struct alignas(128) Slot {
        Sampler sampler;
    };
    struct alignas(128) Pool {
        std::deque<Slot> all; // a deque, as that never moves them
        std::vector<Sampler*> free;
    };
    std::vector<Pool> pools;
};

} // namespace KUtils
