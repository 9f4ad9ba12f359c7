/*
 * Checks what a RenderView writes into the frame, how its camera sampler moves points and rays
 * while the shutter is open, and whether a CameraDefault agrees with the frame's projection. A
 * test sets its times, calls load with JSON parameters and then begin, which starts the sequence
 * and the frame. Results are read from the frame, from sequence.cameraSampler or from a rendered
 * image. The sampler takes time as a fraction of the shutter interval, 0 at frameStart and 1 at
 * frameEnd, and measures motion against the frame's own time.
 */
#include "plugins/common/tests/scene_render.h"

#include <kelo/camera.h>

using namespace KUtils;
using testing::ElementsAre;
using testing::FloatEq;
using testing::FloatNear;

namespace {

// A view that looks along -Z, with more parameters after the placement.
std::string view(const std::string& params) {
    // The parameters are pasted between the braces as they are, so they must be JSON members with
    // no comma at the end. An empty string gives an empty object.
    return R"({"type": "RenderView", "name": "/view", "params": {)" + params + "}}";
}
// std::to_string writes six decimals, so 0.5 becomes 0.500000 and anything below a millionth is
// lost.
std::string placedAt(double x, double y, double z) {
    return R"({"matrix": [1,0,0, 0,1,0, 0,0,1], "offset": [)" + std::to_string(x) + "," + std::to_string(y) +
           "," + std::to_string(z) + "]}";
}

// The hooks that load installs capture this and read setup, start and end only when they run, so a
// test may still change those after load, but before begin.
struct ViewTest : testing::Test {
    void load(const std::string& params) {
        // make_unique cannot deduce a type from bare braces, so the list is spelled out.
        render = std::make_unique<SceneRender>(std::initializer_list{"RenderView"}, view(params));
        render->setup = [this](KeloSequenceData& s) {
            s.motionBlur.on = 1;
            s.imageSampler.fixed_subdivs = 16;
            queryInterface<SequenceDataOutputOptions>(&s)->framesPerSecond = 1;
            // Runs last, so that a test can overwrite the values above, as SurvivesEmptyTables
            // does with the rate.
            setup(s);
        };
        render->setupFrame = [this](KeloFrameData& f) {
            f.frameStart = start;
            f.frameEnd = end;
        };
    }
    // The set-up of a frame, which stays until the end of the test.
    KeloFrameData& begin() {
        frame.t = time;
        // EXPECT and not ASSERT, which needs a function that returns void. The test goes on after
        // a failure here.
        EXPECT_TRUE(render->renderer.beginSequence(&render->sequence));
        EXPECT_TRUE(render->renderer.beginFrame(&frame));
        return frame;
    }

