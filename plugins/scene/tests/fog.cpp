/*
 * Renders tiny scenes and compares the light that arrives with figures worked out by hand. Most
 * scenes are a glowing or lit floor under a camera that looks down, with fog in the whole
 * environment, in a slab or in a closed mesh, so a brightness tells how many units of fog a ray
 * crossed. The scene text is joined from helpers that each return a piece of it, and a stage
 * renders it before its pixels are read. Later tests measure the light that scattering fog sends
 * back.
 */
#include "plugins/scene/tests/stage.h"

using namespace KUtils;

namespace {

// One pixel: a single ray straight down from the camera.
class FogStage : public Stage {
public:
    // The size has to be set before shoot(), which renders with it; the picture is therefore
    // finished when the constructor returns. The channels text is a list of quoted names, and
    // tests pass an empty one to render without the atmosphere channel.
    explicit FogStage(const std::string& scene, const char* channels = R"("Atmosphere")")
        : Stage(scene + plugin("SettingsKFBChannels", "channels",
                               R"("channel_names": [)" + std::string(channels) + "]"),
                {"VolumeFog", "MtlMulti"}) {
        width = height = 1;
        shoot();
    }
};

// The environment text follows a closed list, so it must start with its own comma.
std::string air(const char* type, const std::string& params, const std::string& environment = "") {
    return plugin(type, "fog", params) + plugin("SettingsEnvironment", "around",
                                                R"("environment_volume": [{"plugin": "fog"}])" + environment);
}
const std::string halving = R"("color": [0.5,0.5,0.5], "color_mult": 1)"; // in every unit of length

TEST(Fog, SwallowsLightByBeersLaw) {
    // The ray crosses 4 units, and what is left is the colour to the power of depth times
    // color_mult. In the second case that power is 4 * 0.5 = 2: red keeps 0.5^2 = 0.25 of the
    // floor and gains 2 * (1 - 0.25) = 1.5 from emission, 1.75 in all. A bias of 1 counts the 4
    // units as their root, 2, and a bias of -1 as their square, 16, which times 0.125 is 2 again;
    // both leave 0.25.
    const struct {
        const char *type, *params;
        Color picture, atmosphere;
    } cases[] = {
        {"VolumeFog", R"("color_mult": 0.25)", Color(0.5f), {}},
        {"VolumeFog",
         R"("color": [0.5,0.25,1], "color_mult": 0.5, "emission": [2,2,2])",
         {1.75f, 1.9375f, 1},
         {1.5f, 1.875f, 0}},
        {"VolumeFog", R"("color_mult": 1, "bias": 1)", Color(0.25f), {}},
        {"VolumeFog", R"("color_mult": 0.125, "bias": -1)", Color(0.25f), {}},
        {"VolumeFog", R"("color_tex": [0.25,1,0,1], "color_mult": 0.25)", {0.25f, 1, 0}, {}},
        {"VolumeScatterFog",
         R"("color_mult": 0.25, "emission": [2,2,2], "scatter_levels": 0)",
         Color(0.5f),
         {}},
        {"VolumeScatterFog", R"("color": [0,0,0])", {}, {}},
        {"VolumeScatterFog", R"("color": [1,1,1])", Color(1), {}},
    };
    for (const auto& c : cases) {
        const std::string scene = view(at("0,0,4")) + material("m", glowing("1,1,1")) +
                                  node("floor", "plane", "m") + air(c.type, c.params);
        FogStage stage(scene);
        EXPECT_THAT(stage.mean(), IsAbout(c.picture, 1e-4f)) << c.params;
        // The picture must not depend on whether the atmosphere is also written to a channel.
        EXPECT_THAT(FogStage(scene, "").mean(), IsAbout(c.picture, 1e-4f)) << c.params;
        EXPECT_THAT(stage.mean("Atmosphere"), IsAbout(c.atmosphere, 1e-4f)) << c.params;
    }
}

TEST(Fog, IsTheSameBehindLeavesWithHoles) {
    const std::string scene =
                          view(at("0,0,4")) + material("m", glowing("1,1,1")) + node("floor", "plane", "m"),
                      leaves = material("clear", R"("opacity": 0)") +
                               node("a", "plane", "clear", at("0,0,1")) +
                               node("b", "plane", "clear", at("0,0,2")) +
                               node("c", "plane", "clear", at("0,0,3")) +
                               plugin("SettingsOptions", "few levels", R"("mtl_transpMaxLevels": 2)");
    // The bias makes the depth count as a whole: the root of 4 units is 2, which leaves 0.25.
    // Taken separately, the four stretches of one unit between the leaves would count 1 each and
    // leave 0.0625. There are also more leaves than the 2 transparency levels allowed.
    FogStage stage(scene + air("VolumeFog", halving + R"(, "bias": 1)") + leaves);
    EXPECT_THAT(stage.mean(), IsAbout(0.25f, 1e-4f));
}

// Between the heights 1 and 3.
std::string slab(const std::string& surface, const char* type, const std::string& fog) {
    const std::string volume = "," + refer("volume", "fog");
    // The bottom is turned over so that both planes face out of the slab, as the skin of a closed
    // body would. Both carry the volume, so a vertical ray enters the fog at one and leaves it at
    // the other, 2 units later.
    return plugin(type, "fog", fog) + material("skin", surface) +
           node("top", "plane", "skin", at("0,0,3") + volume) +
           node("bottom", "plane", "skin", at("0,0,1", "1,0,0, 0,-1,0, 0,0,-1") + volume);
}

TEST(Fog, InAnObjectDimsWhatIsBehindItAndItsShadow) {
    const std::string glass = black + std::string(R"(, "refract": [1,1,1,1], "refract_ior": 1.5)");
    FogStage behindGlass(view(at("0,0,4")) + slab(glass, "VolumeFog", halving) +
                         material("m", glowing("1,1,1")) + node("floor", "plane", "m"));
    EXPECT_THAT(behindGlass.mean(), IsAbout(0.25f, 1e-3f));
    // The pane is a lone back face in the middle of the fog. Passing it must not end the fog, so
    // the ray still crosses 2 units.
    FogStage aroundPane(view(at("0,0,4")) + slab(R"("opacity": 0)", "VolumeFog", halving) +
                        material("glass", glass) +
                        node("back of a pane", "plane", "glass", at("0,0,2", "1,0,0, 0,-1,0, 0,0,-1")) +
                        material("m", glowing("1,1,1")) + node("floor", "plane", "m"));
    EXPECT_THAT(aroundPane.mean(), IsAbout(0.25f, 1e-3f));

    for (const char* type : {"VolumeFog", "VolumeScatterFog"}) {
        // The camera is below the slab, so only the shadow ray crosses the fog. The intensity 25
        // cancels the squared distance of 5, which leaves 0.5^2 = 0.25 on the white floor.
        FogStage shaded(view(at("0,0,0.5")) + slab(R"("opacity": 0)", type, halving) + material("m", white) +
                        node("floor", "plane", "m") +
                        plugin("LightOmni", "bulb", at("0,0,5") + R"(, "intensity": 25)"));
        EXPECT_THAT(shaded.mean(), IsAbout(0.25f, 1e-3f)) << type;
    }
}

// The triangles are wound to face outwards, two for each side, in the order bottom, top, then the
// four walls. The face_mtlIDs used below rely on this order.
const std::string cube = R"("vertices": [-1,-1,-1, 1,-1,-1, -1,1,-1, 1,1,-1,
                                                                 -1,-1,1, 1,-1,1, -1,1,1, 1,1,1],
                                       "faces": [0,2,1, 1,2,3, 4,5,6, 5,7,6, 0,1,4, 1,5,4, 2,6,3, 3,6,7, 0,4,2, 2,4,6,
                                                 1,3,5, 3,7,5])";

