#pragma once

// Finds two thin tables whose product is nearly a large one without negative numbers (Lee and Seung).

#include <cstdint>
#include <functional>
#include <vector>

namespace KUtils {

struct FloatMatrix {
    FloatMatrix(int rows = 0, int columns = 0)
        : rows(rows), columns(columns), values(size_t(rows) * size_t(columns)) {}
    float* operator[](int row) { return values.data() + size_t(row) * size_t(columns); }
    const float* operator[](int row) const { return values.data() + size_t(row) * size_t(columns); }

    int rows, columns;
    std::vector<float> values;
};

struct Factors {
    FloatMatrix left, right; // rows x terms, terms x columns
};

// Its first guesses are random, and the same in every run.
class Factoriser {
public:
    explicit Factoriser(std::function<bool()> isAborted) : isAborted(std::move(isAborted)) {}
    Factors factorise(const FloatMatrix&, int terms);

private:
    float nextGuess();

    std::function<bool()> isAborted;
    uint32_t state = 1;
};

} // namespace KUtils
