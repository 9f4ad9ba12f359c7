// What is known about the shading point, as outputs for other textures. The texture's own value is the facing
// ratio.

#include "plugins/common/textures/outputs.h"
#include "plugins/common/textures/texture.h"

#include <kelo/camera.h>
#include <kelo/library.h>
#include <kelo/ray_server.h>
#include <kelo/renderer.h>
#include <kelo/sequence.h>
#include <kelo/shade_data.h>

#include <atomic>
#include <mutex>

using namespace KUtils;

namespace {

const KeloFrameData& frameOf(const KeloContext& ctx) { return *ctx.renderer->getFrameData(); }

// Converts between the world and the camera's space, with the camera where it stands at the ray's time.
class CameraSpace {
public:
    // Refers to the frame's data instead of copying it, so the object is meant for use within one
    // evaluation. Without motion blur, motion stays null and the frame's camera is used as it is.
    explicit CameraSpace(const KeloContext& ctx) : frame(frameOf(ctx)), time(ctx.time) {
        const KeloSequenceData& sequence = *ctx.renderer->getSequenceData();
        if (sequence.motionBlur.on) motion = sequence.cameraSampler;
    }

    Vector getPoint(const TracePoint& point) const {
        // The copy keeps the point unchanged when there is no motion. Otherwise the camera's
        // movement is taken out first, because worldToCam describes only the frame's own pose.
        TracePoint still = point;
        if (motion) motion->transformPointFromTime(&still.x, &point.x, time);
        return Vector(frame.worldToCam * still);
    }
    Vector getDirection(const Vector& dir) const {
        Vector still = dir;
        if (motion) motion->transformDirFromTime(&still.x, &dir.x, time);
        return frame.worldToCam.m * still;
    }
    // The way back: the three axes and the origin of the frame's camera are each moved to the
    // ray's time. They are read from frame and written to pose, so no step works on the result of
    // another.
    Transform toWorld() const {
        TraceTransform pose = frame.camToWorld;
        for (int i = 0; motion && i < 3; i++)
            motion->transformDirToTime(&pose.m.f[i].x, &frame.camToWorld.m.f[i].x, time);
        if (motion) motion->transformPointToTime(&pose.offs.x, &frame.camToWorld.offs.x, time);
        // The scene offset joins the origin before the conversion to Vector; the axes need none,
        // since directions do not shift.
        return {pose.m, Vector(pose.offs + frame.getSceneOffset())};
    }

private:
    const KeloFrameData& frame;
    double time;
    KeloCameraSampler* motion = nullptr;
};

Vector getPoint(KeloContext& ctx) { return Vector(getWorldPoint(ctx, ctx.hitPoint)); }
// Falls back to the world point if the instance has no reference surface, so the output still has
// a value.
Vector getReferencePoint(KeloContext& ctx) {
    auto* reference = queryInterface<ReferencedSurface>(ctx.shadeInstance);
    return reference ? reference->getReferencePoint(ctx) : getPoint(ctx);
}
Vector getPointOnObject(KeloContext& ctx) { return getObjectPoint(ctx, ctx.hitPoint); }
Vector getCameraPoint(KeloContext& ctx) { return CameraSpace(ctx).getPoint(ctx.hitPoint); }

Vector getReferenceNormal(KeloContext& ctx) {
    auto* reference = queryInterface<ReferencedSurface2>(ctx.shadeInstance);
    return reference ? reference->getReferenceNormal(ctx) : ctx.normal;
}
Vector getObjectNormal(KeloContext& ctx) {
    auto* object = queryInterface<ObjectShadeInstance>(ctx.shadeInstance);
    return object ? object->worldToObjectVector(ctx, ctx.normal) : ctx.normal;
}
Vector getCameraNormal(KeloContext& ctx) { return CameraSpace(ctx).getDirection(ctx.normal); }
Vector getCameraRayDirection(KeloContext& ctx) {
    return normalize0(CameraSpace(ctx).getDirection(ctx.rayDir));
}

float getFrameTime(KeloContext& ctx) { return float(frameOf(ctx).t); }
// The absolute value treats both sides of a face alike: unit vectors 60 or 120 degrees apart both
// give 0.5.
float getFacingRatio(KeloContext& ctx) { return std::abs(dot(ctx.normal, ctx.rayDir)); }

Vector getUVW(KeloContext& ctx) {
    auto* surface = queryInterface<MappedSurface>(ctx.shadeData);
    return surface ? surface->getUVW(ctx, 0) : Vector();
}
Vector getPixelCenter(KeloContext& ctx) {
    return {float(std::floor(ctx.imageX) + 0.5),
            float(std::floor(frameOf(ctx).bmp_height - ctx.imageY) + 0.5), 0};
}
// The inverse of the mapping's matrix turns a uvw axis back into a direction in space. It is
// normalised before the camera's transformation, so that the scale of the mapping drops out, and
// again after it.
template<int axis> Vector getCameraTangent(KeloContext& ctx) {
    auto* surface = queryInterface<MappedSurface>(ctx.shadeData);
    if (!surface) return {};
    return normalize0(
        CameraSpace(ctx).getDirection(normalize0(inverse0(surface->getUVWTransform(ctx, 0).m).f[axis])));
}

// Works out the camera's pose on each call, as the ray's time can differ between calls. It is a
// part of TexSampler and no plugin of its own, hence the null from getPlugin.
struct CameraToWorld : TextureTransformInterface {
    PluginBase* getPlugin() override { return nullptr; }
    Transform getTexTransform(KeloContext& ctx) override { return CameraSpace(ctx).toWorld(); }
};

struct MaterialID : TextureIntInterface {
    PluginBase* getPlugin() override { return nullptr; }
    int getTexInt(KeloContext& ctx) override {
        // Surfaces that cannot tell a material id give 0 as well, so a 0 does not prove that there
        // is one.
        auto* surface = queryInterface<SurfaceInfoInterface>(ctx.shadeData);
        return surface ? surface->getMaterialID(ctx) : 0;
    }
};

// The smallest and the largest depth of the scene's box, seen from the camera. They are measured when first
// asked for, since frameBegin comes before the scene's geometry is complete.
class ClipPlanes {
public:
    // Must not run while other threads are in get(), which reads depths without the lock once
    // known is set.
    void forget() { known = false; }