TEST(Fog, SurroundsACameraInTheBody) {
    // With this fog_mult the glass halves light in each unit of length, like the halving fog.
    const std::string glass = black + std::string(R"(, "refract": [1,1,1,1], "refract_ior": 1.5,
                                                        "fog_color": [0.5,0.5,0.5], "fog_mult": 0.01)");
    const std::string materials =
        material("glass", glass) + material("copy", glass) + material("m", glowing("1,1,1")) +
        plugin("MtlMulti", "two",
               R"("mtls_list": [{"plugin": "glass"}, {"plugin": "copy"}], "ids_list": [0, 1])");
    // The camera may start inside the body, where its ray meets no entry face, so the fog must
    // begin at the camera: from 0.5 down to the cube's lower face at -1 is 1.5 units, and 0.5^1.5
    // = 0.3536. Where the expected value is 1, the ray must not count the glass at all. The last
    // case gives the lower and upper faces different materials with equal settings, which must
    // still act as one body.
    const struct {
        const char *camera, *floor;
        float seen;
        const char *ofView = "", *ofCube = "", *options = "";
    } cases[] = {
        {"0,0,0.5", "0,0,-0.5", 0.5f},      // both inside
        {"0.1,0.2,0.5", "0,0,-1", 0.3536f}, // 1.5 of glass that stands on the floor
        {"0,0,0.5", "0,0,-2", 0.3536f},     // the same above the floor
        {"0,0,2", "0,0,-2", 0.25f},         // all of it
        {"0,0,-1.5", "0,0,-2", 1},          // beside it
        {"0,0,0.5", "0,0,-2", 1, R"(, "clipping": true, "clipping_near": 1.6)"}, // which cuts the glass off
        {"0,0,0.5", "0,0,-2", 1, "", R"(, "primary_visibility": false)"},
        {"0,0,0.5", "0,0,-2", 1, "", "", R"("geom_backfaceCull": true)"},
        {"0,0,0.5", "0,0,-2", 0.3536f, "", R"(, "face_mtlIDs": [0,0,1,1,0,0,1,1,0,0,1,1])"},
    };
    for (const auto& c : cases) {
        FogStage stage(view(at(c.camera) + c.ofView) + node("floor", "plane", "m", at(c.floor)) + materials +
                           plugin("GeomStaticMesh", "cube", cube + c.ofCube) + node("body", "cube", "two") +
                           plugin("SettingsOptions", "options", c.options),
                       "");
        EXPECT_THAT(stage.mean(), IsAbout(c.seen, 0.002f))
            << c.camera << " to " << c.floor << c.ofView << c.ofCube << c.options;
    }
}

