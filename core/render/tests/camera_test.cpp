/*
 * Checks the camera's rays against directions, origins and distances worked out by hand, on an
 * image of 200 x 100 pixels. A test first sets the hooks setup and setupFrame, then calls begin(),
 * which starts the sequence and its frame and returns the camera to query. Tests that try several
 * settings end the frame and then the sequence before they begin again.
 */
#include "core/render/tests/test_render.h"

#include <kelo/tracing.h>

#include <numbers>

using namespace KUtils;

namespace {

constexpr double pi = std::numbers::pi;

// A frame whose camera looks along -Z from the origin; 200 x 100 pixels.
struct CameraTest : testing::Test {
    CameraTest() {
        render.width = 200;
        render.height = 100;
        // The hooks go through this object, so a test can replace setup and setupFrame after the
        // fixture is built.
        render.setup = [this](KeloSequenceData& s) { setup(s); };
        render.setupFrame = [this](KeloFrameData& f) { setupFrame(f); };
    }
    // Runs even after a test that has ended its last frame itself, so endFrame() must bear a
    // second call.
    ~CameraTest() { render.renderer.endFrame(); }
    // EXPECT rather than ASSERT, because ASSERT can only be used in functions that return void.
    KeloCamera& begin() {
        EXPECT_TRUE(render.renderer.beginSequence(&render.sequence));
        EXPECT_TRUE(render.renderer.beginFrame(&frame));
        return *render.sequence.keloCamera;
    }

