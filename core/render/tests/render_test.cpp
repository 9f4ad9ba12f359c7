/*
 * Renders small computed pictures and checks the colors, channels, files and frame data that come
 * out. Functions for light and object decide what a sample sees, setup changes the sequence and
 * setupFrame the frame, and then render() or renderColors() does the whole run. Where the data
 * between the steps matters, a test calls beginSequence, beginFrame, endFrame and endSequence
 * itself, in that order. Several tests render the same picture with other threads or regions and
 * ask for exactly equal pixels.
 */
#include "core/render/tests/test_render.h"
#include "sdk/progress/abort.h"

#include <filesystem>

using namespace KUtils;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The weight falls in a straight line from 1 in the middle to 0 at the radius, and the maximum
// keeps it at 0 beyond. With radius 1.5 a sample at distance 1 weighs 1 - 1 / 1.5 = 1 / 3.
struct TentFilter : ImageFilter {
    explicit TentFilter(float radius) : radius(radius) {}
    float getRadius() override { return radius; }
    long double getWeight(double x, double y) override {
        return std::max(0.0, 1 - std::hypot(x, y) / radius);
    }
    float radius;
};

// Light with noise and detail, and objects in stripes.
void makePicture(TestRender& render) {
    // six buckets
    render.width = 100;
    // With buckets of 48 pixels a side this makes 3 columns and 2 rows, the last of them just 4
    // pixels wide and 2 high.
    render.height = 50;
    render.renderer.light = [](KeloContext& ctx) {
        // Drawing two values makes the result depend on the sequence of random numbers too, so a
        // sample that got other numbers on another thread would show.
        float noise = ctx.getDMCValue() * ctx.getDMCValue();
        // Blue varies with the moment and the point on the lens, so it needs motion blur and depth
        // of field to be switched on.
        return Color(noise, std::abs(ctx.rayDir.x) * 3, float(ctx.time) + float(ctx.rayOrigin.y));
    };
    // Gives 0, 1 or 2, where 0 means that nothing is hit.
    render.renderer.object = [](KeloContext& ctx) { return int(ctx.imageX / 7 + ctx.imageY / 11) % 3; };
    render.setupFrame = [](KeloFrameData& f) { f.focal_dist = 10; };
}

TEST(Render, ImageIsTheSameOnAnyNumberOfThreads) {
    TentFilter tent(1.6f);
    struct {
        int sampler;
        ImageFilter* filter;
    } cases[] = {{0, &tent}, {1, nullptr}, {1, &tent}, {2, &tent}};
    // The filter brings samples into neighbouring pixels, also across buckets, so the sums must
    // not depend on which thread finishes first. Float addition gives other last digits in another
    // order.
    for (const auto& c : cases) {
        std::vector<Color> images[2];
        for (int i = 0; i < 2; i++) {
            TestRender render;
            makePicture(render);
            render.threads = i ? 8 : 1;
            render.setup = [&](KeloSequenceData& s) {
                s.imageSampler.type = c.sampler;
                s.imageSampler.fixed_subdivs = 2;
                s.pixelFilter = c.filter;
                s.cameraDof.on = s.motionBlur.on = 1;
            };
            images[i] = render.renderColors();
        }
        ASSERT_EQ(images[0].size(), 100u * 50);
        // Compared for exact equality and as a whole, so a failure names the case instead of
        // printing 5000 colors.
        EXPECT_TRUE(images[0] == images[1]) << "sampler " << c.sampler << " filter " << (c.filter != nullptr);
    }
}

