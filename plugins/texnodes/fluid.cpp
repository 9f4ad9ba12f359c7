// The voxels of a simulated fluid, and how they change while the shutter is open: by fading into those of the
// next cached frame, by drifting with the velocity, or by finding where each voxel's content came from.

#include "plugins/texnodes/fluid.h"
#include "plugins/common/textures/texture.h"
#include "plugins/texnodes/fluid_grid.h"
#include "plugins/texnodes/lists.h"

#include <kelo/library.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>

using namespace KUtils;

namespace {

// The order matters, because frameBegin compares with < and >: types above motionBlend need a
// velocity. The number comes straight from the scene's "mb_type", so a value below motionNone can
// occur too.
enum MotionType : int { motionNone, motionBlend, motionVelocity, motionVelocityAndBlend };

// How the fluid moves while the shutter is open, for its floats as for its colours.
struct Motion {
    // With shareOffset 0.25 and shareSlope 0.75, time 0 gives 0.25, time 0.5 gives 0.625 and time
    // 1 gives 1. Later times stay at 1, so the earlier frame never gets a negative weight.
    float getShare(double time) const { return std::min(float(time) * shareSlope + shareOffset, 1.0f); }
    // Finds the same place in the container of the later frame, which can have another resolution
    // and another position. Cells keep their size: going from 10 cells to 20, a point at 0.4 is 4
    // cells from the middle and so lies at 0.2. The drift is then taken off as a part of the later
    // container.
    Vector toLater(const Vector& p) const { return mul(sizeRatio, p) - perCell(drift, laterSize); }

    float shareOffset = 0, shareSlope = 1; // turn a ray's time into the share of the later cached frame
    float duration = 0;
    Resolution laterSize{};
    Vector sizeRatio;
    Vector drift;         // of the container, in cells
    Vector velocityScale; // turns the velocity into cells per frame
    FluidGrid<Color> velocity;
};

// One quantity of the fluid. Which members are filled decides how at() handles motion: sources
// come first, then a later grid to fade into, then the velocity; with none of them the field
// stands still.
template<class Cell> struct Field {
    Cell at(const TracePoint& point, double time, const Motion& motion) const {
        const Vector p(point);
        const float share = motion.getShare(time);
        if (sources) return now.atDisplaced(p + perCell(motion.drift * share, now.size), sources, share);
        if (later) return now.at(p) * (1 - share) + later.at(motion.toLater(p)) * share;
        if (!followsVelocity) return now.at(p);
        // Looks upstream: the content now at p was further back along the velocity. At 2 cells per
        // frame, duration 0.5, time 1 and shareOffset 0.25, the way back is 2 * 0.75 = 1.5 cells.
        const Vector way = mul(motion.velocityScale, toVector(motion.velocity.at(motion.toLater(p))));
        return now.at(p - perCell(way, now.size) * (motion.duration * float(time) + motion.shareOffset));
    }

    // Needs both grids. The velocity is multiplied by the number of cached frames between them, so
    // that it gives the cells travelled over the whole step. The result tells whether at() can use
    // the sources.
    bool trace(const Motion& motion, float frames, ThreadManager* threads) {
        if (now && later)
            sources = findSources(now, later, {motion.velocity, motion.velocityScale * frames, motion.drift},
                                  threads);
        return bool(sources);
    }

    FluidGrid<Cell> now, later;
    FluidGrid<Color> sources;
    bool followsVelocity = false;
};

class TexMayaFluid
    : public WithInterfaces<KeloPlugin, MayaFluidTextureInterface, TextureInterface, TextureFloatInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        // Unbound parameters have no member. The methods below look them up by name and time,
        // because they can differ between the start and the end of the shutter; a name changed
        // here must be changed there too.
        table.addUnbound<int>("size_x", 1, "The number of voxels in the x dimension.");
        table.addUnbound<int>("size_y", 1, "The number of voxels in the y dimension.");
        table.addUnbound<int>("size_z", 1, "The number of voxels in the z dimension.");
        table.addUnbound<std::vector<float>>("values", 1,
                                             "The float grid data, an index into this is computed as follows "
                                             ": idx = size_x*size_y*zidx + size_x*yidx + xidx");
        table.addUnbound<std::vector<Color>>("color_values", Color(1),
                                             "The color grid data, an index into this is computed as follows "
                                             ": idx = size_x*size_y*zidx + size_x*yidx + xidx");
        table.add("interpolation_type", interpolation, 0,
                  "0 : linear(8 samples, faster, but voxel borders may be visible),1 : quadratic(27 samples, "
                  "slower, but voxel borders are much less likely to be visible");
        table.add("velocity", velocityPlugin, MayaFluidTextureInterface::ID,
                  "Velocity texture for the first frame. Used to calculate the motion blur. ");
        table.addUnbound<float>("dynamic_offset_x", 0, "The x dynamic offset of the fluid container.");
        table.addUnbound<float>("dynamic_offset_y", 0, "The y dynamic offset of the fluid container.");
        table.addUnbound<float>("dynamic_offset_z", 0, "The z dynamic offset of the fluid container.");
        table.add("cell_size", cellSize, 1, "Cell size in the 3 axis");
        table.add("mb_type", motionType, motionNone,
                  "Motion blur type, 0-Disabled, 1-Blend, 2-Velocity, 3-Velocity+Blend");
        table.add("frame_duration", frameSeconds, 1 / 24.0f, "The frame duration in sec.");
        table.addUnbound<float>("cache_frame", 0, "Converts the current frame number to cache frame number.");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloPlugin::frameBegin(renderer);
        // Clears what the last frame left. The early returns below rely on this: a later grid,
        // sources or a velocity flag still set would make Field::at move a fluid that should stand
        // still.
        frameEnd(renderer);
        const KeloSequenceData& sequence = *renderer->getSequenceData();
        progress = sequence.progress;
        // The shutter interval is centred on middle: time 10, centre 0.25 and duration 0.5 give 10
        // to 10.5.
        const double time = renderer->getFrameData()->t, middle = time + sequence.motionBlur.interval_center;
        const double start = middle - sequence.motionBlur.duration / 2,
                     end = middle + sequence.motionBlur.duration / 2;

