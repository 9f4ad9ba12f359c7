/*
 * Runs whole renders of tiny scenes whose right pixels can be worked out by hand, and compares
 * pictures, numbers of rays, limits and log. Most of the scenes are an even sky with a wall that
 * fills the view or its right half, so that a pixel's value is known and noise arises only at the
 * edge. Settings are made on the engine before run(), or between start() and stop() where a limit,
 * an edit or a pause must meet a live render. Child processes stand for others that watch the
 * picture, and for a host in which a material crashes.
 */
#include "engines/rt/controls.h"
#include "engines/rt/image/shared_image.h"
#include "engines/rt/tests/engine_render.h"
#include "scenedata/klmesh/tests/mesh_files.h"

#include <kelo/material.h>

#include <sys/wait.h>

#include <csignal>
#include <future>

using namespace KUtils;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

const std::string blueSky = underSky("[0.25, 0.5, 1]"), whiteSky = underSky("[1, 1, 1]");

// Covers the right half of the view.
const std::string rightHalf = square("wall", 100, -5, 100, "[0.5, 0.25, 0.125]");

// Counts the pixels from the given column to the first that is at least half covered. Without one
// the answer is the rest of the row.
int findEdge(const Picture& picture, int y, int from) {
    int x = from;
    while (x < picture.width && picture.at(x, y).alpha < 0.5f) x++;
    return x - from;
}

// Another process, which says when the shared picture has this colour, and then stays.
class Watcher {
public:
    explicit Watcher(const std::array<uint8_t, 3>& color) {
        // Made before the fork, because the shared memory has the number of the rendering process
        // in its name.
        const std::string name = "KELORTBUFFERFILE" + std::to_string(getpid());
        EXPECT_EQ(pipe(ends), 0);
        // The parent goes on with the test; the child never leaves this constructor.
        if ((process = fork()) != 0) return;
        // Ends a child that the test never comes to kill.
        alarm(200);
        IPCSharedMemory shared, pixels;
        shared.create(name.c_str(), sizeof(SharedImage::Header), false);
        const auto* header = static_cast<volatile SharedImage::Header*>(shared.view());
        for (bool seen = false; !seen; usleep(1000)) {
            const uint32_t count = header->count, width = header->width, height = header->height;
            // No picture yet, or an odd count: it is being written just now.
            if (count == 0 || count % 2) continue;
            // The pixels are in a memory of their own that has the size in its name, such as one
            // ending in _16x16, so it is opened anew for each look.
            pixels.create((name + '_' + std::to_string(width) + 'x' + std::to_string(height)).c_str(),
                          3 * width * height, false);
            const std::span all(static_cast<const std::array<uint8_t, 3>*>(pixels.view()), width * height);
            // The count is read again after the pixels. If it has moved on, they may be a mix of
            // two pictures, and the look does not count.
            seen = width == 16 && std::ranges::count(all, color) == 16 * 16 && header->count == count;
        }
        // Tells the parent, then stays with the memory still open until it is killed, since that
        // is the case to test.
        if (write(ends[1], "!", 1) == 1) pause();
        std::_Exit(0);
    }
    bool seesAndDies() {
        // The parent's own writing end has to go first: with it open, read() would wait forever
        // for a child that died without a word.
        close(ends[1]);
        char word;
        const bool seen = read(ends[0], &word, 1) == 1;
        close(ends[0]);
        // The child gets no chance to clean up, and waitpid() then takes it off the list of
        // processes.
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
        return seen;
    }

private:
    int ends[2];
    pid_t process;
};

} // namespace

