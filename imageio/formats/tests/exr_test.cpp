/*
 * Checks reading and writing of OpenEXR from both sides. Files from our savers are loaded again or
 * opened with the OpenEXR library, and files built with that library, or from bare bytes, go
 * through our loaders. The tests use the folder and the global writer settings of the shared
 * fixture, which resets the settings afterwards, so a test sets just those it needs. Besides plain
 * images they cover windows, layers, deep pixels, tiles, luminance with chroma, and attributes
 * given as text. The last test also builds TIFF files and measures the memory that refused files
 * cost.
 */
#include "imageio/formats/exr/exr.h"

#include "imageio/codec/codecs.h"
#include "imageio/codec/tile_loaders.h"
#include "imageio/formats/exr/exr_files.h"
#include "imageio/formats/tests/codec_fixture.h"

#include <ImfBoxAttribute.h>
#include <ImfChannelList.h>
#include <ImfDeepFrameBuffer.h>
#include <ImfDeepScanLineOutputFile.h>
#include <ImfFloatAttribute.h>
#include <ImfFrameBuffer.h>
#include <ImfInputFile.h>
#include <ImfIntAttribute.h>
#include <ImfMatrixAttribute.h>
#include <ImfOutputFile.h>
#include <ImfPartType.h>
#include <ImfRgbaFile.h>
#include <ImfStringAttribute.h>
#include <ImfTiledOutputFile.h>
#include <ImfVecAttribute.h>
#include <ImfVersion.h>
#include <sys/resource.h>
#include <tiffio.h>

using ExrFiles = Codecs;

TEST_F(ExrFiles, EveryCompressionAndDepthReadsBack) {
    // Three times the test colours, so that values above 1 are covered too.
    PixelSource source(width, height, [](int x, int y) { return testColor(x, y) * 3.0f; });
    // Indexed by the setting; 0, 4 and 7 all end in ZIP.
    const Imf::Compression expected[] = {Imf::ZIP_COMPRESSION,   Imf::NO_COMPRESSION,  Imf::RLE_COMPRESSION,
                                         Imf::ZIPS_COMPRESSION,  Imf::ZIP_COMPRESSION, Imf::PIZ_COMPRESSION,
                                         Imf::PXR24_COMPRESSION, Imf::ZIP_COMPRESSION};
    for (int setting = 0; setting < 8; setting++)
        for (int bits : {16, 32})
            for (int alpha : {-1, 1}) {
                imageWriterSettings.exrCompression = setting;
                imageWriterSettings.exrBits = bits;
                ASSERT_EQ(SaveImageFile("a.exr", &source, 0, alpha, -1).getErrorCode(), 0);
                IMGINFO info;
                const LoadedImage image = load("a.exr", &info);
                // A loaded image reports 32 bits whatever the file holds; the bits of the file
                // come from LoadImageHeader below.
                EXPECT_EQ(info.bitsPerPixel, 32);
                ASSERT_EQ(LoadImageHeader("a.exr", &info).getErrorCode(), 0);
                EXPECT_EQ(info.bitsPerPixel, bits);
                EXPECT_EQ(Imf::InputFile("a.exr").header().compression(), expected[setting]);
                float worst = 0;
                for (size_t i = 0; i < image.pixels.size(); i++) {
                    AColor color = source.pixels[i];
                    if (alpha < 0) color.alpha = 1;
                    worst = std::max(worst, distance(image.pixels[i], color));
                }
                // Between 2 and 4 a half has steps of 1/512, so rounding is off by at most
                // 0.00098. Floats must come back exactly unless the compression drops bits.
                EXPECT_LE(worst, bits == 16     ? 1e-3f
                                 : setting == 6 ? 1e-4f
                                                : 0)
                    << setting; // 6 drops bits of floats
            }
}

