// Wood: growth rings around a centre, the same in every unit square, under a grain of small dots.

#include "plugins/common/textures/cells.h"
#include "plugins/common/textures/mapped_texture.h"

#include <kelo/library.h>

#include <bit>
#include <vector>

using namespace KUtils;

namespace {

// The squared distance to the nearest dot of the grain. Every unit cell has one dot, at a random place. Exact
// up to a distance of 1, which is the largest radius of a dot.
float getDotDistance2(float x, float y) {
    float nearest = 1e10f;
    // A dot outside these nine cells is at least one cell away from (x, y), which is why the
    // result is exact up to 1.
    for (int dx = -1; dx <= 1; dx++)
        for (int dy = -1; dy <= 1; dy++) {
            const int32_t cellX = getCell(x) + dx, cellY = getCell(y) + dy;
            // The seed depends on the cell alone, so a dot keeps its place whichever neighbouring
            // cell looks for it.
            const uint32_t r1 = nextCellValue(getCellSeed(cellX, cellY, 0)), r2 = nextCellValue(r1);
            const float u = float(cellX) + toFraction(r1) - x, v = float(cellY) + toFraction(r2) - y;
            nearest = std::min(nearest, u * u + v * v);
        }
    return nearest;
}

// growRings turns the parameters into ring radii at the start of a frame, and evalAt then only
// reads them: it bends the place, finds the ring around it and lays the grain on top.
class TexWood : public MappedTexture {
public:
    using MappedTexture::MappedTexture;

    void describe(Parameters& table) {
        MappedTexture::describe(table, has3DMapping | hasWrap);
        table.add("filler_color_tex", filler.texture, noDefault, "The color between the rings");
        table.add("vein_color_tex", vein.texture, noDefault, "The color of the rings");
        table.add("vein_spread", veinSpread, 0.25f, "How far the color of a ring reaches outwards");
        table.add("layer_size", layerSize, 0.05f,
                  "The width of the inner rings if age is -0.125. If it is positive, all rings are about "
                  "half a tile wide or wider");
        table.add("randomness", randomness, 0.5f, "How much the rings differ in width (0 to 1)");
        table.add("age", age, 20, "The age of the tree; the older, the more the outer rings gain in width");
        table.add("grain_color_tex", grain.texture, noDefault, "The color of the grain, which is small dots");
        table.add("grain_contr", grainContrast, 0.5f, "How strongly the grain shows (0 to 1)");
        table.add("grain_spacing", grainSpacing, 0.01f, "The distance between the dots of the grain");
        table.add("center_u", centerU, 0.5f, "Where the middle of the rings is along u");
        table.add("center_v", centerV, -0.5f, "Where the middle of the rings is along v");
        table.add("amplitude_x", amplitudeX, 0, "How far the rings bend along u");
        table.add("amplitude_y", amplitudeY, 0, "How far the rings bend along v");
        table.add("ratio", ratio, 0.35f, "How much of the bending is taken away (0 to 1)");
        table.add("ripples_x", ripples.x, 1, "How often the rings bend along u");
        table.add("ripples_y", ripples.y, 1, "How often the rings bend along v");
        table.add("ripples_z", ripples.z, 1, "How often the rings bend along w");
        table.add("depth_min", depthMin, 0, "With depth_max: their mean is the number of ever finer bends");
        table.add("depth_max", depthMax, 8, "With depth_min: their mean is the number of ever finer bends");
    }

    void frameBegin(KeloRenderer* renderer) override {
        MappedTexture::frameBegin(renderer);
        growRings();
    }

private:
    // layerSize sets the number of rings: 0.05 gives 200. A size that is 0, negative, NaN or too
    // small for mostRings gives none. The test comes before the cast because a float out of range
    // has no defined value as size_t.
    void growRings() {
        constexpr float mostRings = 100000;
        const float count = 10 / layerSize;
        radii.resize(count > 0 && count <= mostRings ? size_t(count) : 0);
        reached.resize(radii.size());
        // Seeded with constants and started anew in each call, so equal parameters give equal
        // rings in every frame.
        SinRandom random = SinRandom::from(0x5DEECE678 + (std::bit_cast<uint64_t>(std::sin(384748.0)) >> 32));
        double radius = 0;
        for (size_t i = 0; i < radii.size(); i++) {
            // With the default age of 20 and layerSize of 0.05 this is about -0.453 + 0.0525 * i:
            // rings 0 to 8 have negative widths.
            const double width =
                layerSize - (0.5 + 0.5 / (8 * age)) + (age + 1) * double(i) * layerSize * layerSize;
            radius += width * (2 * randomness * random.next() + (2 - randomness) / 2);
            radii[i] = float(radius);
            // A radius below an earlier one repeats the earlier value here, so upper_bound passes
            // over it. With the defaults but randomness 0, reached is 0 up to ring 17 and 0.368
            // for ring 18.
            reached[i] = std::max(i ? reached[i - 1] : 0, radii[i]);
        }
    }

