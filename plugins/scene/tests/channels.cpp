/*
 * Renders small scenes and compares their render channels with values worked out by hand. The
 * helpers return scene text, which the tests join and hand to a Stage; shoot() then renders it,
 * and get() and mean() read a channel by name, for one pixel or for the whole image. The tests
 * cover which channels are made and in what order, how the light is split among them, what they
 * tell of geometry and movement, and how they are saved to a file. Scenes are mostly so simple
 * that the expected value follows from a few products.
 */
#include "plugins/scene/tests/stage.h"

#include <ImfChannelList.h>
#include <ImfFrameBuffer.h>
#include <ImfHeader.h>
#include <ImfInputFile.h>

using namespace KUtils;
using testing::ElementsAre;

namespace {

// Takes the names as they stand in the scene text, each in its own quotes and parted by commas.
// Further parameters in `more` must begin with a comma, since they follow the closing bracket.
std::string channelsNamed(const std::string& names, const std::string& more = "") {
    return plugin("SettingsKFBChannels", "channels", R"("channel_names": [)" + names + "]" + more);
}
// The channels that split up light and shadow. Tests add this piece to a scene without changing
// the rest, so that the picture can be compared with and without it.
const std::string lightChannels = channelsNamed(
    R"("Diffuse", "Lighting", "GI", "Specular", "Reflection", "Refraction", "Self-illumination", "Background",
       "Shadow", "Raw Light", "Raw Shadow", "Raw GI", "Total Light", "Raw Total Light", "Real Color")");
// Turns on indirect light with few rays, which keeps the renders quick.
const std::string indirectLight = plugin("SettingsGI", "gi", R"("on": true)") +
                                  plugin("SettingsDMCGI", "rays", R"("subdivs": 2, "depth": 2)");

// "Mine" already has the alias of "Reflection", so the latter is left out. "Foo" is unknown and
// dropped, and the two spellings of "diffuse" give one channel, named as in the plug-in's table.
// RGB color and Alpha are there once, although only the first is asked for; ZDepth comes before
// the rest, which follow alphabetically.
TEST(Channels, AreAddedByNameOnceEachAndInOrder) {
    Stage stage(
        plugin("RenderChannelColor", "own", R"("name": "Mine", "alias": 102)") +
        channelsNamed(R"("Raw Refraction", "diffuse", "Foo", "zdepth", "Diffuse", "Reflection", "RGB color",
                                 "Velocity", "Refraction Filter")"));
    // The second render must give the same list: channels of the first must neither pile up nor
    // block their successors by their aliases.
    for (int render = 0; render < 2; render++) {
        stage.shoot();
        EXPECT_THAT(stage.names, ElementsAre("RGB color", "Alpha", "Mine", "ZDepth", "Diffuse",
                                             "Raw Refraction", "Refraction Filter", "velocity"));
    }
}

// Mixes reflecting, refracting, glowing, half transparent and layered materials with two kinds of
// light and a sky, so that light reaches the picture by many routes. Light that is counted twice
// or lands in no channel breaks the sum.
TEST(Channels, OfLightAddUpToThePicture) {
    Stage stage(
        view(at("0,0,2")) + lightChannels + indirectLight +
            plugin("SettingsEnvironment", "sky", R"("bg_color": [0.1,0.2,0.3], "gi_color": [0.3,0.2,0.1],
                                                        "reflect_color": [0.2,0.2,0.2])") +
            material("matte", R"("color": [0.6,0.5,0.4], "transparency": [0.2,0.2,0.2])", "BRDFDiffuse") +
            material("glossy",
                     R"("reflect": [0.5,0.5,0.5,1], "reflect_glossiness": 0.6, "reflect_subdivs": 2)") +
            material("glass", R"("reflect": [1,1,1,1], "fresnel": true, "refract": [0.9,0.8,0.7,1])") +
            plugin("BRDFLight", "glow", R"("color": [0.3,0.2,0.1,1], "transparency": [0.8,0.8,0.8,1])") +
            plugin("BRDFReflection", "coat", R"("transparency": [0.3,0.3,0.3], "hilightGlossiness": 0.7)") +
            plugin("BRDFDiffuse", "dust", R"("color": [0.9,0.1,0.1], "transparency": [0.5,0.5,0.5])") +
            plugin("MtlOrlith", "layers", R"("alpha": 0.9, "brdfs": [{"plugin": "glow"}, {"plugin": "coat"},
                                                 {"plugin": "dust"}, {"plugin": "matte/brdf"}])") +
            node("d", "square", "layers", at("0,-1,0")) +
            material("lamp", glowing("2,1,0.5") + R"(, "opacity": 0.5)") +
            node("floor", "square", "matte", at("-2,-3,-1", "5,0,0, 0,5,0, 0,0,5")) +
            node("a", "square", "glossy", at("0,0,0")) + node("b", "square", "glass", at("-1,0,0")) +
            node("c", "square", "lamp", at("-1,-1,0")) +
            plugin("LightOmni", "bulb", at("1,1,2") + R"(, "intensity": 4)") +
            plugin("LightRectangle", "panel", at("-1,-1,3") + R"(, "intensity": 3, "subdivs": 2)"),
        {"MtlOrlith", "BRDFLight", "BRDFReflection"});
    stage.subdivs = 2;
    stage.shoot();
    const char* parts[] = {"Lighting",          "GI",        "Specular", "Reflection", "Refraction",
                           "Self-illumination", "Background"};
    // Each part must hold some light, or the sum below could be right without testing that part.
    for (const char* part : parts) EXPECT_GT(stage.mean(part).r, 1e-3f) << part;
    for (int y = 0; y < 8; y++)
        for (int x = 0; x < 8; x++) {
            Color sum;
            for (const char* part : parts) sum += stage.get(part, x, y);
            // Compared pixel by pixel, as errors of opposite sign in different places would cancel
            // in a mean.
            EXPECT_THAT(sum, IsAbout(stage.get(x, y), 1e-4f)) << x << ' ' << y;
            EXPECT_THAT(stage.get("Total Light", x, y),
                        IsAbout(stage.get("Lighting", x, y) + stage.get("GI", x, y), 1e-5f));
        }
}

// The camera at height 4 sees one unit of floor per pixel, with the image's centre at x = 0. Pixel
// (5, 3) thus looks at (1.5, 0.5), right below the light, and pixel (2, 3) at a point 3 units to
// the left, which the square does not shade.
TEST(Channels, TellLightFromShadowAndHighlight) {
    // The light is straight above what pixel (5, 3) sees, with the square between them and behind the camera.
    for (float opacity : {1.0f, 0.5f}) {
        const std::string paint =
            R"("diffuse": [0.8,0.4,0,1], "reflect": [0.5,0.5,0.5,1], "reflect_glossiness": 0.5, "opacity": )";
        Stage stage(view(at("0,0,4")) + lightChannels + material("m", paint + std::to_string(opacity)) +
                    material("opaque", white) + node("floor", "plane", "m") +
                    node("screen", "square", "opaque", at("0.8,0,6")) +
                    plugin("LightOmni", "bulb", at("1.5,0.5,8") + R"(, "intensity": 64)"));
        stage.shoot();
        // Reflection takes its part first and diffuse gets the rest, both weighted by opacity.
        // Opacity 1 leaves (0.8, 0.4, 0) * 0.5 = (0.4, 0.2, 0), and opacity 0.5 leaves (0.8, 0.4,
        // 0) * 0.5 * 0.75 = (0.3, 0.15, 0).
        const float reflected = 0.5f * opacity;
        const Color diffuse = Color(0.8f, 0.4f, 0) * opacity * (1 - reflected);
        EXPECT_THAT(stage.get("Diffuse", 5, 3), IsAbout(diffuse, 1e-5f));
        // Intensity 64 from 8 units away would bring 64 / 8² = 1. The whole of it is blocked, so
        // the raw shadow equals the opacity, and the shadow equals the diffuse color.
        EXPECT_THAT(stage.get("Raw Shadow", 5, 3), IsAbout(opacity, 1e-4f));
        EXPECT_THAT(stage.get("Shadow", 5, 3), IsAbout(diffuse, 1e-4f));
        EXPECT_THAT(stage.get("Lighting", 5, 3), IsAbout(0.0f, 0));

        // Intensity times cosine over squared distance, with the light 8 up and 3 aside: 64 * 8 /
        // 73^1.5 = 0.82.
        const float slanted = 64 * 8 / std::pow(8 * 8 + 3 * 3.0f, 1.5f);
        EXPECT_THAT(stage.get("Raw Light", 2, 3), IsAbout(slanted * opacity, 1e-4f));
        EXPECT_THAT(stage.get("Raw Total Light", 2, 3), IsAbout(slanted * opacity, 1e-4f));
        EXPECT_THAT(stage.get("Lighting", 2, 3), IsAbout(diffuse * slanted, 1e-4f));
        EXPECT_THAT(stage.get("Raw Shadow", 2, 3), IsAbout(0.0f, 0));
        // The diffuse color has no blue, so blue here can only come from the highlight.
        EXPECT_GT(stage.get("Specular", 2, 3).b, 0.01f * opacity);
    }
}

// The portal stands between the floor and the sky but lets the sky's light in. It must not count
// as something that casts a shadow, which would show up in "Raw Shadow".
TEST(Channels, ShowNoShadowUnderAnOpenPortal) {
    Stage stage(view(at("0,0,1")) + lightChannels + material("m", white) + node("floor", "plane", "m") +
                plugin("LightDome", "sky", R"("intensity": 3, "subdivs": 2)") +
                plugin("LightRectangle", "window", at("0,0,2") + R"(, "lightPortal": 1, "subdivs": 2)"));
    stage.shoot();
    EXPECT_GT(stage.mean("Raw Light").r, 2);
    EXPECT_THAT(stage.mean("Raw Shadow"), IsAbout(0.0f, 1e-4f));
}

// The channels belong to one light, which lists them itself. The 30 others light the same floor
// but must leave no trace there, nor may their number change the brightness of the one.
TEST(Channels, OfOneAmongManyLightsShowItAsIfItWereAlone) {
    std::string scene = view(at("0,0,1")) + material("m", "") + node("floor", "plane", "m");
    std::string lists;
    // Each channel plug-in is named after the light's parameter that lists it, so one name serves
    // as plug-in, channel and parameter. The aliases run from 1000 to 1002, because two channels
    // with the same alias would not both be kept.
    for (int alias = 1000; const char* name : {"channels", "channels_raw", "channels_diffuse"}) {
        const std::string quoted = '"' + std::string(name) + '"';
        scene += plugin("RenderChannelColor", name,
                        R"("name": )" + quoted + R"(, "alias": )" + std::to_string(alias++));
        lists += "," + quoted + R"(: [{"plugin": )" + quoted + "}]";
    }
    scene += plugin("LightOmni", "own", at("0,0,2") + lists);
    Stage alone(scene);
    // A row of lights from x = -15 to x = 14, beside the one under test. `alone` has its own copy
    // of the scene and does not get them.
    for (int i = 0; i < 30; i++)
        scene += plugin("LightOmni", "other" + std::to_string(i), at(std::to_string(i - 15) + ",1,2"));
    Stage among(scene);
    alone.subdivs = among.subdivs = 8;
    alone.shoot();
    among.shoot();
    // A ratio, since the three channels differ in brightness. The 2 percent leave room for noise.
    for (const char* name : {"channels", "channels_raw", "channels_diffuse"})
        EXPECT_NEAR(among.mean(name).r / alone.mean(name).r, 1, 0.02f) << name;
}

// The sky is 2 in all directions, so each raw channel must be 2, whatever the surface does. Each
// light channel must then be its raw channel times its filter, and the tint must show in the
// filters but not in the raw light.
TEST(Channels, PartRawLightFromWhatTheSurfaceMakesOfIt) {
    Stage stage(
        view(at("0,0,1")) + indirectLight +
            plugin("SettingsEnvironment", "sky", R"("bg_color": [2,2,2], "gi_color": [2,2,2],
                                                    "reflect_color": [2,2,2], "refract_color": [2,2,2])") +
            plugin("BRDFKeloMtl", "brdf", R"("diffuse": [1,1,1,1], "reflect": [0.5,0.5,0.5,1],
                                             "refract": [0.25,0.25,0.25,1], "refract_ior": 1)") +
            plugin("MtlSingleBRDF", "tinted", refer("brdf", "brdf") + R"(, "filter": [1,0.5,0])") +
            plugin("MtlMaterialID", "m",
                   refer("base_mtl", "tinted") + R"(, "material_id_color": [0,1,0,1])") +
            node("floor", "plane", "m") +
            channelsNamed(R"("Diffuse", "GI", "Raw GI", "Reflection", "Reflection Filter", "Raw Reflection",
                             "Refraction", "Refraction Filter", "Raw Refraction", "Material ID", "Sample Rate")"),
        {"MtlMaterialID"});
    stage.shoot();
    const Color tint(1, 0.5f, 0);
    // The shares follow from the order of the layers. Reflection takes 0.5; of the remaining 0.5,
    // refraction takes a quarter, 0.125, and diffuse keeps 0.375.
    const struct {
        const char *light, *filter, *raw;
        float share;
    } parts[] = {{"GI", "Diffuse", "Raw GI", 0.375f},
                 {"Reflection", "Reflection Filter", "Raw Reflection", 0.5f},
                 {"Refraction", "Refraction Filter", "Raw Refraction", 0.125f}};
    for (const auto& part : parts) {
        EXPECT_THAT(stage.mean(part.raw), IsAbout(2.0f, 1e-4f)) << part.raw;
        EXPECT_THAT(stage.mean(part.filter), IsAbout(tint * part.share, 1e-4f)) << part.filter;
        EXPECT_THAT(stage.mean(part.light), IsAbout(tint * part.share * 2, 1e-4f)) << part.light;
    }
    // The shares add up to 1, so the picture is the sky's 2 times the tint.
    EXPECT_THAT(stage.mean(), IsAbout(tint * 2, 1e-4f));
    EXPECT_THAT(stage.mean("Material ID"), IsAbout(Color(0, 1, 0), 1e-5f));
    EXPECT_THAT(stage.mean("Sample Rate"), IsAbout(1.0f, 1e-5f));
}

// Raw light leaves out the surface's color but not its opacity, so a half transparent surface
// shows half as much. Divided by the opacity, the three paints must agree.
TEST(Channels, ShowRawLightAsFarAsTheSurfaceIsOpaque) {
    const struct {
        const char *brdf, *params;
        float opacity;
    } paints[] = {{"BRDFKeloMtl", "", 1},
                  {"BRDFKeloMtl", R"("diffuse": [0.8,0.8,0.8,1], "opacity": 0.5)", 0.5f},
                  {"BRDFDiffuse", R"("transparency": [0.5,0.5,0.5])", 0.5f}};
    // Filled by the first paint, which is opaque. try_emplace keeps a value that is already there,
    // so the later paints are compared with that one; the opaque paint must therefore stay first
    // in the list.
    std::map<std::string, Color> onOpaque;
    for (const auto& paint : paints) {
        Stage stage(view(at("0,0,1")) + indirectLight + lightChannels +
                    material("m", paint.params, paint.brdf) + node("floor", "plane", "m") +
                    plugin("SettingsEnvironment", "sky", R"("gi_color": [2,2,2])") +
                    plugin("RenderChannelColor", "own", R"("name": "Own")") +
                    plugin("LightOmni", "bulb", at("0,0,2") + R"(, "channels_raw": [{"plugin": "own"}])") +
                    plugin("LightAmbient", "air", at("0,0,2") + R"(, "channels_raw": [{"plugin": "own"}])") +
                    plugin("LightRectangle", "panel", at("0,0,2") + R"(, "intensity": 9)"));
        stage.subdivs = 8;
        stage.shoot();
        for (const char* raw : {"Own", "Raw Light", "Raw GI", "Raw Total Light"}) {
            const Color light = stage.mean(raw) / paint.opacity;
            EXPECT_THAT(light, IsAbout(onOpaque.try_emplace(raw, light).first->second, 0.05f))
                << paint.brdf << ' ' << raw;
        }
    }
}

// The light of a dome belongs in "Lighting" even if diffuse rays find it, and must not appear in
// "GI" too. Adding channels must not alter the picture either, hence two renders that differ in
// nothing else.
TEST(Channels, KeepALargeLightOutOfGIAndThePictureAsItIs) {
    const std::string scene = view(at("0,0,1")) + indirectLight +
                              material("m", R"("diffuse": [0.5,0.5,0.5,1])") + node("floor", "plane", "m") +
                              plugin("LightDome", "sky", R"("subdivs": 8)");
    Stage plain(scene), apart(scene + lightChannels);
    plain.shoot();
    apart.shoot();
    EXPECT_THAT(apart.mean(), IsAbout(plain.mean(), 1e-5f));
    // A dome of intensity 1 on a surface of 0.5: the raw light is 1 and the lighting half of that.
    EXPECT_THAT(apart.mean("Lighting"), IsAbout(0.5f, 0.01f));
    EXPECT_THAT(apart.mean("Raw Light"), IsAbout(1.0f, 0.02f));
    EXPECT_THAT(apart.mean("GI"), IsAbout(0.0f, 1e-6f));

    // Few diffuse rays start behind a dark pane, and each counts the more.
    const std::string pane =
        material("pane", R"("color": [0,0,0], "transparency": [0.02,0.02,0.02])", "BRDFDiffuse") +
        node("filter", "square", "pane", at("-0.1,-0.1,0.95", "0.2,0,0, 0,0.2,0, 0,0,1"));
    // The pane is 0.05 in front of the camera and fills the view. It lets 0.02 through, so the
    // floor's 0.5 arrives as 0.01, and the division undoes this before comparing.
    Stage behind(scene + lightChannels + pane);
    behind.subdivs = 8;
    behind.shoot();
    EXPECT_THAT(behind.mean("Lighting") / 0.02f, IsAbout(0.5f, 0.05f));
}

// A user's channel may carry an alias that the renderer uses itself. Looking up the picture and
// its alpha by alias must still find them filled, not the user's channel.
TEST(Channels, LeaveThePictureInItsPlace) {
    for (const char* alias : {"125", "126"}) {
        Stage stage(view(at("0,0,1")) + material("m", glowing("0.25,0.5,1")) + node("floor", "plane", "m") +
                    plugin("RenderChannelColor", "twin", R"("alias": )" + std::string(alias)));
        // Runs while the stage renders, as it needs the image region of the sequence.
        stage.shoot([&] {
            KLRegionData& image = *stage.sequence.imageRegion;
            // The threshold lies just under the red of the glowing floor, 0.25; the alpha of a
            // covered pixel is well above it.
            for (int channel : {channelRGBColor, channelAlphaElement})
                EXPECT_GT(image.getChannel(image.findChannelByAlias(channel))->pixels<Color>()->r, 0.2f)
                    << alias;
        });
    }
}

// In the second render "own" shares its alias with the picture and gets no channel of its own. The
// light still lists it, and "Lighting" must come out as before, not shifted by the gap.
TEST(Channels, KeepTheirPlacesWhenOneIsLeftOut) {
    Stage stage(view(at("0,0,1")) + material("m", white) + node("floor", "plane", "m") +
                plugin("RenderChannelColor", "own", R"("alias": 1000)") + channelsNamed(R"("Lighting")") +
                plugin("LightOmni", "bulb", at("0,0,2") + R"(, "channels": [{"plugin": "own"}])"));
    stage.shoot();
    const Color light = stage.mean("Lighting");
    // Changes the parameter in the loaded scene, so both renders use the same plug-ins and the
    // second has to set up its channels anew.
    queryInterface<KeloSettableParamInterface>(stage.find("own")->getParameter("alias"))
        ->setInt(channelRGBColor, 0, 0);
    stage.shoot();
    EXPECT_THAT(stage.mean("Lighting"), IsAbout(light, 1e-5f));
}

// Geometry marked as environment is part of the sky and must land in "Background".
TEST(Channels, CountWhatStandsBeforeTheSkyAsBackground) {
    const std::string sky =
                          view(at("0,0,1")) + channelsNamed(R"("Background")") +
                          plugin("GeomStaticMesh", "wide", R"("environment_geometry": true, "faces": [0,1,2],
                                                    "vertices": [-9,-9,0, 9,-9,0, 0,9,0])") +
                          material("m", glowing("0.25,0.5,1")) + node("image plane", "wide", "m") +
                          plugin("SettingsEnvironment", "sky", R"("num_environment_objects": 1)"),
                      matte = plugin("MtlWrapper", "matte",
                                     R"("matte_surface": true,)" + refer("base_material", "m")) +
                              node("floor", "plane", "matte", at("0,0,0.5"));
    // The second scene puts a matte surface half way between camera and sky. It shows what lies
    // behind it, so the picture and "Background" must both stay the same.
    for (const std::string& scene : {sky, sky + matte}) {
        Stage stage(scene, {"MtlWrapper"});
        stage.shoot();
        EXPECT_THAT(stage.mean(), IsAbout(Color(0.25f, 0.5f, 1), 1e-5f));
        EXPECT_THAT(stage.mean("Background"), IsAbout(Color(0.25f, 0.5f, 1), 1e-5f));
    }
}

// A light below its cutoff threshold must vanish from the picture whether or not light channels
// are asked for.
TEST(Channels, LeaveOutLightsThatAreCutOff) {
    for (const std::string type : {"LightOmni", "LightRectangle"}) {
        const std::string scene = view(at("0,0,1")) + node("floor", "plane", "m"),
                          grey = material("m", R"("diffuse": [0.5,0.5,0.5,1])"),
                          lamp = plugin(type, "lamp", at("0,0,2")),
                          cutOff = plugin(type, "lamp", at("0,0,2") + R"(, "cutoffThreshold": 2)");
        // The threshold of 2 is more than this lamp brings to the floor, so the second case must
        // be dark. The first makes sure that the scene is lit at all without it.
        for (const auto& [light, shines] : {std::pair(lamp, true), {cutOff, false}}) {
            Stage plain(scene + grey + light), apart(scene + grey + light + lightChannels);
            plain.shoot();
            apart.shoot();
            EXPECT_EQ(plain.mean().r > 0.05f, shines) << type;
            EXPECT_THAT(apart.mean(), IsAbout(plain.mean(), 1e-5f)) << type;
        }
        // A black surface reflects nothing, but the lamp still reaches it. Raw light must not be
        // skipped just because it adds nothing to the picture.
        Stage dark(scene + material("m", black) + lamp + lightChannels);
        dark.shoot();
        EXPECT_GT(dark.mean("Raw Light").r, 0.1f) << type;
    }
}

// Gamma 2 takes the root, so 0.25 becomes 0.5 in the picture and in the channel that asks for
// color mapping. "Real Color" must keep 0.25. The channel is given no name and appears as
// "ColorChannel".
TEST(Channels, AreMappedOnlyWhereAsked) {
    Stage stage(view(at("0,0,1")) + material("m", glowing("0.25,0.25,0.25")) + node("floor", "plane", "m") +
                plugin("SettingsColorMapping", "mapping", R"("gamma": 2)") + lightChannels +
                plugin("RenderChannelColor", "mapped", R"("alias": 104, "color_mapping": true)"));
    stage.shoot();
    EXPECT_THAT(stage.mean(), IsAbout(0.5f, 1e-5f));
    EXPECT_THAT(stage.mean("ColorChannel"), IsAbout(0.5f, 1e-5f));
    EXPECT_THAT(stage.mean("Real Color"), IsAbout(0.25f, 1e-5f));
}

// A square 4 units away covers three quarters of pixel (4, 3) and all to the right of it.
TEST(Channels, DescribeTheObjectThatCoversMostOfAPixel) {
    // Both materials must describe the object alike, since these channels are about geometry and
    // not about shading.
    for (const char* brdf : {"BRDFDiffuse", "BRDFKeloMtl"}) {
        Stage stage(
            view(at("0,0,4") + R"(, "clipping": true, "clipping_near": 2, "clipping_far": 10)") +
            material("m", "", brdf) +
            node("object", "square", "m", at("0.25,0,0", "9,0,0, 0,9,0, 0,0,9") + R"(, "objectID": 17)") +
            channelsNamed(R"("Node ID", "Bump Normal")") + plugin("RenderChannelNodeID", "id") +
            plugin("RenderChannelRenderID", "render id") + plugin("RenderChannelCoverage", "coverage") +
            plugin("RenderChannelNormals", "normals") + plugin("RenderChannelBumpNormals", "bump") +
            plugin("RenderChannelNormals", "hard normals", R"("name": "Hard normals", "filtering": false)") +
            plugin("RenderChannelZDepth", "depth", R"("depth_white": 8)") +
            plugin("RenderChannelZDepth", "hard", R"("name": "Hard", "depth_white": 8, "filtering": false)") +
            plugin("RenderChannelZDepth", "clamped", R"("name": "Clamped", "depth_white": 2)") +
            plugin("RenderChannelZDepth", "camera", R"("name": "Camera", "depth_from_camera": true)") +
            plugin("RenderChannelExtraTex", "red", R"("name": "Red", "texmap": [1,0,0,1])") +
            plugin("RenderChannelExtraTex", "blue",
                   R"("name": "Blue", "texmap": [0,0,1,1], "filtering": false)") +
            plugin("SettingsColorMapping", "mapping", R"("gamma": 2)") +
            plugin("RenderChannelColor", "mapped",
                   R"("name": "Mapped", "alias": 5, "color_mapping": true, "filtering": false)") +
            plugin("RenderChannelDRBucket", "machines"));
        stage.subdivs = 4;
        // The second render must repeat the first; the checks below read its results.
        stage.shoot();
        stage.shoot();
        const Color up(0, 0, 1);
        // Filtered channels weight the object by the 0.75 it covers, unfiltered ones show it
        // whole, and the object ID is never blended. The depth of 4 over a white of 8 is 0.5, or
        // 0.375 once filtered. With a white of 2 it is clamped to 1 and gives 0.75. "Camera" takes
        // its limits from the clipping planes: (4 - 2) / (10 - 2) = 0.25, times 0.75 is 0.1875.
        const struct {
            const char* channel;
            Color atEdge, beside;
        } cases[] = {
            {"ObjectID", Color(17), {}},
            {"Node ID", Color::makeIntColor(17) * 0.75f, {}},
            {"Coverage", Color(0.75f), Color(1)},
            {"Normals", up * 0.75f, {}},
            {"Hard normals", up, {}},
            {"ZDepth", Color(0.375f), {}},
            {"Hard", Color(0.5f), {}},
            {"Clamped", Color(0.75f), {}},
            {"Camera", Color(0.1875f), {}},
            {"Red", {0.75f, 0, 0}, {}},
            {"Blue", up, {}},
            {"Mapped", Color(2), {}},
        };
        for (const auto& c : cases) {
            EXPECT_THAT(stage.get(c.channel, 4, 3), IsAbout(c.atEdge, 1e-4f)) << c.channel;
            // Pixel (1, 3) lies left of the square and sees nothing. Its values are what empty
            // places show, which for "Coverage" is 1 and not 0.
            EXPECT_THAT(stage.get(c.channel, 1, 3), IsAbout(c.beside, 1e-4f)) << c.channel;
        }
        EXPECT_GT(stage.get("RenderID", 4, 3).r, 0);
        // Empty pixels hold -1, which keeps them apart from valid IDs.
        EXPECT_EQ(stage.get("RenderID", 1, 3).r, -1);
        EXPECT_THAT(stage.get("BumpNormals", 1, 3), IsAbout(up, 1e-5f));
        // Pixel (7, 3) is far from the image's centre, where the normal leans clearly to one side.
        // The plug-in and the channel added by name must agree on it.
        const Color slanted = stage.get("BumpNormals", 7, 3);
        EXPECT_NEAR(std::hypot(slanted.r, slanted.g, slanted.b), 1, 0.01) << brdf;
        EXPECT_GT(std::abs(slanted.r), 0.3f) << brdf;
        EXPECT_THAT(stage.get("Bump Normal", 7, 3), IsAbout(slanted, 1e-5f));
        EXPECT_GT(stage.mean("DR").intensity(), 0);
    }
}

// The picture goes into the plain layers R, G, B and A, the depth into Z, and other channels into
// layers named after them, with the suffixes R, G, B for colors and X, Y, Z for normals.
TEST(Channels, AreLayersOfASavedEXRFile) {
    // Declared before the stage and so destroyed after it: the stage's sequence holds a callback
    // that comes from this frame buffer.
    const Made<KeloKFB, deleteDefaultKeloKFB> frameBuffer{newDefaultKeloKFB(nullptr, 0)};
    Stage stage(
        view(at("0,0,4")) + material("m", R"("diffuse": [0.25,0.5,1,1])") +
        node("floor", "plane", "m", R"("objectID": 7)") +
        channelsNamed(R"("Diffuse", "ZDepth", "Normals")", R"(, "zdepth_black": 0, "zdepth_white": 3)") +
        plugin("RenderChannelNodeID", "id", R"("name": "A")"));
    stage.sequence.regionDone = frameBuffer->getRegionDoneCallback(1);
    stage.shoot();
    // The process number keeps test runs at the same time from overwriting each other's file.
    const std::string path = testing::TempDir() + "layers_" + std::to_string(getpid()) + ".exr";
    ASSERT_FALSE(frameBuffer->saveImage(path.c_str(), 0, 0, 0).error());

    Imf::InputFile file(path.c_str());
    // The open file can still be read after its name is removed on POSIX systems, and nothing is
    // left behind if a later check fails.
    std::filesystem::remove(path);
    std::map<std::string, float> pixel;
    const Imf::ChannelList& list = file.header().channels();
    for (auto entry = list.begin(); entry != list.end(); ++entry) {
        float row[8];
        Imf::FrameBuffer frame;
        // Reads one layer at a time and only row 0, so the buffer holds a single row of 8 pixels.
        // The strides are one float from pixel to pixel and a whole row from line to line.
        frame.insert(entry.name(),
                     Imf::Slice(Imf::FLOAT, reinterpret_cast<char*>(row), sizeof(float), sizeof row));
        file.setFrameBuffer(frame);
        file.readPixels(0);
        pixel[entry.name()] = row[3];
    }
    // No light is in the scene, so the picture is black, while "Diffuse" still shows the surface
    // color. Depth 4 over a white of 3 is 4/3, which must be stored unclamped. The user's channel
    // "A" would clash with the alpha layer and is expected as "A5", with object ID 7.
    const std::map<std::string, float> expected = {{"R", 0},
                                                   {"G", 0},
                                                   {"B", 0},
                                                   {"A", 1},
                                                   {"A5", 7},
                                                   {"Z", 4 / 3.0f},
                                                   {"Diffuse.R", 0.25f},
                                                   {"Diffuse.G", 0.5f},
                                                   {"Diffuse.B", 1},
                                                   {"Normals.X", 0},
                                                   {"Normals.Y", 0},
                                                   {"Normals.Z", 1}};
    // Stops before the lookup by name below, and also catches layers that nobody expects.
    ASSERT_EQ(pixel.size(), expected.size());
    for (const auto& [name, value] : expected) EXPECT_NEAR(pixel.at(name), value, 1e-5) << name;
}

// Channels are averaged over the shutter, so they must follow the camera's place at the time of
// each sample. The field of view is tiny, which makes practically all rays run along the camera's
// axis.
TEST(Channels, DescribeTheSceneAsAMovingCameraSeesIt) {
    // Rising from 2 to 4 gives a mean depth of 3. In the second case the camera turns by 0.6435,
    // whose sine is 0.6 and cosine 0.8. Averaged over the turn, the floor's normal is (1 - 0.8) /
    // 0.6435 = 0.31 along x and 0.6 / 0.6435 = 0.93 along z.
    const struct {
        std::string end; // of the camera's way, which begins 2 units above the floor
        float depth;
        Color normal; // of the camera's space
    } cases[] = {{placement("0,0,4"), 3, {0, 0, 1}},
                 {placement("0,0,2", "0.8,0,0.6, 0,1,0, -0.6,0,0.8"), 2.08f, {0.31f, 0, 0.93f}}};
    for (const auto& c : cases) {
        Stage stage(plugin("RenderView", "view",
                           R"("fov": 0.01, "transform": {"keys": [[0, )" + placement("0,0,2") + "], [1, " +
                               c.end + "]]}") +
                    material("m", white) + node("floor", "plane", "m") +
                    plugin("SettingsMotionBlur", "shutter", R"("on": true)") +
                    plugin("RenderChannelZDepth", "depth", R"("depth_white": 1, "depth_clamp": false)") +
                    plugin("RenderChannelNormals", "normals") +
                    plugin("RenderChannelColor", "shaded", R"("name": "Shaded", "alias": 123)"));
        stage.subdivs = 16;
        // Lengthens the frame to cover the keys at 0 and 1. The 16 subdivisions above spread
        // enough samples over that time to come near the mean.
        stage.setupFrame = [](KeloFrameData& frame) { frame.frameEnd = 1; };
        stage.shoot();
        EXPECT_THAT(stage.mean("ZDepth"), IsAbout(c.depth, 0.02f));
        for (const char* normals : {"Normals", "Shaded"})
            EXPECT_THAT(stage.mean(normals), IsAbout(c.normal, 0.02f)) << normals;
    }
}

// The same relative movement is made once by the object and once by the camera, and both must give
// the same velocity.
TEST(Channels, VelocityIsScaledClampedAndReported) {
    // Forty units wide, the square fills the view throughout, so the mean over the image has no
    // empty pixels in it.
    const std::string large = "40,0,0, 0,40,0, 0,0,40";
    const auto moves = [](const std::string& from, const std::string& to) {
        return R"("nsamples": 2, "transform": {"keys": [[0, )" + from + "], [1, " + to + "]]}";
    };
    // Three pixels to the right in a frame, whose first half the shutter is open: the object, or by the
    // camera that goes to the left.
    const std::pair<std::string, std::string> cases[] = {
        {view(at("0,0,4")), moves(placement("-20,-20,0", large), placement("-17,-20,0", large))},
        {plugin("RenderView", "view",
                R"("fov": 1.5707963, "transform": {"keys": [[0, )" + placement("0,0,4") + "], [1, " +
                    placement("-3,0,4") + "]]}"),
         at("-20,-20,0", large)}};
    for (const auto& [camera, object] : cases) {
        Stage stage(
            camera + material("m", white) +
            plugin("SettingsMotionBlur", "shutter", R"("on": true, "duration": 0.5)") +
            node("mover", "square", "m", object) +
            plugin("RenderChannelVelocity", "clamped", R"("max_velocity": 2, "max_velocity_last_frame": 0)") +
            plugin("RenderChannelVelocity", "free",
                   R"("name": "Free", "max_velocity": 2, "clamp_velocity": false)") +
            plugin("RenderChannelVelocity", "none", R"("name": "None", "max_velocity": 0)"));
        stage.setupFrame = [](KeloFrameData& frame) { frame.frameEnd = 0.5; };
        stage.shoot();
        // The velocity is 3 pixels for a full frame, although the shutter covers half of one. Over
        // a maximum of 2 this is 1.5, which "clamped" cuts to 1 and "free" keeps. A maximum of 0
        // must give 0 and not a division by zero.
        EXPECT_THAT(stage.mean("Velocity"), IsAbout(Color(1, 0, 0), 1e-4f));
        EXPECT_THAT(stage.mean("Free"), IsAbout(Color(1.5f, 0, 0), 1e-3f));
        EXPECT_THAT(stage.mean("None"), IsAbout(0.0f, 0));
        // The plug-in writes back the largest speed it met, in pixels per frame and before
        // clamping, through its own parameter.
        EXPECT_NEAR(stage.find("clamped")->getParameter("max_velocity_last_frame")->getFloat(0, 0), 3, 1e-3);
    }
}

} // namespace
