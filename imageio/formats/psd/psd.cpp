// Photoshop documents, big-endian: header, colour table, image resources, layers, merged image.
//
//   0  "8BPS", version 1, 6 reserved bytes, channels, height, width, depth, colour mode
//  26  four blocks that begin with their length: colour table, resources, layers; then the merged image
#include "imageio/formats/psd/psd_document.h"

#include "imageio/codec/codecs.h"
#include "sdk/text/unicode.h"

#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <zlib.h>

namespace psd {

namespace {

// Packs four characters so that the tag equals what readBE32() returns for the same bytes:
// key("8BPS") is 0x38425053. The array type accepts only literals of exactly four characters.
constexpr uint32_t key(const char (&name)[5]) {
    return uint32_t(name[0]) << 24 | uint32_t(name[1]) << 16 | uint32_t(name[2]) << 8 | uint32_t(name[3]);
}
constexpr uint32_t signature = key("8BIM");
constexpr int64_t largestPlane = int64_t(1) << 31;
// The values are the numbers stored in the file, and their order matters: RowDecoder sets up zlib
// for everything from zipped on, and readMerged() refuses everything above packBits.
enum Compression { storedRaw, packBits, zipped, zippedDifferences }; // of a channel

// Takes L from 0 to 100 and signed a and b, goes through XYZ to linear RGB and then applies the
// sRGB curve. L = 100 with a = b = 0 makes fy = 1 and all three linear components about 1, which
// is white.
Pixel fromLab(float L, float a, float b) {
    float fy = (L + 16) * 0.00862069f, fx = fy + a * 0.002f, fz = fy - b * 0.005f;
    // Undoes the cube root of the Lab definition. Near black that definition is a straight line,
    // hence the second branch.
    auto cube = [](float f) { return f * f * f > 0.008856f ? f * f * f : (f - 0.137931f) * 0.12841916f; };
    float x = cube(fx) * 0.95047f, y = cube(fy), z = cube(fz) * 1.08883f;
    auto gamma = [](float v) {
        return toByte(v > 0.0031308f ? 1.055f * std::pow(v, 0.41666701f) - 0.055f : 12.92f * v);
    };
    return {gamma(3.24079f * x - 1.53715f * y - 0.498535f * z),
            gamma(-0.969256f * x + 1.875992f * y + 0.041556f * z),
            gamma(0.055648f * x - 0.204043f * y + 1.057311f * z), 255};
}

// The sides are stored in the order top, left, bottom, right. The cast to int32_t keeps the sign,
// since a layer may begin above or left of the image, and the 64-bit fields keep later sums and
// differences from overflowing.
Rect readRect(FileReader& file) {
    Rect rect;
    for (int64_t* side : {&rect.top, &rect.left, &rect.bottom, &rect.right}) *side = int32_t(file.readBE32());
    return rect;
}

// The end of a block that begins with its length, but never past the block around it.
int64_t readBlockEnd(FileReader& file, int64_t outerEnd) {
    // The length needs a statement of its own: tell() must be taken after these four bytes have
    // been read.
    int64_t length = file.readBE32();
    return std::min(file.tell() + length, outerEnd);
}

// The rows of a channel, one after another, as they are stored in their depth.
class RowDecoder {
public:
    // Keeps references to the file and the channel, so both must outlive the decoder.
    RowDecoder(FileReader& file, const Channel& channel, int bytes, size_t rowBytes)
        : file(file),
          channel(channel),
          bytes(bytes),
          rowBytes(rowBytes),
          position(channel.position),
          end(channel.position + channel.length) {
        if (channel.compression >= zipped && inflateInit(&zip) != Z_OK) throw ImgErrorCode::internal;
    }
    ~RowDecoder() {
        if (channel.compression >= zipped) inflateEnd(&zip);
    }

    // Rows must be asked for one after another from 0. Each call goes on where the last one
    // stopped in the stored data; the row number serves only to find the packed length of a row in
    // the table.
    void decode(int64_t row, uint8_t* out) {
        switch (channel.compression) {
        case storedRaw:
            readRaw(out);
            break;
        case packBits:
            readPacked(row, out);
            break;
        case zipped:
            inflateRow(out);
            break;
        case zippedDifferences:
            inflateRow(out);
            undoPrediction(out);
            break;
        default:
            throw ImgErrorCode::unsupported;
        }
    }

private:
    // Reads at most what is left of the channel and returns how much that was, so a short channel
    // is for the caller to judge. The seek is needed each time because readPacked() moves the file
    // to the row table in between.
    size_t fetch(uint8_t* out, int64_t wanted) {
        int64_t count = std::clamp<int64_t>(end - position, 0, wanted);
        file.seek(position);
        file.read(out, size_t(count));
        position += count;
        return size_t(count);
    }

