/*
 * Checks where a direction falls in an environment picture for the numbered layouts, and how a
 * whole picture is resampled by layout name. The first test compares coordinates directly. The
 * second writes a small picture whose pixels hold their own position as colour, so that the
 * projected result tells which source pixel was taken.
 */
#include "host/bitmap_wrapper.h"
#include "host/environment_projection.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <vector>

using namespace KUtils;

TEST(EnvironmentUV, FollowsTheLayout) {
    // The order matters: it makes the numbers passed to environmentUV, from angular as 0 to
    // maxShrinkWrap as 8.
    enum {
        angular,
        cubic,
        spherical,
        mirrorBall,
        screen,
        maxSpherical,
        sphericalKelo,
        maxCylindrical,
        maxShrinkWrap
    };
    // Directions needn't have unit length, as the cubic case with -2 shows, and the layout number
    // -1 still gives coordinates, 0 and 1.
    const struct {
        int layout;
        Vector direction;
        float u, v;
    } cases[] = {
        {angular, {0, 1, 0}, 0.5f, 0.5f},
        {spherical, {1, 0, 0}, 1, 0.5f},
        {spherical, {0, 0, 1}, 1, 1},
        {cubic, {0, 0, 1}, 0.5f, 0.875f},
        {cubic, {0, 0, -2}, 0.5f, 0.375f},
        {mirrorBall, {0, -1, 0}, 0.5f, 0.5f},
        {screen, {1, 2, 3}, 0, 1},
        {maxSpherical, {0, -1, 0}, 0.5f, 0.5f},
        {sphericalKelo, {1, 0, 0}, 0.5f, 0.5f},
        {maxCylindrical, {0, -1, 0}, 0.5f, 0.5f},
        {maxCylindrical, {0, 0, -1}, 0.5f, 0},
        {maxShrinkWrap, {0, 0, 1}, 0.5f, 0.5f},
        {maxShrinkWrap, {0, 0, -1}, 1, 0.5f},
        {-1, {1, 0, 0}, 0, 1},
    };
    for (const auto& c : cases) {
        const Vector uv = environmentUV(c.direction, c.layout);
        EXPECT_NEAR(uv.x, c.u, 1e-6) << c.layout;
        EXPECT_NEAR(uv.y, c.v, 1e-6) << c.layout;
    }
}

TEST(ProjectEnvironment, TakesTheNearestPixels) {
    constexpr int width = 101, height = 51;
    const std::string path = std::filesystem::temp_directory_path() / "kelo_test_environment.tga";
    {
        std::ofstream file(path, std::ios::binary);
        // Width and height are given one byte each, so neither may grow beyond 255 here.
        const unsigned char header[18] = {0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, width, 0, height, 0, 24, 0x20};
        file.write(reinterpret_cast<const char*>(header), sizeof header);
        // Targa stores blue, green, red: green is the row and red the column, and both fit into a
        // byte.
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++) file.put(0).put(char(y)).put(char(x));
    }
    BitmapWrapper::init();
    std::vector<AColor> out(16 * 8);
    const struct {
        const char* layout;
        int pixels[3][2];
    } cases[] = {
        {"spherical", {{63, 20}, {6, 30}, {34, 33}}},
        {"cubic", {{34, 16}, {90, 21}, {38, 39}}},
        {"angular", {{38, 22}, {78, 30}, {23, 38}}},
    };
    for (const auto& c : cases) {
        ASSERT_TRUE(projectEnvironment(path.c_str(), c.layout, 16, 8, Transform::identity(), out.data()));
        const int places[3][2] = {{3, 2}, {11, 5}, {6, 6}};
        for (int i = 0; i < 3; i++) {
            // The output is stored row by row: place 3, 2 is element 2 * 16 + 3 = 35.
            const Color& color = out[size_t(places[i][1] * 16 + places[i][0])].color;
            // Scaling by 255 and rounding brings back the stored byte, so 63 and 20 mean column 63
            // of row 20.
            EXPECT_EQ(std::lround(color.r * 255), c.pixels[i][0]) << c.layout << i;
            EXPECT_EQ(std::lround(color.g * 255), c.pixels[i][1]) << c.layout << i;
        }
    }
    // Layout names are case-sensitive; this failure and the missing file below are both reported
    // by false.
    EXPECT_FALSE(projectEnvironment(path.c_str(), "Spherical", 16, 8, Transform::identity(), out.data()));
    EXPECT_FALSE(projectEnvironment("nothing.tga", "spherical", 16, 8, Transform::identity(), out.data()));
    BitmapWrapper::shutdown();
}
