// The camera of a scene: where it stands, what it sees, and how it moves while its shutter is open.

#include "plugins/common/installed.h"
#include "plugins/common/projection.h"
#include "sdk/plugin/with_interfaces.h"

#include <kelo/camera.h>
#include <kelo/library.h>
#include <kelo/material.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/setup.h>

#include <memory>
#include <mutex>
#include <numbers>

namespace KUtils {

namespace {

// Holds both directions together, so that the inverse is computed once for each pose and not for
// each ray.
struct CameraPose {
    CameraPose() = default;
    explicit CameraPose(const TraceTransform& placement) : toWorld(placement), toCamera(inverse(placement)) {}
    TraceTransform toWorld, toCamera;
};

// The camera at a moment between two neighbouring poses.
struct CameraMoment {
    // References into framePoses or a CameraPath: the moment must not outlive them, nor a change
    // to framePoses.
    const CameraPose &a, &b;
    double fraction;

    // Carries the point through both poses and blends the two results, not the matrices, so
    // between poses it moves on a straight line. Results (0,0,0) and (4,0,0) with fraction 0.25
    // give (1,0,0). `way` chooses the direction, to the world or to the camera.
    TracePoint transform(TraceTransform CameraPose::*way, const TracePoint& p) const {
        const TracePoint from = a.*way * p;
        return from + (b.*way * p - from) * fraction;
    }
    // Directions take the matrix without the offset. The blend isn't brought back to unit length.
    Vector transform(TraceTransform CameraPose::*way, const Vector& dir) const {
        const Vector from = (a.*way).m * dir;
        return from + ((b.*way).m * dir - from) * float(fraction);
    }
};

// The camera's poses over the whole animation, each computed when a ray first asks for it.
class CameraPath {
public:
    // Needs end > start and at least one interval, as both are divided by. There is one pose more
    // than intervals, for the two ends.
    CameraPath(KeloPluginParameter& transform, double start, double end, int intervals)
        : transform(transform),
          start(start),
          end(end),
          intervals(intervals),
          poses(std::make_unique<LazyPose[]>(size_t(intervals) + 1)) {}

    // The place of a time among the poses, with a fraction: from 0 to 2 in 48 intervals, time 0.5
    // is at 12. Times outside the path give places outside it, which findMoment limits.
    double findPosition(double time) const { return (time - start) * intervals / (end - start); }
    int getLast() const { return intervals; }
    const CameraPose& operator[](int i) {
        // Render threads may ask for the same pose at once: one computes it while the others wait,
        // and later calls find it ready.
        std::call_once(poses[i].made, [&] {
            const double time = start + (end - start) * i / intervals;
            poses[i].pose = CameraPose(TraceTransform(transform.getTransform(0, time).toTransform()));
        });
        return poses[i].pose;
    }

private:
    // A once_flag can be neither copied nor moved, so the poses lie in a plain array of fixed size
    // and not in a vector that grows.
    struct LazyPose {
        std::once_flag made;
        CameraPose pose;
    };
    // Belongs to the plug-in's parameter list. renderEnd drops the path, so the reference isn't
    // kept past the render.
    KeloPluginParameter& transform;
    double start, end;
    int intervals;
    std::unique_ptr<LazyPose[]> poses;
};

// Finds the two poses around a position: 2.25 gives poses 2 and 3 with fraction 0.25. Outside 0 to
// `last` both become the same end pose, so the fraction has no effect and the camera rests there.
template<class Poses> CameraMoment findMoment(Poses& poses, double position, int last) {
    const double before = std::floor(position);
    // Limits the number while it is still a double, as a far-off position wouldn't fit an int. The
    // return type must stay a reference: with a copy, the CameraMoment would refer to a pose that
    // is gone.
    auto pose = [&](double i) -> const CameraPose& { return poses[int(std::clamp(i, 0.0, double(last)))]; };
    return {pose(before), pose(before + 1), position - before};
}

} // namespace

// The camera plug-in, which is also the render's camera sampler. The calls that carry rays through
// time need what renderBegin, setupFrame and frameBegin leave behind: the renderer and the path,
// the frame data, and the poses of the frame. If one of these is absent, they return their input.
class RenderView : public WithInterfaces<RenderViewBase, RTCamDataInterface>, public KeloCameraSampler {
public:
    explicit RenderView(KeloPluginDesc* desc) : WithInterfaces(desc) { addInterface(&projection, 0); }