    void readRaw(uint8_t* out) {
        if (fetch(out, int64_t(rowBytes)) < rowBytes) throw ImgErrorCode::read;
    }

    // PackBits: a control byte n from 0 up copies the next n + 1 bytes, a negative one repeats the
    // next byte 1 - n times, and -128 does nothing. FE AA 02 01 02 03 gives AA AA AA 01 02 03.
    void readPacked(int64_t row, uint8_t* out) {
        file.seek(channel.rowTable + 2 * row);
        input.resize(file.readBE16());
        input.resize(fetch(input.data(), int64_t(input.size())));
        size_t x = 0;
        for (size_t i = 0; i < input.size();) {
            int control = int8_t(input[i++]);
            if (control == -128) continue;
            // Count is what the run asks for and room what still fits in the row. Output is cut to
            // room, but the input advances by the whole count, so that the next control byte is
            // found where it belongs.
            size_t count = size_t(control < 0 ? 1 - control : control + 1),
                   room = std::min(count, rowBytes - x);
            if (control < 0) {
                if (i == input.size()) break;
                std::memset(out + x, input[i++], room);
            } else {
                std::memcpy(out + x, &input[i], std::min(room, input.size() - i));
                i += std::min(count, input.size() - i);
            }
            x += room;
        }
        // From x on, the buffer still holds the row above, because readChannel() reuses it. A row
        // whose packed data ends early is therefore filled up with zeros.
        std::memset(out + x, 0, rowBytes - x);
    }

    // All rows of a channel form one zlib stream. Input left over from one row stays in zip for
    // the next, and the buffer is refilled only when avail_in is 0, so next_in never points into a
    // buffer that is being resized.
    void inflateRow(uint8_t* out) {
        zip.next_out = out;
        zip.avail_out = uInt(rowBytes);
        while (zip.avail_out) {
            if (!zip.avail_in) {
                input.resize(16384);
                zip.avail_in = uInt(fetch(input.data(), int64_t(input.size())));
                zip.next_in = input.data();
            }
            int result = inflate(&zip, Z_PARTIAL_FLUSH);
            // The end of the stream is fine if it comes together with the last byte of the row.
            // With room left in the row, it is an error, as is running out of input, which makes
            // inflate() report that it cannot go on.
            if (result != Z_OK && zip.avail_out) throw ImgErrorCode::internal;
        }
    }

    // Each sample of one or two bytes is stored as its difference from the one before.
    void undoPrediction(uint8_t* row) const {
        // The first sample of a row is stored as it is, and sums wrap at 256: 10, 5, 255 becomes
        // 10, 15, 14.
        for (size_t i = 1; bytes == 1 && i < rowBytes; i++) row[i] += row[i - 1];
        for (size_t i = 2; bytes == 2 && i + 1 < rowBytes; i += 2) {
            // Two-byte samples are big-endian and must be added whole, so that the carry reaches
            // the high byte: 00 FF 00 01 becomes 00 FF 01 00.
            int sum = (row[i] << 8 | row[i + 1]) + (row[i - 2] << 8 | row[i - 1]);
            row[i] = uint8_t(sum >> 8);
            row[i + 1] = uint8_t(sum);
        }
    }

