#pragma once

// The texture of a light, read once a frame, so that its bright parts get more of the light's samples.

#include <kelo/sequence.h>

#include <functional>
#include <vector>

namespace KUtils {

class LightTexMap {
public:
    struct Texel {
        float u, v;
        Color color;
        float area; // 1 / density over the unit square; 1e18 where samples never fall
    };
    using Evaluate = std::function<Color(KeloContext&, float u, float v)>;

    // Evaluates the texture on all render threads, in at least so many cells each way: a pixel of a large sky
    // image covers one. False when the render was stopped meanwhile.
    bool build(KeloRenderer*, const Evaluate&, int leastCells = 1536);
    void clear() { width = height = 0; }
    bool isBuilt() const { return height > 0; }
    float getAverage() const { return isBuilt() ? float(total() / width / height) : 0; }

    Texel sample(float u, float v) const; // draws from two numbers in [0, 1)
    Texel lookup(float u, float v) const;

    // Appends the map to a light's record for GPU engines: total, sizes and adaptivity, then each row, and an
    // empty row after the last.
    void write(std::vector<float>& record) const;

    int resolution = 512;
    float adaptivity = 1; // 0: even samples, 1: as bright as the texture

private:
    double total() const { return rowStarts.back(); }
    const double* row(int y) const { return &columnStarts[size_t(y) * size_t(width + 1)]; }
    Texel texel(int x, int y) const;

    int width = 0, height = 0;
    std::vector<double> rowStarts, columnStarts; // cumulated brightness, the columns for each row
    std::vector<Color> colors;
};

} // namespace KUtils
