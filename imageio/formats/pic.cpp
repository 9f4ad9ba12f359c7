// Softimage PIC, big-endian: a header, a list of channel packets, then the rows from the top, each as one
// piece of data a packet.
//
//   0  magic, version (float), comment (80 bytes)
//  88  "PICT", width, height, pixel aspect (float), fields, 0
// 104  packets: 1 when another follows, bits a channel, encoding, mask of its channels
#include "imageio/codec/codec_io.h"
#include "imageio/codec/codecs.h"
#include "imageio/codec/run_length.h"
#include "imageio/region/pixel_formats.h"

#include <cstring>
#include <vector>

namespace {

constexpr uint32_t magic = 0x5380F634;
// The array is written whole; the zeros after the text keep "PICT" at offset 88.
constexpr char comment[80] = "File written by brellib/Kelo 1.5";
// The values are those stored in the packet list, so their order must not change.
enum Encoding { plain, pureRuns, mixedRuns };

// Where each channel of a packet stands in a packed pixel.
struct Channels {
    // Only the first count shifts are set. Their order is the order of the channel bytes in the
    // file.
    int count = 0, shifts[4];

    Channels(std::initializer_list<int> list) {
        for (int shift : list) shifts[count++] = shift;
    }
    // The mask is read from its top bit down: 0xE0 gives the shifts 16, 8, 0 and 0x10 gives 24.
    // The lower four bits have no channel, and readHeader refuses them.
    static Channels ofMask(int mask) {
        Channels channels = {};
        const int shifts[4] = {16, 8, 0, 24}; // red, green, blue, alpha
        for (int i = 0; i < 4; i++)
            if (mask & 0x80 >> i) channels.shifts[channels.count++] = shifts[i];
        return channels;
    }
};

struct Packet {
    int encoding;
    Channels channels;
};

std::vector<Packet> readHeader(FileReader& file, IMGINFO& info) {
    if (file.readBE32() != magic) throw ImgErrorCode::format;
    // Passes over the version and the comment, 4 + 80 bytes.
    file.skip(84);
    char kind[4];
    file.read(kind, 4);
    if (std::memcmp(kind, "PICT", 4)) throw ImgErrorCode::format;
    info.width = file.readBE16();
    info.height = file.readBE16();
    // Passes over the aspect, the fields and the padding, 4 + 2 + 2 bytes, up to the packets at
    // 104.
    file.skip(8);

    std::vector<Packet> packets;
    int channels = 0;
    for (bool more = true; more;) {
        more = file.readByte();
        // The declarators are evaluated from left to right, so the bytes are taken in file order.
        int bits = file.readByte(), encoding = file.readByte(), mask = file.readByte();
        // Encodings from 3 to 15 pass here and are refused only by readPacketRow, so the header of
        // such a file can still be read.
        if (encoding > 15 || bits != 8 || mask & 0x0F) throw ImgErrorCode::unsupported;
        packets.push_back({encoding, Channels::ofMask(mask)});
        // The masks are united, so a channel named by two packets counts once.
        channels |= mask;
    }
    info.channels = info.bytesPerPixel = Channels::ofMask(channels).count;
    info.bitsPerPixel = 8 * info.channels;
    info.alphaKind = KUtils::AlphaKind::multiplied;
    return packets;
}

uint32_t readPixel(FileReader& file, const Channels& channels) {
    // Channels outside the packet stay 0, so packets can be merged with OR: colours 0x00123456 and
    // alpha 0xFF000000 give 0xFF123456.
    uint32_t pixel = 0;
    for (int i = 0; i < channels.count; i++) pixel |= uint32_t(file.readByte()) << channels.shifts[i];
    return pixel;
}

void readPacketRow(FileReader& file, const Packet& packet, std::vector<uint32_t>& row) {
    size_t x = 0;
    // Claims the next count pixels and returns the first. As x never passes the end of the row,
    // the subtraction cannot wrap, and a piece that is too long is refused before it is written.
    auto take = [&](size_t count) {
        if (count > row.size() - x) throw ImgErrorCode::read;
        x += count;
        return &row[x - count];
    };
    auto readRaw = [&](size_t count) {
        for (uint32_t *pixel = take(count), *end = pixel + count; pixel < end; pixel++)
            *pixel |= readPixel(file, packet.channels);
    };
    auto readRun = [&](size_t count) {
        uint32_t value = readPixel(file, packet.channels);
        for (uint32_t *pixel = take(count), *end = pixel + count; pixel < end; pixel++) *pixel |= value;
    };
    // The row must come in cleared or holding only other channels, because pixels are merged into
    // it.
    if (packet.encoding > mixedRuns) throw ImgErrorCode::unsupported;
    if (packet.encoding == plain) return readRaw(row.size());
    while (x < row.size()) {
        int count = file.readByte();
        // A run of length 0 claims no pixels, but its bytes are consumed, so the loop still moves
        // on in the file.
        if (packet.encoding == pureRuns)
            readRun(size_t(count));
        else if (count < 128)
            readRaw(size_t(count) + 1);
        else
            readRun(count == 128 ? file.readBE16() : size_t(count) - 127);
    }
}

// The least that an image of this size takes in the file.
uint64_t leastSize(const IMGINFO& info, const std::vector<Packet>& packets) {
    uint64_t rowBytes = 0;
    for (const Packet& packet : packets) {
        uint64_t pixel = uint64_t(packet.channels.count), width = uint64_t(info.width);
        // An encoded row takes at least one count byte and one pixel. With plain colours and
        // encoded alpha, a row of 640 pixels needs at least 640 * 3 + 2 = 1922 bytes.
        rowBytes += packet.encoding == plain ? width * pixel : width ? 1 + pixel : 0;
    }
    return rowBytes * uint64_t(info.height);
}

void writeMixedRow(FileWriter& file, const uint32_t* row, int width, const Channels& channels) {
    // Pixels are compared only in the channels of this packet, so changing alpha does not break up
    // a run of equal colour.
    uint32_t mask = 0;
    for (int i = 0; i < channels.count; i++) mask |= 255u << channels.shifts[i];
    auto writePixel = [&](int x) {
        for (int i = 0; i < channels.count; i++) file.putByte(row[x] >> channels.shifts[i] & 255);
    };
    splitRuns(
        width, 0xFFFF, [&](int a, int b) { return !((row[a] ^ row[b]) & mask); },
        [&](int start, int length) {
            // A run of 2 is written as 129 and one of 128 as 255. A single pixel must not come
            // here, as 1 + 127 is the mark of the long form.
            file.putByte(length <= 128 ? length + 127 : 128);
            if (length > 128) file.writeBE16(uint16_t(length));
            writePixel(start);
        },
        [&](int start, int length) {
            // Raw pieces must have 1 to 128 pixels, or the byte would read back as a run.
            file.putByte(length - 1);
            for (int x = start; x < start + length; x++) writePixel(x);
        });
}

// getRow(y) gives packed pixels whose colours stand at these shifts, and alpha at 24.
template<class GetRow>
void writePIC(const char* fileName, int width, int height, const Channels& colors, GetRow&& getRow) {
    // Both sizes are stored in 16 bits. The check precedes opening the file, so a refused image
    // does not touch it.
    if (width > 0xFFFF || height > 0xFFFF) throw ImgErrorCode::unsupported;
    FileWriter file(fileName);
    file.writeBE32(magic);
    file.writeBE32(0);
    file.write(comment, sizeof comment);
    file.write("PICT", 4);
    file.writeBE16(uint16_t(width));
    file.writeBE16(uint16_t(height));
    file.writeBE32(0x3F800000); // 1.0
    file.writeBE32(3u << 16);   // both fields
    // Two packets: colours, followed by another, and alpha, the last. Each row below must be
    // written in this same order.
    const uint8_t packets[] = {1, 8, mixedRuns, 0xE0, 0, 8, mixedRuns, 0x10};
    file.write(packets, sizeof packets);
    for (int y = 0; y < height; y++) {
        const uint32_t* row = getRow(y);
        writeMixedRow(file, row, width, colors);
        writeMixedRow(file, row, width, {24});
    }
    file.finish();
}

} // namespace

