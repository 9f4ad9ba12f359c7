/*
 * Drives the BitmapBuffer plug-in through a test renderer and compares its colours, validity
 * flags, messages and device data with known values. The fixture writes a small a.png; withBuffer
 * sets the parameters, begins a sequence and a frame, lets the test look at the texture and ends
 * the sequence. Tests of progress and of the memory limit render whole pictures instead.
 */
#include "bitmaps/buffers/tests/tiled_files.h"
#include "core/textures/tests/render_images.h"
#include "imageio/files/tests/file_test.h"

#include <kelo/gpu_source.h>
#include <kelo/shade_data.h>
#include <kelo/texture.h>

#include <set>

using namespace KUtils;

namespace {

class BitmapBufferTest : public FileTest {
protected:
    void SetUp() override {
        // Red is 0.1 in the left half and 0.4 in the right. The file holds colours divided by
        // alpha, so the tests find red 0.2 and 0.8, and green 0.25 / 0.5 = 0.5, rounded to 128 /
        // 255 = 0.50196.
        PixelSource pixels(4, 4, [](int x, int) { return AColor(x < 2 ? 0.1f : 0.4f, 0.25f, 0, 0.5f); });
        ASSERT_FALSE(SaveImageFile(path("a.png").c_str(), &pixels, 0, 1, -1).error());
    }

    // Looks at the texture while a frame is on.
    template<class Look> void withBuffer(std::vector<KeloPluginParameter*> parameters, const Look& look) {
        TestRender render;
        auto* plugin = static_cast<KeloPlugin*>(render.plugins->newPlugin("BitmapBuffer", nullptr, 0));
        ASSERT_TRUE(plugin);
        for (KeloPluginParameter* parameter : parameters) EXPECT_TRUE(plugin->setParameter(parameter));
        render.frame = std::make_unique<KeloFrameData>();
        ASSERT_TRUE(render.renderer.beginSequence(&render.sequence));
        ASSERT_TRUE(render.renderer.beginFrame(render.frame.get()));
        look(*queryInterface<BitmapInterface>(plugin), *queryInterface<BitmapInterface2>(plugin), render);
        render.renderer.endSequence();
        // Starting from 1, these show that getSize itself writes zeros once the sequence has
        // ended.
        int width = 1, height = 1;
        queryInterface<BitmapInterface>(plugin)->getSize(width, height);
        EXPECT_EQ(width + height, 0);
    }
};

} // namespace

TEST_F(BitmapBufferTest, GivesLinearColours) {
    // Green is stored as 0.50196. Space 0 leaves it so, whatever gamma says; space 1 raises it to
    // the power 1 / gamma, so gamma 0.5 gives 0.50196 squared = 0.25197; space 2 decodes the sRGB
    // curve to 0.21586.
    struct {
        int space;
        float gamma, green;
    } cases[] = {{0, 2, 0.50196f}, {1, 0.5f, 0.25197f}, {1, 1, 0.50196f}, {2, 1, 0.21586f}};
    for (const auto& c : cases) {
        DefStringParam file("file", path("a.png").c_str());
        DefFloatParam gamma("gamma", c.gamma);
        DefIntParam space("color_space", c.space);
        withBuffer({&file, &gamma, &space}, [&](BitmapInterface& bitmap, BitmapInterface2&, TestRender&) {
            // u = 0.125 is the centre of the first of four columns and a footprint of 0.25 is one
            // texel wide, so that filtered lookup has to equal getColor exactly. A footprint of
            // 100 takes in the brighter half too.
            const float uv[] = {0.125f, 0.6f}, pixel[] = {0.25f, 0.25f}, wide[] = {100, 100};
            AColor color, min, max;
            bitmap.getColor(color, uv, 1);
            EXPECT_NEAR(color.color.g, c.green, 1e-4);
            EXPECT_NEAR(color.alpha, 0.50196, 1e-4);
            bitmap.getColorBounds(min, max);
            EXPECT_NEAR(max.color.g, c.green, 1e-4);
            EXPECT_LT(min.color.r, max.color.r);
            AColor sharp;
            bitmap.getFilteredColor(sharp, uv, pixel, 1);
            EXPECT_EQ(sharp, color);
            bitmap.getFilteredColor(color, uv, wide, 1);
            EXPECT_GT(color.color.r, sharp.color.r) << "the whole image is brighter";
            int width, height;
            bitmap.getSize(width, height);
            EXPECT_EQ(width * 10 + height, 44);
        });
    }
}

