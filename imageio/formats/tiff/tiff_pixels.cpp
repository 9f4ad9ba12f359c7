/*
 * Decodes strips and tiles of TIFF files with libtiff and turns them into rows of float colours. A
 * TIFFPixels reads the fields of the current directory once, decides whether its own conversion
 * can handle them, and if so makes one block that holds a strip or tile of all planes. Each load
 * fills that block, then takes it row by row through convertRow to storeRow, which mirrors where
 * the orientation asks for it and hands the row to the ImgBuffer. Block, samples and converted
 * colours are reused by the next load, so one object must not load from two threads at once.
 */
#include "imageio/formats/tiff/tiff_pixels.h"

#include "imageio/codec/library_files.h"
#include "platform/paths.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <limits>
#include <mutex>

using KUtils::AColor;
using KUtils::Color;

void initTIFFLibrary() {
    static std::once_flag once;
    std::call_once(once, [] {
        // The handlers are global to the process, hence the single call. Without them failures
        // show only in what the library's functions return, which is why the callers test it.
        TIFFSetErrorHandler(nullptr);
        TIFFSetWarningHandler(nullptr);
        TIFFSetErrorHandlerExt(nullptr);
        TIFFSetWarningHandlerExt(nullptr);
    });
}

TIFFHandle openTIFF(const char* fileName, const char* mode) {
    initTIFFLibrary();
    // Opened here first: the library also fails on damaged files, which no second try mends.
    TIFFHandle tiff;
    if (!FileHandle(openFileRetry(fileName, "rb"))) throw makeOpenError();
    // A successful call need not clear errno, so an old value would pass for a failed open. Once
    // TIFFOpen has failed, nonzero means the system refused and zero means the library refused the
    // contents.
    errno = 0;
    tiff.reset(TIFFOpen(platform::nativePath(fileName).c_str(), mode));
    if (!tiff && errno) throw makeOpenError();
    if (!tiff) throw ImgErrorCode::format;
    return tiff;
}

void readTIFFInfo(TIFF* tiff, IMGINFO* info) {
    uint32_t width = 0, height = 0;
    // TIFFGetField leaves a variable alone when the tag is absent, so these values stand for files
    // that do not tell: 8 * 4 = 32 bits a pixel.
    uint16_t bits = 8, samples = 4;
    if (!TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &width) ||
        !TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &height) || width > INT32_MAX || height > INT32_MAX)
        throw ImgErrorCode::format;
    TIFFGetField(tiff, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetField(tiff, TIFFTAG_SAMPLESPERPIXEL, &samples);
    if (!samples || !bits) throw ImgErrorCode::format;
    info->width = int(width);
    info->height = int(height);
    // Two 16-bit factors reach 65535 * 65535 = 4294836225, which fits uint32_t but not int, hence
    // the limit.
    info->bitsPerPixel = int(std::min<uint32_t>(uint32_t(bits) * samples, INT32_MAX));
    info->channels = samples;
    // Rounds down: 12 bits a pixel give 1 byte, a bilevel image gives 0.
    info->bytesPerPixel = info->bitsPerPixel / 8;
    uint16_t extraSamples = 0, *meanings = nullptr;
    const bool hasMeanings = TIFFGetField(tiff, TIFFTAG_EXTRASAMPLES, &extraSamples, &meanings);
    // Only the first extra sample decides. The array belongs to the library and is looked at only
    // when the count is not zero.
    const uint16_t meaning = hasMeanings && extraSamples ? meanings[0] : EXTRASAMPLE_UNSPECIFIED;
    info->alphaKind = meaning == EXTRASAMPLE_UNASSALPHA   ? KUtils::AlphaKind::straight
                      : meaning == EXTRASAMPLE_ASSOCALPHA ? KUtils::AlphaKind::multiplied
                                                          : KUtils::AlphaKind::unknown;
}