ErrorCode LoadPICHeader(const char* fileName, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName);
        readHeader(file, *info);
    });
}

ErrorCode LoadPICFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    // The header goes into a local copy, since info may be null while the size and packets are
    // still needed.
    IMGINFO own = {};
    bool allocated = false;
    ErrorCode error = catchImgErrors([&] {
        FileReader file(fileName);
        std::vector<Packet> packets = readHeader(file, own);
        file.require(leastSize(own, packets));
        allocateImage(buffer, own.width, own.height);
        allocated = true;
        std::vector<uint32_t> row(own.width);
        for (int y = 0; y < own.height; y++) {
            // readPacketRow merges with OR, so the previous row would show through without this.
            std::fill(row.begin(), row.end(), 0);
            for (const Packet& packet : packets) readPacketRow(file, packet, row);
            for (int x = 0; x < own.width; x++) buffer->setPixelPacked(x, y, row[size_t(x)]);
        }
    });
    if (info) *info = own;
    // Only a buffer allocated by this call is released. If the header or the allocation failed,
    // the flag is still false and the buffer is left alone.
    if (error.error() && allocated) buffer->freeData();
    return error;
}

ErrorCode SavePICFile(const char* fileName, PixelBufferInterface* pixels, int colorChannel,
                      int alphaChannel) {
    return catchImgErrors([&] {
        std::vector<uint32_t> row(pixels->getWidth());
        // The row holds bytes in the order red, green, blue, alpha, so on a little-endian machine
        // red is the lowest byte of the word. SavePICFileRGBA32 has red at 16 instead.
        writePIC(fileName, pixels->getWidth(), pixels->getHeight(), {0, 8, 16}, [&](int y) {
            readPixelRow(pixels, colorChannel, alphaChannel, y, pixelRGBA8, false, row.data(),
                         row.size() * 4);
            return row.data();
        });
    });
}

ErrorCode SavePICFileRGBA32(const char* fileName, const IMGINFO* info, const uint32_t* packedPixels) {
    return catchImgErrors([&] {
        writePIC(fileName, info->width, info->height, {16, 8, 0},
                 [&](int y) { return packedPixels + size_t(y) * info->width; });
    });
}
