/*
 * Turns stream, index, dimension and component into a number by way of a 32-bit point. The base 2
 * table makes the point from a running index; the point read as a fraction is the first
 * coordinate, and its reversed bits lead through the base 3 table to the second. Both tables come
 * from fixed seeds and are built once, on first use. A change to the seeds, the generator or the
 * order of its draws changes the numbers.
 */
#include "sdk/sampling/sampler_tables.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

// The generator of drand48, of which 30 bits are used.
class Generator {
public:
    explicit Generator(uint64_t seed) : state(seed) {}

    void shuffle(std::vector<unsigned>& values) {
        // Each place swaps with itself or a later one. The last place has no choice left and draws
        // nothing.
        for (size_t i = 0; i + 1 < values.size(); i++)
            std::swap(values[i], values[i + below(values.size() - i)]);
    }

private:
    size_t below(size_t n) {
        state = (state * 0x5DEECE66D + 11) & 0xFFFFFFFFFFFF;
        // Scales 30 bits down to 0 .. n - 1: half the range, 2^29, with n = 3 gives 1.
        return size_t((state >> 18) * n >> 30);
    }

    uint64_t state;
};

std::vector<uint16_t> inverted(const std::vector<uint16_t>& permutation) {
    std::vector<uint16_t> inverse(permutation.size());
    // The entries serve as indices, so they must be a permutation of 0 .. size - 1.
    for (size_t i = 0; i < permutation.size(); i++) inverse[permutation[i]] = uint16_t(i);
    return inverse;
}

struct SamplerTables {
    std::vector<uint16_t> base3 = buildPermutation(10, 3, 2);
    std::vector<uint16_t> base2 = inverted(buildPermutation(16, 2, 1));

    static const SamplerTables& get() {
        // The language lets one thread build the tables while others that arrive meanwhile wait.
        static const SamplerTables tables;
        return tables;
    }

    uint32_t point(uint32_t stream, uint32_t index, uint32_t dimension, uint32_t component) const {
        uint32_t step = (index >> 16) * 239 + 1024;
        // Streams start 256 apart, and below index 65536 a dimension adds 1024. Halving the
        // component gives both halves of a pair the same point. Sums wrap at 32 bits.
        uint32_t x = stream * 256 + index + step * (dimension + component / 2);
        // The low half of x goes to the top, so neighbouring indices land far apart: index 1 lies
        // half the range from index 0.
        return uint32_t(base2[x & 0xFFFF]) << 16 | base2[x >> 16];
    }
    double first(uint32_t point) const { return point / 4294967296.0; }
    double second(uint32_t point) const;
};

uint32_t reverseBits(uint32_t v) {
    v = v >> 16 | v << 16;
    v = (v >> 8 & 0x00FF00FF) | (v & 0x00FF00FF) << 8;
    v = (v >> 4 & 0x0F0F0F0F) | (v & 0x0F0F0F0F) << 4;
    v = (v >> 2 & 0x33333333) | (v & 0x33333333) << 2;
    return (v >> 1 & 0x55555555) | (v & 0x55555555) << 1;
}

double SamplerTables::second(uint32_t point) const {
    constexpr uint32_t size = 59049; // 3^10
    // The first coordinate is this index with its bits mirrored, so both coordinates belong to the
    // same index, as in a Halton sequence.
    uint32_t index = reverseBits(point);
    // The lower ten base 3 digits become the upper ones. Digits past the twentieth are dropped,
    // which keeps the result below 1.
    uint64_t value = uint64_t(base3[index % size]) * size + base3[index / size % size];
    return double(value) / (double(size) * size);
}

} // namespace

// base to the power of digits may be 65536 at most, or the entries do not fit 16 bits.
std::vector<uint16_t> buildPermutation(int digits, unsigned base, uint64_t seed) {
    Generator generator(seed);
    std::vector<unsigned> digit(base);
    std::iota(digit.begin(), digit.end(), 0);
    std::vector<uint16_t> entries{0};
    for (int i = 0; i < digits; i++) {
        size_t size = entries.size();
        std::vector<uint16_t> longer(size * base);
        for (size_t j = 0; j < size; j++) {
            // The digits are not put back in order between shuffles, so each result builds on the
            // one before.
            generator.shuffle(digit);
            // The new highest digit k of the index becomes the lowest of the entry. Unshuffled,
            // {0, 1} in base 2 grows to {0, 2, 1, 3}.
            for (size_t k = 0; k < base; k++) longer[j + k * size] = uint16_t(entries[j] * base + digit[k]);
        }
        entries = std::move(longer);
    }
    return entries;
}

uint32_t pixelSeed(int x, int y) {
    const double wave = std::sin(x * 12.9898 + y * 78.233) * 43758.5453;
    // The difference can round up to 1, which the mask turns into 0. With 24 bits, the factor 256
    // in point() just fills 32.
    return uint32_t((wave - std::floor(wave)) * 0x1p24) & 0xFFFFFF;
}

void initSamplerTables() { SamplerTables::get(); }

double getSamplerValue(uint32_t stream, uint32_t index, uint32_t dimension, uint32_t component) {
    const SamplerTables& tables = SamplerTables::get();
    uint32_t point = tables.point(stream, index, dimension, component);
    return component % 2 ? tables.second(point) : tables.first(point);
}

std::pair<float, float> getSamplerValuePair(uint32_t stream, uint32_t index, uint32_t dimension,
                                            uint32_t component) {
    const SamplerTables& tables = SamplerTables::get();
    uint32_t point = tables.point(stream, index, dimension, component);
    return {float(tables.first(point)), float(tables.second(point))};
}

const std::vector<uint16_t>& getSamplerBase2Entries() { return SamplerTables::get().base2; }
const std::vector<uint16_t>& getSamplerBase3Entries() { return SamplerTables::get().base3; }
