#include "bitmaps/buffers/sat_buffer.h"

#include "bitmaps/buffers/buffer_kinds.h"
#include "bitmaps/buffers/filters.h"
#include "bitmaps/buffers/mip_levels.h"

#include <cstring>

namespace KUtils {

namespace {

using Double4 [[gnu::vector_size(32)]] = double;

// A sum in double precision: floats would lose what single pixels add to the sum of a large image.
struct PixelSum {
    double components[4];

    explicit PixelSum(Double4 sum) { std::memcpy(components, &sum, sizeof components); }
    explicit operator Double4() const { return std::bit_cast<Double4>(components); }
};

// SATBmpFloatBuf's table holds for each pixel the sum of all pixels from the top left up to it. A Span is a
// part of an axis, from start to end in units of the image, as a weighted choice of columns (or rows) of that
// table.
struct Span {
    Span(double start, double end, int size, bool repeats) : size(size), repeats(repeats) {
        add(end * size - 1, 1);
        add(start * size - 1, -1);
        columns[count++] = {size - 1, whole};
    }

    struct {
        int index;
        double weight;
    } columns[5];
    int count = 0;

private:
    void add(double position, double weight) { // a position between two columns shares its weight among them
        const int i = floorToInt(position);
        addColumn(i, weight * (1 - (position - i)));
        addColumn(i + 1, weight * (position - i));
    }
    void addColumn(int i, double weight) {
        if (repeats) { // the whole axis `rounds` times, and the rest
            const int rounds = floorToInt(double(i) / size);
            whole += rounds * weight;
            columns[count++] = {i - rounds * size, weight};
        } else if (i >= 0) {
            columns[count++] = {std::min(i, size - 1), weight};
        }
    }