// An image inside a larger frame, with channels of the test's choice.
static void writeWindow(const std::vector<const char*>& channels) {
    // The corners are both inside, so the data window is 3 by 2 pixels, one for each of the six
    // values.
    Imf::Header header(64, 48, Imath::Box2i({10, 20}, {12, 21}));
    float values[6] = {0.25f, 0.5f, 1, 2, 4, 8};
    Imf::FrameBuffer frame;
    for (const char* name : channels) {
        header.channels().insert(name, Imf::Channel(Imf::FLOAT));
        // Every channel reads the same six values, so a pixel (x, y) of the window has values[y *
        // 3 + x] in each. Make shifts the base address so that the window's corner (10, 20) falls
        // on the first value.
        frame.insert(name, Imf::Slice::Make(Imf::FLOAT, values, header.dataWindow()));
    }
    Imf::OutputFile file("w.exr", header);
    file.setFrameBuffer(frame);
    file.writePixels(2);
}

TEST_F(ExrFiles, WindowsAndMissingChannels) {
    IMGINFO info;
    // The depth channel is no colour and must not turn up as one. The missing green and blue are
    // expected as 0, the missing alpha as 1.
    writeWindow({"R", "depth"});
    LoadedImage image = load("w.exr", &info);
    EXPECT_EQ(info.dataX, 10);
    EXPECT_EQ(info.dataY, 20);
    EXPECT_EQ(info.dataWidth, 3);
    EXPECT_EQ(info.displayWidth, 64);
    EXPECT_EQ(image.at(0, 0), AColor(0.25f, 0, 0, 1));
    EXPECT_EQ(image.at(2, 1), AColor(8, 0, 0, 1));

    writeWindow({"Y"}); // a grey image
    EXPECT_EQ(load("w.exr").at(1, 0), AColor(0.5f, 0.5f, 0.5f, 1));
    uint32_t packed[6];
    ASSERT_EQ(LoadEXRFileRGBA32("w.exr", packed, &info).getErrorCode(), 0);
    // 0.5 * 255 is 127.5 and rounds up to 0x80. The last value, 8, is held at 255.
    EXPECT_EQ(packed[1], 0xFF808080u);
    EXPECT_EQ(packed[5], 0xFFFFFFFFu);

    // Where all colours lie in layers, the picture is the one with an alpha.
    writeWindow({"view.Combined.A", "view.Combined.B", "view.Combined.G", "view.Combined.R", "view.AO.B",
                 "view.AO.G", "view.AO.R"});
    // Both layers hold the same numbers, so the alpha tells which one was taken: 0.5 comes from
    // Combined, while AO has none and would give 1.
    EXPECT_EQ(load("w.exr", &info).at(1, 0), AColor(0.5f, 0.5f, 0.5f, 0.5f));
    // Channel names written out as words count as colours too.
    writeWindow({"main.blue", "main.green", "main.red"});
    EXPECT_EQ(load("w.exr", &info).at(1, 0), AColor(0.5f, 0.5f, 0.5f, 1));

    // A missing file gives an error code and one line on standard error, compared to the letter.
    testing::internal::CaptureStderr();
    EXPECT_EQ(LoadEXRFile("missing.exr", &image, nullptr).getErrorCode(), 2);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "StdIFStream/PStream - open error: 2\n");
}

// Two samples of 0.5 lie over each other in the first pixel; the others have none.
TEST_F(ExrFiles, DeepPixelsAreMerged) {
    constexpr int size = 64;
    for (Imf::Compression compression : {Imf::NO_COMPRESSION, Imf::RLE_COMPRESSION, Imf::ZIPS_COMPRESSION}) {
        Imf::Header header(size, size);
        header.compression() = compression;
        header.setType(Imf::DEEPSCANLINE);
        std::vector<unsigned> counts(size * size);
        // The other counts stay 0.
        counts[0] = 2;
        float samples[] = {0.5f, 0.5f};
        // All pixels point to the same two samples, which is enough because the first pixel alone
        // has any.
        std::vector<float*> pixels(size * size, samples);
        Imf::DeepFrameBuffer frame;
        frame.insertSampleCountSlice(Imf::Slice(Imf::UINT, reinterpret_cast<char*>(counts.data()),
                                                sizeof(unsigned), size * sizeof(unsigned)));
        for (const char* name : {"R", "G", "B", "A", "Z"}) {
            header.channels().insert(name, Imf::Channel(Imf::FLOAT));
            frame.insert(name, Imf::DeepSlice(Imf::FLOAT, reinterpret_cast<char*>(pixels.data()),
                                              sizeof(float*), size * sizeof(float*), sizeof(float)));
        }
        {
            // The block ends the life of the file object, whose destructor completes the file
            // before it is loaded.
            Imf::DeepScanLineOutputFile file("deep.exr", header);
            file.setFrameBuffer(frame);
            file.writePixels(size);
        }
        const LoadedImage image = load("deep.exr");
        // The front sample covers half of the one behind: 0.5 + 0.5 * (1 - 0.5) = 0.75. The
        // colours are already multiplied by alpha and add up the same way.
        EXPECT_EQ(image.at(0, 0), AColor(0.75f, 0.75f, 0.75f, 0.75f));
        EXPECT_EQ(image.at(1, 0), AColor(0, 0, 0, 0));
    }
}