// Floats of other widths are not read.
static bool isTIFFSampleFormatSupported(int sampleFormat, int bits) {
    if (sampleFormat == SAMPLEFORMAT_IEEEFP) return bits == 32 || bits == 64;
    // 64 bits is the most that forEachSample can gather in its uint64_t.
    return (sampleFormat == SAMPLEFORMAT_UINT || sampleFormat == SAMPLEFORMAT_INT) && bits >= 1 && bits <= 64;
}

// Accepts just the layouts that convertRow has a branch for. All others, such as YCbCr or CMYK,
// leave native false. A new branch there needs its case here too.
bool TIFFPixels::isNative() const {
    // The palette branch of convertRow walks the samples of a pixel side by side, so it could not
    // read separate planes.
    if (planarConfig == PLANARCONFIG_SEPARATE && photometric != PHOTOMETRIC_RGB) return false;
    if (!isTIFFSampleFormatSupported(sampleFormat, bits)) return false;
    const bool logarithmic = compression == COMPRESSION_SGILOG || compression == COMPRESSION_SGILOG24;
    switch (photometric) {
    case PHOTOMETRIC_MINISWHITE:
    case PHOTOMETRIC_MINISBLACK:
    case PHOTOMETRIC_PALETTE:
        return channels >= 1 && channels <= 4;
    case PHOTOMETRIC_RGB:
        return channels == 3 || channels == 4;
    case PHOTOMETRIC_LOGL:
        // The constructor asks for float samples through a tag that only the SGILog codecs know,
        // so other compressions are turned down for both logarithmic kinds.
        return channels == 1 && logarithmic;
    case PHOTOMETRIC_LOGLUV:
        return channels == 3 && logarithmic;
    }
    return false;
}

// An upper bound for the bytes of pixels that one byte of the file can yield. Uncompressed data
// must be there in full, while at 4096 an image of 8 MiB needs no more than 2 KiB.
static double bestRatio(TIFF* tiff) {
    uint16_t compression = 0;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_COMPRESSION, &compression);
    switch (compression) {
    case COMPRESSION_NONE:
        return 1;
    case COMPRESSION_PACKBITS:
    case COMPRESSION_LZW:
    case COMPRESSION_DEFLATE:
    case COMPRESSION_ADOBE_DEFLATE:
        return 4096;
    }
    // An empty line of a fax takes one bit, whatever its width.
    return std::numeric_limits<double>::infinity();
}

// Fits only tags that the library hands out as 32 bits. An absent tag gives 0. The result is a
// double so that products of sizes cannot overflow: 100000 * 100000 * 4 is far beyond 32 bits.
static double getField(TIFF* tiff, ttag_t tag) {
    uint32_t value = 0;
    TIFFGetField(tiff, tag, &value);
    return value;
}

void requireTIFFImage(const char* fileName, TIFF* tiff) {
    requireData(fileName, double(TIFFScanlineSize64(tiff)) * getField(tiff, TIFFTAG_IMAGELENGTH),
                bestRatio(tiff));
}

// Tiles are stored whole, also where they reach beyond the image. Reading takes four bytes a pixel at least.
void requireTIFFTile(const char* fileName, TIFF* tiff) {
    if (!TIFFIsTiled(tiff)) return;
    constexpr double bestOfTiles = 1e5, pixelBytes = 4;
    // The minimum replaces the infinite ratio of the fax and other codecs, so that a tile is held
    // against the file's length in their case too.
    requireData(fileName, double(TIFFTileSize64(tiff)), std::min(bestRatio(tiff), bestOfTiles));
    requireFittingTile(pixelBytes * getField(tiff, TIFFTAG_TILEWIDTH) * getField(tiff, TIFFTAG_TILELENGTH),
                       pixelBytes * getField(tiff, TIFFTAG_IMAGEWIDTH) * getField(tiff, TIFFTAG_IMAGELENGTH));
}