// A smooth picture comes out as it is, an edge as the share of its pixel, whatever takes the samples.
TEST(Render, SamplersAgreeOnTheImage) {
    for (int sampler = 0; sampler < 3; sampler++) {
        TestRender render;
        render.width = 64;
        render.height = 48;
        render.setup = [&](KeloSequenceData& s) {
            s.imageSampler.type = sampler;
            s.imageSampler.fixed_subdivs = 4;
        };
        render.renderer.light = [](KeloContext& ctx) {
            // Red is a ramp. Green ends at 20.25 and covers a quarter of column 20; blue ends at
            // 30.5 and covers half of row 30.
            return Color(float(ctx.imageX / 64), ctx.imageX < 20.25 ? 1 : 0, ctx.imageY < 30.5 ? 1 : 0);
        };
        const std::vector<Color> image = render.renderColors();
        for (int y = 0; y < 48; y++)
            for (int x = 0; x < 64; x++) {
                const Color& c = image[size_t(y) * 64 + size_t(x)];
                // The mean of the ramp over a pixel is its value at the middle, x + 0.5.
                ASSERT_NEAR(c.r, (x + 0.5f) / 64, 0.02f) << sampler << ": " << x << ", " << y;
                // Just the pixel with the edge has a wide tolerance. Its neighbours must be exact
                // to 1e-5, so no sample may count for a pixel it does not lie in.
                ASSERT_NEAR(c.g,
                            x < 20    ? 1
                            : x == 20 ? 0.25f
                                      : 0,
                            x == 20 ? 0.15f : 1e-5f)
                    << sampler << ": " << x << ", " << y;
                ASSERT_NEAR(c.b,
                            y < 30    ? 1
                            : y == 30 ? 0.5f
                                      : 0,
                            y == 30 ? 0.15f : 1e-5f)
                    << sampler << ": " << x << ", " << y;
            }
    }
}

// Both lines are thinner than the distance of the first samples, and pass between them for long stretches.
TEST(Render, SubdivisionKeepsThinLinesWholeInAnyBucket) {
    std::vector<Color> images[2];
    for (int i = 0; i < 2; i++) {
        TestRender render;
        render.width = render.height = 100;
        render.setup = [](KeloSequenceData& s) { s.imageSampler.type = subdivisionSampler; };
        render.setupFrame = [&](KeloFrameData& f) {
            // The second render starts 7 pixels further right and down and ends at the same
            // border, so the pixels they share are reached from another region.
            f.r_left = f.r_top = i * 7;
            f.r_width = f.r_height = 100 - i * 7;
        };
        render.renderer.light = [](KeloContext& ctx) {
            // Both lines are 1 pixel wide. The first covers 20.3 to 21.3 in every row; the second
            // moves from 60.3 at the top to 63.6 at the bottom.
            const double upright = ctx.imageX - 20.3, leaning = ctx.imageX - ctx.imageY / 30 - 60.3;
            return Color((upright > 0 && upright < 1) || (leaning > 0 && leaning < 1) ? 1.0f : 0.0f);
        };
        images[i] = render.renderColors();
    }
    for (int y = 7; y < 100; y++) {
        const auto row = images[0].begin() + y * 100;
        float widths[2] = {};
        for (int x = 7; x < 100; x++) {
            // Column 40 separates the lines. A row of a line adds up to its width however it falls
            // on the pixels: the upright one gives 0.7 in column 20 and 0.3 in column 21. A row in
            // which a line was missed would add up to 0.
            widths[x > 40] += row[x].r;
            ASSERT_EQ(row[x], images[1][size_t(y) * 100 + size_t(x)]) << x << ", " << y;
        }
        EXPECT_THAT(widths, testing::Each(testing::FloatNear(1, 0.4f))) << y;
    }
}

TEST(Render, AdaptiveSamplerFindsLightThatFewSamplesMeetInAnyBucket) {
    // A sample returns ofLamp and, with the given chance, found on top. At a chance of 0.04 four
    // samples all miss in about 85 of 100 pixels (0.96 to the power of 4), so a sampler that
    // trusted them and stopped there would make the picture too dark.
    struct {
        float ofLamp, found, chance;
        int gi;
    } cases[] = {
        {0, 0.04f, 0.2f, 1}, {0, 0.08f, 0.2f, 0}, {0, 1, 0.2f, 0}, {0.05f, 1, 0.2f, 0}, {0.05f, 1, 0.04f, 0}};
    for (const auto& c : cases) {
        constexpr int width = 96, height = 64;
        std::vector<Color> images[2];
        for (int i = 0; i < 2; i++) {
            TestRender render;
            render.width = width;
            render.height = height;
            render.setup = [&](KeloSequenceData& s) {
                s.imageSampler.type = adaptiveSampler;
                s.gi.on = c.gi;
            };
            render.setupFrame = [&](KeloFrameData& f) {
                f.r_left = f.r_top = i * 7;
                f.r_width = width - i * 7;
                f.r_height = height - i * 7;
            };
            render.renderer.object = [](KeloContext&) { return 1; };
            render.renderer.light = [&](KeloContext& ctx) {
                return Color(c.ofLamp + (ctx.getDMCValue() < c.chance ? c.found : 0));
            };
            images[i] = render.renderColors();
        }
        float light = 0;
        for (const Color& pixel : images[0]) light += pixel.r / (width * height);
        // The mean of the added light is chance * found, and the tolerance is 5 percent of it. For
        // the last case that is 0.04 * 1 = 0.04, give or take 0.002.
        EXPECT_NEAR(light - c.ofLamp, c.chance * c.found, 0.05f * c.chance * c.found)
            << c.ofLamp << " and " << c.found;
        // Rows and columns before 7 are left out, as the second region does not contain them.
        for (int y = 7; y < height; y++)
            ASSERT_TRUE(std::equal(&images[0][y * width + 7], &images[0][y * width] + width,
                                   &images[1][y * width + 7]))
                << "row " << y;
    }
}

