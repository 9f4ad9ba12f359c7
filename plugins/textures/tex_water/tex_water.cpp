// Waves under a wind, which move with the frames and repeat after one unit. Red and green are the two slopes
// around 0.5, blue is the height.

#include "plugins/common/textures/texture.h"
#include "plugins/textures/tex_water/water_grid.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

using namespace KUtils;

namespace {

class TexWater : public KeloTexture {
public:
    using KeloTexture::KeloTexture;

    void describe(Parameters& table) {
        table.add("uvwgen", uvwgen, UVWGenInterface::ID, "Places the waves, unless use_3d_mapping does");
        table.add("height_mult", heightMult, 1, "multiplier for the height of the water");
        table.add("use_3d_mapping", mapsSpace, true,
                  "true to place the waves by X and Y in the world, false to use uvwgen");
        table.add("wind_direction", windDegrees, 0, "direction of the wind, in degrees");
        table.add("wind_magnitude", windSpeed, 0, "magnitude of the wind");
        table.add("wind_direction_mult", windAlignment, 0,
                  "How strictly the waves follow the wind; at 1 none run across it");
        table.add("choppy_mult", choppyMult, 0,
                  "Multiplies the slopes of the waves, which are red and green");
        table.add("movement_rate", rate, 1, "How fast the waves move; 0 stops them");
        table.add("seed", seed, 1, "Used to produce different waters");
        table.add("resolution", resolution, 4, "Resolution -> real resolution is 2^res");
        table.add("patch_size", patchSize, 128, "Size of the patch -> real resolution is 2^res");
    }

    void renderBegin(KeloRenderer* renderer) override {
        constexpr int coarsest = -3, finest = 7; // 4 and 4096 cells a side
        paramList.cacheParams(0, {});
        ProgressCallback* progress = renderer->getSequenceData()->progress;
        if ((resolution < coarsest || resolution > finest) && progress)
            progress->WarningMsg("[TexWater] The resolution must be from %i to %i.\n", coarsest, finest);
        // The default resolution of 4 gives 1 << 9 = 512 cells a side, and 20 is held at 7 for
        // 4096. The lower limit keeps the shift positive, and the side is a power of two, which
        // the wrapping in WaterGrid::sample needs.
        grid = WaterGrid(1 << (std::clamp(resolution, coarsest, finest) + 5));
    }
    void renderEnd(KeloRenderer*) override { grid = WaterGrid(); }

    void frameBegin(KeloRenderer* renderer) override {
        KeloTexture::frameBegin(renderer);
        generator = getUVWGen(uvwgen);
        const float angle = windDegrees * pi / 180;
        // Must come before animate, which moves the spectrum built here. The wind is passed as a
        // vector: 90 degrees at a magnitude of 10 is about (0, 10).
        grid.buildSpectrum(
            {std::cos(angle) * windSpeed, std::sin(angle) * windSpeed, windAlignment, patchSize}, seed,
            *renderer->getSequenceData());
        // A frame time of 50 at a rate of 1 becomes 5. At a rate of 0 the time stays 0, so in
        // unchanged weather animate keeps the surface it has.
        grid.animate(renderer->getFrameData()->t * 0.1 * rate, *renderer->getSequenceData());
    }

    AColor getTexColor(KeloContext& ctx) override {
        bool valid = true;
        // The place comes from the uvw generator, from the world point of a hit, or from the ray's
        // direction where nothing was hit. With uvw mapping but no generator, all points are (0,
        // 0) and still valid, which gives one colour everywhere.
        const TracePoint p = !mapsSpace     ? TracePoint(generator ? generator->getUVW(ctx, valid) : Vector())
                             : ctx.hasHit() ? getWorldPoint(ctx, ctx.hitPoint)
                                            : TracePoint(ctx.rayDir);
        return valid ? toColor(grid.sample(p.x, p.y)) : AColor();
    }

    void getTexColorBounds(AColor& min, AColor& max) override {
        // A negative multiplier swaps the ends: heights from -2 to 3 with a height_mult of -1 give
        // 0.02 and -0.03. The two colours are therefore sorted by component afterwards.
        const AColor a = toColor(grid.getExtremes().min), b = toColor(grid.getExtremes().max);
        min = lesser(a, b);
        max = greater(a, b);
    }

private:
    AColor toColor(const Vector& water) const {
        // A choppy_mult of 10 and a slope of 2 give 0.5 + 0.01 * 10 * 2 = 0.7; at the default of
        // 0, red and green stay at 0.5.
        return {0.5f + 0.01f * choppyMult * water.x, 0.5f + 0.01f * choppyMult * water.y,
                0.01f * heightMult * water.z, 1};
    }

    PluginBase* uvwgen;
    UVWGenInterface* generator = nullptr;
    bool mapsSpace;
    float heightMult, choppyMult, windDegrees, windSpeed, windAlignment, rate, patchSize;
    int seed, resolution;
    WaterGrid grid;
};

KeloPluginDesc& texWater() {
    static PluginType<TexWater> type("TexWater", 2007010701, {TextureInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("TexWater", "Water Texture plugin for Kelo", texWater)