        auto* velocity = queryInterface<MayaFluidTextureInterface>(velocityPlugin);
        // Without velocity data the two velocity types fall back to blending, which needs only the
        // two grids. This is also what makes it valid to dereference velocity further down.
        if (motionType > motionBlend && !(velocity && velocity->getColorData().count() > 0))
            motionType = motionBlend;
        const float cachedStart = getCacheFrame(start), cachedEnd = getCacheFrame(end);
        // Both ends of the shutter fall in the same cached frame, so there is nothing to fade
        // into.
        if (motionType == motionBlend && cachedStart == cachedEnd) motionType = motionNone;

        // Moving fluids start from the grid at the opening of the shutter. Without motion blur it
        // is the frame's own time, and a type below motionNone takes the closing time.
        readGrids(values.now, colors.now,
                  !sequence.motionBlur.on   ? time
                  : motionType < motionNone ? end
                                            : start);
        if (!sequence.motionBlur.on || motionType <= motionNone) return;

        // Must follow readGrids, as it uses the size of the present grid, and come before
        // readVelocity and the tracing, which use the results.
        measureMotion(start, end, float(start) - cachedStart);
        if (motionType != motionBlend) readVelocity(*velocity, end);
        // Velocity alone moves the present grid, so no later grid is read. For the other types the
        // flag is false and the later grid does the work.
        values.followsVelocity = colors.followsVelocity = motionType == motionVelocity;
        if (motionType == motionVelocity) return;
        readGrids(values.later, colors.later, end);
        if (motionType == motionVelocityAndBlend)
            traceSources(cachedEnd - cachedStart, sequence.threadManager);
    }

    void frameEnd(KeloRenderer*) override {
        values = {};
        colors = {};
        motion = {};
    }

    FloatList getFloatData() override { return values.now.data; }
    // Another fluid node that uses this one as its velocity reads it through here. The grids are
    // filled in frameBegin and emptied in frameEnd, so only between the two is there data.
    ColorList getColorData() override { return colors.now.data; }
    void getResolution(int& x, int& y, int& z, double time) override {
        x = getParameter("size_x")->getInt(0, time);
        y = getParameter("size_y")->getInt(0, time);
        z = getParameter("size_z")->getInt(0, time);
    }
    float getFluidValue(const TracePoint& p, double time) override { return values.at(p, time, motion); }
    void getFluidValueRange(float& min, float& max) override { values.now.getRange().get(min, max); }
    Color getFluidColor(const TracePoint& p, double time) override { return colors.at(p, time, motion); }
    void getFluidColorRange(Color& min, Color& max) override { colors.now.getRange().get(min, max); }

    float getTexFloat(KeloContext& ctx) override {
        return getFluidValue(getWorldPoint(ctx, ctx.hitPoint), ctx.time);
    }
    void getTexFloatBounds(float& min, float& max) override { getFluidValueRange(min, max); }
    AColor getTexColor(KeloContext& ctx) override {
        return AColor(getFluidColor(getWorldPoint(ctx, ctx.hitPoint), ctx.time));
    }
    void getTexColorBounds(AColor& min, AColor& max) override {
        getFluidColorRange(min.color, max.color);
        min.alpha = max.alpha = 1;
    }

