#include "plugins/lenseffects/optics/spread.h"

#include "plugins/common/fft.h"
#include "sdk/threads/cancellable_for.h"

#include <algorithm>
#include <bit>
#include <new>

namespace KUtils {

namespace {

constexpr double mostCells = 1 << 28;
constexpr float brightest = 1e20f; // sums of more would overflow, and spoil every pixel

int getPaddedSize(int size) { return int(std::bit_ceil(unsigned(std::max(size, 4)))); }

// Convolves a picture with one component of the kernel at a time. As the kernel is real, each transform
// carries two planes of the picture: one as its real and one as its imaginary part.
class Convolution {
public:
    Convolution(const Picture& picture, const Picture& kernel, ThreadManager* threads,
                ProgressCallback* progress)
        : picture(picture),
          kernel(kernel),
          threads(threads),
          progress(progress),
          halfX(kernel.width / 2),
          halfY(kernel.height / 2),
          width(getPaddedSize(picture.width + kernel.width)),
          height(getPaddedSize(picture.height + kernel.height)),
          spectrum(size_t(width) * size_t(height)),
          planes(spectrum.size()) {
        double sum = 0;
        forEachTap([&](size_t, const Color& tap) { sum += 0.3333 * (tap.r + tap.g) + 0.3334 * tap.b; });
        if (sum <= 1e-6) return;
        scale = double(spectrum.size()) / sum;
        centre = kernel.at(halfX, halfY) / float(sum);
    }

    // The share of its light that a pixel spreads to itself.
    const Color& getCentre() const { return centre; }

    void useComponent(int c) {
        std::ranges::fill(spectrum, Complex());
        forEachTap([&](size_t cell, const Color& tap) { spectrum[cell] = float(tap[c] * scale); });
        transform(spectrum, fftForwards);
    }

    // read(x, y) is also asked for the margin that the kernel reaches; write(x, y, value) gets every pixel.
    template<class Read, class Write> void apply(const Read& read, const Write& write) {
        forEachRow(height, [&](int y) {
            const int filled = y < picture.height + kernel.height ? picture.width + kernel.width : 0;
            for (int x = 0; x < width; x++)
                planes[getCell(x, y)] = x < filled ? read(x - halfX, y - halfY) : Complex();
        });
        transform(planes, fftForwards);
        forEachRow(height, [&](int y) {
            for (int x = 0; x < width; x++) planes[getCell(x, y)] *= spectrum[getCell(x, y)];
        });
        transform(planes, fftBackwards);
        forEachRow(picture.height, [&](int y) {
            for (int x = 0; x < picture.width; x++) write(x, y, planes[getCell(x + halfX, y + halfY)]);
        });
    }

private:
    template<class Work> void forEachRow(int count, const Work& work) {
        if (!cancellableFor(threads, count, work, progress)) throw SpreadAborted();
    }
    void transform(std::vector<Complex>& cells, FFTDirection direction) {
        if (!fft2d(cells, width, height, direction, threads, progress)) throw SpreadAborted();
    }

    size_t getCell(int x, int y) const { return size_t(y) * size_t(width) + size_t(x); }

    // Visits the kernel's pixels, each with its cell in the spectrum: the kernel's centre lies on the first
    // cell, and what is left of it or above it wraps around.
    template<class Visit> void forEachTap(const Visit& visit) const {
        for (int y = 0; y < 2 * halfY; y++)
            for (int x = 0; x < 2 * halfX; x++)
                visit(getCell((x - halfX + width) % width, (y - halfY + height) % height), kernel.at(x, y));
    }

    const Picture &picture, &kernel;
    ThreadManager* threads;
    ProgressCallback* progress;
    int halfX, halfY, width, height;
    double scale = 1;
    Color centre;
    std::vector<Complex> spectrum, planes;
};

} // namespace

void checkSpreadSize(const Picture& picture, double kernelWidth, double kernelHeight) {
    const double width = picture.width + kernelWidth, height = picture.height + kernelHeight;
    if (!(width * height <= mostCells) ||
        double(getPaddedSize(int(width))) * getPaddedSize(int(height)) > mostCells)
        throw std::bad_alloc();
}

Picture spread(const Picture& picture, const Picture& kernel, const SpreadOptions& options,
               ThreadManager* threads) {
    const auto isInside = [&](int x, int y) {
        return x >= 0 && x < picture.width && y >= 0 && y < picture.height;
    };
    // getMask is the share of its light that a pixel spreads, getLight that light. Around the picture both go
    // on as at its border if there is an edgeCeiling; else there is nothing.
    const auto getMask = [&](int x, int y) {
        if (!isInside(x, y) && !options.edgeCeiling) return 0.0f;
        x = std::clamp(x, 0, picture.width - 1);
        y = std::clamp(y, 0, picture.height - 1);
        return options.mask ? options.mask[size_t(y) * size_t(picture.width) + size_t(x)] : 1;
    };
    const auto getLight = [&](int x, int y, int c) {
        const float mask = getMask(x, y);
        if (mask == 0) return 0.0f;
        const Color& pixel =
            picture.at(std::clamp(x, 0, picture.width - 1), std::clamp(y, 0, picture.height - 1));
        const float light = std::clamp(pixel[c], -brightest, brightest) * mask;
        return isInside(x, y) ? light : std::min(light, (*options.edgeCeiling)[c]);
    };

    Convolution convolution(picture, kernel, threads, options.progress);
    Picture result(picture.width, picture.height);
    const auto receive = [&](int x, int y, int c, float light) {
        if (!options.cover) return light;
        const float own = convolution.getCentre()[c] * getLight(x, y, c);
        return own + (light - own) * (1 - options.cover[size_t(y) * size_t(picture.width) + size_t(x)][c]);
    };
    // With a mask, a pixel keeps its own light as far as no masked pixel spreads light to it.
    const auto spreadWithMask = [&](int c) {
        convolution.apply([&](int x, int y) { return Complex(getLight(x, y, c), getMask(x, y)); },
                          [&](int x, int y, Complex value) {
                              const float kept = options.mask ? 1 - value.imag() : 0;
                              result.at(x, y)[c] =
                                  receive(x, y, c, value.real()) + kept * picture.at(x, y)[c];
                          });
    };
    const auto isGrey = [](const Color& tap) { return tap.r == tap.g && tap.r == tap.b; };
    const bool oneForAll = std::ranges::all_of(kernel.pixels, isGrey);
    if (oneForAll && !options.mask) {
        convolution.useComponent(0);
        convolution.apply(
            [&](int x, int y) { return Complex(getLight(x, y, 0), getLight(x, y, 1)); },
            [&](int x, int y, Complex value) {
                result.at(x, y) = {receive(x, y, 0, value.real()), receive(x, y, 1, value.imag()), 0};
            });
        spreadWithMask(2);
        return result;
    }
    for (int c = 0; c < 3; c++) {
        if (c == 0 || !oneForAll) convolution.useComponent(c);
        spreadWithMask(c);
    }
    return result;
}

} // namespace KUtils
