#pragma once

// Which buffer suits a file: by its format, its depth and whether its tiles can be read one by one.

#include "bitmaps/buffers/texture_buffer.h"

#include <memory>

namespace KUtils {

class ResourceManager;
class ThreadManager;

// clang-format off
enum TextureBufferKind : int {
    kindRGB32, kindEXR, kindRGBE32, kindRGB64, kindAColor, // in memory, but for EXR
    kindTIF, kindHalfEXR, kindTIF32, kindTIF24,            // in the file, where that is tiled
};
// clang-format on

int getTextureBufferKind(const char* fileName);
std::unique_ptr<MipMapBmpFloatBuf> createTextureBuffer(ResourceManager*, ThreadManager*,
                                                       const char* fileName);
std::unique_ptr<MipMapBmpFloatBuf> createInMemoryTextureBuffer(int kind);

} // namespace KUtils