TEST(Engine, TakesAsManySamplesAsItIsTold) {
    const std::string wall = whiteSky + square("wall", 0, -5, 100, "[0.5, 0.25, 0.125]");
    struct {
        std::string scene;
        int threads;
        AColor color;
        uint64_t rays;
    } cases[] = {
        {blueSky, 1, {0.25f, 0.5f, 1, 0}, 49688},
        {blueSky, 8, {0.25f, 0.5f, 1, 0}, 49688}, // they run ahead of what is shown
        {wall, 1, {0.5f, 0.25f, 0.125f, 1}, 2 * 49688},
    };
    for (const auto& [scene, threads, color, rays] : cases) {
        EngineRender render(scene);
        render.threads = threads;
        render.width = 100;
        render.height = 60;
        EXPECT_THAT(render.run(8).pixels, Each(color));
        EXPECT_EQ(render.renderer.rays, rays);
        if (threads == 1) {
            EXPECT_EQ(render.events.publishes, 5);
        }
        EXPECT_THAT(render.events.limits, ElementsAre(sampleLimitReached));
        EXPECT_THAT(render.progress.text, HasSubstr("Closing RTEngine\n"));
        EXPECT_THAT(render.progress.text, HasSubstr("Sampling level reached: 8 samples per pixel"));
    }
}

TEST(Engine, LeavesTheRenderToTheCoreWhenItIsOff) {
    EngineRender render(blueSky);
    render.run(4);
    render.set<DefIntParam>(render.find("engine"), "enabled", 0);
    // Removes what the first run logged, which names the engine.
    render.progress.text.clear();
    // Rendered on this thread, which must hold the lock as the one in start() does, because
    // renderActiveBegin() releases it.
    const std::lock_guard lock(render.renderer.queue.editMutex);
    EXPECT_THAT(render.renderColors(), Each(Color(0.25f, 0.5f, 1)));
    EXPECT_THAT(render.progress.text, testing::Not(HasSubstr("RTEngine")));
}

TEST(Engine, TheFirstPicturesAreCoarseAndWhole) {
    EngineRender render(whiteSky + rightHalf);
    render.threads = 1;
    render.width = 32;
    render.run(4);
    ASSERT_EQ(render.events.firstPictures.size(), 4u);
    int spacing = 8;
    // The spacing goes 8, 4, 2, 1, and the pixels between two samples are blended. With 8, pixel
    // 12 lies half way between 8 and 16 and gets (12 - 16 + 8) / 8 = 0.5; with 1 the edge is
    // sharp.
    for (const Picture& picture : render.events.firstPictures) {
        for (int x = 0; x < 32; x++)
            EXPECT_FLOAT_EQ(picture.at(x, 13).alpha,
                            std::clamp(float(x - 16 + spacing) / float(spacing), 0.0f, 1.0f));
        spacing /= 2;
    }
}

// The edge halves the middle pixel: light 8 on one side, none on the other.
TEST(Engine, MapsEachPassWhereTheSceneAsksForIt) {
    const std::string scene = underSky("[8, 8, 8]") + square("wall", 100, -5, 100, "[0, 0, 0]");
    // The mapping turns x into x / (1 + x). Mapped after averaging, the middle pixel has (8 + 0) /
    // 2 = 4 and so 4/5; mapped for each sample, it is the mean of 8/9 and 0. An even pixel gives
    // 8/9 either way.
    for (const auto& [subpixel, brightness] : {std::pair("false", 4.0 / 5), {"true", 8.0 / 9 / 2}}) {
        const std::string mapping = R"("type": 6, "bright_mult": 0, "subpixel_mapping": )";
        EngineRender render(scene + instance("SettingsColorMapping", "mapping", mapping + subpixel));
        render.width = 15;
        render.engine.setSamplesPerPixel(1);
        const Picture picture = render.run(256);
        EXPECT_NEAR(picture.at(7, 5).color.g, brightness, 0.02) << subpixel;
        EXPECT_NEAR(picture.at(2, 5).color.g, 8.0 / 9, 1e-5) << subpixel;
    }
}

