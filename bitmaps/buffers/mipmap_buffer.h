#pragma once

// Textures that are read whole into memory.

#include "bitmaps/buffers/texture_buffer.h"

#include <memory>

namespace KUtils {

class ThreadManager;

// Makes an empty buffer. Without a thread manager it takes threads that all such buffers share.
template<class T> std::unique_ptr<MipMapBmpFloatBuf> newMipMapBmpBuf(ThreadManager* = nullptr);

} // namespace KUtils
