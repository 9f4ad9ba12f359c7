#pragma once

// The bundles that render servers have taken. Their results count only when all of a bundle's are there, so
// that the bundles of a server that is lost can be rendered again by others, and no sample is missed or
// counted twice.

#include "engines/rt/work/bundle.h"

#include <chrono>
#include <deque>
#include <list>

namespace KUtils {

class Loans {
public:
    struct Loan {
        uint32_t server;
        Bundle bundle;
        uint64_t missing; // positions
        std::vector<ResultBlock> blocks = {};
        std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
    };

    void lend(uint32_t server, Bundle);
    // All blocks of the bundle when this one completes it, else none.
    std::vector<ResultBlock> takeBack(uint32_t server, ResultBlock);
    void callIn(uint32_t server);
    std::optional<Bundle> takeUnfinished();
    // The one that has been out for longest, if it is that old.
    std::optional<Loan> takeOverdue(std::chrono::steady_clock::duration age);
    void clear();

private:
    std::list<Loan> loans; // the oldest stands first
    std::deque<Bundle> unfinished;
};

} // namespace KUtils
