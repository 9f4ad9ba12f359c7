// An image file as textures read it: its colours made linear.

#include "bitmaps/buffers/color_curve.h"
#include "bitmaps/manager/multi_buffer.h"
#include "bitmaps/manager/tile_names.h"
#include "core/render/render_session.h"
#include "core/renderer_state.h"
#include "core/textures/scene_bitmaps.h"
#include "platform/file.h"
#include "sdk/plugin/with_interfaces.h"
#include "sdk/text/format.h"

#include <kelo/core.h>
#include <kelo/gpu_source.h>
#include <kelo/library.h>
#include <kelo/shade_data.h>
#include <kelo/texture.h>

#include <algorithm>
#include <climits>
#include <cmath>

namespace KUtils {

SceneBitmaps::SceneBitmaps(KeloSequenceData& sequence) {
    platform::allowManyOpenFiles(); // the files of tiled images stay open
    // The constant has 64 bits, so that a limit of 4096 megabytes, which is 4294967296 bytes, does
    // not overflow.
    constexpr int64_t megabyte = 1 << 20;
    resources->init(sequence.numThreads + 1, sequence.raycaster.dynMemLimit * megabyte, sequence.progress,
                    sequence.threadManager);
    // Only some sequences offer this setting; without it the manager keeps its own default.
    if (auto* assets = queryInterface<SequenceDataMissingAssets>(&sequence))
        manager->setAbortOnMissingAsset(assets->misc_abortOnMissingAsset);
}

namespace {

// Tells a tiled file name which of its images a lookup means.
class TilePoint final : public TileLookupContext {
public:
    // Made for a single lookup: it keeps the caller's uv pointer and references to its context and
    // valid flag, so it must not outlive the call. If the shade data has no user attributes, the
    // key is 0 and tokens have no value.
    TilePoint(KeloContext& context, const float uv[2], int tileMode, int& valid)
        : context(context),
          attributes(queryInterface<KeloSurfaceUserAttributes>(context.shadeData)),
          uv(uv),
          tileMode(tileMode),
          valid(valid) {}
    PluginBase* getPlugin() override { return nullptr; }
    void getTexCoord(float out[2]) override {
        out[0] = uv[0];
        out[1] = uv[1];
    }
    int getTokenSetKey() override { return attributes ? attributes->getUserAttributeSetID(context) : 0; }
    const char* getTokenValue(const char* token) override {
        return attributes ? attributes->getUserAttribute(context, token) : nullptr;
    }
    // The flag is only ever cleared, so the caller has to set it before the lookup.
    void tileMissing(int) override { valid = 0; }
    int getTileMode() override { return tileMode; }

private:
    KeloContext& context;
    KeloSurfaceUserAttributes* const attributes;
    const float* const uv;
    const int tileMode;
    int& valid;
};

// Holds an image through a handle of the BmpManager. load() fills buffer, and for tiled names also
// tiles; the lookups only read them. A null buffer implies null tiles, which lets the lookups test
// tiles first and leave the case without an image to look().
class BitmapBuffer final
    : public WithInterfaces<KeloPlugin, BitmapInterface, BitmapInterface2, RTTexInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        table.add("file", file, "", "The image file");
        table.add("gamma", gamma, 1, "The colours are raised to 1 / gamma");
        table.add("color_space", colorSpace, ColorCurve::byGamma, "0 linear, 1 by gamma, 2 sRGB",
                  "enum=(0:Linear; 1:Gamma; 2:sRGB)"_hint);
        table.add("filter_type", filterType, bufferMipMap, "How the image is filtered",
                  "enum=(0:None; 1:Mip map; 2:Summed area; 3:Mip map on disk)"_hint);
        table.add("filter_blur", filterBlur, 0.15f, "Filter size in pixels of the render");
        table.addUnbound<bool>("maya_compatible", false, "Bump and normal maps as the node set has them");
    }

    // The first bitmap that is not loaded loads the others too, so these find isLoaded() true when
    // their turn comes. Images whose settings did not change stay from the frame before. Without a
    // session nothing is loaded.
    void frameBegin(KeloRenderer* renderer) override {
        KeloPlugin::frameBegin(renderer);
        if (renderer->getState()->session && !isLoaded()) loadAll(*renderer);
    }
    // Gives back the image and forgets what was loaded, so the next render loads it anew.
    void renderEnd(KeloRenderer*) override { release(); }