private:
    // Goes through the interface, so it serves this node as well as the velocity plugin.
    static Resolution resolutionOf(MayaFluidTextureInterface& fluid, double time) {
        Resolution size;
        fluid.getResolution(size[0], size[1], size[2], time);
        return size;
    }

    // The number of the cached frame at a time. Unless the scene gives "cache_frame", every time has a cached
    // frame of its own.
    float getCacheFrame(double time) {
        KeloPluginParameter* frame = paramList.getParam("cache_frame");
        return frame ? frame->getFloat(0, time) : float(time);
    }

    Vector getOffset(double time) {
        auto along = [&](const char* name) { return getParameter(name)->getFloat(0, time); };
        return {along("dynamic_offset_x"), along("dynamic_offset_y"), along("dynamic_offset_z")};
    }

    // Cells and resolution are taken at the same time, since both can change from frame to frame.
    // Cells that don't fit the resolution give a grid that tests false, with a warning; an empty
    // list is no error and stays silent.
    template<class Cell> FluidGrid<Cell> makeGrid(const RefList<Cell>& cells, double time) {
        const Resolution size = resolutionOf(*this, time);
        const FluidGrid<Cell> grid(cells, size, interpolation == 1);
        if (!grid && cells.count() > 0 && progress)
            progress->WarningMsg("[TexMayaFluid] %i values do not fill %i x %i x %i voxels.\n", cells.count(),
                                 size[0], size[1], size[2]);
        return grid;
    }

    void readGrids(FluidGrid<float>& floats, FluidGrid<Color>& colored, double time) {
        floats = makeGrid(shareFloats(paramList.getParam("values"), time), time);
        colored = makeGrid(shareColors(paramList.getParam("color_values"), time), time);
    }

    void measureMotion(double start, double end, float sinceCached) {
        Vector cellsPerUnit(1, 1, 1);
        // An axis keeps the factor 1 if its cell size is 0 or the list does not have exactly three
        // numbers. With cells of 0.5, an offset that grows by 1 is a drift of 2 cells.
        for (size_t i = 0; i < 3 && cellSize.size() == 3; i++)
            cellsPerUnit[int(i)] = cellSize[i] != 0 ? 1 / cellSize[i] : 1;
        // The shutter can open after the cached frame: opening at 10.25 with cached frame 10 gives
        // offset 0.25 and slope 0.75, so the share runs from 0.25 to 1.
        motion.shareOffset = sinceCached;
        motion.shareSlope = 1 - sinceCached;
        motion.duration = float(end - start);
        motion.laterSize = resolutionOf(*this, end);
        motion.sizeRatio = perCell(toVector(values.now.size), motion.laterSize);
        motion.drift = mul(getOffset(end) - getOffset(start), cellsPerUnit);
        motion.velocityScale = cellsPerUnit * frameSeconds;
    }

    void readVelocity(MayaFluidTextureInterface& velocity, double time) {
        // A velocity grid of another size is still used, with its own resolution; the user is only
        // warned.
        const Resolution got = resolutionOf(velocity, time), &wanted = motion.laterSize;
        if (got != wanted && progress)
            progress->WarningMsg(
                "Maya Fluids: Velocity resolution do not match! Got %d %d %d, expected %d %d %d", got[0],
                got[1], got[2], wanted[0], wanted[1], wanted[2]);
        motion.velocity = {velocity.getColorData(), got};
    }

    // Traces the floats or, if these can't be traced, the colours; the other field then stands still. If
    // neither can be traced, both blend.
    void traceSources(float frames, ThreadManager* threads) {
        if (progress) progress->InfoMsg("Preprocessing fluid data...");
        if (!values.trace(motion, frames, threads) && !colors.trace(motion, frames, threads)) return;
        // Dropped only after a successful trace: the traced field now works from its sources, and
        // these need just the present grid.
        values.later = {};
        colors.later = {};
    }

    int interpolation, motionType;
    PluginBase* velocityPlugin;
    std::vector<float> cellSize;
    float frameSeconds;
    // Can be null, so it is tested before each message.
    ProgressCallback* progress = nullptr;
    Field<float> values;
    Field<Color> colors;
    Motion motion;
};

} // namespace

KeloPluginDesc& texMayaFluid() {
    static PluginType<TexMayaFluid> type("TexMayaFluid", 0x77CED085, {MayaFluidTextureInterface::ID});
    return type;
}
