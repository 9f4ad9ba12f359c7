// DirectDraw surfaces: the first image of the file, plain with bit masks, as 16- or 32-bit components, or in
// compressed blocks of 4 x 4 pixels. All numbers are little-endian.
//
//   0  "DDS ", header size 124, flags, height, width, 14 words that do not matter here
//  76  size of the pixel format 32, its flags, four-character code, bits a pixel, masks of red, green, blue,
//  alpha
// 128  the pixels, top row first
#include "imageio/codec/codec_io.h"
#include "imageio/codec/codecs.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <utility>

using KUtils::AColor;
using KUtils::Color;

namespace {

// Puts the first letter in the lowest byte, so the result equals the four characters read as one
// little-endian number.
constexpr uint32_t fourCC(const char (&name)[5]) {
    return uint32_t(name[0]) | uint32_t(name[1]) << 8 | uint32_t(name[2]) << 16 | uint32_t(name[3]) << 24;
}

enum FormatFlags : uint32_t {
    alphaPixels = 0x1,
    alphaOnly = 0x2,
    hasCode = 0x4,
    rgb = 0x40,
    luminance = 0x20000
};

// Codes for red, green, blue and alpha one after the other.
enum ComponentCode : uint32_t { integers = 36, halves = 113, floats = 116 };

struct DDSHeader {
    uint32_t width, height, flags, code, bits, red, green, blue, alpha;
    // True if at least one of the given flags is set. As a bool it counts as 0 or 1 in the sum of
    // fillInfo.
    bool has(uint32_t anyOf) const { return flags & anyOf; }
};

// Takes exactly 128 bytes, so the file stands at the first pixel afterwards and the readers need
// no seek.
DDSHeader readHeader(FileReader& file) {
    file.require(128);
    uint32_t magic = file.readLE32(), size = file.readLE32();
    // A header size that repeats the magic number is accepted too.
    if (magic != fourCC("DDS ") || (size != 124 && size != magic)) throw ImgErrorCode::format;
    DDSHeader header;
    file.skip(4);
    header.height = file.readLE32();
    header.width = file.readLE32();
    file.skip(56);
    if (file.readLE32() != 32) throw ImgErrorCode::format;
    // The order of this list is the order in the file.
    for (uint32_t* field :
         {&header.flags, &header.code, &header.bits, &header.red, &header.green, &header.blue, &header.alpha})
        *field = file.readLE32();
    file.skip(20);
    return header;
}

void fillInfo(IMGINFO* info, const DDSHeader& header) {
    if (!info) return;
    // For example 1 + 3 for colour with alpha and 1 + 1 for luminance with alpha. The code counts
    // only when this sum is zero, just as readPixels tries the masks before the component codes.
    int channels = header.has(alphaPixels | alphaOnly) + 3 * header.has(rgb) + header.has(luminance);
    const uint32_t code = channels ? 0 : header.code;
    const int componentBits = code == floats ? 32 : code == halves || code == integers ? 16 : 0;
    info->width = int(header.width);
    info->height = int(header.height);
    info->bitsPerPixel = componentBits ? 4 * componentBits : int(header.bits);
    // At least 1, so the division below is defined even when no flag is set.
    info->channels = componentBits ? 4 : std::clamp(channels, 1, 4);
    info->bytesPerPixel = info->bitsPerPixel / info->channels;
    info->alphaKind = KUtils::AlphaKind::straight; // also of the premultiplied codes: readBlocks divides them
}

// Passed by value, but the copies share one file position and one buffer. The file and header it
// refers to must outlive it.
struct Image {
    FileReader& file;
    const DDSHeader& header;
    ImgBuffer* buffer;

    // Checks that the file holds so many units, before memory is taken for them.
    void allocate(uint64_t units, uint64_t unitBytes) {
        if (header.width > INT32_MAX || header.height > INT32_MAX) throw ImgErrorCode::internal;
        // Dividing the bytes left avoids a product that could wrap: a false size in the header
        // cannot slip past the check that way.
        if (units > uint64_t(file.remaining()) / unitBytes) throw file.atEnd;
        buffer->setSize(int(header.width), int(header.height));
        if (!buffer->allocate()) throw ImgErrorCode::internal;
    }

