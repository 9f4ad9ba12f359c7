/*
 * Checks the lens effects at three levels: the spreading of light against a slow direct sum, the
 * kernels that resampling and the aperture give, and whole renderings with bloom and glare. The
 * renderings go through LensStage, which adds the effect to a scene and is 16 x 16 pixels large
 * unless a test changes that. Their scenes hold an even sky, two small lamps or both, so that
 * expected values can be worked out by hand. A stage has to be shot before its pixels are read; a
 * channel is then read by its name, the picture itself without one.
 */
#include "plugins/lenseffects/optics/kernels.h"
#include "plugins/lenseffects/optics/spread.h"
#include "plugins/scene/tests/stage.h"

#include <random>

using namespace KUtils;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

Picture makeNoise(int width, int height, bool grey) {
    // The seed depends on the size alone, so a failure can be repeated. Pictures with the same
    // number of pixels start from the same random numbers.
    std::mt19937 random(unsigned(width * height));
    std::uniform_real_distribution<float> value(0, 3);
    Picture picture(width, height);
    // Braces make C++ evaluate the three calls from left to right; in parentheses their order
    // would be unspecified and the noise could differ between builds.
    for (Color& pixel : picture.pixels)
        pixel = grey ? Color(value(random)) : Color{value(random), value(random), value(random)};
    return picture;
}

// The slow reference for spread: it gathers what the surrounding pixels send to one pixel,
// weighted by the kernel. The mask is read at the sending pixel, the cover at the receiving one.
Color spreadDirectly(const Picture& picture, const Picture& kernel, const SpreadOptions& options, int x,
                     int y) {
    Color light, reached, sum;
    // An odd last row or column of the kernel is left out: a width of 5 counts as 4, with the
    // middle at u = 2.
    for (int v = 0; v < kernel.height / 2 * 2; v++)
        for (int u = 0; u < kernel.width / 2 * 2; u++) {
            // A kernel pixel right of the middle carries light to the right, so its source lies to
            // the left: with a width of 4, u = 3 reads from x - 1.
            const int fromX = x - (u - kernel.width / 2), fromY = y - (v - kernel.height / 2);
            const int nearX = std::clamp(fromX, 0, picture.width - 1),
                      nearY = std::clamp(fromY, 0, picture.height - 1);
            const float mask = options.mask ? options.mask[nearY * picture.width + nearX] : 1;
            Color given = picture.at(nearX, nearY) * mask;
            const bool inside = nearX == fromX && nearY == fromY;
            // Counts the weight that really sends light. Beyond the edge this needs a ceiling, as
            // the outside is black without one.
            if (inside || options.edgeCeiling) reached += kernel.at(u, v) * mask;
            // The outside repeats the nearest edge pixel, but no channel gets brighter there than
            // the ceiling.
            for (int c = 0; c < 3 && !inside; c++)
                given[c] = std::min(given[c], options.edgeCeiling.value_or(Color())[c]);
            // The cover holds back light from other pixels only; a pixel's own share stays
            // undimmed.
            if (options.cover && (fromX != x || fromY != y))
                given *= options.cover[y * picture.width + x].whiteComplement();
            light += kernel.at(u, v) * given;
            sum += kernel.at(u, v);
        }
    // One number divides the three channels, so a coloured kernel keeps its tint.
    light /= sum.intensity();
    // With a mask, light that was not passed on stays where it was. If the mask is 0 all around,
    // reached is 0 and the pixel comes back unchanged.
    return options.mask ? light + (Color::white() - reached / sum.intensity()) * picture.at(x, y) : light;
}