    void getColor(AColor& out, const float uv[2], int tile) override { out = look(uv, nullptr, tile, false); }
    void getFilteredColor(AColor& out, const float uv[2], const float duv[2], int tile) override {
        out = look(uv, duv, tile, false);
    }
    // The stored range goes through the same colour curve settings the image was loaded with, so
    // that the bounds hold for the colours that lookups return. Without an image both bounds are
    // the default colour.
    void getColorBounds(AColor& min, AColor& max) override {
        min = max = AColor();
        if (!buffer) return;
        buffer->getColorRange(min, max);
        // What stays on disk may hold any colours, unless the file tells their range.
        const bool isTold = min != AColor() || max != AColor(1, 1, 1, 1);
        // A range of exactly 0 to 1 counts as not told, so tiles and images loaded on demand then
        // get the widest bounds.
        if (!isTold && (tiles || buffer->isLoadedOnDemand())) {
            constexpr float any = 1e36f; // beyond all known colors also after a gamma, and finite after a sum
            min = AColor(Color(-any), -any);
            max = AColor(Color(any), any);
            return;
        }
        // Infinite bounds are made finite before the curve is applied to them.
        const AColor least = toAColor(makeFinite(toColor4(min))), most = toAColor(makeFinite(toColor4(max)));
        const ColorCurve curve(colorSpace, gamma);
        min = toAColor(curve.toLight(toColor4(least)));
        max = toAColor(curve.toLight(toColor4(most)));
        // Here the bounds only widen: if the curve takes a stored maximum of 0.5 down to 0.25, the
        // upper bound goes back to 0.5. Alpha keeps its range.
        if (alphaKind != AlphaKind::multiplied) return;
        for (int i = 0; i < 3; i++) { // the light of transparent pixels lies nearer to the stored colours
            min.color[i] = std::min(min.color[i], least.color[i]);
            max.color[i] = std::max(max.color[i], most.color[i]);
        }
    }
    AlphaKind getAlphaKind() override { return alphaKind; }
    // Without an image the size is 0 by 0, which writeSource() relies on to refuse.
    void getSize(int& width, int& height) override {
        width = buffer ? buffer->getWidth() : 0;
        height = buffer ? buffer->getHeight() : 0;
    }

    // Only tiled names use the second pair: it goes to the TilePoint, while the first pair goes to
    // the buffer's lookup itself.
    int needsSecondUV() override { return tiles != nullptr; }
    void getFilteredColorAt(AColor& out, const float uv[2], const float duv[2], const float uv2[2], int tile,
                            KeloContext& context, int& valid) override {
        if (!buffer) valid = 0;
        const bool alone = !context.alphaCounts;
        if (!tiles) {
            out = look(uv, duv, tile, alone);
            return;
        }
        // Without a filter the footprint has no use, so the point lookup takes over.
        if (filterType == bufferUnfiltered) return getColorAt(out, uv, uv2, tile, context, valid);
        // The blur scales the footprint: 0.01 with the default blur of 0.15 gives 0.0015.
        const float size[2] = {duv[0] * filterBlur, duv[1] * filterBlur};
        TilePoint point(context, uv2, tile, valid);
        out = tiles->getFilteredColorAt(uv, size, point, alone);
    }
    void getColorAt(AColor& out, const float uv[2], const float uv2[2], int tile, KeloContext& context,
                    int& valid) override {
        if (!buffer) valid = 0;
        const bool alone = !context.alphaCounts;
        if (!tiles) {
            out = look(uv, nullptr, tile, alone);
            return;
        }
        TilePoint point(context, uv2, tile, valid);
        out = tiles->getInterpolatedColorAt(uv, point, alone);
    }

