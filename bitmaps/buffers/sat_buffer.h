#pragma once

// Textures that are averaged over a rectangle of any size at one cost, through a table of sums (SAT:
// summed-area table).

#include "bitmaps/buffers/texture_buffer.h"

#include <memory>

namespace KUtils {

std::unique_ptr<BmpFloatBuf> newSATBmpFloatBuf(const char* fileName);
std::unique_ptr<BmpFloatBuf> newSATBmpFloatBufOfKind(int kind); // see TextureBufferKind

} // namespace KUtils
