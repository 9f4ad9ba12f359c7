// What rays find of smoothed and displaced meshes.

#include "geometry/meshplugins/tests/displacement/displaced_scene.h"
#include "plugins/common/material_interfaces.h"

#include <thread>

namespace KUtils {
namespace {

// The three ways to displace.
const struct Kind {
    const char *name, *type;
    // Ends in a comma, so that further entries can be appended directly.
    std::string params;
    // The parameter that forAllForms sets to 0 or 1 to choose between triangles made on demand and
    // stored ones.
    const char* staticParam;
} kinds[] = {
    {"smoothed", smoothed, textured + R"("edge_length": 0.03, )", "static_subdiv"},
    {"3D", displaced, textured + R"("edge_length": 0.03, )", "static_displacement"},
    {"2D", displaced, textured + R"("displace_2d": 1, "tight_bounds": 1, )", "static_displacement"},
};

// Calls check six times, for three kinds in two forms each. The params it hands over end in a
// comma again, for example with "static_subdiv": 1 and a comma, so a check appends its own entries
// behind them.
template<class Check> void forAllForms(const Check& check) {
    for (const Kind& kind : kinds)
        for (int stored = 0; stored < 2; stored++) {
            SCOPED_TRACE(kind.name + std::string(stored ? ", static" : ", on demand"));
            check(kind.type, kind.params + '"' + kind.staticParam + "\": " + std::to_string(stored) + ", ");
        }
}

// Its middle stays where it is when it is smoothed, and so do the uvs there.
TestMesh sheet() {
    TestMesh grid{makeGrid(3, 3, 6, 6, 0, false), {}, ""};
    // With uvs equal to the positions, a test can compute the texture's value at a hit from x and
    // y alone.
    grid.uvs = grid.mesh.vertices();
    return grid;
}

// Climbs by 1 along z in the first half of the interval, then slides by 0.5 along x in the second.
// The motion has a bend in the middle, which two samples could not show; hence three.
const std::string rising = R"("nsamples": 3, "transform": {"keys": [
    [-0.5, {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [0,0,0]}], [0, {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [0,0,1]}],
    [0.5, {"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [0.5,0,1]}]]})";

TEST(SmoothedMesh, FollowsTheSchemeThatItsFacesAllow) {
    const char* warning = "shape contains non-quadrangular faces. Switching to hybrid subdivision scheme.";
    TestMesh mixed = cube();
    // Marks all three edges of one face, so it no longer counts as half of a quad and the mesh
    // becomes a mixed one.
    mixed.mesh.faces[10].edgeValue = {1, 1, 1};
    // The height tells which scheme ran: 0.5 for the classic one, 0.515185 for the hybrid one. The
    // mixed mesh gets the hybrid height in both cases, but the warning is due just when the
    // classic scheme was asked for.
    const struct {
        TestMesh mesh;
        int classic;
        float height;
        int warnings;
    } cases[] = {
        {cube(), 1, 0.5f, 0}, {cube(), 0, 0.515185f, 0}, {mixed, 1, 0.515185f, 1}, {mixed, 0, 0.515185f, 0}};
    for (const auto& [mesh, classic, height, warnings] : cases) {
        DisplacedScene scene(mesh, smoothed, R"("classic_catmark": )" + std::to_string(classic));
        scene.begin();
        EXPECT_NEAR(scene.heightAt(0.1f, 0.2f), height, 1e-6);
        EXPECT_EQ(scene.count(warning), warnings);
    }
}

TEST(SmoothedMesh, ShiftsOutwardAndDrowns) {
    const std::string shift = R"("displacement_shift": 0.25)", mirror = placedBy("1,0,0, 0,1,0, 0,0,-1");
    // The shift adds to the smoothed height: 0.286364 + 0.25 = 0.536364. The water level is
    // compared with the displacement and not with the height, so 0.25 still leaves the surface dry
    // while 0.3 removes it, although the surface lies above 0.5. In the mirrored node, outward has
    // to stay outward.
    const struct {
        std::string params, node;
        float height;
    } cases[] = {{R"("edge_length": 4)", standing, 0.286364f},
                 {shift, standing, 0.536364f},
                 {shift + R"(, "water_level": 0.25)", standing, 0.536364f},
                 {shift + R"(, "water_level": 0.3)", standing, DisplacedScene::none},
                 {shift + R"(, "use_globals": 1, "edge_length": 0.1)", standing, 0.786364f},
                 {shift + R"(, "water_level": 0.25)", mirror, 0.536364f}};
    for (const auto& [params, node, height] : cases) {
        DisplacedScene scene(octahedron(), smoothed, params, node);
        // The amount of 2 shows in the row with use_globals 1, where it scales the shift: 0.286364
        // + 2 * 0.25 = 0.786364. The other rows must ignore it.
        scene.setup = [](KeloSequenceData& s) {
            s.defaultDisplacement.viewDependent = 0;
            s.defaultDisplacement.amount = 2;
        };
        scene.begin();
        EXPECT_NEAR(scene.heightAt(0.05f, 0.1f), height, 1e-6) << params;
    }
}

TEST(SmoothedMesh, HasTheNormalsOfItsLimitSurface) {
    DisplacedScene coarse(cube(), smoothed, R"("edge_length": 0.25)"),
        fine(cube(), smoothed, R"("edge_length": 0.03)");
    coarse.begin();
    fine.begin();
    // The rays start at the cube's centre and fan out over about 108 directions, so they cross the
    // surface from inside.
    for (float x = -0.7f; x < 0.7f; x += 0.013f) {
        const Vector along = normalize0({x, 0.4f - x, 0.3f});
        // The fine mesh's flat facets stand in for the limit surface. Its geometric normal is
        // compared with the shading normal of the coarse mesh, and a dot product of 0.9995 allows
        // an angle of about 1.8 degrees.
        EXPECT_GT(dot(coarse.hit({}, along)->normal, fine.hit({}, along)->geomNormal), 0.9995f) << x;
    }
}

TEST(Displacement, AConstantMovesAPlaneByItsAmount) {
    forAllForms([](const char* type, const std::string& params) {
        // The second node mirrors and stretches x by -2 and stretches z by 3. The expected height
        // is the same for both, so the amount and the shift count in world units here.
        for (const std::string& node : {standing, placedBy("-2,0,0, 0,1,0, 0,0,3")}) {
            DisplacedScene scene(sheet(), type,
                                 params + R"("displacement_amount": -0.5, "displacement_shift": 1)", node);
            // The colour has to count as 0.5, its mean: 0.5 * -0.5 + 1 = 0.75.
            scene.texture.formula = [](const Spot&) { return Color(0.25f, 0.5f, 0.75f); };
            scene.begin();
            const std::optional<Hit> hit = scene.under(0.3f, -0.2f);
            ASSERT_TRUE(hit);
            expectNear(hit->point, {0.3f, -0.2f, 0.75f}, 1e-6f);
            expectNear(hit->normal, {0, 0, 1});
            expectNear(hit->geomNormal, {0, 0, 1});
            // The uvs belong to the undisplaced mesh in its own space: under the stretched node, x
            // = 0.3 comes from 0.3 / -2 = -0.15.
            expectNear(hit->uvw, {node == standing ? 0.3f : -0.15f, -0.2f, 0});
        }
    });
}

TEST(Displacement, AllKindsAgreeOnOneHeightMap) {
    // The reference that the hits are checked against. Its factor 0.2 has to match the
    // displacement_amount below, and it can pass x and y as uv because sheet() maps them one to
    // one.
    const auto heightOf = [](float x, float y) { return 0.2f * waves({{x, y, 0}, {}, 0}).r; };
    forAllForms([&](const char* type, const std::string& params) {
        DisplacedScene scene(sheet(), type, params + R"("displacement_amount": 0.2, "water_level": 0.03)",
                             rising);
        // Runs the same scene with a closed shutter and then with an open one; setup has to be
        // replaced before begin, and end closes each pass.
        for (int blur = 0; blur < 2; blur++) {
            scene.setup = [=](KeloSequenceData& s) { s.motionBlur.on = blur; };
            scene.begin();
            std::mt19937 random(1);
            std::uniform_real_distribution<float> around(-0.9f, 0.9f), when(0, 1);
            for (int i = 0; i < 300 && !testing::Test::HasFailure(); i++) {
                // when is drawn even if blur is 0, so both passes consume the same random numbers
                // and look at the same places.
                const float x = around(random), y = around(random), time = blur * when(random),
                            h = heightOf(x, y);
                const float place = blur ? time : 0.5f; // a closed shutter shows the frame's own time
                // Repeats the motion of rising: a place of 0.25 gives (0, 0, 0.5) and 0.75 gives
                // (0.25, 0, 1). The closed shutter's 0.5 gives (0, 0, 1), the middle key.
                const Vector moved(std::max(place - 0.5f, 0.0f), 0, std::min(2 * place, 1.0f));
                const Vector along = normalize0({around(random) / 4, around(random) / 4, -1});
                // The ray is aimed backwards from the answer: it starts two units before the point
                // of the surface that it should meet.
                const std::optional<Hit> hit = scene.hit(Vector(x, y, h) + moved - along * 2, along, time);
                // Near the water level a small error in height decides between a hit and a miss,
                // so those places prove nothing. The random numbers are already drawn by now, and
                // the sequence stays the same.
                if (std::abs(h - 0.03f) < 0.025f) continue; // at the shore
                ASSERT_EQ(hit.has_value(), h > 0.03f);
                if (!hit) continue;
                // Central differences over a span of 2e-3. Using that same span as z in the next
                // line gives the normal's direction without a division.
                const Vector slope(heightOf(x + 1e-3f, y) - heightOf(x - 1e-3f, y),
                                   heightOf(x, y + 1e-3f) - heightOf(x, y - 1e-3f), 0);
                const Vector normal = normalize0(Vector(0, 0, 2e-3f) - slope);
                expectNear(hit->point - moved, {x, y, h}, 3e-3f);
                expectNear(hit->uvw, {x, y, 0}, 1e-3f);
                // The shading normal has to follow the slope closely; the geometric one is
                // constant over a whole facet and gets four times the tolerance.
                expectNear(hit->normal, normal, 0.05f);
                expectNear(hit->geomNormal, normal, 0.2f);
            }
            scene.end();
        }
    });
}

// The plane turns up about its edge on the y axis; displacement has to turn with it.
TEST(Displacement, FollowsAMeshThatDeforms) {
    TestMesh hinged = plane();
    // The two outer vertices travel by (-1, 0, 1), for example from (1, 0, 0) to (0, 0, 1), so
    // when the shutter closes the plane stands upright at x = 0.
    hinged.params = R"("velocities": [0,0,0, -1,0,1, -1,0,1, 0,0,0], )";
    forAllForms([&](const char* type, const std::string& params) {
        DisplacedScene scene(hinged, type, params + R"("displacement_amount": 0.25)");
        scene.texture.formula = [](const Spot&) { return Color::white(); };
        scene.setup = [](KeloSequenceData& s) { s.motionBlur.on = true; };
        scene.begin();
        EXPECT_NEAR(scene.heightAt(0.5f, 0.4f, 0), 0.25f, 1e-5);
        // The normal has turned from +z to -x by then, so the displacement of 0.25 puts the
        // surface at x = -0.25. A ray along x meets it there, while one from above would run along
        // the plane.
        const Hit late = scene.hit({-5, 0.4f, 0.5f}, {1, 0, 0}, 1).value();
        expectNear(late.point, {-0.25f, 0.4f, 0.5f});
        expectNear(late.normal, {-1, 0, 0}, 1e-3f);
        expectNear(late.geomNormal, {-1, 0, 0}, 1e-3f);
    });
}

TEST(Displacement, FollowsAMapThatSlides) {
    // Writes one map channel in which u runs from left to right across the plane and v from 0 to
    // 1.
    const auto mapFrom = [](const std::string& left, const std::string& right) {
        return R"([{"channel": 0, "faces": [0,1,2, 0,2,3], "vertices": [)" + left + ",0,0, " + right +
               ",0,0, " + right + ",1,0, " + left + ",1,0]}]";
    };
    TestMesh still = plane();
    // Leaves the moving channels as the mesh's one source of uvs.
    still.uvs.clear();
    still.params = R"("map_channels": {"keys": [[-0.5, )" + mapFrom("0", "0.5") + "], [0.5, " +
                   mapFrom("0.4", "0.9") + "]]}, ";
    DisplacedScene scene(still, displaced, textured + R"("displacement_amount": 1)");
    // The height is u itself. At x = 0.5, u lies midway between the sides: 0.25 for the range 0 to
    // 0.5 at the opening, and 0.65 for the range 0.4 to 0.9 at the end.
    scene.texture.formula = [](const Spot& at) { return Color(at.uv.x); };
    scene.setup = [](KeloSequenceData& s) { s.motionBlur.on = true; };
    scene.begin();
    EXPECT_NEAR(scene.heightAt(0.5f, 0.4f, 0), 0.25f, 1e-5);
    EXPECT_NEAR(scene.heightAt(0.5f, 0.4f, 1), 0.65f, 1e-5);
}

TEST(Displacement, GivenBoundsFlattenWhatLiesBeyond) {
    DisplacedScene scene(plane(), displaced, textured + R"("use_bounds": 1, "min_bound": [0.4, 0.4, 0.4],
                         "max_bound": [0.6, 0.6, 0.6], "edge_length": 0.02)");
    scene.begin();
    // Here the texture rises above the upper bound, and at the next place it falls below the lower
    // one. Cut off values are constant, which is why the tolerance can be so small.
    EXPECT_NEAR(scene.heightAt(0.125f, 0.1f), 0.6f, 1e-6);
    EXPECT_NEAR(scene.heightAt(0.375f, 0.5f), 0.4f, 1e-6);
}

TEST(Displacement, FindsTheBoundsOfATextureThatHasNone) {
    forAllForms([](const char* type, const std::string& params) {
        DisplacedScene scene(sheet(), type, params + R"("displacement_amount": 1)");
        // The texture does not tell its range, and the formula goes beyond 0 to 1. A range that
        // was merely assumed would cut off the height of 2.8 at x = 0.7.
        scene.texture.bounded = false;
        scene.texture.formula = [](const Spot& at) { return Color(4 * at.uv.x); };
        scene.begin();
        const bool searched = params.find("displace_2d") != std::string::npos; // its map repeats
        // The 2D map covers u from 0 to 1 and repeats, so x = -0.6 reads u = 0.4 and gives 1.6,
        // where the other kinds give -2.4.
        for (float x : {0.7f, 0.2f, -0.6f})
            EXPECT_NEAR(scene.heightAt(x, 0.1f), 4 * (searched && x < 0 ? x + 1 : x), 1e-4);
    });
}

TEST(Displacement, CanBeTurnedOff) {
    forAllForms([](const char* type, const std::string& params) {
        // If the shift still worked the height would not be 0, and if the water level still worked
        // the flat sheet would drown. The option has to switch off both.
        DisplacedScene scene(sheet(), type, params + R"("displacement_shift": 1, "water_level": 0.5)");
        scene.setup = [](KeloSequenceData& s) { s.options.geom_displacement = false; };
        scene.begin();
        EXPECT_EQ(scene.heightAt(0.3f, 0.2f), 0);
    });
}

// The map lies turned on the sheet: u runs along y, v along -x.
TEST(Displacement, VectorsFollowTheirMode) {
    TestMesh turned = sheet();
    for (Vector& uv : turned.uvs) uv = {uv.y, -uv.x, 0};
    // Where the colour (0.6, 0.25, 0.4) leads in each mode, in the mesh's space. Mode 1 centres
    // red and green: 0.6 becomes 0.2 along u, which is y, and 0.25 becomes -0.5 along v, which is
    // +0.5 in x; blue goes up. Mode 2 takes red along u, blue along v and green up, so x gets
    // -0.4. Mode 3 takes the colour as x, y and z directly.
    const Vector ways[] = {{0.5f, 0.2f, 0.4f}, {-0.4f, 0.6f, 0.25f}, {0.6f, 0.25f, 0.4f}};
    for (const char* type : {smoothed, displaced})
        for (int mode = 1; mode <= 3; mode++) {
            SCOPED_TRACE(type + std::to_string(mode));
            DisplacedScene scene(turned, type,
                                 textured + R"("edge_length": 0.2, "vector_displacement": )" +
                                     std::to_string(mode),
                                 placedBy("2,0,0, 0,2,0, 0,0,1"));
            scene.texture.formula = [](const Spot&) { return Color(0.6f, 0.25f, 0.4f); };
            scene.begin();
            const Vector way = ways[mode - 1];
            // The point that started at (0.3, 0.1) is looked for where its vector takes it. The
            // node doubles x and y, of the vector too. The uvw must still be that of the start,
            // (0.1, -0.3).
            const Hit hit = scene.under(2 * (0.3f + way.x), 2 * (0.1f + way.y)).value();
            EXPECT_NEAR(hit.point.z, way.z, 1e-6);
            expectNear(hit.uvw, {0.1f, -0.3f, 0});
            scene.end();

            // This vector changes linearly with the uvs, so the sheet stays flat but tilts, and
            // the shading normal has to agree with the geometric one nearly exactly. The check of
            // z below 0.995, about 6 degrees, makes sure that there is a tilt at all.
            scene.texture.formula = [](const Spot& at) {
                return Color(0.5f + 0.2f * at.uv.x, 0.5f + 0.3f * at.uv.x, 0.5f - 0.3f * at.uv.y);
            };
            scene.begin();
            const Hit tilted = scene.under(0.2f, 0.3f).value();
            EXPECT_LT(tilted.normal.z, 0.995f);
            expectNear(tilted.normal, tilted.geomNormal, 2e-3f);
        }
}

TEST(Displacement, ObjectSpaceVectorsFollowADeformation) {
    const TestMesh mesh = sheet();
    DisplacedScene scene(mesh, smoothed, textured + R"("vector_displacement": 3)");
    // A vector of 0.5 along x in the space of the rest positions.
    scene.texture.formula = [](const Spot&) { return Color(0.5f, 0, 0); };
    // The vertex (x, y, 0) rested at (0, y, -x). The turn from there to here takes the x axis to
    // the z axis, so the vector (0.5, 0, 0) becomes a height of 0.5. The list needs one entry for
    // each vertex.
    for (const Vector& p : mesh.mesh.vertices())
        scene.texture.rest.emplace_back(0, p.y, -p.x); // it looked along x
    scene.begin();
    EXPECT_NEAR(scene.heightAt(0.1f, 0.1f), 0.5f, 1e-6);
    scene.end();

    // One position short, the list no longer fits the mesh: the sheet has to keep its height of 0
    // and say so once.
    scene.texture.rest.pop_back();
    scene.begin();
    EXPECT_NEAR(scene.heightAt(0.1f, 0.1f), 0, 1e-6);
    EXPECT_EQ(scene.count("No rest position information for mesh \"shape\"; can't displace deformations"), 1);
}

TEST(Displacement, CutsAsFinelyAsTheViewAsks) {
    TestMesh triangle = plane(100);
    // Leaves a single right-angled triangle with two sides of 100, so the counts below are those
    // of one face.
    triangle.mesh.faces = {{{0, 1, 3}}};
    // Counts what the ray server holds, and so has to ask for stored triangles, under a parameter
    // name that depends on the type. The type is compared as a pointer, so callers have to pass
    // the shared constants and not equal text.
    const auto countTriangles = [](const TestMesh& mesh, const char* type, const std::string& params,
                                   const std::string& node = standing) {
        DisplacedScene scene(
            mesh, type,
            params + (type == smoothed ? R"(, "static_subdiv": 1)" : R"(, "static_displacement": 1)"), node);
        scene.begin();
        return scene.sequence.rayServer->getNumStaticTriangles();
    };
    // 16 leaves of 256, less the 8 that each of their two short sides has more than it wants
    EXPECT_EQ(countTriangles(triangle, displaced, textured + R"("edge_length": 4)"), 16 * (256 - 2 * 8));
    // Without a texture there is no detail to follow, so a constant shift gets just these few
    // triangles.
    EXPECT_EQ(countTriangles(triangle, displaced, R"("displacement_shift": 1)"), 16);
    // The limit holds for each side of the face: 4 * 4 = 16.
    EXPECT_EQ(countTriangles(triangle, displaced, textured + R"("max_subdivs": 4)"), 16);
    // Sides of 100 cut at 0.1 would want 1000 pieces, so the limit of 64 decides.
    EXPECT_EQ(countTriangles(triangle, displaced, textured + R"("edge_length": 0.1, "max_subdivs": 64)"),
              64 * 64);
    // 100 / 0.3 asks for 334 pieces a side. A strict limit of 256 would give 65536 triangles,
    // fewer than the 90000 demanded here.
    EXPECT_GT(countTriangles(triangle, displaced, textured + R"("edge_length": 0.3, "max_subdivs": 256)"),
              300 * 300); // the usual value, which large floors must not feel

    // The plane's sides are 100 pixels long.
    const std::string inPixels = R"("view_dep": 1, "edge_length": 13)";
    // 100 / 13 is 7.7, so each side is cut into 8, and each of the two faces into 8 * 8.
    EXPECT_EQ(countTriangles(plane(), smoothed, inPixels), 2 * 8 * 8);
    // An edge length of 0 asks for endless cutting; the result has to be fine but finite.
    EXPECT_THAT(countTriangles(plane(), displaced, textured + R"("view_dep": 1, "edge_length": 0)"),
                testing::AllOf(testing::Gt(2 * 300 * 300), testing::Lt(2 * 1024 * 1024)));
    // The wider image doubles the plane's size in pixels: 200 / 13 is 15.4, hence 16 pieces. From
    // farther away it halves: 50 / 13 is 3.8, hence 4.
    EXPECT_EQ(countTriangles(plane(), smoothed, inPixels + R"(, "image_width": 2000)"), 2 * 16 * 16);
    EXPECT_EQ(countTriangles(plane(), smoothed, inPixels, placedBy("1,0,0, 0,1,0, 0,0,1", "0,0,-10")),
              2 * 4 * 4);
}

// In each view the plane's sides are about 100 pixels long.
TEST(Displacement, CountsThePixelsOfEveryKindOfCamera) {
    constexpr int usual = 0, spherical = 1, box = 4, orthogonal = 7;
    // The plane's side of 1 should fill about a tenth of the view. In the first row, 1 / 1.6 =
    // 0.625 radians of a full circle's 6.28. In the last, the view is 100 wide at distance 50, and
    // the zoom of 10 turns a hundredth into a tenth. The orthographic rows put the camera at 1000
    // and at 0.1, because distance must not count there.
    const struct {
        int type;
        bool orthographic;
        float fov, distance, zoom = 1;
    } views[] = {{spherical, false, 2 * pi, 1.6f},  {spherical, false, 1.5f * pi, 2.1f},
                 {spherical, false, pi, 3.2f},      {box, false, 1, 1.6f},
                 {usual, true, pi / 2, 1000},       {usual, true, pi / 2, 0.1f},
                 {orthogonal, false, pi / 2, 1000}, {usual, false, pi / 2, 50, 10}};
    for (const auto& view : views) {
        DisplacedScene scene(plane(), smoothed, R"("view_dep": 1, "edge_length": 13, "static_subdiv": 1)");
        scene.sequence.camera.type = view.type;
        scene.setupFrame = [&](KeloFrameData& frame) {
            frame.camToWorld.offs = {0, 0, view.distance};
            frame.fov = view.fov;
            frame.zoomFractor = view.zoom;
            frame.projType = frame.infiniteProj = view.orthographic;
            // Gives the parallel views their width: 2 * 5 * tan(pi / 4) = 10, of which the plane's
            // side is a tenth.
            frame.focal_dist = 5;
        };
        scene.begin();
        // The same count as for the usual camera: 100 pixels at 13 each make 8 pieces a side. The
        // pointer difference names the failing row by its index.
        EXPECT_EQ(scene.sequence.rayServer->getNumStaticTriangles(), 2 * 8 * 8) << &view - views;
    }
}

TEST(HeightField, MeetsRaysWhereItsTexelsAre) {
    TestMesh triangle = plane(2);
    triangle.mesh.faces = {{{0, 1, 3}}};
    const std::string params =
        textured +
        R"("displace_2d": 1, "resolution": 3, "displacement_amount": 0.5, "displacement_shift": 0.25)";
    DisplacedScene dry(triangle, displaced, params),
        wet(triangle, displaced, params + R"(, "water_level": 0.3)");
    for (DisplacedScene* scene : {&dry, &wet}) {
        scene->texture.formula = [](const Spot& at) { return Color(4 * at.uv.x * at.uv.y); };
        scene->begin();
    }
    // Resolution 3 samples the map at 0, 0.5 and 1, so a texel is 1 wide on this plane. The first
    // one has the values 0, 0, 0 and 1 at its corners and is split into two triangles. At (0.8,
    // 0.7) the upper one gives 0.8 + 0.7 - 1 = 0.5, a height of 0.25 + 0.5 * 0.5 = 0.5, and so a
    // distance of 4.5 from z = 5.
    EXPECT_TRUE(dry.trace({0.8f, 0.7f, 5}, {0, 0, -1}, [](KeloContext& ctx) {
        EXPECT_NEAR(ctx.hitDistance, 4.5, 1e-6);
        expectNear(Vector(ctx.bary), {0.25f, 0.4f, 0.35f});
        expectNear(ctx.geomNormal, normalize0({-0.5f, -0.5f, 1}));
    }));
    // Lies in the lower triangle of the second texel, where the value rises from 0 to 1 along y:
    // 0.25 + 0.5 * 0.2 = 0.35.
    EXPECT_NEAR(dry.heightAt(1.6f, 0.2f), 0.35f, 1e-6);
    EXPECT_NEAR(dry.heightAt(0.2f, 0.2f), 0.25f, 1e-6);
    // The height here is the bare shift of 0.25, which is below the water level of 0.3.
    EXPECT_FALSE(wet.under(0.2f, 0.2f));
    // At x = 0.9 the ray has come down to 1 - 0.45 = 0.55, and the surface is there too: 0.25 +
    // 0.5 * (0.9 + 0.7 - 1) = 0.55.
    expectNear(dry.hit({0, 0.7f, 1}, {1, 0, -0.5f}).value().point, {0.9f, 0.7f, 0.55f});
}

TEST(HeightField, FollowsCurvedFacesLikeTheirTessellation) {
    TestMesh dome = sheet();
    // The uvs were taken from the flat sheet and stay as they were.
    for (Vector& p : dome.mesh.vertices()) p.z = -0.3f * (p.x * p.x + p.y * p.y);
    const std::string common = textured + R"("keep_continuity": 1, "displacement_amount": 0.15, )";
    DisplacedScene cut(dome, displaced, common + R"("edge_length": 0.016)"),
        searched(dome, displaced, common + R"("displace_2d": 1)");
    cut.begin();
    searched.begin();
    std::mt19937 random(1);
    std::uniform_real_distribution<float> around(-0.5f, 0.5f);
    for (int i = 0; i < 1000 && !HasFailure(); i++) {
        const Vector from(around(random), around(random), 1),
            along(around(random) / 2, around(random) / 2, -1);
        // A miss on either side makes value() throw, so it fails the test as well.
        expectNear(searched.hit(from, along).value().point, cut.hit(from, along).value().point, 1e-3f);
    }
}

// Goes on to the next hit. left: the id of the hit that the ray starts from, and then that of the next.
bool travel(DisplacedScene& scene, TracePoint& at, const Vector& along, uint64_t& left) {
    // Copies the hit out of the query, since the caller needs its distance and id after the
    // search.
    struct : IntersectCallback {
        bool onHit(RayQuery& ray, GenericPrimitive*, int) override {
            found = ray;
            return false;
        }
        RayHit found;
    } first;
    RayQuery ray;
    ray.set(&at.x, &along.x, 0, unlimited, 0);
    ray.skipFaceId = left;
    if (!scene.sequence.rayServer->intersect(ray, 0, &first, 0)) return false;
    // hitDistance counts in lengths of along, which need not be a unit vector. at and left change
    // together and after the search has succeeded; a miss leaves both as they were.
    at = at + TracePoint(along) * first.found.hitDistance;
    left = first.found.hitFaceId;
    return true;
}

// Two floors, mapped from above: a ray that leaves a texel of the one meets the same texel of the other.
TEST(HeightField, ARaySkipsOnlyThePlaceThatItLeaves) {
    TestMesh floors = plane(), lower = plane();
    for (Vector& p : lower.mesh.vertices()) p.z = -0.5f;
    floors.mesh.append(lower.mesh);
    // The uvs have to be appended in the order of the vertices, so that the lower floor reads the
    // same texels as the upper one.
    floors.uvs.insert(floors.uvs.end(), lower.uvs.begin(), lower.uvs.end());
    DisplacedScene scene(floors, displaced,
                         textured + R"("displace_2d": 1, "resolution": 33, "displacement_amount": 0.1)");
    scene.begin();
    // It starts a little above the surface that it leaves, as rounding may have it.
    const auto fall = [&](TracePoint& at, uint64_t& left) {
        // From slightly above, the ray would meet the place it has just left once more, if its id
        // in left did not rule that out.
        at.z += 1e-4;
        return travel(scene, at, {0, 0, -1}, left);
    };
    TracePoint at(0.3, 0.6, 1);
    uint64_t left = 0;
    ASSERT_TRUE(fall(at, left));
    const double upper = at.z;
    // The second fall must pass the upper floor and stop at the lower one, half a unit down. If
    // the id named the texel without the face, the lower floor would be skipped too. The third
    // fall leaves the lower floor and finds nothing.
    ASSERT_TRUE(fall(at, left));
    EXPECT_NEAR(at.z, upper - 0.5, 1e-6);
    EXPECT_FALSE(fall(at, left));
}

TEST(HeightField, ARayMeetsTheOtherSideOfAFoldInsideATexel) {
    TestMesh valley = plane();
    // Two opposite corners go up, which folds the plane along the diagonal between the others.
    // Resolution 2 makes the whole plane one texel, so both slopes lie in it.
    valley.mesh.vertices()[1].z = valley.mesh.vertices()[3].z = 1;
    DisplacedScene scene(valley, displaced, textured + R"("displace_2d": 1, "resolution": 2)");
    scene.texture.formula = [](const Spot&) { return Color(0); };
    scene.begin();
    TracePoint at(0.7, 0.3, 5);
    uint64_t left = 0;
    ASSERT_TRUE(travel(scene, at, {0, 0, -1}, left));
    // The ray leaves one slope at (0.7, 0.3, 0.4) and crosses the valley horizontally. The other
    // slope has the same height at (0.3, 0.7), so skipping the whole texel would lose this hit.
    ASSERT_TRUE(travel(scene, at, {-1, 1, 0}, left));
    expectNear(Vector(at), {0.3f, 0.7f, 0.4f});
}

TEST(HeightField, ABoxThatIsKeptTogetherLooksLikeABox) {
    DisplacedScene scene(cube(), displaced,
                         textured + R"("displace_2d": 1, "keep_continuity": 1, "displacement_shift": 0.1)");
    // Leaves the shift of 0.1 as the whole displacement, so the faces should come out as flat as
    // they were.
    scene.texture.formula = [](const Spot&) { return Color(0); };
    scene.begin();
    for (const Vector& p : {Vector(0.8f, 0.7f, 5), Vector(-0.6f, 0.1f, 5)})
        expectNear(scene.hit(p, {0, 0, -1}).value().normal, {0, 0, 1});
}

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
// Divides the ray counts below, for example 1000000 to 20000, because the sanitizers slow each ray
// down.
constexpr int fewerRays = 50;
#else
constexpr int fewerRays = 1;
#endif

// Half of the rays aim at the mesh's own edges and the lines between its leaves, where cracks would be.
TEST(Closedness, NoRayLeavesASolid) {
    TestMesh splinters = cube();
    // Makes the faces long and thin, with sides that want very different numbers of cuts.
    for (Vector& p : splinters.mesh.vertices()) p.x *= 0.02f;
    TestMesh mixed = cube();
    // Sets triangles beside quads, so that edges are shared between both sorts of face.
    mixed.mesh.faces[0].edgeValue = mixed.mesh.faces[5].edgeValue = {1, 1, 1};
    const std::string near = placedBy("1,0,0, 0,1,0, 0,0,1", "0,0,7"),
                      inPixels = R"("view_dep": 1, "edge_length": 18, )";
    const std::string rough = textured + R"("keep_continuity": 1, "displacement_amount": 0.3)";
    const struct {
        TestMesh mesh;
        const char* type;
        std::string params;
        int rays;
    } cases[] = {
        {cube(), smoothed, R"("edge_length": 0.1)", 1000000},
        {cube(), displaced, R"("edge_length": 0.05, )" + rough, 1000000},
        {mixed, smoothed, inPixels + rough, 100000},
        {withVerticesForEachFace(cube()), smoothed, inPixels + rough, 100000},
        {withVerticesForEachFace(cube()), displaced, inPixels + rough, 100000},
        {withVerticesForEachFace(cube()), smoothed, R"("edge_length": 0.2, "keep_continuity": 1)", 100000},
        {cube(), smoothed, inPixels + rough + R"(, "preserve_map_borders": 0, "vector_displacement": 1)",
         100000},
        {cube(), displaced, inPixels + rough + R"(, "vector_displacement": 1)", 100000},
        {splinters, displaced, inPixels + rough, 100000},
        {cube(), displaced, inPixels + R"("keep_continuity": 1, "displacement_shift": 0.1)", 100000},
    };
    for (const auto& [mesh, type, params, rays] : cases) {
        SCOPED_TRACE(type + params);
        DisplacedScene scene(mesh, type, params, near);
        // The value depends on the filter width, so two faces that read a shared edge with
        // different widths would get different heights there and come apart.
        scene.texture.formula = [](const Spot& at) { return waves(at) * (1 / (1 + at.filterWidth)); };
        scene.begin();
        std::mt19937 random(1);
        std::normal_distribution<float> any;
        EXPECT_EQ(countMisses(scene, rays / fewerRays,
                              [&](int i) {
                                  Vector along(any(random), any(random), any(random));
                                  // For every second ray, one component becomes -1, -0.5, 0, 0.5
                                  // or 1 times the next. At i = 9, x is set equal to y, which
                                  // points at the cube's edges or at a diagonal of a face.
                                  if (i % 2) along[i % 3] = along[(i + 1) % 3] * float(i % 5 - 2) / 2;
                                  // Starts at the centre of the cube, which the node has moved to
                                  // z = 7, so each ray has to hit something.
                                  return std::pair(TracePoint(0, 0, 7), along);
                              }),
                  0);
        scene.end();

        // No ray could prove this: each edge of each triangle has a twin, to the bit.
        scene.find<StaticGeomSourceInterface>("shape")->forceStaticInsertion();
        scene.begin();
        using Point = std::array<float, 3>;
        // In a closed surface whose faces all turn the same way, the edge from a to b in one
        // triangle is the edge from b to a in its neighbour. Sorted, the two lists must then be
        // equal, including how often each edge occurs.
        std::vector<std::pair<Point, Point>> forward, backward;
        for (int i = 0; i < scene.sequence.rayServer->getNumStaticTriangles(); i++) {
            std::array<Point, 3> corners;
            // Fills all three corners at once; the nested arrays lie in memory as nine floats in a
            // row.
            scene.sequence.rayServer->getStaticTriangle(i, corners[0].data());
            for (Point& corner : corners)
                for (float& x : corner)
                    x = std::abs(x) < 1e-12f ? 0 : x; // around 0 floats are finer than doubles round
            for (int k = 0; k < 3; k++) {
                forward.emplace_back(corners[k], corners[nextCorner(k)]);
                backward.emplace_back(corners[nextCorner(k)], corners[k]);
            }
        }
        std::ranges::sort(forward);
        std::ranges::sort(backward);
        // Two empty lists would be equal too.
        EXPECT_GT(forward.size(), 1000u);
        EXPECT_TRUE(forward == backward);
    }
}

TEST(Displacement, ThreadsFindTheSameUnderAnyMemoryLimit) {
    constexpr int threads = 8, rays = 120;
    for (const Kind& kind : kinds) {
        SCOPED_TRACE(kind.name);
        // Sends a fixed set of rays from eight threads and returns what they saw, with the memory
        // in use at the end. A ray depends on its index alone, so two runs can be compared entry
        // by entry.
        const auto look = [&](int64_t limit) {
            DisplacedScene scene(sheet(), kind.type, kind.params + R"("displacement_amount": 0.2)");
            scene.threads = threads;
            scene.begin();
            // Comes after begin, when the scene's resource manager is set up for the run.
            scene.sequence.resourceManager->setMemLimit(limit);
            // Has its full size before the threads start. Each thread writes to its own 120
            // entries, so no lock is needed.
            std::vector<std::array<float, 2>> seen(threads * rays);
            std::vector<std::jthread> workers;
            for (int thread = 0; thread < threads; thread++)
                workers.emplace_back([&, thread] {
                    for (int i = thread * rays; i < (thread + 1) * rays; i++) {
                        // Each thread takes contexts from its own thread data and gives them back
                        // after the ray.
                        KeloContext* ctx = scene.renderer.getThreadData(thread)->newContext();
                        const ContextRay ray{{std::sin(i * 0.011), std::cos(i * 0.037), 5}, {0.02f, 0, -1}};
                        ctx->setRay(0, 0, ray, spawnCamera, 0, 0, unlimited, nullptr, Color::white());
                        EXPECT_TRUE(scene.renderer.findIntersection(*ctx));
                        seen[i] = {float(ctx->hitDistance), ctx->surfaceNormal.x};
                        ctx->release();
                    }
                });
            // Destroying the jthreads joins them. This has to happen before seen and the memory
            // usage are read, and before the scene goes away.
            workers.clear();
            return std::pair(seen, scene.sequence.resourceManager->getMemUsage());
        };
        const auto [expected, whole] = look(0);
        // A quarter of what the first run needed forces resources to be dropped and built again.
        // The results have to be equal and not merely close.
        const auto [found, kept] = look(whole / 4);
        EXPECT_EQ(found, expected);
        if (&kind != &kinds[2]) { // its one resource is always in use
            EXPECT_LT(kept, whole / 2);
        }
    }
}

TEST(Displacement, TellsWhatItLacksAndGoesOn) {
    TestMesh bare = plane(), damaged = cube();
    bare.uvs.clear();
    damaged.uvs.clear();
    damaged.mesh.vertices().emplace_back(3, 3, 0);
    // Puts the bad faces in front of the good ones: one counts as a duplicate, one uses a corner
    // twice and has no area, and one has an index of 99, beyond the vertices.
    damaged.mesh.faces.insert(damaged.mesh.faces.begin(),
                              {{{2, 1, 0}}, {{0, 0, 1}}, {{0, 1, 99}}, {{0, 1, 8}}});
    const std::string missing =
        "map_channel with index 1 for vector/2d displacement, specified in plug-in \"shape\" not "
        "present in underlying mesh \"base\" !";
    const std::string lifted = textured + R"("map_channel": 1, "displacement_shift": 1, )";
    const struct {
        TestMesh mesh;
        const char* type;
        std::string params;
        std::vector<std::string> messages;
        // The allowed range for the height at one place. Where both are 1, the texture's part must
        // be turned off while the shift of 1 remains.
        float lowest, highest;
    } cases[] = {
        {plane(),
         displaced,
         lifted + R"("displace_2d": 1)",
         {missing, "Using map channel with index 0 instead !"},
         1.1f,
         2},
        {bare,
         displaced,
         lifted + R"("vector_displacement": 1)",
         {missing, "Turning off displacement for shape !"},
         1,
         1},
        {bare,
         smoothed,
         lifted + R"("vector_displacement": 1)",
         {missing, "Turning off displacement for shape !"},
         1,
         1},
        {plane(), displaced, textured + R"("displace_2d": 1, "resolution": -5)", {}, 0.75f, 0.75f},
        {damaged,
         displaced,
         R"("displacement_shift": 1, "keep_continuity": 1)",
         {"Face vertex index out of range"},
         1.3f,
         2},
        {damaged,
         smoothed,
         R"("edge_length": 0.3)",
         {"Some faces of shape were removed because they were duplicates of other faces.",
          "Some faces of shape were removed because they had zero area."},
         0.5f,
         1},
        {plane(1e4f),
         displaced,
         textured + R"("edge_length": 0, "max_subdivs": 10000, "static_displacement": 1)",
         {"shape has too many triangles for static geometry"},
         0.75f,
         0.76f},
    };
    for (const auto& [mesh, type, params, messages, lowest, highest] : cases) {
        SCOPED_TRACE(type + params);
        DisplacedScene scene(mesh, type, params);
        scene.begin();
        EXPECT_THAT(scene.heightAt(0.3f, 0.2f),
                    testing::AllOf(testing::Ge(lowest - 1e-6f), testing::Le(highest + 1e-6f)));
        // Exactly once: a message that is repeated for each face or thread fails as well.
        for (const std::string& message : messages) EXPECT_EQ(scene.count(message), 1) << message;
    }
    // The mesh names itself as its own underlying mesh. The lookup has to end without a mesh
    // instead of going round in circles, and rendering then shows nothing and reports it once.
    for (const std::string type : {smoothed, displaced}) {
        DisplacedScene scene(R"({"type": ")" + type +
                             R"(", "name": "shape", "params": {"mesh": {"plugin": "shape"}}}, )" +
                             node("shape", standing));
        EXPECT_FALSE(scene.find<MeshInfoInterface>("shape"));
        scene.begin();
        EXPECT_FALSE(scene.under(0, 0));
        EXPECT_EQ(scene.count("shape has no underlying mesh !"), 1);
    }
}

// A material that brings its own displacement. The test writes to settings directly, and
// getDisplacementSettings hands out a copy of what they are at that moment.
struct DisplacingMaterial : WithInterfaces<FormulaMaterial, OrlDisplacementProviderInterface> {
    using WithInterfaces::WithInterfaces;
    int hasDisplacement() override { return 1; }
    void getDisplacementSettings(OrlDisplacementSettings* out) override { *out = settings; }
    OrlDisplacementSettings settings;
};

TEST(Displacement, ComesFromANodesMaterial) {
    static PluginType<DisplacingMaterial> type("DisplacingMaterial", 9011, {});
    // There is no displaced mesh plugin in this scene: the displacement has to reach the plain
    // mesh through the node's material.
    DisplacedScene scene(plane().asPlugin() + R"(, {"type": "DisplacingMaterial", "name": "stone"},
        {"type": "OrlithNode", "name": "node", "params": {"geometry": {"plugin": "base"}, "material": {"plugin": "stone"}}},
        {"type": "SettingsDefaultDisplacement", "name": "globals", "params": {"amount": 3, "edgeLength": 1}})",
                         &type);
    OrlDisplacementSettings& settings =
        static_cast<DisplacingMaterial*>(scene.find<MaterialInterface>("stone"))->settings;
    // The values go by position, so their order has to match the fields of the struct. The two
    // numbers that matter for the height are the amount of 0.5 and the shift of 0.25.
    settings = {&scene.texture, nullptr, 0.5f, 0.25f, -1e30f, 0.01f, false, false, true, 256, &scene.texture};
    for (int globals = 0; globals < 2; globals++) {
        // Changed between end and begin, so the second round also shows that the settings are read
        // anew.
        settings.useGlobals = globals;
        scene.begin();
        // The material's own result is 0.75 * 0.5 + 0.25 = 0.625. With the globals, their amount
        // of 3 scales all of it, the shift included, to 1.875.
        EXPECT_NEAR(scene.heightAt(0.125f, 0.25f), (globals ? 3 : 1) * (0.75f * 0.5f + 0.25f), 1e-3);
        scene.end();
    }
}

} // namespace
} // namespace KUtils