// Throws when the directory cannot be used. When native ends up false there is no block, so
// loadTile and loadStrip must not be called; the sizes are valid all the same.
TIFFPixels::TIFFPixels(TIFF* tiff) : tiff(tiff) {
    TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &height);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_ORIENTATION, &orientation);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_COMPRESSION, &compression);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLESPERPIXEL, &channels);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_PLANARCONFIG, &planarConfig);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_ROWSPERSTRIP, &rowsPerStrip);
    // tileWidth 0 means strips from here on, so a tiled file that claims 0 must be refused and not
    // be taken for one with strips.
    if (TIFFIsTiled(tiff) &&
        (!TIFFGetField(tiff, TIFFTAG_TILEWIDTH, &tileWidth) ||
         !TIFFGetField(tiff, TIFFTAG_TILELENGTH, &tileHeight) || !tileWidth || !tileHeight))
        throw ImgErrorCode::read;
    const bool hasPhotometric = TIFFGetField(tiff, TIFFTAG_PHOTOMETRIC, &photometric);
    if (photometric == PHOTOMETRIC_LOGL ||
        photometric == PHOTOMETRIC_LOGLUV) // changes bits and sample format
        TIFFSetField(tiff, TIFFTAG_SGILOGDATAFMT, SGILOGDATAFMT_FLOAT);
    // Has to come after the float format was set above, or bits and sampleFormat would describe
    // the packed data and not what the library delivers.
    TIFFGetFieldDefaulted(tiff, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLEFORMAT, &sampleFormat);
    if (sampleFormat == SAMPLEFORMAT_VOID) sampleFormat = SAMPLEFORMAT_UINT;

    native = hasPhotometric && isNative();
    if (!native) return;
    if (photometric == PHOTOMETRIC_PALETTE) readColorTable();
    // allocateBlock needs planes for the bytes of a row and for the whole block, so it is set
    // first.
    planes = planarConfig == PLANARCONFIG_SEPARATE ? channels : 1;
    // Without the tag the library answers 4294967295, which becomes the height, one strip for all.
    // The lower limit keeps allocateBlock from dividing by zero.
    rowsPerStrip = std::clamp<uint32_t>(rowsPerStrip, 1, std::max<uint32_t>(height, 1));
    if (tileWidth)
        allocateBlock(TIFFTileSize64(tiff), tileWidth, tileHeight);
    else
        allocateBlock(TIFFStripSize64(tiff), width, rowsPerStrip);
}

void TIFFPixels::readColorTable() {
    uint16_t *red = nullptr, *green = nullptr, *blue = nullptr;
    // The library's arrays have one entry for each value of a sample, 256 for 8 bits. The table
    // gets as many, so convertRow can index it with any sample unchecked.
    if (bits > 16 || !TIFFGetField(tiff, TIFFTAG_COLORMAP, &red, &green, &blue)) throw ImgErrorCode::format;
    for (size_t i = 0; i < size_t(1) << bits; i++)
        colorTable.emplace_back(red[i] / 65535.0f, green[i] / 65535.0f, blue[i] / 65535.0f, 1.0f);
}

void TIFFPixels::allocateBlock(uint64_t size, uint64_t columns, uint64_t rows) {
    planeSize = size;
    // Rows begin at whole bytes: 10 columns of 3 channels with 1 bit are 30 bits, so (30 + 7) / 8
    // = 4 bytes.
    rowBytes = (columns * bits * (planes > 1 ? 1 : channels) + 7) / 8;
    // Makes sure that all rows lie inside the plane, which storeRow relies on. Dividing the size
    // avoids a product that might overflow.
    if (!size || rowBytes > size / rows) throw ImgErrorCode::format;
    // Keeps the size of all planes within the signed tmsize_t that the library counts in.
    if (size > SIZE_MAX / 2 / planes) throw ImgErrorCode::memory;
    block.reset(new (std::nothrow) uint8_t[size * planes]); // not cleared: a damaged size must cost nothing
    if (!block) throw ImgErrorCode::memory;
}

