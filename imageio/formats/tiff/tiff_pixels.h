#pragma once

// How the samples of a TIFF file become colours, for whole images and for tiles of textures.

#include "imageio/codec/image_info.h"

#include <tiffio.h>

#include <memory>
#include <vector>

struct CloseTIFF {
    void operator()(TIFF* tiff) const { TIFFClose(tiff); }
};
using TIFFHandle = std::unique_ptr<TIFF, CloseTIFF>;

// A mapped file would count as our memory, and end the process when somebody shortens it.
constexpr char readTIFF[] = "rm";

void initTIFFLibrary();                                      // makes libtiff silent
TIFFHandle openTIFF(const char* fileName, const char* mode); // an existing file; throws the open error
void readTIFFInfo(TIFF* tiff, IMGINFO* info);                // throws ImgErrorCode::format

// Both throw when the file is too short for what its current directory tells: for all pixels, for one tile.
void requireTIFFImage(const char* fileName, TIFF* tiff);
void requireTIFFTile(const char* fileName, TIFF* tiff);

// The current directory of a file, and room for one strip or tile of it. What goes wrong is thrown as an
// ImgErrorCode.
class TIFFPixels {
public:
    explicit TIFFPixels(TIFF* tiff);

    // These read a block and store what of it lies inside the image. x and y are its first pixel.
    void loadTile(int x, int y, ImgBuffer* buffer);
    void loadStrip(int y, ImgBuffer* buffer);

    uint32_t width = 0, height = 0;
    uint32_t tileWidth = 0, tileHeight = 0; // 0: strips
    uint32_t rowsPerStrip = 0;
    uint16_t orientation = 1, compression = 1;
    bool native = false; // false: only the library's own conversion to 8-bit RGBA reads the file

private:
    bool isNative() const;
    void readColorTable();
    void allocateBlock(uint64_t size, uint64_t columns, uint64_t rows);
    void readSamples(const uint8_t* row, size_t count, float* out) const;
    void convertRow(const uint8_t* data, size_t count);
    void storeRow(int row, int count, int x, int y, ImgBuffer* buffer);

    TIFF* tiff;
    uint16_t channels = 1, bits = 1, sampleFormat = 1, photometric = 0, planarConfig = 1;
    int planes = 1; // 1: the samples of a pixel stand together
    std::vector<KUtils::AColor> colorTable;
    std::unique_ptr<uint8_t[]> block;
    uint64_t planeSize = 0, rowBytes = 0;
    std::vector<float> samples; // of one row, as its colours
    std::vector<KUtils::AColor> converted;
};
