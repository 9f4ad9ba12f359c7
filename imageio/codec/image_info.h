#pragma once

// What reading an image file gives: its description, its pixels, or an error.

#include "imageio/codec/image_error.h"
#include "imageio/codec/img_buffer.h"

#include <cstdint>

struct IMGINFO {
    int32_t width = 0, height = 0;
    int32_t bitsPerPixel = 0; // over all channels
    int32_t channels = 0;
    int32_t bytesPerPixel = 0; // 0 when the format does not tell
    KUtils::AlphaKind alphaKind = KUtils::AlphaKind::unknown;
    bool isCut = false; // the file ends before its last pixel, and the rest is made up
    // The windows of an EXR file.
    int32_t dataX = 0, dataY = 0, dataWidth = 0, dataHeight = 0;
    int32_t displayX = 0, displayY = 0, displayWidth = 0, displayHeight = 0;
};
