/*
 * Makes a repeating square of waves, moves it in time and reads it between its cells.
 * buildSpectrum draws random amplitudes shaped by the wind, animate turns them to a given time and
 * transforms them into slopes and heights, and sample interpolates these, so the calls must come
 * in that order. The grid remembers the weather and the time it was computed for: a call with the
 * same ones returns at once, and an abort clears the mark so that unfinished work is done again.
 */
#include "plugins/textures/tex_water/water_grid.h"

#include "plugins/common/textures/noise.h"
#include "plugins/common/textures/texture.h"

namespace KUtils {

namespace {

constexpr double gravity = 9.81;

// The polar method turns a random point within the unit circle into two independent normal
// numbers. Points outside would put a negative number under the root, and the centre has no
// logarithm, so both are drawn again.
Complex drawGaussianPair(SinRandom& random) {
    for (;;) {
        const double x = 2 * random.next() - 1, y = 2 * random.next() - 1, square = x * x + y * y;
        if (square > 0 && square < 1)
            return Complex(float(x), float(y)) * float(std::sqrt(-2 * std::log(square) / square));
    }
}

// Phillips' spectrum: the power of the waves with the vector k.
double getWavePower(std::complex<double> k, const Weather& weather) {
    const std::complex<double> wind(weather.windX, weather.windY);
    const double k2 = std::norm(k), wind2 = std::norm(wind), longest = wind2 / gravity;
    const double along = k.real() * wind.real() + k.imag() * wind.imag();
    // The exponential fades out very short waves and those longer than the wind can raise. The
    // last factor depends on the squared cosine of the angle to the wind: across it, an alignment
    // of 0.5 halves the power and 1 removes it.
    const double power = 0.0081 * std::exp(-std::sqrt(k2) - 1 / (k2 * longest * longest)) / (k2 * k2) *
                         (1 + weather.alignment * (along * along / (k2 * wind2) - 1));
    // The wave vector 0 leads to 0 / 0, which becomes 0 here. An alignment above 1 can make the
    // power negative, which the clamp stops before buildSpectrum takes the root.
    return std::isfinite(power) ? std::clamp(power, 0.0, 1e30) : 0;
}

std::array<float, 4> getCatmullRomWeights(float t) {
    auto inner = [](float x) { return (1.5f * x - 2.5f) * x * x + 1; };
    auto outer = [](float x) { return ((-0.5f * x + 2.5f) * x - 4) * x + 2; };
    // The weights add up to 1: halfway between two cells they are -0.0625, 0.5625, 0.5625 and
    // -0.0625, and at t = 0 they are 0, 1, 0 and 0.
    return {outer(t + 1), inner(t), inner(1 - t), outer(2 - t)};
}

bool isAborted(const KeloSequenceData& sequence) {
    return sequence.progress && sequence.progress->GetAbort();
}

} // namespace

Complex WaterGrid::getWaveVector(size_t cell) const {
    const int row = int(cell) / side, column = int(cell) % side;
    return Complex(float(row - side / 2), float(column - side / 2)) * (2 * pi / weather->patchSize);
}

template<class Visit>
bool WaterGrid::forEachCell(const KeloSequenceData& sequence, const Visit& visit) const {
    const size_t across = size_t(side);
    // Rows can run on several threads at once, so visit may write only to its own cell.
    parallelFor(sequence.threadManager, side, [&](int row) {
        if (isAborted(sequence)) return;
        for (size_t i = size_t(row) * across, end = i + across; i < end; i++) visit(i);
    });
    return !isAborted(sequence);
}

void WaterGrid::buildSpectrum(const Weather& now, int seed, const KeloSequenceData& sequence) {
    if (weather == now) return;
    weather = now;
    surfaceTime.reset();
    const bool calm =
        now.windX * now.windX + now.windY * now.windY < 1e-6f || !(std::abs(now.patchSize) > 1e-9f);
    spectrum.resize(calm ? 0 : size_t(side) * size_t(side));
    if (calm) return;
    SinRandom random(seed); // not on several threads: each number follows from the one before
    for (size_t i = 0; i < spectrum.size(); i++) {
        if (i % size_t(side) == 0 && isAborted(sequence)) break;
        spectrum[i] = drawGaussianPair(random);
    }
    const bool complete = forEachCell(sequence, [&](size_t i) {
        spectrum[i] *= float(std::sqrt(getWavePower(getWaveVector(i), now) / 2));
    });
    if (!complete) *this = WaterGrid(side);
}

void WaterGrid::animate(double time, const KeloSequenceData& sequence) {
    if (surfaceTime == time) return;
    surfaceTime.reset();
    surface.resize(spectrum.size());
    extremes = {};
    if (spectrum.empty()) return;

    std::vector<Complex> height(spectrum.size()), slopeX(height), slopeY(height);
    forEachCell(sequence, [&](size_t i) {
        const Complex k = getWaveVector(i);
        const float length = std::abs(k);
        // Each wave is turned at its own speed, starting from the stored spectrum, so any time can
        // be reached without the frames before it.
        height[i] = spectrum[i] * Complex(std::polar(1.0, -time * std::sqrt(length * gravity)));
        // The wave vector 0 has no direction, and dividing by its length would give NaN; its
        // slopes keep the 0 they were created with.
        if (length == 0) return;
        slopeX[i] = {0, -k.real() / length * height[i].imag()};
        slopeY[i] = {0, -k.imag() / length * height[i].imag()};
    });
    for (auto* field : {&height, &slopeX, &slopeY})
        if (!isAborted(sequence))
            fft2d(*field, side, side, fftBackwards, sequence.threadManager, sequence.progress);

    // The spectrum has its zero frequency at side / 2 instead of 0, for which the transform flips the sign of
    // every other cell.
    forEachCell(sequence, [&](size_t i) {
        // side is even, so i has the parity of its column: with a side of 4, cell 5 is row 1,
        // column 1, and 1 + 5 is even.
        const float sign = (int(i) / side + int(i)) % 2 ? -0.25f : 0.25f;
        surface[i] = Vector(-0.29f * slopeX[i].imag(), -0.29f * slopeY[i].imag(), height[i].real()) * sign;
    });
    for (const Vector& cell : surface) extremes = extremes | Range<Vector>{cell, cell};
    // How far the interpolated surface can pass the cells, as a share of their range.
    constexpr float overshoot = 0.28125f;
    // Along one axis the positive weights add up to at most 1.125 and the negative ones to -0.125,
    // so over both axes the negative products reach 2 * 1.125 * 0.125 = 0.28125.
    const Vector beyond = (extremes.max - extremes.min) * overshoot;
    extremes = {extremes.min - beyond, extremes.max + beyond};
    if (!isAborted(sequence)) surfaceTime = time;
}

Vector WaterGrid::sample(double u, double v) const {
    if (surface.empty()) return {};
    auto toCells = [this](double t) { return saturated(float(t - std::floor(t))) * float(side); };
    const float x = toCells(u), y = toCells(v);
    const auto across = getCatmullRomWeights(fraction(x)), down = getCatmullRomWeights(fraction(y));
    Vector sum;
    for (int j = 0; j < 4; j++)
        for (int i = 0; i < 4; i++) {
            // The mask wraps around the edges because side is a power of two: with a side of 8,
            // column -1 becomes 7 and column 8 becomes 0.
            const int row = (int(y) + j - 1) & (side - 1), column = (int(x) + i - 1) & (side - 1);
            sum += surface[size_t(row * side + column)] * (across[size_t(i)] * down[size_t(j)]);
        }
    return sum;
}

} // namespace KUtils
