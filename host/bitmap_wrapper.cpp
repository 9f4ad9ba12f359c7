/*
 * Reads an image file through the bitmap manager and keeps a copy of its pixels as one array of
 * colours. The three managers are shared by all wrappers of the process: init makes them, load
 * works with them, shutdown gives them back. A wrapper that has loaded holds its own pixels and
 * asks the managers for nothing more.
 */
#include "host/bitmap_wrapper.h"

#include "bitmaps/manager/bitmap_manager.h"
#include "sdk/threads/thread_manager.h"

#include <kelo/resource.h>

using namespace KUtils;

static BmpManager* bitmaps;
static ResourceManager* resources;
static ThreadManager* threads;

void BitmapWrapper::init() {
    if (bitmaps) return;
    bitmaps = newDefaultBmpManager();
    resources = newDefaultResourceManager();
    threads = newDefaultThreadManager();
}

void BitmapWrapper::shutdown() {
    deleteDefaultBmpManager(std::exchange(bitmaps, nullptr));
    deleteDefaultResourceManager(std::exchange(resources, nullptr));
    deleteDefaultThreadManager(std::exchange(threads, nullptr));
}

bool BitmapWrapper::load(const char* path) {
    freeMem();
    BitmapLoadParams params;
    params.fileName = path;
    BitmapHandle* handle = bitmaps ? bitmaps->getBitmapHandle(&params) : nullptr;
    if (!handle) return false;
    BmpFloatBuf* buffer = bitmaps->getBitmapBuffer(handle);
    // The manager may already have the pixels for this handle. The file is read only when it gives
    // no buffer, and then the buffer is asked for again.
    if (!buffer && !bitmaps->loadBitmap(handle, resources, threads, nullptr).error())
        buffer = bitmaps->getBitmapBuffer(handle);
    if (buffer) {
        width = buffer->getWidth();
        height = buffer->getHeight();
        pixels.reserve(size_t(width) * size_t(height));
        for (int row = 0; row < height; row++)
            for (int column = 0; column < width; column++) pixels.push_back(buffer->getPixel(column, row));
    }
    bitmaps->releaseBitmapHandle(handle);
    return isValid();
}

void BitmapWrapper::freeMem() {
    pixels = {};
    width = height = 0;
}

AColor BitmapWrapper::getColor(int column, int row) const {
    const bool inside = column >= 0 && column < width && row >= 0 && row < height;
    // Rows lie one behind the other: at a width of 4, column 1 of row 2 is element 9.
    return inside ? pixels[size_t(row) * size_t(width) + size_t(column)] : AColor();
}
