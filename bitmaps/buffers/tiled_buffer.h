#pragma once

// Textures of TIFF and EXR files: read tile by tile where the file is tiled and has its smaller levels, else
// read whole into memory.

#include "bitmaps/buffers/texture_buffer.h"

#include <memory>

namespace KUtils {

class ResourceManager;
class ThreadManager;

template<class T> std::unique_ptr<MipMapBmpFloatBuf> newMipMapTIFBuf(ResourceManager*, ThreadManager*);
template<class T> std::unique_ptr<MipMapBmpFloatBuf> newMipMapEXRBuf(ResourceManager*, ThreadManager*);

} // namespace KUtils
