#pragma once

// What a channel's element is, and the formats in which readers take pixels.

#include <kelo/channel.h>

int getChannelElementSize(int type); // bytes; 0 for no type

enum PixelFormat : int {
    pixelGrey8 = 100,
    pixelGrey16 = 101,
    pixelInt = 102,
    pixelGreyFloat = 104,
    pixelRGB8 = 200,
    pixelRGB16 = 201,
    pixelRGBFloat = 203,
    pixelRGBA8 = 300,
    pixelRGBA16 = 301,
    pixelRGBAFloat = 303,
};

int getPixelFormatSize(int format); // bytes a pixel; 0 for no format
inline bool hasAlpha(int format) { return format >= pixelRGBA8; }

// A pixel on its way from a channel's element into a format.
struct PixelSample {
    KUtils::Color color;
    float alpha = 1;
    float grey = 0;
    int integer = 0; // of integer channels; their one-value formats keep its low bits
};

PixelSample readElement(int type, const void* element, int format);
// Formats that the element's type has no form in write nothing.
void writePixel(int type, const PixelSample&, int format, bool bgr, void* out);