TEST(Engine, OnlyNoisyPixelsGetMoreSamplesAndShowInTheMask) {
    EngineRender render(whiteSky + rightHalf);
    render.width = 64;
    render.threads = 1;
    render.engine.setNoiseThreshold(0.001f);
    render.engine.setShowNoiseMask(true);
    const Picture picture = render.run(400);
    // The edge runs between pixels 31 and 32. Those two stay noisy for their neighbourhood, and
    // the mask adds 0.7 to their red.
    for (int x = 0; x < 64; x++)
        EXPECT_NEAR(picture.at(x, 5).color.r, (x < 32 ? 1 : 0.5) + (x == 31 || x == 32 ? 0.7 : 0), 1e-5) << x;
    // A quarter of what 400 samples in every pixel would take: 409600 / 4 = 102400 rays.
    EXPECT_LT(render.renderer.rays, 64 * 16 * 400 / 4);
}

TEST(Engine, NoiseCountsAsBrightAsItIsShown) {
    uint64_t before = 0;
    // Each mapping shows the same noise more strongly than the one before, so the same threshold
    // has to take at least half as many rays again.
    for (const char* mapping : {"", R"("dark_mult": 4, "bright_mult": 4)", R"("exposure": [16, 16, 16])"}) {
        EngineRender render(whiteSky + rightHalf + instance("SettingsColorMapping", "mapping", mapping));
        render.width = 15;
        render.threads = 1;
        render.engine.setNoiseThreshold(0.05f);
        // With 0 as the sample limit it is the noise threshold that ends the run.
        render.run(0);
        EXPECT_GT(render.renderer.rays, 1.5 * double(before));
        before = render.renderer.rays;
    }
}

TEST(Engine, RestsAtALimitAndGoesOnWhenThatMoves) {
    EngineRender render(whiteSky + rightHalf);
    render.engine.setNoiseThreshold(0.1f);
    render.start();
    render.waitForLimit();
    RTStatistics first, second;
    render.engine.getStatistics(&first);

    render.engine.setNoiseThreshold(0.002f);
    // Neither the new threshold nor restartImage() below counts as a start, so the limits add up,
    // and the second and third are waited for by number.
    render.waitForLimit(1);
    render.engine.getStatistics(&second);
    EXPECT_GT(second.samples, 1000u);
    EXPECT_LT(first.samples, second.samples);

    render.engine.setTimeLimit(0.001f);
    render.engine.setNoiseThreshold(0);
    render.engine.restartImage();
    render.waitForLimit(2);
    render.engine.getStatistics(&second);
    // 0.001 minutes are 60 milliseconds.
    EXPECT_GE(second.milliseconds, 60u);
    render.stop();
    EXPECT_THAT(render.events.limits, ElementsAre(noiseLimitReached, noiseLimitReached, timeLimitReached));
    EXPECT_THAT(render.progress.text, HasSubstr("Closing RTEngine (cancelled)"));
}

TEST(Engine, ShowsProgressTowardsTheNearerLimit) {
    // The nearer limit is the samples in the first case and the time in the others: 0 samples set
    // no limit, and 1 << 30 are out of reach in 60 milliseconds.
    for (const auto& [samples, minutes] : {std::pair{8, 60.0f}, {0, 0.001f}, {1 << 30, 0.001f}}) {
        EngineRender render(whiteSky + rightHalf);
        render.engine.setNoiseThreshold(0);
        render.engine.setSampleLimit(samples);
        render.engine.setTimeLimit(minutes);
        render.start();
        render.waitForLimit();
        const auto isFull = [&] { return render.progress.GetProgress() == 1000; };
        // The bar may be filled a little after the limit is reported, so it gets up to ten
        // seconds.
        for (int i = 0; i < 1000 && !isFull(); i++)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_TRUE(isFull()) << samples << " samples, " << minutes << " minutes";
        render.stop();
    }
}

