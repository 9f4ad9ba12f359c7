/*
 * Keeps a texture whole in memory and looks up its colours by uv. Loading, copying, sharing or
 * resizing fills the finest level, sets the windows to match and then resets the levels, which
 * drops the smaller ones. initFiltering plans the sizes of the smaller levels, and their pixels
 * are computed at the first lookup that needs them. A lookup goes through the windows to unit
 * coordinates and, unless it wants the nearest pixel, on to sample, which picks the level and
 * filters it. So the image has to be there before initFiltering, and initFiltering has to run
 * before getFilteredColor.
 */
#include "bitmaps/buffers/mipmap_buffer.h"

#include "bitmaps/buffers/filters.h"
#include "bitmaps/buffers/mip_levels.h"
#include "platform/environment.h"

namespace KUtils {

namespace {

// The threads of all buffers that were given none. They end with the last of these buffers.
std::shared_ptr<ThreadManager> getSharedThreads() {
    static std::mutex mutex;
    // Weak, as a strong pointer here would keep the threads alive until the program ends.
    static std::weak_ptr<ThreadManager> shared;
    std::lock_guard lock(mutex);
    std::shared_ptr<ThreadManager> threads = shared.lock();
    // Done under the lock, or two buffers made at the same time could start two managers.
    // `threads` holds the new one until it is returned, which `shared` can't do.
    if (!threads) shared = threads = {newDefaultThreadManager(), deleteDefaultThreadManager};
    return threads;
}

template<class T> class MipMapBmpBuf final : public MipMapBmpFloatBuf {
public:
    // The buffer keeps a bare pointer to a given manager and doesn't delete it, so that manager
    // has to outlive the buffer.
    explicit MipMapBmpBuf(ThreadManager* given)
        : ownThreads(given ? nullptr : getSharedThreads()), threads(given ? given : ownThreads.get()) {}

    void freeMem() override { levels.clear(); }

    ErrorCode setPixels(const void* pixels, int width, int height, int) override {
        if (!pixels) return imgError(ImgErrorCode::format);
        const bool allocated = levels.image.copyFrom(pixels, width, height);
        windows = ImageWindows(width, height);
        // Has to follow the copy, because reset takes the size of level 0 from the image.
        levels.reset();
        return imgError(allocated ? ImgErrorCode::none : ImgErrorCode::memory);
    }

    ErrorCode load(const char* fileName, const char* layer, const char* alpha, ProgressCallback* progress,
                   int useWindows) override {
        IMGINFO info;
        ErrorCode result = loadImage(levels.image, info, fileName, layer, alpha, progress, curve);
        windows = ImageWindows(info, useWindows);
        // Also runs when loading fails, so that no smaller level of the former image stays behind.
        levels.reset();
        return result;
    }

    bool canShare() override { return true; }
    void share(BmpFloatBuf& buffer) override {
        auto* other = dynamic_cast<MipMapBmpBuf*>(&buffer);
        if (!other) return; // the file has changed its format
        levels.image = other->levels.image;
        // Set after the assignment, so that this buffer's own curve is the one that counts.
        levels.image.setCurve(curve);
        levels.reset();
        windows = other->windows;
    }

    void alphaFromLuminance() override { takeAlphaFromLuminance(levels.image, threads); }
    void initFiltering(int on) override {
        // Plans sizes and computes no pixels. An empty image gets no plan, and a second call keeps
        // the levels that exist. Switching filtering off leaves them too.
        if (on) levels.plan();
    }

    AColor getNearestColor(const float uv[2], int tiling) override {
        if (levels.image.isEmpty()) return noImage;
        int x, y;
        if (!windows.toPixel(uv, tiling != tileNone, x, y)) return {};
        return toAColor(levels.image.get(x, y));
    }
    AColor getInterpolatedColor(const float uv[2], int tiling, bool alone) override {
        if (levels.image.isEmpty()) return noImage;
        double u, v;
        if (!windows.toUnit(uv, tiling != tileNone, u, v)) return {};
        // With `alone`, colours are mixed without regard to alpha even if the image is straight.
        return toAColor(sample(0, u, v, tiling, levels.image.isStraight() && !alone));
    }
    AColor getFilteredColor(const float uv[2], const float size[2], int tiling, bool alone) override {
        // A plan has two levels at least, so fewer mean that the image is empty or initFiltering
        // hasn't run since the last reset.
        if (levels.count() < 2) return noImage;
        double u, v;
        if (!windows.toUnit(uv, tiling != tileNone, u, v)) return {};
        // The choice goes by the area in pixels that the lookup covers: a size of 0.01 by 0.02 on
        // 1000 by 500 pixels gives 10 * 10 = 100.
        const LevelChoice choice(size[0] * float(getWidth()) * size[1] * float(getHeight()), levels.count());
        const bool straight = levels.image.isStraight() && !alone;
        Color4 color = sample(choice.level, u, v, tiling, straight);
        // `next` is the share of the coarser level. At 0 the second sample is saved, and with it
        // perhaps the building of that level.
        if (choice.next > 0)
            color = mixLevels(color, sample(choice.level + 1, u, v, tiling, straight), choice.next, straight);
        return toAColor(color);
    }

    void setSize(int width, int height) override {
        if (width == getWidth() && height == getHeight()) return;
        // The old pixels go first, so that both images needn't fit into memory together.
        freeMem();
        levels.image.allocate(width, height);
        windows = ImageWindows(width, height);
        levels.reset();
    }
    int getWidth() override { return levels.image.isEmpty() ? 0 : levels.image.getWidth(); }
    int getHeight() override { return levels.image.isEmpty() ? 0 : levels.image.getHeight(); }
    float getColorDivisor() override { return 1; }
    void getColorRange(AColor& smallest, AColor& largest) override {
        smallest = toAColor(levels.image.smallest);
        largest = toAColor(levels.image.largest);
    }
    // Changes the finest level alone. Smaller levels that are already built keep their colours
    // until the next reset.
    void setPixel(int x, int y, const AColor& color) override { levels.image.set(x, y, toColor4(color)); }
    AColor getPixel(int x, int y) override { return toAColor(levels.image.get(x, y)); }
    uint64_t getMemUsage() override { return uint64_t(levels.getMemUsage()); }
    AlphaKind getAlphaKind() override { return levels.image.getAlphaKind(); }

    int getNumLevels() override { return levels.count(); }
    // This pointer and the next two lead into the vectors of the level sizes, so they hold until
    // the next reset or plan.
    const int* getLevelPixelCounts() override { return levels.getSizes().pixelCounts.data(); }
    const int* getLevelWidths() override { return levels.getSizes().widths.data(); }
    const int* getLevelHeights() override { return levels.getSizes().heights.data(); }
    AColor getLevelPixel(int x, int y, int level) override {
        if (level < 0 || level >= levels.count()) return {};
        return toAColor(levels.get(level, levels.image.isStraight(), threads).get(x, y));
    }
    void setFilterType(int type) override {
        // The override has the last word, even over a type that the caller asks for by name.
        const int wanted = type == filterAsUsual ? (isInteger ? filterBicubic : filterBilinear) : type;
        filter = getTexFilteringOverride(wanted);
    }

private:
    // Its alpha tells a missing image from a uv that the windows reject, which gives {}.
    static constexpr AColor noImage = AColor(0, 0, 0, noImageAlpha);
    // RGBE32Bmp is made of bytes too, but its exponent lets colours exceed 1, so it counts as a
    // float format.
    static constexpr bool isInteger = std::is_same_v<T, RGB32Bmp> || std::is_same_v<T, RGB64Bmp>;

    Color4 sample(int level, double u, double v, int tiling, bool straight) {
        // May be a finer level than the one asked for when memory runs out. The axes therefore
        // take their sizes from these pixels, and u and v fit any level.
        const Array2D<T>& pixels = levels.get(level, straight, threads);
        PixelAxis x{pixels.getWidth(), tiling == tileBoth || tiling == tileU};
        PixelAxis y{pixels.getHeight(), tiling == tileBoth || tiling == tileV};
        x.locate(u, x.repeats);
        y.locate(v, y.repeats);
        const Color4 color =
            interpolate(filter, x, y, straight, [&](int i, int j) { return pixels.get(i, j); });
        // The wider filters overshoot: their colours can be below 0 or above 1, which the pixels of an
        // integer image never are.
        return isInteger && (filter == filterBicubic || filter == filterBiquadratic) ? clampColor(color)
                                                                                     : color;
    }

    // Works on each channel by itself. The huge limits leave alpha alone: {1.2, -0.1, 0.5, 1.1}
    // becomes {1, 0, 0.5, 1.1}.
    static Color4 clampColor(Color4 c) {
        constexpr float any = 1e30f;
        const Color4 low = {0, 0, 0, -any}, high = {1, 1, 1, any};
        c = c > low ? c : low;
        return c < high ? c : high;
    }

    // Empty when a manager was given. It must stay declared before `threads`, whose initializer
    // reads it.
    std::shared_ptr<ThreadManager> ownThreads;
    ThreadManager* threads;
    MipLevels<T> levels;
    ImageWindows windows;
    int filter = getTexFilteringOverride(filterBilinear);
};

} // namespace

int getTexFilteringOverride(int filterType) {
    // Read once, at the first call; later changes of the variable have no effect. -1 stands for a
    // variable that isn't set, and values other than 1 and 2 give bilinear.
    static const int override = [] {
        const auto text = platform::getEnvironment("KELO_TEX_FILTERING");
        return !text ? -1 : *text == "1" ? filterBicubic : *text == "2" ? filterBiquadratic : filterBilinear;
    }();
    return override < 0 ? filterType : override;
}

template<class T> std::unique_ptr<MipMapBmpFloatBuf> newMipMapBmpBuf(ThreadManager* threads) {
    return std::make_unique<MipMapBmpBuf<T>>(threads);
}
// The template's body is in this file, so another pixel type needs its own line here or it won't
// link.
template std::unique_ptr<MipMapBmpFloatBuf> newMipMapBmpBuf<AColorBmp>(ThreadManager*);
template std::unique_ptr<MipMapBmpFloatBuf> newMipMapBmpBuf<RGB32Bmp>(ThreadManager*);
template std::unique_ptr<MipMapBmpFloatBuf> newMipMapBmpBuf<RGBE32Bmp>(ThreadManager*);
template std::unique_ptr<MipMapBmpFloatBuf> newMipMapBmpBuf<RGB64Bmp>(ThreadManager*);

} // namespace KUtils
