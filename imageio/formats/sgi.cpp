// SGI images: one plane a channel (red, green, blue, alpha), each with its rows from the bottom up,
// big-endian.
//
//   0  magic 474, storage (0 plain, 1 run-length), bytes a channel (1, 2), dimension, width, height, channels
//  12  smallest and largest pixel value, 0, image name (80 bytes), colour map
// 512  the planes; run-length storage has the offset of each row first, then the length of each
#include "imageio/codec/codec_io.h"
#include "imageio/codec/codecs.h"
#include "imageio/codec/writer_settings.h"
#include "imageio/region/pixel_formats.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

constexpr int headerSize = 512;

struct SGIHeader {
    bool runLength;
    int channelBytes, width, height, channels;
};

// Checks nothing but the magic and leaves the position after byte 12. LoadSGIFile must refuse bad
// sizes, channel counts and channel bytes before readPixels relies on them.
SGIHeader readHeader(FileReader& file) {
    file.require(headerSize);
    if (file.readBE16() != 474) throw ImgErrorCode::format;
    SGIHeader header = {};
    // Storage other than 1 is read as plain.
    header.runLength = file.readByte() == 1;
    header.channelBytes = file.readByte();
    file.skip(2);
    header.width = int16_t(file.readBE16());
    header.height = int16_t(file.readBE16());
    header.channels = file.readBE16();
    return header;
}

// Runs before LoadSGIFile checks the fields, so a caller gets the header's values even for a file
// that is then refused. Four channels of two bytes give 64 bits a pixel.
void fillInfo(IMGINFO* info, const SGIHeader& header) {
    if (!info) return;
    info->width = header.width;
    info->height = header.height;
    info->bitsPerPixel = header.channels * header.channelBytes * 8;
    info->channels = header.channels;
    info->alphaKind = KUtils::AlphaKind::multiplied;
}

// Reads one value as a byte: of 16 bits the high eight.
uint8_t readValue(FileReader& file, int bytes) {
    // The file is big-endian, so the high byte comes first: 0x12 0x34 gives 0x12.
    uint8_t value = file.readByte();
    if (bytes == 2) file.readByte();
    return value;
}

// Unpacks one row from the current position. The low seven bits of an item are a count, and bit
// 0x80 says that so many single values follow; without it one value is repeated. So 0x83 is
// followed by three values to copy, 0x03 by one value to write three times. With two bytes a
// channel the item takes two bytes as well.
void readRuns(FileReader& file, int bytes, std::vector<uint8_t>& row) {
    size_t x = 0;
    while (x < row.size()) { // some writers leave out the zero at the end
        int item = bytes == 2 ? file.readBE16() : file.readByte();
        // Cut to what is left of the row, so that a run that is too long cannot write past its
        // end. As x is still inside the row, a count of zero comes from the item itself and ends
        // the row.
        size_t count = std::min(size_t(item & 0x7F), row.size() - x);
        if (!count) break;
        if (item & 0x80)
            for (size_t i = 0; i < count; i++) row[x + i] = readValue(file, bytes);
        else
            std::fill_n(row.begin() + x, count, readValue(file, bytes));
        x += count;
    }
    // The caller uses the same vector for the next row, so after an early end the values of the
    // row before would show through.
    std::fill(row.begin() + x, row.end(), 0);
}

// Needs at least one channel and the position at the end of the header, where the table of offsets
// starts.
void readPixels(FileReader& file, const SGIHeader& header, ImgBuffer* buffer) {
    // Planes beyond the fourth mean nothing here.
    const int planes = std::min(header.channels, 4);
    const size_t width = size_t(header.width), height = size_t(header.height);
    std::vector<uint32_t> offsets;
    if (header.runLength) {
        // The table runs plane by plane, so the wanted planes come first in it and reading can
        // stop there. The lengths are not read, as readRuns finds the end of a row by itself.
        offsets.resize(height * planes);
        for (uint32_t& offset : offsets) offset = file.readBE32();
    }
    std::vector<uint8_t> rows[4];
    for (int c = 0; c < planes; c++) rows[c].resize(width);
    // grey, grey with alpha, colour, colour with alpha
    const int source[4][4] = {{0, 0, 0, -1}, {0, 0, 0, 1}, {0, 1, 2, -1}, {0, 1, 2, 3}};
    // The numbers are indices into rows; -1 stands for no alpha plane and gives 255 below.
    const auto& [red, green, blue, alpha] = source[planes - 1];

    // Takes one row from each plane at a time, so no more than four rows are held, at the cost of
    // a seek for each.
    for (size_t k = 0; k < height; k++) {
        for (int c = 0; c < planes; c++) {
            // With a height of 100, row 5 of plane 2 has index 205. In plain storage with a width
            // of 10 and two bytes a channel it starts at 512 + 205 * 10 * 2 = 4612.
            size_t index = c * height + k;
            if (header.runLength) {
                file.seek(offsets[index]);
                readRuns(file, header.channelBytes, rows[c]);
            } else {
                file.seek(headerSize + int64_t(index * width) * header.channelBytes);
                for (uint8_t& value : rows[c]) value = readValue(file, header.channelBytes);
            }
        }
        for (size_t x = 0; x < width; x++)
            buffer->setPixelPacked(int(x), int(height - 1 - k),
                                   uint32_t(alpha < 0 ? 255 : rows[alpha][x]) << 24 | rows[red][x] << 16 |
                                       rows[green][x] << 8 | rows[blue][x]);
    }
}

