#pragma once

// A box of voxels with a float or a colour in each. Points are in the container's space, -0.5 to 0.5 on each
// axis, or "nodes": cell (i, j, k) lies at (i, j, k). A grid with one layer is flat and takes no notice of z.

#include "plugins/common/textures/range.h"
#include "sdk/types/table.h"

#include <array>

namespace KUtils {

class ThreadManager;

using Resolution = std::array<int, 3>;

inline Vector toVector(const Resolution& size) { return {float(size[0]), float(size[1]), float(size[2])}; }
inline Vector toVector(const Color& c) { return {c.r, c.g, c.b}; }
inline Vector perCell(const Vector& v, const Resolution& size) {
    return each(v, toVector(size), [](float x, float cells) { return cells > 0 ? x / cells : 0; });
}

// The cells that a lookup reads along one axis; none where the point lies outside.
struct Taps {
    static Taps linear(double u, int size);
    static Taps quadratic(double u, int size); // a B-spline
    static Taps atNode(double q, int size);

    int count = 0;
    int cells[3] = {};
    float weights[3] = {};
};

// Reads as 0 outside the box, and everywhere while it has no data.
template<class Cell> class FluidGrid {
public:
    FluidGrid() = default;
    // Data that does not fit the resolution is dropped.
    FluidGrid(const RefList<Cell>& values, const Resolution& size, bool quadratic = false)
        : size(size), quadratic(quadratic) {
        if (std::ranges::min(size) > 0 && double(size[0]) * size[1] * size[2] == values.count())
            data = values;
    }

    explicit operator bool() const { return data.count() > 0; }
    size_t indexOf(int x, int y, int z) const {
        return (size_t(z) * size_t(size[1]) + size_t(y)) * size_t(size[0]) + size_t(x);
    }
    const Cell& cell(int x, int y, int z) const { return data[int(indexOf(x, y, z))]; }
    Cell cellOrZero(int x, int y, int z) const {
        return *this && x < size[0] && y < size[1] && z < size[2] ? cell(x, y, z) : Cell();
    }

    Cell at(const Vector& p) const { return filter(p, getTaps(), plainly()); }
    Cell atNode(const Vector& q) const { return filter(q, Taps::atNode, plainly()); }
    // Like at, but every cell that is read gives way to a point between it and its source, the node that
    // "sources" holds for it. share: how far towards the source.
    Cell atDisplaced(const Vector& p, const FluidGrid<Color>& sources, float share) const {
        return filter(p, getTaps(), [&](int x, int y, int z) {
            const Vector own{float(x), float(y), float(z)};
            return atNode(own + (toVector(sources.cell(x, y, z)) - own) * share);
        });
    }

    Range<Cell> getRange() const { // includes the 0 outside
        Range<Cell> range{};
        for (int i = 0; i < data.count(); i++) range = range | Range<Cell>{data[i], data[i]};
        return range;
    }

    RefList<Cell> data; // shared with the parameter
    Resolution size{};

private:
    auto getTaps() const { return quadratic ? Taps::quadratic : Taps::linear; }
    auto plainly() const {
        return [this](int x, int y, int z) { return cell(x, y, z); };
    }

    template<class Read> Cell filter(const Vector& p, Taps find(double, int), Read read) const {
        if (!*this) return {};
        const Taps x = find(p.x, size[0]), y = find(p.y, size[1]),
                   z = size[2] < 2 ? Taps{1, {0}, {1}} : find(p.z, size[2]);
        Cell sum{};
        for (int k = 0; k < z.count; k++)
            for (int j = 0; j < y.count; j++)
                for (int i = 0; i < x.count; i++)
                    sum += read(x.cells[i], y.cells[j], z.cells[k]) *
                           (x.weights[i] * y.weights[j] * z.weights[k]);
        return sum;
    }

    bool quadratic = false;
};

// findSources tells for every cell of the later grid where its value was in the earlier one, as a node. The
// search starts one step against the velocity. drift: how far the container has moved, in cells.
struct FluidStep {
    const FluidGrid<Color>& velocity;
    Vector velocityScale, drift;
};
template<class Cell>
FluidGrid<Color> findSources(const FluidGrid<Cell>& earlier, const FluidGrid<Cell>& later, const FluidStep&,
                             ThreadManager*);

} // namespace KUtils
