#pragma once

namespace OrlKeloCore {

// One level of a walk into children. A few bytes make a level, so a small file could use up the stack.
class Nesting {
public:
    static constexpr int limit = 200;

    Nesting() { depth++; }
    Nesting(const Nesting&) = delete;
    ~Nesting() { depth--; }

    bool isTooDeep() const { return depth > limit; }

private:
    static inline thread_local int depth = 0;
};

} // namespace OrlKeloCore
