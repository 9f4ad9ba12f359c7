#pragma once

// A square of deep water that continues in itself: waves of all lengths and directions, as strong as the wind
// makes them, each moving at its own speed.

#include "plugins/common/fft.h"
#include "plugins/common/textures/range.h"

#include <kelo/sequence.h>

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

    // Both functions end early when the user cancels the render. buildSpectrum keeps its waves while the
    // weather is the same, and animate its surface at the same time.
    void buildSpectrum(const Weather&, int seed, const KeloSequenceData&);
    void animate(double time, const KeloSequenceData&);

    // The two slopes and the height of the water; all are 0 in a calm.
    Vector sample(double u, double v) const;
    Range<Vector> getExtremes() const { return extremes; }

private:
    Complex getWaveVector(size_t cell) const;
    // Calls visit(cell) for all cells, on all threads. False when the user has cancelled.
    template<class Visit> bool forEachCell(const KeloSequenceData&, const Visit& visit) const;

    int side;
    std::optional<Weather> weather;
    std::vector<Complex> spectrum; // row after row; empty in a calm, as is the surface
    std::vector<Vector> surface;
    std::optional<double> surfaceTime; // of `surface`; none until that is complete
    Range<Vector> extremes{};
};

} // namespace KUtils
