/*
 * Renders tiny pictures of endless planes and compares single pixels with values worked out by
 * hand. Each test writes its scene as text, gives it to a Stage, calls shoot and then reads
 * texture, colour, alpha or depth with get. Together they check how a texture lies on a plane and
 * where rays meet it.
 */
#include "plugins/scene/tests/stage.h"

using namespace KUtils;

namespace {

const std::string depth = plugin("RenderChannelZDepth", "depth", R"("depth_white": 1, "depth_clamp": false)");

// From 100 above, the view spans x from -50 to 150, so a pixel covers 25 and a pair of equal
// letters is a checker square of 50. Moving the node, or the plane's own origin, by 50 swaps the
// colours; doubling the node's axes gives squares of four pixels.
TEST(Plane, CarriesATextureThatFollowsItsNode) {
    const struct {
        std::string geometry, place;
        const char *upperRow, *thirdRow;
    } cases[] = {
        {"plane", at("0,0,0"), "bbWWbbWW", "WWbbWWbb"},
        {"plane", at("50,0,0"), "WWbbWWbb", "bbWWbbWW"},
        {"plane", at("50,50,0", "2,0,0, 0,2,0, 0,0,2"), "bbbbWWWW", "bbbbWWWW"},
        {"shifted", at("0,0,0"), "WWbbWWbb", "bbWWbbWW"},
    };
    for (const auto& c : cases) {
        Stage stage(view(at("50,50,100")) + material("m", white) + node("floor", c.geometry, "m", c.place) +
                    plugin("GeomInfinitePlane", "shifted", R"("origin": [0,50,0], "normal": [0,0,7])") +
                    plugin("UVWGenChannel", "uvw", R"("uvw_channel": 5)") +
                    plugin("TexChecker", "checker", refer("uvwgen", "uvw")) +
                    plugin("RenderChannelExtraTex", "extra", refer("texmap", "checker")));
        stage.shoot();
        std::string rows[8];
        for (int y = 0; y < 8; y++)
            for (int x = 0; x < 8; x++) rows[y] += stage.get("ExtraTexChannel", x, y).r > 0.5f ? 'W' : 'b';
        EXPECT_EQ(rows[0], c.upperRow) << c.geometry << c.place;
        EXPECT_EQ(rows[2], c.thirdRow) << c.geometry << c.place;
    }
}

TEST(Plane, ReachesTheHorizonAndNeverShadowsItself) {
    // A white floor under an even dome looks as bright as the sky, hence 1 in all rows; a floor
    // that blocked its own light would darken the lower ones.
    Stage stage(view(at("1000,0,0.01", alongY)) + material("m", white) + node("floor", "plane", "m") +
                plugin("LightDome", "sky", R"("subdivs": 16)"));
    stage.subdivs = 4;
    stage.shoot();
    for (int y = 0; y < 8; y++)
        for (int x = 0; x < 8; x++) EXPECT_THAT(stage.get(x, y), IsAbout(1.0f, 0.03f)) << x << ' ' << y;

    Stage unlit(view(at("0,0,2", alongY)) + material("m", white) + node("floor", "plane", "m"));
    unlit.subdivs = 16;
    unlit.shoot();
    EXPECT_THAT(unlit.get("Alpha", 2, 3), IsAbout(0.0f, 0));
    EXPECT_THAT(unlit.get("Alpha", 2, 4), IsAbout(1.0f, 1e-5f));
}

TEST(Plane, IsMetWhereItsOriginAndNormalSay) {
    const struct {
        const char *params, *place;
        float distance; // 0: not at all
        // Under the slanted axes the plane stays at y = 5, since x and z, which span it, are
        // unchanged. Turning the normal like a plain vector would give x + y = 10, which the
        // corner ray meets at depth 80.
        const char* axes = "1,0,0, 0,1,0, 0,0,1";
    } cases[] = {
        {R"("origin": [0,5,0], "normal": [0,1,0])", "0,0,0", 5},
        {R"("origin": [0,5,0], "normal": [0,-3,0])", "7,2,1", 7},
        {R"("origin": [0,9e7,0], "normal": [0,1,0])", "0,0,0", 0}, // more than 1e8 along the corner's ray
        {R"("origin": [0,-5,0], "normal": [0,1,0])", "0,0,0", 0},
        {R"("origin": [0,5,0], "normal": [0,0,0])", "0,0,0", 0},
        {R"("origin": [0,5,0], "normal": [0,1,0])", "0,0,0", 5, "1,0,0, 1,1,0, 0,0,1"}, // slanted
    };
    for (const auto& c : cases) {
        Stage stage(view(at("0,0,0", alongY)) + material("m", white) +
                    plugin("GeomInfinitePlane", "wall", c.params) +
                    node("node", "wall", "m", at(c.place, c.axes)) + depth);
        stage.shoot();
        EXPECT_THAT(stage.get("ZDepth", 0, 0), IsAbout(c.distance, 1e-4f)) << c.params;
    }
}

TEST(Plane, IsMetTogetherWithAnotherInTheSamePlace) {
    for (const char* height : {"0,0,0.01", "0,0,0.5", "0,0,100"}) {
        Stage stage(view(at(height)) + material("m", white + std::string(R"(, "opacity": 0.5)")) +
                    node("upper", "plane", "m") + node("lower", "plane", "m"));
        stage.shoot();
        // Two half-opaque layers let 0.5 * 0.5 = 0.25 through, hence 0.75. Losing one of them
        // would give 0.5, and counting one twice 0.875.
        EXPECT_THAT(stage.get("Alpha", 3, 4), IsAbout(0.75f, 1e-3f)) << height;
    }
}

} // namespace
