// Small grids, asked at points of their container.

#include "plugins/texnodes/fluid.h"
#include "plugins/texnodes/tests/nodes.h"

using namespace KUtils;

namespace {

// Asks the fluid itself, in container coordinates, without going through the texture interface.
float valueAt(Node& node, const TracePoint& p, double time = 0) {
    return node.get<MayaFluidTextureInterface>("/t").getFluidValue(p, time);
}
// Four cells along x that hold the squares of their numbers. The container runs from -0.5 to 0.5,
// so the centres lie at -0.375, -0.125, 0.125 and 0.375.
const std::string squares = R"("size_x": 4, "values": [0, 1, 4, 9])";

TEST(Fluid, IsPlacedAndFiltered) {
    for (int quadratic : {0, 1}) {
        Node node(
            "TexMayaFluidTransformed",
            R"("fluid_tex": {"plugin": "/grid"}, "fluid_value_scale": 0.5, "object_to_world": {"matrix": [2,0,0, 0,2,0, 0,0,2], "offset": [1,0,0]})",
            item("TexMayaFluid", "/grid",
                 squares + R"(, "interpolation_type": )" + std::to_string(quadratic)) +
                ",");
        auto atX = [&](double x) {
            node.ctx->hitPoint = {x, 0, 7}; // a single layer is everywhere
            return node.number();
        };
        // World x = 1.2 is 0.1 in the container, 0.9 of the way from the second centre to the
        // third. Linear filtering gives 1 + 0.9 * 3 = 3.7. The spline weighs 1, 4 and 9 by 0.18,
        // 0.74 and 0.08, which makes 3.86. The value scale halves both.
        EXPECT_NEAR(atX(1.2), quadratic ? 1.93 : 1.85, 1e-5);
        // This is exactly the container's face: the linear filter still reads the last cell, 9 /
        // 2, while the spline already counts the point as outside.
        EXPECT_NEAR(atX(2), quadratic ? 0 : 4.5, 1e-5);
        EXPECT_EQ(atX(2.01), 0);
    }
}

TEST(Fluid, HasColorsInRowsAndLayers) {
    Node node("TexMayaFluid",
              R"("size_y": 2, "size_z": 2, "color_values": [[0,0,0], [1,0,0], [0,1,0], [0,0,1]])");
    // Cells are stored with y running faster than z. The point is at the centre of the second row
    // and midway between the layers, so it mixes red and blue in halves.
    node.ctx->hitPoint = {0, 0.25, 0};
    expectNear(node(), {0.5f, 0, 0.5f, 1});
}

TEST(Fluid, RefusesDataThatDoesNotFit) {
    std::string wrapped = "1"; // as many as 65537² in 32 bits
    for (int i = 1; i < 131073; i++) wrapped += ",1";
    // The grids ask for more values than they get, or for none. In the last one the two negative
    // sizes multiply to a positive 4, the number of values given, so checking the product alone
    // would let it pass.
    for (const std::string& params :
         {R"("size_x": 65537, "size_y": 65537, "values": [)" + wrapped + "]", squares + R"(, "size_y": 2)",
          squares + R"(, "size_z": 0)", squares + R"(, "size_y": -1, "size_z": -1)"}) {
        Node node("TexMayaFluid", params);
        EXPECT_EQ(valueAt(node, {0.4, 0.4, 0}), 0);
        EXPECT_THAT(node.render.progress.text, testing::HasSubstr("do not fill"));
    }
}

// A ramp that moves two cells in the frame, seen half way.
TEST(Fluid, MovesWhileTheShutterIsOpen) {
    // 48 a second is two cells in a frame of 1/24 second, which agrees with the two keys of the
    // ramp.
    const std::string velocity =
        item(
            "TexMayaFluid", "/v",
            R"("size_x": 8, "color_values": [[48,0,0],[48,0,0],[48,0,0],[48,0,0],[48,0,0],[48,0,0],[48,0,0],[48,0,0]])") +
        ",";
    const std::string ramp =
        R"("size_x": 8, "values": {"keys": [[0, [0,1,4,9,16,25,36,49]], [1, [0,0,0,1,4,9,16,25]]]}, )";
    const std::string carried = R"(, "velocity": {"plugin": "/v"})";
    // The centre of the cell that holds 16 at the start of the frame and 4 at its end.
    const TracePoint fifthCell(4.5 / 8 - 0.5, 0, 0);
    // Half way through the frame, plain blending gives (16 + 4) / 2. With the velocity, the point
    // looks one cell back in the first grid and finds 9. Cells twice as long halve the way to half
    // a cell, which gives (9 + 16) / 2. An offset that grows to 1 makes the second grid read one
    // cell further back, where it has 1.
    const std::pair<std::string, float> cases[] = {
        {R"("mb_type": 0)", 16},
        {R"("mb_type": 1)", (16 + 4) / 2},
        {R"("mb_type": 1, "cache_frame": 0)", 16},
        {R"("mb_type": 1, "dynamic_offset_x": {"keys": [[0, 0], [1, 1]]})", (16 + 1) / 2.0f},
        {R"("mb_type": 2)", (16 + 4) / 2},
        {R"("mb_type": 2)" + carried, 9},
        {R"("mb_type": 2, "cell_size": [2, 1, 1])" + carried, 12.5f},
        {R"("mb_type": 3)" + carried, 9},
        {R"("mb_type": 3, "frame_duration": 0.03)" + carried, 9}, // the search mends a wrong velocity
    };
    for (const auto& [params, expected] : cases) {
        Node node("TexMayaFluid", ramp + params, velocity);
        node.beginAgain(true);
        EXPECT_NEAR(valueAt(node, fifthCell, 0.5), expected, 0.01) << params;
        // With motion blur off, each mode has to fall back to the grid at the start of the frame.
        node.beginAgain(false);
        EXPECT_EQ(valueAt(node, fifthCell, 0.5), 16) << params;
    }

    // Colours are traced where there are no values; the spline reads an eighth of each neighbour.
    Node colored("TexMayaFluid",
                 R"("size_x": 8, "interpolation_type": 1, "mb_type": 3, "color_values": {"keys": [
                    [0, [[0,0,0],[1,0,0],[4,0,0],[9,0,0],[16,0,0],[25,0,0],[36,0,0],[49,0,0]]],
                    [1, [[0,0,0],[0,0,0],[0,0,0],[1,0,0],[4,0,0],[9,0,0],[16,0,0],[25,0,0]]]]})" +
                     carried,
                 velocity);
    colored.beginAgain(true);
    // One cell back the spline reads 4, 9 and 16, so it gives (4 + 6 * 9 + 16) / 8 = 9.25, not the
    // bare 9.
    EXPECT_NEAR(colored.get<MayaFluidTextureInterface>("/t").getFluidColor(fifthCell, 0.5).r, 9.25f, 0.01);

    // A velocity grid of another size can't be matched cell by cell and has to be reported.
    Node unequal("TexMayaFluid", squares + R"(, "mb_type": 3)" + carried, velocity);
    unequal.beginAgain(true);
    EXPECT_THAT(unequal.render.progress.text, testing::HasSubstr("Got 8 1 1, expected 4 1 1"));
}

