#pragma once

#include <atomic>
#include <memory>

namespace KUtils {

// The part of an image that a thread renders at a time.
struct Bucket {
    int x0, y0, x1, y1;
    // Two machines may render the same bucket. The first to finish it claims it, and only its pixels count.
    std::shared_ptr<std::atomic<bool>> claimed = nullptr; // null: one machine renders it

    bool isClaimed() const { return claimed && *claimed; }
    bool claim() const { return !claimed || !claimed->exchange(true); } // false: the other one was first
};

} // namespace KUtils