    Range<float> get(const KeloContext& ctx) {
        // The quick way for calls after the first. known is atomic and set only when depths is
        // complete, so a thread that sees it true also sees the finished range.
        if (known) return depths;
        std::lock_guard lock(mutex);
        // Asked again under the lock, because another thread may have measured while this one
        // waited.
        if (!known) measure(*ctx.renderer->getSequenceData(), frameOf(ctx));
        known = true;
        return depths;
    }

private:
    void measure(const KeloSequenceData& sequence, const KeloFrameData& frame) {
        constexpr float nearest = 0.1f;
        const StaticBox box = sequence.rayServer ? sequence.rayServer->getSceneBox() : StaticBox();
        // Starts as an inverted range, smallest 1e30 and largest 0.1, so that the first corner
        // sets the smaller end. An empty box adds no corners and leaves 0.1 for both.
        depths = {box.isEmpty() ? nearest : 1e30f, nearest};
        for (int i = 0; i < 8 && !box.isEmpty(); i++) {
            // The three bits of i choose the corner: 5 is binary 101 and takes the largest x, the
            // smallest y and the largest z.
            const Vector corner((i & 1 ? box.max : box.min)[0], (i & 2 ? box.max : box.min)[1],
                                (i & 4 ? box.max : box.min)[2]);
            // The camera looks along negative z: a corner at z = -20 has the depth 20, while one
            // behind the camera at z = 3 would have -3 and is raised to 0.1.
            const float depth = std::max(nearest, float(-(frame.worldToCam * corner).z));
            depths = depths | Range<float>{depth, depth};
        }
        if (sequence.progress)
            sequence.progress->InfoMsg("Auto clipping planes : %.2f %.2f\n", depths.min, depths.max);
    }

    std::mutex mutex;
    std::atomic<bool> known = false;
    Range<float> depths{};
};

class TexSampler : public KeloTextureFloat {
public:
    using KeloTextureFloat::KeloTextureFloat;