    // Declared before render and so destroyed after it: the renderer never outlives the frame it
    // was given.
    KeloFrameData frame;
    TestRender render;
    std::function<void(KeloSequenceData&)> setup = [](KeloSequenceData&) {};
    std::function<void(KeloFrameData&)> setupFrame = [](KeloFrameData&) {};
};

TEST_F(CameraTest, EveryTypeLooksItsWay) {
    // As the x of a direction, marks a place in the image that has no ray.
    constexpr double none = 9;
    // Type 0 with fov pi / 2 has a half width of 1 over 100 pixels, so the corner at 200, 0 gives
    // x = 1 and y = 50 / 100. Type 4 is a cross of three columns and four rows, each 25 pixels
    // high: x = 1 lies 1 / 66.7 into the left face, which gives z = 1 - 2 / 66.7 = 0.97, and 10,
    // 10 lies beside the cross.
    struct Case {
        int type;
        double fov, x, y;
        TracePoint dir; // before it is made a unit vector
    } cases[] = {
        {0, pi / 2, 100, 50, {0, 0, -1}},    {0, pi / 2, 200, 0, {1, 0.5, -1}},
        {8, pi / 2, 0, 100, {-1, -0.5, -1}}, {1, 2 * pi, 150, 50, {1, 0, 0}}, // a quarter to the right
        {1, 2 * pi, 100, 0, {0, 1, 0}},                                       // straight up
        {1, 2 * pi, 0, 50, {0, 0, 1}},       {2, pi, 200, 0, {1, pi / 4, 0}},
        {3, pi, 200, 0, {1, 0, 0}},          {4, 1, 100, 37.5, {0, 0, -1}}, // the middle of the cross
        {4, 1, 100, 12.5, {0, 1, 0}},        {4, 1, 1, 37.5, {-1, 0, 0.97}},
        {4, 1, 100, 87.5, {0, 0, 1}},        {4, 1, 10, 10, {none, 0, 0}},
        {5, pi / 2, 100, 50, {0, 0, -1}},    {6, pi, 200, 50, {1, 0, 0}},
        {6, pi, 100, 0, {0, 1, -1}},         {7, pi / 2, 200, 0, {0, 0, -1}},
    };
    for (const Case& c : cases) {
        setup = [&](KeloSequenceData& s) { s.camera.type = c.type; };
        setupFrame = [&](KeloFrameData& f) { f.fov = float(c.fov); };
        RayQuery ray;
        const bool found = begin().getRay(ray, c.x, c.y, 0, 0, 0);
        EXPECT_EQ(found, c.dir.x != none) << "type " << c.type << " at " << c.x << ", " << c.y;
        // Without a ray there is no direction to compare, so the loop is skipped.
        for (int i = 0; found && i < 3; i++)
            EXPECT_NEAR(ray.direction[i], c.dir[i] / c.dir.length(), 1e-5)
                << "type " << c.type << " at " << c.x << ", " << c.y;
        render.renderer.endFrame();
        render.renderer.endSequence();
    }
}

// At fov pi the half width of a flat image, tan(pi / 2), has no usable value. Types 0, 5 and 8
// must report this, while 1 and 6 must stay silent.
TEST_F(CameraTest, SomeTypesCannotSeeHalfASphere) {
    for (const auto& [type, isTold] : {std::pair(0, true), {1, false}, {5, true}, {6, false}, {8, true}}) {
        setup = [&](KeloSequenceData& s) { s.camera.type = type; };
        setupFrame = [](KeloFrameData& f) { f.fov = float(pi); };
        // Otherwise the message about type 0 would still be found when type 1 is tried.
        render.progress.text.clear();
        begin();
        EXPECT_EQ(render.progress.text.find("field of view") != std::string::npos, isTold) << type;
        render.renderer.endFrame();
        render.renderer.endSequence();
    }
}

TEST_F(CameraTest, PlacementLensAndClippingShapeTheRay) {
    setup = [](KeloSequenceData& s) { s.cameraDof.on = 1; };
    setupFrame = [](KeloFrameData& f) {
        f.fov = float(pi / 2);
        // Turned by a quarter about the view.
        f.camToWorld = {{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}}, {10, 20, 30}};
        // The lens has radius 2, and its rays must meet 8 units before the camera.
        f.focal_dist = 8;
        f.aperture = 2;
        // A quarter turn of the lens, which is added to the angle that the lens sample chooses.
        f.rotation = float(pi / 2);
        f.clippingPlanes = 1;
        f.clipNear = 1;
        f.clipFar = 100;
    };
    KeloCamera& camera = begin();
    RayQuery centre, rim;
    // The right edge lies 45 degrees off the view, so the camera's direction is (1, 0, -1) /
    // sqrt(2), and the turned camera makes it (0, 1, -1) / sqrt(2).
    ASSERT_TRUE(camera.getRay(centre, 200, 50, 0, 0, 0.25));
    EXPECT_NEAR(centre.direction[1], std::sqrt(0.5), 1e-6); // right is up in the world
    EXPECT_NEAR(centre.direction[2], -std::sqrt(0.5), 1e-6);
    // The clipping planes lie across the view, so at 45 degrees a ray runs sqrt(2) times as far to
    // reach them.
    EXPECT_NEAR(centre.minDistance, std::sqrt(2), 1e-5);
    EXPECT_NEAR(centre.maxDistance, 100 * std::sqrt(2), 1e-3);
    EXPECT_EQ(centre.time, 0.25f);
    ASSERT_TRUE(camera.getRay(rim, 200, 50, 1, 0.75f, 0)); // with the turn a whole round
    // The sample is on the rim at three quarters of a turn, and the rotation completes the round.
    // The offset of 2 along the camera's X is then up in the world: 20 + 2 = 22.
    EXPECT_NEAR(rim.origin[1], 22, 1e-6);
    for (int i = 0; i < 3; i++) { // both meet in the plane of focus, 8 before the camera
        const double a = centre.origin[i] - centre.direction[i] * 8 / centre.direction[2];
        const double b = rim.origin[i] - rim.direction[i] * 8 / rim.direction[2];
        EXPECT_NEAR(a, b, 1e-5);
    }

    const double x[] = {200, 100}, y[] = {50, 50};
    const float u[] = {1, 0}, v[] = {0.75f, 0};
    auto packet = std::make_unique<RayPacket>();
    // The first ray repeats rim and must match it exactly. The second goes through the middle of
    // image and lens, where the step per pixel is easy to state. The first index is the axis, the
    // second the ray.
    ASSERT_EQ(camera.getRays(*packet, x, y, u, v, 1, 2), 2);
    EXPECT_EQ(packet->direction[1][0], rim.direction[1]);
    EXPECT_NEAR(packet->dDdx[1][1], 0.01, 1e-4); // a pixel is a hundredth of the half width
}

