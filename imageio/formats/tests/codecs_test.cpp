// The library codecs against themselves and against other programs.

#include "imageio/formats/tests/codec_fixture.h"

#include <csignal>
#include <sys/resource.h>
#include <tiffio.h>

// Saves each case without and with alpha, then compares what our loader and another program read
// with the pixels that went in.
TEST_F(Codecs, WhatIsWrittenReadsBack) {
    struct Case {
        const char* name;
        int bits;
        bool interleaved;
        float tolerance; // of a smooth image
    };
    // The tolerances are about one step of the stored depth: 1/255 is 0.0039 and 1/65535 is
    // 0.000015. Floats have to come back exactly.
    const Case cases[] = {
        {"a.png", 8, false, 0.004f}, {"b.png", 16, false, 2e-5f}, {"c.tif", 8, false, 0.004f},
        {"d.tif", 8, true, 0.004f},  {"e.tif", 16, false, 2e-5f}, {"f.tif", 16, true, 2e-5f},
        {"g.tif", 32, false, 0},     {"h.tif", 32, true, 0},      {"i.tif", 12, false, 0.004f}, // taken as 8
    };
    for (const Case& c : cases)
        for (int alpha : {-1, 1}) {
            imageWriterSettings.pngBits = imageWriterSettings.tiffBits = c.bits;
            imageWriterSettings.tiffInterleaved = c.interleaved;
            PixelSource source(width, height, testColor);
            ASSERT_EQ(SaveImageFile(c.name, &source, 0, alpha, -1).getErrorCode(), 0) << c.name;

            IMGINFO info;
            LoadedImage expected;
            expected.setSize(width, height);
            expected.pixels = source.pixels;
            // A file without an alpha channel is expected to load as opaque, whatever alpha the
            // source had.
            if (alpha < 0)
                for (AColor& pixel : expected.pixels) pixel.alpha = 1;
            // Other programs divide the colours of TIFF files by their alpha, as we do when we write PNG.
            LoadedImage loaded = load(c.name, &info), outside = loadOutside(c.name);
            // Multiplies the colours by alpha again before comparing. The outside image needs it
            // for both formats, our own loader for PNG alone; the null entry skips TIFF.
            for (LoadedImage* divided :
                 {fs::path(c.name).extension() == ".png" ? &loaded : nullptr, &outside})
                for (size_t i = 0; divided && i < divided->pixels.size(); i++)
                    divided->pixels[i].color *= divided->pixels[i].alpha;
            const float tolerance = alpha < 0 ? c.tolerance : 2 * c.tolerance; // colour and alpha are rounded
            expectSame(loaded, expected, tolerance, c.name);
            // The outside pixels pass through 16 bits a channel, so even a float file with
            // tolerance 0 needs some room here.
            expectSame(outside, expected, std::max(tolerance, 4e-5f), c.name);
            // 16 bits with alpha make 64 bits or 8 bytes a pixel.
            const int bits = c.bits == 12 ? 8 : c.bits, channels = alpha < 0 ? 3 : 4;
            EXPECT_EQ(info.bitsPerPixel, bits * channels) << c.name;
            EXPECT_EQ(info.channels, channels) << c.name;
            EXPECT_EQ(info.bytesPerPixel, bits * channels / 8) << c.name;
        }
    run("pngcheck -q a.png b.png && tiffinfo -D c.tif d.tif e.tif f.tif g.tif h.tif > /dev/null");
    // Nine files from the cases, each overwritten by its second pass, and the outside.raw that
    // loadOutside leaves.
    EXPECT_EQ(std::distance(fs::directory_iterator("."), {}), 10) << "something else was left behind";
}

