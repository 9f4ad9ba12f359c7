#pragma once

// Fast Fourier transforms over sides that are powers of two.

#include <complex>
#include <span>

namespace KUtils {

class ProgressCallback;
class ThreadManager;

using Complex = std::complex<float>;

// Forwards the values turn by exp(+i ...) and are divided by their number; backwards by exp(-i ...),
// undivided.
enum FFTDirection : int { fftForwards = 1, fftBackwards = -1 };

// Transforms the values in place, all rows and then all columns, on all threads (without a manager on this
// one). False, with nothing changed, unless both sides are powers of two from 4 on; false also where the user
// cancels it through the callback, which leaves the values half done.
bool fft2d(std::span<Complex> values, int width, int height, FFTDirection, ThreadManager*,
           ProgressCallback* = nullptr);

} // namespace KUtils
