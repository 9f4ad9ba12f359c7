#pragma once

// An image in memory with its smaller copies, each half as large as the one before. They are computed when
// somebody looks at them.

#include "bitmaps/buffers/array2d.h"
#include "sdk/threads/thread_manager.h"

#include <atomic>
#include <mutex>
#include <vector>

namespace KUtils {

// The sizes of all levels, as the arrays that MipMapBmpFloatBuf hands out.
struct LevelSizes {
    std::vector<int> widths, heights, pixelCounts;

    int count() const { return int(widths.size()); }
    void add(int width, int height) {
        widths.push_back(width);
        heights.push_back(height);
        pixelCounts.push_back(int(int64_t(width) * height));
    }
    void clear() {
        widths.clear();
        heights.clear();
        pixelCounts.clear();
    }
    // As many levels as bring the smaller side to one pixel, but two at least.
    void plan(int width, int height, bool roundUp) {
        clear();
        add(width, height);
        do {
            width = std::max(1, (width + roundUp) / 2);
            height = std::max(1, (height + roundUp) / 2);
            add(width, height);
        } while (std::min(width, height) > 1);
    }
};

// Large images are spread over the manager's threads. work(y) may run at the same time for several rows.
template<class Work> void forEachRow(ThreadManager* threads, int width, int rows, const Work& work) {
    struct Job : MultiThreadedFor {
        Job(int rows, int parts, const Work& work) : rows(rows), parts(parts), work(work) {}
        void iteration(int part, int*, int, int) override {
            const int end = int(int64_t(part + 1) * rows / parts);
            for (int y = int(int64_t(part) * rows / parts); y < end; y++) work(y);
        }
        const char* getThreadName() override { return "texture"; }
        int rows, parts;
        const Work& work;
    };
    constexpr int64_t pixelsPerPart = 1 << 16;
    const int parts =
        int(std::clamp<int64_t>(int64_t(rows) * width / pixelsPerPart, 1, getDefaultNumThreads()));
    Job job(rows, parts, work);
    job.run(parts > 1 ? threads : nullptr, parts, parts, nullptr, 1);
}

// The pixels of an axis that pixel i of the next smaller level covers. Where the size is odd it covers parts
// of them, and each counts by its part.
struct PixelCover {
    PixelCover(int i, int targetSize, int sourceSize) {
        const double ratio = double(sourceSize) / targetSize, start = i * ratio, end = (i + 1) * ratio;
        const int first = int(start), last = int(end);
        const double inner = last - first > 1 ? 1 / ratio : 0; // the pixel that is covered whole
        weight[0] = float((first + 1 - start) / ratio);
        weight[1] = float(inner);
        weight[2] = float((end - last) / ratio);
        index[0] = first;
        index[1] = std::min(first + 1, sourceSize - 1);
        index[2] = std::min(last, sourceSize - 1);
    }
    int index[3];
    float weight[3];
};

// The colour of a pixel of the next smaller level. read(x, y) gives those that it covers.
template<class Read> Color4 mixCovered(const PixelCover& columns, const PixelCover& rows, const Read& read) {
    Color4 sum = {};
    for (int j = 0; j < 3; j++)
        for (int i = 0; i < 3; i++)
            if (const float weight = columns.weight[i] * rows.weight[j]; weight > 0)
                sum += read(columns.index[i], rows.index[j]) * weight;
    return sum;
}

// Fills `target` with `source` at half its size.
template<class T>
void reduceImage(const Array2D<T>& source, Array2D<T>& target, bool straight, ThreadManager* threads) {
    const int width = target.getWidth(), height = target.getHeight();
    const int oldWidth = source.getWidth(), oldHeight = source.getHeight();
    const bool exact = !straight && width * 2 == oldWidth && height * 2 == oldHeight;
    std::vector<PixelCover> columns;
    for (int x = 0; x < width && !exact; x++) columns.emplace_back(x, width, oldWidth);
    const auto read = [&](int x, int y) {
        return straight ? weighStraight(source.get(x, y)) : source.get(x, y);
    };

    const PixelCode code = source.code;
    target.code = code;
    forEachRow(threads, width, height, [&](int y) {
        T* out = target.row(y);
        if (exact) {
            const T *upper = source.row(2 * y), *lower = source.row(2 * y + 1);
            for (int x = 0; x < width; x++, upper += 2, lower += 2)
                out[x] = code.store<T>(
                    (code.read(upper[0]) + code.read(upper[1]) + code.read(lower[0]) + code.read(lower[1])) *
                    0.25f);
            return;
        }
        const PixelCover rows(y, height, oldHeight);
        for (int x = 0; x < width; x++) {
            const Color4 mean = mixCovered(columns[size_t(x)], rows, read);
            out[x] = code.store<T>(straight ? unweighStraight(mean) : mean);
        }
    });
}

template<class T> class MipLevels {
public:
    // The finest level. Call reset() after changing its size.
    Array2D<T> image;

    void clear() {
        image.freeData();
        reset();
    }
    void reset() { // back to the finest level alone
        for (auto& levels : smaller) levels.clear();
        sizes.clear();
        if (!image.isEmpty()) sizes.add(image.getWidth(), image.getHeight());
    }
    void plan() {
        if (image.isEmpty() || sizes.count() > 1) return;
        sizes.plan(image.getWidth(), image.getHeight(), true);
        for (auto& levels : smaller) levels = std::vector<Level>(size_t(sizes.count() - 1));
    }

    const LevelSizes& getSizes() const { return sizes; }
    int count() const { return sizes.count(); }
    int64_t getMemUsage() const {
        int64_t sum = image.getMemUsage();
        for (const auto& levels : smaller)
            for (const Level& level : levels)
                if (level.ready.load(std::memory_order_acquire)) sum += level.pixels.getMemUsage();
        return sum;
    }

    // The level, or the nearest finer one if there is no memory for it. straight: its colours are means that
    // count by alpha.
    const Array2D<T>& get(int level, bool straight, ThreadManager* threads) {
        if (level == 0) return image;
        Level& wanted = smaller[straight][size_t(level - 1)];
        if (wanted.ready.load(std::memory_order_acquire)) return wanted.pixels;
        return build(level, straight, threads);
    }

private:
    struct Level {
        Array2D<T> pixels;
        std::atomic<bool> ready = false;
    };

    const Array2D<T>& build(int last, bool straight, ThreadManager* threads) {
        std::lock_guard guard(lock);
        const Array2D<T>* source = &image;
        for (int i = 1; i <= last; i++) {
            Level& level = smaller[straight][size_t(i - 1)];
            if (!level.ready) {
                if (!level.pixels.allocate(sizes.widths[size_t(i)], sizes.heights[size_t(i)])) break;
                reduceImage(*source, level.pixels, straight, threads);
                level.ready.store(true, std::memory_order_release);
            }
            source = &level.pixels;
        }
        return *source;
    }

    std::mutex lock;
    std::vector<Level> smaller[2]; // [1]: straight
    LevelSizes sizes;
};

// Gives an image without transparent pixels its luminance as alpha.
template<class T> void takeAlphaFromLuminance(Array2D<T>& image, ThreadManager* threads) {
    if (image.isEmpty() || !hasAlpha<T>) return;
    std::atomic<bool> transparent = false;
    forEachRow(threads, image.getWidth(), image.getHeight(), [&](int y) {
        for (int x = 0; x < image.getWidth() && !transparent.load(std::memory_order_relaxed); x++)
            if (image.get(x, y)[3] < opaqueAlpha) transparent = true;
    });
    if (transparent) return;
    forEachRow(threads, image.getWidth(), image.getHeight(), [&](int y) {
        T* row = image.row(y);
        for (int x = 0; x < image.getWidth(); x++) {
            Color4 color(row[x]);
            color[3] = 0.3f * color[0] + 0.59f * color[1] + 0.11f * color[2];
            row[x] = T(color);
        }
    });
}

} // namespace KUtils