// Bytes must come back unchanged although the file stores them as fractions, and floats must keep
// values above 1 and below 0.
TEST_F(ExrFiles, PixelsInMemory) {
    const uint32_t packed[] = {0xFFFF8000, 0x80000000};
    const float floats[] = {1, 0.5f, 0, 1, 100, -2, 0, 0.25f};
    IMGINFO info = {};
    info.width = 2;
    info.height = 1;
    ASSERT_EQ(SaveEXRFileRGBA32("p.exr", &info, packed).getErrorCode(), 0);
    uint32_t back[2];
    // The info may be left out.
    ASSERT_EQ(LoadEXRFileRGBA32("p.exr", back, nullptr).getErrorCode(), 0);
    EXPECT_EQ(back[0], packed[0]);
    EXPECT_EQ(back[1], packed[1]);
    ASSERT_EQ(SaveEXRFileFloat("f.exr", &info, floats).getErrorCode(), 0);
    EXPECT_EQ(load("f.exr").at(1, 0), AColor(100, -2, 0, 0.25f));
    // A folder that does not exist has to end in an error code.
    EXPECT_EQ(SaveEXRFileFloat("no/such/folder.exr", &info, floats).getErrorCode(), 7);
}

TEST_F(ExrFiles, ExtraAttributesAndCamera) {
    // The form of a value decides its type: a whole number, a float, or a list of two, four or
    // nine numbers. Five numbers fit none of these and stay text. Empty entries are skipped, the
    // quote before Ann is never closed and still has to end at the semicolon, and a name given
    // twice keeps its later value.
    imageWriterSettings.exrAttributes =
        " ;; shot = 12; who='Ann; b = (1, 2,3 ,4); m=(1,0,0, 0,1,0, 0,0,1.5)\n; f = -2.5e1; v=(1,0.5);"
        "five = (1,2,3,4,5); cameraFov = wide; who = \"Bea\"";
    imageWriterSettings.exrCamera.valid = 1;
    // The matrix goes into the file row by row, so element 3 is found at [0][3].
    imageWriterSettings.exrCamera.camera.transform[3] = 7;
    imageWriterSettings.exrCamera.camera.projection = 2;
    imageWriterSettings.exrCamera.camera.fov = 0.5f;
    imageWriterSettings.exrCamera.camera.fNumber = 8;
    PixelSource source(4, 4, testColor);
    ASSERT_EQ(SaveImageFile("a.exr", &source, 0, 1, -1).getErrorCode(), 0);
    run("exrheader a.exr > /dev/null");

    const Imf::InputFile file("a.exr");
    const Imf::Header& header = file.header();
    EXPECT_EQ(header.typedAttribute<Imf::IntAttribute>("shot").value(), 12);
    EXPECT_EQ(header.typedAttribute<Imf::StringAttribute>("who").value(), "Bea");
    EXPECT_EQ(header.typedAttribute<Imf::Box2iAttribute>("b").value(), Imath::Box2i({1, 2}, {3, 4}));
    EXPECT_EQ(header.typedAttribute<Imf::M33fAttribute>("m").value()[2][2], 1.5f);
    EXPECT_EQ(header.typedAttribute<Imf::FloatAttribute>("f").value(), -25);
    EXPECT_EQ(header.typedAttribute<Imf::V2fAttribute>("v").value(), Imath::V2f(1, 0.5f));
    EXPECT_EQ(header.typedAttribute<Imf::StringAttribute>("five").value(), "(1,2,3,4,5)");
    EXPECT_EQ(header.typedAttribute<Imf::M44fAttribute>("cameraTransform").value()[0][3], 7);
    EXPECT_EQ(header.typedAttribute<Imf::IntAttribute>("cameraProjection").value(), 2);
    // The text above set this name to a word; the camera's value has to win, with its own type.
    EXPECT_EQ(header.typedAttribute<Imf::FloatAttribute>("cameraFov").value(), 0.5f);
    EXPECT_EQ(header.typedAttribute<Imf::FloatAttribute>("cameraFNumber").value(), 8);
}