TEST(Render, ShutterBiasFavoursTheEndOfTheFrameOrItsStart) {
    // The pixel holds the mean time of its samples. A density that rises as 2t over the frame has
    // the mean 2 / 3, one that falls as 2(1 - t) has 1 / 3, and an even one 1 / 2.
    for (const auto& [bias, meanTime] : {std::pair(-1.0f, 1 / 3.0f), {0, 0.5f}, {1, 2 / 3.0f}}) {
        TestRender render;
        render.width = render.height = 1;
        render.setup = [&](KeloSequenceData& s) {
            s.imageSampler.type = 0;
            s.imageSampler.fixed_subdivs = 16;
            s.motionBlur.on = 1;
            s.motionBlur.bias = bias;
        };
        render.renderer.light = [](KeloContext& ctx) { return Color(float(ctx.time)); };
        EXPECT_NEAR(render.renderColors().at(0).r, meanTime, 0.02f) << bias;
    }
}

TEST(Render, BlurBringsEachPixelTheSamplesThatItAsksFor) {
    struct {
        // wanted is the greatest of the three numbers and not their product: subdivs 2, lens 5 and
        // shutter 6 give 6, which makes 6 * 6 = 36 samples. The sampler's own number wins if it is
        // greater, as 7 does.
        int sampler, subdivs, lens, shutter, wanted; // 0: the lens or the shutter blurs nothing
    } cases[] = {{0, 2, 0, 0, 2}, {0, 2, 5, 0, 5}, {0, 2, 5, 6, 6},
                 {0, 7, 5, 6, 7}, {1, 1, 0, 6, 6}, {2, 0, 5, 0, 5}};
    for (const auto& c : cases) {
        TestRender render;
        render.width = render.height = 1;
        render.setup = [&](KeloSequenceData& s) {
            s.imageSampler.type = c.sampler;
            s.imageSampler.fixed_subdivs = c.subdivs;
            s.cameraDof.on = c.lens > 0;
            s.cameraDof.subdivs = c.lens;
            s.motionBlur.on = c.shutter > 0;
            s.motionBlur.subdivs = c.shutter;
        };
        // Atomic because light may be called from several render threads.
        std::atomic<int> samples = 0;
        render.renderer.light = [&](KeloContext& ctx) {
            // Samples outside the single pixel are not counted. The floor matters here, since a
            // cast to int would turn -0.5 into 0 as well.
            samples += std::floor(ctx.imageX) == 0 && std::floor(ctx.imageY) == 0;
            return Color(0.5f);
        };
        render.render();
        EXPECT_EQ(samples, c.wanted * c.wanted) << c.sampler << ": " << c.lens << ", " << c.shutter;
    }
}

TEST(Render, FilterSpreadsSamplesAcrossBuckets) {
    TentFilter tent(1.5f);
    TestRender render;
    render.width = render.height = 96; // four buckets, whose corners meet in the bright pixel's corner
    render.setup = [&](KeloSequenceData& s) { s.pixelFilter = &tent; };
    render.renderer.light = [](KeloContext& ctx) {
        // Pixel 48, 48 is the first of the fourth bucket, so its neighbours in column or row 47
        // belong to the other three.
        return Color(int(ctx.imageX) == 48 && int(ctx.imageY) == 48 ? 1.0f : 0.0f);
    };
    const std::vector<Color> image = render.renderColors();
    // The weights at the distances 1 and the root of 2 are 0.333 and 0.057. With four sides and
    // four corners sum is 2.562, so the bright pixel keeps 0.390, a side gets 0.130 and a corner
    // 0.022, which together make 1 again.
    const double side = 1 - 1 / 1.5, corner = 1 - std::sqrt(2) / 1.5, sum = 1 + 4 * side + 4 * corner;
    for (int y = 0; y < 96; y++)
        for (int x = 0; x < 96; x++) {
            // An index into expected: 0 is the pixel itself, 1 a side, 2 a corner, 3 beyond. The
            // first test is needed because a pixel two columns away in the same row would also add
            // up to 2.
            const int distance =
                std::abs(x - 48) > 1 || std::abs(y - 48) > 1 ? 3 : std::abs(x - 48) + std::abs(y - 48);
            const double expected[] = {1 / sum, side / sum, corner / sum, 0};
            ASSERT_NEAR(image[size_t(y) * 96 + size_t(x)].r, expected[distance], 1e-6) << x << ", " << y;
        }
}

