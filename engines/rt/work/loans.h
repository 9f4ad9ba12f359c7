#pragma once

// The bundles that render servers have taken. Their results count only when all of a bundle's are there, so
// that the bundles of a server that is lost can be rendered again by others, and no sample is missed or
// counted twice.

#include "engines/rt/work/bundle.h"

#include <deque>
#include <list>

namespace KUtils {

class Loans {
public:
    void lend(uint32_t server, Bundle);
    // All blocks of the bundle when this one completes it, else none.
    std::vector<ResultBlock> takeBack(uint32_t server, ResultBlock);
    void callIn(uint32_t server);
    std::optional<Bundle> takeUnfinished();
    void clear();

private:
    struct Loan {
        uint32_t server;
        Bundle bundle;
        uint64_t missing; // positions
        std::vector<ResultBlock> blocks = {};
    };

    std::list<Loan> loans;
    std::deque<Bundle> unfinished;
};

} // namespace KUtils
