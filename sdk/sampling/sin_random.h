#pragma once

// The generator of drand48, stirred with the bits of a sine. Patterns and meshes rely on its very numbers.

#include <bit>
#include <cmath>
#include <cstdint>

namespace KUtils {

class SinRandom {
public:
    explicit SinRandom(int64_t seed) : state(uint64_t(seed)) { step(); }
    static SinRandom from(uint64_t state) { // starts at this very state
        SinRandom random(0);
        random.state = state;
        return random;
    }

    // in [0, 1)
    double next() {
        step();
        return double(state >> 18) / (1 << 30);
    }

private:
    void step() {
        const uint64_t x = state * 0x5DEECE66D + 11;
        const double mixer = std::sin(double(int64_t(x) >> 16));
        state = (x + (std::bit_cast<uint64_t>(mixer) >> 32)) & ((uint64_t(1) << 48) - 1);
    }

    uint64_t state;
};

} // namespace KUtils
