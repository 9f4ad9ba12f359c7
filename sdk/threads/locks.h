#pragma once

// Locks for what render threads share: held for moments, taken millions of times.

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

// Between two tries to get something that another thread has.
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
    // Without a reader it does nothing.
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

// Many threads that enter all the time, each through a slot of its own, against a rare one that must be
// alone. Who is in may ask to be alone: it counts as outside while it waits.
class ThreadSlotLock {
public:
    void setSlotCount(int n) {
        slots = n > 0 ? std::make_unique<Slot[]>(size_t(n)) : nullptr;
        count = n;
        owner = -1;
        depth = 0;
    }
    int getSlotCount() const { return count; }

    void enterShared(int i) {
        slots[i].lock();
        slots[i].inside++;
        slots[i].unlock();
    }
    void leaveShared(int i) {
        slots[i].lock();
        slots[i].inside--;
        slots[i].unlock();
    }

    void enterExclusive(int i) {
        slots[i].lock();
        int inside = std::exchange(slots[i].inside, 0);
        slots[i].unlock();
        alone.lock();
        if (depth++ && owner == i) return;
        slots[i].saved = inside;
        for (int j = 0; j < count; j++) {
            if (j == i) continue;
            for (SpinWait wait;; wait.step()) {
                slots[j].lock();
                if (slots[j].inside == 0) break; // and stays locked
                slots[j].unlock();
            }
        }
        owner = i;
    }
    void leaveExclusive(int i) {
        if (--depth == 0) {
            owner = -1;
            slots[i].lock();
            slots[i].inside = slots[i].saved;
            slots[i].unlock();
            for (int j = 0; j < count; j++)
                if (j != i) slots[j].unlock();
        }
        alone.unlock();
    }

private:
    struct alignas(128) Slot {
        void lock() {
            for (SpinWait wait; busy.test_and_set(std::memory_order_acquire);) wait.step();
        }
        void unlock() { busy.clear(std::memory_order_release); }

        std::atomic_flag busy;
        int inside = 0, saved = 0;
    };

    std::unique_ptr<Slot[]> slots;
    std::recursive_mutex alone;
    int count = 0, owner = -1, depth = 0;
};
