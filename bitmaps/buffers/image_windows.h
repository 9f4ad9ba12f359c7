#pragma once

// Where the pixels of an image lie on the texture: a cropped file holds the pixels of its data window only,
// and the texture shows its display window.

#include "imageio/files/image_files.h"

#include <algorithm>
#include <cmath>

namespace KUtils {

inline int floorToInt(double value) { // for values that fit into an int
    const int whole = int(value);
    return whole - (value < whole);
}

class ImageWindows {
public:
    ImageWindows() = default;
    ImageWindows(int width, int height) : x{0, width, 0, width}, y{0, height, 0, height} {}
    // Takes the windows of the file, if it has some and they are wanted.
    ImageWindows(const IMGINFO& info, bool useWindows) : ImageWindows(info.width, info.height) {
        if (!useWindows ||
            std::min({info.dataWidth, info.dataHeight, info.displayWidth, info.displayHeight}) <= 0)
            return;
        x = {info.displayX, info.displayWidth, info.dataX, info.dataWidth};
        y = {info.displayY, info.displayHeight, info.dataY, info.dataHeight};
    }

    // The pixel on which the point lies. False outside the image.
    bool toPixel(const float uv[2], bool wrap, int& px, int& py) const {
        double u, v;
        if (!x.place(uv[0], wrap, u) || !y.place(1 - double(uv[1]), wrap, v)) return false;
        px = floorToInt(u);
        py = floorToInt(v);
        return u >= 0 && v >= 0 && u < x.dataSize && v < y.dataSize;
    }
    // The point's place in the image: from the left and from the top, 0 to 1 each.
    bool toUnit(const float uv[2], bool wrap, double& u, double& v) const {
        if (!x.place(uv[0], wrap, u) || !y.place(1 - double(uv[1]), wrap, v)) return false;
        u *= x.perDataPixel;
        v *= y.perDataPixel;
        return u >= 0 && v >= 0 && (wrap ? u < 1 && v < 1 : u <= 1 && v <= 1);
    }

private:
    struct Axis {
        int display = 0, displaySize = 0, data = 0, dataSize = 0;
        double perDisplayPixel = 1.0 / displaySize, perDataPixel = 1.0 / dataSize;

        // Answers in pixels of the data window. False for NaN, and for positions too far away to have a
        // fraction.
        bool place(double position, bool wrap, double& pixel) const {
            pixel = displaySize * position;
            if (!(std::fabs(pixel) < 1e9)) return false;
            if (wrap) {
                pixel -= double(floorToInt(pixel * perDisplayPixel)) * displaySize;
                if (pixel < 0) pixel += displaySize;
                if (pixel >= displaySize) pixel = 0;
            }
            pixel += display - data;
            return true;
        }
    };
    Axis x, y;
};

} // namespace KUtils