    // Rises from 0 at the inner edge of a ring to 1 at its outer edge. The last ring has no end.
    float getPlaceInRing(float distance) const {
        // The last ring starts where the one before it ends, so there must be two.
        if (radii.size() < 2) return 1;
        const size_t last = radii.size() - 1;
        const size_t ring = distance >= radii[last - 1]
                                ? last
                                : size_t(std::ranges::upper_bound(reached, distance) - reached.begin());
        // A NaN distance fails every comparison, so the search ends past the last ring.
        if (ring > last) return 1;
        // A ring found by the search starts at or before `distance` and ends beyond it. In the
        // example above, distance 0.2 falls into ring 18, from -0.124 to 0.368, and place is 0.66.
        // In the last ring place can exceed 1.
        const float inner = ring ? radii[ring - 1] : 0, place = (distance - inner) / (radii[ring] - inner);
        // Age 0 makes all radii infinite, and place is then NaN.
        return std::isfinite(place) ? place : 1;
    }

    float getDistortion(const Vector& uvw) const {
        if (!(std::max(amplitudeX, amplitudeY) > 1e-5f && ratio < 0.99999f)) return 0;
        const Vector p = mul(ripples, uvw);
        // Takes noise from -1 to 1 to the range from 0 to 1 - ratio, which is 0.65 by default. The
        // one result pushes u and v alike, each times its amplitude.
        return (noise->fractalNoise({.octaves = toOctaves((depthMin + depthMax) / 2)}, p.x, p.y, p.z, true) +
                1) *
               (1 - ratio) / 2;
    }

    AColor evalAt(KeloContext& ctx, const Vector& uvw) override {
        const float distortion = getDistortion(uvw);
        const float x = fraction(pastRounding(uvw.x + distortion * amplitudeX)),
                    y = fraction(pastRounding(uvw.y + distortion * amplitudeY));
        const float spread = veinSpread + 2 * getPlaceInRing(std::hypot(centerU - x, centerV - y));
        // Falls from 1 at the inner edge to 0.25 / 2.25 = 0.11 at the outer edge by default. A
        // veinSpread of 0 would give 0 / 0 at the inner edge.
        const float ring = spread != 0 ? veinSpread / spread : 0;
        if (!(grainContrast > 1e-5f)) return getMix(ctx, filler, vein, ring);

        constexpr float dotRadius = 0.004f;
        // Keeps the radius of a dot at one cell or less, the range in which getDotDistance2 is
        // exact.
        const float spacing = std::max(grainSpacing, dotRadius);
        // From cells back to texture units, then to dot radii: 0.2 cells at a spacing of 0.01 is
        // 0.002, or half a radius.
        const float fromDot = std::sqrt(getDotDistance2(x / spacing, y / spacing)) * spacing / dotRadius;
        const float dot = fromDot < 1 ? (1 - fromDot) * grainContrast : 0;
        // The three weights add up to 1.
        return getMix(ctx, {{filler, (1 - ring) * (1 - dot)}, {vein, ring * (1 - dot)}, {grain, dot}});
    }
    AlphaKind findAlphaKind() override {
        return mix(mix(filler.alphaKind(), vein.alphaKind()), grain.alphaKind());
    }

    void getBounds(AColor& min, AColor& max) override {
        // The rings stay between filler and vein, and the grain takes at most grainContrast of the
        // mix; below 0 it takes nothing, as in evalAt.
        const Range<AColor> rings = filler.bounds() | vein.bounds();
        mixedBounds(rings, grain.bounds(), {0, std::max(grainContrast, 0.0f)}).get(min, max);
    }
    Vector evalUVWGradient(KeloContext& ctx, const UVWPoint& p) override {
        return getIntensityGradient3D(ctx, p);
    }

    ColorInput filler{AColor(0.82f, 0.62f, 0.47f, 1)}, vein{AColor(0.15f, 0.07f, 0.03f, 1)},
        grain{AColor(0.11f, 0.03f, 0, 1)};
    float veinSpread, layerSize, randomness, age;
    float grainContrast, grainSpacing;
    float centerU, centerV;
    float amplitudeX, amplitudeY, ratio, depthMin, depthMax;
    Vector ripples;
    std::vector<float> radii;   // the outer radius of each ring; the innermost rings can have negative widths
    std::vector<float> reached; // the largest radius up to each ring: sorted, for a binary search
};

KeloPluginDesc& texWood() {
    static PluginType<TexWood> type("TexWood", 200711300, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexWood", "Wood texture plugin for Kelo", texWood)
