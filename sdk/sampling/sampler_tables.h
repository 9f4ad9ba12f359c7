#pragma once

// The scrambled low-discrepancy sequence of all engines. Processor and graphics card build it from the same
// tables, so that both draw the same numbers.

#include <cstdint>
#include <utility>
#include <vector>

// Maps an index to its mirrored digits, each digit shuffled in a way that depends on the lower ones.
std::vector<uint16_t> buildPermutation(int digits, unsigned base, uint64_t seed);

// Every library builds its own tables at the first call; later calls cost nothing.
void initSamplerTables();

// The number in [0, 1) of a sample within a stream. Components 2k and 2k + 1 make up one two-dimensional
// point.
double getSamplerValue(uint32_t stream, uint32_t index, uint32_t dimension, uint32_t component);
std::pair<float, float> getSamplerValuePair(uint32_t stream, uint32_t index, uint32_t dimension,
                                            uint32_t component);

// The stream of a pixel: 24 bits.
uint32_t pixelSeed(int x, int y);

const std::vector<uint16_t>& getSamplerBase2Entries();
const std::vector<uint16_t>& getSamplerBase3Entries();