    const int size;
    const bool repeats;
    double whole = 0;
};

template<class T> class SATBmpFloatBuf final : public BmpFloatBuf {
public:
    void freeMem() override {
        image.freeData();
        for (Table& table : tables) {
            table.sums.freeData();
            table.ready = false;
        }
        isFiltered = false;
    }

    ErrorCode setPixels(const void* pixels, int width, int height, int) override {
        if (!pixels) return imgError(ImgErrorCode::format);
        freeMem();
        if (!image.copyFrom(pixels, width, height)) return imgError(ImgErrorCode::memory);
        windows = ImageWindows(width, height);
        return {};
    }

    ErrorCode load(const char* fileName, const char* layer, const char* alpha, ProgressCallback* progress,
                   int useWindows) override {
        freeMem();
        IMGINFO info;
        ErrorCode result = loadImage(image, info, fileName, layer, alpha, progress, curve);
        windows = ImageWindows(info, useWindows);
        return result;
    }

    void alphaFromLuminance() override { takeAlphaFromLuminance(image, nullptr); }

    void initFiltering(int on) override {
        isFiltered = on && !image.isEmpty();
        // Which table a transparent image needs is known when somebody looks at it. Both would take a
        // gigabyte for each 16 million pixels.
        if (isFiltered && !image.isStraight()) getTable(false);
    }

    AColor getNearestColor(const float uv[2], int tiling) override {
        if (image.isEmpty()) return noImage;
        int x, y;
        if (!windows.toPixel(uv, tiling != tileNone, x, y)) return {};
        return toAColor(image.get(x, y));
    }
    AColor getInterpolatedColor(const float uv[2], int tiling, bool alone) override {
        if (image.isEmpty()) return noImage;
        double u, v;
        if (!windows.toUnit(uv, tiling != tileNone, u, v)) return {};
        PixelAxis x{image.getWidth(), repeatsU(tiling)}, y{image.getHeight(), repeatsV(tiling)};
        x.locate(u, true);
        y.locate(v, true);
        return toAColor(interpolate(filterBilinear, x, y, image.isStraight() && !alone,
                                    [this](int i, int j) { return image.get(i, j); }));
    }
    // The mean of a rectangle. The part of it outside an image that doesn't repeat counts as transparent.
    // Where there was no memory for the table, the image is shown unfiltered.
    AColor getFilteredColor(const float uv[2], const float size[2], int tiling, bool alone) override {
        const bool straight = image.isStraight() && !alone;
        if (!isFiltered) return getInterpolatedColor(uv, tiling, alone);
        const Array2D<PixelSum>& table = getTable(straight);
        if (table.isEmpty()) return getInterpolatedColor(uv, tiling, alone);
        double u, v;
        if (!windows.toUnit(uv, tiling != tileNone, u, v)) return {};
        const double w = getBoxSide(size[0], getWidth()), h = getBoxSide(size[1], getHeight());
        const Span x(u - w / 2, u + w / 2, getWidth(), repeatsU(tiling));
        const Span y(v - h / 2, v + h / 2, getHeight(), repeatsV(tiling));
        Double4 sum = {};
        for (int j = 0; j < y.count; j++)
            for (int i = 0; i < x.count; i++)
                sum += Double4(table.row(y.columns[j].index)[x.columns[i].index]) *
                       (x.columns[i].weight * y.columns[j].weight);
        Color4 mean = __builtin_convertvector(sum / (w * h * getWidth() * getHeight()), Color4);
        const Color4 least = image.smallest < 0 ? image.smallest : Color4{};
        mean = mean < least ? least : mean; // black may come out a little below 0
        return toAColor(straight ? unweighStraight(mean) : mean);
    }

    void setSize(int width, int height) override {
        if (width == getWidth() && height == getHeight()) return;
        freeMem();
        image.allocate(width, height);
        windows = ImageWindows(width, height);
    }
    int getWidth() override { return image.isEmpty() ? 0 : image.getWidth(); }
    int getHeight() override { return image.isEmpty() ? 0 : image.getHeight(); }
    float getColorDivisor() override { return 1; }
    void getColorRange(AColor& smallest, AColor& largest) override {
        smallest = toAColor(image.smallest);
        largest = toAColor(image.largest);
    }
    AlphaKind getAlphaKind() override { return image.getAlphaKind(); }

private:
    struct Table {
        Array2D<PixelSum> sums;
        std::atomic<bool> ready = false;
    };

    // Empty if there is no memory for it.
    const Array2D<PixelSum>& getTable(bool straight) {
        Table& table = tables[straight];
        if (!table.ready.load(std::memory_order_acquire)) {
            std::lock_guard guard(lock);
            if (!table.ready) fill(table.sums, straight);
            table.ready.store(true, std::memory_order_release);
        }
        return table.sums;
    }
    void fill(Array2D<PixelSum>& table, bool straight) {
        const int width = image.getWidth(), height = image.getHeight();
        if (!table.allocate(width, height)) return;
        for (int y = 0; y < height; y++) {
            Double4 row = {};
            for (int x = 0; x < width; x++) {
                const Color4 pixel = image.get(x, y);
                row += __builtin_convertvector(straight ? weighStraight(pixel) : pixel, Double4);
                table.row(y)[x] = PixelSum(y ? row + Double4(table.row(y - 1)[x]) : row);
            }
        }
    }

    static constexpr AColor noImage = AColor(0, 0, 0, noImageAlpha);
    static bool repeatsU(int tiling) { return tiling == tileBoth || tiling == tileU; }
    static bool repeatsV(int tiling) { return tiling == tileBoth || tiling == tileV; }
    static double getBoxSide(double size, int pixels) {
        return size <= 1 ? std::max(size, 1.0 / pixels) : 1; // NaN gives 1, too
    }

    Array2D<T> image;
    bool isFiltered = false;
    std::mutex lock;
    Table tables[2]; // [1]: of straight colours that count by their alpha
    ImageWindows windows;
};

} // namespace

std::unique_ptr<BmpFloatBuf> newSATBmpFloatBufOfKind(int kind) {
    if (kind == kindRGB32) return std::make_unique<SATBmpFloatBuf<RGB32Bmp>>();
    if (kind == kindRGBE32) return std::make_unique<SATBmpFloatBuf<RGBE32Bmp>>();
    return std::make_unique<SATBmpFloatBuf<AColorBmp>>();
}

std::unique_ptr<BmpFloatBuf> newSATBmpFloatBuf(const char* fileName) {
    return newSATBmpFloatBufOfKind(getTextureBufferKind(fileName));
}

} // namespace KUtils