// Adds its callback to the sequence's channels when the render asks for it. The table gets a
// pointer to a member, so the plugin must outlive its use.
struct TestChannel : RenderChannelBase {
    using RenderChannelBase::RenderChannelBase;
    PluginBase* getPlugin() override { return this; }
    void registerChannel(KeloSequenceData* sequence) override {
        auto& channels = queryInterface<SequenceDataOutputChannels>(sequence)->channels;
        // Taken before the append, so it is the place the new channel gets; until then index is
        // -1.
        index = channels.count();
        channels.append(&callback);
    }
    ColorElementChannelCallback callback;
    int index = -1;
};

TEST(Render, FilterWithoutWeightIsABox) {
    struct Filter : ImageFilter {
        float getRadius() override { return radius; }
        long double getWeight(double, double) override { return weight; }
        float radius = 0;
        double weight = 0;
    } filter;
    TestRender render;
    // The value is the number of the column, so a sample from a neighbouring column would pull
    // pixel 3 away from 3.
    render.renderer.light = [](KeloContext& ctx) { return Color(float(std::floor(ctx.imageX))); };
    render.setup = [&](KeloSequenceData& s) {
        s.pixelFilter = &filter;
        s.imageSampler.fixed_subdivs = 2;
    };
    // No weight, a weight that is not a number, a radius near 0 and a radius that is not a number
    // must all end in the plain mean. With weights of 0 a weighted mean would be 0 / 0.
    for (auto [radius, weight] : {std::pair(2.0f, 0.0), {2.0f, NAN}, {1e-9f, 1}, {NAN, 1}}) {
        filter.radius = radius;
        filter.weight = weight;
        EXPECT_NEAR(render.renderColors()[3].r, 3, 1e-5) << radius << " " << weight;
    }
}

TEST(Render, ChannelsLandWhereTheyShould) {
    // Static, so that it outlives the plugins made from it.
    static PluginType<TestChannel> type("TestChannel", 9002, {});
    TestRender render;
    TestChannel& filtered = render.add<TestChannel>(type);
    TestChannel& dominant = render.add<TestChannel>(type);
    filtered.callback.name = "Filtered";
    dominant.callback.name = "Dominant";
    // Without filtering the pixel takes the value of the object that covers the larger part
    // instead of a mean.
    dominant.callback.filtering = false;
    TestChannel& rate = render.add<TestChannel>(type);
    rate.callback.name = "Rate";
    rate.callback.alias = channelSampleRate;
    // Of the 4 by 4 samples in column 3, 4 lie left of 3.25 and 12 right of it.
    render.setup = [](KeloSequenceData& s) { s.imageSampler.fixed_subdivs = 4; };
    // Object 1 covers a quarter of the pixels of column 3, object 2 the rest; beyond lies the environment.
    render.renderer.object = [](KeloContext& ctx) { return ctx.imageX < 3.25 ? 1 : ctx.imageX < 6 ? 2 : 0; };
    render.renderer.light = [&](KeloContext& ctx) {
        const Color value(ctx.objectKey == 1 ? 1.0f : 0.5f);
        // A sample may come without a fragment, and then there is nowhere to write channel values.
        if (ctx.result.fragment)
            for (TestChannel* channel : {&filtered, &dominant})
                ctx.result.fragment->setChannelValue(channel->index, &value);
        return Color(float(ctx.objectKey));
    };
    render.render([&](KLRegionData& image) {
        auto pixel = [&](int channel, int x) {
            // Row 5 of an image that is 8 pixels wide.
            return image.getChannel(channel)->pixels<Color>()[8 * 5 + x].r;
        };
        // Color and alpha stand at 0 and 1 before the three channels that were added.
        ASSERT_EQ(image.getNumChannels(), 5);
        EXPECT_EQ(image.findChannelByAlias(channelRGBColor), 0);
        EXPECT_EQ(image.findChannelByName("Filtered"), filtered.index);
        // A quarter of object 1 and three quarters of object 2: 0.25 * 1 + 0.75 * 2 = 1.75 for the
        // color and 0.25 * 1 + 0.75 * 0.5 = 0.625 for the filtered channel. The dominant one has
        // the 0.5 of object 2 alone.
        EXPECT_NEAR(pixel(0, 3), 1.75f, 1e-5f);
        EXPECT_NEAR(pixel(filtered.index, 3), 0.625f, 1e-5f);
        EXPECT_NEAR(pixel(dominant.index, 3), 0.5f, 1e-5f);
        EXPECT_NEAR(pixel(dominant.index, 2), 1, 1e-5f);
        EXPECT_NEAR(pixel(rate.index, 2), 1, 1e-5f);
        EXPECT_EQ(pixel(1, 5), 1); // alpha
        EXPECT_EQ(pixel(1, 6), 0);
    });
}

