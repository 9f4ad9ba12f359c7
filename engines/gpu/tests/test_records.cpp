// What the host makes of descriptors, images, the user's choice of devices and cached programs.

#include "engines/gpu/opencl/opencl_setup.h"
#include "engines/gpu/opencl/program_cache.h"
#include "engines/gpu/scene/bitmaps.h"
#include "engines/gpu/scene/blocks.h"
#include "engines/gpu/scene/lights.h"
#include "engines/gpu/scene/material_descriptor.h"
#include "engines/gpu/selection.h"
#include "engines/gpu/source/kernel_source.h"
#include "sdk/progress/tests/messages.h"
#include "sdk/types/made.h"

#include <gmock/gmock.h>

#include <unistd.h>

#include <filesystem>

using namespace KUtils;
using namespace KUtils::gpu;
using testing::ElementsAre;
using testing::FloatEq;
using testing::HasSubstr;

TEST(Descriptor, FillsSlotsAndChainsTheirSteps) {
    const auto [layers, steps] = parseDescriptor(
        "diffuse\r\n color 0.2 0.3 0.4\ncolor_value 0.9 0.9 0.9 1\ninvert_color\ninvert_color\n"
        "subtex\nbitmap 3\nsubtex\nbitmap 4\nwrap 0,1,1\ncrop 1,0,0\nunknown 1\n"
        "reflection_ior\nfloat 2.5\nfog\ncolor 1 0.5 0 1\nfog_mult 2\nlock_glossiness 0\ntwo_sided",
        false);
    ASSERT_EQ(layers.size(), 1);
    const TextureSlot& diffuse = layers[0].slots[diffuseSlot];
    EXPECT_THAT(diffuse.color, ElementsAre(0.2f, 0.3f, 0.4f, 1));
    EXPECT_EQ(diffuse.flags, slotHasValue);
    ASSERT_EQ(steps.size(), 2);
    EXPECT_THAT(
        (std::array{diffuse.next, steps[0].next, steps[1].next, steps[1].bitmap, steps[1].addressing}),
        ElementsAre(0, 1, -1, 4, 0x501));
    EXPECT_EQ(layers[0].reflectionIor, 2.5f);
    EXPECT_THAT(layers[0].fogExtinction, ElementsAre(0, FloatEq(-2 * std::log(0.5f)), testing::Gt(1e9f)));
    EXPECT_EQ(layers[0].flags & (mtlHasFog | mtlLocksGlossiness), mtlHasFog);
    EXPECT_EQ(layers[0].layerKind, singleLayer);
}

TEST(Descriptor, HasLayersInTheOrderOfTheirBeginnings) {
    const auto layers =
        parseDescriptor(
            "<coatlayer_begin>emission\n<coatlayer_begin><coatlayer_end><coatlayer_end>two_sided\n"
            "<coatlayer_begin>diffuse\nfloat 1<coatlayer_end>",
            true)
            .layers;
    std::vector<std::array<int, 2>> links;
    for (const MaterialRecord& layer : layers) links.push_back({layer.layerKind, layer.nextLayer});
    EXPECT_THAT(links, ElementsAre(std::array<int, 2>{twoSidedLayer, -1}, std::array<int, 2>{coatedLayer, 3},
                                   std::array<int, 2>{singleLayer, -1}, std::array<int, 2>{singleLayer, -1}));
    EXPECT_EQ(layers[2].slots[diffuseSlot].color[0], 0.5f); // it names no layer
    EXPECT_EQ(layers[3].slots[diffuseSlot].color[0], 1);
}

TEST(Bitmaps, AreMadeByAllThreadsUntilTheRenderIsCancelled) {
    std::vector<uint32_t> pixels(300 * 300);
    for (size_t i = 0; i < pixels.size(); i++) pixels[i] = uint32_t(i) * 40503;
    OCLBitmap baked;
    baked.inMemory = 1;
    baked.buffer = pixels.data();
    baked.bufferWidth = baked.bufferHeight = 300;
    const Made<ThreadManager, deleteDefaultThreadManager> manager{newDefaultThreadManager()};
    Messages progress;
    const auto load = [&](int threads) {
        Bitmaps bitmaps;
        for (int i = 0; i < 2; i++) bitmaps.table.append(baked);
        EXPECT_TRUE(bitmaps.keep({0, 1}, {0, {4096, 4096}}, {manager.get(), threads}, {&progress}));
        EXPECT_EQ(bitmaps.images.at(0).texels, bitmaps.images.at(1).texels);
        return bitmaps.images.at(0);
    };
    const Image image = load(1);
    EXPECT_EQ(image.width, 300);
    EXPECT_FLOAT_EQ(image.texels[299 * 300 + 1].color.b, float(40503 & 255) / 255) << "the rows go up";
    EXPECT_EQ(load(8).texels, image.texels);
    progress.SetAbort(1);
    EXPECT_EQ(load(8).width, 1);
}

