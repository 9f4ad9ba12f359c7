// Windows bitmaps: rows from the bottom up, padded to whole 32-bit words. Read uncompressed with 1 to 32 bits
// a pixel, written with 24.
//
//   0  "BM", file size, 0, offset of the pixels (14 bytes)
//  14  size of this header (40 or more), width, height, planes, bits a pixel, compression, image size, two
//      resolutions, colours used, important colours; all numbers little-endian
//      palette of up to 8 bits: blue, green, red, 0
#include "imageio/codec/codec_io.h"
#include "imageio/codec/codecs.h"
#include "imageio/region/pixel_formats.h"

#include <array>
#include <cstdlib>
#include <vector>

namespace {

// The alpha bits of a packed pixel, used both to set alpha and to test it.
constexpr uint32_t opaque = 0xFF000000;

// Bytes in a row with its padding: 3 pixels of 24 bits are 72 bits, (72 + 31) / 32 = 3 words, 12
// bytes. In 64 bits the product cannot overflow for a width that fits an int.
int64_t rowStride(int bits, int64_t width) { return (bits * width + 31) / 32 * 4; }

struct BMPHeader {
    int64_t pixels, palette; // where they begin
    int32_t width, height;
    bool topDown;
    int planes, bits;
    uint32_t colors; // in the palette
};

// Reads the fields in file order and leaves the file in the middle of the header, so callers must
// seek before they read a palette or pixels.
BMPHeader readHeader(FileReader& file) {
    BMPHeader header = {};
    file.require(14);
    if (file.readLE16() != ('B' | 'M' << 8)) throw ImgErrorCode::format;
    file.skip(8);
    header.pixels = file.readLE32();

    file.require(40);
    // The palette follows the header, whatever its length. Headers shorter than 40 bytes end
    // before 54 and are refused.
    header.palette = 14 + int64_t(file.readLE32());
    if (header.palette < 54) throw ImgErrorCode::unsupported;
    header.width = int32_t(file.readLE32());
    // A negative height means the top row comes first. It is kept in 64 bits because -2147483648
    // has no positive int; that one value is refused below.
    int64_t height = int32_t(file.readLE32());
    header.topDown = height < 0;
    if (header.width < 0 || -height > INT32_MAX) throw ImgErrorCode::format;
    header.height = int32_t(std::abs(height));
    header.planes = file.readLE16();
    header.bits = file.readLE16();
    if (file.readLE32() != 0) throw ImgErrorCode::unsupported; // compressed
    if (int b = header.bits; b != 1 && b != 4 && b != 8 && b != 24 && b != 32)
        throw ImgErrorCode::unsupported;
    file.skip(12);
    header.colors = file.readLE32();
    // Zero colours means a full palette: 16 entries at 4 bits.
    if (!header.colors) header.colors = header.bits > 8 ? 0 : 1u << header.bits;
    return header;
}

using Palette = std::array<uint32_t, 256>;

Palette readPalette(FileReader& file, const BMPHeader& header) {
    Palette palette;
    // Indices beyond the stored colours then show as opaque black instead of undefined values.
    palette.fill(opaque);
    if (header.bits > 8) return palette;
    file.seek(header.palette);
    // The fourth byte of an entry is not alpha, so it is overwritten. The limit of 256 keeps a
    // false count from running past the array.
    for (uint32_t i = 0; i < std::min(header.colors, 256u); i++) palette[i] = file.readLE32() | opaque;
    return palette;
}

// store(x, y, argb)
template<class Store>
void readPixels(FileReader& file, const BMPHeader& header, const Palette& palette, Store&& store) {
    if (!header.width || !header.height) return; // an image without pixels may be of any length
    std::vector<uint8_t> row(size_t(rowStride(header.bits, header.width)));
    // pixelBytes serves only 24 and 32 bits, perByte only 8 bits and fewer; each is of no use in
    // the other case.
    int pixelBytes = header.bits / 8, perByte = 8 / header.bits;
    for (int i = 0; i < header.height; i++) {
        int y = header.topDown ? i : header.height - 1 - i;
        file.read(row.data(), row.size());
        for (int x = 0; x < header.width; x++) {
            if (header.bits <= 8) {
                // The leftmost pixel sits in the highest bits. With 4 bits, x = 0 shifts by 4 and
                // x = 1 by 0; with 1 bit, x = 9 takes byte 1 and shifts by 6.
                int shift = 8 - header.bits * (x % perByte + 1);
                store(x, y, palette[row[x / perByte] >> shift & ((1 << header.bits) - 1)]);
            } else {
                const uint8_t* p = &row[size_t(x) * pixelBytes];
                store(x, y,
                      p[0] | p[1] << 8 | p[2] << 16 | (pixelBytes == 4 ? uint32_t(p[3]) << 24 : opaque));
            }
        }
    }
}

void fillInfo(IMGINFO* info, const BMPHeader& header) {
    if (!info) return;
    *info = {};
    info->width = header.width;
    info->height = header.height;
    info->bitsPerPixel = header.bits;
    info->channels = header.bits / 8;
}

// Moves to the first pixel, and checks that the file is long enough for all of them.
void seekPixels(FileReader& file, const BMPHeader& header) {
    file.seek(header.pixels);
    // Divides instead of multiplying, since row size times height could pass 64 bits. Rows of no
    // bytes are skipped, which also avoids dividing by zero.
    if (uint64_t rowBytes = uint64_t(rowStride(header.bits, header.width)); rowBytes && header.height)
        if (uint64_t(file.remaining()) / rowBytes < uint64_t(header.height)) throw ImgErrorCode::read;
}

// fillRow(y, bgr)
template<class FillRow> void writeBMP(const char* fileName, int width, int height, FillRow&& fillRow) {
    FileWriter file(fileName);
    // The row starts as zeros and fillRow sets only width * 3 bytes of it, so the padding is
    // written as zeros.
    std::vector<uint8_t> row(size_t(rowStride(24, width)));
    file.write("BM", 2);
    // Two bytes of BM and these 13 words make the 54 bytes before the pixels. Planes and bits a
    // pixel share one word. For 3 x 2 pixels the file size is 12 * 2 + 54 = 78.
    for (uint32_t field : {uint32_t(row.size() * uint64_t(height) + 54), 0u, 54u, 40u, uint32_t(width),
                           uint32_t(height), 1u | 24u << 16, 0u, 0u, 0u, 0u, 0u, 0u})
        file.writeLE32(field);
    for (int y = height - 1; y >= 0; y--) {
        fillRow(y, row.data());
        file.write(row.data(), row.size());
    }
    file.finish();
}

} // namespace

