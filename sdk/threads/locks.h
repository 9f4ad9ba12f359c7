#pragma once

// Locks for what render threads share: held for moments, taken millions of times.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <cstdint>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

// Waits between two tries to take a lock.
class SpinWait {
public:
    void step() {
        if (++count < 200)
            __builtin_ia32_pause();
        else if (count < 2000)
            std::this_thread::yield();
        else
            std::this_thread::sleep_for(std::chrono::microseconds(50));
    }

private:
    int count = 0;
};

// One word: many readers or one writer. Readers give way to a writer that waits.
class RWSpinLock {
public:
    void lockWrite() {
        for (SpinWait wait;; wait.step()) {
            uint32_t v = word;
            if ((v & ~waiting) == 0 && word.compare_exchange_weak(v, writing, std::memory_order_acquire))
                return;
            if (v && !(v & waiting)) word.compare_exchange_weak(v, v | waiting, std::memory_order_relaxed);
        }
    }
    void unlockWrite() { word.fetch_and(waiting, std::memory_order_release); }
    void lockRead() {
        for (SpinWait wait;; wait.step()) {
            uint32_t v = word.load(std::memory_order_relaxed);
            if (!(v & (writing | waiting)) && word.compare_exchange_weak(v, v + 1, std::memory_order_acquire))
                return;
        }
    }
    // Without a reader inside it does nothing.
    void unlockRead() {
        uint32_t v = word.load(std::memory_order_relaxed);
        while (v & readers && !word.compare_exchange_weak(v, v - 1, std::memory_order_release)) {
        }
    }

    // for std::lock_guard and std::shared_lock
    void lock() { lockWrite(); }
    void unlock() { unlockWrite(); }
    void lock_shared() { lockRead(); }
    void unlock_shared() { unlockRead(); }

private:
    static constexpr uint32_t writing = 1u << 31, waiting = 1u << 30, readers = waiting - 1;

    std::atomic<uint32_t> word = 0;
};

// Many threads that enter all the time against a rare one that must be alone. Those that enter only count
// themselves, each in a slot of its own; threads that have to share one cost each other time, no more.
class ThreadSlotLock {
public:
    void setSlotCount(int n) {
        slots = n > 0 ? std::make_unique<Slot[]>(size_t(n)) : nullptr;
        count = n;
    }
    int getSlotCount() const { return count; }

    void enterShared(int i) {
        while (++slots[i].inside < 0 && owner != std::this_thread::get_id()) {
            slots[i].inside--;
            for (SpinWait wait; slots[i].inside < 0; wait.step()) {
            }
        }
    }
    void leaveShared(int i) { slots[i].inside--; }

    // For a thread that is inside as often as its slot says. It counts as outside until leaveExclusive.
    void enterExclusive(int i) {
        int own = slots[i].inside;
        while (own > 0 && !slots[i].inside.compare_exchange_weak(own, 0)) {
        }
        alone.lock();
        becomeAlone(std::max(own, 0));
    }
    // For a thread that is inside once: takes the lock if isWanted() still holds when its turn comes. False
    // also when other threads share its slot.
    template<class Wanted> bool tryEnterExclusive(int i, const Wanted& isWanted) {
        int own = 1;
        if (!slots[i].inside.compare_exchange_strong(own, 0)) return false;
        alone.lock();
        if (isWanted()) {
            becomeAlone(1);
            return true;
        }
        slots[i].inside++;
        alone.unlock();
        return false;
    }
    void leaveExclusive(int i) {
        slots[i].inside += saved.back();
        saved.pop_back();
        if (saved.empty()) {
            owner = std::thread::id();
            for (int j = 0; j < count; j++) slots[j].inside -= closed;
        }
        alone.unlock();
    }

private:
    static constexpr int closed = INT_MIN; // added to a slot that nobody may enter

    struct alignas(128) Slot {
        std::atomic<int> inside = 0;
    };

    void becomeAlone(int inside) {
        saved.push_back(inside);
        if (saved.size() > 1) return;
        owner = std::this_thread::get_id();
        for (int i = 0; i < count; i++) {
            int nobody = 0;
            for (SpinWait wait; !slots[i].inside.compare_exchange_weak(nobody, closed); nobody = 0)
                wait.step();
        }
    }

    std::unique_ptr<Slot[]> slots;
    int count = 0;
    std::atomic<std::thread::id> owner;
    std::recursive_mutex alone;
    std::vector<int> saved; // of the owner, one for each time that it wanted to be alone
};
