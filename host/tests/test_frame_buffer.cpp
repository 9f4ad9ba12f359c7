/*
 * Checks the saving of channels, painting into a device context, the callback's settings and
 * options, and the save dialog. The Image fixture makes a region of 2 by 2 pixels with known
 * colours and an empty folder, and its tests compare the files or pixels that come out. The
 * callback's tests use stored settings and environment variables, which outlive a single object.
 * The dialog blocks its caller, so a timer set beforehand answers it.
 */
#include "host/channel_files.h"
#include "host/frame_buffer_callback.h"
#include "host/region_redirect.h"
#include "imageio/files/image_files.h"
#include "imageio/region/basic_channels.h"
#include "imageio/region/region_data.h"
#include "platform/environment.h"

#include <QApplication>
#include <QFileDialog>
#include <QLineEdit>
#include <QRegularExpression>
#include <QTimer>

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

using namespace KUtils;
using testing::UnorderedElementsAre;
namespace fs = std::filesystem;

namespace {

// Colour, an alpha channel, and one with a name that leads elsewhere.
struct Image : testing::Test {
    Image() {
        // The folder has the same name in every run, and the tests count its files, so leftovers
        // must go first.
        fs::remove_all(folder);
        fs::create_directories(folder);
        // Left, top, right and bottom, the last two outside the region: columns 10 and 11, rows 20
        // and 21.
        const int area[] = {10, 20, 12, 22};
        region.setRegion(area);
        region.setPlainChannels(3);
        region.setChannelInfo(0, channelTypeColor, channelRGBColor, "RGB color");
        region.setChannelInfo(1, channelTypeColor, channelAlphaElement, "Alpha");
        region.setChannelInfo(2, channelTypeColor, channelUser, "../a/b");
        // Comes after the channels are described and before the pixels are written, which need the
        // memory.
        region.allocBuffers();
        // Red counts up row after row: 0 and 1 above, 2 and 3 below. Values over 1 let the
        // painting test see the clamping.
        for (int i = 0; i < 4; i++) region.getChannel(0)->pixels<Color>()[i] = Color(float(i), 0.5f, 0);
    }
    std::vector<std::string> getFiles() {
        std::vector<std::string> names;
        // Looks into subfolders too, so a channel name with slashes that made one would show up.
        for (const auto& entry : fs::recursive_directory_iterator(folder))
            if (entry.is_regular_file()) names.push_back(entry.path().filename());
        return names;
    }
    std::wstring path(const char* name) { return (folder / name).wstring(); }

    const fs::path folder = fs::temp_directory_path() / "kelo_test_channels";
    KLRegionData region;
};

} // namespace

TEST_F(Image, EveryChannelGetsItsFile) {
    EXPECT_FALSE(saveAllChannels(&region, path("img.final.exr")).error());
    // The colour channel takes the given name. The others put theirs after the part before the
    // first dot, so .final drops out, and slashes become underscores.
    EXPECT_THAT(getFiles(), UnorderedElementsAre("img.final.exr", "img-Alpha.exr", "img-.._a_b.exr"));
}

TEST_F(Image, FilesThatShowTheSkyHaveNoAlpha) {
    RGBChannelCallback color;
    AlphaChannelCallback alpha;
    Table<RegionChannelCallback*> channels;
    channels.append(&color);
    channels.append(&alpha);
    const int area[] = {0, 0, 2, 2};
    for (const bool showsSky : {false, true}) {
        // The last argument is false when the sky shows. The file then has 3 channels instead of
        // 4, although the region still has its alpha channel.
        region.layOut(area, channels, false, !showsSky);
        EXPECT_FALSE(saveChannel(0, &region, path("sky.png"), false).error());
        IMGINFO info;
        EXPECT_FALSE(LoadImageHeader((folder / "sky.png").c_str(), &info).error());
        EXPECT_EQ(info.channels, showsSky ? 3 : 4);
    }
}

TEST_F(Image, FailedSavesLeaveTheOldFile) {
    std::ofstream(folder / "old.xyz") << "old";
    // The ending belongs to no image format, so the save fails, and the three bytes of the old
    // file must survive.
    EXPECT_TRUE(saveChannel(0, &region, path("old.xyz"), false).error());
    EXPECT_EQ(fs::file_size(folder / "old.xyz"), 3u);
    EXPECT_TRUE(saveChannel(-1, &region, path("new.png"), false).error());
    EXPECT_TRUE(saveChannel(0, nullptr, path("new.png"), false).error());
    // Shows as well that the failed saves leave no unfinished files in the folder.
    EXPECT_THAT(getFiles(), UnorderedElementsAre("old.xyz"));
}

TEST_F(Image, AnImageThatCannotBeMovedIsKeptAndTheErrorSaysWhere) {
    char reason[1024];
    // The target folder does not exist, so the finished image cannot be moved there and stays
    // where it was written.
    saveChannel(0, &region, path("no/folder/new.png"), false).getErrorString(reason, sizeof reason);
    const fs::path kept = QRegularExpression("kept in (.*)").match(reason).captured(1).toStdString();
    // The image goes first, because the folder can be removed only when it is empty.
    ASSERT_TRUE(fs::remove(kept / "keloRenderOutput.png")) << reason;
    fs::remove(kept);
}