    void describe(Parameters& table) {
        table.add("transform", transform, inWorld(),
                  "The placement of the camera, which looks along its -Z axis");
        table.add("fov", fov, float(std::numbers::pi / 4), "The angle that the width of the image shows",
                  "units=(radians)"_hint);
        table.add("focalDistance", focalDistance, 1, "The distance that is in focus, in scene units");
        table.add("aperture", aperture, 0.1f, "The radius of the lens opening, in scene units");
        table.add("lens_rotation", lensRotation, 0, "The rotation of the lens opening",
                  "units=(radians)"_hint);
        table.add("frame_samples", frameSamples, IntDefault(2, mostMotionSamples),
                  "At how many moments of the open shutter the camera tells where it is; unless it is given, "
                  "at least as often as objects do");
        table.add("clipping", clipping, false, "true to enable clipping planes");
        table.add("clipping_near", clippingNear, 0, "The near clipping plane");
        table.add("clipping_far", clippingFar, 1e18f, "The far clipping plane");
        table.add("zoom", zoom, 1, "Zoom factor");
        table.add("orthographic", orthographic, false, "true for a view without perspective");
        table.add("orthographicWidth", orthographicWidth, 1,
                  "The width of the view without perspective, in scene units; unless it is given, the view "
                  "is as wide as fov shows at focalDistance");
        table.add("dont_affect_settings", dontAffectSettings, false,
                  "This is here so we can suppress a RenderView node from affecting the main KeloRenderer "
                  "sequence and frame data.");
        table.add("use_scene_offset", useSceneOffset, true,
                  "If true, the scene will be internally translated relative to the render view");
        table.addUnbound<float>("mayaFocalLength", 1,
                                "The focal length that is written into image files, in millimeters");
        table.addUnbound<float>("mayaApperture", 1,
                                "The width of the film that is written into image files, in inches");
    }
    PluginBase* getPlugin() override { return this; }

    void setupSequence(KeloSequenceData* sequence) override {
        paramList.cacheParams(0, TracePoint());
        if (!dontAffectSettings) setUp(*sequence);
    }
    void setupFrame(KeloFrameData* data) override {
        paramList.cacheParams(data->t, TracePoint());
        if (!dontAffectSettings) setUp(*data);
    }
    // Doesn't look at dontAffectSettings, which is left to setupSequence, and reads the parameters
    // itself, so it can be called on its own.
    void setUp(KeloSequenceData& sequence) {
        paramList.cacheParams(0, TracePoint());
        sampler.put(sequence.cameraSampler, this);
    }
    // Like the one above, but reads the parameters at the frame's own time, so animated values are
    // those of this frame.
    void setUp(KeloFrameData& data) {
        paramList.cacheParams(data.t, TracePoint());
        fillFrameData(data);
    }

    // Prepares the path over the whole animation, for times outside a frame's motion interval. On
    // an early return path stays null, and the camera counts as still.
    void renderBegin(KeloRenderer* r) override {
        renderer = r;
        path = nullptr;
        KeloPluginParameter* placement = paramList.getParam("transform");
        if (!placement) return;
        const KeloSequenceData& sequence = *renderer->getSequenceData();
        auto* output = queryInterface<SequenceDataOutputOptions>(renderer->getSequenceData());
        if (!output) {
            if (sequence.progress)
                sequence.progress->WarningMsg("RenderView \"%s\": SequenceData does not support "
                                              "EXT_SDATA_OUTPUT_OPTIONS; camera motion blur will not be "
                                              "supported.\n",
                                              getName() ? getName() : "");
            return;
        }
        const double rate = output->framesPerSecond, start = sequence.animStart;
        // Goes one frame past the last, so that its motion is covered too. An animEnd before the
        // start counts as the start.
        const double end = 1 / rate + std::max(sequence.animEnd, start); // many scenes tell only the start
        // A rate of 0 makes `end` infinite and is refused here; written as a negation, the test
        // refuses NaN as well.
        if (!(rate > 0 && end > start)) return;
        // With start 0, animEnd 1 and a rate of 4, `end` is 1.25, which makes 5 frames; at 2
        // samples a frame that is 10 intervals and 11 poses.
        const double frames = std::floor((end - start) * rate), samples = std::max(frameSamples, 1);
        constexpr double most = 1 << 18; // longer animations get fewer poses a frame
        // The lower limit matters for a single frame, where rounding can bring the product just
        // under 1 and floor makes it 0.
        const double intervals = std::clamp(frames * samples, 1.0, most);
        if (sequence.progress) {
            sequence.progress->DetailMsg("[RenderView] startCameraTime=%f, endCameraTime=%f\n", start, end);
            // frames has no upper limit of its own, so it is cut before the cast to int.
            sequence.progress->DetailMsg("[RenderView] numCameraTMs=%i, numFrames=%i, frameSamples=%i\n",
                                         int(intervals), int(std::min(frames, 1e9)), int(samples));
        }
        // No pose is computed yet. The path keeps a reference to the parameter.
        path = std::make_unique<CameraPath>(*placement, start, end, int(intervals));
    }
    // Takes the view out of the sequence and forgets what belongs to this render, so that no
    // pointer to its renderer or frame data is used later.
    void renderEnd(KeloRenderer*) override {
        sampler.remove();
        path = nullptr;
        renderer = nullptr;
        frame = nullptr;
    }