TEST(FluidShapes, FillTheContainer) {
    // The first two rows fix the border: the face at 0.5 still belongs to the container and 0.51
    // does not. The 0.447214 of type 10 is the root of 0.2, the height of z = -0.3 above the lower
    // face.
    const struct {
        int type;
        float edge;
        TracePoint point;
        float expected;
    } cases[] = {
        {0, 0, {0.5, 0, 0}, 1},           {0, 0, {0.51, 0, 0}, 0},          {1, 0, {0.3, 0, 0}, 1},
        {2, 0.5f, {0, 0.3, 0}, 0.2f},     {7, 0.75f, {}, 0.125f},           {4, 0, {0.3, 0.4, 0}, 0.292893f},
        {8, 0.8f, {0, 0, 0.3}, 0.5f},     {9, 0.8f, {0.3, -0.3, 0}, 0.25f}, {10, 0, {0, 0, -0.5}, 0},
        {10, 0, {0, 0, -0.3}, 0.447214f}, {11, 0, {0, 0, -0.2}, 0.447214f}, {11, 0, {0.3, 0, 0.2}, 0}};
    for (const auto& c : cases) {
        Node node("TexMayaFluidProcedural",
                  R"("type": )" + std::to_string(c.type) + R"(, "edge_fade_out": )" + std::to_string(c.edge));
        EXPECT_NEAR(valueAt(node, c.point), c.expected, 1e-5) << c.type;
    }
}

TEST(FluidShapes, MultiplyAndTakeNoise) {
    const std::string fluids =
        item("TexMayaFluid", "/grid", squares) + "," +
        item("TexMayaFluidProcedural", "/fade", R"("edge_fade_out": 0.5)") + "," +
        item("TexMayaFluidCombined", "/both", R"("tex1": {"plugin": "/grid"}, "tex2": {"plugin": "/fade"})") +
        ",";
    // The noise colour has a mean of 0.2. A gain of 0.5 fits 1 - 0.5 * 0.8 = 0.6, and a gain of 2
    // fits 2 * 0.2 = 0.4.
    for (auto [gain, factor] : {std::pair(0.0f, 1.0f), {0.5f, 0.6f}, {2.0f, 0.4f}}) {
        Node node(
            "TexMayaFluidTransformed",
            R"("fluid_tex": {"plugin": "/both"}, "noise_tex_on": true, "noise_tex": [0.6,0,0,1], "noise_gain": )" +
                std::to_string(gain),
            fluids);
        // In the middle the grid gives (1 + 4) / 2 = 2.5 and the fade 0.5, and the combined fluid
        // multiplies them before the noise acts.
        EXPECT_NEAR(node.number(), 2.5f * 0.5f * factor, 1e-5);
    }
}

} // namespace