    FileReader& file;
    const Channel& channel;
    int bytes; // a sample; 0 for single bits
    size_t rowBytes;
    int64_t position, end;
    z_stream zip = {};
    std::vector<uint8_t> input;
};

// Reduces one sample of any depth to a byte. Single bits run from the highest down, so x = 10 is
// tested in byte 1 with mask 0x20. Of 16 bits only the high byte, which is stored first, is kept.
uint8_t sampleToByte(const uint8_t* row, int64_t x, int depth) {
    switch (depth) {
    case 1:
        return row[x / 8] & 0x80 >> x % 8 ? 0 : 255; // a set bit is ink
    case 16:
        return row[2 * x];
    case 32: {
        const uint8_t* p = row + 4 * x;
        return toByte(std::bit_cast<float>(uint32_t(p[0]) << 24 | p[1] << 16 | p[2] << 8 | p[3]));
    }
    default:
        return row[x];
    }
}

} // namespace

// The first call has no buffer and only yields the number of units; the second fills the string.
std::u16string fromUTF8(const char* text) {
    std::u16string units(size_t(utf8ToUtf16(text, nullptr, 0)), u'\0');
    utf8ToUtf16(text, units.data(), int(units.size()));
    return units;
}

// The readers must run in this order: each starts where the one before left the file, at the
// length of the next block. Without layers their section is passed over, and more kinds of
// document can be opened, since duotone and 32-bit files are refused only when layers are wanted.
Document::Document(const char* fileName, bool withLayers) : file(fileName) {
    static_cast<Header&>(*this) = readHeader(file);
    if (mode == multichannel || (withLayers && (mode == duotone || depth == 32)))
        throw ImgErrorCode::unsupported;
    readColorTable();
    readResources();
    if (withLayers)
        readLayerSection();
    else
        skipLayerSection();
    readMerged();
}

Header readHeader(FileReader& file) {
    // Compares as unsigned before narrowing to int, so that a huge value is refused instead of
    // turning negative.
    auto number = [](uint32_t value, uint32_t low, uint32_t high) {
        if (value < low || value > high) throw ImgErrorCode::format;
        return int(value);
    };
    file.require(26);
    if (file.readBE32() != key("8BPS")) throw ImgErrorCode::format;
    number(file.readBE16(), 1, 1);
    file.skip(6);
    Header header;
    header.channels = number(file.readBE16(), 1, 56);
    header.rect.bottom = number(file.readBE32(), 1, 30000);
    header.rect.right = number(file.readBE32(), 1, 30000);
    header.depth = file.readBE16();
    header.mode = number(file.readBE16(), 0, 9);
    if (int d = header.depth; d != 1 && d != 8 && d != 16 && d != 32) throw ImgErrorCode::format;
    if (header.mode == 5 || header.mode == 6) throw ImgErrorCode::format; // no modes have these numbers
    return header;
}

// Only indexed documents use this block as a palette. It is stored by component, 256 reds, then
// 256 greens, then 256 blues, which makes the 768 bytes.
void Document::readColorTable() {
    uint32_t length = file.readBE32();
    if (mode != indexed) return file.skip(length);
    if (length != 768) throw ImgErrorCode::format;
    colorTable.assign(256, {0, 0, 0, 255});
    for (uint8_t Pixel::*component : {&Pixel::r, &Pixel::g, &Pixel::b})
        for (Pixel& color : colorTable) color.*component = file.readByte();
}

void Document::readResources() {
    enum { namesOfAlphas = 1045, colorsOfDuotone = 1066 };
    uint32_t length = file.readBE32();
    file.require(length);
    const int64_t end = file.tell() + length;
    while (file.tell() < end - 4) {
        if (file.readBE32() != signature) throw ImgErrorCode::read;
        int id = file.readBE16();
        // The count byte has been read already, so an odd number of bytes must follow it: a count
        // of 0 skips 1, 3 skips 3 and 4 skips 5.
        file.skip(file.readByte() | 1); // a name whose length, the count included, is even
        uint32_t size = file.readBE32();
        // Data of odd size is followed by a padding byte that does not belong to it: with a size
        // of 5, dataEnd is 5 bytes on and next is 6. Seeking to next afterwards makes it
        // unimportant how much a reader consumed.
        const int64_t dataEnd = std::min(file.tell() + size, end),
                      next = std::min(file.tell() + size + size % 2, end);
        if (id == namesOfAlphas)
            while (file.tell() <= dataEnd - 4) alphaNames.push_back(readName(dataEnd));
        if (id == colorsOfDuotone) readDuotoneColors(dataEnd);
        file.seek(next);
    }
    file.seek(end);
}

// Fills the table that toRGB() looks grey values up in for duotone documents. L is scaled from a
// byte to 0..99 (255 * 25 >> 6 is 99), and a and b are stored with 128 as zero. Entries beyond the
// stored count stay black.
void Document::readDuotoneColors(int64_t end) {
    if (file.readBE16() != 1) throw ImgErrorCode::read;
    file.skip(10 * file.readBE16());
    int count = file.readBE16();
    colorTable.assign(256, {0, 0, 0, 255});
    for (int i = 0; i < std::min(count, 256) && file.tell() <= end - 3; i++) {
        int L = file.readByte(), a = file.readByte(), b = file.readByte();
        colorTable[size_t(i)] = fromLab(float(L * 25 >> 6), float(a - 128), float(b - 128));
    }
}

// A count and so many 16-bit characters, the last of which may be a terminator.
std::u16string Document::readName(int64_t end) {
    // The count is limited by the bytes of the block, two to a character, so a wrong one cannot
    // run far. Zeros at the end are dropped because names are later compared whole with the name
    // asked for.
    int64_t count = std::min<int64_t>(file.readBE32(), (end - file.tell()) / 2);
    std::u16string name;
    for (int64_t i = 0; i < count; i++) name += char16_t(file.readBE16());
    while (!name.empty() && !name.back()) name.pop_back();
    return name;
}

void Document::skipLayerSection() {
    const uint32_t length = file.readBE32();
    file.require(length);
    const int64_t end = file.tell() + length;
    // Six bytes are the length of the layer block and the layer count. A negative count says that
    // the first channel after the colours of the merged image is its transparency: 0xFFFD means
    // three layers and a transparent image.
    if (length >= 6 && file.readBE32()) mergedIsTransparent = int16_t(file.readBE16()) < 0;
    file.seek(end);
}

void Document::readLayerSection() {
    uint32_t length = file.readBE32();
    file.require(length);
    const int64_t end = file.tell() + length;
    if (length >= 4) readLayers(end);
    if (file.tell() <= end - 4) file.seek(readBlockEnd(file, end)); // the global mask
    while (end - file.tell() > 12 && file.readBE32() == signature) {
        uint32_t name = file.readBE32();
        // Documents of 16 or 32 bits can keep their layers in such a block. readLayers() reads the
        // size itself and moves past the block, so it has to be called before the size is taken
        // here.
        if (name == key("Lr16") || name == key("Lr32")) {
            readLayers(end);
            continue;
        }
        bool byFour = name == key("LMsk") || name == key("Layr") || name == key("Mt16") ||
                      name == key("Mtrn") || name == key("Alph");
        // Blocks are padded to a multiple of 4 or 2 that their size does not include: a size of 5
        // advances by 8 or 6.
        int64_t align = byFour ? 4 : 2, size = file.readBE32();
        file.seek(std::min(file.tell() + (size + align - 1) / align * align, end));
    }
    file.seek(end);
}

// All layer records come first, then the pixels of all channels in the same order, hence two
// passes. The list is cleared because a later block may bring the real layers. The sign of the
// count is dropped.
void Document::readLayers(int64_t sectionEnd) {
    int64_t size = file.readBE32();
    if (!size) return;
    const int64_t end = std::min(file.tell() + size, sectionEnd);
    const int64_t next = std::min(file.tell() + (size + 3) / 4 * 4, sectionEnd);
    int count = std::abs(int16_t(file.readBE16()));
    layers.clear();
    for (int i = 0; i < count; i++) layers.push_back(readLayerRecord(end));
    for (Layer& layer : layers)
        for (Channel& channel : layer.channels) locateChannel(layer, channel, end);
    file.seek(next);
}

Layer Document::readLayerRecord(int64_t end) {
    Layer layer;
    layer.rect = readRect(file);
    uint16_t channels = file.readBE16();
    // Checked before the loop: each channel takes six bytes, two for its id and four for its
    // length.
    file.require(uint64_t(channels) * 6);
    for (int i = 0; i < channels; i++) {
        Channel channel;
        // Ids from 0 are colours. Negative ones mark special planes such as the transparency and
        // the user mask, so the sign has to survive.
        channel.id = int16_t(file.readBE16());
        channel.length = file.readBE32();
        layer.channels.push_back(channel);
    }
    if (file.readBE32() != signature) throw ImgErrorCode::format;
    layer.blendKey.resize(4);
    file.read(layer.blendKey.data(), 4);
    layer.opacity = file.readByte();
    layer.clipped = file.readByte();
    layer.visible = !(file.readByte() & 2);
    file.skip(1);
    const int64_t extraEnd = readBlockEnd(file, end);
    readLayerExtras(layer, extraEnd);
    file.seek(extraEnd);
    return layer;
}

// The extras are the mask, the blending ranges, a short name and then tagged blocks, each of them
// bounded by end. readLayerRecord() seeks to the end afterwards, so stopping early is harmless to
// the next record.
void Document::readLayerExtras(Layer& layer, int64_t end) {
    if (file.tell() > end - 4) return;
    uint32_t maskSize = file.readBE32();
    const int64_t maskEnd = std::min(file.tell() + maskSize, end);
    if (maskSize == 20 || maskSize == 36) {
        layer.mask = std::make_unique<LayerMask>();
        layer.mask->area = readRect(file);
        layer.mask->outside = file.readByte();
        int flags = file.readByte();
        constexpr int maskDisabled = 2, maskInverted = 4;
        layer.mask->disabled = flags & maskDisabled;
        layer.mask->inverted = flags & maskInverted;
    }
    file.seek(maskEnd);
    if (file.tell() <= end - 4) file.seek(readBlockEnd(file, end)); // blending ranges
    if (file.tell() < end) {
        // Count, name and padding fill a multiple of 4: counts of 0 and 3 skip 3 more bytes, a
        // count of 4 skips 7.
        int shortName = file.readByte() / 4 * 4 + 3; // its count takes part in the padding
        file.seek(std::min(file.tell() + shortName, end));
    }

    while (end - file.tell() > 12 && file.readBE32() == signature) {
        uint32_t name = file.readBE32(), size = file.readBE32();
        const int64_t blockEnd = std::min(file.tell() + size, end);
        if (name == key("luni") && size >= 4) layer.name = readName(blockEnd);
        // The fill opacity is folded into the layer's opacity: 128 and 128 give 128 * 128 / 255 =
        // 64.
        if (name == key("iOpa") && size >= 1) layer.opacity = uint8_t(layer.opacity * file.readByte() / 255);
        if (name == key("lsct") && size >= 4) {
            enum : uint32_t { openFolder = 1, closedFolder, folderEnd };
            const uint32_t type = file.readBE32();
            if (type == openFolder || type == closedFolder) layer.section = Layer::group;
            if (type == folderEnd) layer.section = Layer::groupEnd;
            // With 12 bytes the block also holds a signature and a blend key for the group, which
            // replaces the one in the layer record.
            if (size == 12) {
                if (file.readBE32() != signature) throw ImgErrorCode::format;
                file.read(layer.blendKey.data(), 4);
            }
        }
        file.seek(blockEnd);
    }
}

// Finds the stored pixels of a layer's channel and passes over them. The length counts the compression field.
void Document::locateChannel(Layer& layer, Channel& channel, int64_t end) {
    const int64_t next = std::min(file.tell() + channel.length, end);
    if (channel.id >= transparency)
        channel.area = layer.rect;
    else if (channel.id == userMask && layer.mask)
        channel.area = layer.mask->area;
    // From here on, length means the bytes of pixel data alone. With 102 stored bytes, PackBits
    // and 10 rows, 2 go to the compression field and 20 to the row table, leaving 80. A channel
    // too short for the field keeps 0.
    channel.length = 0;
    if (next - file.tell() >= 2) {
        channel.compression = file.readBE16();
        channel.rowTable = channel.position = file.tell();
        if (channel.compression == packBits)
            channel.position = std::min(channel.position + 2 * channel.area.height(), next);
        channel.length = next - channel.position;
    }
    file.seek(next);
}

void Document::readMerged() {
    if (channels < colorCount() || (depth == 1 && mode != bitmap)) throw ImgErrorCode::format;
    int compression = file.readBE16();
    if (compression > packBits) throw ImgErrorCode::unsupported;
    const int64_t height = rect.height();
    const int64_t rowBytes = mode == bitmap ? (rect.width() + 7) / 8 : rect.width() * depth / 8;
    // One compression field serves all channels. With PackBits the row tables of all channels come
    // first, then the data of all, so table and position advance separately while the loop reads
    // only the tables.
    int64_t table = file.tell(), position = table + (compression ? 2 * height * channels : 0);
    for (int i = 0; i < channels; i++) {
        int64_t length = rowBytes * height;
        if (compression) {
            length = 0;
            for (int64_t y = 0; y < height; y++) length += file.readBE16();
        }
        if (rowBytes * height > length * 64)
            throw ImgErrorCode::read; // PackBits makes 128 bytes of 2 at best
        merged.push_back({i < 3 ? i : int(transparency), rect, compression, table, position, length});
        table += 2 * height;
        position += length;
    }
    // Unlike a layer's channel, a merged image that goes beyond the file is refused outright.
    if (position > file.size()) throw ImgErrorCode::read;
}

// Returns one byte per sample for the part of the channel inside clip, row by row. The result has
// its full size from the start, so whatever cannot be decoded stays 0; it is empty only if nothing
// of the channel lies inside.
std::vector<uint8_t> Document::readChannel(const Channel& channel, const Rect& clip) {
    const Rect& area = channel.area;
    const Rect part = area.cut(clip);
    std::vector<uint8_t> samples(size_t(part.width() * part.height()));
    if (part.empty()) return samples;

    const int bits = mode == bitmap ? 1 : depth;
    const int64_t rowBytes = (area.width() * bits + 7) / 8;
    // What one stored byte can become at most, so that a few bytes cannot ask for a giant plane.
    const int64_t growth = channel.compression == storedRaw ? 1 : channel.compression == packBits ? 64 : 1032;
    // Dividing keeps the size test from overflowing. The height cannot be 0 here because part is
    // not empty.
    if (rowBytes > largestPlane / area.height() || rowBytes > channel.length * growth) return samples;

    std::vector<uint8_t> row(size_t(rowBytes), 0);
    try {
        RowDecoder decoder(file, channel, bits / 8, row.size());
        // Starts at the top of the channel, not of the part, since rows can only be decoded in
        // sequence. A layer that begins 5 rows above the image has those 5 decoded and dropped.
        for (int64_t y = area.top; y < part.bottom; y++) {
            decoder.decode(y - area.top, row.data());
            if (y < part.top) continue;
            uint8_t* out = &samples[part.index(part.left, y)];
            for (int64_t x = part.left; x < part.right; x++)
                *out++ = sampleToByte(row.data(), x - area.left, bits);
        }
    } catch (ImgErrorCode) {
        // The rows so far are worth showing.
    }
    return samples;
}

// Also the index in merged of the first channel after the colours, which is how the transparency
// and the named alphas are found.
int Document::colorCount() const { return mode == cmyk ? 4 : mode == rgb || mode == lab ? 3 : 1; }

// Expects colorCount() components and returns an opaque pixel; callers set the alpha. CMYK is
// stored inverted, 255 being no ink, so each colour is just multiplied by black: 128 with black
// 128 gives 64. A duotone document without a table is shown in greys.
Pixel Document::toRGB(const uint8_t* c) const {
    switch (mode) {
    case rgb:
        return {c[0], c[1], c[2], 255};
    case cmyk:
        return {uint8_t(c[0] * c[3] / 255), uint8_t(c[1] * c[3] / 255), uint8_t(c[2] * c[3] / 255), 255};
    case lab:
        return fromLab(c[0] * 0.39215687f, float(c[1] - 128), float(c[2] - 128));
    case indexed:
    case duotone:
        if (!colorTable.empty()) return colorTable[c[0]];
        [[fallthrough]];
    default:
        return {c[0], c[0], c[0], 255};
    }
}

} // namespace psd

