// Targa: an 18-byte header, then the pixels as blue, green, red, alpha, plain or in run-length packets.
//
//   0  length of the image ID, colour-map type, image type (2 colour, 3 grey; 10, 11 the same run-length)
//   3  colour map: first entry, length, bits an entry
//   8  x and y origin, width, height; all numbers little-endian
//  16  bits a pixel, descriptor: bit 4 columns from the right, bit 5 rows from the top, bits 0 to 3 alpha
//  bits
#include "imageio/codec/codec_io.h"
#include "imageio/codec/codecs.h"
#include "imageio/codec/run_length.h"
#include "imageio/codec/writer_settings.h"
#include "imageio/region/pixel_formats.h"

#include <cstring>
#include <vector>

namespace {

constexpr uint32_t opaque = 0xFF000000;

struct TGAHeader {
    uint8_t idLength, mapType, imageType;
    uint16_t mapLength;
    uint8_t mapBits;
    int width, height, pixelBits, pixelBytes, alphaBits;
    bool isGrey, fromRight, fromTop;
};

// What an image consists of. Files with run lengths add inRunLengths to it.
enum ImageKind : int { fromTable = 1, inColour, inGrey, inRunLengths = 8 };

TGAHeader readHeader(FileReader& file) {
    file.require(18);
    TGAHeader header = {};
    header.idLength = file.readByte();
    header.mapType = file.readByte();
    header.imageType = file.readByte();
    if (int kind = header.imageType & ~inRunLengths; kind > inGrey || header.imageType == inRunLengths)
        throw ImgErrorCode::format; // not a Targa
    file.skip(2);
    header.mapLength = file.readLE16();
    header.mapBits = file.readByte();
    file.skip(4);
    header.width = int16_t(file.readLE16());
    header.height = int16_t(file.readLE16());
    header.pixelBits = file.readByte();
    header.pixelBytes = (header.pixelBits + 7) / 8;
    header.isGrey = (header.imageType & ~inRunLengths) == inGrey;
    int descriptor = file.readByte();
    header.alphaBits = descriptor & 0x0F;
    header.fromRight = descriptor & 0x10;
    header.fromTop = descriptor & 0x20;
    return header;
}

void fillInfo(IMGINFO* info, const TGAHeader& header) {
    if (!info) return;
    info->width = header.width;
    info->height = header.height;
    info->bitsPerPixel = header.pixelBits;
    info->channels = info->bytesPerPixel = header.pixelBits / 8;
    if (header.alphaBits) info->alphaKind = KUtils::AlphaKind::straight;
}

// Five bits a colour. The sixteenth is alpha only where the header says so: many writers leave it at zero.
uint32_t widen(uint32_t word, bool hasAlpha) {
    const auto component = [&](int shift) { return ((word >> shift & 31) * 255 + 15) / 31; };
    const uint32_t alpha = !hasAlpha || word >> 15 ? 0xFF : 0;
    return alpha << 24 | component(10) << 16 | component(5) << 8 | component(0);
}

uint32_t readPixel(FileReader& file, const TGAHeader& header) {
    uint8_t p[4];
    file.read(p, size_t(header.pixelBytes));
    switch (header.pixelBytes) {
    case 1:
        return opaque | p[0] << 16 | p[0] << 8 | p[0];
    case 2:
        if (header.isGrey) return uint32_t(p[1]) << 24 | p[0] << 16 | p[0] << 8 | p[0];
        return widen(p[1] << 8 | p[0], header.pixelBits == 16 && header.alphaBits == 1);
    case 3:
        return opaque | p[2] << 16 | p[1] << 8 | p[0];
    default:
        return uint32_t(p[3]) << 24 | p[2] << 16 | p[1] << 8 | p[0];
    }
}

// Gives the bits of all pixels together, before more alpha is added to them.
uint32_t readPixels(FileReader& file, const TGAHeader& header, ImgBuffer* buffer, uint32_t moreAlpha = 0) {
    uint32_t bits = 0;
    bool packed = header.imageType >= 10;
    int left = 0; // pixels of the packet
    bool run = false;
    uint32_t pixel = 0;
    for (int row = 0; row < header.height; row++)
        for (int column = 0; column < header.width; column++) {
            bool fresh = !run;
            if (packed && !left--) {
                int packet = file.readByte();
                run = packet & 0x80;
                left = packet & 0x7F;
                fresh = true;
            }
            if (fresh) pixel = readPixel(file, header);
            bits |= pixel;
            buffer->setPixelPacked(header.fromRight ? header.width - 1 - column : column,
                                   header.fromTop ? row : header.height - 1 - row, pixel | moreAlpha);
        }
    return bits;
}

// Packets end with the row.
void writeRuns(FileWriter& file, const uint8_t* row, int pixelBytes, int count) {
    auto pixel = [&](int i) { return row + size_t(i) * pixelBytes; };
    splitRuns(
        count, 128, [&](int a, int b) { return !std::memcmp(pixel(a), pixel(b), size_t(pixelBytes)); },
        [&](int start, int length) {
            file.putByte(length - 1 + 128);
            file.write(pixel(start), size_t(pixelBytes));
        },
        [&](int start, int length) {
            file.putByte(length - 1);
            file.write(pixel(start), size_t(pixelBytes) * length);
        });
}

// fillRow(y, row) with pixels of blue, green, red and, where there are four bytes, alpha
template<class FillRow>
void writeTGA(const char* fileName, int imageType, int width, int height, int pixelBytes, FillRow&& fillRow) {
    if (width > 0xFFFF || height > 0xFFFF) throw ImgErrorCode::unsupported;
    FileWriter file(fileName);
    const uint8_t start[12] = {0, 0, uint8_t(imageType)};
    file.write(start, sizeof start);
    file.writeLE16(uint16_t(width));
    file.writeLE16(uint16_t(height));
    file.putByte(pixelBytes * 8);
    file.putByte(pixelBytes == 4 ? 0x28 : 0x20);
    std::vector<uint8_t> row(size_t(width) * pixelBytes);
    for (int y = 0; y < height; y++) {
        fillRow(y, row.data());
        if (imageType & inRunLengths)
            writeRuns(file, row.data(), pixelBytes, width);
        else
            file.write(row.data(), row.size());
    }
    file.finish();
}

} // namespace

