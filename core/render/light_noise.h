#pragma once

#include "core/render/bucket.h"

#include <atomic>
#include <cstdlib>
#include <limits>
#include <memory>
#include <new>

namespace KUtils {

// How much the light of an image varies by chance, at places on a grid over it. A bucket needs to know it far
// around, too, so the render threads share what each has measured.
class LightNoise {
public:
    static constexpr int step = 2; // from one place to the next, in pixels
    static constexpr float unknown = -std::numeric_limits<float>::min();

    explicit LightNoise(const Bucket& image)
        : image(image),
          width((image.x1 - image.x0) / step + 1),
          places(static_cast<float*>(
              std::calloc(size_t(width) * size_t((image.y1 - image.y0) / step + 1), sizeof(float)))) {
        if (!places) throw std::bad_alloc();
    }
    float get(int x, int y) const {
        return contains(x, y) ? at(x, y).load(std::memory_order_relaxed) + unknown : unknown;
    }
    void set(int x, int y, float noise) {
        if (contains(x, y)) at(x, y).store(noise - unknown, std::memory_order_relaxed);
    }

private:
    bool contains(int x, int y) const {
        return x >= image.x0 && x < image.x1 && y >= image.y0 && y < image.y1;
    }
    std::atomic_ref<float> at(int x, int y) const {
        return std::atomic_ref(
            places[size_t((y - image.y0) / step) * size_t(width) + size_t((x - image.x0) / step)]);
    }

    const Bucket image;
    const int width;
    struct Free {
        void operator()(float* memory) const { std::free(memory); }
    };
    // Each holds its noise less unknown, so 0 at first. Memory from calloc costs nothing until it is written:
    // a render server may get a few buckets of a huge image.
    const std::unique_ptr<float[], Free> places;
};

} // namespace KUtils