// x and y must lie inside the image, as the differences below are unsigned and would wrap. The
// planes are decoded one behind the other, planeSize apart.
void TIFFPixels::loadTile(int x, int y, ImgBuffer* buffer) {
    for (int plane = 0; plane < planes; plane++) {
        const ttile_t tile = TIFFComputeTile(tiff, uint32_t(x), uint32_t(y), 0, uint16_t(plane));
        const auto count = TIFFReadEncodedTile(tiff, tile, &block[plane * planeSize], tmsize_t(planeSize));
        if (count != tmsize_t(planeSize)) throw ImgErrorCode::read;
    }
    // Cuts off the padding: with a width of 300 and tiles of 256, the tile at x = 256 has 300 -
    // 256 = 44 columns.
    const int columns = int(std::min(tileWidth, width - x)), rows = int(std::min(tileHeight, height - y));
    for (int row = 0; row < rows; row++) storeRow(row, columns, x, y + row, buffer);
}

void TIFFPixels::loadStrip(int y, ImgBuffer* buffer) {
    const uint32_t rows = std::min(rowsPerStrip, height - y);
    for (int plane = 0; plane < planes; plane++) {
        uint8_t* data = &block[plane * planeSize];
        const auto count = TIFFReadEncodedStrip(tiff, TIFFComputeStrip(tiff, uint32_t(y), uint16_t(plane)),
                                                data, tmsize_t(planeSize));
        // The last strip may be shorter than planeSize, so only the rows in use are asked for. The
        // negative count of a failure must be caught before the cast makes it huge.
        if (count < 0 || uint64_t(count) < rows * rowBytes) throw ImgErrorCode::read;
    }
    for (uint32_t row = 0; row < rows; row++) storeRow(int(row), int(width), 0, y + int(row), buffer);
}

// Samples of whole bytes stand in the machine's order, others are packed from the highest bit down.
template<class Take> static void forEachSample(const uint8_t* p, int bits, size_t count, const Take& take) {
    const auto whole = [&]<class T>(T value) {
        for (size_t i = 0; i < count; i++) {
            // Copied, since a row may start at an address that does not suit T.
            std::memcpy(&value, p + i * sizeof(T), sizeof(T));
            take(i, value);
        }
    };
    if (bits == 8) return whole(uint8_t());
    if (bits == 16) return whole(uint16_t());
    if (bits == 32) return whole(uint32_t());
    for (size_t i = 0, bit = 0; i < count; i++) {
        uint64_t value = 0;
        // For widths such as 24 the first byte is the lowest: 01 02 03 becomes 0x030201. In the
        // packed case 12-bit samples in AB CD EF become 0xABC and 0xDEF; there p stays put and bit
        // runs on from sample to sample.
        if (bits % 8 == 0)
            for (int shift = 0; shift < bits; shift += 8) value |= uint64_t(*p++) << shift;
        else
            for (int n = 0; n < bits; n++, bit++) value = value << 1 | (p[bit / 8] >> (7 - bit % 8) & 1);
        take(i, value);
    }
}

void TIFFPixels::readSamples(const uint8_t* row, size_t count, float* out) const {
    if (sampleFormat != SAMPLEFORMAT_IEEEFP) {
        // The highest value becomes 1: with 8 bits, 255 / (256 - 1). ldexp also copes with 64
        // bits, where a shift would overflow.
        const double scale = 1 / (std::ldexp(1.0, bits) - 1);
        forEachSample(row, bits, count, [&](size_t i, auto value) { out[i] = float(double(value) * scale); });
    } else if (bits == 32) {
        std::memcpy(out, row, count * sizeof(float));
    } else {
        for (size_t i = 0; i < count; i++) {
            double value;
            std::memcpy(&value, row + i * sizeof value, sizeof value);
            out[i] = float(value);
        }
    }
}

