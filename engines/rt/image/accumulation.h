#pragma once

// The sums of all passes so far, and the picture that they make.

#include "engines/rt/work/bundle.h"

#include <functional>

namespace KUtils {

class ProgressCallback;

struct RTBufferColor {
    double sum[4] = {}, backdrop[3] = {};
    int count = 0;
    Color min{unlimited}, max;

    void add(const PixelSample&);
    AColor getMean() const; // all 0 without samples
    Color getMeanBackdrop() const;
};

// Its size is that of the region, rounded up to whole blocks.
class AccumulationImage {
public:
    void reset(const Region&, ProgressCallback*); // after an abort the image is empty
    void add(std::span<const PixelSample>);       // those outside are ignored

    const Region& getRegion() const { return region; }
    const RTBufferColor& at(int x, int y) const { return pixels[size_t(y) * size_t(width) + size_t(x)]; }
    // Whether the colours around a pixel still differ by more than its number of samples makes up for.
    bool isNoisy(int x, int y, float threshold) const;

    // Row by row, y counting within the region. While only every spacing-th pixel of every spacing-th row has
    // samples, those between are interpolated.
    using WriteRow = std::function<void(int y, std::span<AColor> row, std::span<Color> backdrop)>;
    void resolve(int spacing, const WriteRow&) const;

private:
    template<class Value>
    void resolveRow(int y, int spacing, Value (RTBufferColor::*getMean)() const, std::span<Value> out) const;

    Region region;
    int width = 0, height = 0;
    std::vector<RTBufferColor> pixels;
};

} // namespace KUtils
