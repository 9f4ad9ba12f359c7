#pragma once

#include <cstdint>

namespace OrlKeloCore {

// One level of a walk into children. A few bytes make a level, so a small file could use up the stack.
class Nesting {
public:
    static constexpr int limit = 200;

    Nesting() {
        if (depth++ == 0) walks++;
    }
    Nesting(const Nesting&) = delete;
    ~Nesting() { depth--; }

    bool isTooDeep() const { return depth > limit; }
    uint64_t walkNumber() const { return walks; } // the same on all levels of one walk

private:
    static inline thread_local int depth = 0;
    static inline thread_local uint64_t walks = 0;
};

} // namespace OrlKeloCore