    void describe(Parameters& table) {
        // The three helpers differ in the bounds they promise: none for places, -1 to 1 per
        // component for directions, a given interval for numbers. The value may be a function, a
        // lambda or a pointer to a member of KeloContext.
        auto place = [&](auto value) -> auto& {
            return outputs.add<Vector>({value, Range<Vector>::unbounded});
        };
        auto direction = [&](auto value) -> auto& {
            return outputs.add<Vector>({value, [] { return Range<Vector>::between(-1, 1); }});
        };
        auto number = [&](auto value, float min, float max) -> auto& {
            // min and max are copied, since they end with this call while the bounds are asked for
            // later.
            return outputs.add<float>({value, [=] { return Range<float>{min, max}; }});
        };
        // Both planes come from one measurement, made by whichever is asked for first in a frame.
        auto nearPlane = [this](KeloContext& ctx) { return clipPlanes.get(ctx).min; };
        auto farPlane = [this](KeloContext& ctx) { return clipPlanes.get(ctx).max; };

        table.addOutput("point", place(getPoint), "The shading point in world space");
        table.addOutput("pointReference", place(getReferencePoint), "The shading point in reference space");
        table.addOutput("pointObject", place(getPointOnObject), "The shading point in object space");
        table.addOutput("pointCamera", place(getCameraPoint), "The shading point in camera space");
        table.addOutput("normal", direction(&KeloContext::normal), "The smooth normal in world space");
        table.addOutput("normalReference", direction(getReferenceNormal),
                        "The smooth normal in reference space");
        table.addOutput("normalCamera", direction(getCameraNormal), "The smooth normal in camera space");
        table.addOutput("normalObject", direction(getObjectNormal), "The smooth normal in object space");
        table.addOutput("gnormal", direction(&KeloContext::geomNormal),
                        "The geometric normal in world space");
        table.addOutput("camToWorld", cameraToWorld, "The transformation from camera to world space");
        table.addOutput("view_dir", direction(&KeloContext::rayDir), "The viewing direction");
        table.addOutput("frame_time", number(getFrameTime, -unlimited, unlimited),
                        "The current frame (image) time");
        table.addOutput("ray_time", number(&KeloContext::time, 0, 1),
                        "The ray time within the motion blur interval");
        table.addOutput("facing_ratio", number(getFacingRatio, -1, 1),
                        "The cosine of the angle between the normal and the viewing direction");
        table.addOutput("material_id", materialID, "The surface material id, if the surface supports it");
        table.addOutput("flipped_normal", number(&KeloContext::backSide, 0, 1),
                        "Zero if the face is front facing and one if it is backfacing the camera");
        table.addOutput("cameraNearClipPlane", number(nearPlane, 0, 1e9f),
                        "The camera near clipping plane, calculated from the scene bounding box and the "
                        "camera transform in the frame data.");
        table.addOutput("cameraFarClipPlane", number(farPlane, 0, 1e9f),
                        "The camera far clipping plane, calculated from the scene bounding box and the "
                        "camera transform in the frame data.");
        table.addOutput(
            "uvCoord", place(getUVW),
            "The uvw coordinates of the point being shaded. These are the coordinates of channel 0.");
        table.addOutput("rayDirection", direction(getCameraRayDirection),
                        "The viewing direction in camera space. Used for the samplerInfo node in Maya.");
        table.addOutput("pixelCenter", place(getPixelCenter),
                        "The current sample image coordinates. Used for the samplerInfo node in Maya.");
        table.addOutput("tangentUCamera", direction(getCameraTangent<0>),
                        "The U axis of the currently shaded point's UVW space, transformed in camera space. "
                        "UV channel 0 is used.");
        table.addOutput("tangentVCamera", direction(getCameraTangent<1>),
                        "The V axis of the currently shaded point's UVW space, transformed in camera space. "
                        "UV channel 0 is used.");
    }

    void frameBegin(KeloRenderer* renderer) override {
        KeloTextureFloat::frameBegin(renderer);
        // The camera and the scene's box can differ in the next frame, so the last depths must not
        // be kept.
        clipPlanes.forget();
    }

    float getTexFloat(KeloContext& ctx) override { return getFacingRatio(ctx); }
    void getTexFloatBounds(float& min, float& max) override { Range<float>{-1, 1}.get(min, max); }

private:
    Outputs outputs;
    CameraToWorld cameraToWorld;
    MaterialID materialID;
    ClipPlanes clipPlanes;
};

} // namespace

KeloPluginDesc& texSampler() {
    static PluginType<TexSampler> type("TexSampler", 2005072201, {});
    return type;
}
