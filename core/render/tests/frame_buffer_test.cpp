/*
 * Renders small pictures into the default frame buffer and checks what it shows, saves and writes
 * in its stamp. The fixture makes the buffer with Host as its callbacks and gives the buffer's
 * region callback to the render sequence, so pixels reach it while render.render() runs. Tests
 * then read single pixels through displayed(), load saved files back or ask for the stamp text.
 * Host answers the buffer's questions, so setting host.sRGB changes what is displayed or saved.
 */
#include "core/render/tests/test_render.h"

#include "core/render/frame_buffer.h"
#include "imageio/files/image_files.h"
#include "imageio/files/tests/test_images.h"
#include "imageio/region/pixel_formats.h"

#include <filesystem>
#include <thread>

using namespace KUtils;
using testing::ElementsAre;

namespace {

struct Host : KeloKFBNotifyCallback2 {
    void abortRender() override {}
    void saveImage(KeloKFB*) override {}
    void* getParentWindow() override { return nullptr; }
    // The stamp test expects an empty text in spite of these settings, as long as no window is
    // shown.
    void loadStampSettings(StampSettings* s) override {
        s->enabled = 1;
        s->text = "of some window";
    }
    void saveStampSettings(const StampSettings*) override {}
    int getNumStampVariables() override { return 1; }
    void getStampVariable(int, StampVariableInfo* info) override { std::strcpy(info->name, "date"); }
    int evalStampVariable(int, char buf[128]) override {
        std::strcpy(buf, "1 May");
        // The length of "1 May" without its closing zero.
        return 5;
    }
    KFBOptions* getKFBOptions(KFBOptions* options) override {
        // Read at the time of the call, so a test can switch it between two reads of the same
        // image.
        options->sRGBMode = sRGB;
        return options;
    }
    void loadHistorySettings(HistorySettings*) override {}
    void saveHistorySettings(const HistorySettings*) override {}
    int runHostAction() override { return 0; }
    void passApplicationName(KeloKFB* target) override { target->setApplicationName("Host"); }
    int sRGB = 0;
};

struct FrameBufferTest : testing::Test {
    FrameBufferTest() {
        render.sequence.regionDone = kfb->getRegionDoneCallback(1);
        render.renderer.light = [](KeloContext&) { return Color(1, 0.5f, 0); };
    }
    // The body runs before the members are destroyed, so host is still there while the buffer that
    // got its address is deleted.
    ~FrameBufferTest() { deleteDefaultKeloKFB(kfb); }

    std::vector<int> displayed(int x, int y) {
        uint8_t rgb[3] = {};
        // Spans a single pixel, from x, y to x + 1, y + 1, so the three bytes of rgb are enough.
        const int rect[] = {x, y, x + 1, y + 1, 1, 1};
        EXPECT_TRUE(queryInterface<PixelBufferInterface>(kfb)->getPixels(
            kfb->getCurrentChannel(), -1, rect, pixelRGB8, sizeof rgb, rgb, 0, 0, nullptr));
        return {rgb[0], rgb[1], rgb[2]};
    }