TEST(Spread, EqualsTheDirectSum) {
    const Picture picture = makeNoise(11, 6, false);
    std::vector<float> mask;
    for (const Color& pixel : picture.pixels) mask.push_back(pixel.r > 2 ? 1 : pixel.r > 1 ? 0.5f : 0);
    // The noise lies between 0 and 3, so a third of it is a cover between 0 and 1.
    std::vector<Color> cover;
    for (const Color& pixel : picture.pixels) cover.push_back(pixel / 3);
    // One kernel is even and grey, one has an odd width and colours, and one is larger than the 11
    // x 6 picture, so that it reaches past opposite edges at once. The ceiling of 9 lies above the
    // noise and leaves blue unlimited, while 1 and 2 do cut red and green.
    for (const Picture& kernel : {makeNoise(4, 4, true), makeNoise(5, 2, false), makeNoise(21, 10, false)})
        for (const SpreadOptions& options : {SpreadOptions{},
                                             {mask.data(), {}},
                                             {nullptr, Color(1, 2, 9)},
                                             {mask.data(), Color(1)},
                                             {nullptr, Color(1), cover.data()},
                                             {mask.data(), {}, cover.data()}}) {
            const Picture result = spread(picture, kernel, options, nullptr);
            for (int y = 0; y < picture.height; y++)
                for (int x = 0; x < picture.width; x++)
                    ASSERT_THAT(result.at(x, y),
                                IsAbout(spreadDirectly(picture, kernel, options, x, y), 1e-3f))
                        << kernel.width << ": " << x << ' ' << y;
        }
}

TEST(Kernels, ResamplingKeepsARampAndASinglePixel) {
    Picture ramp(40, 1);
    for (int x = 0; x < ramp.width; x++) ramp.at(x, 0) = Color(float(x));
    // Growing keeps the end pixels in place: 31 x 39 / 78 = 15.5.
    EXPECT_THAT(resample(ramp, 79, 3).at(31, 1), IsAbout(15.5f, 1e-4f));
    // Shrinking follows another rule: 4.5 x 40 / 10 = 18, where the end pixels as fixed points
    // would give 4 x 39 / 9 = 17.33.
    EXPECT_THAT(resample(ramp, 10, 1).at(4, 0), IsAbout(18.0f, 1e-3f));
    Picture dot(1, 1);
    dot.at(0, 0) = {1, 2, 0};
    Picture grown = resample(dot, 3, 3);
    // Red and green come out equal although green was twice as bright, and the channel without
    // light has to stay 0 instead of being divided by its own sum.
    balanceColors(grown);
    EXPECT_THAT(grown.at(1, 2), IsAbout(Color(1, 1, 0), 1e-6f));
}

TEST(Kernels, AnApertureHasRaysAcrossItsSidesAndRedRingsFurtherOut) {
    // Adds up the red light on a straight line from the middle at (256, 256). It starts 60 pixels
    // out to leave the bright core aside.
    const auto getRay = [](const Picture& kernel, int dx, int dy) {
        float sum = 0;
        for (int r = 60; r < 150; r++) sum += kernel.at(256 + r * dx, 256 + r * dy).r;
        return sum;
    };
    Aperture aperture;
    const Picture star = makeLensKernel(aperture, {}, nullptr);
    EXPECT_GT(getRay(star, 0, 1), 10 * getRay(star, 1, 0));
    // A quarter turn of the aperture has to swap the strong and the weak direction.
    aperture.rotation = 90;
    const Picture turned = makeLensKernel(aperture, {}, nullptr);
    EXPECT_GT(getRay(turned, 1, 0), 10 * getRay(turned, 0, 1));

    // The first dark ring of a disc of radius r lies 0.61 x 512 / r from the middle.
    aperture.hasSides = false;
    aperture.diffraction = true;
    const Picture rings = makeLensKernel(aperture, {}, nullptr);
    // Walks to the right from the middle for as long as the next pixel is darker, and so stops at
    // the first minimum of the channel.
    const auto getDarkRing = [&](int c) {
        int r = 0;
        while (rings.at(257 + r, 256)[c] < rings.at(256 + r, 256)[c]) r++;
        return r;
    };
    // Red is expected at 14.4 pixels and blue at 9.8. The walk finds whole pixels only, hence the
    // wide tolerance.
    EXPECT_NEAR(getDarkRing(0), 0.61 * 512 / 21.65, 0.8);
    EXPECT_NEAR(getDarkRing(2), 0.61 * 512 / 32, 0.8);

    // The middle of a diffraction pattern is the square of the summed amplitude, so an obstacle
    // that lets half of the red through leaves 0.5 x 0.5 = 0.25 of the peak. This also shows that
    // the kernel is not normalised on the way.
    Picture obstacle(1, 1);
    obstacle.at(0, 0) = {0.5f, 1, 0};
    const Color peak = rings.at(256, 256);
    EXPECT_THAT(makeLensKernel(aperture, obstacle, nullptr).at(256, 256),
                IsAbout(peak * Color(0.25f, 1, 0), peak.r * 1e-3f));
}

