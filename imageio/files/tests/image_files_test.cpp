/*
 * Tests how image files are recognised, loaded and saved, mostly with one small generated picture.
 * Names and leading bytes come first, then error codes and what a failed save leaves on disk. The
 * round-trip tests write a file, read it back and, where outside tools can read the format,
 * compare with what those decode; the last test has the tools write and this code read. All files
 * lie in the fixture's folder, reached through path(). WritesEveryFormat changes the global
 * imageWriterSettings for each save and resets it before it reads.
 */
#include "imageio/codec/codecs.h"
#include "imageio/codec/writer_settings.h"
#include "imageio/files/tests/file_test.h"

namespace {

class ImageFiles : public FileTest {
protected:
    // Smooth colours, flat stretches for the run-length codecs, and every alpha.
    PixelSource source{37, 23, [](int x, int y) {
                           // Rows 0, 4, 8 and so on hold one opaque colour, which packs into runs.
                           // In the others alpha is x / 36, from 0 to 1 across the 37 columns,
                           // while blue stays 0.4, so colour divided by alpha can pass 1: at x = 9
                           // it is 0.4 / 0.25 = 1.6.
                           return y % 4 == 0 ? AColor(0.25f, 0.5f, 1, 1)
                                             : AColor(x / 36.0f, y / 22.0f, 0.4f, x / 36.0f);
                       }};
};

TEST_F(ImageFiles, RecognisesNames) {
    EXPECT_TRUE(matchFileExtension(".PNG", "a.PnG"));
    // An extension needs a name before its dot, and it must match to the end: .TIF does not cover
    // .tiff. Case is ignored, and | separates alternatives.
    EXPECT_FALSE(matchFileExtension(".PNG", ".png"));
    EXPECT_TRUE(matchFileExtension(".TIF|.TIFF", "a.tiff"));
    EXPECT_FALSE(matchFileExtension(".TIF", "a.tiff"));

    // row is the expected position in the format table, so reordering that table changes these
    // numbers. The start of an extension is enough ("a.jp"), an empty one gives row 0, and a bare
    // type name works without a dot. An unknown name gives -1 and an empty type.
    struct {
        const char* name;
        int row;
        const char* type;
    } cases[] = {{"a.png", 0, "png"}, {"dir.x/a.RGBA", 4, "sgi"}, {"a.jp", 5, "jpg"},
                 {"a.", 0, "png"},    {"tiff", 8, "tif"},         {"a.xyz", -1, ""}};
    for (const auto& c : cases) {
        std::string type;
        EXPECT_EQ(findImageFileType(c.name, &type), c.row) << c.name;
        EXPECT_EQ(type, c.type);
    }
}

TEST_F(ImageFiles, RecognisesContent) {
    // A full 26-byte header with three channels of 8 bits, since recognition looks past the
    // signature: a width of 30000 is accepted and 30001 is not.
    auto psd = [](int width) {
        return Bytes{'8',
                     'B',
                     'P',
                     'S',
                     0,
                     1,
                     0,
                     0,
                     0,
                     0,
                     0,
                     0,
                     0,
                     3,
                     0,
                     0,
                     0,
                     1,
                     0,
                     0,
                     uint8_t(width >> 8),
                     uint8_t(width),
                     0,
                     8,
                     0,
                     3};
    };
    // TGA has no signature at its start, so the header fields must be plausible. Type 4, width 0
    // and depth 15 are each turned down, but type 0 passes even with a depth of 5.
    auto tga = [](uint8_t type, uint8_t width, uint8_t depth) {
        return Bytes{0, 0, type, 0, 0, 0, 0, 0, 0, 0, 0, 0, width, 0, 1, 0, depth, 0};
    };
    // The files hold little more than a signature, and even an empty one must give -1 instead of
    // failing.
    struct {
        Bytes bytes;
        int type;
    } cases[] = {{{0x89, 'P', 'N', 'G', 13, 10, 26, 10}, typePNG},
                 {{0xFF, 0xD8, 0xFF, 0xE0}, typeJPEG},
                 {{0xFF, 0xD8, 0xFF, 0xB0}, -1},
                 {{'B', 'M'}, typeBMP},
                 {{0x76, 0x2F, 0x31, 1}, typeEXR},
                 {{'#', '?'}, typeHDR},
                 {{1, 0xDA}, typeSGI},
                 {{0x53, 0x80, 0xF6, 0x34}, typePIC},
                 {{'I', 'I', 42, 0}, typeTIFF},
                 {{'M', 'M', 0, 42}, typeTIFF},
                 {{'I', 'I', 43, 0}, typeTIFF},
                 {{'M', 'M', 0, 43}, typeTIFF},
                 {tga(2, 1, 24), typeTGA},
                 {tga(0, 1, 5), typeTGA},
                 {tga(4, 1, 24), -1},
                 {tga(2, 0, 24), -1},
                 {tga(2, 1, 15), -1},
                 {psd(30000), typePSD},
                 {psd(30001), -1},
                 {{'D', 'D', 'S', ' '}, typeDDS},
                 {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, -1},
                 {{}, -1}};
    for (const auto& c : cases) {
        writeBytes(path("x"), c.bytes);
        EXPECT_EQ(getImageFileType(path("x").c_str()), c.type) << testing::PrintToString(c.bytes);
    }
    // These signatures give 5, not the 3 that ReportsErrors expects for unknown bytes, and the
    // .png in the name does not change that. The last is a Photoshop header with version 2 in
    // place of 1.
    for (const Bytes& other : {text("GIF89a"), text("RIFF    WEBP"), Bytes{'8', 'B', 'P', 'S', 0, 2}}) {
        writeBytes(path("web.png"), other);
        LoadedImage image;
        EXPECT_EQ(LoadImageBuffer(path("web.png").c_str(), &image, nullptr).getErrorCode(), 5)
            << "known, but not read";
    }
}

TEST_F(ImageFiles, ReadsMisnamedFiles) {
    ASSERT_FALSE(SaveImageFile(path("a.bmp").c_str(), &source, 0, -1, -1).error());
    // The same BMP under a wrong extension, none at all, and another wrong one: the content has to
    // decide.
    for (const char* name : {"b.tga", "c", "d.psd"}) {
        std::filesystem::copy(path("a.bmp"), path(name));
        IMGINFO info;
        LoadedImage image;
        EXPECT_FALSE(LoadImageHeader(path(name).c_str(), &info).error()) << name;
        EXPECT_FALSE(LoadImageBuffer(path(name).c_str(), &image, nullptr).error()) << name;
        EXPECT_EQ(info.width, 37);
        EXPECT_EQ(image.width, 37);
    }
}

TEST_F(ImageFiles, ReportsErrors) {
    IMGINFO info;
    ErrorCode error = LoadImageHeader(path("none.png").c_str(), &info);
    char text[512];
    error.getErrorString(text, sizeof text);
    EXPECT_STREQ(text, "[LoadImageHeader] Failed to open file: no such file");
    EXPECT_EQ(error.getErrorCode(), 1);
    LoadedImage image;
    EXPECT_EQ(LoadImageBuffer(path("").c_str(), &image, nullptr).getErrorCode(), 3); // a folder has no format
    // The same folder gives 1 here, as the BMP reader is called directly and no format has to be
    // found first.
    EXPECT_EQ(LoadBMPHeader(path("").c_str(), &info).getErrorCode(), 1);
    writeBytes(path("noise"), {1, 2, 3, 4, 5, 6, 7, 8, 9, 10});
    EXPECT_EQ(LoadImageHeader(path("noise").c_str(), &info).getErrorCode(), 3);

    // A format of -1 goes by the name; any other value overrides it, so a.png fails with 5 for
    // these rows. A missing folder gives 1.
    struct {
        const char* name;
        int format, code;
    } saves[] = {{"a.png", 11, 5}, {"a.png", 9, 5},     {"a.png", 10, 5}, {"a.png", -2, 5},
                 {"a.xyz", -1, 5}, {"no/a.bmp", -1, 1}, {"a.rgba", -1, 0}};
    for (const auto& c : saves)
        EXPECT_EQ(SaveImageFile(path(c.name).c_str(), &source, 0, 1, c.format).getErrorCode(), c.code)
            << c.name;
    EXPECT_EQ(getImageFileType(path("a.rgba").c_str()), typeSGI);
    EXPECT_STREQ(KUtils::getImgLibErrorText(8), "unknown error");
}

TEST_F(ImageFiles, KeepsTheOldFileWhenAWriterFails) {
    // A few bytes stand in for an earlier picture; the failed save must leave them as they were.
    writeBytes(path("a.tga"), {1, 2, 3});
    EXPECT_EQ(SaveImageFile(path("a.tga").c_str(), &source, 7, -1, -1).getErrorCode(), 7); // no such channel
    EXPECT_EQ(readBytes(path("a.tga")), (Bytes{1, 2, 3}));
    // The target is relative to the link's own folder. Saving through the link must fill a.tga,
    // which the size check then confirms.
    std::filesystem::create_symlink("a.tga", path("link.tga"));
    EXPECT_EQ(SaveImageFile(path("link.tga").c_str(), &source, 0, -1, -1).getErrorCode(), 0);
    EXPECT_GT(readBytes(path("a.tga")).size(), 100u);
    auto files = std::filesystem::directory_iterator(path(""));
    // The two entries are a.tga and link.tga, so this count has to come before the links below are
    // made.
    EXPECT_EQ(std::distance(begin(files), end(files)), 2); // nothing half-written stays behind
    for (const char* name : {"a.bmp", "a.tga", "a.sgi", "a.pic", "a.hdr"}) {
        // /dev/full opens normally but refuses every write for lack of space. The images are
        // small, a BMP having 112 * 23 = 2576 bytes of rows, so a writer that buffers may learn of
        // the failure only on flushing or closing. The link's name ends in .full, hence the format
        // passed by number.
        std::filesystem::create_symlink("/dev/full", path(name + std::string(".full")));
        EXPECT_EQ(
            SaveImageFile(path(name + std::string(".full")).c_str(), &source, 0, 1, findImageFileType(name))
                .getErrorCode(),
            7)
            << name;
    }
}

struct Format {
    const char* name;
    // Whether alpha survives in the file; if not, it is expected back as 1.
    bool alpha;
    // The largest difference allowed in a byte against the tools; against the source at least 1 is
    // allowed.
    int tolerance;
    // The layout expected when the picture is saved with alpha.
    IMGINFO info;
    bool toolsRead = true;
    // Changes the settings before the save. The default does nothing, so the test can call it
    // without a check.
    void (*set)(ImageWriterSettings&) = [](ImageWriterSettings&) {};
};
// For a.hdr a shared exponent limits precision: with a component of 1 one step is 1 / 128, about
// two levels of 255, which the tolerance of 2 covers.
const Format formats[] = {
    {"a.bmp", false, 0, {37, 23, 24, 3}},
    {"a.tga", true, 0, {37, 23, 32, 4, 4, AlphaKind::straight}},
    {"rle.tga",
     true,
     0,
     {37, 23, 32, 4, 4, AlphaKind::straight},
     true,
     [](ImageWriterSettings& s) { s.tgaImageType = 10; }},
    {"a.sgi", true, 0, {37, 23, 32, 4, 0, AlphaKind::multiplied}},
    {"wide.sgi",
     true,
     1,
     {37, 23, 64, 4, 0, AlphaKind::multiplied},
     true,
     [](ImageWriterSettings& s) { s.sgiBits = 16; }},
    {"a.pic", true, 0, {37, 23, 32, 4, 4, AlphaKind::multiplied}, false},
    {"a.hdr", false, 2, {37, 23, 32, 4, 16}, false},
};

// What is written reads back, here and with the tools.
TEST_F(ImageFiles, WritesEveryFormat) {
    for (const Format& format : formats)
        for (int alphaChannel : {-1, 1}) {
            SCOPED_TRACE(format.name);
            std::string name = path(format.name);
            format.set(imageWriterSettings);
            EXPECT_EQ(SaveImageFile(name.c_str(), &source, 0, alphaChannel, -1).getErrorCode(), 0);
            // The settings are global, so they are reset before the next format is saved.
            imageWriterSettings = {};

            std::vector<AColor> expected = source.pixels;
            // Alpha is settled first, so that for an opaque picture the division below is by 1 and
            // changes nothing.
            if (alphaChannel < 0 || !format.alpha)
                for (AColor& pixel : expected) pixel.alpha = 1;
            // The source counts as multiplied by alpha, and files with straight alpha come back
            // divided by it. Pixels with alpha 0 are skipped, as there is nothing to divide by.
            for (AColor& pixel : expected)
                if (format.info.alphaKind == AlphaKind::straight && pixel.alpha > 0)
                    pixel.color /= pixel.alpha;
            IMGINFO info, header;
            LoadedImage image;
            ASSERT_EQ(LoadImageBuffer(name.c_str(), &image, &info).getErrorCode(), 0);
            ASSERT_EQ(LoadImageHeader(name.c_str(), &header).getErrorCode(), 0);
            // Reading the header alone and loading the whole file must report the same, with or
            // without alpha.
            EXPECT_EQ(std::memcmp(&header, &info, sizeof info), 0);
            // Without alpha the layout may differ from the table, as a TGA then takes three bytes
            // a pixel.
            if (alphaChannel >= 0) {
                EXPECT_EQ(std::memcmp(&info, &format.info, sizeof info), 0)
                    << info.bitsPerPixel << " " << info.channels;
            }
            // One level is always allowed, because the source is in floats and most of these files
            // hold 8 bits a sample.
            expectNear(toBytes(image.pixels), toBytes(expected), std::max(1, format.tolerance));
            if (format.toolsRead)
                expectNear(pixelsByTools(format.name), toBytes(image.pixels), format.tolerance);
        }
}

TEST_F(ImageFiles, WritesPackedPixels) {
    std::vector<uint32_t> packed;
    // Three equal pixels at a time, and as 40 is no multiple of 3, some runs cross a row end:
    // pixels 39, 40 and 41 are all 13 * 0x06050403. The largest factor, 39, keeps each byte below
    // 256, so nothing carries.
    for (uint32_t i = 0; i < 40 * 3; i++) packed.push_back(i / 3 * 0x06050403);
    IMGINFO info = {40, 3, 32, 4, 4};
    struct {
        const char* name;
        ErrorCode (*save)(const char*, const IMGINFO*, const uint32_t*);
        bool alpha;
    } writers[] = {{"a.bmp", SaveBMPFileRGBA32, false},
                   {"a.tga", SaveTGAFileRGBA32, true},
                   {"a.sgi", SaveSGIFileRGBA32, true},
                   {"a.pic", SavePICFileRGBA32, true}};
    for (const auto& writer : writers) {
        ASSERT_EQ(writer.save(path(writer.name).c_str(), &info, packed.data()).getErrorCode(), 0);
        LoadedImage image;
        ASSERT_EQ(LoadImageBuffer(path(writer.name).c_str(), &image, nullptr).getErrorCode(), 0);
        // No tolerance here, since bytes go in and bytes come out. BMP drops alpha, so its pixels
        // must come back opaque.
        for (size_t i = 0; i < packed.size(); i++)
            ASSERT_EQ(image.pixels[i], AColor::fromARGB32(packed[i] | (writer.alpha ? 0 : 0xFF000000)))
                << writer.name << i;
    }
    // The loader fills the caller's buffer, which needs room for all 120 pixels. Pixel 50 is 16 *
    // 0x06050403 = 0x60504030 and comes back as 0xFF504030.
    std::vector<uint32_t> back(packed.size());
    ASSERT_EQ(LoadBMPFileRGBA32(path("a.bmp").c_str(), back.data(), nullptr).getErrorCode(), 0);
    EXPECT_EQ(back[50], packed[50] | 0xFF000000);
}

// What the tools write reads here as they read it themselves.
TEST_F(ImageFiles, ReadsFilesOfOtherPrograms) {
    ASSERT_EQ(SaveImageFile(path("in.tga").c_str(), &source, 0, 1, -1).getErrorCode(), 0);
    // The file name is appended directly to arguments, so each string ends in a space or in the
    // BMP3: prefix. The DXT files get a tolerance of 1, as decoders may round blended colours
    // differently.
    struct {
        const char *name, *arguments;
        int tolerance = 0;
    } cases[] = {
        {"24.bmp", "in.tga -alpha off BMP3:"},
        {"8.bmp", "in.tga -alpha off -colors 200 -compress None BMP3:"},
        {"4.bmp", "in.tga -alpha off -colors 12 -compress None BMP3:"},
        {"1.bmp", "in.tga -alpha off -monochrome BMP3:"},
        {"24.tga", "in.tga -alpha off -compress None "},
        {"32rle.tga", "in.tga -compress RLE "},
        {"grey.tga", "in.tga -alpha off -colorspace Gray -compress None "},
        {"greyrle.tga", "in.tga -alpha off -colorspace Gray -compress RLE "},
        {"a.sgi", "in.tga -compress None "},
        {"rle.sgi", "in.tga -compress RLE "},
        {"wide.sgi", "in.tga -depth 16 -compress None "},
        {"grey.sgi", "in.tga -alpha off -colorspace Gray "},
        {"a.dds", "in.tga -define dds:compression=none "},
        {"opaque.dds", "in.tga -alpha off -define dds:compression=none "},
        {"1.dds", "in.tga -alpha off -define dds:compression=dxt1 ", 1},
        {"5.dds", "in.tga -define dds:compression=dxt5 ", 1},
        {"a.psd", "in.tga -alpha off "},
        {"rle.psd", "in.tga -alpha off -compress RLE "},
        {"grey.psd", "in.tga -alpha off -colorspace Gray "},
        {"16.psd", "in.tga -alpha off -depth 16 "},
        {"bitmap.psd", "in.tga -alpha off -monochrome "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        convert(std::string(c.arguments) + c.name);
        LoadedImage image;
        EXPECT_EQ(LoadImageBuffer(path(c.name).c_str(), &image, nullptr).getErrorCode(), 0);
        // For a PSD the tools see several images; [0] picks the first, the merged one.
        expectNear(toBytes(image.pixels),
                   pixelsByTools(c.name + std::string(strstr(c.name, "psd") ? "[0]" : "")), c.tolerance);
    }
}

} // namespace