    // Calls readPixel once for each pixel in file order. It must consume pixelBytes bytes each
    // time, or the length check and the later pixels no longer fit.
    template<class ReadPixel> void readPixels(uint64_t pixelBytes, ReadPixel&& readPixel) {
        allocate(uint64_t(header.width) * header.height, pixelBytes);
        for (uint32_t y = 0; y < header.height; y++)
            for (uint32_t x = 0; x < header.width; x++) buffer->setPixel(int(x), int(y), readPixel());
    }
};

void readMasked(Image image) {
    // A copy, because the swap below must not change the caller's header.
    DDSHeader header = image.header;
    // Files of 10 bits a colour name red and blue the wrong way round.
    if (header.bits == 32 && header.alpha == 0xC0000000 && header.green == 0x000FFC00)
        std::swap(header.red, header.blue);
    uint32_t bytes = header.bits / 8;
    // Leaves 8, 16, 24 and 32 bits; a bit count of zero is refused here as well.
    if (header.bits % 8 || bytes < 1 || bytes > 4) throw ImgErrorCode::unsupported;
    image.readPixels(bytes, [&] {
        uint32_t value = 0;
        for (uint32_t i = 0; i < bytes; i++) value |= uint32_t(image.file.readByte()) << 8 * i;
        auto component = [&](uint32_t mask, float missing) {
            // Needs no shift, as value and mask carry the same one: mask 0xF800 with 0x7800 set
            // gives 15 / 31. It divides in double because a 32-bit mask has more digits than a
            // float holds. Without a mask, colours become 0 and alpha 1.
            return mask ? float(double(value & mask) / mask) : missing;
        };
        AColor pixel(0, 0, 0, header.has(alphaPixels | alphaOnly) ? component(header.alpha, 1) : 1);
        // Luminance comes from the red mask. With alpha alone the colour stays black.
        if (header.has(luminance))
            pixel.color = Color(component(header.red, 0));
        else if (header.has(rgb))
            pixel.color = {component(header.red, 0), component(header.green, 0), component(header.blue, 0)};
        return pixel;
    });
}

// Widens the exponent from bias 15 to 127, hence 112, and the mantissa from 10 to 23 bits. 0x3C00
// has exponent 15, which becomes 127, the float 1.0. Exponent 31 maps to 255, so infinity and NaN
// survive.
float halfToFloat(uint16_t half) {
    uint32_t sign = uint32_t(half & 0x8000) << 16, exponent = half >> 10 & 31, mantissa = half & 0x3FF;
    if (!exponent) return std::bit_cast<float>(sign); // too small for these textures to matter
    uint32_t wide = exponent == 31 ? 255 : exponent + 112;
    return std::bit_cast<float>(sign | wide << 23 | mantissa << 13);
}

void readComponents(Image image) {
    FileReader& file = image.file;
    auto read = [&](uint64_t pixelBytes, auto&& next) {
        image.readPixels(pixelBytes, [&] {
            float c[4];
            // Filled in a loop to fix the order red, green, blue, alpha; calls to next among the
            // arguments of one function could run in any order.
            for (float& value : c) value = next();
            return AColor(c[0], c[1], c[2], c[3]);
        });
    };
    switch (image.header.code) {
    case integers:
        return read(8, [&] { return file.readLE16() / 65535.0f; });
    case halves:
        return read(8, [&] { return halfToFloat(file.readLE16()); });
    case floats:
        return read(16, [&] { return std::bit_cast<float>(file.readLE32()); });
    default:
        throw ImgErrorCode::unsupported;
    }
}

using Block = std::array<AColor, 16>;

// Red has the top 5 bits, green the middle 6, blue the lowest 5: 0xF800 is pure red.
Color unpack565(uint16_t c) { return {(c >> 11) / 31.0f, (c >> 5 & 63) / 63.0f, (c & 31) / 31.0f}; }

// Decodes the 8 bytes of colour that each kind of block has: two end colours, then 16 indices of 2
// bits, the first pixel in the lowest.
void readColors(FileReader& file, Block& block, bool mayBeTransparent) {
    uint16_t c0 = file.readLE16(), c1 = file.readLE16();
    uint32_t indices = file.readLE32();
    Color a = unpack565(c0), b = unpack565(c1);
    AColor palette[4] = {AColor(a), AColor(b)};
    // The order of the two raw numbers chooses the palette. 0xF800 before 0x001F is descending, so
    // entry 2 is two thirds red and one third blue. Otherwise, in blocks that may be transparent,
    // entry 2 is the mean and entry 3 keeps its default value.
    if (c1 < c0 || !mayBeTransparent) {
        palette[2] = AColor((a * 2 + b) / 3);
        palette[3] = AColor((a + b * 2) / 3);
    } else
        palette[2] = AColor((a + b) / 2);
    for (AColor& pixel : block) {
        pixel = palette[indices & 3];
        indices >>= 2;
    }
}

// Eight bytes with 4 bits a pixel, the first of each pair in the low half: 0xF0 gives 0, then 1.
std::array<float, 16> readExplicitAlpha(FileReader& file) {
    std::array<float, 16> alpha;
    for (size_t i = 0; i < 16; i += 2) {
        int two = file.readByte();
        alpha[i] = (two & 15) / 15.0f;
        alpha[i + 1] = (two >> 4) / 15.0f;
    }
    return alpha;
}

std::array<float, 16> readInterpolatedAlpha(FileReader& file) {
    float a0 = file.readByte() / 255.0f, a1 = file.readByte() / 255.0f;
    // Entries 6 and 7 start as 0 and 1 for the short palette. With 7 steps the loop overwrites
    // both; with 5 it stops at entry 5.
    float palette[8] = {a0, a1, 0, 0, 0, 0, 0, 1};
    int steps = a1 < a0 ? 7 : 5;
    // With a0 = 1, a1 = 0 and 7 steps, entry 2 is 6 / 7 and entry 7 is 1 / 7.
    for (int i = 1; i < steps; i++) palette[i + 1] = ((steps - i) * a0 + i * a1) / steps;
    uint64_t indices = 0;
    // Sixteen indices of 3 bits fill these 48 bits, the first pixel lowest.
    for (int i = 0; i < 6; i++) indices |= uint64_t(file.readByte()) << 8 * i;
    std::array<float, 16> alpha;
    for (float& value : alpha) {
        value = palette[indices & 7];
        indices >>= 3;
    }
    return alpha;
}

// version: the digit of the code, "DXT1" to "DXT5"
void readBlocks(Image image, int version) {
    const uint32_t width = image.header.width, height = image.header.height;
    // Rounds up, as a partly used block is stored whole: 5 pixels need (5 + 3) / 4 = 2 blocks.
    uint64_t columns = (uint64_t(width) + 3) / 4, rows = (uint64_t(height) + 3) / 4;
    image.allocate(columns * rows, version == 1 ? 8 : 16);
    // allocate has refused sizes above INT32_MAX, so adding 4 cannot wrap round.
    for (uint32_t y0 = 0; y0 < height; y0 += 4)
        for (uint32_t x0 = 0; x0 < width; x0 += 4) {
            Block block;
            if (version == 1)
                readColors(image.file, block, true);
            else {
                // The alpha half comes first in the file, so it must be read before the colours.
                // Versions 2 and 3 store it directly, 4 and 5 interpolate it.
                auto alpha = version < 4 ? readExplicitAlpha(image.file) : readInterpolatedAlpha(image.file);
                readColors(image.file, block, false);
                bool premultiplied = version % 2 == 0;
                for (size_t i = 0; i < 16; i++) {
                    block[i].alpha = alpha[i];
                    // Colours of versions 2 and 4 are stored multiplied by alpha. Dividing
                    // restores them; where alpha is close to zero they are left alone, since the
                    // quotient would be meaningless.
                    if (premultiplied && alpha[i] > 0.000001f)
                        block[i].color = Color(block[i].color.r / alpha[i], block[i].color.g / alpha[i],
                                               block[i].color.b / alpha[i]);
                }
            }
            // Blocks at the right and bottom edges reach past the image, and those pixels are
            // dropped.
            for (uint32_t i = 0; i < 16; i++)
                if (uint32_t x = x0 + i % 4, y = y0 + i / 4; x < width && y < height)
                    image.buffer->setPixel(int(x), int(y), block[i]);
        }
}

// The order decides: a block code wins over the flags, and masks win over component codes.
void readPixels(Image image) {
    const DDSHeader& header = image.header;
    if (!header.width || !header.height) return allocateImage(image.buffer, 0, 0);
    for (int version = 1; version <= 5; version++)
        if (header.code == fourCC("DXT0") + (uint32_t(version) << 24)) return readBlocks(image, version);
    if (header.has(alphaPixels | alphaOnly | rgb | luminance)) return readMasked(image);
    if (header.has(hasCode)) return readComponents(image);
    throw ImgErrorCode::unsupported;
}

} // namespace

ErrorCode LoadDDSHeader(const char* fileName, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName, ImgErrorCode::format);
        fillInfo(info, readHeader(file));
    });
}

ErrorCode LoadDDSFile(const char* fileName, ImgBuffer* buffer, IMGINFO* info) {
    return catchImgErrors([&] {
        FileReader file(fileName, ImgErrorCode::format);
        DDSHeader header = readHeader(file);
        // Done before the pixels are read, so info is filled in even if they turn out to be cut
        // short or of an unsupported kind.
        fillInfo(info, header);
        readPixels({file, header, buffer});
    });
}