class LensStage : public Stage {
public:
    LensStage(const std::string& scene, const std::string& effects)
        : Stage(scene + plugin("EffectLens", "lens", effects), {"lenseffects"}) {
        width = height = 16;
    }
};

const std::string sky = plugin("SettingsEnvironment", "sky", R"("bg_color": [2,2,2])");
// 25 percent of 16 pixels make a kernel 4 wide. With shape 0 it is an even disc of 11 pixels: the
// nine around the middle, one two steps to the left and one two steps up. Each carries 1/11 of the
// light.
const std::string evenBloom = R"("bloomOn": true, "bloomSize": 25, "bloomShape": 0, "bloomWeight": 100)";

TEST(LensEffects, BloomGoesWhereItIsSent) {
    // These values follow if the sky of 2 counts as only 1 beyond the edge. Each of the 11 kernel
    // pixels that reads from there costs 1/11: 3 at the left edge give 2 - 3/11 = 1.727273, 4 at
    // the right edge 1.636364, and 7 in the last corner 1.363636.
    const struct {
        int x, y;
        float value;
    } pixels[] = {{8, 8, 2},         {0, 8, 1.727273f},  {8, 0, 1.727273f},  {15, 8, 1.636364f},
                  {0, 0, 1.545455f}, {15, 0, 1.454545f}, {15, 15, 1.363636f}};
    // 0.02 x 10 x 10 is 2 again after the exposure. The same edge values are expected as for the
    // bright sky, so the limit of 1 has to act on the exposed picture; before the exposure, 0.02
    // would never reach it.
    const std::string dimSkyExposedLong =
        plugin("SettingsEnvironment", "sky", R"("bg_color": [0.02,0.02,0.02])") +
        plugin("SettingsColorMapping", "mapping",
               R"("exposure": [10,10,10], "dark_mult": 10, "bright_mult": 10)");
    // Target 0 changes the picture only, 1 changes the picture and fills a channel, 2 fills the
    // channel and leaves the picture at 2.
    for (int target = 0; target < 3; target++) {
        LensStage stage(target ? sky : dimSkyExposedLong,
                        evenBloom + R"(, "bloomBuffer": )" + std::to_string(target));
        stage.shoot();
        // The second picture must not differ from the first: no channel may be added twice and no
        // bloom may be left over.
        stage.shoot();
        EXPECT_EQ(stage.names.size(), target ? 4u : 3u);
        for (const auto& p : pixels) {
            EXPECT_THAT(stage.get(p.x, p.y), IsAbout(target == 2 ? 2 : p.value, 1e-4f));
            if (target) EXPECT_THAT(stage.get("Bloom", p.x, p.y), IsAbout(p.value, 1e-4f));
        }
    }
}

// Pixel (4, 7) has the brightness 11, pixel (12, 7) the brightness 2.
const std::string twoLamps = view(at("0,0,8")) + material("bright", glowing("11,11,11")) +
                             material("dim", glowing("2,2,2")) +
                             node("left", "square", "bright", at("-4,0,0") + R"(, "objectID": 1)") +
                             node("right", "square", "dim", at("4,0,0") + R"(, "objectID": 2)");