// Compares our loader with the other program on the same file, not with the source, so what
// dithering, few colours or JPEG compression lose does not count.
TEST_F(Codecs, FilesOfOtherProgramsLoad) {
    PixelSource source(width, height, testColor);
    imageWriterSettings.pngBits = 16;
    ASSERT_EQ(SaveImageFile("in.png", &source, 0, 1, -1).getErrorCode(), 0);
    ASSERT_EQ(SaveImageFile("opaque.png", &source, 0, -1, -1).getErrorCode(), 0);

    struct Case {
        const char* command; // makes the file that its last word names
        float tolerance;
    };
    // CMYK files and the TIFF with JPEG inside get more room than their depth alone would need.
    // The commands have to keep the size of the image, which loadOutside takes for granted.
    const Case cases[] = {
        {"convert opaque.png +dither -colors 9 palette.png", 0.004f},
        {"convert in.png -channel A -threshold 60% +channel +dither -colors 9 PNG8:transparent.png", 0.004f},
        {"convert opaque.png -colorspace gray -depth 16 grey.png", 2e-5f},
        {"convert opaque.png -colorspace gray -depth 2 grey2.png", 0.004f},
        {"convert in.png -interlace PNG interlaced.png", 2e-5f},
        {"convert opaque.png -quality 90 a.jpg", 0.004f},
        {"convert opaque.png -quality 90 -interlace JPEG progressive.jpg", 0.004f},
        {"convert opaque.png -colorspace gray grey.jpg", 0.004f},
        {"convert opaque.png -colorspace CMYK -quality 95 cmyk.jpg", 0.02f},

        {"convert opaque.png -threshold 50% -type Bilevel -compress Group4 fax.tif", 0.004f},
        {"convert opaque.png +dither -monochrome -depth 1 -compress None -define "
         "quantum:polarity=min-is-white "
         "white.tif",
         0.004f},
        {"convert opaque.png -colorspace gray -depth 4 grey4.tif", 0.004f},
        {"convert in.png -colorspace gray -depth 8 greyalpha.tif", 0.004f},
        {"convert opaque.png -colorspace gray -depth 16 -endian MSB -compress LZW grey16.tif", 2e-5f},
        {"convert opaque.png -colorspace gray -define quantum:format=floating-point -depth 32 grey32f.tif",
         2e-5f},
        {"convert opaque.png -depth 8 +dither -colors 9 -type Palette -compress RLE palette.tif", 0.004f},
        {"convert opaque.png -depth 12 -compress Zip deep12.tif", 3e-4f},
        {"convert opaque.png -depth 16 -define tiff:predictor=2 -compress Zip predicted.tif", 2e-5f},
        {"convert opaque.png -depth 32 -endian MSB deep32.tif", 2e-5f},
        {"convert opaque.png -define quantum:format=floating-point -depth 64 double.tif", 2e-5f},
        {"convert opaque.png -depth 16 -define tiff:tile-geometry=16x16 -compress LZW tiled.tif", 2e-5f},
        {"convert opaque.png -depth 16 -interlace Plane planes.tif", 2e-5f},
        {"convert opaque.png -depth 8 -compress None a.tif && tiffcp -c jpeg:95 -r 16 a.tif ycbcr.tif",
         0.02f},
        {"convert opaque.png -depth 8 -colorspace CMYK cmyk.tif", 0.01f},
        {"convert opaque.png -depth 8 a.tif && tiffcp -p separate -t -w 16 -l 32 a.tif tiledplanes.tif",
         0.004f},
    };
    for (const Case& c : cases) {
        run(c.command);
        // The output file must be the last word of a command. A format prefix is cut off:
        // PNG8:transparent.png becomes transparent.png. Without a colon find gives npos, and npos
        // + 1 wraps to 0, which keeps the whole name.
        const std::string name = strrchr(c.command, ' ') + 1, plain = name.substr(name.find(':') + 1);
        expectSame(load(plain), loadOutside(plain), c.tolerance, c.command);
    }
}

// Rewrites the orientation tag alone and leaves the pixels as stored, so any turn seen is the
// loader's work.
TEST_F(Codecs, TiffOrientationTurnsTheImage) {
    PixelSource source(width, height, testColor);
    ASSERT_EQ(SaveImageFile("a.tif", &source, 0, 1, -1).getErrorCode(), 0);
    const LoadedImage upright = load("a.tif");
    for (int orientation = 1; orientation <= 8; orientation++) {
        run("tiffset -s 274 " + std::to_string(orientation) + " a.tif");
        const LoadedImage turned = load("a.tif");
        // Orientations 5 to 8 are expected at the same corners as 1 to 4, with rows and columns
        // not exchanged. For 3 the turn is 2, so the first pixel lies at (36, 20) and the one from
        // (3, 1) at (33, 19).
        const int turn = (orientation - 1) % 4;
        const int x = turn == 1 || turn == 2 ? width - 1 : 0, y = turn >= 2 ? height - 1 : 0;
        EXPECT_EQ(turned.at(x, y), upright.at(0, 0)) << orientation;
        EXPECT_EQ(turned.at(std::abs(x - 3), std::abs(y - 1)), upright.at(3, 1)) << orientation;
    }
}

