#pragma once

// What a material or light hands out for one shading point, kept for the next. All materials of one kind
// share the samplers: a render thread makes as many as it ever needs at a time, however many materials there
// are.

#include <atomic>
#include <deque>
#include <mutex>
#include <utility>
#include <vector>

namespace KUtils {

// Samplers are made once and filled anew for each point. take answers null outside of begin and end.
template<class Sampler> class SamplerPool {
public:
    ~SamplerPool() { end(); }

    void begin() {
        if (std::exchange(isOpen, true)) return;
        std::lock_guard lock(mutex);
        openPools++;
    }
    void end() { // the last pool that ends frees all samplers
        if (!std::exchange(isOpen, false)) return;
        std::lock_guard lock(mutex);
        if (--openPools > 0) return;
        while (stocks) delete std::exchange(stocks, stocks->next);
        round++;
    }

    Sampler* take() {
        if (!isOpen) return nullptr;
        Stock& stock = getStock();
        if (stock.free.empty()) return &stock.all.emplace_back().sampler;
        Sampler* sampler = stock.free.back();
        stock.free.pop_back();
        return sampler;
    }
    void giveBack(Sampler* sampler) { // on the thread that took it
        if (sampler && isOpen) getStock().free.push_back(sampler);
    }

private:
    // Each sampler has cache lines of its own: all are written at every hit, and those of other threads may
    // lie next to them.
    struct alignas(128) Slot {
        Sampler sampler;
    };
    struct alignas(128) Stock {
        explicit Stock(Stock* next) : next(next) { free.reserve(16); }

        std::deque<Slot> all; // a deque, as that never moves them
        std::vector<Sampler*> free;
        Stock* const next;
    };

    // Of the calling thread.
    static Stock& getStock() {
        struct Own {
            Stock* stock = nullptr;
            unsigned round = 0;
        };
        static thread_local Own kept;
        Own own = kept; // read as a whole: each access looks for the thread's data anew
        if (own.round != round.load(std::memory_order_relaxed)) {
            std::lock_guard lock(mutex);
            kept = own = {stocks = new Stock(stocks), round};
        }
        return *own.stock;
    }

    // Nothing here has a destructor: one of the threads' would keep the plug-in's library loaded, and one at
    // the program's end would free what a render still uses.
    static inline std::mutex mutex;
    static inline int openPools = 0;
    static inline Stock* stocks = nullptr;         // the latest of all threads, a list
    static inline std::atomic<unsigned> round = 1; // grows when they are freed

    bool isOpen = false;
};

} // namespace KUtils
