#pragma once

// How frame buffers hand out their pixels, and what stores them as image files.

#include "sdk/plugin/plugin.h"
#include "sdk/types/color.h"

namespace KUtils {

// A frame buffer's colour operation, run over pixels on their way out.
struct PixelFilter {
    virtual ~PixelFilter() = default;
    virtual void apply(Color* pixels, int count, int filterArgument) = 0;
    virtual void begin(int filterArgument) = 0;
    virtual void end(int filterArgument) = 0;
};

struct ChannelInfo {
    int type = 0; // 1 float, 2 colour, 3 two floats, 4 int, 5 vector
    const char* name = nullptr;
    int alias = 0;
};

class PixelBufferInterface : public Interface<2005120901, "EXT_PIXEL_BUFFER_INTERFACE"> {
public:
    virtual int getWidth() = 0;
    virtual int getHeight() = 0;
    // rect: x0, y0, x1, y1, w, h. Formats: 100 8 bits, 101 16 bits, 102 int, 104 float; 200, 201, 203 the
    // same with red, green and blue; 300, 301, 303 with alpha. 0 when refused.
    virtual int getPixels(int channel, int alphaChannel, const int rect[6], int format, int bufferSize,
                          void* buffer, int bgr, int filterCount, PixelFilter** filters) = 0;
    virtual int getNumChannels() = 0;
    virtual int getChannelInfo(int index, ChannelInfo* info) = 0;
    virtual int findChannelByAlias(int alias) = 0; // the last such channel, or -1
};

class PixelBufferInterface2 : public PixelBufferInterface {
public:
    static constexpr InterfaceID ID = 2010111001;
    InterfaceID getInterfaceID() override { return ID; }
    const char* getInterfaceName() override { return "EXT_PIXEL_BUFFER_INTERFACE2"; }

    virtual int getPixelsEx(int channel, int alphaChannel, const int rect[6], int format, int bufferSize,
                            void* buffer, int bgr, int filterCount, PixelFilter** filters,
                            int filterArgument) = 0;
};

struct CameraRecord {
    float transform[16];
    int projection;
    float aperture, fov, targetDistance, nearRange, farRange, nearClip, farClip, focalLength, fNumber;
};

struct ExrCameraBlock {
    int valid;
    CameraRecord camera;
};

} // namespace KUtils