TEST(Water, LeavesNoGapAboveAFloorUnderACamera) {
    // The floor lies exactly in the lower face of the tilted, widened cube: that face's centre
    // (0,0,-1) is carried to (0.28,0,-0.96), the floor's position. The tilt makes the two surfaces
    // meet at coordinates that rounding can shift apart.
    Stage stage(view(at("0,0,0.5")) + plugin("GeomStaticMesh", "cube", cube) +
                material("water", black + std::string(R"(, "refract": [0.5,0.5,0.5,1])")) +
                material("m", glowing("1,1,1")) +
                node("floor", "plane", "m", at("0.28,0,-0.96", "0.96,0,0.28, 0,1,0, -0.28,0,0.96")) +
                node("body", "cube", "water", at("0,0,0", "8.64,0,2.52, 0,9,0, -0.28,0,0.96")));
    stage.width = stage.height = 16;
    stage.shoot();
    // Each pixel is checked by itself, since a mean could hide a few in which the water's colour
    // of 0.5 got between the camera and the floor.
    for (int i = 0; i < 16 * 16; i++) EXPECT_THAT(stage.get(i % 16, i / 16), IsAbout(1, 1e-4f)) << i;
}

// Two walls of half a unit, with the inner faces at the heights 1 and -1.
TEST(Fog, StaysInTheWallsOfHollowGlassWithTwoMaterials) {
    // The faces of "hole" are those of "slab" wound the other way, so they face into the hollow.
    // The mesh "both" holds the two skins in one, told apart by its material ids.
    const std::string clear = black + std::string(R"(, "refract": [1,1,1,1])"),
                      tinted = clear + R"(, "fog_color": [0.5,0.5,0.5], "fog_mult": 0.01)",
                      slab = R"("vertices": [-9,-9,1, 9,-9,1, 0,9,1, -9,-9,-1, 9,-9,-1, 0,9,-1], )";
    const std::string scene =
        view(at("0,0,4")) + material("m", glowing("1,1,1")) + node("floor", "plane", "m", at("0,0,-2")) +
        material("outside", tinted) + material("inside", tinted) + material("like glass", clear) +
        material("water", clear + R"(, "refract_ior": 1.33)") +
        plugin("GeomStaticMesh", "slab", slab + R"("faces": [0,1,2, 3,5,4])") +
        plugin("GeomStaticMesh", "hole", slab + R"("faces": [0,2,1, 3,4,5])") +
        plugin("GeomStaticMesh", "both",
               R"("vertices": [-9,-9,1, 9,-9,1, 0,9,1, -9,-9,-1, 9,-9,-1, 0,9,-1,
                               -9,-9,1.5, 9,-9,1.5, 0,9,1.5, -9,-9,-1.5, 9,-9,-1.5, 0,9,-1.5],
                  "faces": [0,2,1, 3,4,5, 6,7,8, 9,11,10], "face_mtlIDs": [0, 0, 1, 1])") +
        plugin("MtlMulti", "two",
               R"("mtls_list": [{"plugin": "inside"}, {"plugin": "outside"}], "ids_list": [0, 1])");
    // Stretches the slab from heights of 1 and -1 to the given height and its negative.
    const auto high = [](const char* height) {
        return at("0,0,0", std::string("1,0,0, 0,1,0, 0,0,") + height);
    };
    const std::string one = node("glass", "both", "two"),
                      two = node("outer", "slab", "outside", high("1.5")) + node("inner", "hole", "inside");
    // Each wall is 0.5 thick, so 1 unit of tinted glass leaves 0.5. The drink is clear and must
    // not displace the glass it overlaps: at 1.1 it reaches 0.1 into each wall, and counting only
    // the other 0.8 would give 0.574.
    for (const auto& [glass, drink] : {std::pair(one, "like glass"), {one, "water"}, {two, "water"}})
        for (const std::string& body : {glass, glass + node("touches the glass", "slab", drink),
                                        glass + node("reaches into the glass", "slab", drink, high("1.1"))})
            EXPECT_THAT(FogStage(scene + body, "").mean(), IsAbout(0.5f, 0.002f)) << body;
}

