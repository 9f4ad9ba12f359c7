/*
 * Shares the picture with other processes through two blocks of memory, a header with size and
 * counter, and the pixels at three bytes each. Writers put their rows between beginUpdate and
 * endUpdate, which make the counter odd and then even again, so that a reader can notice a
 * half-written picture.
 */
#include "engines/rt/image/shared_image.h"

#include "platform/process.h"

#include <atomic>
#include <string>

namespace KUtils {

namespace {

// 0.5 becomes 128 and 1 is held at 255; negative values and NaN fail the comparison and give 0.
uint8_t toByte(float value) { return value > 0 ? uint8_t(std::min(value * 256, 255.0f)) : 0; }

} // namespace

bool SharedImage::open(int wantedWidth, int wantedHeight) {
    if (pixels.isValid() && width == wantedWidth && height == wantedHeight) return true;
    width = wantedWidth;
    height = wantedHeight;
    const std::string name = "KELORTBUFFERFILE" + std::to_string(platform::processID());
    const std::string sized = name + "_" + std::to_string(width) + "x" + std::to_string(height);
    const uint64_t size = 3 * uint64_t(width) * uint64_t(height);
    if (!header.isValid()) header.create(name.c_str(), sizeof(Header), false);
    pixels.close();
    // The block's size has to fit 32 bits: 40000 x 40000 pixels would need 4.8 billion bytes, so
    // open returns false.
    if (header.isValid() && size <= UINT32_MAX) pixels.create(sized.c_str(), uint32_t(size), false);
    if (!pixels.isValid()) return false;
    // The header gets the new size only after the pixel block of that size exists.
    beginUpdate();
    getHeader()->width = uint32_t(width);
    getHeader()->height = uint32_t(height);
    endUpdate();
    return true;
}

void SharedImage::close() {
    pixels.close();
    header.close();
}

void SharedImage::beginUpdate() {
    // Setting the lowest bit, unlike adding 1, keeps the counter odd if an update is begun twice.
    if (pixels.isValid()) std::atomic_ref(getHeader()->count) |= 1;
}

void SharedImage::writeRow(int x, int y, std::span<const AColor> row) {
    if (!pixels.isValid()) return;
    uint8_t* out = static_cast<uint8_t*>(pixels.view()) + 3 * (size_t(y) * size_t(width) + size_t(x));
    for (const AColor& pixel : row)
        for (int i = 0; i < 3; i++) *out++ = toByte(pixel.color[i]);
}

void SharedImage::endUpdate() {
    if (pixels.isValid()) std::atomic_ref(getHeader()->count)++;
}

} // namespace KUtils