    void frameBegin(KeloRenderer* r) override {
        RenderViewBase::frameBegin(r);
        framePoses.clear();
        KeloPluginParameter* placement = paramList.getParam("transform");
        if (!placement) return;
        const KeloFrameData& now = *r->getFrameData();
        // What moves with the camera stays sharp only if both are asked at the same moments.
        const int ofObjects = determineMotionBlurSamples(r->getSequenceData(), 0);
        // A frame_samples that the scene sets wins, even if it is lower. Otherwise the larger
        // number counts: 2 here and 5 for objects make 5.
        const int count = std::clamp(
            paramList.isSet("frame_samples") ? frameSamples : std::max(frameSamples, ofObjects), 1, 1 << 24);
        for (int i = 0; i < count; i++) {
            // A single pose is taken at the frame's time, which also avoids a division by count -
            // 1 = 0. Three poses lie at the start, the middle and the end of the interval.
            const double time =
                count == 1 ? now.t
                           : now.frameStart + double(i) / (count - 1) * (now.frameEnd - now.frameStart);
            framePoses.emplace_back(placement->getTransform(0, time));
        }
    }
    // From here until the next frameBegin, points and directions pass through unchanged.
    void frameEnd(KeloRenderer*) override { framePoses.clear(); }

    int getNumTransforms() override { return int(framePoses.size()); }
    void getTransform(int i, Transform& out) override { out = framePoses[i].toWorld.toTransform(); }

    // These carry points and directions with the camera to another time, or back from there. x is that time:
    // 0 where the frame's motion interval starts, 1 where it ends. CameraPoses are in the scene's own
    // coordinates, the frame's matrices are relative to the scene offset.
    double* transformPointToTime(double out[3], const double p[3], double x) override {
        return move<TracePoint>(out, p, x, renderer ? renderer->getFrameData() : nullptr, pointToTime);
    }
    float* transformDirToTime(float out[3], const float d[3], double x) override {
        return move<Vector>(out, d, x, frame, dirToTime);
    }
    CameraRay& transformRayToTime(CameraRay& out, const CameraRay& ray, double x) override {
        move<TracePoint>(out.origin, ray.origin, x, frame, pointToTime);
        move<Vector>(out.direction, ray.direction, x, frame, dirToTime);
        return out;
    }
    double* transformPointFromTime(double out[3], const double p[3], double x) override {
        return move<TracePoint>(out, p, x, frame, pointFromTime);
    }
    float* transformDirFromTime(float out[3], const float d[3], double x) override {
        return move<Vector>(out, d, x, frame, dirFromTime);
    }
    CameraRay& transformRayFromTime(CameraRay& out, const CameraRay& ray, double x) override {
        move<TracePoint>(out.origin, ray.origin, x, frame, pointFromTime);
        move<Vector>(out.direction, ray.direction, x, frame, dirFromTime);
        return out;
    }

private:
    static TracePoint pointToTime(const KeloFrameData& f, const CameraMoment& moment, const TracePoint& p) {
        // Into the space of the frame's camera, out again through the camera of the other time,
        // then back to the offset. With offset (100,0,0), an unturned camera at 100 that stands at
        // 103 by then takes (0,0,-5) to (103,0,-5) and so to (3,0,-5).
        return moment.transform(&CameraPose::toWorld, f.worldToCam * p) - f.getSceneOffset();
    }
    static Vector dirToTime(const KeloFrameData& f, const CameraMoment& moment, const Vector& d) {
        // The scene offset is a shift, which directions don't feel.
        return moment.transform(&CameraPose::toWorld, f.worldToCam.m * d);
    }
    static TracePoint pointFromTime(const KeloFrameData& f, const CameraMoment& moment, const TracePoint& p) {
        // The same way backwards: the offset is added first, because the poses expect the scene's
        // own coordinates.
        return f.camToWorld * moment.transform(&CameraPose::toCamera, p + f.getSceneOffset());
    }
    static Vector dirFromTime(const KeloFrameData& f, const CameraMoment& moment, const Vector& d) {
        return f.camToWorld.m * moment.transform(&CameraPose::toCamera, d);
    }

