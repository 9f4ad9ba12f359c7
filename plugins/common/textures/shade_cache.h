#pragma once

// Values that are asked for several times at one shading point, kept for each render thread, ray depth and
// side.

#include <kelo/context.h>

#include <algorithm>
#include <vector>

namespace KUtils {

// Rays with the flag Bypass neither read nor write the cache.
template<class Value, RayFlags Bypass> class ShadeCache {
public:
    void begin(int numThreads) { threads = std::vector<Thread>(size_t(numThreads)); }
    void end() { threads.clear(); }
    void clear() {
        for (Thread& thread : threads) thread.entries.clear();
    }

    const Value* find(const KeloContext& ctx) const {
        if (ctx.rayFlags & Bypass || !ctx.serial || size_t(ctx.threadIndex) >= threads.size()) return nullptr;
        const auto& entries = threads[size_t(ctx.threadIndex)].entries;
        const size_t slot = size_t(ctx.slotIndex);
        return slot < entries.size() && entries[slot].serial == ctx.serial ? &entries[slot].value : nullptr;
    }
    void store(const KeloContext& ctx, const Value& value) {
        if (ctx.rayFlags & Bypass || !ctx.serial || size_t(ctx.threadIndex) >= threads.size()) return;
        auto& entries = threads[size_t(ctx.threadIndex)].entries;
        const size_t slot = size_t(ctx.slotIndex);
        if (slot >= entries.size()) entries.resize(std::max<size_t>(16, slot + 1));
        entries[slot] = {ctx.serial, value};
    }

private:
    struct Entry {
        uint32_t serial = 0; // 0: empty
        Value value;
    };
    struct alignas(128) Thread {
        std::vector<Entry> entries;
    };
    std::vector<Thread> threads;
};

} // namespace KUtils
