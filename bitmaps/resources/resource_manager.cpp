// Keeps what can be loaded again, such as textures and meshes, below a limit of memory: what was used longest
// ago goes first.

#include "platform/environment.h"
#include "sdk/progress/progress_callback.h"
#include "sdk/system/system.h"
#include "sdk/text/format.h"
#include "sdk/threads/locks.h"

#include <kelo/use_clock.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstdio>
#include <deque>
#include <vector>

namespace KUtils {

struct ResourceRecord {
    Resource* resource = nullptr; // null: the record is free for another one
    void* userValue = nullptr;
    std::atomic<bool> wasLoaded = false, serialized = false; // serialized: loads and unloads one at a time
    std::atomic<int> loadedChildren = 0;
    int64_t size = 0;
    std::atomic<int> state = 0; // see State; above idle: the number of users that no Slot tells of
    std::atomic<int64_t> lastUse = 0;
};

namespace {

enum State { busy = 1, unloaded = 2, idle = 3 };

constexpr int64_t megabyte = 1 << 20;
constexpr int64_t ownSize = 208;

// Locks a record and returns its state. release() puts that back, or another one.
int acquire(ResourceRecord& record) {
    int state;
    for (SpinWait wait; (state = record.state.exchange(busy, std::memory_order_acquire)) == busy;)
        wait.step();
    return state;
}

void release(ResourceRecord& record, int state) { record.state.store(state, std::memory_order_release); }

bool purgesOldestFirst() {
    static const bool oldestFirst = [] {
        int value = 0;
        auto text = platform::getEnvironment("KELO_PURGE_ALGORITHM");
        return text && std::sscanf(text->c_str(), "%i", &value) == 1 && value != 0;
    }();
    return oldestFirst;
}

class DefaultResourceManager final : public ResourceManager {
public:
    DefaultResourceManager() {
        debugPrintf("[DefaultResourceManager] Constructor called\n");
        init(0, 200 * megabyte, nullptr, nullptr);
    }
    ~DefaultResourceManager() override {
        debugPrintf("[DefaultResourceManager] Destructor called\n");
        freeMemory();
    }

    void init(int threads, int64_t memoryLimit, ProgressCallback* callback, ThreadManager*) override {
        total = largestTotal = checkedTotal = ownSize;
        largestPiece = 0;
        clock = 0;
        warned = false;
        purgeEnd = {};
        limit = memoryLimit;
        progress = callback;
        access.setSlotCount(threads);
        slots = std::vector<Slot>(size_t(std::max(threads, 0)));
    }

    void freeMemory() override {
        std::lock_guard lock(registry);
        debugPrintf("[DefaultResourceManager] Freeing memory\n");
        debugPrintf("[DefaultResourceManager] %i resources stored\n", int(records.size() - unused.size()));
        auto loaded = std::count_if(records.begin(), records.end(),
                                    [](auto& r) { return r.resource && r.state > unloaded; });
        debugPrintf("[DefaultResourceManager] %i loaded resources\n", int(loaded));
        debugPrintf("[DefaultResourceManager] Max. actual memory usage: %u MB\n",
                    unsigned(largestTotal / megabyte));

        freeing = true;
        int cleaned = 0, before;
        do { // children first, then their parents
            before = cleaned;
            for (size_t i = 0; i < records.size(); i++) {
                ResourceRecord& record = records[i];
                if (!record.resource || record.state <= unloaded || record.loadedChildren) continue;
                unload(0, record);
                cleaned++;
            }
        } while (cleaned > before);
        for (ResourceRecord& record : records)
            if (record.resource) record.resource->record = nullptr;
        debugPrintf("[DefaultResourceManager] %i resources cleaned\n", cleaned);
        records.clear();
        unused.clear();
        for (Slot& slot : slots) std::fill(std::begin(slot.held), std::end(slot.held), nullptr);
        total = largestTotal = checkedTotal = ownSize;
        progress = nullptr;
        warned = freeing = false;
        purgeEnd = {};
    }