TEST_F(CameraTest, PixelsOfAPanoramaAreAlikeInAllDirections) {
    setup = [](KeloSequenceData& s) { s.camera.type = 1; };
    setupFrame = [](KeloFrameData& f) { f.fov = float(2 * pi); };
    begin();
    for (double x = 0; x < 199; x += 7) {
        KeloContext ray;
        ASSERT_TRUE(setCameraRay(ray, render.renderer, {x, 50}));
        // A whole turn over 200 pixels is 2 * pi / 200, about 0.0314, per pixel. A flat image
        // would have smaller steps towards its edges.
        EXPECT_NEAR(ray.dDdx.length(), 2 * pi / 200, 1e-4) << x;
    }
}

// The mean squared distance tells whether samples crowd at the middle or the rim. An even disc of
// radius 1 gives 1/2. A regular polygon with its corners on that circle gives (2 + cos(2 * pi /
// sides)) / 6, which is 1/4 for a triangle and 1/3 for a square.
TEST_F(CameraTest, ALensOfAnyShapeGathersLightEvenly) {
    for (const int sides : {0, 3, 4, 6}) {
        setup = [&](KeloSequenceData& s) {
            s.cameraDof.on = 1;
            s.cameraDof.sides_on = sides > 0;
            s.cameraDof.sides_num = sides;
        };
        setupFrame = [](KeloFrameData& f) { f.aperture = f.focal_dist = 1; };
        KeloCamera& camera = begin();
        constexpr int steps = 120;
        double square = 0; // of the distance to the middle, on average
        for (int i = 0; i < steps * steps; i++) {
            RayQuery ray;
            // Lens samples are the middles of a 120 x 120 grid: the quotient of i is the row, the
            // remainder the column. The camera sits at the origin, so the ray's origin is the
            // place on the lens.
            camera.getRay(ray, 100, 50, (i / steps + 0.5) / steps, (i % steps + 0.5) / steps, 0);
            square += (std::pow(ray.origin[0], 2) + std::pow(ray.origin[1], 2)) / (steps * steps);
        }
        EXPECT_NEAR(square, sides ? (2 + std::cos(2 * pi / sides)) / 6 : 0.5, 1e-3) << sides;
        render.renderer.endFrame();
        render.renderer.endSequence();
    }
}

TEST_F(CameraTest, MovesWithItsShutter) {
    struct : KeloCameraSampler { // along X, one unit over the interval
        PluginBase* getPlugin() override { return nullptr; }
        double* transformPointToTime(double out[3], const double p[3], double x) override {
            out[0] = p[0] + x;
            out[1] = p[1];
            out[2] = p[2];
            return out;
        }
        float* transformDirToTime(float out[3], const float d[3], double) override {
            // copy_n returns the end of the output, three floats past the start that must be
            // returned.
            return std::copy_n(d, 3, out) - 3;
        }
        CameraRay& transformRayToTime(CameraRay& out, const CameraRay& ray, double x) override {
            out = ray;
            out.origin[0] += x;
            return out;
        }
        double* transformPointFromTime(double out[3], const double*, double) override { return out; }
        float* transformDirFromTime(float out[3], const float*, double) override { return out; }
        CameraRay& transformRayFromTime(CameraRay& out, const CameraRay&, double) override { return out; }
    } motion;
    setup = [&](KeloSequenceData& s) {
        s.cameraSampler = &motion;
        s.motionBlur.on = 1;
    };
    begin();
    // The frame's camera at both ends of the interval comes from the sampler, at 0 and at 1.
    EXPECT_EQ(frame.camStart.offs.x, 0);
    EXPECT_EQ(frame.camEnd.offs.x, 1);
    KeloContext* ctx = render.renderer.getThreadData(0)->newContext();
    // The switch is changed without a new frame, so traceCamera() has to read it at each call.
    // Halfway through the interval the origin has moved by 0.5, and with the switch off it stays
    // at 0.
    for (int on : {1, 0}) {
        queryInterface<SequenceDataCameraMotionBlur>(&render.sequence)->camera_motion_blur = on;
        motion.traceCamera(*ctx, 100, 50, 0.5);
        EXPECT_EQ(ctx->rayOrigin.x, on * 0.5);
    }
    ctx->release();
}

} // namespace
