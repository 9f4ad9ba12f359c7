#pragma once

// Textures that are read whole into memory.

#include "bitmaps/buffers/texture_buffer.h"

#include <memory>

namespace KUtils {

class ThreadManager;

// Not loaded yet. Without a thread manager the buffer takes threads that all such buffers share.
template<class T> std::unique_ptr<MipMapBmpFloatBuf> newMipMapBmpBuf(ThreadManager* = nullptr);

} // namespace KUtils
