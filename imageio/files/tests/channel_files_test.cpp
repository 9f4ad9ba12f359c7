/*
 * Checks the names of channel files, the saving of a source's channels, the saving of float pixels
 * in nine formats, and the parsing of numbers. The names are compared as text without touching the
 * disk. The file tests write into the fixture's folder, then list it or read the images back with
 * the loaders. Error codes are compared as plain numbers.
 */
#include "imageio/files/channel_files.h"

#include "imageio/codec/numbers.h"
#include "imageio/files/pixel_files.h"
#include "imageio/files/tests/file_test.h"

#include <gmock/gmock.h>

using ChannelFiles = FileTest;

TEST(ChannelFileNames, SuffixesFoldersAndFrames) {
    struct Case {
        const char* base;
        KUtils::ChannelInfo channel;
        bool folders, suffixMain, frame;
        const char* expected;
        bool applied;
    };
    const KUtils::ChannelInfo depth{1, "Z Depth", 117}, color{2, "RGB color", 126};
    // A frame number replaces "#" or, without one, goes before the extension. In the last two rows
    // the channel's name looks like a path: its slash and a bare ".." become underscores, so the
    // file stays below "out".
    const Case cases[] = {
        {"beauty.png", depth, false, false, false, "beauty.Z_Depth.png", false},
        {"out/beauty.png", depth, true, false, false, "out/Z Depth/beauty.Z_Depth.png", true},
        {"beauty.png", depth, true, false, false, "Z Depth/beauty.Z_Depth.png", true},
        {"out/beauty.png", color, true, false, false, "out/beauty.png", false},
        {"out/beauty.png", color, false, true, false, "out/beauty.png", false},
        {"out/beauty.png", color, true, true, false, "out/rgba/beauty.rgba.png", true},
        {"a.#.png", depth, false, false, true, "a.0012.Z_Depth.png", false},
        {"a.png", color, false, false, true, "a.0012.png", false},
        {"out/a.png", {1, "../x", 1000}, true, false, false, "out/.._x/a.___x.png", true},
        {"out/a.png", {1, "..", 1000}, true, false, false, "out/__/a.__.png", true},
    };
    for (const Case& c : cases) {
        std::string name;
        EXPECT_EQ(makeChannelFileName(c.base, c.channel, '.', c.frame, 12, 4, &name, c.folders, c.suffixMain),
                  c.applied);
        EXPECT_EQ(name, c.expected);
    }
}

TEST_F(ChannelFiles, OneFileAChannel) {
    using testing::UnorderedElementsAre;
    // Red rises from 0 to 1 across the five columns and green down the four rows; alpha is 0.5
    // throughout.
    PixelSource source(5, 4, [](int x, int y) { return AColor(x / 4.0f, y / 3.0f, 0, 0.5f); });
    const auto save = [&](int flags, bool folders) {
        const ErrorCode error =
            saveImageChannels(path("a.png").c_str(), &source, -1, 7, '_', 3, folders, flags, false);
        std::vector<std::string> files;
        // path("") is the folder with its final slash, so cutting off that length leaves names
        // relative to it.
        for (const auto& entry : std::filesystem::recursive_directory_iterator(path("")))
            if (entry.is_regular_file()) files.push_back(entry.path().string().substr(path("").size()));
        // Emptied after each save, so that a listing shows only the files of its own call.
        std::filesystem::remove_all(path(""));
        std::filesystem::create_directory(path(""));
        return std::pair(error.getErrorCode(), files);
    };
    // The source refuses to hand out its alpha as a picture: an error, and the other channel is saved all the
    // same.
    EXPECT_THAT(save(0, false), testing::Pair(7, UnorderedElementsAre("a.png")));
    // The main channel stays out of a folder although folders are on, because its suffix is off.
    // Frame 7 with three digits gives 007.
    EXPECT_THAT(save(KUtils::writerNoSeparateAlpha | KUtils::writerFrameNumber, true),
                testing::Pair(0, UnorderedElementsAre("a.007.png")));
    // With nothing left to save the call succeeds and writes no file.
    EXPECT_THAT(save(KUtils::writerNoSeparateAlpha | KUtils::writerNoRGB, true),
                testing::Pair(0, testing::IsEmpty()));

    for (const auto& [flags, channels] :
         {std::pair(KUtils::writerNoSeparateAlpha, 4),
          {KUtils::WriterFlags(KUtils::writerNoSeparateAlpha | KUtils::writerNoAlpha), 3}}) {
        saveImageChannels(path("a.png").c_str(), &source, -1, 0, '.', 4, false, flags, false);
        IMGINFO info;
        ASSERT_EQ(LoadImageHeader(path("a.png").c_str(), &info).getErrorCode(), 0);
        EXPECT_EQ(info.channels, channels);
    }
}

TEST_F(ChannelFiles, PixelsInMemoryGoIntoEveryFormat) {
    const float pixels[] = {1.5f, 0.5f, -1, 1, 1.5f, 0.5f, -1, 1};
    IMGINFO info = {}, packedInfo;
    info.width = 2;
    info.height = 1;
    // 1.5 is limited to FF, 0.5 is cut to 7F, -1 becomes 00, and the alpha of 1 is the leading FF.
    EXPECT_EQ(convertToRGBA32(&info, pixels, &packedInfo)[0], 0xFFFF7F00u);
    for (const char* name :
         {"a.png", "a.tga", "a.jpg", "a.bmp", "a.exr", "a.sgi", "a.pic", "a.tif", "a.hdr"}) {
        ASSERT_EQ(SaveFloatImageFile(path(name).c_str(), &info, pixels).getErrorCode(), 0) << name;
        LoadedImage image;
        ASSERT_EQ(LoadImageBuffer(path(name).c_str(), &image, nullptr).getErrorCode(), 0) << name;
        ASSERT_EQ(image.pixels.size(), 2u) << name;
        // The tolerance covers the packing, where 0.5 comes back as 127 / 255, about 0.498.
        // Reading the second pixel also checks the step from one pixel to the next.
        EXPECT_NEAR(image.at(1, 0).color.g, 0.5f, 0.01f) << name;
        EXPECT_NEAR(image.at(1, 0).alpha, 1, 0.01f) << name;
    }
    // The type is known by its name but has no writer.
    EXPECT_EQ(SaveFloatImageFile(path("a.psd").c_str(), &info, pixels).getErrorCode(), 5);
}

TEST(Numbers, WholeTextsOnly) {
    int i = 0;
    float f = 0;
    EXPECT_TRUE(parseInt("+12", &i) && i == 12);
    // A number out of range is accepted and limited to the nearest int.
    EXPECT_TRUE(parseInt("-99999999999", &i) && i == INT32_MIN);
    EXPECT_TRUE(parseFloat("1.5e3", &f) && f == 1500);
    // Blanks in front and anything after the digits are refused, so "1.5" is not cut to 1.
    for (const char* text : {"", "1-2", " 1", "1.5", "x"}) EXPECT_FALSE(parseInt(text, &i)) << text;
    for (const char* text : {"", ".5", "1x", "e1"}) EXPECT_FALSE(parseFloat(text, &f)) << text;
}
