#pragma once

// Colours between pixels, and how the levels of a mip map are mixed. Fetch gives the colour of a pixel (x, y)
// inside the level.

#include "bitmaps/buffers/image_windows.h"
#include "bitmaps/buffers/pixel_types.h"
#include "bitmaps/buffers/texture_buffer.h"

namespace KUtils {

// The filter type that KELO_TEX_FILTERING demands for all textures. If that isn't set, filterType.
int getTexFilteringOverride(int filterType);

// An axis of a level, and the pixel next to a point on it.
struct PixelAxis {
    int size = 1;
    bool repeats = false;
    int first = 0;      // the pixel left of the point or above it
    float fraction = 0; // how far the point is on the way to the next pixel

    // centred: pixel i has its centre at (i + 0.5) / size, as in images that repeat. Otherwise the first and
    // the last pixel lie on the border.
    void locate(double unit, bool centred) { place(centred ? unit * size - 0.5 : unit * (size - 1)); }
    void place(double c) {
        first = floorToInt(c);
        fraction = float(c - first);
    }
    int index(int i) const {
        if (!repeats) return std::clamp(i, 0, size - 1);
        if (unsigned(i) < unsigned(size)) return i;
        i %= size;
        return i < 0 ? i + size : i;
    }
};

template<class Fetch> Color4 interpolateBilinear(const PixelAxis& x, const PixelAxis& y, const Fetch& fetch) {
    const int x0 = x.index(x.first), x1 = x.index(x.first + 1);
    const int y0 = y.index(y.first), y1 = y.index(y.first + 1);
    const float fx = x.fraction, fy = y.fraction;
    return fetch(x0, y0) * ((1 - fx) * (1 - fy)) + fetch(x1, y0) * (fx * (1 - fy)) +
           fetch(x0, y1) * ((1 - fx) * fy) + fetch(x1, y1) * (fx * fy);
}

// The weighted sum of n x n pixels around a point. The first of them lies startX and startY pixels from
// x.first and y.first.
template<int n, class Fetch>
Color4 weightPixels(const PixelAxis& x, const PixelAxis& y, int startX, int startY, const float (&weightX)[n],
                    const float (&weightY)[n], const Fetch& fetch) {
    int columns[n];
    for (int i = 0; i < n; i++) columns[i] = x.index(x.first + startX + i);
    Color4 sum = {};
    for (int j = 0; j < n; j++) {
        const int rowIndex = y.index(y.first + startY + j);
        Color4 row = {};
        for (int i = 0; i < n; i++) row += fetch(columns[i], rowIndex) * weightX[i];
        sum += row * weightY[j];
    }
    return sum;
}

// Cubic convolution through the pixels' colours. The weights add up to 1.
template<class Fetch> Color4 interpolateBicubic(const PixelAxis& x, const PixelAxis& y, const Fetch& fetch) {
    struct Weights {
        explicit Weights(float f)
            : w{((-0.5f * f + 1) * f - 0.5f) * f, (1.5f * f - 2.5f) * f * f + 1,
                ((-1.5f * f + 2) * f + 0.5f) * f, (0.5f * f - 0.5f) * f * f} {}
        float w[4];
    };
    return weightPixels(x, y, -1, -1, Weights(x.fraction).w, Weights(y.fraction).w, fetch);
}

// The uniform quadratic B-spline around the nearest pixel: smooth, and softer than the pixels.
template<class Fetch>
Color4 interpolateBiquadratic(const PixelAxis& x, const PixelAxis& y, const Fetch& fetch) {
    struct Weights {
        explicit Weights(float fraction) : next(fraction >= 0.5f) {
            const float f = next ? fraction - 0.5f : fraction + 0.5f;
            w[0] = (1 - f) * (1 - f) / 2;
            w[1] = (1 + 2 * f - 2 * f * f) / 2;
            w[2] = f * f / 2;
        }
        bool next;
        float w[3];
    };
    const Weights wx(x.fraction), wy(y.fraction);
    return weightPixels(x, y, wx.next - 1, wy.next - 1, wx.w, wy.w, fetch);
}

template<class Fetch>
Color4 interpolate(int filterType, const PixelAxis& x, const PixelAxis& y, const Fetch& fetch) {
    return filterType == filterBicubic       ? interpolateBicubic(x, y, fetch)
           : filterType == filterBiquadratic ? interpolateBiquadratic(x, y, fetch)
                                             : interpolateBilinear(x, y, fetch);
}

// straight: the pixels' colours are not multiplied by their alpha.
template<class Fetch>
Color4 interpolate(int filterType, const PixelAxis& x, const PixelAxis& y, bool straight,
                   const Fetch& fetch) {
    if (!straight) return interpolate(filterType, x, y, fetch);
    return unweighStraight(
        interpolate(filterType, x, y, [&fetch](int i, int j) { return weighStraight(fetch(i, j)); }));
}

// On the way from one level's colour to the next one's.
inline Color4 mixLevels(Color4 color, Color4 next, float share, bool straight) {
    if (straight) return unweighStraight(mixLevels(weighStraight(color), weighStraight(next), share, false));
    return color + (next - color) * share;
}

// Which levels show a footprint of `pixels` pixels of the finest level: `level` (0 is the finest), mixed with
// the one after it.
struct LevelChoice {
    int level = 0;
    float next = 0; // share of the following level

    LevelChoice(float pixels, int levelCount) {
        if (!(pixels > 2)) return; // 1.4 pixels each way
        const float f = std::min(std::log2(pixels) / 2 - 0.5f, float(levelCount - 1));
        level = int(f);
        next = f - float(level);
    }
};

} // namespace KUtils
