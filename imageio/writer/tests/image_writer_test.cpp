/*
 * Saves small pictures through the writer's interfaces and checks the files by loading them, by
 * outside tools or by their names. The fixture gives each test a fresh writer and a region of 16
 * by 8 pixels, which is passed to save() and also set in the raw settings for whole renders. Other
 * tests limit the file size, change the attributes from a second thread, or compare two writers
 * that share the settings of the formats.
 */
#include "imageio/files/tests/file_test.h"
#include "imageio/klimg/ri_file.h"
#include "imageio/region/basic_channels.h"
#include "imageio/region/region_data.h"

#include <gmock/gmock.h>

#include <csignal>
#include <set>
#include <sys/resource.h>
#include <thread>

using namespace KUtils;
using testing::UnorderedElementsAre;

namespace {

// While it lives no file grows over so many bytes, as on a full disk.
class FullDisk {
public:
    // By default SIGXFSZ ends the process when a file passes the limit. Ignored, it lets the write
    // fail with an error that the writer can report. The signal must be off before the limit is
    // set.
    explicit FullDisk(rlim_t bytes) : oldHandler(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &old);
        // Lowers only the soft limit. The hard one stays, as a process without privileges could
        // not raise it again in the destructor.
        const rlimit limit = {bytes, old.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() {
        // Lifts the limit before the old handler returns, so that no write in between can end the
        // process.
        setrlimit(RLIMIT_FSIZE, &old);
        std::signal(SIGXFSZ, oldHandler);
    }

private:
    rlimit old;
    void (*oldHandler)(int);
};

class ImageWriter : public FileTest {
protected:
    // The writer exists already, since members are initialized before this body runs; settings()
    // depends on that.
    ImageWriter() {
        image.setPlainChannels(3);
        image.setChannelInfo(0, channelTypeColor, channelRGBColor, "RGB color");
        image.setChannelInfo(1, channelTypeColor, channelAlphaElement, "Alpha");
        image.setChannelInfo(2, channelTypeFloat, channelZDepth, "Z Depth");
        // The last two numbers are ends that lie outside: columns 0 to 15 and rows 0 to 7, so 128
        // pixels.
        const int region[] = {0, 0, 16, 8};
        image.setRegion(region);
        image.allocBuffers();
        for (int i = 0; i < 16 * 8; i++) {
            // Columns 0 to 7 are orange and 8 to 15 blue, so a mirrored picture or swapped red and
            // blue would show.
            image.getChannel(0)->pixels<Color>()[i] = i % 16 < 8 ? Color(1, 0.5f, 0) : Color(0, 0.5f, 1);
            image.getChannel(1)->pixels<Color>()[i] = Color::white();
            image.getChannel(2)->pixels<float>()[i] = 0.5f;
        }
        auto* raw = settings<RawImageSettingsInterface>();
        raw->setWidth(16);
        raw->setHeight(8);
        raw->setRegionData(&image);
    }
    ~ImageWriter() override { deleteDefaultImageWriter(writer); }

    template<class T> T* settings() { return queryInterface<T>(writer->getPlugin()); }
    std::set<std::string> listFiles(const std::string& folder = "") {
        std::set<std::string> names;
        // Does not descend into folders, but lists them by name beside the files.
        for (const auto& entry : std::filesystem::directory_iterator(path(folder)))
            names.insert(entry.path().filename());
        return names;
    }