    // Declared before render and therefore destroyed after it, which matters to tests that leave
    // the frame open.
    KeloFrameData frame;
    std::unique_ptr<SceneRender> render;
    std::function<void(KeloSequenceData&)> setup = [](KeloSequenceData&) {};
    double time = 0, start = 0, end = 1;
};

// In the fourth case the width turns into a focal distance: at a field of view of pi / 2, 2 * 3 *
// tan(pi / 4) = 6. The last case expects a focus of 0 and not 1, since a view that stays out does
// not write its default distance either.
TEST_F(ViewTest, WritesWhatTheSceneGives) {
    struct Case {
        const char* params;
        float fov, focus, aperture, rotation, zoom;
        int orthographic;
    } cases[] = {
        {"", pi / 4, 1, 0.2f, 0, 1, 0}, // the frame's own field of view and aperture stay
        {R"("fov": 1, "focalDistance": 7, "aperture": 3, "lens_rotation": 0.5, "zoom": 2)", 1, 7, 3, 0.5f, 2,
         0},
        {R"("fov": 1, "orthographic": true)", 1, 1, 0.2f, 0, 1, 1},
        {R"("fov": 1, "orthographic": true, "orthographicWidth": 6)", pi / 2, 3, 0.2f, 0, 1, 1},
        {R"("fov": 1, "dont_affect_settings": true)", pi / 4, 0, 0.2f, 0, 1, 0},
    };
    for (const Case& c : cases) {
        load(c.params);
        // One frame serves all cases, so the test counts on begin to undo the case before: the
        // third expects an aperture of 0.2 after the second wrote 3.
        const KeloFrameData& f = begin();
        EXPECT_THAT((std::vector{f.fov, f.focal_dist, f.aperture, f.rotation, f.zoomFractor}),
                    ElementsAre(FloatEq(c.fov), c.focus, c.aperture, c.rotation, c.zoom))
            << c.params;
        EXPECT_EQ(f.projType, c.orthographic) << c.params;
        EXPECT_EQ(f.infiniteProj, c.orthographic) << c.params;
        render->renderer.endSequence();
        EXPECT_EQ(render->sequence.cameraSampler, nullptr);
    }
}

// The frame named other never goes through beginFrame, so its placement comes from the projection
// interface alone. worldToCam has to be the inverse of camToWorld, hence the negated offset. The
// aperture of 2 arrives as 50.8, which is 2 * 25.4, while the focal length of 35 stays as it is.
TEST_F(ViewTest, OtherPluginsProjectThroughAViewThatStaysOut) {
    load(R"("dont_affect_settings": true, "use_scene_offset": false, "mayaApperture": 2,
                              "mayaFocalLength": 35, "transform": )" +
         placedAt(1, 2, 3));
    begin();
    auto* projection = queryInterface<KeloSetupForProjectionInterface>(render->find("/view"));
    ASSERT_TRUE(projection);
    KeloFrameData other;
    projection->setupFrame(&other);
    EXPECT_EQ(other.camToWorld.offs, TracePoint(1, 2, 3));
    EXPECT_EQ(other.worldToCam.offs, TracePoint(-1, -2, -3));
    EXPECT_EQ(queryInterface<FrameDataPhysicalCamera>(&other)->filmWidth, 50.8f);
    EXPECT_EQ(queryInterface<FrameDataPhysicalCamera>(&other)->focalLength, 35);
}

// The camera goes ten units a second along X, for two seconds.
TEST_F(ViewTest, MovesPointsWithTheCamera) {
    time = 0.5;
    start = 0.25;
    end = 0.75;
    // The scene offset must not show in the results, so both settings share one set of expected
    // numbers.
    for (const char* offset : {"true", "false"}) {
        load(R"("use_scene_offset": )" + std::string(offset) + R"(, "transform": {"keys": [[0, )" +
             placedAt(0, 0, 9) + "], [2, " + placedAt(20, 0, 9) + "]]}");
        begin();
        KeloCameraSampler* sampler = render->sequence.cameraSampler;
        ASSERT_TRUE(sampler);
        const double p[3] = {1, 2, 3};
        // The shift is the camera's place at x less its place at the frame's time, which is 5. For
        // x = -0.25 the time is 0.25 - 0.25 * 0.5 = 0.125, the camera is at 1.25, and the shift is
        // -3.75. Beyond the keys the camera is held: x = -9 gives 0 - 5, and x = 9 gives 20 - 5.
        struct {
            double x, shift;
        } cases[] = {{0, -2.5}, {0.5, 0}, {1, 2.5}, {-0.25, -3.75},
                     {2.5, 10}, {-9, -5}, {9, 15}}; // the last: held
        for (const auto& c : cases) {
            double moved[3], back[3];
            sampler->transformPointToTime(moved, p, c.x);
            EXPECT_THAT(moved, ElementsAre(testing::DoubleNear(1 + c.shift, 1e-5), 2, 3))
                << offset << " " << c.x;
            sampler->transformPointFromTime(back, moved, c.x);
            EXPECT_THAT(back, ElementsAre(testing::DoubleNear(1, 1e-5), 2, 3)) << offset << " " << c.x;
        }
        auto* poses = queryInterface<RTCamDataInterface>(sampler->getPlugin());
        // One pose for each end of the shutter. The second is at time 0.75, hence 7.5 along X,
        // whether or not there is a scene offset.
        ASSERT_EQ(poses->getNumTransforms(), 2);
        Transform last;
        poses->getTransform(1, last);
        EXPECT_EQ(last.offs, Vector(7.5f, 0, 9));
        render->renderer.endFrame(); // no poses are left
        double same[3];
        // The sampler returns its output pointer, which serves as the start of the range. Without
        // poses the point comes back unshifted, where it moved by 2.5 before.
        EXPECT_THAT((std::vector(sampler->transformPointToTime(same, p, 1), same + 3)), ElementsAre(1, 2, 3));
        render->renderer.endSequence();
    }
}

