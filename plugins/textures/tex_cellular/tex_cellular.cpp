// Points strewn through space, and what the distances to the three nearest make: dots, chips, cells or
// plasma.

#include "plugins/common/textures/cells.h"
#include "plugins/common/textures/mapped_texture.h"
#include "plugins/common/textures/outputs.h"

#include <kelo/library.h>

using namespace KUtils;

namespace {

// Colours a point by its distances to randomly placed points. StrewnPoints keeps no list of them:
// a cell's points are computed again from its seed whenever a search passes it. prepare turns
// density into a table of chances, so it has to run before findNearest; frameBegin sees to that.
// evalAt sends dots and chips through sumOctaves, which can add finer copies of the pattern, and
// then through the thresholds of getBand. The other styles blend straight from one search and
// ignore the fractal settings and the thresholds.
enum Style : int { dots, chips, cells, chessCells, plasma };

struct Nearest {
    Vector distances{unlimited, unlimited, unlimited}; // nearest first; squared, in cells, divided by spread
    bool isOdd = false;                                // chess cells: filled with edge_color, not bg_color
};

// Random points in a lattice of unit cells. A cell has one point fewer than Poisson's law draws for it, but
// at least 0.
class StrewnPoints {
public:
    // Entry k sums the chances of drawing up to k + 1 points, since a cell gets one fewer than
    // drawn. With density 0.25 the chance of drawing none is 0.779 and of drawing one 0.195, so
    // atMost[0] is about 0.97 and some 97 cells in 100 are empty.
    void prepare() {
        const double mean = std::max(density, 0.05f);
        double chance = std::exp(-mean), sum = chance;
        for (size_t k = 0; k < atMost.size(); k++) {
            chance *= mean / double(k + 1);
            sum += chance;
            // A density of about zero fills the table with 1, which no draw exceeds, so no points
            // exist. Densities between that and 0.05 act as 0.05.
            atMost[k] = density > 1e-6f ? sum : 1;
        }
    }

    Nearest findNearest(const Vector& point) const {
        const Vector p = point / std::max(size, 1e-9f);
        const int32_t homeX = getCell(p.x), homeY = getCell(p.y), homeZ = getCell(p.z);
        Nearest found;
        Vector& d = found.distances;
        for (const CellOffset& step : cellsAround) {
            // Stopping here is right only if cellsAround is sorted by rising bound and no point of
            // a cell lies nearer, squared, than its bound. Until three points are found, d.z is
            // unlimited and the search goes on.
            if (!(float(step.bound) < d.z)) break;
            const int32_t x = homeX + step.x, y = homeY + step.y, z = homeZ + step.z;
            // The first value of the cell's chain decides how many points it has; each point then
            // takes three more. Changing the number or order of these calls changes the pattern.
            uint32_t r = nextCellValue(getCellSeed(x, y, z));
            const double draw = r * 0x1p-32;
            for (size_t i = 0; i < atMost.size() && draw > atMost[i]; i++) {
                Vector away = Vector(float(x), float(y), float(z)) - p;
                for (int axis : {2, 1, 0}) away[axis] += toFraction(r = nextCellValue(r));
                // Must run before d is updated, while d.x is still the nearest distance so far.
                // Adding i to y gives points of one cell separate answers.
                if (dot(away, away) < d.x) found.isOdd = isOdd(x, y + int(i), z);
                // The new distance replaces the farthest and rises to its place: 0.1 put into
                // (0.2, 0.5, 0.9) gives (0.2, 0.1, 0.5), then (0.1, 0.2, 0.5).
                d.z = std::min(d.z, dot(away, away));
                if (d.z < d.y) std::swap(d.y, d.z);
                if (d.y < d.x) std::swap(d.x, d.y);
            }
        }
        // Scaled only after the search, because the bounds are compared in unscaled squared cells.
        // A distance that was never found stays unlimited, which getGap relies on.
        const float scale = spread > 1e-18f ? 1 / spread : 10;
        for (int i = 0; i < 3; i++)
            if (d[i] < unlimited) d[i] = std::min(d[i] * scale, unlimited);
        return found;
    }

    float size, spread, density;

private:
    static bool isOdd(int32_t x, int32_t y, int32_t z) {
        const uint32_t value = nextCellValue(getCellSeed(x, y, z));
        return (value - value / 199) & 1;
    }

