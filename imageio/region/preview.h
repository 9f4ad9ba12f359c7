#pragma once

// For programs that link this library; the renderer does not use it.
//
// Small pictures of a render channel, for frame buffers and file dialogs.

#include <kelo/pixels.h>

#include <cstdint>

enum PreviewFlags : int {
    previewGrey = 1,        // colours as the mean of their components
    previewClamped = 2,     // 0 to 1 as 0 to 255, else the low byte of the value times 256
    previewOutOfRange = 4,  // black below 0, white from 1 on, grey between; clamped goes before it
    previewBoxFilter = 8,   // of floats, vectors and grey colours, where the picture is the smaller one
    previewStereoShift = 4, // 1 red, 2 green from the left picture, the others from the right; 3 by columns
};

// Elements in rows: all those of the rectangle when a part of an image is drawn, else those of the image.
struct PreviewSource {
    int type, alias;
    const void* elements;
    int width, height;               // of the image
    int x, y, partWidth, partHeight; // the rectangle that is drawn
};

struct PreviewTarget {
    uint8_t* rgb;
    int width, height;
};

struct PreviewStyle {
    int flags = previewClamped;
    uint8_t mask[3] = {0xFF, 0xFF, 0xFF}; // of colours and vectors
    KUtils::PixelFilter** filters = nullptr;
    int filterCount = 0, filterArgument = 1;
};

// fit: the target shows the whole image, of which the rectangle is drawn in its place. Otherwise the
// rectangle fills the target.
void resampleChannelToRGB8(bool fit, const PreviewSource&, const PreviewTarget&, const PreviewStyle& = {});
