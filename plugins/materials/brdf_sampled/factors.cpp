/*
 * Splits a table into two factors by scaling random guesses again and again. Each round compares
 * the table with the factors' product, row by row, and lets improveRight and then improveLeft
 * scale their factor by the ratios. Since factors are only multiplied, a table without negative
 * numbers keeps them free of negative numbers, and a cell that reaches 0 stays there.
 */
#include "plugins/materials/brdf_sampled/factors.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace KUtils {

namespace {

constexpr int mostIterations = 149;
constexpr float tolerance = 0.001f;

// ratios: one row of the table over the same row of the factors' product; 0 where the product is 0.
void getRatios(const FloatMatrix& table, const Factors& factors, int row, std::vector<float>& ratios) {
    // The buffer first gathers the product and is then turned into ratios in place. A table value
    // of 6 over a product of 3 gives 2, which makes the factors grow.
    std::ranges::fill(ratios, 0.0f);
    for (int t = 0; t < factors.right.rows; t++)
        for (int c = 0; c < table.columns; c++)
            ratios[size_t(c)] += factors.left[row][t] * factors.right[t][c];
    for (int c = 0; c < table.columns; c++) {
        float& ratio = ratios[size_t(c)];
        ratio = ratio > 1e-30f ? table[row][c] / ratio : 0;
    }
}

// These improve one factor each, and answer whether it has changed.
bool improveRight(const FloatMatrix& table, Factors& factors, std::vector<float>& ratios) {
    // Gathered over all rows before right changes, so that every row is compared with the same
    // product.
    FloatMatrix scales(factors.right.rows, table.columns);
    for (int row = 0; row < table.rows; row++) {
        getRatios(table, factors, row, ratios);
        for (int t = 0; t < scales.rows; t++)
            for (int c = 0; c < table.columns; c++) scales[t][c] += factors.left[row][t] * ratios[size_t(c)];
    }
    std::ranges::transform(factors.right.values, scales.values, factors.right.values.begin(),
                           std::multiplies());
    return std::ranges::any_of(scales.values, [](float scale) { return std::abs(scale - 1) > tolerance; });
}

bool improveLeft(const FloatMatrix& table, Factors& factors, std::vector<float>& ratios) {
    const FloatMatrix& right = factors.right;
    std::vector<float> sums;
    // right stays fixed during this pass, so its sums are needed only once.
    for (int t = 0; t < right.rows; t++) sums.push_back(std::reduce(right[t], right[t] + right.columns));
    bool changed = false;
    for (int row = 0; row < table.rows; row++) {
        // A row's ratios depend on that row of left alone, so earlier rows can already be changed
        // in place.
        getRatios(table, factors, row, ratios);
        for (int t = 0; t < right.rows; t++) {
            const float sum = sums[size_t(t)], before = factors.left[row][t];
            // The mean of the ratios, weighted by the term's row: ratios (2, 1) and weights (3, 1)
            // give 7 / 4 = 1.75.
            const float scale =
                sum > 0 ? std::transform_reduce(ratios.begin(), ratios.end(), right[t], 0.0f) / sum : 0;
            factors.left[row][t] = before * scale;
            changed |= std::abs(before * scale - before) > tolerance;
        }
    }
    return changed;
}

} // namespace

// Takes 15 bits, so guesses run from 0 to 1 inclusive. The state carries over between calls, so
// results depend on the order of the factorisations.
float Factoriser::nextGuess() {
    state = state * 1103515245 + 12345;
    return float(state >> 16 & 0x7FFF) / 0x7FFF;
}

Factors Factoriser::factorise(const FloatMatrix& table, int terms) {
    Factors factors{{table.rows, terms}, {terms, table.columns}};
    for (FloatMatrix* factor : {&factors.left, &factors.right})
        for (float& value : factor->values) value = nextGuess();

    std::vector<float> ratios(size_t(table.columns));
    bool changed = true;
    for (int i = 0; i < mostIterations && changed && !isAborted(); i++) {
        changed = improveRight(table, factors, ratios);
        // Written with |= and not ||, so that left is improved even when right has already
        // changed.
        changed |= improveLeft(table, factors, ratios);
    }
    return factors;
}

} // namespace KUtils
