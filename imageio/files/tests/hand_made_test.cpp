// Files of a few bytes: what the formats allow and other programs seldom write, and what no file should hold.

#include "imageio/codec/codecs.h"
#include "imageio/codec/writer_settings.h"
#include "imageio/files/tests/byte_builder.h"
#include "imageio/files/tests/file_test.h"

namespace {

using Words = std::vector<uint32_t>;

// Builds small image files byte by byte and checks how each format's reader takes them. The
// builder functions put a header before the given data, and the table files pairs such bytes with
// the error code expected and, for code 0, the width and pixels. One test loads each entry whole,
// one loads each good entry cut at every shorter length, and one compares what the headers of some
// entries report. The last test goes the other way: it saves one-row images and compares the
// packed bytes at the end of the file, changing the global imageWriterSettings while it runs.
struct HandMade {
    // The extension picks the reader in load(), and HeadersTellTheLayout looks entries up by this
    // name, taking the first match.
    const char* name;
    Bytes bytes;
    // 0 when the file must load, otherwise the exact error code; then width and pixels stay unset.
    int code;
    // Compared only when pixels is not empty, so flat.bmp and thin.bmp state no width.
    int width = 0;
    Words pixels = {}; // 0xAARRGGBB
};

// The colour table, if any, is the first used * 4 bytes of data; used only fills in the count and
// moves the pixel offset past the table. With used 2 and a 40-byte header the pixels start at 14 +
// 40 + 8 = 62.
Bytes bmp(int width, int height, int bits, const Bytes& data, int used = 0, int headerSize = 40,
          int compression = 0) {
    // The header fields up to used take 36 bytes and the zeros fill the rest, so headerSize must
    // be at least 36.
    return text("BM") + zeros(8) + le32(uint32_t(14 + headerSize + used * 4)) + le32(uint32_t(headerSize)) +
           le32(uint32_t(width)) + le32(uint32_t(height)) + le16(1) + le16(uint32_t(bits)) +
           le32(uint32_t(compression)) + zeros(12) + le32(uint32_t(used)) + zeros(size_t(headerSize - 36)) +
           data;
}

// There is no image ID and no colour map, so data follows the 18-byte header at once; map.tga has
// both and therefore spells out its own header.
Bytes tga(int type, int width, int height, int bits, int descriptor, const Bytes& data) {
    return Bytes{0, 0, uint8_t(type)} + zeros(9) + le16(uint32_t(width)) + le16(uint32_t(height)) +
           Bytes{uint8_t(bits), uint8_t(descriptor)} + data;
}

// Data begins at byte 512. With storage 1 it opens with a table of row offsets and one of row
// lengths, four bytes per row and channel in each. For one row and one channel the runs then begin
// at 512 + 8 = 520, the offset runs.sgi gives.
Bytes sgi(int storage, int bytes, int width, int height, int channels, const Bytes& data) {
    return be16(474) + Bytes{uint8_t(storage), uint8_t(bytes)} + be16(3) + be16(uint32_t(width)) +
           be16(uint32_t(height)) + be16(uint32_t(channels)) + zeros(500) + data;
}

// Four-byte packets follow the 104-byte header: whether another packet comes, bits per channel,
// encoding, and a mask of channels. In pure.pic the first packet covers the colours (0xE0) and the
// second alpha (0x10).
Bytes pic(int width, int height, const Bytes& packetsAndData) {
    return be32(0x5380F634) + zeros(84) + text("PICT") + be16(uint32_t(width)) + be16(uint32_t(height)) +
           zeros(8) + packetsAndData;
}

// Four masks, for red, green, blue and alpha, bring the header to 128 bytes; any other count would
// shift the data. A null code leaves the format to flags, bits and masks.
Bytes dds(int width, int height, uint32_t flags, const char* code, int bits, const Words& masks,
          const Bytes& data) {
    // Four bytes are copied whatever they hold, so "\x24\0\0" supplies its three characters and
    // its terminating zero.
    Bytes file = text("DDS ") + le32(124) + zeros(4) + le32(uint32_t(height)) + le32(uint32_t(width)) +
                 zeros(56) + le32(32) + le32(flags) + (code ? Bytes(code, code + 4) : zeros(4)) +
                 le32(uint32_t(bits));
    for (uint32_t mask : masks) file += le32(mask);
    return file + zeros(20) + data;
}

// size is the resolution line, whose order and signs set how the pixels lie. The expected pixels
// follow the stored values in spite of EXPOSURE=2: 128 with exponent 128 is 128 / 256 = 0.5,
// expected as 0x80.
Bytes hdr(const char* size, const Bytes& data) {
    return text("#?RADIANCE\nEXPOSURE=2\n\n") + text(size) + text("\n") + data;
}

// In a BMP colour table index 1 must give 0xFF060504: the reserved 9 does not become alpha.
const Bytes colors2 = {1, 2, 3, 0, 4, 5, 6, 9}; // blue, green, red, reserved
const Words noMask = {0, 0, 0, 0};
// Multiplying grey by a sample up to 255 repeats it in three channels without a carry: 0x12 * grey
// is 0x121212.
constexpr uint32_t grey = 0x010101, opaque = 0xFF000000;

// halves.dds expects these clamped to red 0xFF, green 0 and blue 0xFF, with alpha 0x80.
const Bytes halves = le16(0x3C00) + le16(0xB800) + le16(0x7C00) + le16(0x3800); // 1, -0.5, infinity, 0.5

// Some values worked out: 16.tga holds 0x7C10, so red is 31, green 0 and blue 16, and 16 * 255 /
// 31 rounds to 132, 0x84. premultiplied.dds has alpha 5 of 15, 0x55, so its red of 5 / 31 is
// divided by a third and gives 0x7B. ramp.dds goes from 255 to 0 in sevenths: index 2 is 6 / 7,
// 0xDB, and index 7 is 1 / 7, 0x24. runs.hdr packs each channel apart: 136 means 8 equal bytes,
// 132 means 4, and 4 means four bytes as they stand.
const HandMade files[] = {
    // Rows from the bottom, or from the top where the height is negative; padded to 4 bytes.
    {"a.bmp", bmp(1, 2, 24, {1, 2, 3, 0, 4, 5, 6, 0}), 0, 1, {0xFF060504, 0xFF030201}},
    {"topdown.bmp", bmp(1, -2, 24, {1, 2, 3, 0, 4, 5, 6, 0}), 0, 1, {0xFF030201, 0xFF060504}},
    {"alpha.bmp", bmp(2, 1, 32, {1, 2, 3, 4, 5, 6, 7, 0}), 0, 2, {0x04030201, 0x00070605}},
    {"unused.bmp", bmp(1, 1, 32, {1, 2, 3, 0}), 0, 1, {0xFF030201}},
    {"1.bmp",
     bmp(10, 1, 1, colors2 + Bytes{0x50, 0x40, 0, 0}, 2),
     0,
     10,
     {0xFF030201, 0xFF060504, 0xFF030201, 0xFF060504, 0xFF030201, 0xFF030201, 0xFF030201, 0xFF030201,
      0xFF030201, 0xFF060504}},
    {"4.bmp", bmp(3, 1, 4, colors2 + Bytes{0x01, 0x10, 0, 0}, 2), 0, 3, {0xFF030201, 0xFF060504, 0xFF060504}},
    {"longheader.bmp", bmp(1, 1, 8, colors2 + Bytes{1, 0, 0, 0}, 2, 124), 0, 1, {0xFF060504}},
    {"300colors.bmp", bmp(1, 1, 8, colors2 + zeros(298 * 4) + Bytes{1, 0, 0, 0}, 300), 0, 1, {0xFF060504}},
    {"rle.bmp", bmp(1, 1, 8, colors2 + zeros(4), 2, 40, 1), 5},
    {"short.bmp", bmp(1, 2, 24, {1, 2, 3, 0, 4, 5, 6}), 2},
    {"giant.bmp", bmp(0x7FFFFFFF, 0x7FFFFFFF, 32, zeros(100)), 2},
    {"flat.bmp", bmp(0x7FFFFFFF, 0, 32, {}), 0},
    {"thin.bmp", bmp(0, 0x7FFFFFFF, 32, {}), 0},
    {"lowest.bmp", bmp(1, int(0x80000000), 32, {}), 3},
    {"16.bmp", bmp(1, 1, 16, zeros(4)), 5},

    {"bottom.tga",
     tga(3, 2, 2, 8, 0, {1, 2, 3, 4}),
     0,
     2,
     {opaque | 3 * grey, opaque | 4 * grey, opaque | grey, opaque | 2 * grey}},
    {"mirrored.tga",
     tga(3, 2, 2, 8, 0x10, {1, 2, 3, 4}),
     0,
     2,
     {opaque | 4 * grey, opaque | 3 * grey, opaque | 2 * grey, opaque | grey}},
    {"top.tga",
     tga(3, 2, 2, 8, 0x20, {1, 2, 3, 4}),
     0,
     2,
     {opaque | grey, opaque | 2 * grey, opaque | 3 * grey, opaque | 4 * grey}},
    {"runoverrows.tga",
     tga(11, 2, 2, 8, 0x20, {0x82, 1, 0x05, 2}),
     0,
     2,
     {opaque | grey, opaque | grey, opaque | grey, opaque | 2 * grey}},
    {"16.tga", tga(2, 1, 1, 16, 0, {0x10, 0x7C}), 0, 1, {0xFFFF0084}},
    {"16alpha.tga", tga(2, 2, 1, 16, 1, {0xE0, 0x83, 0xE0, 0x03}), 0, 2, {0xFF00FF00, 0x0000FF00}},
    {"unused.tga", tga(10, 2, 1, 32, 8, {0x81, 1, 2, 3, 0}), 0, 2, {0xFF030201, 0xFF030201}},
    {"empty.tga", tga(2, 1, 1, 32, 8, zeros(4)), 0, 1, {0}},
    {"black.tga", tga(2, 1, 1, 32, 0, zeros(4)), 0, 1, {opaque}},
    {"15.tga", tga(2, 1, 1, 15, 0, {0x1F, 0}), 0, 1, {0xFF0000FF}},
    {"greyalpha.tga", tga(3, 1, 1, 16, 8, {1, 2}), 0, 1, {0x02010101}},
    {"map.tga",
     Bytes{1, 1, 2, 0, 0, 2, 0, 24} + zeros(4) + le16(1) + le16(1) + Bytes{24, 0} + zeros(1 + 6) +
         Bytes{1, 2, 3},
     0,
     1,
     {0xFF030201}},
    {"mapped.tga", tga(1, 1, 1, 8, 0, {1}), 5},
    {"short.tga", tga(2, 2, 2, 24, 0, zeros(11)), 2},
    {"shortrun.tga", tga(10, 2, 2, 24, 0, {0x81, 1, 2, 3}), 2},
    {"deep.tga", tga(2, 1, 1, 255, 0, zeros(31)), 5},
    {"bitless.tga", tga(2, 32767, 32767, 0, 0, {}), 3},
    {"negative.tga", tga(2, 0x8001, 0x8001, 8, 0, zeros(100)), 3},

    {"grey.sgi",
     sgi(0, 1, 2, 2, 1, {1, 2, 3, 4}),
     0,
     2,
     {opaque | 3 * grey, opaque | 4 * grey, opaque | grey, opaque | 2 * grey}},
    {"greyalpha.sgi", sgi(0, 1, 1, 1, 2, {1, 9}), 0, 1, {0x09010101}},
    {"five.sgi", sgi(0, 1, 1, 1, 5, {1, 2, 3, 4, 5}), 0, 1, {0x04010203}},
    {"wide.sgi", sgi(0, 2, 1, 1, 1, {0x12, 0x34}), 0, 1, {opaque | 0x12 * grey}},
    {"runs.sgi",
     sgi(1, 1, 5, 1, 1, be32(520) + be32(9) + Bytes{0x82, 1, 2, 3, 9, 0}),
     0,
     5,
     {opaque | grey, opaque | 2 * grey, opaque | 9 * grey, opaque | 9 * grey, opaque | 9 * grey}},
    {"endless.sgi", // its run lacks the zero at the end
     sgi(1, 1, 3, 1, 1, be32(520) + be32(4) + Bytes{0x83, 1, 2, 3}),
     0,
     3,
     {opaque | grey, opaque | 2 * grey, opaque | 3 * grey}},
    {"cutrun.sgi",
     sgi(1, 1, 3, 1, 1, be32(520) + be32(9) + Bytes{0x81, 1, 0x7F, 3, 0}),
     0,
     3,
     {opaque | grey, opaque | 3 * grey, opaque | 3 * grey}},
    {"wideruns.sgi",
     sgi(1, 2, 3, 1, 1, be32(520) + be32(9) + be16(0x81) + be16(0x1234) + be16(2) + be16(0x5678) + be16(0)),
     0,
     3,
     {opaque | 0x12 * grey, opaque | 0x56 * grey, opaque | 0x56 * grey}},
    {"nowhere.sgi", sgi(1, 1, 5, 1, 1, be32(0xFFFFFFFF) + be32(9)), 2},
    {"table.sgi", sgi(1, 1, 32767, 32767, 65535, zeros(100)), 2},
    {"none.sgi", sgi(0, 1, 1, 1, 0, zeros(9)), 3},
    {"bytes.sgi", sgi(0, 3, 1, 1, 1, zeros(9)), 3},

    {"plain.pic", pic(2, 1, {0, 8, 0, 0xE0, 1, 2, 3, 4, 5, 6}), 0, 2, {0x010203, 0x040506}},
    {"pure.pic",
     pic(3, 1, {1, 8, 1, 0xE0, 0, 8, 0, 0x10, 2, 1, 2, 3, 1, 4, 5, 6, 7, 8, 9}),
     0,
     3,
     {0x07010203, 0x08010203, 0x09040506}},
    {"mixed.pic",
     pic(4, 1, {0, 8, 2, 0xF0, 0x80, 0, 2, 1, 2, 3, 4, 1, 5, 6, 7, 8, 9, 9, 9, 9}),
     0,
     4,
     {0x04010203, 0x04010203, 0x08050607, 0x09090909}},
    {"overrun.pic", pic(3, 1, {0, 8, 1, 0x10, 4, 1}), 2},
    {"overrun2.pic", pic(3, 1, {0, 8, 2, 0x10, 3, 1, 1, 1, 1}), 2},
    {"encoding.pic", pic(1, 1, {0, 8, 3, 0x10, 1, 1}), 5},
    {"encoding2.pic", pic(1, 1, {0, 8, 16, 0x10, 1, 1}), 5},
    {"16.pic", pic(1, 1, {0, 16, 0, 0xE0}), 5},
    {"mask.pic", pic(1, 1, {0, 8, 0, 0x08}), 5},
    {"short.pic", pic(65535, 65535, {0, 8, 2, 0x10, 3}), 2},

    {"24.dds", dds(1, 1, 0x40, nullptr, 24, {0xFF0000, 0xFF00, 0xFF, 0}, {1, 2, 3}), 0, 1, {0xFF030201}},
    {"luminance.dds", dds(1, 1, 0x20000, nullptr, 8, {0xFF, 0, 0, 0}, {9}), 0, 1, {opaque | 9 * grey}},
    {"alphaonly.dds", dds(1, 1, 0x2, nullptr, 8, {0, 0, 0, 0xFF}, {9}), 0, 1, {0x09000000}},
    {"nomask.dds", dds(1, 1, 0x41, nullptr, 32, noMask, zeros(4)), 0, 1, {opaque}},
    {"10bits.dds",
     dds(1, 1, 0x41, nullptr, 32, {0x3FF00000, 0xFFC00, 0x3FF, 0xC0000000}, le32(0xC00003FF)),
     0,
     1,
     {0xFFFF0000}},
    {"transparent.dds",
     dds(2, 1, 4, "DXT1", 0, noMask, le16(0xF800) + le16(0xF800) + le32(0x3)),
     0,
     2,
     {0, 0xFFFF0000}},
    {"alpha.dds",
     dds(2, 1, 4, "DXT3", 0, noMask, Bytes{0xF0} + zeros(7) + le16(0xFFFF) + zeros(6)),
     0,
     2,
     {0x00FFFFFF, 0xFFFFFFFF}},
    {"premultiplied.dds",
     dds(1, 1, 4, "DXT2", 0, noMask, Bytes{0x05} + zeros(7) + le16(0x28A0) + zeros(6)),
     0,
     1,
     {0x557B3D00}},
    {"ramp.dds",
     dds(2, 1, 4, "DXT5", 0, noMask, Bytes{255, 0, 2 | 7 << 3, 0, 0, 0, 0, 0} + zeros(8)),
     0,
     2,
     {0xDB000000, 0x24000000}},
    {"integers.dds",
     dds(1, 1, 4, "\x24\0\0", 0, noMask, le16(0xFFFF) + le16(0x3333) + le16(0) + le16(0x8080)),
     0,
     1,
     {0x80FF3300}},
    {"halves.dds", dds(1, 1, 4, "\x71\0\0", 0, noMask, halves), 0, 1, {0x80FF00FF}},
    {"floats.dds",
     dds(1, 1, 4, "\x74\0\0", 0, noMask, le32(0x3F800000) + zeros(8) + le32(0x3F800000)),
     0,
     1,
     {0xFFFF0000}},
    {"dx10.dds", dds(1, 1, 4, "DX10", 0, noMask, zeros(50)), 5},
    {"12.dds", dds(1, 1, 0x40, nullptr, 12, noMask, zeros(50)), 5},
    {"short.dds", dds(5, 1, 4, "DXT1", 0, noMask, zeros(15)), 3},
    {"giant.dds", dds(0x7FFFFFFF, 0x7FFFFFFF, 4, "DXT1", 0, noMask, zeros(15)), 3},

    {"flat.hdr", hdr("-Y 2 +X 1", {128, 64, 0, 128, 0, 0, 0, 0}), 0, 1, {0xFF804000, opaque}},
    {"turned.hdr", hdr("+X 1 -Y 2", {128, 64, 0, 128, 0, 0, 0, 0}), 0, 2, {0xFF804000, opaque}},
    {"runs.hdr", hdr("-Y 1 +X 8", Bytes{2, 2, 0, 8, 136, 128, 136, 0, 4, 0, 0, 0, 0, 132, 64, 136, 128}), 0,
     8,
     Words{0xFF800000, 0xFF800000, 0xFF800000, 0xFF800000, 0xFF800040, 0xFF800040, 0xFF800040, 0xFF800040}},
    {"notruns.hdr", hdr("-Y 1 +X 8", Bytes{128, 64, 0, 128} * 8), 0, 8, Words(8, 0xFF804000)},
    {"width.hdr", hdr("-Y 1 +X 8", Bytes{2, 2, 0, 9} + zeros(30)), 2},
    {"overrun.hdr", hdr("-Y 1 +X 8", Bytes{2, 2, 0, 8, 137, 1} + zeros(30)), 2},
    {"emptyrun.hdr", hdr("-Y 1 +X 8", Bytes{2, 2, 0, 8, 0, 1} + zeros(30)), 2},
    {"nosize.hdr", hdr("-Y 2", zeros(30)), 3},
    {"giant.hdr", hdr("-Y 99999999999 +X 1", zeros(30)), 3},
    {"headless.hdr", text("#?RGBE\nGAMMA=1\n"), 3},
    {"zero.hdr", text("#?RGBE\n") + zeros(4), 3},
};

class HandMadeFiles : public FileTest {
protected:
    // With the reader of the name's extension alone.
    int load(const char* name, const Bytes& bytes, LoadedImage& image) {
        writeBytes(path(name), bytes);
        // The content plays no part in the choice, so headers that getImageFileType turns down
        // still reach their reader: a 15-bit TGA loads here, while RecognisesContent expects -1
        // for one.
        for (const ImageFormatEntry& format : imageFormatTable)
            if (matchFileExtension(format.extensions, name))
                return format.loadFile(path(name).c_str(), &image, nullptr).getErrorCode();
        // No entry expects -1, so a name with an unknown extension fails the Load test.
        return -1;
    }
};

TEST_F(HandMadeFiles, Load) {
    for (const HandMade& file : files) {
        SCOPED_TRACE(file.name);
        LoadedImage image;
        EXPECT_EQ(load(file.name, file.bytes, image), file.code);
        // What a reader leaves in the image after an error is not tested.
        if (file.code) continue;
        EXPECT_EQ(image.width, file.pixels.empty() ? image.width : file.width);
        Words pixels;
        Bytes bytes = toBytes(image.pixels);
        // toBytes gives red, green, blue, alpha; they are packed as 0xAARRGGBB. Alpha is cast
        // first because a byte widens to int, where 128 << 24 does not fit.
        for (size_t i = 0; i < bytes.size(); i += 4)
            pixels.push_back(uint32_t(bytes[i + 3]) << 24 | bytes[i] << 16 | bytes[i + 1] << 8 |
                             bytes[i + 2]);
        // Comparing the whole vectors checks the pixel count too, which together with the width
        // fixes the height.
        EXPECT_EQ(pixels, file.pixels);
    }
}

// However short a file is cut, it ends with an error or with the whole image.
TEST_F(HandMadeFiles, LoadWhenCutShort) {
    // What the readers print about the cut files is captured here; GetCapturedStderr ends the
    // capture and its text is dropped.
    testing::internal::CaptureStderr();
    for (const HandMade& file : files) {
        if (file.code) continue;
        SCOPED_TRACE(file.name);
        for (size_t size = 0; size < file.bytes.size(); size++) {
            LoadedImage image;
            bool loaded =
                !load(file.name, Bytes(file.bytes.begin(), file.bytes.begin() + std::ptrdiff_t(size)), image);
            // A file may still load with up to four bytes missing, since its end may hold nothing
            // the pixels need: 1.bmp ends in two bytes of padding, runs.sgi in the zero that
            // closes its run. A cut of five or more must fail.
            EXPECT_TRUE(!loaded || size + 4 >= file.bytes.size()) << size;
        }
    }
    testing::internal::GetCapturedStderr();
}

TEST_F(HandMadeFiles, HeadersTellTheLayout) {
    // The values describe the picture rather than the raw fields: topdown.bmp stores -2 and must
    // report height 2, and turned.hdr, with +X 1 before -Y 2, is 2 wide and 1 high.
    struct {
        const char* name;
        IMGINFO info;
    } cases[] = {{"4.bmp", {3, 1, 4, 0}},
                 {"24.dds", {1, 1, 24, 3, 8, AlphaKind::straight}},
                 {"alpha.dds", {2, 1, 0, 1, 0, AlphaKind::straight}},
                 {"floats.dds", {1, 1, 128, 4, 32, AlphaKind::straight}},
                 {"five.sgi", {1, 1, 40, 5, 0, AlphaKind::multiplied}},
                 {"plain.pic", {2, 1, 24, 3, 3, AlphaKind::multiplied}},
                 {"16.tga", {1, 1, 16, 2, 2}},
                 {"turned.hdr", {2, 1, 32, 4, 16}},
                 {"topdown.bmp", {1, 2, 24, 3}}};
    for (const auto& c : cases) {
        // Each name in cases must also stand in files, as the iterator is used straight away.
        auto file = std::find_if(std::begin(files), std::end(files),
                                 [&](const HandMade& f) { return !std::strcmp(f.name, c.name); });
        writeBytes(path(c.name), file->bytes);
        IMGINFO info;
        ASSERT_EQ(LoadImageHeader(path(c.name).c_str(), &info).getErrorCode(), 0) << c.name;
        // This also compares the members a row above leaves at their defaults.
        EXPECT_EQ(std::memcmp(&info, &c.info, sizeof info), 0) << c.name;
    }
}

// The last bytes of a file hold its only row.
TEST_F(HandMadeFiles, WritersPackRows) {
    // Both widths are too long for the shortest form of a run: a TGA packet holds at most 128
    // pixels, and 300 does not fit in one count byte.
    auto flat = [](int, int) { return AColor(1, 0.5f, 0, 1); };
    PixelSource flat200(200, 1, flat), flat300(300, 1, flat);
    // Two equal pixels, then two different ones. pair.tga expects all four in one packet of plain
    // pixels, 3 being the count less one, and no separate run for the equal pair.
    PixelSource pair(4, 1, [](int x, int) { return AColor(x < 2 ? 1.0f : x / 4.0f, 0, 0, 1); });
    PixelSource light(1, 1, [](int, int) { return AColor(0.4f, 0.5f, 0.5f, 1); });
    // In a.tga 255 is a run of 128 (0x80 plus the count less one) and 199 a run of 72, together
    // 200. In a.pic 128 announces a two-byte count, 1 and 44, which is 256 + 44 = 300, once for
    // the colours and once for alpha. In a.hdr the largest value, 0.5, sets the exponent 0x80, so
    // 0.4 becomes 0.4 * 256 = 102, 0x66.
    struct {
        const char* name;
        PixelSource& pixels;
        Bytes end;
    } cases[] = {{"a.tga", flat200, {255, 0, 128, 255, 199, 0, 128, 255}},
                 {"pair.tga", pair, {3, 0, 0, 255, 0, 0, 255, 0, 0, 128, 0, 0, 192}},
                 {"a.pic", flat300, {128, 1, 44, 255, 128, 0, 128, 1, 44, 255}},
                 {"a.hdr", light, {0x66, 0x80, 0x80, 0x80}}};
    imageWriterSettings.tgaImageType = 10;
    for (const auto& c : cases) {
        ASSERT_EQ(SaveImageFile(path(c.name).c_str(), &c.pixels, 0, -1, -1).getErrorCode(), 0);
        Bytes bytes = readBytes(path(c.name));
        EXPECT_EQ(Bytes(bytes.end() - std::ptrdiff_t(c.end.size()), bytes.end()), c.end) << c.name;
    }
    // Each of these settings must give type 2, with the row stored as four plain pixels of three
    // bytes.
    for (const int unpacked : {0, 1, 2, 3}) {
        imageWriterSettings.tgaImageType = unpacked;
        ASSERT_EQ(SaveImageFile(path("b.tga").c_str(), &pair, 0, -1, -1).getErrorCode(), 0) << unpacked;
        Bytes bytes = readBytes(path("b.tga"));
        EXPECT_EQ(bytes[2], 2) << unpacked;
        EXPECT_EQ(Bytes(bytes.end() - 12, bytes.end()), Bytes({0, 0, 255, 0, 0, 255, 0, 0, 128, 0, 0, 192}));
    }
    // Later tests in the same process share this global, so the defaults go back.
    imageWriterSettings = {};
    // The single pixel takes 4 of the 64 bytes, which holds the header to 60.
    EXPECT_EQ(readBytes(path("a.hdr")).size(), 64u);
}

} // namespace
