#pragma once

// The images that materials or lights have named, as texels and as tiles.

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
    int fixed = 0; // of both sides; 0: as they are
    int largest[2];
};

class Bitmaps {
public:
    // Loads those that are new among them and forgets all others. False: nothing has changed.
    bool keep(const std::vector<int>& used, const ImageSizes&, const Log&);

    OCLBitmapTable table;
    std::map<int, Image> images; // by their place in the table
};

struct Tiles {
    Texels texels;
    std::vector<BitmapEntry> directory;
};
Tiles cutIntoTiles(const std::map<int, Image>&, int tableSize, TexelFormat);
Texels toTexels(const Image&);

} // namespace KUtils::gpu
