#pragma once

#include <algorithm>
#include <climits>
#include <vector>

namespace OrlKeloCore {

// Follows references from object to object. They can form rings, and a few dozen of them more paths than any
// walk could finish.
class ReferenceWalk {
public:
    ReferenceWalk() = default;
    explicit ReferenceWalk(int mostSteps) : stepsLeft(mostSteps) {}

    // Calls visit with the walk inside the target. False if it is there already, or has no step left.
    template<class Visit> bool follow(const void* target, const Visit& visit) {
        if (std::ranges::count(inside, target) > 0) {
            metRing = true;
            return false;
        }
        if (stepsLeft == 0) return false;
        stepsLeft--;
        inside.push_back(target);
        visit();
        inside.pop_back();
        return true;
    }

    bool hasMetRing() const { return metRing; }

private:
    std::vector<const void*> inside;
    int stepsLeft = INT_MAX;
    bool metRing = false;
};

} // namespace OrlKeloCore