// Values far above 1 must survive loading instead of being cut to the range of a byte.
TEST_F(Codecs, LogarithmicTiffKeepsItsRange) {
    for (const int photometric : {PHOTOMETRIC_LOGL, PHOTOMETRIC_LOGLUV}) {
        const int samples = photometric == PHOTOMETRIC_LOGL ? 1 : 3;
        TIFF* tiff = TIFFOpen("log.tif", "w");
        TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, 2);
        TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, 1);
        TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, samples);
        TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
        TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_SGILOG);
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, photometric);
        TIFFSetField(tiff, TIFFTAG_SGILOGDATAFMT, SGILOGDATAFMT_FLOAT);
        // LogLuv takes three floats a pixel, X, Y and Z, so the second pixel is (0.25, 0.5,
        // 0.125). LogL takes one, so its two pixels are both 20 and the check of the second is
        // left to LogLuv.
        float values[6] = {20, 20, 20, 0.25f, 0.5f, 0.125f};
        TIFFWriteScanline(tiff, values, 0, 0);
        // The directory is written on closing, so this has to come before the load.
        TIFFClose(tiff);

        const LoadedImage image = load("log.tif");
        EXPECT_NEAR(image.at(0, 0).color.r, 20 * 1.0001f, 0.5f);
        EXPECT_NEAR(image.at(0, 0).color.g, 20, 0.5f);
        EXPECT_NEAR(image.at(0, 0).color.b, 20, 0.5f);
        if (samples == 3) {
            EXPECT_NEAR(image.at(1, 0).color.g, 0.7391f, 0.02f);
        }
    }
}

// Cuts or patches valid files and expects a certain error code for each kind of damage. Then come
// JPEG files that may load in part, and files whose tags contradict their data.
TEST_F(Codecs, DamagedFilesAreRefused) {
    struct Case {
        const char* name; // of the whole file
        double kept;      // so much of it
        size_t place;     // where the four bytes go, when there are any
        const char* bytes;
        int code;
    };
    const Case cases[] = {
        {"a.png", 0.5, 0, "", 3},
        {"a.png", 1, 16, "\x00\x0F\x00\x00", 3}, // 983040 columns
        {"a.png", 0, 0, "", 3},
        {"a.jpg", 0.1, 0, "", 3},
        {"a.jpg", 1, 163, "\xFF\x00\xFF\x00", 3}, // 65280 rows and columns
        {"a.tif", 0, 0, "", 3},
        {"a.tif", 0.9, 0, "", 3}, // the directory stands at the end
        {"a.exr", 0.9, 0, "", 2},
        {"a.exr", 0.1, 0, "", 2},
    };
    PixelSource source(width, height, testColor);
    // The image libraries may report damage on standard error; the text is collected and dropped
    // to keep the test's output readable.
    testing::internal::CaptureStderr();
    for (const Case& c : cases) {
        // Written anew for each case, as the one before has cut or patched the file of that name.
        ASSERT_EQ(SaveImageFile(c.name, &source, 0, -1, -1).getErrorCode(), 0);
        fs::resize_file(c.name, size_t(double(fs::file_size(c.name)) * c.kept));
        // The patch for PNG begins with a zero byte and looks like an empty string, so the place
        // has to be asked too. Opening for reading and writing keeps the rest of the file, and the
        // temporary stream closes before the load.
        if (*c.bytes || c.place)
            std::fstream(c.name, std::ios::in | std::ios::out | std::ios::binary)
                .seekp(long(c.place))
                .write(c.bytes, 4);
        LoadedImage image;
        EXPECT_EQ(LoadImageBuffer(c.name, &image, nullptr).getErrorCode(), c.code)
            << c.name << " " << c.kept << " " << c.place;
    }
    testing::internal::GetCapturedStderr();

    // A photograph that was not copied whole shows what there is, and says so.
    ASSERT_EQ(SaveImageFile("a.jpg", &source, 0, -1, -1).getErrorCode(), 0);
    run("convert a.jpg -interlace JPEG progressive.jpg");
    for (const char* name : {"a.jpg", "progressive.jpg"}) {
        const uintmax_t size = fs::file_size(name);
        // Both sizes come from the whole file, and the longer one goes first because the file is
        // cut in place. Without its last two bytes a JPEG lacks just the end marker and does not
        // count as cut.
        for (const auto& [kept, isCut] :
             {std::pair{size - 2, false}, {size * 2 / 3, true}}) { // a mark ends it
            fs::resize_file(name, kept);
            IMGINFO info;
            LoadedImage image;
            EXPECT_EQ(LoadImageBuffer(name, &image, &info).getErrorCode(), 0);
            EXPECT_EQ(info.isCut, isCut) << name;
        }
    }

    // TIFF files whose tags do not fit their data, and what the formats have but we do not take.
    ASSERT_EQ(SaveImageFile("in.png", &source, 0, 1, -1).getErrorCode(), 0);
    // The tags by number: 320 is the colour map, which gets removed, 256 the width and 257 the
    // height, which becomes 40 where there is data for 21 rows. The last file is grey with alpha.
    const std::pair<const char*, int> others[] = {
        {"convert in.png -alpha off +dither -colors 9 -type Palette a.tif && tiffset -u 320 a.tif", 3},
        {"convert in.png -alpha off -depth 8 -compress None a.tif && tiffset -s 256 30000 a.tif", 3},
        {"convert in.png -alpha off -depth 8 -compress LZW a.tif && tiffset -s 257 40 a.tif", 2},
        {"convert in.png -colorspace gray -define png:color-type=4 a.png", 5},
    };
    for (const auto& [command, code] : others) {
        run(command);
        LoadedImage image;
        EXPECT_EQ(LoadImageBuffer(strrchr(command, ' ') + 1, &image, nullptr).getErrorCode(), code)
            << command;
        // A refused file must not leave a half-filled image with the caller.
        EXPECT_TRUE(image.pixels.empty()) << command;
    }
}