TEST_F(Image, RedirectPaintsIntoTheDeviceContext) {
    QImage screen(20, 30, QImage::Format_RGB32);
    screen.fill(Qt::white);
    const uint64_t context = addDeviceContext(&screen);
    // The second round uses a handle that was never added: its painting must go nowhere and do no
    // harm.
    for (uint64_t handle : {context, context + 1}) { // nobody's
        HDCRegionDoneCallback redirect(nullptr, handle);
        redirect.updateRegion(&region, 0); // before there is an image
        // The same width and height as the screen, so that the region's coordinates fit both.
        redirect.beginImage({0, 20, 30});
        redirect.updateRegion(&region, 0);
        redirect.endImage(0);
    }
    // Taken out while the image still exists, since the handle leads to it by pointer.
    removeDeviceContext(context);
    // Half green becomes 128, as 0.5 * 255 = 127.5 is rounded up.
    EXPECT_EQ(screen.pixel(10, 20), qRgb(0, 128, 0));
    // The fourth pixel has a red of 3, which is clamped to 255.
    EXPECT_EQ(screen.pixel(11, 21), qRgb(255, 128, 0));
    // One column right of the region, so the white stays.
    EXPECT_EQ(screen.pixel(12, 21), qRgb(255, 255, 255));
}

TEST(FrameBufferCallback, KeepsSettings) {
    MyKFBCallback callback;
    StampSettings stamp;
    // The defaults show only as long as nothing has been saved.
    callback.loadStampSettings(&stamp);
    EXPECT_EQ(stamp.enabled, 0);
    EXPECT_STREQ(stamp.text, "Render time: %rendertime | Kelo version: %kelocore | ");
    const StampSettings changed{1, "%time", 2, 1};
    callback.saveStampSettings(&changed);
    // A new object reads the values back, so they must have been stored outside the first one.
    MyKFBCallback().loadStampSettings(&stamp);
    EXPECT_STREQ(stamp.text, "%time");
    EXPECT_EQ(stamp.horizAlign, 2);

    HistorySettings history;
    callback.loadHistorySettings(&history);
    EXPECT_EQ(history.enabled, 1);
    EXPECT_EQ(history.maxDiskSize, 3072);
    EXPECT_EQ(history.maxImages, 5);
}

TEST(FrameBufferCallback, ReadsItsOptionsAtEveryCall) {
    MyKFBCallback callback;
    KFBOptions options{0xffffffff, 7};
    callback.getKFBOptions(&options);
    // Only the low ten bits are the callback's: it sets them to 0x20e and leaves the upper 22 as
    // they came. The mode of 7 is overwritten with 0.
    EXPECT_EQ(options.flags, 0xfffffc00u | 0x20e);
    EXPECT_EQ(options.sRGBMode, 0);
    platform::setEnvironment("KELO_KFB_LUT", "2nd");
    platform::setEnvironment("KELO_KFB_PIXEL_ASPECT", "yes");
    platform::setEnvironment("KELO_KFB_SRGB", "1");
    callback.setHostAction([] { return 5; });
    options = {};
    callback.getKFBOptions(&options);
    // The text 2nd counts as 2, which goes in from bit 4 upwards as 0x20. With the other bits that
    // makes 0x32e.
    EXPECT_EQ(options.flags, 0x30eu | 2 << 4);
    EXPECT_EQ(options.sRGBMode, 1);
    EXPECT_EQ(callback.runHostAction(), 5);
    // Null removes a variable; otherwise later tests in this process would see these values.
    for (const char* name : {"KELO_KFB_LUT", "KELO_KFB_PIXEL_ASPECT", "KELO_KFB_SRGB"})
        platform::setEnvironment(name, nullptr);
}

TEST(FrameBufferCallback, FillsStampVariables) {
    MyKFBCallback callback;
    EXPECT_EQ(callback.getNumStampVariables(), 6);
    for (int i = 0; i < 6; i++) {
        StampVariableInfo info;
        char value[128];
        callback.getStampVariable(i, &info);
        EXPECT_GT(callback.evalStampVariable(i, value), 0) << info.name;
    }
    // Index 6 is one past the last variable, and there is no buffer to write to.
    EXPECT_EQ(callback.evalStampVariable(6, nullptr), 6);
}

TEST(SaveDialog, RemembersFolderAndFilter) {
    const std::string name = fs::temp_directory_path() / "picture.tga";
    const auto answer = [&](bool accept) {
        // Must be set before the dialog opens, since askSaveFileName() returns only when it
        // closes. The timer fires in the dialog's own event loop.
        QTimer::singleShot(200, [&, accept] {
            for (QWidget* widget : QApplication::topLevelWidgets())
                if (auto* dialog = qobject_cast<QFileDialog*>(widget)) {
                    EXPECT_EQ(dialog->windowTitle(), "Choose file");
                    // This is the name of a field inside Qt's own dialog, so the test needs that
                    // one and not the platform's.
                    dialog->findChild<QLineEdit*>("fileNameEdit")->setText(QString::fromStdString(name));
                    // QFileDialog makes accept() protected, while in QDialog it is public; the
                    // cast reaches it, and the virtual call still runs the file dialog's version.
                    accept ? static_cast<QDialog*>(dialog)->accept() : dialog->reject();
                }
        });
        return askSaveFileName(nullptr);
    };
    // A dismissed dialog gives an empty name, even though one had been typed in.
    EXPECT_EQ(answer(false), L"");
    EXPECT_EQ(answer(true), fs::path(name).wstring());
}
