#pragma once

#include <algorithm>
#include <vector>

namespace OrlKeloCore {

// Follows references from object to object. They can form rings, and a few of them more paths than any walk
// could finish.
class ReferenceWalk {
public:
    enum Step {
        followed,
        backInRing, // the walk is inside the target already
        tooFar,     // no real scene holds so many references, or so many inside each other
    };

    // Calls visit with the walk inside the target, if it gets there.
    template<class Visit> Step follow(const void* target, const Visit& visit) {
        if (std::ranges::count(inside, target) > 0) {
            metRing = true;
            return backInRing;
        }
        if (steps == maxSteps || inside.size() == maxInside) return tooFar;
        steps++;
        inside.push_back(target);
        visit();
        inside.pop_back();
        return followed;
    }

    bool hasMetRing() const { return metRing; }

private:
    static constexpr int maxSteps = 256;
    static constexpr size_t maxInside = 16;

    std::vector<const void*> inside;
    int steps = 0;
    bool metRing = false;
};

} // namespace OrlKeloCore
