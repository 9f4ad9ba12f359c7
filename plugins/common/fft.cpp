/*
 * Transforms a two-dimensional field of complex numbers in place with a radix-2 FFT. fft2d builds
 * one Transform1D per side, which the threads share because apply only reads it, and runs it over
 * the rows and then over the columns, copied out in small groups. Each pass scales by its own
 * length, so a forward transform ends up divided by width times height.
 */
#include "plugins/common/fft.h"

#include "sdk/threads/cancellable_for.h"

#include <bit>
#include <numbers>
#include <vector>

namespace KUtils {

namespace {

// The transform of single rows or columns of one length.
class Transform1D {
public:
    Transform1D(size_t length, FFTDirection direction)
        : length(length), scale(direction == fftForwards ? 1 / float(length) : 1), turns(length / 2) {
        // Half a turn of factors is enough, as the other half differs only in sign. They are
        // computed in double and rounded once, so errors do not build up along the table.
        for (size_t i = 0; i < turns.size(); i++)
            turns[i] =
                Complex(std::polar(1.0, int(direction) * 2 * std::numbers::pi * double(i) / double(length)));
    }

    void apply(Complex* values) const {
        // Puts the values in bit-reversed order. reversed counts up from the top bit: for length 8
        // it runs 4, 2, 6, 1 and so on while i runs 1, 2, 3, 4. Swapping only where i is smaller
        // moves each pair once.
        for (size_t i = 1, reversed = 0; i < length; i++) {
            size_t bit = length / 2;
            for (; reversed & bit; bit /= 2) reversed ^= bit;
            reversed |= bit;
            if (i < reversed) std::swap(values[i], values[reversed]);
        }
        // Merges blocks of doubling size. half * step stays at length / 2, so i * step never
        // leaves the table: for length 8 the pairs are 1 and 4, 2 and 2, 4 and 1.
        for (size_t half = 1, step = length / 2; half < length; half *= 2, step /= 2)
            for (Complex* block = values; block < values + length; block += 2 * half)
                for (size_t i = 0; i < half; i++) {
                    // w * b, written out: the product of std::complex looks after infinities, at several
                    // times the cost.
                    const Complex w = turns[i * step], b = block[i + half];
                    const Complex turned(w.real() * b.real() - w.imag() * b.imag(),
                                         w.real() * b.imag() + w.imag() * b.real());
                    // The difference has to be stored first, since the next line overwrites
                    // block[i].
                    block[i + half] = block[i] - turned;
                    block[i] += turned;
                }
        for (size_t i = 0; i < length; i++) values[i] *= scale;
    }

private:
    size_t length;
    float scale;
    std::vector<Complex> turns;
};

} // namespace

bool fft2d(std::span<Complex> values, int width, int height, FFTDirection direction, ThreadManager* threads,
           ProgressCallback* callback) {
    const size_t w = size_t(width), h = size_t(height);
    if (width < 4 || height < 4 || !std::has_single_bit(w) || !std::has_single_bit(h) ||
        values.size() != w * h)
        return false;

    const Transform1D alongRows(w, direction), alongColumns(h, direction);
    const auto transformRow = [&](int y) { alongRows.apply(&values[size_t(y) * w]); };
    // With w a power of two from 4 on, this is 4 or 8 and divides w, so the groups cover every
    // column exactly once.
    const size_t together = std::min<size_t>(w, 8); // the columns that share a cache line
    const auto transformColumns = [&](int group) {
        std::vector<Complex> columns(together * h);
        Complex* first = &values[size_t(group) * together];
        for (size_t y = 0; y < h; y++)
            for (size_t x = 0; x < together; x++) columns[x * h + y] = first[y * w + x];
        for (size_t x = 0; x < together; x++) alongColumns.apply(&columns[x * h]);
        for (size_t y = 0; y < h; y++)
            for (size_t x = 0; x < together; x++) first[y * w + x] = columns[x * h + y];
    };
    // The columns need finished rows, so they start only after the first loop has returned true.
    return cancellableFor(threads, height, transformRow, callback) &&
           cancellableFor(threads, int(w / together), transformColumns, callback);
}

} // namespace KUtils