TEST(LensEffects, MasksChooseWhatShines) {
    // An ID without its switch masks nothing. The intensity mask takes the lamp of 11 but not that
    // of 2. Two masks together add up: the left lamp shines for its brightness, the right one for
    // its ID. No lamp has the material ID 77, so nothing shines.
    const struct {
        const char* mask;
        bool left, right;
    } cases[] = {
        {R"("bloomMaskObjID": 2)", true, true},
        {R"("bloomMaskIntensityOn": true)", true, false},
        {R"("bloomMaskObjIDOn": true, "bloomMaskObjID": 2)", false, true},
        {R"("bloomMaskObjIDOn": true, "bloomMaskObjID": 2, "bloomMaskIntensityOn": true)", true, true},
        {R"("bloomMaskMtlIDOn": true, "bloomMaskMtlID": 77)", false, false},
    };
    for (const auto& c : cases) {
        LensStage stage(twoLamps, evenBloom + "," + c.mask);
        stage.shoot();
        stage.shoot();
        // The pixel right of a lamp gets 1/11 of its light: 11 / 11 = 1 on the left, 2 / 11 on the
        // right.
        EXPECT_THAT(stage.get(5, 7), IsAbout(c.left ? 1.0f : 0.0f, 1e-4f)) << c.mask;
        EXPECT_THAT(stage.get(13, 7), IsAbout(c.right ? 2 / 11.0f : 0.0f, 1e-4f)) << c.mask;
        // A lamp that the mask leaves out must keep its full light, not only stay without a halo.
        if (!c.right) EXPECT_THAT(stage.get(12, 7), IsAbout(2.0f, 1e-4f)) << c.mask;
    }
}

TEST(LensEffects, FilesWithAlphaGetTheBloomWithoutTheSky) {
    LensStage stage(twoLamps + sky, evenBloom), withoutSky(twoLamps, evenBloom);
    stage.shoot();
    withoutSky.shoot();
    for (int y = 0; y < 16; y++)
        for (int x = 0; x < 16; x++) {
            // Alpha above 0 marks the lamps. They hide the sky, so nothing may be subtracted
            // there; elsewhere the difference has to look as if the sky had never been rendered,
            // halo of the lamps included.
            const bool isLamp = stage.get("Alpha", x, y).r > 0;
            EXPECT_THAT(stage.get(x, y) - stage.get("Backdrop", x, y),
                        IsAbout((isLamp ? stage : withoutSky).get(x, y), 1e-4f))
                << x << ' ' << y;
        }
}

TEST(LensEffects, GlareMovesLightAndNeedsItsImages) {
    // The text ends with a comma because each use appends further parameters.
    const std::string glare = R"("glareOn": true, "glareSize": 100, "glareFNumber": 20, "glareBuffer": 1, )";
    // The scene brings a channel of its own whose name differs from that of the effect in its
    // capital only. It must not take the place of the effect's channel.
    LensStage stage(twoLamps + plugin("RenderChannelZDepth", "namesake", R"("name": "glare")"),
                    glare + R"("glareType": 1)");
    stage.width = stage.height = 64;
    stage.shoot();
    // At 64 x 64 each lamp covers 4 x 4 pixels, so the mean is 16 x (11 + 2) / 4096 = 13 / 256.
    // Glare may move light, but neither add nor lose it.
    EXPECT_THAT(stage.mean(), IsAbout(13 / 256.0f, 1e-3f));
    // Pixel (17, 29) lies within the left lamp, which covers 16 to 19 by 28 to 31. Without a given
    // weight, half of its light stays and half comes from the glare.
    EXPECT_THAT(stage.get(17, 29), IsAbout((stage.get("Glare", 17, 29) + Color(11)) / 2, 1e-4f));
    // Two rows below the lamp it would be black without glare.
    EXPECT_GT(stage.get(17, 33).r, 1e-3f);
    // With both effects on, the glare has to start from the picture before the bloom, so its
    // channel stays the same.
    LensStage withBloom(twoLamps, glare + R"("glareType": 1, )" + evenBloom);
    withBloom.width = withBloom.height = 64;
    withBloom.shoot();
    EXPECT_THAT(withBloom.get("Glare", 17, 29), IsAbout(stage.get("Glare", 17, 29), 1e-4f));

    // A glare that lacks the image it is to be made from is left out, and the lamp keeps its 11.
    for (const char* lacking : {R"("glareType": 0)", R"("glareType": 1, "glareUseObstacleImage": true)"}) {
        LensStage without(twoLamps, glare + lacking);
        without.shoot();
        EXPECT_THAT(without.get(4, 7), IsAbout(11.0f, 1e-5f)) << lacking;
    }
}

