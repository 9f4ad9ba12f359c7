/*
 * Builds the kernels that spread a bright point over a picture: a disc fading from its centre, and
 * the star behind a lens opening. For the star, each colour component draws the opening on a fresh
 * grid, lets an obstacle darken it and takes the power of its Fourier transform. The kernels have
 * their centre at half their width and height, where spread() looks for it.
 */
#include "plugins/lenseffects/optics/kernels.h"

#include "plugins/common/fft.h"

#include <algorithm>
#include <numbers>

namespace KUtils {

namespace {

constexpr int gridSize = 512, middle = gridSize / 2;
constexpr int mostSides = 360;

// Longer waves spread wider, as if behind a smaller opening. scale: the opening's size for this wave; gain:
// makes up for the light that a smaller opening loses; obstacleSize: the obstacle's size in pixels of the
// grid.
struct Wave {
    // The scale is 460 nm over the wave's length, the gain 1 / (scale * scale): 0.676 and 2.185
    // for 680 nm. The transform's total power goes with the opening's area, so this evens the
    // components.
    float scale, gain;
    int obstacleSize;
};
constexpr Wave waves[3] = {{0.6764706f, 2.1852553f, 512}, // 680 nm
                           {0.8679245f, 1.3275048f, 656}, // 530 nm
                           {1, 1, 756}};                  // 460 nm

// How much light passes each place of the lens.
struct Grid {
    Complex& at(int x, int y) { return values[size_t(y) * gridSize + size_t(x)]; }
    std::vector<Complex> values = std::vector<Complex>(gridSize * gridSize);
};

struct Corner {
    int x, y;
};

// Draws the triangle between the grid's middle and one side of a polygonal opening. It fades over `softness`
// pixels towards that side.
void fillSector(Grid& grid, Corner a, Corner b, float softness) {
    const float u = float(a.x + b.x) / 2 - middle, v = float(a.y + b.y) / 2 - middle;
    const float toSide = std::hypot(u, v);
    if (toSide == 0) return;
    const Corner corners[] = {{middle, middle}, a, b, {middle, middle}};
    for (int y = std::min({middle, a.y, b.y}); y < std::max({middle, a.y, b.y}); y++) {
        float left = gridSize, right = 0;
        for (int i = 0; i < 3; i++) {
            const auto [top, bottom] = std::ranges::minmax(corners[i], corners[i + 1], {}, &Corner::y);
            // Level edges are skipped too, as their top and bottom agree, so the division below
            // never meets zero.
            if (y < top.y || y >= bottom.y) continue;
            const float x =
                float(top.x) + float((bottom.x - top.x) * (y + 1 - top.y)) / float(bottom.y - top.y);
            left = std::min(left, x);
            right = std::max(right, x);
        }
        // Rounding outwards makes neighbouring sectors overlap rather than leave gaps. Pixels are
        // overwritten, not added to, so none counts twice.
        for (int x = int(std::floor(left)); x < int(std::ceil(right)); x++) {
            // The distance left to the side, measured towards its midpoint: toSide at the middle,
            // 0 at the side.
            const float inside = toSide - (float(x - middle) * u + float(y - middle) * v) / toSide;
            grid.at(x, y) = std::clamp(inside / softness, 0.0f, 1.0f);
        }
    }
}

// size: the opening's share of the grid, below 1.
Grid drawOpening(const Aperture& aperture, float size) {
    Grid grid;
    const float radius = middle * size;
    if (!aperture.hasSides) {
        for (int y = 0; y < gridSize; y++)
            for (int x = 0; x < gridSize; x++)
                grid.at(x, y) =
                    std::clamp(float(radius - std::hypot(x - middle, y - middle)) / size, 0.0f, 1.0f);
        return grid;
    }
    const int sides = std::min(aperture.sides, mostSides);
    const auto getCorner = [&](int k) {
        // The remainder makes the last corner the very same as the first, which closes the
        // outline.
        const double angle = std::numbers::pi * (2.0 * (k % sides) / sides - aperture.rotation / 180.0);
        const double reach = std::floor(radius);
        return Corner{int(float(middle + reach * std::cos(angle))),
                      int(float(middle + reach * std::sin(angle)))};
    };
    for (int k = 0; k < sides; k++) fillSector(grid, getCorner(k), getCorner(k + 1), size);
    return grid;
}

void obstruct(Grid& grid, const Picture& obstacle, int component, int size) {
    const Picture scaled = resample(obstacle, size, size);
    // Centres the obstacle on the grid: size 756 gives a margin of 122. A size below gridSize
    // would read outside the picture.
    const int margin = (size - gridSize) / 2;
    for (int y = 0; y < gridSize; y++)
        for (int x = 0; x < gridSize; x++) grid.at(x, y) *= scaled.at(x + margin, y + margin)[component];
}

} // namespace

Picture makeBloomKernel(int diameter, float shape) {
    Picture kernel(diameter, diameter);
    const int radius = diameter / 2;
    for (int y = 0; radius > 0 && y < diameter; y++)
        for (int x = 0; x < diameter; x++) {
            // With diameter 8 and shape 2, pixel (6, 4) lies 2 of 4 pixels out: 0.5 squared gives
            // 0.25.
            const double left = 1 - std::hypot(x - radius, y - radius) / radius;
            const float value = left >= 0 ? float(std::pow(left, shape)) : 0;
            // On the rim, 0 to a negative power is infinite; such a pixel is not written.
            if (std::isfinite(value)) kernel.at(x, y) = Color(value);
        }
    return kernel;
}

// The pattern of light far behind an opening is the power spectrum of the opening's shape.
Picture makeLensKernel(const Aperture& aperture, const Picture& obstacle, ThreadManager* threads) {
    const float opening = std::clamp(1 / aperture.fNumber, 0.05f, 0.95f);
    Picture kernel(gridSize, gridSize);
    for (int c = 0; c < 3; c++) {
        // Without diffraction all components share the first wave, so only a coloured obstacle can
        // tint the kernel; spread() needs fewer transforms for a grey one.
        const Wave& wave = waves[aperture.diffraction ? c : 0];
        Grid grid = drawOpening(aperture, opening * wave.scale);
        if (!obstacle.isEmpty()) obstruct(grid, obstacle, c, wave.obstacleSize);
        fft2d(grid.values, gridSize, gridSize, fftForwards, threads);
        for (int y = 0; y < gridSize; y++)
            for (int x = 0; x < gridSize; x++) {
                const int dx = x - middle, dy = y - middle;
                if (dx * dx + dy * dy > middle * middle) continue;
                // The transform has its zero frequency in cell (0, 0); shifting by half the grid
                // brings it to the kernel's middle.
                kernel.at(x, y)[c] =
                    wave.gain * std::norm(grid.at((x + middle) % gridSize, (y + middle) % gridSize));
            }
    }
    return kernel;
}

Picture readBitmap(BitmapInterface* bitmap) {
    int width = 0, height = 0;
    if (bitmap) bitmap->getSize(width, height);
    if (width <= 0 || height <= 0) return {};
    Picture picture(width, height);
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
            // Samples pixel centres: with a width of 4, the first is at 0.125.
            const float uv[2] = {(float(x) + 0.5f) / float(width), (float(y) + 0.5f) / float(height)};
            AColor color;
            bitmap->getColor(color, uv, 0);
            picture.at(x, y) = color.color;
        }
    return picture;
}

void balanceColors(Picture& kernel) {
    double sums[3] = {};
    for (const Color& pixel : kernel.pixels)
        for (int c = 0; c < 3; c++) sums[c] += pixel[c];
    Color factor;
    // Sums of 200, 100 and 50 give the factors 1, 2 and 4. A component without light keeps 1, as
    // its sum cannot divide.
    for (int c = 0; c < 3; c++) factor[c] = sums[c] != 0 ? float(sums[0] / sums[c]) : 1;
    for (Color& pixel : kernel.pixels) pixel *= factor;
}

} // namespace KUtils