ErrorCode LoadBMPHeader(const char* fileName, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName);
        fillInfo(info, readHeader(file));
    });
}

// Keeps the alpha of 32-bit files if any pixel has some. The length is checked before
// allocateImage, so a short file with a large size in its header takes no memory.
ErrorCode LoadBMPFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName);
        BMPHeader header = readHeader(file);
        const Palette palette = readPalette(file, header);
        fillInfo(info, header);
        seekPixels(file, header);
        allocateImage(buffer, header.width, header.height);
        uint32_t alpha = 0; // of all pixels
        readPixels(file, header, palette, [&](int x, int y, uint32_t argb) {
            alpha |= argb & opaque;
            buffer->setPixelPacked(x, y, argb);
        });
        // Palette and 24-bit pixels arrive opaque, so the second pass matters only for 32 bits
        // with every fourth byte at zero.
        if (alpha) return;
        seekPixels(file, header); // most writers leave the fourth byte at zero: the image is opaque
        readPixels(file, header, palette,
                   [&](int x, int y, uint32_t argb) { buffer->setPixelPacked(x, y, argb | opaque); });
    });
}

// Fills an array of the caller's, which must have room for width * height pixels, top row first.
// Unlike LoadBMPFile it insists on one plane and makes every pixel opaque.
ErrorCode LoadBMPFileRGBA32(const char* fileName, uint32_t* packedPixels, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName);
        BMPHeader header = readHeader(file);
        if (header.planes != 1) throw ImgErrorCode::unsupported;
        const Palette palette = readPalette(file, header);
        fillInfo(info, header);
        seekPixels(file, header);
        readPixels(file, header, palette, [&](int x, int y, uint32_t argb) {
            packedPixels[size_t(y) * header.width + x] = argb | opaque;
        });
    });
}

ErrorCode SaveBMPFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel, int) {
    return catchImgErrors([&] {
        int width = pixels->getWidth();
        writeBMP(fileName, width, pixels->getHeight(), [&](int y, uint8_t* bgr) {
            // Asks for blue first, the order of the file, with -1 in place of an alpha channel.
            // The size given leaves out the padding of the row.
            readPixelRow(pixels, colorChannel, -1, y, pixelRGB8, true, bgr, size_t(width) * 3);
        });
    });
}

ErrorCode SaveBMPFileRGBA32(const char* fileName, const IMGINFO* info, const uint32_t* packedPixels) {
    return catchImgErrors([&] {
        writeBMP(fileName, info->width, info->height, [&](int y, uint8_t* bgr) {
            const uint32_t* row = packedPixels + size_t(y) * info->width;
            // Blue is the lowest byte of a packed pixel, so shifts of 0, 8 and 16 give blue,
            // green, red; the top byte is dropped.
            for (int x = 0; x < info->width; x++)
                for (int i = 0; i < 3; i++) *bgr++ = uint8_t(row[x] >> 8 * i);
        });
    });
}