ErrorCode LoadTGAHeader(const char* fileName, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName, ImgErrorCode::format);
        fillInfo(info, readHeader(file));
    });
}

ErrorCode LoadTGAFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName, ImgErrorCode::format);
        TGAHeader header = readHeader(file);
        file.atEnd = ImgErrorCode::read;
        file.skip(header.idLength);
        const int kind = header.imageType & ~inRunLengths;
        if (kind == fromTable) throw ImgErrorCode::unsupported;
        if (kind != inColour && kind != inGrey) throw ImgErrorCode::format;
        if (header.mapType == 1) file.skip(uint64_t(header.mapLength) * ((header.mapBits + 7) / 8));

        uint64_t pixelBytes = uint64_t(header.pixelBytes);
        if (header.pixelBits < 8 || header.width < 0 || header.height < 0) throw ImgErrorCode::format;
        if (header.pixelBits > 32 || (header.pixelBits % 8 && header.pixelBits != 15))
            throw ImgErrorCode::unsupported;
        uint64_t count = uint64_t(header.width) * uint64_t(header.height);
        file.require(!(header.imageType & inRunLengths) ? count * pixelBytes
                                                        : (count + 127) / 128 * (1 + pixelBytes));
        allocateImage(buffer, header.width, header.height);
        const int64_t start = file.tell();
        const uint32_t bits = readPixels(file, header, buffer);
        // Many writers leave the alpha of opaque images at zero, even if the header promises one. An empty
        // frame has zeros in its colours, too.
        const bool isEmpty = !bits && header.alphaBits;
        if (!(bits & opaque) && !isEmpty) {
            file.seek(start);
            readPixels(file, header, buffer, opaque);
        }
        fillInfo(info, header);
    });
}

ErrorCode SaveTGAFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                      int alphaChannel) {
    return catchImgErrors([&] {
        constexpr int packed = inColour | inRunLengths;
        const int imageType = imageWriterSettings.tgaImageType == packed ? packed : inColour;
        int width = pixels->getWidth(), pixelBytes = alphaChannel >= 0 ? 4 : 3;
        writeTGA(fileName, imageType, width, pixels->getHeight(), pixelBytes, [&](int y, uint8_t* row) {
            if (pixelBytes == 4)
                readStraightRow(pixels, colorChannel, alphaChannel, y, 8, true, row);
            else
                readPixelRow(pixels, colorChannel, -1, y, pixelRGB8, true, row, size_t(width) * 3);
        });
    });
}

ErrorCode SaveTGAFileRGBA32(const char* fileName, const IMGINFO* info, const uint32_t* packedPixels) {
    return catchImgErrors([&] {
        int pixelBytes = info->bitsPerPixel == 24 ? 3 : 4;
        writeTGA(fileName, inColour, info->width, info->height, pixelBytes, [&](int y, uint8_t* out) {
            const uint32_t* row = packedPixels + size_t(y) * info->width;
            for (int x = 0; x < info->width; x++)
                for (int i = 0; i < pixelBytes; i++) *out++ = uint8_t(row[x] >> 8 * i);
        });
    });
}
