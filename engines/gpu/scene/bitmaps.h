#pragma once

// The images that materials or lights use: loaded as texels, and cut into tiles for devices.

#include "engines/gpu/device.h"
#include "engines/gpu/records.h"

#include <kelo/gpu_source.h>

#include <map>

namespace KUtils::gpu {

// Rows from v = 0 on, in linear colours.
struct Image {
    int width = 1, height = 1;
    std::vector<AColor> texels{1};
};

struct ImageSizes {
    int fixed = 0; // the length of both sides; 0: each image keeps its own size
    int largest[2];
};

struct LoadThreads {
    ThreadManager* manager;
    int count;
};

class Bitmaps {
public:
    // Loads the images of `used` that are new, and forgets all that it does not name. False: nothing has
    // changed. Where the render is cancelled, images are left empty.
    bool keep(const std::vector<int>& used, const ImageSizes&, const LoadThreads&, const Log&);

    OCLBitmapTable table;
    std::map<int, Image> images; // by their index in the table
};

struct Tiles {
    Texels texels;
    std::vector<BitmapEntry> directory;
};
Tiles cutIntoTiles(const std::map<int, Image>&, int tableSize, TexelFormat, ThreadManager* = nullptr);
Texels toTexels(const Image&);

} // namespace KUtils::gpu