TEST(Tiles, OverlapAndEndWithTheFirstColumn) {
    Image wide{256, 1, std::vector(256, AColor(0.5f, 1e-5f, 1e5f, 1))};
    wide.texels[0].color.r = 1;
    const std::map<int, Image> images{{0, {255, 255, std::vector<AColor>(255 * 255)}}, {2, wide}};
    const Tiles bytes = cutIntoTiles(images, 3, byteTexels), halves = cutIntoTiles(images, 3, halfTexels);
    EXPECT_EQ(bytes.texels.depth, 3);
    EXPECT_EQ(bytes.directory[1].firstTile, -1);
    EXPECT_EQ(bytes.directory[2].firstTile, 1);
    constexpr size_t last = 2 * tileSize * tileSize * 4;
    const auto* byte = reinterpret_cast<const uint8_t*>(bytes.texels.bytes.data()) + last;
    EXPECT_THAT((std::array{byte[0], byte[4], byte[8]}), ElementsAre(128, 255, 0));
    const auto* half = reinterpret_cast<const uint16_t*>(halves.texels.bytes.data()) + last;
    EXPECT_THAT(std::vector(half, half + 4), ElementsAre(0x3800, 0, 0x7C00, 0x3C00));
}

TEST(Lights, SunsAndSkiesHaveAChanceEach) {
    EXPECT_THAT(makeSelectionTable({1, 65, 2, 64}),
                ElementsAre(FloatEq(1 / 3.0f), FloatEq(2 / 3.0f), FloatEq(5 / 6.0f), 1));
    EXPECT_THAT(makeSelectionTable({2, 3}), ElementsAre(0.5f, 1));
}

TEST(Blocks, FramesHaveTheirOwnNoise) {
    EXPECT_NEAR(getFrameRandom(0), 0.00098920, 1e-7);
    EXPECT_NEAR(getFrameRandom(3), 0.88431372, 1e-7);
}

TEST(Devices, AreChosenByTheUserOrAll) {
    const std::vector<int> all{0, 1, 2, 3};
    const std::tuple<const char*, std::vector<int>, const char*> cases[] = {
        {"", all, "not found"},
        {"{A,GPU,0,1};{B,GPU,1,1};", {2, 3}, "Successfully parsed"},
        {"{A,GPU,1}", all, "missing semicolon"},
        {"{C,GPU,1};{A,APU,1};{A,GPU,1,x};{A,CPU};", all, "no valid platforms"},
    };
    for (const auto& [text, chosen, message] : cases) {
        Messages messages;
        EXPECT_EQ(selectDevices(text, {{"A", {0}, {1, 2}}, {"B", {}, {3}}}, {&messages}), chosen) << text;
        EXPECT_THAT(messages.text, HasSubstr(message));
    }
    EXPECT_THAT(shareComputeUnits({8}, 8, 1), ElementsAre(7));
    EXPECT_THAT(shareComputeUnits({8}, 2, 1), ElementsAre(1));
    EXPECT_THAT(shareComputeUnits({8, 3}, 7, 0), ElementsAre(3, 3));
}

TEST(Source, TakesInModulesAndTags) {
    const std::string module(findKernelModule("spectrum.cl"));
    ASSERT_NE(module, "");
    std::string text =
        "#include \"SPECTRUM_cl\"//#include \"spectrum.cl\"#include <none.cl>x #include <spectrum.cl";
    preprocessIncludes(text);
    EXPECT_EQ(text, module + "//#include \"spectrum.cl\"x " + module);
    EXPECT_EQ(fillTags("$a $b$a $c", {{"$a", "$b"}, {"$b", ""}}), "$b $b $c");
}

TEST(ProgramCache, GivesBackOnlyItsOwnWholeFile) {
    namespace fs = std::filesystem;
    const std::string tag = makeDeviceTag("a:b", "c/" + std::to_string(getpid()));
    const ProgramCache cache(tag, "1", "source");
    const std::string aside = cache.path + ".aside";
    const std::function<void()> spoilers[] = {
        [&] { fs::resize_file(cache.path, 12); },
        [&] { fs::resize_file(cache.path, 0); },
        [&] { fs::permissions(cache.path, fs::perms::others_write, fs::perm_options::add); },
        [&] { ProgramCache(tag, "1", "another source").store("a binary"); },
        [&] {
            fs::rename(cache.path, aside);
            fs::create_symlink(aside, cache.path);
        },
    };
    for (const auto& spoil : spoilers) {
        cache.store("the binary");
        EXPECT_EQ(cache.load(), "the binary");
        spoil();
        EXPECT_EQ(cache.load(), std::nullopt);
    }
    fs::remove(cache.path);
    fs::remove(aside);
}