TEST_F(ExrFiles, BadAttributesAreRefused) {
    struct Case {
        const char *text, *message;
        int code;
    };
    // The codes tell the kinds apart: -1 for a missing name, -2 for a value that is missing or not
    // allowed, -3 for an early end and -4 for a token out of place. The data window is refused
    // because it describes the stored pixels.
    const Case cases[] = {
        {"  = 1", "attribute name expected at position 0", -1},
        {"a=1;  =", "attribute name expected at position 6", -1},
        {"name=", "attribute value expected at position 5", -2},
        {"name", "Unexpected end of stream at position 4", -3},
        {" name;", "Unexpected token ';' at position 4", -4},
        {"a=b=c", "Unexpected token '=' at position 3", -4},
        {"a=1; dataWindow=(0,0,9999,9999)", "attribute \"dataWindow\" belongs to the file", -2},
    };
    for (const Case& c : cases) {
        Imf::Header header;
        const ErrorCode error = setEXRExtraAttributes(header, c.text);
        char text[512];
        error.getErrorString(text, sizeof text);
        EXPECT_EQ(error.getErrorCode(), c.code) << c.text;
        EXPECT_THAT(text, testing::HasSubstr(c.message));
        // Attributes ahead of the mistake remain set, so a is there after the texts that begin
        // with a=1. In a=b=c the mistake belongs to a itself, which must not be set.
        EXPECT_EQ(header.find("a") != header.end(), c.text[0] == 'a' && c.text[2] == '1') << c.text;
    }
}

TEST_F(ExrFiles, ChromaAndLargeValuesArrive) {
    {
        // The file holds luminance for each pixel but chroma for every second one both ways, so
        // the window starts at even coordinates and has an even size.
        Imf::RgbaOutputFile file("chroma.exr",
                                 Imf::Header(Imath::Box2i({-2, 4}, {5, 11}), Imath::Box2i({-2, 4}, {5, 11})),
                                 Imf::WRITE_YC);
        const Imf::Rgba orange(1, 0.5f, 0.25f);
        // Strides of 0 make all pixels read the same colour.
        file.setFrameBuffer(&orange, 0, 0);
        file.writePixels(8);
    }
    for (const AColor& pixel : load("chroma.exr").pixels)
        EXPECT_LT(distance(pixel, AColor(1, 0.5f, 0.25f, 1)), 0.03f);

    // Far above 65504, the largest half, yet small enough for a float to hold exactly.
    float sun = 1234567;
    {
        Imf::Header header(1, 1);
        header.channels().insert("R", Imf::Channel(Imf::FLOAT));
        header.setTileDescription(Imf::TileDescription(16, 16, Imf::MIPMAP_LEVELS));
        Imf::TiledOutputFile file("sun.exr", header);
        Imf::FrameBuffer frame;
        frame.insert("R", Imf::Slice(Imf::FLOAT, reinterpret_cast<char*>(&sun), sizeof sun, sizeof sun));
        file.setFrameBuffer(frame);
        file.writeTile(0, 0);
    }
    LoadedImage image;
    ASSERT_FALSE(LoadEXRLevel("sun.exr", &image, nullptr, 0).error());
    // Takes the pixel out and clears it, so that the check after loadTile cannot pass on what this
    // load left in the image.
    EXPECT_EQ(std::exchange(image.pixels[0], {}), AColor(sun, 0, 0, 1));
    EXRTileLoaderParams tiles;
    tiles.fileName = "sun.exr";
    ASSERT_FALSE(tiles.loadTile(0, 0, 0, &image).error());
    EXPECT_EQ(image.pixels[0], AColor(sun, 0, 0, 1));

    PixelSource bright(1, 1, [&](int, int) { return AColor(sun, 0, 0, 1); });
    imageWriterSettings.exrBits = 16;
    ASSERT_FALSE(SaveImageFile("half.exr", &bright, 0, 1, -1).error());
    // A half would turn this value into infinity; the save has to stop at the largest finite one.
    EXPECT_EQ(load("half.exr").pixels[0].color.r, HALF_MAX);
}

