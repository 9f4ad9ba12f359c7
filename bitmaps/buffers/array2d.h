#pragma once

// The pixels of an image in memory, row after row from the top, and the buffer through which the file loaders
// fill them. Copies of an Array2D share its pixels.

#include "bitmaps/buffers/color_curve.h"
#include "imageio/files/image_files.h"
#include "sdk/progress/progress_callback.h"

#include <cstdlib>
#include <cstring>
#include <memory>

namespace KUtils {

template<class T> class Array2D {
public:
    // Makes an image whose pixels are zero. False if there is no memory for it: then the array is empty.
    bool allocate(int newWidth, int newHeight) {
        freeData();
        storedAlphaKind = AlphaKind::unknown;
        code = {};
        smallest = Color4{} + 1e18f;
        largest = -smallest;
        width = newWidth;
        height = newHeight;
        if (width < 0 || height < 0) return false;
        if (!width || !height) return true;
        pixels.reset(static_cast<T*>(std::calloc(size_t(width) * size_t(height), sizeof(T))), std::free);
        return !isEmpty();
    }
    void freeData() { pixels.reset(); }
    // source: pixels of type T, row after row.
    bool copyFrom(const void* source, int newWidth, int newHeight) {
        if (!allocate(newWidth, newHeight)) return false;
        const char* from = static_cast<const char*>(source);
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++, from += sizeof(T)) {
                T pixel;
                std::memcpy(&pixel, from, sizeof pixel);
                set(x, y, Color4(pixel));
            }
        return true;
    }

    bool isEmpty() const { return !pixels; }
    int getWidth() const { return width; }
    int getHeight() const { return height; }
    int64_t getMemUsage() const { return pixels ? int64_t(width) * height * int64_t(sizeof(T)) : 0; }

    T* row(int y) { return pixels.get() + size_t(y) * size_t(width); }
    const T* row(int y) const { return pixels.get() + size_t(y) * size_t(width); }
    Color4 get(int x, int y) const { return code.read(row(y)[x]); }

    // Takes a colour as the file has it. Also widens the range from `smallest` to `largest`, by the colour as
    // it was given, not as T can store it.
    void set(int x, int y, Color4 color) {
        row(y)[x] = T(color);
        smallest = color < smallest ? color : smallest;
        largest = color > largest ? color : largest;
    }

    AlphaKind getAlphaKind() const { // unknown also for an opaque image
        return hasAlpha<T> && smallest[3] < opaqueAlpha ? storedAlphaKind : AlphaKind::unknown;
    }
    bool isStraight() const { return getAlphaKind() == AlphaKind::straight; }
    // Once all pixels are there: get() then makes light of them.
    void setCurve(const ColorCurve* curve) { code = {curve, getAlphaKind() == AlphaKind::multiplied}; }

    Color4 smallest = {}, largest = {};
    AlphaKind storedAlphaKind = AlphaKind::unknown; // as the image's file says
    PixelCode code;

private:
    std::shared_ptr<T[]> pixels;
    int width = 0, height = 0;
};

// Lets a file loader fill an Array2D. Ends the loading with an error once the user aborts.
template<class T> class ArrayFiller final : public ImgBuffer {
public:
    explicit ArrayFiller(Array2D<T>& array, ProgressCallback* progress = nullptr)
        : array(array), progress(progress) {}

    void setSize(int newWidth, int newHeight) override {
        width = newWidth;
        height = newHeight;
    }
    int allocate() override { return array.allocate(width, height); }
    void freeData() override { array.freeData(); }
    void setPixelPacked(int x, int y, uint32_t argb) override { setPixelsPacked(x, y, 1, &argb); }
    void setPixel(int x, int y, const AColor& color) override { setPixels(x, y, 1, &color); }
    void setPixelsPacked(int x, int y, int count, const uint32_t* argb) override {
        if (x == 0) checkAbort();
        for (int i = 0; i < count; i++) array.set(x + i, y, Color4(std::bit_cast<RGB32Bmp>(argb[i])));
    }
    void setPixels(int x, int y, int count, const AColor* colors) override {
        if (x == 0) checkAbort();
        for (int i = 0; i < count; i++) array.set(x + i, y, toColor4(colors[i]));
    }

private:
    void checkAbort() {
        if (progress && progress->GetAbort()) throw ImgErrorCode::internal;
    }

    Array2D<T>& array;
    ProgressCallback* progress;
    int width = 0, height = 0;
};

template<class T>
ErrorCode loadImage(Array2D<T>& image, IMGINFO& info, const char* fileName, const char* layer,
                    const char* alpha, ProgressCallback* progress, const ColorCurve* curve) {
    ArrayFiller<T> filler(image, progress);
    ErrorCode result = LoadImageFile(fileName, layer, alpha, &filler, &info);
    if (result.error()) image.freeData();
    if (info.isCut && progress)
        progress->WarningMsg("The image file \"%s\" ends before its last pixel\n", fileName);
    image.storedAlphaKind = info.alphaKind;
    image.setCurve(curve);
    return result;
}

} // namespace KUtils
