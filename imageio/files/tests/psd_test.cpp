/*
 * Checks the PSD loader by building four-pixel files in memory, writing them to disk and comparing
 * the decoded pixels with values worked out beforehand. The fixture ties this together: load
 * writes the bytes to a.psd and decodes that file into the image member, and loadPixels hands the
 * result back as bytes. Layer lists run from the bottom up, so end stands before the layers it
 * encloses and the group after them. Blended and converted colours get a tolerance of one.
 */
#include "imageio/codec/codecs.h"
#include "imageio/files/tests/file_test.h"
#include "imageio/files/tests/psd_builder.h"

namespace {

class PSD : public FileTest {
protected:
    // Every call overwrites the same file and decodes into the same image, so a later
    // LoadImageHeader on a.psd sees whatever was written last.
    int load(const Bytes& file, const char* layer, const char* alpha) {
        writeBytes(path("a.psd"), file);
        return LoadImageFile(path("a.psd").c_str(), layer, alpha, &image, nullptr).getErrorCode();
    }
    // A failed load is recorded but does not stop the test; the pixels returned then may be those
    // of an earlier load.
    Bytes loadPixels(const Bytes& file, const char* layer = "Group", const char* alpha = "Default") {
        EXPECT_EQ(load(file, layer, alpha), 0);
        return toBytes(image.pixels);
    }
    LoadedImage image;
};

// Multiples of 51 make the channels exact fifths: 0.8, 0.4, 0.2 here and 0.4, 0.8, 0.6 in above,
// so blend results can be worked out by hand.
const TestLayer backdrop = {{204, 102, 51}};
const RGB above = {102, 204, 153};

TEST_F(PSD, BlendsLayers) {
    // Fractions are cut off after scaling by 255. For mul, 0.8 * 0.4 = 0.32 gives 81.6, entered as
    // 81; for idiv, 1 - (1 - 0.8) / 0.4 = 0.5 gives 127. dkCl and lgCl pick one of the two colours
    // whole. hue, sat, colr and lum take lightness as the mean of the largest and smallest
    // channel: hue keeps the backdrop's extremes 0.8 and 0.2 but orders them as in above, giving
    // 0.2, 0.8, 0.5. The unknown key must act like norm.
    const struct {
        const char* key;
        RGB result;
    } modes[] = {{"norm", {102, 204, 153}}, {"dark", {102, 102, 51}},  {"mul ", {81, 81, 30}},
                 {"idiv", {127, 63, 0}},    {"lbrn", {51, 51, 0}},     {"lite", {204, 204, 153}},
                 {"scrn", {224, 224, 173}}, {"div ", {255, 255, 127}}, {"lddg", {255, 255, 204}},
                 {"over", {193, 163, 61}},  {"sLit", {195, 137, 63}},  {"hLit", {163, 193, 91}},
                 {"vLit", {191, 255, 63}},  {"lLit", {153, 255, 102}}, {"pLit", {204, 153, 51}},
                 {"hMix", {255, 255, 0}},   {"diff", {102, 102, 102}}, {"smud", {142, 142, 142}},
                 {"dkCl", {204, 102, 51}},  {"lgCl", {102, 204, 153}}, {"hue ", {51, 204, 127}},
                 {"sat ", {191, 106, 63}},  {"colr", {63, 191, 127}},  {"lum ", {214, 132, 91}},
                 {"????", {102, 204, 153}}};
    for (const auto& mode : modes) {
        SCOPED_TRACE(mode.key);
        Bytes expected = Bytes{mode.result[0], mode.result[1], mode.result[2], 255} * 4;
        expectNear(loadPixels(layered({end, backdrop, {above, mode.key}, group()})), expected, 1);
    }
}

TEST_F(PSD, PutsGroupsTogether) {
    TestLayer half = {{255, 255, 255}, "norm", 128}, filled = {{255, 255, 255}}, narrow = {{255, 255, 255}},
              hidden = {{255, 255, 255}};
    filled.fill = 128;
    // Five samples from -3 up to 2: only the last two fall on the image, on pixels 0 and 1.
    narrow.left = -3;
    narrow.right = 2;
    narrow.alpha = Bytes(5, 255);
    hidden.hidden = true;
    TestLayer clipped = {{255, 255, 255}}, base = {{0, 0, 0}};
    // A clipped layer shows only where the one below it has alpha, so white over base comes out
    // white with base's alpha.
    clipped.clipped = true;
    base.alpha = {255, 128, 0, 0};
    // The samples cover pixels left to right - 1, and outside applies to the rest. Flag 2 switches
    // the mask off; flag 4 inverts it, the outside value included: samples 255, 128 at pixels 1
    // and 2 with outside 0 become 255, 0, 127, 255.
    auto masked = [](int left, int right, Bytes samples, uint8_t outside, uint8_t flags) {
        TestLayer layer = {{255, 255, 255}};
        layer.mask = {{left, right, samples, outside, flags}};
        return layer;
    };
    // Layers in a pass-through group blend with what lies below the group, here white: diff with
    // black leaves 255, then mul by 102 gives 102. Opacity and mask of the group mix that with the
    // white again: 255 - 153 * 128 / 255 = 178, while pixel 1, masked to 0, stays 255.
    TestLayer pass = group("inner", "pass", 128);
    pass.mask = {{0, 2, {255, 0}, 255}};
    const TestLayer black = {{0, 0, 0}}, white = {{255, 255, 255}};

    // The red and alpha of each pixel.
    const struct {
        const char* name;
        std::vector<TestLayer> layers;
        Bytes red, alpha;
    } cases[] = {
        {"opacity", {end, black, half, group()}, {128, 128, 128, 128}, {255, 255, 255, 255}},
        {"fill opacity", {end, black, filled, group()}, {128, 128, 128, 128}, {255, 255, 255, 255}},
        {"outside the image", {end, narrow, group()}, {255, 255, 0, 0}, {255, 255, 0, 0}},
        {"hidden", {end, black, hidden, group()}, {0, 0, 0, 0}, {255, 255, 255, 255}},
        {"clipped", {end, base, clipped, group()}, {255, 255, 0, 0}, {255, 128, 0, 0}},
        {"mask", {end, masked(1, 3, {255, 128}, 0, 0), group()}, {0, 255, 255, 0}, {0, 255, 128, 0}},
        {"inverted mask",
         {end, masked(1, 3, {255, 128}, 0, 4), group()},
         {255, 0, 255, 255},
         {255, 0, 127, 255}},
        {"disabled mask",
         {end, masked(1, 3, {255, 128}, 0, 2), group()},
         {255, 255, 255, 255},
         {255, 255, 255, 255}},
        {"group opacity",
         {end, white, group("Group", "mul ", 128)},
         {255, 255, 255, 255},
         {128, 128, 128, 128}},
        {"group within",
         {end, black, end, white, group("inner", "norm", 128), group()},
         {128, 128, 128, 128},
         {255, 255, 255, 255}},
        {"pass through",
         {end, white, end, {{0, 0, 0}, "diff"}, {{102, 0, 0}, "mul "}, pass, group()},
         {178, 255, 178, 178},
         {255, 255, 255, 255}},
        {"end without group", {end, end, white, group(), end}, {255, 255, 255, 255}, {255, 255, 255, 255}},
        {"group without end", {white, group()}, {255, 255, 255, 255}, {255, 255, 255, 255}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Bytes pixels = loadPixels(layered(c.layers)), red, alpha;
        for (size_t i = 0; i < 4; i++) {
            red.push_back(pixels[4 * i]);
            alpha.push_back(pixels[4 * i + 3]);
        }
        expectNear(red, c.red, 1);
        expectNear(alpha, c.alpha, 1);
    }
}

TEST_F(PSD, DissolvesTheSameWayEveryTime) {
    // Dissolve turns partial opacity into pixels that are either fully there or absent. Which ones
    // they are must not change between loads, so the second load has to repeat the pattern.
    TestLayer layer = {{255, 255, 255}, "diss", 128};
    Bytes first = loadPixels(layered({end, layer, group()}));
    for (size_t i = 3; i < first.size(); i += 4) EXPECT_TRUE(first[i] == 0 || first[i] == 255);
    EXPECT_EQ(loadPixels(layered({end, layer, group()})), first);
}

TEST_F(PSD, ReadsStoredLayers) {
    const Bytes expected = Bytes{204, 102, 51, 255} * 4;
    // The compression numbers stand for raw, PackBits, zip and zip with prediction. Prediction
    // works on whole samples, so it has to be tried at both depths.
    for (int depth : {8, 16})
        for (int compression = 0; compression < 4; compression++) {
            TestLayer layer = backdrop;
            layer.compression = compression;
            EXPECT_EQ(loadPixels(layered({end, layer, group()}, depth)), expected)
                << depth << " " << compression;
        }
    // Channels go by their id, not their position: turned stores blue first, and bare lacks
    // channel -1, the alpha, and must load as opaque.
    TestLayer turned = backdrop, bare = backdrop;
    turned.channels = {2, 1, 0, -1};
    bare.channels = {0, 1, 2};
    EXPECT_EQ(loadPixels(layered({end, turned, group()})), expected);
    EXPECT_EQ(loadPixels(layered({end, bare, group()})), expected);
    // A set bit is black in bitmap mode, so the merged row 0x10 would read white, white, white,
    // black. The expected black, black, white, white can only come from the layer.
    TestLayer bits = backdrop;
    bits.channels = {0};
    bits.compression = 3;
    EXPECT_EQ(loadPixels(document(0, 1, {{0x10}}, {}, {}, layerBlock({end, bits, group()}, 1) + zeros(20))),
              Bytes({0, 0, 0, 255}) * 2 + Bytes(8, 255));
    // Renames the group inside the finished file: a count of two UTF-16 units with A and b becomes
    // the surrogate pair D83D DE00. Both take eight bytes, so no length in the file changes, and
    // the group must now be found by its UTF-8 name.
    Bytes file = layered({end, backdrop, group("Ab")}), name = {0, 0, 0, 2, 0, 'A', 0, 'b'};
    std::copy_n(Bytes{0, 0, 0, 2, 0xD8, 0x3D, 0xDE, 0}.begin(), 8,
                std::search(file.begin(), file.end(), name.begin(), name.end()));
    EXPECT_EQ(loadPixels(file, "\U0001F600"), expected);
}

TEST_F(PSD, ChoosesWhatToShow) {
    TestLayer hidden = group("Group"), white = {{255, 255, 255}};
    hidden.hidden = true;
    white.right = 2;
    white.alpha = {255, 255};
    const std::vector<TestLayer> plain = {end, white, group()},
                                 nested = {end, end, white, group(), group("outer")};
    // The colour 1, 2, 3 marks the merged image and 255 the group, which tells the two apart. A
    // hidden or nested group is passed over for the merged image. Default keeps the group's own
    // transparency, Matte puts 128 in its place, and an unknown alpha name gives opaque pixels.
    const struct {
        const char* name;
        std::vector<TestLayer> layers;
        const char *layer, *alpha;
        Bytes left, right;
    } cases[] = {
        {"no names", plain, nullptr, nullptr, {1, 2, 3, 255}, {1, 2, 3, 255}},
        {"no alpha name", plain, "Group", "", {1, 2, 3, 255}, {1, 2, 3, 255}},
        {"merged with alpha", plain, "Composite", "Matte", {1, 2, 3, 128}, {1, 2, 3, 128}},
        {"merged without", plain, "Composite", "Default", {1, 2, 3, 255}, {1, 2, 3, 255}},
        {"merged, unknown alpha", plain, "Composite", "none", {1, 2, 3, 255}, {1, 2, 3, 255}},
        {"group", plain, "Group", "Default", {255, 255, 255, 255}, {0, 0, 0, 0}},
        {"group with alpha", plain, "Group", "Matte", {255, 255, 255, 128}, {255, 255, 255, 128}},
        {"group, unknown alpha", plain, "Group", "none", {255, 255, 255, 255}, {255, 255, 255, 255}},
        {"group within another", nested, "Group", "Default", {1, 2, 3, 255}, {1, 2, 3, 255}},
        {"hidden group", {end, white, hidden}, "Group", "Default", {1, 2, 3, 255}, {1, 2, 3, 255}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(loadPixels(layered(c.layers), c.layer, c.alpha), c.left * 2 + c.right * 2) << c.name;
}

// Stored on white paper: nothing, half transparent red, and two opaque colours.
TEST_F(PSD, TakesTheMergedImageOffItsPaper) {
    const std::vector<Bytes> planes = {
        {255, 255, 10, 0}, {255, 127, 20, 0}, {255, 127, 30, 0}, {0, 128, 255, 255}};
    // Taking off the white: green 127 at alpha 128 becomes 255 - (255 - 127) * 255 / 128 = 0,
    // which turns 255, 127, 127 back into pure red.
    const Bytes transparent = {255, 255, 255, 0, 255, 0, 0, 128, 10, 20, 30, 255, 0, 0, 0, 255};
    Bytes opaque = {255, 255, 255, 255, 255, 127, 127, 255, 10, 20, 30, 255, 0, 0, 0, 255};
    for (int layerCount : {-1, 1}) {
        // A negative layer count declares the fourth channel to be the transparency of the merged
        // image; with a positive count the pixels stay as stored and opaque.
        const Bytes layers = be32(2) + be16(uint32_t(layerCount)) + zeros(4);
        EXPECT_EQ(loadPixels(document(3, 8, planes, {}, {}, layers), nullptr, nullptr),
                  layerCount < 0 ? transparent : opaque);
    }
}

TEST_F(PSD, ReadsEveryColorMode) {
    // The reds come first, then the greens, then the blues: entry 40 lies at 40, 296 and 552.
    Bytes table; // colour i is (i, 2 i, 3 i)
    for (int factor = 1; factor <= 3; factor++)
        for (int i = 0; i < 256; i++) table.push_back(uint8_t(i * factor));
    const Bytes row = {10, 20, 30, 40}, full(4, 255), none(4, 0), half(4, 128);
    // The last zero is padding: the resource declares 49 of these 50 bytes, and data of odd length
    // is filled up to an even one.
    const Bytes duotone = be16(1) + be16(1) + zeros(10) + be16(11) + zeros(30) + Bytes{255, 128, 128, 0};
    const Bytes inks = text("8BIM") + be16(1066) + be16(0) + be32(uint32_t(duotone.size() - 1)) + duotone;
    // CMYK is stored inverted, with 255 for no ink: 255, 128, 0 and black 10 give 10, 128 * 10 /
    // 255 = 5 and 0. The float samples are 0.5, -1, NaN and 2; the ends become 127 and 255, and
    // the middle two only have to load without an error.
    const struct {
        const char* name;
        int mode, depth;
        std::vector<Bytes> planes;
        Bytes table, resources;
        int code;
        Bytes first, last;
    } cases[] = {
        {"bitmap", 0, 1, {{0x10}}, {}, {}, 0, {255, 255, 255, 255}, {0, 0, 0, 255}},
        {"grey", 1, 8, {row}, {}, {}, 0, {10, 10, 10, 255}, {40, 40, 40, 255}},
        {"indexed", 2, 8, {row}, table, {}, 0, {10, 20, 30, 255}, {40, 80, 120, 255}},
        {"indexed without table", 2, 8, {row}, {}, {}, 3, {}, {}},
        {"cmyk", 4, 8, {full, half, none, row}, {}, {}, 0, {10, 5, 0, 255}, {40, 20, 0, 255}},
        {"multichannel", 7, 8, {row, row, row, row}, {}, {}, 5, {}, {}},
        {"duotone without inks", 8, 8, {row}, {}, {}, 0, {10, 10, 10, 255}, {40, 40, 40, 255}},
        {"duotone", 8, 8, {row}, {}, inks, 0, {252, 252, 252, 255}, {0, 0, 0, 255}},
        {"lab", 9, 8, {full, half, half}, {}, {}, 0, {255, 255, 255, 255}, {255, 255, 255, 255}},
        {"float",
         1,
         32,
         {be32(0x3F000000) + be32(0xBF800000) + be32(0x7FC00000) + be32(0x40000000)},
         {},
         {},
         0,
         {127, 127, 127, 255},
         {255, 255, 255, 255}},
        {"too few channels", 3, 8, {row, row}, {}, {}, 3, {}, {}},
        {"grey of one bit", 1, 1, {row}, {}, {}, 3, {}, {}},
        {"damaged resource", 1, 8, {row}, {}, text("8BIN") + zeros(20), 2, {}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // A wrong code ends the test here, because the checks below would otherwise look at an old
        // image or at none.
        ASSERT_EQ(load(document(c.mode, c.depth, c.planes, c.table, c.resources, {}), nullptr, nullptr),
                  c.code);
        if (c.code) continue;
        Bytes pixels = toBytes(image.pixels);
        expectNear(Bytes(pixels.begin(), pixels.begin() + 4), c.first, 1);
        expectNear(Bytes(pixels.end() - 4, pixels.end()), c.last, 1);
    }
}

TEST_F(PSD, RefusesDamagedFiles) {
    Bytes good = layered({end, backdrop, {above, "mul "}, group()});
    // Every shorter beginning of the file, down to an empty one, must be refused.
    for (size_t size = 0; size < good.size(); size++)
        EXPECT_NE(load(Bytes(good.begin(), good.begin() + std::ptrdiff_t(size)), "Group", "Default"), 0)
            << size;
    // The first 30 bytes are the file header of 26 and the length of the colour table.
    for (size_t i = 30; i < good.size(); i++) { // whatever it gives, it returns
        Bytes bad = good;
        bad[i] = 0xFF;
        load(bad, "Group", "Default");
    }
    IMGINFO info;
    // An unknown layer name is no error. The header check that follows reads the file written
    // here, so it has to come before the next load.
    EXPECT_EQ(load(layered({}, 16), "none", "Default"), 0);
    EXPECT_EQ(LoadImageHeader(path("a.psd").c_str(), &info).getErrorCode(), 0);
    EXPECT_EQ(info.width, 4);
    // Float files do load as merged images; asking for a group in one must fail.
    EXPECT_EQ(load(document(1, 32, {zeros(16)}, {}, {}, {}), "Group", "Default"), 5);
}

} // namespace
