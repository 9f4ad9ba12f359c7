#pragma once

// The image that the file loaders fill: sized, allocated, then stored pixel by pixel; x from the left, y from
// the top.

#include "sdk/types/color.h"

#include <cstdint>

class ImgBuffer {
public:
    virtual ~ImgBuffer() = default;
    virtual void setSize(int width, int height) = 0;
    virtual int allocate() = 0; // 0 when the memory cannot be had
    virtual void freeData() = 0;
    virtual void setPixelPacked(int x, int y, uint32_t argb) = 0;
    virtual void setPixel(int x, int y, const KUtils::AColor& color) = 0;

    // Pixels of a row from x on. What keeps them in rows can take them faster than one by one.
    virtual void setPixelsPacked(int x, int y, int count, const uint32_t* argb) {
        for (int i = 0; i < count; i++) setPixelPacked(x + i, y, argb[i]);
    }
    virtual void setPixels(int x, int y, int count, const KUtils::AColor* colors) {
        for (int i = 0; i < count; i++) setPixel(x + i, y, colors[i]);
    }
};