// Counts what reaches the region callback and keeps no pixels. The counters are atomic because
// buckets may be reported from several threads, and aborted stays -1 if endImage does not come.
struct BucketCounter : RegionDoneCallback {
    KLRegionData* getRegionData() override { return nullptr; }
    void fillRegion(const Color&, const Color&, int, int, int, int) override {}
    // Remembers the last call, so a table that was passed has to be taken back with a null pointer
    // for hasChannels to be false after the render.
    void setChannels(Table<RegionChannelCallback*>* channels) override { hasChannels = channels != nullptr; }
    void updateRegion(KLRegionData*, int) override { updated++; }
    void regionBegin(int, int, int, int) override { begun++; }
    void endImage(int wasAborted) override { aborted = wasAborted; }
    std::atomic<int> begun = 0, updated = 0;
    int aborted = -1;
    bool hasChannels = false;
};

TEST(Render, AbortEndsWithinBucket) {
    TestRender render;
    BucketCounter counter;
    render.width = render.height = 480;
    render.threads = 4;
    render.sequence.regionDone = &counter;
    std::atomic<int> samples = 0;
    render.renderer.light = [&](KeloContext&) {
        // The count is atomic, so a single thread sees this value and sets the flag. 5 * 48 * 48 =
        // 11520 samples are enough for at most five whole buckets out of 100.
        if (++samples == 5 * 48 * 48) render.progress.SetAbort(1);
        return Color();
    };
    // A render that is aborted within the image still returns true; the abort is told through
    // endImage.
    EXPECT_TRUE(render.render());
    EXPECT_EQ(counter.aborted, 1);
    // Five finished buckets, and one more in the hands of each of the 4 threads.
    EXPECT_LE(counter.begun, 5 + 4);
    EXPECT_LE(counter.updated, 5);
    EXPECT_FALSE(counter.hasChannels);
}

TEST(Render, FrameEndsInItsFile) {
    const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "kelo_render_test";
    std::filesystem::create_directories(folder);
    for (const char* name : {"image.png", "image.klimg", "all_channels.exr"}) {
        TestRender render;
        render.setup = [&](KeloSequenceData& s) {
            auto* output = queryInterface<SequenceDataOutputOptions>(&s);
            output->setDirName(folder.c_str());
            output->setFileName(name);
            output->rawFile = std::strcmp(name, "all_channels.exr") == 0;
            // The folder must hold exactly the three files listed below, so alpha gets no file of
            // its own.
            output->flags |= writerFrameNumber | (output->rawFile ? 0 : writerNoSeparateAlpha);
            output->renumberOn = output->rawFile; // frame 0 is the third from frame -2
            output->renumberStart = 10;
            output->renumberStep = 3;
            // Frame 0 is two steps after frame -2, so its number is 10 + 2 * 3 = 16 and the file
            // is all_channels.0016.exr. The other two are not renumbered and have 0000.
            output->renumberFirstFrame = -2;
        };
        EXPECT_TRUE(render.render());
    }
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        names.push_back(entry.path().filename());
        EXPECT_GT(entry.file_size(), 50u);
    }
    EXPECT_THAT(names,
                testing::UnorderedElementsAre("image.0000.png", "image.0000.klimg", "all_channels.0016.exr"));
    std::filesystem::remove_all(folder);

    // An aborted frame leaves no file, and a file that cannot be written is told.
    TestRender render;
    render.setup = [&](KeloSequenceData& s) {
        // The folder has just been removed, so the path leads nowhere and writing has to fail.
        queryInterface<SequenceDataOutputOptions>(&s)->setFileName((folder / "none" / "image.png").c_str());
    };
    // The failure does not show in the result but in the message and in the abort flag.
    EXPECT_TRUE(render.render());
    EXPECT_THAT(render.progress.text, HasSubstr("image.png"));
    EXPECT_EQ(render.progress.GetAbort(), abortFailed) << "the next frames would be lost, too";
    // Both are reset, so that the checks below see just what the next render does.
    render.progress.SetAbort(0);
    render.progress.text.clear();
    render.renderer.light = [&](KeloContext&) {
        render.progress.SetAbort(1);
        return Color();
    };
    render.render();
    // The path still cannot be written, so an attempt would name it again. Its absence shows that
    // writing was not tried.
    EXPECT_EQ(render.progress.text.find("image.png"), std::string::npos);
}