TEST_F(ExrFiles, SmallFilesWithHugeSizesTakeNoMemory) {
    // Writes the start of a file by hand, magic, version and header, with 500 bytes of filling
    // where tables and pixels belong. The library's file classes would write the data in full.
    const auto writeEXRHeader = [](const char* name, int lines, unsigned tileSize) {
        Imf::Header header(8, lines);
        header.channels().insert("R", Imf::Channel(Imf::FLOAT));
        if (tileSize) header.setTileDescription(Imf::TileDescription(tileSize, tileSize, Imf::MIPMAP_LEVELS));
        Imf::StdOFStream_PStream stream(name);
        const int32_t start[] = {Imf::MAGIC, Imf::EXR_VERSION | (tileSize ? Imf::TILED_FLAG : 0)};
        stream.write(reinterpret_cast<const char*>(start), sizeof start);
        header.writeTo(stream, tileSize);
        stream.write(std::string(500, 1).data(), 500);
    };
    // At four bytes a value the window would need 6.4 GB, and one tile of the next file 1.6 GB.
    writeEXRHeader("window.exr", 200'000'000, 0);
    writeEXRHeader("tiles.exr", 8, 20000);
    // After the magic and the version comes a text attribute whose length, lowest byte first, is
    // 0x40000000. The zeros within are why the string is built with an explicit length.
    constexpr char longText[] = "\x76\x2F\x31\x01\2\0\0\0note\0string\0\0\0\0\x40"; // of a gigabyte
    std::ofstream("text.exr") << std::string(longText, sizeof longText - 1) << std::string(500, 1);
    // Once a small image in a huge tile, once an image as large as its tile. A tile unpacks to
    // 20000 * 20000 * 3 bytes, or 1.2 GB.
    for (uint32_t size : {8u, 20000u}) {
        TIFF* tiff = TIFFOpen(size == 8 ? "tiles.tif" : "both.tif", "w");
        for (auto [tag, value] : {std::pair(TIFFTAG_IMAGEWIDTH, size),
                                  {TIFFTAG_IMAGELENGTH, size},
                                  {TIFFTAG_TILEWIDTH, 20000},
                                  {TIFFTAG_TILELENGTH, 20000},
                                  {TIFFTAG_BITSPERSAMPLE, 8},
                                  {TIFFTAG_SAMPLESPERPIXEL, 3},
                                  {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB},
                                  {TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG},
                                  {TIFFTAG_COMPRESSION, COMPRESSION_LZW}})
            TIFFSetField(tiff, tag, value);
        TIFFSetField(tiff, TIFFTAG_PIXAR_TEXTUREFORMAT, "Plain Texture");
        char data[100] = {};
        // Stores the bytes as they are, past the compression, so the file stays tiny.
        TIFFWriteRawTile(tiff, 0, data, sizeof data);
        TIFFClose(tiff);
    }

    // The peak does not fall when memory is freed, so one reading before and one after the loads
    // also show what was held for a moment. Linux counts it in kilobytes.
    const auto peakKilobytes = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss;
    };
    const long before = peakKilobytes();
    for (const std::string name : {"window.exr", "tiles.exr", "text.exr", "tiles.tif", "both.tif"}) {
        LoadedImage image;
        EXRTileLoaderParams header;
        // Reading the header alone and loading the whole image must both refuse the file, and with
        // the same code.
        const auto readHeader = name.ends_with("exr") ? LoadEXRTileHeader : LoadTIFTileHeader;
        EXPECT_EQ(readHeader(name.c_str(), &header).getErrorCode(), int(ImgErrorCode::format)) << name;
        EXPECT_EQ(LoadImageBuffer(name.c_str(), &image, nullptr).getErrorCode(), int(ImgErrorCode::format))
            << name;
    }
    // About 100 MB, well below what any of the declared sizes would take.
    EXPECT_LT(peakKilobytes() - before, 100'000);
}