    // Writes the image as an environment map for a GPU: linear texels of four floats, row by row from v = 0.
    int writeSource(const char* output, const char*, const char* mode, ShaderSource& source,
                    OCLData& data) override {
        const bool isAsked =
            std::string_view(mode) == "MaterialDescriptor" && std::string_view(output) == "parameters";
        int width, height;
        getSize(width, height);
        // A texel takes four floats, 16 bytes, so this keeps the array's size in bytes within an
        // int. At most 134217727 texels pass: 8192 by 8192 does, 16384 by 8192 is one too many.
        // The product is taken in 64 bits, since it could overflow before the comparison.
        if (!isAsked || width < 1 || height < 1 || int64_t(width) * height > INT_MAX / 16) return 0;
        std::vector<AColor> texels;
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++) {
                // The half steps aim at the middle of a texel: with a width of 4, x = 0 gives
                // 0.125. At the edge between two texels, rounding could pick the neighbour.
                const float uv[] = {(float(x) + 0.5f) / float(width), (float(y) + 0.5f) / float(height)};
                AColor texel = buffer->getNearestColor(uv, tileNone);
                // the sky's plain colour lies below
                if (alphaKind == AlphaKind::straight) texel.color *= texel.alpha;
                texels.push_back(texel);
            }
        // The instance ID keeps the arrays of several bitmaps apart.
        const std::string array = "bitmap" + std::to_string(instanceID);
        // Passes the texels as one run of floats, which needs AColor to be four floats in a row
        // with red first.
        data.addFloatArray(array.c_str(), &texels[0].color.r, 4 * width * height);
        // The texels are linear already, so the source says linear and gamma 1 whatever the
        // plugin's own settings are.
        source.printf("width %i\nheight %i\narray_id %s\ncolor_space %i\ngamma 1\n", width, height,
                      array.c_str(), ColorCurve::linear);
        return 1;
    }