    // Without recorded poses the camera stands still, and `out` is `in`.
    template<class V, class T>
    T* move(T out[3], const T in[3], double x, const KeloFrameData* f,
            V (*moved)(const KeloFrameData&, const CameraMoment&, const V&)) {
        // Copies the input before anything is written, so `out` may be the same array as `in`.
        V v(in);
        if (path && f && renderer && !framePoses.empty()) v = moved(*f, findMoment(x), v);
        out[0] = v.x;
        out[1] = v.y;
        out[2] = v.z;
        return out;
    }
    CameraMoment findMoment(double x) {
        const int last = int(framePoses.size()) - 1;
        // Within the interval the frame's own poses serve: with 5 of them, x = 0.6 is position
        // 2.4, between poses 2 and 3 at 0.4. A frame with one pose gives that pose for every such
        // x.
        if (x >= 0 && x <= 1) return KUtils::findMoment(framePoses, x * last, last);
        const KeloFrameData& now = *renderer->getFrameData();
        // Outside it, x becomes a time for the path: -0.5 with an interval from 1 to 2 is time
        // 0.5.
        const double time = now.frameStart + x * (now.frameEnd - now.frameStart);
        return KUtils::findMoment(*path, path->findPosition(time), path->getLast());
    }

    void fillFrameData(KeloFrameData& data) {
        // Kept as a pointer, so the data has to stay in place until the next call or renderEnd.
        frame = &data;
        data.camToWorld = transform;
        const TracePoint offset = useSceneOffset ? transform.offs : TracePoint();
        // With the scene offset in use, the camera itself lands at the origin.
        data.camToWorld.offs -= offset;
        data.sceneOffset[0] = offset.x;
        data.sceneOffset[1] = offset.y;
        data.sceneOffset[2] = offset.z;
        // Has to follow the shift, so that both matrices refer to the same coordinates.
        data.worldToCam = inverse(data.camToWorld);

        // Values that the scene doesn't set here leave what the frame data already holds. The
        // focal distance is also filled in if it is still 0.
        if (paramList.isSet("fov")) data.fov = fov;
        if (data.focal_dist == 0 || paramList.isSet("focalDistance")) data.focal_dist = focalDistance;
        data.nearRange = 0;
        data.farRange = 1e18f;
        if (paramList.isSet("aperture")) data.aperture = aperture;
        if (paramList.isSet("lens_rotation")) data.rotation = lensRotation;
        data.clippingPlanes = clipping;
        data.clipNear = clippingNear;
        data.clipFar = clippingFar;
        data.projType = data.infiniteProj = orthographic != 0;
        if (orthographic && paramList.isSet("orthographicWidth")) {
            // The view is as wide as fov shows at the focal distance, 2 * focal_dist * tan(fov /
            // 2). At 90 degrees the tangent is 1, so a width of 10 needs a distance of 5. This has
            // to follow the lines that set fov and focal_dist, since it replaces both.
            data.fov = float(std::numbers::pi / 2);
            data.focal_dist = orthographicWidth * 0.5f;
        }
        data.zoomFractor = zoom;
        if (auto* lens = queryInterface<FrameDataPhysicalCamera>(&data)) {
            constexpr float millimetresPerInch = 25.4f;
            // These two parameters have no field, so they are read directly at the frame's time. A
            // film width of 2 inches is stored as 50.8 millimetres.
            if (KeloPluginParameter* width = paramList.getParam("mayaApperture"))
                lens->filmWidth = width->getFloat(0, data.t) * millimetresPerInch;
            if (KeloPluginParameter* length = paramList.getParam("mayaFocalLength"))
                lens->focalLength = length->getFloat(0, data.t);
        }
    }

    // The fields down to useSceneOffset are bound in describe and hold the values of the last
    // cacheParams, whose time is 0 for the sequence and the frame's time for a frame.
    TraceTransform transform;
    float fov, focalDistance, aperture, lensRotation;
    int frameSamples, clipping;
    float clippingNear, clippingFar, zoom;
    int orthographic;
    float orthographicWidth;
    int dontAffectSettings, useSceneOffset;

    KeloRenderer* renderer = nullptr;
    KeloFrameData* frame = nullptr; // the one that setUp has filled last
    std::unique_ptr<CameraPath> path;
    std::vector<CameraPose> framePoses; // evenly over the frame's motion interval
    Installed<KeloCameraSampler> sampler;
    SetupForProjection<RenderView> projection{*this};
};

KeloPluginDesc& renderView() {
    static PluginType<RenderView> type("RenderView", 2004090101, {RenderViewExtension::ID});
    return type;
}

// Defined in camera_default.cpp. The declaration must match it, as no header is shared.
KeloPluginDesc& cameraDefault();

} // namespace KUtils

KELO_PLUGIN_LIBRARY("RenderView", "RenderView plugin library", KUtils::cameraDefault, KUtils::renderView)