TEST(Engine, TakesNoSamplesWhilePausedAndOnlyThoseOfItsRegion) {
    EngineRender render(blueSky);
    render.engine.setPaused(true);
    render.engine.setSampleLimit(4);
    render.start();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(render.get(&EngineRender::Events::publishes), 0);
    render.engine.setPaused(false);
    render.waitForLimit();

    // Five columns from 3 and the rows from 4 down; the height of 100 is cut at the picture's
    // edge.
    render.engine.setRenderRegion(3, 4, 5, 100);
    render.waitForLimit(1);
    render.set<DefColorParam>(render.find("sky"), "bg_color", Color(2));
    render.commitAndWait();
    const Picture picture = render.waitForLimit();
    // On the diagonal both ranges hold from 4 to 7. There the new sky's 2 shows, while the other
    // pixels keep the 1 of the first sky.
    for (int i = 0; i < 16; i++) EXPECT_EQ(picture.at(i, i).color.b, i >= 4 && i < 8 ? 2 : 1) << i;
}

TEST(Engine, DepthsEndPaths) {
    const std::string mirror =
        square("wall", 0, -5, 100, "[1, 1, 1]") +
        instance("BRDFKeloMtl", "mirror", R"("diffuse": [0.5, 0.5, 0.5], "reflect": [0.25, 0.25, 0.25])");
    // The reflection brings 0.25 of the white sky, and the diffuse part gets 0.5 of what is left:
    // 0.5 * 0.75 = 0.375. Together they make 0.625, and a depth of 0 takes away its own part.
    for (const auto& [traceDepth, giDepth, brightness] :
         {std::tuple(1, 1, 0.625f), {0, 1, 0.375f}, {1, 0, 0.25f}}) {
        EngineRender render(whiteSky + mirror);
        render.set<DefPluginParam>(render.find("wall/mtl"), "brdf", render.find("mirror"));
        render.engine.setTraceDepth(traceDepth);
        render.engine.setGIDepth(giDepth);
        EXPECT_NEAR(render.run(4).at(8, 8).color.g, brightness, 1e-4);
    }
}

// An edge straight ahead, at half the focal distance.
TEST(Engine, StereoShowsBothEyes) {
    const std::string view = instance("RenderView", "view", R"("fov": 1.5707963, "focalDistance": 10)");
    // Each eye has 80 of the 160 columns, with its middle at 40. With focus 0 the edge moves by 8;
    // the others bring the focal distance to the middle, and at half that distance 1/5 - 1/10
    // leaves half the shift. The eyes see it move in opposite directions.
    for (const auto& [focus, shift] : {std::pair(0, 8), {1, 4}, {2, 4}}) {
        EngineRender render(whiteSky + rightHalf + view);
        render.width = 160;
        render.engine.setStereo(1, 1, focus);
        const Picture picture = render.run(8);
        EXPECT_EQ(findEdge(picture, 8, 0), 40 + shift) << focus;
        EXPECT_EQ(findEdge(picture, 8, 80), 40 - shift) << focus;
    }
}

TEST(Engine, PicksWhatLiesUnderAPoint) {
    // Flattens the answer into one list: the tag, and then the rounded distance and both values of
    // each hit.
    struct Picker : RTPickCallback {
        void onPick(int tag, uint32_t count, const RTPickHit* hits) override {
            std::vector<int> said{tag};
            for (const RTPickHit& hit : std::span(hits, count))
                said.insert(said.end(), {int(std::round(hit.distance)), hit.value1, hit.value2});
            answer.set_value(said);
        }
        std::promise<std::vector<int>> answer;
    };
    EngineRender render(square("near", 0, -2, 0.1f, "[1, 1, 1]") +
                        square("secret", 0, -3, 0.1f, "[1, 1, 1]") + square("far", 0, -4, 0.1f, "[1, 1, 1]"));
    // The record for the middle square has -1 for both values, and the pick leaves that square
    // out; the last has one -1 and is still reported.
    const int records[3][4] = {{0, 0, 7, 8}, {0, 0, -1, -1}, {0, 0, -1, 9}};
    const RTLookupEntry table[] = {{0, records[0]}, {2, records[1]}, {4, records[2]}};
    render.engine.setLookupTable(1, 3, table);
    render.engine.setSampleLimit(4);
    render.start();
    auto pick = [&](int maxHitsPlus1, double x) {
        Picker picker;
        render.engine.requestPick(42, maxHitsPlus1, 0.01, &picker, x, 8.1);
        // The picker lives on this stack, so the answer must have come before the return.
        return picker.answer.get_future().get();
    };
    // Asked while the render may still be taking samples; the picks further down come when it
    // rests at its limit.
    EXPECT_THAT(pick(0, 8), ElementsAre(42, 2, 7, 8, 4, -1, 9));
    render.waitForLimit();
    EXPECT_THAT(pick(1, 8), ElementsAre(42, 2, 7, 8));
    // Beside the squares there is no hit, but the answer still comes, with the tag alone.
    EXPECT_THAT(pick(0, 1), ElementsAre(42));
}