TEST(Fog, DimsTheLightsInsideIt) {
    FogStage stage(view(at("0,0,4")) + slab(R"("opacity": 0)", "VolumeFog", halving) + material("m", white) +
                   node("floor", "plane", "m", at("0,0,1.5")) + plugin("LightOmni", "bulb", at("0,0,2.5")));
    // Light travels 1 unit from the bulb down to the floor, then 1.5 up to the top of the slab at
    // 3. Both stretches are in fog, so their lengths add up in the exponent.
    EXPECT_THAT(stage.mean(), IsAbout(std::pow(0.5f, 1 + 1.5f), 1e-3f));
}

// A far light from straight behind the camera; the fog swallows 3/4 along the ray.
TEST(ScatterFog, SendsBackWhatItSwallowsAsItsLobesSay) {
    // The fog is 2 units deep, so it swallows 1 - 0.5^2 = 0.75. A thickness of 1 lets only one
    // unit count, hence 0.5. The expected values allow for no loss on the light's way down to the
    // point where it scatters.
    const struct {
        const char* params;
        float light;
    } cases[] = {
        {R"("scatter_direction": 1)", 0.75f / 2},
        {R"("scatter_direction": 0)", 0},
        {R"("scatter_direction": 0.5)", 0.75f / 4},
        {R"("scatter_coeff": 1)", 0.75f * 2 / 3},
        {R"("thickness": 1)", 0.5f / 2},
        {R"("light_mult": 3)", 3 * 0.75f / 2},
    };
    for (const auto& c : cases) {
        FogStage stage(
            view(at("0,0,2")) + material("m", black) + node("floor", "plane", "m") +
            plugin("LightOmni", "sun", at("0,0,1e4") + R"(, "intensity": 1e8)") +
            air("VolumeScatterFog", halving + R"(, "environment_fog": true, "subdivs": 48, )" + c.params));
        EXPECT_THAT(stage.mean(), IsAbout(c.light, 0.01f)) << c.params;
        // The floor is black, so the whole picture has to come from the fog.
        EXPECT_THAT(stage.mean("Atmosphere"), IsAbout(stage.mean(), 1e-5f)) << c.params;
    }
}

TEST(ScatterFog, LightMistIsAsBrightAsItIsDeep) {
    // The fog is 1e5 times thinner and deeper than in the test above: 2e5 * 1e-5 is again an
    // exponent of 2, so the same 0.75 is swallowed.
    FogStage stage(
        view(at("0,0,2e5")) + material("m", black) + node("floor", "plane", "m") +
        plugin("LightOmni", "sun", at("0,0,1e9") + R"(, "intensity": 1e18)") +
        air("VolumeScatterFog",
            R"("color": [0.5,0.5,0.5], "color_mult": 1e-5, "environment_fog": true, "subdivs": 48)"));
    EXPECT_THAT(stage.mean(), IsAbout(0.75f / 2, 0.01f));
}

TEST(ScatterFog, CountsALargeLightOnce) {
    // The dome can be reached both as a light and by the rays of global illumination. Adding both
    // would make the fog brighter than the sky around it, so 1 is expected with either setting.
    for (const char* gi : {R"("on": false)", R"("on": true)"}) {
        FogStage stage(view(at("0,0,2")) + plugin("LightDome", "sky", R"("dome_spherical": true)") +
                       plugin("SettingsGI", "gi", gi) +
                       air("VolumeScatterFog", halving + R"(, "environment_fog": true, "subdivs": 64)"));
        EXPECT_THAT(stage.mean(), IsAbout(1.0f, 0.04f)) << gi;
    }
}

// The rays go straight back out of the slab, through as much fog as they came.
TEST(ScatterFog, InAnObjectFindsLightByRays) {
    // Light that scatters at depth x has crossed x units on the way in and x on the way out, so
    // 0.5^(2x) of it is left. Summed over the 2 units of the slab, this gives (1 - 0.5^4) / 2 =
    // 0.46875. The high scatter_coeff keeps the rays close to straight back, which the equal paths
    // depend on.
    FogStage stage(
        view(at("0,0,4")) + plugin("SettingsEnvironment", "around", R"("bg_color": [1,1,1])") +
        slab(R"("opacity": 0)", "VolumeScatterFog", halving + R"(, "subdivs": 32, "scatter_coeff": 1e4)"));
    EXPECT_THAT(stage.mean("Atmosphere"), IsAbout((1 - 1 / 16.0f) / 2, 0.01f));
}

} // namespace
