#pragma once

// Values that are asked for several times at one shading point, kept for each render thread, ray depth and
// side. Materials ask with a normal and a point of their own, such as a bump's or those of a sheet's far
// side: each value holds only for those with which it was asked for.

#include <kelo/context.h>

#include <cstring>
#include <vector>

namespace KUtils {

// Rays with the flag Bypass neither read nor write the cache.
template<class Value, RayFlags Bypass> class ShadeCache {
public:
    void begin(int numThreads) { threads = std::vector<Entries>(size_t(numThreads)); }
    void end() { threads.clear(); }
    void clear() {
        for (Entries& entries : threads) entries.clear();
    }

    const Value* find(const KeloContext& ctx) const {
        if (ctx.rayFlags & Bypass || !ctx.serial || size_t(ctx.threadIndex) >= threads.size()) return nullptr;
        const auto& entries = threads[size_t(ctx.threadIndex)];
        const size_t slot = size_t(ctx.slotIndex);
        return slot < entries.size() && entries[slot].key == Key(ctx) ? &entries[slot].value : nullptr;
    }
    void store(const KeloContext& ctx, const Value& value) {
        if (ctx.rayFlags & Bypass || !ctx.serial || size_t(ctx.threadIndex) >= threads.size()) return;
        auto& entries = threads[size_t(ctx.threadIndex)];
        const size_t slot = size_t(ctx.slotIndex);
        if (slot >= entries.size()) entries.resize(slot + 1);
        entries[slot] = {Key(ctx), value};
    }

private:
    struct Key {
        Key() = default;
        explicit Key(const KeloContext& ctx)
            : point(ctx.hitPoint), normal(ctx.normal), serial(ctx.serial ^ uint32_t(ctx.alphaCounts) << 31) {}
        // Compares the bits, so that values at an undefined point are found again, too.
        bool operator==(const Key& key) const { return !std::memcmp(this, &key, sizeof(Key)); }

        TracePoint point;
        Vector normal;
        uint32_t serial = 0; // 0: empty. Its highest bit also tells whether alpha counts.
    };
    static_assert(sizeof(Key) == sizeof(TracePoint) + sizeof(Vector) + sizeof(uint32_t), "has no gaps");
    struct Entry {
        Key key;
        Value value;
    };
    using Entries = std::vector<Entry>; // as many as the thread has needed
    std::vector<Entries> threads;
};

} // namespace KUtils