    std::array<double, 9> atMost{}; // atMost[n]: the chance that a cell has n points or fewer
};

// 0 on the border between the cells of the two nearest points, and larger inside a cell. Unlimited where
// fewer than two points were found: then there is no border.
float getGap(const Vector& distances) {
    return distances.y < unlimited ? distances.y - distances.x : unlimited;
}

class TexCellular : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table, has3DMapping);
        table.add(
            "center_color", center.texture, noDefault,
            "The color in the middle of dots and chips, and on the borders of cells; white if there is none");
        table.add("edge_color", edge.texture, noDefault,
                  "The color around center_color; grey if there is none");
        table.add("bg_color", background.texture, noDefault,
                  "The color between dots and chips, and within cells; black if there is none");
        table.add("size", points.size, 0.2f, "The size of the cells");
        table.add("spread", points.spread, 0.5f, "How far each cell reaches");
        table.add("density", points.density, 0.25f, "How many cells there are; the higher, the more");
        table.add("type", style, dots, "0 = dots; 1 = chips; 2 = cells; 3 = chess cells; 4 = plasma");
        table.add("low", low, 0, "Low threshold (for the bg color)");
        table.add("middle", middle, 0.5f, "Middle threshold (for the edge color)");
        table.add("high", high, 1, "High threshold (for the center color)");
        table.add("fractal", fractal, false, "true to add smaller cells to the pattern, for dots and chips");
        table.add("fractal_iterations", iterations, 3, "The number of fractal iterations");
        table.add("fractal_roughness", roughness, 0,
                  "The fractal roughness (0.0f is very rough; 1.0 is smooth - i.e. no fractal)");
        table.addOutput("components", components,
                        "Outputs (F(1), F(2), F(3)) (the distances to the three closest points in the "
                        "cellular context) as a Vector");
    }

    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        // Without this the table is all zeros, and a cell would get nine points unless it drew
        // exactly 0.
        points.prepare();
    }

private:
    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        if (style == dots) return getBand(ctx, sumOctaves(uvw));
        // A gap of 0 becomes 1 and a wide gap turns negative, so with the default thresholds chips
        // have center_color inside and bg_color at their borders.
        if (style == chips) return getBand(ctx, 1 - 2 * sumOctaves(uvw));
        const auto [distances, isOdd] = points.findNearest(uvw);
        const float gap = getGap(distances);
        switch (style) {
        case cells:
            // The colour jumps here: just below a gap of 1 it is almost edge_color, from 1 on it
            // is bg_color.
            return gap < 1 ? getMix(ctx, center, edge, gap) : getColor(ctx, background);
        case chessCells:
            return getMix(ctx, center, isOdd ? edge : background, saturated(gap));
        case plasma:
            return getMix(ctx, background, center, saturated(distances.x * distances.y));
        default:
            return getColor(ctx, center);
        }
    }
    AlphaKind findAlphaKind() override {
        return mix(mix(center.alphaKind(), edge.alphaKind()), background.alphaKind());
    }

    float sumOctaves(const Vector& uvw) const {
        auto measure = [&](float scale) {
            const Vector distances = points.findNearest(uvw * scale).distances;
            return (style == dots ? distances.x : getGap(distances)) / scale;
        };
        const float step = 2 - roughness;
        float sum = measure(1), scale = step;
        // A step of 0 would make the next scale 0, by which measure divides.
        if (!fractal || step == 0) return sum;
        // left is also the weight of the last octave: 2.5 iterations give two full octaves and
        // half of a third. For dots, a sum that has reached high is bg_color whatever a positive
        // step would still add, so the loop may stop.
        for (float left = std::min(iterations, 64.0f) - 1; left > 0 && sum < high; left--, scale *= step)
            sum += measure(scale) * std::min(left, 1.0f);
        return sum;
    }

    // A blend is entered only if its upper threshold exceeds its lower one, so equal thresholds
    // never divide by zero. With the defaults, 0.25 gives half center_color and half edge_color.
    AColor getBand(KeloContext& ctx, float x) const {
        if (x < low) return getColor(ctx, center);
        if (x < middle) return getMix(ctx, center, edge, (x - low) / (middle - low));
        return x < high ? getMix(ctx, edge, background, (x - middle) / (high - middle))
                        : getColor(ctx, background);
    }

    void getBounds(AColor& min, AColor& max) override {
        (center.bounds() | edge.bounds() | background.bounds()).get(min, max);
    }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        // The pattern depends on uvw / size, so its slope steepens as size shrinks; the factor
        // size evens that out.
        return getIntensityGradient3D(ctx, p) * (-0.5f * points.size);
    }

    ColorInput center{AColor(1, 1, 1, 1)}, edge{AColor(0.5f, 0.5f, 0.5f, 1)}, background{AColor(0, 0, 0, 1)};
    StrewnPoints points;
    int style;
    float low, middle, high;
    bool fractal;
    float iterations, roughness;
    Output<Vector> components{
        {[this](KeloContext& ctx) {
             // Searches at the world position, not at the uvw that evalAt receives.
             return points.findNearest(Vector(getWorldPoint(ctx, ctx.hitPoint))).distances;
         },
         [] { return Range<Vector>::between(0, unlimited); }}};
};

KeloPluginDesc& texCellular() {
    static PluginType<TexCellular> type("TexCellular", 200711050, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexCellular", "Cellular texture plugin for Kelo", texCellular)