    KLRegionData image;
    ImageWriterInterface* writer = newDefaultImageWriter();
};

constexpr const char* formats[] = {"png", "bmp", "tga", "hdr", "sgi", "jpg", "exr", "pic", "tif"};

TEST_F(ImageWriter, SavesEveryFormatByName) {
    for (std::string format : formats) {
        SCOPED_TRACE(format);
        const std::string name = path("image." + format);
        ASSERT_FALSE(writer->save(name.c_str(), -1, &image, writerNoSeparateAlpha, 0).error());
        LoadedImage loaded;
        IMGINFO info;
        ASSERT_FALSE(LoadImageBuffer(name.c_str(), &loaded, &info).error());
        ASSERT_EQ(info.width, 16);
        // Both points lie well away from the edge at column 8, where lossy compression could mix
        // the colors. The tolerance of 0.02 is about five steps of 255.
        const AColor left = loaded.at(2, 3), right = loaded.at(13, 3);
        for (float difference : {left.color.r - 1, left.color.g - 0.5f, left.color.b, right.color.b - 1})
            EXPECT_NEAR(difference, 0, 0.02);
    }
    const std::string name = path("image.klimg");
    // KLIMG takes no pixels from the argument, so null must do.
    ASSERT_FALSE(writer->save(name.c_str(), -1, nullptr, 0, 0).error()) << "takes the region of its settings";
    RIFile file;
    ASSERT_FALSE(file.Open(name.c_str()).error());
    ASSERT_EQ(file.ReadInfoTags(), 0);
    EXPECT_EQ(file.getTagInfo(file.findTag(tagResolution, 0))->tag.p[0], 16);
    EXPECT_EQ(file.getTagInfo(file.findNextRegionTag(-1))->tag.p[7], 2);
    EXPECT_TRUE(writer->save(path("image.xyz").c_str(), -1, &image, 0, 0).error());
}

// A surface of 0.8 covers all of the first pixel, a half of the second and nothing of the third, before a sky
// of 0.2. The second row is the first one mirrored. Files with alpha show no sky when they are laid over red
// as their format wants it; others show it.
TEST_F(ImageWriter, PicturesWithAlphaLieOverAnyBackground) {
    RGBChannelCallback color;
    AlphaChannelCallback alpha;
    Table<RegionChannelCallback*> channels;
    channels.append(&color);
    channels.append(&alpha);
    KLRegionData picture;
    const int region[] = {0, 0, 3, 2};
    // Colors are already multiplied by alpha and include the sky: the half pixel is 0.8 * 0.5 +
    // 0.2 * 0.5 = 0.5.
    const AColor full{0.8f, 0.8f, 0.8f, 1}, half{0.5f, 0.5f, 0.5f, 0.5f}, none{0.2f, 0.2f, 0.2f, 0};
    const AColor pixels[][3] = {{full, half, none}, {none, half, full}};
    // The part of the sky in each pixel, 0.2 * (1 - alpha): 0, 0.1 and 0.2. Taken off the half
    // pixel, it leaves 0.4.
    const Color sky[][3] = {{Color(), Color(0.1f), Color(0.2f)}, {Color(0.2f), Color(0.1f), Color()}};
    auto* raw = settings<RawImageSettingsInterface>();
    raw->setWidth(3);
    raw->setHeight(2);
    raw->setPixelAspect(1);
    raw->setRegionData(&picture);

    // The half pixel without sky is 0.4, and half of the red comes on top: 0.9, 0.4, 0.4.
    const Color red(1, 0, 0), overRed[] = {Color(0.8f), {0.9f, 0.4f, 0.4f}, red};
    // Says how to read a loaded pixel: straight colors still have to be multiplied by alpha,
    // multiplied ones are ready, and opaque files have alpha 1 with the sky in the color.
    enum Kind { straight, multiplied, opaque };
    const struct {
        const char* name;
        Kind kind;
        int flags = writerNoSeparateAlpha;
    } files[] = {{"a.png", straight},
                 {"a.tga", straight},
                 {"a.exr", multiplied},
                 {"whole.exr", multiplied, writerOneFile},
                 {"a.sgi", multiplied},
                 {"a.pic", multiplied},
                 {"a.tif", multiplied},
                 {"a.bmp", opaque},
                 {"a.hdr", opaque},
                 {"b.png", opaque, writerNoSeparateAlpha | writerNoAlpha},
                 {"whole_opaque.exr", opaque, writerOneFile | writerNoAlpha}};
    for (const auto& file : files) {
        SCOPED_TRACE(file.name);
        // Laid out anew for each file, because writerNoAlpha changes the layout; pixels and sky
        // are therefore set again below.
        picture.layOut(region, channels, false, !(file.flags & writerNoAlpha));
        for (int y = 0; y < 2; y++) {
            picture.setRowPixels(0, y, 3, pixels[y], 0, 1);
            picture.setRowBackdrop(0, y, 3, sky[y]);
        }
        // Needed in each round, since saving a whole render with writerNoAlpha blanks the alpha
        // entry in the writer's table.
        raw->setChannels(&channels);
        ASSERT_FALSE(writer->save(path(file.name).c_str(), -1, &picture, file.flags, 0).error());
        LoadedImage saved;
        ASSERT_FALSE(LoadImageBuffer(path(file.name).c_str(), &saved, nullptr).error());
        for (int i = 0; i < 6; i++) {
            const int x = i % 3, y = i / 3;
            const AColor pixel = saved.at(x, y);
            // The half pixel of a straight file holds 0.8 with alpha 0.5, which gives 0.4 here,
            // the same as a multiplied file holds.
            const Color part = file.kind == straight ? pixel.color * pixel.alpha : pixel.color;
            const Color shown = part + red * (1 - pixel.alpha);
            // The second row is mirrored, so its pixel 0 is compared with entry 2, plain red.
            const Color expected = file.kind == opaque ? pixels[y][x].color : overRed[y ? 2 - x : x];
            if (file.kind == opaque) EXPECT_EQ(pixel.alpha, 1);
            for (int c = 0; c < 3; c++)
                EXPECT_NEAR(shown[c], expected[c], 0.006f) << "pixel " << x << ", " << y;
        }
    }
    convert("a.tif -background red -flatten -depth 8 flat.png"); // goes by the file's own mark
    // The same colors in bytes: 0.8 is 204, 0.9 is 230 after rounding, and 0.4 is 102.
    expectNear(pixelsByTools("flat.png"), {204, 204, 204, 255, 230, 102, 102, 255, 255, 0,   0,   255,
                                           255, 0,   0,   255, 230, 102, 102, 255, 204, 204, 204, 255},
               1);
}

TEST_F(ImageWriter, NamesFilesAsTold) {
    auto* names = settings<FileNameFormatInterface>();
    auto save = [&](const char* name, int flags) {
        // Frame 7 is passed each time but may show up only in names saved with writerFrameNumber.
        EXPECT_FALSE(writer->save(path(name).c_str(), -1, &image, flags, 7).error());
    };
    save("a.png", 0);
    // The main channel keeps the plain name, and the space in "Z Depth" becomes an underscore.
    EXPECT_THAT(listFiles(), UnorderedElementsAre("a.png", "a.Alpha.png", "a.Z_Depth.png"));
    save("b.klimg", writerFrameNumber);
    // The number takes the place of the # instead of going before the extension.
    save("#.c.klimg", writerFrameNumber);
    names->setSeparator('_');
    names->setFrameDigits(2);
    save("d.png", writerNoSeparateAlpha | writerFrameNumber);
    char out[64];
    EXPECT_FALSE(writer->getOutputFileName("d.png", 0, writerFrameNumber, 7, out, sizeof out));
    EXPECT_STREQ(out, "d.07.png");
    EXPECT_THAT(listFiles(),
                testing::IsSupersetOf({"b.0007.klimg", "0007.c.klimg", "d.07.png", "d_Z_Depth.07.png"}));
    names->setChannelFolders(true);
    save("e.png", writerNoSeparateAlpha);
    // The folder keeps the space of the channel's name, while the file name does not.
    EXPECT_THAT(listFiles("Z Depth"), UnorderedElementsAre("e_Z_Depth.png"));
}

TEST_F(ImageWriter, KeepsOldImageUntilNewOneIsWhole) {
    for (std::string format : {"png", "bmp", "tga", "hdr", "sgi", "jpg", "exr", "pic", "tif", "klimg"}) {
        SCOPED_TRACE(format);
        const std::string name = path("image." + format);
        auto save = [&] {
            return writer->save(name.c_str(), -1, &image, writerNoSeparateAlpha | writerNoAlpha, 0);
        };
        writeBytes(name, text("the old one"));
        // With 0 the first byte fails already; with 60 a file can be begun and then breaks off.
        for (rlim_t size : {0, 60}) {
            FullDisk disk(size);
            EXPECT_TRUE(save().error());
        }
        EXPECT_EQ(readBytes(name), text("the old one"));
        EXPECT_FALSE(save().error());
        // Shows that the limit of 60 bytes really was too small for this format.
        EXPECT_GT(readBytes(name).size(), 60u);
        const std::string nowhere = path("missing/image." + format);
        EXPECT_TRUE(writer->save(nowhere.c_str(), -1, &image, 0, 0).error());
    }
    // The depth files are called image.Z_Depth and so on, so they pass too; a leftover under
    // another kind of name does not.
    for (const std::string& name : listFiles())
        EXPECT_TRUE(name.starts_with("image.")) << name << " was left behind";
}

TEST_F(ImageWriter, WritesWhileAnotherRenderSetsItsAttributes) {
    // The thread is asked to stop and joined when this goes out of scope, even if an assertion
    // leaves the test early, so it never touches a deleted writer.
    std::jthread other([this](const std::stop_token& stop) {
        // The text is too long to be kept inside a string object, so a save that read it without
        // the lock could meet freed memory.
        while (!stop.stop_requested())
            settings<ExrSettingsInterface>()->setAttributes(
                "comment=longer than any text that needs no memory");
    });
    for (int i = 0; i < 100; i++)
        ASSERT_FALSE(writer->save(path("a.exr").c_str(), -1, &image, writerNoSeparateAlpha, 0).error());
}

TEST_F(ImageWriter, SharesWhatTheUserChose) {
    ImageWriterInterface* other = newDefaultImageWriter();
    settings<PngSettingsInterface>()->setBits(16);
    settings<ExrSettingsInterface>()->setAttributes("a=1");
    PluginBase* plugin = other->getPlugin();
    EXPECT_EQ(queryInterface<PngSettingsInterface>(plugin)->getBits(), 16);
    EXPECT_TRUE(queryInterface<ExrSettingsInterface>(plugin)->getAttributes() == "a=1");
    // The region was set in the fixture's writer, and raw settings are not shared.
    EXPECT_EQ(queryInterface<RawImageSettingsInterface>(plugin)->getRegionData(), nullptr)
        << "of another render";
    EXPECT_EQ(queryInterface<ImageWriterInterface>(plugin), other);
    EXPECT_EQ(queryInterface(plugin, 1), nullptr);
    settings<PngSettingsInterface>()->setBits(8);
    settings<ExrSettingsInterface>()->setAttributes("");

    ImageWriterInterface::FileType type;
    // The count itself is the first index past the end.
    EXPECT_EQ(other->getFileType(other->getNumFileTypes(), &type), 0);
    EXPECT_EQ(other->getFileType(10, &type), 1);
    EXPECT_STREQ(type.extensions, "klimg");
    // This writer only read the settings, so its end does not reset those of the fixture's writer.
    deleteDefaultImageWriter(other);
}

} // namespace
