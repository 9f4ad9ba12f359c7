#pragma once

// A square of deep water that continues in itself: waves of all lengths and directions, as strong as the wind
// makes them, each moving at its own speed.

#include "plugins/common/fft.h"
#include "plugins/common/textures/range.h"

#include <optional>
#include <vector>

namespace KUtils {

struct Weather {
    float windX, windY;
    float alignment; // 1: no waves run across the wind
    float patchSize; // the side of the square

    bool operator==(const Weather&) const = default;
};

class WaterGrid {
public:
    explicit WaterGrid(int side = 0) : side(side) {} // a power of two

    void buildSpectrum(const Weather&, int seed); // keeps the waves while the weather stays
    void animate(double time, ThreadManager*);

    // The two slopes and the height; zero in a calm.
    Vector sample(float u, float v) const;
    Range<Vector> getExtremes() const { return extremes; }

private:
    Complex getWaveVector(size_t cell) const;

    int side;
    std::optional<Weather> weather;
    std::vector<Complex> spectrum; // row after row; empty in a calm, as is the surface
    std::vector<Vector> surface;
    Range<Vector> extremes{};
};

} // namespace KUtils