TEST(Render, FailureInShadingIsMessage) {
    TestRender render;
    render.renderer.light = [](KeloContext& ctx) -> Color {
        // Thrown while a pixel is shaded and just for part of the picture. It must not leave
        // render(), which returns true and passes the text on with the abort flag set.
        if (ctx.imageX > 4) throw std::runtime_error("no such colour");
        return {};
    };
    EXPECT_TRUE(render.render());
    EXPECT_THAT(render.progress.text, HasSubstr("no such colour"));
    EXPECT_TRUE(render.progress.GetAbort());
}

TEST(Render, RegionsOutsideTheImageCountAsNone) {
    // The image is 40 by 20, so the first region lies to the right of it and the second below it.
    for (const auto& [left, top] : {std::pair{50, 5}, {5, 30}}) {
        TestRender render;
        render.width = 40;
        render.height = 20;
        KeloFrameData frame;
        frame.r_left = left;
        frame.r_top = top;
        frame.r_width = frame.r_height = 10;
        ASSERT_TRUE(render.renderer.beginSequence(&render.sequence));
        ASSERT_TRUE(render.renderer.beginFrame(&frame));
        // beginFrame writes the region it settled on back into the caller's frame. The extra
        // parentheses keep the macro from splitting the braces at their commas.
        EXPECT_THAT((std::vector{frame.r_left, frame.r_top, frame.r_width, frame.r_height}),
                    ElementsAre(0, 0, 40, 20));
        render.renderer.endFrame();
        render.renderer.endSequence();
    }
}

TEST(Render, FrameDataFollowsFromWhatWasGiven) {
    TestRender render;
    KeloFrameData frame;
    // by the host, beyond the image
    frame.r_left = 10;
    frame.r_top = 5;
    frame.r_width = 100;
    frame.r_height = 10;
    frame.t = 3;
    frame.frameStart = 3.25; // a shutter that is closed
    frame.frameEnd = 3.75;
    frame.currentFrame = 7;
    frame.aperture = 99; // of the frame before
    render.width = 40;
    render.height = 20;
    render.setupFrame = [](KeloFrameData& f) {
        // The 99 has already been replaced when setupFrame runs, so a value does not carry over
        // from the frame before.
        EXPECT_EQ(f.aperture, 0.2f);
        f.rgn_left = 2; // the film is moved
    };
    ASSERT_TRUE(render.renderer.beginSequence(&render.sequence));
    EXPECT_EQ(queryInterface<SequenceDataUnitsInfo>(&render.renderer)->meters_scale, 1);
    ASSERT_TRUE(render.renderer.beginFrame(&frame));
    // Without motion blur the exposure keeps its length, 3.75 - 3.25 = 0.5, but starts at t.
    EXPECT_THAT((std::vector{frame.t, frame.frameStart, frame.frameEnd}), ElementsAre(3, 3, 3.5));
    EXPECT_EQ(frame.currentFrame, 7);
    // The region from 10 to 110 is cut at the border of the image: 40 - 10 = 30.
    EXPECT_THAT((std::vector{frame.r_left, frame.r_top, frame.r_width, frame.r_height, frame.bmp_width}),
                ElementsAre(10, 5, 30, 10, 40));
    // The middle column 20 of 40 now lands at 22, moved by the 2 of rgn_left.
    EXPECT_EQ(frame.offsetX + frame.scaleX * 20 / frame.sizeX, 22);
    // What the camera sees at a pixel is projected there again.
    KeloContext* ctx = render.renderer.getThreadData(0)->newContext();
    render.renderer.traceScreenRay(*ctx, 10, 15);
    // Any point along the ray must project to the same pixel, so the distance of 5 is a free
    // choice.
    const TracePoint p = ctx->rayOrigin + ctx->rayDir * 5;
    double x, y;
    ASSERT_TRUE(frame.project(&p.x, x, y));
    EXPECT_NEAR(x, 10, 1e-4);
    EXPECT_NEAR(y, 15, 1e-4);
    // The context belongs to the data of thread 0 and is given back before the frame ends.
    ctx->release();
    render.renderer.endFrame();
    // endFrame empties the region in the caller's frame, and endSequence takes the ray server and
    // the channels back out of the sequence.
    EXPECT_EQ(frame.r_width, 0);
    render.renderer.endSequence();
    EXPECT_EQ(render.sequence.rayServer, nullptr);
    EXPECT_EQ(queryInterface<SequenceDataOutputChannels>(&render.sequence)->channels.count(), 0);
}