// Lowers the soft limit alone. A lowered hard limit could not be raised again by an ordinary
// process.
static void setFileSizeLimit(rlim_t bytes) {
    const rlimit limit{bytes, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &limit);
}

// Saves over a good file and makes that fail in two ways, by a limit on the file size and by a
// source that stops delivering. The old file must stay whole and nothing else may remain in the
// folder.
TEST_F(Codecs, FailedWritesKeepTheOldFile) {
    struct Interrupted : PixelSource {
        using PixelSource::PixelSource;
        // Returns 0 without asking the base class once r[1] reaches 10, which the save has to take
        // as a failure.
        int getPixels(int c, int a, const int r[6], int format, int size, void* buffer, int bgr, int n,
                      KUtils::PixelFilter** filters) override {
            return r[1] < 10 && PixelSource::getPixels(c, a, r, format, size, buffer, bgr, n, filters);
        }
    } interrupted(width, height, testColor);
    PixelSource source(width, height, testColor);
    // The signal would end the process by default; when it is ignored, the write itself fails and
    // the codec gets to see the error.
    std::signal(SIGXFSZ, SIG_IGN);
    testing::internal::CaptureStderr();
    for (const char* name : {"a.png", "a.jpg", "a.exr", "a.tif"}) {
        ASSERT_EQ(SaveImageFile(name, &source, 0, 1, -1).getErrorCode(), 0) << name;
        const auto size = fs::file_size(name);
        // One byte too few may show no sooner than the last data are flushed, half the size while
        // pixels are still being written.
        for (const auto room : {size - 1, size / 2}) { // what a full disk takes
            setFileSizeLimit(room);
            const int code = SaveImageFile(name, &source, 0, 1, -1).getErrorCode();
            // Lifted before the check, so that neither the test's own output nor the next save
            // runs into it.
            setFileSizeLimit(RLIM_INFINITY);
            EXPECT_EQ(code, 7) << name << ", " << room << " of " << size;
        }
        EXPECT_EQ(SaveImageFile(name, &interrupted, 0, 1, -1).getErrorCode(), 7) << name;
        EXPECT_EQ(fs::file_size(name), size) << name;
        load(name);
    }
    testing::internal::GetCapturedStderr();
    // One file for each format; a forgotten temporary file would raise the number.
    EXPECT_EQ(std::distance(fs::directory_iterator("."), {}), 4) << "something was left behind";
}
