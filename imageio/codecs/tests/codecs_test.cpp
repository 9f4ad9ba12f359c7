// The library codecs against themselves and against other programs.

#include "imageio/codecs/tests/codec_fixture.h"

// Saves a smooth image in each format and depth, without and with alpha, then compares it with
// what our loader and another program read from the file.
TEST_F(Codecs, WhatIsWrittenReadsBack) {
    struct Case {
        const char* name;
        int bits;
        bool interleaved;
        float tolerance; // of a smooth image
    };
    // The tolerances allow about one step of the depth: 1/255 is 0.0039 and 1/65535 is 0.000015.
    // Floats of 32 bits must come back exactly.
    const Case cases[] = {
        {"a.png", 8, false, 0.004f}, {"b.png", 16, false, 2e-5f}, {"c.tif", 8, false, 0.004f},
        {"d.tif", 8, true, 0.004f},  {"e.tif", 16, false, 2e-5f}, {"f.tif", 16, true, 2e-5f},
        {"g.tif", 32, false, 0},     {"h.tif", 32, true, 0},      {"i.tif", 12, false, 0.004f}, // taken as 8
    };
    for (const Case& c : cases)
        for (int alpha : {-1, 1}) {
            // The settings are global, so every case sets them before it saves. The one that
            // belongs to the other format has no effect on the file.
            imageWriterSettings.pngBits = imageWriterSettings.tiffBits = c.bits;
            imageWriterSettings.tiffInterleaved = c.interleaved;
            PixelSource source(width, height, testColor);
            ASSERT_EQ(SaveImageFile(c.name, &source, 0, alpha, -1).getErrorCode(), 0) << c.name;

            IMGINFO info;
            LoadedImage expected;
            expected.setSize(width, height);
            expected.pixels = source.pixels;
            // A file without alpha loads as opaque, whatever alpha the source has.
            if (alpha < 0)
                for (AColor& pixel : expected.pixels) pixel.alpha = 1;
            expectSame(load(c.name, &info), expected, c.tolerance, c.name);
            LoadedImage outside = loadOutside(c.name);
            if (fs::path(c.name).extension() ==
                ".tif") // colours of TIFF files are divided by their alpha there
                for (AColor& pixel : outside.pixels) pixel.color *= pixel.alpha;
            // The way through the other program is never held to less than 4e-5, not even for the
            // float files that our own loader must read exactly.
            expectSame(outside, expected, std::max(c.tolerance, 4e-5f), c.name);
            // The 12-bit case must be described as the 8-bit file it became. With alpha, 16 bits
            // give 64 bits and 8 bytes per pixel.
            const int bits = c.bits == 12 ? 8 : c.bits, channels = alpha < 0 ? 3 : 4;
            EXPECT_EQ(info.bitsPerPixel, bits * channels) << c.name;
            EXPECT_EQ(info.channels, channels) << c.name;
            EXPECT_EQ(info.bytesPerPixel, bits * channels / 8) << c.name;
        }
    // Both alpha variants use the same name, so these tools see the second one, with alpha.
    run("pngcheck -q a.png b.png && tiffinfo -D c.tif d.tif e.tif f.tif g.tif h.tif > /dev/null");
    // Nine entries are the files of the cases, which leaves room for exactly one more. A temporary
    // file that a writer forgot would raise the count.
    EXPECT_EQ(std::distance(fs::directory_iterator("."), {}), 10) << "something else was left behind";
}

TEST_F(Codecs, FilesOfOtherProgramsLoad) {
    PixelSource source(width, height, testColor);
    // 16 bits, so that the source files are fine enough for the cases with a tolerance of 2e-5.
    imageWriterSettings.pngBits = 16;
    ASSERT_EQ(SaveImageFile("in.png", &source, 0, 1, -1).getErrorCode(), 0);
    ASSERT_EQ(SaveImageFile("opaque.png", &source, 0, -1, -1).getErrorCode(), 0);

    struct Case {
        const char* command; // makes the file that its last word names
        float tolerance;
    };
    // Both sides of the comparison read the same converted file, so what a lossy format or a small
    // palette changed does not count, only how the two readers differ. The tolerances follow the
    // depth: a 12-bit step is 1/4095, about 0.00024, hence 3e-4. The YCbCr and CMYK files get more
    // room.
    const Case cases[] = {
        {"convert opaque.png -type Palette -colors 9 palette.png", 0.004f},
        {"convert in.png -channel A -threshold 60% +channel -colors 9 PNG8:transparent.png", 0.004f},
        {"convert opaque.png -colorspace gray -depth 16 grey.png", 2e-5f},
        {"convert opaque.png -colorspace gray -depth 2 grey2.png", 0.004f},
        {"convert in.png -interlace PNG interlaced.png", 2e-5f},
        {"convert opaque.png -quality 90 a.jpg", 0.004f},
        {"convert opaque.png -quality 90 -interlace JPEG progressive.jpg", 0.004f},
        {"convert opaque.png -colorspace gray grey.jpg", 0.004f},

        {"convert opaque.png -type Bilevel -compress Group4 fax.tif", 0.004f},
        {"convert opaque.png -monochrome -depth 1 -compress None -define quantum:polarity=min-is-white "
         "white.tif",
         0.004f},
        {"convert opaque.png -colorspace gray -depth 4 grey4.tif", 0.004f},
        {"convert opaque.png -colorspace gray -depth 16 -endian MSB -compress LZW grey16.tif", 2e-5f},
        {"convert opaque.png -colorspace gray -define quantum:format=floating-point -depth 32 grey32f.tif",
         2e-5f},
        {"convert opaque.png -depth 8 -type Palette -colors 9 -compress RLE palette.tif", 0.004f},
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
        // Takes the last word and drops a format prefix: PNG8:transparent.png gives
        // transparent.png. Without a colon find() returns npos, and npos + 1 is 0, so the whole
        // name stays.
        const std::string name = strrchr(c.command, ' ') + 1, plain = name.substr(name.find(':') + 1);
        expectSame(load(plain), loadOutside(plain), c.tolerance, c.command);
    }
}

// Writes one file, changes only its orientation tag and checks where two known pixels end up.
TEST_F(Codecs, TiffOrientationTurnsTheImage) {
    PixelSource source(width, height, testColor);
    ASSERT_EQ(SaveImageFile("a.tif", &source, 0, 1, -1).getErrorCode(), 0);
    // The reference is loaded before the tag is changed; the loop starts with 1, which must give
    // the same picture.
    const LoadedImage upright = load("a.tif");
    for (int orientation = 1; orientation <= 8; orientation++) {
        run("tiffset -s 274 " + std::to_string(orientation) + " a.tif");
        const LoadedImage turned = load("a.tif");
        // Orientations 5 to 8 are expected to land like 1 to 4, with width and height not
        // exchanged. For 3, turn is 2 and the first pixel is looked for at width - 1, height - 1.
        const int turn = (orientation - 1) % 4;
        const int x = turn == 1 || turn == 2 ? width - 1 : 0, y = turn >= 2 ? height - 1 : 0;
        EXPECT_EQ(turned.at(x, y), upright.at(0, 0)) << orientation;
        // A second pixel, 3 across and 1 down, shows the direction of rows and columns, which the
        // corner alone does not. abs() counts inwards from either side: 0 gives 3, width - 1 gives
        // width - 4.
        EXPECT_EQ(turned.at(std::abs(x - 3), std::abs(y - 1)), upright.at(3, 1)) << orientation;
    }
}