TEST(LensEffects, GlareTakesItsPatternFromABitmap) {
    // 4 x 2 grey pixels, white in the first and the last column.
    const unsigned char targa[] = {0, 0, 3, 0, 0, 0,   0, 0, 0,   0,   0, 0, 4,
                                   0, 2, 0, 8, 0, 255, 0, 0, 255, 255, 0, 0, 255};
    // The process number keeps tests that run side by side from sharing one file.
    const std::string path = testing::TempDir() + "glare_" + std::to_string(getpid()) + ".tga";
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(targa), sizeof targa);
    LensStage stage(twoLamps + plugin("BitmapBuffer", "pattern", R"("file": ")" + path + '"'),
                    R"("glareOn": true, "glareSize": 25, "glareWeight": 100, )" +
                        refer("glareBitmap", "pattern"));
    stage.shoot();
    std::filesystem::remove(path);
    // The four white pixels of the pattern share the light evenly. Its columns stand at -2 to 1
    // from the lamp at x = 4, so the outer two fall on 2 and 5 and get 11 / 4 each. Row 6 is the
    // upper of the two rows.
    for (int x = 1; x < 7; x++)
        EXPECT_THAT(stage.get(x, 6), IsAbout(x == 2 || x == 5 ? 11 / 4.0f : 0.0f, 1e-3f)) << x;
}

// Cancels when a title is shown.
struct Canceller : Messages {
    void SetProgTitle(const char* title) override {
        if (title == cancelAt) SetAbort(1);
    }
    std::string cancelAt;
};

TEST(LensEffects, ThePictureIsMappedOnceWhateverHappens) {
    // A gamma of 2 tells how often the picture was mapped: the sky stays 2 if never, is 1.414 if
    // once and 1.189 if twice.
    const std::string scene = sky + plugin("SettingsColorMapping", "mapping", R"("gamma": 2)");
    const std::string both = evenBloom + R"(, "glareOn": true, "glareType": 1, "glareSize": 100)";
    // The stages below keep a pointer to it, so it is declared before them and outlives them.
    Canceller canceller;

    LensStage early(scene, both);
    early.shoot([&] { early.progress.SetAbort(1); });
    EXPECT_THAT(early.get(0, 0), IsAbout(std::sqrt(2.0f), 1e-5f));

    for (const char* title : {"Applying bloom...", "Applying glare..."}) {
        LensStage between(scene, both);
        // The canceller serves both rounds, so the abort of the first has to be cleared.
        canceller.SetAbort(0);
        canceller.cancelAt = title;
        between.sequence.progress = &canceller;
        const std::string file = testing::TempDir() + "cancelled_" + std::to_string(getpid()) + ".png";
        queryInterface<SequenceDataOutputOptions>(&between.sequence)->setFileName(file.c_str());
        between.shoot();
        // remove returns false if there was no such file: a cancelled picture must not have been
        // written.
        EXPECT_FALSE(std::filesystem::remove(file)) << "a picture without its effects";
        EXPECT_THAT(between.get(0, 0), IsAbout(std::sqrt(2.0f), 1e-5f)) << title;
    }

    // A kernel of this size cannot be allocated. The effect has to report that and still hand on
    // the mapped picture; the corner would be darker if bloom had been applied.
    LensStage huge(scene, R"("bloomOn": true, "bloomSize": 1e9)");
    huge.shoot();
    EXPECT_THAT(huge.get(0, 0), IsAbout(std::sqrt(2.0f), 1e-5f));
    EXPECT_THAT(huge.progress.text, HasSubstr("not enough memory"));

    // Without an effect switched on, no further channel may appear.
    LensStage off(scene, "");
    off.shoot();
    EXPECT_THAT(off.names, ElementsAre("RGB color", "Alpha"));
    EXPECT_THAT(off.get(0, 0), IsAbout(std::sqrt(2.0f), 1e-5f));
}

} // namespace
