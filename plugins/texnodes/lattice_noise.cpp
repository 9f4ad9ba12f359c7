/*
 * Blends random table entries at neighbouring lattice lines with a quadratic spline. Axis splits a
 * coordinate into a cell and a place in it, and the noises nest one smoothing per axis. The time
 * noise first turns each entry into a value that varies with time, then smooths those in space.
 */
#include "plugins/texnodes/lattice_noise.h"

#include "plugins/common/textures/noise.h"

namespace KUtils {

namespace {

const RandomTable& table = getRandomTable();

// Twice the quadratic B-spline through three values.
float spline(float a, float b, float c, float t) { return (a + b) + t * (t * (a - 2 * b + c) - 2 * (a - b)); }

struct Axis {
    // A coordinate of -0.1 has the fraction 0.9, so with 32 cells it lies 0.8 into cell 28.
    explicit Axis(double x, int cells = 32) {
        const double place = unitFraction(x) * cells;
        cell = int(place);
        inCell = float(place - cell);
    }
    // Smooths value(i), given for each lattice line, over the three lines around the place.
    template<class Value> float smooth(Value value) const {
        return spline(value((cell - 1) & 31), value(cell & 31), value((cell + 1) & 31), inCell) / 2;
    }

    int cell;
    float inCell;
};

template<class Value> float smooth3D(const TracePoint& p, Value value) {
    const Axis x(p.x), y(p.y), z(p.z);
    return z.smooth([&](int k) {
        return y.smooth([&](int j) {
            return x.smooth([&](int i) { return value(table[size_t(k << 10 | j << 5 | i)]); });
        });
    });
}

} // namespace

float randomTableValue(int index) { return table[size_t(std::abs(int64_t(index)) % 65535)]; }

float latticeNoise2D(const TracePoint& p) {
    const Axis x(p.x), y(p.y);
    return y.smooth([&](int j) { return x.smooth([&](int i) { return table[size_t(j << 5 | i)]; }); });
}

float latticeNoise3D(const TracePoint& p) {
    return smooth3D(p, [](float value) { return value; });
}

float timeNoise4D(const TracePoint& p, double time, int samplesPerUnit) {
    // The upper limit keeps the highest table index, cell + 2, at 60001.
    const Axis t(time, std::clamp(samplesPerUnit, 1, 60000));
    auto flicker = [&](float seed) {
        auto at = [&](int step) {
            return float(unitFraction((seed + 2) * (table[size_t(t.cell + step)] + 1) * 21568.16));
        };
        return spline(at(0), at(1), at(2), t.inCell);
    };
    // The undivided spline of values from 0 to 1 reaches 2, so subtracting 1 centres the result on
    // 0.
    return smooth3D(p, flicker) - 1;
}

} // namespace KUtils
