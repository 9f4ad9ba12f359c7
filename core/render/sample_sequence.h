#pragma once

// The random numbers of every sample: a Sobol sequence in pairs of dimensions, each pair shuffled and
// Owen-scrambled by its own hash. A number depends on seed (the pixel), index (the sample in it) and
// dimension alone, so an image does not depend on which thread renders what. Any first 2^n indices are spread
// evenly, in each dimension and in each pair (0, 1), (2, 3), ...

#include <cstdint>
#include <utility>

namespace samples {

// The dimensions that the camera uses. Shading uses those from firstShading on.
enum Dimension : uint32_t { pixelX, pixelY, lensU, lensV, shutterTime, firstShading = 6 };

constexpr uint32_t hash(uint32_t x) {
    x = (x ^ x >> 16) * 0x21f0aaad;
    x = (x ^ x >> 15) * 0x735a2d97;
    return x ^ x >> 15;
}
constexpr uint32_t hash(uint32_t a, uint32_t b) {
    return hash(a ^ (hash(b) + 0x9e3779b9 + (a << 6) + (a >> 2)));
}

// Makes a new seed of a seed and a number. The seed must be a hash already, which saves half the cost of
// hash(a, b).
constexpr uint32_t derive(uint32_t seed, uint32_t number) { return hash(seed + number * 0x9e3779b9); }

constexpr uint32_t reverseBits(uint32_t x) {
    x = __builtin_bswap32(x);
    x = (x >> 4 & 0x0f0f0f0f) | (x & 0x0f0f0f0f) << 4;
    x = (x >> 2 & 0x33333333) | (x & 0x33333333) << 2;
    return (x >> 1 & 0x55555555) | (x & 0x55555555) << 1;
}

// Owen's scrambling of a number whose bits are reversed: each bit is flipped by a hash of the bits below it.
constexpr uint32_t scramble(uint32_t x, uint32_t seed) {
    x ^= x * 0x3d20adea;
    x += seed;
    x *= seed >> 16 | 1;
    x ^= x * 0x05526c56;
    return x ^ x * 0x53a22864;
}

// The second Sobol dimension of an index, with its bits reversed. (The first one with reversed bits is the
// index itself.) Its matrix is Pascal's triangle modulo 2, which falls apart into a step for each power of
// two.
constexpr uint32_t sobol(uint32_t index) {
    index ^= (index & 0xaaaaaaaa) >> 1;
    index ^= (index & 0xcccccccc) >> 2;
    index ^= (index & 0xf0f0f0f0) >> 4;
    index ^= (index & 0xff00ff00) >> 8;
    return index ^ index >> 16;
}

constexpr float toUnit(uint32_t fraction) { return float(fraction >> 8) * 0x1p-24f; }

// The number in [0, 1) that a sample has in one dimension.
constexpr float value(uint32_t index, uint32_t seed, uint32_t dimension) {
    uint32_t shuffled = reverseBits(scramble(reverseBits(index), derive(seed, dimension / 2)));
    uint32_t x = scramble(dimension & 1 ? sobol(shuffled) : shuffled, derive(seed, ~dimension));
    return toUnit(reverseBits(x));
}

// As value(), for half its cost, but not spread evenly together with the neighbouring dimension.
constexpr float chance(uint32_t index, uint32_t seed, uint32_t dimension) {
    return toUnit(scramble(reverseBits(index), derive(seed, ~dimension)));
}

// Takes the place of dimensions 0 and 1 where what is sampled has edges: a lattice, shifted by the seed. Any
// first 2^n of its points keep their distance from each other, which Sobol points do not. On smooth slopes
// Sobol points are better.
constexpr std::pair<float, float> latticePoint(uint32_t index, uint32_t seed) {
    // Divided by any power of two, it has a continued fraction of small terms.
    constexpr uint32_t step = 9881817;
    const uint32_t x = scramble(reverseBits(index), derive(seed, 0));
    const uint32_t y = x * step + derive(seed, ~1u);
    return {toUnit(x), toUnit(y)};
}

constexpr uint32_t pixelSeed(int x, int y, int frame = 0) {
    return hash(hash(uint32_t(x), uint32_t(y)), uint32_t(frame));
}

} // namespace samples