namespace {

void fillInfo(IMGINFO* info, const psd::Rect& rect) {
    if (!info) return;
    info->width = int(rect.width());
    info->height = int(rect.height());
    info->bitsPerPixel = 32;
    info->channels = info->bytesPerPixel = 4;
    info->alphaKind = KUtils::AlphaKind::straight;
}

} // namespace

// Reads no further than the header, so it also succeeds for documents that loadPSDFile() refuses,
// such as multichannel ones.
ErrorCode loadPSDHeader(const char* fileName, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName);
        fillInfo(info, psd::readHeader(file).rect);
    });
}

ErrorCode loadPSDFile(const char* fileName, const char* layerName, const char* alphaName, ImgBuffer* buffer,
                      IMGINFO* info) {
    return catchImgErrors([&] {
        const std::string layer = layerName ? layerName : "", alpha = alphaName ? alphaName : "";
        // Layers are read only for a name other than "Composite"; the merged image needs none of
        // them.
        psd::Document document(fileName, !layer.empty() && layer != "Composite");
        psd::Canvas canvas = psd::compose(document, layer.c_str(), alpha.c_str());
        const int width = int(canvas.rect.width()), height = int(canvas.rect.height());
        allocateImage(buffer, width, height);
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++) {
                const psd::Pixel& p = canvas.at(x, y);
                buffer->setPixel(x, y, KUtils::AColor(p.r, p.g, p.b, p.a) * 0.003921569f);
            }
        // Filled last, so a load that fails before this leaves info untouched.
        fillInfo(info, canvas.rect);
    });
}