TEST(ColorMapping, FollowsItsType) {
    // 1 - e = 0.632 is what the exponential types make of 1. Type 1 treats the components singly,
    // types 2 and 3 scale the color as a whole and keep its ratios: by the greatest component for
    // (1, 0.5, 0), by the mean for (2, 1, 0), which are both 1.
    const float e = std::exp(-1.0f);
    struct Case {
        int type;
        // For type 0 the factor goes from dark to bright with the mean of the color. (0, 0.75,
        // 0.75) has the mean 0.5, so 2 and 4 give 3 and 0.75 becomes 2.25. It stops at bright from
        // a mean of 1 on: (2, 2, 2) is multiplied by 3, not by 5.
        float dark, bright, gamma;
        // Type 6 with bright 0 agrees with c / (1 + c), which takes 3 to 0.75 and 1 to 0.5, and
        // bright 1 leaves the color as it was. Gamma 2 takes the square root, so 4 becomes 2.
        Color in, out;
        float clampLevel = 0; // 0: it clamps nothing
    } cases[] = {
        {0, 1, 1, 1, {0.5f, 2, 0}, {0.5f, 2, 0}},
        {0, 1, 1, 1, {0.5f, 3, 0}, {0.5f, 2, 0}, 2},
        {0, 1, 3, 1, {2, 2, 2}, {6, 6, 6}},
        {0, 2, 4, 1, {0, 0.75f, 0.75f}, {0, 2.25f, 2.25f}}, // factor 3 at half intensity
        {1, 1, 1, 1, {1, 0, 1}, {1 - e, 0, 1 - e}},
        {2, 1, 1, 1, {1, 0.5f, 0}, {1 - e, (1 - e) / 2, 0}},
        {3, 1, 1, 1, {2, 1, 0}, {2 * (1 - e), 1 - e, 0}},
        {4, 2, 2, 1, {0.125f, 2, 0}, {0.5f, 2, 0}},
        {5, 1, 2, 1, {0.5f, 0.25f, 0}, {1, 0.5f, 0}},
        {6, 1, 1, 1, {3, 1, 0}, {3, 1, 0}},
        {6, 1, 0, 1, {3, 1, 0}, {0.75f, 0.5f, 0}},
        {0, 1, 1, 2, {0.25f, 4, 0}, {0.5f, 2, 0}},
    };
    for (const Case& c : cases) {
        TestRender render;
        render.width = render.height = 1;
        render.setup = [&](KeloSequenceData& s) {
            s.colorMapping.type = c.type;
            s.colorMapping.gamma = c.gamma;
            s.colorMapping.clamp_output = c.clampLevel > 0;
            s.colorMapping.clamp_level = c.clampLevel;
        };
        render.setupFrame = [&](KeloFrameData& f) {
            f.dark_mult = c.dark;
            f.bright_mult = c.bright;
        };
        // The same color for all samples, so the sampler and filter cannot change it and the pixel
        // shows the mapping alone.
        render.renderer.light = [&](KeloContext&) { return c.in; };
        const Color out = render.renderColors().at(0);
        for (int i = 0; i < 3; i++)
            EXPECT_NEAR(out[i], c.out[i], 1e-5f) << "type " << c.type << " component " << i;
    }
}

} // namespace