    void addResource(int, Resource* resource, void* userValue) override {
        if (!resource->isManaged()) {
            resource->record = nullptr;
            return;
        }
        std::lock_guard lock(registry);
        ResourceRecord* record;
        if (unused.empty()) {
            record = &records.emplace_back();
        } else {
            record = unused.back();
            unused.pop_back();
        }
        total += resource->getMemUsage();
        record->userValue = userValue;
        record->wasLoaded = false;
        record->serialized =
            resource->parent && resource->parent->record && resource->parent->record->serialized;
        record->loadedChildren = 0;
        record->lastUse = 0;
        record->size = 0;
        record->state = unloaded;
        record->resource = resource;
        resource->record = record;
    }

    // Doesn't unload the resource: its owner does that, or frees the memory by itself.
    void removeResource(int, Resource* resource) override {
        if (!resource || !resource->record) return;
        std::lock_guard lock(registry);
        ResourceRecord* record = std::exchange(resource->record, nullptr);
        record->resource = nullptr;
        if (freeing) return;
        if (record->state >= idle && resource->parent && resource->parent->record)
            resource->parent->record->loadedChildren--;
        total -= resource->getMemUsage();
        unused.push_back(record);
    }

    void useResource(int thread, Resource* resource) override {
        if (!resource || !resource->record) return;
        ResourceRecord& record = *resource->record;
        stamp(record);
        if (record.state.load(std::memory_order_acquire) >= idle && hasOwnSlot(thread) &&
            slots[size_t(thread)].hold(record))
            return;
        int state = acquire(record);
        if (state != unloaded) {
            release(record, state + 1);
            return;
        }
        try {
            std::unique_lock lock(loading, std::defer_lock);
            if (record.serialized) lock.lock();
            record.size = resource->load(this, thread, record.userValue);
        } catch (...) {
            release(record, unloaded);
            throw;
        }
        if (resource->parent && resource->parent->record) resource->parent->record->loadedChildren++;
        record.loadedChildren = 0;
        record.wasLoaded = true;
        raise(largestPiece, record.size);
        addMemUsage(record.size);
        release(record, idle + 1);
        if (const int slot = getSlot(thread); slot >= 0) slots[size_t(slot)].loaded = true;
    }
    void releaseResource(int thread, Resource* resource, int) override {
        if (!resource || !resource->record) return;
        if (hasOwnSlot(thread) && slots[size_t(thread)].release(*resource->record)) return;
        int state = acquire(*resource->record);
        release(*resource->record, state > idle ? state - 1 : state);
    }
    void touchParent(int thread, Resource* resource) override {
        if (resource && resource->parent && resource->parent->record) stamp(*resource->parent->record);
    }

    int64_t getMemUsage() override { return total; }
    void addMemUsage(int64_t delta) override {
        if (delta) raise(largestTotal, total += delta);
    }
    void subMemUsage(int64_t bytes) override { total -= bytes; }
    void updateMemUsage(int64_t size, int64_t* last) override {
        addMemUsage(size - std::atomic_ref(*last).exchange(size));
    }
    void setMemLimit(int64_t value) override { limit = value; }

    int isLoaded(Resource* resource) override {
        return resource && resource->record && resource->record->state >= idle;
    }
    int wasLoaded(Resource* resource) override {
        return resource && resource->record && resource->record->wasLoaded;
    }

    // Threads without a slot of their own share the last one.
    void beginAccess(int thread) override {
        const int slot = getSlot(thread);
        if (slot < 0) return;
        access.enterShared(slot);
        const bool over = overLimit();
        if (over || slots[size_t(slot)].loaded) {
            slots[size_t(slot)].loaded = false;
            clock.fetch_add(1, std::memory_order_relaxed);
        }
        const auto stillOver = [this] { // another thread may have purged by now
            checkedTotal = 0;
            return overLimit();
        };
        if (!over || !access.tryEnterExclusive(slot, stillOver)) return;
        try {
            purge(thread);
        } catch (...) {
            access.leaveExclusive(slot);
            access.leaveShared(slot);
            throw;
        }
        access.leaveExclusive(slot);
    }
    void endAccess(int thread) override {
        if (const int slot = getSlot(thread); slot >= 0) access.leaveShared(slot);
    }
    void lockExclusive(int thread) override {
        if (hasSlot(thread)) access.enterExclusive(thread);
        registry.lock();
    }
    void unlockExclusive(int thread) override {
        registry.unlock();
        if (hasSlot(thread)) access.leaveExclusive(thread);
    }