void writeHeader(FileWriter& file, const char* name, int width, int height, int channels, int channelBytes) {
    // The header has 16 bits for each size.
    if (width > 0xFFFF || height > 0xFFFF) throw ImgErrorCode::unsupported;
    file.writeBE16(474);
    file.putByte(0);
    file.putByte(channelBytes);
    for (int field : {3, width, height, channels}) file.writeBE16(uint16_t(field));
    for (uint32_t field : {0u, channelBytes == 2 ? 65535u : 255u, 0u}) file.writeBE32(field);
    // The fields above take 24 bytes and this brings the header to 512. The name is cut to 79
    // characters so that a zero still ends its field of 80; the zeros after it include the kind of
    // colour map.
    char rest[headerSize - 24] = {};
    std::memcpy(rest, name, std::min(std::strlen(name), size_t(79)));
    file.write(rest, sizeof rest);
}

} // namespace

ErrorCode LoadSGIHeader(const char* fileName, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName, ImgErrorCode::format);
        fillInfo(info, readHeader(file));
    });
}

ErrorCode LoadSGIFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName, ImgErrorCode::format);
        SGIHeader header = readHeader(file);
        fillInfo(info, header);
        if (header.width < 0 || header.height < 0 || !header.channels || header.channelBytes < 1 ||
            header.channelBytes > 2)
            throw ImgErrorCode::format;

        // From here on an early end is a read error, while one within the header means a wrong
        // format.
        file.atEnd = ImgErrorCode::read;
        file.seek(headerSize);
        uint64_t rows = uint64_t(header.height) * uint64_t(header.channels);
        // Asked before the image is allocated, so a short file that claims a large size is refused
        // first. Run-length storage needs at least its tables, four bytes of offset and four of
        // length a row; the lengths of the runs are not known yet.
        file.require(header.runLength ? rows * 8
                                      : rows * uint64_t(header.width) * uint64_t(header.channelBytes));
        allocateImage(buffer, header.width, header.height);
        readPixels(file, header, buffer);
    });
}

ErrorCode SaveSGIFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                      int alphaChannel) {
    return catchImgErrors([&] {
        const int width = pixels->getWidth(), height = pixels->getHeight();
        const int channels = alphaChannel >= 0 ? 4 : 3, bytes = imageWriterSettings.sgiBits == 16 ? 2 : 1;
        const int format =
            channels == 4 ? (bytes == 2 ? pixelRGBA16 : pixelRGBA8) : (bytes == 2 ? pixelRGB16 : pixelRGB8);
        FileWriter file(fileName);
        writeHeader(file, fileName, width, height, channels, bytes);
        std::vector<uint8_t> row(size_t(width) * channels * bytes);
        // The planes follow one another in the file but pixels arrive interleaved, so each row is
        // fetched once for each channel.
        for (int c = 0; c < channels; c++)
            for (int y = height - 1; y >= 0; y--) {
                readPixelRow(pixels, colorChannel, alphaChannel, y, format, false, row.data(), row.size());
                for (int x = 0; x < width; x++) {
                    const uint8_t* value = &row[size_t(x * channels + c) * bytes]; // little-endian
                    // From the last byte to the first, which turns the value big-endian.
                    for (int i = bytes - 1; i >= 0; i--) file.putByte(value[i]);
                }
            }
        file.finish();
    });
}

ErrorCode SaveSGIFileRGBA32(const char* fileName, const IMGINFO* info, const uint32_t* packedPixels) {
    return catchImgErrors([&] {
        FileWriter file(fileName);
        writeHeader(file, fileName, info->width, info->height, 4, 1);
        // Red, green, blue and alpha in the order of the planes: 0xFF804020 puts 0x80 into the
        // first, then 0x40, 0x20 and 0xFF.
        for (int shift : {16, 8, 0, 24})
            for (int y = info->height - 1; y >= 0; y--)
                for (int x = 0; x < info->width; x++)
                    file.putByte(packedPixels[size_t(y) * info->width + x] >> shift & 255);
        file.finish();
    });
}