// Many films tell their start alone. Objects are asked for their places at nine moments, and so is the
// camera, unless it has a number of its own.
TEST_F(ViewTest, MovesLateInAFilmAsFinelyAsObjects) {
    setup = [](KeloSequenceData& s) {
        s.animStart = 12;
        s.motionBlur.geom_samples = 9;
    };
    time = start = 12;
    end = 13;
    for (const auto& [params, count] : {std::pair("", 9), {R"("frame_samples": 3, )", 3}}) {
        // The text in params ends with a comma because the transform follows it. The brackets make
        // a std::string first, as two character pointers cannot be added.
        load(params +
             (R"("transform": {"keys": [[12, )" + placedAt(0, 0, 9) + "], [13, " + placedAt(8, 0, 9)) +
             "]]}");
        begin();
        const double p[3] = {1, 2, 3};
        double moved[3];
        render->sequence.cameraSampler->transformPointToTime(moved, p, 0.5);
        // Halfway through the shutter the time is 12.5 and the camera is at 4, so 1 becomes 5.
        EXPECT_THAT(moved, ElementsAre(testing::DoubleNear(5, 1e-5), 2, 3)) << count;
        auto* poses = queryInterface<RTCamDataInterface>(render->sequence.cameraSampler->getPlugin());
        EXPECT_EQ(poses->getNumTransforms(), count);
    }
}

// The camera is then where it stands at the frame's own time, like objects with one sample.
TEST_F(ViewTest, StandsStillWithASingleSample) {
    time = 0.5;
    // The shutter opens after the frame's time on purpose: a pose taken at 0.75 would be 2.5 units
    // away from the one at 0.5.
    start = 0.75;
    load(R"("frame_samples": 1, "transform": {"keys": [[0, )" + placedAt(0, 0, 9) + "], [2, " +
         placedAt(20, 0, 9) + "]]}");
    begin();
    const double p[3] = {1, 2, 3};
    for (double x : {0.0, 0.5, 1.0}) {
        double moved[3];
        render->sequence.cameraSampler->transformPointToTime(moved, p, x);
        EXPECT_THAT(moved, ElementsAre(1, 2, 3)) << x;
    }
}

TEST_F(ViewTest, TurnsDirectionsWithTheCamera) {
    load(R"("transform": {"keys": [[0, )" + placedAt(0, 0, 0) +
         R"(], [1, {"matrix": [0,0,-1, 0,1,0, 1,0,0], "offset": [0,0,0]}]]})");
    begin();
    const CameraRay ahead{{0, 0, 0}, {0, 0, -1}};
    CameraRay turned;
    render->sequence.cameraSampler->transformRayToTime(turned, ahead, 1);
    EXPECT_THAT(turned.direction, ElementsAre(FloatNear(-1, 1e-6), 0, FloatNear(0, 1e-6)));
    // Halfway, the two end directions are averaged: (0, 0, -1) and (-1, 0, 0) give (-0.5, 0,
    // -0.5), which is shorter than 1. On the arc both parts would be about -0.707.
    render->sequence.cameraSampler->transformRayToTime(turned, ahead, 0.5); // on the chord, not on the arc
    EXPECT_THAT(turned.direction, ElementsAre(FloatNear(-0.5, 1e-6), 0, FloatNear(-0.5, 1e-6)));
    render->sequence.cameraSampler->transformRayFromTime(turned, {{0, 0, 0}, {-1, 0, 0}}, 1);
    EXPECT_THAT(turned.direction, ElementsAre(FloatNear(0, 1e-6), 0, FloatNear(-1, 1e-6)));
}