TEST_F(BitmapBufferTest, ReadsEveryKindOfFileWithEveryFilter) {
    const Color color(0.2f, 0.4f, 1);
    TestRender render;
    render.renderer.light = [&](KeloContext&) { return color; };
    render.renderer.object = [](KeloContext&) { return 1; };
    render.setup = [&](KeloSequenceData& sequence) {
        queryInterface<SequenceDataOutputOptions>(&sequence)->setFileName(path("render.klimg").c_str());
    };
    ASSERT_TRUE(render.render());
    // 51, 102 and 255 of 255 are 0.2, 0.4 and 1, the same colour as in the other files.
    convert("-size 4x4 'xc:rgb(51,102,255)' PNG8:palette.png");
    writeTiledEXR(path("one.exr"), 1, 1, [&](int, int, int) { return AColor(color); });
    writeTiledTIFF(path("one.tif"), 1, 1, 3, [&](int, int, int) { return AColor(color); });

    for (const char* name : {"render.klimg", "palette.png", "one.exr", "one.tif"})
        for (int kind = 0; kind < 4; kind++) {
            DefStringParam file("file", path(name).c_str());
            DefIntParam filter("filter_type", kind);
            withBuffer({&file, &filter}, [&](BitmapInterface& bitmap, BitmapInterface2&, TestRender& seen) {
                // The point lies outside 0 to 1 and the footprint is twice the image. Each file
                // has one colour throughout, so wrapping and averaging must give that colour with
                // each filter.
                const float uv[] = {1.4f, -0.4f}, footprint[] = {2, 2};
                AColor found;
                bitmap.getFilteredColor(found, uv, footprint, kind == 3 ? 4 : 1);
                for (int i = 0; i < 3; i++)
                    EXPECT_NEAR(found.color[i], color[i], 0.01) << name << " " << kind << seen.progress.text;
            });
        }
}

TEST_F(BitmapBufferTest, KeepsItsImageFromFrameToFrame) {
    // b.png has the same pixels, so the name alone has to make the plug-in load again.
    std::filesystem::copy_file(path("a.png"), path("b.png"));
    DefStringParam first("file", path("a.png").c_str()), second("file", path("b.png").c_str());
    withBuffer({&first}, [&](BitmapInterface& bitmap, BitmapInterface2&, TestRender& render) {
        const auto nextFrame = [&] {
            render.renderer.endFrame();
            render.progress.text.clear();
            EXPECT_TRUE(render.renderer.beginFrame(render.frame.get()));
            return render.progress.text;
        };
        EXPECT_EQ(nextFrame().find("a.png"), std::string::npos);
        // Set during a frame, the other file is expected to load when the next frame begins.
        getKeloPlugin(bitmap.getPlugin())->setParameter(&second);
        EXPECT_NE(nextFrame().find("b.png\" loaded"), std::string::npos);
        getKeloPlugin(bitmap.getPlugin())->setParameter(&first);
    });
}

TEST_F(BitmapBufferTest, TellsHowManyImagesAreLoaded) {
    struct : Messages {
        void SetProgTitle(const char* title) override { steps.push_back(title); }
        void SetProgress(int value) override {
            Messages::SetProgress(value);
            std::lock_guard lock(mutex);
            // Progress under other titles does not count, or the render itself could bring most to
            // 1.
            if (steps.back() == "Loading textures...") most = std::max(most, double(value) / total);
        }
        // The empty entry lets steps.back() work before a title is set, and puts the first title
        // at index 1.
        std::vector<std::string> steps{""};
        double most = 0;
    } progress;
    TestRender render;
    render.sequence.progress = &progress;
    DefStringParam file("file", path("a.png").c_str());
    for (int i = 0; i < 3; i++)
        static_cast<KeloPlugin*>(render.plugins->newPlugin("BitmapBuffer", nullptr, 0))->setParameter(&file);
    ASSERT_TRUE(render.render());
    EXPECT_EQ(progress.steps.at(1), "Loading textures...");
    EXPECT_EQ(progress.steps.back(), "Rendering image...");
    EXPECT_EQ(progress.most, 1);
}

TEST_F(BitmapBufferTest, TellsOnceWhatIsMissing) {
    for (const char* name : {"none.png", "broken.png"}) {
        // A hundred equal bytes do not begin with a PNG signature, so this file exists but cannot
        // be decoded; none.png does not exist.
        writeBytes(path("broken.png"), Bytes(100, 7));
        DefStringParam file("file", path(name).c_str());
        withBuffer({&file}, [&](BitmapInterface&, BitmapInterface2& bitmap, TestRender& render) {
            // White and valid to begin with, so the lookup has to overwrite both.
            AColor color(1, 1, 1, 1);
            int valid = 1;
            const float uv[] = {0.5f, 0.5f};
            KeloContext* context = render.renderer.getThreadData(0)->newContext();
            bitmap.getColorAt(color, uv, uv, 0, *context, valid);
            context->release();
            EXPECT_EQ(color, AColor());
            EXPECT_EQ(valid, 0);
            const size_t first = render.progress.text.find(name);
            EXPECT_NE(first, std::string::npos);
            EXPECT_EQ(render.progress.text.find(name, first + 1), std::string::npos);
        });
    }
}

