#pragma once

// Which buffer suits a file: by its format, its depth and whether its tiles can be read one by one.

#include "bitmaps/buffers/texture_buffer.h"

#include <memory>

namespace KUtils {

class ResourceManager;
class ThreadManager;

// clang-format off
enum TextureBufferKind : int {
    kindRGB32, kindEXR, kindRGBE32, kindRGB64, kindAColor, // read whole into memory, but for kindEXR
    kindTIF, kindHalfEXR, kindTIF32, kindTIF24,            // with kindEXR: read tile by tile, if possible
};
// clang-format on

int getTextureBufferKind(const char* fileName);
std::unique_ptr<MipMapBmpFloatBuf> createTextureBuffer(ResourceManager*, ThreadManager*,
                                                       const char* fileName);
std::unique_ptr<MipMapBmpFloatBuf> createInMemoryTextureBuffer(int kind);

} // namespace KUtils
