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
};