private:
    // duv: null for a point. alone: see BmpFloatBuf.
    AColor look(const float uv[2], const float* duv, int tile, bool alone) {
        if (!buffer) return {};
        // Lookups without a footprint and images without a filter are interpolated at the point.
        if (!duv || filterType == bufferUnfiltered) return buffer->getInterpolatedColor(uv, tile, alone);
        const float size[2] = {duv[0] * filterBlur, duv[1] * filterBlur};
        return buffer->getFilteredColor(uv, size, tile, alone);
    }

    // Compares the present parameters with those that load() noted, so a new file, filter or curve
    // leads to a new load. After release() the filter is notLoaded, which is none of the offered
    // kinds.
    bool isLoaded() const {
        return loadedFile == file.orEmpty() && loadedFilter == filterType &&
               loadedCurve == ColorCurve(colorSpace, gamma).getId();
    }

    // The first bitmap whose frame begins loads the images of all bitmaps, several at once.
    static void loadAll(KeloRenderer& renderer) {
        struct Collect : EnumPluginCallback {
            int process(Plugin* plugin) override {
                if (auto* found = dynamic_cast<BitmapBuffer*>(plugin)) {
                    // The qualified call runs only the base's part; the bitmap's own frameBegin()
                    // would start loadAll() again. It has to come before isLoaded(), because the
                    // frame of most of these bitmaps has not begun yet. It runs once more when
                    // their own turn comes.
                    found->KeloPlugin::frameBegin(renderer);
                    if (!found->isLoaded()) waiting.push_back(found);
                }
                return 1;
            }
            KeloRenderer* renderer;
            std::vector<BitmapBuffer*> waiting;
        } collect;
        collect.renderer = &renderer;
        renderer.getPluginManager()->enumPlugins(&collect);

        KeloSequenceData& sequence = *renderer.getSequenceData();
        // The session owns the bitmaps, so they are made once and later frames use the same
        // manager and resources.
        std::unique_ptr<SceneBitmaps>& bitmaps = renderer.getState()->session->bitmaps;
        if (!bitmaps) bitmaps = std::make_unique<SceneBitmaps>(sequence);
        // Each iteration loads a different bitmap, so no two threads write to the same plugin; the
        // SceneBitmaps are shared by all. The job refers to locals of loadAll(), which run() must
        // not outlive.
        struct Job : MultiThreadedFor {
            Job(const std::vector<BitmapBuffer*>& waiting, SceneBitmaps& bitmaps, KeloSequenceData& sequence)
                : waiting(waiting), bitmaps(bitmaps), sequence(sequence) {}
            void iteration(int i, int*, int, int) override {
                waiting[size_t(i)]->load(bitmaps, sequence);
                // The increment is atomic and gives the new count, so no two threads report the
                // same number.
                const int now = ++loaded;
                if (sequence.progress) sequence.progress->SetProgress(now);
            }
            const std::vector<BitmapBuffer*>& waiting;
            SceneBitmaps& bitmaps;
            KeloSequenceData& sequence;
            std::atomic<int> loaded = 0;
        } job(collect.waiting, *bitmaps, sequence);
        // No more threads than images: 3 images and 16 threads give 3. With one image or none,
        // run() gets no thread manager, though load() still hands it to the bitmap manager.
        const int count = int(collect.waiting.size()), threads = std::min(count, sequence.numThreads);
        ProgressCallback* progress = sequence.progress;
        if (progress) {
            progress->SetProgTitle("Loading textures...");
            progress->SetTotal(count);
            progress->SetProgress(0);
        }
        job.run(threads > 1 ? sequence.threadManager : nullptr, count, threads, progress, 0);
        if (progress) {
            progress->SetProgTitle("Rendering...");
            progress->SetProgress(0);
        }
    }

    // Replaces the current image by the one the parameters ask for. If that fails, buffer stays
    // null, and lookups return the default colour.
    void load(SceneBitmaps& bitmaps, KeloSequenceData& sequence) {
        release();
        // Noted before anything can fail, so a missing or unreadable file counts as loaded and is
        // not tried again in each frame until a parameter changes.
        loadedFile = file.orEmpty();
        loadedFilter = filterType;
        loadedCurve = ColorCurve(colorSpace, gamma).getId();
        char path[4096];
        // A writable copy, because checkAssetPath() gets the array and its size. It lives until
        // load() returns, so params.fileName stays valid through the calls to the manager.
        copyString(path, file.orEmpty(), sizeof path);
        // A tiled name is a pattern for several files, so there is no single path to check.
        const bool tiled = getTileNameKind(path, nullptr);
        if (!*path || (!tiled && !checkAssetPath(path, sizeof path, sequence.progress,
                                                 bitmaps.manager->getAbortOnMissingAsset())))
            return;
        BitmapLoadParams params;
        params.fileName = path;
        params.bufferKind = filterType;
        params.colorSpace = colorSpace;
        params.gamma = gamma;
        // Kept along with the handle, because release() needs the same manager to give the handle
        // back.
        manager = bitmaps.manager.get();
        handle = manager->getBitmapHandle(&params);
        manager->loadBitmap(handle, bitmaps.resources.get(), sequence.threadManager, sequence.progress);
        buffer = manager->getBitmapBuffer(handle);
        // The cast relies on the manager making a MultiBuffer for each name that getTileNameKind()
        // takes as tiled. An image without width is dropped here, but its handle stays until
        // release().
        if (tiled)
            tiles = static_cast<MultiBuffer*>(buffer);
        else if (buffer && !buffer->getWidth()) // unreadable, as a warning has said when it was loaded first
            buffer = nullptr;
        alphaKind = buffer ? buffer->getAlphaKind() : AlphaKind::unknown;
        AColor least, most;
        if (buffer) buffer->getColorRange(least, most);
        if (std::isinf(most.color.maxComponentValue()) && sequence.progress)
            sequence.progress->WarningMsg("\"%s\" has infinitely bright pixels: they count as %g\n", path,
                                          brightestHalf);
    }
    // May be called at any time, also twice in a row: the handle is set to null as it is given
    // back. The pointers into the manager's buffers are cleared first, so none is left once the
    // handle is gone.
    void release() {
        loadedFilter = notLoaded;
        buffer = tiles = nullptr;
        alphaKind = AlphaKind::unknown;
        if (handle) manager->releaseBitmapHandle(std::exchange(handle, nullptr));
    }

    CharString file;
    float gamma, filterBlur;
    int colorSpace, filterType;
    static constexpr int notLoaded = INT_MIN;
    // What the last load() was asked for, whether or not it succeeded; isLoaded() compares it with
    // the parameters.
    std::string loadedFile;
    int loadedFilter = notLoaded, loadedCurve = 0;
    BmpManager* manager = nullptr;
    BitmapHandle* handle = nullptr;
    // Borrowed from the manager and valid only as long as the handle is held.
    BmpFloatBuf* buffer = nullptr;
    MultiBuffer* tiles = nullptr; // the buffer of a tiled file name
    AlphaKind alphaKind = AlphaKind::unknown;
};

} // namespace

// The description is made at the first call, and later calls return the same one.
KeloPluginDesc& bitmapBuffer() {
    static PluginType<BitmapBuffer> type("BitmapBuffer", 2004353027001,
                                         {BitmapInterface::ID, BitmapInterface2::ID});
    return type;
}

} // namespace KUtils