// Without a rate, or with no samples asked for, there is a picture all the same.
TEST_F(ViewTest, SurvivesEmptyTables) {
    for (float rate : {0.0f, 1.0f}) {
        setup = [=](KeloSequenceData& s) {
            queryInterface<SequenceDataOutputOptions>(&s)->framesPerSecond = rate;
        };
        load(R"("frame_samples": -1, "transform": )" + placedAt(5, 0, 0));
        begin();
        double p[3] = {1, 2, 3};
        // Input and output are the same array, so the sampler must cope with that, and an error in
        // one call would carry over into the next.
        for (double x : {-1.0, 0.0, 1.0, 2.0})
            EXPECT_THAT((std::vector(render->sequence.cameraSampler->transformPointToTime(p, p, x), p + 3)),
                        ElementsAre(1, 2, 3));
        render->renderer.endSequence();
    }
}

// The plane z = 0 is white to the right of x = 0. The camera stands above it, sees eight pixels of a quarter
// unit, and goes two pixels to the right while its shutter is open.
TEST_F(ViewTest, BlursTheEdgeThatPassesBy) {
    const std::string path = R"("fov": 1.5707963, "transform": {"keys": [[0, )" + placedAt(0, 0, 1) +
                             "], [1, " + placedAt(0.5, 0, 1) + "]]}";
    for (const char* offset : {"true", "false"}) {
        load(path + R"(, "use_scene_offset": )" + offset);
        render->renderer.light = [](KeloContext& ctx) {
            // Rays start relative to the scene offset, so it is added back before the ray is cut
            // with the plane z = 0.
            const TracePoint from = ctx.rayOrigin + ctx.renderer->getFrameData()->getSceneOffset();
            return Color(from.x - from.z * ctx.rayDir.x / ctx.rayDir.z > 0 ? 1.0f : 0.0f);
        };
        const std::vector<Color> image = render->renderColors();
        // Pixel 3 starts just left of the edge and is fully white after half the time: 0.5 * 0.5 +
        // 0.5 = 0.75. Pixel 2 only reaches the edge at half time, which leaves 0.5 * 0.5 = 0.25.
        const float shares[] = {0, 0, 0.25f, 0.75f, 1, 1, 1, 1};
        for (size_t i = 0; i < image.size(); i++)
            EXPECT_NEAR(image[i].r, shares[i % 8], 0.05) << offset << ": " << i % 8 << ", " << i / 8;
    }
}

TEST(CameraDefault, TakesTheTypeOfTheSettings) {
    SceneRender render({"RenderView"}, R"({"type": "CameraDefault", "params": {"orthographic": true}})");
    render.setup = [](KeloSequenceData& s) { s.camera.type = 0; };
    ASSERT_TRUE(render.renderer.beginSequence(&render.sequence));
    KeloFrameData frame;
    ASSERT_TRUE(render.renderer.beginFrame(&frame));
    RayQuery ray;
    ASSERT_TRUE(render.sequence.keloCamera->getRay(ray, 0, 0, 0, 0, 0));
    // Rays of an orthographic camera are parallel, so a point with the origin's x and y and a z of
    // -50 lies on this ray and must project back to pixel 0, 0.
    EXPECT_THAT(ray.direction, ElementsAre(0, 0, -1));
    // Whoever measures in pixels asks the frame: it has to see the scene as the camera does.
    const double far[] = {ray.origin[0], ray.origin[1], -50};
    double x, y;
    frame.focal_dist = 1;
    ASSERT_TRUE(frame.project(far, x, y));
    EXPECT_NEAR(x, 0, 1e-3);
    EXPECT_NEAR(y, 0, 1e-3);
    render.renderer.endSequence();
    EXPECT_EQ(render.sequence.keloCamera, nullptr);
}

} // namespace