    void setSerialized(Resource* resource) override {
        if (resource && resource->record) resource->record->serialized = true;
    }
    double getParentAge(Resource* resource) override {
        if (!resource || !resource->parent || !resource->parent->record) return 0;
        return double(clock - resource->parent->record->lastUse);
    }
    const std::atomic<int64_t>& getClock() const { return clock; }

private:
    // What one thread has loaded and holds. Threads that each keep their own list need not wait for each
    // other when all of them hit the same object. Entries stay in their places: a purge may read them
    // meanwhile.
    struct alignas(128) Slot {
        std::atomic<bool> loaded = false;
        std::atomic<ResourceRecord*> held[30] = {};

        Slot() = default;
        Slot(const Slot&) {}

        bool hold(ResourceRecord& record) { return replace(nullptr, &record); }
        bool release(ResourceRecord& record) { return replace(&record, nullptr); }

    private:
        bool replace(ResourceRecord* before, ResourceRecord* now) {
            for (auto& place : held) { // nested jobs may share a slot
                ResourceRecord* found = place.load(std::memory_order_relaxed);
                if (found == before && place.compare_exchange_strong(found, now)) return true;
            }
            return false;
        }
    };

    bool hasSlot(int thread) const { return thread >= 0 && thread < access.getSlotCount(); }
    bool hasOwnSlot(int thread) const { return thread >= 0 && thread < access.getSlotCount() - 1; }
    int getSlot(int thread) const { return hasSlot(thread) ? thread : access.getSlotCount() - 1; }

    // Marks a resource as just used. `clock` goes on only after loads and while memory is over the limit: at
    // other times threads only read it.
    void stamp(ResourceRecord& record) {
        int64_t now = clock.load(std::memory_order_relaxed);
        if (record.lastUse.load(std::memory_order_relaxed) != now)
            record.lastUse.store(now, std::memory_order_relaxed);
    }

    static void raise(std::atomic<int64_t>& largest, int64_t value) {
        int64_t known = largest;
        while (value > known && !largest.compare_exchange_weak(known, value)) {
        }
    }

    // A resource that takes more than half of the limit comes on top of it: no other could be unloaded in its
    // place, and it would be loaded and unloaded again and again.
    int64_t getAllowed() const {
        const int64_t allowed = limit.load(std::memory_order_relaxed);
        const int64_t piece = largestPiece.load(std::memory_order_relaxed);
        return allowed > 0 && piece > allowed / 2 ? allowed + piece : allowed;
    }

    // limit above 0: bytes that may be taken; below 0: bytes of the machine's memory that shall stay free,
    // which is looked up when something has changed.
    bool overLimit() {
        const int64_t now = total.load(std::memory_order_relaxed), allowed = getAllowed();
        if (allowed >= 0) return allowed && now > allowed;
        if (checkedTotal.load(std::memory_order_relaxed) == now) return false;
        checkedTotal = now;
        return getAvailableMemoryMB() * megabyte <= -allowed;
    }

    // In a purge only.
    bool isIdle(const ResourceRecord& record) const {
        return record.resource && record.state == idle && record.loadedChildren == 0 &&
               !std::binary_search(held.begin(), held.end(), &record);
    }
    // A thread may release a resource while this runs, but holds none that it did not hold before.
    void findHeld() {
        held.clear();
        for (const Slot& slot : slots)
            for (const auto& place : slot.held)
                if (const ResourceRecord* record = place.load(std::memory_order_acquire))
                    held.push_back(record);
        std::sort(held.begin(), held.end());
    }