TEST(Engine, OtherProcessesSeeThePictureAndMayDie) {
    // Made before the render, so that the forks happen before it starts its threads. The bytes are
    // the colours times 255, rounded and cut to the range: 0.251 gives 64, 2 gives 255, -1 gives 0
    // and 0.102 gives 26.
    Watcher first({64, 128, 255}), second({255, 0, 26});
    EngineRender render(underSky("[0.251, 0.502, 2]"));
    render.engine.setSampleLimit(4);
    render.start();
    EXPECT_TRUE(first.seesAndDies());
    render.set<DefColorParam>(render.find("sky"), "bg_color", Color(1, -1, 0.102f));
    render.commitAndWait();
    EXPECT_TRUE(second.seesAndDies());
}

TEST(Engine, AMaterialThatThrowsEndsTheRenderWithAnError) {
    struct Throwing : KeloIntersectionShader {
        void shade(KeloContext&) override { throw std::runtime_error("out of paint"); }
    } shader;
    EngineRender render(rightHalf);
    // The shader is a local that goes after the render does, since it was declared first.
    render.sequence.intersectionShader = &shader;
    testing::internal::CaptureStdout();
    render.run(1000);
    // The fixed line goes out just once, and the exception's own words go to the log instead.
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Unhandled exception occured, will exit render loop\n");
    EXPECT_THAT(render.progress.text, HasSubstr("out of paint"));
}

TEST(EngineDeathTest, AMaterialThatCrashesLeavesADumpAndTheHostLives) {
    // It has something to clean up, so no exception could leave it from that instruction.
    struct Crashing : KeloIntersectionShader {
        // A sanitizer would report the bad read itself, and the engine's own handling would not be
        // tested.
        __attribute__((no_sanitize("address", "undefined", "thread"))) void shade(KeloContext& ctx) override {
            const std::string name = std::to_string(ctx.threadIndex);
            // Volatile, so that the read really happens. 16 is the address 0x10 that the expected
            // text names.
            const volatile uintptr_t nowhere = 16;
            *reinterpret_cast<volatile int*>(nowhere);
            std::printf("%s", name.c_str());
        }
    } shader;
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto crashAndRenderAgain = [&] {
        {
            const TestFolder folder;
            // Set before the render is made, so that the dump is written into the test's own
            // folder and can be read from there.
            setenv("TMP", folder.path.c_str(), 1);
            EngineRender render(whiteSky + rightHalf);
            KeloIntersectionShader* sound = std::exchange(render.sequence.intersectionShader, &shader);
            render.run(1000);
            // The same render then goes on with the sound shader: a right picture shows that the
            // host can still use the engine after the crash.
            render.sequence.intersectionShader = sound;
            // Pixel 12 of 16 lies on the wall, whose red is 0.5 under the white sky.
            const float red = render.run(4).at(12, 8).color.r;
            std::cerr << render.progress.text << contentOf(folder / "Kelo.dmp") << "red " << red;
        }
        // Leaves without cleaning up, so the block above ends first to let the render and the
        // folder go in the usual way.
        std::_Exit(0);
    };
    EXPECT_EXIT(crashAndRenderAgain(), testing::ExitedWithCode(0),
                "Unhandled exception c0000005.*Exception c0000005, address 0x10.*red 0.5$");
}