    Host host;
    KeloKFB* kfb = newDefaultKeloKFB(&host, 0);
    TestRender render;
};

TEST_F(FrameBufferTest, KeepsImageAfterRender) {
    EXPECT_EQ(KeloKFB::fromCallback(render.sequence.regionDone), kfb);
    // Nothing has been rendered yet, so saving must report an error; the two negations together
    // ask for error() to be true.
    EXPECT_FALSE(kfb->saveImage("x.png", 0, 0, 0).error() == false);
    ASSERT_TRUE(render.render());
    auto* pixels = queryInterface<PixelBufferInterface>(kfb);
    ASSERT_TRUE(pixels);
    EXPECT_EQ(pixels->getWidth(), 8);
    EXPECT_THAT(displayed(3, 3), ElementsAre(255, 128, 0));
    host.sRGB = 1;
    // No render lies in between: the stored 0.5 is converted when it is read, to 188 instead of
    // 128, while 1 and 0 keep their values.
    EXPECT_THAT(displayed(3, 3), ElementsAre(255, 188, 0));

    // A part that is rendered again leaves the rest as it was.
    host.sRGB = 0;
    render.renderer.light = [](KeloContext&) { return Color(0, 0, 1); };
    render.setupFrame = [](KeloFrameData& f) {
        f.r_width = 8; // as wide as the picture
        f.r_top = 2;
        f.r_height = 3;
    };
    ASSERT_TRUE(render.render());
    // The region covers rows 2 to 4, so row 1 keeps the first color and row 4 has the new one.
    EXPECT_THAT(displayed(3, 1), ElementsAre(255, 128, 0));
    EXPECT_THAT(displayed(4, 4), ElementsAre(0, 0, 255));
    kfb->clear();
    EXPECT_THAT(displayed(4, 4), ElementsAre(0, 0, 0));

    kfb->show(true); // without a GUI there is no window
    EXPECT_FALSE(kfb->isShown());
    EXPECT_EQ(kfb->getWindowHandle(), nullptr);
}

TEST_F(FrameBufferTest, IsShownWhileRendersChangeItsSize) {
    // The thread below expects getPixels to succeed from its first call on, so there must be an
    // image before it starts.
    ASSERT_TRUE(render.render());
    std::atomic<bool> done = false;
    std::thread window([&] {
        while (!done) displayed(0, 0);
    });
    for (int i = 0; i < 40; i++) {
        render.width = i % 2 ? 300 : 2;
        // An ASSERT would leave the test on failure with the thread still running, and destroying
        // a std::thread that was not joined ends the program.
        EXPECT_TRUE(render.render());
    }
    done = true;
    window.join();
}

TEST_F(FrameBufferTest, SavesShownChannel) {
    host.sRGB = 1;
    // Gives the pixels an alpha of 1. Where no object is hit, the test of soft edges below finds
    // transparent black in the file.
    render.renderer.object = [](KeloContext&) { return 1; };
    ASSERT_TRUE(render.render());
    for (const char* format : {"png", "tif", "bmp", "tga", "sgi", "pic"}) {
        const std::string path = testing::TempDir() + "kelo_frame_buffer_test." + format;
        EXPECT_FALSE(kfb->saveImage(path.c_str(), 0, 0, 0).error());
        LoadedImage saved;
        ASSERT_FALSE(LoadImageBuffer(path.c_str(), &saved, nullptr).error());
        ASSERT_EQ(saved.width, 8);
        // Linear 0.5 is stored as sRGB 188, and the tolerance is just over one step of 8 bits, 1 /
        // 255 = 0.0039.
        EXPECT_NEAR(saved.at(3, 3).color.g, 188 / 255.0f, 0.004f) << format;
        std::filesystem::remove(path);
    }
}

// A surface covers a half of the first pixel and all of the second; the others show the sky.
TEST_F(FrameBufferTest, SavedEdgesHaveTheColorOfTheirSurface) {
    struct {
        int type;
        float bright, gamma;
        int inSamples, affectsBackground;
    } cases[] = {{0, 1, 1, 0, 1},       {0, 1, 2.2f, 0, 1},    {4, 1.2f, 1.5f, 0, 1}, {5, 1.2f, 1, 0, 1},
                 {0, 0.5f, 2.2f, 1, 1}, {6, 0.5f, 2.2f, 0, 0}, {6, 1, 2.2f, 0, 1}};
    render.renderer.object = [](KeloContext& ctx) { return ctx.imageX >= 0.5 && ctx.imageX < 2; };
    render.renderer.light = [](KeloContext& ctx) {
        return ctx.hasHit() ? Color(0.5f, 0.25f, 0.1f) : Color(0.25f, 0.5f, 1);
    };
    const std::string path = testing::TempDir() + "kelo_soft_edges.png";
    for (const auto& c : cases) {
        SCOPED_TRACE("type " + std::to_string(c.type) + ", gamma " + std::to_string(c.gamma));
        render.setup = [&](KeloSequenceData& s) {
            s.imageSampler.fixed_subdivs = 4;
            s.colorMapping.type = c.type;
            s.colorMapping.gamma = c.gamma;
            s.colorMapping.subpixel_mapping = c.inSamples;
            s.colorMapping.affect_background = c.affectsBackground;
        };
        render.setupFrame = [&](KeloFrameData& f) { f.bright_mult = c.bright; };
        ASSERT_TRUE(render.render());
        ASSERT_FALSE(kfb->saveImage(path.c_str(), 0, 0, 0).error());
        LoadedImage saved;
        ASSERT_FALSE(LoadImageBuffer(path.c_str(), &saved, nullptr).error());
        // In the first case an edge that was mixed with the sky would be (0.375, 0.375, 0.55), far
        // from the surface's (0.5, 0.25, 0.1). The file must hold the surface's color and leave
        // the coverage to alpha.
        const AColor edge = saved.at(0, 0), surface = saved.at(1, 0);
        EXPECT_EQ(saved.at(4, 0), AColor(0, 0, 0, 0));
        EXPECT_GT(displayed(4, 0)[2], 100) << "the window shows the sky";
        EXPECT_NEAR(edge.alpha, 0.5f, 0.01f);
        for (int i = 0; i < 3; i++) EXPECT_NEAR(edge.color[i], surface.color[i], 0.01f);
    }
    std::filesystem::remove(path);
}

TEST_F(FrameBufferTest, StampTellsWhatHostKnows) {
    render.width = 400;
    render.height = 30;
    ASSERT_TRUE(render.render());
    auto& frameBuffer = static_cast<FrameBuffer&>(*kfb);
    EXPECT_EQ(frameBuffer.getStampText(), "") << "no window is shown";
    EXPECT_EQ(frameBuffer.getApplicationName(), "Host");
    // Lives on the stack while the sequence belongs to the fixture, so it has to be removed before
    // the test returns.
    struct : SequenceDataFrameStamp {
        PluginBase* getPlugin() override { return nullptr; }
    } stamp;
    stamp.enabled = 1;
    stamp.text = "%rendertime|%kelocore|%date";
    render.sequence.addInterface(&stamp, 0);
    ASSERT_TRUE(render.render());
    // [|] stands for the bar itself, which would otherwise separate alternatives.
    EXPECT_THAT(frameBuffer.getStampText(), testing::MatchesRegex(" 0h  0m  0.[0-9]s[|]1.0[|]1 May"));
    // Row 0 lies in the bar and is halved, 255 to 127 and 128 to 64; row 20 lies outside.
    EXPECT_THAT(displayed(399, 0), ElementsAre(127, 64, 0)); // the bar darkens the image
    EXPECT_THAT(displayed(399, 20), ElementsAre(255, 128, 0));
    render.sequence.removeInterface(&stamp);
}

} // namespace