    void unload(int thread, ResourceRecord& record) {
        Resource* resource = record.resource;
        if (acquire(record) != unloaded) {
            // The resource may call this manager while it unloads, and must then count as unloaded.
            record.size = 0;
            release(record, unloaded);
            std::unique_lock lock(loading, std::defer_lock);
            if (record.serialized) lock.lock();
            int64_t bytes = resource->unload(this, thread, record.userValue);
            total -= bytes;
            if (resource->parent && resource->parent->record) {
                ResourceRecord& parent = *resource->parent->record;
                parent.loadedChildren--;
                parent.lastUse = std::max<int64_t>(parent.lastUse, record.lastUse);
            }
        } else
            release(record, unloaded);
    }

    bool isAborted() { return progress && progress->GetAbort(); }

    // Runs while no other thread has access to resources.
    void purge(int thread) {
        std::lock_guard lock(registry);
        if (progress) progress->beginStep("Unloading geometry...");
        findHeld();
        auto now = std::chrono::steady_clock::now();
        if (progress && !warned && purgeEnd.time_since_epoch().count() &&
            now - purgeEnd <= std::chrono::seconds(1)) {
            warned = true;
            progress->WarningMsg("Performance loss: dynamic memory limit too low\n");
            progress->WarningMsg("It is dynMemLimit of SettingsRaycaster, now %i MB\n",
                                 int(limit / megabyte));
        }
        const int64_t base = limit >= 0 ? getAllowed() : total.load();
        if (purgesOldestFirst())
            purgeOldest(thread, base - std::max(total - base * 70 / 100, 50 * megabyte));
        else
            purgeByAge(thread, std::min(std::max(base - 50 * megabyte, 50 * megabyte), base * 90 / 100));
        purgeEnd = std::chrono::steady_clock::now();
        if (progress) progress->endStep();
    }

    // Unloads resources that are more than half as old as the oldest one, and does so again until the target
    // is reached.
    void purgeByAge(int thread, int64_t target) {
        while (total > target && !isAborted()) {
            int64_t oldest = 0;
            for (const ResourceRecord& record : records)
                if (isIdle(record)) oldest = std::max<int64_t>(oldest, clock - record.lastUse);
            if (oldest == 0) return;
            for (size_t i = 0; i < records.size() && !isAborted(); i++)
                if (isIdle(records[i]) && clock - records[i].lastUse > oldest / 2) unload(thread, records[i]);
        }
    }

    void purgeOldest(int thread, int64_t target) {
        std::vector<ResourceRecord*> candidates;
        for (ResourceRecord& record : records)
            if (isIdle(record)) candidates.push_back(&record);
        std::stable_sort(candidates.begin(), candidates.end(),
                         [](const auto* a, const auto* b) { return a->lastUse < b->lastUse; });
        for (ResourceRecord* record : candidates) {
            if (total <= target || isAborted()) return;
            if (isIdle(*record)) unload(thread, *record);
        }
    }

    std::deque<ResourceRecord> records; // each stays where it is: other threads hold pointers
    std::vector<ResourceRecord*> unused;
    std::atomic<int64_t> total = ownSize, largestTotal = ownSize, checkedTotal = ownSize, limit = 0;
    std::atomic<int64_t> largestPiece = 0;
    std::atomic<int64_t> clock = 0;
    ProgressCallback* progress = nullptr;
    ThreadSlotLock access;
    std::vector<Slot> slots;
    std::vector<const ResourceRecord*> held; // by threads, as of the last purge
    std::recursive_mutex registry, loading;
    bool warned = false, freeing = false;
    std::chrono::steady_clock::time_point purgeEnd;
};

} // namespace

ResourceManager* newDefaultResourceManager() { return new DefaultResourceManager; }
void deleteDefaultResourceManager(ResourceManager* manager) { delete manager; }
const std::atomic<int64_t>& getUseClock(const ResourceManager& manager) {
    return static_cast<const DefaultResourceManager&>(manager).getClock();
}

} // namespace KUtils
