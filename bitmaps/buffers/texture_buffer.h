#pragma once

// The image behind a texture, as its users see it. (u, v) runs from the left and from the bottom; pixels are
// counted from the left and from the top.
//
// Construct, setFilterType, setCurve, load (or setPixels, or setSize and setPixel), perhaps
// alphaFromLuminance, initFiltering; then any number of threads may look up colours at once.

#include "sdk/text/error_code.h"
#include "sdk/types/color.h"

#include <cstdint>

namespace KUtils {

class ColorCurve;
class ProgressCallback;

// Which axes of the image repeat. Other values wrap the coordinates but filter nothing across the border.
enum Tiling : int { tileNone = 0, tileBoth = 1, tileU = 2, tileV = 3 };

enum FilterType : int {
    filterBilinear = 0,
    filterBicubic = 1,
    filterBiquadratic = 2,
    filterAsUsual = 3, // whatever suits the kind of buffer
};

constexpr float noImageAlpha = -1e18f; // the alpha of the colours that an empty buffer in memory gives

class BmpFloatBuf {
public:
    virtual ~BmpFloatBuf() = default;
    // Makes lookups give light in place of the numbers in the file. Null: they are light.
    void setCurve(const ColorCurve* outlivesBuffer) { curve = outlivesBuffer; }
    // In place of load: takes the pixels of a buffer of the same kind, which may have another curve.
    virtual bool canShare() { return false; }
    virtual void share(BmpFloatBuf&) {}
    virtual void freeMem() = 0;
    // Pixels in the buffer's own format.
    virtual ErrorCode setPixels(const void* pixels, int width, int height, int reserved) = 0;
    // layer and alpha name parts of a layered file. useWindows: a cropped image lies where its file says.
    virtual ErrorCode load(const char* fileName, const char* layer, const char* alpha, ProgressCallback*,
                           int useWindows) = 0;
    virtual bool isLoadedOnDemand() { return false; }
    virtual void alphaFromLuminance() = 0; // changes only images that are wholly opaque
    virtual void initFiltering(int on) = 0;
    virtual AColor getNearestColor(const float uv[2], int tiling) = 0;
    // alone: the alpha is a mask for something else, and does not count in the mean of colours.
    virtual AColor getInterpolatedColor(const float uv[2], int tiling, bool alone = false) = 0;
    virtual AColor getFilteredColor(const float uv[2], const float size[2], int tiling,
                                    bool alone = false) = 0;
    virtual void setSize(int width, int height) = 0;
    virtual int getWidth() = 0;
    virtual int getHeight() = 0;
    virtual int getReservedValue() { return 0; }
    virtual float getColorDivisor() = 0;
    virtual void getColorRange(AColor& smallest, AColor& largest) = 0; // as the file has them
    virtual AColor getTiledColor(const float uv[2]) { return getInterpolatedColor(uv, tileBoth); }
    virtual void setPixel(int x, int y, const AColor&) {}
    virtual AColor getPixel(int x, int y) { return {}; }
    virtual uint64_t getMemUsage() { return 0; }
    virtual AlphaKind getAlphaKind() { return AlphaKind::unknown; } // also of an opaque image

protected:
    const ColorCurve* curve = nullptr;
};

// An image with its smaller copies, the levels.
class MipMapBmpFloatBuf : public BmpFloatBuf {
public:
    virtual int getNumLevels() = 0;
    // Arrays with one value a level, the finest first. They stay where they are until the levels are made
    // anew.
    virtual const int* getLevelPixelCounts() = 0;
    virtual const int* getLevelWidths() = 0;
    virtual const int* getLevelHeights() = 0;
    virtual AColor getLevelPixel(int x, int y, int level) { return {}; }
    virtual void setFilterType(int type) {}
};

} // namespace KUtils