// Leaves exactly count colours in converted, for storeRow. With separate planes, data points into
// the first and the others follow at planeSize.
void TIFFPixels::convertRow(const uint8_t* data, size_t count) {
    converted.resize(count);
    if (photometric == PHOTOMETRIC_PALETTE)
        return forEachSample(data, bits, count * channels, [&](size_t i, auto value) {
            // The first sample of a pixel is the index, further ones are skipped.
            if (i % channels == 0) converted[i / channels] = colorTable[size_t(value)];
        });

    samples.resize(count * channels);
    const float* first = samples.data();
    // Spares a copy. A row then takes a multiple of 4 bytes, so it starts aligned for float within
    // the block.
    if (planes == 1 && sampleFormat == SAMPLEFORMAT_IEEEFP && bits == 32)
        first = reinterpret_cast<const float*>(data); // just as they are wanted
    else if (planes == 1)
        readSamples(data, count * channels, samples.data());
    else
        for (size_t plane = 0; plane < channels; plane++)
            readSamples(data + plane * planeSize, count, &samples[plane * count]);
    // Steps through the floats: RGBRGB needs 3 to the next pixel and 1 to the next sample, while
    // separate planes of 100 columns need 1 and 100.
    const size_t nextPixel = planes == 1 ? channels : 1, nextSample = planes == 1 ? 1 : count;
    const auto convert = [&](const auto& toColor) {
        for (size_t i = 0; i < count; i++) converted[i] = toColor(first + i * nextPixel);
    };
    // Each row of factors adds up to about 1, so three equal values give a grey. The LogL case
    // uses this by passing its one sample three times.
    const auto fromXYZ = [](float x, float y, float z) {
        return AColor(2.5656195f * x - 1.1669891f * y - 0.39851087f * z,
                      -1.0220947f * x + 1.9782606f * y + 0.043820981f * z,
                      0.074697994f * x - 0.2518506f * y + 1.1767995f * z, 1);
    };
    // Only a second sample of exactly two counts as alpha; with three or four the grey is opaque.
    const auto greyAlpha = [&](const float* s) { return channels == 2 ? s[nextSample] : 1; };
    switch (photometric) {
    case PHOTOMETRIC_MINISWHITE:
        return convert([&](const float* s) { return AColor(Color(1 - s[0]), greyAlpha(s)); });
    case PHOTOMETRIC_MINISBLACK:
        return convert([&](const float* s) { return AColor(Color(s[0]), greyAlpha(s)); });
    case PHOTOMETRIC_LOGL:
        return convert([&](const float* s) { return fromXYZ(s[0], s[0], s[0]); });
    case PHOTOMETRIC_LOGLUV:
        return convert([&](const float* s) { return fromXYZ(s[0], s[1], s[2]); });
    }
    // Only RGB comes this far, as isNative refuses the other kinds.
    convert([&](const float* s) {
        return AColor(s[0], s[nextSample], s[2 * nextSample], channels == 4 ? s[3 * nextSample] : 1);
    });
}

// row counts within the block, x and y within the image as it is stored, before any mirroring.
void TIFFPixels::storeRow(int row, int count, int x, int y, ImgBuffer* buffer) {
    convertRow(&block[row * rowBytes], size_t(count));
    // 2 mirrors the columns, 3 the columns and rows, 4 the rows; 5 to 8 count as 1 to 4.
    const int turn = orientation >= 1 && orientation <= 8 ? (orientation - 1) % 4 : 0;
    if (turn == 1 || turn == 2) {
        std::reverse(converted.begin(), converted.end());
        // The run keeps its length and moves to the other side: with a width of 300, the 44
        // columns at x = 256 go to 300 - 256 - 44 = 0.
        x = int(width) - x - count;
    }
    buffer->setPixels(x, turn >= 2 ? int(height) - 1 - y : y, count, converted.data());
}