TEST_F(BitmapBufferTest, FindsTheTileOfThePoint) {
    struct : WithInterfaces<KeloShadeData, DefaultKeloShadeData, KeloSurfaceUserAttributes> {
        int getRenderID() override { return 1; }
        const char* getUserAttribute(KeloContext&, const char* name) override {
            return std::string(name) == "plate" ? "a" : nullptr;
        }
        int getUserAttributeSetID(KeloContext&) override { return 3; }
    } surface;
    // The surface's user attribute turns plate into a, and UDIM is 1001 + 1 for u = 1.9: together
    // a1002.png.
    std::filesystem::copy_file(path("a.png"), path("a1002.png"));
    DefStringParam file("file", path("<plate><UDIM>.png").c_str());
    withBuffer({&file}, [&](BitmapInterface&, BitmapInterface2& bitmap, TestRender& render) {
        EXPECT_TRUE(bitmap.needsSecondUV());
        KeloContext* context = render.renderer.getThreadData(0)->newContext();
        context->shadeData = &surface;
        const float uv[] = {1.9f, 0.5f}, beyond[] = {2.1f, 0.5f}, size[] = {0, 0};
        AColor color;
        int valid = 1;
        bitmap.getColorAt(color, uv, uv, 0, *context, valid);
        EXPECT_NEAR(color.color.r, 0.8, 0.01);
        // 2.1 lies past the right edge of tile 1002. The expected 0.8 is the red of its right
        // half, so the lookup has to stay at that edge; wrapped round to 0.1 it would find 0.2.
        bitmap.getFilteredColorAt(color, beyond, size, uv, 0, *context, valid);
        EXPECT_NEAR(color.color.r, 0.8, 0.01) << "the second point tells the tile";
        EXPECT_EQ(valid, 1);
        // Now the second point is in tile 1003, which has no file.
        bitmap.getColorAt(color, uv, beyond, 0, *context, valid);
        EXPECT_EQ(valid, 0);
        context->release();
    });
}

TEST_F(BitmapBufferTest, RendersTheSameWithLittleMemory) {
    std::vector<std::string> tiled, plain; // plain ones get tiled copies
    // At full size the eight images have 8 * 256 * 256 = 524288 texels, 2 MB at four bytes each,
    // so a limit of 1 MB cannot hold them all at once.
    for (int i = 0; i < 8; i++) {
        const auto pixel = [&](int x, int y, int) {
            return AColor(float(x) / 256, float(y) / 256, float(i) / 8, 1);
        };
        tiled.push_back(path(std::to_string(i) + ".exr"));
        writeTiledEXR(tiled.back(), 256, 256, pixel);
        plain.push_back(path(std::to_string(i) + ".png"));
        PixelSource pixels(256, 256, [&](int x, int y) { return pixel(x, y, 0); });
        ASSERT_FALSE(SaveImageFile(plain.back().c_str(), &pixels, 0, -1, -1).error());
    }
    for (const auto& [names, filter] : {std::pair(tiled, 1), std::pair(plain, 3)}) {
        const std::vector<Color> plenty = renderImages(names, 64, 0, filter);
        std::set<float> reds;
        for (const Color& color : plenty) reds.insert(color.r);
        // Two black renders would be equal as well; more than 200 different reds rule that out.
        EXPECT_GT(reds.size(), 200u) << "the images are seen";
        EXPECT_EQ(plenty, renderImages(names, 64, 1, filter));
    }
}

TEST_F(BitmapBufferTest, DescribesItsLinearTexelsToDevices) {
    DefStringParam file("file", path("a.png").c_str());
    DefIntParam space("color_space", 2);
    withBuffer({&file, &space}, [](BitmapInterface& bitmap, BitmapInterface2&, TestRender&) {
        auto* texture = queryInterface<RTTexInterface>(bitmap.getPlugin());
        ASSERT_TRUE(texture);
        ShaderSource text;
        OCLData data;
        EXPECT_FALSE(texture->writeSource("color", "", "MaterialDescriptor", text, data));
        ASSERT_TRUE(texture->writeSource("parameters", "", "MaterialDescriptor", text, data));
        char array[32];
        int colorSpace = -1, count = 0;
        // sscanf counts the two conversions, and reaches the second only if the width, the height
        // and the words before it match. 31 characters and the final zero fill the array.
        ASSERT_EQ(
            std::sscanf(text.getText(), "width 4 height 4 array_id %31s color_space %i", array, &colorSpace),
            2);
        EXPECT_EQ(colorSpace, 0); // or a device would decode them again
        const float* texels = data.getFloatArray(array, count);
        ASSERT_EQ(count, 4 * 4 * 4);
        // 0.1 / 0.5 = 0.2 becomes 0.0331 when decoded, and devices get it multiplied by alpha
        // 0.50196. Index 4 * 3 is the fourth texel, in the right half, where 0.8 becomes 0.6038.
        EXPECT_NEAR(texels[0], 0.0331 * 0.50196, 1e-4);
        EXPECT_NEAR(texels[4 * 3], 0.6038 * 0.50196, 1e-4);
        EXPECT_NEAR(texels[4 * 3 + 3], 0.502, 1e-3);
    });
}
