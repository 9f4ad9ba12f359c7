#pragma once

// Colours in rows: an image, or a kernel that spreads its light.

#include "sdk/types/color.h"

#include <vector>

namespace KUtils {

struct Picture {
    Picture() = default;
    Picture(int width, int height) : width(width), height(height), pixels(size_t(width) * size_t(height)) {}

    bool isEmpty() const { return pixels.empty(); }
    Color& at(int x, int y) { return pixels[size_t(y) * size_t(width) + size_t(x)]; }
    const Color& at(int x, int y) const { return pixels[size_t(y) * size_t(width) + size_t(x)]; }

    int width = 0, height = 0;
    std::vector<Color> pixels;
};

// Lanczos along a side that shrinks, linear along one that does not.
Picture resample(const Picture&, int width, int height);

} // namespace KUtils
